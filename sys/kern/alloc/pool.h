/*
 * Pools hand out items of one size, carved from pages. A pool cache keeps constructed
 * items for each CPU in front of a pool, so that the common get and put touch no lock.
 *
 * Which context may call is decided by the interrupt level a pool was created with:
 * handlers up to that level may get without waiting and put; a pool at IPL_NONE serves
 * threads only. Setting up, tearing down, reclaiming and waiting are for threads.
 *
 * A pool knows the type of its items, and so does a cache:
 *
 *     static constinit pool_cache_of<lease_slot> *slot_cache = nullptr;
 *     slot_cache = pool_cache_init<lease_slot>({.name = "leasepl", .ctor = slot_ctor});
 *     lease_slot *slot = pool_cache_get(slot_cache, PR_WAITOK);
 *     pool_cache_put(slot_cache, slot);
 */
#pragma once

#include "abi/types.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"
#include "libc/gen/rb_tree.h"
#include "machine/cache_line.h"
#include <type_traits>

struct cpu_info;
struct pool;
template <class T>
struct pool_of;
struct pool_allocator;
struct pool_cache;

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
    PR_UNLINKED = 0x40000,   /* nobody does that with constructed items in the cache */
};

/* State. */
enum : unsigned {
    PR_WANTED = 0x4,
    PR_GROWING = 0x2000,
    PR_GROWINGNOWAIT = 0x4000,
};

/* What stands in a free item, unless the pool keeps a bitmap. */
struct pool_item {
    std::uint32_t pi_magic;
    list_link<pool_item> pi_list;
};

inline constexpr std::uint32_t PI_MAGIC = 0xdeaddead;

/*
 * The record of a page: at its start, or in an item of a header pool. It is on the empty,
 * the partial or the full list of its pool, as `ph_nmissing` says.
 */
struct pool_item_header {
    list_link<pool_item_header> ph_pagelist;
    union {
        rb_node ph_node;    /* outside the page: in the pool's tree */
        unsigned ph_poolid; /* inside: the owner */
    };
    char *ph_page;
    std::uint32_t ph_time;     /* of uptime, in seconds, when the page became empty */
    std::uint16_t ph_nmissing; /* items out */
    std::uint16_t ph_off;      /* of the first item */
    union {
        list<pool_item, &pool_item::pi_list> ph_itemlist;
        std::uint32_t ph_bitmap[1]; /* as many words as it takes; a set bit is a free item */
    };
};

struct pool_page_order {
    static int compare(const pool_item_header &a, const char *page)
    {
        return rb_order(a.ph_page, page);
    }
    static int compare(const pool_item_header &a, const pool_item_header &b)
    {
        return compare(a, b.ph_page);
    }
};

using pool_page_list = list<pool_item_header, &pool_item_header::ph_pagelist>;

extern kmutex pool_head_lock; /* of the lists of all pools */

/*
 * The links go with the list of all pools, and what has no rule is set once. The page to take from
 * is a partial one if there is any, else an empty one.
 */
struct pool {
    tailq_link<pool> pr_poollist;
    pool_page_list pr_emptypages GUARDED_BY(pr_lock); /* no item out */
    pool_page_list pr_fullpages GUARDED_BY(pr_lock);  /* every item out */
    pool_page_list pr_partpages GUARDED_BY(pr_lock);
    pool_item_header *pr_curpage GUARDED_BY(pr_lock); /* the one to take from */
    pool *pr_phpool; /* of headers outside the page; null: inside */
    pool_cache *pr_cache;
    unsigned pr_size; /* stride */
    unsigned pr_align;
    unsigned pr_itemoffset;
    unsigned pr_minitems WRITES_GUARDED_BY(pr_lock); /* free ones to keep */
    unsigned pr_maxitems WRITES_GUARDED_BY(pr_lock);
    unsigned pr_minpages WRITES_GUARDED_BY(pr_lock); /* never given back */
    /* Above this, a page that becomes empty goes back at once. */
    unsigned pr_maxpages WRITES_GUARDED_BY(pr_lock);
    unsigned pr_npages WRITES_GUARDED_BY(pr_lock);
    unsigned pr_itemsperpage;
    unsigned pr_poolid;
    unsigned pr_nitems WRITES_GUARDED_BY(pr_lock); /* free */
    unsigned pr_nout WRITES_GUARDED_BY(pr_lock);
    unsigned pr_hardlimit WRITES_GUARDED_BY(pr_lock);
    unsigned pr_refcnt GUARDED_BY(pool_head_lock); /* threads that look at it without its lock */
    pool_allocator *pr_alloc;
    list_link<pool> pr_alloc_list;
    void (*pr_drain_hook)(void *, unsigned flags); /* frees what is kept elsewhere */
    void *pr_drain_hook_arg;
    const char *pr_wchan;
    unsigned pr_flags WRITES_GUARDED_BY(pr_lock);
    unsigned pr_roflags;
    kmutex pr_lock;
    kcondvar pr_cv; /* waits for the hard limit, and for who adds a page */
    int pr_ipl;
    sorted_tree<pool_item_header, &pool_item_header::ph_node, pool_page_order>
        pr_phtree GUARDED_BY(pr_lock);
    unsigned pr_maxcolor; /* the first items of pages start at different cache lines */
    unsigned pr_curcolor GUARDED_BY(pr_lock);
    const char *pr_hardlimit_warning GUARDED_BY(pr_lock);
    timeval pr_hardlimit_ratecap GUARDED_BY(pr_lock);
    timeval pr_hardlimit_warning_last GUARDED_BY(pr_lock);
    std::uint64_t pr_nget WRITES_GUARDED_BY(pr_lock);
    std::uint64_t pr_nfail WRITES_GUARDED_BY(pr_lock);
    std::uint64_t pr_nput WRITES_GUARDED_BY(pr_lock);
    std::uint64_t pr_npagealloc WRITES_GUARDED_BY(pr_lock);
    std::uint64_t pr_npagefree WRITES_GUARDED_BY(pr_lock);
    unsigned pr_hiwat WRITES_GUARDED_BY(pr_lock);
    unsigned pr_nidle WRITES_GUARDED_BY(pr_lock);
    void *pr_qcache;     /* of an arena's quantum cache */
    unsigned pr_reqsize; /* as it was asked for */
    bool pr_redzone;
};

