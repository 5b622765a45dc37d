/* What interfaces mean to their IPv4 addresses: they come up, go down, and lose their link. */
#include "abi/route.h"
#include "kern/thread/bound.h"
#include "net/ethernet/lltable.h"
#include "net/interface/if.h"
#include "net/route/rtsock.h"
#include "netinet/address/in_impl.h"
#include "netinet/ip/ip_var.h"

void *in_domifattach(ifnet *ifp)
{
    lltable *table = lltable_allocate_htbl(32);

    // The table is filled in before it is linked, so that nobody finds it without its functions.
    // Its 32 buckets must stay a power of two, because the hash is cut down with a mask.
    in_lltable_setup(table, ifp);
    lltable_link(table);
    return table;
}

void in_domifdetach(ifnet *, void *table)
{
    lltable_free(static_cast<lltable *>(table));
}

/* Visit the interface's IPv4 addresses, each with a reference. */
template <class Visit>
static void walk_addresses(ifnet *ifp, Visit visit)
{
    bound_guard bound;

    if_walk_addresses(ifp, [&](ifaddr *ifa) {
        if (ifa->ifa_addr->sa_family == AF_INET)
            visit(static_cast<in_ifaddr *>(ifa));
        return 0;
    });
}

/* The address can be used again, once nobody else claims it. */
static void link_is_up(in_ifaddr *ia)
{
    const std::uint32_t before = ia->ia_addrflags;

    // An address that is neither detached nor still being tested was usable all along, and there
    // is nothing to announce.
    if (!(before & (IN_ADDRF_DETACHED | IN_ADDRF_TENTATIVE)))
        return;
    ia->ia_addrflags &= ~IN_ADDRF_DETACHED;
    if (before & IN_ADDRF_DETACHED && ip_dad_count > 0 && if_do_dad(ia->ifa_ifp) &&
        ia->ia_dad_start)
        ia->ia_addrflags |= IN_ADDRF_TENTATIVE;
    if (!(ia->ia_addrflags & IN_ADDRF_TENTATIVE)) {
        rt_addrmsg(RTM_NEWADDR, ia);
        return;
    }
    // Programs are not told yet: the test that starts now decides, and an earlier verdict no
    // longer counts.
    ia->ia_addrflags &= ~IN_ADDRF_DUPLICATED;
    ia->ia_dad_start(ia);
}

static void link_is_down(in_ifaddr *ia)
{
    if (ia->ia_dad_stop)
        ia->ia_dad_stop(ia);
    // It was announced when it became detached, so a second event stays silent.
    if (ia->ia_addrflags & IN_ADDRF_DETACHED)
        return;
    ia->ia_addrflags &= ~(IN_ADDRF_TENTATIVE | IN_ADDRF_DUPLICATED);
    ia->ia_addrflags |= IN_ADDRF_DETACHED;
    rt_addrmsg(RTM_NEWADDR, ia);
}

void in_if_up(ifnet *ifp)
{
    // A link whose state is unknown counts as up.
    if (ifp->if_link_state == IF_LINK_DOWN || !if_is_running(ifp))
        return;
    walk_addresses(ifp, link_is_up);
    igmp_report_again(ifp);
}

void in_if_down(ifnet *ifp)
{
    walk_addresses(ifp, link_is_down);
    lltable_purge_learned(in_lltable(ifp));
}

void in_if_link_state_change(ifnet *ifp, int state)
{
    // Unlike in_if_down(), this keeps the learned neighbours.
    if (state == IF_LINK_DOWN)
        walk_addresses(ifp, link_is_down);
    else
        in_if_up(ifp);
}
