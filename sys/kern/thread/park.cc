/*
 * Parking: how threads of a program sleep and wake each other. A thread that is unparked before it
 * parks finds LW_UNPARKED set, so no wake-up is lost. The flag and the sleep have the same lock,
 * the thread's own.
 */
#include "kern/thread/park.h"
#include "abi/clock.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/process/life/pidtable.h"
#include "kern/signal/in_sleep.h"
#include "kern/sync/pserialize.h"
#include "kern/sync/sleepq.h"
#include "kern/thread/lwp.h"
#include "kern/thread/syscalls.h"
#include "kern/time/timer/nanosleep.h"
#include "kern/time/timer/timeout.h"
#include "machine/copy.h"

// Its address is also the mark of a parked thread: unpark_one() compares l_syncobj with it.
constinit const syncobj lwp_park_syncobj = {
    .sobj_flag = SOBJ_SLEEPQ_NULL,
    .sobj_unsleep = sleepq_unsleep,
    .sobj_changepri = sleepq_changepri,
    .sobj_lendpri = sleepq_lendpri,
    .sobj_owner = syncobj_noowner,
};

/* ERESTART: the process was stopped, and the thread may park again. */
static int park_for(int ticks)
{
    lwp_lock(curlwp);
    // Both flags are cleared together, so several early unparks end only one park.
    if (curlwp->l_flag & (LW_CANCELLED | LW_UNPARKED)) {
        curlwp->l_flag &= ~(LW_CANCELLED | LW_UNPARKED);
        lwp_unlock(curlwp);
        return EALREADY;
    }
    curlwp->l_kpriority = true;
    sleepq_enqueue(nullptr, curlwp, "parked", &lwp_park_syncobj, true);
    const int error = sleepq_block(ticks, true, &lwp_park_syncobj);
    // A stop that ends well sends the callers round their loops again; anything else is an
    // interruption.
    if (error == ERESTART)
        return stop_here(error) == 0 ? ERESTART : EINTR;
    return error == EWOULDBLOCK ? ETIMEDOUT : error;
}

// Running out of ticks does not end the wait by itself. The loop goes back to ts2timo(), and its
// error is what the caller gets when the time is over. An absolute limit is left unchanged, so
// each round aims at the same moment.
[[gnu::noinline]] static int park_until(clockid_t clock, int flags, timespec *limit)
{
    const bool relative = (flags & TIMER_ABSTIME) == 0;
    timespec left, start;
    int error, ticks;

    clock = clock_of_limit(clock, flags);
    const time_of_day_limit time_of_day(clock == CLOCK_REALTIME);
    do {
        left = *limit;
        error = ts2timo(clock, flags, &left, &ticks, relative ? &start : nullptr);
        if (error)
            return error;
        error = park_for(ticks);
        // What is left becomes the new limit, or a restart would wait the whole time again: a
        // limit of 5 seconds with a stop after 2 goes on with 3. It is set to zero once the ticks
        // have run out or the rest is negative.
        if (relative) {
            if (error != ETIMEDOUT)
                clock_timeleft(clock, &left, &start);
            *limit = error == ETIMEDOUT || left.tv_sec < 0 ? timespec{} : left;
        }
        /* The clock tells whether it is time. */
    } while (error == ERESTART || error == ETIMEDOUT);
    return error;
}

int lwp_park(clockid_t clock, int flags, timespec *limit)
{
    if (limit)
        return park_until(clock, flags, limit);
    for (;;)
        if (const int error = park_for(0); error != ERESTART)
            return error;
}

/* proc_find_lwp_unlocked() locks the thread that it finds. */
static int unpark_one(proc *p, lwpid_t lid) UNCHECKED_LOCKS
{
    // The lookup takes no process lock; the read section covers it.
    pserialize_read_guard section;
    lwp *l = proc_find_lwp_unlocked(p, lid);

    if (!l)
        return ESRCH;
    // The thread is asleep in park_for(), so it is woken directly and LW_UNPARKED stays unset.
    // lwp_unsleep() also releases its lock.
    if (l->l_syncobj == &lwp_park_syncobj) {
        lwp_unsleep(l, true);
        return 0;
    }
    // A zombie is still found but counts as missing. For any other thread the flag makes its next
    // park return EALREADY.
    const int error = l->l_stat == LSZOMB ? ESRCH : 0;
    l->l_flag |= LW_UNPARKED;
    lwp_unlock(l);
    return error;
}

int lwp_unpark(const lwpid_t *ids, unsigned count)
{
    proc *p = curproc();
    int error = 0;

    // A missing thread does not keep those after it from being woken; the error is reported at the
    // end.
    for (; count > 0; ids++, count--)
        if (int missing = unpark_one(p, *ids))
            error = missing;
    return error;
}

int sys____lwp_park60(lwp *, const sys____lwp_park60_args *uap, register_t *)
{
    timespec limit;

    // The limit is read first, so that a bad pointer fails before anyone is woken. If the unpark
    // fails, the caller does not park.
    if (uap->ts)
        if (int error = copyin(uap->ts, &limit))
            return error;
    if (uap->unpark != 0)
        if (int error = lwp_unpark(&uap->unpark, 1))
            return error;
    int error = lwp_park(uap->clock_id, uap->flags, uap->ts ? &limit : nullptr);
    if (uap->ts && (uap->flags & TIMER_ABSTIME) == 0)
        copyout(limit, uap->ts); /* the program may have put it where it cannot be written */
    return error;
}

int sys__lwp_unpark(lwp *, const sys__lwp_unpark_args *uap, register_t *)
{
    return lwp_unpark(&uap->target, 1);
}

int sys__lwp_unpark_all(lwp *, const sys__lwp_unpark_all_args *uap, register_t *retval)
{
    constexpr unsigned MAXIMUM = 1024, FEW = 32;
    const unsigned count = uap->ntargets;
    lwpid_t few[FEW];

    // Without a list, the call tells how many targets one call may name.
    if (!uap->targets) {
        *retval = MAXIMUM;
        return 0;
    }
    if (count == 0 || count > MAXIMUM)
        return EINVAL;
    const std::size_t size = count * sizeof(lwpid_t);
    // Up to 32 ids fit in the array on the stack. The check above keeps the size to 1024 ids at
    // most.
    auto *ids = static_cast<lwpid_t *>(kmem_tmpbuf_alloc(size, few, sizeof(few), KM_SLEEP));
    int error = copyin(uap->targets, ids, size);
    if (error == 0)
        error = lwp_unpark(ids, count);
    kmem_tmpbuf_free(ids, size, few);
    return error;
}