/* Where the pages of a pool come from. The first three fields are the definition. */
struct pool_allocator {
    void *(*pa_alloc)(pool *, unsigned flags);
    void (*pa_free)(pool *, void *page);
    unsigned pa_pagesz; /* 0: one page */

    kmutex pa_lock;
    list<pool, &pool::pr_alloc_list> pa_list GUARDED_BY(pa_lock);
    unsigned pa_refcnt;
    std::uintptr_t pa_pagemask; /* finds the start of a page */
    unsigned pa_pageshift;
};

/* A CPU's objects stand in groups; a group is a stack. */
struct pool_cache_group {
    pool_cache_group *pcg_next;
    unsigned pcg_avail;
    unsigned pcg_size;
    void *pcg_objects[];
};

/* Used on its own CPU with interrupts up to IPL_VM closed. */
struct pool_cache_cpu {
    pool_cache_group *cc_current;
    pool_cache_group *cc_previous;
    pool_cache_group *volatile *cc_pcgcache; /* where empty groups go */
    std::uint64_t cc_misses;
    std::uint64_t cc_hits;
    std::uint64_t cc_pcmisses;  /* that went on to the pool */
    std::uint64_t cc_contended; /* uses of a list of groups that had to wait */
    unsigned cc_nfull;          /* groups put on the cache's lists, less those taken back */
    unsigned cc_npart;
};

inline constexpr unsigned POOL_CACHE_CPUS = 32;

/* The pool stands first, so a cache serves wherever a pool does. */
struct pool_cache {
    pool pc_pool;
    tailq_link<pool_cache> pc_cachelist;
    pool_of<pool_cache_group> *pc_pcgpool;
    pool_cache_group *volatile *pc_pcgcache;
    unsigned pc_pcgsize;
    unsigned pc_ncpu;
    int (*pc_ctor)(void *argument, void *object, unsigned flags); /* or null */
    void (*pc_dtor)(void *argument, void *object);
    void *pc_arg;
    unsigned pc_refcnt;
    unsigned pc_roflags;
    pool_cache_cpu *pc_cpus[POOL_CACHE_CPUS];
    alignas(COHERENCY_UNIT) pool_cache_group *volatile pc_fullgroups;
    pool_cache_group *volatile pc_partgroups;
    alignas(COHERENCY_UNIT) pool_cache_cpu pc_cpu0;
};

using pool_cache_t = pool_cache *;

/* How a pool is set up. What is left out is right for most of them. */
struct pool_setup {
    const char *name;   /* also what a waiting thread waits for */
    unsigned align = 0; /* a power of two; 0: 8 */
    unsigned flags = 0;
    pool_allocator *allocator = nullptr; /* null: pages that interrupt handlers may get, too */
    int ipl = IPL_NONE;
};

struct pool_cache_setup {
    const char *name;
    unsigned align = 0;
    unsigned flags = 0;
    pool_allocator *allocator = nullptr; /* null: as the level needs it */
    int ipl = IPL_NONE;
    int (*ctor)(void *argument, void *object, unsigned flags) = nullptr;
    void (*dtor)(void *argument, void *object) = nullptr;
    void *argument = nullptr;
};
inline constexpr std::uint64_t POOL_PADDR_INVALID = ~std::uint64_t{0};

