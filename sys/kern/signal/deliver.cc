/*
 * Taking signals. On its way to user mode a thread asks issignal() for the next signal to act
 * on, and postsig() acts: it prepares the thread for the handler, or ends the process.
 */
#include "kern/base/printf.h"
#include "kern/hook/tracer.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/life/emul.h"
#include "kern/signal/fate.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "machine/signal.h"
#include "machine/thread.h"
#include <utility>

/* The lowest signal that is pending and may be taken, and where; but the end of all comes first. */
static int choose_signal(lwp *l, sigpend **from) REQUIRES(l->l_proc->p_lock)
{
    proc *p = l->l_proc;

    if (sigismember(&p->p_sigpend.sp_set, SIGKILL)) {
        *from = &p->p_sigpend;
        return SIGKILL;
    }
    const sigset_t blocked = blocked_now(l);
    // The thread's own set goes first, so an own SIGTERM (15) is taken before a SIGINT (2) that is
    // pending for the whole process.
    for (sigpend *sp : {&l->l_sigpend, &p->p_sigpend}) {
        if (int sig = firstsig_without(&sp->sp_set, &blocked)) {
            *from = sp;
            return sig;
        }
    }
    return 0;
}

/* For the trace of what the process does. */
static void trace_signal(proc *p, int sig, const sigset_t *mask, const ksiginfo *ksi)
    LETS_GO(p->p_lock)
{
    if (!ktrace_on)
        return;
    const auto handler = reinterpret_cast<vaddr_t>(action_of(p, sig).sd_sigact.sa_handler);
    // The record is written without p_lock, so handlers and pending signals may change meanwhile;
    // a caller has to look again at what it read before, as postsig() does.
    mutex_exit(p->p_lock);
    ktracer->psig(sig, handler, mask, ksi);
    mutex_enter(p->p_lock);
}

// Takes p_lock itself, so the caller must not hold it. It serves signals that do not pass through
// postsig(), such as traps and debugger events.
void trace_own_signal(lwp *l, const ksiginfo *ksi)
{
    if (!ktrace_on)
        return;
    proc *p = l->l_proc;
    mutex_guard guard(*p->p_lock);
    trace_signal(p, ksi->ksi_info._signo, &l->l_sigmask, ksi);
}

// Leaves in p_sigctx what a debugger may read about the signal. It only peeks, so it must run
// before sigget() removes the record.
void show_debugger(proc *p, sigpend *from, int sig)
{
    sigctx &context = p->p_sigctx;
    const ksiginfo *ksi = sigpeek(from, sig);

    context.ps_lwp = ksi ? ksi->ksi_lid : from == &p->p_sigpend ? 0 : curlwp->l_lid;
    if (ksi) {
        context.ps_info = ksi->ksi_info;
        name_descriptor(p, ksi, &context.ps_info);
    } else {
        context.ps_info = {};
        context.ps_info._signo = sig;
        context.ps_info._code = SI_NOINFO;
    }
}

/* No parent would continue the process. A process changes its group under this lock, too. */
static bool is_orphaned(const proc *p)
{
    mutex_guard guard(tty_lock);
    return p->p_pgrp->pg_jobc == 0;
}

namespace
{
// With act the signal is still pending, and postsig() takes it out; with drop the caller has to
// take it out; with stopped it is gone already and the stop is over.
enum class verdict { act, drop, stopped };
} // namespace

/* A signal without a handler. */
[[gnu::noinline]] static verdict judge_default(proc *p, int sig, sigpend *from) LETS_GO(p->p_lock)
{
    const std::uint32_t prop = sigprop[sig];

    if (p->p_pid <= 1) {
        printf_nolog("Process (pid %d) got sig %d\n", p->p_pid, sig);
        return verdict::drop;
    }
    if (prop & SIGP_STOP) {
        // Under a debugger only a stop that it has been shown, or that is in ps_sigpass, gets this
        // far, and it must not stop the process again.
        if (stops_for_debugger(p) || ((prop & SIGP_TTYSTOP) && is_orphaned(p)))
            return verdict::drop;
        // Taken out before sigswitch(), which lets go of p_lock: a stop signal still pending would
        // stop the process again as soon as it went on.
        sigget(from, nullptr, sig, nullptr);
        p->p_xsig = sig;
        p->p_sflag &= ~PS_CONTINUED;
        sigswitch(p);
        return verdict::stopped;
    }
    return prop & SIGP_IGNORE ? verdict::drop : verdict::act;
}

static verdict judge_signal(proc *p, int sig, sigpend *from) LETS_GO(p->p_lock)
{
    const sigact_sigdesc &action = action_of(p, sig);

    if (sig_is_default(action))
        return judge_default(p, sig, from);
    return sig_is_ignored(action) ? verdict::drop : verdict::act;
}

/* Has it not seen the signal yet? */
static bool is_for_debugger(const proc *p, sigpend *from, int sig) REQUIRES(p->p_lock)
{
    // pass_signal_on() marks what a debugger sends back with KSI_SHOWN; without that test the same
    // signal would go to the debugger again and again. A signal without a record counts as unseen.
    const ksiginfo *ksi = sigpeek(from, sig);

    return !(ksi && (ksi->ksi_flags & KSI_SHOWN)) && !sigismember(&p->p_sigctx.ps_sigpass, sig);
}

