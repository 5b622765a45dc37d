/*
 * Routes: where packets to an address go. Each family that routes has a table, a trie of
 * destinations; an entry says which interface, which of its addresses, and which gateway.
 *
 * An entry is made by rtrequest1(RTM_ADD) and is in its table as long as it has RTF_UP. Whoever
 * gets an entry gets a reference with it, which rt_unref() gives back. RTM_DELETE takes the entry
 * out of the table; when the last reference goes, too, a thread of its own destroys it.
 *
 * Tables are used at the soft network level, and nobody sleeps between looking at a table and
 * taking a reference: on one processor that is all the protection they need. Who changes routes
 * from a thread or a timer holds `softnet_lock` besides, as sockets do.
 */
#pragma once

#include "abi/route.h"
#include "abi/types.h"
#include "kern/base/annotations.h"
#include "kern/thread/workqueue.h"
#include "lib/libkern/list.h"
#include "net/route/radix.h"

struct ifaddr;
struct ifnet;
struct in_addr;
struct percpu;
struct psref;
struct rtentry;
struct rttimer_queue;
struct sockaddr;

/* What is asked of a table, or told in a message. All zeroes before it is filled in. */
struct rt_addrinfo {
    const sockaddr *rti_info[RTAX_MAX];
    int rti_flags;
    ifaddr *rti_ifa; /* the address to use, or the one that was chosen */
    ifnet *rti_ifp;
};

/*
 * Calls a function once some time after it was added. Timers with the same time limit stand in a
 * queue in the order in which they will fire. They hold no reference on their route, which takes
 * them along when it is deleted.
 */
struct rttimer {
    tailq_link<rttimer> rtt_next; /* on its queue */
    list_link<rttimer> rtt_link;  /* on its route */
    rttimer_queue *rtt_queue;
    rtentry *rtt_rt;
    void (*rtt_func)(rtentry *, rttimer *);
    time_t rtt_time; /* of uptime, when it was added */
};

struct rttimer_queue {
    int rtq_timeout; /* seconds */
    int rtq_count GUARDED_BY(softnet_lock);
    tailq<rttimer, &rttimer::rtt_next> rtq_head GUARDED_BY(softnet_lock); /* oldest first */
    list_link<rttimer_queue> rtq_link;                                    /* with all others */
};

/* The nodes stand first: a leaf of the table is its entry. */
struct rtentry {
    radix_node rt_nodes[2];
    sockaddr *rt_gateway; /* an address, or the link-level address of an interface */
    int rt_flags;
    volatile unsigned rt_refcnt; /* the table's own hold is not counted */
    std::uint64_t rt_use;        /* packets sent */
    ifnet *rt_ifp;               /* where packets go */
    ifaddr *rt_ifa;              /* with a reference */
    void *rt_llinfo;             /* the link layer's own */
    rt_metrics rt_rmx;
    rtentry *rt_gwroute; /* to the gateway; the link layer's own, too */
    list<rttimer, &rttimer::rtt_link> rt_timer GUARDED_BY(softnet_lock);
    sockaddr *_rt_key; /* the destination, already masked */
    sockaddr *rt_tag;  /* or null */
    work rt_free_work; /* its destruction */
};

inline const sockaddr *rt_getkey(const rtentry *rt)
{
    return rt->_rt_key;
}

/* Null for a route to one host. */
inline const sockaddr *rt_mask(const rtentry *rt)
{
    return reinterpret_cast<const sockaddr *>(rt->rt_nodes[0].rn_mask);
}

/*
 * Remembers the route to one destination, for whoever sends there again and again. It belongs to
 * its owner, who also keeps others from it, and starts as zeroes.
 *
 * The remembered route is no reference. The generation, which every addition and deletion of a
 * route raises, tells whether it still is the right one. The routes that the functions below return
 * do carry a reference, for which rtcache_unref() is called.
 */
struct rtcache {
    rtentry *_ro_rt;
    sockaddr *ro_sa; /* the destination; null: neither it nor a route */
    std::uint64_t ro_generation;
};

