/*
 * SHA-256 and SHA-512 are one algorithm on words of 32 and 64 bits; the rotations and the number
 * of rounds differ. The smaller one's constants are the upper halves of the larger one's.
 */
#include "libc/hash/sha2.h"

#include "libc/hash/blocks.h"

/* The fractions of the cube roots of the first 80 primes. */
static constexpr std::uint64_t cube_roots[80] = {
    0x428a2f98d728ae22, 0x7137449123ef65cd, 0xb5c0fbcfec4d3b2f, 0xe9b5dba58189dbbc,
    0x3956c25bf348b538, 0x59f111f1b605d019, 0x923f82a4af194f9b, 0xab1c5ed5da6d8118,
    0xd807aa98a3030242, 0x12835b0145706fbe, 0x243185be4ee4b28c, 0x550c7dc3d5ffb4e2,
    0x72be5d74f27b896f, 0x80deb1fe3b1696b1, 0x9bdc06a725c71235, 0xc19bf174cf692694,
    0xe49b69c19ef14ad2, 0xefbe4786384f25e3, 0x0fc19dc68b8cd5b5, 0x240ca1cc77ac9c65,
    0x2de92c6f592b0275, 0x4a7484aa6ea6e483, 0x5cb0a9dcbd41fbd4, 0x76f988da831153b5,
    0x983e5152ee66dfab, 0xa831c66d2db43210, 0xb00327c898fb213f, 0xbf597fc7beef0ee4,
    0xc6e00bf33da88fc2, 0xd5a79147930aa725, 0x06ca6351e003826f, 0x142929670a0e6e70,
    0x27b70a8546d22ffc, 0x2e1b21385c26c926, 0x4d2c6dfc5ac42aed, 0x53380d139d95b3df,
    0x650a73548baf63de, 0x766a0abb3c77b2a8, 0x81c2c92e47edaee6, 0x92722c851482353b,
    0xa2bfe8a14cf10364, 0xa81a664bbc423001, 0xc24b8b70d0f89791, 0xc76c51a30654be30,
    0xd192e819d6ef5218, 0xd69906245565a910, 0xf40e35855771202a, 0x106aa07032bbd1b8,
    0x19a4c116b8d2d0c8, 0x1e376c085141ab53, 0x2748774cdf8eeb99, 0x34b0bcb5e19b48a8,
    0x391c0cb3c5c95a63, 0x4ed8aa4ae3418acb, 0x5b9cca4f7763e373, 0x682e6ff3d6b2b8a3,
    0x748f82ee5defb2fc, 0x78a5636f43172f60, 0x84c87814a1f0ab72, 0x8cc702081a6439ec,
    0x90befffa23631e28, 0xa4506cebde82bde9, 0xbef9a3f7b2c67915, 0xc67178f2e372532b,
    0xca273eceea26619c, 0xd186b8c721c0c207, 0xeada7dd6cde0eb1e, 0xf57d4f7fee6ed178,
    0x06f067aa72176fba, 0x0a637dc5a2c898a6, 0x113f9804bef90dae, 0x1b710b35131c471b,
    0x28db77f523047d84, 0x32caab7b40c72493, 0x3c9ebe0a15c9bebc, 0x431d67c49c100d4c,
    0x4cc5d4becb3e42b6, 0x597f299cfc657e2a, 0x5fcb6fab3ad6faec, 0x6c44198c4a475817,
};

/* The fractions of the square roots of the first 8 primes, and of the next 8. */
static constexpr std::uint64_t square_roots[2][8] = {
    {
        0x6a09e667f3bcc908,
        0xbb67ae8584caa73b,
        0x3c6ef372fe94f82b,
        0xa54ff53a5f1d36f1,
        0x510e527fade682d1,
        0x9b05688c2b3e6c1f,
        0x1f83d9abfb41bd6b,
        0x5be0cd19137e2179,
    },
    {
        0xcbbb9d5dc1059ed8,
        0x629a292a367cd507,
        0x9159015a3070dd17,
        0x152fecd8f70e5939,
        0x67332667ffc00b31,
        0x8eb44a8768581511,
        0xdb0c2e0d64f98fa7,
        0x47b5481dbefa4fa4,
    },
};

// What differs between the two word sizes. The expand rows feed rotate2, so their third number is
// a shift; the mix rows feed rotate3 and hold rotations only.
struct sha2_numbers {
    unsigned rounds;
    int expand0[3], expand1[3], mix_a[3], mix_e[3];
};

