/* Scheduling, as programs ask for it. */
#pragma once

#include <cstdint>

/* Classes. */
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

struct sched_param {
    std::int32_t sched_priority;
};

/* Processor sets have numbers from 1. */
using psetid_t = std::int32_t;
enum : psetid_t {
    PS_NONE = 0,   /* all CPUs that are in no set */
    PS_MYID = -1,  /* the caller's */
    PS_QUERY = -2, /* change nothing, only tell */
};
