/* Changing a route that exists. */
#include "abi/errno.h"
#include "io/socket/domain.h"
#include "kern/sync/pserialize.h"
#include "kern/thread/bound.h"
#include "kern/time/clock/timecounter.h"
#include "net/ethernet/lltable.h"
#include "net/interface/if.h"
#include "net/route/route_impl.h"

/* These a route keeps, whatever the request says. Its gateway tells whether it is a router. */
constexpr int KEPT_FLAGS = RTF_UP | RTF_GATEWAY | RTF_HOST | RTF_DONE | 0x80;

time_t rt_expiry_told(time_t uptime)
{
    return uptime ? uptime - time_uptime + time_second : 0;
}

time_t rt_expiry_kept(time_t calendar)
{
    return calendar ? calendar - time_second + time_uptime : 0;
}

void rt_setmetrics(const rt_msghdr *message, rtentry *rt)
{
    static constexpr struct {
        unsigned bit;
        std::uint64_t rt_metrics::*metric;
    } metrics[] = {
        {RTV_RPIPE, &rt_metrics::rmx_recvpipe},    {RTV_SPIPE, &rt_metrics::rmx_sendpipe},
        {RTV_SSTHRESH, &rt_metrics::rmx_ssthresh}, {RTV_RTT, &rt_metrics::rmx_rtt},
        {RTV_RTTVAR, &rt_metrics::rmx_rttvar},     {RTV_HOPCOUNT, &rt_metrics::rmx_hopcount},
        {RTV_MTU, &rt_metrics::rmx_mtu},
    };
    const rt_metrics &from = message->rtm_rmx;

    for (const auto &m : metrics) {
        if (message->rtm_inits & m.bit)
            rt->rt_rmx.*m.metric = from.*m.metric;
    }
    if (message->rtm_inits & RTV_EXPIRE)
        rt->rt_rmx.rmx_expire = rt_expiry_kept(from.rmx_expire);
}

/* An interface is told by its link-level address, or by one of the host's own. */
static bool is_interface(const sockaddr *gateway)
{
    const pserialize_read_guard reading;

    return gateway->sa_family == AF_LINK || ifa_ifwithaddr(gateway);
}

/* Use another interface, or another of its addresses. True: it is another one. */
static bool move_route(rtentry *rt, const rt_addrinfo *info)
{
    ifaddr *ifa = info->rti_ifa;

    if (if_is_deactivated(info->rti_ifp))
        return false;
    bool moved = rt->rt_ifp != info->rti_ifp;
    if (ifa != rt->rt_ifa && !ifa_is_destroying(ifa)) {
        rt_tell_ifa(RTM_DELETE, rt, info);
        rt_replace_ifa(rt, ifa);
        moved = true;
    }
    rt->rt_ifp = info->rti_ifp;
    return moved;
}

int rt_reroute(rtentry *rt, const rt_addrinfo *info)
{
    const sockaddr *gateway = info->rti_info[RTAX_GATEWAY];
    const int flags = rt->rt_flags;

    rt->rt_flags = info->rti_flags & ~RTF_DONTCHANGEIFA;
    if (gateway && sockaddr_cmp(gateway, rt->rt_gateway) != 0) {
        if (int error = rt_setgate(rt, gateway)) {
            rt->rt_flags = flags;
            return error;
        }
    }
    const bool moved = move_route(rt, info);
    rt_tell_ifa(RTM_ADD, rt, info);
    if (moved && rt_mask(rt))
        lltable_prefix_free(rt_getkey(rt)->sa_family, rt_getkey(rt), rt_mask(rt), 0);
    return 0;
}

int rt_update(rtentry *rt, rt_addrinfo *info, const rt_msghdr *message)
{
    const sockaddr *gateway = info->rti_info[RTAX_GATEWAY];
    const sockaddr *tag = info->rti_info[RTAX_TAG];
    const bound_guard bound;
    psref ifp_ref, ifa_ref;
    ifnet *ifp = nullptr;
    ifaddr *ifa = nullptr;

    info->rti_flags = (info->rti_flags & ~KEPT_FLAGS) | (rt->rt_flags & KEPT_FLAGS);
    if (gateway)
        info->rti_flags =
            is_interface(gateway) ? info->rti_flags & ~RTF_GATEWAY : info->rti_flags | RTF_GATEWAY;
    if (tag && !rt_settag(rt, tag))
        return ENOBUFS;
    if (gateway || info->rti_info[RTAX_IFP] || info->rti_info[RTAX_IFA]) {
        ifp = rt_getifp(info, &ifp_ref);
        ifa = rt_getifa(info, &ifa_ref);
    } else {
        info->rti_ifp = rt->rt_ifp;
        info->rti_ifa = rt->rt_ifa;
    }
    int error = info->rti_ifa ? rt_reroute(rt, info) : ENETUNREACH;
    if (!error) {
        rt_setmetrics(message, rt);
        rt_forget_below(rt);
    }
    ifa_release(ifa, &ifa_ref);
    if_put(ifp, &ifp_ref);
    return error;
}
