/*
 * Sockets as programs and the kernel agree on them. Addresses of single families stand in
 * `abi/un.h`, `abi/in.h` and `abi/if_dl.h`; messages with all that belongs to them in
 * `abi/msghdr.h` for programs and in `io/socket/message.h` for the kernel.
 */
#pragma once

#include "abi/types.h"

using socklen_t = std::uint32_t;
using sa_family_t = std::uint8_t;

/* Address families, which number the protocol families, too. */
enum : int {
    AF_UNSPEC = 0,
    AF_UNIX = 1,
    AF_LOCAL = AF_UNIX,
    AF_INET = 2,
    AF_APPLETALK = 16,
    AF_OROUTE = 17, /* routing messages of older releases */
    AF_LINK = 18,   /* addresses of network interfaces */
    AF_INET6 = 24,
    AF_ARP = 28,
    AF_KEY = 29,
    AF_HDRCMPLT = 30, /* the address is a whole link-level header */
    AF_ROUTE = 34,
    AF_ETHER = 36,
    AF_MAX = 37,
};

/* Any address: its length, with these two bytes, its family, and what the family makes of it. */
struct sockaddr {
    std::uint8_t sa_len;
    sa_family_t sa_family;
    char sa_data[14]; /* or more, or fewer */
};
static_assert(sizeof(sockaddr) == 16);

/* Room for the address of any family, but for long names of files and interfaces. */
struct alignas(8) sockaddr_storage {
    std::uint8_t ss_len;
    sa_family_t ss_family;
    char ss_data[126];
};
static_assert(sizeof(sockaddr_storage) == 128);

/* Types, and flags that are added to one when a socket is made. */
enum : int {
    SOCK_STREAM = 1,
    SOCK_DGRAM = 2,
    SOCK_RAW = 3,
    SOCK_SEQPACKET = 5,

    SOCK_CLOEXEC = 0x10000000,
    SOCK_NONBLOCK = 0x20000000,
    SOCK_NOPIPESIGNAL = 0x40000000,
    SOCK_FLAGS_MASK = static_cast<int>(0xf0000000),
};

/* What shutdown() ends. */
enum : int {
    SHUT_RD = 0,
    SHUT_WR = 1,
    SHUT_RDWR = 2,
};

inline constexpr int SOL_SOCKET = 0xffff; /* the level of these options, and of control messages */

enum : int {
    /* Yes or no; the socket keeps them as bits. */
    SO_DEBUG = 0x0001,
    SO_ACCEPTCONN = 0x0002, /* it listens; cannot be set */
    SO_REUSEADDR = 0x0004,
    SO_KEEPALIVE = 0x0008,
    SO_DONTROUTE = 0x0010,
    SO_BROADCAST = 0x0020,
    SO_LOOPBACKCOPY = 0x0040, /* hear what one sends oneself */
    SO_LINGER = 0x0080,       /* a `linger` */
    SO_OOBINLINE = 0x0100,
    SO_SHAREPORT = 0x0200,
    SO_OLDRECVTIME = 0x0400, /* SO_RECVTIME with a shorter `timeval` */
    SO_NOPIPESIGNAL = 0x0800,
    SO_ACCFILTER = 0x1000,
    SO_RECVTIME = 0x2000,   /* datagrams come with an SCM_RECVTIME */
    SO_RECVERRORS = 0x4000, /* tell when something got lost for want of room */

    SO_SNDBUF = 0x1001,
    SO_RCVBUF = 0x1002,
    SO_SNDLOWAT = 0x1003,
    SO_RCVLOWAT = 0x1004,
    SO_ERROR = 0x1007,
    SO_TYPE = 0x1008,
    SO_DROPCOUNT = 0x1009,
    SO_NOHEADER = 0x100a, /* raw IP: datagrams come without their header */
    SO_SNDTIMEO = 0x100b, /* a `timeval` */
    SO_RCVTIMEO = 0x100c,
};

struct linger {
    std::int32_t l_onoff;
    std::int32_t l_linger; /* seconds */
};

/* SO_ACCFILTER: a filter's name, and what it shall do. An empty value removes the filter. */
struct accept_filter_arg {
    char af_name[16];
    char af_arg[240];
};

/* Flags of messages, on the way in, on the way out, or both. */
enum : int {
    MSG_OOB = 0x1,
    MSG_PEEK = 0x2,
    MSG_DONTROUTE = 0x4,
    MSG_EOR = 0x8,     /* a record ends here */
    MSG_TRUNC = 0x10,  /* the rest of the record was thrown away */
    MSG_CTRUNC = 0x20, /* and so were control messages */
    MSG_WAITALL = 0x40,
    MSG_DONTWAIT = 0x80,
    MSG_NOSIGNAL = 0x400,
    MSG_CMSG_CLOEXEC = 0x800,
    MSG_FDNONBLOCK = 0x1000, /* the descriptor does not wait */
    MSG_WAITFIRST = 0x2000,  /* recvmmsg(): wait for the first message only */
};

/*
 * The head of a control message. The data begins at the next multiple of 8 bytes, and so does the
 * next message.
 */
struct cmsghdr {
    std::uint32_t cmsg_len; /* with the head and its padding */
    std::int32_t cmsg_level;
    std::int32_t cmsg_type;
};

/* Control messages of the level SOL_SOCKET. */
enum : int {
    SCM_RIGHTS = 0x01,   /* descriptors */
    SCM_RECVTIME = 0x08, /* a `timeval` */
    SCM_CREDS = 0x10,    /* a `sockcred` */
};

constexpr std::uint32_t CMSG_ALIGN(std::uint32_t length)
{
    return (length + 7) & ~std::uint32_t{7};
}
constexpr std::uint32_t CMSG_LEN(std::uint32_t data)
{
    return CMSG_ALIGN(sizeof(cmsghdr)) + data;
}
constexpr std::uint32_t CMSG_SPACE(std::uint32_t data)
{
    return CMSG_ALIGN(sizeof(cmsghdr)) + CMSG_ALIGN(data);
}
inline unsigned char *CMSG_DATA(cmsghdr *message)
{
    return reinterpret_cast<unsigned char *>(message) + CMSG_ALIGN(sizeof(cmsghdr));
}
static_assert(CMSG_LEN(0) == 16);
