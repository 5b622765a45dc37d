/*
 * Datagrams on their way out: everything IPv4 that leaves the host, or is to come back to it, gets
 * the rest of its header here, a route and an interface.
 */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/base/printf.h"
#include "kern/entropy/cprng.h"
#include "kern/process/proc.h"
#include "kern/thread/bound.h"
#include "kern/thread/lwp.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/carp/carp.h"
#include "net/ethernet/arp.h"
#include "net/interface/if.h"
#include "net/interface/loop.h"
#include "net/interface/pfil.h"
#include "net/route/route.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_impl.h"
#include "netinet/pcb/in_pcb.h"
#include "netinet/udp/udp.h"

// Where ip_newid continues when identifications are counted and not random.
constinit std::uint16_t ip_id = 0;

namespace
{
/* Where a datagram goes and what it needs there. */
struct departure {
    // Taken from the header after insert_options, so with a source route this is the first hop and
    // not the final destination.
    const sockaddr_in dst; /* as its header says */
    const ip_sending &how;
    rtcache *ro;

    ifnet *ifp;
    rtentry *rt;          /* null: none is needed, `dst` is on the link */
    // At first this points to `dst` in the same object, so a departure must not be copied and the
    // copy used alone. A gateway's address belongs to `rt` and is good as long as that is held.
    const sockaddr *next; /* whom the link shall deliver it to */
    std::uint64_t mtu;
    bool broadcast;
    bool sourceless; /* and nobody knows an address to send from */

    // Set by leave_through alone, where there may be no route to keep the interface. ip_output
    // gives it back at the end, also after an error.
    ifnet *held; /* `ifp`, if nothing else keeps it */
    psref held_ref;

    bool to_group() const { return in_multicast(dst.sin_addr); }
    bool to_many() const { return to_group() || dst.sin_addr.s_addr == INADDR_BROADCAST; }
};
} // namespace

// Counts but does not free: while the way is being chosen the datagram still belongs to ip_output,
// which frees it on any error.
static int refuse_packet(ip_stat reason, int error)
{
    ip_statinc(reason);
    return error;
}

int ip_if_output(ifnet *ifp, mbuf *m, const sockaddr *destination, const rtentry *rt)
{
    if (rt && rt->rt_flags & RTF_REJECT) {
        // A rejecting route may still let the datagram pass, when this returns 0. Otherwise the
        // datagram is gone, so callers must not free it after an error.
        if (int error = rt_check_reject_route(rt, ifp)) {
            ip_drop(m, IP_STAT_RTREJECT);
            return error;
        }
    }
    return ifp->if_ops.output(ifp, m, destination, rt);
}

int ip_send_all(packet_queue *packets, ifnet *ifp, const sockaddr *destination, const rtentry *rt)
{
    int error = 0;

    // After an error nothing more is popped, so the rest is still in the queue for ip_free_all.
    // After success the queue is empty there.
    while (mbuf *m = error ? nullptr : packets->pop_front())
        error = ip_if_output(ifp, m, destination, rt);
    ip_free_all(packets);
    return error;
}

void ip_free_all(packet_queue *packets)
{
    while (mbuf *m = packets->pop_front())
        m_freem(m);
}

int ip_optlen(const inpcb *inp)
{
    return inp->inp_ipopts ? inp->inp_ipopts->m_len : 0;
}

/*
 * Put the options behind the header, which moves to the front for them. Where there is no memory,
 * or the datagram would become too long, they are left out.
 */
