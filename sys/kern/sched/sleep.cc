/* Sleeping on an address, and sleeping for a time. */
#include "kern/base/system.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"

// For threads that sleep on an address, in the queue their channel hashes to.
constinit const syncobj sleep_syncobj = {
    .sobj_flag = SOBJ_SLEEPQ_SORTED,
    .sobj_unsleep = sleepq_unsleep,
    .sobj_changepri = sleepq_changepri,
    .sobj_lendpri = sleepq_lendpri,
    .sobj_owner = syncobj_noowner,
};

// For kpause(): the thread is in no queue, so a wakeup() cannot find it. Its time-out or an
// interruption ends the sleep.
constinit const syncobj kpause_syncobj = {
    .sobj_flag = SOBJ_SLEEPQ_NULL,
    .sobj_unsleep = sleepq_unsleep,
    .sobj_changepri = sleepq_changepri,
    .sobj_lendpri = sleepq_lendpri,
    .sobj_owner = syncobj_noowner,
};

constinit kcondvar lbolt = {{}, "lbolt"};

/* While starting and after a panic nobody else would run, or be woken. */
static inline bool dont_sleep()
{
    const cpu_data &data = curcpu()->ci_data;

    return cold || (doing_shutdown && (panicstr || data.cpu_onproc == data.cpu_idlelwp));
}

/* On the channel's queue, which stays locked until sleepq_block() has switched away. */
static void sleep_enqueue(const void *wait_channel, const char *wmesg, bool catch_signals)
    ACQUIRES(curlwp)
{
    lwp *l = curlwp;

    KASSERT((l->l_pflag & LP_INTR) == 0);
    KASSERT_TEXT(wait_channel != &lbolt, "ident != &lbolt");

    // Raises the effective priority until give_up_kernel_priority() takes it back.
    l->l_kpriority = true;
    // The queue's lock comes first, then the thread's; both are held when this returns.
    kmutex *lock = sleepq_lock_of(wait_channel);
    mutex_spin_enter(lock);
    lwp_lock_with(curlwp, lock);
    sleepq_enqueue(&sleeptab[sleeptab_hash(wait_channel)], wait_channel, wmesg, &sleep_syncobj,
                   catch_signals);
}

// 0 after a wakeup(), EWOULDBLOCK after the time-out, EINTR for a signal. Only PCATCH is read from
// `priority`, and 0 ticks mean no time-out.
int tsleep(const void *wait_channel, int priority, const char *wmesg, int ticks)
{
    const bool catch_signals = priority & PCATCH;

    if (dont_sleep())
        return sleepq_abort(nullptr, 0);
    sleep_enqueue(wait_channel, wmesg, catch_signals);
    return sleepq_block(ticks, catch_signals, &sleep_syncobj);
}

/* The caller says whether the mutex is locked again. */
int mtsleep(const void *wait_channel, int priority, const char *wmesg, int ticks,
            kmutex *mtx) UNCHECKED_LOCKS
{
    const bool catch_signals = priority & PCATCH;

    if (dont_sleep())
        return sleepq_abort(mtx, priority & PNORELOCK);
    sleep_enqueue(wait_channel, wmesg, catch_signals);
    // Released only once the thread is on the locked queue. Whoever takes the mutex next, changes
    // the condition and calls wakeup() will find it there.
    mutex_exit(mtx);
    int error = sleepq_block(ticks, catch_signals, &sleep_syncobj);
    if ((priority & PNORELOCK) == 0)
        mutex_enter(mtx);
    return error;
}

/* There may be no mutex. */
int kpause(const char *wmesg, bool interruptible, int ticks, kmutex *mtx) UNCHECKED_LOCKS
{
    lwp *l = curlwp;

    // Such a pause would have nothing to end it.
    KASSERT_TEXT(ticks != 0 || interruptible, "!(timo == 0 && intr == false)");
    // The mutex has not been touched yet, so the caller still holds it.
    if (dont_sleep())
        return sleepq_abort(nullptr, 0);

    if (mtx)
        mutex_exit(mtx);
    l->l_kpriority = true;
    lwp_lock(l);
    // Without a queue the thread's own lock is enough, and its own address serves as the channel.
    sleepq_enqueue(nullptr, l, wmesg, &kpause_syncobj, interruptible);
    int error = sleepq_block(ticks, interruptible, &kpause_syncobj);
    if (mtx)
        mutex_enter(mtx);
    return error;
}

void wakeup(const void *wait_channel)
{
    // Nobody can be asleep yet, as dont_sleep() turns everybody away while `cold`.
    if (cold)
        return;
    kmutex *lock = sleepq_lock_of(wait_channel);
    mutex_spin_enter(lock);
    // ~0u sets no limit to how many are woken. The lock is left to sleepq_wake() to release.
    sleepq_wake(&sleeptab[sleeptab_hash(wait_channel)], wait_channel, ~0u, lock);
}
