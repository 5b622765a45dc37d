#include "kern/time/timer/itimer.h"

#include "abi/clock.h"
#include "abi/errno.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/timer/nanosleep.h"
#include "kern/time/timer/ptimer.h"
#include "kern/time/timer/timeout.h"
#include <climits>

constinit kmutex itimer_mutex = {};

/* All that run on CLOCK_REALTIME. */
static constinit list<itimer, &itimer::it_rtchgq> itimer_realtime_changed_notify;

void time_init()
{
    mutex_init(&itimer_mutex, MUTEX_DEFAULT, IPL_SCHED);
    day_waiters_init();
    ptimer_init();
}

static bool is_virtual(const itimer *it)
{
    return it->it_clockid == CLOCK_VIRTUAL || it->it_clockid == CLOCK_PROF;
}

static bool is_armed(const itimer *it)
{
    return !is_zero(it->it_time.it_value);
}

/* What the clock showed at the last tick: callouts count from there, too. */
static timespec clock_at_tick(bool time_of_day)
{
    timespec now;

    if (time_of_day)
        getnanotime(&now);
    else
        getnanouptime(&now);
    return now;
}

/*
 * How many whole periods there are in a time, of which the rest remains. This is a division by
 * hand: in nanoseconds, times of years do not fit 64 bits.
 */
static std::uint64_t take_periods(timespec *time, const timespec &period)
{
    std::uint64_t count = 0;
    timespec multiple = period;
    int doubled = 0;

    while (multiple <= *time && multiple.tv_sec <= INT64_MAX / 4) {
        multiple = multiple + multiple;
        doubled++;
    }
    for (; doubled >= 0; doubled--) {
        count *= 2;
        if (multiple <= *time) {
            *time = *time - multiple;
            count++;
        }
        const std::int32_t carry = multiple.tv_sec & 1 ? NS_PER_SECOND / 2 : 0;
        multiple = {multiple.tv_sec / 2, multiple.tv_nsec / 2 + carry};
    }
    return count;
}

static timespec add_or_last(const timespec &a, const timespec &b)
{
    return timespecaddok(&a, &b) ? a + b : timespec{INT64_MAX, NS_PER_SECOND - 1};
}

/* Timers that run on a callout. */

static void itimer_callout(void *);

static void itimer_arm_real(itimer *it)
{
    KASSERT(!it->it_dying);
    const timespec left = it->it_time.it_value - clock_at_tick(it->it_time_of_day);
    callout_reset(&it->it_ch, tstohz(&left), itimer_callout, it);
}

/*
 * The callout's handler runs right after a tick, so that the usual tick more would always be one
 * too many. Half of one is enough for the ticks' moments, which are not quite regular.
 */
static void rearm_after_tick(itimer *it, const timespec &now)
{
    const timespec left = it->it_time.it_value - now - timespec{0, tick * 500};
    if (it->it_unheeded)
        callout_schedule_unheeded(&it->it_ch, tstohz(&left));
    else
        callout_schedule(&it->it_ch, tstohz(&left));
}

/*
 * A timer has fired: when is it due again? Being late by a tick is normal, but for a period that is
 * shorter. Periods that went by altogether are counted and skipped; there may be millions, when the
 * clock was set.
 */
static void start_next_period(itimer *it, const timespec &now)
{
    const timespec &interval = it->it_time.it_interval;
    timespec &value = it->it_time.it_value;
    const timespec one_tick = {0, tick * 1000},
                   normal = interval < one_tick ? timespec{} : one_tick;

    if (value + normal <= now) {
        timespec late = now - normal - value;
        const std::uint64_t missed = take_periods(&late, interval);
        value = now - normal - late;
        it->it_overruns = missed < std::uint64_t(INT_MAX - it->it_overruns)
                              ? it->it_overruns + int(missed)
                              : INT_MAX;
    }
    value = add_or_last(value, interval);
    it->it_repeats = true;
}

static void itimer_callout(void *argument)
{
    auto *it = static_cast<itimer *>(argument);
    mutex_spin_guard guard(itimer_mutex);

    if (it->it_dying || !is_armed(it))
        return;
    const timespec now = clock_at_tick(it->it_time_of_day);
    if (now < it->it_time.it_value) {
        /* A callout takes 248 days at most, and clocks may run slower than the ticks. */
        itimer_arm_real(it);
        return;
    }
    if (is_zero(it->it_time.it_interval)) {
        it->it_time.it_value = {};
    } else {
        start_next_period(it, now);
        rearm_after_tick(it, now);
    }
    it->it_ops->ito_fire(it);
}

static int set_real(itimer *it, const itimerspec *wanted, int flags)
{
    const bool time_of_day = it->it_clockid == CLOCK_REALTIME && (flags & TIMER_ABSTIME);
    timespec value = wanted->it_value;

    if (!is_zero(value) && (flags & TIMER_ABSTIME) == 0) {
        const timespec now = clock_at_tick(false);
        if (!timespecaddok(&value, &now))
            return EINVAL;
        value = value + now;
    }
    if (callout_halt(&it->it_ch, &itimer_mutex))
        return ERESTART;
    it->it_time = {wanted->it_interval, value};
    it->it_time_of_day = time_of_day;
    it->it_repeats = false;
    if (!is_zero(value))
        itimer_arm_real(it);
    return 0;
}

