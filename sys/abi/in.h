/*
 * IPv4 as programs see it: addresses, protocols, socket options, and the records of the commands
 * for an interface's addresses.
 */
#pragma once

#include "lib/libkern/byteorder.h"
#include <cstddef>
#include <cstdint>

struct in_addr {
    aligned_be32 s_addr;

    friend constexpr bool operator==(in_addr a, in_addr b) { return a.s_addr == b.s_addr; }
};

struct sockaddr_in {
    std::uint8_t sin_len;
    std::uint8_t sin_family;
    aligned_be16 sin_port; /* 0: none */
    in_addr sin_addr;
    std::uint8_t sin_zero[8];
};
static_assert(sizeof(sockaddr_in) == 16 && alignof(sockaddr_in) == 4);

enum : std::uint32_t {
    INADDR_ANY = 0x00000000,
    INADDR_LOOPBACK = 0x7f000001,
    INADDR_UNSPEC_GROUP = 0xe0000000, /* 224.0.0.0: groups that never leave their link begin here */
    INADDR_ALLHOSTS_GROUP = 0xe0000001,
    INADDR_BROADCAST = 0xffffffff,
};

enum : int {
    IPPROTO_IP = 0,
    IPPROTO_ICMP = 1,
    IPPROTO_IGMP = 2,
    IPPROTO_IPV4 = 4, /* a datagram within another */
    IPPROTO_TCP = 6,
    IPPROTO_UDP = 17,
    IPPROTO_CARP = 112,
    IPPROTO_L2TP = 115,
    IPPROTO_RAW = 255,
};

inline constexpr int IPPORT_RESERVED = 1024; /* ports below are the superuser's */

/* Options of sockets at the level IPPROTO_IP: an int, where nothing else is said. */
enum : int {
    IP_OPTIONS = 1, /* the options of each datagram, as they stand in its header */
    IP_HDRINCL = 2, /* raw: the program writes the header */
    IP_TOS = 3,
    IP_TTL = 4,
    IP_RECVOPTS = 5,
    IP_RECVRETOPTS = 6,
    IP_RECVDSTADDR = 7, /* also a control message: the datagram's source, an in_addr */
    IP_SENDSRCADDR = IP_RECVDSTADDR,
    IP_RETOPTS = 8,
    IP_MULTICAST_IF = 9,     /* in_addr: an interface's, or its index as 0.0.0.n */
    IP_MULTICAST_TTL = 10,   /* a byte, or an int */
    IP_MULTICAST_LOOP = 11,  /* the same */
    IP_ADD_MEMBERSHIP = 12,  /* ip_mreq */
    IP_DROP_MEMBERSHIP = 13, /* ip_mreq */
    IP_PORTALGO = 18,
    IP_PORTRANGE = 19,
    IP_RECVIF = 20,
    IP_ERRORMTU = 21, /* what the last datagram was too large for */
    IP_RECVTTL = 23,
    IP_MINTTL = 24,
    IP_PKTINFO = 25, /* in_pktinfo, also in a control message */
    IP_RECVPKTINFO = 26,
    IP_BINDANY = 27,
};

/* And at the level IPPROTO_UDP. */
enum : int {
    UDP_ENCAP = 100, /* what the datagrams carry: 0, or this */
    UDP_ENCAP_ESPINUDP = 2,
};

/* IP_PORTRANGE: where the system takes a port from that the program leaves to it. */
enum : int {
    IP_PORTRANGE_DEFAULT = 0,
    IP_PORTRANGE_HIGH = 1,
    IP_PORTRANGE_LOW = 2, /* those for which one must be the superuser */
};

struct ip_mreq {
    in_addr imr_multiaddr;
    in_addr imr_interface; /* INADDR_ANY: by the route to the group */
};

struct in_pktinfo {
    in_addr ipi_addr;
    std::uint32_t ipi_ifindex;
};

/* IFIOC_ADDALIAS and IFIOC_GETALIAS. */
struct in_alias_request {
    char ifra_name[16];
    sockaddr_in ifra_addr;
    sockaddr_in ifra_dstaddr; /* or the broadcast address */
    sockaddr_in ifra_mask;
};
static_assert(sizeof(in_alias_request) == 64);

/* What IFIOC_GETADDRFLAGS_IN tells of an address. */
enum : std::uint32_t {
    IN_ADDRF_TENTATIVE = 0x1,  /* not used yet: does somebody else have it? */
    IN_ADDRF_DUPLICATED = 0x2, /* somebody has */
    IN_ADDRF_DETACHED = 0x4,   /* the link is down */
    IN_ADDRF_TRYTENTATIVE = 0x8,
};

/* IFIOC_GETNEIGHBOR_IN: what is known of a neighbour's link-level address. */
struct in_neighbor_info {
    char ifnb_name[16];
    in_addr ifnb_addr;
    std::int32_t ifnb_asked; /* how often */
    std::int32_t ifnb_state;
    std::int32_t ifnb_expire; /* seconds since 1970; 0: never */
};
static_assert(sizeof(in_neighbor_info) == 32);

/* The setting net.inet.multicast.INDEX: an array of an interface's groups. */
struct in_multicast_record {
    in_addr imc_ifaddr;
    in_addr imc_group;
    std::uint32_t imc_refcount; /* how many joined */
};
static_assert(sizeof(in_multicast_record) == 12);
