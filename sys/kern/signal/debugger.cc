/* A traced process that has stopped goes on as its debugger says. */
#include "kern/process/proc.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/thread/life.h"

/* It stays as it is, and whoever waits for it hears of that once more. */
static void report_stop(proc *p) REQUIRES(proc_lock) LETS_GO(p->p_lock)
{
    if (p->p_waited) {
        p->p_waited = 0;
        p->p_pptr->p_nstopchild++;
    }
    child_psignal(p, 0);
    cv_broadcast(&p->p_pptr->p_waitcv);
}

/* What the debugger may have made of the signal that the process had stopped for. */
static void pass_signal_on(proc *p, int sig) REQUIRES(proc_lock) LETS_GO(p->p_lock)
{
    ksiginfo ksi;

    ksi_without_info(&ksi, sig);
    ksi.ksi_flags = KSI_SHOWN;
    if (p->p_sigctx.ps_info._signo == sig) {
        ksi.ksi_info = p->p_sigctx.ps_info;
        ksi.ksi_lid = p->p_sigctx.ps_lwp;
    }
    kpsignal2(p, &ksi);
}

void proc_continue_traced(proc *p, int sig, lwp *only)
{
    KASSERT(mutex_owned(&proc_lock));
    KASSERT(mutex_owned(p->p_lock));
    KASSERT(p->p_stat == SSTOP);

    if (sigprop[sig] & SIGP_STOP) {
        p->p_xsig = sig;
        report_stop(p);
        return;
    }
    p->p_xsig = 0;
    if (only)
        lwp_unstop(only);
    else
        proc_unstop(p);
    if (sig)
        pass_signal_on(p, sig);
}