template <class Word>
static constexpr sha2_numbers numbers =
    sizeof(Word) == sizeof(std::uint32_t)
        ? sha2_numbers{64, {7, 18, 3}, {17, 19, 10}, {2, 13, 22}, {6, 11, 25}}
        : sha2_numbers{80, {1, 8, 7}, {19, 61, 6}, {28, 34, 39}, {14, 18, 41}};

// Rotates x right by three distances and combines the results with exclusive or. For a 32-bit x of
// 1 and distances 2, 13 and 22, bits 30, 19 and 10 come out set.
template <class Word>
[[gnu::always_inline]] static inline Word rotate3(Word x, const int (&by)[3])
{
    return std::rotr(x, by[0]) ^ std::rotr(x, by[1]) ^ std::rotr(x, by[2]);
}

/* The last of the three is a shift. */
template <class Word>
[[gnu::always_inline]] static inline Word rotate2(Word x, const int (&by)[3])
{
    // The shift binds tighter than the exclusive or, so it applies to x alone, and the bits it
    // pushes out are lost.
    return std::rotr(x, by[0]) ^ std::rotr(x, by[1]) ^ x >> by[2];
}

// Takes one block into the state. The schedule is made on the way, in a ring of 16 words, so the
// rounds run in groups of 16; both 64 and 80 are multiples of that.
template <class Word>
static inline void sha2_transform(Word state[8], const Word block[16])
{
    constexpr const sha2_numbers &n = numbers<Word>;
    Word w[16];
    Word a = state[0], b = state[1], c = state[2], d = state[3];
    Word e = state[4], f = state[5], g = state[6], h = state[7];

    for (unsigned round = 0; round < n.rounds; round += 16) {
#pragma GCC unroll 16
        for (unsigned i = 0; i < 16; i++) {
            // The first group loads the block. Later ones add to w[i], which still holds the word
            // from 16 rounds ago, the words from 2, 7 and 15 rounds ago. For i = 0 these are
            // w[14], w[9] and w[1]; for i = 15 the first is w[13], already renewed in this group.
            if (round == 0)
                w[i] = reordered<std::endian::big>(block[i]);
            else
                w[i] += rotate2(w[(i + 14) % 16], n.expand1) + w[(i + 9) % 16] +
                        rotate2(w[(i + 1) % 16], n.expand0);

            // For 32-bit words the shift is 32 and keeps the upper half: 0x428a2f98d728ae22
            // becomes 0x428a2f98. For 64-bit words it is 0.
            Word constant = cube_roots[round + i] >> (64 - 8 * sizeof(Word));
            // The term with f and g takes the bit of f where e has a 1, and the bit of g
            // elsewhere.
            Word sum = h + rotate3(e, n.mix_e) + (g ^ (e & (f ^ g))) + constant + w[i];
            // The variables move along by one place, from the end backwards, so that each is
            // copied before it is overwritten. In particular e needs the old d.
            h = g;
            g = f;
            f = e;
            e = d + sum;
            d = c;
            c = b;
            b = a;
            // After the move b, c and d hold the old a, b and c, and the majority of their bits is
            // taken.
            a = sum + rotate3(b, n.mix_a) + ((b & c) | (d & (b | c)));
        }
    }
    // The result is added to the state the block started from, not put in its place, so every
    // block depends on all before it.
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
    state[4] += e;
    state[5] += f;
    state[6] += g;
    state[7] += h;
}

int SHA256_Transform(std::uint32_t state[8], const std::uint32_t block[16])
{
    sha2_transform(state, block);
    return 1;
}

int SHA224_Transform(std::uint32_t state[8], const std::uint32_t block[16])
{
    // SHA-224 shares the rounds of SHA-256; only its starting state and the length of its digest
    // differ.
    return SHA256_Transform(state, block);
}

int SHA512_Transform(std::uint64_t state[8], const std::uint64_t block[16])
{
    sha2_transform(state, block);
    return 1;
}

int SHA384_Transform(std::uint64_t state[8], const std::uint64_t block[16])
{
    return SHA512_Transform(state, block);
}

/* A context in its first state: from that half of the roots which `shift` selects. */
template <class Context>
static int sha2_init(Context *context, const std::uint64_t (&roots)[8], unsigned shift)
{
    // A null context is left alone and still answered with 1.
    if (!context)
        return 1;
    *context = {};
    for (unsigned i = 0; i < 8; i++)
        context->state[i] = roots[i] >> shift;
    return 1;
}

int SHA224_Init(sha224_context *context)
{
    // With no shift, storing into a 32-bit state keeps the lower half of each root:
    // 0xcbbb9d5dc1059ed8 becomes 0xc1059ed8.
    return sha2_init(context, square_roots[1], 0);
}

