/*
 * Time is what a hardware counter has counted since a snapshot, added to the time of that
 * snapshot. Every clock tick takes a new one, long before the counter can wrap.
 *
 * The snapshots stand in a ring. The next one is written while readers still use the current
 * one, which then gets a new generation: whoever finds the generation changed, or 0 because the
 * ring came round, reads again. An interrupt handler may read in the middle of anything.
 */
#include "kern/time/clock/timecounter.h"

#include "abi/errno.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/cpu/xcall.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ntp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter_list.h"
#include "kern/time/clock/timehands.h"
#include "machine/atomic.h"

/* Until there is a real one: time goes on with every look at it. */
static std::uint32_t dummy_get_timecount(timecounter *)
{
    static constinit std::uint32_t now = 0;
    return ++now;
}

static constinit timecounter dummy_timecounter = {
    .tc_get_timecount = dummy_get_timecount,
    .tc_poll_pps = nullptr,
    .tc_counter_mask = ~0u,
    .tc_frequency = 1000000,
    .tc_name = "dummy",
    .tc_quality = -1000000,
    .tc_priv = nullptr,
    .tc_next = nullptr,
};

static constinit timehands th[10] = {{
    {
        .th_counter = &dummy_timecounter,
        .th_adjustment = 0,
        .th_scale = ~std::uint64_t{0} / 1000000,
        .th_offset_count = 0,
        .th_offset = {1, 0},
        .th_microtime = {},
        .th_nanotime = {},
    },
    1,
}};
static constinit timehands *volatile current = &th[0];

constinit timecounter *timecounters = &dummy_timecounter;
constinit timecounter *timecounter_used = &dummy_timecounter;
constinit unsigned timecounter_mods = 0;
constinit int timestepwarnings = 0;
static constinit unsigned timecounter_removals = 1;
static constinit volatile unsigned timecounter_bad = 0; /* reports since the last tick */

constinit kmutex timecounter_lock = {};
constinit volatile time_t time_second = 0;
constinit volatile time_t time_uptime = 0;
constinit volatile unsigned time_readings = 1;
/* The time of day when uptime was 0. Whoever changes it takes a new snapshot at once. */
static constinit bintime timebasebin = {};
static constinit int tc_tick = 1; /* clock ticks from one snapshot to the next */

/* Reading. */

template <class Read>
static inline void read_time(Read read)
{
    const timehands *from;
    unsigned generation;

    do {
        from = current;
        generation = from->th_generation;
        asm volatile("" ::: "memory");
        read(*from);
        asm volatile("" ::: "memory");
    } while (generation == 0 || generation != from->th_generation);
}

const timehands *current_timehands()
{
    return current;
}

bintime time_of_boot()
{
    return timebasebin;
}

/* From the counter: uptime, or time of day. */
template <bool time_of_day>
static inline void read_counter(bintime *now)
{
    lwp *l = curlwp;

    /* Keeps tc_detach() from returning; the thread that an interrupt hit may have said so first. */
    const unsigned outer = l->l_tcgen;
    if (outer == 0)
        l->l_tcgen = timecounter_removals;
    read_time([=](const time_snapshot &then) {
        const std::uint32_t counts = counts_since(then);
        bintime time = then.th_offset;
        add_counts(&time, then.th_scale, counts);
        if (time_of_day)
            bintime_add(&time, &timebasebin);
        *now = time;
    });
    l->l_tcgen = outer;
}

void binuptime(bintime *now)
{
    read_counter<false>(now);
}

void nanouptime(timespec *now)
{
    bintime bt;
    binuptime(&bt);
    *now = bintime2timespec(&bt);
}

void microuptime(timeval *now)
{
    bintime bt;
    binuptime(&bt);
    *now = bintime2timeval(&bt);
}

void bintimeofday(bintime *now)
{
    read_counter<true>(now);
}

void nanotime(timespec *now)
{
    bintime bt;
    bintimeofday(&bt);
    *now = bintime2timespec(&bt);
}

void microtime(timeval *now)
{
    bintime bt;
    bintimeofday(&bt);
    *now = bintime2timeval(&bt);
}

void getbinuptime(bintime *now)
{
    read_time([=](const time_snapshot &then) { *now = then.th_offset; });
}

void getnanouptime(timespec *now)
{
    bintime bt;
    getbinuptime(&bt);
    *now = bintime2timespec(&bt);
}

