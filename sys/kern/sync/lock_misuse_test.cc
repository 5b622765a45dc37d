/* What lock debugging says of each mistake before it stops the system. */
#include "kern/sched/switch.h"
#include "kern/sync/rwlock.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"

// Zeroed static locks count as free: the tests that need no spin mutex enter them without
// initialising them.
static kmutex mutex;
static krwlock rwlock;

// Matches the end of what lockdebug_abort() prints: the caller's symbol, the owner from the lock's
// dump, then the panic line with the lock's name, function, line and message.
#define LOCK_ERROR(what)                                                                           \
    "called from  : quarix:.*owner[^:]*: 0.*panic: lock error: " what ": lock 0x8"

KTEST_PANICS(taking_a_held_mutex,
             LOCK_ERROR("Mutex: mutex_vector_enter,[0-9]*: locking against myself"))
{
    mutex_enter(&mutex);
    mutex_enter(&mutex);
}

KTEST_PANICS(taking_a_held_spin_mutex,
             LOCK_ERROR("Mutex: mutex_spin_retry,[0-9]*: locking against myself"))
{
    // The level IPL_VM makes this a spin mutex; the default type alone does not.
    mutex_init(&mutex, MUTEX_DEFAULT, IPL_VM);
    mutex_spin_enter(&mutex);
    mutex_spin_enter(&mutex);
}

KTEST_PANICS(releasing_the_mutex_of_another,
             LOCK_ERROR("Mutex: mutex_vector_exit,[0-9]*: assertion failed: MUTEX_OWNER.*"))
{
    // Another thread owns the mutex meanwhile, so the release fails on the owner and not on a free
    // lock.
    mutex_held_elsewhere held(mutex);
    mutex_exit(&mutex);
}

KTEST_PANICS(reading_what_oneself_writes,
             LOCK_ERROR("Reader / writer lock: rw_vector_enter,[0-9]*: locking against myself"))
{
    rw_enter(&rwlock, RW_WRITER);
    rw_enter(&rwlock, RW_READER);
}

KTEST_PANICS(
    sleeping_with_a_spin_mutex,
    "lwp 0x8[0-9a-f]* holds the spin mutex 0x8[0-9a-f]* and goes to sleep for \"test\".*panic")
{
    mutex_init(&mutex, MUTEX_DEFAULT, IPL_VM);
    mutex_spin_enter(&mutex);
    kpause("test", false, 1, nullptr);
}
