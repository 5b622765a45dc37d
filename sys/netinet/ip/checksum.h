/*
 * The Internet checksum, RFC 1071, and what of it is left to interfaces.
 *
 * A packet's header says in `csum_flags` which checksums are still to be computed, or, on the way
 * in, which ones an interface has checked. TCP and UDP put the sum of the pseudo-header into the
 * place of their checksum; whoever completes it adds the rest.
 */
#pragma once

#include "machine/sum_words.h"
#include "netinet/ip/ip.h"

struct ifnet;
struct mbuf;
struct packet_queue;
struct rtentry;
struct sockaddr;

/* `csum_data` of a packet to be sent: the length of its IP header, and where its checksum is. */
constexpr unsigned csum_header_length(std::uint32_t csum_data)
{
    return csum_data >> 16;
}
constexpr unsigned csum_place(std::uint32_t csum_data)
{
    return csum_data & 0xffff;
}

/* A sum of 16-bit words, with its carries added to it. */
constexpr std::uint16_t in_cksum_fold(std::uint64_t sum)
{
    std::uint32_t words = std::uint32_t(sum >> 32) + std::uint32_t(sum);
    words += words < std::uint32_t(sum);
    words = (words >> 16) + (words & 0xffff);
    return std::uint16_t((words >> 16) + words);
}

extern "C" {
/* The folded sum of the bytes, the first of which is the high half of a word. */
std::uint16_t in_cksum_sum(const void *, std::size_t length);

/*
 * The checksum of `length` bytes of a packet from `offset` on, and of a sum from before. Data that
 * bears its right checksum has 0. -1, which no checksum is, when the packet is shorter.
 */
int cpu_in_cksum(const mbuf *, int length, int offset, std::uint32_t initial_sum);
int in_cksum(const mbuf *, int length);
/* With the pseudo-header of the IPv4 header that the packet begins with; protocol 0: without. */
int in4_cksum(const mbuf *, std::uint8_t protocol, int offset, int length);

/* The M_CSUM_ that packets to this host itself bear too. Mostly none: nobody can damage them. */
int in_sums_when_looped();

/* Complete what was put off. The second leaves the flags to the caller. */
void in_undefer_cksum(mbuf *, std::size_t header_offset, int flags);
void in_undefer_cksum_tcpudp(mbuf *);

/* Cut a packet with M_CSUM_TSOv4 into segments. ENOMEM, and then there are none. */
int tcp4_segment(mbuf *, unsigned header_offset, packet_queue *segments);
int ip_tso_output(ifnet *, mbuf *, const sockaddr *destination, const rtentry *);
}

/* Of the pseudo-header that TCP and UDP have in their checksums, not folded. */
inline std::uint32_t in_pseudo_sum(const ip_header *ip, std::uint8_t protocol, unsigned length)
{
    const std::uint32_t src = ip->ip_src.s_addr, dst = ip->ip_dst.s_addr;

    return (src >> 16) + (src & 0xffff) + (dst >> 16) + (dst & 0xffff) + protocol + length;
}

/* Of a whole IP header, which lies in one piece. */
inline std::uint16_t ip_header_cksum(const ip_header *header)
{
    const std::uint64_t sum =
        sum_words(reinterpret_cast<const std::uint32_t *>(header), header->header_length() / 4);

    return reordered<std::endian::big>(std::uint16_t(~in_cksum_fold(sum)));
}
