/*
 * Who may open this device may set the time, whoever it is: a daemon that keeps the clock right
 * needs no other privilege.
 */
#include "dev/clockctl.h"
#include "abi/errno.h"
#include "abi/timex.h"
#include "dev/switch/devsw.h"
#include "kern/auth/kauth.h"
#include "kern/hook/module.h"
#include "kern/thread/head.h"
#include "kern/time/clock/ntp.h"
#include "kern/time/clock/settime.h"
#include "machine/copy.h"
#include <utility>

constinit decltype(clockctl_ioctl_50_hook) clockctl_ioctl_50_hook = {};

enum : unsigned long {
    CLOCKCTL_SETTIMEOFDAY = 0x80084305,
    CLOCKCTL_ADJTIME = 0xc0084306,
    CLOCKCTL_CLOCK_SETTIME = 0x80084307,
    CLOCKCTL_NTP_ADJTIME = 0xc0084308,
};

struct clockctl_settimeofday {
    user_ptr<const timeval> tv;
    user_ptr<const void> tzp;
};

struct clockctl_adjtime {
    user_ptr<const timeval> delta;
    user_ptr<timeval> olddelta;
};

struct clockctl_clock_settime {
    clockid_t clock_id;
    user_ptr<const timespec> tp;
};

struct clockctl_ntp_adjtime {
    user_ptr<timex> tp;
    std::int32_t retval; /* TIME_OK, … */
};

/* A driver hears of every open, but of the last close only. */
static constinit bool clockctl_is_open GUARDED_BY(kernconfig) = false;
/* Null: the module is not loaded. */
static constinit kauth_listener *clockctl_listener GUARDED_BY(kernconfig) = nullptr;

/* The functions below say which device they act for. */
static int clockctl_listener_cb(kauth_cred *, std::uint64_t action, void *, void *request, void *,
                                void *, void *device)
{
    // The request arrives as an integer carried in a pointer argument, so it is cast back before
    // it is compared. A null device means that the change was not asked for through a device, and
    // then this listener has no say.
    const bool ours = action == KAUTH_SYSTEM_TIME && device &&
                      reinterpret_cast<std::uintptr_t>(request) == KAUTH_REQ_SYSTEM_TIME_SYSTEM;
    // DEFER leaves the decision to the other listeners of the scope. Denying here would also turn
    // away requests that have nothing to do with this device.
    return ours ? KAUTH_RESULT_ALLOW : KAUTH_RESULT_DEFER;
}

static int clockctlopen(dev_t, int, int, lwp *)
{
    kernconfig_guard guard;
    // Without a listener the module is not loaded, or has been unloaded since. Both this test and
    // the flag need kernconfig, so that an unload cannot slip in between them.
    if (!clockctl_listener)
        return ENXIO;
    clockctl_is_open = true;
    return 0;
}

static int clockctlclose(dev_t, int, int, lwp *)
{
    kernconfig_guard guard;
    clockctl_is_open = false;
    return 0;
}

// Either pointer may be null: without a delta nothing new is asked for, and without olddelta
// nothing is copied back.
static int clockctl_adjust(const clockctl_adjtime *args, proc *p)
{
    timeval delta, old = {};
    if (args->delta)
        if (int error = copyin(args->delta, &delta))
            return error;
    adjtime1(args->delta ? &delta : nullptr, args->olddelta ? &old : nullptr, p);
    // By now the adjustment has been made. A bad olddelta gives the caller an error but does not
    // undo it.
    return args->olddelta ? copyout(old, args->olddelta) : 0;
}

static int adjust_rate(clockctl_ntp_adjtime *args)
{
    timex clock;
    if (int error = copyin(args->tp, &clock))
        return error;
    // The structure is both input and output: what the call leaves in it is copied back over the
    // program's own.
    ntp_adjtime1(&clock);
    if (int error = copyout(clock, args->tp))
        return error;
    // The clock's state goes into the argument block, because the function's result is already
    // used for the error number. It stays unset when either copy fails.
    args->retval = ntp_timestatus();
    return 0;
}

static int clockctlioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    switch (command) {
    case CLOCKCTL_SETTIMEOFDAY: {
        const auto *args = static_cast<const clockctl_settimeofday *>(data);
        // Here the user addresses are handed on as they are, whereas the other commands copy their
        // structures in first.
        return settimeofday1(args->tv.pointer(), true, args->tzp.pointer(), l, false);
    }
    case CLOCKCTL_ADJTIME:
        return clockctl_adjust(static_cast<const clockctl_adjtime *>(data), proc_of(l));
    case CLOCKCTL_CLOCK_SETTIME: {
        const auto *args = static_cast<const clockctl_clock_settime *>(data);
        timespec time;
        const int error = copyin(args->tp, &time);
        // A failed copyin ends the request before the clock is touched.
        return error ? error : clock_settime1(proc_of(l), args->clock_id, &time, false);
    }
    case CLOCKCTL_NTP_ADJTIME:
        return adjust_rate(static_cast<clockctl_ntp_adjtime *>(data));
    default:
        const int error = clockctl_ioctl_50_hook.call(ENOSYS, dev, command, data, flags, l);
        // ENOSYS means that no module knew the command either. A program expects ENOTTY for an
        // unknown ioctl.
        return error == ENOSYS ? ENOTTY : error;
    }
}

constinit const cdevsw clockctl_cdevsw = {
    .d_open = clockctlopen,
    .d_close = clockctlclose,
    .d_read = no_entry,
    .d_write = no_entry,
    .d_ioctl = clockctlioctl,
    .d_stop = nostop,
    .d_poll = seltrue,
    .d_mmap = nommap,
    .d_kqfilter = seltrue_kqfilter,
    .d_discard = no_entry,
    .d_flag = D_OTHER,
};

static int clockctl_modcmd(modcmd_t command, void *) REQUIRES(kernconfig)
{
    switch (command) {
    case MODULE_CMD_INIT:
        clockctl_listener =
            kauth_listen_scope("org.quarix.kauth.system", clockctl_listener_cb, nullptr);
        return 0;
    case MODULE_CMD_FINI:
        // The flag is cleared by the last close, so one remaining opener is enough to keep the
        // module loaded.
        if (clockctl_is_open)
            return EBUSY;
        // The pointer becomes null together with the removal, which makes later opens fail with
        // ENXIO.
        kauth_unlisten_scope(std::exchange(clockctl_listener, nullptr));
        return 0;
    default:
        return ENOTTY;
    }
}

constinit const modinfo clockctl_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_DRIVER,
    .mi_modcmd = clockctl_modcmd,
    .mi_name = "clockctl",
    .mi_required = nullptr,
};
