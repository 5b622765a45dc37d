/*
 * Tests interval timers directly and through a process's table. The direct tests wrap an itimer in
 * a counting_timer: start_timer(), set_timer() and end_timer() take it through its life in that
 * order, and its count is compared with a model or with bounds. Virtual timers are given their
 * time by hand with itimer_decr(); the others follow the running clocks, and step_clock() sets the
 * time of day under them. The last two tests use the current process's timers and clear them away
 * with ptimers_free().
 */
#include "abi/clock.h"
#include "abi/errno.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/time/clock/settime.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/timer/itimer.h"
#include "kern/time/timer/ptimer.h"
#include <climits>

static constexpr int MS = 1000000;
static constexpr time_t YEAR = 365 * 86400;

/* A timer that counts how often it fired. */
struct counting_timer {
    itimer timer;
    int fired;
};

static const itimer_ops counting_ops = {
    .ito_fire = [](itimer *it) { record_of<counting_timer, &counting_timer::timer>(it)->fired++; },
    .ito_realtime_changed = nullptr,
};

static void start_timer(counting_timer *t, clockid_t clock, itimer_list *timers)
{
    itimer_lock();
    itimer_init(&t->timer, &counting_ops, clock, timers);
    itimer_unlock();
    t->fired = 0;
}

static void end_timer(counting_timer *t)
{
    itimer_lock();
    itimer_poison(&t->timer);
    // Releases the lock, so no unlock follows.
    itimer_fini(&t->timer);
}

static int set_timer(counting_timer *t, timespec value, timespec interval, int flags)
{
    const itimerspec setting = {interval, value};
    int error;

    itimer_lock();
    // ERESTART means that the lock was dropped and nothing was set. The test owns the timer, so it
    // cannot be gone and needs no new lookup: the same call is made again.
    while ((error = itimer_settime(&t->timer, &setting, flags)) == ERESTART) {
    }
    itimer_unlock();
    return error;
}

static itimerspec get_timer(const counting_timer *t)
{
    itimerspec setting;

    itimer_lock();
    itimer_gettime(&t->timer, &setting);
    itimer_unlock();
    return setting;
}

/* Each timer is due when its own time has passed, whatever the others on the list do. */
KTEST(timers_on_a_list_do_not_change_each_other)
{
    static constexpr int count = 6;
    itimer_list timers;
    static counting_timer t[count];
    int left[count] = {}, interval[count] = {}, fired[count] = {}; /* in ms */

    for (auto &timer : t)
        start_timer(&timer, CLOCK_VIRTUAL, &timers);
    for (int step = 0; step < 3000; step++) {
        if (ktest_random() % 4 == 0) {
            const int i = ktest_random() % count;
            left[i] = ktest_random() % 3 ? 10 + ktest_random() % 2000 : 0;
            interval[i] = ktest_random() % 2 ? 10 + ktest_random() % 60 : 0;
            set_timer(&t[i], {left[i] / 1000, left[i] % 1000 * MS}, {0, interval[i] * MS}, 0);
        }
        itimer_lock();
        itimer_decr(&timers, 10 * MS);
        itimer_unlock();
        for (int i = 0; i < count; i++) {
            if (left[i] == 0)
                continue;
            // With 3 ms left and an interval of 25, a step of 10 gives -7: it fires once and 18
            // are left. The list must come to the same, although it stores differences between
            // neighbours.
            for (left[i] -= 10; left[i] <= 0; left[i] += interval[i]) {
                fired[i]++;
                if (interval[i] == 0) {
                    left[i] = 0;
                    break;
                }
            }
        }
        // All six are compared after every step, since putting one timer in or out changes the
        // stored value of the one behind it.
        for (int i = 0; i < count; i++) {
            const timespec value = get_timer(&t[i]).it_value;
            KREQUIRE(value.tv_sec * 1000 + value.tv_nsec / MS == left[i]);
            KREQUIRE(t[i].fired == fired[i]);
        }
    }
    for (auto &timer : t)
        end_timer(&timer);
    KCHECK(timers.empty());
}

