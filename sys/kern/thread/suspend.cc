/* Stopping threads and letting them go on, and what they do before they return to user mode. */
#include "abi/errno.h"
#include "abi/lwpctl.h"
#include "kern/process/proc.h"
#include "kern/sched/preempt.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/signal/fate.h"
#include "kern/signal/signal.h"
#include "kern/signal/syscalls.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "machine/atomic.h"
#include "machine/thread.h"

static constexpr int PRI_MIGRATE = 128; /* beats every ordinary thread */

// Asks a thread to suspend itself and does not wait until it has. The flag is acted upon when the
// thread is about to return to user mode. The thread's lock is released on every path.
int lwp_suspend(lwp *current, lwp *l)
{
    KASSERT(mutex_owned(l->l_proc->p_lock));
    KASSERT(lwp_locked(l, NULL));

    /* A thread that must go itself cannot wait for others to stop. */
    if (current->l_flag & (LW_WEXIT | LW_WCORE)) {
        lwp_unlock(l);
        return EDEADLK;
    }
    if (l->l_flag & LW_DBGSUSPEND) {
        lwp_unlock(l);
        return 0;
    }

    switch (l->l_stat) {
    case LSRUN:
    case LSONPROC:
    case LSSLEEP:
    case LSSTOP:
        lwp_set_userret(l, LW_WSUSPEND);
        // A stopped thread, or one in an interruptible sleep, has to run to notice the flag.
        // Another sleeper is left alone until its wait ends.
        if (l->l_stat == LSSTOP || (l->l_stat == LSSLEEP && (l->l_flag & LW_SINTR))) {
            setrunnable(l); /* unlocks it */
            return 0;
        }
        break;
    case LSSUSPENDED:
        break;
    default:
        lwp_unlock(l);
        return EINTR;
    }
    lwp_unlock(l);
    return 0;
}

void lwp_continue(lwp *l)
{
    KASSERT(mutex_owned(l->l_proc->p_lock));
    KASSERT(mutex_owned(l->l_mutex));

    if ((l->l_flag & LW_WREBOOT) == 0) {
        l->l_flag &= ~LW_WSUSPEND;
        // A thread that had not yet suspended itself needs no more than the cleared flag. One that
        // is also held by LW_DBGSUSPEND stays where it is.
        if (l->l_stat == LSSUSPENDED && (l->l_flag & LW_DBGSUSPEND) == 0) {
            setrunnable(l); /* unlocks it */
            return;
        }
    }
    lwp_unlock(l);
}

void lwp_end_stop(lwp *l)
{
    // If there is more to do than go on, the thread is told to look before it returns to user
    // mode.
    if (next_fate(l) != fate::go_on)
        signotify(l);
    setrunnable(l); /* unlocks it */
}

void lwp_unstop(lwp *l)
{
    proc *p = l->l_proc;

    KASSERT(mutex_owned(&proc_lock));
    KASSERT(mutex_owned(p->p_lock));

    lwp_lock(l);
    KASSERT((l->l_flag & LW_DBGSUSPEND) == 0);
    if (l->l_stat != LSSTOP) {
        lwp_unlock(l);
        return;
    }
    p->p_stat = SACTIVE;
    p->p_sflag &= ~PS_STOPPING;
    // The parent's count is of stopped children it has not waited for, so one already waited for
    // is not taken off again.
    if (!p->p_waited)
        p->p_pptr->p_nstopchild--;
    lwp_end_stop(l); /* unlocks it */
}

void lwp_migrate(lwp *l, cpu_info *target)
{
    KASSERT(lwp_locked(l, NULL));

    // A thread may have another state already and still be running on its CPU. It is then treated
    // as running, and l_cpu is left alone.
    const int state = l->l_pflag & LP_RUNNING ? int{LSONPROC} : l->l_stat;
    cpu_info *const ci = l->l_cpu;

    // A move is already pending, so only its destination changes.
    if (l->l_target_cpu) {
        l->l_target_cpu = target;
        lwp_unlock(l);
        return;
    }
    if (ci == target) {
        lwp_unlock(l);
        return;
    }

    switch (state) {
    case LSRUN:
        l->l_target_cpu = target;
        break;
    case LSSLEEP:
        l->l_cpu = target;
        break;
    case LSIDL:
    case LSSTOP:
    case LSSUSPENDED:
        l->l_cpu = target;
        // A thread on no wait channel takes the lock of its new CPU; one that still has a channel
        // keeps its present lock.
        if (!l->l_wchan) {
            lwp_unlock_to(l, target->ci_schedstate.spc_lwplock);
            return;
        }
        break;
    case LSONPROC:
        l->l_target_cpu = target;
        mutex_spin_enter(ci->ci_schedstate.spc_mutex);
        // A running thread cannot be moved from outside, so its CPU is made to reschedule.
        sched_resched_cpu(ci, PRI_MIGRATE, false);
        mutex_spin_exit(ci->ci_schedstate.spc_mutex);
        break;
    }
    lwp_unlock(l);
}

void lwp_need_userret(lwp *l)
{
    KASSERT(!cpu_intr_p());
    KASSERT(lwp_locked(l, NULL));
    // The flags set by the caller must be visible before the thread is told to look at them.
    membar_producer();
    cpu_signotify(l);
}

/* All but going on, which is what is left afterwards. */
static void meet_fate(lwp *l)
{
    proc *p = l->l_proc;

    mutex_enter(p->p_lock);
    // Signals come first, as taking them may change what next_fate() answers.
    while (int sig = issignal(l))
        postsig(sig);
    const fate next = next_fate(l);
    if (next == fate::hold_still)
        stand_still(l);
    // Released before lwp_exit(), which does not come back.
    mutex_exit(p->p_lock);
    if (next == fate::leave) {
        lwp_exit(l);
        panic("lwp_userret");
    }
    /* What had ended a wait was for no handler, which would have put the old mask back. */
    if (l->l_sigrestore)
        sigsuspendteardown(l);
}

static void update_control_block(lwp *l)
{
    // The CPU must stay the same until its index is stored.
    kpreempt_disable();
    lwp_lock(l);
    if (l->l_lwpctl) { /* a borrowed one may just have gone */
        l->l_lwpctl->lc_curcpu = l->l_cpu->ci_data.cpu_index;
        l->l_lwpctl->lc_pctr++;
    }
    l->l_flag &= ~LW_LWPCTL;
    lwp_unlock(l);
    kpreempt_enable();
}

void lwp_userret(lwp *l)
{
    KASSERT(l == curlwp);
    KASSERT(l->l_stat == LSONPROC);

    // Read afresh each time, because new flags may be set while the old ones are dealt with. The
    // thread leaves only when none is set.
    while (const unsigned flags = *const_cast<volatile unsigned *>(&l->l_flag) & LW_USERRET) {
        if (flags & ~LW_LWPCTL)
            meet_fate(l);
        // Tests l_flag again, not the copy: meet_fate() may have slept and the thread may have
        // come back on another CPU.
        if (l->l_flag & LW_LWPCTL)
            update_control_block(l);
    }
}