int SHA256_Init(sha256_context *context)
{
    // Here the upper halves are wanted: 0x6a09e667f3bcc908 becomes 0x6a09e667.
    return sha2_init(context, square_roots[0], 32);
}

int SHA384_Init(sha384_context *context)
{
    return sha2_init(context, square_roots[1], 0);
}

int SHA512_Init(sha512_context *context)
{
    return sha2_init(context, square_roots[0], 0);
}

int SHA256_Update(sha256_context *context, const void *data, std::size_t length)
{
    // Returns before data is looked at, so it may be null when the length is 0.
    if (length == 0)
        return 1;
    // Taken before the count grows, as it tells where the waiting bytes end: after 70 bytes the
    // count is 560 bits and 6 bytes wait.
    std::size_t used = context->bitcount / 8 % sizeof(context->buffer);
    context->bitcount += std::uint64_t(length) << 3;
    absorb_message<SHA256_Transform>(context->state, context->buffer, used, data, length);
    return 1;
}

int SHA224_Update(sha224_context *context, const void *data, std::size_t length)
{
    return SHA256_Update(context, data, length);
}

int SHA512_Update(sha512_context *context, const void *data, std::size_t length)
{
    if (length == 0)
        return 1;
    // The low word is enough even after it has wrapped, because 2^64 bits are a whole number of
    // 128-byte blocks.
    std::size_t used = context->bitcount[0] / 8 % sizeof(context->buffer);
    count_bits(context->bitcount, length);
    absorb_message<SHA512_Transform>(context->state, context->buffer, used, data, length);
    return 1;
}

int SHA384_Update(sha384_context *context, const void *data, std::size_t length)
{
    return SHA512_Update(context, data, length);
}

/* The digest is the beginning of the state as a big-endian text. */
template <class Word>
static void write_digest(std::uint8_t *digest, Word (&state)[8], std::size_t length)
{
    // Swaps the state in place, so hashing cannot go on from it afterwards; the callers clear the
    // context next.
    for (Word &word : state)
        word = reordered<std::endian::big>(word);
    // A shorter digest just stops earlier: 28 of 32 bytes for SHA-224, 48 of 64 for SHA-384.
    memcpy(digest, state, length);
}

// Common end of SHA-224 and SHA-256, which differ here only in length. The length must not exceed
// the 32 bytes of the state.
int SHA224_256_Final(std::uint8_t *digest, sha256_context *context, std::size_t length)
{
    if (digest) {
        std::uint64_t bits = context->bitcount;
        // The 64-bit count is split, high half first. After "abc" the two words are 0 and 24.
        finish_message<SHA256_Transform>(context->state, context->buffer,
                                         bits / 8 % sizeof(context->buffer),
                                         reordered<std::endian::big>(std::uint32_t(bits >> 32)),
                                         reordered<std::endian::big>(std::uint32_t(bits)));
        write_digest(digest, context->state, length);
    }
    // Also reached without a digest. A plain memset could be dropped by the compiler where the
    // context is not read again; this one may not be.
    explicit_memset(context, 0, sizeof(*context));
    return 1;
}

int SHA224_Final(std::uint8_t digest[28], sha224_context *context)
{
    return SHA224_256_Final(digest, context, 28);
}

int SHA256_Final(std::uint8_t digest[32], sha256_context *context)
{
    return SHA224_256_Final(digest, context, 32);
}

// Pads and takes in the last block, but leaves the state words in the machine's byte order;
// write_digest turns them into bytes. The context is not cleared here.
int SHA512_Last(sha512_context *context)
{
    finish_message<SHA512_Transform>(context->state, context->buffer,
                                     context->bitcount[0] / 8 % sizeof(context->buffer),
                                     reordered<std::endian::big>(context->bitcount[1]),
                                     reordered<std::endian::big>(context->bitcount[0]));
    return 1;
}

// Common end of SHA-384 and SHA-512. Without a digest the padding is skipped and the context only
// cleared.
static int sha2_finish(std::uint8_t *digest, sha512_context *context, std::size_t length)
{
    if (digest) {
        SHA512_Last(context);
        write_digest(digest, context->state, length);
    }
    explicit_memset(context, 0, sizeof(*context));
    return 1;
}

int SHA384_Final(std::uint8_t digest[48], sha384_context *context)
{
    return sha2_finish(digest, context, 48);
}

int SHA512_Final(std::uint8_t digest[64], sha512_context *context)
{
    return sha2_finish(digest, context, 64);
}
