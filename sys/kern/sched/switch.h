/*
 * Giving up the CPU: the context switch, yielding, and sleeping on an address that
 * stands for what is waited for.
 */
#pragma once

#include "kern/sync/condvar.h"
#include "kern/sync/sleepq.h"

/* Flags beside the priority that tsleep() and mtsleep() take. */
enum : unsigned {
    PCATCH = 0x100,    /* signals end the sleep */
    PNORELOCK = 0x200, /* return without the interlock */
};

extern "C" {
extern const syncobj sched_syncobj; /* of every thread that is not asleep */
extern const syncobj sleep_syncobj;
extern const syncobj kpause_syncobj;
extern kcondvar lbolt; /* once a second */

void synch_init();

/* 0, EWOULDBLOCK, EINTR or ERESTART; ticks of 0: no time limit. */
int tsleep(const void *wait_channel, int priority, const char *wmesg, int ticks);
int mtsleep(const void *, int priority, const char *wmesg, int ticks, kmutex *mtx) LETS_GO(*mtx);
/* The same, and the mutex stays free. */
inline int mtsleep_unlock(const void *wait_channel, int priority, const char *wmesg, int ticks,
                          kmutex *mtx) RELEASES(*mtx) UNCHECKED_LOCKS
{
    return mtsleep(wait_channel, priority | PNORELOCK, wmesg, ticks, mtx);
}
int kpause(const char *wmesg, bool interruptible, int ticks, kmutex *mtx) LETS_GO(*mtx);
void wakeup(const void *wait_channel);

void mi_switch(lwp *l) RELEASES(l);

/* For a thread whose state says already that it does not run any more. */
void switch_away(lwp *);

/* The first thing that a thread does on the CPU: let go of the one that ran before it. */
void switch_finish(lwp *previous);

void yield();
void preempt();
void preempt_point();
/*
 * Between two parts of what is better done at one go: a list misses what moves meanwhile, and
 * whoever sees the end of a pipe finds the rest of a program's files given up, too. Others run only
 * once it has taken more than a tick since they last could.
 */
void preempt_after_tick(unsigned *since);
/*
 * Between two parts of a long call, as if each were a call of its own: whoever is more urgent than
 * the program goes first. Others who compute have their turn at the end of its slice, not each
 * time.
 */
void end_part_of_call();
bool preempt_needed();

/* A stopped, suspended, sleeping or new thread; under `p_lock`. */
void setrunnable(lwp *l) REQUIRES(l->l_proc->p_lock) RELEASES(l);
void suspendsched();

void sched_changepri(lwp *l, int priority) REQUIRES(l);
void sched_lendpri(lwp *l, int priority) REQUIRES(l);
void sched_protectpri(lwp *l, int priority)
    REQUIRES(l); /* the ceiling of the locks that it holds; -1: none */
void sched_unsleep(lwp *l, bool unlock) RELEASES(l);
}
