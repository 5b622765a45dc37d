/*
 * The header of a TCP segment as it stands on the wire, RFC 793.
 */
#pragma once

#include "lib/libkern/byteorder.h"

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
};
static_assert(sizeof(tcp_header) == 20);
