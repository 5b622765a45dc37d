/*
 * Checks CCM in three ways: its own self-test, known tags over associated data alone, and packet
 * buffers compared with flat ones. The last test has no stored answers: the flat functions give
 * the ciphertext and tag that the mbuf functions must match. The key schedule is shared within a
 * test, but each pass sets up a new CCM state.
 */
#include "crypto/aes/aes_ccm.h"

#include "crypto/aes/aes.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include "lib/libkern/hex.h"
#include "lib/libkern/string.h"

static constexpr hex_bytes<16> secret = "40e2720bc6d720fbbdcaf718e93431c8";
static constexpr hex_bytes<13> nonce = "101112131415161718191a1b1c";

KTEST(packet_vectors)
{
    KCHECK_EQ(aes_ccm_selftest(), 0);
}

/* Tags over associated data whose length just fits into two bytes, and just does not. */
KTEST(associated_data_alone)
{
    constexpr struct {
        std::size_t length;
        hex_bytes<16> tag;
    } cases[] = {
        {0x1, "22d7951349d53bf72f5eaecb9dbcff15"},
        {0xfeff, "77e2a64d7a6785e5b4fd2634ecea1aa3"},
        {0xff00, "e66ebe74076123ac836c7ffb0760fadd"},
    };
    constexpr std::size_t size = 0xff00;
    auto *adata = kmem_alloc_array<std::uint8_t>(size);
    for (std::size_t i = 0; i < size; i++)
        adata[i] = std::uint8_t(i);

    aes_enc_key key;
    std::uint32_t rounds = aes_setenckey128(&key, secret);
    for (const auto &c : cases) {
        struct aes_ccm C;
        // No message, so the tag covers only the associated data. The 2 is the size of the length
        // field, which leaves 15 - 2 = 13 bytes for the nonce.
        aes_ccm_init(&C, rounds, &key, 2, 16, nonce, sizeof(nonce), adata, c.length, 0);
        KCHECK(aes_ccm_verify(&C, c.tag));
    }
    kmem_free_array(adata, size);
}

/* A message from the middle of one packet buffer, over an empty one, into a third. */
KTEST(packet_buffers)
{
    constexpr std::size_t HEADER = 14, LENGTH = 100;
    // The message takes bytes 14 to 40 of the first buffer (27) and 73 of the third. Since 27 is
    // no multiple of 16, its second block is split, 11 bytes and 5.
    constexpr int lengths[] = {41, 0, 90};
    std::uint8_t message[LENGTH], expected[LENGTH], tag[8];
    struct aes_ccm C;
    aes_enc_key key;
    std::uint32_t rounds = aes_setenckey128(&key, secret);
    auto start = [&] {
        aes_ccm_init(&C, rounds, &key, 2, 8, nonce, sizeof(nonce), nullptr, 0, LENGTH);
    };

    // Zeroed, because same() expects zeros on both sides of the message.
    auto *chain = kmem_zalloc_array<mbuf>(3);
    for (unsigned i = 0; i < 3; i++) {
        chain[i].m_next = i < 2 ? &chain[i + 1] : nullptr;
        chain[i].m_data = chain[i].m_dat;
        chain[i].m_len = lengths[i];
    }
    // Message offset to buffer byte: 26 is the last of the first buffer, 27 is byte 0 of the
    // third.
    auto at = [&](std::size_t i) -> char & {
        i += HEADER;
        return i < 41 ? chain[0].m_dat[i] : chain[2].m_dat[i - 41];
    };
    for (std::size_t i = 0; i < LENGTH; i++)
        at(i) = char(message[i] = std::uint8_t(3 * i));

    start();
    aes_ccm_enc(&C, message, expected, LENGTH);
    aes_ccm_tag(&C, tag);

    auto same = [&](const std::uint8_t *bytes) {
        for (std::size_t i = 0; i < LENGTH; i++) {
            if (std::uint8_t(at(i)) != bytes[i])
                return false;
        }
        // The bytes just before and just after the message must be untouched.
        return chain[0].m_dat[HEADER - 1] == 0 && at(LENGTH) == 0;
    };
    std::uint8_t mbuf_tag[8];
    start();
    aes_ccm_enc_mbuf(&C, chain, HEADER, LENGTH, mbuf_tag);
    KCHECK(same(expected));
    KCHECK_EQ(memcmp(tag, mbuf_tag, sizeof(tag)), 0);

    start();
    KCHECK_EQ(aes_ccm_dec_mbuf(&C, chain, HEADER, LENGTH, tag), 1);
    KCHECK(same(message));

    /* Not the ciphertext, so the tag is wrong. */
    start();
    // The buffers hold plaintext again after the last call. On a mismatch the message must be
    // wiped, which the zeroed expected checks.
    KCHECK_EQ(aes_ccm_dec_mbuf(&C, chain, HEADER, LENGTH, tag), 0);
    memset(expected, 0, sizeof(expected));
    KCHECK(same(expected));
    kmem_free_array(chain, 3);
}
