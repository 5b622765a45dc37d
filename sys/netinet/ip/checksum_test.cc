/*
 * Checks the checksum functions against a header whose checksum is known, and against plain_sum(),
 * a slow sum that goes byte by byte. The second test fills `bytes` anew in each round, sums a
 * random stretch of it directly, and then sums the same data spread by chain_of() over mbufs of
 * uneven length and alignment.
 */
#include "io/mbuf/mbuf.h"
#include "kern/test/ktest.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "netinet/ip/checksum.h"

static std::uint8_t bytes[5000];

/* As RFC 1071 defines it. */
static std::uint16_t plain_sum(const std::uint8_t *data, unsigned length, std::uint32_t sum = 0)
{
    // Bytes at even places are high halves, so a last odd byte counts as if a zero followed it.
    for (unsigned i = 0; i < length; i++)
        sum += i % 2 ? data[i] : data[i] << 8;
    // One pass may carry again: 0x1ffff becomes 0x10000, and only then 1.
    while (sum >> 16)
        sum = (sum & 0xffff) + (sum >> 16);
    return std::uint16_t(sum);
}

/* In pieces of any length, which lie at any address. */
static mbuf *chain_of(const std::uint8_t *data, unsigned length)
{
    mbuf *first = nullptr;

    while (length > 0) {
        mbuf *m = m_get(M_MAYSLEEP, MT_DATA);
        const unsigned offset = ktest_random() % 5;
        // Short pieces have 0 to 7 bytes, so empty mbufs occur too; long ones end 211 bytes into
        // the buffer, whatever the offset.
        const unsigned piece = min(length, ktest_random() % 2 ? ktest_random() % 8 : 211 - offset);
        m->m_data += offset;
        m->m_len = int(piece);
        memcpy(m->m_data, data, piece);
        first = m_add(first, m);
        data += piece;
        length -= piece;
    }
    return first;
}

KTEST(checksum_of_a_known_header)
{
    alignas(4) static constexpr std::uint8_t header[] = {0x45, 0x00, 0x00, 0x73, 0x00, 0x00, 0x40,
                                                         0x00, 0x40, 0x11, 0xb8, 0x61, 0xc0, 0xa8,
                                                         0x00, 0x01, 0xc0, 0xa8, 0x00, 0xc7};
    ip_header ip;

    memcpy(&ip, header, sizeof(ip));
    // Summed together with its own right checksum, a header gives 0.
    KCHECK_EQ(ip_header_cksum(&ip), 0);
    ip.ip_sum = 0;
    KCHECK_EQ(ip_header_cksum(&ip), 0xb861);
}

/* A row of ones carries at every step. */
KTEST(checksum_does_not_depend_on_where_the_data_is)
{
    for (int round = 0; round < 600; round++) {
        const std::uint32_t kind = ktest_random() % 3;
        for (std::uint8_t &byte : bytes)
            byte = kind == 0 ? 0xff : kind == 1 ? 0 : std::uint8_t(ktest_random());
        const unsigned start = ktest_random() % 8;
        // Odd rounds stay below 100 bytes, where the edges matter most; even ones reach through
        // nearly the whole array, but never past its end.
        const unsigned length = ktest_random() % (round % 2 ? 100 : sizeof(bytes) - start);
        const std::uint8_t *data = bytes + start;
        KCHECK_EQ(in_cksum_sum(data, length), plain_sum(data, length));

        mbuf *m = chain_of(data, length);
        // An offset may skip whole mbufs or begin inside one.
        const unsigned offset = length ? ktest_random() % length : 0;
        // Up to 0x3ffff, more than 16 bits, so carries of the initial sum have to be folded in as
        // well.
        const std::uint32_t before = ktest_random() % 0x40000;
        KCHECK_EQ(cpu_in_cksum(m, int(length - offset), int(offset), before),
                  std::uint16_t(~plain_sum(data + offset, length - offset, before)));
        // One byte more than the chain has.
        if (round == 0)
            KCHECK_EQ(cpu_in_cksum(m, int(length + 1), 0, 0), -1);
        m_freem(m);
    }
}
