/*
 * The header of a UDP datagram as it stands on the wire, RFC 768.
 */
#pragma once

#include "lib/libkern/byteorder.h"

struct udp_header {
    aligned_be16 uh_sport;
    aligned_be16 uh_dport;
    aligned_be16 uh_ulen; /* with this header */
    aligned_be16 uh_sum;  /* 0: none */
};
static_assert(sizeof(udp_header) == 8);
