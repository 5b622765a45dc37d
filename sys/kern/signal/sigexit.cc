/* Ending a process by a signal, with a picture of its memory for some of them. */
#include "kern/signal/sigexit.h"
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/process/accounting.h"
#include "kern/process/life/exit.h"
#include "kern/signal/fate.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/sync/biglock.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"

// Ends the current process because of a signal. sigexit() is entered with p_lock held and looks up
// whether the signal asks for a core. If it does, quiesce() first makes the other threads hold
// still, and dump_core() then calls the registered hook. The hook's result only decides whether
// PS_COREDUMP is set: the process goes on to exit1() either way.
constinit int kern_logsigexit = 0;
constinit coredump_hook_t *coredump_hook = nullptr;
constinit int security_setidcore_dump = 0;
constinit char security_setidcore_path[1024] = "/var/crash/%n.core";
constinit int security_setidcore_owner = 0;
constinit int security_setidcore_group = 0;
constinit int security_setidcore_mode = 0600;

/* All other threads have to hold still for it. */
static void suspend_others(lwp *l) REQUIRES(l->l_proc->p_lock)
{
    proc *p = l->l_proc;

    for (lwp &other : p->p_lwps) {
        lwp_lock(&other);
        if (&other == l) {
            // The dumping thread drops any earlier order to suspend itself, or nobody would be
            // left to write the file.
            other.l_flag &= ~(LW_WSUSPEND | LW_DBGSUSPEND);
            lwp_unlock(&other);
        } else {
            lwp_set_userret(&other, LW_WCORE);
            hurry_to_end(&other);
            lwp_suspend(l, &other); /* unlocks it */
        }
    }
}

static void quiesce(lwp *l) LETS_GO(l->l_proc->p_lock)
{
    proc *p = l->l_proc;

    p->p_sflag = (p->p_sflag & ~PS_STOPPING) | PS_WCORE;
    /* Once, as there may be thousands: a thread that begins later has inherited the order. */
    suspend_others(l);
    // The count includes the caller, so the wait is over at 1. cv_wait() gives up p_lock while it
    // sleeps, so the count is read anew after each wakeup.
    while (p->p_nrlwps > 1) {
        cv_broadcast(&p->p_lwpcv);
        p->p_nlwpwait++;
        cv_wait(&p->p_lwpcv, p->p_lock);
        p->p_nlwpwait--;
    }
}

static int dump_core(lwp *l, int sig)
{
    const proc *p = l->l_proc;
    const int uid = l->l_cred ? int(kauth_cred_geteuid(l->l_cred)) : -1;

    // Without a hook this counts as a failed dump with ENOSYS. The null name leaves the choice of
    // file to the hook.
    int error = coredump_hook ? coredump_hook(l, nullptr) : ENOSYS;
    if (kern_logsigexit && error)
        log(LOG_INFO, "pid %d (%s), uid %d: exited on signal %d (core not dumped, err = %d)\n",
            p->p_pid, p->p_comm, uid, sig, error);
    else if (kern_logsigexit)
        log(LOG_INFO, "pid %d (%s), uid %d: exited on signal %d (core dumped)\n", p->p_pid,
            p->p_comm, uid, sig);
    return error;
}

void sigexit(lwp *l, int sig)
{
    proc *p = l->l_proc;

    KASSERT(mutex_owned(p->p_lock));
    _kernel_unlock(0, nullptr);

    if (next_fate(l) <= fate::hold_still) { /* another thread is faster */
        mutex_exit(l->l_proc->p_lock);
        lwp_userret(l);
        panic("sigexit");
    }

    // SIGSEGV has SIGP_CORE and takes the long way; SIGTERM has only SIGP_KILL and skips both
    // quiesce() and the dump.
    const bool core = sigprop[sig] & SIGP_CORE;
    if (core)
        quiesce(l);
    p->p_acflag |= AXSIG;
    p->p_sigctx.ps_info = {};
    p->p_sigctx.ps_info._signo = sig;
    p->p_sigctx.ps_info._code = SI_NOINFO;
    p->p_sigctx.ps_lwp = l->l_lid;
    if (core) {
        // The hook writes a file and may sleep, so p_lock is not held across it.
        mutex_exit(l->l_proc->p_lock);
        int error = dump_core(l, sig);
        mutex_enter(l->l_proc->p_lock);
        if (!error)
            p->p_sflag |= PS_COREDUMP;
    }
    p->p_sflag &= ~PS_WCORE;
    exit1(l, 0, sig);
}
