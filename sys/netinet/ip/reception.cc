/*
 * Tells transport protocols how a packet came in and whether its checksum is right.
 * ip_look_at_reception() has to come first: it notes what the receiving interface has checked, and
 * ip_transport_sum_good() goes by that or adds up the data itself.
 */
#include "netinet/ip/reception.h"
#include "io/mbuf/mbuf.h"
#include "net/interface/if.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/checksum.h"

bool ip_look_at_reception(const mbuf *m, int sum, ip_reception *reception)
{
    const in_addr destination = mtod<ip_header>(m)->ip_dst;
    const pserialize_read_guard reading;
    const ifnet *ifp = if_byindex(m->m_pkthdr.rcvif.index);

    if (!ifp)
        return false;
    reception->looped = ifp->if_flags & IFF_LOOPBACK;
    reception->to_many = in_multicast(destination) || in_broadcast(destination, ifp);
    // The flag counts only if the packet carries it, the interface has that check turned on and
    // the protocol asked for it.
    reception->checked = m->m_pkthdr.csum_flags & int(ifp->if_csum_flags_rx) & sum;
    return true;
}

/* The interface added up the data, and maybe the pseudo-header. */
static bool partial_sum_good(const mbuf *m, const ip_covered &part)
{
    std::uint32_t sum = m->m_pkthdr.csum_data;

    if (m->m_pkthdr.csum_flags & M_CSUM_NO_PSEUDOHDR)
        sum += in_pseudo_sum(mtod<ip_header>(m), part.protocol, unsigned(part.length));
    // The sum includes the checksum that was sent, so a good packet gives all ones.
    return in_cksum_fold(sum) == 0xffff;
}

bool ip_transport_sum_good(const mbuf *m, const ip_reception &reception, const ip_covered &part,
                           bool check_looped)
{
    const int found = reception.checked ? m->m_pkthdr.csum_flags : 0;

    if (found & M_CSUM_TCP_UDP_BAD)
        return false;
    if (found & M_CSUM_DATA)
        return partial_sum_good(m, part);
    // A flag with neither of the marks above means that the interface checked the whole sum and
    // found it right.
    if (found || (reception.looped && !check_looped))
        return true;
    return in4_cksum(m, part.protocol, part.offset, part.length) == 0;
}
