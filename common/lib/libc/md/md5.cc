/*
 * Computes MD5 in a context that holds the state, the bit count and an unfinished block. Init sets
 * the starting state, each Update passes full blocks to MD5Transform, and Final pads, writes the
 * digest and clears the context. Words and the length are little-endian throughout.
 */
#include "libc/md/md5.h"

#include "kern/base/assert.h"
#include "libc/hash/blocks.h"

/* The fractions of the sines of 1, 2, 3, ... */
static constexpr std::uint32_t sines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};
// One row for each 16 steps; within a row the four distances repeat.
static constexpr std::uint8_t shifts[4][4] = {
    {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

void MD5Transform(std::uint32_t state[4], const std::uint32_t block[16])
{
    std::uint32_t x[16];
    for (unsigned i = 0; i < 16; i++)
        x[i] = reordered<std::endian::little>(block[i]);

    std::uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
#pragma GCC unroll 64
    for (unsigned i = 0; i < 64; i++) {
        std::uint32_t sum = a + sines[i];
        // Each group of 16 steps has its own mixing function and its own order through the block.
        // Step 17 reads x[6], as 5 * 17 + 1 = 86, step 33 reads x[8] and step 49 reads x[7], so
        // every group uses each word once.
        switch (i / 16) {
        case 0:
            sum += (d ^ (b & (c ^ d))) + x[i];
            break;
        case 1:
            sum += (c ^ (d & (b ^ c))) + x[(5 * i + 1) % 16];
            break;
        case 2:
            sum += (b ^ c ^ d) + x[(3 * i + 5) % 16];
            break;
        default:
            sum += (c ^ (b | ~d)) + x[7 * i % 16];
        }
        // The old b must be in c before b changes, and b then grows by the rotated sum on top of
        // its old value.
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, shifts[i / 16][i % 4]);
    }
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
}

// Writes whole words as little-endian bytes. The length counts bytes, and a remainder below four
// would be left out.
static void Encode(std::uint8_t *output, const std::uint32_t *input, std::size_t length)
{
    for (std::size_t i = 0; i < length / sizeof(*input); i++)
        reinterpret_cast<le32 *>(output)[i] = input[i];
}

void MD5Init(md5_context *context)
{
    KASSERT(context != 0);
    *context = {.state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}};
}

void MD5Update(md5_context *context, const std::uint8_t *input, std::size_t length)
{
    KASSERT(context != 0);
    KASSERT(input != 0);

    // Read before count_bits adds the new length, since it must tell how many bytes already wait.
    std::size_t used = context->count[0] / 8 % sizeof(context->buffer);
    count_bits(context->count, length);
    absorb_message<MD5Transform>(context->state, context->buffer, used, input, length);
}

void MD5Final(std::uint8_t digest[16], md5_context *context)
{
    KASSERT(digest != 0);
    KASSERT(context != 0);

    // The low word of the length comes first, the reverse of the SHA digests.
    finish_message<MD5Transform>(context->state, context->buffer,
                                 context->count[0] / 8 % sizeof(context->buffer),
                                 reordered<std::endian::little>(context->count[0]),
                                 reordered<std::endian::little>(context->count[1]));
    Encode(digest, context->state, 16);
    // Wipes the state and any message bytes in the buffer, so the context needs MD5Init before it
    // is used again.
    explicit_memset(context, 0, sizeof(*context));
}
