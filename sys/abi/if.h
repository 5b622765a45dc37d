/*
 * Network interfaces as programs see them: their flags, and the records of the commands in
 * `abi/sockio.h`. Each record begins with the name of the interface that it is about.
 */
#pragma once

#include "abi/socket.h"
#include "abi/types.h"
#include <cstddef>

inline constexpr std::size_t IFNAMSIZ = 16;    /* with the NUL */
inline constexpr std::size_t IFDESCRSIZE = 64; /* so is this */

enum : std::uint16_t {
    IFF_UP = 0x1,
    IFF_BROADCAST = 0x2,
    IFF_LOOPBACK = 0x8,
    IFF_PTP = 0x10,        /* there is one station at the other end */
    IFF_UNNUMBERED = 0x20, /* its addresses install no routes of their own */
    IFF_RUNNING = 0x40,
    IFF_NORESOLVE = 0x80, /* link-layer addresses are not asked for */
    IFF_PROMISC = 0x100,  /* receives what is sent to others, too */
    IFF_ALLMULTI = 0x200,
    IFF_TXBUSY = 0x400,  /* the driver takes the next packet when it has sent one */
    IFF_SIMPLEX = 0x800, /* does not hear its own transmissions */
    IFF_LINK0 = 0x1000,  /* what these mean is up to the driver */
    IFF_LINK1 = 0x2000,
    IFF_LINK2 = 0x4000,
    IFF_MULTICAST = 0x8000,

    IFF_FIXED_MASK = 0x8f52, /* only the kernel changes these */
    IFF_USER_MASK = 0x70ad,  /* and IFIOC_SETFLAGS these */
};

enum if_type_number : std::uint8_t {
    IFT_OTHER = 1,
    IFT_ETHER = 6,
    IFT_TOKENRING = 9,
    IFT_FDDI = 15,
    IFT_PPP = 23,
    IFT_LOOP = 24,
    IFT_CARP = 248,
};

enum if_link : std::int32_t {
    IF_LINK_UNKNOWN = 0,
    IF_LINK_DOWN = 1,
    IF_LINK_UP = 2,
};

/* Work that the hardware does for the protocols. */
enum : std::uint32_t {
    IFCAP_TSO4 = 0x80,
    IFCAP_IP4CSUM_RX = 0x100,
    IFCAP_IP4CSUM_TX = 0x200,
    IFCAP_TCP4CSUM_RX = 0x400,
    IFCAP_TCP4CSUM_TX = 0x800,
    IFCAP_UDP4CSUM_RX = 0x1000,
    IFCAP_UDP4CSUM_TX = 0x2000,
    IFCAP_TCP6CSUM_RX = 0x4000,
    IFCAP_TCP6CSUM_TX = 0x8000,
    IFCAP_UDP6CSUM_RX = 0x10000,
    IFCAP_UDP6CSUM_TX = 0x20000,
    IFCAP_TSO6 = 0x40000,
};

/* What most commands take. The command tells which member of the union it is about. */
struct ifreq {
    char ifr_name[IFNAMSIZ];
    union {
        sockaddr ifr_addr;
        sockaddr_storage ifr_space;
        std::int16_t ifr_flags;
        std::uint32_t ifr_addrflags;
        std::int32_t ifr_metric;
        std::int32_t ifr_mtu;
        std::int32_t ifr_index;
        std::int32_t ifr_dlt;
        std::int32_t ifr_media;
        std::uint32_t ifr_data; /* the address of a record of the program's */
        struct {
            std::uint32_t ifr_buflen;
            std::uint32_t ifr_buf;
        };
    };
};
static_assert(sizeof(ifreq) == 144 && offsetof(ifreq, ifr_buf) == 20);

/* IFIOC_GETCONF: an array of ifreq, one for each address or interface without any. */
struct ifconf {
    std::int32_t ifc_len;  /* of the buffer; then, of what is there */
    std::uint32_t ifc_buf; /* 0: only tell how long it would be */
};
static_assert(sizeof(ifconf) == 8);

/* An interface's properties and counters, in the order of `if_counter`. */
struct if_data {
    std::uint8_t ifi_type;
    std::uint8_t ifi_addrlen;
    std::uint8_t ifi_hdrlen;
    std::int32_t ifi_link_state;
    std::uint64_t ifi_mtu;
    std::int64_t ifi_metric;
    std::uint64_t ifi_baudrate; /* bits a second */
    std::uint64_t ifi_counters[11];
    timespec ifi_lastchange; /* went up or down, or its counters were cleared */
};
static_assert(sizeof(if_data) == 136 && offsetof(if_data, ifi_lastchange) == 120);

enum if_counter : unsigned {
    IF_STAT_IPACKETS,
    IF_STAT_IERRORS,
    IF_STAT_OPACKETS,
    IF_STAT_OERRORS,
    IF_STAT_SPARE4,
    IF_STAT_IBYTES,
    IF_STAT_OBYTES,
    IF_STAT_IMCASTS,
    IF_STAT_OMCASTS,
    IF_STAT_IQDROPS, /* received, and dropped before a protocol saw them */
    IF_STAT_NOPROTO, /* received for protocols that there are not */
    IF_STAT_COUNT,
};
static_assert(sizeof(if_data::ifi_counters) == IF_STAT_COUNT * 8);

struct if_data_request {
    char ifdr_name[IFNAMSIZ];
    if_data ifdr_data;
};
static_assert(sizeof(if_data_request) == 152);

struct if_capabilities_request {
    char ifcr_name[IFNAMSIZ];
    std::uint64_t ifcr_capabilities;
    std::uint64_t ifcr_capenable;
};
static_assert(sizeof(if_capabilities_request) == 32);

/* IFIOC_CLONE_LIST: names of IFNAMSIZ bytes, of the kinds of interfaces that can be created. */
struct if_cloners_request {
    std::int32_t ifcl_total;
    std::int32_t ifcl_count; /* room in the buffer */
    std::uint32_t ifcl_buffer;
};
static_assert(sizeof(if_cloners_request) == 12);

/* How much an address is preferred as the source of packets. */
struct if_preference_request {
    char ifpr_name[IFNAMSIZ];
    std::int16_t ifpr_preference;
    alignas(8) sockaddr_storage ifpr_addr;
};
static_assert(sizeof(if_preference_request) == 152 &&
              offsetof(if_preference_request, ifpr_addr) == 24);

/* An address and how many of its leading bits make the network. */
struct if_prefixaddr_request {
    char iflr_name[IFNAMSIZ];
    std::uint32_t iflr_flags;
    std::uint32_t iflr_prefixlen;
    sockaddr_storage iflr_addr;
    sockaddr_storage iflr_dstaddr;
};
static_assert(sizeof(if_prefixaddr_request) == 280);

/* `iflr_flags` */
enum : std::uint32_t {
    IFLR_PREFIX = 0x8000,  /* the prefix length is given */
    IFLR_ACTIVE = 0x4000,  /* the link-level address in use */
    IFLR_FACTORY = 0x2000, /* the one that the hardware came with */
};

/* IFIOC_GETMEDIA. What the words mean stands in `net/interface/ioctl/media.h`. */
struct if_media_request {
    char ifm_name[IFNAMSIZ];
    std::int32_t ifm_current;
    std::int32_t ifm_mask;
    std::int32_t ifm_status;
    std::int32_t ifm_active;
    std::int32_t ifm_count;  /* room in the list; then, how many there are */
    std::uint32_t ifm_ulist; /* an array of media words */
};
static_assert(sizeof(if_media_request) == 40);
