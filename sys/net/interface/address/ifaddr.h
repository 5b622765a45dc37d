/*
 * Addresses of interfaces. The record of a family's address begins with an ifaddr, and so does
 * that of the link-level address, which every interface has.
 *
 * An interface has its addresses on two lists, in the same order: `if_addrlist` for writers, who
 * hold `if_ioctl_lock`, and `if_addr_pslist` for readers without a lock. The lists hold a counted
 * reference. Whoever keeps an address beyond its read section takes a passive one, or a counted one
 * to keep it for long. ifa_remove() waits until no reader has the address any more; the record is
 * from kern_malloc(), and the last counted reference frees it.
 */
#pragma once

#include "abi/socket.h"
#include "kern/base/annotations.h"
#include "kern/sync/pslist.h"
#include "kern/sync/psref.h"
#include "lib/libkern/list.h"

struct ifnet;
struct rt_addrinfo;
struct rtentry;
struct sockaddr_dl;
struct socket;

/* `ifa_flags` */
enum : std::uint32_t {
    IFA_ROUTE = 0x1,      /* the route to its network exists */
    IFA_DESTROYING = 0x2, /* it is being taken down */
};

struct ifaddr {
    sockaddr *ifa_addr;
    sockaddr *ifa_dstaddr; /* of the peer, or for broadcasts; null: there is none */
    sockaddr *ifa_netmask; /* or null */
    ifnet *ifa_ifp;
    tailq_link<ifaddr> ifa_entry;
    /* Told of routes that use the address. */
    void (*ifa_rtrequest)(int command, rtentry *, const rt_addrinfo *);
    std::uint32_t ifa_flags;
    volatile unsigned ifa_refcnt;
    int ifa_metric;
    /* Picks the address to use for a destination; null: this one. */
    ifaddr *(*ifa_getifa)(ifaddr *, const sockaddr *destination);
    std::int16_t ifa_preference;
    pslist_link<ifaddr> ifa_pslist_entry;
    psref_target ifa_psref;
};

extern "C" {
extern psref_class *ifa_psref_class;

/* Counted references. */
void ifaref(ifaddr *);
void ifafree(ifaddr *);

/* Passive ones, for threads that keep their CPU. */
void ifa_psref_init(ifaddr *);
void ifa_acquire(ifaddr *, psref *);
void ifa_release(ifaddr *, psref *); /* null is allowed */
bool ifa_held(const ifaddr *);

/* Have a function remove each address of a family, once nobody configures the interface. */
void if_purgeaddrs(ifnet *, int family, void (*)(ifaddr *));

/*
 * The address that something belongs to. These are for read sections and return no reference; the
 * others return a passive one with the address. Null: there is none.
 */
ifaddr *ifa_ifwithaddr(const sockaddr *); /* its own, or its broadcast address */
ifaddr *ifa_ifwithdstaddr(const sockaddr *);
ifaddr *ifa_ifwithnet(const sockaddr *);             /* with the longest netmask */
ifaddr *ifa_ifwithladdr(const sockaddr *);           /* by any of these, in this order */
bool ifa_reaches(const ifaddr *, const sockaddr *);  /* its peer, or somebody on its network? */
ifaddr *ifaof_ifpforaddr(const sockaddr *, ifnet *); /* the best of an interface */
ifaddr *ifa_ifwithaddr_psref(const sockaddr *, psref *);
ifaddr *ifa_ifwithdstaddr_psref(const sockaddr *, psref *);
ifaddr *ifa_ifwithnet_psref(const sockaddr *, psref *);
ifaddr *ifa_ifwithladdr_psref(const sockaddr *, psref *);
ifaddr *ifaof_ifpforaddr_psref(const sockaddr *, ifnet *, psref *);
ifaddr *ifa_ifwithaf(int family,
                     psref *); /* the first of any interface, with a passive reference */

/* For `ifa_rtrequest`: of link-level addresses, and of those on point-to-point interfaces. */
void link_rtrequest(int command, rtentry *, const rt_addrinfo *);
void p2p_rtrequest(int command, rtentry *, const rt_addrinfo *);

/*
 * The link-level address. `if_dl` is the one in use, `if_sadl` its sockaddr, and `if_hwdl` the one
 * that the hardware came with.
 */
/* Belongs to no list yet. With MALLOC_NOWAIT it may be null. */
ifaddr *if_dl_create(ifnet *, sockaddr_dl **, int flags);
void if_alloc_sadl(ifnet *);
void if_set_sadl(ifnet *, const void *address, std::uint8_t length, bool factory);
void if_free_sadl(ifnet *, bool factory_too);
void if_activate_sadl(ifnet *, ifaddr *, const sockaddr_dl *) REQUIRES(softnet_lock);

int if_mcast_op(ifnet *, unsigned long command, const sockaddr *group); /* IFIOC_ADDMULTI, …DEL… */

bool if_do_dad(const ifnet *); /* duplicates of its addresses are looked for */
int ifaddrpref_ioctl(socket *, unsigned long command, void *data, ifnet *);
}

inline bool ifa_is_destroying(const ifaddr *ifa)
{
    return ifa->ifa_flags & IFA_DESTROYING;
}
