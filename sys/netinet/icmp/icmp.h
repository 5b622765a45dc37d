/*
 * ICMP messages as they stand on the wire, RFC 792.
 */
#pragma once

#include "netinet/ip/ip.h"

/* Requests and their replies. */
struct icmp_query {
    aligned_be16 id;
    aligned_be16 seq;
};

/* ICMP_UNREACH_NEEDFRAG. */
struct icmp_too_large {
    aligned_be16 unused;
    aligned_be16 nextmtu; /* what would fit; 0: unknown */
};

/* What an error quotes, or else the message's data, follows at once. */
struct icmp_header {
    std::uint8_t icmp_type;
    std::uint8_t icmp_code;
    aligned_be16 icmp_cksum;
    union {
        std::uint8_t icmp_pointer; /* ICMP_PARAMPROB: the byte at fault */
        in_addr icmp_gateway;      /* ICMP_REDIRECT */
        icmp_query icmp_echo;
        icmp_too_large icmp_pmtu;
    };

    const ip_header *quoted() const { return reinterpret_cast<const ip_header *>(this + 1); }
};
static_assert(sizeof(icmp_header) == 8);

inline constexpr unsigned ICMP_ADVLENMIN = 8 + 20 + 8; /* of an error with what it quotes */

enum : std::uint8_t {
    ICMP_ECHOREPLY = 0,
    ICMP_UNREACH = 3,
    ICMP_SOURCEQUENCH = 4,
    ICMP_REDIRECT = 5,
    ICMP_ECHO = 8,
    ICMP_ROUTERADVERT = 9,
    ICMP_ROUTERSOLICIT = 10,
    ICMP_TIMXCEED = 11,
    ICMP_PARAMPROB = 12,
    ICMP_TSTAMP = 13,
    ICMP_TSTAMPREPLY = 14,
    ICMP_IREQ = 15,
    ICMP_IREQREPLY = 16,
    ICMP_MASKREQ = 17,
    ICMP_MASKREPLY = 18,
    ICMP_MAXTYPE = 40,
};

/* `icmp_code` */
enum : std::uint8_t {
    ICMP_UNREACH_NET = 0,
    ICMP_UNREACH_HOST = 1,
    ICMP_UNREACH_PROTOCOL = 2,
    ICMP_UNREACH_PORT = 3,
    ICMP_UNREACH_NEEDFRAG = 4,
    ICMP_UNREACH_SRCFAIL = 5,
    ICMP_UNREACH_NET_PROHIB = 9,

    ICMP_REDIRECT_HOST = 1,

    ICMP_TIMXCEED_INTRANS = 0,
    ICMP_TIMXCEED_REASS = 1,
};
