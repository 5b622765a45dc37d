/* Datagrams that interfaces received: are they sound, and whose are they? */
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "net/interface/pfil.h"
#include "net/interface/pktqueue.h"
#include "netinet/address/in_var.h"
#include "netinet/icmp/icmp_var.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/in.h"
#include "netinet/ip/in_proto.h"
#include "netinet/ip/ip_impl.h"

/*
 * Null: it is gone. Others need a reference, but who detaches an interface has everybody forget it
 * with `softnet_lock` held before it is freed.
 */
static ifnet *receiving_interface(const mbuf *m)
{
    const pserialize_read_guard reading;
    return if_byindex(m->m_pkthdr.rcvif.index);
}

void ipintr(void *)
{
    KASSERT(cpu_softintr_p());

    const mutex_guard guard(*softnet_lock);
    while (mbuf *m = pktq_dequeue(ip_pktq)) {
        if (ifnet *ifp = receiving_interface(m))
            ip_input(m, ifp);
        else
            ip_drop(m, IP_STAT_IFDROP);
    }
}

void ip_drop(mbuf *m, ip_stat reason)
{
    ip_statinc(reason);
    m_freem(m);
}

mbuf *ip_gather_header(mbuf *m)
{
    if (m->m_len < int(sizeof(ip_header)) && !(m = m_pullup(m, sizeof(ip_header)))) {
        ip_statinc(IP_STAT_TOOSMALL);
        return nullptr;
    }
    const auto *ip = mtod<ip_header>(m);
    const int length = int(ip->header_length());
    if (ip->version() != 4 || length < int(sizeof(ip_header))) {
        ip_drop(m, ip->version() != 4 ? IP_STAT_BADVERS : IP_STAT_BADHLEN);
        return nullptr;
    }
    if (m->m_len < length && !(m = m_pullup(m, length)))
        ip_statinc(IP_STAT_BADHLEN);
    return m;
}

static bool header_sum_good(const mbuf *m, const ifnet *ifp)
{
    if (m->m_pkthdr.csum_flags & int(ifp->if_csum_flags_rx) & M_CSUM_IPv4)
        return !(m->m_pkthdr.csum_flags & M_CSUM_IPv4_BAD);
    if (ifp->if_flags & IFF_LOOPBACK && !ip_do_loopback_cksum)
        return true;
    return ip_header_cksum(mtod<ip_header>(m)) == 0;
}

/* What is wrong with a header. Nothing: IP_STAT_TOTAL. */
static ip_stat fault_of(const mbuf *m, const ifnet *ifp)
{
    const auto *ip = mtod<ip_header>(m);

    if (in_multicast(ip->ip_src))
        return IP_STAT_BADADDR;
    if ((in_loopback(ip->ip_src) || in_loopback(ip->ip_dst)) && !(ifp->if_flags & IFF_LOOPBACK))
        return IP_STAT_BADADDR;
    if (!header_sum_good(m, ifp))
        return IP_STAT_BADSUM;
    if (ip->ip_len < ip->header_length())
        return IP_STAT_BADLEN;
    if (ip->ip_len > m->m_pkthdr.len)
        return IP_STAT_TOOSHORT;
    return IP_STAT_TOTAL;
}

/* Links with a smallest length fill short packets up. */
static void cut_to(mbuf *m, int length)
{
    if (m->m_len == m->m_pkthdr.len)
        m->m_len = m->m_pkthdr.len = length;
    else
        m_adj(m, length - m->m_pkthdr.len);
}

/* The datagram, which from now on is what its header says; or null, with the reason counted. */
static mbuf *check_packet(mbuf *m, const ifnet *ifp)
{
    /* Headers are read by words. Only links whose own header has an odd length come in here. */
    if (reinterpret_cast<std::uintptr_t>(m->m_data) % 4 != 0 &&
        !(m = m_copyup(m, sizeof(ip_header), (max_linkhdr + 3) & ~3))) {
        ip_statinc(IP_STAT_TOOSMALL);
        return nullptr;
    }
    if (!(m = ip_gather_header(m)))
        return nullptr;
    if (ip_stat fault = fault_of(m, ifp); fault != IP_STAT_TOTAL) {
        ip_drop(m, fault);
        return nullptr;
    }
    if (const int length = mtod<ip_header>(m)->ip_len; length < m->m_pkthdr.len)
        cut_to(m, length);
    return m;
}