static void step_clock(time_t seconds)
{
    timespec now;

    nanotime(&now);
    now.tv_sec += seconds;
    KCHECK_EQ(clock_settime1(nullptr, CLOCK_REALTIME, &now, false), 0);
}

static void sleep_ms(int ms)
{
    kpause("test", false, mstohz(ms), nullptr);
}

/* What happens to timers within a fifth of a second when the clock is set meanwhile. */
KTEST(timers_and_a_clock_that_is_set)
{
    static constexpr struct {
        time_t start; /* from now; for a time of day */
        int flags;
        int interval;    /* ms */
        time_t step;     /* the clock's */
        // An interval of 20 fires at 30, 50 and so on to 190 ms: 9 times in 200 ms, give or take
        // one. An overdue timer starts at once and comes to about 10.
        int least, most; /* how often it fires */
        // A timer that was due 970 ms ago leaves out about 48 periods of 20 ms. A step of a year
        // adds YEAR * 50 = 1576800000, which fits an int; fifty years do not, and the count stays
        // at INT_MAX.
        int overruns;
    } cases[] = {
        /* A while is a while. */
        {0, 0, 0, YEAR, 1, 1, 0},
        {0, 0, 0, -YEAR, 1, 1, 0},
        {0, 0, 20, 50 * YEAR, 8, 10, 0},
        {0, 0, 20, -YEAR, 8, 10, 0},
        /* A time of day comes when the clock shows it. */
        {86400, TIMER_ABSTIME, 0, 0, 0, 0, 0},
        {86400, TIMER_ABSTIME, 0, YEAR, 1, 1, 0},
        {0, TIMER_ABSTIME, 0, -YEAR, 0, 0, 0},
        /* What repeats goes on, and tells what it left out. */
        {-1, TIMER_ABSTIME, 20, 0, 8, 12, 45},
        {-1, TIMER_ABSTIME, 20, -YEAR, 8, 12, 45},
        {-1, TIMER_ABSTIME, 20, YEAR, 8, 12, YEAR * 50},
        {-1, TIMER_ABSTIME, 20, 50 * YEAR, 8, 12, INT_MAX},
    };
    static counting_timer t;
    timespec start;

    step_clock(100 * YEAR);
    for (auto &c : cases) {
        start_timer(&t, CLOCK_REALTIME, nullptr);
        timespec value = {0, 30 * MS};
        if (c.flags & TIMER_ABSTIME) {
            nanotime(&start);
            value = timespec{start.tv_sec + c.start, start.tv_nsec} + value;
        }
        KCHECK_EQ(set_timer(&t, value, {0, c.interval * MS}, c.flags), 0);
        // The clock is set while a timer due in 30 ms still waits. Overdue ones get 40 ms, so that
        // they have fired and `it_repeats` is set, which keeps their beat when the clock goes
        // back.
        sleep_ms(c.start < 0 ? 40 : 10);
        if (c.step)
            step_clock(c.step);
        if ((c.flags & TIMER_ABSTIME) == 0)
            KCHECK(get_timer(&t).it_value <= (timespec{0, 40 * MS}));
        sleep_ms(c.start < 0 ? 160 : 190);
        KCHECK(t.fired >= c.least && t.fired <= c.most);
        KCHECK(t.timer.it_overruns >= c.overruns);
        // Subtracted on the left, since INT_MAX + 100 would overflow.
        KCHECK(t.timer.it_overruns - 100 <= c.overruns);
        end_timer(&t);
    }
    step_clock(-100 * YEAR);
}

