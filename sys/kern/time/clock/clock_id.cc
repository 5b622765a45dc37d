/* Reading a clock that a program names: the time, or what a process or thread has used. */
#include "abi/clock.h"
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/sched/run_time.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/timer/timeout.h"

/* Permission is asked for while the process cannot go away. */
static int process_time(pid_t pid, timespec *used)
{
    mutex_guard guard(proc_lock);
    proc *p = pid == 0 ? curlwp->l_proc : proc_find(pid);
    if (!p)
        return ESRCH;
    std::uint64_t ticks;
    {
        /* The clock's interrupt must not count between the halves of a number. */
        mutex_spin_guard statistics(p->p_stmutex);
        ticks = p->p_uticks + p->p_sticks + p->p_iticks;
    }
    *used = {time_t(ticks / hz), std::int32_t(ticks % hz * NS_PER_SECOND / hz)};
    if (p == curlwp->l_proc)
        return 0;
    return kauth_authorize_process(curlwp->l_cred, KAUTH_PROCESS_TRACE, p,
                                   KAUTH_ARG(KAUTH_REQ_PROCESS_CPUTIME));
}

static int thread_time(lwpid_t lid, timespec *used)
{
    proc *p = curlwp->l_proc;

    mutex_guard guard(*p->p_lock);
    lwp *l = lid == 0 ? curlwp : lwp_find(p, lid);
    if (!l)
        return ESRCH;
    lwp_lock(l);
    const bintime time = lwp_run_time(l);
    lwp_unlock(l);
    *used = bintime2timespec(&time);
    return 0;
}

int clock_gettime1(clockid_t clock, timespec *now)
{
    const int number = clock & ~(CLOCK_PROCESS_CPUTIME_BIT | CLOCK_THREAD_CPUTIME_BIT);

    if (clock & CLOCK_PROCESS_CPUTIME_BIT)
        return process_time(number, now);
    if (clock & CLOCK_THREAD_CPUTIME_BIT)
        return thread_time(number, now);

    switch (clock) {
    case CLOCK_REALTIME:
        nanotime(now);
        return 0;
    case CLOCK_MONOTONIC:
        nanouptime(now);
        return 0;
    }
    return EINVAL;
}