static mbuf *insert_options(mbuf *m, const mbuf *options)
{
    // The options begin with the address of the first hop, which does not go into the header. An
    // mbuf of 12 bytes thus adds 8, and a header of 20 becomes 28.
    const int length = options->m_len - int(sizeof(in_addr));
    // A copy, because the new header may lie over the old one. It also means that the datagram is
    // unchanged if one of the early returns is taken.
    ip_header header = *mtod<ip_header>(m);

    if (header.ip_len + length > IP_MAXPACKET)
        return m;
    if (in_addr first_hop = *mtod<in_addr>(options); first_hop != zeroin_addr)
        header.ip_dst = first_hop;

    // With enough space in front, the data stays where it is and the header is written again
    // `length` bytes earlier.
    if (M_LEADINGSPACE(m) >= length) {
        m->m_data -= length;
        m->m_len += length;
    } else {
        mbuf *head = m_gethdr(M_NOSLEEP, MT_HEADER);
        if (!head)
            return m;
        // The packet header has to move to the new first mbuf. The old one then gives up its IP
        // header and keeps only the data.
        m_move_pkthdr(head, m);
        m->m_data += sizeof(header);
        m->m_len -= int(sizeof(header));
        head->m_next = m;
        // Leaves space for the link's header, so that it can be put in front without another mbuf.
        head->m_data += max_linkhdr;
        head->m_len = int(sizeof(header)) + length;
        m = head;
    }
    m->m_pkthdr.len += length;
    header.ip_len = std::uint16_t(header.ip_len + length);
    header.set_header_length(sizeof(header) + length);
    *mtod<ip_header>(m) = header;
    memcpy(mtod<ip_header>(m) + 1, mtod<in_addr>(options) + 1, length);
    return m;
}

static std::uint16_t ip_newid(unsigned count)
{
    // A random 0 becomes 1, as 0 is what id_for gives to datagrams that are not to be cut. `count`
    // plays no part here.
    if (ip_do_randomid) {
        const auto id = std::uint16_t(cprng_fast32());
        return id ? id : 1;
    }
    // A run of identifications must not wrap. At 65530 with a count of 10 the sum is 65540, so the
    // run starts at 1 and the next one at 11.
    if (ip_id + count > 65535)
        ip_id = 1;
    const std::uint16_t id = ip_id;
    ip_id = std::uint16_t(ip_id + count);
    return id;
}

/*
 * A datagram without a source gets the address that its interface has. That may be 0.0.0.0 as well:
 * a host that asks who it is has no better one.
 */
static void have_source(departure *out, ip_header *ip, ifaddr *chosen)
{
    // A source that is already there is kept, so a second call, as from address_many after
    // leave_through, changes nothing.
    if (ip->ip_src != zeroin_addr)
        return;
    const pserialize_read_guard reading;
    // An address may have a function that picks another one to suit the destination; its choice
    // may be null.
    if (chosen && chosen->ifa_getifa)
        chosen = chosen->ifa_getifa(chosen, sintocsa(&out->dst));
    // This must be settled before the cast below, which holds only for an AF_INET address.
    out->sourceless = !chosen || chosen->ifa_addr->sa_family != AF_INET;
    if (!out->sourceless)
        ip->ip_src = static_cast<in_ifaddr *>(chosen)->ia_local.sin_addr;
}

/* The socket wants no router: straight to a neighbour. */
static int leave_for_neighbour(departure *out, ip_header *ip)
{
    const pserialize_read_guard reading;
    ifaddr *ifa = ifa_ifwithladdr(sintocsa(&out->dst));

    if (!ifa)
        return refuse_packet(IP_STAT_NOROUTE, ENETUNREACH);
    out->ifp = ifa->ifa_ifp;
    out->mtu = out->ifp->if_mtu;
    out->broadcast = in_broadcast(out->dst.sin_addr, out->ifp);
    // No router may pass it on, even if one should receive it.
    ip->ip_ttl = 1;
    have_source(out, ip, ifa);
    return 0;
}

rtentry *ip_find_route(rtcache *ro, const sockaddr_in &destination)
{
    // The cache is good for one destination. For another it is set anew, and a route that is no
    // longer valid is looked up again at the end.
    if (!ro->ro_sa || satocsin(ro->ro_sa)->sin_addr != destination.sin_addr) {
        if (rtcache_setdst(ro, sintocsa(&destination)) != 0)
            return nullptr;
    } else if (rtentry *rt = rtcache_validate(ro)) {
        return rt;
    }
    return rtcache_update(ro, 1);
}

/* The way of a unicast datagram through its route's interface. */
static void follow_route(departure *out)
{
    const rtentry *rt = out->rt;

    // Only the link's delivery goes to the router; the header keeps the destination.
    if (rt->rt_flags & RTF_GATEWAY)
        out->next = rt->rt_gateway;
    // A host route says itself whether it is a broadcast. For others the next hop is compared with
    // the broadcast addresses of the interface.
    if (rt->rt_flags & RTF_HOST)
        out->broadcast = rt->rt_flags & RTF_BROADCAST;
    else
        out->broadcast = in_broadcast(satocsin(out->next)->sin_addr, out->ifp);
}

