/* Profiling: at every tick, where in its program a process is. */
#pragma once

#include "abi/types.h"

struct lwp;
struct proc;

extern "C" {
/* With the process's p_stmutex held. */
void startprofclock(proc *);
void stopprofclock(proc *);

/* From the tick, likewise: the thread's program is at `pc`. */
void addupc_intr(lwp *, vaddr_t pc);
void addupc_task(lwp *); /* the current thread owes the program a tick or more */
}
