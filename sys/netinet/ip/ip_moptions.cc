/*
 * What sockets ask for about multicast. Most never do; the record exists from the first setting
 * that differs from the usual ones until all are usual again.
 */
#include "abi/errno.h"
#include "io/socket/sockopt.h"
#include "kern/alloc/kmem.h"
#include "net/interface/if.h"
#include "net/route/route.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_impl.h"

/* A byte or an int, of at most `maximum`. */
static int ip_getoptval(const sockopt *option, std::uint8_t *value, unsigned maximum)
{
    // Only one of the two variables is filled, by the size of the option, and the other stays 0,
    // so both can be tested and joined without asking again which it was.
    std::uint8_t small = 0;
    int large = 0;
    int error = option->opt_size == sizeof(small) ? sockopt_get(option, &small, sizeof(small))
                                                  : sockopt_getint(option, &large);

    if (error)
        return error;
    // The cast turns negative numbers into huge ones: an int of -1 becomes 4294967295 and is
    // refused, as is 256 where 255 is the maximum. `*value` is untouched on failure.
    if (small > maximum || unsigned(large) > maximum)
        return EINVAL;
    *value = std::uint8_t(small | large);
    return 0;
}

/* 0.0.0.n stands for the interface number n. */
static bool is_index(in_addr addr)
{
    return addr.s_addr >> 24 == 0;
}

/* The interface that an address or index names. Null: there is none. In a read section. */
static ifnet *ip_multicast_if(in_addr addr)
{
    // An interface found by index is returned without a look at its flags, so set_interface and
    // join_on test IFF_MULTICAST themselves.
    if (is_index(addr))
        return if_byindex(addr.s_addr);
    const in_ifaddr *ia = in_get_ia(addr);
    if (!ia || !(ia->ifa_ifp->if_flags & IFF_MULTICAST) || if_is_deactivated(ia->ifa_ifp))
        return nullptr;
    return ia->ifa_ifp;
}

static int set_interface(ip_moptions *imo, const sockopt *option)
{
    in_addr addr;

    if (int error = sockopt_get(option, &addr, sizeof(addr)))
        return error;
    unsigned ifindex = 0;
    if (addr != zeroin_addr) {
        // The pointer is good only within this section. What is kept is the number, so the record
        // holds no reference and the interface may go away later.
        const pserialize_read_guard reading;
        const ifnet *ifp = ip_multicast_if(addr);
        if (!ifp || !(ifp->if_flags & IFF_MULTICAST))
            return EADDRNOTAVAIL;
        ifindex = ifp->if_index;
    }
    imo->imo_ifindex = ifindex;
    imo->imo_ifaddr = is_index(addr) ? addr : zeroin_addr;
    return 0;
}

/* The interface through which a group is reached, with a reference. Null: there is none. */
static ifnet *route_to_group(in_addr group, psref *ref)
{
    const sockaddr_in sin = in_sockaddr(group);
    rtcache ro = {};
    rtentry *rt = rtcache_lookup(&ro, sintocsa(&sin));
    ifnet *ifp = rt ? rt->rt_ifp : nullptr;

    if (ifp && if_is_deactivated(ifp))
        ifp = nullptr;
    // The reference must be taken before the route is given back below, since until then it is the
    // route that keeps the interface.
    if (ifp)
        if_acquire(ifp, ref);
    rtcache_unref(rt, &ro);
    rtcache_free(&ro);
    return ifp;
}

// The reference outlives the read section, which ends on return. `ref` is filled only if the
// result is not null.
static ifnet *named_interface(in_addr addr, psref *ref)
{
    const pserialize_read_guard reading;
    ifnet *ifp = ip_multicast_if(addr);

    if (ifp)
        if_acquire(ifp, ref);
    return ifp;
}

/* The place of a membership among the socket's; behind them all if there is none. */
static unsigned find_membership(const ip_moptions *imo, in_addr group, const ifnet *ifp)
{
    unsigned i = 0;

    // A null `ifp` matches any interface, and then the earliest membership of the group is found.
    // A result equal to `imo_count` means that there is none.
    while (i < imo->imo_count && (imo->imo_memberships[i]->inm_addr != group ||
                                  (ifp && imo->imo_memberships[i]->inm_ifp != ifp)))
        i++;
    return i;
}

// The same group may be joined once on each interface. A repeated join is looked for before the
// limit, so it gets EADDRINUSE even when the list is full.
static int join_on(ip_moptions *imo, in_addr group, ifnet *ifp) REQUIRES(softnet_lock)
{
    if (!ifp || !(ifp->if_flags & IFF_MULTICAST))
        return EADDRNOTAVAIL;
    if (find_membership(imo, group, ifp) < imo->imo_count)
        return EADDRINUSE;
    if (imo->imo_count == IP_MAX_MEMBERSHIPS)
        return ETOOMANYREFS;
    in_multi *inm = in_addmulti(group, ifp);
    if (!inm)
        return ENOBUFS;
    imo->imo_memberships[imo->imo_count++] = inm;
    return 0;
}

