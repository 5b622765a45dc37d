/*
 * Puts the generator through its self-test, through a longer vector with a reseed and additional
 * input, and past the end of its allowance of requests. The tests work on a record of their own,
 * so they do not depend on the order in which they run.
 */
#include "crypto/nist_hash_drbg/nist_hash_drbg.h"

#include "kern/test/ktest.h"
#include "lib/libkern/hex.h"
#include "lib/libkern/string.h"

KTEST(published_examples)
{
    KCHECK_EQ(nist_sha256_hash_drbg_initialize(), 0);
}

/* From the validation program's vectors: SHA-256, no prediction resistance, every input. */
KTEST(validation_vector)
{
    constexpr hex_bytes entropy("f05bab56c7ac6eeb31a0cf8a8a062a49179acf3c5b204d60dd7a3eb78f5d8e3b");
    constexpr hex_bytes nonce("a14508534168b688f05f1e419c88cc30");
    constexpr hex_bytes personalization(
        "a03472f40459e287eacb2132c0b654027da3e66925b4212554c448188c0e8601");
    constexpr hex_bytes reseed("72d402a2597b98a3b8f50b716c63c6dba73a07e65489063f02c532f5dac4d418");
    constexpr hex_bytes<32> additional[] = {
        {"b30d28afa4116bbc136e6509b582a693bc91714046aa3c66b677b3eff9adfd49"},
        {"77fd1d68d6a4ddd5f327252d3f6bdfee8c35ced383beafc93277eff21b6ff41b"},
        {"59a01ff86a58721e85d2f83f7399f1964e27f87fcd1bf5c1ebf337109b13bd24"},
    };
    constexpr hex_bytes expected(
        "ff2796385c32bf843dfabbf03e705a39cba34cf14faec30563df5addbd2d3583"
        "f57e05f940305618f200881403c2d9813639e66755dcfc4e88ea71ddb2252e09"
        "914940ebe23d6344a0f4db5ee839e670ec47243fa0fcf51361ce5398aabfb419"
        "1bfed500e1033a7654ffd724705e8cb2417d920a2f4f27b845137ffb8790a949");

    nist_hash_drbg d;
    std::uint8_t output[128];
    nist_sha256_hash_drbg_instantiate(&d, entropy, 32, nonce, 16, personalization, 32);
    nist_sha256_hash_drbg_reseed(&d, reseed, 32, additional[0], 32);
    // The vector gives the output of the second request alone. This one is overwritten unread, but
    // it has to stay, as it moves V on.
    nist_sha256_hash_drbg_generate(&d, output, sizeof(output), additional[1], 32);
    nist_sha256_hash_drbg_generate(&d, output, sizeof(output), additional[2], 32);
    KCHECK_EQ(memcmp(output, expected, sizeof(output)), 0);
}

KTEST(refuses_without_a_new_seed)
{
    nist_hash_drbg d;
    // 33 is one byte more than a SHA-256 digest, so a request takes a second digest and cuts it.
    std::uint8_t output[33] = {}, zeros[33] = {};
    nist_sha256_hash_drbg_instantiate(&d, "seed", 4, nullptr, 0, nullptr, 0);

    // The last value that is still served: this request succeeds and leaves 0x80000000, at which
    // the next one is refused.
    d.reseed_counter = 0x7fffffff;
    KCHECK_EQ(nist_sha256_hash_drbg_generate(&d, output, sizeof(output), nullptr, 0), 0);
    KCHECK_EQ(d.reseed_counter, 0x80000000);

    // Cleared so that the comparison at the end shows that the refused requests wrote nothing.
    memset(output, 0, sizeof(output));
    KCHECK_EQ(nist_sha256_hash_drbg_generate(&d, output, sizeof(output), nullptr, 0), 1);
    // The new seed comes before the destroy so that the second refusal is due to the destroy, not
    // to the spent counter.
    nist_sha256_hash_drbg_reseed(&d, "more", 4, nullptr, 0);
    nist_sha256_hash_drbg_destroy(&d);
    KCHECK_EQ(nist_sha256_hash_drbg_generate(&d, output, sizeof(output), nullptr, 0), 1);
    KCHECK_EQ(memcmp(output, zeros, sizeof(output)), 0);
}
