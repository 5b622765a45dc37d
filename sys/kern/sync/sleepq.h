/*
 * Sleep queues: the threads asleep on one wait channel, condition variable or lock.
 *
 * A queue is guarded by a spin mutex of its own or shared with others. While a thread
 * sleeps, its thread lock is that mutex, so whoever holds the queue may change the sleeper.
 * To sleep, a thread locks the queue, hands its own lock over with lwp_unlock_to(), queues
 * itself with sleepq_enqueue() and switches away with sleepq_block(). The queue stays locked
 * from the first step to the switch: no wake-up falls between.
 *
 * What differs between the objects that threads sleep on is in their `syncobj`.
 */
#pragma once

#include "kern/sync/mutex.h"
#include "kern/sync/sleepq_head.h"
#include "machine/cache_line.h"

enum : unsigned {
    SOBJ_SLEEPQ_SORTED = 0x1, /* by effective priority, first come first served among equals */
    SOBJ_SLEEPQ_LIFO = 0x4,
    SOBJ_SLEEPQ_NULL = 0x8, /* nobody looks for the sleeper by its object: no queue */
};

struct syncobj {
    unsigned sobj_flag;
    /* Take the thread off the object and make it runnable; its lock may be released too. */
    void (*sobj_unsleep)(lwp *, bool unlock);
    void (*sobj_changepri)(lwp *, int priority);
    void (*sobj_lendpri)(lwp *, int priority);
    lwp *(*sobj_owner)(const void *wait_channel);
};

/* A lock on a cache line of its own. */
struct alignas(COHERENCY_UNIT) padded_mutex {
    kmutex lock GUARDS("the sleep queue of the same number");
};

inline constexpr unsigned SLEEPTAB_SIZE = 128;

extern "C" {
extern sleepq sleeptab[SLEEPTAB_SIZE];
extern padded_mutex sleepq_locks[SLEEPTAB_SIZE];

void sleeptab_init(sleepq *table);
void sleepq_init(sleepq *);
lwp *sleepq_next(lwp *); /* on its queue, or null */

/* The current thread, which the queue's lock protects. `catch_signals`: they end the sleep. */
void sleepq_enqueue(sleepq *, const void *wait_channel, const char *message, const syncobj *,
                    bool catch_signals) REQUIRES(curlwp);

/* Switch away. 0 after a wake-up, EWOULDBLOCK after `ticks` (0: never), EINTR, ERESTART. */
int sleepq_block(int ticks, bool catch_signals, const syncobj *) RELEASES(curlwp);

void sleepq_remove(sleepq *, lwp *l) REQUIRES(l);
void sleepq_wake(sleepq *, const void *wait_channel, unsigned expected, kmutex *queue_lock)
    RELEASES(queue_lock);
void sleepq_timeout(void *thread);

void sleepq_unsleep(lwp *, bool unlock);
void sleepq_changepri(lwp *l, int priority) REQUIRES(l);
void sleepq_lendpri(lwp *l, int priority) REQUIRES(l);
lwp *syncobj_noowner(const void *wait_channel);

void sleepq_transfer(lwp *l, sleepq *from, sleepq *to, const void *wait_channel,
                     const char *message, const syncobj *, kmutex *new_lock, bool catch_signals)
    REQUIRES(l);
void sleepq_uncatch(lwp *l) REQUIRES(l);

/* Instead of sleeping when nothing else could run: lets pending interrupts in. Returns 0. */
int sleepq_abort(kmutex *interlock, int release);

/* Panics when the caller must not sleep. */
void assert_sleepable();
bool nobody_else_runs(); /* after a panic, on the way to the reset */
}

inline unsigned sleeptab_hash(const void *wait_channel)
{
    return reinterpret_cast<std::uintptr_t>(wait_channel) >> 8 & (SLEEPTAB_SIZE - 1);
}

/* Of the channel's queue. */
inline kmutex *sleepq_lock_of(const void *wait_channel)
{
    return &sleepq_locks[sleeptab_hash(wait_channel)].lock;
}
