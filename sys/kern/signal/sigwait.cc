/* Waiting for signals. */
#include "abi/errno.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/signal_impl.h"
#include "kern/signal/syscalls.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/timer/timeout.h"
#include "machine/copy.h"

void sigsuspendsetup(lwp *l, const sigset_t *set)
{
    mutex_guard guard(*l->l_proc->p_lock);

    l->l_sigrestore = true;
    l->l_sigoldmask = l->l_sigmask;
    l->l_sigmask = *set;
    sigminusset(&sigcantmask, &l->l_sigmask);
    if (!look_for_signals(l))
        offer_to_other_threads(l);
}

void sigsuspendteardown(lwp *l)
{
    mutex_guard guard(*l->l_proc->p_lock);

    if (!l->l_sigrestore)
        return;
    /* A handler runs with the mask of the wait, and then puts the old one back. */
    if (look_for_signals(l))
        return;
    l->l_sigrestore = false;
    l->l_sigmask = l->l_sigoldmask;
    look_for_signals(l); /* it may block fewer again */
}

int sigsuspend1(lwp *l, const sigset_t *set)
{
    if (set)
        sigsuspendsetup(l, set);
    while (stop_here(kpause("pause", true, 0, nullptr)) == 0)
        continue;
    sigsuspendteardown(l); /* another thread may have taken what has woken us */
    return EINTR;
}

int sys___sigsuspend14(lwp *l, const sys___sigsuspend14_args *uap, register_t *)
{
    sigset_t set;

    if (uap->set)
        if (int error = copyin(uap->set, &set))
            return error;
    return sigsuspend1(l, uap->set ? &set : nullptr);
}

/*
 * Take one that is there already, or wait until a sender finds us. Ticks of -1: do not wait. A
 * `begin` of zero becomes the time at which a wait with a limit begins.
 */
static int wait_for_signal(lwp *l, ksiginfo *ksi, int ticks, timespec *begin)
{
    proc *p = l->l_proc;
    mutex_guard guard(*p->p_lock);

    if (sigget(&p->p_sigpend, ksi, 0, &l->l_sigwaitset) ||
        sigget(&l->l_sigpend, ksi, 0, &l->l_sigwaitset))
        return 0;
    if (ticks < 0)
        return EAGAIN;
    if (ticks > 0 && is_zero(*begin))
        nanouptime(begin);

    l->l_sigwaited = ksi;
    p->p_sigwaiters.push_front(l);
    int error = cv_timedwait_sig(&l->l_sigcv, p->p_lock, ticks);
    if (!l->l_sigwaited)
        return 0; /* handed over, whatever else woke us */
    l->l_sigwaited = nullptr;
    list<lwp, &lwp::l_sigwaiter>::remove(l);
    /* Another thread may have taken the signal meanwhile, but then nobody asked for _lwp_wakeup().
     */
    if (error == EINTR && (l->l_flag & LW_UNPARKED) && signal_in_sleep(l) == 0)
        return ECANCELED;
    return error == 0 ? ERESTART : error;
}

/*
 * The call may start again: it must not wait its full time then. What is left is told exactly, and
 * of what was asked: of a wait that was raised to a tick, signals would always leave something.
 */
static int shorten_wait(timespec *limit, const timespec &asked, const timespec &begin)
{
    timespec now;

    nanouptime(&now);
    *limit = asked - (now - begin);
    return limit->tv_sec < 0 ? EAGAIN : 0;
}

int sigtimedwait1(lwp *l, const sys_____sigtimedwait50_args *uap, register_t *retval,
                  copy_in_t *fetch_set, copy_out_t *store_info, copy_in_t *fetch_timeout,
                  copy_out_t *store_timeout)
{
    const user_ptr<timespec> user_timeout = uap->timeout;
    timespec limit, start, asked = {}, begin = {};
    ksiginfo ksi = {};

    if (user_timeout) {
        if (int error = fetch_timeout(user_timeout, &limit, sizeof(limit)))
            return error;
        asked = limit;
        if (int error = itimespecfix(&limit))
            return error;
        getnanouptime(&start);
    }
    if (int error = fetch_set(uap->set, &l->l_sigwaitset, sizeof(l->l_sigwaitset)))
        return error;
    sigminusset(&sigcantmask, &l->l_sigwaitset);

    /* What came while the process was stopped is there after that. */
    int error = try_between_stops([&] {
        const int ticks = user_timeout && !is_zero(limit) ? gettimeleft(&limit, &start) : 0;
        return wait_for_signal(l, &ksi, user_timeout && ticks == 0 ? -1 : ticks, &begin);
    });
    if (user_timeout && (error == ERESTART || error == EINTR || error == ECANCELED)) {
        if (int late = shorten_wait(&limit, asked, begin))
            return late;
        if (int fault = store_timeout(&limit, user_timeout, sizeof(limit)))
            return fault;
    }
    if (error)
        return error;
    *retval = ksi.ksi_info._signo;
    if (!uap->info)
        return 0;
    name_descriptor(l->l_proc, &ksi, &ksi.ksi_info);
    return store_info(&ksi.ksi_info, uap->info, sizeof(ksi.ksi_info));
}

int sys_____sigtimedwait50(lwp *l, const sys_____sigtimedwait50_args *uap, register_t *retval)
{
    return sigtimedwait1(l, uap, retval, copyin, copyout, copyin, copyout);
}
