/*
 * Runs condition variables with real threads and checks who wakes, with what result and after how
 * long. The first test passes numbers through a small buffer, where a lost wake-up would leave
 * threads waiting for ever. The next ones use sleep_once(), whose threads write their names to a
 * shared trail as they wake, so that the trail shows the order. The last two check time limits and
 * the conversion to ticks. Tests that need a thread asleep wait for it with wait_until_asleep_on()
 * before they go on.
 */
#include "abi/errno.h"
#include "kern/sched/preempt.h"
#include "kern/sched/switch.h"
#include "kern/sync/condvar.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/bintime.h"
#include "kern/time/clock/ticks.h"

/* A small buffer between producers and consumers: a lost wake-up stops them all. */
struct exchange {
    kmutex lock;
    kcondvar filled;
    kcondvar emptied;
    unsigned items[3];
    unsigned count;
    unsigned taken;
    unsigned sum;
};

static constexpr unsigned ITEMS = 120; /* of each producer */

static void produce(void *argument)
{
    auto ex = static_cast<exchange *>(argument);

    for (unsigned i = 1; i <= ITEMS; i++) {
        mutex_guard guard(ex->lock);
        while (ex->count == 3)
            cv_wait(&ex->emptied, &ex->lock);
        ex->items[ex->count++] = i;
        cv_signal(&ex->filled);
        // The guard still holds the mutex here, so a yield makes the others run into a locked
        // mutex.
        if (ktest_random() % 5 == 0)
            yield();
    }
    kthread_exit(0);
}

static void consume(void *argument)
{
    auto ex = static_cast<exchange *>(argument);

    for (unsigned i = 0; i < ITEMS; i++) {
        mutex_guard guard(ex->lock);
        while (ex->count == 0) {
            /* Waits that time out, or that signals could end, must not swallow a wake-up. */
            switch (ktest_random() % 3) {
            // The result is ignored in all three cases: the loop tests the count again, whatever
            // ended the sleep.
            case 0:
                cv_wait(&ex->filled, &ex->lock);
                break;
            case 1:
                cv_timedwait(&ex->filled, &ex->lock, 1);
                break;
            case 2:
                cv_timedwait_sig(&ex->filled, &ex->lock, 2);
                break;
            }
        }
        ex->sum += ex->items[--ex->count];
        ex->taken++;
        cv_signal(&ex->emptied);
        if (ktest_random() % 5 == 0)
            yield();
    }
    kthread_exit(0);
}

KTEST(no_wake_up_is_lost_between_producers_and_consumers)
{
    static exchange ex;
    ex = {};
    cv_init(&ex.filled, "filled");
    cv_init(&ex.emptied, "emptied");

    test_threads threads;
    // Four of each kind, so that items put in and taken out match and every thread can finish. The
    // uneven priorities vary who runs first.
    for (int i = 0; i < 4; i++) {
        threads.start(consume, &ex, PRI_KTHREAD + i % 2);
        threads.start(produce, &ex, PRI_KTHREAD + i % 3);
    }
    threads.join();
    // 480 items are taken in all. Each producer adds 1 to 120, which is 7260, so the sum is 29040;
    // an item lost or taken twice would change it.
    KCHECK_EQ(ex.taken, 4 * ITEMS);
    KCHECK_EQ(ex.sum, 4 * ITEMS * (ITEMS + 1) / 2);
    // Destroying asserts that no waiter is left, which holds only after the join.
    cv_destroy(&ex.filled);
    cv_destroy(&ex.emptied);
    KCHECK(!cv_is_valid(&ex.filled));
}

struct sleeper {
    kmutex *lock;
    kcondvar *cv;
    bool interruptible;
    char name;
    // Points to the test's own cursor, which all its sleepers move on; they do so with the mutex
    // held.
    char **trail;
    int error;
};

static void sleep_once(void *argument)
{
    auto s = static_cast<sleeper *>(argument);

    mutex_enter(s->lock);
    if (s->interruptible)
        s->error = cv_wait_sig(s->cv, s->lock);
    else
        cv_wait(s->cv, s->lock);
    *(*s->trail)++ = s->name;
    mutex_exit(s->lock);
    kthread_exit(0);
}

KTEST(signal_wakes_the_most_urgent_and_earliest_waiter)
{
    kmutex lock = {};
    kcondvar cv;
    cv_init(&cv, "test");
    char trail[6] = {};
    char *end = trail;
    sleeper sleepers[5];
    static constexpr int priorities[] = {100, 100, 110, 100, 110};

    test_threads threads;
    for (int i = 0; i < 5; i++) {
        sleepers[i] = {&lock, &cv, false, char('a' + i), &end, 0};
        // Each thread must be on the queue before the next one starts, or the order among equal
        // priorities would be left to chance.
        KREQUIRE(wait_until_asleep_on(threads.start(sleep_once, &sleepers[i], priorities[i]), &cv));
    }
    for (int i = 1; i <= 5; i++) {
        mutex_enter(&lock);
        cv_signal(&cv);
        mutex_exit(&lock);
        KREQUIRE(wait_until([&] { return end - trail >= i; }));
        // One signal must wake one thread, not more.
        KCHECK_EQ(end - trail, i);
    }
    threads.join();
    // The two with priority 110, c and e, come first; a, b and d with 100 follow in the order in
    // which they went to sleep.
    for (int i = 0; i < 5; i++)
        KCHECK_EQ(trail[i], "ceabd"[i]);
    KCHECK(!cv_has_waiters(&cv));
}

