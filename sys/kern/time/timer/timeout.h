/*
 * Time limits: from the times that programs give to clock ticks to sleep, and what is left of
 * them after a sleep that ended early.
 *
 * A number of ticks never comes out too short: the tick that already runs is not counted.
 */
#pragma once

#include "abi/clock.h"

extern "C" {
/* From now on. 0 for a time that is not positive; at most INT_MAX. */
int tvtohz(const timeval *);
int tstohz(const timespec *);

/* Until a time of day, or an uptime. */
int tvhzto(const timeval *);
int tshzto(const timespec *);
int tshztoup(const timespec *);

/* Check a time from outside; a short one is raised to a tick. EINVAL, ETIMEDOUT: negative. */
int itimerfix(timeval *);
int itimespecfix(timespec *);

/* For a loop of sleeps: -1 when the time limit is no good; then the ticks that are left. */
int inittimeleft(timespec *limit, timespec *start);
int gettimeleft(timespec *limit, timespec *start);

/*
 * A time limit on a clock (`flags`: TIMER_ABSTIME) as ticks from now on, always positive. `start`
 * may be null; it and the limit, which becomes relative, are for clock_timeleft().
 * EINVAL, ETIMEDOUT, and the errors of clock_gettime1().
 */
int ts2timo(clockid_t, int flags, timespec *limit, int *ticks, timespec *start);
void clock_timeleft(clockid_t, timespec *limit, timespec *start);

int clock_gettime1(clockid_t, timespec *now); /* EINVAL, ESRCH, EPERM */

/* By which a limit is measured: a while is a while, also when somebody sets the time of day. */
inline clockid_t clock_of_limit(clockid_t clock, int flags)
{
    return clock == CLOCK_REALTIME && !(flags & TIMER_ABSTIME) ? clockid_t{CLOCK_MONOTONIC} : clock;
}

/* Whether the seconds of the sum, of the difference fit. */
bool timespecaddok(const timespec *, const timespec *);
bool timespecsubok(const timespec *, const timespec *);
}