static int leave_by_route(departure *out, ip_header *ip)
{
    // Stored before it is judged, so that ip_output releases the route even if it is refused here.
    rtentry *rt = out->rt = ip_find_route(out->ro, out->dst);

    // If the cache has no destination either, setting it failed for want of memory, which is not
    // the same as having no route.
    if (!rt && !out->ro->ro_sa)
        return refuse_packet(IP_STAT_ODROPPED, ENOMEM);
    if (!rt || ifa_is_destroying(rt->rt_ifa))
        return refuse_packet(IP_STAT_NOROUTE, EHOSTUNREACH);
    rt->rt_use++;
    out->ifp = rt->rt_ifp;
    out->mtu = ip_path_mtu(rt);
    follow_route(out);
    // For groups and the general broadcast, address_many picks the source from the interface
    // instead.
    if (!out->to_many())
        have_source(out, ip, rt->rt_ifa);
    return 0;
}

/* A virtual host talks through another interface, and is behind the same routers. */
static bool leads_through(const rtentry *rt, ifnet *ifp)
{
    const bound_guard bound;
    psref ref;

    if (rt->rt_ifp == ifp || ifp->if_type != IFT_CARP)
        return rt->rt_ifp == ifp;
    // After if_put the parent is only compared as a pointer and not looked into.
    ifnet *parent = carp_parent(ifp, &ref);
    if_put(parent, &ref);
    return rt->rt_ifp == parent;
}

/* The interface is chosen. Unless it reaches the destination itself, a route must go through it. */
static int leave_through(departure *out, ip_header *ip, unsigned ifindex)
{
    ifnet *ifp = out->held = out->ifp = if_get_byindex(ifindex, &out->held_ref);

    if (!ifp)
        return refuse_packet(IP_STAT_NOROUTE, ENETUNREACH);
    out->mtu = ifp->if_mtu;
    {
        const pserialize_read_guard reading;
        in_ifaddr *ia = in_get_ia_from_ifp(ifp);
        // The interface needs an IPv4 address even if the datagram brings its own source.
        if (!ia)
            return refuse_packet(IP_STAT_IFNOADDR, EADDRNOTAVAIL);
        have_source(out, ip, ia);
    }
    if (out->to_many())
        return 0;
    out->broadcast = in_broadcast(out->dst.sin_addr, ifp);
    // In these cases `rt` stays null and `next` remains the destination itself. Anything else
    // needs a router that is reached through this interface.
    if (out->broadcast || ifp->if_flags & (IFF_LOOPBACK | IFF_PTP) ||
        in_direct(out->dst.sin_addr, ifp))
        return 0;
    out->rt = ip_find_route(out->ro, out->dst);
    if (!out->rt || !leads_through(out->rt, ifp))
        return refuse_packet(IP_STAT_NOROUTE, EHOSTUNREACH);
    follow_route(out);
    return 0;
}

static int choose_way(departure *out, ip_header *ip)
{
    const ip_moptions *multicast = out->how.multicast;

    // The order matters: IP_ROUTETOIF wins over a chosen interface, and that choice counts for
    // unicast only with IP_ROUTETOIFINDEX.
    if (out->how.flags & IP_ROUTETOIF)
        return leave_for_neighbour(out, ip);
    if (multicast && multicast->imo_ifindex != 0 &&
        (out->to_many() || out->how.flags & IP_ROUTETOIFINDEX))
        return leave_through(out, ip, multicast->imo_ifindex);
    return leave_by_route(out, ip);
}

/* Members of the group on this host get a copy, as if it had come in through the interface. */
static void loop_back(mbuf *m, const departure *out)
{
    // The transport header is included because its sum may have to be filled in. A datagram may be
    // shorter: with 24 bytes in all, the 28 wanted here are cut to 24.
    const int headers = int(mtod<ip_header>(m)->header_length() + sizeof(udp_header));
    mbuf *copy = m_copypacket(m, M_NOSLEEP);

    /* The header of the other one still changes, so this needs its own. */
    if (copy)
        copy = m_pullup(copy, min(copy->m_pkthdr.len, headers));
    if (!copy)
        return;
    // The copy passes no hardware that could complete sums left for later, so they are computed
    // now and the flags cleared.
    if (copy->m_pkthdr.csum_flags & (M_CSUM_TCPv4 | M_CSUM_UDPv4))
        in_undefer_cksum_tcpudp(copy);
    copy->m_pkthdr.csum_flags = 0;
    auto *ip = mtod<ip_header>(copy);
    ip->ip_sum = 0;
    ip->ip_sum = ip_header_cksum(ip);
    looutput(out->ifp, copy, sintocsa(&out->dst), nullptr);
}

