/* Waiting for children, signals and other threads, as up to release 6.0. */
#include "abi/clock.h"
#include "compat/common/modules.h"
#include "compat/common/records.h"
#include "kern/process/life/exit.h"
#include "kern/signal/syscalls.h"
#include "kern/syscall/module_call.h"
#include "kern/thread/syscalls.h"

struct compat_50_sys_wait4_args {
    pid_t pid;
    user_ptr<int> status;
    std::int32_t options;
    user_ptr<rusage50> usage;
};

static int compat_50_sys_wait4(lwp *, const compat_50_sys_wait4_args *uap, register_t *retval)
{
    // `pid` goes in as the children to wait for and comes back as the one found.
    int pid = uap->pid, status;
    rusage usage = {};

    if (int error = do_sys_wait(&pid, &status, uap->options, uap->usage ? &usage : nullptr))
        return error;
    *retval = pid;
    // No child was ready and the caller did not want to wait, so there is neither status nor usage
    // to tell.
    if (pid == 0)
        return 0;
    if (int error = copyout_if_wanted(usage, uap->usage))
        return error;
    return uap->status ? copyout(status, uap->status) : 0;
}

struct compat_50_sys___sigtimedwait_args {
    user_ptr<const sigset_t> set;
    user_ptr<siginfo_data> info;
    user_ptr<timespec50> timeout;
};

static int compat_50_sys___sigtimedwait(lwp *l, const compat_50_sys___sigtimedwait_args *uap,
                                        register_t *retval)
{
    // The timeout's address changes its type but not what it points to. That works because
    // sigtimedwait1 gets the two functions for old records below and reads and writes the timeout
    // through them.
    const sys_____sigtimedwait50_args now = {uap->set, uap->info, uap->timeout.as<timespec>()};
    const int error =
        sigtimedwait1(l, &now, retval, copyin, copyout, copyin_timespec50, copyout_timespec50);
    *retval = 0; /* the record tells which signal it was */
    return error;
}

// One layout for both releases, which differ in the record of the deadline. The two hints hold
// their places among the arguments but are not used here.
template <class Timespec>
struct compat_sys__lwp_park_args {
    user_ptr<const Timespec> deadline;
    lwpid_t unpark;
    user_ptr<const void> hint;
    user_ptr<const void> unpark_hint;
};

// The other thread is woken before this one sleeps; the other way round it would wait until this
// one woke. If waking fails, the call returns without sleeping. The deadline is a point in time on
// the real-time clock, not a length.
static int park_until(timespec *deadline, lwpid_t unpark)
{
    if (unpark != 0)
        if (int error = lwp_unpark(&unpark, 1))
            return error;
    return lwp_park(CLOCK_REALTIME, TIMER_ABSTIME, deadline);
}

static int compat_50_sys__lwp_park(lwp *, const compat_sys__lwp_park_args<timespec50> *uap,
                                   register_t *)
{
    // Reads and converts the old record at once and keeps the error, which has to be looked at
    // before the value is used.
    old_argument deadline(uap->deadline);
    return deadline.error() ? deadline.error() : park_until(deadline, uap->unpark);
}

// The record is already today's here, so a plain copyin does.
static int compat_60_sys__lwp_park(lwp *, const compat_sys__lwp_park_args<timespec> *uap,
                                   register_t *)
{
    timespec deadline;

    if (uap->deadline)
        if (int error = copyin(uap->deadline, &deadline))
            return error;
    // Without a deadline the local record was not filled in, so a null pointer goes on instead of
    // its address.
    return park_until(uap->deadline ? &deadline : nullptr, uap->unpark);
}

// Each row ties the number of an old call to its function. The empty row ends the table and must
// stay last.
constinit const syscall_patch kern_50_syscalls[] = {
    module_call<SYS_compat_50__lwp_park, compat_50_sys__lwp_park>,
    module_call<SYS_compat_50___sigtimedwait, compat_50_sys___sigtimedwait>,
    module_call<SYS_compat_50_wait4, compat_50_sys_wait4>,
    {},
};

constinit const syscall_patch compat_60_syscalls[] = {
    module_call<SYS_compat_60__lwp_park, compat_60_sys__lwp_park>,
    {},
};

/* Threads were once the kernel's to schedule on processors of the program. */
constinit const syscall_patch kern_sa_60_syscalls[] = {
    {SYS_compat_60_sa_register, 0, sys_nosys},
    {SYS_compat_60_sa_stacks, 0, sys_nosys},
    {SYS_compat_60_sa_enable, 0, sys_nosys},
    {SYS_compat_60_sa_setconcurrency, 0, sys_nosys},
    {SYS_compat_60_sa_yield, 0, sys_nosys},
    {SYS_compat_60_sa_preempt, 0, sys_nosys},
    {},
};
