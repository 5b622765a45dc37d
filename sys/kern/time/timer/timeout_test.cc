/*
 * Tests the time limits, the waiters for a time of day and the rate limits. Arithmetic is checked
 * with tables of edge cases; the rest sleeps with kpause() or spins, and compares clocks before
 * and after. The numbers expected assume 100 ticks a second, so `tick` is 10000 microseconds.
 * Where real time passes, most checks accept a range, as a sleep begins somewhere within a tick.
 */
#include "abi/clock.h"
#include "abi/errno.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/timer/nanosleep.h"
#include "kern/time/timer/ratecheck.h"
#include "kern/time/timer/timeout.h"
#include "machine/machdep.h"
#include <climits>
#include <initializer_list>

KTEST(times_become_ticks_that_are_never_too_short)
{
    // {0, 10000} is one whole tick and the one that runs, thus 2. From 2148 seconds on, tvtohz()
    // computes in another way, and the two must meet: {2147, 999999} and {2148, 0} both give
    // 214801.
    static constexpr struct {
        timeval tv;
        int ticks;
    } cases[] = {
        {{0, 0}, 0},
        {{-1, 999999}, 0},
        {{0, 1}, 2},
        {{0, 10000}, 2},
        {{0, 10001}, 3},
        {{1, 0}, 101},
        {{2147, 483647}, 214750},
        {{2147, 999999}, 214801},
        {{2148, 0}, 214801},
        {{3000, 0}, 300001},
        {{21474836, 0}, 2147483601},
        {{21474836, 460000}, INT_MAX},
        {{21474836, 999999}, INT_MAX},
        {{21474837, 0}, INT_MAX},
        {{INT64_MAX, 0}, INT_MAX},
    };
    for (const auto &c : cases)
        KCHECK_EQ(tvtohz(&c.tv), c.ticks);

    timespec soon;
    getnanouptime(&soon);
    soon = soon + timespec{1, 0};
    KCHECK_EQ(tshztoup(&soon), 101);
    getnanotime(&soon);
    soon = soon - timespec{1, 0};
    KCHECK_EQ(tshzto(&soon), 0);
}

KTEST(times_from_outside_are_checked)
{
    // `nsec` is what the argument holds afterwards: {0, 1} is raised to a tick, and refused times
    // stay as they were.
    static constexpr struct {
        timespec ts;
        int error;
        std::int32_t nsec;
    } cases[] = {
        {{0, 0}, 0, 0},
        {{0, 1}, 0, 10000000},
        {{0, 10000001}, 0, 10000001},
        {{1, 1}, 0, 1},
        {{-1, 0}, ETIMEDOUT, 0},
        {{-1, 1000000000}, EINVAL, 1000000000},
        {{0, -1}, EINVAL, -1},
        {{INT64_MAX, 999999999}, 0, 999999999},
    };
    for (const auto &c : cases) {
        timespec ts = c.ts;
        KCHECK_EQ(itimespecfix(&ts), c.error);
        KCHECK_EQ(ts.tv_nsec, c.nsec);
        KCHECK_EQ(ts.tv_sec, c.ts.tv_sec);
    }
}

KTEST(sums_and_differences_that_do_not_fit_are_known)
{
    // The first case carries into a second for which there is no room; with INT64_MAX - 1 the same
    // nanoseconds fit.
    static constexpr struct {
        timespec a, b;
        bool sum, difference;
    } cases[] = {
        {{INT64_MAX, 999999999}, {0, 1}, false, true},
        {{INT64_MAX, 0}, {0, 999999999}, true, true},
        {{INT64_MAX, 0}, {-1, 0}, true, false},
        {{INT64_MAX - 1, 999999999}, {0, 1}, true, true},
        {{INT64_MIN, 0}, {0, 1}, true, false},
        {{INT64_MIN, 0}, {-1, 0}, false, true},
        {{INT64_MIN, 5}, {1, 0}, true, false},
        {{0, 0}, {INT64_MIN, 0}, true, false},
        {{-1, 0}, {INT64_MIN, 0}, false, true},
    };
    for (const auto &c : cases) {
        KCHECK_EQ(timespecaddok(&c.a, &c.b), c.sum);
        KCHECK_EQ(timespecsubok(&c.a, &c.b), c.difference);
    }
}

KTEST(time_left_shrinks_by_what_was_slept)
{
    timespec limit = {0, 100000000}, start;

    KCHECK_EQ(inittimeleft(&limit, &start), 0);
    kpause("test", false, 4, nullptr);
    int left = gettimeleft(&limit, &start);
    // Four ticks of 10 ms leave about 60 ms, which make 7 ticks. One tick more or less of sleep
    // gives 6 or 8.
    KCHECK(left >= 6 && left <= 8);
    kpause("test", false, left, nullptr);
    KCHECK_EQ(gettimeleft(&limit, &start), 0);
    KCHECK(is_zero(limit));
}

