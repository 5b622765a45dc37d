/* Setting up, emptying and tearing down pool caches. */
#include "kern/alloc/pool_impl.h"
#include "kern/cpu/cpu.h"
#include "kern/cpu/info.h"
#include "kern/cpu/xcall.h"
#include "machine/atomic.h"
#include <bit>
#include <span>
#include <utility>

// Sets up caches of constructed objects in front of pools and empties or tears them down again.
// Bootstrapping fills in a cache, gives the running CPU its slot and only then links the cache
// into a list sorted by name, where a CPU that attaches later finds it. Emptying goes the other
// way: CPUs hand their groups to shared lists, and one thread takes those lists whole, destructs
// the objects and returns groups and objects to their pools. pool_head_lock guards the list and
// the reference counts that hold off destruction.
constinit tailq<pool_cache, &pool_cache::pc_cachelist> pool_cache_head;
constinit pool_of<pool_cache_group> pcg_normal_pool = {};
constinit pool_of<pool_cache_group> pcg_large_pool = {};
// Empty groups, shared by the caches with this group size and linked through pcg_next. The head is
// pcg_dummy while a CPU is popping, so it must not be followed then.
constinit pool_cache_group *volatile pcg_normal_cache = nullptr;
constinit pool_cache_group *volatile pcg_large_cache = nullptr;

static constinit pool_of<pool_cache> cache_pool = {};
static constinit pool_of<pool_cache_cpu> cache_cpu_pool = {};

// Must run before the first pool_cache_init(), which takes from cache_pool. The group pools are at
// IPL_VM because a put asks for a new group at that level.
void pool_cache_subsystem_init()
{
    pool_allocator *meta = &pool_allocator_meta;
    pool_init(&pcg_normal_pool, pool_group_size(PCG_NOBJECTS_NORMAL),
              {.name = "pcgnormal", .align = coherency_unit, .allocator = meta, .ipl = IPL_VM});
    pool_init(&pcg_large_pool, pool_group_size(PCG_NOBJECTS_LARGE),
              {.name = "pcglarge", .align = coherency_unit, .allocator = meta, .ipl = IPL_VM});
    pool_init(&cache_pool, {.name = "pcache", .align = COHERENCY_UNIT, .allocator = meta});
    pool_init(&cache_cpu_pool, {.name = "pcachecpu", .align = coherency_unit, .allocator = meta});
}

static void init_cpu(pool_cache *pc, cpu_info *ci)
{
    unsigned index = ci->ci_data.cpu_index;
    KASSERT_TEXT(index < POOL_CACHE_CPUS, "index < __arraycount(pc->pc_cpus)");
    if (pc->pc_cpus[index])
        return;

    // The first CPU uses the slot inside the cache and needs no allocation. Later ones may sleep
    // here, so the caller must not hold pool_head_lock.
    auto *cc = pc->pc_ncpu == 0 ? &pc->pc_cpu0 : pool_get(&cache_cpu_pool, PR_WAITOK);
    pc->pc_ncpu++;
    *cc = {.cc_current = pcg_dummy, .cc_previous = pcg_dummy, .cc_pcgcache = pc->pc_pcgcache};
    pc->pc_cpus[index] = cc;
}

void pool_cache_cpu_init(cpu_info *ci)
{
    mutex_guard guard(pool_head_lock);
    for (pool_cache *pc = pool_cache_head.first(); pc; pc = pool_cache_head.next(pc)) {
        // The count keeps the cache in the list while the lock is dropped. It falls under the lock
        // again, and the loop reads the next link before a woken destroyer can get that lock.
        pc->pc_refcnt++;
        mutex_exit(&pool_head_lock);
        init_cpu(pc, ci);
        mutex_enter(&pool_head_lock);
        pc->pc_refcnt--;
        cv_broadcast(&pool_busy);
    }
}

static pool_allocator *choose_allocator(std::size_t size, unsigned *flags)
{
    if (size <= PAGE_SIZE)
        return &pool_allocator_nointr;
    unsigned order = std::bit_width((size - 1) >> PAGE_SHIFT);
    if (order >= std::span(pool_allocator_big).size())
        panic("pool item size %zu too large, use a custom allocator", size);
    *flags |= PR_NOALIGN;
    return &pool_allocator_big[order];
}