/* Times and periods that do not fit anything: nothing wraps, and nothing fires early. */
KTEST(timers_for_ever)
{
    static counting_timer t;

    for (clockid_t clock : {CLOCK_REALTIME, CLOCK_MONOTONIC}) {
        start_timer(&t, clock, nullptr);
        // A while is added to the uptime, which overflows here; as an absolute time the same value
        // is merely far away.
        KCHECK_EQ(set_timer(&t, {INT64_MAX, 0}, {}, 0), EINVAL);
        KCHECK_EQ(set_timer(&t, {INT64_MAX, 0}, {}, TIMER_ABSTIME), 0);
        sleep_ms(20);
        KCHECK_EQ(t.fired, 0);
        // Long past, so it fires at once. The next time would be beyond INT64_MAX seconds and is
        // cut to the last time there is, so it does not fire again.
        KCHECK_EQ(set_timer(&t, {0, 1}, {INT64_MAX, 5}, TIMER_ABSTIME), 0);
        sleep_ms(20);
        KCHECK_EQ(t.fired, 1);
        step_clock(YEAR);
        step_clock(-YEAR);
        // 2^55 seconds can be added without overflow. The steps send the CLOCK_REALTIME timer
        // through follow_clock(), which must not fire it: the count goes from 1 to 2 and stays
        // there.
        KCHECK_EQ(set_timer(&t, {0, 1}, {time_t{1} << 55, 0}, TIMER_ABSTIME), 0);
        sleep_ms(20);
        step_clock(YEAR);
        step_clock(-YEAR);
        KCHECK_EQ(t.fired, 2);
        KCHECK_EQ(get_timer(&t).it_interval.tv_sec, time_t{1} << 55);
        end_timer(&t);
    }
}

/* Between a timer's end and its signal there is time enough to delete it. */
KTEST(a_timer_is_deleted_that_has_just_fired)
{
    timer_t id;

    KCHECK_EQ(timer_create1(CLOCK_REALTIME, nullptr, &id), 0);
    {
        // Held across the firing and the deletion, so that the signal cannot go out in between.
        mutex_guard nobody_is_signalled(proc_lock);
        itimer_lock();
        itimer *it = &ptimer_find(id)->pt_itimer;
        it->it_ops->ito_fire(it);
        ptimer_free(curproc()->p_timers, id);
    }
    kpause("test", false, 2, nullptr);
    ptimers_free(curproc(), TIMERS_ALL);
}

/* A table that is full loses nothing, and a new program keeps the timers of setitimer() alone. */
KTEST(timers_of_a_process)
{
    const itimerval minute = {{0, 0}, {60, 0}}, off = {};
    const itimerspec soon = {{0, 0}, {10, 0}};
    itimerspec old;
    itimerval left;
    timer_t id;

    for (int i = TIMER_MIN; i < TIMER_MAX; i++) {
        KCHECK_EQ(timer_create1(i % 4, nullptr, &id), 0);
        // Ids come out in order from TIMER_MIN, so the loop fills the table exactly.
        KCHECK_EQ(id, i);
        KCHECK_EQ(dotimer_settime(id, 0, &soon, &old), 0);
    }
    for (int i = 0; i < 3; i++)
        KCHECK_EQ(timer_create1(CLOCK_REALTIME, nullptr, &id), EAGAIN);
    // Works although timer_create1() finds no room any more: the two do not compete for places.
    KCHECK_EQ(dosetitimer(CLOCK_VIRTUAL, &minute), 0);

    ptimers_free(curproc(), TIMERS_POSIX);
    KCHECK_EQ(dogetitimer(CLOCK_VIRTUAL, &left), 0);
    KCHECK(left.it_value.tv_sec == 60 && left.it_value.tv_usec == 0);
    KCHECK_EQ(dotimer_gettime(TIMER_MIN, &old), EINVAL);
    KCHECK_EQ(dosetitimer(CLOCK_VIRTUAL, &off), 0);
    ptimers_free(curproc(), TIMERS_ALL);
    KCHECK_EQ(curproc()->p_timers, nullptr);
}
