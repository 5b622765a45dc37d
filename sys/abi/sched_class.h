/* Scheduling classes and their priorities. */
#pragma once

enum : int {
    SCHED_NONE = -1, /* in a request: as it is */
    SCHED_OTHER = 0, /* by use of the CPU */
    SCHED_FIFO = 1,  /* real time, until it sleeps */
    SCHED_RR = 2,    /* real time, by turns */
};

/* Priorities of the real-time classes. */
inline constexpr int SCHED_PRI_NONE = -1; /* in a request: as it is */
inline constexpr int SCHED_PRI_MIN = 0;
inline constexpr int SCHED_PRI_MAX = 63;
