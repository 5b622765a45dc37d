/*
 * Checks which times are accepted, how an adjustment is stored and told, and that sleepers keep to
 * the clock they asked for. The tests set the real clock of the running system, so those that do
 * so turn it back at the end. The kernel functions are called directly, with `check_kauth` false
 * where they take it.
 */
#include "abi/clock.h"
#include "abi/errno.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/time/clock/ntp.h"
#include "kern/time/clock/settime.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/syscalls.h"
#include "kern/time/timer/nanosleep.h"
#include <initializer_list>

KTEST(only_a_time_that_exists_is_set)
{
    static constexpr struct {
        clockid_t clock;
        timespec time;
        int error;
    } cases[] = {
        {CLOCK_MONOTONIC, {5, 0}, EINVAL},
        {CLOCK_REALTIME, {-1, 0}, EINVAL},
        {CLOCK_REALTIME, {5, 1000000000}, EINVAL},
        {CLOCK_REALTIME, {5, -1}, EINVAL},
        {CLOCK_REALTIME, {LATEST_TIME + 1, 0}, EINVAL},
        {CLOCK_REALTIME, {LATEST_TIME, 0}, 0},
        {CLOCK_REALTIME, {0, 0}, 0},
    };
    timespec before, now;

    nanotime(&before);
    // The accepted cases really move the clock, as far as the latest second and back to 0;
    // `before` restores it afterwards.
    for (auto &c : cases) {
        KCHECK_EQ(clock_settime1(nullptr, c.clock, &c.time, false), c.error);
        nanotime(&now);
        if (c.error == 0)
            KCHECK_EQ(now.tv_sec, c.time.tv_sec);
    }
    // A million microseconds is the first value too many.
    const timeval too_much = {5, 1000000};
    KCHECK_EQ(settimeofday1(&too_much, false, nullptr, curlwp, false), EINVAL);
    KCHECK_EQ(clock_settime1(nullptr, CLOCK_REALTIME, &before, false), 0);
}

KTEST(adjustments_are_kept_in_microseconds)
{
    // `kept` is the stored amount, `told` what is read back. 10^13 s would be 10^19 µs, more than
    // 64 bits hold, and so stays at the limit. The last case leaves nothing to adjust for other
    // tests.
    static constexpr struct {
        timeval delta;
        std::int64_t kept;
        timeval told;
    } cases[] = {
        {{-1, -500000}, -1500000, {-2, 500000}},
        {{1, 2000000}, 1999999, {1, 999999}},
        {{10000000000000, 0}, INT64_MAX, {9223372036854, 775807}},
        {{-10000000000000, 0}, INT64_MIN, {-9223372036855, 224192}},
        {{0, 0}, 0, {0, 0}},
    };
    timeval told;

    for (auto &c : cases) {
        adjtime1(&c.delta, nullptr, nullptr);
        KCHECK_EQ(time_adjtime, c.kept);
        adjtime1(nullptr, &told, nullptr);
        KCHECK_EQ(told.tv_sec, c.told.tv_sec);
        KCHECK_EQ(told.tv_usec, c.told.tv_usec);
    }
}

KTEST(a_sleep_lasts_as_long_as_asked)
{
    static constexpr struct {
        int flags;
        timespec time;
        int error;
    } cases[] = {
        {0, {0, 0}, 0},
        {0, {0, 1}, 0},
        {0, {0, 25000000}, 0},
        {0, {0, 1000000000}, EINVAL},
        {TIMER_ABSTIME, {0, 5}, 0}, /* long ago */
    };

    for (auto &c : cases) {
        // The odd {7, 7} shows whether the remaining time is really written: after a full sleep it
        // must be zero.
        timespec start, end, wanted = c.time, rest = {7, 7};

        nanouptime(&start);
        KCHECK_EQ(nanosleep1(curlwp, CLOCK_MONOTONIC, c.flags, &wanted, &rest), c.error);
        nanouptime(&end);
        if (c.error)
            continue;
        KCHECK(is_zero(rest));
        const timespec slept = end - start;
        // An absolute time is no length, so there is no least duration to compare it with.
        if ((c.flags & TIMER_ABSTIME) == 0)
            KCHECK(c.time <= slept);
        // Up to three ticks late is allowed; `tick` is in microseconds, hence the 1000.
        KCHECK(slept < (timespec{0, 3 * tick * 1000} + c.time));
    }
}

/* Who sleeps until a time of day wakes when the clock is set past it, and not before. */
KTEST(a_sleeper_hears_that_the_clock_is_set)
{
    // Static, because the thread's function captures nothing; volatile, because another thread
    // writes it. -1 means still asleep.
    static volatile int error;
    timespec now;

    error = -1;
    nanotime(&now);
    // A thousand seconds ahead to begin with, so that the step back by 500 stays above the old
    // time.
    now.tv_sec += 1000;
    KCHECK_EQ(clock_settime1(nullptr, CLOCK_REALTIME, &now, false), 0);
    test_threads threads;
    threads.start(
        [](void *) {
            timespec when;
            nanotime(&when);
            when.tv_sec += 1000;
            error = nanosleep1(curlwp, CLOCK_REALTIME, TIMER_ABSTIME, &when, nullptr);
            kthread_exit(0);
        },
        nullptr);
    // The sleeper waits for 1000 s after its start. The steps bring the clock to -500, +500 and
    // +1100 from there, so just the last one may wake it.
    for (const time_t step : {-500, 1000, 600}) {
        // Three ticks let the sleeper get to sleep, or show that a step woke it too early.
        kpause("test", false, 3, nullptr);
        KCHECK_EQ(error, -1);
        nanotime(&now);
        now.tv_sec += step;
        KCHECK_EQ(clock_settime1(nullptr, CLOCK_REALTIME, &now, false), 0);
    }
    KCHECK(wait_until([] { return error == 0; }));
    // Takes back the sum of all steps: 1000 - 500 + 1000 + 600.
    now.tv_sec -= 2100;
    KCHECK_EQ(clock_settime1(nullptr, CLOCK_REALTIME, &now, false), 0);
}
