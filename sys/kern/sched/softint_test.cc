/*
 * Two tests establish soft interrupt handlers, request them and look at when they ran. The
 * handlers leave their traces in static variables, which the test thread resets before it makes
 * new requests. The first test holds requests back by raising the interrupt level and checks the
 * order in which they run once it falls. The second lets a handler sleep on a mutex that the test
 * thread holds, and checks that this thread goes on meanwhile.
 */
#include "kern/cpu/info.h"
#include "kern/sched/softint.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/thread/kthread.h"

static char ran[32];
static unsigned runs;

static void note(void *name)
{
    KCHECK(cpu_softintr_p());
    if (runs < sizeof(ran))
        ran[runs++] = static_cast<char>(reinterpret_cast<std::uintptr_t>(name));
}

static void *handler(unsigned level, char name)
{
    // The letter itself travels in the pointer argument, so note() needs no storage that outlives
    // this call.
    return softint_establish(level | SOFTINT_MPSAFE, note,
                             reinterpret_cast<void *>(std::uintptr_t(name)));
}

KTEST(handlers_run_once_in_the_order_of_levels_and_requests)
{
    void *const handlers[] = {
        handler(SOFTINT_CLOCK, 'c'), handler(SOFTINT_CLOCK, 'C'),  handler(SOFTINT_BIO, 'b'),
        handler(SOFTINT_NET, 'n'),   handler(SOFTINT_SERIAL, 's'),
    };
    runs = 0;
    {
        spl_guard closed(IPL_HIGH);
        for (void *h : handlers)
            softint_schedule(h);
        // A second request before the handler has started must add nothing: six requests, five
        // runs.
        softint_schedule(handlers[0]);
        KCHECK_EQ(runs, 0u);
    }
    static constexpr char expected[] = {'n', 's', 'c', 'C', 'b'};
    KCHECK_EQ(runs, sizeof(expected));
    for (unsigned i = 0; i < sizeof(expected); i++)
        KCHECK_EQ(ran[i], expected[i]);

    /* The lower pair waits for its own level to open. */
    runs = 0;
    {
        spl_guard closed(IPL_SOFTCLOCK);
        softint_schedule(handlers[0]);
        softint_schedule(handlers[3]);
        KCHECK_EQ(runs, 1u);
    }
    KCHECK_EQ(runs, 2u);
    for (void *h : handlers)
        softint_disestablish(h);

    /* The lowest free place is given out again. */
    void *again = handler(SOFTINT_NET, 'n');
    // All five places are free by now, so the first comes back, although it served the clock level
    // before.
    KCHECK_EQ(again, handlers[0]);
    softint_disestablish(again);
}

static kmutex lock;
static bool through;

static void take_lock(void *)
{
    mutex_enter(&lock);
    through = true;
    mutex_exit(&lock);
}

KTEST(interrupted_thread_goes_on_while_a_handler_waits_for_it)
{
    void *blocking = softint_establish(SOFTINT_BIO | SOFTINT_MPSAFE, take_lock, nullptr);
    void *behind = handler(SOFTINT_BIO, 'b');

    mutex_init(&lock, MUTEX_DEFAULT, IPL_SOFTBIO);
    for (int round = 0; round < 50; round++) {
        through = false;
        runs = 0;
        mutex_enter(&lock);
        // take_lock() starts here, finds the mutex held and sleeps, and mi_switch() gives the CPU
        // back to this thread. `behind` has the same level and must wait for it, so neither has
        // left a trace yet.
        softint_schedule(blocking);
        softint_schedule(behind);
        KCHECK(!through);
        KCHECK_EQ(runs, 0u);
        KCHECK_EQ(curcpu()->ci_cpl, IPL_NONE);
        mutex_exit(&lock);

        /* Its thread is the best one by far. */
        yield();
        KCHECK(through);
        KCHECK_EQ(runs, 1u);
    }

    /* Removal waits for a handler that sleeps. */
    through = false;
    mutex_enter(&lock);
    softint_schedule(blocking);
    lwp *helper;
    KREQUIRE(kthread_create({.function =
                                 [](void *cookie) {
                                     softint_disestablish(cookie);
                                     KCHECK(through);
                                     kthread_exit(0);
                                 },
                             .argument = blocking,
                             .priority = PRI_KTHREAD,
                             .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN},
                            &helper, "remover") == 0);
    yield();
    // This has to come before the join: the helper waits for the handler, and the handler for this
    // mutex.
    mutex_exit(&lock);
    kthread_join(helper);
    softint_disestablish(behind);
}
