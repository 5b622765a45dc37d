/*
 * Turnstiles: where threads sleep that wait for a mutex or a reader/writer lock.
 *
 * Locks stay small because they have no turnstile; each thread has one. The first thread to
 * block lends its own to the lock, where it is found by the lock's address; the next ones
 * park theirs on it. Who leaves takes one back, the last one the lent turnstile itself. So
 * blocking never allocates.
 *
 * A sleeper lends its priority to the lock's owner, and if that one sleeps on a lock too,
 * to that lock's owner, and so on. An owner gives it back when it releases the lock. So a sleeper
 * whom signals can wake lends nothing: it may be gone by then.
 *
 * The chain's spin mutex guards the turnstiles on it and is the thread lock of their
 * sleepers. It is taken before any other thread's lock, and those only by trying.
 */
#pragma once

#include "kern/sync/sleepq.h"
#include "lib/libkern/list.h"

template <class T>
struct pool_of;

enum turnstile_queue : int {
    TS_READER_Q = 0,
    TS_WRITER_Q = 1,
};

struct turnstile {
    list_link<turnstile> ts_chain;
    turnstile *ts_free; /* parked by the other sleepers */
    const volatile void *ts_obj;
    sleepq ts_sleepq[2];
    unsigned ts_waiters[2];
    int ts_eprio;         /* lent to the inheritor */
    lwp *ts_inheritor;    /* the lock's owner, or null */
    turnstile *ts_lender; /* next in the inheritor's l_pi_lenders */
};

static_assert(sizeof(turnstile) == 11 * 4);

inline unsigned TS_WAITERS(const turnstile *ts, int queue)
{
    return ts->ts_waiters[queue];
}
inline unsigned TS_ALL_WAITERS(const turnstile *ts)
{
    return ts->ts_waiters[TS_READER_Q] + ts->ts_waiters[TS_WRITER_Q];
}

/* Names the lock of whichever chain it is, for the rules below. Nobody defines it. */
extern struct CAPABILITY("turnstile chain") turnstile_chain_name turnstile_chain;

extern const syncobj mutex_syncobj, rw_syncobj; /* what threads on turnstiles wait for */

extern "C" {
extern turnstile turnstile0; /* of the first thread */
extern pool_of<turnstile> turnstile_pool;

void turnstile_init();
void turnstile_ctor(turnstile *);

/* The lock's turnstile or null, with its chain locked. */
turnstile *turnstile_lookup(const volatile void *lock) ACQUIRES(turnstile_chain);
void turnstile_exit(const volatile void *lock) RELEASES(turnstile_chain);

/* 0 when woken with the lock's news; where signals can end the wait, also EINTR and ERESTART. */
int turnstile_block(turnstile *, int queue, const volatile void *lock, const syncobj *,
                    bool catch_signals) RELEASES(turnstile_chain);
void turnstile_wakeup(turnstile *, int queue, unsigned count, lwp *only) RELEASES(turnstile_chain);

void turnstile_unsleep(lwp *l, bool unlock) RELEASES(l);
void turnstile_changepri(lwp *l, int priority) REQUIRES(l);
}
