/*
 * Computes SHA-1 in a context that holds the state, the bit count and an unfinished block. Init
 * sets the starting state, each Update passes full blocks to SHA1Transform, and Final pads the
 * message and writes the state as big-endian words.
 */
#include "libc/hash/sha1.h"

#include "kern/base/assert.h"
#include "libc/hash/blocks.h"

void SHA1Transform(std::uint32_t state[5], const std::uint32_t block[16])
{
    // A ring of the last 16 schedule words is enough. In round 16, w[0] still holds word 0 and is
    // mixed with words 13, 8 and 2.
    std::uint32_t w[16];
    std::uint32_t a = state[0], b = state[1], c = state[2], d = state[3], e = state[4];

#pragma GCC unroll 80
    for (unsigned i = 0; i < 80; i++) {
        std::uint32_t &word = w[i % 16];
        if (i < 16)
            word = reordered<std::endian::big>(block[i]);
        else
            word = std::rotl(w[(i - 3) % 16] ^ w[(i - 8) % 16] ^ w[(i - 14) % 16] ^ word, 1);

        std::uint32_t f = i < 20   ? (d ^ (b & (c ^ d))) + 0x5a827999
                          : i < 40 ? (b ^ c ^ d) + 0x6ed9eba1
                          : i < 60 ? ((b & c) | (d & (b | c))) + 0x8f1bbcdc
                                   : (b ^ c ^ d) + 0xca62c1d6;
        std::uint32_t next = std::rotl(a, 5) + f + e + word;
        e = d;
        d = c;
        c = std::rotl(b, 30);
        b = a;
        a = next;
    }
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
    state[4] += e;
}

void SHA1Init(sha1_context *context)
{
    KASSERT(context != 0);
    *context = {.state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0}};
}

void SHA1Update(sha1_context *context, const std::uint8_t *data, std::size_t length)
{
    KASSERT(context != 0);
    KASSERT(data != 0);

    // Must be read before the count grows. The low word may wrap, since 2^32 bits are a whole
    // number of blocks.
    std::size_t used = context->count[0] / 8 % sizeof(context->buffer);
    count_bits(context->count, length);
    absorb_message<SHA1Transform>(context->state, context->buffer, used, data, length);
}

void SHA1Final(std::uint8_t digest[20], sha1_context *context)
{
    KASSERT(digest != 0);
    KASSERT(context != 0);

    // The length goes in with its high word first.
    finish_message<SHA1Transform>(context->state, context->buffer,
                                  context->count[0] / 8 % sizeof(context->buffer),
                                  reordered<std::endian::big>(context->count[1]),
                                  reordered<std::endian::big>(context->count[0]));
    for (unsigned i = 0; i < 5; i++)
        reinterpret_cast<be32 *>(digest)[i] = context->state[i];
}
