/*
 * Condition variables: give up a mutex and sleep in one step, until somebody signals.
 *
 * Change the condition under the mutex that its waiters hold, and test it in a loop: a
 * wake-up is a hint, another thread may have been faster.
 */
#pragma once

#include "kern/base/annotations.h"
#include "kern/sync/sleepq_head.h"

struct bintime;
struct kmutex;

struct kcondvar {
    sleepq cv_sleepq;
    const char *cv_wmesg; /* shown for the sleepers */
};

static_assert(sizeof(kcondvar) == 8);

extern "C" {
void cv_init(kcondvar *, const char *wmesg);
void cv_destroy(kcondvar *);

/* Ticks of 0: for ever. EWOULDBLOCK, EINTR, ERESTART. */
void cv_wait(kcondvar *, kmutex *mutex) LETS_GO(*mutex);
int cv_wait_sig(kcondvar *, kmutex *mutex) LETS_GO(*mutex);
int cv_timedwait(kcondvar *, kmutex *mutex, int ticks) LETS_GO(*mutex);
int cv_timedwait_sig(kcondvar *, kmutex *mutex, int ticks) LETS_GO(*mutex);

/* Take what was slept off `remaining`, so that a loop of waits keeps to one time limit. */
int cv_timedwaitbt(kcondvar *, kmutex *mutex, bintime *remaining, const bintime *epsilon)
    LETS_GO(*mutex);
int cv_timedwaitbt_sig(kcondvar *, kmutex *mutex, bintime *remaining, const bintime *epsilon)
    LETS_GO(*mutex);

/* For cv_signal() and cv_broadcast(): somebody waits. */
void cv_wake(kcondvar *, bool all);

bool cv_is_valid(kcondvar *);

int bintime2timo(const bintime *); /* in whole ticks, cut off at half of the largest int */
}

inline bool cv_has_waiters(const kcondvar *cv)
{
    return !cv->cv_sleepq.empty();
}

/* Wakes one waiter, whose sleep ends without an error. */
inline void cv_signal(kcondvar *cv)
{
    if (cv_has_waiters(cv))
        cv_wake(cv, false);
}

inline void cv_broadcast(kcondvar *cv)
{
    if (cv_has_waiters(cv))
        cv_wake(cv, true);
}
