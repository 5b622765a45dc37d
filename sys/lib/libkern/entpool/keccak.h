/* The permutation Keccak-f[1600] of FIPS 202, on lanes in the machine's byte order. */
#pragma once

#include <cstdint>

extern "C" void _quarix_keccakf1600(std::uint64_t lanes[25]);