/* `*down`: the host has the address, but on an interface that is down. */
static bool is_own_address(in_addr dst, const ifnet *ifp, bool *down)
{
    const bool looped = ifp->if_flags & IFF_LOOPBACK;
    const bool only_here = ip_checkinterface && !ipforwarding && !looped;

    return in_find_ia(dst, [=](const in_ifaddr &ia) {
        if (!in_usable(ia) || (only_here && ia.ifa_ifp != ifp))
            return false;
        if (!(ia.ifa_ifp->if_flags & IFF_UP)) {
            *down = true;
            return false;
        }
        return looped || !(ia.ia_addrflags & IN_ADDRF_DETACHED);
    });
}

/* All the ways in which somebody may address everybody on the interface's network. */
static bool is_broadcast_here(in_addr dst, const ifnet *ifp)
{
    if (!(ifp->if_flags & IFF_BROADCAST))
        return false;
    return in_find_ia_of_everybody(dst, ifp, in_usable) ||
           in_find_ia(zeroin_addr, [=](auto &ia) { return in_usable(ia) && ia.ifa_ifp == ifp; });
}

/* Nobody here wants it. Somebody else? */
static void pass_on(mbuf *m, ifnet *ifp, bool redirected, bool down) REQUIRES(softnet_lock)
{
    if (!ipforwarding) {
        ip_drop(m, IP_STAT_CANTFORWARD);
    } else if (down) {
        icmp_error(m, {.type = ICMP_UNREACH, .code = ICMP_UNREACH_HOST});
        ip_statinc(IP_STAT_CANTFORWARD);
    } else {
        ip_forward(m, redirected, ifp);
    }
}

static void deliver_packet(mbuf *m)
{
    const auto *ip = mtod<ip_header>(m);

    m_verify_packet(m);
    ip_statinc(IP_STAT_DELIVERED);
    inetsw[ip_protox[ip->ip_p]].pr_input(m, int(ip->header_length()), ip->ip_p);
}

void ip_input(mbuf *m, ifnet *ifp)
{
    KASSERTMSG(cpu_softintr_p(), "ip_input: not in the software interrupt handler; "
                                 "synchronization assumptions violated");
    KASSERT(m->m_flags & M_PKTHDR);

    if (in_ifaddrhead.empty())
        return ip_drop(m, IP_STAT_IFDROP);
    ip_statinc(IP_STAT_TOTAL);
    if (!(m = check_packet(m, ifp)))
        return;

    const in_addr received_for = mtod<ip_header>(m)->ip_dst;
    m->m_flags |= M_CANFASTFWD;
    if (pfil_run_hooks(inet_pfil_hook, &m, ifp, PFIL_IN) != 0 || !m)
        return ip_statinc(IP_STAT_PFILDROP_IN);
    if (!(m = ip_gather_header(m)))
        return;
    const bool redirected = mtod<ip_header>(m)->ip_dst != received_for;
    if (mtod<ip_header>(m)->header_length() > sizeof(ip_header) &&
        !(m = ip_process_options(m, ifp, received_for)))
        return;

    const in_addr dst = mtod<ip_header>(m)->ip_dst;
    bool down = false;
    if (!is_own_address(dst, ifp, &down) && !is_broadcast_here(dst, ifp)) {
        if (in_multicast(dst)) {
            if (!in_multi_group(dst, ifp, 0))
                return ip_drop(m, IP_STAT_CANTFORWARD);
        } else if (dst.s_addr != INADDR_BROADCAST && dst.s_addr != INADDR_ANY) {
            return pass_on(m, ifp, redirected, down);
        }
    }

    if (mtod<ip_header>(m)->ip_off & (IP_MF | IP_OFFMASK)) {
        if (ip_reass_packet(&m) != 0)
            m = m_freem(m);
        if (!m)
            return;
    }
    deliver_packet(m);
}
