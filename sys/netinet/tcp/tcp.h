/*
 * The header of a TCP segment as it stands on the wire, RFC 793.
 */
#pragma once

#include "lib/libkern/byteorder.h"

/* `th_flags` */
enum : std::uint8_t {
    TH_FIN = 0x01,
    TH_SYN = 0x02,
    TH_RST = 0x04,
    TH_PUSH = 0x08,
    TH_ACK = 0x10,
    TH_URG = 0x20,
    TH_ECE = 0x40, /* congestion was met on the way here */
    TH_CWR = 0x80, /* the sender has slowed down because of that */
};

/* Options: most go on with their length. */
enum : std::uint8_t {
    TCPOPT_EOL = 0,
    TCPOPT_NOP = 1,
    TCPOPT_MAXSEG = 2,
    TCPOPT_WINDOW = 3, /* how far windows are shifted */
    TCPOPT_SACK_PERMITTED = 4,
    TCPOPT_SACK = 5,
    TCPOPT_TIMESTAMP = 8,

    TCPOLEN_MAXSEG = 4,
    TCPOLEN_WINDOW = 3,
    TCPOLEN_SACK_PERMITTED = 2,
    TCPOLEN_TIMESTAMP = 10,
};

inline constexpr unsigned TCP_MAXOPTIONS = 40;
inline constexpr unsigned TCP_MAX_WINSHIFT = 14;
inline constexpr int TCP_MAXWIN = 65535;          /* unshifted */
inline constexpr int TCP_ORDINARY_SEGMENT = 1460; /* what an Ethernet frame has room for */

struct tcp_header {
    aligned_be16 th_sport;
    aligned_be16 th_dport;
    aligned_be32 th_seq;
    aligned_be32 th_ack;
    std::uint8_t th_offx2; /* in its high half, the header's length in words of four bytes */
    std::uint8_t th_flags;
    aligned_be16 th_win;
    aligned_be16 th_sum;
    aligned_be16 th_urp;

    constexpr unsigned header_length() const { return (th_offx2 >> 4) * 4u; } /* with options */
    constexpr void set_header_length(unsigned bytes) { th_offx2 = std::uint8_t(bytes / 4 << 4); }
};
static_assert(sizeof(tcp_header) == 20);
