/*
 * The routing table as programs see it: the messages of routing sockets, which are also the
 * records of the dumps in sysctl's net.34.
 *
 * A message is a header, which begins with its length, version and type, and then the socket
 * addresses that the header's mask names, in the order of their bits. Each takes its length
 * rounded up by RT_ROUNDUP().
 */
#pragma once

#include "abi/if.h"
#include <cstddef>
#include <cstdint>

inline constexpr std::uint8_t RTM_VERSION = 4;

/* Types of messages. */
enum : int {
    RTM_ADD = 1,
    RTM_DELETE = 2,
    RTM_CHANGE = 3,   /* gateway, metrics or flags */
    RTM_GET = 4,      /* tell about a route */
    RTM_LOSING = 5,   /* a connection suspects its route */
    RTM_REDIRECT = 6, /* a router knows a better gateway */
    RTM_MISS = 7,     /* no route was found */
    RTM_LOCK = 8,     /* metrics that nobody but the administrator changes */
    RTM_ONEWADDR = 12,
    RTM_ODELADDR = 13,
    RTM_OOIFINFO = 14,
    RTM_OIFINFO = 15,
    RTM_IFANNOUNCE = 16, /* an interface came or went */
    RTM_IEEE80211 = 17,
    RTM_SETGATE = 18,
    RTM_LLINFO_UPD = 19, /* inside the kernel: an interface's link-level address changed */
    RTM_IFINFO = 20,     /* an interface's state changed */
    RTM_OCHGADDR = 21,
    RTM_NEWADDR = 22,
    RTM_DELADDR = 23,
    RTM_CHGADDR = 24,
};

/* A route's flags. */
enum : int {
    RTF_UP = 0x1,
    RTF_GATEWAY = 0x2,   /* reached through a gateway */
    RTF_HOST = 0x4,      /* to one host: no netmask */
    RTF_REJECT = 0x8,    /* packets are refused */
    RTF_DYNAMIC = 0x10,  /* made by a redirect */
    RTF_MODIFIED = 0x20, /* its gateway was changed by one */
    RTF_DONE = 0x40,     /* in messages: it was done */
    RTF_CONNECTED = 0x100,
    RTF_LLINFO = 0x400,     /* in messages: a neighbour's link-level address */
    RTF_STATIC = 0x800,     /* made by the administrator */
    RTF_BLACKHOLE = 0x1000, /* packets are dropped, and nobody is told */
    RTF_CLONED = 0x2000,
    RTF_ANNOUNCE = 0x20000, /* answer others who ask for this neighbour */
    RTF_LOCAL = 0x40000,    /* one of the host's own addresses */
    RTF_BROADCAST = 0x80000,
    RTF_UPDATING = 0x100000,
    RTF_DONTCHANGEIFA = 0x200000, /* in requests: keep the given interface address */
};

/* Metrics: in `rtm_inits`, those that a message sets; in `rmx_locks`, those that stay. */
enum : unsigned {
    RTV_MTU = 0x1,
    RTV_HOPCOUNT = 0x2,
    RTV_EXPIRE = 0x4,
    RTV_RPIPE = 0x8,
    RTV_SPIPE = 0x10,
    RTV_SSTHRESH = 0x20,
    RTV_RTT = 0x40,
    RTV_RTTVAR = 0x80,
};

/* A message's addresses by index, and their bits in its mask. */
enum : int {
    RTAX_DST = 0,
    RTAX_GATEWAY = 1,
    RTAX_NETMASK = 2,
    RTAX_GENMASK = 3,
    RTAX_IFP = 4, /* the interface's link-level address */
    RTAX_IFA = 5, /* the interface's address */
    RTAX_AUTHOR = 6,
    RTAX_BRD = 7, /* its broadcast address, or its peer's */
    RTAX_TAG = 8,
    RTAX_MAX = 9,

    RTA_DST = 0x1,
    RTA_GATEWAY = 0x2,
    RTA_NETMASK = 0x4,
    RTA_GENMASK = 0x8,
    RTA_IFP = 0x10,
    RTA_IFA = 0x20,
    RTA_AUTHOR = 0x40,
    RTA_BRD = 0x80,
    RTA_TAG = 0x100,
};

/* What an address of that length takes in a message. */
constexpr std::size_t RT_ROUNDUP(std::size_t length)
{
    return length ? (length + 7) & ~std::size_t{7} : 8;
}

