/* Who a process belongs to, and telling them. */
#include "kern/auth/kauth.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/life/exit.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/sched/sched.h"
#include "kern/signal/ksiginfo.h"
#include "kern/signal/signal.h"
#include <utility>

using children = list<proc, &proc::p_sibling>;

/* Counted in its parent's `p_nstopchild`. */
static bool is_waitable(const proc *p) REQUIRES(proc_lock)
{
    return p->p_stat == SZOMB || p->p_stat == SDEAD || (p->p_stat == SSTOP && !p->p_waited);
}

void proc_reparent(proc *child, proc *parent)
{
    proc *old = child->p_pptr;

    KASSERT(mutex_owned(&proc_lock));
    if (old == parent)
        return;
    if (is_waitable(child)) {
        parent->p_nstopchild++;
        old->p_nstopchild--;
    }
    /* A debugger is a parent only to the kernel: the child does not see it. */
    if (parent == initproc) {
        child->p_exitsig = SIGCHLD;
        child->p_ppid = parent->p_pid;
    }
    children::remove(child);
    parent->p_children.push_front(child);
    child->p_pptr = parent;
    pg_member_reparented(child, old);
}

/* Also of those that are lent to debuggers: they come back. */
void reset_exit_signals(const proc *parent)
{
    for (auto *processes : {&allproc, &zombproc})
        for (proc &p : *processes)
            if ((p.p_flag & PK_MARKER) == 0 && (p.p_opptr ? p.p_opptr : p.p_pptr) == parent)
                p.p_exitsig = SIGCHLD;
}

void proc_disown(proc *child)
{
    proc *parent = child->p_pptr;

    KASSERT(mutex_owned(&proc_lock));
    if (child->p_slflag & PSL_TRACED)
        parent = std::exchange(child->p_opptr, initproc); /* when the debugger is through with it */
    else
        proc_reparent(child, initproc);
    if (parent)
        cv_broadcast(&parent->p_waitcv); /* who waits for just this child has none any more */
}

/*
 * A second process's lock beside one that is held, unless they are the same. They have no order but
 * their addresses.
 */
static void enter_both(kmutex *held, kmutex *other) UNCHECKED_LOCKS
{
    if (held == other || mutex_tryenter(other))
        return;
    if (other < held) {
        mutex_exit(held);
        mutex_enter(other);
        mutex_enter(held);
    } else {
        mutex_enter(other);
    }
}

/* Both processes may have one lock. */
static void mark_parent_of_traced(proc *child, proc *parent)
    REQUIRES(proc_lock, child->p_lock) UNCHECKED_LOCKS
{
    enter_both(child->p_lock, parent->p_lock);
    parent->p_slflag |= PSL_CHTRACED;
    if (parent->p_lock != child->p_lock)
        mutex_exit(parent->p_lock);
}

void proc_changeparent(proc *child, proc *debugger)
{
    proc *parent = child->p_pptr;

    KASSERT(mutex_owned(&proc_lock));
    KASSERT(mutex_owned(child->p_lock));
    child->p_slflag |= PSL_TRACED;
    child->p_opptr = parent;
    if (parent == debugger)
        return;
    mark_parent_of_traced(child, parent);
    proc_reparent(child, debugger);
}

void describe_exit(const proc *p, siginfo_data *info)
{
    info->_signo = SIGCHLD;
    if (p->p_sflag & PS_COREDUMP)
        info->_code = CLD_DUMPED;
    else if (p->p_xsig)
        info->_code = CLD_KILLED;
    else
        info->_code = CLD_EXITED;
    info->_reason._child._status = p->p_xsig ? p->p_xsig : p->p_xexit;
}

static void exit_psignal(proc *p) REQUIRES(proc_lock)
{
    const int signal = p->p_slflag & PSL_TRACED ? int{SIGCHLD} : p->p_exitsig;
    ksiginfo ksi = {};
    auto &child = ksi.ksi_info._reason._child;

    if (signal == SIGCHLD) {
        describe_exit(p, &ksi.ksi_info);
    } else {
        ksi.ksi_info._signo = signal;
        ksi.ksi_info._code = SI_USER;
        child._status = p->p_xsig;
    }
    child._pid = p->p_pid;
    child._uid = kauth_cred_geteuid(p->p_cred);
    child._utime = p->p_stats->p_ru.ru_utime.tv_sec;
    child._stime = p->p_stats->p_ru.ru_stime.tv_sec;
    kpsignal(p->p_pptr, &ksi, nullptr);
}

void tell_who_collects(proc *p)
{
    constexpr unsigned deaf = PK_NOCLDWAIT | PK_CLDSIGIGN;

    for (proc *parent; (parent = p->p_pptr) != initproc && (parent->p_flag & deaf) != 0;) {
        sched_proc_exit(parent, p);
        proc *original = std::exchange(p->p_opptr, nullptr);
        {
            mutex_guard guard(*p->p_lock);
            p->p_slflag &= ~(PSL_TRACED | PSL_SYSCALL);
        }
        proc_reparent(p, original && original != parent ? original : initproc);
        cv_broadcast(&parent->p_waitcv);
    }
    if (p->p_exitsig != 0)
        exit_psignal(p);
}
