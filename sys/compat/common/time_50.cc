/* Calls with times of 32 bits, as up to release 5.0. */
#include "abi/clock.h"
#include "compat/common/hooks.h"
#include "compat/common/modules.h"
#include "compat/common/records.h"
#include "dev/switch/devsw.h"
#include "io/aio/aio.h"
#include "io/ipc/syscalls.h"
#include "kern/auth/kauth.h"
#include "kern/process/limits/pstats.h"
#include "kern/syscall/module_call.h"
#include "kern/thread/head.h"
#include "kern/time/clock/ntp.h"
#include "kern/time/clock/settime.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/syscalls.h"
#include "kern/time/timer/nanosleep.h"
#include "kern/time/timer/ptimer.h"
#include "kern/time/timer/timeout.h"

// Shared by the three clock calls. The device's command for setting a clock passes the same
// record, so its layout serves both ways in.
struct compat_50_clock_args {
    clockid_t clock_id;
    user_ptr<timespec50> tp;
};

static int compat_50_sys_clock_gettime(lwp *, const compat_50_clock_args *uap, register_t *)
{
    timespec now;
    const int error = clock_gettime1(uap->clock_id, &now);
    return error ? error : copyout_old(now, uap->tp);
}

// Common to the system call and the device. The call has the right to set the clock checked; the
// device passes false.
static int set_clock(lwp *l, const compat_50_clock_args *uap, bool check_kauth)
{
    timespec wanted;
    const int error = copyin_old<timespec50>(uap->tp, &wanted);
    return error ? error : clock_settime1(proc_of(l), uap->clock_id, &wanted, check_kauth);
}

static int compat_50_sys_clock_settime(lwp *l, const compat_50_clock_args *uap, register_t *)
{
    return set_clock(l, uap, true);
}

static int compat_50_sys_clock_getres(lwp *, const compat_50_clock_args *uap, register_t *)
{
    timespec resolution;
    const int error = clock_getres1(uap->clock_id, &resolution);
    // Programs may pass no record to learn just whether the clock exists: a bad clock has already
    // failed above.
    return error ? error : copyout_if_wanted(resolution, uap->tp);
}

struct compat_50_sys_nanosleep_args {
    user_ptr<const timespec50> wanted;
    user_ptr<timespec50> rest;
};

static int compat_50_sys_nanosleep(lwp *l, const compat_50_sys_nanosleep_args *uap, register_t *)
{
    // `rest` starts at zero so that what is copied out below is defined even if the sleep does not
    // fill it in.
    timespec wanted, rest = {};

    if (int error = copyin_old(uap->wanted, &wanted))
        return error;
    // No flags, so the time is a length, and on the monotonic clock a change of the date does not
    // stretch or shorten it.
    const int error = nanosleep1(l, CLOCK_MONOTONIC, 0, &wanted, uap->rest ? &rest : nullptr);
    // An interrupted sleep still has to report what was left of it; other errors have nothing to
    // report.
    if (error && error != EINTR)
        return error;
    const int copy_error = copyout_if_wanted(rest, uap->rest);
    // A failed copy hides EINTR, since the program cannot rely on the rest it was to get.
    return copy_error ? copy_error : error;
}

struct compat_50_timeofday_args {
    user_ptr<timeval50> tp;
    user_ptr<timezone> tzp;
};

static int compat_50_sys_gettimeofday(lwp *, const compat_50_timeofday_args *uap, register_t *)
{
    timeval now;

    microtime(&now);
    if (int error = copyout_if_wanted(now, uap->tp))
        return error;
    // The kernel's answer for the time zone is a record of zeros.
    return uap->tzp ? copyout(timezone{}, uap->tzp) : 0;
}

// Used by the system call and by the device, which differ in `check_kauth`. The time is converted
// here, while the time zone goes on as the program's own pointer.
static int set_time_of_day(lwp *l, const compat_50_timeofday_args *uap, bool check_kauth)
{
    timeval wanted;
    const int error = copyin_old<timeval50>(uap->tp, &wanted);
    return error ? error : settimeofday1(&wanted, false, uap->tzp.pointer(), l, check_kauth);
}

static int compat_50_sys_settimeofday(lwp *l, const compat_50_timeofday_args *uap, register_t *)
{
    return set_time_of_day(l, uap, true);
}

// Does not ask whether the caller may adjust the clock: compat_50_sys_adjtime does that before it
// calls, and the device comes here directly.
static int compat_50_adjust(lwp *l, user_ptr<const timeval50> wanted, user_ptr<timeval50> rest)
{
    old_argument delta(wanted);
    timeval old = {};

    // Must come before adjtime1, so that a record that cannot be read leaves the clock alone.
    if (delta.error())
        return delta.error();
    adjtime1(delta, rest ? &old : nullptr, proc_of(l));
    // If this copy fails the call returns an error, but the adjustment has already been handed to
    // adjtime1.
    return copyout_if_wanted(old, rest);
}

