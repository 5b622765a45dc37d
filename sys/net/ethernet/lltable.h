/*
 * Neighbours: for each interface and family a table from the network's addresses to link-level
 * ones. What an address looks like, and how entries are found and made, is the family's.
 *
 * An entry is made by the family's `llt_create` with one reference, which is the table's; a
 * pending timer holds another. llentry_free() takes an entry out and drops the table's reference;
 * the last reference to go calls `lle_free`.
 *
 * Locks, in this order: `lltable_rwlock` for the list of all tables; the interface's
 * `if_afdata_lock`, for writing where entries are linked and unlinked; the entry's own lock.
 */
#pragma once

#include "kern/sync/rwlock.h"
#include "kern/time/timer/callout.h"
#include "lib/libkern/list.h"
#include <cstdint>

struct ifnet;
struct llentry;
struct lltable;
struct mbuf;
struct rt_addrinfo;
struct rtentry;
struct sockaddr;
struct walkarg;

/* `la_flags`, and what lookups and creations ask for. */
enum : std::uint16_t {
    LLE_DELETED = 0x1,
    LLE_STATIC = 0x2, /* stays until somebody deletes it */
    LLE_IFADDR = 0x4, /* one of the interface's own addresses */
    LLE_VALID = 0x8,  /* the link-level address is known */
    LLE_PUB = 0x20,   /* answered for others who ask */
    LLE_LINKED = 0x40,
    LLE_EXCLUSIVE = 0x2000, /* return the entry locked for writing */
};

struct llentry {
    list_link<llentry> lle_next;
    alignas(4) std::uint8_t r_l3addr[16]; /* the network's address, as the family keeps it */
    std::uint8_t ll_addr[24];             /* `if_addrlen` bytes of it */
    lltable *lle_tbl;
    void (*lle_free)(llentry *);        /* unlocks the entry and gives its memory back */
    void (*lle_ll_free)(llentry *);     /* called before that, or null */
    mbuf *la_hold GUARDED_BY(lle_lock); /* packets that wait for the address, oldest first */
    int la_numheld GUARDED_BY(lle_lock);
    time_t la_expire; /* of uptime; 0: never */
    std::uint16_t la_flags;
    std::uint16_t la_asked;
    std::uint16_t ln_byhint;
    std::int16_t ln_state;
    std::int64_t ln_ntick; /* still to wait when the timer fires */
    int lle_refcnt;
    list_link<llentry> lle_chain; /* while they are collected to be freed */
    callout lle_timer;
    krwlock lle_lock;
};

/* Most entries come locked from a look-up, and go with the lock to who answers or frees them. */
inline void llentry_lock(llentry *lle, krw_t how)
{
    rw_enter(&lle->lle_lock, how);
}
inline void llentry_unlock(llentry *lle) UNCHECKED_LOCKS
{
    rw_exit(&lle->lle_lock);
}

using llentry_list = list<llentry, &llentry::lle_next>;
inline constexpr int LLTABLE_BUCKET_MAX = 32; /* entries that nobody made to stay */
using llentry_visitor = int(lltable *, llentry *, void *argument);

extern "C" krwlock lltable_rwlock;

struct lltable {
    lltable *llt_link GUARDED_BY(lltable_rwlock);
    int llt_af;
    int llt_hsize; /* a power of two */
    llentry_list *llt_buckets POINTEE_GUARDED_BY(llt_ifp->if_afdata_lock);
    unsigned llt_lle_count GUARDED_BY(llt_ifp->if_afdata_lock);
    ifnet *llt_ifp;

    /* The family's. Lookups and creations return the entry locked. */
    llentry *(*llt_lookup)(lltable *, unsigned flags, const sockaddr *);
    llentry *(*llt_create)(lltable *, unsigned flags, const sockaddr *, const rtentry *);
    int (*llt_delete)(lltable *, unsigned flags, const sockaddr *);
    int (*llt_dump_entry)(lltable *, llentry *, walkarg *);
    std::uint32_t (*llt_hash)(const llentry *, std::uint32_t buckets);
    bool (*llt_match_prefix)(const sockaddr *prefix, const sockaddr *mask, unsigned flags,
                             const llentry *);
    void (*llt_free_entry)(lltable *, llentry *);
    void (*llt_fill_sa_entry)(const llentry *, sockaddr *);
};

extern "C" {
void lltableinit();

/* A table with everything that does not depend on the family; it sets the rest, then links it. */
lltable *lltable_allocate_htbl(std::uint32_t buckets);
void lltable_link(lltable *);
void lltable_free(lltable *); /* with its entries */

void lltable_purge_entries(lltable *);
void lltable_purge_learned(lltable *); /* all that nobody made to stay */
void lltable_drain(int family);        /* drop all packets that wait */
void lltable_prefix_free(int family, const sockaddr *prefix, const sockaddr *mask, unsigned flags);

/* Stops at an error. */
int lltable_foreach_lle(lltable *table, llentry_visitor *, void *argument)
    REQUIRES_SHARED(table->llt_ifp->if_afdata_lock);
void lltable_link_entry(lltable *table, llentry *) REQUIRES(table->llt_ifp->if_afdata_lock);
void lltable_unlink_entry(lltable *, llentry *);
/* Before an entry is added: anybody on the wire can have one made, so the least useful may go. */
void lltable_make_room(lltable *table, const llentry_list &bucket)
    REQUIRES(table->llt_ifp->if_afdata_lock);

llentry *llentry_pool_get(unsigned flags); /* PR_WAITOK or PR_NOWAIT */
void llentry_pool_put(llentry *);

/* Of an entry locked for writing. Both return how many waiting packets they dropped. */
std::size_t llentry_free(llentry *);
std::size_t lltable_drop_entry_queue(llentry *);
void lle_addref(llentry *);
void lle_remref(llentry *);
void lle_free_locked(llentry *); /* drop a reference and unlock; the last one destroys the entry */

/* An interface's table; null: the family has none there. */
lltable *lltable_find(const ifnet *, int family) REQUIRES_SHARED(lltable_rwlock);

/* For sysctl: all entries of a family, or this one, as routing messages. */
int lltable_sysctl_dump(int family, walkarg *);
int lltable_dump_entry(const lltable *, const llentry *, walkarg *, const sockaddr *);

/*
 * For the routing socket: add and delete entries. At a second of the calendar, 0: never, the
 * neighbour is asked whether it still has that address. An index of 0 leaves the interface to the
 * link-level address.
 */
int lla_rt_output(int type, int flags, time_t expire, const rt_addrinfo *, int index);
}
