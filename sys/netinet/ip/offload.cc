/* What interfaces could do for the protocols, for those that cannot. */
#include "abi/errno.h"
#include "lib/libkern/string.h"
#include "net/interface/packet_queue.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/ip_impl.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/tcp.h"
#include "netinet/udp/udp_var.h"

// Computes in software the IPv4, TCP and UDP checksums that a packet's `csum_flags` still mark as
// due, and cuts a large TCP packet into segments with finished headers. The checksum functions
// work on the packet in place and find the fields through `csum_data`. Segmentation gathers the
// headers, copies them in front of each slice of data, then adjusts lengths, ids, sequence numbers
// and sums for each copy. tcp4_segment() consumes its packet whether it succeeds or not.
int in_sums_when_looped()
{
    return (ip_do_loopback_cksum ? M_CSUM_IPv4 : 0) | (tcp_do_loopback_cksum ? M_CSUM_TCPv4 : 0) |
           (udp_do_loopback_cksum ? M_CSUM_UDPv4 : 0);
}

static void store_sum(mbuf *m, unsigned place, std::uint16_t sum)
{
    const aligned_be16 stored = sum;

    // The field may lie beyond the first mbuf or straddle two, where a plain copy would write past
    // the mbuf's data.
    if (int(place + sizeof(stored)) <= m->m_len)
        memcpy(m->m_data + place, &stored, sizeof(stored));
    else
        m_copyback(m, int(place), sizeof(stored), &stored);
}

/* The pseudo-header's sum already stands where the checksum will. */
static void complete_transport_sum(mbuf *m, unsigned start, unsigned end)
{
    // The initial value is 0 because the pseudo-header's sum is picked up from the checksum field
    // itself, which lies in the summed range.
    auto sum = std::uint16_t(cpu_in_cksum(m, int(end - start), int(start), 0));

    if (sum == 0 && m->m_pkthdr.csum_flags & M_CSUM_UDPv4)
        sum = 0xffff; /* since 0 stands for none */
    store_sum(m, start + csum_place(m->m_pkthdr.csum_data), sum);
}

void in_undefer_cksum(mbuf *m, std::size_t header_offset, int flags)
{
    int &undone = m->m_pkthdr.csum_flags;
    const unsigned start = unsigned(header_offset);
    const unsigned header_length = csum_header_length(m->m_pkthdr.csum_data);
    ip_header ip;

    KASSERT(m->m_flags & M_PKTHDR);
    KASSERT(m->m_pkthdr.len > int(header_offset));
    KASSERT((undone & flags) == flags);

    m_copydata(m, int(start), sizeof(ip), &ip);
    // The old `ip_sum` is summed along with the rest, so it must be 0 before this.
    if (flags & M_CSUM_IPv4)
        store_sum(m, start + offsetof(ip_header, ip_sum),
                  std::uint16_t(cpu_in_cksum(m, int(header_length), int(start), 0)));
    // The end comes from `ip_len`, not from the mbuf's length, so bytes behind the datagram are
    // not summed.
    if (flags & (M_CSUM_TCPv4 | M_CSUM_UDPv4))
        complete_transport_sum(m, start + header_length, start + ip.ip_len);
    // Cleared last: complete_transport_sum() still reads the UDP flag to choose between 0 and
    // 0xffff.
    undone &= ~flags;
}

// Needs the IP header at the very front and in one piece. Unlike in_undefer_cksum(), it leaves
// `csum_flags` as they are.
void in_undefer_cksum_tcpudp(mbuf *m)
{
    const auto *ip = mtod<ip_header>(m);

    KASSERT(m->m_flags & M_PKTHDR);
    KASSERT(m->m_pkthdr.csum_flags & (M_CSUM_TCPv4 | M_CSUM_UDPv4));
    complete_transport_sum(m, ip->header_length(), ip->ip_len);
}

