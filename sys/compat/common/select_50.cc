/* Waiting for descriptors with time limits of 32 bits, as up to release 5.0. */
#include "compat/common/modules.h"
#include "compat/common/records.h"
#include "io/descriptor/syscalls.h"
#include "io/event/syscalls.h"
#include "kern/syscall/module_call.h"

struct compat_50_sys_kevent_args {
    std::int32_t fd;
    user_ptr<const struct kevent> changes;
    std::uint32_t nchanges;
    user_ptr<struct kevent> events;
    std::uint32_t nevents;
    user_ptr<const timespec50> timeout;
};

static int compat_50_sys_kevent(lwp *, const compat_50_sys_kevent_args *uap, register_t *retval)
{
    static constexpr kevent_ops compat_50_kevent_ops = {
        .keo_fetch_timeout = copyin_timespec50,
        .keo_fetch_changes = kevent_fetch_changes,
        .keo_put_events = kevent_put_events,
    };
    // The cast only satisfies kevent1's parameter type. The pointer still leads to a timespec50,
    // so it has to be read through keo_fetch_timeout and not as a current timespec.
    return kevent1(retval, uap->fd, uap->changes, uap->nchanges, uap->events, uap->nevents,
                   uap->timeout.as<const timespec>(), &compat_50_kevent_ops);
}

template <class Time>
struct compat_50_select_args {
    std::int32_t count;
    user_ptr<std::uint32_t> in;
    user_ptr<std::uint32_t> out;
    user_ptr<std::uint32_t> except;
    user_ptr<const Time> timeout;
};

static int compat_50_sys_select(lwp *, const compat_50_select_args<timeval50> *uap,
                                register_t *retval)
{
    old_argument timeout(uap->timeout);
    timespec limit;

    if (timeout.error())
        return timeout.error();
    if (const timeval *given = timeout) {
        // The cast turns a negative tv_usec into a large number, so one comparison rejects both
        // ends: -1 becomes 4294967295 and gives EINVAL, while 999999 passes and becomes 999999000
        // nanoseconds.
        if (std::uint32_t(given->tv_usec) >= 1000000)
            return EINVAL;
        limit = {given->tv_sec, given->tv_usec * 1000};
    }
    // limit is set only when the program gave a timeout, so the pointer decides whether it is
    // passed on. A null limit means waiting until a descriptor is ready.
    return selcommon(retval, uap->count, uap->in, uap->out, uap->except,
                     uap->timeout ? &limit : nullptr, nullptr);
}

/* A time limit and a signal mask, both of which may be missing. */
namespace
{
// Fetches both arguments in its constructor, for pselect and pollts alike. Look at error first:
// limit and mask are usable only when it is 0. mask points into the object itself, so the mask of
// a copy would still lead to the original's mask_.
struct waiting_terms {
    waiting_terms(user_ptr<const timespec50> timeout, user_ptr<const sigset_t> blocked)
        : limit(timeout), error(limit.error()), mask(blocked ? &mask_ : nullptr)
    {
        // A bad timeout is reported before the signal mask is touched, so its error wins when both
        // pointers are bad.
        if (error == 0 && blocked)
            error = copyin(blocked, &mask_);
    }

    // Members are initialised in the order of their declaration, and error is taken from limit, so
    // limit has to stay in front of it.
    old_argument<timespec50> limit;
    int error;
    const sigset_t *mask;

private:
    sigset_t mask_;
};
} // namespace

// The mask comes after the inherited fields, so the arguments shared with select keep their places
// in front.
struct compat_50_sys_pselect_args : compat_50_select_args<timespec50> {
    user_ptr<const sigset_t> mask;
};

static int compat_50_sys_pselect(lwp *, const compat_50_sys_pselect_args *uap, register_t *retval)
{
    waiting_terms terms(uap->timeout, uap->mask);
    return terms.error ? terms.error
                       : selcommon(retval, uap->count, uap->in, uap->out, uap->except, terms.limit,
                                   terms.mask);
}

struct compat_50_sys_pollts_args {
    user_ptr<pollfd> fds;
    std::uint32_t count;
    user_ptr<const timespec50> timeout;
    user_ptr<const sigset_t> mask;
};

static int compat_50_sys_pollts(lwp *, const compat_50_sys_pollts_args *uap, register_t *retval)
{
    waiting_terms terms(uap->timeout, uap->mask);
    return terms.error ? terms.error
                       : pollcommon(retval, uap->fds, uap->count, terms.limit, terms.mask);
}

constinit const syscall_patch kern_select_50_syscalls[] = {
    module_call<SYS_compat_50_kevent, compat_50_sys_kevent>,
    module_call<SYS_compat_50_select, compat_50_sys_select>,
    module_call<SYS_compat_50_pselect, compat_50_sys_pselect>,
    module_call<SYS_compat_50_pollts, compat_50_sys_pollts>,
    {},
};