extern "C" {
extern struct rtstat rtstat;
extern std::uint64_t rtcache_generation;

void rt_init();

/* Tables, by family. */
int rt_inithead(radix_node_head **slot, int bit_offset);
int rt_walktree(int family, int (*)(rtentry *, void *), void *argument);
bool rt_refines(const sockaddr *mask, const sockaddr *other); /* is it strictly more special? */

/*
 * RTM_ADD, RTM_DELETE or RTM_GET. Whoever wants the entry gets a reference on it, and after a
 * deletion ends with rt_free(). ESRCH, EEXIST, ENETUNREACH, ENOBUFS.
 */
int rtrequest1(int request, rt_addrinfo *, rtentry **) REQUIRES(softnet_lock);
int rtrequest(int request, const sockaddr *destination, const sockaddr *gateway,
              const sockaddr *netmask, int flags, rtentry **) REQUIRES(softnet_lock);

/* The best route; null where there is none, which `report` tells the routing sockets. */
rtentry *rtalloc1(const sockaddr *destination, int report);
void rt_ref(rtentry *);
void rt_unref(rtentry *);
void rt_free(rtentry *); /* the same, for an entry that the caller deleted */

int rt_setgate(rtentry *, const sockaddr *gateway); /* ENOMEM */
ifaddr *rt_get_ifa(rtentry *);
void rt_replace_ifa(rtentry *, ifaddr *);
const sockaddr *rt_settag(rtentry *, const sockaddr *); /* null: no memory */
const sockaddr *rt_gettag(const rtentry *);
void rt_maskedcopy(const sockaddr *from, sockaddr *to, const sockaddr *mask);

/* The address by which to reach a gateway, with a passive reference, or null. */
ifaddr *ifa_ifwithroute_psref(int flags, const sockaddr *destination, const sockaddr *gateway,
                              psref *);

/* Tell the routing sockets of this route; the other only of an IPv4 gateway, where that is set. */
void rt_newmsg(int type, rtentry *);
void rt_newmsg_dynamic(int type, rtentry *);

/* Changes, as messages ask for them. */
int rt_update(rtentry *, rt_addrinfo *, const rt_msghdr *) REQUIRES(softnet_lock);
void rtredirect(const sockaddr *destination, const sockaddr *gateway, const sockaddr *netmask,
                int flags, const sockaddr *source, rtentry **) REQUIRES(softnet_lock);

/*
 * Forget what was learned of the way to single hosts: of those in the network of a route that has
 * come, gone or changed, and of those behind a router that is silent.
 */
void rt_forget_below(const rtentry *) REQUIRES(softnet_lock);
void rt_forget_behind(in_addr router) REQUIRES(softnet_lock);

/* The routes that come with an interface's address. RTM_ADD, RTM_DELETE, RTM_LLINFO_UPD. */
int rtinit(ifaddr *, int command, int flags) REQUIRES(softnet_lock);
int rt_ifa_addlocal(ifaddr *) REQUIRES(softnet_lock);
int rt_ifa_remlocal(ifaddr *, ifaddr *alternative) REQUIRES(softnet_lock);

/* What a packet to a route with RTF_REJECT ends with; 0: it may go. */
int rt_check_reject_route(const rtentry *, const ifnet *);

/* Delete all routes of a family that the function wants. */
void rt_delete_matched_entries(int family, int (*)(rtentry *, void *), void *argument, bool notify)
    REQUIRES(softnet_lock);

/*
 * An address goes, or has changed, and its own routes are gone already. Those that others made with
 * it find another address, as new ones would, unless it still leads to their router. Where there is
 * none, they go with an address that goes.
 */
void rt_leave_ifa(ifaddr *) REQUIRES(softnet_lock);

/* The debugger's command; it ignores what it is given. */
void db_show_routes(std::uint32_t address, bool have_address, std::uint32_t count,
                    const char *modifier);

/* Caches. Null: no route. */
rtentry *rtcache_validate(const rtcache *);     /* what is remembered, if it is still true */
rtentry *rtcache_update(rtcache *, int report); /* forget and look up again */
/* To this destination, whatever the cache was for. `hit` may be null. */
rtentry *rtcache_lookup2(rtcache *, const sockaddr *destination, int report, int *hit);
void rtcache_unref(rtentry *, rtcache *);            /* null is allowed */
int rtcache_setdst(rtcache *, const sockaddr *);     /* ENOMEM, and then it has none */
void rtcache_copy(rtcache *to, const rtcache *from); /* without memory, `to` has none */
void rtcache_free(rtcache *);

/* One for each processor. */
percpu *rtcache_percpu_alloc();
rtcache *rtcache_percpu_get(percpu *) REQUIRES(softnet_lock); /* this processor's */

/* Timers, whose functions are called with `softnet_lock`, too. Times are seconds. */
rttimer_queue *rt_timer_queue_create(int timeout) REQUIRES(softnet_lock); /* null: no memory */
void rt_timer_queue_change(rttimer_queue *, int timeout) REQUIRES(softnet_lock);
/* Forgets its timers and frees it. */
void rt_timer_queue_destroy(rttimer_queue *) REQUIRES(softnet_lock);
int rt_timer_count(const rttimer_queue *) REQUIRES(softnet_lock);
/*
 * Replaces an earlier one with the same function. The function gets a reference on the route.
 * ENOBUFS.
 */
int rt_timer_add(rtentry *, void (*)(rtentry *, rttimer *), rttimer_queue *) REQUIRES(softnet_lock);
void rt_timer_remove_all(rtentry *) REQUIRES(softnet_lock);
}

inline rtentry *rtcache_lookup(rtcache *ro, const sockaddr *destination)
{
    return rtcache_lookup2(ro, destination, 1, nullptr);
}
