/* Datagrams on their way through this host. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "net/route/route.h"
#include "netinet/address/in_var.h"
#include "netinet/icmp/icmp_var.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_impl.h"

/* What is kept of a datagram, since it is gone when something turns out to be wrong with it. */
struct datagram_start {
    int flags;
    std::uint16_t rcvif;
    int length;
    alignas(ip_header) char data[68];
};

/* Several streams go through a router at once, and each of them both ways. */
static rtcache *cache_for(in_addr destination) REQUIRES(softnet_lock)
{
    return rtcache_percpu_get(
        ipforward_rt_percpu[in_hash(destination) % ipforward_rt_percpu.size()]);
}

in_ifaddr *ip_rtaddr(in_addr destination, psref *ref)
{
    const sockaddr_in sin = in_sockaddr(destination);
    rtcache *ro = cache_for(destination);
    rtentry *rt = ip_find_route(ro, sin);
    ifaddr *ifa = rt ? rt->rt_ifa : nullptr;

    if (ifa && ifa->ifa_addr->sa_family != AF_INET)
        ifa = nullptr;
    if (ifa)
        ifa_acquire(ifa, ref);
    rtcache_unref(rt, ro);
    return static_cast<in_ifaddr *>(ifa);
}

static void keep_start(const mbuf *m, datagram_start *start)
{
    start->flags = m->m_flags;
    start->rcvif = m->m_pkthdr.rcvif.index;
    start->length = min(m->m_pkthdr.len, int(sizeof(start->data)));
    m_copydata(m, 0, start->length, start->data);
}

/* Tell the sender. Without memory nobody is told. */
static void report_not_forwarded(const datagram_start &start, const icmp_fault &fault)
    REQUIRES(softnet_lock)
{
    mbuf *m = m_gethdr(M_NOSLEEP, MT_HEADER);
    if (!m)
        return;
    m->m_flags |= start.flags & M_HDRCOPY_FLAGS;
    m->m_pkthdr.rcvif.index = start.rcvif;
    m->m_len = m->m_pkthdr.len = start.length;
    memcpy(m->m_data, start.data, start.length);
    icmp_error(m, fault);
}

/*
 * The sender is a neighbour, and so is the next host, which the sender could have reached without
 * this one. 0.0.0.0: nothing of the kind.
 */
static in_addr better_gateway(const ip_header *ip, const rtentry *rt, const ifnet *received_from)
{
    if (rt->rt_ifp != received_from || rt->rt_flags & (RTF_DYNAMIC | RTF_MODIFIED) ||
        satocsin(rt_getkey(rt))->sin_addr == zeroin_addr || !ipsendredirects)
        return zeroin_addr;
    const auto *ia = static_cast<const in_ifaddr *>(rt->rt_ifa);
    if (ia->ifa_addr->sa_family != AF_INET ||
        (ip->ip_src & ia->ia_subnet_mask) != ia->ia_subnet_net)
        return zeroin_addr;
    return rt->rt_flags & RTF_GATEWAY ? satocsin(rt->rt_gateway)->sin_addr : ip->ip_dst;
}

/* What would have fitted. 0: unknown. */
static unsigned mtu_of_route(rtcache *ro)
{
    rtentry *rt = rtcache_validate(ro);
    const unsigned mtu = rt ? unsigned(ip_path_mtu(rt)) : 0;

    rtcache_unref(rt, ro);
    return mtu;
}

static void report_failure(const datagram_start &start, int error, rtcache *ro)
    REQUIRES(softnet_lock)
{
    switch (error) {
    case ENOBUFS: /* to say so would only add to it */
        break;
    case EMSGSIZE:
        report_not_forwarded(
            start, {.type = ICMP_UNREACH, .code = ICMP_UNREACH_NEEDFRAG, .mtu = mtu_of_route(ro)});
        ip_statinc(IP_STAT_CANTFRAG);
        break;
    default:
        report_not_forwarded(start, {.type = ICMP_UNREACH, .code = ICMP_UNREACH_HOST});
    }
}

/*
 * Back to this host, which does not take the datagram: an address of its own that is not in use,
 * or a route to the loopback interface. A route that refuses has an answer for the sender.
 */
static bool leads_back(const rtentry *rt)
{
    return rt->rt_ifp->if_flags & IFF_LOOPBACK && !(rt->rt_flags & (RTF_REJECT | RTF_BLACKHOLE));
}

void ip_forward(mbuf *m, bool source_routed, ifnet *received_from)
{
    KASSERTMSG(cpu_softintr_p(), "ip_forward: not in the software interrupt handler; "
                                 "synchronization assumptions violated");
    m->m_pkthdr.csum_flags = 0;

    if (m->m_flags & (M_BCAST | M_MCAST) || !in_canforward(mtod<ip_header>(m)->ip_dst))
        return ip_drop(m, IP_STAT_CANTFORWARD);
    if (mtod<ip_header>(m)->ip_ttl <= 1) {
        ip_statinc(IP_STAT_TIMXCEED);
        return icmp_error(m, {.type = ICMP_TIMXCEED, .code = ICMP_TIMXCEED_INTRANS});
    }
    /* The header is about to change, and others may share it. */
    if (M_DATA_READONLY(m) && !(m = m_pullup(m, int(mtod<ip_header>(m)->header_length()))))
        return ip_statinc(IP_STAT_CANTFORWARD);

    auto *ip = mtod<ip_header>(m);
    const sockaddr_in sin = in_sockaddr(ip->ip_dst);
    rtcache *ro = cache_for(ip->ip_dst);
    rtentry *rt = ip_find_route(ro, sin);
    if (!rt) {
        ip_statinc(IP_STAT_NOROUTE);
        return icmp_error(m, {.type = ICMP_UNREACH, .code = ICMP_UNREACH_NET});
    }
    if (!source_routed && leads_back(rt)) {
        rtcache_unref(rt, ro);
        return ip_drop(m, IP_STAT_CANTFORWARD);
    }
    datagram_start start;
    keep_start(m, &start);
    const in_addr gateway = source_routed ? zeroin_addr : better_gateway(ip, rt, received_from);
    ip->ip_ttl--;
    rtcache_unref(rt, ro);

    const int flags = IP_FORWARDING | (ip_directedbcast ? IP_ALLOWBROADCAST : 0);
    if (int error = ip_output(m, {.route = ro, .flags = flags})) {
        ip_statinc(IP_STAT_CANTFORWARD);
        return report_failure(start, error, ro);
    }
    ip_statinc(IP_STAT_FORWARD);
    if (gateway != zeroin_addr) {
        ip_statinc(IP_STAT_REDIRECTSENT);
        report_not_forwarded(
            start, {.type = ICMP_REDIRECT, .code = ICMP_REDIRECT_HOST, .gateway = gateway});
    }
}
