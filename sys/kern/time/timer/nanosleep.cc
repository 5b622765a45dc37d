/*
 * Puts threads to sleep by a clock, though the sleep itself is counted in ticks. nanosleep1()
 * sleeps, reads the clock again and goes on until remaining() leaves nothing. For CLOCK_REALTIME
 * it also enters a day_waiter in a list under `day_lock`. When the clock is set,
 * day_waiters_clock_is_set() cuts the pending callouts on that list to one tick, so that the
 * sleepers wake and measure anew.
 */
#include "kern/time/timer/nanosleep.h"
#include "abi/clock.h"
#include "abi/errno.h"
#include "kern/sched/switch.h"
#include "kern/signal/in_sleep.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/timer/itimer.h"
#include "kern/time/timer/timeout.h"

static timespec remaining(int flags, const timespec &wanted, const timespec &start,
                          const timespec &now)
{
    const timespec none = {};

    if (flags & TIMER_ABSTIME)
        return now < wanted ? wanted - now : none;
    // A clock that now shows less than at the start counts as no time elapsed, so a relative sleep
    // has no more left than was asked.
    const timespec elapsed = start < now ? now - start : none;
    return elapsed < wanted ? wanted - elapsed : none;
}

/* A leaf, but for the locks of threads and callouts. */
static constinit kmutex day_lock = {};
static constinit list<day_waiter, &day_waiter::link> day_waiters GUARDED_BY(day_lock);

void day_waiters_init()
{
    mutex_init(&day_lock, MUTEX_DEFAULT, IPL_SCHED);
}

void day_waiter::begin(callout *c, lwp *l)
{
    mutex_spin_guard guard(day_lock);
    alarm = c;
    sleeper = l;
    day_waiters.push_front(this);
}

void day_waiter::end()
{
    // A null alarm means that the waiter is not on the list, so there is nothing to remove.
    if (!alarm)
        return;
    mutex_spin_guard guard(day_lock);
    alarm = nullptr;
    day_waiters.remove(this);
    if (sleeper && sleeper->l_flag & LW_CLOCKSET) {
        lwp_lock(sleeper);
        sleeper->l_flag &= ~LW_CLOCKSET;
        lwp_unlock(sleeper);
    }
}

void day_waiters_clock_is_set()
{
    mutex_spin_guard guard(day_lock);
    for (day_waiter &waiter : day_waiters) {
        lwp *l = waiter.sleeper;
        if (!l) {
            callout_schedule(waiter.alarm, 1);
            continue;
        }
        lwp_lock(l);
        // The thread's lock is held over the test and the flag, and end() clears the flag under
        // the same lock.
        if (callout_pending(waiter.alarm))
            callout_schedule(waiter.alarm, 1);
        else
            l->l_flag |= LW_CLOCKSET; /* it may be about to fall asleep */
        lwp_unlock(l);
    }
}

time_of_day_limit::time_of_day_limit(bool needed)
{
    if (needed)
        waiter_.begin(&curlwp->l_timeout_ch, curlwp);
}

int nanosleep1(lwp *, clockid_t clock, int flags, timespec *wanted, timespec *rest)
{
    const timespec asked = *wanted;
    timespec start, now;
    int ticks;

    clock = clock_of_limit(clock, flags);
    if ((flags & TIMER_ABSTIME) == 0 && wanted->tv_sec < 0)
        return EINVAL;
    int error = ts2timo(clock, flags, wanted, &ticks, &start);
    if (error) {
        // ETIMEDOUT says that the time has come already, which is success with nothing left.
        if (error != ETIMEDOUT)
            return error;
        if (rest)
            *rest = {};
        return 0;
    }

    const time_of_day_limit limit(clock == CLOCK_REALTIME);
    for (;;) {
        if (ticks <= 0)
            ticks = 1;
        error = stop_here(kpause("nanoslp", true, ticks, nullptr));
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
    // Restarting the call would begin a relative sleep again at its full length, so the caller
    // gets EINTR and `rest` instead.
    return error == ERESTART ? EINTR : error;
}
