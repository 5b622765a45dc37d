/* Falling asleep, and being made runnable again. */
#include "kern/sync/sleepq.h"
#include "abi/errno.h"
#include "kern/base/system.h"
#include "kern/hook/tracer.h"
#include "kern/process/proc.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/signal.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/callout.h"

constinit sleepq sleeptab[SLEEPTAB_SIZE];
constinit padded_mutex sleepq_locks[SLEEPTAB_SIZE];

/* Threads are linked through their own record, which needs this header for its fields. */
using sleepers = list<lwp, &lwp::l_sleepchain>;
static_assert(sizeof(sleepers) == sizeof(sleepq));

static inline sleepers &sleepers_of(sleepq *sq)
{
    return *reinterpret_cast<sleepers *>(sq);
}

void sleeptab_init(sleepq *table)
{
    static constinit bool again = false;

    for (unsigned i = 0; i < SLEEPTAB_SIZE; i++) {
        if (!again)
            mutex_init(&sleepq_locks[i].lock, MUTEX_DEFAULT, IPL_SCHED);
        sleepq_init(&table[i]);
    }
    again = true;
}

lwp *sleepq_next(lwp *l)
{
    return sleepers::next(l);
}

void sleepq_init(sleepq *sq)
{
    sq->sq_first = nullptr;
}

/* On a sorted queue, the first of several knows who joined them last, unless that one has left. */
static inline void leave_queue(sleepq *sq, lwp *l)
{
    lwp *first = sq->sq_first, *next = sleepers::next(l);

    sleepers::remove(l);
    if (l != first) {
        if (first->l_joinedlast == l)
            first->l_joinedlast = nullptr;
    } else if (next && sleepers::next(next)) {
        next->l_joinedlast = l->l_joinedlast == l ? nullptr : l->l_joinedlast;
    }
}

/*
 * By priority, and behind those of the same. Of thousands who wait for one thing, each would pass
 * all others: so the search begins at who came last, unless that one is less urgent.
 */
[[gnu::noinline]] static void insert_sorted(sleepq *sq, lwp *l)
{
    const int priority = lwp_eprio(l);
    lwp *first = sq->sq_first;
    lwp *before = sleepers::next(first) ? first->l_joinedlast : first;

    if (before && lwp_eprio(before) < priority)
        before = nullptr;
    for (lwp *after = before ? sleepers::next(before) : first;
         after && lwp_eprio(after) >= priority; after = sleepers::next(after))
        before = after;
    if (before) {
        sleepers::insert_after(before, l);
        first->l_joinedlast = l;
    } else {
        sleepers_of(sq).push_front(l);
        l->l_joinedlast = l;
    }
}

static inline void sleepq_insert(sleepq *sq, lwp *l, const syncobj *so)
{
    if (so->sobj_flag & SOBJ_SLEEPQ_NULL) {
        KASSERT(sq == NULL);
        return;
    }
    KASSERT(sq != NULL);
    if (sq->empty() || (so->sobj_flag & SOBJ_SLEEPQ_SORTED) == 0)
        sleepers_of(sq).push_front(l);
    else
        insert_sorted(sq, l);
}

void sleepq_enqueue(sleepq *sq, const void *wait_channel, const char *message, const syncobj *so,
                    bool catch_signals)
{
    lwp *l = curlwp;
    const unsigned flags = l->l_flag;

    KASSERT(lwp_locked(l, NULL));
    KASSERT(l->l_stat == LSONPROC);
    KASSERT(l->l_wchan == NULL && l->l_sleepq == NULL);
    KASSERT_TEXT((flags & LW_SINTR) == 0, "(l->l_flag & LW_SINTR) == 0");

    l->l_syncobj = so;
    l->l_wchan = wait_channel;
    l->l_sleepq = sq;
    l->l_wmesg = message;
    l->l_slptime = 0;
    l->l_stat = LSSLEEP;
    l->l_flag = catch_signals ? flags | LW_SINTR : flags;
    l->l_slpticks = getticks();
    sched_slept(l);
    sleepq_insert(sq, l, so);
}

/* There may be something that ends a sleep. */
static constexpr unsigned INTERRUPTION =
    LW_WCORE | LW_WEXIT | LW_CANCELLED | LW_PENDSIG | LW_WSUSPEND;

