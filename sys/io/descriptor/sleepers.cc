/*
 * Turns a time of day into ticks and sleeps for that long by way of `sleep`.
 */
#include "io/descriptor/sleepers.h"
#include "abi/clock.h"
#include "kern/time/timer/nanosleep.h"
#include "kern/time/timer/timeout.h"

int file_sleepers::sleep_until(kcondvar *cv, kmutex *lock, const timespec *time_of_day)
{
    const time_of_day_limit limit(time_of_day);
    int ticks = 0;

    if (time_of_day) {
        timespec left = *time_of_day;
        if (int error = ts2timo(CLOCK_REALTIME, TIMER_ABSTIME, &left, &ticks, nullptr))
            return error;
    }
    const int error = sleep(cv, lock, ticks);
    // The caller looks again, and once the time has come `ts2timo` tells ETIMEDOUT.
    return error == EWOULDBLOCK ? 0 : error;
}
