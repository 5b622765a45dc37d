/*
 * The common path of most allocations: an object from this CPU's group, or into it, with
 * interrupts closed for a few instructions.
 *
 * A CPU has two groups, so that getting and putting in turn does not move groups at every
 * step. Full groups go to the cache and empty ones to a list for all caches; only when
 * there is no full one does a get reach the pool and the constructor.
 */
#include "kern/alloc/pool_impl.h"
#include "kern/cpu/info.h"
#include "kern/thread/lwp.h"
#include "machine/atomic.h"
#include "machine/direct_map.h"
#include "uvm/page/page.h"
#include "uvm/uvm.h"
#include <utility>

constinit const pool_cache_group pcg_dummy_group = {};
constinit int pool_cache_disable = 0;

/* Longer every time, so that the other CPU gets on with it. */
static void back_off(unsigned *spins)
{
    for (unsigned i = 0; i < *spins; i++)
        asm volatile("");
    if (*spins < 128)
        *spins *= 2;
}

/*
 * While somebody takes a group off, the head is the dummy: nobody else may then follow
 * `pcg_next`, or push a group that was popped in the meantime.
 */
pool_cache_group *pool_pop_group(pool_cache_group *volatile *list, bool *waited)
{
    unsigned spins = 4;
    pool_cache_group *first = *list;
    while (first) {
        if (first == pcg_dummy) {
            *waited = true;
            back_off(&spins);
            first = *list;
            continue;
        }
        void *found = atomic_cas_ptr(list, first, pcg_dummy);
        if (found == first) {
            pool_cache_group *rest = first->pcg_next;
            membar_release();
            *list = rest;
            return first;
        }
        first = static_cast<pool_cache_group *>(found);
    }
    return nullptr;
}

void pool_push_group(pool_cache_group *volatile *list, pool_cache_group *group, bool *waited)
{
    unsigned spins = 4;
    pool_cache_group *first = *list;
    for (;;) {
        if (first == pcg_dummy) {
            *waited = true;
            back_off(&spins);
            first = *list;
            continue;
        }
        group->pcg_next = first;
        membar_release();
        void *found = atomic_cas_ptr(list, first, group);
        if (found == first)
            return;
        first = static_cast<pool_cache_group *>(found);
    }
}

static pool_cache_cpu *this_cpu(pool_cache *pc)
{
    return pc->pc_cpus[curcpu()->ci_data.cpu_index];
}

static void *new_object(pool_cache *pc, unsigned flags)
{
    pool *pp = &pc->pc_pool;
    void *object = pool_get(pp, flags);
    if (object && pc->pc_ctor && pc->pc_ctor(pc->pc_arg, object, flags) != 0) {
        pool_put(pp, object);
        return nullptr;
    }
    return object;
}

/* Both groups are empty. At IPL_VM; whether there are objects again. */
static bool take_full_group(pool_cache *pc, pool_cache_cpu *cc)
{
    KASSERT(cc->cc_current->pcg_avail == 0);
    KASSERT(cc->cc_previous->pcg_avail == 0);
    cc->cc_misses++;

    bool waited = false;
    pool_cache_group *full = pool_pop_group(&pc->pc_fullgroups, &waited);
    if (full) {
        KASSERT_TEXT(full->pcg_avail == full->pcg_size, "pcg->pcg_avail == pcg->pcg_size");
        if (cc->cc_current != pcg_dummy)
            pool_push_group(cc->cc_pcgcache, cc->cc_current, &waited);
        cc->cc_nfull--;
        cc->cc_current = full;
    } else {
        cc->cc_pcmisses++;
    }
    cc->cc_contended += waited;
    return full;
}

/* The current group is empty. */
[[gnu::noinline]] static void *get_elsewhere(pool_cache *pc, unsigned flags)
{
    int s = splvm();
    pool_cache_cpu *cc = this_cpu(pc);
    while (cc->cc_current->pcg_avail == 0) {
        if (cc->cc_previous->pcg_avail > 0) {
            std::swap(cc->cc_current, cc->cc_previous);
        } else if (!take_full_group(pc, cc)) {
            splx(s);
            return new_object(pc, flags);
        }
    }
    pool_cache_group *group = cc->cc_current;
    void *object = group->pcg_objects[--group->pcg_avail];
    cc->cc_hits++;
    splx(s);
    pool_mark_allocated(&pc->pc_pool, object);
    return object;
}

[[gnu::always_inline]] static inline void *get_from_group(pool_cache *pc)
{
    interrupts_off closed;
    pool_cache_cpu *cc = this_cpu(pc);
    pool_cache_group *group = cc->cc_current;
    if (group->pcg_avail == 0)
        return nullptr;
    void *object = group->pcg_objects[--group->pcg_avail];
    cc->cc_hits++;
    return object;
}

