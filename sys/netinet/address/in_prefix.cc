/*
 * The route to the network of an address.
 *
 * Addresses on one network share one route, which belongs to one of them (IFA_ROUTE). When that one
 * goes, another takes over. An address on a point-to-point link or on the loopback interface has a
 * host of its own in place of a network.
 */
#include "abi/errno.h"
#include "kern/thread/bound.h"
#include "net/interface/if.h"
#include "net/route/route.h"
#include "netinet/address/in_impl.h"
#include "netinet/ip/in.h"

struct in_prefix {
    in_addr net;
    in_addr mask;

    friend bool operator==(const in_prefix &, const in_prefix &) = default;
};

static bool has_one_host(const in_ifaddr &ia)
{
    return ia.ifa_ifp->if_flags & (IFF_LOOPBACK | IFF_PTP);
}

static in_prefix prefix_of(const in_ifaddr &ia)
{
    if (has_one_host(ia))
        return {ia.ia_dest.sin_addr, {INADDR_BROADCAST}};
    return {ia.ia_local.sin_addr & ia.ia_subnet_mask, ia.ia_subnet_mask};
}

static int route_flags(const in_ifaddr &ia)
{
    return has_one_host(ia) ? RTF_UP | RTF_HOST : RTF_UP;
}

/* An address of the same network that has the route, or that could. In a read section. */
static in_ifaddr *on_same_network(const in_ifaddr *ia, bool owner)
{
    const in_prefix prefix = prefix_of(*ia);

    for (in_ifaddr &other : in_ifaddrhead) {
        if (!(other.ifa_ifp->if_flags & IFF_UNNUMBERED) &&
            bool(other.ifa_flags & IFA_ROUTE) == owner && prefix_of(other) == prefix)
            return &other;
    }
    return nullptr;
}

static int take_prefix_route(in_ifaddr *ia)
{
    int error = rtinit(ia, RTM_ADD, route_flags(*ia));

    if (error == 0)
        ia->ifa_flags |= IFA_ROUTE;
    return error;
}

int in_addprefix(in_ifaddr *ia)
{
    if (ia->ifa_ifp->if_flags & IFF_UNNUMBERED)
        return 0;
    {
        pserialize_read_guard guard;
        if (on_same_network(ia, true))
            return 0;
    }
    /* The administrator may have made the route before. */
    int error = take_prefix_route(ia);
    return error == EEXIST ? 0 : error;
}

static int in_rt_ifa_matcher(rtentry *rt, void *ifa)
{
    return rt->rt_ifa == ifa;
}

/* The next owner, with a reference. The address itself has just given the route up, and is none. */
static in_ifaddr *heir_of(in_ifaddr *ia, psref *ref)
{
    pserialize_read_guard guard;
    in_ifaddr *heir = on_same_network(ia, false);

    if (heir)
        ifa_acquire(heir, ref);
    return heir;
}

void in_scrubprefix(in_ifaddr *ia)
{
    bound_guard bound;
    psref ref;

    if (!(ia->ifa_flags & IFA_ROUTE))
        return;
    in_ifaddr *heir = heir_of(ia, &ref);
    rtinit(ia, RTM_DELETE, route_flags(*ia) & RTF_HOST);
    ia->ifa_flags &= ~IFA_ROUTE;
    if (heir)
        take_prefix_route(heir);
    if (ifa_is_destroying(ia)) {
        if (heir)
            rt_replace_ifa_matched_entries(AF_INET, in_rt_ifa_matcher, ia, heir);
        else
            rt_delete_matched_entries(AF_INET, in_rt_ifa_matcher, ia, true);
    }
    ifa_release(heir, &ref);
}