void getmicrouptime(timeval *now)
{
    bintime bt;
    getbinuptime(&bt);
    *now = bintime2timeval(&bt);
}

void getbintime(bintime *now)
{
    read_time([=](const time_snapshot &then) {
        *now = then.th_offset;
        bintime_add(now, &timebasebin);
    });
}

void getnanotime(timespec *now)
{
    read_time([=](const time_snapshot &then) { *now = then.th_nanotime; });
}

void getmicrotime(timeval *now)
{
    read_time([=](const time_snapshot &then) { *now = then.th_microtime; });
}

void getbinboottime(bintime *then)
{
    read_time([=](const time_snapshot &) { *then = timebasebin; });
}

void getnanoboottime(timespec *then)
{
    bintime bt;
    getbinboottime(&bt);
    *then = bintime2timespec(&bt);
}

void getmicroboottime(timeval *then)
{
    bintime bt;
    getbinboottime(&bt);
    *then = bintime2timeval(&bt);
}

std::uint64_t tc_getfrequency()
{
    return current->th_counter->tc_frequency;
}

/* The next snapshot. */

/*
 * (2^64 + adjustment * 2^32 / 10^9) / frequency, in steps that fit 64 bits; 2199/512 stands
 * for 2^32 / 10^9.
 */
static std::uint64_t scale_of(const timecounter *tc, std::int64_t adjustment)
{
    std::uint64_t scale = std::uint64_t{1} << 63;
    scale += adjustment / 1024 * 2199;
    return scale / tc->tc_frequency * 2;
}

/* Returns whether a second has begun, and with it the rate may have changed. */
static bool begin_seconds(timehands *next, bintime *now, time_t last) REQUIRES(timecounter_lock)
{
    int seconds = int(unsigned(now->sec) - unsigned(last));

    if (seconds > 200) /* the clock was set */
        seconds = 2;
    for (int i = 0; i < seconds; i++) {
        const time_t before = now->sec;
        ntp_update_second(&next->th_adjustment, &now->sec);
        timebasebin.sec += now->sec - before;
    }
    return seconds > 0;
}

static unsigned next_generation(unsigned generation)
{
    return generation + 1 != 0 ? generation + 1 : 1;
}

static void tc_windup() REQUIRES(timecounter_lock)
{
    KASSERT(mutex_owned(&timecounter_lock));

    timehands *last = current;
    timehands *next = last == &th[9] ? &th[0] : last + 1;
    const unsigned generation = next->th_generation;
    next->th_generation = 0;
    membar_producer();
    static_cast<time_snapshot &>(*next) = *last;

    const std::uint32_t counts = counts_since(*next);
    timecounter *used = timecounter_used;
    const bool other_counter = next->th_counter != used;
    const std::uint32_t other_count = other_counter ? used->tc_get_timecount(used) : 0;
    next->th_offset_count += counts;
    add_counts(&next->th_offset, next->th_scale, counts);

    if (last->th_counter->tc_poll_pps)
        last->th_counter->tc_poll_pps(last->th_counter);

    bintime now = next->th_offset;
    bintime_add(&now, &timebasebin);
    const bool new_second = begin_seconds(next, &now, last->th_microtime.tv_sec);
    next->th_microtime = bintime2timeval(&now);
    next->th_nanotime = bintime2timespec(&now);

    if (other_counter) {
        next->th_counter = used;
        next->th_offset_count = other_count;
    }
    if (other_counter || new_second)
        next->th_scale = scale_of(used, next->th_adjustment);

    membar_producer();
    time_second = next->th_microtime.tv_sec;
    time_uptime = next->th_offset.sec;
    next->th_generation = next_generation(generation);
    membar_producer();
    current = next;
    last->th_generation = next_generation(last->th_generation);
    time_readings = time_readings + 1;
}

/* Which counter. */

void tc_select(timecounter *tc)
{
    /* The first readings of some counters are stale. */
    tc->tc_get_timecount(tc);
    tc->tc_get_timecount(tc);
    timecounter_used = tc;
}

static bool better(const timecounter *tc, const timecounter *than)
{
    return tc->tc_quality > than->tc_quality ||
           (tc->tc_quality == than->tc_quality && tc->tc_frequency > than->tc_frequency);
}

