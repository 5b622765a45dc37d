/*
 * A pool that mixes random samples, and gives random bytes as unpredictable as what went in.
 *
 * It is a sponge over the permutation Keccak-f[1600]. Samples, each behind its length, are XORed
 * into the first part of the state (the rate); the permutation mixes them into all of it. Output
 * is read from the rate and then erased there, so that the state tells nothing of it.
 *
 * All zeros is an empty pool. Callers see to it that a pool has one user at a time.
 */
#pragma once

#include <cstddef>
#include <cstdint>

struct entpool {
    /* Byte k is byte k of the state in FIPS 202, on every machine. */
    union {
        std::uint8_t u8[200];
        std::uint64_t u64[25];
    } s;
    std::uint32_t i; /* where the next byte goes in; 167: nowhere before the next permutation */
};

extern "C" {
void entpool_enter(entpool *, const void *, std::size_t length);
void entpool_extract(entpool *, void *, std::size_t length);

/*
 * For interrupts: never permutes. False when not everything fitted in; the pool is full then, and
 * entpool_stir() makes room where there is time for it.
 */
bool entpool_enter_nostir(entpool *, const void *, std::size_t length);
void entpool_stir(entpool *);

int entpool_selftest(); /* 0 or -1 */
}