/* The debugger decides about the signal. One that it passes on becomes pending again. */
[[gnu::noinline]] static void ask_debugger(proc *p, int sig, sigpend *from) LETS_GO(p->p_lock)
{
    show_debugger(p, from, sig);
    sigget(from, nullptr, sig, nullptr);
    p->p_xsig = sig;
    sigswitch(p);
}

static void stop_looking(lwp *l) REQUIRES(l->l_proc->p_lock)
{
    lwp_lock(l);
    // p_lock has been held since next_fate() found nothing to do, so clearing the flag cannot hide
    // a signal that came in between.
    l->l_flag &= ~LW_PENDSIG;
    lwp_unlock(l);
    l->l_sigpendset = nullptr;
    offer_to_other_threads(l);
}

// Returns the signal to act on, still pending in l_sigpendset, or 0. Each round asks next_fate()
// afresh, because a stop or a question to the debugger lets go of p_lock. 0 does not prove that
// the thread may go on: it is also the answer for leave and hold_still, so stop_or_take_signal()
// asks next_fate() once more.
int issignal(lwp *l)
{
    proc *p = l->l_proc;

    KASSERT(mutex_owned(p->p_lock));
    for (;;) {
        switch (next_fate(l)) {
        case fate::leave:
        case fate::hold_still:
            return 0;
        case fate::go_on:
            stop_looking(l);
            return 0;
        case fate::stop:
            sigswitch(p);
            continue;
        case fate::suspended:
            stand_still(l);
            continue;
        case fate::killed:
        case fate::take_signal:
            break;
        }

        // next_fate() has made the same tests under the same lock, so there is a signal, and
        // choose_signal() sets from.
        sigpend *from = nullptr;
        const int sig = choose_signal(l, &from);
        const bool traced = (p->p_slflag & PSL_TRACED) && is_for_debugger(p, from, sig);
        if (!traced && sigismember(&p->p_sigctx.ps_sigignore, sig)) {
            sigget(from, nullptr, sig, nullptr);
            continue;
        }
        if (traced && sig != SIGKILL && stops_for_debugger(p)) {
            ask_debugger(p, sig, from);
            continue;
        }
        switch (judge_signal(p, sig, from)) {
        case verdict::act:
            l->l_sigpendset = from;
            return sig;
        case verdict::drop:
            sigget(from, nullptr, sig, nullptr);
            break;
        case verdict::stopped:
            break;
        }
    }
}

void kpsendsig(lwp *l, const ksiginfo *ksi, const sigset_t *mask)
{
    KASSERT_TEXT(mutex_owned(l->l_proc->p_lock), "mutex_owned(p->p_lock)");
    l->l_proc->p_emul->e_sendsig(ksi, mask);
}

static bool does_nothing(const sigact_sigdesc &action, int sig)
{
    return sig_is_ignored(action) ||
           (sig_is_default(action) && (sigprop[sig] & (SIGP_IGNORE | SIGP_STOP)));
}

void postsig(int sig)
{
    lwp *l = curlwp;
    proc *p = l->l_proc;
    const sigact_sigdesc &action = action_of(p, sig);
    // The mask that the handler's return brings back: l_sigoldmask if l_sigrestore is set, which
    // has to be read before it is cleared below.
    sigset_t back = l->l_sigrestore ? l->l_sigoldmask : l->l_sigmask;
    ksiginfo ksi;

    KASSERT(sig != 0);
    KASSERT(mutex_owned(p->p_lock));
    l->l_sigrestore = false;
    l->l_ru.ru_nsignals++;
    sigget(l->l_sigpendset, &ksi, sig, nullptr);
    name_descriptor(p, &ksi, &ksi.ksi_info);
    trace_signal(p, sig, &back, &ksi);
    if (does_nothing(action, sig))
        return; /* another thread has changed its mind while the record was written */
    if (sig_is_default(action))
        sigexit(l, sig);
    if (sigismember(&l->l_sigmask, sig))
        panic("postsig action");
    kpsendsig(l, &ksi, &back);
}

void sendsig_reset(lwp *l, int sig)
{
    proc *p = l->l_proc;
    sigact_sigdesc &action = p->p_sigacts->sa_sigdesc[sig];

    KASSERT(mutex_owned(p->p_lock));
    p->p_sigctx.ps_lwp = 0;
    if (p->p_sigctx.ps_info._signo)
        p->p_sigctx.ps_info = {};

    sigplusset(&action.sd_sigact.sa_mask, &l->l_sigmask);
    if (action.sd_sigact.sa_flags & SA_RESETHAND) {
        mutex_spin_guard guard(p->p_sigacts->sa_mutex);
        // The sets must agree with the default that now applies: SIGCHLD, ignored by default,
        // moves from ps_sigcatch to ps_sigignore, while SIGCONT stays out of both.
        sigdelset(&p->p_sigctx.ps_sigcatch, sig);
        if (sig != SIGCONT && (sigprop[sig] & SIGP_IGNORE))
            sigaddset(&p->p_sigctx.ps_sigignore, sig);
        action.sd_sigact.sa_handler = nullptr;
    }
}

