/* Run-once, the configuration lock and the big kernel lock. */
#include "abi/errno.h"
#include "kern/sched/switch.h"
#include "kern/sync/biglock.h"
#include "kern/sync/kernconfig.h"
#include "kern/sync/once.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"

static once_t once;
static unsigned initialised, finalised, agreed;

static int initialise_slowly()
{
    initialised++;
    // Sleeps so that the other threads can arrive while the record is ONCE_RUNNING.
    kpause("test", false, 2, nullptr);
    return ENXIO;
}

static void ask(void *)
{
    agreed += RUN_ONCE(&once, initialise_slowly) == ENXIO;
    kthread_exit(0);
}

KTEST(everybody_gets_the_first_callers_result)
{
    once = {};
    initialised = finalised = agreed = 0;
    {
        test_threads threads;
        for (int i = 0; i < 4; i++)
            threads.start(ask, nullptr);
    }
    // Needs all four threads to be finished at the end of the block above.
    KCHECK_EQ(initialised, 1);
    KCHECK_EQ(agreed, 4);

    /* The last one undone runs the finaliser; then everything starts anew. */
    for (unsigned left = once.o_refcnt; left > 0; left--) {
        KCHECK_EQ(finalised, 0);
        _fini_once(&once, [] { finalised++; });
    }
    KCHECK_EQ(finalised, 1);
    KCHECK_EQ(RUN_ONCE(&once, initialise_slowly), ENXIO);
    // The finaliser left the record at ONCE_VIRGIN, so the initialiser ran a second time.
    KCHECK_EQ(initialised, 2);
}

KTEST(configuration_lock_is_free_after_as_many_unlocks)
{
    kernconfig_lock();
    kernconfig_lock();
    kernconfig_unlock();
    // Two locks and one unlock leave one hold.
    KCHECK(kernconfig_is_held());
    kernconfig_unlock();
    KCHECK(!kernconfig_is_held());
}

KTEST(big_lock_counts_its_holds)
{
    int held = -1;

    _kernel_unlock(0, &held);
    KCHECK_EQ(held, 0);
    _kernel_lock(1);
    _kernel_lock(2);
    // -1 drops a single hold and reports the count before it: 1 + 2 = 3.
    _kernel_unlock(-1, &held);
    KCHECK_EQ(held, 3);
    KCHECK(_kernel_locked_p());
    // 0 drops all that is left, which is 3 - 1 = 2.
    _kernel_unlock(0, &held);
    KCHECK_EQ(held, 2);
    KCHECK(!_kernel_locked_p());
}
