/*
 * Checks that TCP segmentation and checksums which were put off come out right when done in
 * software. One test hands tcp4_segment() a packet of 3040 bytes and examines the segments it
 * queues; the other lets in_undefer_cksum() complete a small UDP datagram. Both add up the results
 * afterwards, where 0 means that a sum is right.
 */
#include "io/mbuf/mbuf.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include "net/interface/packet_queue.h"
#include "netinet/ip/checksum.h"
#include "netinet/tcp/tcp.h"
#include <initializer_list>

struct headers {
    ip_header ip;
    tcp_header tcp;
};

static std::uint8_t payload[3000];

static mbuf *packet_for_segmentation()
{
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
    headers h = {.ip = {.ip_vhl = 0x45,
                        .ip_len = sizeof(headers) + sizeof(payload),
                        .ip_id = 70,
                        .ip_ttl = 9,
                        .ip_p = IPPROTO_TCP,
                        .ip_src = {0x0a000001},
                        .ip_dst = {0x0a000002}},
                 .tcp = {.th_seq = 0xfffffc00, .th_offx2 = 0x50, .th_flags = 0x18}};

    for (std::uint8_t &byte : payload)
        byte = std::uint8_t(ktest_random());
    m_copyback(m, 0, sizeof(h), &h);
    m_copyback(m, sizeof(h), sizeof(payload), payload);
    m->m_pkthdr.csum_flags = M_CSUM_TSOv4;
    m->m_pkthdr.segsz = 1000;
    return m;
}

KTEST(a_large_packet_becomes_segments)
{
    packet_queue segments = {};

    KREQUIRE(tcp4_segment(packet_for_segmentation(), 0, &segments) == 0);
    KCHECK_EQ(segments.sq_len, 3);
    for (unsigned k = 0; mbuf *m = segments.pop_front(); k++) {
        const headers h = *mtod<headers>(m);
        std::uint8_t data[100];
        m_verify_packet(m);
        KCHECK_EQ(m->m_pkthdr.len, 1040);
        KCHECK_EQ(h.ip.ip_len, 1040);
        KCHECK_EQ(h.ip.ip_id, 70 + k);
        // The sequence number wraps within the packet: 0xfffffc00 is 1024 below 2^32, so the third
        // segment, 2000 bytes on, starts at 976.
        KCHECK_EQ(h.tcp.th_seq, 0xfffffc00 + 1000 * k);
        KCHECK_EQ(ip_header_cksum(&h.ip), 0);
        KCHECK_EQ(in4_cksum(m, IPPROTO_TCP, sizeof(ip_header), 1020), 0);
        // Offset 940 is 40 bytes of headers and 900 of data, so the last 100 bytes of each segment
        // are compared.
        m_copydata(m, 940, sizeof(data), data);
        KCHECK(memcmp(data, payload + 1000 * k + 900, sizeof(data)) == 0);
        m_freem(m);
    }
}

/* UDP puts the pseudo-header's sum into the checksum's place, and a result of 0 would mean none. */
KTEST(put_off_checksums_are_completed)
{
    // With the second value, the words 10, 0x11 + 10 and `last` add up to 0xffff, whose complement
    // is 0.
    for (unsigned last : {0x1234u, 0xffffu - 0x11 - 10 - 10}) {
        mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
        const ip_header ip = {.ip_vhl = 0x45, .ip_len = 30, .ip_p = IPPROTO_UDP};
        const aligned_be16 udp[] = {0, 0, 10, 0x11 + 10, std::uint16_t(last)};
        m_copyback(m, 0, sizeof(ip), &ip);
        m_copyback(m, sizeof(ip), sizeof(udp), udp);
        m->m_pkthdr.csum_flags = M_CSUM_UDPv4 | M_CSUM_IPv4;
        // The upper half is the IP header's length, the lower one the checksum's place in the UDP
        // header.
        m->m_pkthdr.csum_data = 20 << 16 | 6;
        in_undefer_cksum(m, 0, M_CSUM_UDPv4 | M_CSUM_IPv4);
        KCHECK_EQ(m->m_pkthdr.csum_flags, 0);
        KCHECK_EQ(ip_header_cksum(mtod<ip_header>(m)), 0);
        KCHECK_EQ(in4_cksum(m, IPPROTO_UDP, sizeof(ip), 10), 0);
        const auto *sums = reinterpret_cast<const aligned_be16 *>(m->m_data + sizeof(ip));
        // in4_cksum() gives 0 for a stored 0 as well as for 0xffff, so only this tells them apart.
        KCHECK(sums[3] != 0);
        m_freem(m);
    }
}
