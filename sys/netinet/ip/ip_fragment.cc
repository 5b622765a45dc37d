/* Datagrams that are too large for a link are cut into fragments. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/ip_impl.h"

// A loose source route of 7 bytes is copied and filled up to 8, while a record route is left out.
// The header length in `to` is not touched; the caller sets it from the result.
unsigned ip_optcopy(const ip_header *from, ip_header *to)
{
    auto *option = reinterpret_cast<const std::uint8_t *>(from + 1);
    auto *copied = reinterpret_cast<std::uint8_t *>(to + 1);
    unsigned left = from->header_length() - sizeof(ip_header);
    unsigned length = 0;

    while (left > 0 && *option != IPOPT_EOL) {
        unsigned size = 1;
        if (*option != IPOPT_NOP) {
            // A length below 2 does not cover its own two bytes, and 0 would never end the loop.
            if (left < 2 || option[IPOPT_OLEN] < 2)
                break;
            size = min(unsigned{option[IPOPT_OLEN]}, left);
        }
        if (*option == IPOPT_NOP || *option & IPOPT_COPIED) {
            memcpy(&copied[length], option, size);
            length += size;
        }
        option += size;
        left -= size;
    }
    while (length % 4 != 0)
        copied[length++] = IPOPT_EOL;
    return length;
}

// The sum covers its own field, which therefore has to be 0 first. If it is not made here,
// M_CSUM_IPv4 stays set for the interface.
static void set_sum(mbuf *m, bool here)
{
    auto *ip = mtod<ip_header>(m);

    ip->ip_sum = 0;
    if (!here)
        return;
    ip->ip_sum = ip_header_cksum(ip);
    m->m_pkthdr.csum_flags &= ~M_CSUM_IPv4;
}

// `offset` counts from the start of `whole`, headers included. The headers must lie together in
// its first mbuf, since memcpy() takes them from there.
mbuf *ip_part_of(mbuf *whole, unsigned headers, unsigned offset, unsigned length)
{
    mbuf *m = m_gethdr(M_NOSLEEP, MT_HEADER);
    if (!m || !(m->m_next = m_copym(whole, int(offset), int(length), M_NOSLEEP)))
        return m_freem(m);

    m->m_flags |= whole->m_flags & M_HDRCOPY_FLAGS;
    // Leaves space in front for the link's header.
    m->m_data += max_linkhdr;
    m->m_len = int(headers);
    m->m_pkthdr.len = int(headers + length);
    memcpy(m->m_data, whole->m_data, headers);
    return m;
}

/* The data from `offset` on, which counts from the datagram's start. */
static mbuf *fragment_of(mbuf *datagram, unsigned offset, unsigned length)
{
    const auto *whole = mtod<ip_header>(datagram);
    const unsigned whole_header = whole->header_length();
    mbuf *m = ip_part_of(datagram, whole_header, offset, length);
    if (!m)
        return nullptr;

    auto *ip = mtod<ip_header>(m);
    // ip_part_of() has copied all options; those to keep are now written over them. The header can
    // shrink without moving the data, which is in mbufs of its own.
    const unsigned header = sizeof(ip_header) + ip_optcopy(whole, ip);
    m->m_len = int(header);
    m->m_pkthdr.len = int(header + length);
    m->m_pkthdr.csum_flags = datagram->m_pkthdr.csum_flags & M_CSUM_IPv4;
    m->m_pkthdr.csum_data = header << 16;
    ip->set_header_length(header);
    ip->ip_len = std::uint16_t(header + length);
    // With a header of 20, offset 1500 gives 1480 / 8 = 185. A datagram that is a fragment itself
    // passes on its own offset and IP_MF.
    ip->ip_off = std::uint16_t(whole->ip_off + (offset - whole_header) / 8);
    if (offset + length < whole->ip_len)
        ip->ip_off = ip->ip_off | IP_MF;
    return m;
}

/* Some fragments alone are of no use to anybody. */
static bool has_room(ifnet *ifp, int packets)
{
    packet_queue &queue = ifp->if_sendq.sq_packets;
    const mutex_guard guard(*ifp->if_sendq.sq_lock);

    if (queue.sq_maxlen - queue.sq_len >= packets)
        return true;
    queue.sq_drops++;
    return false;
}

static int give_up_fragments(packet_queue *fragments)
{
    ip_statinc(IP_STAT_ODROPPED);
    ip_free_all(fragments);
    return ENOBUFS;
}

// On success `fragments` has the datagram itself, cut to the first piece, and then the others in
// order. After an error the caller must not use `m` again. The datagram must be larger than `mtu`,
// or m_adj() would cut at the wrong end.
int ip_fragment(mbuf *m, ifnet *ifp, unsigned mtu, packet_queue *fragments)
{
    auto *ip = mtod<ip_header>(m);
    const unsigned header = ip->header_length();
    const unsigned total = ip->ip_len;
    const int offered = ifp ? int(ifp->if_csum_flags_tx) : 0;
    // Without an interface nothing is offered, so a sum that is still due is made here.
    const bool sum_here = m->m_pkthdr.csum_flags & ~offered & M_CSUM_IPv4;

    if (mtu < header + 8) {
        ip_drop(m, IP_STAT_CANTFRAG);
        return EMSGSIZE;
    }
    // This also keeps the sum in fragment_of() from running over into the flags of `ip_off`.
    if ((ip->ip_off & IP_OFFMASK) * 8 + total > IP_MAXPACKET) { /* somebody else's fragment */
        ip_drop(m, IP_STAT_TOOLONG);
        return EINVAL;
    }

    // Offsets count in units of eight bytes: an MTU of 1006 leaves 986 for data, which becomes
    // 984.
    const unsigned piece = (mtu - header) & ~7u;
    // Being in the queue, it is freed with the rest by give_up_fragments(). It stays whole during
    // the loop, since fragment_of() copies from it and needs its full `ip_len`.
    fragments->push_back(m);
    for (unsigned offset = header + piece; offset < total; offset += piece) {
        mbuf *fragment = fragment_of(m, offset, min(piece, total - offset));
        if (!fragment)
            return give_up_fragments(fragments);
        set_sum(fragment, sum_here);
        fragments->push_back(fragment);
        ip_statinc(IP_STAT_OFRAGMENTS);
    }

    // With 4020 bytes and an MTU of 1500, the loop made pieces at 1500 and 2980; now 1500 - 4020 =
    // -2520 takes that much off the end.
    m_adj(m, int(header + piece) - int(total));
    ip->ip_len = std::uint16_t(header + piece);
    ip->ip_off = ip->ip_off | IP_MF;
    set_sum(m, sum_here);
    return !ifp || has_room(ifp, fragments->sq_len - 1) ? 0 : give_up_fragments(fragments);
}