static void tc_pick() REQUIRES(timecounter_lock)
{
    KASSERT(mutex_owned(&timecounter_lock));

    timecounter *best = timecounters;
    for (timecounter *tc = best->tc_next; tc; tc = tc->tc_next)
        if (better(tc, best))
            best = tc;
    tc_select(best);
}

void tc_ticktock()
{
    static constinit int count = 0;

    if (++count < tc_tick)
        return;
    count = 0;

    mutex_spin_guard guard(timecounter_lock);
    if (timecounter_bad != 0) {
        atomic_swap_uint(&timecounter_bad, 0);
        if (timecounter_used->tc_quality < 0)
            tc_pick();
    }
    tc_windup();
}

void tc_init(timecounter *tc)
{
    KASSERTMSG(tc->tc_next == NULL, "timecounter %s already initialised", tc->tc_name);

    /* Ticks must come more often than it wraps, with a margin. */
    const unsigned needed = unsigned(tc->tc_frequency / tc->tc_counter_mask) * 11 / 10;
    if (needed > unsigned(hz) && tc->tc_quality >= 0) {
        tc->tc_quality = -2000;
        aprint_verbose("timecounter: Timecounter \"%s\" frequency %ju Hz", tc->tc_name,
                       std::uintmax_t(tc->tc_frequency));
        aprint_verbose(" -- Insufficient hz, needs at least %u\n", needed);
    } else if (tc->tc_quality >= 0 || (boothowto & HOWTO_VERBOSE)) {
        aprint_normal("timecounter: Timecounter \"%s\" frequency %ju Hz quality %d\n", tc->tc_name,
                      std::uintmax_t(tc->tc_frequency), tc->tc_quality);
    }

    mutex_spin_guard guard(timecounter_lock);
    tc->tc_next = timecounters;
    timecounters = tc;
    timecounter_mods++;
    if (tc->tc_quality >= 0 && better(tc, timecounter_used)) {
        tc_select(tc);
        tc_windup();
    }
}

/* Whether a thread that began to read the time before the removal is still at it. */
static bool tc_still_read(unsigned removal)
{
    mutex_guard guard(proc_lock);
    for (const lwp &l : alllwp)
        if (l.l_tcgen != 0 && l.l_tcgen <= removal)
            return true;
    return false;
}

int tc_detach(timecounter *target)
{
    unsigned removal;
    {
        mutex_spin_guard guard(timecounter_lock);
        timecounter **link = &timecounters;
        while (*link && *link != target)
            link = &(*link)->tc_next;
        if (!*link)
            return ESRCH;
        *link = target->tc_next;
        if (timecounter_used == target) {
            tc_pick();
            tc_windup();
        }
        timecounter_mods++;
        removal = timecounter_removals++;
    }

    for (;;) {
        xc_barrier(0);
        if (!tc_still_read(removal))
            break;
        kpause("tcdetach", false, mstohz(10), nullptr);
    }
    target->tc_next = nullptr;
    return 0;
}

void tc_gonebad(timecounter *tc)
{
    tc->tc_quality = -100;
    membar_producer();
    atomic_inc_uint(&timecounter_bad);
}

/* Setting the clock. */

void tc_setclock(const timespec *ts)
{
    bintime before;
    {
        mutex_spin_guard guard(timecounter_lock);
        bintime uptime;
        binuptime(&uptime);
        before = uptime;
        bintime_add(&before, &timebasebin);
        timebasebin = timespec2bintime(ts);
        bintime_sub(&timebasebin, &uptime);
        ntp_clock_is_set();
        tc_windup();
    }
    if (timestepwarnings) {
        const timespec old = bintime2timespec(&before);
        log(LOG_INFO, "Time stepped from %lld.%09ld to %lld.%09ld\n", (long long)old.tv_sec,
            long(old.tv_nsec), (long long)ts->tv_sec, long(ts->tv_nsec));
    }
}

void inittimecounter() HAS_IT_ALONE
{
    mutex_init(&timecounter_lock, MUTEX_DEFAULT, IPL_HIGH);
    tc_tick = hz > 1000 ? (hz + 500) / 1000 : 1;

    const unsigned period = tc_tick * 1000000u / hz;
    aprint_verbose("timecounter: Timecounters tick every %d.%03u msec\n", int(period / 1000),
                   period % 1000);
    tc_select(timecounter_used);
}
