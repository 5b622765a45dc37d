/* The clocks that programs can ask for. */
#pragma once

#include "abi/types.h"

enum : clockid_t {
    CLOCK_REALTIME = 0,
    CLOCK_VIRTUAL = 1, /* the time that a process computes; for timers only, like the next */
    CLOCK_PROF = 2,    /* and that the kernel works for it, too */
    CLOCK_MONOTONIC = 3,

    /* The CPU time of a process or a thread, whose number is the rest; 0: the caller's. */
    CLOCK_THREAD_CPUTIME_BIT = 0x20000000,
    CLOCK_PROCESS_CPUTIME_BIT = 0x40000000,
};

inline constexpr int TIMER_ABSTIME = 1; /* a time on the clock, not from now on */