/* The only one who is woken uses the wake-up, also when something would end its sleep by then. */
KTEST(signal_is_not_lost_by_an_interruption)
{
    kmutex lock = {};
    kcondvar cv;
    cv_init(&cv, "test");
    char trail[4] = {};
    char *end = trail;
    sleeper sleepers[3];

    test_threads threads;
    lwp *lwps[3];
    for (int i = 0; i < 3; i++) {
        // The first two can be interrupted, the third cannot.
        sleepers[i] = {&lock, &cv, i < 2, char('a' + i), &end, 0};
        lwps[i] = threads.start(sleep_once, &sleepers[i]);
        KREQUIRE(wait_until_asleep_on(lwps[i], &cv));
    }
    {
        // Keeps the woken thread from taking this CPU before the flag is set. The cancellation has
        // to arrive between the wake-up and the thread's return from its sleep.
        const kpreempt_guard no_preemption;
        cv_signal(&cv);
        lwp_lock(lwps[0]);
        lwps[0]->l_flag |= LW_CANCELLED;
        lwp_unlock(lwps[0]);
    }
    KREQUIRE(wait_until([&] { return end > trail; }));
    // No error, because cv_wake() calls sleepq_uncatch() on a single waiter before it takes it off
    // the queue.
    KCHECK_EQ(sleepers[0].error, 0);
    KCHECK(is_asleep_on(lwps[1], &cv) && is_asleep_on(lwps[2], &cv));
    cv_broadcast(&cv);
    threads.join();
}

KTEST(cancelled_thread_leaves_its_wait)
{
    kmutex lock = {};
    kcondvar cv;
    cv_init(&cv, "test");
    char trail[2] = {};
    char *end = trail;
    sleeper victim = {&lock, &cv, true, 'a', &end, 0};

    test_threads threads;
    lwp *l = threads.start(sleep_once, &victim);
    KREQUIRE(wait_until_asleep_on(l, &cv));
    lwp_lock(l);
    // Shows that the sleep can be interrupted, which the cancellation relies on.
    KCHECK(l->l_flag & LW_SINTR);
    l->l_flag |= LW_CANCELLED;
    lwp_unsleep(l, true);
    threads.join();
    KCHECK_EQ(victim.error, EINTR);

    /* Asked before it sleeps, it does not sleep at all, and the request is used up. */
    mutex_guard guard(lock);
    lwp_lock(curlwp);
    curlwp->l_flag |= LW_CANCELLED;
    lwp_unlock(curlwp);
    unsigned before = getticks();
    KCHECK_EQ(cv_timedwait_sig(&cv, &lock, 50), EINTR);
    // An early return tells a cancellation from a sleep that ran through its 50 ticks.
    KCHECK(getticks() - before < 50);
    KCHECK_EQ(curlwp->l_flag & LW_CANCELLED, 0);
    // A wait that ends in an error still returns with the mutex held.
    KCHECK(mutex_owned(&lock));
}

KTEST(time_limit_is_kept_over_several_waits)
{
    kmutex lock = {};
    kcondvar cv;
    cv_init(&cv, "test");
    mutex_guard guard(lock);
    const bintime epsilon = {};

    unsigned start = getticks();
    KCHECK_EQ(cv_timedwait(&cv, &lock, 5), EWOULDBLOCK);
    KCHECK(getticks() - start >= 5);

    bintime left = {};
    start = getticks();
    KCHECK_EQ(cv_timedwaitbt(&cv, &lock, &left, &epsilon), EWOULDBLOCK);
    // With no time left the call must not sleep, so the tick count stands still.
    KCHECK_EQ(getticks(), start);

    /* Less than a tick still sleeps. */
    left = {0, 1};
    KCHECK_EQ(cv_timedwaitbt(&cv, &lock, &left, &epsilon), EWOULDBLOCK);
    KCHECK(getticks() - start >= 1);
    // The one tick slept is far longer than the time given, so the rest is cut to zero and does
    // not wrap.
    KCHECK_EQ(left.sec, 0);
    KCHECK_EQ(left.frac, 0);

    /* A wake-up on the way leaves the rest. */
    static constexpr auto wake_soon = [](void *argument) {
        // Gives the testing thread time to get on the queue. A broadcast that finds nobody there
        // has no effect, and the wait would run its full ten seconds.
        kpause("test", false, 3, nullptr);
        cv_broadcast(static_cast<kcondvar *>(argument));
        kthread_exit(0);
    };
    left = {10, 0};
    test_threads threads;
    threads.start(wake_soon, &cv);
    KCHECK_EQ(cv_timedwaitbt(&cv, &lock, &left, &epsilon), 0);
    // At 100 ticks a second, a sleep of three ticks leaves 9.97 seconds.
    KCHECK_EQ(left.sec, 9);
    KCHECK(left.frac >> 60 >= 0xc); /* more than three quarters of a second */
}

KTEST(long_times_are_cut_off)
{
    // Half of the largest int, 1073741823. Divided by 100 it is 10737418 seconds or 1073741800
    // ticks, which still fits; half a second more makes 1073741850 and is cut off by the
    // fraction's test. One whole second more is already refused by the test of the seconds.
    static constexpr std::int64_t longest = 0x3fffffff;
    static constexpr std::uint64_t half = std::uint64_t{1} << 63;
    static constexpr struct {
        bintime time;
        std::int64_t ticks; /* at 100 a second */
    } cases[] = {
        {{0, 0}, 0},
        {{0, ~std::uint64_t{0} / 101}, 0},
        {{0, half}, 50},
        {{7, half}, 750},
        {{longest / 100, 0}, longest / 100 * 100},
        {{longest / 100, half}, longest},
        {{longest / 100 + 1, 0}, longest},
        {{std::int64_t{1} << 62, half}, longest},
    };
    for (auto &c : cases)
        KCHECK_EQ(bintime2timo(&c.time), c.ticks);
}
