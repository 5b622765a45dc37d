/* Sleeping until a clock shows a time, or for a while. */
#pragma once

#include "abi/types.h"
#include "lib/libkern/list.h"

struct callout;
struct lwp;

/*
 * What waits for a time of day: when somebody sets the clock, its callout runs at the next tick, as
 * if that time had come, and the one who waits looks at the clock again.
 */
struct day_waiter {
    list_link<day_waiter> link;
    callout *alarm; /* null: it does not wait */
    lwp *sleeper;   /* whose sleep the callout ends; or null */

    void begin(callout *, lwp *sleeper = nullptr);
    void end();
};

void day_waiters_init();
void day_waiters_clock_is_set();

/* Around sleeps of the current thread that have a time of day as their limit. */
class time_of_day_limit
{
public:
    explicit time_of_day_limit(bool needed);
    ~time_of_day_limit() { waiter_.end(); }
    time_of_day_limit(const time_of_day_limit &) = delete;
    time_of_day_limit &operator=(const time_of_day_limit &) = delete;

private:
    day_waiter waiter_ = {};
};

/* `flags`: TIMER_ABSTIME. The rest, which may be null, is what is left of it. EINTR, EINVAL. */
extern "C" int nanosleep1(lwp *, clockid_t, int flags, timespec *wanted, timespec *rest);
