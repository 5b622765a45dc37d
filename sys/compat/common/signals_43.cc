/* Signals with masks of one word, as up to release 4.3. */
#include "compat/common/modules.h"
#include "compat/common/records.h"
#include "kern/auth/cred.h"
#include "kern/process/proc.h"
#include "kern/signal/ksiginfo.h"
#include "kern/signal/syscalls.h"
#include "kern/syscall/module_call.h"
#include "kern/thread/head.h"

struct compat_43_mask_args {
    std::uint32_t mask;
};

// Both callers differ only in how. The previous mask becomes the value of the system call, cut to
// its first word.
static int change_mask(lwp *l, int how, std::uint32_t mask, register_t *old_mask)
{
    // The words after the first are zero. With SIG_BLOCK they add nothing, but with SIG_SETMASK
    // they unblock each signal that the old word cannot express.
    const sigset_t wanted = {{mask}};
    sigset_t old;
    mutex_guard guard(*proc_of(l)->p_lock);
    const int error = sigprocmask1(l, how, &wanted, &old);

    *old_mask = old.bits[0];
    return error;
}

static int compat_43_sys_sigblock(lwp *l, const compat_43_mask_args *uap, register_t *retval)
{
    return change_mask(l, SIG_BLOCK, uap->mask, retval);
}

static int compat_43_sys_sigsetmask(lwp *l, const compat_43_mask_args *uap, register_t *retval)
{
    return change_mask(l, SIG_SETMASK, uap->mask, retval);
}

struct compat_43_sys_sigvec_args {
    std::int32_t signal;
    user_ptr<const sigvec43> action;
    user_ptr<sigvec43> old;
};

static int compat_43_sys_sigvec(lwp *l, const compat_43_sys_sigvec_args *uap, register_t *)
{
    old_argument action(uap->action);
    struct sigaction old;

    if (action.error())
        return action.error();
    // The flag's bit has the opposite sense in the old record, where it asks for interruption
    // instead of a restart. It is flipped on the way in and again on the way out, so a program
    // reads back what it wrote. Without an action there is nothing to flip.
    if (struct sigaction *wanted = action)
        wanted->sa_flags ^= SA_RESTART;
    if (int error = sigaction1(l, uap->signal, action, &old, 0, 0))
        return error;
    old.sa_flags ^= SA_RESTART;
    return copyout_if_wanted(old, uap->old);
}

struct compat_43_sys_sigstack_args {
    user_ptr<const sigstack43> stack;
    user_ptr<sigstack43> old;
};

static int compat_43_sys_sigstack(lwp *l, const compat_43_sys_sigstack_args *uap, register_t *)
{
    // The old record says where the stack is but not how large, so this size is assumed for it.
    constexpr std::uint32_t usual_size = 40960;
    sigstack43 given = {};
    stack_t old;

    if (uap->stack)
        if (int error = copyin(uap->stack, &given))
            return error;
    const stack_t wanted = {given.ss_sp, usual_size, given.ss_onstack ? int{SS_ONSTACK} : 0};
    // Without a new stack the call gets null and only reports the present one.
    if (int error = sigaltstack1(l, uap->stack ? &wanted : nullptr, &old))
        return error;
    return uap->old ? copyout({old.ss_sp, (old.ss_flags & SS_ONSTACK) != 0}, uap->old) : 0;
}

struct compat_43_sys_killpg_args {
    pid_t group;
    std::int32_t signal;
};

static int compat_43_sys_killpg(lwp *l, const compat_43_sys_killpg_args *uap, register_t *)
{
    ksiginfo ksi = {};

    // The cast makes negative numbers fail along with those that are too large. 0 passes, which by
    // the convention of kill only checks whether a signal could be sent.
    if (unsigned(uap->signal) >= NSIG)
        return EINVAL;
    ksi.ksi_info._signo = uap->signal;
    ksi.ksi_info._code = SI_USER;
    // The receivers can see the sender's process id and effective user id.
    ksi.ksi_info._reason._rt._pid = proc_of(l)->p_pid;
    ksi.ksi_info._reason._rt._uid = kauth_cred_geteuid(cred_of(l));
    return killpg1(l, &ksi, uap->group, false);
}

constinit const syscall_patch kern_sig_43_syscalls[] = {
    module_call<SYS_compat_43_sigblock, compat_43_sys_sigblock>,
    module_call<SYS_compat_43_sigsetmask, compat_43_sys_sigsetmask>,
    module_call<SYS_compat_43_sigstack, compat_43_sys_sigstack>,
    module_call<SYS_compat_43_sigvec, compat_43_sys_sigvec>,
    module_call<SYS_compat_43_killpg, compat_43_sys_killpg>,
    {},
};
