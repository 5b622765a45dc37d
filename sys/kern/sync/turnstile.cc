/* Blocking on locks, and lending priority to whoever holds them. */
#include "kern/sync/turnstile.h"
#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/sched/preempt.h"
#include "kern/sched/sched.h"
#include "kern/thread/lwp.h"
#include "machine/cache_line.h"

static constexpr unsigned CHAINS = 128;

static constinit list<turnstile, &turnstile::ts_chain> turnstile_chains[CHAINS];
static constinit padded_mutex turnstile_locks[CHAINS];

constinit turnstile turnstile0;
constinit pool_of<turnstile> turnstile_pool = {};

static inline unsigned chain_of(const volatile void *lock)
{
    return reinterpret_cast<std::uintptr_t>(lock) >> 6 & (CHAINS - 1);
}

void turnstile_init()
{
    for (padded_mutex &chain : turnstile_locks)
        mutex_init(&chain.lock, MUTEX_DEFAULT, IPL_SCHED);
    pool_init(&turnstile_pool, {.name = "tstile", .align = coherency_unit});
    turnstile_ctor(&turnstile0);
}

void turnstile_ctor(turnstile *ts)
{
    *ts = {};
}

/*
 * The lock of a chain is chosen by an address, and is that of every thread on its turnstiles: the
 * tool can tell neither.
 */
turnstile *turnstile_lookup(const volatile void *lock) UNCHECKED_LOCKS
{
    unsigned chain = chain_of(lock);

    mutex_spin_enter(&turnstile_locks[chain].lock);
    for (turnstile &ts : turnstile_chains[chain]) {
        if (ts.ts_obj == lock)
            return &ts;
    }
    return nullptr;
}

/* See turnstile_lookup(). */
void turnstile_exit(const volatile void *lock) UNCHECKED_LOCKS
{
    mutex_spin_exit(&turnstile_locks[chain_of(lock)].lock);
}

static void turnstile_lend(lwp *l, int priority) REQUIRES(l)
{
    KASSERT(mutex_owned(l->l_mutex));
    l->l_syncobj->sobj_lendpri(l, priority);
    KASSERT_TEXT(l->l_inheritedprio == priority, "l->l_inheritedprio == pri");
}

/*
 * The owner of the lock owes its waiters this much. That counts also when it is urgent enough just
 * now: it may give back another loan, or what it has for having slept.
 */
static void turnstile_record_loan(turnstile *ts, lwp *owner, int priority) REQUIRES(owner)
{
    KASSERT(ts->ts_inheritor == owner || ts->ts_inheritor == NULL);
    if (!ts->ts_inheritor) {
        ts->ts_inheritor = owner;
        ts->ts_eprio = priority;
        ts->ts_lender = owner->l_pi_lenders;
        owner->l_pi_lenders = ts;
    } else if (priority > ts->ts_eprio) {
        ts->ts_eprio = priority;
    }
    if (priority > owner->l_inheritedprio)
        turnstile_lend(owner, priority);
}

/*
 * Lend the current thread's priority to the owner of the lock it is queued on, and on to
 * whom that one waits for, until somebody runs, waits for nobody, or is urgent enough.
 *
 * Only one thread's lock is held from step to step. The next is only tried: on failure
 * everything is let go and the walk starts again. Meanwhile the current thread may be
 * woken; then it has no wait channel any more and the walk is over. The tool does not know
 * which thread is locked.
 */
static void turnstile_lendpri(lwp *cur) UNCHECKED_LOCKS
{
    lwp *l = cur;
    int priority = lwp_eprio(cur);

    while (l->l_wchan && !(l->l_flag & LW_SINTR)) {
        lwp *owner = l->l_syncobj->sobj_owner(l->l_wchan);
        if (!owner || owner == cur)
            break;

        const bool other_lock = l->l_mutex != owner->l_mutex;
        if (owner == l || (other_lock && !lwp_trylock(owner))) {
            lwp_unlock(l);
            l = cur;
            lwp_lock(l);
            priority = lwp_eprio(l);
            continue;
        }
        const bool enough = priority <= lwp_eprio(owner);
        turnstile_record_loan(l->l_ts, owner, priority);
        if (enough) {
            if (other_lock)
                lwp_unlock(owner);
            break;
        }
        if (other_lock)
            lwp_unlock(l);
        l = owner;
    }

    if (l->l_mutex != cur->l_mutex) {
        lwp_unlock(l);
        lwp_lock(cur);
    }
}

