/*
 * Run queues and the policy that sets priorities. The run queue of a CPU and every thread
 * on it are guarded by its `spc_mutex`.
 */
#pragma once

#include "machine/cpu_info.h"

struct lwp;
struct proc;

extern "C" {
void runq_init();
void sched_cpuattach(cpu_info *);

void sched_enqueue(lwp *);
void sched_dequeue(lwp *);
lwp *sched_nextlwp(); /* stays on the queue */
bool sched_curcpu_runnable_p();
cpu_info *sched_takecpu(lwp *); /* where a waking thread is queued */

/* Ask for a switch if that priority beats the running thread's; may release `spc_mutex`. */
void sched_resched_cpu(cpu_info *, int priority, bool unlock);
void sched_resched_lwp(lwp *, bool unlock);

int lwp_eprio(lwp *); /* with what was lent to it */

/* Told to the policy as threads fall asleep, wake up and become runnable. */
void sched_slept(lwp *);
void sched_wakeup(lwp *);
void sched_setrunnable(lwp *);
void sched_preempted(lwp *);

void sched_schedclock(lwp *); /* a tick of the scheduler's clock is charged to it */
void sched_tick(cpu_info *);  /* the time slice is over */
}
