/*
 * Timers. A note's `kn_hook` is its event_timer, `kn_sdata` its period in nanoseconds or
 * TIMER_ONCE, and `kn_kevent.data` counts how often it has run out since that was told.
 */
#include "abi/errno.h"
#include "io/event/queue.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/timer/callout.h"
#include "kern/time/timer/nanosleep.h"
#include "kern/time/timer/timeout.h"
#include <climits>

static constexpr std::int64_t TIMER_ONCE = -1;
static constexpr int EXPIRED = -1; /* in place of ticks: it is late already */
static constexpr unsigned MAX_TIMERS = 4096;

static constinit volatile unsigned kq_ncallouts = 0;

struct event_timer {
    callout et_callout;
    unsigned et_due;    /* in which tick, */
    int et_early;       /* of which so many nanoseconds were over by then */
    uidinfo *et_user;   /* whose it is */
    timespec et_moment; /* the time of day that it waits for; or 0 */
    day_waiter et_waiter;
};

static event_timer *timer_of(const knote *kn)
{
    return static_cast<event_timer *>(kn->kn_hook);
}

static timespec in_unit(std::int64_t count, std::uint32_t unit)
{
    static constexpr std::int32_t per_second[] = {1000, 1, 1000000, 1000000000};
    const std::int32_t n = per_second[unit];
    std::int64_t seconds = count / n;
    std::int32_t rest = count % n;

    if (rest < 0) {
        seconds--;
        rest += n;
    }
    return {seconds, rest * (NS_PER_SECOND / n)};
}

/* When a timer runs out first, and with which period from then on; or at which time of day. */
static int filt_timercompute(struct kevent *kev, int *ticks, timespec *moment)
{
    if (kev->fflags & ~(NOTE_TIMER_UNITMASK | NOTE_ABSTIME))
        return EINVAL;
    const bool once = kev->flags & EV_ONESHOT || kev->fflags & NOTE_ABSTIME;
    kev->flags |= EV_CLEAR;
    timespec when = in_unit(kev->data, kev->fflags & NOTE_TIMER_UNITMASK);

    *moment = {};
    if (kev->fflags & NOTE_ABSTIME) {
        timespec now;
        nanotime(&now);
        if (when <= now) {
            kev->data = TIMER_ONCE;
            *ticks = EXPIRED;
            return 0;
        }
        *moment = when;
        when = when - now;
    } else if (kev->data <= 0) {
        return EINVAL;
    }

    *ticks = tstohz(&when);
    if (*ticks == INT_MAX)
        return EINVAL; /* would come too early */
    if (*ticks == 0)
        *ticks = 1;
    kev->data = once ? TIMER_ONCE : when.tv_sec * NS_PER_SECOND + when.tv_nsec;
    return 0;
}

/* A timer that repeats has run out: count the periods that are over, and start the next one. */
static void start_next_period(knote *kn)
{
    event_timer *timer = timer_of(kn);
    const std::int64_t period = kn->kn_sdata, one_tick = tick * 1000;
    const unsigned now = getticks();
    const std::int64_t late = (now - timer->et_due) * one_tick + timer->et_early;
    const std::int64_t count = late < period ? 1 : 1 + late / period;
    const std::int64_t left = count * period - late;
    const int ticks = (left + one_tick - 1) / one_tick;
    const bool heeded = kn->kn_kevent.data == 0;

    kn->kn_kevent.data += count;
    timer->et_due = now + ticks;
    timer->et_early = ticks * one_tick - left;
    if (heeded)
        callout_schedule(&timer->et_callout, ticks);
    else
        callout_schedule_unheeded(&timer->et_callout, ticks);
}

/* The clock may have been set. */
static bool comes_too_early(event_timer *timer)
{
    timespec now;
    nanotime(&now);
    if (timer->et_moment <= now)
        return false;
    const timespec left = timer->et_moment - now;
    callout_schedule(&timer->et_callout, tstohz(&left));
    return true;
}

/* In the clock's soft interrupt. */
static void filt_timerexpire(void *note)
{
    auto kn = static_cast<knote *>(note);
    const mutex_spin_guard guard(kn->kn_kq->kq_lock);

    if (comes_too_early(timer_of(kn)))
        return;
    timer_of(kn)->et_waiter.end();
    if (kn->kn_sdata == TIMER_ONCE)
        kn->kn_kevent.data++;
    else
        start_next_period(kn);
    note_activate(kn);
}

