#include "lib/libkern/entpool/keccak.h"

#include <bit>

static constexpr std::uint64_t round_constants[24] = {
    0x0000000000000001, 0x0000000000008082, 0x800000000000808a, 0x8000000080008000,
    0x000000000000808b, 0x0000000080000001, 0x8000000080008081, 0x8000000000008009,
    0x000000000000008a, 0x0000000000000088, 0x0000000080008009, 0x000000008000000a,
    0x000000008000808b, 0x800000000000008b, 0x8000000000008089, 0x8000000000008003,
    0x8000000000008002, 0x8000000000000080, 0x000000000000800a, 0x800000008000000a,
    0x8000000080008081, 0x8000000000008080, 0x0000000080000001, 0x8000000080008008,
};

/* By how much the lane at x + 5 * y is rotated. */
static constexpr int offsets[25] = {
    0,  1,  62, 28, 27, /* y = 0 */
    36, 44, 6,  55, 20, /* y = 1 */
    3,  10, 43, 25, 39, /* y = 2 */
    41, 45, 15, 21, 8,  /* y = 3 */
    18, 2,  61, 56, 14, /* y = 4 */
};

/*
 * One round, from one copy of the state to another. It makes the new lanes row by row: the five
 * that a row mixes, and the parities, are what registers can hold.
 */
[[gnu::noinline]] static void mix(const std::uint64_t *__restrict from,
                                  std::uint64_t *__restrict to, std::uint64_t round_constant)
{
    std::uint64_t columns[5], parity[5], row[5];

#pragma GCC unroll 5
    for (unsigned x = 0; x < 5; x++)
        columns[x] = from[x] ^ from[x + 5] ^ from[x + 10] ^ from[x + 15] ^ from[x + 20];
#pragma GCC unroll 5
    for (unsigned x = 0; x < 5; x++)
        parity[x] = columns[(x + 4) % 5] ^ std::rotl(columns[(x + 1) % 5], 1);

#pragma GCC unroll 5
    for (unsigned y = 0; y < 5; y++) {
#pragma GCC unroll 5
        for (unsigned x = 0; x < 5; x++) {
            unsigned column = (x + 3 * y) % 5, lane = column + 5 * x;
            row[x] = std::rotl(from[lane] ^ parity[column], offsets[lane]);
        }
#pragma GCC unroll 5
        for (unsigned x = 0; x < 5; x++)
            to[x + 5 * y] = row[x] ^ (~row[(x + 1) % 5] & row[(x + 2) % 5]);
    }
    to[0] ^= round_constant;
}

void _quarix_keccakf1600(std::uint64_t lanes[25])
{
    std::uint64_t other[25];
    for (unsigned round = 0; round < 24; round += 2) {
        mix(lanes, other, round_constants[round]);
        mix(other, lanes, round_constants[round + 1]);
    }
}
