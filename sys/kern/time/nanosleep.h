/* Sleeping until a clock shows a time, or for a while. */
#pragma once

#include "abi/types.h"

struct lwp;

/* `flags`: TIMER_ABSTIME. The rest, which may be null, is what is left of it. EINTR, EINVAL. */
extern "C" int nanosleep1(lwp *, clockid_t, int flags, timespec *wanted, timespec *rest);
