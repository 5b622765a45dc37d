/* What the parts of the routing core share. */
#pragma once

#include "abi/if_dl.h"
#include "io/socket/domain.h"
#include "kern/sync/psref.h"
#include "net/route/route.h"

/* Room for an address of any family. */
union sockaddr_buffer {
    sockaddr sa;
    sockaddr_dl dl;
    sockaddr_storage storage;
};

extern int rttrash; /* entries that were deleted and are not destroyed yet */

void rt_entry_init();
void rt_timer_init();

/* A new entry, in no table and without an interface. Null: no memory. */
rtentry *rt_new(const rt_addrinfo *, const sockaddr *netmask);
void rt_destroy(rtentry *);

/* Choose an interface, and the address for a route through it. Null: nothing new, or none. */
ifnet *rt_getifp(rt_addrinfo *, psref *);
ifaddr *rt_getifa(rt_addrinfo *, psref *);

/* Use the address, interface, gateway and flags that were chosen, as a new entry would. ENOMEM. */
int rt_reroute(rtentry *, const rt_addrinfo *);

/* Tell the address that an entry uses it, or no longer does. */
void rt_tell_ifa(int command, rtentry *, const rt_addrinfo *);

/* The metrics that a message sets. */
void rt_setmetrics(const rt_msghdr *, rtentry *);

void rt_delete_expired() REQUIRES(softnet_lock);

/* Times of expiry: the kernel counts from its start, messages have the calendar's second. */
time_t rt_expiry_told(time_t uptime);
time_t rt_expiry_kept(time_t calendar);
