/*
 * Posting signals.
 *
 * A signal becomes pending for a thread or for its process, and then some thread is made to
 * look: at its next return to user mode, or at once when its sleep can be interrupted. Stopping
 * and continuing, and the end by SIGKILL, also change the process's state right here.
 */
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/life/exit.h"
#include "kern/process/life/fork.h"
#include "kern/process/life/watcher.h"
#include "kern/sched/switch.h"
#include "kern/signal/fate.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/ratecheck.h"
#include "machine/atomic.h"

void signotify(lwp *l)
{
    lwp_set_userret(l, LW_PENDSIG);
}

/* By the thread's state; it is locked and will be unlocked. */
static bool wake_for_signal(lwp *l, std::uint32_t prop) RELEASES(l) REQUIRES(l->l_proc->p_lock)
{
    switch (l->l_stat) {
    case LSRUN:
    case LSONPROC:
        lwp_unlock(l);
        return true;
    case LSSLEEP:
        if ((l->l_flag & LW_SINTR) == 0)
            break;
        setrunnable(l); /* unlocks it */
        return true;
    case LSSUSPENDED:
        /* There may be no other thread to end the process. */
        if ((prop & SIGP_KILL) == 0 || ((prop & SIGP_CANTMASK) == 0 && (l->l_flag & LW_WCORE) == 0))
            break;
        lwp_continue(l); /* unlocks it */
        return true;
    case LSSTOP:
        if (prop & SIGP_STOP)
            break;
        setrunnable(l); /* unlocks it */
        return true;
    }
    lwp_unlock(l);
    return false;
}

bool sigpost(lwp *l, bool by_default, std::uint32_t prop, int sig)
{
    KASSERT_TEXT(mutex_owned(l->l_proc->p_lock), "mutex_owned(p->p_lock)");
    if (l->l_stat == LSZOMB)
        return false;

    lwp_lock(l);
    if (l->l_flag & LW_DBGSUSPEND) {
        if ((prop & SIGP_KILL) == 0) {
            lwp_unlock(l);
            return false;
        }
        l->l_flag &= ~LW_DBGSUSPEND;
    }
    signotify(l);
    const sigset_t all_blocked = blocked_now(l);
    const bool blocked = sigismember(&all_blocked, sig);
    if (blocked && !((prop & SIGP_CONT) && l->l_stat == LSSTOP)) {
        lwp_unlock(l);
        return false;
    }
    if ((prop & SIGP_KILL) && by_default)
        hurry_to_end(l);
    return wake_for_signal(l, prop);
}

/* A thread that waits for just this signal; null: none. */
static lwp *find_waiter(proc *p, int sig, lwpid_t lid) REQUIRES(p->p_lock)
{
    for (lwp &l : p->p_sigwaiters)
        if ((lid == 0 || l.l_lid == lid) && sigismember(&l.l_sigwaitset, sig))
            return &l;
    return nullptr;
}

/* Hand it to a thread that waits for it; it never becomes pending. */
static bool give_to_waiter(proc *p, const ksiginfo *ksi, lwpid_t lid) REQUIRES(p->p_lock)
{
    lwp *l = find_waiter(p, ksi->ksi_info._signo, lid);

    if (!l)
        return false;
    KASSERT(l->l_sigwaited);
    l->l_sigwaited->ksi_info = ksi->ksi_info;
    l->l_sigwaited->ksi_file = ksi->ksi_file;
    l->l_sigwaited = nullptr;
    list<lwp, &lwp::l_sigwaiter>::remove(l);
    cv_signal(&l->l_sigcv);
    return true;
}

static void offer_to_all(proc *p, bool by_default, std::uint32_t prop, int sig) REQUIRES(p->p_lock)
{
    constexpr int MANY = 100;
    const bool is_crowd = p->p_nlwps >= MANY && (prop & SIGP_TOALL) == 0;

    membar_producer(); /* the signal is pending before any thread is told to look */
    for (lwp &l : p->p_lwps) {
        /*
         * Thousands of threads may hold back what a timer sends again and again. They are not told,
         * as they look when they no longer do.
         */
        if (is_crowd && is_blocked_now(&l, sig))
            continue;
        if (sigpost(&l, by_default, prop, sig) && (prop & SIGP_TOALL) == 0)
            break;
    }
}

void offer_what_is_left(proc *p, const lwp *but)
{
    sigset_t left = p->p_sigpend.sp_set;

    for (lwp &l : p->p_lwps) {
        if (&l == but)
            continue;
        const sigset_t blocked = blocked_now(&l);
        sigset_t for_it = left;
        sigminusset(&blocked, &for_it);
        while (const int sig = firstsig(&for_it)) {
            const bool by_default = !sigismember(&p->p_sigctx.ps_sigcatch, sig);

            sigdelset(&for_it, sig);
            if (sigpost(&l, by_default, sigprop[sig], sig)) {
                sigandset(&blocked, &left); /* it takes all that it can */
                break;
            }
        }
        if (firstsig(&left) == 0)
            return;
    }
}

