/*
 * Pools hand out items of one size, carved from pages. A pool cache keeps constructed
 * items for each CPU in front of a pool, so that the common get and put touch no lock.
 *
 * Which context may call is decided by the interrupt level a pool was created with:
 * handlers up to that level may get without waiting and put; a pool at IPL_NONE serves
 * threads only. Setting up, tearing down, reclaiming and waiting are for threads.
 */
#pragma once

#include "abi/types.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"

struct cpu_info;
struct pool;
struct pool_allocator;
struct pool_cache;
struct pool_item_header;

/* Requests. */
enum : unsigned {
    PR_WAITOK = 0x1, /* may sleep; one of these two is always given */
    PR_NOWAIT = 0x2,
    PR_LIMITFAIL = 0x100, /* fail at the hard limit instead of sleeping */
    PR_ZERO = 0x8000,
};

/* Creation. */
enum : unsigned {
    PR_PHINPAGE = 0x40,
    PR_RECURSIVE = 0x200, /* the items are pages of other pools */
    PR_NOTOUCH = 0x400,   /* never write into a free item */
    PR_NOALIGN = 0x800,   /* pages are not aligned to their size */
    PR_LARGECACHE = 0x1000,
    PR_USEBMAP = 0x10000,
    PR_PSERIALIZE = 0x20000, /* readers without a lock may still look at freed items */
};

/* State. */
enum : unsigned {
    PR_WANTED = 0x4,
    PR_GROWING = 0x2000,
    PR_GROWINGNOWAIT = 0x4000,
};

/* Where the pages of a pool come from. The first three fields are the definition. */
struct pool_allocator {
    void *(*pa_alloc)(pool *, unsigned flags);
    void (*pa_free)(pool *, void *page);
    unsigned pa_pagesz; /* 0: one page */

    kmutex pa_lock;
    pool *pa_list; /* through pr_alloc_list */
    unsigned pa_refcnt;
    std::uintptr_t pa_pagemask;
    unsigned pa_pageshift;
};

struct pool {
    tailq_link<pool> pr_poollist;
    pool_item_header *pr_emptypages; /* no item out */
    pool_item_header *pr_fullpages;  /* every item out */
    pool_item_header *pr_partpages;
    pool_item_header *pr_curpage; /* the one to take from */
    pool *pr_phpool;              /* headers outside the page */
    pool_cache *pr_cache;
    unsigned pr_size; /* stride */
    unsigned pr_align;
    unsigned pr_itemoffset;
    unsigned pr_minitems;
    unsigned pr_maxitems;
    unsigned pr_minpages;
    unsigned pr_maxpages;
    unsigned pr_npages;
    unsigned pr_itemsperpage;
    unsigned pr_poolid;
    unsigned pr_nitems; /* free */
    unsigned pr_nout;
    unsigned pr_hardlimit;
    unsigned pr_refcnt;
    pool_allocator *pr_alloc;
    tailq_link<pool> pr_alloc_list;
    void (*pr_drain_hook)(void *, unsigned flags);
    void *pr_drain_hook_arg;
    const char *pr_wchan;
    unsigned pr_flags;
    unsigned pr_roflags;
    kmutex pr_lock;
    condvar_t pr_cv;
    int pr_ipl;
    const char *pr_hardlimit_warning;
    timeval pr_hardlimit_ratecap;
    timeval pr_hardlimit_warning_last;
    std::uint64_t pr_nget;
    std::uint64_t pr_nfail;
    std::uint64_t pr_nput;
    std::uint64_t pr_npagealloc;
    std::uint64_t pr_npagefree;
    unsigned pr_hiwat;
    std::uint64_t pr_nidle;
    void *pr_qcache; /* the arena, for a quantum cache */
    unsigned pr_reqsize;
    bool pr_redzone;
};

using pool_cache_t = pool_cache *;
inline constexpr std::uint64_t POOL_PADDR_INVALID = ~std::uint64_t{0};

extern "C" {
extern pool_allocator pool_allocator_kmem;
extern pool_allocator pool_allocator_nointr;
extern pool_allocator pool_allocator_meta;

void pool_subsystem_init();
void pool_init(pool *, std::size_t size, unsigned align, unsigned ioff, unsigned flags,
               const char *wchan, pool_allocator *, int ipl);
void pool_destroy(pool *);
void *pool_get(pool *, unsigned flags);
void pool_put(pool *, void *item);
void pool_prime(pool *, int items);
void pool_setlowat(pool *, int items);
void pool_sethiwat(pool *, int items);
void pool_sethardlimit(pool *, int items, const char *warning, int ratecap);
void pool_set_drain_hook(pool *, void (*)(void *, unsigned), void *argument);
bool pool_reclaim(pool *);
bool pool_drain(pool **);
std::uint64_t pool_nget(pool *);
std::uint64_t pool_nput(pool *);

pool_cache_t pool_cache_init(std::size_t size, unsigned align, unsigned align_offset,
                             unsigned flags, const char *wchan, pool_allocator *, int ipl,
                             int (*ctor)(void *argument, void *object, unsigned flags),
                             void (*dtor)(void *argument, void *object), void *argument);
void pool_cache_bootstrap(pool_cache_t, std::size_t size, unsigned align, unsigned align_offset,
                          unsigned flags, const char *wchan, pool_allocator *, int ipl,
                          int (*ctor)(void *argument, void *object, unsigned flags),
                          void (*dtor)(void *argument, void *object), void *argument);
void pool_cache_destroy(pool_cache_t);
void pool_cache_bootstrap_destroy(pool_cache_t);
void *pool_cache_get_paddr(pool_cache_t, unsigned flags, std::uint64_t *paddr);
void pool_cache_put_paddr(pool_cache_t, void *object, std::uint64_t paddr);
void pool_cache_destruct_object(pool_cache_t, void *object);
void pool_cache_invalidate(pool_cache_t);
bool pool_cache_reclaim(pool_cache_t);
void pool_cache_cpu_init(cpu_info *);
}

inline void *pool_cache_get(pool_cache_t cache, unsigned flags)
{
    return pool_cache_get_paddr(cache, flags, nullptr);
}

inline void pool_cache_put(pool_cache_t cache, void *object)
{
    pool_cache_put_paddr(cache, object, POOL_PADDR_INVALID);
}
