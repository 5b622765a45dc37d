/*
 * Produces AES round keys as plain words for both directions and checks them against the
 * standard's examples. Encryption keys come straight from br_aes_keysched; decryption keys are the
 * same words with the inverse column mix applied to the inner rounds. The self-test runs both
 * functions for each key size and compares the round count and every word of the schedule.
 */
#include "crypto/aes/keysched.h"

#include "crypto/aes/bearssl.h"
#include "lib/libkern/string.h"
#include <bit>

// Writes 4 * (rounds + 1) words: 44, 52 or 60 for keys of 16, 24 or 32 bytes. The caller's array
// must have room for them.
unsigned br_aes_ct_keysched_stdenc(std::uint32_t *schedule, const void *key, std::size_t length)
{
    return br_aes_keysched(schedule, key, length);
}

/* Each byte of a column times x, in the field of 256 elements. */
static std::uint32_t aes_column_doubled(std::uint32_t column)
{
    // Works on four bytes at once. Clearing the top bits first keeps the shift from carrying into
    // the neighbouring byte; each top bit, moved down to bit 0, then selects the reduction by
    // 0x1b. So 0x57 becomes 0xae, and 0xae becomes 0x5c ^ 0x1b = 0x47.
    return (column & 0x7f7f7f7f) << 1 ^ (column >> 7 & 0x01010101) * 0x1b;
}

// Multiplies a column by the matrix of InvMixColumns. The first byte of the column is the highest
// of the word, so a left rotation by 8 brings each byte's successor into its place.
static std::uint32_t inverse_mix_column(std::uint32_t x1)
{
    std::uint32_t x2 = aes_column_doubled(x1), x4 = aes_column_doubled(x2),
                  x8 = aes_column_doubled(x4);
    // Addition in the field is XOR, so the four terms are the column times 14 (8 + 4 + 2), 11 (8 +
    // 2 + 1), 13 (8 + 4 + 1) and 9 (8 + 1). For 0xd6aa74fd the top byte is 0x28 ^ 0xc2 ^ 0x32 ^
    // 0x54 = 0x8c, as in word 4 of the first example below.
    return (x8 ^ x4 ^ x2) ^ std::rotl(x8 ^ x2 ^ x1, 8) ^ std::rotl(x8 ^ x4 ^ x1, 16) ^
           std::rotl(x8 ^ x1, 24);
}

/* Of the equivalent inverse cipher: all round keys but the first and the last are mixed. */
unsigned br_aes_ct_keysched_stddec(std::uint32_t *schedule, const void *key, std::size_t length)
{
    unsigned rounds = br_aes_keysched(schedule, key, length);
    // Starts after the first round key and stops before the last. With 10 rounds, words 4 to 39
    // are mixed while 0 to 3 and 40 to 43 stay. The keys keep the order of encryption, so a cipher
    // that uses them for decryption has to go through them from the end.
    for (unsigned i = 4; i < 4 * rounds; i++)
        schedule[i] = inverse_mix_column(schedule[i]);
    return rounds;
}

