/*
 * The host's IPv4 addresses and its multicast memberships.
 *
 * An address is an interface address with its masks. It is on its interface's list, on
 * `in_ifaddrhead` and in two hash tables from `IFIOC_SETADDR` or `IFIOC_ADDALIAS` until
 * in_purgeaddr(). All of them are read without a lock, in a section of pserialize_read_enter();
 * whoever keeps an address longer takes a passive reference with ifa_acquire(). Changes hold
 * `in_ifaddr_lock`.
 *
 * A membership is shared by all who joined one group on one interface. `in_multilock` guards
 * memberships and what IGMP knows. It comes after `softnet_lock` and `in_ifaddr_lock`.
 */
#pragma once

#include "abi/in.h"
#include "kern/sync/mutex.h"
#include "kern/sync/pslist.h"
#include "kern/sync/rwlock.h"
#include "net/interface/if.h"
#include "netinet/address/igmp.h"
#include "netinet/ip/in.h"
#include <array>

struct in_ifaddr;
struct in_multi;
struct ip_header;
struct ip_moptions;
struct lltable;
struct rtcache;
struct rtentry;
struct socket;

/* An address that stands for everybody on the network of one of the host's. */
struct in_everybody {
    in_addr ie_addr;
    in_ifaddr *ie_ia;
    pslist_link<in_everybody> ie_hash_entry;
};

struct in_ifaddr : ifaddr {
    /*
     * The class of an address tells how large a network is by tradition. The mask of the class is
     * never longer than the configured one.
     */
    in_addr ia_class_net;
    in_addr ia_class_mask;
    in_addr ia_subnet_net;
    in_addr ia_subnet_mask;
    in_addr ia_class_broadcast;

    sockaddr_in ia_local;
    sockaddr_in ia_dest; /* the other end of a point-to-point link; elsewhere, for broadcasts */
    sockaddr_in ia_mask; /* as short as it can be: its zeroes at the end are left out */

    in_multi *ia_allhosts; /* its membership in 224.0.0.1 */

    std::uint32_t ia_addrflags;     /* IN_ADDRF_ bits */
    void (*ia_dad_start)(ifaddr *); /* ask the link whether somebody else has the address */
    void (*ia_dad_stop)(ifaddr *);
    std::int64_t ia_dad_defended; /* uptime of the last answer to somebody who claimed it */
    bool ia_kept;                 /* nobody else gets it, because the root hangs on it */

    std::array<in_everybody, 4> ia_everybody;
    pslist_link<in_ifaddr> ia_hash_entry;
    pslist_link<in_ifaddr> ia_list_entry;
};

struct in_multi {
    list_link<in_multi> inm_hash_link;
    igmp_router *inm_router; /* null: none known, which counts as version 2 */
    ifnet *inm_ifp;
    in_addr inm_addr;
    std::uint32_t inm_refcount;
    std::uint32_t inm_timer; /* fifths of a second until the report; 0: none is due */
    igmp_state inm_state;
};

