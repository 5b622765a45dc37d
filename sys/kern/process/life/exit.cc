#include "kern/process/life/exit.h"
#include "kern/auth/kauth.h"
#include "kern/cpu/pcu.h"
#include "kern/hook/hooks.h"
#include "kern/hook/moments.h"
#include "kern/hook/tracer.h"
#include "kern/process/accounting.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/life/emul.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/life/specific.h"
#include "kern/process/life/watcher.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/process/syscalls.h"
#include "kern/sched/priorities.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/signal/fate.h"
#include "kern/signal/ksiginfo.h"
#include "kern/signal/signal.h"
#include "kern/signal/sigset.h"
#include "kern/thread/life.h"
#include "kern/thread/lwpctl.h"
#include "kern/thread/ras.h"
#include "kern/thread/specific.h"
#include "kern/time/timer/profclock.h"
#include "kern/time/timer/ptimer.h"
#include "machine/thread.h"
#include "uvm/glue.h"
#include <initializer_list>
#include <utility>

void hurry_to_end(lwp *l)
{
    if (l->l_class == SCHED_OTHER && l->l_priority < PRI_USER_BEST)
        l->l_syncobj->sobj_changepri(l, PRI_USER_BEST);
}

void tell_to_exit(lwp *l, bool hurry)
{
    lwp_lock(l);
    lwp_set_userret(l, LW_WEXIT);
    if (hurry)
        hurry_to_end(l);
    const bool sleeps = l->l_stat == LSSLEEP && (l->l_flag & LW_SINTR);
    if (sleeps || l->l_stat == LSSUSPENDED || l->l_stat == LSSTOP) {
        l->l_flag &= ~LW_DBGSUSPEND;
        setrunnable(l); /* unlocks it */
        return;
    }
    lwp_unlock(l);
}

/* Tell the other threads to end, and collect those that have. More may have appeared meanwhile. */
static void end_others(lwp *l, unsigned round) LETS_GO(l->l_proc->p_lock)
{
    proc *p = l->l_proc;
    /*
     * A tick of the clock may make a thread less urgent again at once. But one in a long call must
     * not go before all others until that ends.
     */
    const bool hurry = round < 3;

    for (lwp &other : p->p_lwps)
        if (&other != l)
            tell_to_exit(&other, hurry);
    while (p->p_nlwps > 1 && lwp_wait(l, 0, nullptr, true) == 0)
        continue;
}

bool exit_other_lwps(lwp *l)
{
    proc *p = l->l_proc;
    mutex_guard guard(*p->p_lock);

    for (unsigned round = 0;; round++) {
        if (is_last(next_fate(l)))
            return false;
        if (p->p_nlwps == 1)
            break;
        end_others(l, round);
    }
    offer_what_is_left(p, nullptr); /* of what the others were told */
    return true;
}

void enter_proc_lock(proc *p)
{
    if (mutex_tryenter(&proc_lock))
        return;
    mutex_exit(p->p_lock);
    mutex_enter(&proc_lock);
    mutex_enter(p->p_lock);
}

void stop_for_a_look(proc *p)
{
    lwp *l = curlwp;
    ksiginfo_queue continuations;

    sigclearall(p, &contsigmask, &continuations);
    enter_proc_lock(p);
    p->p_waited = 0;
    p->p_pptr->p_nstopchild++;
    p->p_stat = SSTOP;
    cv_broadcast(&p->p_pptr->p_waitcv);
    mutex_exit(&proc_lock);

    /* Signals that do not continue the process wake the thread for a moment. */
    while (p->p_stat == SSTOP) {
        lwp_lock(l);
        p->p_nrlwps--;
        l->l_stat = LSSTOP;
        lwp_unlock(l);
        mutex_exit(p->p_lock);
        switch_away(l);
        mutex_enter(p->p_lock);
    }
    ksiginfo_queue_drain(&continuations);
}

/* What the process has that needs no lock to be given back. It may take long. */
static void proc_release_belongings(lwp *l)
{
    proc *p = l->l_proc;

    if (p->p_timers)
        ptimers_free(p, TIMERS_ALL);
    ras_purgeall();
    call_all(at_lwp_exit, l);
    call_all(at_exit, p);
    doexithooks(p);
    sigactsfree(p->p_sigacts);
    p->p_sigacts = nullptr;
    acct_process(l);
    if (p->p_tracep != nullptr) {
        mutex_guard guard(ktrace_lock);
        ktracer->release(p);
    }
}

static void release_memory(proc *p)
{
    ruspace(p);
    uvm_proc_exit(p);
    if (p->p_stflag & PST_PROFIL) {
        mutex_spin_guard guard(p->p_stmutex);
        stopprofclock(p);
    }
}

void wake_vfork_parent(lwp *l)
{
    proc *p = l->l_proc;

    l->l_lwpctl = nullptr; /* was borrowed */
    p->p_lflag &= ~PL_PPWAIT;
    lwp *parent = std::exchange(p->p_vforklwp, nullptr);
    parent->l_vforkwaiting = false;
    cv_broadcast(&parent->l_waitcv);
}

/* Children that the process lent to debuggers do not come back to it, and see that it is gone. */
static void forget_lent_children(const proc *p) REQUIRES(proc_lock)
{
    for (auto *processes : {&allproc, &zombproc})
        for (proc &other : *processes)
            if ((other.p_flag & PK_MARKER) == 0 && other.p_opptr == p && other.p_pptr != p) {
                other.p_opptr = nullptr;
                other.p_ppid = initproc->p_pid;
            }
}

