/* The one way by which routes are added, deleted, and found by their very key and mask. */
#include "abi/errno.h"
#include "io/socket/domain.h"
#include "kern/sync/pserialize.h"
#include "kern/thread/bound.h"
#include "net/ethernet/lltable.h"
#include "net/interface/if.h"
#include "net/route/route_impl.h"
#include "net/route/rtsock.h"
#include "net/route/table.h"

constinit struct rtstat rtstat = {};

void rt_init()
{
    rt_entry_init();
    rt_timer_init();
    rn_init();
    rtbl_init();
}

/* The route that comes with an address leads to its network, or to the peer; not to itself. */
static bool rt_ifa_connected(const rtentry *rt, const ifaddr *ifa)
{
    bool host = rt->rt_flags & RTF_HOST;
    // A host route is held against the peer's address and a network route against the address
    // itself. Where there is no such address, the route cannot be the address's own.
    const sockaddr *own = host ? ifa->ifa_dstaddr : ifa->ifa_addr;
    const sockaddr *key = rt_getkey(rt);
    sockaddr_buffer masked;

    if (rt->rt_flags & RTF_LOCAL || !own || own->sa_family != key->sa_family ||
        own->sa_len != key->sa_len)
        return false;
    if (!host && ifa->ifa_netmask) {
        rt_maskedcopy(own, &masked.sa, ifa->ifa_netmask);
        own = &masked.sa;
    }
    return sockaddr_cmp(own, key) == 0;
}

// IFA_ROUTE says of an address that its own route is in the table. It leaves the old address with
// the route, and the new one gets it only if the route would be its own, too.
void rt_replace_ifa(rtentry *rt, ifaddr *ifa)
{
    ifaddr *old = rt->rt_ifa;

    if (old == ifa)
        return;
    if (old && old->ifa_flags & IFA_ROUTE && rt_ifa_connected(rt, old)) {
        old->ifa_flags &= ~IFA_ROUTE;
        if (rt_ifa_connected(rt, ifa))
            ifa->ifa_flags |= IFA_ROUTE;
    }
    // The new reference comes before the old one goes, so that the entry at no time points to an
    // address it does not hold.
    ifaref(ifa);
    rt->rt_ifa = ifa;
    if (old)
        ifafree(old);
}

// An address may have a function that chooses another one for each destination. If that finds
// none, the result is null, but the entry keeps the address it had.
ifaddr *rt_get_ifa(rtentry *rt)
{
    ifaddr *ifa = rt->rt_ifa;

    if (!ifa->ifa_getifa)
        return ifa;
    ifa = ifa->ifa_getifa(ifa, rt_getkey(rt));
    if (ifa)
        rt_replace_ifa(rt, ifa);
    return ifa;
}

void rt_tell_ifa(int command, rtentry *rt, const rt_addrinfo *info)
{
    if (rt->rt_ifa->ifa_rtrequest)
        rt->rt_ifa->ifa_rtrequest(command, rt, info);
}

/* Packets take the interface that was asked for, or else the address's. */
static ifnet *interface_for(const rt_addrinfo *info)
{
    const sockaddr *wanted = info->rti_info[RTAX_IFP];
    pserialize_read_guard reading;
    // The guard lasts until the interface has been read from the address, since no reference is
    // taken here.
    const ifaddr *ifa = wanted ? ifa_ifwithnet(wanted) : nullptr;

    return (ifa ? ifa : info->rti_ifa)->ifa_ifp;
}

// Needs `rti_ifa`, and a caller who keeps that address from going until the entry has its own
// reference.
static int add_with_address(radix_node_head *table, const rt_addrinfo *info,
                            const sockaddr *netmask, rtentry **result)
{
    rtentry *rt = rt_new(info, netmask);
    if (!rt)
        return ENOBUFS;

    rt_replace_ifa(rt, info->rti_ifa);
    rt->rt_ifp = interface_for(info);
    // The entry was in no table and nobody has been told of it, so it is destroyed directly and
    // does not count in `rttrash`.
    if (int error = rt_addaddr(table, rt, netmask)) {
        rt_destroy(rt);
        return error;
    }
    // Caches of other routes become stale with this, too, as the new route may be the better one
    // for their destinations.
    rtcache_generation++;
    rt_ref(rt);
    rt_tell_ifa(RTM_ADD, rt, info);
    *result = rt;
    return 0;
}

