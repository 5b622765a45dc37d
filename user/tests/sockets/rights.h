/* Descriptors in messages of local sockets. */
#pragma once

#include "check.h"
#include <initializer_list>
#include <string.h>
#include <sys/socket.h>
#include <unistd.h>

/* A byte and some descriptors. */
inline ssize_t pass(int through, const int *fds, int count, char byte = 'm')
{
    /* Aligned for the cmsghdr laid over it. The buffer limits the count: CMSG_SPACE for all the
       descriptors must fit in 512 bytes. */
    alignas(8) char control[512] = {};
    iovec piece = {&byte, 1};
    msghdr message = {};
    message.msg_iov = &piece;
    message.msg_iovlen = 1;
    message.msg_control = control;
    /* Set before CMSG_FIRSTHDR, which returns null when the length has no room for a header. */
    message.msg_controllen = CMSG_SPACE(count * sizeof(int));
    cmsghdr *rights = CMSG_FIRSTHDR(&message);
    rights->cmsg_level = SOL_SOCKET;
    rights->cmsg_type = SCM_RIGHTS;
    rights->cmsg_len = CMSG_LEN(count * sizeof(int));
    memcpy(CMSG_DATA(rights), fds, count * sizeof(int));
    return sendmsg(through, &message, 0);
}

/* How many came, with room for some. */
inline int take(int from, int *fds, int room, int *flags = nullptr, int asked = 0)
{
    alignas(8) char control[512];
    char byte;
    iovec piece = {&byte, 1};
    msghdr message = {};
    message.msg_iov = &piece;
    message.msg_iovlen = 1;
    /* With no room there is no control buffer at all, so descriptors that arrive are not delivered
       and the result is 0. */
    message.msg_control = room ? control : nullptr;
    message.msg_controllen = room ? CMSG_SPACE(room * sizeof(int)) : 0;
    /* The end of the stream counts as failure too, as only a message with its one byte is
       accepted. */
    if (recvmsg(from, &message, asked) != 1)
        return -1;
    if (flags)
        *flags = message.msg_flags;
    const cmsghdr *rights = CMSG_FIRSTHDR(&message);
    if (!rights)
        return 0;
    CHECK(rights->cmsg_level == SOL_SOCKET && rights->cmsg_type == SCM_RIGHTS);
    /* The length includes the header: three descriptors give CMSG_LEN(0) plus 12, and 12 / 4 is 3. */
    const int count = (rights->cmsg_len - CMSG_LEN(0)) / sizeof(int);
    memcpy(fds, CMSG_DATA(const_cast<cmsghdr *>(rights)), count * sizeof(int));
    return count;
}

/* Close a descriptor by way of a message that nobody reads. */
inline void lose(int fd)
{
    int ends[2];
    CHECK(socketpair(AF_LOCAL, SOCK_STREAM, 0, ends) == 0 && pass(ends[0], &fd, 1) == 1);
    /* The descriptor goes first, which leaves its reference in the message; closing both sockets
       then discards that too. */
    for (const int end : {fd, ends[0], ends[1]})
        close(end);
}
