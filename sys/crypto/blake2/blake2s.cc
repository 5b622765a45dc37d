/*
 * Computes BLAKE2s digests of 1 to 32 bytes, with an optional key, and offers them as a kernel
 * module that tests itself when loaded. A caller runs blake2s_init, any number of blake2s_update
 * and one blake2s_final on the same state; blake2s does all three. Input collects in a 64-byte
 * buffer, and the running byte count goes into each compression. The buffer is emptied only when
 * more input or the end arrives, because the final block needs its own flag.
 */
#include "crypto/blake2/blake2s.h"

#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "lib/libkern/byteorder.h"
#include "lib/libkern/string.h"
#include <bit>

static constexpr std::uint32_t initial[8] = {
    0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a, 0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19,
};

// One row for each round: the order in which the sixteen message words are used, two for each mix.
static constexpr std::uint8_t blake2s_sigma[10][16] = {
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
    {14, 10, 4, 8, 9, 15, 13, 6, 1, 12, 0, 2, 11, 7, 5, 3},
    {11, 8, 12, 0, 5, 2, 15, 13, 10, 14, 3, 6, 7, 1, 9, 4},
    {7, 9, 3, 1, 13, 12, 11, 14, 2, 6, 5, 10, 4, 0, 15, 8},
    {9, 0, 5, 7, 2, 4, 10, 15, 14, 1, 11, 12, 6, 8, 3, 13},
    {2, 12, 6, 10, 0, 11, 8, 3, 4, 13, 7, 5, 15, 14, 1, 9},
    {12, 5, 1, 15, 14, 13, 4, 10, 0, 7, 6, 3, 9, 2, 8, 11},
    {13, 11, 7, 14, 12, 1, 3, 9, 5, 0, 15, 4, 8, 6, 2, 10},
    {6, 15, 14, 9, 11, 3, 0, 8, 12, 2, 13, 7, 1, 4, 10, 5},
    {10, 2, 8, 4, 7, 6, 1, 5, 15, 11, 9, 14, 3, 12, 13, 0},
};

[[gnu::always_inline]] static inline void mix(std::uint32_t &a, std::uint32_t &b, std::uint32_t &c,
                                              std::uint32_t &d, std::uint32_t x, std::uint32_t y)
{
    a += b + x;
    d = std::rotr(d ^ a, 16);
    c += d;
    b = std::rotr(b ^ c, 12);
    a += b + y;
    d = std::rotr(d ^ a, 8);
    c += d;
    b = std::rotr(b ^ c, 7);
}

// count includes the bytes of this block, and last is all ones for the final block and 0 for
// others. h is both input and output.
void blake2s_compress(std::uint32_t h[8], std::uint64_t count, std::uint32_t last,
                      const std::uint8_t block[64])
{
    std::uint32_t m[16], v[16];
    // Copying allows a block at any alignment, such as one in the middle of the caller's data.
    memcpy(m, block, sizeof(m));
    for (std::uint32_t &word : m)
        word = reordered<std::endian::little>(word);
#pragma GCC unroll 8
    for (unsigned i = 0; i < 8; i++) {
        v[i] = h[i];
        v[i + 8] = initial[i];
    }
    v[12] ^= std::uint32_t(count);
    v[13] ^= std::uint32_t(count >> 32);
    v[14] ^= last;

#pragma GCC unroll 10
    for (unsigned round = 0; round < 10; round++) {
        const std::uint8_t(&s)[16] = blake2s_sigma[round];
        // The first four calls mix the columns of v, seen as a 4 by 4 square, and the next four
        // its diagonals, so a change spreads over the whole square.
        mix(v[0], v[4], v[8], v[12], m[s[0]], m[s[1]]);
        mix(v[1], v[5], v[9], v[13], m[s[2]], m[s[3]]);
        mix(v[2], v[6], v[10], v[14], m[s[4]], m[s[5]]);
        mix(v[3], v[7], v[11], v[15], m[s[6]], m[s[7]]);
        mix(v[0], v[5], v[10], v[15], m[s[8]], m[s[9]]);
        mix(v[1], v[6], v[11], v[12], m[s[10]], m[s[11]]);
        mix(v[2], v[7], v[8], v[13], m[s[12]], m[s[13]]);
        mix(v[3], v[4], v[9], v[14], m[s[14]], m[s[15]]);
    }
#pragma GCC unroll 8
    for (unsigned i = 0; i < 8; i++)
        h[i] ^= v[i] ^ v[i + 8];
}

