/* What addresses and routes on an Ethernet mean to ARP, and what they get from it. */
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "net/ethernet/arp_impl.h"
#include "net/route/route.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"

void arp_ifinit(ifnet *ifp, ifaddr *ifa)
{
    auto *ia = static_cast<in_ifaddr *>(ifa);

    ia->ifa_rtrequest = arp_rtrequest;
    ia->ifa_flags |= RTF_CONNECTED;
    if (ia->ia_local.sin_addr == zeroin_addr) {
        if (ia->ia_dad_stop)
            ia->ia_dad_stop(ia);
        ia->ia_dad_start = nullptr;
        ia->ia_dad_stop = nullptr;
        ia->ia_addrflags &= ~IN_ADDRF_TENTATIVE;
        return;
    }
    ia->ia_dad_start = arp_dad_start;
    ia->ia_dad_stop = arp_dad_stop;
    if (ia->ia_addrflags & IN_ADDRF_TRYTENTATIVE && ip_dad_count > 0)
        ia->ia_addrflags |= IN_ADDRF_TENTATIVE;
    else
        arpannounce(ifp, ia, own_lladdr(ifp));
}

static bool is_all_ones(const sockaddr *mask)
{
    return mask->sa_len >= offsetof(sockaddr_in, sin_addr) + sizeof(in_addr) &&
           satocsin(mask)->sin_addr.s_addr == INADDR_BROADCAST;
}

/*
 * Routes to a network on the link, and to the host itself, have the interface as their gateway: a
 * link-level address without an address. False: no memory.
 */
static bool arp_setgate(rtentry *rt, const sockaddr *netmask)
{
    const ifnet *ifp = rt->rt_ifp;
    sockaddr_dl gateway;

    if (!(rt->rt_flags & RTF_HOST) && netmask && !is_all_ones(netmask))
        rt->rt_flags |= RTF_CONNECTED;
    if (!(rt->rt_flags & (RTF_CONNECTED | RTF_LOCAL)))
        return true;
    sockaddr_dl_init(&gateway, sizeof(gateway),
                     {.index = ifp->if_index,
                      .type = ifp->if_type,
                      .name_length = std::uint8_t(strlen(ifp->if_name)),
                      .address_length = ifp->if_addrlen});
    return rt_setgate(rt, reinterpret_cast<const sockaddr *>(&gateway)) == 0;
}

/* The gateway as a link-level address that has room for one of the interface; or null. */
static sockaddr_dl *link_gateway(rtentry *rt)
{
    sockaddr *gateway = rt->rt_gateway;

    if (gateway->sa_family == AF_LINK &&
        gateway->sa_len >= sockaddr_dl_measure(0, rt->rt_ifp->if_addrlen))
        return reinterpret_cast<sockaddr_dl *>(gateway);
    log(LOG_DEBUG, "%s: bad gateway value\n", "arp_rtrequest");
    return nullptr;
}

/* The host's own address that the route leads to, with a reference; or null. */
static in_ifaddr *own_destination(const rtentry *rt, psref *ref)
{
    const pserialize_read_guard reading;
    in_ifaddr *ia = in_get_ia_on_iface(satocsin(rt_getkey(rt))->sin_addr, rt->rt_ifp);

    if (ia)
        ifa_acquire(ia, ref);
    return ia;
}

/* Packets to the host itself need not go anywhere. */
static void lead_back(rtentry *rt)
{
    rt->rt_rmx.rmx_expire = 0;
    rt->rt_ifp = lo0ifp;
}

static void add_host_route(rtentry *rt, const rt_addrinfo *info, in_ifaddr *own)
{
    sockaddr_dl *gateway = link_gateway(rt);
    const in_addr destination = satocsin(rt_getkey(rt))->sin_addr;

    if (!gateway)
        return;
    if (own && rt->rt_flags & RTF_ANNOUNCE)
        arpannounce(rt->rt_ifp, own, reinterpret_cast<const std::uint8_t *>(CLLADDR(gateway)));
    gateway->sdl_type = rt->rt_ifp->if_type;
    gateway->sdl_index = rt->rt_ifp->if_index;
    if (rt->rt_flags & RTF_HOST && in_broadcast(destination, rt->rt_ifp))
        rt->rt_flags |= RTF_BROADCAST;
    if (rt->rt_flags & RTF_BROADCAST)
        return;
    if (own) {
        rt->rt_flags |= RTF_LOCAL;
        if (!(info->rti_flags & RTF_DONTCHANGEIFA))
            rt_replace_ifa(rt, own);
    }
    if (rt->rt_flags & RTF_LOCAL)
        lead_back(rt);
}

static void arp_route_added(rtentry *rt, const rt_addrinfo *info)
{
    if (!arp_setgate(rt, info->rti_info[RTAX_NETMASK])) {
        log(LOG_ERR, "%s: arp_setgate failed\n", "arp_rtrequest");
        return;
    }
    if (rt->rt_flags & RTF_CONNECTED)
        return;

    const bound_guard bound;
    psref ref;
    in_ifaddr *own = own_destination(rt, &ref);
    add_host_route(rt, info, own);
    ifa_release(own, &ref);
}

void arp_rtrequest(int command, rtentry *rt, const rt_addrinfo *info)
{
    if (command == RTM_LLINFO_UPD) {
        if (info->rti_ifa)
            arpannounce1(info->rti_ifa);
    } else if (rt->rt_flags & RTF_GATEWAY) {
        return;
    } else if (command == RTM_ADD) {
        arp_route_added(rt, info);
    } else if (command == RTM_SETGATE) {
        arp_setgate(rt, info->rti_info[RTAX_NETMASK]);
    }
}
