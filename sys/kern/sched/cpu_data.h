/* What the core keeps for each CPU. */
#pragma once

#include "abi/types.h"

struct lwp;

/* Counters, idle thread and whatever else hangs off a CPU. */
struct cpu_data {
    unsigned cpu_index;
    lwp *cpu_onproc; /* running or just interrupted here; never a soft-interrupt thread */
    lwp *cpu_idlelwp;
    int cpu_biglock_count;
    lwp *cpu_biglock_wanted;
    unsigned cpu_psz_read_depth; /* nesting of passive-serialisation read sections */
    std::uint64_t cpu_nintr;
    std::uint64_t cpu_nsyscall;
    std::uint64_t cpu_nswtch;
    std::uint64_t cpu_ntrap;
    std::uint64_t cpu_nsoft;
};

struct schedstate_percpu {
    int spc_flags;
    int spc_curpriority;
};