static void start_timer(knote *kn, const struct kevent *computed, int ticks, const timespec &moment)
    REQUIRES(lock_of(kn))
{
    kn->kn_sdata = computed->data;
    kn->kn_kevent.flags = computed->flags;
    if (ticks == EXPIRED) {
        kn->kn_kevent.data = 1;
        return;
    }
    timer_of(kn)->et_due = getticks() + ticks;
    timer_of(kn)->et_early = 0;
    callout_reset(&timer_of(kn)->et_callout, ticks, filt_timerexpire, kn);
    timer_of(kn)->et_moment = moment;
    if (!is_zero(moment))
        timer_of(kn)->et_waiter.begin(&timer_of(kn)->et_callout);
}

/* Null: there is no place, or no memory. */
static event_timer *make_timer()
{
    uidinfo *user =
        uid_take_place(curlwp->l_cred, &uidinfo::ui_timercnt, &kq_ncallouts, MAX_TIMERS);

    if (!user)
        return nullptr;
    auto *timer = kmem_new<event_timer>(KM_NOSLEEP);
    if (!timer) {
        uid_give_place(user, &uidinfo::ui_timercnt, &kq_ncallouts);
        return nullptr;
    }
    timer->et_user = user;
    callout_init(&timer->et_callout, CALLOUT_MPSAFE);
    return timer;
}

static void free_timer(event_timer *timer)
{
    callout_destroy(&timer->et_callout);
    uid_give_place(timer->et_user, &uidinfo::ui_timercnt, &kq_ncallouts);
    kmem_delete(timer);
}

static int filt_timerattach(knote *kn)
{
    struct kevent kev = {
        .flags = kn->kn_kevent.flags,
        .fflags = kn->kn_sfflags,
        .data = kn->kn_sdata,
    };
    timespec moment;
    int ticks;

    if (int error = filt_timercompute(&kev, &ticks, &moment))
        return error;
    event_timer *timer = make_timer();
    if (!timer)
        return ENOMEM;
    const mutex_spin_guard guard(kn->kn_kq->kq_lock);
    kn->kn_hook = timer;
    start_timer(kn, &kev, ticks, moment);
    return 0;
}

static void filt_timerdetach(knote *kn)
{
    event_timer *timer = timer_of(kn);
    kmutex *lock = &kn->kn_kq->kq_lock;

    mutex_spin_enter(lock);
    kn->kn_sdata = TIMER_ONCE; /* one that runs just now does not start it again */
    timer->et_waiter.end();
    callout_halt(&timer->et_callout, lock);
    mutex_spin_exit(lock);
    free_timer(timer);
}

static int filt_timer(knote *kn, long)
{
    const mutex_spin_guard guard(kn->kn_kq->kq_lock);
    return kn->kn_kevent.data != 0;
}

/* Only what is added again starts again; a timer that cannot is left as it is. */
static int restart_timer(knote *kn, const struct kevent *change) REQUIRES(lock_of(kn))
{
    struct kevent kev = *change;
    timespec moment;
    int ticks;

    if (!(kev.flags & EV_ADD))
        return 0;
    if (int error = filt_timercompute(&kev, &ticks, &moment))
        return error;
    kn->kn_sdata = TIMER_ONCE;
    timer_of(kn)->et_waiter.end();
    callout_halt(&timer_of(kn)->et_callout, &kn->kn_kq->kq_lock);
    note_dequeue(kn);
    kn->kn_status &= ~KN_ACTIVE;
    kn->kn_kevent.data = 0;
    kn->kn_sfflags = kev.fflags;
    start_timer(kn, &kev, ticks, moment);
    return 0;
}

static int filt_timertouch(knote *kn, struct kevent *kev, event_touch type)
    REQUIRES(kn->kn_kq->kq_lock)
{
    KASSERT(mutex_owned(&kn->kn_kq->kq_lock));
    switch (type) {
    case EVENT_REGISTER:
        return restart_timer(kn, kev);
    case EVENT_PROCESS:
        *kev = kn->kn_kevent;
        return 0;
    }
    panic("%s: invalid type (%ld)", "filt_timertouch", long(type));
}

constinit const filterops timer_filtops = {
    .f_flags = FILTEROP_MPSAFE,
    .f_attach = filt_timerattach,
    .f_detach = filt_timerdetach,
    .f_event = filt_timer,
    .f_touch = filt_timertouch,
};
