/*
 * The header of an IPv4 datagram as it stands on the wire, RFC 791. Where the kernel looks at one,
 * it lies at a multiple of four bytes.
 */
#pragma once

#include "abi/in.h"
#include "lib/libkern/byteorder.h"

struct ip_header {
    std::uint8_t ip_vhl; /* version, and the header's length in words of four bytes */
    std::uint8_t ip_tos;
    aligned_be16 ip_len; /* of the datagram, with its header */
    aligned_be16 ip_id;
    aligned_be16 ip_off; /* flags, and where a fragment belongs, in units of eight bytes */
    std::uint8_t ip_ttl;
    std::uint8_t ip_p;
    aligned_be16 ip_sum;
    in_addr ip_src;
    in_addr ip_dst;

    constexpr unsigned version() const { return ip_vhl >> 4; }
    constexpr unsigned header_length() const { return (ip_vhl & 0xfu) * 4; } /* with options */
    constexpr void set_header_length(unsigned bytes) { ip_vhl = std::uint8_t(4 << 4 | bytes / 4); }
};
static_assert(sizeof(ip_header) == 20);

inline constexpr unsigned IP_MAXHEADER = 60;
inline constexpr int IP_MAXPACKET = 65535;

/* `ip_off` */
enum : std::uint16_t {
    IP_RF = 0x8000, /* reserved */
    IP_DF = 0x4000, /* don't fragment */
    IP_MF = 0x2000, /* more fragments follow */
    IP_OFFMASK = 0x1fff,
};

/* Types of options. All but the first two go on with their length, and most with a pointer. */
enum : std::uint8_t {
    IPOPT_EOL = 0,
    IPOPT_NOP = 1,
    IPOPT_RR = 7,
    IPOPT_TS = 68,
    IPOPT_SECURITY = 130,
    IPOPT_LSRR = 131,
    IPOPT_SSRR = 137,

    IPOPT_COPIED = 0x80, /* this bit: every fragment has it, too */
};

/* Where things stand in an option. */
enum : unsigned {
    IPOPT_OPTVAL = 0,
    IPOPT_OLEN = 1,
    IPOPT_OFFSET = 2, /* counted from 1 */
    IPOPT_MINOFF = 4, /* its smallest value: behind itself */
};

/* The low half of a timestamp option's fourth byte. */
enum : std::uint8_t {
    IPOPT_TS_TSONLY = 0,
    IPOPT_TS_TSANDADDR = 1,
    IPOPT_TS_PRESPEC = 3,
};
