/* What the sources about the host's addresses have in common. */
#pragma once

#include "kern/sysctl/sysctl.h"
#include "netinet/address/in_var.h"
#include <array>

using in_multi_list = list<in_multi, &in_multi::inm_hash_link>;

/* Where a route leads that an address wants, if it does. */
struct in_target {
    bool wanted = false;
    bool host = false; /* one alone, without a mask */
    in_addr net = {};
    in_addr mask = {};

    friend bool operator==(const in_target &, const in_target &) = default;
};

extern "C" {
extern int subnetsarelocal;     /* the whole network of an address's class is */
extern int hostzeroisbroadcast; /* so is a network's own number */

/* A new address is found by others when it is complete; one that changes is not, meanwhile. */
void in_addrhash_insert(in_ifaddr *);
bool in_addrhash_remove(in_ifaddr *); /* false: it was not there */

/* Join the others, as an address that is complete; in_purgeaddr() is the end of that. */
void in_addaddr(in_ifaddr *ia) REQUIRES(ia->ifa_ifp->if_ioctl_lock);

/*
 * The routes that come with an address, to itself and to its network. Taking one that there is
 * changes nothing. Leaving one passes it on to another address that wants it. Programs hear of the
 * address together with the route to itself.
 */
bool in_has_other_end(const in_ifaddr &); /* false: that of the link is not known yet */
in_target in_own_target(const in_ifaddr &);
in_target in_network_target(const in_ifaddr &);
void in_take_own_route(in_ifaddr *) REQUIRES(softnet_lock);
int in_take_network_route(in_ifaddr *) REQUIRES(softnet_lock);
void in_leave_own_route(in_ifaddr *) REQUIRES(softnet_lock);
void in_leave_network_route(in_ifaddr *) REQUIRES(softnet_lock);

/* The ioctls that give the length of a network's prefix in place of a mask. */
int in_lifaddr_ioctl(socket *, unsigned long command, if_prefixaddr_request *, ifnet *ifp)
    REQUIRES(softnet_lock, ifp->if_ioctl_lock);

/* A table of neighbours learns what IPv4 addresses are like. */
void in_lltable_setup(lltable *, ifnet *);

extern std::array<in_multi_list, 256> in_multihashtbl GUARDED_BY(in_multilock);

void in_multi_init();
in_multi *in_lookup_multi(in_addr group, const ifnet *) REQUIRES_SHARED(in_multilock);
sysctl_handler in_multicast_sysctl;
}

/* Visit all memberships. */
template <class Visit>
void in_multi_foreach(Visit visit) REQUIRES_SHARED(in_multilock)
{
    for (in_multi_list &chain : in_multihashtbl) {
        for (in_multi &inm : chain)
            visit(inm);
    }
}