/* To a group, or to everybody on the link. */
static int address_many(departure *out, mbuf *m)
{
    const ip_moptions *multicast = out->how.multicast;
    // The general broadcast may also leave through a point-to-point interface, where it reaches
    // the one other end.
    const int needed = out->to_group() ? int{IFF_MULTICAST} : IFF_BROADCAST | IFF_PTP;
    auto *ip = mtod<ip_header>(m);

    m->m_flags |= out->to_group() ? M_MCAST : M_BCAST;
    // Replaces what the header said. Without a record of options the datagram does not get past
    // the first router.
    ip->ip_ttl = multicast ? multicast->imo_ttl : 1;
    if (!(out->ifp->if_flags & needed))
        return refuse_packet(IP_STAT_NOROUTE, ENETUNREACH);
    {
        const pserialize_read_guard reading;
        have_source(out, ip, in_get_ia_from_ifp(out->ifp));
    }
    if (out->sourceless)
        return refuse_packet(IP_STAT_IFNOADDR, EADDRNOTAVAIL);
    if (in_multicast(ip->ip_src))
        return refuse_packet(IP_STAT_ODROPPED, EADDRNOTAVAIL);
    // This comes before depart, which drops datagrams with a TTL of 0; the members here have their
    // copy by then.
    if ((!multicast || multicast->imo_loop) &&
        in_multi_group(out->dst.sin_addr, out->ifp, out->how.flags))
        loop_back(m, out);
    // The route may have named a gateway, but a group or broadcast is delivered to its own
    // address.
    out->next = sintocsa(&out->dst);
    return 0;
}

static int address_one(const departure *out, mbuf *m)
{
    const auto *ip = mtod<ip_header>(m);

    if (out->sourceless)
        return EADDRNOTAVAIL;
    if (in_multicast(ip->ip_src))
        return refuse_packet(IP_STAT_ODROPPED, EADDRNOTAVAIL);
    // The flag may be left from before, so it is set again only once the broadcast has been
    // allowed.
    m->m_flags &= ~M_BCAST;
    if (!out->broadcast)
        return 0;
    if (!(out->ifp->if_flags & IFF_BROADCAST))
        return refuse_packet(IP_STAT_BCASTDENIED, EADDRNOTAVAIL);
    if (!(out->how.flags & IP_ALLOWBROADCAST))
        return refuse_packet(IP_STAT_BCASTDENIED, EACCES);
    // Broadcasts are not cut in pieces: with an MTU of 1500, a datagram of 1501 bytes is refused.
    if (ip->ip_len > out->ifp->if_mtu)
        return refuse_packet(IP_STAT_BCASTDENIED, EMSGSIZE);
    m->m_flags |= M_BCAST;
    return 0;
}

/* What speaks against the source, if it is the host's: IN_ADDRF_ bits. */
static std::uint32_t doubts_about(in_addr source, ifnet *ifp)
{
    constexpr std::uint32_t doubts = IN_ADDRF_DUPLICATED | IN_ADDRF_TENTATIVE | IN_ADDRF_DETACHED;
    const pserialize_read_guard reading;
    const in_ifaddr *ia = in_get_ia_on_iface(source, ifp);

    if (!ia) {
        /* Where hosts share an address, it has an interface of its own. */
        if (in_find_ia(source, [](const in_ifaddr &own) { return !(own.ia_addrflags & doubts); }))
            return 0;
        const sockaddr_in sin = in_sockaddr(source);
        ia = static_cast<const in_ifaddr *>(ifaof_ifpforaddr(sintocsa(&sin), ifp));
    }
    if (!ia || ia->ia_local.sin_addr == zeroin_addr)
        return 0;
    // The bits themselves are returned, since depart reports a duplicate to the sender but not the
    // others.
    return ia->ia_addrflags & doubts;
}

