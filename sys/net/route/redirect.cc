/* What a router says about a better way. */
#include "abi/errno.h"
#include "io/socket/domain.h"
#include "kern/sync/pserialize.h"
#include "kern/thread/bound.h"
#include "net/interface/if.h"
#include "net/route/route_impl.h"
#include "net/route/rtsock.h"

static bool own_address(const sockaddr *address)
{
    pserialize_read_guard reading;

    return ifa_ifwithaddr(address) != nullptr;
}

/* Only the gateway of the route that there is may tell of a better one, on the same network. */
static bool credible(const rtentry *rt, const ifaddr *ifa, const sockaddr *source)
{
    return !rt || (sockaddr_cmp(source, rt->rt_gateway) == 0 && rt->rt_ifa == ifa);
}

/* Is the route also for others, whom the redirect does not concern? */
static bool is_shared(const rtentry *rt, int flags)
{
    if (rt_mask(rt) && rt_mask(rt)->sa_len < 2)
        return true; /* the default route */
    return !(rt->rt_flags & RTF_HOST) && rt->rt_flags & RTF_GATEWAY && flags & RTF_HOST;
}

static int create_route(rt_addrinfo *info, rtentry **result) REQUIRES(softnet_lock)
{
    info->rti_flags |= RTF_GATEWAY | RTF_DYNAMIC;
    if (int error = rtrequest1(RTM_ADD, info, result))
        return error;
    info->rti_flags = (*result)->rt_flags;
    rt_newmsg_dynamic(RTM_ADD, *result);
    rtstat.rts_dynamic++;
    return 0;
}

static int change_route(rt_addrinfo *info, rtentry *rt)
{
    /* What the administrator said of a host holds. */
    if (!(rt->rt_flags & RTF_DYNAMIC))
        return EHOSTUNREACH;
    if (int error = rt_setgate(rt, info->rti_info[RTAX_GATEWAY]))
        return error;
    rt->rt_flags |= RTF_MODIFIED;
    info->rti_flags |= RTF_MODIFIED;
    rtstat.rts_newgateway++;
    return 0;
}

/* `*rt` is the route that there is; it is replaced where a new one is made. */
static int apply_redirect(rt_addrinfo *info, rtentry **rt) REQUIRES(softnet_lock)
{
    if (!(info->rti_flags & RTF_DONE) && !credible(*rt, info->rti_ifa, info->rti_info[RTAX_AUTHOR]))
        return EINVAL;
    if (own_address(info->rti_info[RTAX_GATEWAY]))
        return EHOSTUNREACH;
    if (*rt && !is_shared(*rt, info->rti_flags))
        return change_route(info, *rt);

    rtentry *created;
    if (int error = create_route(info, &created))
        return error;
    if (*rt)
        rt_unref(*rt);
    *rt = created;
    return 0;
}

void rtredirect(const sockaddr *destination, const sockaddr *gateway, const sockaddr *netmask,
                int flags, const sockaddr *source, rtentry **result)
{
    rt_addrinfo info = {.rti_info = {destination, gateway, netmask}, .rti_flags = flags};
    rtentry *rt = nullptr;
    int error = ENETUNREACH;
    bound_guard bound;
    psref ref;

    info.rti_info[RTAX_AUTHOR] = source;
    info.rti_ifa = ifa_ifwithnet_psref(gateway, &ref);
    if (info.rti_ifa) {
        rt = rtalloc1(destination, 0);
        error = apply_redirect(&info, &rt);
    }
    if (error)
        rtstat.rts_badredirect++;
    rt_missmsg(RTM_REDIRECT, &info, info.rti_flags, error);

    if (result)
        *result = error ? nullptr : rt;
    if (rt && (error || !result))
        rt_unref(rt);
    ifa_release(info.rti_ifa, &ref);
}