// Goes before the first greater name, so "b" lands between "a" and "c", and an equal name goes
// after those already there. Once the system is no longer cold, the caller holds pool_head_lock.
static void pool_cache_insert_by_name(pool_cache *pc)
{
    for (pool_cache &other : pool_cache_head) {
        if (strcmp(other.pc_pool.pr_wchan, pc->pc_pool.pr_wchan) > 0) {
            pool_cache_head.insert_before(&other, pc);
            return;
        }
    }
    pool_cache_head.push_back(pc);
}

void pool_cache_bootstrap(pool_cache *pc, std::size_t size, const pool_cache_setup &setup)
{
    pool_setup items = {setup.name, setup.align, setup.flags, setup.allocator, setup.ipl};
    if (!items.allocator && items.ipl == IPL_NONE)
        items.allocator = choose_allocator(size, &items.flags);
    if (setup.dtor)
        items.flags &= ~PR_PSERIALIZE; /* the cache itself waits before it destructs */

    *pc = {};
    pool_init(&pc->pc_pool, size, items);
    pc->pc_ctor = setup.ctor;
    pc->pc_dtor = setup.dtor;
    pc->pc_arg = setup.argument;
    pc->pc_roflags = setup.flags;
    bool large = setup.flags & PR_LARGECACHE;
    pc->pc_pcgsize = large ? PCG_NOBJECTS_LARGE : PCG_NOBJECTS_NORMAL;
    pc->pc_pcgpool = large ? &pcg_large_pool : &pcg_normal_pool;
    // Has to be set before init_cpu(), which copies it into the CPU's slot.
    pc->pc_pcgcache = large ? &pcg_large_cache : &pcg_normal_cache;

    /* The CPUs that come later find the cache in the list. */
    init_cpu(pc, curcpu());
    if (cold) {
        pool_cache_insert_by_name(pc);
    } else {
        mutex_guard guard(pool_head_lock);
        pool_cache_insert_by_name(pc);
    }
    // Whoever finds the cache through pr_cache must see its fields filled in.
    membar_release();
    pc->pc_pool.pr_cache = pc;
}

pool_cache *pool_cache_init(std::size_t size, const pool_cache_setup &setup)
{
    pool_cache *pc = pool_get(&cache_pool, PR_WAITOK);
    pool_cache_bootstrap(pc, size, setup);
    return pc;
}

// The object is marked allocated for the time of the destructor, which may touch it, and
// unallocated again before the pool gets it.
static void pool_cache_destruct(pool_cache *pc, void *object)
{
    pool_mark_allocated(&pc->pc_pool, object);
    if (pc->pc_dtor)
        pc->pc_dtor(pc->pc_arg, object);
    pool_mark_unallocated(&pc->pc_pool, object);
    pool_return(&pc->pc_pool, object);
}

void pool_cache_destruct_object(pool_cache *pc, void *object)
{
    // Readers without a lock may still look at the object, so wait for them before it is
    // destructed. destroy_groups() waits once for a whole chain instead.
    if (pc->pc_roflags & PR_PSERIALIZE)
        xc_barrier(0);
    pool_cache_destruct(pc, object);
}

/* A chain of groups, with all that is in them. Returns how many there were. */
static unsigned destroy_groups(pool_cache *pc, pool_cache_group *group)
{
    unsigned count = 0;
    if (group && (pc->pc_roflags & PR_PSERIALIZE))
        xc_barrier(0);
    for (; group; count++) {
        while (group->pcg_avail > 0)
            pool_cache_destruct(pc, group->pcg_objects[--group->pcg_avail]);
        KASSERT_TEXT(group->pcg_size == PCG_NOBJECTS_NORMAL ||
                         group->pcg_size == PCG_NOBJECTS_LARGE,
                     "pcg->pcg_size == PCG_NOBJECTS_NORMAL");
        // The group's own size picks the pool, not the cache's: pool_cache_invalidate() passes
        // chains of both sizes whatever the cache uses.
        bool large = group->pcg_size == PCG_NOBJECTS_LARGE;
        pool_cache_group *next = group->pcg_next;
        pool_put(large ? &pcg_large_pool : &pcg_normal_pool, group);
        group = next;
    }
    return count;
}

