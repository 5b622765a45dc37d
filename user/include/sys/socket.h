/*
 * Declares sockets from creation through connecting to the transfer of data. A server calls
 * bind(), listen() and accept() in that order, and a client needs only connect(). send() and
 * recv() are no calls of their own but the address-less forms of sendto() and recvfrom().
 */
#pragma once

#include "abi/msghdr.h"
#include "abi/socket.h"

/* Only pointers to these are used below, so names are enough and the headers with their
   definitions are not pulled in. */
struct sigset_t;
struct timespec;

extern "C" {
int socket(int domain, int type, int protocol);
int socketpair(int domain, int type, int protocol, int *fds);
int bind(int fd, const sockaddr *, socklen_t);
int connect(int fd, const sockaddr *, socklen_t);
int listen(int fd, int backlog);
int accept(int fd, sockaddr *, socklen_t *);
/* The mask holds while the call waits, and the flags apply to the new descriptor. */
int paccept(int fd, sockaddr *, socklen_t *, const sigset_t *, int flags); /* SOCK_ ones */
int shutdown(int fd, int how);
int getsockname(int fd, sockaddr *, socklen_t *);
int getpeername(int fd, sockaddr *, socklen_t *);
int getsockopt(int fd, int level, int name, void *value, socklen_t *);
int setsockopt(int fd, int level, int name, const void *value, socklen_t);

ssize_t sendto(int fd, const void *, std::size_t, int flags, const sockaddr *, socklen_t);
ssize_t sendmsg(int fd, const msghdr *, int flags);
int sendmmsg(int fd, mmsghdr *, unsigned count, int flags);
ssize_t recvfrom(int fd, void *, std::size_t, int flags, sockaddr *, socklen_t *);
ssize_t recvmsg(int fd, msghdr *, int flags);
int recvmmsg(int fd, mmsghdr *, unsigned count, int flags, timespec *);
}

inline ssize_t send(int fd, const void *data, std::size_t size, int flags)
{
    /* Without an address the data goes to the connected peer. */
    return sendto(fd, data, size, flags, nullptr, 0);
}

inline ssize_t recv(int fd, void *buffer, std::size_t size, int flags)
{
    return recvfrom(fd, buffer, size, flags, nullptr, nullptr);
}