struct compat_50_sys_adjtime_args {
    user_ptr<const timeval50> delta;
    user_ptr<timeval50> olddelta;
};

static int compat_50_sys_adjtime(lwp *l, const compat_50_sys_adjtime_args *uap, register_t *)
{
    // Asked first, so a caller without the right is refused before any of its memory is touched.
    const int error =
        kauth_authorize_system(cred_of(l), KAUTH_SYSTEM_TIME, KAUTH_REQ_SYSTEM_TIME_ADJTIME);
    return error ? error : compat_50_adjust(l, uap->delta, uap->olddelta);
}

// Also used by compat_50_sys_setitimer, to report the setting that is about to be replaced.
static int tell_itimer(int which, user_ptr<itimerval50> to)
{
    itimerval setting;
    const int error = dogetitimer(which, &setting);
    return error ? error : copyout_old(setting, to);
}

struct compat_50_sys_getitimer_args {
    std::int32_t which;
    user_ptr<itimerval50> value;
};

static int compat_50_sys_getitimer(lwp *, const compat_50_sys_getitimer_args *uap, register_t *)
{
    return tell_itimer(uap->which, uap->value);
}

struct compat_50_sys_setitimer_args {
    std::int32_t which;
    user_ptr<const itimerval50> value;
    user_ptr<itimerval50> old;
};

static int compat_50_sys_setitimer(lwp *, const compat_50_sys_setitimer_args *uap, register_t *)
{
    // Read before the old setting is written out: a program may give the same record for both, and
    // would otherwise get its old setting set again.
    old_argument wanted(uap->value);

    if (wanted.error())
        return wanted.error();
    // Has to come before dosetitimer, which replaces what is told here. If telling it fails, the
    // timer is left as it was.
    if (uap->old)
        if (int error = tell_itimer(uap->which, uap->old))
            return error;
    // Without a new value the call just reports the old one, and the timer runs on.
    return uap->value ? dosetitimer(uap->which, wanted) : 0;
}

struct compat_50_sys_timer_settime_args {
    timer_t timerid;
    std::int32_t flags;
    user_ptr<const itimerspec50> value;
    user_ptr<itimerspec50> old;
};

static int compat_50_sys_timer_settime(lwp *, const compat_50_sys_timer_settime_args *uap,
                                       register_t *)
{
    itimerspec wanted, old;

    if (int error = copyin_old(uap->value, &wanted))
        return error;
    // The old setting is fetched in the same step that sets the new one, whether or not the
    // program wants it, so no change can slip between the two.
    if (int error = dotimer_settime(uap->timerid, uap->flags, &wanted, &old))
        return error;
    // By now the timer is set, so an error from this copy does not mean that nothing changed.
    return copyout_if_wanted(old, uap->old);
}

struct compat_50_sys_timer_gettime_args {
    timer_t timerid;
    user_ptr<itimerspec50> value;
};

static int compat_50_sys_timer_gettime(lwp *, const compat_50_sys_timer_gettime_args *uap,
                                       register_t *)
{
    itimerspec setting;
    const int error = dotimer_gettime(uap->timerid, &setting);
    return error ? error : copyout_old(setting, uap->value);
}

struct compat_50_sys_getrusage_args {
    std::int32_t who;
    user_ptr<rusage50> usage;
};

// getrusage1 judges `who`; the result is narrowed to the old record on its way out, and a record
// is required.
static int compat_50_sys_getrusage(lwp *l, const compat_50_sys_getrusage_args *uap, register_t *)
{
    rusage usage;
    const int error = getrusage1(proc_of(l), uap->who, &usage);
    return error ? error : copyout_old(usage, uap->usage);
}

struct compat_50_sys___ntp_gettime30_args {
    user_ptr<ntptimeval50> time;
};

// The state of the clock is the call's return value, so a program can pass no record and still
// learn it.
static int compat_50_sys___ntp_gettime30(lwp *, const compat_50_sys___ntp_gettime30_args *uap,
                                         register_t *state)
{
    ntptimeval clock;

    ntp_gettime(&clock);
    // If the copy fails the state is not stored, and the program sees just the error.
    if (int error = copyout_if_wanted(clock, uap->time))
        return error;
    *state = ntp_timestatus();
    return 0;
}

struct compat_50_sys_aio_suspend_args {
    user_ptr<const user_ptr<aiocb>> list;
    std::int32_t count;
    user_ptr<const timespec50> timeout;
};

// The list of requests has no times in it, so its pointer goes on unchanged; the timeout alone is
// converted.
static int compat_50_sys_aio_suspend(lwp *l, const compat_50_sys_aio_suspend_args *uap,
                                     register_t *)
{
    old_argument timeout(uap->timeout);
    return timeout.error() ? timeout.error() : aio_suspend_list(l, uap->list, uap->count, timeout);
}

