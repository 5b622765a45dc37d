/* Who used the CPU lately, and how many threads wanted to: counted once a second. */
#pragma once

#include "abi/loadavg.h"
#include "abi/types.h"
#include "kern/base/annotations.h"

struct lwp;
struct proc;

/* Fixed point: 2048 is 1. */
inline constexpr unsigned FSHIFT = 11;
inline constexpr unsigned FSCALE = 1 << FSHIFT;
inline constexpr unsigned ccpu = 1948; /* what a second leaves of a share of the CPU */

extern "C" {
extern loadavg averunnable;
extern unsigned sched_pstats_ticks;

void sched_pstats(); /* once a second */

/* The signal that a process gets for having run so many seconds, or 0. */
int sched_limit_signal(proc *p, std::uint64_t seconds) REQUIRES(p->p_lock);

/* The policy's part of a thread's second; `batch`: it ran more than it slept, again. */
void sched_pstats_hook(lwp *l, bool batch) REQUIRES(l);
}