/*
 * The current thread gives back what this turnstile lent it and keeps the best of the rest. It may
 * be locked already.
 */
static void turnstile_unlendpri(turnstile *ts) UNCHECKED_LOCKS
{
    lwp *l = curlwp;

    KASSERT(ts->ts_inheritor == curlwp);
    ts->ts_inheritor = nullptr;

    /* Releasing a mutex on the way to sleep, it is locked already, with its queue's lock. */
    const bool dolock = l->l_mutex == l->l_cpu->ci_schedstate.spc_lwplock;
    if (dolock)
        lwp_lock(l);

    KASSERT_TEXT(l->l_pi_lenders, "!SLIST_EMPTY(&l->l_pi_lenders)");
    int priority = -1;
    for (turnstile **link = &l->l_pi_lenders; *link;) {
        turnstile *lender = *link;
        KASSERT_TEXT(lwp_eprio(l) >= lender->ts_eprio, "lwp_eprio(l) >= ts->ts_eprio");
        if (lender == ts) {
            *link = lender->ts_lender;
        } else {
            if (lender->ts_eprio > priority)
                priority = lender->ts_eprio;
            link = &lender->ts_lender;
        }
    }
    turnstile_lend(l, priority);

    if (dolock)
        lwp_unlock(l);
}

/* See turnstile_lookup() for the lock. */
int turnstile_block(turnstile *ts, int queue, const volatile void *lock, const syncobj *so,
                    bool catch_signals) UNCHECKED_LOCKS
{
    lwp *l = curlwp;
    turnstile *own = l->l_ts;
    const volatile void *const earlier = own->ts_obj;
    kmutex *chain_lock = &turnstile_locks[chain_of(lock)].lock;

    KASSERT_TEXT(queue == TS_READER_Q || queue == TS_WRITER_Q,
                 "q == TS_READER_Q || q == TS_WRITER_Q");
    KASSERT_TEXT(mutex_owned(chain_lock), "mutex_owned(lock)");
    KASSERT_TEXT(own != nullptr, "l != NULL && l->l_ts != NULL");

    if (!ts) {
        ts = own;
        KASSERT(TS_ALL_WAITERS(ts) == 0);
        KASSERT_TEXT(
            ts->ts_sleepq[TS_READER_Q].empty() && ts->ts_sleepq[TS_WRITER_Q].empty(),
            "LIST_EMPTY(&ts->ts_sleepq[TS_READER_Q]) && LIST_EMPTY(&ts->ts_sleepq[TS_WRITER_Q])");
        ts->ts_obj = lock;
        ts->ts_inheritor = nullptr;
        turnstile_chains[chain_of(lock)].push_front(ts);
    } else {
        KASSERT_TEXT(!own->ts_free, "ots->ts_free == NULL");
        own->ts_free = ts->ts_free;
        ts->ts_free = own;
        l->l_ts = ts;
        KASSERT_TEXT(ts->ts_obj == lock, "ts->ts_obj == obj");
        KASSERT(TS_ALL_WAITERS(ts) != 0);
        KASSERT_TEXT(
            !ts->ts_sleepq[TS_READER_Q].empty() || !ts->ts_sleepq[TS_WRITER_Q].empty(),
            "!LIST_EMPTY(&ts->ts_sleepq[TS_READER_Q]) || !LIST_EMPTY(&ts->ts_sleepq[TS_WRITER_Q])");
    }
    ts->ts_waiters[queue]++;

    lwp_lock_with(l, chain_lock);

    /* A thread that waits for a lock is in the kernel and soon needs it back. */
    const int kpribase = l->l_kpribase;
    l->l_kpriority = true;
    if (l->l_kpribase < PRI_KTHREAD)
        l->l_kpribase = PRI_KTHREAD;
    sleepq_enqueue(&ts->ts_sleepq[queue], const_cast<const void *>(lock), "tstile", so,
                   catch_signals);

    kpreempt_disable();
    KASSERT_TEXT(l->l_mutex == chain_lock, "lock == l->l_mutex");
    turnstile_lendpri(l);
    const int error = sleepq_block(0, catch_signals, so);
    l->l_kpribase = kpribase;
    kpreempt_enable();

    /* On its way out of a wait that signals can end, the thread may have waited for a mutex. */
    if (!catch_signals) {
        l->l_ts->ts_obj = earlier;
        return 0;
    }
    if (l->l_ts->ts_obj)
        return 0;
    return error ? error : ERESTART;
}

