/*
 * Tests cross calls with several threads, and the soft interrupts beneath them. Four threads make
 * ordinary calls on one shared record, which would show two calls that overlap. High-priority
 * calls then report the level and the thread they ran in, through pointers to the test's own
 * variables, so each ticket is waited for before they are read. The last test blocks a handler on
 * a mutex and has another thread remove it, to see that the removal does not finish first.
 */
#include "kern/cpu/xcall.h"
#include "kern/sched/preempt.h"
#include "kern/sched/softint.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"
#include <initializer_list>

// Changed without a lock or atomic operations, which is correct only as long as calls do not
// overlap.
struct calls {
    unsigned inside;
    unsigned done;
};

static void slow_call(void *record, void *)
{
    auto calls = static_cast<struct calls *>(record);

    KCHECK(!cpu_softintr_p());
    // The old value is 0 unless another call is between this line and the decrement. The pause of
    // one or two ticks gives such a call time to start.
    KCHECK_EQ(calls->inside++, 0);
    kpause("test", false, 1 + int(ktest_random() % 2), nullptr);
    calls->inside--;
    calls->done++;
}

static void call_and_wait(void *record)
{
    auto calls = static_cast<struct calls *>(record);

    for (int i = 0; i < 10; i++) {
        xcall_ticket ticket = ktest_random() % 2
                                  ? xc_broadcast(0, slow_call, calls, nullptr)
                                  : xc_unicast(0, slow_call, calls, nullptr, curcpu());
        // Read after the call was made, so the call may be counted already. `done` need not grow
        // then, which is why an empty `inside` is accepted too.
        unsigned done = calls->done;
        xc_wait(ticket);
        KCHECK(calls->done > done || calls->inside == 0);
        xc_wait(ticket); /* long complete */
    }
    kthread_exit(0);
}

KTEST(calls_run_one_after_the_other)
{
    struct calls calls = {};
    {
        test_threads threads;
        for (int i = 0; i < 4; i++)
            threads.start(call_and_wait, &calls);
    }
    // Four threads with ten calls each.
    KCHECK_EQ(calls.done, 40);
}

static void note_level(void *level, void *thread)
{
    KCHECK(cpu_softintr_p());
    *static_cast<int *>(level) = curcpu()->ci_cpl;
    *static_cast<lwp **>(thread) = curlwp;
}

KTEST(high_priority_calls_run_in_the_chosen_soft_interrupt)
{
    int level;
    lwp *threads[4];

    // No level is given, so index 0 applies, the serial one.
    xc_wait(xc_broadcast(XC_HIGHPRI, note_level, &level, &threads[0]));
    KCHECK_EQ(level, IPL_SOFTSERIAL);
    xc_wait(xc_broadcast(XC_HIGHPRI | xc_encode_ipl(IPL_SOFTBIO), note_level, &level, &threads[1]));
    KCHECK_EQ(level, IPL_SOFTBIO);
    xc_wait(xc_unicast(XC_HIGHPRI | xc_encode_softint(SOFTINT_CLOCK), note_level, &level,
                       &threads[2], curcpu()));
    KCHECK_EQ(level, IPL_SOFTCLOCK);
    xc_wait(xc_unicast(XC_HIGHPRI | xc_encode_softint(SOFTINT_NET), note_level, &level, &threads[3],
                       curcpu()));
    KCHECK_EQ(level, IPL_SOFTNET);
    // Compares each pair once: the four levels must be served by four different threads.
    for (int i = 0; i < 4; i++)
        for (int j = 0; j < i; j++)
            KCHECK(threads[i] != threads[j]);
}

// `started` is set before the handler takes the lock, `through` after, so the two together show it
// blocked in between.
struct sleeper {
    kmutex lock;
    bool started;
    bool through;
};

static void handler_that_sleeps(void *argument)
{
    auto s = static_cast<sleeper *>(argument);

    s->started = true;
    mutex_enter(&s->lock);
    s->through = true;
    mutex_exit(&s->lock);
}

// Needs a thread of its own: the removal blocks until the handler is through, and the test has yet
// to release the lock that the handler waits for.
static void remove_handler(void *cookie)
{
    softint_disestablish(cookie);
    kthread_exit(0);
}

/* Its record may be freed next, so the handler must be through whatever it waited for. */
KTEST(removal_waits_for_a_handler_that_sleeps)
{
    for (unsigned level : {SOFTINT_BIO, SOFTINT_CLOCK, SOFTINT_SERIAL, SOFTINT_NET}) {
        sleeper s = {};
        void *cookie = softint_establish(level | SOFTINT_MPSAFE, handler_that_sleeps, &s);

        mutex_held_elsewhere held(s.lock);
        kpreempt_disable();
        softint_schedule(cookie);
        // The handler runs no later than here, up to the held lock, so `started` can be checked
        // without waiting.
        kpreempt_enable();
        KCHECK(s.started);

        lwp *remover;
        KREQUIRE(kthread_create({.function = remove_handler,
                                 .argument = cookie,
                                 .priority = PRI_KTHREAD,
                                 .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN},
                                &remover, "remover") == 0);
        yield(); /* no sleep: its end may be up to the very level that is held up */
        // The remover sleeps although the handler has not got past the lock, so it is the handler
        // it waits for.
        KCHECK(remover->l_stat == LSSLEEP);
        KCHECK(!s.through);
        held.release();
        // Returns after the removal has, so `through` must be set by now, and `s` is no longer in
        // use when the next round replaces it.
        kthread_join(remover);
        KCHECK(s.through);
    }
}
