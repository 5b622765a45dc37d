/* What a process does with signals, and which of them its threads block. */
#include "abi/errno.h"
#include "kern/process/proc.h"
#include "kern/signal/fate.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/signal/syscalls.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "machine/copy.h"
#include "machine/signal.h"

// The smallest signal stack, in bytes, that sigaltstack1 takes: 8192 passes, 8191 gets ENOMEM.
static constexpr std::uint32_t MINSIGSTKSZ = 8192;

// The callers in this file hold the process lock and use only the effect, not the answer: after a
// change of mask or action, a signal that already waits may have become one to act on, and
// signotify tells the thread.
bool look_for_signals(lwp *l)
{
    if (!has_signals(l) || next_fate(l) == fate::go_on)
        return false;
    lwp_lock(l);
    signotify(l);
    lwp_unlock(l);
    /* One that does nothing waited only because it was blocked: it is dropped on the way out. */
    return sigispending(l, 0) != 0;
}

// 0 stands for the default and 1 for ignoring, so only a larger value is an address to call.
static bool has_handler(const struct sigaction *action)
{
    return reinterpret_cast<vaddr_t>(action->sa_handler) > 1;
}

/* The old kinds of frames need a module that does not exist; so does a kernel's trampoline. */
static bool trampoline_fits(vaddr_t trampoline, int version)
{
    return version == SIGTRAMP_SIGINFO && trampoline != 0;
}

static void note_child_options(proc *p, const struct sigaction &action) REQUIRES(p->p_lock)
{
    if (action.sa_flags & SA_NOCLDSTOP)
        p->p_sflag |= PS_NOCLDSTOP;
    else
        p->p_sflag &= ~PS_NOCLDSTOP;

    // Both bits go first, so that an action without them undoes an earlier one. For process 1 it
    // ends there: it gets neither bit, whatever it asks for.
    p->p_flag &= ~(PK_NOCLDWAIT | PK_CLDSIGIGN);
    if (p->p_pid == 1)
        return; /* who else would collect them? */
    if (action.sa_flags & SA_NOCLDWAIT)
        p->p_flag |= PK_NOCLDWAIT;
    if (reinterpret_cast<vaddr_t>(action.sa_handler) == 1)
        p->p_flag |= PK_CLDSIGIGN;
}

// Brings the two sets in p_sigctx in line with the action table. A signal is in at most one of
// them: in ps_sigcatch with a handler, in ps_sigignore when ignored by choice or by default, and
// in neither when its default does something.
void note_action(proc *p, int sig)
{
    const sigact_sigdesc &action = action_of(p, sig);
    const bool by_default = sig_is_default(action);
    const bool ignored = sig_is_ignored(action) || (by_default && (sigprop[sig] & SIGP_IGNORE));
    sigctx &context = p->p_sigctx;

    // SIGCONT stays out even when ignored, because it must still continue a stopped process.
    if (ignored && sig != SIGCONT)
        sigaddset(&context.ps_sigignore, sig);
    else
        sigdelset(&context.ps_sigignore, sig);
    if (ignored || by_default)
        sigdelset(&context.ps_sigcatch, sig);
    else
        sigaddset(&context.ps_sigcatch, sig);
}

static void install_sigaction(proc *p, int sig, const struct sigaction *wanted, vaddr_t trampoline,
                              int version, ksiginfo_queue *dead) REQUIRES(p->p_lock)
{
    const std::uint32_t prop = sigprop[sig];
    sigact_sigdesc &slot = p->p_sigacts->sa_sigdesc[sig];
    mutex_spin_guard guard(p->p_sigacts->sa_mutex);

    slot = {*wanted, trampoline, version};
    // One past the highest signal ever set. It never shrinks: signal 15 and then signal 2 leave it
    // at 16.
    p->p_sigacts->sa_changed = max(p->p_sigacts->sa_changed, sig + 1);
    struct sigaction &action = slot.sd_sigact;
    sigminusset(&sigcantmask, &action.sa_mask);
    // No error tells the caller of this; the flag is just missing when the action is read back.
    if (prop & SIGP_NORESET)
        action.sa_flags &= ~SA_RESETHAND;
    if (sig == SIGCHLD)
        note_child_options(p, action);
    if (action.sa_flags & SA_NODEFER)
        sigdelset(&action.sa_mask, sig);
    else
        sigaddset(&action.sa_mask, sig);

    // A signal that waits, perhaps blocked, is dropped as soon as nobody wants it. Its records
    // move to the caller's queue, as locks are held here.
    if (sig_is_ignored(slot) || (sig_is_default(slot) && (prop & SIGP_IGNORE))) {
        sigset_t only = {};
        sigaddset(&only, sig);
        sigclearall(p, &only, dead);
    }
    // Reads the action back from the table, so the slot must be written by now.
    note_action(p, sig);
}