extern "C" {
extern pool_allocator pool_allocator_kmem;
extern pool_allocator pool_allocator_nointr;
extern pool_allocator pool_allocator_meta;
extern pool_allocator pool_allocator_big[12]; /* pages of 8 KiB, 16 KiB, ... 16 MiB */
extern unsigned pool_inactive_time;           /* seconds that an empty page is kept */
extern int pool_cache_disable;                /* nonzero: put takes no new groups */

void pool_subsystem_init();
void pool_init(pool *, std::size_t size, const pool_setup &);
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
/* Before anybody goes without memory: all pools, also what they used a moment ago. */
bool pool_drain_all();
unsigned pool_totalpages(); /* held by all pools, in pages of the system */
unsigned pool_idlepages();  /* as many could be had back of them, more or less */
unsigned pool_totalpages_locked() REQUIRES(pool_head_lock);
std::uint64_t pool_nget(pool *);
std::uint64_t pool_nput(pool *);

pool_cache_t pool_cache_init(std::size_t size, const pool_cache_setup &);
void pool_cache_bootstrap(pool_cache_t, std::size_t size, const pool_cache_setup &);
void pool_cache_destroy(pool_cache_t);
void pool_cache_bootstrap_destroy(pool_cache_t);
void *pool_cache_get_paddr(pool_cache_t, unsigned flags, std::uint64_t *paddr);
void pool_cache_put_paddr(pool_cache_t, void *object, std::uint64_t paddr);
void pool_cache_destruct_object(pool_cache_t, void *object);
void pool_cache_invalidate(pool_cache_t);
bool pool_cache_reclaim(pool_cache_t);
void pool_cache_cpu_init(cpu_info *);

/* 0: its pages are in order. The label is printed before what is not. */
int pool_chk(pool *, const char *label);

/* For the debugger: no locks. */
void pool_printit(pool *, const char *modifier, void (*print)(const char *, ...));
void pool_printall(const char *modifier, void (*print)(const char *, ...));
void pool_whatis(std::uintptr_t address, void (*print)(const char *, ...));
}

inline void *pool_cache_get(pool_cache_t cache, unsigned flags)
{
    return pool_cache_get_paddr(cache, flags, nullptr);
}

inline void pool_cache_put(pool_cache_t cache, void *object)
{
    pool_cache_put_paddr(cache, object, POOL_PADDR_INVALID);
}

/* A pool and a cache of items of one type. Whatever takes a pool or a cache takes these, too. */
template <class T>
struct pool_of : pool {
};

template <class T>
struct pool_cache_of : pool_cache {
};

template <class T>
void pool_init(pool_of<T> *items, const pool_setup &setup)
{
    pool_init(items, sizeof(T), setup);
}

template <class T>
T *pool_get(pool_of<T> *items, unsigned flags)
{
    return static_cast<T *>(pool_get(static_cast<pool *>(items), flags));
}

template <class T>
void pool_put(pool_of<T> *items, std::type_identity_t<T> *item)
{
    pool_put(static_cast<pool *>(items), item);
}

template <class T>
pool_cache_of<T> *pool_cache_init(const pool_cache_setup &setup)
{
    return static_cast<pool_cache_of<T> *>(pool_cache_init(sizeof(T), setup));
}

template <class T>
void pool_cache_bootstrap(pool_cache_of<T> *cache, const pool_cache_setup &setup)
{
    pool_cache_bootstrap(cache, sizeof(T), setup);
}

template <class T>
T *pool_cache_get(pool_cache_of<T> *cache, unsigned flags)
{
    return static_cast<T *>(pool_cache_get_paddr(cache, flags, nullptr));
}

template <class T>
void pool_cache_put(pool_cache_of<T> *cache, std::type_identity_t<T> *object)
{
    pool_cache_put_paddr(cache, object, POOL_PADDR_INVALID);
}

/* What is set for a cache holds for its pool, so it counts the objects in the cache, too. */
inline void pool_cache_prime(pool_cache_t cache, int items)
{
    pool_prime(&cache->pc_pool, items);
}

inline void pool_cache_setlowat(pool_cache_t cache, int items)
{
    pool_setlowat(&cache->pc_pool, items);
}

inline void pool_cache_sethiwat(pool_cache_t cache, int items)
{
    pool_sethiwat(&cache->pc_pool, items);
}

inline void pool_cache_sethardlimit(pool_cache_t cache, int items, const char *warning, int ratecap)
{
    pool_sethardlimit(&cache->pc_pool, items, warning, ratecap);
}

inline void pool_cache_set_drain_hook(pool_cache_t cache, void (*hook)(void *, unsigned),
                                      void *argument)
{
    pool_set_drain_hook(&cache->pc_pool, hook, argument);
}

inline std::uint64_t pool_cache_nget(pool_cache_t cache)
{
    return pool_nget(&cache->pc_pool);
}

inline std::uint64_t pool_cache_nput(pool_cache_t cache)
{
    return pool_nput(&cache->pc_pool);
}