[[gnu::noinline]] static void *get_checked(pool_cache *pc, unsigned flags, std::uint64_t *paddr)
{
    pool_check_request(&pc->pc_pool, flags, "pool_cache_get_paddr");
    void *object = get_from_group(pc);
    if (object)
        pool_mark_allocated(&pc->pc_pool, object);
    else
        object = get_elsewhere(pc, flags);
    if (paddr && object)
        *paddr = pmap_md_pool_vtophys(reinterpret_cast<vaddr_t>(object));
    return object;
}

/* Pools of threads are closed to interrupt handlers. */
static inline bool may_use(const pool *pp)
{
    return pp->pr_ipl != IPL_NONE || (!cpu_intr_p() && !(curlwp->l_pflag & LP_INTR));
}

/*
 * Without calls, so that no register is saved on the way of most. A red zone is as it was
 * when the object came in: it was checked then, and nobody may have touched it since.
 */
void *pool_cache_get_paddr(pool_cache *pc, unsigned flags, std::uint64_t *paddr)
{
    bool plain = (flags == PR_WAITOK || flags == PR_NOWAIT) && may_use(&pc->pc_pool);
    if (plain && !paddr) {
        void *object = get_from_group(pc);
        if (object != nullptr) {
            pool_mark_allocated(&pc->pc_pool, object);
            return object;
        }
    }
    return get_checked(pc, flags, paddr);
}

/* Both groups are full. At IPL_VM; whether there is room again. */
static bool take_empty_group(pool_cache *pc, pool_cache_cpu *cc)
{
    KASSERT(cc->cc_current->pcg_avail == cc->cc_current->pcg_size);
    KASSERT(cc->cc_previous->pcg_avail == cc->cc_previous->pcg_size);
    cc->cc_misses++;

    bool waited = false;
    pool_cache_group *empty = pool_pop_group(cc->cc_pcgcache, &waited);
    /* While memory is short, what is given back is worth more in its pool. */
    if (!empty && !pool_cache_disable && uvm_availmem(true) > uvmexp.freemin) {
        empty = pool_get(pc->pc_pcgpool, PR_NOWAIT);
        if (empty) {
            empty->pcg_avail = 0;
            empty->pcg_size = pc->pc_pcgsize;
        }
    }
    if (!empty) {
        cc->cc_pcmisses++;
    } else if (cc->cc_previous == pcg_dummy) {
        cc->cc_previous = empty;
    } else {
        if (cc->cc_current != pcg_dummy) {
            pool_push_group(&pc->pc_fullgroups, cc->cc_current, &waited);
            cc->cc_nfull++;
        }
        cc->cc_current = empty;
    }
    cc->cc_contended += waited;
    return empty;
}

/* The physical address is a subtraction away, so nobody keeps it. */
void pool_cache_put_paddr(pool_cache *pc, void *object, std::uint64_t)
{
    KASSERT(object != NULL);
    if (!pc->pc_dtor || pc->pc_roflags & PR_UNLINKED) /* others may stay linked until destroyed */
        pool_mark_freed(&pc->pc_pool, object, __builtin_return_address(0));
    pool_cache_return(pc, object);
}

/* The current group is full. */
[[gnu::noinline]] static void put_elsewhere(pool_cache *pc, void *object)
{
    int s = splvm();
    pool_cache_cpu *cc = this_cpu(pc);
    while (cc->cc_current->pcg_avail == cc->cc_current->pcg_size) {
        if (cc->cc_previous->pcg_avail < cc->cc_previous->pcg_size) {
            std::swap(cc->cc_current, cc->cc_previous);
        } else if (!take_empty_group(pc, cc)) {
            splx(s);
            pool_cache_destruct_object(pc, object);
            return;
        }
    }
    pool_cache_group *group = cc->cc_current;
    group->pcg_objects[group->pcg_avail++] = object;
    cc->cc_hits++;
    splx(s);
}

static bool put_into_group(pool_cache *pc, void *object)
{
    interrupts_off closed;
    pool_cache_cpu *cc = this_cpu(pc);
    pool_cache_group *group = cc->cc_current;
    if (group->pcg_avail == group->pcg_size)
        return false;
    group->pcg_objects[group->pcg_avail++] = object;
    cc->cc_hits++;
    return true;
}

/* Says what is wrong. Kept apart, so that pool_cache_return() saves no register. */
[[gnu::noinline, gnu::cold]] static void pool_cache_reject(pool_cache *pc, void *object)
{
    pool_redzone_check(&pc->pc_pool, object);
    pool_check_owner(&pc->pc_pool, object, "pool_cache_put_paddr");
}

void pool_cache_return(pool_cache *pc, void *object)
{
    if (!pool_redzone_is_intact(&pc->pc_pool, object) || !pool_owns(&pc->pc_pool, object))
        return pool_cache_reject(pc, object);
    if (!put_into_group(pc, object))
        put_elsewhere(pc, object);
}