static pool_cache_group *take_all(pool_cache_group *volatile *list)
{
    spl_guard guard(IPL_VM);
    for (;;) {
        pool_cache_group *first = *list;
        // Swapping in null takes the whole chain in one step. A dummy head means that a pop is
        // under way, so try again until the rest is back.
        if (first != pcg_dummy && atomic_cas_ptr(list, first, nullptr) == first)
            return first;
    }
}

static void give_up_group(pool_cache *pc, pool_cache_cpu *cc, pool_cache_group *group)
{
    bool waited = false;
    // The dummy has neither objects nor room, so the test for a full group below would match it.
    if (group == pcg_dummy)
        return;
    if (group->pcg_avail == group->pcg_size) {
        pool_push_group(&pc->pc_fullgroups, group, &waited);
        cc->cc_nfull++;
    } else if (group->pcg_avail > 0) {
        pool_push_group(&pc->pc_partgroups, group, &waited);
        cc->cc_npart++;
    } else {
        pool_push_group(pc->pc_pcgcache, group, &waited);
    }
}

/* On every CPU: put the groups where others find them. */
static void pool_cache_transfer(void *cache, void *)
{
    auto *pc = static_cast<pool_cache *>(cache);
    spl_guard guard(IPL_VM);
    pool_cache_cpu *cc = pc->pc_cpus[curcpu()->ci_data.cpu_index];
    pool_cache_group *current = std::exchange(cc->cc_current, pcg_dummy);
    pool_cache_group *previous = std::exchange(cc->cc_previous, pcg_dummy);
    give_up_group(pc, cc, current);
    give_up_group(pc, cc, previous);
}

void pool_cache_invalidate(pool_cache *pc)
{
    // The cross call waits for the other CPUs, which only a thread may do.
    KASSERT(!cpu_intr_p() && !cpu_softintr_p());
    if (ncpu < 2 || !mp_online)
        pool_cache_transfer(pc, nullptr);
    else
        xc_wait(xc_broadcast(0, pool_cache_transfer, pc, nullptr));

    // These two lists hold empty groups of all caches, so no object of another cache is destructed
    // here.
    destroy_groups(pc, take_all(&pcg_normal_cache));
    destroy_groups(pc, take_all(&pcg_large_cache));
    unsigned full = destroy_groups(pc, take_all(&pc->pc_fullgroups));
    unsigned partial = destroy_groups(pc, take_all(&pc->pc_partgroups));

    spl_guard guard(IPL_VM);
    pool_cache_cpu *cc = pc->pc_cpus[curcpu()->ci_data.cpu_index];
    // The groups may have been counted on other CPUs, so only the sum over the CPUs means
    // anything. If one CPU counted 3 and another takes off 3, the second wraps below zero and the
    // sum is still 0.
    cc->cc_nfull -= full;
    cc->cc_npart -= partial;
}

bool pool_cache_reclaim(pool_cache *pc)
{
    return pool_reclaim(&pc->pc_pool);
}

void pool_cache_bootstrap_destroy(pool_cache *pc)
{
    {
        /* The second count is of those who may be emptying the cache to drain its pool. */
        mutex_guard guard(pool_head_lock);
        while (pc->pc_refcnt > 0 || pc->pc_pool.pr_refcnt > 0)
            cv_wait(&pool_busy, &pool_head_lock);
        pool_cache_head.remove(pc);
        pc->pc_pool.pr_cache = nullptr;
    }
    pool_cache_invalidate(pc);
    // pc_cpu0 is part of the cache and did not come from the pool.
    for (pool_cache_cpu *cc : pc->pc_cpus)
        if (cc && cc != &pc->pc_cpu0)
            pool_put(&cache_cpu_pool, cc);
    pool_destroy(&pc->pc_pool);
}

// Only for caches from pool_cache_init(). The memory of one set up with pool_cache_bootstrap() is
// the caller's and does not belong in cache_pool.
void pool_cache_destroy(pool_cache *pc)
{
    pool_cache_bootstrap_destroy(pc);
    pool_put(&cache_pool, pc);
}
