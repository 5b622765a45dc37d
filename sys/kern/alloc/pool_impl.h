/*
 * What the sources of pools and pool caches share.
 *
 * `pool_head_lock` guards the lists of all pools and of all caches, and their reference
 * counts; no other lock of this folder is held when it is taken.
 */
#pragma once

#include "kern/alloc/marks.h"
#include "kern/alloc/pool.h"
#include "kern/base/system.h"
#include "kern/base/vm_param.h"
#include "kern/cpu/info.h"
#include "lib/libkern/string.h"

extern tailq<pool, &pool::pr_poollist> pool_head; /* sorted by name */
extern tailq<pool_cache, &pool_cache::pc_cachelist> pool_cache_head;
extern kcondvar pool_busy; /* a reference was given back */

/* The groups of all caches; each size has a list of empty ones that everybody shares. */
extern pool_of<pool_cache_group> pcg_normal_pool;
extern pool_of<pool_cache_group> pcg_large_pool;
extern pool_cache_group *volatile pcg_normal_cache;
extern pool_cache_group *volatile pcg_large_cache;

inline constexpr unsigned PCG_NOBJECTS_NORMAL = 14;
inline constexpr unsigned PCG_NOBJECTS_LARGE = 62;

constexpr std::size_t pool_group_size(unsigned objects)
{
    return sizeof(pool_cache_group) + objects * sizeof(void *);
}

/* An empty and full group: stands for no group, and in a list's head for a list in use. */
extern const pool_cache_group pcg_dummy_group;
inline pool_cache_group *const pcg_dummy = const_cast<pool_cache_group *>(&pcg_dummy_group);

/* A list of groups; both tell through `waited` that somebody else was using it. */
pool_cache_group *pool_pop_group(pool_cache_group *volatile *list, bool *waited);
void pool_push_group(pool_cache_group *volatile *list, pool_cache_group *, bool *waited);

/* What all CPUs have counted. */
struct pool_cache_totals {
    std::uint64_t full;
    std::uint64_t partial;
    std::uint64_t contended;
    std::uint64_t pool_misses;
    std::uint64_t misses;
    std::uint64_t hits;
};
pool_cache_totals pool_cache_count(const pool_cache *);

/* pool_cache_put() of what is marked free already. */
void pool_cache_return(pool_cache *, void *object);

/* Pages. */
int pool_grow(pool *pp, unsigned flags) LETS_GO(pp->pr_lock);
void pool_catch_up(pool *pp) LETS_GO(pp->pr_lock);
pool_item_header *pool_find_page(pool *pp, void *item) REQUIRES(pp->pr_lock);
void pool_remove_page(pool *pp, pool_item_header *, pool_page_list *removed) REQUIRES(pp->pr_lock);
void pool_choose_page(pool *pp) REQUIRES(pp->pr_lock);

/* Without it. */
void pool_return(pool *, void *item); /* pool_put() of what is marked free already */
void pool_cache_subsystem_init();
void pool_forget_drained(pool *);
void pool_free_pages(pool *, pool_page_list *removed);

[[noreturn, gnu::cold]] void pool_redzone_mismatch(const pool *, unsigned got, unsigned wanted);
[[noreturn, gnu::cold]] void pool_foreign_item(const pool *, const void *item,
                                               const char *function);

inline unsigned pool_round_up(std::size_t size, unsigned align)
{
    return (size + align - 1) & -align;
}

/* Items of other pools' memory and those that readers may still look at stay as they are. */
inline bool pool_is_marked(const pool *pp)
{
    return (pp->pr_size & 7) == 0 && pp->pr_align >= 8 &&
           !(pp->pr_roflags & (PR_RECURSIVE | PR_PSERIALIZE));
}

inline void pool_mark_allocated(const pool *pp, const void *item)
{
    if (pool_is_marked(pp))
        mark_allocated(item, pp->pr_reqsize, pp->pr_size);
}

inline void pool_mark_unallocated(const pool *pp, const void *item)
{
    if (pool_is_marked(pp))
        mark_unallocated(item, pp->pr_reqsize);
}

inline void pool_mark_freed(const pool *pp, const void *item, const void *caller)
{
    if (pool_is_marked(pp))
        mark_freed(item, pp->pr_reqsize, caller);
}

/* Two bytes behind an item, different for every address, tell when it was overrun. */
inline constexpr unsigned POOL_REDZONE_SIZE = 2;
inline constexpr std::uint32_t POOL_REDZONE_FACTOR = 0x9e3779b1;

inline std::uint32_t pool_redzone_value(const std::uint8_t *at)
{
    std::uint32_t product = reinterpret_cast<std::uintptr_t>(at) * POOL_REDZONE_FACTOR;
    std::uint32_t first = product >> 24;
    return (first ? first : 0xfe) << 8 | (product + POOL_REDZONE_FACTOR) >> 24;
}

inline void pool_redzone_fill(const pool *pp, void *item)
{
    if (!pp->pr_redzone)
        return;
    std::uint8_t *at = static_cast<std::uint8_t *>(item) + pp->pr_reqsize;
    std::uint32_t value = pool_redzone_value(at);
    at[0] = value >> 8;
    at[1] = value;
}

inline bool pool_redzone_is_intact(const pool *pp, const void *item)
{
    if (!pp->pr_redzone)
        return true;
    const std::uint8_t *at = static_cast<const std::uint8_t *>(item) + pp->pr_reqsize;
    return std::uint32_t(at[0] << 8 | at[1]) == pool_redzone_value(at);
}

inline void pool_redzone_check(const pool *pp, const void *item)
{
    if (pool_redzone_is_intact(pp, item))
        return;
    const std::uint8_t *at = static_cast<const std::uint8_t *>(item) + pp->pr_reqsize;
    pool_redzone_mismatch(pp, at[0] << 8 | at[1], pool_redzone_value(at));
}

inline pool_item_header *pool_page_start(const pool *pp, const void *item)
{
    return reinterpret_cast<pool_item_header *>(reinterpret_cast<std::uintptr_t>(item) &
                                                pp->pr_alloc->pa_pagemask);
}

/* An item belongs to its pool. Only known at little cost while the header is in the page. */
inline bool pool_owns(const pool *pp, const void *item)
{
    if (pp->pr_phpool || (pp->pr_roflags & PR_NOALIGN))
        return true;
    const pool_item_header *ph = pool_page_start(pp, item);
    return ph->ph_page == reinterpret_cast<const char *>(ph) && item >= ph->ph_page + ph->ph_off &&
           ph->ph_poolid == pp->pr_poolid;
}

inline void pool_check_owner(const pool *pp, const void *item, const char *function)
{
    if (!pool_owns(pp, item))
        pool_foreign_item(pp, item, function);
}

/* May sleep or not, one of the two; and interrupt handlers keep off pools of threads. */
inline void pool_check_request(const pool *pp, unsigned flags, const char *function)
{
    KASSERT_TEXT((flags ^ flags >> 1) & PR_WAITOK, "!(flags & PR_NOWAIT) != !(flags & PR_WAITOK)");
    if (pp->pr_ipl == IPL_NONE)
        KASSERTMSG((!cpu_intr_p() && !cpu_softintr_p()) || cold || panicstr,
                   "%s: [%s] is IPL_NONE, but called from interrupt context", function,
                   pp->pr_wchan);
}