/*
 * The clock went back or forth under a timer that waits for a time of day. One that repeats keeps
 * its beat: it does not fall silent until the clock is where it was.
 */
static void follow_clock(itimer *it)
{
    timespec &value = it->it_time.it_value;
    const timespec now = clock_at_tick(true);

    if (it->it_repeats && now < value) {
        timespec left = value - now;
        take_periods(&left, it->it_time.it_interval);
        value = now + (is_zero(left) ? it->it_time.it_interval : left);
    }
    itimer_arm_real(it);
}

void itimers_realtime_changed()
{
    mutex_spin_guard guard(itimer_mutex);

    for (itimer &it : itimer_realtime_changed_notify) {
        if (!is_armed(&it))
            continue;
        if (it.it_time_of_day)
            follow_clock(&it);
        if (it.it_ops->ito_realtime_changed)
            it.it_ops->ito_realtime_changed(&it);
    }
}

/* Timers that run on a list. */

static void unlink_virtual(itimer *it)
{
    if (!it->it_active)
        return;
    if (itimer *next = itimer_list::next(it))
        next->it_time.it_value = next->it_time.it_value + it->it_time.it_value;
    itimer_list::remove(it);
    it->it_active = false;
}

/* Its value counts from the start of the list. */
static void link_virtual(itimer *it)
{
    timespec &value = it->it_time.it_value;
    itimer *before = nullptr, *after = it->it_vlist->first();

    while (after && after->it_time.it_value < value) {
        value = value - after->it_time.it_value;
        before = after;
        after = itimer_list::next(after);
    }
    if (before)
        itimer_list::insert_after(before, it);
    else
        it->it_vlist->push_front(it);
    if (after)
        after->it_time.it_value = after->it_time.it_value - value;
    it->it_active = true;
}

static int set_virtual(itimer *it, const itimerspec *wanted, int flags)
{
    unlink_virtual(it);
    it->it_time = *wanted;
    if (!is_armed(it))
        return 0;
    if (flags & TIMER_ABSTIME) {
        const timespec now = clock_at_tick(true);
        timespec &value = it->it_time.it_value;
        value = now < value ? value - now : timespec{0, 1};
    }
    link_virtual(it);
    return 0;
}

void itimer_decr(itimer_list *timers, std::uint32_t nanoseconds)
{
    itimer *it;

    KASSERT(itimer_lock_held());
    while ((it = timers->first()) && it->it_time.it_value <= timespec{0, int(nanoseconds)}) {
        /* The list starts now where this timer is due. */
        nanoseconds -= it->it_time.it_value.tv_nsec;
        itimer_list::remove(it);
        it->it_active = false;
        it->it_time.it_value = it->it_time.it_interval;
        if (is_armed(it))
            link_virtual(it);
        it->it_ops->ito_fire(it);
    }
    if (it)
        it->it_time.it_value = it->it_time.it_value - timespec{0, int(nanoseconds)};
}

static timespec left_of_virtual(const itimer *it)
{
    timespec left = {};

    if (!it->it_active)
        return left;
    const itimer *itn = it->it_vlist->first();
    for (; itn && itn != it; itn = itimer_list::next(itn))
        left = left + itn->it_time.it_value;
    KASSERT(itn != NULL);
    return left + it->it_time.it_value;
}

/* All of them. */

void itimer_init(itimer *it, const itimer_ops *ops, clockid_t clock, itimer_list *itl)
{
    KASSERT(itimer_lock_held());
    KASSERT(ops != NULL);

    *it = {};
    it->it_ops = ops;
    it->it_clockid = clock;
    if (is_virtual(it)) {
        KASSERT(itl != NULL);
        it->it_vlist = itl;
        return;
    }
    KASSERT(itl == NULL);
    callout_init(&it->it_ch, CALLOUT_MPSAFE);
    if (clock == CLOCK_REALTIME)
        itimer_realtime_changed_notify.push_front(it);
}

int itimer_settime(itimer *it, const itimerspec *wanted, int flags)
{
    KASSERT(itimer_lock_held());
    KASSERT(!it->it_dying);
    return is_virtual(it) ? set_virtual(it, wanted, flags) : set_real(it, wanted, flags);
}

void itimer_gettime(const itimer *it, itimerspec *setting)
{
    KASSERT(itimer_lock_held());

    *setting = it->it_time;
    if (is_virtual(it)) {
        setting->it_value = left_of_virtual(it);
    } else if (is_armed(it)) {
        const timespec now = clock_at_tick(it->it_time_of_day);
        /* One that is about to fire does not look disarmed, not even in microseconds. */
        setting->it_value =
            now < it->it_time.it_value ? it->it_time.it_value - now : timespec{0, 1000};
    }
}

void itimer_poison(itimer *it)
{
    KASSERT(itimer_lock_held());

    it->it_dying = true;
    if (is_virtual(it)) {
        unlink_virtual(it);
        return;
    }
    if (it->it_clockid == CLOCK_REALTIME)
        itimer_realtime_changed_notify.remove(it);
    callout_halt(&it->it_ch, &itimer_mutex);
}

void itimer_fini(itimer *it)
{
    KASSERT(itimer_lock_held());

    itimer_unlock();
    if (!is_virtual(it))
        callout_destroy(&it->it_ch);
}
