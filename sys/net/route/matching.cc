/* All routes that something holds of: when interfaces and addresses go. And what routes refuse. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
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

void rt_delete_matched_entries(int family, int (*matcher)(rtentry *, void *), void *argument,
                               bool notify)
{
    while (rtentry *rt = find_matching(family, matcher, argument)) {
        /* ESRCH: somebody else was faster. The table knows no other failure. */
        int error = rtrequest(RTM_DELETE, rt_getkey(rt), rt->rt_gateway, rt_mask(rt), rt->rt_flags,
                              nullptr);
        if (!error) {
            KASSERT_TEXT(!(rt->rt_flags & RTF_UP), "(retrt->rt_flags & RTF_UP) == 0");
            if (notify)
                rt_newmsg(RTM_DELETE, rt);
            rt->rt_ifp = nullptr;
        }
        rt_unref(rt);
    }
}

void rt_replace_ifa_matched_entries(int family, int (*matcher)(rtentry *, void *), void *argument,
                                    ifaddr *ifa)
{
    while (rtentry *rt = find_matching(family, matcher, argument)) {
        rt_replace_ifa(rt, ifa);
        rt_newmsg(RTM_CHANGE, rt);
        rt_unref(rt);
    }
}

int rt_check_reject_route(const rtentry *rt, const ifnet *ifp)
{
    if (!(rt->rt_flags & RTF_REJECT))
        return 0;
    if (ifp->if_flags & IFF_LOOPBACK)
        return rt->rt_flags & RTF_HOST ? EHOSTUNREACH : ENETUNREACH;
    if (rt->rt_rmx.rmx_expire && time_uptime >= time_t(rt->rt_rmx.rmx_expire))
        return 0;
    return rt->rt_flags & RTF_GATEWAY ? EHOSTUNREACH : EHOSTDOWN;
}
