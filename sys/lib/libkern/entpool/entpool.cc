/*
 * Samples are XORed into the state at P->i, which climbs to FULL; a permutation mixes the state
 * and sets it back to 0. entpool_enter() permutes whenever it needs room, while
 * entpool_enter_nostir() stops short and leaves that to a later call.
 */
#include "lib/libkern/entpool/entpool.h"

#include "kern/base/assert.h"
#include "lib/libkern/byteorder.h"
#include "lib/libkern/entpool/keccak.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

static constexpr unsigned RATE = 168;

/* The last byte of the rate takes no samples and gives no output: it marks what was erased. */
static constexpr unsigned FULL = RATE - 1;

static void entpool_permute(entpool *P)
{
    // The permutation wants lanes as the machine's numbers, but the pool defines its state by
    // bytes, so lanes are converted before and after.
    for (std::uint64_t &lane : P->s.u64)
        lane = reordered<std::endian::little>(lane);
    _quarix_keccakf1600(P->s.u64);
    for (std::uint64_t &lane : P->s.u64)
        lane = reordered<std::endian::little>(lane);
    P->i = 0;
}

static void enter_byte(entpool *P, std::uint8_t byte)
{
    if (P->i == FULL)
        entpool_permute(P);
    P->s.u8[P->i++] ^= byte;
}

void entpool_stir(entpool *P)
{
    KASSERT_TEXT(P->i <= FULL, "P->i <= RATE-1");
    if (P->i == FULL)
        entpool_permute(P);
    KASSERT_TEXT(P->i < FULL, "P->i < RATE-1");
}

void entpool_enter(entpool *P, const void *data, std::size_t length)
{
    KASSERT_TEXT(P->i <= FULL, "P->i <= RATE-1");
    if (length == 0)
        return;

    /* Seven bits of the length in a byte, so that no two series of samples look alike. */
    std::size_t n = length;
    // A length of 200 becomes 0xc8, 0x01: the top bit says that more follows.
    for (; n >= 0x80; n >>= 7)
        enter_byte(P, std::uint8_t(n | 0x80));
    enter_byte(P, std::uint8_t(n));

    auto *bytes = static_cast<const std::uint8_t *>(data);
    for (std::size_t i = 0; i < length; i++)
        enter_byte(P, bytes[i]);
    entpool_stir(P);
}

bool entpool_enter_nostir(entpool *P, const void *data, std::size_t length)
{
    KASSERT_TEXT(P->i <= FULL, "P->i <= RATE-1");
    if (P->i == FULL)
        return false;

    auto *bytes = static_cast<const std::uint8_t *>(data);
    std::uint8_t *at = P->s.u8 + P->i;
    // The length byte needs a place too, and 0x7f keeps it to one byte. At P->i = 128, 38 bytes of
    // data fit.
    std::size_t part = min(length, min<std::size_t>(0x7f, FULL - 1 - P->i));
    *at++ ^= std::uint8_t(part);
    for (std::size_t i = 0; i < part; i++)
        *at++ ^= bytes[i];
    P->i += part + 1;
    return part == length;
}

void entpool_extract(entpool *P, void *buffer, std::size_t length)
{
    KASSERT_TEXT(P->i <= FULL, "P->i <= RATE-1");
    // At 0 nothing has been entered since the last permutation, so none is due.
    if (P->i != 0)
        entpool_permute(P);

    auto *to = static_cast<std::uint8_t *>(buffer);
    while (length != 0) {
        std::size_t part = min<std::size_t>(length, FULL);
        memcpy(to, P->s.u8, part);
        memset(P->s.u8, 0, FULL);
        P->s.u8[FULL] ^= 0x80;
        entpool_permute(P);
        to += part;
        length -= part;
    }
}