static int add_to_table(radix_node_head *table, rt_addrinfo *info, const sockaddr *netmask,
                        rtentry **result)
{
    if (info->rti_ifa)
        return add_with_address(table, info, netmask, result);

    // The passive references last only for this call. By the time they are released, a new entry
    // has a reference of its own on its address.
    bound_guard bound;
    psref ifp_ref, ifa_ref;
    ifnet *ifp = rt_getifp(info, &ifp_ref);
    ifaddr *ifa = rt_getifa(info, &ifa_ref);
    int error = ifa ? add_with_address(table, info, netmask, result) : ENETUNREACH;

    ifa_release(ifa, &ifa_ref);
    if_put(ifp, &ifp_ref);
    return error;
}

static int remove_from_table(radix_node_head *table, const rt_addrinfo *info,
                             const sockaddr *destination, const sockaddr *netmask, rtentry **result)
    REQUIRES(softnet_lock)
{
    rtentry *rt = rt_deladdr(table, destination, netmask);
    if (!rt)
        return ESRCH;

    // The table's hold was not counted, so from here on this reference is what keeps the entry for
    // the steps below.
    rt_ref(rt);
    rt->rt_flags &= ~RTF_UP;
    rttrash++;
    rtcache_generation++;
    if (rt->rt_ifa->ifa_flags & IFA_ROUTE && rt_ifa_connected(rt, rt->rt_ifa))
        rt->rt_ifa->ifa_flags &= ~IFA_ROUTE;
    // Timers have no reference on the route, so they must be gone before the entry can be
    // destroyed.
    rt_timer_remove_all(rt);
    rt_tell_ifa(RTM_DELETE, rt, info);
    if (netmask)
        lltable_prefix_free(destination->sa_family, destination, netmask, 0);
    *result = rt;
    return 0;
}

static int find_route(const radix_node_head *table, const sockaddr *destination,
                      const sockaddr *netmask, rtentry **result)
{
    rtentry *rt = rt_lookup(table, destination, netmask);
    if (!rt)
        return ESRCH;
    rt_ref(rt);
    *result = rt;
    return 0;
}

// Entries come from the functions below with one reference. The caller gets it, or it is given
// back here if nobody wants the entry.
int rtrequest1(int request, rt_addrinfo *info, rtentry **result)
{
    const sockaddr *destination = info->rti_info[RTAX_DST];
    const sockaddr *netmask = info->rti_flags & RTF_HOST ? nullptr : info->rti_info[RTAX_NETMASK];
    radix_node_head *table = rt_gettable(destination->sa_family);
    spl_guard softnet(IPL_SOFTNET);
    sockaddr_buffer masked;
    rtentry *rt = nullptr;
    int error = 0;

    if (!table)
        return ESRCH;
    if (netmask) {
        rt_maskedcopy(destination, &masked.sa, netmask);
        destination = &masked.sa;
    }
    switch (request) {
    case RTM_ADD:
        error = add_to_table(table, info, netmask, &rt);
        break;
    case RTM_DELETE:
        error = remove_from_table(table, info, destination, netmask, &rt);
        break;
    case RTM_GET:
        error = find_route(table, destination, netmask, &rt);
        break;
    }
    if (result)
        *result = rt;
    else if (rt)
        rt_unref(rt);
    return error;
}

int rtrequest(int request, const sockaddr *destination, const sockaddr *gateway,
              const sockaddr *netmask, int flags, rtentry **result)
{
    rt_addrinfo info = {.rti_info = {destination, gateway, netmask}, .rti_flags = flags};

    return rtrequest1(request, &info, result);
}

rtentry *rtalloc1(const sockaddr *destination, int report)
{
    const radix_node_head *table = rt_gettable(destination->sa_family);
    spl_guard softnet(IPL_SOFTNET);

    if (rtentry *rt = table ? rt_matchaddr(table, destination) : nullptr) {
        rt_ref(rt);
        return rt;
    }
    // A family without a table counts as a miss, too, and misses are counted whether or not they
    // are reported.
    rtstat.rts_unreach++;
    if (report) {
        rt_addrinfo info = {.rti_info = {destination}};
        rt_missmsg(RTM_MISS, &info, 0, 0);
    }
    return nullptr;
}
