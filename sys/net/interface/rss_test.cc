/*
 * Compares the Toeplitz hashes with known results and tries the symmetric hash on random
 * connections. packet_of() can split a packet over two mbufs, so that the same bytes are hashed
 * with their ports in one piece or apart.
 */
#include "io/mbuf/mbuf.h"
#include "kern/test/ktest.h"
#include "lib/libkern/hex.h"
#include "lib/libkern/string.h"
#include "net/interface/rss.h"

/* A packet whose first mbuf holds `first` bytes of it. */
static mbuf *packet_of(const std::uint8_t *bytes, int length, int first)
{
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
    memcpy(m->m_data, bytes, first);
    m->m_len = first;
    m->m_pkthdr.len = length;
    // The packet header counts the bytes of both mbufs, while each `m_len` counts only its own.
    if (first < length) {
        m->m_next = m_get(M_MAYSLEEP, MT_DATA);
        memcpy(m->m_next->m_data, bytes + first, length - first);
        m->m_next->m_len = length - first;
    }
    return m;
}

/* The published vectors: 66.9.149.187:2794 to 161.142.100.80:1766, and the same for IPv6. */
KTEST(hashes_are_those_of_the_specification)
{
    static constexpr hex_bytes<40> ipv4 = "4500002800000000400600004209"
                                          "95bba18e64500aea06e6";
    struct sample {
        int length;
        int first;
        unsigned flags;
        std::uint32_t hash;
    };
    static constexpr std::uint32_t with_ports = 0x51ccc178, without = 0x323e8fc2;
    // With 20 bytes in the first mbuf the ports are wholly in the second, and with 22 they are
    // split between the two. A length of 39 is one less than the 20 bytes of IP and 20 of TCP, so
    // the ports no longer count. Nor do they when the flags name only UDP or nothing.
    static constexpr sample samples[] = {
        {40, 40, RSS_TOEPLITZ_TCP, with_ports}, {40, 20, RSS_TOEPLITZ_TCP, with_ports},
        {40, 22, RSS_TOEPLITZ_TCP, with_ports}, {40, 40, RSS_TOEPLITZ_UDP, without},
        {39, 39, RSS_TOEPLITZ_TCP, without},    {40, 40, 0, without},
    };
    for (const sample &one : samples) {
        mbuf *m = packet_of(ipv4, one.length, one.first);
        KCHECK_EQ(rss_toeplitz_hash_from_mbuf_ipv4(m, one.flags), one.hash);
        m_freem(m);
    }

    static constexpr hex_bytes<60> ipv6 = "6000000000140640"
                                          "3ffe250102001fff0000000000000007"
                                          "3ffe2501020000030000000000000001"
                                          "0aea06e6";
    mbuf *m = packet_of(ipv6, 60, 60);
    KCHECK_EQ(rss_toeplitz_hash_from_mbuf_ipv6(m, RSS_TOEPLITZ_TCP), 0x40207d3d);
    KCHECK_EQ(rss_toeplitz_hash_from_mbuf_ipv6(m, 0), 0x2cc18cd5);
    m_freem(m);
}

KTEST(symmetric_hash_is_the_same_both_ways)
{
    std::uint16_t cache[256];
    unsigned distinct = 0;
    stoeplitz_cache_init(cache, 0x6d5b);
    for (int i = 0; i < 100; i++) {
        const std::uint32_t a = ktest_random(), b = ktest_random();
        const std::uint16_t p = ktest_random(), q = ktest_random();
        const std::uint16_t hash = stoeplitz_hash_ip4port(cache, a, b, p, q);
        // The other direction swaps the addresses and the ports together.
        KCHECK_EQ(hash, stoeplitz_hash_ip4port(cache, b, a, q, p));
        KCHECK_EQ(stoeplitz_hash_ip4(cache, a, b), stoeplitz_hash_ip4(cache, b, a));
        // One changed bit of a port changes the hash by a fixed value that is not zero, so the two
        // must differ in each of the 100 rounds.
        distinct += hash != stoeplitz_hash_ip4port(cache, a, b, p, q ^ 1);
    }
    KCHECK_EQ(distinct, 100);
}
