/* The system calls for the timers of a process. */
#include "abi/errno.h"
#include "kern/process/proc.h"
#include "kern/time/syscalls.h"
#include "kern/time/timer/ptimer.h"
#include "machine/copy.h"

// 40 overruns are told as 32, 5 as 5. The count in the timer itself goes on up to INT_MAX.
static constexpr int MOST_OVERRUNS = 32; /* that are told */

int sys___getitimer50(lwp *, const sys___getitimer50_args *uap, register_t *)
{
    itimerval setting;

    if (int error = dogetitimer(uap->which, &setting))
        return error;
    return copyout(setting, uap->itv);
}

int sys___setitimer50(lwp *l, const sys___setitimer50_args *uap, register_t *retval)
{
    itimerval wanted;

    // Copied in before the old setting goes out, so that both pointers may name the same buffer.
    // Without a new setting, the call only reads.
    if (uap->itv) {
        if (int error = copyin(uap->itv, &wanted))
            return error;
    }
    if (uap->oitv) {
        const sys___getitimer50_args old = {uap->which, uap->oitv};
        if (int error = sys___getitimer50(l, &old, retval))
            return error;
    }
    return uap->itv ? dosetitimer(uap->which, &wanted) : 0;
}

static int delete_timer(timer_t id)
{
    itimer_lock();
    const ptimer *pt = ptimer_find(id);
    if (!pt) {
        itimer_unlock();
        return EINVAL;
    }
    // No unlock follows on this path, because ptimer_free() gives up the mutex.
    ptimer_free(pt->pt_proc->p_timers, pt->pt_entry);
    return 0;
}

/* What the last one with this number has sent may still wait. */
static void begin_without_signal(timer_t id)
{
    proc *p = curproc();
    const mutex_guard guard(*p->p_lock);
    // Numbers are used again. With the old bit left set, ptimer_signal() would take the new
    // timer's first signal for pending, and count an overrun instead of sending it.
    p->p_sigpend.sp_timers &= ~ptimer_bit(id);
}

int sys_timer_create(lwp *, const sys_timer_create_args *uap, register_t *)
{
    sigevent event;
    timer_t id;

    if (uap->evp) {
        if (int error = copyin(uap->evp, &event))
            return error;
    }
    if (int error = timer_create1(uap->clock_id, uap->evp ? &event : nullptr, &id))
        return error;
    begin_without_signal(id);
    // The timer exists before the program knows its id, so a failed copy has to undo the creation.
    const int error = copyout(id, uap->timerid);
    if (error)
        delete_timer(id); /* nobody else would */
    return error;
}

int sys_timer_delete(lwp *, const sys_timer_delete_args *uap, register_t *)
{
    return delete_timer(uap->timerid);
}

int sys_timer_getoverrun(lwp *, const sys_timer_getoverrun_args *uap, register_t *retval)
{
    // Reads the count that belongs to the last signal, not the overruns still gathering in the
    // itimer for the next one.
    mutex_spin_guard guard(itimer_mutex);
    const ptimer *pt = ptimer_find(uap->timerid);

    if (!pt)
        return EINVAL;
    *retval = pt->pt_poverruns < MOST_OVERRUNS ? pt->pt_poverruns : MOST_OVERRUNS;
    return 0;
}

int sys___timer_settime50(lwp *, const sys___timer_settime50_args *uap, register_t *)
{
    itimerspec wanted, old;

    if (int error = copyin(uap->value, &wanted))
        return error;
    if (int error = dotimer_settime(uap->timerid, uap->flags, &wanted, &old))
        return error;
    // The new setting is already in force here, and stays so even if this copy fails.
    return uap->ovalue ? copyout(old, uap->ovalue) : 0;
}

int sys___timer_gettime50(lwp *, const sys___timer_gettime50_args *uap, register_t *)
{
    itimerspec setting;

    if (int error = dotimer_gettime(uap->timerid, &setting))
        return error;
    return copyout(setting, uap->value);
}
