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
    const timespec elapsed = start < now ? now - start : none;
    return elapsed < wanted ? wanted - elapsed : none;
}

constinit list<time_of_day_limit, &time_of_day_limit::link_> time_of_day_limit::all;

time_of_day_limit::time_of_day_limit(bool needed) : sleeper_(needed ? curlwp : nullptr)
{
    if (!needed)
        return;
    mutex_spin_guard guard(itimer_mutex);
    all.push_front(this);
}

time_of_day_limit::~time_of_day_limit()
{
    if (!sleeper_)
        return;
    mutex_spin_guard guard(itimer_mutex);
    all.remove(this);
    if (sleeper_->l_flag & LW_CLOCKSET) {
        lwp_lock(sleeper_);
        sleeper_->l_flag &= ~LW_CLOCKSET;
        lwp_unlock(sleeper_);
    }
}

void time_of_day_limit::clock_is_set()
{
    mutex_spin_guard guard(itimer_mutex);
    for (time_of_day_limit &limit : all) {
        lwp *l = limit.sleeper_;
        lwp_lock(l);
        if (callout_pending(&l->l_timeout_ch))
            callout_schedule(&l->l_timeout_ch, 1);
        else
            l->l_flag |= LW_CLOCKSET; /* it may be about to fall asleep */
        lwp_unlock(l);
    }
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
    return error == ERESTART ? EINTR : error;
}
