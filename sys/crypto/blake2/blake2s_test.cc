/*
 * Compares BLAKE2s with fixed digests, both through the call that does everything at once and
 * through init, update and final. The second way cuts the input into uneven pieces, so that what
 * is buffered between updates is tested too. The self-test runs here as one more case.
 */
#include "crypto/blake2/blake2s.h"

#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

/* Bytes 0, 1, 2, ... hashed with a key of bytes 0, 1, 2, ..., whole and in pieces. */
KTEST(known_answers)
{
    constexpr struct {
        unsigned digest_length, key_length, length;
        // One byte more than the longest digest, because C++ wants room for the zero that ends a
        // string literal. Only `digest_length` bytes are compared.
        std::uint8_t digest[33];
    } cases[] = {
        {4, 16, 0, "\x57\xbf\xa9\x7a"},
        {4, 16, 128, "\x96\x32\xd3\x57"},
        {32, 32, 200,
         "\x13\xc8\x84\x80\xa5\xd0\x0d\x6c\x8c\x7a\xd2\x11\x0d\x76\xa8\x2d"
         "\x9b\x70\xf4\xfa\x66\x96\xd4\xe5\xdd\x42\xa0\x66\xdc\xaf\x99\x20"},
    };
    std::uint8_t bytes[200], digest[32];
    for (unsigned i = 0; i < sizeof(bytes); i++)
        bytes[i] = i;

    for (const auto &c : cases) {
        blake2s(digest, c.digest_length, bytes, c.key_length, bytes, c.length);
        KCHECK_EQ(memcmp(digest, c.digest, c.digest_length), 0);

        struct blake2s state;
        blake2s_init(&state, c.digest_length, bytes, c.key_length);
        // Pieces of 1, 3, 7, 15, 31 and 63 bytes make 120; of 200 bytes the last piece is then cut
        // from 127 to 80. With length 0 no update is called at all.
        for (unsigned done = 0, part = 1; done < c.length; done += part, part = part * 2 + 1) {
            if (part > c.length - done)
                part = c.length - done;
            blake2s_update(&state, bytes + done, part);
        }
        blake2s_final(&state, digest);
        KCHECK_EQ(memcmp(digest, c.digest, c.digest_length), 0);
    }
}

KTEST(without_a_key)
{
    /* The example of RFC 7693, appendix B. */
    std::uint8_t digest[32];
    blake2s(digest, sizeof(digest), nullptr, 0, "abc", 3);
    KCHECK_EQ(memcmp(digest,
                     "\x50\x8c\x5e\x8c\x32\x7c\x14\xe2\xe1\xa7\x2b\xa3\x4e\xeb\x45\x2f"
                     "\x37\x45\x8b\x20\x9e\xd6\x3a\x29\x4d\x99\x9b\x4c\x86\x67\x59\x82",
                     sizeof(digest)),
              0);
}

KTEST(many_lengths)
{
    KCHECK_EQ(blake2s_selftest(), 0);
}
