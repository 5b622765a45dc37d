/*
 * What signals and stops do to a thread that sleeps in the kernel.
 *
 * Nobody sleeps with something in hand that others need while waiting for something that a user
 * controls. A thread that is stopped in its sleep would do just that. So a stop ends each sleep
 * that signals can end, with ERESTART; the call lets go of all that it has in hand, a descriptor
 * for instance, the thread stops on its way to user mode, and then the call begins anew.
 *
 * Calls that wait for a time or an event would begin anew with a wrong time, or do twice what they
 * did before they slept. Once they have nothing in hand, they stop_here(), and then sleep on.
 */
#pragma once

#include "abi/errno.h"
#include "kern/base/annotations.h"
#include "kern/sched/switch.h"
#include "kern/thread/head.h"

struct kcondvar;
struct kmutex;

/* What a signal means for a sleep of the current thread that it can end: 0, EINTR or ERESTART. */
int signal_in_sleep(lwp *l) REQUIRES(l->l_proc->p_lock);

/* Something waits for the thread that is about to sleep where signals can reach it. */
bool must_not_sleep(const lwp *l) REQUIRES(l);

/*
 * What has ended a sleep may have been a stop: then the thread stops here, with nothing in hand but
 * the mutex, which may be null and is released meanwhile. 0: it may sleep on.
 */
int stop_or_take_signal(kmutex *);
inline int stop_here(int error, kmutex *mutex = nullptr)
{
    return error == ERESTART ? stop_or_take_signal(mutex) : error;
}

/*
 * The same for a call that does have something in hand in its sleep, and lets go of it after each
 * try. ERESTART is left for signals.
 */
template <class Try>
inline int try_between_stops(Try attempt)
{
    for (;;) {
        int error = attempt();
        if (error != ERESTART)
            return error;
        if ((error = stop_here(error)) != 0)
            return error;
    }
}

/* What has ended a sleep with ERESTART was no signal, as far as the program can tell. */
bool only_has_to_stop();

/*
 * A wait that can last, but is not given up for any signal. Like others it may end too early.
 * False: the current thread has been killed, or has to end because its process goes on without it.
 */
bool cv_wait_unless_killed(kcondvar *, kmutex *mutex) LETS_GO(*mutex);

/*
 * The same for a call that says EINTR when its sleep has ended, and has nothing in hand then: it is
 * made again. EINTR: the thread has been killed.
 */
int try_unless_killed(int (*attempt)(void *argument), void *argument);

/* The thread will not be back in user mode. */
bool is_killed(lwp *);

/*
 * No signal ends a sleep of a process that is on its way out. Whoever sleeps there for long, for
 * something that can also be left to itself, asks from time to time whether SIGKILL has come.
 */
bool ends_at_once(const proc *);

/*
 * In a loop whose length a program chooses: others run now. True: there is no use in going on, as
 * the current thread has been killed.
 */
inline bool killed_at_preempt_point()
{
    preempt_point();
    return is_killed(curlwp);
}