/* How a sleep ends that was open to signals and did not time out. */
[[gnu::noinline]] static int sleepq_interruption(lwp *l)
{
    if ((l->l_flag & LW_CATCHINTR) == 0 || (l->l_flag & INTERRUPTION) == 0)
        return 0;
    if (l->l_flag & LW_CANCELLED) {
        /* A request to leave is for one sleep. */
        lwp_lock(l);
        l->l_flag &= ~LW_CANCELLED;
        lwp_unlock(l);
        return EINTR;
    }
    mutex_guard guard(*l->l_proc->p_lock);
    return signal_in_sleep(l);
}

/*
 * An interruption that is there already ends the sleep before it begins. Then the thread is
 * unlocked, as it is by mi_switch() otherwise: the tool can follow neither.
 */
[[gnu::noinline]] static bool sleepq_cancel(lwp *l, int *error) UNCHECKED_LOCKS
{
    if ((l->l_flag & INTERRUPTION) == 0)
        return false;
    if (l->l_flag & LW_CANCELLED) {
        l->l_flag &= ~LW_CANCELLED;
        *error = EINTR;
    } else if (!must_not_sleep(l)) {
        return false;
    }
    lwp_unsleep(l, true);
    return true;
}

/*
 * The whole way, for sleeps with a time limit, a signal that waits already, or a trace. See
 * sleepq_cancel() for the lock.
 */
[[gnu::noinline]] static int block_with_care(int ticks, bool catch_signals, const syncobj *so)
    RELEASES(curlwp) UNCHECKED_LOCKS
{
    lwp *l = curlwp;
    int error = 0;

    if (ktrace_on)
        ktracer->csw(true, false, so);
    if (!catch_signals || !sleepq_cancel(l, &error)) {
        if (l->l_flag & LW_CLOCKSET && ticks > 0) {
            l->l_flag &= ~LW_CLOCKSET;
            ticks = 1;
        }
        if (ticks > 0)
            callout_schedule(&l->l_timeout_ch, ticks);
        mi_switch(l);

        /* The handler may be about to look at this thread: wait until it is through. */
        if (ticks > 0) {
            callout_halt(&l->l_timeout_ch, nullptr);
            if (l->l_flag & LW_STIMO)
                error = EWOULDBLOCK;
        }
    }
    if (error == 0)
        error = sleepq_interruption(l);
    if (ktrace_on)
        ktracer->csw(false, false, so);
    return error;
}

/* mi_switch() unlocks the thread, or else sleepq_cancel(). */
int sleepq_block(int ticks, bool catch_signals, const syncobj *so) UNCHECKED_LOCKS
{
    lwp *l = curlwp;

    if (doing_shutdown && nobody_else_runs())
        panic("nobody will wake the thread that has panicked");
    l->l_flag = (l->l_flag & ~(LW_CATCHINTR | LW_STIMO)) | (catch_signals ? LW_CATCHINTR : 0u);
    if (ticks > 0 || ((l->l_flag & INTERRUPTION) || ktrace_on))
        return block_with_care(ticks, catch_signals, so);
    mi_switch(l);
    return (l->l_flag & INTERRUPTION) ? sleepq_interruption(l) : 0;
}

void sleepq_remove(sleepq *sq, lwp *l)
{
    KASSERT(lwp_locked(l, NULL));
    if (l->l_syncobj->sobj_flag & SOBJ_SLEEPQ_NULL) {
        KASSERT(sq == NULL);
    } else {
        KASSERT(sq != NULL);
        leave_queue(sq, l);
    }
    l->l_syncobj = &sched_syncobj;
    l->l_wchan = nullptr;
    l->l_sleepq = nullptr;
    l->l_flag &= ~LW_SINTR;

    kmutex *lwplock = l->l_cpu->ci_schedstate.spc_lwplock;

    /* A thread that was stopped in its sleep stays stopped until it is continued. */
    if (l->l_stat != LSSLEEP) {
        KASSERT(l->l_stat == LSSTOP || l->l_stat == LSSUSPENDED);
        lwp_setlock(l, lwplock);
        return;
    }

    /* The thread has not left the CPU yet: the switch it is about to make finds it runnable. */
    if (l->l_pflag & LP_RUNNING) {
        l->l_slptime = 0;
        l->l_stat = LSONPROC;
        lwp_setlock(l, lwplock);
        return;
    }

    l->l_slpticksum += getticks() - l->l_slpticks;
    sched_wakeup(l);
    sched_wake(l);
}

