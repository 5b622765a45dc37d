/*
 * Adds one resource usage record to another: times with a carry into seconds, the largest resident
 * size by taking the maximum, and the remaining counts by plain sums.
 */
#include "kern/process/pstats.h"

static void add_time(timeval *sum, const timeval &time)
{
    sum->tv_sec += time.tv_sec;
    sum->tv_usec += time.tv_usec;
    // With both microsecond parts below 1000000 the sum stays below 2000000, so one carry is
    // enough: 700000 + 600000 becomes one second and 300000.
    if (sum->tv_usec >= 1000000) {
        sum->tv_usec -= 1000000;
        sum->tv_sec++;
    }
}

void ruadd(rusage *to, const rusage *more)
{
    static constexpr std::int32_t rusage::*counts[] = {
        &rusage::ru_ixrss,  &rusage::ru_idrss,  &rusage::ru_isrss,    &rusage::ru_minflt,
        &rusage::ru_majflt, &rusage::ru_nswap,  &rusage::ru_inblock,  &rusage::ru_oublock,
        &rusage::ru_msgsnd, &rusage::ru_msgrcv, &rusage::ru_nsignals, &rusage::ru_nvcsw,
        &rusage::ru_nivcsw,
    };

    add_time(&to->ru_utime, more->ru_utime);
    add_time(&to->ru_stime, more->ru_stime);
    if (more->ru_maxrss > to->ru_maxrss)
        to->ru_maxrss = more->ru_maxrss;
    for (auto count : counts)
        to->*count += more->*count;
}
