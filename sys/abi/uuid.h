/* Universally unique identifiers. */
#pragma once

#include <cstdint>

struct uuid {
    std::uint32_t time_low;
    std::uint16_t time_mid;
    std::uint16_t time_hi_and_version;      /* the version in the top four bits */
    std::uint8_t clock_seq_hi_and_reserved; /* the variant in the top two */
    std::uint8_t clock_seq_low;
    std::uint8_t node[6];
};

static_assert(sizeof(uuid) == 16);
