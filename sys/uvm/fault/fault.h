/*
 * Resolving page faults.
 *
 * Memory behind a map entry has two layers. The upper one is the entry's amap: private pages,
 * each held by an anon. Below lies the entry's object, or nothing, which reads as zeroes. A
 * page of the upper layer hides the one below.
 *
 * The locks: the map for reading, the amap, the object, a page. All but the page's belong to the
 * look-up record, and go with it. What has to sleep drops them, and answers ERESTART afterwards:
 * the fault then starts over with a look at the map.
 *
 * lookup.cc holds the locks, fault.cc looks at the map and picks the layer, upper.cc and lower.cc
 * are the layers, anon.cc fetches and makes private pages, enter.cc maps what was found.
 */
#pragma once

#include "kern/base/vm_param.h"
#include "kern/sync/rwlock.h"
#include "uvm/object/object.h"

struct vm_anon;
struct vm_map;
struct vm_map_entry;
struct vm_page;

/* Flags of a fault. */
enum : int {
    FAULT_FLAG_WIRE = 0x1,
    FAULT_FLAG_USE_MAXPROT = 0x2, /* what counts is what the entry may ever allow */
    FAULT_FLAG_OWN_PAGE = 0x4,    /* the page will be wired, so it must not be on loan */
};

/*
 * Where a fault was taken, what the map says there, and the locks that are held for it. They go
 * with the record at the latest, so whoever fails only returns. A lock that something else
 * releases, such as uvm_pagewait(), is taken out of the record before. The reference to an object
 * that was fetched from goes last of all.
 *
 * Of an anon that was not found through a map, a record only has the lock.
 */
struct fault_lookup {
    vm_map *orig_map = nullptr;
    vaddr_t orig_rvaddr = 0;
    vsize_t orig_size = 0;
    vm_map *map = nullptr; /* `orig_map` or a submap of it; locked while the entry is used */
    unsigned map_version = 0;
    vm_map_entry *entry = nullptr;
    krwlock *map_lock = nullptr;           /* null: not held */
    krwlock *amap_lock = nullptr;          /* null: not held */
    krwlock *object_lock = nullptr;        /* null: not held */
    uvm_object *unlocked_object = nullptr; /* see uvm_fault_get_page() */

    fault_lookup(vm_map *faulting, vaddr_t page, vsize_t size)
        : orig_map(faulting), orig_rvaddr(page), orig_size(size)
    {
    }
    explicit fault_lookup(krwlock *of_anon) : amap_lock(of_anon) {}
    inline ~fault_lookup();
    fault_lookup(const fault_lookup &) = delete;
    fault_lookup &operator=(const fault_lookup &) = delete;
};

/* What one fault wants and has found out. It lives through restarts. */
struct fault_ctx {
    vm_prot_t access_type;
    vaddr_t startva; /* the pages around the fault that are looked at with it */
    int npages;
    int center_index;
    bool one_page; /* look at no others */
    bool map_wired;
    bool page_wired;
    bool own_page; /* break a loan also for a read */
    bool cow_now;  /* something is written at last: no copy can be put off */
    vm_prot_t enter_prot;
    vm_anon *anon_spare; /* from a try that had an anon but no page */
    bool promote;        /* what lies below is copied into an anon */
    krw_t lower_lock_type;
    krw_t upper_lock_type;
};

extern "C" {
/*
 * Make an access to a page of the map possible. EFAULT, ENOMEM, or why the page could not be
 * read. May sleep.
 */
int uvm_fault_internal(vm_map *, vaddr_t page, vm_prot_t access, int flags);

/* Fault a range in and keep it in memory, until it is unwired as often. */
int uvm_fault_wire(vm_map *, vaddr_t start, vaddr_t end, vm_prot_t access, bool maxprot);
void uvm_fault_unwire(vm_map *, vaddr_t start, vaddr_t end);
void uvm_fault_unwire_locked(vm_map *map, vaddr_t start, vaddr_t end) REQUIRES_SHARED(map->lock);

/* For all who work with the record, also pagers that resolve faults themselves. */
bool uvmfault_lookup(fault_lookup *, krw_t map_lock); /* false: there is no entry */
void uvmfault_unlockall(fault_lookup *);              /* what is locked */
bool uvmfault_relock(fault_lookup *); /* false: the map has changed, and is not locked */
void uvmfault_update_stats(fault_lookup *);

/*
 * Make the page of a locked anon resident and not busy. 0: all is still locked, and so is the
 * object that lent the page. ENOLCK: the same, but the anon has to be locked for writing.
 */
int uvmfault_anonget(fault_lookup *, vm_anon *);

/*
 * Give the faulting slot an anon of its own, with a copy of the old anon's page or of the
 * object's, or with zeroes for PGO_DONTCARE. ERESTART, ENOMEM.
 */
int uvmfault_promote(fault_lookup *, vm_anon *old, vm_page *object_page, vm_anon **result,
                     vm_anon **spare);
}

inline fault_lookup::~fault_lookup()
{
    uvmfault_unlockall(this);
    if (unlocked_object)
        unlocked_object->pgops->pgo_detach(unlocked_object);
}

inline void uvmfault_lock_amap(fault_lookup *ufi, krwlock *lock, krw_t mode)
{
    rw_enter(lock, mode);
    ufi->amap_lock = lock;
}

inline void uvmfault_lock_object(fault_lookup *ufi, krwlock *lock, krw_t mode)
{
    rw_enter(lock, mode);
    ufi->object_lock = lock;
}
