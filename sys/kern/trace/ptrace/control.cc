/* Who is traced by whom, and how a stopped process goes on. */
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/life/exit.h"
#include "kern/signal/signal.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/trace/ktrace_impl.h"
#include "kern/trace/ptrace/ptrace.h"
#include "machine/registers.h"
#include "uvm/uvm.h"
#include <climits>
#include <utility>

int ptrace_trace_me(ptrace_request &r)
{
    r.target->p_slflag |= PSL_TRACED;
    r.target->p_opptr = r.target->p_pptr;
    return 0;
}

/* One that has not stopped gets the signal like any other, from its debugger. */
static int send_signal(const ptrace_request &r, int sig) REQUIRES(proc_lock)
    LETS_GO(r.target->p_lock)
{
    ksiginfo ksi = {};

    ksi.ksi_info._signo = sig;
    ksi.ksi_info._code = SI_USER;
    ksi.ksi_info._reason._rt._pid = r.l->l_proc->p_pid;
    ksi.ksi_info._reason._rt._uid = kauth_cred_geteuid(r.l->l_cred);
    kpsignal2(r.target, &ksi);
    return 0;
}

int ptrace_stop(ptrace_request &r)
{
    if (r.target->p_stat != SSTOP)
        return send_signal(r, SIGSTOP);
    proc_continue_traced(r.target, SIGSTOP, nullptr);
    return 0;
}

int ptrace_attach(ptrace_request &r)
{
    proc_changeparent(r.target, r.l->l_proc);
    return ptrace_stop(r);
}

int ptrace_kill(ptrace_request &r)
{
    return send_signal(r, SIGKILL);
}

int ptrace_skip_call(ptrace_request &r)
{
    if ((r.target->p_slflag & PSL_SYSCALL) == 0)
        return EINVAL;
    r.target->p_slflag |= PSL_SYSCALLEMU;
    return 0;
}

static bool can_go_on(const lwp *l) REQUIRES(l->l_proc->p_lock)
{
    return lwp_runs_program(l) && l->l_stat != LSSUSPENDED &&
           (l->l_flag & (LW_DBGSUSPEND | LW_WSUSPEND)) == 0;
}

/* `only`: one of its threads, or null. */
static bool can_go_on(const proc *p, const lwp *only) REQUIRES(p->p_lock)
{
    if (only)
        return can_go_on(only);
    for (const lwp &l : p->p_lwps)
        if (can_go_on(&l))
            return true;
    return false;
}

static void stop_at_calls(proc *p, bool on) REQUIRES(p->p_lock)
{
    if (on == bool(p->p_slflag & PSL_SYSCALL))
        return;
    p->p_slflag ^= PSL_SYSCALL;
    ktrace_calls_changed(p);
}

/* Back to its parent, which may have gone. */
static void let_go_of_traced(proc *p) REQUIRES(p->p_lock, proc_lock)
{
    proc *debugger = p->p_pptr;
    proc *parent = std::exchange(p->p_opptr, nullptr);

    p->p_sigctx.ps_sigpass = {};
    for (lwp &l : p->p_lwps) { /* nobody else could let a suspended thread go on */
        lwp_lock(&l);
        l.l_flag &= ~LW_DBGSUSPEND;
        lwp_unlock(&l);
    }
    proc_reparent(p, parent ? parent : initproc);
    /* Not before: nobody hangs up on its group. */
    p->p_slflag &= ~(PSL_TRACED | PSL_TRACEDCHILD | PTRACE_EVENTS);
    cv_broadcast(&debugger->p_waitcv); /* another thread may wait for just this one */
}

int ptrace_continue(ptrace_request &r)
{
    const bool for_good = r.number == PT_DETACH;
    proc *p = r.target;
    lwp *only = nullptr;
    int sig = r.data;

    if (r.data == INT_MIN)
        return ESRCH;
    if (r.data >= NSIG || (r.data < 0 && for_good))
        return EINVAL;
    if (r.data < 0) {
        if (!(only = lwp_find(r.target, -r.data)))
            return ESRCH;
        sig = 0;
    }
    if (!can_go_on(p, only))
        return EDEADLK;
    if (r.address == 0 && user_va0_disable)
        return EINVAL;

    if (r.address != PT_HERE) {
        /* Which is to set a register: code of the debugger's own could show all the rest. */
        if (int error = kauth_authorize_process(r.l->l_cred, KAUTH_PROCESS_TRACE, p,
                                                KAUTH_ARG(PT_SET_REGS), r.l))
            return error;
        process_set_pc(only ? only : r.thread, r.address);
    }
    stop_at_calls(p, r.number == PT_CONTINUE_TO_CALL);
    if (for_good)
        let_go_of_traced(p);
    proc_continue_traced(p, sig, only);
    return 0;
}
