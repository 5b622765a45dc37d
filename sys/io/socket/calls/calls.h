/*
 * What the calls for sockets share, with each other and with those of older releases. All are for
 * the current thread.
 */
#pragma once

#include "abi/errno.h"
#include "io/descriptor/filedesc.h"
#include "io/descriptor/segments.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/message.h"
#include "io/socket/socket.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/signal.h"
#include "kern/trace/ktrace.h"

struct sigset_t;

inline constexpr unsigned MOST_MESSAGES = 1024; /* in one call */

/* Between two messages of one call: others run now, and a signal ends it. */
inline bool is_interrupted()
{
    return killed_at_preempt_point() || sigispending(curlwp, 0) != 0;
}

/* Something of the current call for who traces the process. */
inline void trace_user(const char *name, const void *data, std::size_t length)
{
    if (ktrace_on)
        ktr_kuser(name, data, length);
}

/* The header of a message that is to be moved, without the kernel's own addresses. */
inline void trace_message(const msghdr *mp)
{
    if (!ktrace_on)
        return;
    msghdr told = *mp;
    if (told.msg_flags & MSG_NAME_IN_MBUF)
        told.msg_name = nullptr;
    if (!(told.msg_flags & MSG_IOV_IN_USER))
        told.msg_iov = nullptr;
    if (told.msg_flags & MSG_CONTROL_IN_MBUF)
        told.msg_control = nullptr;
    ktr_kuser("msghdr", &told, sizeof(told));
}

/* The data of a message. EMSGSIZE, EINVAL. */
inline int begin_transfer(segment_transfer *data, const msghdr *mp, uio_rw direction)
{
    if (std::uint32_t(mp->msg_iovlen) > IOV_MAX)
        return EMSGSIZE;
    return data->begin(mp->msg_iov, mp->msg_iovlen, !(mp->msg_flags & MSG_IOV_IN_USER), direction);
}

/* Room for any address. */
union any_address {
    sockaddr address;
    char room[256];
};

/* The socket of a descriptor of the current thread, for a scope. */
class held_socket
{
public:
    held_socket() = default;
    ~held_socket()
    {
        if (so)
            fd_putfile(fd);
    }
    held_socket(const held_socket &) = delete;
    held_socket &operator=(const held_socket &) = delete;

    int find(int descriptor) /* EBADF, ENOTSOCK */
    {
        fd = descriptor;
        return fd_getsock1(descriptor, &so, &fp);
    }

    int fd = -1;
    socket *so = nullptr;
    file *fp = nullptr;
};

/* Packet buffers that are freed at the end of the scope, unless somebody takes them. */
class held_mbufs
{
public:
    held_mbufs() = default;
    ~held_mbufs() { m_freem(first); }
    held_mbufs(const held_mbufs &) = delete;
    held_mbufs &operator=(const held_mbufs &) = delete;

    mbuf *take() { return std::exchange(first, nullptr); }

    mbuf *first = nullptr;
};

struct accept_request {
    int fd;
    const sigset_t *mask = nullptr; /* for the time of the call */
    int flags = 0;                  /* SOCK_ ones for the new socket */
    int not_inherited = 0;          /* flags of the listening file that the new one does not get */
};

extern "C" {
/* Take an address or control messages from the program, into a packet buffer. EINVAL. */
int sockargs(mbuf **, user_ptr<const void>, std::size_t length, int type);
/* An address that the program gives. */
int copyin_sockname(user_ptr<const sockaddr>, socklen_t length, any_address *);

int do_sys_bind(int fd, const sockaddr *);
int do_sys_connect(int fd, const sockaddr *);
int do_sys_accept(const accept_request &, sockaddr *peer, register_t *fd);
int do_sys_getsockname(int fd, sockaddr *);
int do_sys_getpeername(int fd, sockaddr *);

/*
 * Tell the program an address, of which there may be none, and how long it is. The length stands
 * in the program's memory, if the flags have MSG_LEN_IN_USER, else in the kernel's.
 */
int copyout_sockname(user_ptr<sockaddr>, user_ptr<socklen_t> length, int flags, const mbuf *);
int copyout_sockname_sb(user_ptr<sockaddr>, user_ptr<socklen_t> length, int flags,
                        const sockaddr *);

/* `msg_flags` say which parts of the message are the kernel's. */
int do_sys_sendmsg(int fd, msghdr *, int flags, register_t *sent);
int do_sys_sendmsg_so(const held_socket &, msghdr *, int flags, register_t *sent);

/* Where the message has room for control messages, the caller has to copy or to free them. */
int do_sys_recvmsg(int fd, msghdr *, held_mbufs *from, mbuf **control, register_t *received);
int do_sys_recvmsg_so(const held_socket &, msghdr *, held_mbufs *from, mbuf **control,
                      register_t *received);

/*
 * Both free the chain. Descriptors from `uncopied` on, which the program will not hear of, close.
 */
int copyout_msg_control(msghdr *, mbuf *control);
void free_control_mbuf(mbuf *control, mbuf *uncopied);
}