// With no new action it only asks, which is allowed for SIGKILL and SIGSTOP too. The range check
// comes first because the number becomes an index into the tables.
int sigaction1(lwp *l, int sig, const struct sigaction *wanted, struct sigaction *old,
               vaddr_t trampoline, int version)
{
    proc *p = l->l_proc;
    ksiginfo_queue dead;

    if (sig <= 0 || sig >= NSIG)
        return EINVAL;
    if (wanted && has_handler(wanted) && !trampoline_fits(trampoline, version))
        return EINVAL;

    {
        mutex_guard guard(*p->p_lock);
        if (old)
            *old = action_of(p, sig).sd_sigact;
        if (!wanted)
            return 0;
        // Flags must fit in the low byte: 0xff passes, 0x100 does not. Signals that cannot be
        // blocked cannot get another action either, not even their default.
        if ((wanted->sa_flags & ~0xff) || (sigprop[sig] & SIGP_CANTMASK))
            return EINVAL;
        install_sigaction(p, sig, wanted, trampoline, version, &dead);
        look_for_signals(l);
    }
    // Waits until the block above has released the process lock.
    ksiginfo_queue_drain(&dead);
    return 0;
}

int sys___sigaction_sigtramp(lwp *l, const sys___sigaction_sigtramp_args *uap, register_t *)
{
    struct sigaction wanted, old = {};

    if (uap->nsa)
        if (int error = copyin(uap->nsa, &wanted))
            return error;
    int error = sigaction1(l, uap->signum, uap->nsa ? &wanted : nullptr, uap->osa ? &old : nullptr,
                           uap->tramp.address(), uap->vers);
    // The new action is in force by now and stays so even if this copy fails.
    if (!error && uap->osa)
        error = copyout(old, uap->osa);
    return error;
}

// The caller holds the process lock. The old mask is stored before anything is checked, and
// without a new set the value of how does not matter.
int sigprocmask1(lwp *l, int how, const sigset_t *set, sigset_t *old)
{
    KASSERT_TEXT(mutex_owned(l->l_proc->p_lock), "mutex_owned(p->p_lock)");
    if (old)
        *old = l->l_sigmask;
    if (!set)
        return 0;
    switch (how) {
    case SIG_BLOCK:
        // Blocking more cannot make a waiting signal deliverable, so there is no look for signals
        // as in the next two cases.
        sigplusset(set, &l->l_sigmask);
        break;
    case SIG_UNBLOCK:
        sigminusset(set, &l->l_sigmask);
        look_for_signals(l);
        break;
    case SIG_SETMASK:
        l->l_sigmask = *set;
        // Must come before the look, which would otherwise judge by a mask that holds back what
        // cannot be blocked.
        sigminusset(&sigcantmask, &l->l_sigmask);
        look_for_signals(l);
        return 0;
    default:
        return EINVAL;
    }
    sigminusset(&sigcantmask, &l->l_sigmask);
    return 0;
}

int sys___sigprocmask14(lwp *l, const sys___sigprocmask14_args *uap, register_t *)
{
    sigset_t set, old;

    if (uap->set)
        if (int error = copyin(uap->set, &set))
            return error;
    mutex_enter(l->l_proc->p_lock);
    int error = sigprocmask1(l, uap->how, uap->set ? &set : nullptr, &old);
    mutex_exit(l->l_proc->p_lock);
    if (!error && uap->oset)
        error = copyout(old, uap->oset);
    return error;
}

void sigpending1(lwp *l, sigset_t *set)
{
    mutex_guard guard(*l->l_proc->p_lock);
    *set = l->l_sigpend.sp_set;
    // A signal can wait for this thread or for the whole process; the caller sees both sets as
    // one.
    sigplusset(&l->l_proc->p_sigpend.sp_set, set);
}

int sys___sigpending14(lwp *l, const sys___sigpending14_args *uap, register_t *)
{
    sigset_t set;

    sigpending1(l, &set);
    return copyout(set, uap->set);
}

int sigaltstack1(lwp *l, const stack_t *wanted, stack_t *old)
{
    mutex_guard guard(*l->l_proc->p_lock);
    const bool in_use = on_signal_stack(l);

    if (old) {
        *old = l->l_sigstk;
        // The stored flag alone does not prove that the thread is on the stack now, so it is
        // reported only when on_signal_stack agrees.
        if (!in_use)
            old->ss_flags &= ~SS_ONSTACK;
    }
    if (!wanted)
        return 0;
    if (wanted->ss_flags & ~(SS_ONSTACK | SS_DISABLE))
        return EINVAL;
    /* The next handler would start at the top of it, over the frames that are in use. */
    if (in_use && (wanted->ss_flags & SS_DISABLE) == 0)
        return EPERM;
    // The size matters only for a stack that will be used; disabling works with size 0.
    if (wanted->ss_flags & SS_DISABLE) {
        if (in_use)
            return EINVAL;
    } else if (wanted->ss_size < MINSIGSTKSZ) {
        return ENOMEM;
    }
    l->l_sigstk = *wanted;
    return 0;
}

int sys___sigaltstack14(lwp *l, const sys___sigaltstack14_args *uap, register_t *)
{
    stack_t wanted, old;

    if (uap->nss)
        if (int error = copyin(uap->nss, &wanted))
            return error;
    int error = sigaltstack1(l, uap->nss ? &wanted : nullptr, &old);
    if (!error && uap->oss)
        error = copyout(old, uap->oss);
    return error;
}
