/*
 * Messages with all that belongs to them, as the calls around sendmsg() and recvmsg() take them.
 * Programs have the same records with plain pointers in them, in `abi/msghdr.h`. Callers in the
 * kernel say with flags which parts are its own.
 */
#pragma once

#include "abi/socket.h"
#include "uvm/uio.h"

struct msghdr {
    user_ptr<void> msg_name;
    socklen_t msg_namelen;
    user_ptr<iovec> msg_iov;
    std::int32_t msg_iovlen;
    user_ptr<void> msg_control;
    socklen_t msg_controllen;
    std::int32_t msg_flags;
};
static_assert(sizeof(msghdr) == 28);

struct multimsghdr {
    msghdr msg_hdr;
    std::uint32_t msg_datalen; /* bytes of data that were moved */
};
static_assert(sizeof(multimsghdr) == 32);

/* `msg_flags`, beside those that programs know. */
enum : int {
    MSG_USERFLAGS = 0x00ffffff, /* what a program may say */
    MSG_NAME_IN_MBUF = 0x01000000,
    MSG_CONTROL_IN_MBUF = 0x02000000,
    MSG_IOV_IN_USER = 0x04000000,
    MSG_LEN_IN_USER = 0x08000000, /* the length of an address */
};
