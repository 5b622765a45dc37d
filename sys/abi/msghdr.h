/*
 * Messages with all that belongs to them, as programs hand them to sendmsg() and recvmsg(). In the
 * kernel an address of a program is a type of its own, and so are these records: see
 * `io/socket/message.h`.
 */
#pragma once

#include "abi/socket.h"
#include "abi/uio.h"

struct msghdr {
    void *msg_name; /* an address, or null */
    socklen_t msg_namelen;
    iovec *msg_iov;
    std::int32_t msg_iovlen;
    void *msg_control; /* control messages, or null */
    socklen_t msg_controllen;
    std::int32_t msg_flags; /* of what was received */
};

/* For several in one call. */
struct mmsghdr {
    msghdr msg_hdr;
    std::uint32_t msg_len; /* bytes of data that were moved */
};

/* The control messages in a buffer, one after the other. */
inline cmsghdr *CMSG_FIRSTHDR(const msghdr *message)
{
    return message->msg_controllen >= sizeof(cmsghdr) ? static_cast<cmsghdr *>(message->msg_control)
                                                      : nullptr;
}
inline cmsghdr *CMSG_NXTHDR(const msghdr *message, cmsghdr *control)
{
    char *next = reinterpret_cast<char *>(control) + CMSG_ALIGN(control->cmsg_len);
    char *end = static_cast<char *>(message->msg_control) + message->msg_controllen;
    return next + CMSG_ALIGN(sizeof(cmsghdr)) > end ? nullptr : reinterpret_cast<cmsghdr *>(next);
}
