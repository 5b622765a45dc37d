/* The snapshots of the time, for those who keep one: see timecounter.cc. */
#pragma once

#include "kern/time/clock/bintime.h"
#include "kern/time/clock/tc.h"

struct time_snapshot {
    timecounter *th_counter;
    std::int64_t th_adjustment;    /* ns/s * 2^32 */
    std::uint64_t th_scale;        /* 2^-64 s for each count */
    std::uint32_t th_offset_count; /* what the counter said */
    bintime th_offset;             /* uptime */
    timeval th_microtime;          /* time of day */
    timespec th_nanotime;
};

struct timehands : time_snapshot {
    volatile unsigned th_generation; /* 0: being written */
};

const timehands *current_timehands();
bintime time_of_boot(); /* what uptime lacks to the time of day */

inline std::uint32_t counts_since(const time_snapshot &then)
{
    timecounter *tc = then.th_counter;
    return (tc->tc_get_timecount(tc) - then.th_offset_count) & tc->tc_counter_mask;
}

/* Whole seconds too: ticks may have stayed away for a while. */
inline void add_counts(bintime *to, std::uint64_t scale, std::uint32_t counts)
{
    const std::uint64_t low = (scale & 0xffffffff) * counts;
    const std::uint64_t high = (scale >> 32) * counts + (low >> 32);

    bintime_addx(to, high << 32 | (low & 0xffffffff));
    to->sec += high >> 32;
}
