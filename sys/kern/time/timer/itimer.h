/*
 * Interval timers: they call a function when their time has come, once or again and again. What
 * that means is their owner's affair: a signal, a descriptor that can be read.
 *
 * The clock decides how a timer runs:
 *
 * - CLOCK_REALTIME, CLOCK_MONOTONIC: on a callout. `it_value` is when the timer is due: an uptime,
 *   or a time of day when that was asked for. Only the latter follows when somebody sets the
 *   clock; a while is a while.
 * - CLOCK_VIRTUAL, CLOCK_PROF: on a list that the clock tick counts down, in the order in which
 *   they are due. `it_value` is how long after the previous timer of the list that is.
 *
 * A timer is disarmed (`it_value` is zero), armed, or dying. `itimer_mutex`, a spin mutex at
 * IPL_SCHED, guards all of them; owners may guard their own things with it too.
 */
#pragma once

#include "abi/types.h"
#include "kern/sync/mutex.h"
#include "kern/time/timer/callout.h"
#include "lib/libkern/list.h"

struct itimer;

/* Called with the lock held. */
struct itimer_ops {
    void (*ito_fire)(itimer *);
    void (*ito_realtime_changed)(itimer *); /* or null; for armed timers on CLOCK_REALTIME */
};

struct itimer {
    /* On a callout. */
    callout it_ch;
    list_link<itimer> it_rtchgq;
    bool it_time_of_day; /* is what `it_value` is */
    bool it_repeats;     /* has fired, and goes on doing so */

    /* On a list. */
    bool it_active;
    list_link<itimer> it_list;
    list<itimer, &itimer::it_list> *it_vlist;

    const itimer_ops *it_ops;
    itimerspec it_time;
    clockid_t it_clockid;
    int it_overruns;  /* times that it was due, and nobody has been told yet */
    bool it_unheeded; /* its owner says: nobody has taken notice of the last time */
    bool it_dying;
};

using itimer_list = list<itimer, &itimer::it_list>;

extern "C" {
extern kmutex itimer_mutex;

void time_init();

/* Only timers that run on a list have one. */
void itimer_init(itimer *, const itimer_ops *, clockid_t, itimer_list *) REQUIRES(itimer_mutex);

/*
 * Arm the timer, or disarm it with a value of zero. The value is a while from now on, or with
 * TIMER_ABSTIME in the flags a time on the timer's clock. EINVAL: no clock will ever show it.
 * ERESTART: the lock was released to wait for the timer's function, nothing has changed, and the
 * timer may be gone: look it up again.
 */
int itimer_settime(itimer *, const itimerspec *, int flags) REQUIRES(itimer_mutex);

/* The value is what is left of it; zero: disarmed. */
void itimer_gettime(const itimer *, itimerspec *) REQUIRES(itimer_mutex);

/* So much time has passed for the list; at most a tick. */
void itimer_decr(itimer_list *, std::uint32_t nanoseconds) REQUIRES(itimer_mutex);

/* The end: it fires no more; then its memory can be freed. The second one releases the lock. */
void itimer_poison(itimer *) REQUIRES(itimer_mutex);
void itimer_fini(itimer *) RELEASES(itimer_mutex);

/* Somebody has set the clock. Takes the lock itself. */
void itimers_realtime_changed();
}

inline void itimer_lock() ACQUIRES(itimer_mutex)
{
    mutex_spin_enter(&itimer_mutex);
}

inline void itimer_unlock() RELEASES(itimer_mutex)
{
    mutex_spin_exit(&itimer_mutex);
}

inline bool itimer_lock_held()
{
    return mutex_owned(&itimer_mutex);
}
