/*
 * The record of a CPU: the processor's own part, then what the core keeps there.
 *
 * The first word of the current thread is its CPU, so this is a load away at most.
 */
#pragma once

#include "kern/cpu/data.h"
#include "kern/thread/head.h"
#include "machine/md.h"

struct cpu_info : cpu_md {
    cpu_data ci_data;
    schedstate_percpu ci_schedstate;
};

extern "C" {
extern cpu_info cpu_info_store;
}

inline cpu_info *curcpu()
{
    return *const_cast<cpu_info *volatile *>(&head_of(curlwp)->l_cpu);
}

/* Is this an interrupt handler? */
inline bool cpu_intr_p()
{
    return curcpu()->ci_idepth != 0;
}
