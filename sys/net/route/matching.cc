/* All routes that something holds of: when interfaces and addresses go. And what routes refuse. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/thread/bound.h"
#include "kern/time/clock/timecounter.h"
#include "net/interface/if.h"
#include "net/route/route_impl.h"
#include "net/route/table.h"

/* The first one, with a reference. */
static rtentry *find_matching(int family, int (*matcher)(rtentry *, void *), void *argument)
{
    spl_guard softnet(IPL_SOFTNET);
    rtentry *rt = rtbl_search_matched_entry(family, matcher, argument);

    if (rt)
        rt_ref(rt);
    return rt;
}

static void delete_route(rtentry *rt, bool notify) REQUIRES(softnet_lock)
{
    /* ESRCH: somebody else was faster. The table knows no other failure. */
    if (rtrequest(RTM_DELETE, rt_getkey(rt), rt->rt_gateway, rt_mask(rt), rt->rt_flags, nullptr))
        return;
    KASSERT_TEXT(!(rt->rt_flags & RTF_UP), "(retrt->rt_flags & RTF_UP) == 0");
    if (notify)
        rt_newmsg(RTM_DELETE, rt);
    rt->rt_ifp = nullptr;
}

void rt_delete_matched_entries(int family, int (*matcher)(rtentry *, void *), void *argument,
                               bool notify)
{
    while (rtentry *rt = find_matching(family, matcher, argument)) {
        delete_route(rt, notify);
        rt_unref(rt);
    }
}

/* It was to be there for some time only. */
static bool has_expired(const rtentry *rt)
{
    return rt->rt_rmx.rmx_expire && time_uptime >= time_t(rt->rt_rmx.rmx_expire);
}

static int delete_if_expired(rtentry *rt, void *) REQUIRES(softnet_lock)
{
    if (!has_expired(rt))
        return 0;
    rt_ref(rt);
    delete_route(rt, true);
    rt_unref(rt);
    return 0;
}

/* Many may end at once, so the table is walked only once for all of them. */
void rt_delete_expired()
{
    rt_walktree(AF_INET, delete_if_expired, nullptr);
}

static bool is_for_family(const ifaddr *ifa, const rtentry *rt)
{
    return ifa && ifa->ifa_addr->sa_family == rt_getkey(rt)->sa_family;
}

/* The address that the route would get if it were new. */
static void find_other_ifa(rtentry *rt) REQUIRES(softnet_lock)
{
    rt_addrinfo info = {
        .rti_info = {rt_getkey(rt), rt->rt_gateway, rt_mask(rt)},
        .rti_flags = rt->rt_flags,
    };
    const bound_guard bound;
    psref ref;

    ifaddr *ifa = rt_getifa(&info, &ref);
    if (is_for_family(ifa, rt) && ifa != rt->rt_ifa) {
        /* An interface may be told by an address of its own. */
        if (!(rt->rt_flags & RTF_GATEWAY) && rt->rt_gateway->sa_family == ifa->ifa_addr->sa_family)
            info.rti_info[RTAX_GATEWAY] = ifa->ifa_addr;
        rt_reroute(rt, &info);
        rt_newmsg(RTM_CHANGE, rt);
    }
    ifa_release(ifa, &ref);
}

struct ifa_routes {
    const ifaddr *ifa;
    int gateway; /* RTF_GATEWAY: those through routers; 0: those to interfaces */
};

static int leave_ifa(rtentry *rt, void *argument) REQUIRES(softnet_lock)
{
    const auto *routes = static_cast<const ifa_routes *>(argument);

    if (rt->rt_ifa != routes->ifa || (rt->rt_flags & RTF_GATEWAY) != routes->gateway)
        return 0;
    /* An interface stays the same, whatever address it has. */
    if (!ifa_is_destroying(rt->rt_ifa) &&
        (!routes->gateway || ifa_reaches(rt->rt_ifa, rt->rt_gateway)))
        return 0;
    rt_ref(rt);
    find_other_ifa(rt);
    if (rt->rt_ifa == routes->ifa && ifa_is_destroying(rt->rt_ifa))
        delete_route(rt, true);
    rt_unref(rt);
    return 0;
}

void rt_leave_ifa(ifaddr *ifa)
{
    const spl_guard softnet(IPL_SOFTNET);

    /* Routers may be behind the routes to interfaces. */
    for (int gateway : {0, int{RTF_GATEWAY}}) {
        ifa_routes routes = {ifa, gateway};
        rt_walktree(ifa->ifa_addr->sa_family, leave_ifa, &routes);
    }
}

int rt_check_reject_route(const rtentry *rt, const ifnet *ifp)
{
    if (!(rt->rt_flags & RTF_REJECT))
        return 0;
    if (ifp->if_flags & IFF_LOOPBACK)
        return rt->rt_flags & RTF_HOST ? EHOSTUNREACH : ENETUNREACH;
    if (has_expired(rt))
        return 0;
    return rt->rt_flags & RTF_GATEWAY ? EHOSTUNREACH : EHOSTDOWN;
}
