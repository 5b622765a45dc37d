/* The self-test of RFC 7693, appendix E: the hash of many hashes, with and without keys. */
#include "crypto/blake2/blake2s.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/hex.h"
#include "lib/libkern/string.h"

// Hashes generated inputs at each digest size, without and then with a key, and feeds every digest
// into one running hash, whose 32-byte result is compared with a single constant. One wrong digest
// therefore changes the end result, without telling which it was. The order of the loops and of
// the two hashes is part of what the constant stands for.
static constexpr std::size_t digest_lengths[] = {16, 20, 28, 32};
static constexpr std::size_t input_lengths[] = {0, 3, 64, 65, 255, 1024};
// Must not be less than the largest entry of `input_lengths`: `generate` fills the one buffer
// without checking its size.
static constexpr std::size_t LONGEST = 1024;

static constexpr hex_bytes<32> expected =
    "6a411f08ce25adcdfb02aba641451cec53c598b24f4fc787fbdc88797f4c1dfe";

// A Fibonacci sequence modulo 2^32, started from the length, of which each sum gives its top byte.
// For length 3, `a` starts as 0x9c07e307, the first sum is 0x9c07e308 and the first byte 0x9c.
static void generate(std::uint8_t *out, std::size_t length)
{
    std::uint32_t a = 0xdead4bad * std::uint32_t(length), b = 1;
    for (std::size_t i = 0; i < length; i++) {
        std::uint32_t next = a + b;
        a = b;
        b = next;
        out[i] = std::uint8_t(next >> 24);
    }
}

int blake2s_selftest()
{
    struct blake2s grand;
    std::uint8_t key[32], digest[32];
    auto *input = kmem_alloc_array<std::uint8_t>(LONGEST);

    blake2s_init(&grand, sizeof(digest), nullptr, 0);
    for (std::size_t size : digest_lengths) {
        generate(key, size);
        for (std::size_t length : input_lengths) {
            generate(input, length);
            blake2s(digest, size, nullptr, 0, input, length);
            blake2s_update(&grand, digest, size);
            blake2s(digest, size, key, size, input, length);
            blake2s_update(&grand, digest, size);
        }
    }
    blake2s_final(&grand, digest);
    kmem_free_array(input, LONGEST);
    return memcmp(digest, expected, sizeof(digest)) == 0 ? 0 : -1;
}
