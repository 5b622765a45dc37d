/*
 * Turns time limits into clock ticks, and works out what remains of a limit after a sleep. The
 * conversions all end in tvtohz(). A loop of sleeps calls inittimeleft() once and gettimeleft()
 * before each sleep, and the limit and start that it passes carry the state between calls.
 * ts2timo() and clock_timeleft() do the like for a limit on a chosen clock.
 */
#include "kern/time/timer/timeout.h"

#include "abi/clock.h"
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include <climits>

int tvtohz(const timeval *tv)
{
    const auto usec = std::uint32_t(tv->tv_usec);

    KASSERT_TEXT(usec < 1000000, "usec >= 0 && usec < 1000000");
    if (tv->tv_sec < 0 || is_zero(*tv))
        return 0;
    if (tv->tv_sec > INT_MAX / hz)
        return INT_MAX;

    /* Nearly all fit 32 bits, which are much faster to divide. */
    const auto sec = std::uint32_t(tv->tv_sec);
    std::uint32_t ticks;
    // Up to 2147 seconds the sum in microseconds stays below 2^32. With a tick of 10000, {0,
    // 10001} gives (10001 + 9999) / 10000 + 1 = 3.
    if (sec <= INT_MAX / 1000000)
        ticks = (sec * 1000000 + usec + tick - 1) / tick + 1;
    else
        ticks = sec * hz + (usec + tick - 1) / tick + 1;
    // At 100 Hz, {21474836, 999999} comes to 2147483701, which the unsigned type still holds, and
    // is cut here.
    return ticks <= INT_MAX ? ticks : INT_MAX;
}

int tstohz(const timespec *ts)
{
    const timeval tv = timespec2timeval(*ts);
    return tvtohz(&tv);
}

int tvhzto(const timeval *when)
{
    timeval now;
    getmicrotime(&now);
    // A moment that has passed gives a negative difference, which tvtohz() makes 0.
    now = *when - now;
    return tvtohz(&now);
}

int tshzto(const timespec *when)
{
    timespec now;
    getnanotime(&now);
    now = *when - now;
    return tstohz(&now);
}

int tshztoup(const timespec *when)
{
    timespec now;
    getnanouptime(&now);
    now = *when - now;
    return tstohz(&now);
}

int itimespecfix(timespec *ts)
{
    if (std::uint32_t(ts->tv_nsec) >= NS_PER_SECOND)
        return EINVAL;
    if (ts->tv_sec < 0)
        return ETIMEDOUT;
    // Zero is not raised, since callers such as ts2timo() and dosetitimer() treat it as a case of
    // its own.
    if (ts->tv_sec == 0 && ts->tv_nsec != 0 && ts->tv_nsec < tick * 1000)
        ts->tv_nsec = tick * 1000;
    return 0;
}

int itimerfix(timeval *tv)
{
    if (std::uint32_t(tv->tv_usec) >= 1000000)
        return EINVAL;
    if (tv->tv_sec < 0)
        return ETIMEDOUT;
    if (tv->tv_sec == 0 && tv->tv_usec != 0 && tv->tv_usec < tick)
        tv->tv_usec = tick;
    return 0;
}

int inittimeleft(timespec *limit, timespec *start)
{
    if (itimespecfix(limit))
        return -1;
    getnanouptime(start);
    return 0;
}

int gettimeleft(timespec *limit, timespec *start)
{
    timespec now;

    KASSERT_TEXT(limit->tv_sec >= 0, "ts->tv_sec >= 0");
    getnanouptime(&now);
    KASSERT_TEXT(*start <= now, "timespeccmp(sleepts, &now, <=)");
    const timespec slept = now - *start;
    if (*limit < slept + timespec{0, 1000}) { /* less is no tick for tstohz() */
        /* The wait began somewhere within a tick, and may need all of the last one. */
        nanouptime(&now);
        // The start may have been read up to a tick late: 25 ms from 100 on, with ticks of 10, end
        // at 135. Until then limit and start stay unchanged, so the next call measures from the
        // same point.
        if (!is_zero(*limit) && now < *start + *limit + timespec{0, tick * 1000})
            return 1;
        *limit = {};
        return 0;
    }
    *start = now;
    *limit = *limit - slept;
    return tstohz(limit);
}

void clock_timeleft(clockid_t clock, timespec *limit, timespec *start)
{
    timespec now = *start;

    clock_gettime1(clock, &now);
    *limit = *limit - (now - *start);
    *start = now;
}

int ts2timo(clockid_t clock, int flags, timespec *limit, int *ticks, timespec *start)
{
    // Must come before timespecsubok(), which asserts this range: a bad value from a program has
    // to be an error, not a failed assertion.
    if (std::uint32_t(limit->tv_nsec) >= NS_PER_SECOND)
        return EINVAL;

    /* While it sleeps, the clock that counts a thread's work stands still. */
    const unsigned whose = clock & ~CLOCK_THREAD_CPUTIME_BIT;
    if ((clock & CLOCK_THREAD_CPUTIME_BIT) && (whose == 0 || whose == unsigned(curlwp->l_lid)))
        return EINVAL;

    const bool absolute = flags & TIMER_ABSTIME;
    if (absolute || start) {
        timespec now;
        if (int error = clock_gettime1(clock, &now))
            return error;
        if (start)
            *start = now;
        if (absolute) {
            if (!timespecsubok(limit, &now))
                return EINVAL;
            *limit = *limit - now;
        }
    }
    if (int error = itimespecfix(limit))
        return error;
    // itimespecfix() lets zero pass, but it would make 0 ticks, and callers are promised a
    // positive number.
    if (is_zero(*limit))
        return ETIMEDOUT;
    *ticks = tstohz(limit);
    KASSERT_TEXT(*ticks > 0, "*timo > 0");
    return 0;
}

static void check_fractions(const timespec *tsp, const timespec *usp)
{
    KASSERT(tsp->tv_nsec >= 0);
    KASSERT(usp->tv_nsec >= 0);
    KASSERT_TEXT(tsp->tv_nsec < NS_PER_SECOND, "tsp->tv_nsec < 1000000000L");
    KASSERT_TEXT(usp->tv_nsec < NS_PER_SECOND, "usp->tv_nsec < 1000000000L");
}

/* With the carry in between, a sum that fits in the end must not be refused. */
bool timespecaddok(const timespec *tsp, const timespec *usp)
{
    check_fractions(tsp, usp);
    const int carry = tsp->tv_nsec + usp->tv_nsec >= NS_PER_SECOND;
    const time_t a = tsp->tv_sec, b = usp->tv_sec;
    // The sum is never formed, so the test cannot overflow itself. INT64_MAX seconds plus 0 fit
    // without a carry; with one, the right side is -1 and they do not.
    return a >= 0 ? b <= INT64_MAX - a - carry : b >= 0 || a >= INT64_MIN - b;
}

bool timespecsubok(const timespec *tsp, const timespec *usp)
{
    check_fractions(tsp, usp);
    const int borrow = tsp->tv_nsec < usp->tv_nsec;
    const time_t a = tsp->tv_sec, b = usp->tv_sec;
    // {INT64_MIN, 0} less {0, 1} borrows a second, so `a` would have to be at least INT64_MIN + 1.
    return b >= 0 ? a >= INT64_MIN + b + borrow : a < 0 || a <= INT64_MAX + b;
}