/* The queue's lock is that of every thread on it. */
void sleepq_wake(sleepq *sq, const void *wait_channel, unsigned expected,
                 kmutex *queue_lock) UNCHECKED_LOCKS
{
    KASSERT_TEXT(mutex_owned(queue_lock), "mutex_owned(mp)");

    for (lwp &l : sleepers_of(sq)) {
        KASSERT_TEXT(l.l_sleepq == sq, "l->l_sleepq == sq");
        KASSERT_TEXT(l.l_mutex == queue_lock, "l->l_mutex == mp");
        if (l.l_wchan != wait_channel)
            continue;
        sleepq_remove(sq, &l);
        if (--expected == 0)
            break;
    }
    mutex_spin_exit(queue_lock);
}

void sleepq_unsleep(lwp *l, bool unlock)
{
    kmutex *queue_lock = l->l_mutex;

    KASSERT_TEXT(lwp_locked(l, queue_lock), "lwp_locked(l, mp)");
    KASSERT(l->l_wchan != NULL);

    sleepq_remove(l->l_sleepq, l);
    if (unlock)
        mutex_spin_exit(queue_lock);
}

void sleepq_timeout(void *thread)
{
    auto l = static_cast<lwp *>(thread);

    lwp_lock(l);
    if (!l->l_wchan) { /* woken in the meantime */
        lwp_unlock(l);
        return;
    }
    l->l_flag |= LW_STIMO;
    lwp_unsleep(l, true);
}

static void sleepq_reinsert(sleepq *sq, lwp *l)
{
    KASSERT(l->l_sleepq == sq);
    if ((l->l_syncobj->sobj_flag & SOBJ_SLEEPQ_SORTED) == 0)
        return;
    if (sq->sq_first == l && !sleepers::next(l))
        return;
    leave_queue(sq, l);
    sleepq_insert(sq, l, l->l_syncobj);
}

void sleepq_changepri(lwp *l, int priority)
{
    KASSERT(lwp_locked(l, NULL));
    l->l_priority = priority;
    sleepq_reinsert(l->l_sleepq, l);
}

void sleepq_lendpri(lwp *l, int priority)
{
    KASSERT(lwp_locked(l, NULL));
    lwp_set_loan(l, priority);
    sleepq_reinsert(l->l_sleepq, l);
}

lwp *syncobj_noowner(const void *)
{
    return nullptr;
}

void sleepq_transfer(lwp *l, sleepq *from, sleepq *to, const void *wait_channel,
                     const char *message, const syncobj *so, kmutex *new_lock, bool catch_signals)
{
    KASSERT_TEXT(l->l_sleepq == from, "l->l_sleepq == from_sq");
    if ((l->l_syncobj->sobj_flag & SOBJ_SLEEPQ_NULL) == 0)
        leave_queue(from, l);

    l->l_syncobj = so;
    l->l_wchan = wait_channel;
    l->l_sleepq = to;
    l->l_wmesg = message;
    if (catch_signals)
        l->l_flag |= LW_SINTR | LW_CATCHINTR;
    else
        l->l_flag &= ~(LW_SINTR | LW_CATCHINTR);

    /* Under both locks, so that nobody finds it on a queue whose lock is not its own. */
    if (new_lock)
        lwp_setlock(l, new_lock);
    sleepq_insert(to, l, so);
}

void sleepq_uncatch(lwp *l)
{
    l->l_flag &= ~(LW_SINTR | LW_CATCHINTR);
}

/* There may be no mutex. */
int sleepq_abort(kmutex *mtx, int release) UNCHECKED_LOCKS
{
    /* As in a sleep, interrupts come in without the interlock: their handlers may take it. */
    if (mtx)
        mutex_exit(mtx);

    const int level = splhigh();
    splx(IPL_SOFTSERIAL);
    if (level > IPL_SOFTSERIAL)
        splraise(level);
    else
        splx(level);

    if (mtx && !release)
        mutex_enter(mtx);
    return 0;
}