/*
 * Off the turnstile and with one of its own again, which shows whether the thread was woken by who
 * had the lock. See turnstile_lookup() for the thread's lock.
 */
static void release_sleeper(turnstile *ts, int queue, lwp *l, bool by_owner) UNCHECKED_LOCKS
{
    KASSERT(l->l_ts == ts);
    if (turnstile *spare = ts->ts_free) {
        KASSERT(TS_ALL_WAITERS(ts) > 1);
        l->l_ts = spare;
        ts->ts_free = spare->ts_free;
        spare->ts_free = nullptr;
    } else {
        KASSERT(TS_ALL_WAITERS(ts) == 1);
        list<turnstile, &turnstile::ts_chain>::remove(ts);
    }
    l->l_ts->ts_obj = by_owner ? l->l_wchan : nullptr;
    ts->ts_waiters[queue]--;
    sleepq_remove(&ts->ts_sleepq[queue], l);
}

/* A sleeper gets the lock, and with it the debt to those who go on waiting. */
static void turnstile_pass_loan(turnstile *ts, lwp *owner) REQUIRES(owner)
{
    int priority = -1;

    for (const sleepq &queue : ts->ts_sleepq) {
        /* They stand in the order of their priorities. */
        lwp *first = queue.sq_first;
        while (first && (first == owner || first->l_flag & LW_SINTR))
            first = sleepq_next(first);
        if (first && lwp_eprio(first) > priority)
            priority = lwp_eprio(first);
    }
    if (priority >= 0)
        turnstile_record_loan(ts, owner, priority);
}

/* See turnstile_lookup() for the lock. */
void turnstile_wakeup(turnstile *ts, int queue, unsigned count, lwp *only) UNCHECKED_LOCKS
{
    kmutex *chain_lock = &turnstile_locks[chain_of(ts->ts_obj)].lock;

    KASSERT_TEXT(queue == TS_READER_Q || queue == TS_WRITER_Q,
                 "q == TS_READER_Q || q == TS_WRITER_Q");
    KASSERT_TEXT(count > 0 && count <= TS_WAITERS(ts, queue),
                 "count > 0 && count <= TS_WAITERS(ts, q)");
    KASSERT_TEXT(mutex_owned(chain_lock), "mutex_owned(lock)");

    if (ts->ts_inheritor)
        turnstile_unlendpri(ts);

    if (only) {
        turnstile_pass_loan(ts, only);
        release_sleeper(ts, queue, only, true);
    } else {
        while (count-- > 0) {
            lwp *l = ts->ts_sleepq[queue].sq_first;
            KASSERT(l != NULL);
            release_sleeper(ts, queue, l, true);
        }
    }
    mutex_spin_exit(chain_lock);
}

/*
 * Time-outs do not end the wait for a lock, and signals only where they were let in. The lock's
 * word goes on saying that somebody waits: who has it finds out.
 */
void turnstile_unsleep(lwp *l, bool unlock) UNCHECKED_LOCKS
{
    kmutex *chain_lock = l->l_mutex;
    turnstile *ts = l->l_ts;

    if (!(l->l_flag & LW_SINTR)) {
        lwp_unlock(l);
        panic("turnstile_unsleep");
    }
    release_sleeper(ts, l->l_sleepq == &ts->ts_sleepq[TS_READER_Q] ? TS_READER_Q : TS_WRITER_Q, l,
                    false);
    if (unlock)
        mutex_spin_exit(chain_lock);
}

void turnstile_changepri(lwp *l, int priority)
{
    sleepq_changepri(l, priority);
}