/* Whoever begins to wait late in a tick is woken at each one, and looks whether the time is up. */
KTEST(a_wait_that_is_interrupted_lasts_as_long)
{
    for (const int length : {10, 25, 30}) {
        const timespec wanted = {0, length * 1000000};
        timespec limit = wanted, start, begin, end;

        kpause("test", false, 1, nullptr);
        // The pause ends just after a tick, and this goes 8 ms into it. The start that
        // inittimeleft() notes is then about 8 ms too early, and a wait measured from it alone
        // would end too soon.
        delay(8000);
        nanouptime(&begin);
        KCHECK_EQ(inittimeleft(&limit, &start), 0);
        while (gettimeleft(&limit, &start) > 0)
            kpause("test", false, 1, nullptr);
        nanouptime(&end);
        KCHECK(wanted <= end - begin);
        // The price of not ending early is bounded: a wait of 10 ms is over before 30.
        KCHECK(end - begin < (wanted + timespec{0, 2 * tick * 1000}));
    }
    timespec none = {}, start;
    KCHECK_EQ(inittimeleft(&none, &start), 0);
    KCHECK_EQ(gettimeleft(&none, &start), 0);
}

KTEST(time_limits_on_a_clock)
{
    timespec now, limit;
    int ticks;

    KCHECK_EQ(clock_gettime1(CLOCK_MONOTONIC, &now), 0);
    limit = now + timespec{2, 0};
    KCHECK_EQ(ts2timo(CLOCK_MONOTONIC, TIMER_ABSTIME, &limit, &ticks, nullptr), 0);
    // Slightly less than 2 s remain when ts2timo() reads the clock, which round up to 200 ticks
    // and one. 200 is right if a tick went by in between.
    KCHECK(ticks == 200 || ticks == 201);
    limit = now;
    KCHECK_EQ(ts2timo(CLOCK_MONOTONIC, TIMER_ABSTIME, &limit, &ticks, nullptr), ETIMEDOUT);
    // Less the uptime, this no longer fits the seconds, so timespecsubok() refuses it before the
    // subtraction.
    limit = {INT64_MIN, 0};
    KCHECK_EQ(ts2timo(CLOCK_MONOTONIC, TIMER_ABSTIME, &limit, &ticks, nullptr), EINVAL);
    limit = {};
    KCHECK_EQ(ts2timo(CLOCK_REALTIME, 0, &limit, &ticks, nullptr), ETIMEDOUT);
    limit = {1, 0};
    // An absolute limit makes ts2timo() read the clock, and so the error for an unknown one comes
    // through.
    KCHECK_EQ(ts2timo(7, TIMER_ABSTIME, &limit, &ticks, nullptr), EINVAL);
    KCHECK_EQ(clock_gettime1(CLOCK_PROCESS_CPUTIME_BIT | 12345, &now), ESRCH);
    KCHECK_EQ(clock_gettime1(CLOCK_THREAD_CPUTIME_BIT | 12345, &now), ESRCH);
}

KTEST(cpu_clock_counts_work_and_not_sleep)
{
    timespec before, after;

    // Without a thread id beside the bit, the clock is that of the current thread.
    clock_gettime1(CLOCK_THREAD_CPUTIME_BIT, &before);
    kpause("test", false, 150, nullptr);
    clock_gettime1(CLOCK_THREAD_CPUTIME_BIT, &after);
    KCHECK(after - before < (timespec{0, 10000000}));

    const unsigned start = getticks();
    while (getticks() - start < 150)
        ;
    clock_gettime1(CLOCK_THREAD_CPUTIME_BIT, &before);
    // `before` was read again after the loop and is now the later of the two. 150 ticks of
    // spinning are 1.5 s, give or take 20 ms.
    const timespec worked = before - after;
    KCHECK((timespec{1, 480000000}) < worked && worked < (timespec{1, 520000000}));
}

static unsigned sleep_long()
{
    const unsigned start = getticks();
    kpause("test", false, 20, nullptr);
    return getticks() - start;
}

/* Between the look at the clock and the sleep for which it is computed. */
KTEST(a_clock_that_is_set_ends_the_sleep_that_is_to_begin)
{
    {
        const time_of_day_limit limit(true);
        day_waiters_clock_is_set();
        // The clock was set before the sleep began, and yet the callout at the next tick has to
        // end it.
        KCHECK(sleep_long() <= 2);
        // One setting ends one sleep: the next lasts its full 20 ticks.
        KCHECK(sleep_long() >= 20);
        // Set just before the scope ends, so the destructor must call off the pending callout, or
        // the sleep below would be cut short.
        day_waiters_clock_is_set();
    }
    KCHECK(sleep_long() >= 20);
}

KTEST(rates_are_limited)
{
    static constexpr timeval interval = {0, 50000};
    timeval last = {};

    KCHECK_EQ(ratecheck(&last, &interval), 1);
    KCHECK_EQ(ratecheck(&last, &interval), 0);
    // Six ticks are about 60 ms, more than the interval of 50.
    kpause("test", false, 6, nullptr);
    KCHECK_EQ(ratecheck(&last, &interval), 1);

    for (int limit : (int[]){-1, 0, 5}) {
        int count = 0, allowed = 0;
        last = {};
        for (int i = 0; i < 8; i++)
            allowed += ppsratecheck(&last, &count, limit);
        KCHECK_EQ(allowed, limit < 0 ? 8 : limit);
        kpause("test", false, 101, nullptr);
        // After more than a second the count starts again, so one event passes unless the limit is
        // 0.
        KCHECK_EQ(ppsratecheck(&last, &count, limit), limit != 0);
    }
}
