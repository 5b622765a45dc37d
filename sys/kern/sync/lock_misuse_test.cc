/* Each ends in a panic, so each runs alone. What it must print stands beside its name in CMake. */
#include "kern/sched/switch.h"
#include "kern/sync/rwlock.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"

static kmutex mutex;
static krwlock rwlock;

KTEST(taking_a_held_mutex)
{
    mutex_enter(&mutex);
    mutex_enter(&mutex);
}

KTEST(taking_a_held_spin_mutex)
{
    mutex_init(&mutex, MUTEX_DEFAULT, IPL_VM);
    mutex_spin_enter(&mutex);
    mutex_spin_enter(&mutex);
}

KTEST(releasing_the_mutex_of_another)
{
    mutex_held_elsewhere held(mutex);
    mutex_exit(&mutex);
}

KTEST(reading_what_oneself_writes)
{
    rw_enter(&rwlock, RW_WRITER);
    rw_enter(&rwlock, RW_READER);
}

KTEST(sleeping_with_a_spin_mutex)
{
    mutex_init(&mutex, MUTEX_DEFAULT, IPL_VM);
    mutex_spin_enter(&mutex);
    kpause("test", false, 1, nullptr);
}
