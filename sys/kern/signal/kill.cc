/* Sending signals to other processes, and to one thread of the same. */
#include "abi/errno.h"
#include "kern/auth/actions.h"
#include "kern/auth/kauth.h"
#include "kern/process/life/fork.h"
#include "kern/process/life/pidtable.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/signal/syscalls.h"
#include "kern/thread/head.h"
#include "kern/thread/life.h"
#include "kern/thread/syscalls.h"
#include "lib/libkern/words.h"
#include "machine/copy.h"

// Zero means that the credentials of `l` allow it; otherwise it is the error for the caller.
static int may_signal(lwp *l, proc *p, int sig)
{
    return kauth_authorize_process(cred_of(l), KAUTH_PROCESS_SIGNAL, p, KAUTH_ARG(sig));
}

/* On its way out, a process only hears of SIGKILL, and once it has ended, of nothing. */
static bool hears_of(const proc *p, int sig)
{
    return p->p_stat == SACTIVE || p->p_stat == SSTOP || (p->p_stat == SDYING && sig == SIGKILL);
}

/* To one of several. True when it may be signalled, and was if there is a signal. */
static bool send_if_allowed(lwp *l, proc *p, ksiginfo *ksi, bool group) REQUIRES(proc_lock)
{
    const int sig = ksi->ksi_info._signo;

    mutex_guard guard(*p->p_lock);
    if (may_signal(l, p, sig) != 0)
        return false;
    // A member of a group that is past hearing the signal is sent nothing, yet counts as found.
    // Without a group kpsignal2() itself drops what comes too late.
    if (sig != 0 && (!group || hears_of(p, sig))) {
        kpsignal2(p, ksi);
        signal_unborn_children(p, sig);
    }
    return true;
}

// Tries everyone and succeeds if at least one may be signalled. Refusals are not told apart from
// absence: both end in ESRCH. The caller is left out of `all`, but not of its own group.
int killpg1(lwp *l, ksiginfo *ksi, pid_t pgid, bool all)
{
    proc *caller = proc_of(l);
    bool found = false;

    ksi->ksi_lid = 0;
    mutex_guard guard(proc_lock);
    if (all) {
        for (proc &p : allproc)
            if ((p.p_flag & (PK_MARKER | PK_SYSTEM)) == 0 && p.p_pid > 1 && &p != caller)
                found |= send_if_allowed(l, &p, ksi, false);
        return found ? 0 : ESRCH;
    }
    pgrp *group = pgid == 0 ? caller->p_pgrp : pgrp_find(pgid);
    if (!group)
        return ESRCH;
    for (proc &p : group->pg_members)
        if (p.p_pid > 1 && (p.p_flag & PK_SYSTEM) == 0)
            found |= send_if_allowed(l, &p, ksi, true);
    return found ? 0 : ESRCH;
}

/* A process may say what it likes to itself, but to others only who it is. */
static bool is_honest(lwp *l, const siginfo_data &info)
{
    // sys_kill() fills in just these values. A code like SI_TIMER would be counted by sigput()
    // with what the receiver asked for itself, where up to 1024 may wait instead of 32.
    return info._reason._rt._pid == proc_of(l)->p_pid &&
           info._reason._rt._uid == kauth_cred_geteuid(cred_of(l)) &&
           (info._code == SI_USER || info._code == SI_QUEUE);
}

static int kill_process(lwp *l, pid_t pid, ksiginfo *ksi)
{
    mutex_guard guard(proc_lock);

    proc *p = proc_find_raw(pid);
    if (!p)
        return ESRCH;
    if (!hears_of(p, ksi->ksi_info._signo))
        return 0; /* the process is still there */
    mutex_guard process_guard(*p->p_lock);
    int error = may_signal(l, p, ksi->ksi_info._signo);
    // Signal 0 ends here with the answer on permission, as kpsignal2() asserts a number above 0.
    if (!error && ksi->ksi_info._signo != 0)
        error = kpsignal2(p, ksi);
    return error;
}

/* False: it has to be sent like any other. */
static bool signal_oneself(lwp *l, const ksiginfo *ksi, int *error)
{
    proc *p = proc_of(l);
    const int sig = ksi->ksi_info._signo;

    mutex_guard guard(*p->p_lock);
    // Returning gives up p_lock, as it must be: the other way takes proc_lock first. `*error` is
    // set only when the result is true.
    if (!takes_signal_at_once(l, sig))
        return false;
    *error = may_signal(l, p, sig);
    if (!*error)
        take_signal_in_call(l, ksi);
    return true;
}

// Sends by the sign of `pid`: 5 is one process, 0 the caller's group, -5 group 5, and -1 everybody
// else who may be signalled.
int kill1(lwp *l, pid_t pid, ksiginfo *ksi)
{
    int error;

    if (unsigned(ksi->ksi_info._signo) >= NSIG)
        return EINVAL;
    if (pid != proc_of(l)->p_pid && !is_honest(l, ksi->ksi_info))
        return EPERM;
    if (pid == proc_of(l)->p_pid && signal_oneself(l, ksi, &error))
        return error;
    if (pid > 0)
        return kill_process(l, pid, ksi);
    if (pid == -1)
        return killpg1(l, ksi, 0, true);
    // INT32_MIN has no positive counterpart in 32 bits, so it must not be negated.
    return pid == INT32_MIN ? ESRCH : killpg1(l, ksi, -pid, false);
}

int sys_kill(lwp *l, const sys_kill_args *uap, register_t *)
{
    ksiginfo ksi;

    // Leaves ksi_flags and ksi_lid 0: not queued, and for the process as a whole.
    clear_words<sizeof(ksi) / 4>(&ksi);
    ksi.ksi_info._signo = uap->signum;
    ksi.ksi_info._code = SI_USER;
    ksi.ksi_info._reason._rt._pid = proc_of(l)->p_pid;
    ksi.ksi_info._reason._rt._uid = kauth_cred_geteuid(cred_of(l));
    return kill1(l, uap->pid, &ksi);
}

int sys_sigqueueinfo(lwp *l, const sys_sigqueueinfo_args *uap, register_t *)
{
    ksiginfo ksi = {};

    // Only ksi_info comes from the program; the flags and the thread stay 0. Its number is checked
    // in kill1().
    int error = copyin(uap->info, &ksi.ksi_info);
    return error ? error : kill1(l, uap->pid, &ksi);
}

int sys__lwp_kill(lwp *l, const sys__lwp_kill_args *uap, register_t *)
{
    proc *p = proc_of(l);
    ksiginfo ksi = {};

    if (unsigned(uap->signo) >= NSIG)
        return EINVAL;
    ksi.ksi_info._signo = uap->signo;
    ksi.ksi_info._code = SI_LWP;
    ksi.ksi_info._reason._rt._pid = p->p_pid;
    ksi.ksi_info._reason._rt._uid = kauth_cred_geteuid(cred_of(l));
    ksi.ksi_lid = uap->target;

    mutex_guard guard(proc_lock);
    mutex_guard process_guard(*p->p_lock);
    // kpsignal2() returns 0 for a thread that it cannot find, so that has to be noticed here,
    // under the same lock. With signal 0 this lookup is the whole answer.
    if (!lwp_find(p, uap->target))
        return ESRCH;
    return uap->signo == 0 ? 0 : kpsignal2(p, &ksi);
}
