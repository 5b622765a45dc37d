/*
 * Works out from flags and pending signals what a thread must do next, and puts it to rest when
 * the answer is to stop or be suspended. The order of the tests in next_fate() is the priority.
 * stand_still() gives up the big lock and p_lock while the thread is off the CPU and holds them
 * again on return, so its callers must ask next_fate() again.
 */
#include "kern/signal/fate.h"
#include "kern/cpu/pcu.h"
#include "kern/sched/switch.h"
#include "kern/signal/signal_impl.h"
#include "kern/sync/biglock.h"

fate next_fate(const lwp *l)
{
    const proc *p = l->l_proc;

    if (l->l_flag & LW_WEXIT)
        return fate::leave;
    if (l->l_flag & LW_WCORE)
        return fate::hold_still;
    if (p->p_sflag & PS_WEXIT)
        return fate::go_on;
    if (sigismember(&p->p_sigpend.sp_set, SIGKILL))
        return fate::killed;
    if (p->p_sflag & PS_WCORE)
        return fate::go_on;
    if (is_stopping(p))
        return fate::stop;

    if (has_signals(l)) {
        const sigset_t blocked = blocked_now(l);
        if (firstsig_without(&l->l_sigpend.sp_set, &blocked) ||
            firstsig_without(&p->p_sigpend.sp_set, &blocked))
            return fate::take_signal;
    }
    return l->l_flag & (LW_WSUSPEND | LW_WREBOOT) ? fate::suspended : fate::go_on;
}

void stand_still(lwp *l)
{
    const bool stopped = next_fate(l) == fate::stop;
    int biglocks;

    KASSERT(mutex_owned(l->l_proc->p_lock));
    if (!stopped)
        pcu_save_all(l); /* for a core file */
    _kernel_unlock(0, &biglocks);
    // Counted out before the broadcast, so that a waiter finds the lower number. Nothing here
    // counts the thread in again after the switch.
    l->l_proc->p_nrlwps--;
    cv_broadcast(&l->l_proc->p_lwpcv); /* for who waits until all stand still */
    lwp_lock(l);
    l->l_stat = stopped ? LSSTOP : LSSUSPENDED;
    lwp_unlock(l);
    mutex_exit(l->l_proc->p_lock);
    switch_away(l);
    if (biglocks)
        _kernel_lock(biglocks);
    mutex_enter(l->l_proc->p_lock);
}
