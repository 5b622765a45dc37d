/* Datagrams that came in: which sockets get them? */
#include "io/mbuf/mbuf.h"
#include "net/interface/if.h"
#include "netinet/address/in_requests.h"
#include "netinet/icmp/icmp_var.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"
#include "netinet/ip/reception.h"
#include "netinet/pcb/in_pcb.h"
#include "netinet/udp/udp_var.h"

namespace
{
/* A datagram whose headers are in one piece, and what is known of its way here. */
struct arrival {
    mbuf *m;
    const ip_header *ip;
    const udp_header *udp;
    // 20 + 8 = 28 without IP options, at most 60 + 8 = 68 with them.
    int headers; /* the length of both */
    ip_reception reception;
};
} // namespace

static void drop(mbuf *m, udp_stat reason)
{
    udp_statinc(reason);
    m_freem(m);
}

// A sum of 0 means that the sender made none, so there is nothing to compare. Otherwise the sum
// starts behind the IP header, at 28 - 8 = 20 if that has no options.
static bool sum_good(const arrival &a)
{
    return a.udp->uh_sum == 0 ||
           ip_transport_sum_good(a.m, a.reception,
                                 {IPPROTO_UDP, a.headers - int(sizeof(udp_header)), a.udp->uh_ulen},
                                 udp_do_loopback_cksum);
}

/* The socket takes the datagram, and its headers are gone. */
static void udp4_sendup(const arrival &a, mbuf *m, inpcb *inp) REQUIRES(softnet_lock)
{
    // Sender and control data are taken first: `a.ip` and `a.udp` point into the headers that
    // `m_adj()` cuts off, and `m` may be the arrival's own chain.
    const sockaddr_in from = in_sockaddr(a.ip->ip_src, a.udp->uh_sport);
    mbuf *control = ip_savecontrol(inp, a.ip, m);

    m_adj(m, a.headers);
    if (!in_append(inp, &from, m, control))
        udp_statinc(UDP_STAT_FULLSOCK);
}

// A zero address in the pcb matches any. A socket that is only bound to a port takes what comes to
// that port; a connected one takes only what its peer's address and port sent.
static bool wants(const inpcb &inp, const arrival &a)
{
    const in_addr local = inp.inp_local_addr();
    const in_addr foreign = inp.inp_foreign_addr();

    return inp.inp_lport == a.udp->uh_dport && a.ip->ip_ttl >= inp.inp_min_ttl &&
           (local == zeroin_addr || local == a.ip->ip_dst) &&
           (foreign == zeroin_addr ||
            (foreign == a.ip->ip_src && inp.inp_fport == a.udp->uh_sport));
}

/* Copies for all that want one, up to the first that shares its port with nobody. */
static bool deliver_to_many(const arrival &a) REQUIRES(softnet_lock)
{
    bool delivered = false;

    for (inpcb &inp : udbtable.inpt_queue) {
        if (!wants(inp, a))
            continue;
        // Set even if the copy then fails: a socket was there, so the datagram must not count as
        // one without a port.
        delivered = true;
        if (mbuf *copy = m_copypacket(a.m, M_NOSLEEP))
            udp4_sendup(a, copy, &inp);
        if (!(inp.inp_socket->so_options & (SO_REUSEADDR | SO_SHAREPORT)))
            break;
    }
    // If nobody wanted it, the chain stays with `udp_input()`, which still has to drop it.
    if (delivered)
        m_freem(a.m);
    return delivered;
}

static bool deliver_to_one(const arrival &a) REQUIRES(softnet_lock)
{
    const ip_header *ip = a.ip;
    // An exact match of both ends goes first, so a connected socket is preferred to one that is
    // merely bound to the port.
    inpcb *inp =
        inpcb_lookup(&udbtable, ip->ip_src, a.udp->uh_sport, ip->ip_dst, a.udp->uh_dport, nullptr);

    if (!inp) {
        udp_statinc(UDP_STAT_PCBHASHMISS);
        inp = inpcb_lookup_bound(&udbtable, ip->ip_dst, a.udp->uh_dport);
    }
    // Too low a ttl looks to the sender as if no socket were there.
    if (!inp || ip->ip_ttl < inp->inp_min_ttl)
        return false;
    udp4_sendup(a, a.m, inp);
    return true;
}

void udp_input(mbuf *m, int header_length, int)
{
    const int headers = header_length + int(sizeof(udp_header));

    udp_statinc(UDP_STAT_IPACKETS);
    // `m_pullup()` may return another chain, so pointers into it are taken only afterwards. When
    // it fails it has freed the old one, and only the count is left to do.
    if (m->m_len < headers && !(m = m_pullup(m, headers)))
        return udp_statinc(UDP_STAT_HDROPS);
    const auto *ip = mtod<ip_header>(m);
    const auto *udp = reinterpret_cast<const udp_header *>(m->m_data + header_length);
    if (udp->uh_dport == 0) {
        m_freem(m);
        return;
    }
    // With 128 bytes in all and a header of 20, a UDP length of 100 leaves 8 bytes of padding,
    // which are cut from the end. A length of 110 gives -2: part of the datagram is missing.
    const int excess = ip->ip_len - header_length - udp->uh_ulen;
    if (udp->uh_ulen < sizeof(udp_header) || excess < 0)
        return drop(m, UDP_STAT_BADLEN);
    if (excess > 0)
        m_adj(m, -excess);

    arrival a = {.m = m, .ip = ip, .udp = udp, .headers = headers};
    if (!ip_look_at_reception(m, M_CSUM_UDPv4, &a.reception)) {
        m_freem(m);
        return;
    }
    if (!sum_good(a))
        return drop(m, UDP_STAT_BADSUM);
    // True means that the chain is gone. After false it is untouched, headers included, and
    // `icmp_error()` can quote them.
    if (a.reception.to_many ? deliver_to_many(a) : deliver_to_one(a))
        return;
    // A broadcast or multicast is never answered with an ICMP error, or every host on the link
    // might reply at once.
    if (m->m_flags & (M_BCAST | M_MCAST))
        return drop(m, UDP_STAT_NOPORTBCAST);
    udp_statinc(UDP_STAT_NOPORT);
    icmp_error(m, {.type = ICMP_UNREACH, .code = ICMP_UNREACH_PORT});
}
