/* Callouts of the running system: stopping them while they run. */
#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/callout.h"
#include "lib/libkern/string.h"
#include <initializer_list>

// Delays count from the tick on which they are set: 255 must run 255 ticks later, and 0 counts as
// 1. The sleep of ticks + 2 outlasts both.
KTEST(callouts_count_ticks)
{
    static constinit volatile unsigned ran_at = 0;
    callout ch;

    callout_init(&ch, CALLOUT_MPSAFE);
    kpause("test", false, 1, nullptr); /* to the start of a tick */
    for (int ticks : {0, 1, 2, 255, 256, 257, 300}) {
        const unsigned start = getticks();
        callout_reset(&ch, ticks, [](void *) { ran_at = getticks(); }, nullptr);
        kpause("test", false, ticks + 2, nullptr);
        KCHECK_EQ(ran_at - start, ticks > 0 ? ticks : 1);
    }
    callout_destroy(&ch);
}

/*
 * Let ticks pass without a sleep: while a handler waits for a lock, no sleep ends by its time.
 */
static void pass_ticks(unsigned ticks)
{
    // The unsigned difference stays right when the tick counter wraps.
    for (const unsigned start = getticks(); getticks() - start < ticks;)
        yield();
}

// `started` is counted before the lock is taken and `finished` under it, so 1 and 0 mean a handler
// that is waiting for the lock.
struct slow {
    callout ch;
    kmutex lock;
    unsigned started;
    unsigned finished;
};

/* As many handlers do: takes its owner's lock, and comes again. */
static void slow_handler(void *argument)
{
    auto s = static_cast<slow *>(argument);

    s->started++;
    mutex_enter(&s->lock);
    // Set again from inside the handler while a halt may be waiting: the halt must win, or
    // `started` would reach 2.
    callout_schedule(&s->ch, 0);
    s->finished++;
    mutex_exit(&s->lock);
}

static void halt_it(void *argument)
{
    auto s = static_cast<slow *>(argument);

    KCHECK(callout_halt(&s->ch, nullptr));
    KCHECK_EQ(s->finished, 1);
    kthread_exit(0);
}

// The lock must be held by now. Otherwise the handler would get through, come back a tick later
// and could push `started` past 1 before the check.
static void start_slow(slow *s)
{
    callout_init(&s->ch, CALLOUT_MPSAFE);
    callout_reset(&s->ch, 1, slow_handler, s);
    pass_ticks(2);
    KCHECK_EQ(s->started, 1);
}

/* It ran once, and not again although it asked for it. */
static void check_halted(slow *s)
{
    KCHECK(!callout_active(&s->ch));
    kpause("test", false, 3, nullptr);
    KCHECK_EQ(s->started, 1);
    KCHECK_EQ(s->finished, 1);
    callout_destroy(&s->ch);
}

KTEST(halt_waits_for_a_running_handler)
{
    slow s = {};
    {
        mutex_held_elsewhere held(s.lock);
        start_slow(&s);
        test_threads threads;
        threads.start(halt_it, &s);
        threads.start(halt_it, &s);
        pass_ticks(2);
        KCHECK_EQ(s.finished, 0);
        held.release();
    }
    check_halted(&s);
}

KTEST(halt_lets_the_handler_have_the_interlock)
{
    slow s = {};

    mutex_enter(&s.lock);
    start_slow(&s);
    // The handler needs the lock that this thread holds. Given as the interlock, it is released
    // for the wait and held again on return; without that, both would wait for ever.
    KCHECK(callout_halt(&s.ch, &s.lock));
    KCHECK(mutex_owned(&s.lock));
    mutex_exit(&s.lock);
    check_halted(&s);
}

struct own {
    callout ch;
    unsigned *runs;
};

/* What protocol timers do when their connection ends. */
static void free_own_record(void *argument)
{
    auto o = static_cast<own *>(argument);

    callout_schedule(&o->ch, 1);
    // False: the callout just set is cancelled before it fires. The halt must not wait for the
    // running handler, which is this very function.
    KCHECK(!callout_halt(&o->ch, nullptr));
    callout_destroy(&o->ch);
    ++*o->runs;
    // Whatever still looks at the callout after the handler's return meets garbage instead of
    // plausible old values.
    memset(static_cast<void *>(o), 0xdf, sizeof(*o));
    kmem_intr_free(o, sizeof(*o));
}

KTEST(handler_may_free_its_own_callout)
{
    unsigned runs = 0;

    for (int i = 0; i < 20; i++) {
        auto o = kmem_new<own>();
        o->runs = &runs;
        callout_init(&o->ch, CALLOUT_MPSAFE);
        callout_reset(&o->ch, i % 4, free_own_record, o);
    }
    kpause("test", false, 6, nullptr);
    KCHECK_EQ(runs, 20);
}

/* Gives its memory back and goes on; somebody else makes a callout of it meanwhile. */
static void outlive_own_record(void *argument)
{
    auto s = static_cast<slow *>(argument);

    callout_destroy(&s->ch);
    s->started++;
    mutex_guard guard(s->lock);
    s->finished++;
}

KTEST(memory_of_a_destroyed_callout_is_free_at_once)
{
    slow s = {};
    mutex_held_elsewhere held(s.lock);

    callout_init(&s.ch, CALLOUT_MPSAFE);
    callout_reset(&s.ch, 1, outlive_own_record, &s);
    pass_ticks(2);
    KCHECK_EQ(s.started, 1);
    callout_init(&s.ch, CALLOUT_MPSAFE);
    // The old handler still waits for the lock, but belongs to no callout any more. Taken for the
    // new one's, it would make this halt wait for a lock that is released further down.
    KCHECK(!callout_halt(&s.ch, nullptr));
    callout_destroy(&s.ch);
    KCHECK_EQ(s.finished, 0);
    held.release();
    KCHECK(wait_until([&] { return s.finished == 1; }));
}

static constinit kmutex shared = {}; /* makes handlers sleep now and then */

struct worker {
    callout ch;
    bool halted;
    unsigned runs;
};

static void check_alive(void *argument)
{
    auto w = static_cast<worker *>(argument);

    KCHECK(!w->halted);
    w->runs++;
    mutex_guard guard(shared);
    // Checked again after the lock, where the handler may have slept: a halt that did not wait
    // would have let the flag be set meanwhile.
    KCHECK(!w->halted);
    if (ktest_random() % 2)
        callout_schedule(&w->ch, int(ktest_random() % 2));
}

static void schedule_and_halt(void *argument)
{
    auto w = static_cast<worker *>(argument);

    callout_init(&w->ch, CALLOUT_MPSAFE);
    callout_setfunc(&w->ch, check_alive, w);
    for (int i = 0; i < 30; i++) {
        w->halted = false;
        callout_schedule(&w->ch, int(ktest_random() % 3));
        if (ktest_random() % 2) {
            // A handler that comes due now blocks on the lock, so the halt may meet it running.
            // The guard ends before the halt, which would otherwise wait for a handler that waits
            // for this thread.
            mutex_guard guard(shared);
            pass_ticks(1 + ktest_random() % 2);
        } else {
            kpause("test", false, 1, nullptr);
        }
        callout_halt(&w->ch, nullptr);
        w->halted = true;
    }
    callout_destroy(&w->ch);
    kthread_exit(0);
}

KTEST(no_handler_runs_once_its_callout_is_halted)
{
    worker workers[5] = {};
    {
        test_threads threads;
        for (worker &w : workers)
            threads.start(schedule_and_halt, &w);
    }
    for (const worker &w : workers)
        KCHECK(w.runs > 0);
}