static void report_source(in_addr source)
{
    // One limit for all calls, so a flood from one address can also silence the report about
    // another.
    static constinit message_limit limit = {};

    if (limit.allows())
        log(LOG_ERR, "%s: refusing to send from invalid address %s (pid %d)\n", "ip_output",
            in_text(source).text, curlwp->l_proc->p_pid);
}

/* The loopback network's addresses mean this host here, and elsewhere somebody else. */
static int check_leaving(const ip_header *ip, const ifnet *ifp)
{
    if (ifp->if_flags & IFF_LOOPBACK)
        return 0;
    if (in_loopback(ip->ip_dst))
        return EHOSTUNREACH;
    return in_loopback(ip->ip_src) ? EADDRNOTAVAIL : 0;
}

static std::uint16_t id_for(const mbuf *m)
{
    const auto *ip = mtod<ip_header>(m);

    if (ip->ip_len <= IP_UNCUT)
        return 0; /* nobody will have to put it together */
    if (!(m->m_pkthdr.csum_flags & M_CSUM_TSOv4))
        return ip_newid(1);
    // With TSO each segment takes an identification, rounded up: 4000 bytes with a header of 20
    // and segments of 1460 give (3980 + 1459) / 1460 = 3.
    return ip_newid((ip->ip_len - ip->header_length() + m->m_pkthdr.segsz - 1) / m->m_pkthdr.segsz);
}

static void complete_transport_sum(mbuf *m, const ifnet *ifp)
{
    const int sums = m->m_pkthdr.csum_flags & (M_CSUM_TCPv4 | M_CSUM_UDPv4);

    // On loopback only the sums that in_sums_when_looped names are computed, and the request for
    // the others is dropped below. Elsewhere the mask is ~0 and all are.
    if (sums & (ifp->if_flags & IFF_LOOPBACK ? in_sums_when_looped() : ~0))
        in_undefer_cksum_tcpudp(m);
    m->m_pkthdr.csum_flags &= ~sums;
}

static int send_in_pieces(const departure *out, mbuf *m)
{
    // The sum covers the whole datagram, so it must be in place before the pieces are made.
    complete_transport_sum(m, out->ifp);
    if (mtod<ip_header>(m)->ip_off & IP_DF) {
        // This flag requires `how.inp`, where the socket finds the size that would have fitted.
        if (out->how.flags & IP_RETURNMTU)
            out->how.inp->inp_err_mtu = int(out->mtu);
        ip_drop(m, IP_STAT_CANTFRAG);
        return EMSGSIZE;
    }
    packet_queue fragments = {};
    int error = ip_fragment(m, out->ifp, unsigned(out->mtu), &fragments);
    if (!error)
        error = ip_send_all(&fragments, out->ifp, out->next, out->rt);
    if (!error)
        ip_statinc(IP_STAT_FRAGMENTED);
    return error;
}

static int ip_send(const departure *out, mbuf *m)
{
    auto *ip = mtod<ip_header>(m);
    ifnet *ifp = out->ifp;
    // A reference, so clearing a bit here tells the interface that the sum is already done.
    int &sums = m->m_pkthdr.csum_flags;

    // The upper half carries the header's length, final only now that options and filters are
    // through: 20 bytes become 0x140000.
    m->m_pkthdr.csum_data = csum_place(m->m_pkthdr.csum_data) | ip->header_length() << 16;
    if (!(ifp->if_flags & IFF_LOOPBACK) || ip_do_loopback_cksum)
        sums |= M_CSUM_IPv4;
    // A TSO datagram may exceed the MTU, as it is cut into segments later.
    if (ip->ip_len > out->mtu && !(sums & M_CSUM_TSOv4))
        return send_in_pieces(out, m);

    // The field counts as zero in its own sum, so it is cleared before anybody computes it.
    ip->ip_sum = 0;
    if (sums & M_CSUM_TSOv4)
        return ip_tso_output(ifp, m, out->next, out->rt);
    // What was asked for and the interface cannot do is computed here; the rest is left to it.
    const int undone = sums & ~int(ifp->if_csum_flags_tx);
    if (undone & M_CSUM_IPv4) {
        ip->ip_sum = ip_header_cksum(ip);
        sums &= ~M_CSUM_IPv4;
    }
    if (undone & (M_CSUM_TCPv4 | M_CSUM_UDPv4))
        complete_transport_sum(m, ifp);
    return ip_if_output(ifp, m, out->next, out->rt);
}

