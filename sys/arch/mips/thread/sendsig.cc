/* The way into a signal's handler. */
#include "kern/process/proc.h"
#include "kern/signal/sigacts.h"
#include "kern/signal/signal.h"
#include "kern/thread/lwp.h"
#include "machine/copy.h"
#include "machine/signal.h"

namespace
{
/* What a handler finds on its stack. */
struct sigframe_siginfo {
    siginfo_t sf_si;
    ucontext_t sf_uc;
};
static_assert(sizeof(sigframe_siginfo) == 520 && offsetof(sigframe_siginfo, sf_uc) == 128);
} // namespace

bool on_signal_stack(const lwp *l)
{
    const stack_t &alternate = l->l_sigstk;

    return (alternate.ss_flags & SS_ONSTACK) &&
           l->l_md.md_utf->tf_regs[TF_SP] - alternate.ss_sp < alternate.ss_size;
}

/* Where the frame goes: the top of the signal stack, or the stack the thread is on. */
static vaddr_t getframe(lwp *l, int sig, bool *onstack)
{
    const stack_t &alternate = l->l_sigstk;

    *onstack = (alternate.ss_flags & SS_DISABLE) == 0 && !on_signal_stack(l) &&
               (l->l_proc->p_sigacts->sa_sigdesc[sig].sd_sigact.sa_flags & SA_ONSTACK);
    return *onstack ? alternate.ss_sp + alternate.ss_size : l->l_md.md_utf->tf_regs[TF_SP];
}

/* In a function of its own, as a kernel stack is small. */
[[gnu::noinline]] static int store_context(lwp *l, const sigset_t *mask, unsigned flags,
                                           vaddr_t where)
{
    ucontext_t context;

    context.uc_link = l->l_ctxlink;
    context.uc_sigmask = *mask;
    context.uc_stack = {};
    context.uc_pad = 0;
    cpu_getmcontext(l, &context.uc_mcontext, &flags);
    context.uc_flags = flags;
    return copyout_ucontext(&context, user_ptr<ucontext_t>(where));
}

void sendsig_siginfo(const ksiginfo *ksi, const sigset_t *mask)
{
    lwp *l = curlwp;
    proc *p = l->l_proc;
    trapframe *tf = l->l_md.md_utf;
    const int sig = ksi->ksi_info._signo;
    const sigact_sigdesc action = p->p_sigacts->sa_sigdesc[sig]; /* the action may be reset below */
    const unsigned flags =
        _UC_SIGMASK | (l->l_sigstk.ss_flags & SS_ONSTACK ? _UC_SETSTACK : _UC_CLRSTACK);
    bool onstack;

    /* A program may make anything of its stack pointer; the frame is aligned all the same. */
    const vaddr_t frame = (getframe(l, sig, &onstack) - sizeof(sigframe_siginfo)) & ~vaddr_t{7};
    const vaddr_t info = frame + offsetof(sigframe_siginfo, sf_si);
    const vaddr_t context = frame + offsetof(sigframe_siginfo, sf_uc);

    sendsig_reset(l, sig);
    mutex_exit(curproc()->p_lock);
    int error = store_context(l, mask, flags, context);
    if (!error)
        error = copyout(ksi->ksi_info, user_ptr<siginfo_data>(info));
    mutex_enter(curproc()->p_lock);
    if (error)
        sigexit(l, SIGILL);

    tf->tf_regs[TF_A0] = sig;
    tf->tf_regs[TF_A1] = info;
    tf->tf_regs[TF_A2] = context;
    tf->tf_regs[TF_PC] = tf->tf_regs[TF_T9] =
        reinterpret_cast<vaddr_t>(action.sd_sigact.sa_handler);
    tf->tf_regs[TF_SP] = frame;
    tf->tf_regs[TF_RA] = action.sd_tramp;
    if (onstack)
        l->l_sigstk.ss_flags |= SS_ONSTACK;
}
