/* The routes that come and go with an interface's address. */
#include "abi/errno.h"
#include "io/socket/domain.h"
#include "kern/base/assert.h"
#include "net/interface/if.h"
#include "net/route/route_impl.h"
#include "net/route/rtsock.h"

/* Does this very route belong to another address? */
static bool belongs_to_other(rt_addrinfo *info) REQUIRES(softnet_lock)
{
    rtentry *rt;

    // No such route means no other owner. The caller goes on to the deletion, which reports the
    // failure itself.
    if (rtrequest1(RTM_GET, info, &rt))
        return false;
    /* Without a mask, any route that leads there is found. */
    const bool same = !((rt->rt_flags ^ info->rti_flags) & RTF_HOST);
    // The exclusive or leaves RTF_HOST set if one is a host route and the other a network route.
    // Such a find is not the route that was asked about, so its owner does not matter.
    const bool other = same && rt->rt_ifa != info->rti_ifa;
    rt_unref(rt);
    return other;
}

// Adds, deletes or refreshes the route that belongs to an address and tells routing sockets. A
// host route leads to the address at the other end, a network route is built from the interface's
// own address and its netmask.
int rtinit(ifaddr *ifa, int command, int flags)
{
    const sockaddr *destination = flags & RTF_HOST ? ifa->ifa_dstaddr : ifa->ifa_addr;
    rt_addrinfo info = {
        .rti_info = {destination, ifa->ifa_addr},
        .rti_flags = flags | int(ifa->ifa_flags) | RTF_DONTCHANGEIFA,
        .rti_ifa = ifa,
    };

    if (command != RTM_LLINFO_UPD)
        info.rti_info[RTAX_NETMASK] = ifa->ifa_netmask;
    // Two addresses in one network share destination and netmask, so deleting by these alone could
    // take away the other address's route. The caller gets the error of an unreachable destination
    // instead.
    if (command == RTM_DELETE && belongs_to_other(&info))
        return flags & RTF_HOST ? EHOSTUNREACH : ENETUNREACH;

    rtentry *rt;
    // RTM_LLINFO_UPD changes no table entry, it only looks the route up. In each case the
    // reference obtained here is held over the messages below and given back at the end.
    if (int error = rtrequest1(command == RTM_LLINFO_UPD ? RTM_GET : command, &info, &rt))
        return error;
    if (command != RTM_LLINFO_UPD)
        rt_forget_below(rt);
    switch (command) {
    case RTM_ADD:
        KASSERT(rt->rt_ifa == ifa);
        rt_newmsg(RTM_ADD, rt);
        break;
    case RTM_DELETE:
        rt_newmsg(RTM_DELETE, rt);
        break;
    case RTM_LLINFO_UPD:
        if (ifa->ifa_rtrequest)
            ifa->ifa_rtrequest(RTM_LLINFO_UPD, rt, &info);
        rt_newmsg(RTM_CHANGE, rt);
        break;
    }
    rt_unref(rt);
    return 0;
}

/* The route by which the host reaches its own address, if there is one. */
static rtentry *find_local(const ifaddr *ifa)
{
    rtentry *rt = rtalloc1(ifa->ifa_addr, 0);

    // The lookup gives the best match, which may be a network route or a host route to somebody
    // else. Only a host route that is local or runs over a loopback interface counts, and its
    // reference passes to the caller.
    if (rt && rt->rt_flags & RTF_HOST &&
        (rt->rt_flags & RTF_LOCAL || rt->rt_ifp->if_flags & IFF_LOOPBACK))
        return rt;
    if (rt)
        rt_unref(rt);
    return nullptr;
}

int rt_ifa_addlocal(ifaddr *ifa)
{
    // The route may be there already, for instance from the same address on another interface.
    // Then only the address is announced, and that is a success.
    if (rtentry *rt = find_local(ifa)) {
        rt_unref(rt);
        rt_addrmsg(RTM_NEWADDR, ifa);
        return 0;
    }

    rt_addrinfo info = {
        .rti_info = {ifa->ifa_addr, ifa->ifa_ifp->if_dl->ifa_addr},
        .rti_flags = RTF_HOST | RTF_LOCAL | RTF_DONTCHANGEIFA,
        .rti_ifa = ifa,
    };
    rtentry *rt;
    int error = rtrequest1(RTM_ADD, &info, &rt);
    if (rt) {
        KASSERT_TEXT(rt->rt_ifa == ifa, "nrt->rt_ifa == ifa");
        rt_addrmsg_rt(RTM_ADD, ifa, error, rt);
        rt_unref(rt);
    }
    return error;
}

static int remove_local(rtentry *rt) REQUIRES(softnet_lock)
{
    rt_addrinfo info = {
        .rti_info = {rt_getkey(rt), rt->rt_gateway, rt_mask(rt)},
        .rti_flags = rt->rt_flags,
    };
    // The caller's reference keeps rt usable after it has left the table, so its flags can still
    // be told below. The message goes out with the error, whether the deletion worked or not.
    int error = rtrequest1(RTM_DELETE, &info, nullptr);

    rt_missmsg(RTM_DELETE, &info, rt->rt_flags, error);
    return error;
}

static void pass_local(rtentry *rt, ifaddr *ifa) REQUIRES(softnet_lock)
{
    // The key stays and the route is not taken out of the table. Only the address, the interface
    // and the link-level gateway become those of the new owner.
    const rt_addrinfo info = {
        .rti_info = {rt_getkey(rt), ifa->ifa_ifp->if_dl->ifa_addr},
        .rti_flags = rt->rt_flags | RTF_DONTCHANGEIFA,
        .rti_ifa = ifa,
        .rti_ifp = ifa->ifa_ifp,
    };

    rt_reroute(rt, &info);
    rt_newmsg(RTM_CHANGE, rt);
}

// Without an alternative the local route is deleted. With one it is handed over, but only if it
// hangs on the address that goes; a route owned by another address is left alone. The loss of the
// address is announced in all of these cases, also after a failed deletion.
int rt_ifa_remlocal(ifaddr *ifa, ifaddr *alternative)
{
    rtentry *rt = find_local(ifa);
    int error = 0;

    if (rt && !alternative)
        error = remove_local(rt);
    else if (rt && rt->rt_ifa == ifa)
        pass_local(rt, alternative);
    if (rt)
        rt_unref(rt);
    rt_addrmsg(RTM_DELADDR, ifa);
    return error;
}
