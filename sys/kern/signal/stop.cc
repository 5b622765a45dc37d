/*
 * Stopping a process. PS_STOPPING is set while its threads come to a halt, each on its way to user
 * mode, where it has nothing in hand that others wait for. So those asleep where a signal could
 * wake them are woken to leave, see in_sleep.h; the others leave when they next look for signals or
 * would fall asleep so. When none runs any more the process is stopped and its parent is told.
 */
#include "kern/auth/kauth.h"
#include "kern/process/life/exit.h"
#include "kern/process/limits/pstats.h"
#include "kern/sched/switch.h"
#include "kern/signal/fate.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/time/timer/callout.h"
#include "machine/atomic.h"

constinit callout proc_stop_ch = {};

void child_psignal(proc *p, unsigned mask)
{
    proc *parent = p->p_pptr;
    timeval user, system;
    ksiginfo ksi;

    KASSERT(mutex_owned(&proc_lock));
    if (parent->p_sflag & mask)
        return;
    ksi_without_info(&ksi, SIGCHLD);
    ksi.ksi_info._code = p->p_xsig == SIGCONT ? CLD_CONTINUED : CLD_STOPPED;
    auto &child = ksi.ksi_info._reason._child;
    child._pid = p->p_pid;
    child._uid = kauth_cred_geteuid(p->p_cred);
    child._status = p->p_xsig;
    calcru(p, &user, &system, nullptr, nullptr);
    child._utime = user.tv_sec;
    child._stime = system.tv_sec;

    /* Never two of them: a thread holds the lock of one process. */
    mutex_exit(p->p_lock);
    mutex_enter(parent->p_lock);
    kpsignal2(parent, &ksi);
    mutex_exit(parent->p_lock);
    mutex_enter(p->p_lock);
}

/* No thread runs any more, but perhaps the current one. A debugger hears of it in any case. */
static void proc_stop_done(proc *p) REQUIRES(proc_lock) LETS_GO(p->p_lock)
{
    p->p_sflag &= ~PS_STOPPING;
    p->p_stat = SSTOP;
    p->p_waited = 0;
    p->p_pptr->p_nstopchild++;
    child_psignal(p, stops_for_debugger(p) ? 0u : unsigned{PS_NOCLDSTOP});
    cv_broadcast(&p->p_pptr->p_waitcv);
}

/* Finish the stops whose last thread has ended, or was suspended, instead of stopping. */
void proc_stop_callout(void *)
{
    bool again, more = false;

    mutex_enter(&proc_lock);
    do {
        again = false;
        for (proc &p : allproc) {
            if ((p.p_flag & PK_MARKER) || (p.p_sflag & PS_STOPPING) == 0)
                continue;
            mutex_guard guard(*p.p_lock);
            if ((p.p_sflag & PS_STOPPING) == 0)
                continue;
            if (p.p_nrlwps == 0) {
                /* The child's lock is given up for the parent's: the list may have changed. */
                proc_stop_done(&p);
                again = true;
                break;
            }
            more = true;
        }
    } while (again);
    mutex_exit(&proc_lock);
    if (more)
        callout_schedule(&proc_stop_ch, 1);
}

/* Of those that wait for the process, the one that a thread would stop for, if it ran; or 0. */
static int find_stop(const proc *p) REQUIRES(p->p_lock)
{
    for (const lwp &l : p->p_lwps) {
        if (!lwp_alive(&l))
            continue;
        sigset_t stops = stopsigmask;
        const sigset_t blocked = blocked_now(&l);
        sigandset(&p->p_sigpend.sp_set, &stops);
        sigminusset(&blocked, &stops);
        if ((p->p_slflag & PSL_TRACED) == 0) {
            sigminusset(&p->p_sigctx.ps_sigcatch, &stops);
            sigminusset(&p->p_sigctx.ps_sigignore, &stops);
        }
        if (int sig = firstsig(&stops))
            return sig;
    }
    return 0;
}

void stop_if_nobody_runs(proc *p)
{
    if (p->p_nrlwps != 0 || is_stopping(p))
        return;
    const int sig = find_stop(p);
    if (sig == 0)
        return;
    show_debugger(p, &p->p_sigpend, sig);
    sigget(&p->p_sigpend, nullptr, sig, nullptr);
    p->p_xsig = sig;
    p->p_sflag = (p->p_sflag & ~PS_CONTINUED) | PS_STOPPING;
    callout_schedule(&proc_stop_ch, 1);
}

static void begin_stop(proc *p) REQUIRES(p->p_lock)
{
    p->p_sflag |= PS_STOPPING;
    membar_producer();
    /* Whatever signals they block. */
    for (lwp &l : p->p_lwps) {
        if (!lwp_alive(&l))
            continue;
        lwp_lock(&l);
        signotify(&l);
        if (l.l_stat == LSSLEEP && (l.l_flag & LW_SINTR))
            setrunnable(&l); /* unlocks it */
        else
            lwp_unlock(&l);
    }
    callout_schedule(&proc_stop_ch, 1);
}

void sigswitch(proc *p)
{
    KASSERT(mutex_owned(p->p_lock));
    KASSERT(curlwp->l_stat == LSONPROC);
    KASSERT(p->p_nrlwps > 0);

    if (!is_stopping(p)) {
        if (p->p_nrlwps == 1 && p->p_nlwps == 1)
            p->p_sflag |= PS_STOPPING;
        else
            begin_stop(p);
    }
    if (p->p_nrlwps == 1 && (p->p_sflag & PS_STOPPING)) {
        enter_proc_lock(p);
        /* A signal may have continued the process meanwhile. */
        if (p->p_nrlwps == 1 && (p->p_sflag & PS_STOPPING))
            proc_stop_done(p);
        mutex_exit(&proc_lock);
    }
    if (next_fate(curlwp) == fate::stop)
        stand_still(curlwp);
}

void proc_unstop(proc *p)
{
    KASSERT(mutex_owned(&proc_lock));
    KASSERT(mutex_owned(p->p_lock));

    p->p_stat = SACTIVE;
    p->p_sflag &= ~PS_STOPPING;
    if (!p->p_waited)
        p->p_pptr->p_nstopchild--;
    for (lwp &l : p->p_lwps) {
        lwp_lock(&l);
        if (l.l_stat == LSSTOP && (l.l_flag & LW_DBGSUSPEND) == 0)
            lwp_end_stop(&l); /* unlocks it */
        else
            lwp_unlock(&l);
    }
}
