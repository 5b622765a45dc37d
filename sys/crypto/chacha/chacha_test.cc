/*
 * Runs the published vectors on the portable implementation by name, then tests the public
 * functions, which use whichever implementation is selected. These are checked at lengths around a
 * block's edge and where the block number overflows.
 */
#include "crypto/chacha/chacha.h"

#include "kern/test/ktest.h"
#include "lib/libkern/hex.h"
#include "lib/libkern/string.h"
#include <initializer_list>

KTEST(published_vectors)
{
    KCHECK_EQ(chacha_selftest(&chacha_ref_impl), 0);
}

/* The example of RFC 8439, section 2.4.2, whole and as its first bytes. */
KTEST(encryption)
{
    static constexpr char plaintext[] =
        "Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the "
        "future, sunscreen would be it.";
    constexpr hex_bytes ciphertext(
        "6e2e359a2568f98041ba0728dd0d6981e97e7aec1d4360c20a27afccfd9fae0bf91b65c5524733ab8f593dab"
        "cd62b3571639d624e65152ab8f530c359f0861d807ca0dbf500d6a6156a38e088a22b65e52bc514d16ccf806"
        "818ce91ab77937365af90bbf74a35be6b40b8eedf2785e42874d");
    constexpr hex_bytes key("000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f");
    constexpr hex_bytes nonce("000000000000004a00000000");
    auto *input = reinterpret_cast<const std::uint8_t *>(plaintext);

    // Nothing, one byte, just under, exactly and just over one block, then the whole text.
    for (std::size_t length : {0, 1, 63, 64, 65, 114}) {
        // One byte longer than the longest message, so that `output[length]` exists each time; it
        // must still be zero, which shows that nothing was written past the end.
        std::uint8_t output[115] = {}, stream[115] = {};
        chacha_stream_xor(output, input, length, 1, nonce, key, 20);
        KCHECK_EQ(memcmp(output, ciphertext, length), 0);
        KCHECK_EQ(output[length], 0);

        chacha_stream(stream, length, 1, nonce, key, 20);
        for (std::size_t i = 0; i < length; i++)
            KCHECK_EQ(stream[i] ^ input[i], ciphertext[i]);
        KCHECK_EQ(stream[length], 0);
    }
}

// The second block of a stream starting at 0xffffffff has number 0 and must equal the first block
// of a stream starting at 0. A carry into the nonce would make them differ.
KTEST(block_number_wraps_alone)
{
    constexpr std::uint8_t key[32] = {1}, nonce[12] = {2};
    std::uint8_t stream[128], first[64];
    chacha_stream(stream, sizeof(stream), 0xffffffff, nonce, key, 8);
    chacha_stream(first, sizeof(first), 0, nonce, key, 8);
    KCHECK_EQ(memcmp(stream + 64, first, sizeof(first)), 0);
}
