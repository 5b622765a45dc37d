/*
 * Run queues and the policy that sets priorities. The run queue of a CPU and every thread
 * on it are guarded by its `spc_mutex`.
 *
 * The policy shares time by use: a thread's priority falls while it runs and recovers
 * while it does not. Threads of the real-time classes keep the priority they were given.
 */
#pragma once

#include "kern/cpu/info.h"
#include "kern/sync/mutex.h"

struct lwp;
struct proc;

/* `l_dopreempt`. */
enum : unsigned {
    DOPREEMPT_ACTIVE = 0x1,
    DOPREEMPT_COUNTED = 0x2, /* that it was put off */
};

extern "C" {
extern int sched_rrticks;      /* a time slice */
extern int sched_kpreempt_pri; /* from here on a thread is to interrupt the kernel itself */
extern int cacheht_time, skim_interval, min_catch; /* of balancing CPUs; there is one */
extern int softint_timing;                         /* account the run time of soft interrupts */

void runq_init();
void sched_cpuattach(cpu_info *);
void sched_init(); /* who may change how threads are scheduled */

void sched_enqueue(lwp *l) REQUIRES(l);
void sched_dequeue(lwp *l) REQUIRES(l);
void sched_wake(lwp *l)
    REQUIRES(l); /* back to work, with its old lock held and its new one not yet */
bool sched_curcpu_runnable_p();

/* Where a waking thread is queued. */
inline cpu_info *sched_takecpu(const lwp *l)
{
    return head_of(l)->l_cpu;
}

/* Ask for a switch if that priority beats the running thread's. `unlock`: releases `spc_mutex`. */
void sched_resched_cpu(cpu_info *ci, int priority, bool unlock)
    REQUIRES(ci->ci_schedstate.spc_mutex);
void sched_resched_lwp(lwp *l, bool unlock) REQUIRES(l);

/* The policy. */
void resetpriority(lwp *l) REQUIRES(l);
void sched_schedclock(lwp *); /* a tick of the scheduler's clock is charged to it */
void sched_tick(cpu_info *);  /* the time slice is over */
void sched_setrunnable(lwp *l) REQUIRES(l);
void sched_nice(proc *p, int nice) REQUIRES(p->p_lock); /* 20 is neutral */
void sched_proc_fork(proc *parent, proc *child) REQUIRES(parent->p_lock);
void sched_proc_exit(proc *parent, proc *child);
void sched_lwp_fork(lwp *parent, lwp *child);
void sched_lwp_collect(lwp *);
void sched_vforkexec(lwp *, bool same_cpu);

/*
 * The run queue's lock, for who holds another one of its level already: neither the level nor the
 * CPU's count of locks has to move. Whichever is released last is released the usual way.
 */
inline void runq_lock(schedstate_percpu *spc) ACQUIRES(*spc->spc_mutex) UNCHECKED_LOCKS
{
    if (spc->spc_mutex->mtx_lock != 0)
        mutex_spin_retry(spc->spc_mutex);
    spc->spc_mutex->mtx_lock = 1;
}

inline void runq_unlock(schedstate_percpu *spc) RELEASES(*spc->spc_mutex) UNCHECKED_LOCKS
{
    spc->spc_mutex->mtx_lock = 0;
}

void sched_print_runqueue(void (*print)(const char *, ...));

/* Moments at which this policy has nothing to do. */
inline void sched_rqinit() {}
inline void sched_idle() {}
inline void sched_newts(lwp *) {}
inline void sched_oncpu(lwp *) {}
inline void sched_preempted(lwp *) {}
inline void sched_slept(lwp *) {}
inline void sched_wakeup(lwp *) {}
}
