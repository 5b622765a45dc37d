#include "kern/sync/localcount.h"
#include "kern/cpu/xcall.h"
#include "kern/sched/preempt.h"
#include "kern/sync/mutex.h"
#include "kern/sync/percpu.h"
#include "machine/ipl.h"

/* What `lc_totalp` says once nobody can hold a reference any more. */
static bool is_drained(const localcount *lc)
{
    return reinterpret_cast<std::uintptr_t>(lc->lc_totalp) == 1;
}

/*
 * Soft interrupts count too, and may keep a reference when they sleep: half a 64-bit
 * addition must not be left open to them.
 */
static void add_here(localcount *lc, int delta)
{
    spl_guard level(IPL_SOFTSERIAL);

    *static_cast<std::int64_t *>(percpu_getref(lc->lc_pcpu)) += delta;
    percpu_putref(lc->lc_pcpu);
}

void localcount_init(localcount *lc)
{
    lc->lc_totalp = nullptr;
    lc->lc_pcpu = percpu_alloc(sizeof(std::int64_t));
}

void localcount_acquire(localcount *lc)
{
    KASSERT(lc->lc_totalp == NULL);
    add_here(lc, 1);
}

void localcount_release(localcount *lc, kcondvar *cv, kmutex *interlock)
{
    kpreempt_disable();
    if (!lc->lc_totalp) {
        add_here(lc, -1);
    } else {
        mutex_guard guard(*interlock);
        if (--*lc->lc_totalp == 0)
            cv_broadcast(cv);
    }
    kpreempt_enable();
}

/* On each CPU: move its count into the sum. */
static void localcount_xc(void *count, void *interlock)
{
    auto lc = static_cast<localcount *>(count);

    mutex_guard guard(*static_cast<kmutex *>(interlock));
    auto here = static_cast<std::int64_t *>(percpu_getref(lc->lc_pcpu));
    *lc->lc_totalp += *here;
    *here = 0;
    percpu_putref(lc->lc_pcpu);
}

void localcount_drain(localcount *lc, kcondvar *cv, kmutex *interlock)
{
    std::int64_t total = 0;

    KASSERT(mutex_owned(interlock));
    KASSERT(lc->lc_totalp == NULL);

    /* From here on releases go to the sum, which is below zero until all counts are in. */
    lc->lc_totalp = &total;
    mutex_exit(interlock);
    xc_wait(xc_broadcast(0, localcount_xc, lc, interlock));
    mutex_enter(interlock);

    while (total != 0) {
        KASSERTMSG((0 < total), "negatively referenced localcount: %p, %lld", (void *)lc,
                   (long long)total);
        cv_wait(cv, interlock);
    }
    lc->lc_totalp = reinterpret_cast<std::int64_t *>(1);
}

void localcount_fini(localcount *lc)
{
    KASSERT_TEXT(is_drained(lc), "lc->lc_totalp == (void *)(uintptr_t)1");
    percpu_free(lc->lc_pcpu, sizeof(std::int64_t));
}

unsigned localcount_debug_refcnt(const localcount *)
{
    return 0;
}
