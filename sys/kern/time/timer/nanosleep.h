/* Sleeping until a clock shows a time, or for a while. */
#pragma once

#include "abi/types.h"
#include "lib/libkern/list.h"

struct lwp;

/*
 * Around sleeps of the current thread that have a time of day as their limit: when somebody sets
 * the clock, they end as if that had come, and the thread looks at the clock again.
 */
class time_of_day_limit
{
public:
    explicit time_of_day_limit(bool needed);
    ~time_of_day_limit();
    time_of_day_limit(const time_of_day_limit &) = delete;
    time_of_day_limit &operator=(const time_of_day_limit &) = delete;

    static void clock_is_set();

private:
    list_link<time_of_day_limit> link_;
    lwp *const sleeper_;

    static list<time_of_day_limit, &time_of_day_limit::link_> all; /* by `itimer_mutex` */
};

/* `flags`: TIMER_ABSTIME. The rest, which may be null, is what is left of it. EINTR, EINVAL. */
extern "C" int nanosleep1(lwp *, clockid_t, int flags, timespec *wanted, timespec *rest);
