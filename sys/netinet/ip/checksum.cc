/* Adding up packets. */
#include "netinet/ip/checksum.h"
#include "io/mbuf/mbuf.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "lib/libkern/minmax.h"
#include "machine/sum_words.h"

/* A 16-bit word as memory has it, by its bytes at the even and at the odd address. */
static constexpr std::uint16_t word_of(std::uint8_t even, std::uint8_t odd)
{
    return std::endian::native == std::endian::big ? even << 8 | odd : odd << 8 | even;
}

/*
 * Bytes are added up as they lie in the words of memory. Where the first one lies at an odd
 * address, all of them are in the wrong half of their word, and so is the sum.
 */
std::uint16_t in_cksum_sum(const void *data, std::size_t length)
{
    auto *at = static_cast<const std::uint8_t *>(data);
    const bool odd = reinterpret_cast<std::uintptr_t>(at) % 2 != 0;
    std::uint64_t sum = 0;

    if (odd && length) {
        sum += word_of(0, *at++);
        length--;
    }
    if (reinterpret_cast<std::uintptr_t>(at) % 4 != 0 && length >= 2) {
        sum += word_of(at[0], at[1]);
        at += 2;
        length -= 2;
    }
    sum += sum_words(reinterpret_cast<const std::uint32_t *>(at), length / 4);
    at += length & ~std::size_t{3};
    if (length & 2) {
        sum += word_of(at[0], at[1]);
        at += 2;
    }
    if (length & 1)
        sum += word_of(at[0], 0);

    std::uint16_t folded = in_cksum_fold(sum);
    return reordered<std::endian::big>(odd ? bswap16(folded) : folded);
}

int cpu_in_cksum(const mbuf *m, int length, int offset, std::uint32_t initial_sum)
{
    KASSERT(length >= 0);
    KASSERT(offset >= 0);

    while (m && offset >= m->m_len) {
        offset -= m->m_len;
        m = m->m_next;
    }
    std::uint64_t sum = initial_sum;
    bool odd = false; /* an odd number of bytes has been added */
    for (; length && m; m = m->m_next) {
        const int piece = min(m->m_len - offset, length);
        const std::uint16_t piece_sum = in_cksum_sum(m->m_data + offset, piece);
        sum += odd ? bswap16(piece_sum) : piece_sum;
        odd ^= piece & 1;
        length -= piece;
        offset = 0;
    }
    if (length) {
        printf("in_cksum: out of data\n");
        return -1;
    }
    return std::uint16_t(~in_cksum_fold(sum));
}

int in_cksum(const mbuf *m, int length)
{
    return cpu_in_cksum(m, length, 0, 0);
}

int in4_cksum(const mbuf *m, std::uint8_t protocol, int offset, int length)
{
    if (protocol == 0)
        return cpu_in_cksum(m, length, offset, 0);
    if (m->m_len < int(sizeof(ip_header)))
        panic("%s: mbuf %d too short for IP header %zu", "in4_cksum", m->m_len, sizeof(ip_header));
    if (offset < int(sizeof(ip_header)))
        panic("%s: offset %d too short for IP header %zu", "in4_cksum", offset, sizeof(ip_header));

    auto *ip = reinterpret_cast<const ip_header *>(m->m_data);
    return cpu_in_cksum(m, length, offset, in_pseudo_sum(ip, protocol, unsigned(length)));
}
