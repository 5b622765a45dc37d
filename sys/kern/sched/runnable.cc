/*
 * Threads that become runnable, and those that must not run any more before a reboot. Also
 * the synchronisation object of every thread that does not sleep.
 */
#include "kern/process/proc.h"
#include "kern/sched/preempt.h"
#include "kern/sched/priorities.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/signal/signal.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"

constinit const syncobj sched_syncobj = {
    .sobj_flag = SOBJ_SLEEPQ_SORTED,
    .sobj_unsleep = sched_unsleep,
    .sobj_changepri = sched_changepri,
    .sobj_lendpri = sched_lendpri,
    .sobj_owner = syncobj_noowner,
};

void sched_unsleep(lwp *l, bool)
{
    lwp_unlock(l);
    panic("sched_unsleep");
}

/* Change what the effective priority is made of, where the thread stands by it. */
template <void (*change)(lwp *, int)>
static void runq_reprioritise(lwp *l, int priority) REQUIRES(l)
{
    cpu_info *ci = l->l_cpu;
    schedstate_percpu *spc = &ci->ci_schedstate;

    KASSERT(lwp_locked(l, NULL));
    if (l->l_stat == LSRUN) {
        KASSERT(lwp_locked(l, spc->spc_mutex));
        sched_dequeue(l);
        change(l, priority);
        sched_enqueue(l);
        sched_resched_lwp(l, false);
    } else if (l->l_stat == LSONPROC) {
        KASSERT(lwp_locked(l, spc->spc_lwplock));
        change(l, priority);
        mutex_spin_enter(spc->spc_mutex);
        if (l == ci->ci_data.cpu_onproc)
            spc->spc_curpriority = lwp_eprio(l);
        sched_resched_cpu(ci, spc->spc_maxpriority, false);
        mutex_spin_exit(spc->spc_mutex);
    } else {
        change(l, priority);
    }
}

static void set_own_priority(lwp *l, int priority) REQUIRES(l)
{
    l->l_priority = priority;
}

static void set_ceiling(lwp *l, int priority) REQUIRES(l)
{
    l->l_protectprio = priority;
    lwp_set_loan(l, l->l_inheritedprio);
}

void sched_changepri(lwp *l, int priority)
{
    runq_reprioritise<set_own_priority>(l, priority);
}

void sched_lendpri(lwp *l, int priority)
{
    runq_reprioritise<lwp_set_loan>(l, priority);
}

void sched_protectpri(lwp *l, int priority)
{
    runq_reprioritise<set_ceiling>(l, priority);
}

/* Back to work. Its lock is another one then; the caller has the old one. */
static void wake_and_unlock(lwp *l) RELEASES(l) UNCHECKED_LOCKS
{
    kmutex *old_lock = l->l_mutex;

    sched_wake(l);
    mutex_spin_exit(old_lock);
}

void setrunnable(lwp *l)
{
    proc *p = l->l_proc;

    KASSERT((l->l_flag & LW_IDLE) == 0);
    KASSERT((l->l_flag & LW_DBGSUSPEND) == 0);
    KASSERT(mutex_owned(p->p_lock));
    KASSERT(lwp_locked(l, NULL));
    KASSERT(l->l_mutex != l->l_cpu->ci_schedstate.spc_mutex);

    switch (l->l_stat) {
    case LSSTOP:
        p->p_nrlwps++;
        break;
    case LSSUSPENDED:
        KASSERT(lwp_locked(l, l->l_cpu->ci_schedstate.spc_lwplock));
        l->l_flag &= ~LW_WSUSPEND;
        p->p_nrlwps++;
        cv_broadcast(&p->p_lwpcv);
        break;
    case LSSLEEP:
        KASSERT(l->l_wchan != NULL);
        break;
    case LSIDL:
        KASSERT(lwp_locked(l, l->l_cpu->ci_schedstate.spc_lwplock));
        break;
    default:
        panic("setrunnable: lwp %p state was %d", (void *)l, l->l_stat);
    }

    /* Stopped in its sleep, it has to be taken off what it sleeps on. */
    if (l->l_wchan) {
        l->l_stat = LSSLEEP;
        lwp_unsleep(l, true);
        return;
    }

    /* The thread has not left the CPU yet. */
    if (l->l_pflag & LP_RUNNING) {
        l->l_slptime = 0;
        l->l_stat = LSONPROC;
        lwp_unlock(l);
        return;
    }

    wake_and_unlock(l);
}

/* The thread suspends itself when it next tries to return to user mode. */
static void suspend_for_reboot(lwp *l) REQUIRES(l->l_proc->p_lock)
{
    lwp_lock(l);
    lwp_set_userret(l, LW_WREBOOT);
    if (l->l_stat == LSSLEEP && (l->l_flag & LW_SINTR))
        setrunnable(l);
    else
        lwp_unlock(l);
}

static void suspend_process(proc &p) REQUIRES(proc_lock)
{
    mutex_guard guard(*p.p_lock);

    if (p.p_flag & PK_SYSTEM)
        return;
    if (p.p_stat != SSTOP) {
        if (p.p_stat != SZOMB && p.p_stat != SDEAD) {
            p.p_pptr->p_nstopchild++;
            p.p_waited = 0;
        }
        p.p_stat = SSTOP;
    }
    for (lwp &l : p.p_lwps)
        if (&l != curlwp)
            suspend_for_reboot(&l);
}

void suspendsched()
{
    {
        mutex_guard guard(proc_lock);
        for (proc &p : allproc)
            if ((p.p_flag & PK_MARKER) == 0)
                suspend_process(p);
    }

    /* Threads in user mode have to come into the kernel. */
    kpreempt_disable();
    cpu_info *ci = curcpu();
    mutex_spin_enter(ci->ci_schedstate.spc_mutex);
    sched_resched_cpu(ci, PRI_KERNEL, false);
    mutex_spin_exit(ci->ci_schedstate.spc_mutex);
    kpreempt_enable();
}