static void release_traced_child(proc *p, proc *child) REQUIRES(proc_lock)
{
    proc *original = std::exchange(child->p_opptr, nullptr);

    /* One that was lent goes back while it still counts as that: nobody hangs up on its group. */
    proc_reparent(child, original ? original : initproc);
    {
        mutex_guard guard(*child->p_lock);
        child->p_slflag &= ~(PSL_TRACED | PSL_SYSCALL);
    }
    if (original == p)
        proc_reparent(child, initproc);
    if (child->p_stat != SZOMB) {
        killproc(child, "orphaned traced process");
        return;
    }
    /* It has ended before its debugger, who alone was told. */
    tell_who_collects(child);
    cv_broadcast(&child->p_pptr->p_waitcv);
}

/* False: it had none. */
static bool give_children_away(proc *p) REQUIRES(proc_lock)
{
    if (p->p_children.empty())
        return false;
    while (proc *child = p->p_children.first()) {
        if (child->p_slflag & PSL_TRACED)
            release_traced_child(p, child);
        else
            proc_reparent(child, initproc);
    }
    return true;
}

/*
 * Into the list of zombies, with its times, and first among its parent's children, where a wait
 * looks first.
 */
static void leave_lists(lwp *l) REQUIRES(proc_lock)
{
    proc *p = l->l_proc, *parent = p->p_pptr;

    list<lwp, &lwp::l_list>::remove(l);
    list<proc, &proc::p_list>::remove(p);
    zombproc.push_front(p);
    {
        mutex_guard guard(*p->p_lock);
        p->p_stat = SDEAD;
        calcru(p, &p->p_stats->p_ru.ru_utime, &p->p_stats->p_ru.ru_stime, nullptr, nullptr);
    }

    parent->p_nstopchild++;
    if (parent->p_children.first() != p) {
        list<proc, &proc::p_sibling>::remove(p);
        parent->p_children.push_front(p);
    }
}

/* With proc_lock held: nothing is left to do for it but to switch away. */
static void proc_become_zombie(lwp *l) REQUIRES(proc_lock)
{
    proc *p = l->l_proc;

    mutex_enter(p->p_lock);
    if (p->p_klist)
        proc_watcher->exited(p);
    proc_free_lwpid(p, l->l_lid);
    lwp_drainrefs(l);
    lwp_lock(l);
    l->l_prflag &= ~LPR_DETACHED;
    l->l_stat = LSZOMB;
    lwp_unlock(l);
    KASSERT(p->p_nlwps == 1 && p->p_nrlwps == 1);
    p->p_stat = SZOMB;
    p->p_nrlwps--;
    p->p_nzlwps++;
    p->p_ndlwps = 0;
    mutex_exit(p->p_lock);
}

void exit1(lwp *l, int exitcode, int signo)
{
    proc *p = l->l_proc;

    KASSERT(mutex_owned(p->p_lock));
    if (p == initproc)
        panic("init died (signal %d, exit %d)", signo, exitcode);

    p->p_sflag = (p->p_sflag & ~PS_STOPPING) | PS_WEXIT;
    for (unsigned round = 0; p->p_nlwps > 1; round++)
        end_others(l, round);
    if (p->p_sflag & PS_STOPEXIT)
        stop_for_a_look(p); /* as the node `stopexit` asks */

    /* From here on no signal comes any more, and none interrupts a sleep. */
    p->p_sigctx.ps_sigignore = {{~0u, ~0u, ~0u, ~0u}};
    p->p_stat = SDYING;
    p->p_xexit = exitcode;
    p->p_xsig = signo;
    /* But for SIGKILL, by which a process that waits for a peer in its end is told to hurry. */
    const bool is_urgent = sigismember(&p->p_sigpend.sp_set, SIGKILL);
    ksiginfo_queue dead;
    sigclear(&p->p_sigpend, nullptr, &dead);
    if (is_urgent)
        sigaddset(&p->p_sigpend.sp_set, SIGKILL);
    lwp_thread_cleanup(l); /* releases the lock */
    ksiginfo_queue_drain(&dead);
    if (p->p_lwpctl)
        lwp_ctl_exit();

    /*
     * Once those who look at the process are gone, it can be taken apart. Memory comes first:
     * others may wait for it, while a file takes long to close.
     */
    rw_enter(&p->p_reflock, RW_WRITER);
    if (p->p_emul && p->p_emul->e_proc_exit)
        p->p_emul->e_proc_exit(p);
    release_memory(p);
    proc_release_belongings(l);
    call_all(at_lwp_dtor, l);
    lwp_finispecific(l);
    proc_finispecific(p);

    mutex_enter(&proc_lock);
    if (p->p_lflag & PL_PPWAIT)
        wake_vfork_parent(l);
    if (p->p_pgrp->pg_session->s_leader == p)
        session_terminal.leader_ends(p->p_pgrp->pg_session);
    if (p->p_slflag & PSL_CHTRACED)
        forget_lent_children(p);
    if (give_children_away(p))
        cv_broadcast(&initproc->p_waitcv);
    pg_member_ends(p);
    leave_lists(l);
    tell_who_collects(p);

    callout_destroy(&l->l_timeout_ch);
    pcu_discard_all(l);
    proc_become_zombie(l);
    rw_exit(&p->p_reflock);
    cv_broadcast(&p->p_pptr->p_waitcv);
    mutex_exit(&proc_lock);

    cpu_lwp_free(l, 1);
    switch_away(l);
    panic("exit1");
}

int sys_exit(lwp *l, const sys_exit_args *uap, register_t *)
{
    proc *p = l->l_proc;

    mutex_enter(p->p_lock);
    if (next_fate(l) <= fate::hold_still) { /* another thread is faster */
        mutex_exit(p->p_lock);
        lwp_userret(l);
        panic("sys_exit");
    }
    exit1(l, uap->rval, 0);
}
