/*
 * Both limiters compare the uptime, which no setting of the time of day can move, with a moment
 * that the caller keeps.
 */
#include "kern/time/timer/ratecheck.h"

#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include <climits>

int ratecheck(timeval *last, const timeval *minimum_interval)
{
    timeval now;
    getmicrouptime(&now);
    if (!is_zero(*last) && now - *last < *minimum_interval)
        return 0;
    *last = now;
    return 1;
}

int ppsratecheck(timeval *last, int *count, int limit)
{
    timeval now;
    getmicrouptime(&now);
    if (is_zero(*last) || (now - *last).tv_sec >= 1) {
        *last = now;
        *count = 0;
    }
    const bool allowed = limit < 0 || *count < limit;
    // Stops at INT_MAX, for wrapping would let events through again.
    if (*count < INT_MAX)
        ++*count;
    return allowed;
}
