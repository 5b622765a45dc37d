/*
 * Carries the arguments and results of the clock and sleep system calls between user memory and
 * the functions that do the work. A typical call copies its input in, hands kernel copies to a
 * function such as clock_settime1() or nanosleep1(), and copies the result out.
 * sys___settimeofday50() passes the user pointers on instead. The handlers return an errno value
 * or 0, but sys_clock_nanosleep() delivers its error through the return register.
 */
#include "kern/time/syscalls.h"
#include "abi/clock.h"
#include "abi/errno.h"
#include "abi/wait.h"
#include "kern/auth/kauth.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/settime.h"
#include "kern/time/clock/tc.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/timer/nanosleep.h"
#include "kern/time/timer/timeout.h"
#include "machine/copy.h"

int sys___gettimeofday50(lwp *, const sys___gettimeofday50_args *uap, register_t *)
{
    if (uap->tp) {
        timeval now = {};
        microtime(&now);
        if (int error = copyout(now, uap->tp))
            return error;
    }
    // Whoever asks for a time zone gets one filled with zeros.
    if (uap->tzp) {
        return copyout(timezone{}, uap->tzp);
    }
    return 0;
}

int sys___settimeofday50(lwp *l, const sys___settimeofday50_args *uap, register_t *)
{
    return settimeofday1(uap->tp.pointer(), true, uap->tzp.pointer(), l, true);
}

int sys___adjtime50(lwp *l, const sys___adjtime50_args *uap, register_t *)
{
    timeval delta, old_delta = {};

    // Comes before the arguments are looked at, so merely asking for the old delta needs the
    // authority too.
    if (int error =
            kauth_authorize_system(l->l_cred, KAUTH_SYSTEM_TIME, KAUTH_REQ_SYSTEM_TIME_ADJTIME))
        return error;
    if (uap->delta) {
        if (int error = copyin(uap->delta, &delta))
            return error;
    }
    adjtime1(uap->delta ? &delta : nullptr, uap->olddelta ? &old_delta : nullptr, l->l_proc);
    // The adjustment has been made by now: a failing copyout() reports an error but does not undo
    // it.
    return uap->olddelta ? copyout(old_delta, uap->olddelta) : 0;
}

int sys___clock_gettime50(lwp *, const sys___clock_gettime50_args *uap, register_t *)
{
    timespec now = {};

    if (int error = clock_gettime1(uap->clock_id, &now))
        return error;
    return copyout(now, uap->tp);
}

int sys___clock_settime50(lwp *l, const sys___clock_settime50_args *uap, register_t *)
{
    timespec wanted;

    if (int error = copyin(uap->tp, &wanted))
        return error;
    return clock_settime1(l->l_proc, uap->clock_id, &wanted, true);
}

int clock_getres1(clockid_t clock, timespec *resolution)
{
    timespec now;

    // Called to find out whether the clock exists. EPERM passes, as the resolution tells nothing
    // about whose clock it is.
    if (int error = clock_gettime1(clock, &now); error && error != EPERM)
        return error;
    if (clock & CLOCK_PROCESS_CPUTIME_BIT) { /* counted in ticks */
        *resolution = {0, tick * 1000};
        return 0;
    }
    // Nanoseconds per count, rounded down but never to 0: 1 MHz gives 1000, 3 GHz gives 1.
    const std::uint64_t frequency = tc_getfrequency();
    *resolution = {0, frequency > NS_PER_SECOND ? 1 : std::int32_t(NS_PER_SECOND / frequency)};
    return 0;
}

int sys___clock_getres50(lwp *, const sys___clock_getres50_args *uap, register_t *)
{
    timespec resolution = {};

    if (int error = clock_getres1(uap->clock_id, &resolution))
        return error;
    // A null `tp` still gets the clock's number checked.
    return uap->tp ? copyout(resolution, uap->tp) : 0;
}

/* Sleep, and tell what is left to who wants to know. */
static int sleep_for_user(lwp *l, clockid_t clock, int flags, user_ptr<const timespec> rqtp,
                          user_ptr<timespec> rmtp)
{
    timespec wanted, rest = {};

    if (int error = copyin(rqtp, &wanted))
        return error;
    int error = nanosleep1(l, clock, flags, &wanted, rmtp ? &rest : nullptr);
    // Other errors leave the program's buffer alone. If the copy fails, its error replaces even
    // EINTR.
    if (rmtp && (error == 0 || error == EINTR))
        if (int copy_error = copyout(rest, rmtp))
            error = copy_error;
    return error;
}

int sys___nanosleep50(lwp *l, const sys___nanosleep50_args *uap, register_t *)
{
    return sleep_for_user(l, CLOCK_MONOTONIC, 0, uap->rqtp, uap->rmtp);
}

/* The error is the result: the call itself always succeeds. */
int sys_clock_nanosleep(lwp *l, const sys_clock_nanosleep_args *uap, register_t *retval)
{
    // A sleep until a fixed time can be repeated with the same argument, so no rest is reported.
    const user_ptr<timespec> rmtp = uap->flags & TIMER_ABSTIME ? nullptr : uap->rmtp;

    *retval = sleep_for_user(l, uap->clock_id, uap->flags, uap->rqtp, rmtp);
    return 0;
}

int sys_clock_getcpuclockid2(lwp *l, const sys_clock_getcpuclockid2_args *uap, register_t *)
{
    clockid_t clock;

    switch (uap->idtype) {
    case P_PID:
        // An id of 0 means the caller. The id is added to the bit that marks the kind of clock:
        // process 42 becomes CLOCK_PROCESS_CPUTIME_BIT + 42.
        clock = CLOCK_PROCESS_CPUTIME_BIT + unsigned(uap->id ? uap->id : l->l_proc->p_pid);
        break;
    case P_LWPID:
        clock = CLOCK_THREAD_CPUTIME_BIT + unsigned(uap->id ? uap->id : l->l_lid);
        break;
    default:
        return EINVAL;
    }
    return copyout(clock, uap->clock_id);
}