// The arguments of today's call without a deadline, followed by the old deadline. The base comes
// first in memory, which keeps them in the order in which the program passed them.
struct compat_50_sys_mq_timedsend_args : sys_mq_send_args {
    user_ptr<const timespec50> deadline;
};

static int compat_50_sys_mq_timedsend(lwp *, const compat_50_sys_mq_timedsend_args *uap,
                                      register_t *)
{
    // An unreadable deadline fails the call before a message is queued.
    old_argument deadline(uap->deadline);
    return deadline.error()
               ? deadline.error()
               : mq_send1(uap->mqdes, uap->msg_ptr, uap->msg_len, uap->msg_prio, deadline);
}

struct compat_50_sys_mq_timedreceive_args : sys_mq_receive_args {
    user_ptr<const timespec50> deadline;
};

// The length of the message is the return value of the call, so mq_recv1 is given the place for it
// directly.
static int compat_50_sys_mq_timedreceive(lwp *, const compat_50_sys_mq_timedreceive_args *uap,
                                         register_t *length)
{
    old_argument deadline(uap->deadline);
    // The deadline's error is tested first, so that no message is taken off the queue for a call
    // that is going to fail.
    return deadline.error()
               ? deadline.error()
               : mq_recv1(uap->mqdes, uap->msg_ptr, uap->msg_len, uap->msg_prio, deadline, length);
}

enum : unsigned long {
    CLOCKCTL_OSETTIMEOFDAY = 0x80084301,
    CLOCKCTL_OADJTIME = 0xc0084302,
    CLOCKCTL_OCLOCK_SETTIME = 0x80084303,
    CLOCKCTL_ONTP_ADJTIME = 0xc0084304,
    // Today's command, not an old one: it is what CLOCKCTL_ONTP_ADJTIME is turned into.
    CLOCKCTL_NTP_ADJTIME = 0xc0084308,
};

/* The same of the device for it, whose arguments are those of the calls. */
int compat50_clockctlioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    switch (command) {
    case CLOCKCTL_OSETTIMEOFDAY:
        // `data` holds the arguments of the call as a record, so the pointers in it are still the
        // program's, and the shared functions copy from and to them as for a system call.
        return set_time_of_day(l, static_cast<const compat_50_timeofday_args *>(data), false);
    case CLOCKCTL_OADJTIME: {
        const auto *args = static_cast<const compat_50_sys_adjtime_args *>(data);
        return compat_50_adjust(l, args->delta, args->olddelta);
    }
    case CLOCKCTL_OCLOCK_SETTIME:
        return set_clock(l, static_cast<const compat_50_clock_args *>(data), false);
    case CLOCKCTL_ONTP_ADJTIME:
        // The record goes on as it is, under today's number. This switch has no case for that
        // number, so the command cannot come round here again.
        return cdev_ioctl(dev, CLOCKCTL_NTP_ADJTIME, data, flags, l);
    default:
        return ENOTTY;
    }
}

// One row for each function above that serves a call. The empty row ends the table and must stay
// last.
constinit const syscall_patch kern_time_50_syscalls[] = {
    module_call<SYS_compat_50_clock_gettime, compat_50_sys_clock_gettime>,
    module_call<SYS_compat_50_clock_settime, compat_50_sys_clock_settime>,
    module_call<SYS_compat_50_clock_getres, compat_50_sys_clock_getres>,
    module_call<SYS_compat_50_nanosleep, compat_50_sys_nanosleep>,
    module_call<SYS_compat_50_gettimeofday, compat_50_sys_gettimeofday>,
    module_call<SYS_compat_50_settimeofday, compat_50_sys_settimeofday>,
    module_call<SYS_compat_50_adjtime, compat_50_sys_adjtime>,
    module_call<SYS_compat_50_setitimer, compat_50_sys_setitimer>,
    module_call<SYS_compat_50_getitimer, compat_50_sys_getitimer>,
    module_call<SYS_compat_50_aio_suspend, compat_50_sys_aio_suspend>,
    module_call<SYS_compat_50_mq_timedsend, compat_50_sys_mq_timedsend>,
    module_call<SYS_compat_50_mq_timedreceive, compat_50_sys_mq_timedreceive>,
    module_call<SYS_compat_50_getrusage, compat_50_sys_getrusage>,
    module_call<SYS_compat_50_timer_settime, compat_50_sys_timer_settime>,
    module_call<SYS_compat_50_timer_gettime, compat_50_sys_timer_gettime>,
    module_call<SYS_compat_50___ntp_gettime30, compat_50_sys___ntp_gettime30>,
    {},
};
