#include "kern/time/timer/nanosleep.h"
#include "abi/clock.h"
#include "abi/errno.h"
#include "kern/sched/switch.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/timer/timeout.h"

static timespec remaining(int flags, const timespec &wanted, const timespec &start,
                          const timespec &now)
{
    const timespec none = {};

    if (flags & TIMER_ABSTIME)
        return now < wanted ? wanted - now : none;
    const timespec elapsed = start < now ? now - start : none;
    return elapsed < wanted ? wanted - elapsed : none;
}

constinit const char time_of_day_sleepers = 0;

int nanosleep1(lwp *, clockid_t clock, int flags, timespec *wanted, timespec *rest)
{
    const timespec asked = *wanted;
    timespec start, now;
    int ticks;

    const bool time_of_day = clock == CLOCK_REALTIME && (flags & TIMER_ABSTIME);
    if ((flags & TIMER_ABSTIME) == 0 && wanted->tv_sec < 0)
        return EINVAL;
    int error = ts2timo(clock, flags, wanted, &ticks, &start);
    if (error) {
        if (error != ETIMEDOUT)
            return error;
        if (rest)
            *rest = {};
        return 0;
    }

    for (;;) {
        if (ticks <= 0)
            ticks = 1;
        error = time_of_day ? tsleep(&time_of_day_sleepers, PCATCH, "nanoslp", ticks)
                            : kpause("nanoslp", true, ticks, nullptr);
        if (error == EWOULDBLOCK)
            error = 0;
        if (error && !rest)
            break;

        /* The clock may have been set, or run slower than the ticks. */
        if (int clock_error = clock_gettime1(clock, &now))
            return clock_error;
        const timespec left = remaining(flags, asked, start, now);
        if (rest)
            *rest = left;
        if (error)
            break;
        ticks = tstohz(&left);
        if (ticks <= 0)
            break;
    }
    return error == ERESTART ? EINTR : error;
}
