/* Connections between sockets of this machine. */
#pragma once

#include "loopback.h"
#include <poll.h>

static inline int make_listener(sockaddr_in *where, int backlog = 5)
{
    const int fd = socket(AF_INET, SOCK_STREAM, 0);
    socklen_t length = sizeof(*where);

    *where = at(0);
    CHECK(fd >= 0 && bind(fd, general(*where), sizeof(*where)) == 0 && listen(fd, backlog) == 0);
    /* The listener is bound to at(0), so the address that it really got is asked for here, for
       connect_to() to use. */
    CHECK(getsockname(fd, reinterpret_cast<sockaddr *>(where), &length) == 0);
    return fd;
}

static inline int connect_to(const sockaddr_in &where)
{
    const int fd = socket(AF_INET, SOCK_STREAM, 0);
    CHECK(fd >= 0 && connect(fd, general(where), sizeof(where)) == 0);
    return fd;
}

/* Both ends of a connection. */
struct connection {
    int near, far;

    connection()
    {
        sockaddr_in where;
        const int listener = make_listener(&where);
        /* One process can do both in turn: the kernel completes the connection while it waits in
           the listener's queue, before accept() takes it. */
        near = connect_to(where);
        far = accept(listener, nullptr, nullptr);
        CHECK(far >= 0 && close(listener) == 0);
    }
    ~connection()
    {
        close(near);
        close(far);
    }
    /* A copy would close both descriptors a second time. */
    connection(const connection &) = delete;
    connection &operator=(const connection &) = delete;
};

/* Whoever ended a connection first remembers it for two seconds. */
static inline void forget_connections()
{
    /* Without descriptors poll() just waits, here 2.6 seconds, to be past those two. */
    poll(nullptr, 0, 2600);
}
