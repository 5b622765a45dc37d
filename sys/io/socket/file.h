/* Sockets as open files. */
#pragma once

#include "abi/socket.h"
#include "io/descriptor/filedesc.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"

struct fileops;

extern "C" {
extern const fileops socketops;

int sopoll(socket *, int events);
int soo_kqfilter(file *, knote *);
}

/* Something to read, however few bytes the message has. */
inline bool has_message(const socket *so) REQUIRES(lock_of(so))
{
    return so->so_rcv.sb_mb && so->so_proto->pr_flags & PR_RECORDS;
}

/* Data that waits, without senders' addresses and control messages. */
unsigned long data_in(const sockbuf *sb) REQUIRES(lock_of(sb));
/* How much of it can be read at once: of messages, the next one. */
unsigned long data_to_read(const socket *so) REQUIRES(lock_of(so));

/*
 * A socket and a file in the making. Both are given up at the end of the scope, unless publish()
 * has let the process see them.
 */
class unpublished_socket
{
public:
    unpublished_socket() = default;
    ~unpublished_socket()
    {
        if (so)
            soclose(so);
    }
    unpublished_socket(const unpublished_socket &) = delete;
    unpublished_socket &operator=(const unpublished_socket &) = delete;

    int create(const socket_setup &); /* what fsocreate() answers */
    /*
     * By the SOCK_ flags, with further ones of the file, which are those of all new sockets if the
     * caller does not know better. Returns the descriptor.
     */
    int publish(int flags, unsigned file_flags = sooptions & SO_NOPIPESIGNAL ? FNOSIGPIPE : 0);

    new_file fp;
    socket *so = nullptr;
};
