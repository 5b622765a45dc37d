/* An IPv4 address in requests about neighbours. */
#pragma once

#include "abi/in.h"

struct sockaddr_inarp {
    std::uint8_t sin_len;
    std::uint8_t sin_family;
    aligned_be16 sin_port;
    in_addr sin_addr;
    in_addr sin_srcaddr;
    std::uint16_t sin_tos;
    std::uint16_t sin_other; /* SIN_PROXY */
};
static_assert(sizeof(sockaddr_inarp) == sizeof(sockaddr_in));

inline constexpr std::uint16_t SIN_PROXY = 0x1; /* answer for this neighbour */