void sendsig(const ksiginfo *ksi, const sigset_t *mask)
{
    const int version = action_of(curlwp->l_proc, ksi->ksi_info._signo).sd_vers;

    switch (version) {
    case SIGTRAMP_SIGCODE:
    case SIGTRAMP_SIGCONTEXT:
        break; /* no such action can be set without the module that builds old contexts */
    case SIGTRAMP_SIGINFO:
        sendsig_siginfo(ksi, mask);
        break;
    default:
        printf("sendsig: bad version %d\n", version);
        sigexit(curlwp, SIGILL);
    }
}

// True if a caught signal can go straight to its handler without becoming pending. That needs a
// process with no other thread to take it, nobody who has to hear of it, and no other signal
// waiting that might come first.
bool takes_signal_at_once(const lwp *l, int sig)
{
    proc *p = l->l_proc;

    if (sig == 0 || p->p_nlwps != 1 || p->p_klist || ktrace_on || is_stopping(p) || in_vfork(p) ||
        (p->p_slflag & PSL_TRACED) || (sigprop[sig] & (SIGP_STOP | SIGP_CONT)))
        return false;
    follow_shared_action(p, sig);
    return sigismember(&p->p_sigctx.ps_sigcatch, sig) && !sigismember(&l->l_sigmask, sig) &&
           sigispending(const_cast<lwp *>(l), 0) == 0;
}

void take_signal_in_call(lwp *l, const ksiginfo *ksi)
{
    const sigset_t mask = l->l_sigmask;

    l->l_ru.ru_nsignals++;
    md_call_succeeds(l);
    kpsendsig(l, ksi, &mask);
}

/* A forced signal cannot be put off: a blocked or ignored one ends the process. */
static void force_default(lwp *l, int sig)
{
    proc *p = l->l_proc;
    sigact_sigdesc &action = p->p_sigacts->sa_sigdesc[sig];

    mutex_spin_guard guard(p->p_sigacts->sa_mutex);
    // With any one of these left, kpsignal2() in trapsignal() could find the signal blocked,
    // caught or ignored, and the thread would go back to the same fault.
    sigdelset(&l->l_sigmask, sig);
    sigdelset(&p->p_sigctx.ps_sigcatch, sig);
    sigdelset(&p->p_sigctx.ps_sigignore, sig);
    sigdelset(&action.sd_sigact.sa_mask, sig);
    action.sd_sigact.sa_handler = nullptr;
}

// For a signal that the thread itself has run into. Called without locks. A debugger or a handler
// gets it directly; only where neither does is it sent through kpsignal2().
void trapsignal(lwp *l, ksiginfo *ksi)
{
    proc *p = l->l_proc;
    const int sig = ksi->ksi_info._signo;

    KASSERT((ksi->ksi_flags & KSI_TRAP) != 0);
    ksi->ksi_lid = l->l_lid;
    mutex_enter(&proc_lock);
    mutex_enter(p->p_lock);

    // Whatever ranks up to fate::stop goes before the trap. If the thread will not be back in user
    // mode, the trap is forgotten; after a stop both locks are taken anew, proc_lock first, and
    // the question is asked again.
    for (fate next; (next = next_fate(l)) <= fate::stop;) {
        mutex_exit(&proc_lock);
        if (next == fate::stop)
            sigswitch(p);
        mutex_exit(p->p_lock);
        if (is_last(next))
            return; /* on the way to user mode the thread does not get there */
        mutex_enter(&proc_lock);
        mutex_enter(p->p_lock);
    }

    if (stops_for_debugger(p)) {
        // Nothing is pending here, so p_sigctx is filled from ksi and not by show_debugger(); if
        // the debugger passes the signal on, proc_continue_traced() sends it anew.
        p->p_xsig = sig;
        p->p_sigctx.ps_lwp = ksi->ksi_lid;
        p->p_sigctx.ps_info = ksi->ksi_info;
        mutex_exit(&proc_lock);
        sigswitch(p);
        mutex_exit(p->p_lock);
        trace_own_signal(l, ksi);
        return;
    }

    follow_shared_action(p, sig);
    const bool caught = sigismember(&p->p_sigctx.ps_sigcatch, sig);
    const bool blocked = sigismember(&l->l_sigmask, sig);
    if (caught && !blocked) {
        mutex_exit(&proc_lock);
        l->l_ru.ru_nsignals++;
        sigset_t mask = l->l_sigmask;
        kpsendsig(l, ksi, &mask);
        mutex_exit(p->p_lock);
        trace_own_signal(l, ksi);
        return;
    }
    if (p == initproc) /* which never ends: it would be trapped again, for ever */
        panic("init died (signal %d, exit %d)", sig, 0);
    if (blocked || sig_is_ignored(action_of(p, sig)))
        force_default(l, sig);
    kpsignal2(p, ksi);
    mutex_exit(p->p_lock);
    mutex_exit(&proc_lock);
}