/* FIPS 197, appendix C. The keys are the bytes 0, 1, 2, ... */
static constexpr struct {
    std::size_t key_length;
    // The value both functions must return for this key length.
    unsigned rounds;
    // Sized for the longest schedule. The shorter examples leave the tail zero, and it is not
    // compared.
    std::uint32_t enc[60], dec[60];
} examples[] = {
    {
        .key_length = 16,
        .rounds = 10,
        .enc =
            {
                0x00010203, 0x04050607, 0x08090a0b, 0x0c0d0e0f, 0xd6aa74fd, 0xd2af72fa, 0xdaa678f1,
                0xd6ab76fe, 0xb692cf0b, 0x643dbdf1, 0xbe9bc500, 0x6830b3fe, 0xb6ff744e, 0xd2c2c9bf,
                0x6c590cbf, 0x0469bf41, 0x47f7f7bc, 0x95353e03, 0xf96c32bc, 0xfd058dfd, 0x3caaa3e8,
                0xa99f9deb, 0x50f3af57, 0xadf622aa, 0x5e390f7d, 0xf7a69296, 0xa7553dc1, 0x0aa31f6b,
                0x14f9701a, 0xe35fe28c, 0x440adf4d, 0x4ea9c026, 0x47438735, 0xa41c65b9, 0xe016baf4,
                0xaebf7ad2, 0x549932d1, 0xf0855768, 0x1093ed9c, 0xbe2c974e, 0x13111d7f, 0xe3944a17,
                0xf307a78b, 0x4d2b30c5,
            },
        .dec =
            {
                0x00010203, 0x04050607, 0x08090a0b, 0x0c0d0e0f, 0x8c56dff0, 0x825dd3f9, 0x805ad3fc,
                0x8659d7fd, 0xa0db0299, 0x2286d160, 0xa2dc029c, 0x2485d561, 0xc7c6e391, 0xe54032f1,
                0x479c306d, 0x6319e50c, 0xa8a2f504, 0x4de2c7f5, 0x0a7ef798, 0x69671294, 0x2ec41027,
                0x6326d7d2, 0x6958204a, 0x003f32de, 0x72e3098d, 0x11c5de5f, 0x789dfe15, 0x78a2cccb,
                0x8d82fc74, 0x9c47222b, 0xe4dadc3e, 0x9c7810f5, 0x1362a463, 0x8f258648, 0x6bff5a76,
                0xf7874a83, 0x13aa29be, 0x9c8faff6, 0xf770f580, 0x00f7bf03, 0x13111d7f, 0xe3944a17,
                0xf307a78b, 0x4d2b30c5,
            },
    },
    {
        .key_length = 24,
        .rounds = 12,
        .enc =
            {
                0x00010203, 0x04050607, 0x08090a0b, 0x0c0d0e0f, 0x10111213, 0x14151617, 0x5846f2f9,
                0x5c43f4fe, 0x544afef5, 0x5847f0fa, 0x4856e2e9, 0x5c43f4fe, 0x40f949b3, 0x1cbabd4d,
                0x48f043b8, 0x10b7b342, 0x58e151ab, 0x04a2a555, 0x7effb541, 0x6245080c, 0x2ab54bb4,
                0x3a02f8f6, 0x62e3a95d, 0x66410c08, 0xf5018572, 0x97448d7e, 0xbdf1c6ca, 0x87f33e3c,
                0xe5109761, 0x83519b69, 0x34157c9e, 0xa351f1e0, 0x1ea0372a, 0x99530916, 0x7c439e77,
                0xff12051e, 0xdd7e0e88, 0x7e2fff68, 0x608fc842, 0xf9dcc154, 0x859f5f23, 0x7a8d5a3d,
                0xc0c02952, 0xbeefd63a, 0xde601e78, 0x27bcdf2c, 0xa223800f, 0xd8aeda32, 0xa4970a33,
                0x1a78dc09, 0xc418c271, 0xe3a41d5d,
            },
        .dec =
            {
                0x00010203, 0x04050607, 0x08090a0b, 0x0c0d0e0f, 0x1a1f181d, 0x1e1b1c19, 0x4742c7d7,
                0x4949cbde, 0x4b4ecbdb, 0x4d4dcfda, 0x5752d7c7, 0x4949cbde, 0x60dcef10, 0x299524ce,
                0x62dbef15, 0x2f9620cf, 0x78c4f708, 0x318d3cd6, 0x9655b701, 0xbfc093cf, 0xdd1b7cda,
                0xf28d5c15, 0x8a49ab1d, 0xbbc497cb, 0xc6deb0ab, 0x791e2364, 0xa4055fbe, 0x568803ab,
                0xdcc1a8b6, 0x67053f7d, 0xcc5c194a, 0xb5423a2e, 0x11476590, 0x47cf663b, 0x9b0ece8d,
                0xfc0bf1f0, 0xf77d6ec1, 0x423f54ef, 0x5378317f, 0x14b75744, 0x8fb999c9, 0x73b26839,
                0xc7f9d89d, 0x85c68c72, 0xd6bebd0d, 0xc209ea49, 0x4db07380, 0x3e021bb9, 0xa4970a33,
                0x1a78dc09, 0xc418c271, 0xe3a41d5d,
            },
    },
    {
        .key_length = 32,
        .rounds = 14,
        .enc =
            {
                0x00010203, 0x04050607, 0x08090a0b, 0x0c0d0e0f, 0x10111213, 0x14151617, 0x18191a1b,
                0x1c1d1e1f, 0xa573c29f, 0xa176c498, 0xa97fce93, 0xa572c09c, 0x1651a8cd, 0x0244beda,
                0x1a5da4c1, 0x0640bade, 0xae87dff0, 0x0ff11b68, 0xa68ed5fb, 0x03fc1567, 0x6de1f148,
                0x6fa54f92, 0x75f8eb53, 0x73b8518d, 0xc656827f, 0xc9a79917, 0x6f294cec, 0x6cd5598b,
                0x3de23a75, 0x524775e7, 0x27bf9eb4, 0x5407cf39, 0x0bdc905f, 0xc27b0948, 0xad5245a4,
                0xc1871c2f, 0x45f5a660, 0x17b2d387, 0x300d4d33, 0x640a820a, 0x7ccff71c, 0xbeb4fe54,
                0x13e6bbf0, 0xd261a7df, 0xf01afafe, 0xe7a82979, 0xd7a5644a, 0xb3afe640, 0x2541fe71,
                0x9bf50025, 0x8813bbd5, 0x5a721c0a, 0x4e5a6699, 0xa9f24fe0, 0x7e572baa, 0xcdf8cdea,
                0x24fc79cc, 0xbf0979e9, 0x371ac23c, 0x6d68de36,
            },
        .dec =
            {
                0x00010203, 0x04050607, 0x08090a0b, 0x0c0d0e0f, 0x1a1f181d, 0x1e1b1c19, 0x12171015,
                0x16131411, 0x2a2840c9, 0x24234cc0, 0x26244cc5, 0x202748c4, 0x7fd7850f, 0x61cc9916,
                0x73db8903, 0x65c89d12, 0x15c668bd, 0x31e5247d, 0x17c168b8, 0x37e6207c, 0xaed55816,
                0xcf19c100, 0xbcc24803, 0xd90ad511, 0xde69409a, 0xef8c64e7, 0xf84d0c5f, 0xcfab2c23,
                0xf85fc4f3, 0x374605f3, 0x8b844df0, 0x528e98e1, 0x3ca69715, 0xd32af3f2, 0x2b67ffad,
                0xe4ccd38e, 0x74da7ba3, 0x439c7e50, 0xc81833a0, 0x9a96ab41, 0xb5708e13, 0x665a7de1,
                0x4d3d824c, 0xa9f151c2, 0xc8a30580, 0x8b3f7bd0, 0x43274870, 0xd9b1e331, 0x5e1648eb,
                0x384c350a, 0x7571b746, 0xdc80e684, 0x34f1d1ff, 0xbfceaa2f, 0xfce9e25f, 0x2558016e,
                0x24fc79cc, 0xbf0979e9, 0x371ac23c, 0x6d68de36,
            },
    },
};

// Stops at the first mismatch and prints nothing, so the caller learns only that some example
// failed.
int aes_keysched_selftest()
{
    std::uint8_t key[32];
    std::uint32_t schedule[60];

    // Each example uses the first key_length of these bytes.
    for (unsigned i = 0; i < sizeof(key); i++)
        key[i] = std::uint8_t(i);
    for (const auto &example : examples) {
        // The bytes in use: 11 * 4 * 4 = 176 for 10 rounds, 208 for 12 and 240 for 14. Comparing
        // the whole array would take in words that the shorter keys never set.
        std::size_t size = (example.rounds + 1) * 4 * sizeof(std::uint32_t);
        if (br_aes_ct_keysched_stdenc(schedule, key, example.key_length) != example.rounds ||
            memcmp(schedule, example.enc, size) != 0)
            return -1;
        // Reuses the array: the schedule is expanded from the key again, so nothing of the
        // encryption keys is carried over.
        if (br_aes_ct_keysched_stddec(schedule, key, example.key_length) != example.rounds ||
            memcmp(schedule, example.dec, size) != 0)
            return -1;
    }
    return 0;
}