static int join_group(ip_moptions *imo, const ip_mreq &request) REQUIRES(softnet_lock)
{
    // A psref must be released on the CPU where it was acquired, so the thread stays bound until
    // if_put.
    const bound_guard bound;
    psref ref;
    ifnet *ifp = request.imr_interface == zeroin_addr
                     ? route_to_group(request.imr_multiaddr, &ref)
                     : named_interface(request.imr_interface, &ref);
    const int error = join_on(imo, request.imr_multiaddr, ifp);

    if_put(ifp, &ref);
    return error;
}

static int leave_group(ip_moptions *imo, const ip_mreq &request) REQUIRES(softnet_lock)
{
    const bound_guard bound;
    psref ref;
    ifnet *ifp = nullptr; /* any */

    if (request.imr_interface != zeroin_addr &&
        !(ifp = named_interface(request.imr_interface, &ref)))
        return EADDRNOTAVAIL;
    const unsigned place = find_membership(imo, request.imr_multiaddr, ifp);
    // From here on the interface is not needed; the reference only kept the pointer good for the
    // comparison.
    if_put(ifp, &ref);
    if (place == imo->imo_count)
        return EADDRNOTAVAIL;

    in_delmulti(imo->imo_memberships[place]);
    // With the count lowered first, the loop reads no further than the old last entry. Of four
    // memberships, leaving place 1 moves 2 to 1 and 3 to 2, and the order of joining is kept.
    imo->imo_count--;
    for (unsigned i = place; i < imo->imo_count; i++)
        imo->imo_memberships[i] = imo->imo_memberships[i + 1];
    return 0;
}

static int set_membership(ip_moptions *imo, const sockopt *option) REQUIRES(softnet_lock)
{
    ip_mreq request;

    if (int error = sockopt_get(option, &request, sizeof(request)))
        return error;
    if (!in_multicast(request.imr_multiaddr))
        return EINVAL;
    return option->opt_name == IP_ADD_MEMBERSHIP ? join_group(imo, request)
                                                 : leave_group(imo, request);
}

static int set_multicast_option(ip_moptions *imo, const sockopt *option) REQUIRES(softnet_lock)
{
    switch (option->opt_name) {
    case IP_MULTICAST_IF:
        return set_interface(imo, option);
    case IP_MULTICAST_TTL:
        // 0 is accepted too: ip_output then serves the members on this host and sends nothing out.
        return ip_getoptval(option, &imo->imo_ttl, 255);
    case IP_MULTICAST_LOOP:
        return ip_getoptval(option, &imo->imo_loop, 1);
    case IP_ADD_MEMBERSHIP:
    case IP_DROP_MEMBERSHIP:
        return set_membership(imo, option);
    default:
        return EOPNOTSUPP;
    }
}

static bool is_usual(const ip_moptions *imo)
{
    const ip_moptions usual;

    return imo->imo_ifindex == usual.imo_ifindex && imo->imo_ttl == usual.imo_ttl &&
           imo->imo_loop == usual.imo_loop && imo->imo_count == 0;
}

int ip_setmoptions(ip_moptions **place, const sockopt *option)
{
    if (!*place && !(*place = kmem_intr_new<ip_moptions>(KM_NOSLEEP)))
        return ENOBUFS;
    const int error = set_multicast_option(*place, option);

    // This runs after failures as well, so a record made just now for a refused option does not
    // stay. A usual record has no memberships, so none is lost with it.
    if (is_usual(*place)) {
        kmem_intr_delete(*place);
        *place = nullptr;
    }
    return error;
}

/* As it was set: an index, or else an address of the interface. */
static in_addr interface_of(const ip_moptions *imo)
{
    if (imo->imo_ifindex == 0 || imo->imo_ifaddr != zeroin_addr)
        return imo->imo_ifaddr;
    const pserialize_read_guard reading;
    const ifnet *ifp = if_byindex(imo->imo_ifindex);
    const in_ifaddr *ia = ifp ? in_get_ia_from_ifp(ifp) : nullptr;
    return ia ? ia->ia_local.sin_addr : zeroin_addr;
}

int ip_getmoptions(const ip_moptions *asked, sockopt *option)
{
    // Stands in for a record that does not exist, so asking allocates nothing.
    const ip_moptions usual;
    const ip_moptions *imo = asked ? asked : &usual;

    switch (option->opt_name) {
    case IP_MULTICAST_IF: {
        const in_addr addr = interface_of(imo);
        return sockopt_set(option, &addr, sizeof(addr));
    }
    case IP_MULTICAST_TTL:
        return sockopt_set(option, &imo->imo_ttl, sizeof(imo->imo_ttl));
    case IP_MULTICAST_LOOP:
        return sockopt_set(option, &imo->imo_loop, sizeof(imo->imo_loop));
    default:
        return EOPNOTSUPP;
    }
}

void ip_freemoptions(ip_moptions *imo)
{
    if (!imo)
        return;
    // Each membership was obtained from in_addmulti and has to be given back before the record
    // that lists them goes.
    for (unsigned i = 0; i < imo->imo_count; i++)
        in_delmulti(imo->imo_memberships[i]);
    kmem_intr_delete(imo);
}
