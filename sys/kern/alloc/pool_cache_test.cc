/*
 * Runs a pool cache through random gets and puts, through the exact point where a full group
 * leaves the CPU, through a refusing constructor, and through use by a callout and a thread at
 * once. The constructor and destructor keep `alive`, which the tests compare with the pool's own
 * count of items out. Both that counter and `refuse` are shared by the tests, so only one cache of
 * numbered objects may exist at a time.
 */
#include "kern/alloc/pool_impl.h"
#include "kern/test/ktest.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/callout.h"
#include "machine/direct_map.h"
#include <initializer_list>

/* Constructed objects know their number; `alive` counts them. */
struct numbered {
    std::uint32_t number;
    // The complement of `number` while constructed. destruct() sets it to 0, so a second destruct
    // of the same object fails its check.
    std::uint32_t check;
};

static unsigned alive;
static bool refuse;

static int construct(void *argument, void *object, unsigned)
{
    auto *n = static_cast<numbered *>(object);
    KCHECK_EQ(argument, &alive);
    if (refuse)
        return 1;
    n->number = ++alive;
    n->check = ~n->number;
    return 0;
}

static void destruct(void *, void *object)
{
    auto *n = static_cast<numbered *>(object);
    KCHECK_EQ(n->check, ~n->number);
    n->check = 0;
    alive--;
}

static pool_cache_of<numbered> *create(unsigned flags)
{
    alive = 0;
    return pool_cache_init<numbered>({.name = "numbered",
                                      .flags = flags,
                                      .ipl = IPL_VM,
                                      .ctor = construct,
                                      .dtor = destruct,
                                      .argument = &alive});
}

KTEST(objects_stay_constructed_while_they_move)
{
    static constexpr unsigned MOST = 400;
    static numbered *objects[MOST];

    for (unsigned flags : {0u, unsigned{PR_LARGECACHE}}) {
        pool_cache_of<numbered> *pc = create(flags);
        unsigned out = 0, most = 0;
        for (unsigned step = 0; step < 8000; step++) {
            // The odds alternate every 1000 steps: first 6 of 8 are gets, then 2 of 8, so the
            // cache fills and drains in turn.
            bool get = ktest_random() % 8 < (step / 1000 % 2 ? 2u : 6u);
            if (get && out < MOST) {
                numbered *n = objects[out++] = pool_cache_get(pc, PR_WAITOK);
                KCHECK_EQ(n->check, ~n->number);
                if (most < out)
                    most = out;
            } else if (!get && out > 0) {
                unsigned i = ktest_random() % out;
                pool_cache_put(pc, objects[i]);
                objects[i] = objects[--out];
            }
            if (step % 2500 == 2499) {
                pool_cache_invalidate(pc);
                // Only what the test still holds has survived, so the high mark that `alive` is
                // compared with starts again from there.
                most = out;
            }
            KCHECK_EQ(alive, most); /* nothing is constructed without need */
            KCHECK_EQ(pc->pc_pool.pr_nout, alive);
        }
        while (out > 0)
            pool_cache_put(pc, objects[--out]);
        pool_cache_invalidate(pc);
        KCHECK_EQ(alive, 0);
        KCHECK_EQ(pc->pc_cpu0.cc_nfull, 0);
        KCHECK_EQ(pc->pc_cpu0.cc_npart, 0);
        pool_cache_destroy(pc);
    }
}

KTEST(groups_move_when_both_are_full)
{
    pool_cache_of<numbered> *pc = create(0);
    void *objects[2 * PCG_NOBJECTS_NORMAL + 1];
    for (void *&object : objects)
        object = pool_cache_get(pc, PR_WAITOK);
    KCHECK_EQ(pc->pc_cpu0.cc_pcmisses, 29);
    KCHECK_EQ(pc->pc_cpu0.cc_hits, 0);

    // 28 puts fill the CPU's two groups of 14. The 29th finds no room and pushes a full group to
    // the shared list, still without giving anything to the pool.
    for (unsigned i = 0; i < 2 * PCG_NOBJECTS_NORMAL; i++)
        pool_cache_put(pc, objects[i]);
    KCHECK_EQ(pc->pc_fullgroups, nullptr);
    pool_cache_put(pc, objects[2 * PCG_NOBJECTS_NORMAL]);
    KCHECK(pc->pc_fullgroups);
    KCHECK_EQ(pc->pc_cpu0.cc_nfull, 1);
    KCHECK_EQ(pc->pc_pool.pr_nput, 0);
    KCHECK_EQ(alive, 29);
    pool_cache_destroy(pc);
    KCHECK_EQ(alive, 0);
}

KTEST(failing_constructor_and_missing_groups)
{
    pool_cache_of<numbered> *pc = create(0);
    refuse = true;
    KCHECK_EQ(pool_cache_get(pc, PR_WAITOK), nullptr);
    KCHECK_EQ(pc->pc_pool.pr_nout, 0);
    refuse = false;

    std::uint64_t pa;
    void *object = pool_cache_get_paddr(pc, PR_WAITOK, &pa);
    KCHECK_EQ(pa, pmap_md_pool_vtophys(reinterpret_cast<vaddr_t>(object)));

    pool_cache_invalidate(pc); /* also empties the shared list of empty groups */
    // With no empty groups left and this set, the put must destruct the object at once, so `alive`
    // drops from 1 to 0 before the cache is destroyed.
    pool_cache_disable = 1;
    pool_cache_put(pc, object);
    KCHECK_EQ(alive, 0);
    pool_cache_disable = 0;
    pool_cache_destroy(pc);
}

/* An object belongs to one at a time; whoever gets it while it is taken sees that. */
static pool_cache_of<bool> *shared;
static callout ticker;

static void use_some(unsigned count)
{
    bool *taken[40];
    for (unsigned i = 0; i < count; i++) {
        // The callout's handler comes here too and must not sleep.
        taken[i] = pool_cache_get(shared, PR_NOWAIT);
        KCHECK(taken[i] && !*taken[i]);
        *taken[i] = true;
    }
    // Each flag is cleared before its object goes back, because the next get expects the
    // constructed state and does not run the constructor again.
    for (unsigned i = 0; i < count; i++) {
        KCHECK(*taken[i]);
        *taken[i] = false;
        pool_cache_put(shared, taken[i]);
    }
}

KTEST(interrupts_and_threads_share_a_cache)
{
    shared = pool_cache_init<bool>(
        {.name = "shared", .ipl = IPL_VM, .ctor = [](void *, void *object, unsigned) {
             *static_cast<bool *>(object) = false;
             return 0;
         }});
    callout_init(&ticker, CALLOUT_MPSAFE);
    callout_setfunc(
        &ticker,
        [](void *) {
            use_some(40);
            callout_schedule(&ticker, 1);
        },
        nullptr);
    callout_schedule(&ticker, 1);
    for (unsigned start = getticks(); getticks() - start < 60;)
        use_some(ktest_random() % 40);
    // The handler schedules itself again, so it has to be stopped before the cache goes away.
    callout_halt(&ticker, nullptr);
    callout_destroy(&ticker);

    pool_cache_invalidate(shared);
    KCHECK_EQ(shared->pc_pool.pr_nout, 0);
    pool_cache_destroy(shared);
}
