/* ChaCha for any processor. */
#include "crypto/chacha/chacha.h"
#include "lib/libkern/byteorder.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

// Computes ChaCha one 64-byte block at a time with 32-bit additions, XORs and rotations.
// `chacha_permute` builds the state and runs the rounds; the core then adds the starting state to
// make a block of key stream, while HChaCha leaves that out and keeps half the words as a new key.
// The stream functions step through blocks with a `stream_position`. The XChaCha functions derive
// a key and a short nonce first and then use the same streams.
static constexpr std::size_t BLOCK = 64;

// Spelled as single characters because a string literal would bring a seventeenth byte, its ending
// zero, which does not fit.
constinit const std::uint8_t chacha_const32[16] = {'e', 'x', 'p', 'a', 'n', 'd', ' ', '3',
                                                   '2', '-', 'b', 'y', 't', 'e', ' ', 'k'};

// Changes the four words in place. Each step uses the result of the one before, so the steps
// cannot be reordered.
[[gnu::always_inline]] static inline void quarter_round(std::uint32_t &a, std::uint32_t &b,
                                                        std::uint32_t &c, std::uint32_t &d)
{
    a += b;
    d = std::rotl(d ^ a, 16);
    c += d;
    b = std::rotl(b ^ c, 12);
    a += b;
    d = std::rotl(d ^ a, 8);
    c += d;
    b = std::rotl(b ^ c, 7);
}

// Reading through `le32` gives the same word values on big-endian and little-endian machines.
[[gnu::always_inline]] static inline void load_words(std::uint32_t *state,
                                                     const std::uint8_t *bytes, unsigned words)
{
    for (unsigned i = 0; i < words; i++)
        state[i] = reinterpret_cast<const le32 *>(bytes)[i];
}

/* The state before and after the rounds. */
struct chacha_state {
    // `first` is kept because the core adds it to `x` after the rounds.
    std::uint32_t first[16], x[16];
};

// Words 0 to 3 of the state are the constant, 4 to 11 the key and 12 to 15 the input. `rounds`
// must be even: the loop takes off two at a time, and an odd count would step from 1 past zero to
// 0xffffffff and never meet the end condition.
static inline void chacha_permute(chacha_state *s, const std::uint8_t input[16],
                                  const std::uint8_t key[32], const std::uint8_t constant[16],
                                  unsigned rounds)
{
    load_words(s->first, constant, 4);
    load_words(s->first + 4, key, 8);
    load_words(s->first + 12, input, 4);

    std::uint32_t x[16];
#pragma GCC unroll 16
    for (unsigned i = 0; i < 16; i++)
        x[i] = s->first[i];
    for (; rounds > 0; rounds -= 2) {
#pragma GCC unroll 4
        // The first of two rounds works down the columns of the 4 by 4 state: words 0, 4, 8, 12
        // and so on.
        for (unsigned i = 0; i < 4; i++)
            quarter_round(x[i], x[4 + i], x[8 + i], x[12 + i]);
#pragma GCC unroll 4
        // The second works along the diagonals, wrapping at the edge: for i = 1 it takes words 1,
        // 6, 11 and 12. This spreads a change in one column to the others.
        for (unsigned i = 0; i < 4; i++)
            quarter_round(x[i], x[4 + (i + 1) % 4], x[8 + (i + 2) % 4], x[12 + (i + 3) % 4]);
    }
#pragma GCC unroll 16
    for (unsigned i = 0; i < 16; i++)
        s->x[i] = x[i];
}

static void chacha_core_ref(std::uint8_t output[64], const std::uint8_t input[16],
                            const std::uint8_t key[32], const std::uint8_t constant[16],
                            unsigned rounds)
{
    chacha_state s;
    chacha_permute(&s, input, key, constant, rounds);
    // The rounds alone can be run backwards. Adding the starting state, which contains the key, is
    // what keeps the key from being worked out from a block of output.
    for (unsigned i = 0; i < 16; i++)
        s.x[i] = reordered<std::endian::little>(s.x[i] + s.first[i]);
    memcpy(output, s.x, sizeof(s.x));
    // The state holds the key. A plain memset of a local about to go out of scope could be
    // optimised away.
    explicit_memset(&s, 0, sizeof(s));
}

static void hchacha_ref(std::uint8_t output[32], const std::uint8_t input[16],
                        const std::uint8_t key[32], const std::uint8_t constant[16],
                        unsigned rounds)
{
    chacha_state s;
    chacha_permute(&s, input, key, constant, rounds);
    for (std::uint32_t &word : s.x)
        word = reordered<std::endian::little>(word);
    // Without the addition, only words 0 to 3 and 12 to 15 are given out, the places where the
    // constant and the input stood, not those of the key.
    memcpy(output, s.x, 16);
    memcpy(output + 16, s.x + 12, 16);
    explicit_memset(&s, 0, sizeof(s));
}