void offer_to_other_threads(const lwp *l)
{
    if (l->l_proc->p_nlwps > 1 && has_signals(l))
        offer_what_is_left(l->l_proc, l);
}

static void leave_stop(proc *p) REQUIRES(proc_lock, p->p_lock)
{
    if (p->p_stat == SSTOP && p->p_waited == 0)
        p->p_pptr->p_nstopchild--;
    p->p_stat = SACTIVE;
    p->p_sflag &= ~PS_STOPPING;
}

namespace
{
/* What is left to do with a signal for the whole process. */
enum class next_step { nothing, offer, pend_and_offer };
} // namespace

static next_step change_stopped_process(proc *p, bool traced, bool by_default, std::uint32_t prop,
                                        int sig) REQUIRES(proc_lock) LETS_GO(p->p_lock)
{
    if (traced && sig != SIGKILL)
        return next_step::nothing; /* recorded for the debugger */
    if (sig == SIGKILL || (prop & SIGP_CONT)) {
        leave_stop(p);
        if (traced)
            return next_step::offer;
        if (prop & SIGP_CONT) {
            p->p_xsig = SIGCONT;
            p->p_sflag |= PS_CONTINUED;
            child_psignal(p, stops_for_debugger(p) ? 0u : unsigned{PS_NOCLDSTOP});
            cv_broadcast(&p->p_pptr->p_waitcv);
            if (P_ZOMBIE(p))
                return next_step::nothing; /* the process's lock was given up for the parent's */
            if (by_default)
                return next_step::offer;
        }
        return next_step::pend_and_offer;
    }
    return prop & SIGP_STOP ? next_step::nothing : next_step::pend_and_offer;
}

static next_step for_process(proc *p, bool traced, bool by_default, std::uint32_t prop, int sig)
    REQUIRES(proc_lock) LETS_GO(p->p_lock)
{
    if (is_stopping(p))
        return change_stopped_process(p, traced, by_default, prop, sig);
    if (traced)
        return next_step::offer; /* pending already */
    if ((prop & SIGP_CONT) && by_default)
        return next_step::nothing; /* the process is running */
    return next_step::pend_and_offer;
}

/*
 * Whether no thread that lives would take the signal now. Then one that does nothing by default
 * waits all the same: the process may be about to wait for it.
 */
static bool is_blocked(const proc *p, int sig, lwpid_t lid) REQUIRES(p->p_lock)
{
    for (const lwp &l : p->p_lwps)
        if (!is_blocked_now(&l, sig) && (lid == 0 || l.l_lid == lid) && l.l_stat != LSZOMB)
            return false;
    return true;
}

/* Whether it will do nothing by default now, as a program holds it back or waits for it. */
static bool is_held_back(proc *p, int sig, lwpid_t lid) REQUIRES(p->p_lock)
{
    return is_blocked(p, sig, lid) || find_waiter(p, sig, lid);
}

/*
 * Whether a signal about a file has to be posted. One that the process ignores has not, and one
 * that was posted in this tick is about the new file now. There may be hundreds of such processes
 * and files, and nobody else runs meanwhile. In a later tick the thread that was told may sleep
 * where no signal wakes it, and another one can take it.
 */
static bool is_news(proc *p, const ksiginfo *ksi) REQUIRES(p->p_lock)
{
    const int sig = ksi->ksi_info._signo;
    ksiginfo *waiting = sigpeek(&p->p_sigpend, sig);

    if (waiting && waiting->ksi_file && waiting->ksi_tick == ksi->ksi_tick) {
        waiting->ksi_info = ksi->ksi_info;
        waiting->ksi_file = ksi->ksi_file;
        waiting->ksi_flags &= ~KSI_SHOWN;
        return false;
    }
    follow_shared_action(p, sig);
    const bool traced = (p->p_slflag & PSL_TRACED) && !sigismember(&p->p_sigctx.ps_sigpass, sig);
    return traced || !sigismember(&p->p_sigctx.ps_sigignore, sig) ||
           (sig_is_default(action_of(p, sig)) && is_held_back(p, sig, 0));
}