/* Have the headers in one piece. Null: there is no memory. */
static mbuf *gather_headers(mbuf *m, unsigned start)
{
    // Two steps, since only the fixed IP header tells how long its options are, and so where the
    // TCP header ends. With `start` 0 and a header of 24 bytes, 20 bytes are needed first, then
    // 44.
    int needed = int(start + sizeof(ip_header));
    if (m->m_len < needed && !(m = m_pullup(m, needed)))
        return nullptr;
    const auto *ip = reinterpret_cast<const ip_header *>(m->m_data + start);
    KASSERT(ip->version() == 4);
    KASSERT(ip->header_length() >= sizeof(ip_header));
    KASSERT(ip->ip_p == IPPROTO_TCP);
    needed = int(start + ip->header_length() + sizeof(tcp_header));
    return m->m_len < needed ? m_pullup(m, needed) : m;
}

/* The headers are still those of the whole. */
static void finish_segment(mbuf *m, unsigned start, unsigned k, unsigned segment_size)
{
    auto *ip = reinterpret_cast<ip_header *>(m->m_data + start);
    const unsigned ip_length = ip->header_length();
    auto *tcp = reinterpret_cast<tcp_header *>(m->m_data + start + ip_length);
    const unsigned length = tcp->header_length() + segment_size;

    ip->ip_len = std::uint16_t(ip_length + length);
    ip->ip_id = std::uint16_t(ip->ip_id + k);
    ip->ip_sum = 0;
    ip->ip_sum = ip_header_cksum(ip);

    // Here the pseudo-header's sum is passed in as the initial value, so `th_sum` has to be 0
    // while the segment is summed.
    const std::uint32_t pseudo_header = in_pseudo_sum(ip, IPPROTO_TCP, length);
    // Segment 2 with 1000 bytes in each begins 2000 after the original sequence number.
    tcp->th_seq = tcp->th_seq + k * segment_size;
    tcp->th_sum = 0;
    tcp->th_sum =
        std::uint16_t(cpu_in_cksum(m, int(length), int(start + ip_length), pseudo_header));
}

int tcp4_segment(mbuf *m, unsigned start, packet_queue *segments)
{
    const unsigned segment_size = m->m_pkthdr.segsz;

    KASSERT(m->m_flags & M_PKTHDR);
    KASSERT(m->m_pkthdr.csum_flags & M_CSUM_TSOv4);
    KASSERT(m->m_pkthdr.len >= int(start + sizeof(ip_header) + sizeof(tcp_header)));
    KASSERT(segment_size != 0);
    // On failure m_pullup() has already freed the chain, so there is nothing left to free.
    if (!(m = gather_headers(m, start)))
        return ENOMEM;

    const unsigned ip_end =
        start + reinterpret_cast<const ip_header *>(m->m_data + start)->header_length();
    const unsigned headers =
        ip_end + reinterpret_cast<const tcp_header *>(m->m_data + ip_end)->header_length();
    const unsigned total = unsigned(m->m_pkthdr.len);
    // finish_segment() gives all segments the same length, so the data must divide evenly. With 40
    // bytes of headers, 3040 in total and segments of 1000, the offsets are 40, 1040 and 2040.
    KASSERT(total > headers && (total - headers) % segment_size == 0);

    int error = 0;
    unsigned k = 0;
    for (unsigned offset = headers; offset < total && !error; offset += segment_size) {
        mbuf *segment = ip_part_of(m, headers, offset, segment_size);
        if (segment) {
            finish_segment(segment, start, k++, segment_size);
            segments->push_back(segment);
        } else {
            error = ENOMEM;
        }
    }
    m_freem(m);
    // It is all or nothing: the caller never gets part of the segments.
    if (error)
        ip_free_all(segments);
    return error;
}

int ip_tso_output(ifnet *ifp, mbuf *m, const sockaddr *destination, const rtentry *rt)
{
    packet_queue segments = {};
    const int error = tcp4_segment(m, 0, &segments);

    // After an error the packet and its segments are already gone, and nothing is sent.
    return error ? error : ip_send_all(&segments, ifp, destination, rt);
}
