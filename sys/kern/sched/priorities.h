/* How urgent threads are. */
#pragma once

#include "abi/sched_class.h"

/* Priorities: larger is more urgent. */
inline constexpr int schedppq = 1; /* to a run queue */
enum : int {
    PRI_IDLE = 0,
    PRI_USER = 0,
    PRI_USER_BEST = 63,
    PRI_KERNEL = 64,
    PRI_KTHREAD = 96,
    PRI_XCALL = 127,
    PRI_REALTIME = 128, /* and above it what programs ask for in the real-time classes */
    PRI_SOFTCLOCK = 220,
    PRI_SOFTBIO = 221,
    PRI_SOFTNET = 222,
    PRI_SOFTSERIAL = 223,
};
