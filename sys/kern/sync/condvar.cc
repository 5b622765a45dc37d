/*
 * Puts threads to sleep on a queue inside the condition variable and wakes them from there. The
 * waits all end in cv_block(), which queues the thread while the mutex is still held, gives the
 * mutex up, sleeps, and takes it again whatever the result. cv_block_for() wraps it for limits
 * that span several waits, turning a bintime into ticks and writing back what is left. A waiter
 * leaves the queue through cv_wake() or, on a signal or time-out, through cv_unsleep(), which is
 * reached by way of cv_syncobj.
 */
#include "kern/sync/condvar.h"
#include "abi/errno.h"
#include "kern/base/system.h"
#include "kern/sync/sleepq.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include <climits>

/* The wait message of a destroyed variable. */
static const char deadcv[] = "deadcv";

static void cv_unsleep(lwp *, bool unlock);

constinit const syncobj cv_syncobj = {
    .sobj_flag = SOBJ_SLEEPQ_SORTED,
    .sobj_unsleep = cv_unsleep,
    .sobj_changepri = sleepq_changepri,
    .sobj_lendpri = sleepq_lendpri,
    .sobj_owner = syncobj_noowner,
};

void cv_init(kcondvar *cv, const char *wmesg)
{
    KASSERT(wmesg != NULL);
    cv->cv_wmesg = wmesg;
    sleepq_init(&cv->cv_sleepq);
}

void cv_destroy(kcondvar *cv)
{
    KASSERT(cv_is_valid(cv));
    KASSERT(!cv_has_waiters(cv));
    cv->cv_wmesg = deadcv;
}

bool cv_is_valid(kcondvar *cv)
{
    return cv->cv_wmesg && cv->cv_wmesg != deadcv;
}

/* Inline, because most waits have no time limit. */
static inline int cv_block(kcondvar *cv, kmutex *mtx, int ticks, bool catch_signals) LETS_GO(mtx)
{
    lwp *l = curlwp;

    KASSERT(mutex_owned(mtx));
    KASSERT(cv_is_valid(cv));
    KASSERT(!cpu_intr_p());
    KASSERT((l->l_pflag & LP_INTR) == 0 || panicstr != NULL);

    kmutex *queue_lock = sleepq_lock_of(cv);
    mutex_spin_enter(queue_lock);
    l->l_kpriority = true;
    // From here the queue's lock is also the thread's lock, which is what cv_wake() asserts for
    // each sleeper it finds.
    lwp_lock_with(curlwp, queue_lock);
    sleepq_enqueue(&cv->cv_sleepq, cv, cv->cv_wmesg, &cv_syncobj, catch_signals);

    /* A signaller that takes the mutex from now on finds this thread on the queue. */
    mutex_exit(mtx);

    int error = sleepq_block(ticks, catch_signals, &cv_syncobj);
    mutex_enter(mtx);
    return error;
}

void cv_wait(kcondvar *cv, kmutex *mtx)
{
    cv_block(cv, mtx, 0, false);
}

int cv_wait_sig(kcondvar *cv, kmutex *mtx)
{
    return cv_block(cv, mtx, 0, true);
}

int cv_timedwait(kcondvar *cv, kmutex *mtx, int ticks)
{
    return cv_block(cv, mtx, ticks, false);
}

int cv_timedwait_sig(kcondvar *cv, kmutex *mtx, int ticks)
{
    return cv_block(cv, mtx, ticks, true);
}

// With hz at 100, seven and a half seconds give 700 whole ticks and 50 from the fraction, 750
// together. A fraction of a tick is dropped, so a very short time gives 0.
int bintime2timo(const bintime *bt)
{
    constexpr int longest = INT_MAX / 2;

    KASSERT_TEXT(hz < INT_MAX / 2, "hz < INT_MAX/2");
    // Tested before the multiplication, which could overflow an int otherwise.
    if (bt->sec > longest / hz)
        return longest;
    int whole = hz * int(bt->sec);
    int part = int(unsigned(hz) * (bt->frac >> 32) >> 32);
    return part > longest - whole ? longest : whole + part;
}

static int cv_block_for(kcondvar *cv, kmutex *mtx, bintime *remaining, const bintime *epsilon,
                        bool catch_signals) LETS_GO(mtx)
{
    KASSERTMSG_TEXT(remaining->sec >= 0, "bt->sec >= 0", "negative timeout");
    KASSERTMSG(epsilon != NULL, "specify maximum requested delay");

    // Nothing is left to wait for: the mutex is not even given up.
    if (remaining->sec == 0 && remaining->frac == 0)
        return EWOULDBLOCK;

    int ticks = bintime2timo(remaining);
    KASSERTMSG_TEXT(ticks >= 0, "timo >= 0", "negative ticks: %d", ticks);

    const unsigned start = getticks();
    // Zero ticks would mean no limit at all, so a time shorter than a tick sleeps for one.
    int error = cv_block(cv, mtx, ticks ? ticks : 1, catch_signals);
    const bintime slept = bintime_of(getticks() - start, hz);

    // A sleep can outlast what was left, as ticks are coarse. The rest then becomes zero instead
    // of negative, and the next call returns EWOULDBLOCK at once.
    if (remaining->sec < slept.sec ||
        (remaining->sec == slept.sec && remaining->frac <= slept.frac))
        *remaining = {};
    else
        bintime_sub(remaining, &slept);
    return error;
}

int cv_timedwaitbt(kcondvar *cv, kmutex *mtx, bintime *remaining, const bintime *epsilon)
{
    return cv_block_for(cv, mtx, remaining, epsilon, false);
}

int cv_timedwaitbt_sig(kcondvar *cv, kmutex *mtx, bintime *remaining, const bintime *epsilon)
{
    return cv_block_for(cv, mtx, remaining, epsilon, true);
}

/* The queue's lock is that of every thread on it. */
void cv_wake(kcondvar *cv, bool all) UNCHECKED_LOCKS
{
    sleepq *sq = &cv->cv_sleepq;
    kmutex *queue_lock = sleepq_lock_of(cv);

    mutex_spin_enter(queue_lock);
    while (lwp *l = sq->sq_first) {
        KASSERT(l->l_sleepq == sq);
        KASSERT_TEXT(l->l_mutex == queue_lock, "l->l_mutex == mp");
        KASSERT(l->l_wchan == cv);

        /* The only one who is woken must not leave with an error, for a signal that comes now. */
        if (!all)
            sleepq_uncatch(l);
        sleepq_remove(sq, l);
        if (!all)
            break;
    }
    mutex_spin_exit(queue_lock);
}

/* Signals and time-outs take a waiter off through here. */
static void cv_unsleep(lwp *l, bool unlock)
{
    auto cv = static_cast<kcondvar *>(const_cast<void *>(l->l_wchan));

    KASSERT_TEXT(l->l_sleepq == &cv->cv_sleepq, "l->l_sleepq == CV_SLEEPQ(cv)");
    KASSERT(cv_is_valid(cv));
    KASSERT(cv_has_waiters(cv));
    sleepq_unsleep(l, unlock);
}