struct rt_metrics {
    std::uint64_t rmx_locks;
    std::uint64_t rmx_mtu;
    std::uint64_t rmx_hopcount;
    std::uint64_t rmx_recvpipe;
    std::uint64_t rmx_sendpipe;
    std::uint64_t rmx_ssthresh;
    std::uint64_t rmx_rtt;
    std::uint64_t rmx_rttvar;
    std::uint64_t rmx_expire; /* a second of the calendar; 0: never. Uptime inside the kernel */
    std::uint64_t rmx_pksent;
};

/* The header of every message about a route. */
struct rt_msghdr {
    std::uint16_t rtm_msglen;
    std::uint8_t rtm_version;
    std::uint8_t rtm_type;
    std::uint16_t rtm_index; /* of the interface */
    std::uint16_t rtm_zero;
    std::int32_t rtm_flags;
    std::int32_t rtm_addrs; /* RTA_ bits of what follows */
    std::int32_t rtm_pid;   /* who asked for it */
    std::int32_t rtm_seq;   /* the sender's own number, returned unchanged */
    std::int32_t rtm_errno;
    std::int32_t rtm_use;
    std::uint32_t rtm_inits; /* RTV_ bits of the metrics that are to be set */
    std::uint32_t rtm_zero2;
    rt_metrics rtm_rmx;
};
static_assert(sizeof(rt_msghdr) == 120 && offsetof(rt_msghdr, rtm_rmx) == 40);

struct if_msghdr { /* RTM_IFINFO */
    std::uint16_t ifm_msglen;
    std::uint8_t ifm_version;
    std::uint8_t ifm_type;
    std::int32_t ifm_addrs;
    std::int32_t ifm_flags;
    std::uint16_t ifm_index;
    std::uint16_t ifm_zero;
    if_data ifm_data;
};
static_assert(sizeof(if_msghdr) == 152);

struct ifa_msghdr { /* RTM_NEWADDR, RTM_DELADDR, RTM_CHGADDR */
    std::uint16_t ifam_msglen;
    std::uint8_t ifam_version;
    std::uint8_t ifam_type;
    std::uint16_t ifam_index;
    std::uint16_t ifam_zero;
    std::int32_t ifam_flags;
    std::int32_t ifam_addrs;
    std::int32_t ifam_pid;
    std::int32_t ifam_addrflags; /* of the address's own family */
    std::int32_t ifam_metric;
    std::int32_t ifam_zero2;
};
static_assert(sizeof(ifa_msghdr) == 32);

/* What happened to the interface. */
enum : std::uint16_t {
    IFAN_ARRIVAL = 0,
    IFAN_DEPARTURE = 1,
};

struct if_announcemsghdr { /* RTM_IFANNOUNCE, RTM_IEEE80211 */
    std::uint16_t ifan_msglen;
    std::uint8_t ifan_version;
    std::uint8_t ifan_type;
    std::uint16_t ifan_index;
    char ifan_name[16];
    std::uint16_t ifan_what;
};
static_assert(sizeof(if_announcemsghdr) == 24);

/* Options of a routing socket, at the level AF_ROUTE. */
enum : int {
    RO_MSGFILTER = 1,  /* one byte for each type of message that is wanted */
    RO_MISSFILTER = 2, /* RTM_MISS only for these destinations: addresses, as in a message */
};

inline constexpr unsigned RO_FILTSA_MAX = 30; /* addresses in a filter */

/* Below net.34.0: a family or 0 for all, one of these, and its argument. */
enum : int {
    NET_RT_DUMP = 1,  /* routes and neighbours */
    NET_RT_FLAGS = 2, /* those with one of these flags */
    NET_RT_OOOIFLIST = 3,
    NET_RT_OOIFLIST = 4,
    NET_RT_OIFLIST = 5,
    NET_RT_IFLIST = 6, /* interfaces and their addresses; of one interface, or of all with 0 */
};

struct rtstat { /* net.34.stats */
    std::uint64_t rts_badredirect;
    std::uint64_t rts_dynamic;    /* routes made by redirects */
    std::uint64_t rts_newgateway; /* routes changed by redirects */
    std::uint64_t rts_unreach;    /* lookups without a result */
    std::uint64_t rts_wildcard;
};
static_assert(sizeof(rtstat) == 40);