extern "C" {
extern kmutex in_ifaddr_lock;
/* All, oldest first. */
extern pslist<in_ifaddr, &in_ifaddr::ia_list_entry> in_ifaddrhead WRITES_GUARDED_BY(in_ifaddr_lock);
extern std::array<pslist<in_ifaddr, &in_ifaddr::ia_hash_entry>, 256>
    in_ifaddrhashtbl WRITES_GUARDED_BY(in_ifaddr_lock);
extern std::array<pslist<in_everybody, &in_everybody::ie_hash_entry>, 256>
    in_everybodyhashtbl WRITES_GUARDED_BY(in_ifaddr_lock);
extern int in_maxmtu; /* the largest of an interface that has an address */

void in_init();

/*
 * The host's address that equals `addr`, there or on any interface; the first one of an interface.
 * Null: there is none. These are for read sections and return no reference.
 */
in_ifaddr *in_get_ia(in_addr);
in_ifaddr *in_get_ia_on_iface(in_addr, const ifnet *);
in_ifaddr *in_get_ia_from_ifp(const ifnet *);

/* The ioctls for addresses, of every Internet socket. */
int in_control(socket *, unsigned long command, void *data, ifnet *) REQUIRES(softnet_lock);

/* Null keeps what is there. What an interface refuses, with its error, changes nothing. */
int in_ifinit(ifnet *ifp, in_ifaddr *, const sockaddr_in *local, const sockaddr_in *dest,
              const in_addr *mask) REQUIRES(softnet_lock, ifp->if_ioctl_lock);
void in_purgeaddr(ifaddr *ifa) REQUIRES(softnet_lock, ifa->ifa_ifp->if_ioctl_lock);
void in_purgeif(ifnet *) REQUIRES(softnet_lock); /* which nobody configures any more */

/* Hooks of the domain. */
void *in_domifattach(ifnet *);
void in_domifdetach(ifnet *, void *);
void in_if_up(ifnet *);
void in_if_down(ifnet *);
void in_if_link_state_change(ifnet *, int state);

bool in_broadcast(in_addr, const ifnet *); /* is it one there? */
bool in_canforward(in_addr);
bool in_localaddr(in_addr); /* on a network that the host is on */
bool in_direct(in_addr, const ifnet *);
/* For drivers of tunnels: how well a packet fits one between these two; 0: it is not for it. */
int in_tunnel_validate(const ip_header *, in_addr local, in_addr remote);

/*
 * The address from which to send to `dest`. With a reference; the thread is bound to its CPU. Null
 * with `*error` set: EADDRNOTAVAIL.
 */
in_ifaddr *in_selectsrc(const sockaddr_in *dest, rtcache *, int socket_options, const ip_moptions *,
                        int *error, psref *);

/* Null: there is no memory, or the interface refuses. */
in_multi *in_addmulti(in_addr group, ifnet *) REQUIRES(softnet_lock);
void in_delmulti(in_multi *) REQUIRES(softnet_lock);
/* Is the interface in the group? With IP_MCASTLOCKED among the flags, the caller has the lock. */
bool in_multi_group(in_addr group, const ifnet *, int flags);
}

/* The interface's neighbours. */
inline lltable *in_lltable(const ifnet *ifp)
{
    return static_cast<lltable *>(ifp->if_afdata[AF_INET]);
}

/* An address that others may have is no address yet. */
inline bool in_usable(const in_ifaddr &ia)
{
    return !(ia.ia_addrflags & (IN_ADDRF_TENTATIVE | IN_ADDRF_DUPLICATED | IN_ADDRF_TRYTENTATIVE));
}

/* Does the question hold for any of the host's addresses that equal `addr`? */
template <class Question>
bool in_find_ia(in_addr addr, Question question)
{
    const pserialize_read_guard reading;

    for (const in_ifaddr &ia : in_ifaddrhashtbl[in_hash(addr) % in_ifaddrhashtbl.size()]) {
        if (ia.ia_local.sin_addr == addr && question(ia))
            return true;
    }
    return false;
}

/* For any address of the interface on whose network `addr` stands for everybody? */
template <class Question>
bool in_find_ia_of_everybody(in_addr addr, const ifnet *ifp, Question question)
{
    const pserialize_read_guard reading;

    for (const in_everybody &all :
         in_everybodyhashtbl[in_hash(addr) % in_everybodyhashtbl.size()]) {
        if (all.ie_addr == addr && all.ie_ia->ifa_ifp == ifp && question(*all.ie_ia))
            return true;
    }
    return false;
}

/* And for any IPv4 address of the interface? */
template <class Question>
bool in_find_ia_on(const ifnet *ifp, Question question)
{
    const pserialize_read_guard reading;

    for (const ifaddr &ifa : ifp->if_addr_pslist) {
        if (ifa.ifa_addr->sa_family == AF_INET && question(static_cast<const in_ifaddr &>(ifa)))
            return true;
    }
    return false;
}
