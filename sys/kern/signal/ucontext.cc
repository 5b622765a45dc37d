/* Contexts of user mode: getcontext(), setcontext(), and the way back from a handler. */
#include "abi/errno.h"
#include "kern/process/proc.h"
#include "kern/signal/syscalls.h"
#include "kern/thread/lwp.h"
#include "machine/copy.h"
#include "machine/signal.h"
#include "uvm/map/map.h"

// Called and left with p_lock held, but the lock is dropped around cpu_getmcontext(). So link,
// mask and stack are one consistent snapshot and the registers are taken after it; a caller must
// not rely on what it checked under the lock before.
void getucontext(lwp *l, ucontext_t *ucp)
{
    const proc *p = l->l_proc;

    ucp->uc_flags = _UC_SIGMASK | _UC_STACK;
    ucp->uc_link = l->l_ctxlink;
    ucp->uc_sigmask = l->l_sigmask;
    // Off the signal stack the main stack is described instead, with flags 0, so that
    // setucontext() on this record later clears SS_ONSTACK.
    if (on_signal_stack(l))
        ucp->uc_stack = l->l_sigstk;
    else
        ucp->uc_stack = {p->p_stackbase, std::uint32_t(ptoa(p->p_vmspace->vm_stackpages)), 0};

    mutex_exit(l->l_proc->p_lock);
    // The machine code gets the flags set so far and may change them; copyout_ucontext() goes by
    // the result.
    unsigned flags = ucp->uc_flags;
    cpu_getmcontext(l, &ucp->uc_mcontext, &flags);
    ucp->uc_flags = flags;
    mutex_enter(l->l_proc->p_lock);
}

int setucontext(lwp *l, const ucontext_t *ucp)
{
    // Done first, while the lock that sigprocmask1() requires is still held. A failure returns
    // with no register changed.
    if (ucp->uc_flags & _UC_SIGMASK)
        if (int error = sigprocmask1(l, SIG_SETMASK, &ucp->uc_sigmask, nullptr))
            return error;
    mutex_exit(l->l_proc->p_lock);
    int error = cpu_setmcontext(l, &ucp->uc_mcontext, ucp->uc_flags);
    mutex_enter(l->l_proc->p_lock);
    if (error)
        return error;
    l->l_ctxlink = ucp->uc_link;
    // Of the stack only SS_ONSTACK is taken over. Base and size in l_sigstk stay as they were.
    if (ucp->uc_flags & _UC_STACK) {
        l->l_sigstk.ss_flags &= ~SS_ONSTACK;
        l->l_sigstk.ss_flags |= ucp->uc_stack.ss_flags & SS_ONSTACK;
    }
    return 0;
}

/* The registers of units that few programs use follow what is always there. */
static constexpr vsize_t ALWAYS = offsetof(ucontext_t, uc_mcontext.__fpregs);
static constexpr vsize_t TLSBASE = offsetof(ucontext_t, uc_mcontext._mc_tlsbase);
static constexpr vsize_t DSPREGS = offsetof(ucontext_t, uc_mcontext.__dspregs);

static user_ptr<decltype(mcontext_t::__fpregs)> fpregs_of(user_ptr<const ucontext_t> user)
{
    return user_ptr<decltype(mcontext_t::__fpregs)>(user.address() + ALWAYS);
}

static user_ptr<decltype(mcontext_t::__dspregs)> dspregs_of(user_ptr<const ucontext_t> user)
{
    return user_ptr<decltype(mcontext_t::__dspregs)>(user.address() + DSPREGS);
}

// The first copy must bring uc_flags, as they decide which of the later parts are read. A part
// without its flag is left untouched in *context, and the first error skips the rest.
int copyin_ucontext(user_ptr<const ucontext_t> user, ucontext_t *context)
{
    int error = copyin(user, context, ALWAYS);

    if (!error && (context->uc_flags & _UC_FPU))
        error = copyin(fpregs_of(user), &context->uc_mcontext.__fpregs);
    if (!error && (context->uc_flags & _UC_DSP))
        error = copyin(dspregs_of(user), &context->uc_mcontext.__dspregs);
    if (!error && (context->uc_flags & _UC_TLSBASE))
        error = _ufetch_32(user_ptr<const std::uint32_t>(user.address() + TLSBASE),
                           &context->uc_mcontext._mc_tlsbase);
    return error;
}

// The flags of the kernel's copy decide here. An error midway leaves the user's record partly
// written.
int copyout_ucontext(const ucontext_t *context, user_ptr<ucontext_t> user)
{
    int error = copyout(context, user, ALWAYS);

    if (!error && (context->uc_flags & _UC_FPU))
        error = copyout(context->uc_mcontext.__fpregs, fpregs_of(user));
    if (!error && (context->uc_flags & _UC_DSP))
        error = copyout(context->uc_mcontext.__dspregs, dspregs_of(user));
    if (!error && (context->uc_flags & _UC_TLSBASE))
        error = _ustore_32(user_ptr<std::uint32_t>(user.address() + TLSBASE),
                           context->uc_mcontext._mc_tlsbase);
    return error;
}

int sys_getcontext(lwp *l, const sys_getcontext_args *uap, register_t *)
{
    // Zeroed, so that fields nobody fills in carry no old kernel stack contents to the user.
    ucontext_t context = {};

    mutex_enter(l->l_proc->p_lock);
    getucontext(l, &context);
    mutex_exit(l->l_proc->p_lock);
    return copyout_ucontext(&context, uap->ucp);
}

int sys_setcontext(lwp *l, const sys_setcontext_args *uap, register_t *)
{
    ucontext_t context;

    if (int error = copyin_ucontext(uap->ucp, &context))
        return error;
    // Without CPU registers there is no place to continue at, so this is refused before anything
    // changes.
    if ((context.uc_flags & _UC_CPU) == 0)
        return EINVAL;
    mutex_enter(l->l_proc->p_lock);
    int error = setucontext(l, &context);
    mutex_exit(l->l_proc->p_lock);
    // EJUSTRETURN keeps the system call's return path from overwriting the registers just loaded.
    return error ? error : EJUSTRETURN;
}