/* What tells the blocks of a stream apart. */
struct stream_position {
    // The 16 bytes of this struct are handed to the core as its input just as they lie in memory,
    // so the order of the fields and the absence of padding are part of the cipher.
    le32 block;
    std::uint8_t nonce[12];
};

static stream_position start_stream(std::uint32_t block, const std::uint8_t nonce[12])
{
    stream_position at = {block, {}};
    memcpy(at.nonce, nonce, sizeof(at.nonce));
    return at;
}

static void next_block(std::uint8_t output[64], stream_position *at, const std::uint8_t key[32],
                       unsigned rounds)
{
    chacha_core_ref(output, reinterpret_cast<std::uint8_t *>(at), key, chacha_const32, rounds);
    // Wraps from 0xffffffff to 0 without a carry into the nonce. One nonce thus has 2^32 blocks,
    // or 256 GiB, before the key stream repeats.
    at->block = at->block + 1;
}

// Whole blocks are made directly in the output; a remainder goes through `last`, so that nothing
// is written beyond `length`. For 130 bytes that is two blocks in place and 2 bytes copied.
static void chacha_stream_ref(std::uint8_t *output, std::size_t length, std::uint32_t block,
                              const std::uint8_t nonce[12], const std::uint8_t key[32],
                              unsigned rounds)
{
    stream_position at = start_stream(block, nonce);
    for (; length >= BLOCK; output += BLOCK, length -= BLOCK)
        next_block(output, &at, key, rounds);
    if (length == 0)
        return;

    std::uint8_t last[BLOCK];
    next_block(last, &at, key, rounds);
    memcpy(output, last, length);
    explicit_memset(last, 0, sizeof(last));
}

// Each input byte is read before the output byte at the same index is written, which lets both be
// the same buffer. The unused end of the last block is dropped, so a message continued in another
// call must be split at a multiple of 64 bytes.
static void chacha_stream_xor_ref(std::uint8_t *output, const std::uint8_t *input,
                                  std::size_t length, std::uint32_t block,
                                  const std::uint8_t nonce[12], const std::uint8_t key[32],
                                  unsigned rounds)
{
    stream_position at = start_stream(block, nonce);
    std::uint8_t stream[BLOCK];
    while (length != 0) {
        std::size_t part = min(length, BLOCK);
        next_block(stream, &at, key, rounds);
        for (std::size_t i = 0; i < part; i++)
            output[i] = input[i] ^ stream[i];
        output += part;
        input += part;
        length -= part;
    }
    explicit_memset(stream, 0, sizeof(stream));
}

/* Most of the long nonce goes into a key of its own; the rest is a nonce for ChaCha. */
struct xchacha_key {
    std::uint8_t key[32];
    std::uint8_t nonce[12];
};

// Nonce bytes 0 to 15 go into HChaCha with the key. Bytes 16 to 23 become bytes 4 to 11 of the
// short nonce, whose first four stay zero from the initialiser.
static xchacha_key chacha_derive(const std::uint8_t nonce[24], const std::uint8_t key[32],
                                 unsigned rounds)
{
    xchacha_key derived = {};
    hchacha_ref(derived.key, nonce, key, chacha_const32, rounds);
    memcpy(derived.nonce + 4, nonce + 16, 8);
    return derived;
}

static void xchacha_stream_ref(std::uint8_t *output, std::size_t length, std::uint32_t block,
                               const std::uint8_t nonce[24], const std::uint8_t key[32],
                               unsigned rounds)
{
    // The caller's round count serves for the derivation as well as for the stream, so both sides
    // must agree on it.
    xchacha_key derived = chacha_derive(nonce, key, rounds);
    chacha_stream_ref(output, length, block, derived.nonce, derived.key, rounds);
    explicit_memset(&derived, 0, sizeof(derived));
}

static void xchacha_stream_xor_ref(std::uint8_t *output, const std::uint8_t *input,
                                   std::size_t length, std::uint32_t block,
                                   const std::uint8_t nonce[24], const std::uint8_t key[32],
                                   unsigned rounds)
{
    xchacha_key derived = chacha_derive(nonce, key, rounds);
    chacha_stream_xor_ref(output, input, length, block, derived.nonce, derived.key, rounds);
    explicit_memset(&derived, 0, sizeof(derived));
}

static int chacha_probe_ref()
{
    return 0;
}

constinit const chacha_impl chacha_ref_impl = {
    .ci_name = "Portable C ChaCha",
    .ci_probe = chacha_probe_ref,
    .ci_chacha_core = chacha_core_ref,
    .ci_hchacha = hchacha_ref,
    .ci_chacha_stream = chacha_stream_ref,
    .ci_chacha_stream_xor = chacha_stream_xor_ref,
    .ci_xchacha_stream = xchacha_stream_ref,
    .ci_xchacha_stream_xor = xchacha_stream_xor_ref,
};