void blake2s_init(struct blake2s *b, std::size_t dlen, const void *key, std::size_t keylen)
{
    KASSERT(0 < dlen);
    KASSERT(dlen <= 32);
    KASSERT(keylen <= 32);

    for (unsigned i = 0; i < 8; i++)
        b->h[i] = initial[i];
    // The first parameter word: digest length, key length, and 1 each for fanout and depth. For 32
    // bytes without a key, h[0] is 0x6a09e667 ^ 0x01010020 = 0x6b08e647.
    b->h[0] ^= 0x01010000 | std::uint32_t(keylen) << 8 | std::uint32_t(dlen);
    b->t = 0;
    b->nbuf = 0;
    b->dlen = dlen;
    if (keylen != 0) {
        /* The key is a block of its own. */
        memset(b->buf, 0, sizeof(b->buf));
        memcpy(b->buf, key, keylen);
        // The key block counts as waiting input. If no data follows, it is the last block, and
        // blake2s_final compresses it.
        b->nbuf = sizeof(b->buf);
    }
}

static void compress_full(struct blake2s *b, const std::uint8_t *block)
{
    // Counted before compressing, since the count has to include the block itself.
    b->t += sizeof(b->buf);
    blake2s_compress(b->h, b->t, 0, block);
}

/* A full block waits until more comes: the last one is compressed differently. */
void blake2s_update(struct blake2s *b, const void *data, std::size_t length)
{
    auto *from = static_cast<const std::uint8_t *>(data);
    std::size_t room = sizeof(b->buf) - b->nbuf;
    if (length == 0)
        return;
    // Input that just fills the buffer stays there, so room is 0 on the next call, which then
    // compresses the buffer first.
    if (length <= room) {
        memcpy(b->buf + b->nbuf, from, length);
        b->nbuf += length;
        return;
    }

    memcpy(b->buf + b->nbuf, from, room);
    compress_full(b, b->buf);
    from += room;
    length -= room;
    // Stops with 1 to 64 bytes left, never 0. Of 128 bytes given to an empty buffer, 64 are
    // compressed above and 64 are kept.
    for (; length > sizeof(b->buf); from += sizeof(b->buf), length -= sizeof(b->buf))
        compress_full(b, from);
    memcpy(b->buf, from, length);
    b->nbuf = length;
}

void blake2s_final(struct blake2s *b, void *digest)
{
    memset(b->buf + b->nbuf, 0, sizeof(b->buf) - b->nbuf);
    // Adds only the real bytes, not the zero padding.
    b->t += b->nbuf;
    blake2s_compress(b->h, b->t, ~0u, b->buf);

    le32 words[8];
    for (unsigned i = 0; i < 8; i++)
        words[i] = b->h[i];
    // A digest shorter than 32 bytes is the start of the words, in little-endian order.
    memcpy(digest, words, b->dlen);
    explicit_memset(words, 0, sizeof(words));
    // This clears the lengths too, so the state needs blake2s_init before it is used again.
    explicit_memset(b, 0, sizeof(*b));
}

void blake2s(void *digest, std::size_t dlen, const void *key, std::size_t keylen, const void *data,
             std::size_t length)
{
    struct blake2s b;
    blake2s_init(&b, dlen, key, keylen);
    blake2s_update(&b, data, length);
    blake2s_final(&b, digest);
}

int blake2s_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        // A failure halts the system, so the module never finishes loading with a hash that gives
        // wrong results.
        if (blake2s_selftest())
            panic("blake2s: self-test failed");
        aprint_debug("blake2s: self-test passed\n");
        return 0;
    case MODULE_CMD_FINI:
        return 0;
    default:
        return ENOTTY;
    }
}

constinit const modinfo blake2s_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_MISC,
    .mi_modcmd = blake2s_modcmd,
    .mi_name = "blake2s",
    .mi_required = nullptr,
};
