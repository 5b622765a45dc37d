/* Sleeping until a clock shows a time, or for a while. */
#pragma once

#include "abi/types.h"

struct lwp;

/* The wait channel of those who sleep until a time of day: woken when somebody sets the clock. */
extern const char time_of_day_sleepers;

/* `flags`: TIMER_ABSTIME. The rest, which may be null, is what is left of it. EINTR, EINVAL. */
extern "C" int nanosleep1(lwp *, clockid_t, int flags, timespec *wanted, timespec *rest);
