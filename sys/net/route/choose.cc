/* Which interface, and which of its addresses, a route is to use. */
#include "io/socket/domain.h"
#include "kern/sync/pserialize.h"
#include "net/interface/if.h"
#include "net/route/route_impl.h"

ifnet *rt_getifp(rt_addrinfo *info, psref *ref)
{
    const sockaddr *wanted = info->rti_info[RTAX_IFP];

    if (info->rti_ifp || !wanted || wanted->sa_family != AF_LINK)
        return nullptr;
    pserialize_read_guard reading;
    const ifaddr *ifa = ifa_ifwithnet(wanted);
    if (ifa)
        info->rti_ifp = if_get_byindex(ifa->ifa_ifp->if_index, ref);
    return info->rti_ifp;
}

/* The address by which the interface, or else the gateway, would be reached. */
static ifaddr *matching_address(const rt_addrinfo *info, psref *ref)
{
    const sockaddr *destination = info->rti_info[RTAX_DST];
    const sockaddr *gateway = info->rti_info[RTAX_GATEWAY];
    const sockaddr *wanted = info->rti_info[RTAX_IFA];

    if (!wanted)
        wanted = gateway ? gateway : destination;
    if (wanted && info->rti_ifp)
        return ifaof_ifpforaddr_psref(wanted, info->rti_ifp, ref);
    if (destination && gateway)
        return ifa_ifwithroute_psref(info->rti_flags, destination, gateway, ref);
    return wanted ? ifa_ifwithroute_psref(info->rti_flags, wanted, wanted, ref) : nullptr;
}

/* Hold another address instead. Both are on their lists as long as the reader is. */
static ifaddr *hold_instead(ifaddr *old, ifaddr *ifa, psref *ref)
{
    if (ifa == old)
        return ifa;
    ifa_release(old, ref);
    if (ifa)
        ifa_acquire(ifa, ref);
    return ifa;
}

ifaddr *rt_getifa(rt_addrinfo *info, psref *ref)
{
    const sockaddr *wanted = info->rti_info[RTAX_IFA];
    ifaddr *ifa = nullptr;

    if (!info->rti_ifa && wanted)
        ifa = ifa_ifwithaddr_psref(wanted, ref);
    if (!ifa)
        ifa = matching_address(info, ref);
    if (ifa && ifa->ifa_getifa) {
        pserialize_read_guard reading;
        ifa = hold_instead(ifa, ifa->ifa_getifa(ifa, info->rti_info[RTAX_DST]), ref);
    }
    if (!ifa)
        return nullptr;
    info->rti_ifa = ifa;
    if (!info->rti_ifp)
        info->rti_ifp = ifa->ifa_ifp;
    return ifa;
}

/* What the route to a gateway uses, if the interface still has that address. */
static ifaddr *address_of_route(const sockaddr *gateway, psref *ref)
{
    rtentry *rt = rtalloc1(gateway, 0);
    ifaddr *found = nullptr;

    if (!rt)
        return nullptr;
    if (!(rt->rt_flags & RTF_GATEWAY)) {
        pserialize_read_guard reading;
        for (ifaddr &ifa : rt->rt_ifa->ifa_ifp->if_addr_pslist) {
            if (&ifa == rt->rt_ifa)
                found = &ifa;
        }
        if (found)
            ifa_acquire(found, ref);
    }
    rt_unref(rt);
    return found;
}

ifaddr *ifa_ifwithroute_psref(int flags, const sockaddr *destination, const sockaddr *gateway,
                              psref *ref)
{
    ifaddr *ifa = nullptr;

    if (flags & RTF_GATEWAY) {
        ifa = ifa_ifwithdstaddr_psref(gateway, ref);
    } else {
        if (flags & RTF_HOST && gateway->sa_family != AF_LINK)
            ifa = ifa_ifwithdstaddr_psref(destination, ref);
        if (!ifa)
            ifa = ifa_ifwithaddr_psref(gateway, ref);
    }
    if (!ifa)
        ifa = ifa_ifwithnet_psref(gateway, ref);
    if (!ifa)
        ifa = address_of_route(gateway, ref);
    if (ifa && ifa->ifa_addr->sa_family != destination->sa_family) {
        pserialize_read_guard reading;
        if (ifaddr *better = ifaof_ifpforaddr(destination, ifa->ifa_ifp))
            ifa = hold_instead(ifa, better, ref);
    }
    return ifa;
}
