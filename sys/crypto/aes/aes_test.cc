/*
 * Runs the self-tests of the key schedule and of the BearSSL implementation, then checks the
 * cipher functions on overlapping buffers with a random 192-bit key. The separate-buffer CBC
 * result serves as reference for the in-place and two-message calls, while XTS is only checked by
 * a round trip. The functions advance the IV they are given, so it is set again before each use.
 */
#include "crypto/aes/aes.h"

#include "crypto/aes/aes_bear.h"
#include "crypto/aes/keysched.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

KTEST(published_vectors)
{
    KCHECK_EQ(aes_keysched_selftest(), 0);
    KCHECK_EQ(aes_selftest(&aes_bear_impl), 0);
}

/* Odd and even numbers of blocks, with the output where the input was. */
KTEST(in_place)
{
    std::uint8_t secret[24], text[80], whole[80], data[80], result[80], iv[16], ivs[2][16];
    aes_enc_key enc;
    aes_dec_key dec;
    for (unsigned i = 0; i < sizeof(secret); i++)
        secret[i] = std::uint8_t(ktest_random());
    for (unsigned i = 0; i < sizeof(text); i++)
        text[i] = std::uint8_t(ktest_random());
    std::uint32_t rounds = aes_setenckey192(&enc, secret);
    KCHECK_EQ(rounds, 12);
    KCHECK_EQ(aes_setdeckey192(&dec, secret), 12);

    memset(iv, 1, sizeof(iv));
    aes_cbc_enc(&enc, text, whole, sizeof(text), iv, rounds);
    std::uint8_t *const both[] = {data, result};
    memcpy(data, text, sizeof(data));
    // The second message is itself ciphertext, so the two differ and a mix-up between them would
    // show.
    memcpy(result, whole, sizeof(result));
    memset(ivs, 1, sizeof(ivs));
    aes_cbc_enc_two(&enc, both, sizeof(text), ivs, rounds);
    KCHECK_EQ(memcmp(data, whole, sizeof(data)), 0);
    // Both calls must hand on the same IV, the last block of ciphertext.
    KCHECK_EQ(memcmp(ivs[0], iv, sizeof(iv)), 0);
    memset(ivs, 1, sizeof(ivs));
    aes_cbc_dec(&dec, result, result, sizeof(text), ivs[1], rounds);
    KCHECK_EQ(memcmp(result, whole, sizeof(result)), 0);

    for (std::size_t length = 0; length <= sizeof(text); length += 16) {
        memcpy(data, text, sizeof(data));
        memset(iv, 1, sizeof(iv));
        aes_cbc_enc(&enc, data, data, length, iv, rounds);
        // Each CBC block depends only on those before it, so the start of whole is the right
        // answer for each shorter length.
        KCHECK_EQ(memcmp(data, whole, length), 0);

        memset(iv, 1, sizeof(iv));
        aes_cbc_dec(&dec, data, data, length, iv, rounds);
        // Compares all 80 bytes, so a write past length also fails.
        KCHECK_EQ(memcmp(data, text, sizeof(data)), 0);
        // With no blocks there is no last ciphertext block, and the offset would fall before the
        // array.
        if (length != 0)
            KCHECK_EQ(memcmp(iv, whole + length - 16, sizeof(iv)), 0);

        memset(iv, 1, sizeof(iv));
        aes_xts_enc(&enc, data, data, length, iv, rounds);
        memset(iv, 1, sizeof(iv));
        aes_xts_dec(&dec, data, data, length, iv, rounds);
        KCHECK_EQ(memcmp(data, text, sizeof(data)), 0);
    }
}
