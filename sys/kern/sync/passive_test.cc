/* Passive serialisation, passive references and local counts: who destroys waits for all. */
#include "kern/base/evcnt.h"
#include "kern/sched/switch.h"
#include "kern/sync/localcount.h"
#include "kern/sync/pserialize.h"
#include "kern/sync/psref.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"

KTEST(read_sections_nest_and_hold_off_soft_interrupts)
{
    KCHECK(pserialize_not_in_read_section());
    // Returns the level to go back to, which pserialize_read_exit() needs.
    int outer = pserialize_read_enter();
    {
        pserialize_read_guard inner;
        KCHECK(pserialize_in_read_section());
    }
    // The inner guard went back to the level it found, which was already raised, so the outer
    // section is still open.
    KCHECK(pserialize_in_read_section());
    KCHECK_EQ(curcpu()->ci_cpl, IPL_SOFTSERIAL);
    pserialize_read_exit(outer);
    KCHECK(pserialize_not_in_read_section());
    KCHECK_EQ(curcpu()->ci_cpl, IPL_NONE);

    pserialize *psz = pserialize_create();
    std::uint64_t before = psz_ev_excl.ev_count;
    pserialize_perform(psz);
    // One perform must count as exactly one exclusive run.
    KCHECK_EQ(psz_ev_excl.ev_count, before + 1);
    pserialize_destroy(psz);
}

struct referenced {
    psref_class *refs;
    psref_target target;
    // Threads that still have a reference; each leaves the count before it drops its last one.
    unsigned holders;
    unsigned started;
};

/* Holds one or two references, asleep now and then, and drops them in any order. */
static void hold_references(void *argument)
{
    auto object = static_cast<referenced *>(argument);
    psref first, second;
    unsigned before = curlwp->l_psrefs;

    psref_acquire(&first, &object->target, object->refs);
    object->holders++;
    object->started++;
    kpause("test", false, 1 + int(ktest_random() % 4), nullptr);
    // Made from a reference that is still held, so the target cannot go away in between.
    psref_copy(&second, &first, object->refs);
    KCHECK(psref_held(&object->target, object->refs));
    if (ktest_random() % 2) {
        psref_release(&first, &object->target, object->refs);
        kpause("test", false, 2, nullptr);
        // Before the last release and not after it: from then on the destroyer may wake and check
        // that `holders` is 0.
        object->holders--;
        psref_release(&second, &object->target, object->refs);
    } else {
        psref_release(&second, &object->target, object->refs);
        kpause("test", false, 2, nullptr);
        object->holders--;
        psref_release(&first, &object->target, object->refs);
    }
    // Both references must be gone from the thread's own count, in either order of release.
    KCHECK_EQ(curlwp->l_psrefs, before);
    kthread_exit(0);
}

KTEST(destroyer_waits_for_all_passive_references)
{
    referenced object = {};
    object.refs = psref_class_create("test", IPL_SOFTNET);
    psref_target_init(&object.target, object.refs);

    test_threads threads;
    for (int i = 0; i < 5; i++)
        threads.start(hold_references, &object);
    // All five must have their references before the target is destroyed; none may be acquired
    // afterwards.
    while (object.started < 5)
        kpause("test", false, 1, nullptr);
    // Each thread sleeps at least 1 + 2 ticks after it has started, so that the destroyer really
    // has somebody to wait for.
    KCHECK(object.holders > 0);
    psref_target_destroy(&object.target, object.refs);
    KCHECK_EQ(object.holders, 0);
    // The threads use `object`, which is on this stack, and its class, so they end before the
    // class is destroyed.
    threads.join();
    psref_class_destroy(object.refs);
}

struct counted {
    localcount count;
    kmutex lock;
    kcondvar drained;
    unsigned holders;
    unsigned started;
};

static void hold_counts(void *argument)
{
    auto object = static_cast<counted *>(argument);

    // Three counts by one thread: the drain must wait for counts, not for threads.
    for (int i = 0; i < 3; i++)
        localcount_acquire(&object->count);
    object->holders++;
    object->started++;
    for (int i = 0; i < 3; i++) {
        kpause("test", false, 1 + int(ktest_random() % 3), nullptr);
        // With the last count still held, for the drainer may go on as soon as it is released.
        if (i == 2)
            object->holders--;
        // Takes the same condition variable and mutex that localcount_drain() waits with.
        localcount_release(&object->count, &object->drained, &object->lock);
    }
    kthread_exit(0);
}

KTEST(drain_waits_for_all_local_counts)
{
    // Zeroes make the lock a free adaptive mutex; the count and the condition variable get their
    // own init.
    counted object = {};
    localcount_init(&object.count);
    cv_init(&object.drained, "test");

    test_threads threads;
    for (int i = 0; i < 4; i++)
        threads.start(hold_counts, &object);
    while (object.started < 4)
        kpause("test", false, 1, nullptr);
    KCHECK(object.holders > 0);

    mutex_enter(&object.lock);
    // Called with the mutex held, and it is held again on return. All 4 * 3 = 12 counts must be
    // released by then.
    localcount_drain(&object.count, &object.drained, &object.lock);
    KCHECK_EQ(object.holders, 0);
    mutex_exit(&object.lock);
    localcount_fini(&object.count);
    threads.join();
}
