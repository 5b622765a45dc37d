/*
 * The record of a CPU: the processor's own part, then what the core keeps there.
 *
 * The current thread stands in a register for as long as the kernel runs, and its first
 * word is its CPU, so both are a load away at most.
 */
#pragma once

#include "kern/sched/cpu_data.h"
#include "machine/md.h"

struct cpu_info : cpu_md {
    cpu_data ci_data;
    schedstate_percpu ci_schedstate;
};

extern "C" {
extern cpu_info cpu_info_store;
register lwp *curlwp asm("$24");
}

inline cpu_info *curcpu()
{
    return *reinterpret_cast<cpu_info *volatile *>(curlwp);
}
