/* Profiling: at every tick, where in its program a process is. */
#pragma once

#include "abi/types.h"
#include "kern/base/annotations.h"

struct lwp;
struct proc;

extern "C" {
void startprofclock(proc *p) REQUIRES(p->p_stmutex);
void stopprofclock(proc *p) REQUIRES(p->p_stmutex);

/* From the tick, likewise: the thread's program is at `pc`. */
void addupc_intr(lwp *l, vaddr_t pc) REQUIRES(l->l_proc->p_stmutex);
void addupc_task(lwp *); /* the current thread owes the program a tick or more */
}
