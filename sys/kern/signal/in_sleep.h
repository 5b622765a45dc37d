/* What signals and stops do to a thread that sleeps in the kernel. */
#pragma once

#include "kern/base/annotations.h"
#include "kern/sched/switch.h"
#include "kern/thread/head.h"

struct kcondvar;
struct kmutex;

/*
 * What a signal means for a sleep of the current thread that signals can end: 0, EINTR or ERESTART.
 * The thread may be stopped meanwhile, unless it has something in hand.
 */
int signal_in_sleep(lwp *l) REQUIRES(l->l_proc->p_lock);

/* Something waits for the thread that is about to sleep where signals can reach it. */
bool must_not_sleep(const lwp *l) REQUIRES(l);

/*
 * A wait that can last, but is not given up for any signal. Like others it may end too early.
 * False: the current thread has been killed, or has to end because its process goes on without it.
 */
bool cv_wait_unless_killed(kcondvar *, kmutex *mutex) REQUIRES(*mutex);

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
