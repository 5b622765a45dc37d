/* What the master says at regular intervals, to 224.0.0.18 with a time to live of 255. */
#pragma once

#include "lib/libkern/byteorder.h"

inline constexpr std::uint8_t CARP_VERSION = 2;
inline constexpr std::uint8_t CARP_ADVERTISEMENT = 1; /* the only type */
inline constexpr std::uint8_t CARP_AUTHLEN = 7;
inline constexpr std::uint8_t CARP_DFLTTL = 255; /* it never went through a router */
inline constexpr std::uint32_t INADDR_CARP_GROUP = 0xe0000012;

struct carp_header {
    std::uint8_t carp_vertype; /* version above, type below */
    std::uint8_t carp_vhid;
    std::uint8_t carp_advskew;
    std::uint8_t carp_authlen; /* words of what follows the checksum */
    std::uint8_t carp_pad1;
    std::uint8_t carp_advbase;
    be16 carp_cksum;
    be64 carp_counter; /* so that no two messages are the same */
    std::uint8_t carp_md[20];
};
static_assert(sizeof(carp_header) == 36);
