/*
 * A thread that has pools and the buffer cache give back what they only keep for later. It goes
 * round all pools, a part of a round at a time, and begins no two rounds in one clock tick.
 */
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "kern/thread/kthread.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pgflcache.h"
#include "uvm/pager/buf.h"
#include "uvm/uvm.h"
#include <utility>

constinit pool_drains uvmpd_pool_drains = {};
static constinit kmutex drain_lock = {};
static constinit kcondvar uvmpd_pool_drain_cv = {};
static constinit bool uvmpd_pool_drain_run = false;
static constinit bool drain_everything = false;

void uvmpd_drain_pools(bool everything)
{
    mutex_guard guard(drain_lock);
    uvmpd_pool_drain_run = true;
    drain_everything |= everything;
    cv_signal(&uvmpd_pool_drain_cv);
}

/*
 * What thousands of threads had, for instance, once they are gone. That comes back in a moment, and
 * as many pages of programs would take seconds to get to swap.
 */
void uvmpd_empty_pools()
{
    constexpr int LONGEST = 10; /* in ticks: whoever has a pool's lock may wait for memory */
    const unsigned drains = uvmpd_pool_drains.count;

    if (pool_idlepages() <= unsigned(uvmexp.npages) / 16)
        return;
    uvmpd_drain_pools(true);
    for (int ticks = 0; uvmpd_pool_drains.count == drains && ticks < LONGEST; ticks++)
        kpause("pooldrain", false, 1, nullptr);
}

/* True: it took long enough for a new round. */
static bool await_request(bool *everything)
{
    const unsigned before = getticks();

    mutex_guard guard(drain_lock);
    while (!uvmpd_pool_drain_run)
        cv_wait(&uvmpd_pool_drain_cv, &drain_lock);
    uvmpd_pool_drain_run = false;
    *everything = std::exchange(drain_everything, false);
    return getticks() != before;
}

/* From the buffer cache what is missing, and from the next pool what it can do without. */
static pool *drain_next()
{
    pool *drained;

    uvm_pgflcache_pause();
    {
        mutex_guard guard(bufcache_lock);
        buf_drain(int(ptoa(max(uvmexp.free_target - uvm_availmem(false), 0))));
    }
    pool_drain(&drained);
    KASSERT_TEXT(drained, "curpool != NULL");
    uvm_pgflcache_resume();
    return drained;
}

static void uvmpd_pool_drain_thread(void *)
{
    const pool *first = nullptr;
    bool cycled = true;

    for (;;) {
        bool everything;
        const bool later = await_request(&everything);
        if (everything) {
            const int before = uvm_availmem(false);
            pool_drain_all();
            uvmpd_pool_drains = {uvmpd_pool_drains.count + 1, uvm_availmem(false) - before};
        }
        if (!later && cycled)
            kpause("uvmpdlmt", false, 1, nullptr);
        const pool *drained = drain_next();
        if (later || cycled) {
            first = drained;
            cycled = false;
        } else {
            cycled = drained == first;
        }
    }
}

void uvmpd_start_pool_drain()
{
    cv_init(&uvmpd_pool_drain_cv, "pooldrain");
    if (kthread_create({.function = uvmpd_pool_drain_thread,
                        .priority = PRI_XCALL - 2 * schedppq,
                        .flags = KTHREAD_MPSAFE},
                       nullptr, "pooldrain"))
        panic("fork pooldrain");
}