/* The way is known, and the header but for these last things. */
static int depart(const departure *out, mbuf *m)
{
    const int flags = out->how.flags;
    auto *ip = mtod<ip_header>(m);

    // The copies for this host were made by address_many. Nothing is left to send, and that is a
    // success.
    if (out->to_many() && (ip->ip_ttl == 0 || out->ifp->if_flags & IFF_LOOPBACK)) {
        ip_drop(m, IP_STAT_ODROPPED); /* whoever is to get it has it */
        return 0;
    }
    if (!(flags & (IP_FORWARDING | IP_NOIPNEWID)))
        ip->ip_id = id_for(m);
    // Without a route there is no place to learn a smaller MTU, and a locked one does not change,
    // so cutting stays allowed in both cases.
    if (flags & IP_MTUDISC && out->rt && !(out->rt->rt_rmx.rmx_locks & RTV_MTU))
        ip->ip_off = ip->ip_off | IP_DF;

    // A filter may replace the mbuf or keep it, leaving null without an error. `ip` is stale after
    // this, so the header is fetched again below.
    if (int error = pfil_run_hooks(inet_pfil_hook, &m, out->ifp, PFIL_OUT); error || !m) {
        ip_statinc(IP_STAT_PFILDROP_OUT);
        return error;
    }
    if (!(m = ip_gather_header(m)))
        return EINVAL;
    // Checked after the filters, which may have changed the addresses.
    if (int error = check_leaving(mtod<ip_header>(m), out->ifp)) {
        ip_drop(m, IP_STAT_ODROPPED);
        return error;
    }
    // A forwarded datagram has somebody else's source, about which our own addresses say nothing.
    if (!(flags & IP_FORWARDING)) {
        const in_addr source = mtod<ip_header>(m)->ip_src;
        if (auto doubts = doubts_about(source, out->ifp)) {
            if (arp_debug)
                report_source(source);
            ip_drop(m, IP_STAT_ODROPPED);
            // A tentative or detached address may become usable, so the loss is silent, as on a
            // network. A duplicate is an error.
            return doubts & IN_ADDRF_DUPLICATED ? EADDRNOTAVAIL : 0;
        }
    }
    return ip_send(out, m);
}

int ip_output(mbuf *m, const ip_sending &how)
{
    KASSERT(m->m_flags & M_PKTHDR);
    KASSERT(m->m_len >= int(sizeof(ip_header)));
    KASSERT(!(m->m_pkthdr.csum_flags & M_CSUM_TCPv4 && m->m_pkthdr.csum_flags & M_CSUM_UDPv4));

    // Forwarded and raw datagrams bring these fields with them. The others get a plain header,
    // which insert_options then lengthens.
    if (!(how.flags & (IP_FORWARDING | IP_RAWOUTPUT))) {
        auto *ip = mtod<ip_header>(m);
        ip->set_header_length(sizeof(ip_header));
        ip->ip_off = 0;
        ip_statinc(IP_STAT_LOCALOUT);
    }
    // Must come before the destination is read below, because a source route replaces it.
    if (how.options)
        m = insert_options(m, how.options);

    const bound_guard bound;
    rtcache own_cache = {};
    departure out = {.dst = in_sockaddr(mtod<ip_header>(m)->ip_dst),
                     .how = how,
                     .ro = how.route ? how.route : &own_cache};
    out.next = sintocsa(&out.dst);

    int error = choose_way(&out, mtod<ip_header>(m));
    if (!error)
        error = out.to_many() ? address_many(&out, m) : address_one(&out, m);
    // Up to here the datagram is ours to free. depart takes it over and disposes of it whatever it
    // returns.
    if (error)
        m_freem(m);
    else
        error = depart(&out, m);

    // Only now, as `next` and the interface may depend on the route until the datagram is sent. A
    // caller's cache keeps its contents for the next datagram.
    rtcache_unref(out.rt, out.ro);
    if (!how.route)
        rtcache_free(&own_cache);
    if_put(out.held, &out.held_ref);
    return error;
}
