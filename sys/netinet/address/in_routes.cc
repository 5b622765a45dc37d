/*
 * Which routes the host's addresses have.
 *
 * An address wants two: one to itself, which leads back to the host, and one to its network, or to
 * the other end of a point-to-point link. However many want the same route, there is one, and it
 * belongs to one of them: `rt_ifa`, which for a network's has IFA_ROUTE. When that one goes, or
 * wants another route, the next one takes over. An address of the host is never a neighbour, even
 * if another link ends there.
 */
#include "abi/errno.h"
#include "kern/thread/bound.h"
#include "net/interface/if.h"
#include "net/route/route.h"
#include "net/route/rtsock.h"
#include "netinet/address/in_impl.h"
#include "netinet/ip/in.h"

bool in_has_other_end(const in_ifaddr &ia)
{
    return !(ia.ifa_ifp->if_flags & IFF_PTP) || ia.ia_dest.sin_family == AF_INET;
}

static bool is_complete(const in_ifaddr &ia)
{
    return ia.ia_local.sin_family == AF_INET && in_has_other_end(ia);
}

in_target in_own_target(const in_ifaddr &ia)
{
    const in_addr addr = ia.ia_local.sin_addr;
    const bool own_peer = ia.ifa_ifp->if_flags & IFF_PTP && addr == ia.ia_dest.sin_addr;

    if (!is_complete(ia) || addr == zeroin_addr || own_peer)
        return {};
    return {.wanted = true, .host = true, .net = addr};
}

in_target in_network_target(const in_ifaddr &ia)
{
    if (!is_complete(ia) || ia.ifa_ifp->if_flags & IFF_LOOPBACK)
        return {};
    if (ia.ifa_ifp->if_flags & IFF_PTP)
        return {.wanted = true, .host = true, .net = ia.ia_dest.sin_addr};
    return {
        .wanted = true, .net = ia.ia_local.sin_addr & ia.ia_subnet_mask, .mask = ia.ia_subnet_mask};
}

/*
 * An interface may go, or be one whose addresses get no routes. Those that it has it can give up.
 */
static bool takes_routes(const ifnet *ifp)
{
    return !if_is_deactivated(ifp) && !(ifp->if_flags & IFF_UNNUMBERED);
}

/* A virtual host does not have its address while another machine stands for it. */
static bool is_elsewhere(const in_ifaddr &ia)
{
    return ia.ifa_ifp->if_type == IFT_CARP && ia.ia_addrflags & IN_ADDRF_DETACHED;
}

/* The first other address for which the question holds, with a reference; or null. */
template <class Question>
static in_ifaddr *find_other(const in_ifaddr *ia, psref *ref, Question question)
{
    const pserialize_read_guard reading;

    for (in_ifaddr &other : in_ifaddrhead) {
        if (&other == ia || !question(other))
            continue;
        ifa_acquire(&other, ref);
        return &other;
    }
    return nullptr;
}

static void give_up_network_route(in_ifaddr *ia) REQUIRES(softnet_lock)
{
    rtinit(ia, RTM_DELETE, in_network_target(*ia).host ? RTF_HOST : 0);
    ia->ifa_flags &= ~IFA_ROUTE;
}

int in_take_network_route(in_ifaddr *ia)
{
    const in_target target = in_network_target(*ia);

    if (!target.wanted || !takes_routes(ia->ifa_ifp) || ia->ifa_flags & IFA_ROUTE)
        return 0;
    int error = rtinit(ia, RTM_ADD, target.host ? RTF_UP | RTF_HOST : RTF_UP);
    if (error == 0)
        ia->ifa_flags |= IFA_ROUTE;
    /* Another address has it, or the administrator made one. */
    return error == EEXIST ? 0 : error;
}

/* Have somebody else take the network's route that this address has just given up. */
static void pass_on(const in_target &target, const in_ifaddr *ia) REQUIRES(softnet_lock)
{
    const bound_guard bound;
    psref ref;

    in_ifaddr *heir = find_other(ia, &ref, [&](const in_ifaddr &other) {
        return in_network_target(other) == target && takes_routes(other.ifa_ifp);
    });
    if (heir)
        in_take_network_route(heir);
    ifa_release(heir, &ref);
}

void in_leave_network_route(in_ifaddr *ia)
{
    if (!(ia->ifa_flags & IFA_ROUTE))
        return;
    give_up_network_route(ia);
    pass_on(in_network_target(*ia), ia);
}

void in_take_own_route(in_ifaddr *ia)
{
    const in_target target = in_own_target(*ia);
    const bound_guard bound;
    psref ref;

    if (!target.wanted || !takes_routes(ia->ifa_ifp)) {
        rt_addrmsg(RTM_NEWADDR, ia);
        return;
    }
    in_ifaddr *neighbour = find_other(ia, &ref, [&](const in_ifaddr &other) {
        return other.ifa_flags & IFA_ROUTE && in_network_target(other) == target;
    });
    if (neighbour)
        give_up_network_route(neighbour);
    ifa_release(neighbour, &ref);
    rt_ifa_addlocal(ia);
}

void in_leave_own_route(in_ifaddr *ia)
{
    const in_target target = in_own_target(*ia);
    const bound_guard bound;
    psref ref;

    if (!target.wanted) {
        rt_addrmsg(RTM_DELADDR, ia);
        return;
    }
    in_ifaddr *twin = find_other(ia, &ref, [&](const in_ifaddr &other) {
        return in_own_target(other) == target && !is_elsewhere(other) &&
               takes_routes(other.ifa_ifp);
    });
    rt_ifa_remlocal(ia, twin);
    ifa_release(twin, &ref);
    if (!twin)
        pass_on(target, ia);
}
