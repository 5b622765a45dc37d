/* How urgent threads are. */
#pragma once

/* Scheduling classes. */
enum : int {
    SCHED_OTHER = 0,
    SCHED_FIFO = 1,
    SCHED_RR = 2,
};

/* Priorities: larger is more urgent. */
inline constexpr int schedppq = 1; /* to a run queue */
enum : int {
    PRI_IDLE = 0,
    PRI_USER = 0,
    PRI_USER_BEST = 63,
    PRI_KERNEL = 64,
    PRI_KTHREAD = 96,
    PRI_XCALL = 127,
    PRI_SOFTCLOCK = 220,
    PRI_SOFTBIO = 221,
    PRI_SOFTNET = 222,
    PRI_SOFTSERIAL = 223,
};