int kpsignal2(proc *p, ksiginfo *ksi)
{
    const int sig = ksi->ksi_info._signo;
    const std::uint32_t prop = sigprop[sig];
    ksiginfo_queue dead;
    ksiginfo *record = nullptr;
    int error = 0;

    KASSERT(!cpu_intr_p());
    KASSERT(mutex_owned(&proc_lock));
    KASSERT(mutex_owned(p->p_lock));
    KASSERT((ksi->ksi_flags & KSI_QUEUED) == 0);
    KASSERT(sig > 0 && sig < NSIG);

    if (p->p_stat != SACTIVE && p->p_stat != SSTOP) {
        if (sig == SIGKILL && p->p_stat == SDYING)
            sigaddset(&p->p_sigpend.sp_set, SIGKILL); /* see ends_at_once() */
        return 0;
    }
    if (p->p_klist != nullptr)
        proc_watcher->signalled(p, sig);

    follow_shared_action(p, sig);
    const lwpid_t lid = prop & SIGP_TOALL ? 0 : ksi->ksi_lid;
    const bool traced = (p->p_slflag & PSL_TRACED) && (ksi->ksi_flags & KSI_SHOWN) == 0 &&
                        !sigismember(&p->p_sigctx.ps_sigpass, sig);
    const bool by_default = traced || !sigismember(&p->p_sigctx.ps_sigcatch, sig);
    const bool ignored = sigismember(&p->p_sigctx.ps_sigignore, sig);
    const bool may_wait = ignored && sig_is_default(action_of(p, sig)); /* where it is blocked */
    const bool blocked = (may_wait || (prop & SIGP_CONT)) && is_blocked(p, sig, lid);

    if (!traced) {
        if (ignored && !(may_wait && (blocked || find_waiter(p, sig, lid))))
            return 0;
        if (by_default && (prop & SIGP_TTYSTOP) && p->p_pgrp->pg_jobc == 0 &&
            !is_held_back(p, sig, lid))
            return 0; /* no parent would continue the process */
        if (by_default && (prop & SIGP_KILL) && p->p_nice > NZERO && !is_held_back(p, sig, lid))
            p->p_nice = NZERO;
    }
    if (prop & SIGP_CONT)
        sigclear(&p->p_sigpend, &stopsigmask, &dead);
    if (prop & SIGP_STOP)
        sigclear(&p->p_sigpend, &contsigmask, &dead);

    if ((prop & SIGP_CANTMASK) == 0 && !is_stopping(p) && give_to_waiter(p, ksi, lid)) {
        ksiginfo_queue_drain(&dead);
        return 0;
    }

    /*
     * Without memory, or with a full queue, the signal comes without what is known of it: it is
     * pending all the same, and somebody has to be told.
     */
    if ((ksi->ksi_flags & KSI_EMPTY) == 0)
        record = ksiginfo_alloc(p, ksi);
    if (lid) {
        if (lwp *l = lwp_find(p, lid)) {
            error = sigput(&l->l_sigpend, p, sig, record);
            membar_producer();
            sigpost(l, by_default, prop, sig);
        }
    } else {
        if (traced)
            error = sigput(&p->p_sigpend, p, sig, record);
        const next_step step = for_process(p, traced, by_default && !blocked, prop, sig);
        if (step == next_step::pend_and_offer)
            error = sigput(&p->p_sigpend, p, sig, record);
        if (step != next_step::nothing)
            offer_to_all(p, by_default, prop, sig);
    }
    ksiginfo_free(record); /* unless it is queued */
    if (prop & SIGP_STOP)
        stop_if_nobody_runs(p);
    ksiginfo_queue_drain(&dead);
    return sig == SIGKILL ? 0 : error;
}

static void send_number(proc *p, lwpid_t lid, int sig) REQUIRES(proc_lock)
{
    ksiginfo ksi;

    ksi_without_info(&ksi, sig);
    ksi.ksi_flags = KSI_EMPTY;
    ksi.ksi_lid = lid;
    mutex_guard guard(*p->p_lock);
    kpsignal2(p, &ksi);
}

void psignal(proc *p, int sig)
{
    send_number(p, 0, sig);
}

void psignal_thread(lwp *l, int sig)
{
    send_number(l->l_proc, l->l_lid, sig);
}

void kpsignal(proc *p, ksiginfo *ksi, void *data)
{
    KASSERT(mutex_owned(&proc_lock));
    mutex_guard guard(*p->p_lock);
    ksi->ksi_file = data;
    ksi->ksi_tick = getticks();
    if (data && (p->p_sflag & PS_WEXIT) == 0 && !is_news(p, ksi)) {
        if (p->p_klist != nullptr)
            proc_watcher->signalled(p, ksi->ksi_info._signo);
        return;
    }
    kpsignal2(p, ksi);
}

void kpgsignal(pgrp *group, ksiginfo *ksi, void *data, int checkctty)
{
    if (!group)
        return;
    for (proc &p : group->pg_members)
        if (!checkctty || (p.p_lflag & PL_CONTROLT)) {
            kpsignal(&p, ksi, data);
            signal_unborn_children(&p, ksi->ksi_info._signo);
        }
}

void pgsignal(pgrp *group, int sig, int checkctty)
{
    ksiginfo ksi;

    ksi_without_info(&ksi, sig);
    ksi.ksi_flags = KSI_EMPTY;
    kpgsignal(group, &ksi, nullptr, checkctty);
}

void killproc(proc *p, const char *why)
{
    KASSERT(mutex_owned(&proc_lock));
    static constinit message_limit limit = {};
    if (limit.allows())
        log(LOG_ERR, "pid %d was killed: %s\n", p->p_pid, why);
    uprintf_locked("sorry, pid %d was killed: %s\n", p->p_pid, why);
    psignal(p, SIGKILL);
}
