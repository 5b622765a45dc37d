/* Reader/writer locks. Every state is one word; hand-over happens under the turnstile's lock. */
#include "kern/sync/rwlock.h"
#include "kern/base/system.h"
#include "kern/cpu/info.h"
#include "kern/sched/preempt.h"
#include "kern/sched/priorities.h"
#include "kern/sched/switch.h"
#include "kern/sync/lockdebug.h"
#include "kern/sync/rwlock_free.h"
#include "kern/sync/turnstile.h"
#include "kern/sync/wait_watch.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "machine/atomic.h"

/* The slow halves report under the name of the operation that they belong to. */
#define RW_ASSERT(lock, condition, text) RW_ASSERT_IN(__func__, lock, condition, text)
#define RW_ASSERT_IN(operation, lock, condition, text)                                             \
    ((condition) ? (void)0                                                                         \
                 : rw_abort(operation, __LINE__, lock, "assertion failed: " text,                  \
                            __builtin_return_address(0)))

// The RW_THREAD bits are the writer's address if RW_WRITE_LOCKED is set, and otherwise the number
// of readers in steps of RW_READ_INCR. The first value printed can be either.
static void rw_dump(const volatile void *lock, lock_printer print)
{
    std::uint32_t word = static_cast<const volatile krwlock *>(lock)->rw_owner;

    print("owner/count  : %#018lx flags    : %#018x\n", (unsigned long)(word & RW_THREAD),
          unsigned(word & RW_FLAGS));
}

constinit const lockops rwlock_lockops = {"Reader / writer lock", LOCKOPS_SLEEP, rw_dump};

constinit const syncobj rw_syncobj = {
    .sobj_flag = SOBJ_SLEEPQ_SORTED,
    .sobj_unsleep = turnstile_unsleep,
    .sobj_changepri = turnstile_changepri,
    .sobj_lendpri = sleepq_lendpri,
    .sobj_owner = rw_owner,
};

// Once the system panics this does nothing and returns, so the code after a failed RW_ASSERT does
// run then.
[[gnu::cold, gnu::noinline]] static void rw_abort(const char *function, std::size_t line,
                                                  const krwlock *rw, const char *message,
                                                  const void *caller)
{
    if (!panicstr)
        lockdebug_abort(function, line, rw, &rwlock_lockops, message, caller);
}

static inline std::uint32_t current_thread()
{
    return reinterpret_cast<std::uint32_t>(curlwp);
}

static inline bool is_writer(const krwlock *rw, const lwp *l)
{
    // The masked word is compared with the whole address, so this relies on an lwp's address
    // having no bits outside RW_THREAD.
    return (rw->rw_owner & RW_THREAD) == reinterpret_cast<std::uint32_t>(l);
}

/* What the current thread's hold is in the word. */
static inline std::uint32_t holding(std::uint32_t owner)
{
    // Subtracting this from the word takes out one hold and leaves the flags: for a reader one
    // step of the count, for a writer his address and RW_WRITE_LOCKED together.
    return owner & RW_WRITE_LOCKED ? current_thread() | RW_WRITE_LOCKED
                                   : std::uint32_t{RW_READ_INCR};
}

/* What the two operations add to the word, wait for, announce and sleep on. */
struct rw_request {
    // Can be added even for a writer, because the bits it sets were found clear when need_wait was
    // tested.
    std::uint32_t increment;
    std::uint32_t need_wait;
    std::uint32_t waiter_bits;
    turnstile_queue queue;
};

static inline rw_request request_for(krw_t op)
{
    // RW_WRITE_WANTED stops new readers even while others are reading, or a steady stream of them
    // could keep a writer out for ever. A writer does not wait for that flag, only for holders.
    if (op == RW_READER)
        return {RW_READ_INCR, RW_WRITE_LOCKED | RW_WRITE_WANTED, RW_HAS_WAITERS, TS_READER_Q};
    return {current_thread() | RW_WRITE_LOCKED, RW_THREAD | RW_WRITE_LOCKED,
            RW_HAS_WAITERS | RW_WRITE_WANTED, TS_WRITER_Q};
}

#define RW_CHECK_HELD(operation, rw, op)                                                           \
    RW_ASSERT_IN(operation, rw,                                                                    \
                 (op) == RW_READER ? ((rw)->rw_owner & RW_THREAD) != 0 : is_writer(rw, curlwp),    \
                 "(op != RW_READER && RW_OWNER(rw) == curthread) || "                              \
                 "(op == RW_READER && RW_COUNT(rw) != 0)")

void _rw_init(krwlock *rw, std::uintptr_t)
{
    rw->rw_owner = 0;
}

void rw_init(krwlock *rw)
{
    rw->rw_owner = 0;
}

void rw_destroy(krwlock *rw)
{
    // RW_NODEBUG belongs to the lock and not to a holder, so it may still be set; the hand-over
    // carries it along for the same reason.
    RW_ASSERT(rw, (rw->rw_owner & ~RW_NODEBUG) == 0, "(rw->rw_owner & ~RW_NODEBUG) == 0");
}

/* In ticks. */
static constexpr unsigned LONG_WAIT = 15;

static void set_ceiling(lwp *l, int priority)
{
    lwp_lock(l);
    sched_protectpri(l, priority);
    lwp_unlock(l);
}

/*
 * Of the writers who wake together, the most urgent one has the lock before the others look. One
 * who has lost it to them for long goes before all but real-time threads, so that he is the next.
 */
static int wait_for_turn(turnstile *ts, turnstile_queue queue, krwlock *rw, unsigned since,
                         bool catch_signals) RELEASES(turnstile_chain)
{
    lwp *l = curlwp;
    // The time counts from the first attempt, over all sleeps since. The unsigned difference
    // survives a wrap of the counter: from 4294967286 to 5 is 15 ticks, which is late. A thread
    // that already has a ceiling is left alone, since resetting it to -1 afterwards would wipe
    // that one out.
    const bool is_late = getticks() - since >= LONG_WAIT && l->l_protectprio == -1;

    if (is_late)
        set_ceiling(l, PRI_REALTIME - 1);
    const int error = turnstile_block(ts, queue, rw, &rw_syncobj, catch_signals);
    if (is_late)
        set_ceiling(l, -1);
    return error;
}

/* Sleeps until the lock was free or was handed over. */
[[gnu::noinline]] static int rw_enter_wait(krwlock *rw, krw_t op, std::uint32_t owner,
                                           bool catch_signals)
{
    const rw_request want = request_for(op);
    const unsigned since = getticks();

    for (;;) {
        if ((owner & want.need_wait) == 0) {
            // After a hand-over that woke all writers, the winner clears RW_WRITE_WANTED here. The
            // losers set it again with their waiter bits before they sleep. For a reader the flag
            // is known to be clear already.
            std::uint32_t next = (owner + want.increment) & ~RW_WRITE_WANTED;
            std::uint32_t found = atomic_cas_uint(&rw->rw_owner, owner, next);
            if (found == owner)
                return 0;
            owner = found;
            continue;
        }
        if (nobody_else_runs())
            return 0; /* without the lock, which its holders never release */

        turnstile *ts = turnstile_lookup(rw);
        // The word is read again because the holder may have left before the chain lock was taken.
        // rw_hand_over() works under the same lock, so from here on it cannot slip past a thread
        // that is about to sleep.
        owner = rw->rw_owner;
        if ((owner & want.need_wait) == 0) {
            turnstile_exit(rw);
            continue;
        }
        // The bits must be in the word before the sleep: a holder who finds no flags releases the
        // lock with one exchange and wakes nobody.
        std::uint32_t found = atomic_cas_uint(&rw->rw_owner, owner, owner | want.waiter_bits);
        if (found != owner) {
            turnstile_exit(rw);
            owner = found;
            continue;
        }
        // An error means that the lock is not held. The waiter bits stay behind, and if nobody
        // else sleeps, rw_hand_over() finds empty queues and clears them.
        if (int error = wait_for_turn(ts, want.queue, rw, since, catch_signals))
            return error;

        /* A reader was counted in by who woke it; a writer may have to compete. */
        if (op == RW_READER || is_writer(rw, curlwp))
            return 0;
        owner = rw->rw_owner;
    }
}

void rw_vector_enter(krwlock *rw, krw_t op)
{
    RW_ASSERT(rw, !cpu_intr_p(), "!cpu_intr_p()");
    RW_ASSERT(rw, curlwp, "curthread != 0");
    RW_ASSERT(rw, op == RW_READER || op == RW_WRITER, "op == RW_WRITER");

    /* The report returns only while the system panics. */
    if (is_writer(rw, curlwp)) {
        rw_abort("rw_vector_enter", __LINE__, rw, "locking against myself",
                 __builtin_return_address(0));
        return;
    }
    const wait_watch watch("the lock", rw, rw_owner);
    kpreempt_disable();
    rw_enter_wait(rw, op, rw->rw_owner, false);
    kpreempt_enable();
    membar_enter();
    RW_CHECK_HELD("rw_vector_enter", rw, op);
}

// A result other than 0 means that the wait was broken off and the lock is not held, so the caller
// must not release it.
int rw_enter_catching(krwlock *rw, krw_t op)
{
    const wait_watch watch("the lock", rw, rw_owner);
    kpreempt_disable();
    const int error = rw_enter_wait(rw, op, rw->rw_owner, true);
    kpreempt_enable();
    membar_enter();
    return error;
}

[[gnu::noinline]] static int rw_tryenter_slowly(krwlock *rw, krw_t op)
{
    RW_ASSERT_IN("rw_vector_tryenter", rw, curlwp, "curthread != 0");
    RW_ASSERT_IN("rw_vector_tryenter", rw, op == RW_READER || op == RW_WRITER, "op == RW_WRITER");

    const rw_request want = request_for(op);
    std::uint32_t owner = rw->rw_owner;

    for (;;) {
        if (owner & want.need_wait)
            return 0;
        // Losing the exchange to another thread is no failure: the loop tries again with the word
        // it found, and gives up only if that word has a bit to wait for.
        std::uint32_t found = atomic_cas_uint(&rw->rw_owner, owner, owner + want.increment);
        if (found == owner)
            break;
        owner = found;
    }
    RW_CHECK_HELD("rw_vector_tryenter", rw, op);
    membar_enter();
    return 1;
}

int rw_vector_tryenter(krwlock *rw, krw_t op)
{
    return rw_enter_free(rw, op) ? 1 : rw_tryenter_slowly(rw, op);
}

/* Under the chain lock nobody else changes a word that has waiters and no other holder. */
static void rw_swap(krwlock *rw, std::uint32_t old, std::uint32_t next)
{
    std::uint32_t found = atomic_swap_uint(&rw->rw_owner, next);

    RW_ASSERT(rw, found == old, "n == o");
    RW_ASSERT(rw, (old & RW_HAS_WAITERS) != 0, "(o & RW_HAS_WAITERS) != 0");
}

/*
 * The most urgent one; but whoever has slept for long goes before all but real-time threads, or
 * there would always be another one.
 */
static lwp *next_writer(const turnstile *ts)
{
    const unsigned now = getticks();
    lwp *next = ts->ts_sleepq[TS_WRITER_Q].sq_first;

    if (lwp_eprio(next) >= PRI_REALTIME)
        return next;
    // The queue is sorted by priority, so the first one wins unless somebody has slept for more
    // than 15 ticks; then the longest sleeper does. With sleeps of 3, 20 and 40 ticks, longest
    // goes from 15 to 20 to 40 and the third is chosen.
    unsigned longest = LONG_WAIT;
    for (lwp *l = next; l; l = sleepq_next(l))
        if (now - l->l_slpticks > longest) {
            longest = now - l->l_slpticks;
            next = l;
        }
    return next;
}

/* There may be none any more, whatever the lock's word says: see turnstile_unsleep(). */
static unsigned waiters_on(const turnstile *ts, turnstile_queue queue)
{
    return ts ? TS_WAITERS(ts, queue) : 0;
}

/*
 * The last holder leaves and threads wait: give the lock to the next ones in the word
 * itself. Readers go first after a writer, one writer after readers; when only
 * writers wait, all wake and compete, and newly arriving readers still wait.
 */
[[gnu::noinline]] static void rw_hand_over(krwlock *rw, bool was_writer)
{
    turnstile *ts = turnstile_lookup(rw);
    const std::uint32_t owner = rw->rw_owner;
    const std::uint32_t keep = owner & RW_NODEBUG;

    RW_ASSERT_IN("rw_vector_exit", rw, (owner & RW_HAS_WAITERS) != 0,
                 "(owner & RW_HAS_WAITERS) != 0");

    const unsigned readers = waiters_on(ts, TS_READER_Q);
    const unsigned writers = waiters_on(ts, TS_WRITER_Q);

    if (!readers && !writers) {
        rw_swap(rw, owner, keep);
        turnstile_exit(rw);
        return;
    }
    if (readers && (was_writer || !writers)) {
        std::uint32_t more = writers ? RW_HAS_WAITERS | RW_WRITE_WANTED : 0;
        // The readers are counted in before they wake, because rw_enter_wait() returns for them
        // without another look at the word. With 3 readers and a writer asleep it becomes 3 *
        // RW_READ_INCR with both flags, and the last of the three to leave hands over to the
        // writer.
        rw_swap(rw, owner, readers * RW_READ_INCR | more | keep);
        turnstile_wakeup(ts, TS_READER_Q, readers, nullptr);
        return;
    }
    RW_ASSERT_IN("rw_vector_exit", rw, (owner & RW_WRITE_WANTED) != 0,
                 "(owner & RW_WRITE_WANTED) != 0");
    if (readers) {
        lwp *next = next_writer(ts);
        // The readers sleep on, so RW_HAS_WAITERS stays in any case. RW_WRITE_WANTED stays only if
        // a writer is left behind: with 2 asleep one remains, with 1 none does.
        std::uint32_t more = writers > 1 ? RW_WRITE_WANTED : 0u;
        rw_swap(rw, owner,
                reinterpret_cast<std::uint32_t>(next) | RW_WRITE_LOCKED | RW_HAS_WAITERS | more |
                    keep);
        turnstile_wakeup(ts, TS_WRITER_Q, 1, next);
    } else {
        // The lock is left without a holder. RW_WRITE_WANTED alone keeps readers out until one of
        // the woken writers takes it in rw_enter_wait().
        rw_swap(rw, owner, RW_WRITE_WANTED | keep);
        turnstile_wakeup(ts, TS_WRITER_Q, writers, nullptr);
    }
}

[[gnu::noinline]] static void rw_exit_slowly(krwlock *rw)
{
    std::uint32_t owner = rw->rw_owner;
    const bool was_writer = owner & RW_WRITE_LOCKED;
    // Computed once, because the kind of hold cannot change under a holder: others may add flags
    // or change the number of readers, but nobody can turn this hold into another.
    const std::uint32_t decrement = holding(owner);

    RW_ASSERT_IN("rw_vector_exit", rw, curlwp, "curthread != 0");
    if (was_writer)
        RW_ASSERT_IN("rw_vector_exit", rw, is_writer(rw, curlwp), "RW_OWNER(rw) == curthread");
    else
        RW_ASSERT_IN("rw_vector_exit", rw, (owner & RW_THREAD) != 0, "RW_COUNT(rw) != 0");
    // The assertions are silent during a panic, and subtracting this thread's share from another
    // writer's word would leave nonsense in it.
    if (panicstr && was_writer && !is_writer(rw, curlwp))
        return;

    membar_exit();
    for (;;) {
        std::uint32_t next = owner - decrement;
        // No holder would remain while threads sleep. The word is not touched here, so that
        // rw_hand_over() can take it from this hold to the next state in a single step.
        if ((next & (RW_THREAD | RW_HAS_WAITERS)) == RW_HAS_WAITERS) {
            rw_hand_over(rw, was_writer);
            return;
        }
        std::uint32_t found = atomic_cas_uint(&rw->rw_owner, owner, next);
        if (found == owner)
            return;
        owner = found;
    }
}

void rw_vector_exit(krwlock *rw)
{
    const std::uint32_t owner = rw->rw_owner;
    // An exact match means one holder and no flags, so 0 is the complete new state. A second
    // reader, a waiter or RW_NODEBUG leads to the slow half, and so does a waiter who sets his
    // bits between the read and the exchange.
    const bool alone = owner == RW_READ_INCR || owner == (current_thread() | RW_WRITE_LOCKED);

    membar_exit();
    if (!alone || atomic_cas_uint(&rw->rw_owner, owner, 0) != owner)
        rw_exit_slowly(rw);
}

extern "C" int rw_tryenter(krwlock *, krw_t) __attribute__((alias("rw_vector_tryenter")));

void rw_downgrade(krwlock *rw)
{
    RW_ASSERT(rw, curlwp, "curthread != 0");
    RW_ASSERT(rw, (rw->rw_owner & RW_WRITE_LOCKED) != 0, "(rw->rw_owner & RW_WRITE_LOCKED) != 0");
    RW_ASSERT(rw, is_writer(rw, curlwp), "RW_OWNER(rw) == curthread");

    // What was written under the lock must be visible before other readers are let in.
    membar_exit();
    for (;;) {
        const std::uint32_t owner = rw->rw_owner;
        const std::uint32_t keep = owner & RW_NODEBUG;

        if ((owner & RW_HAS_WAITERS) == 0) {
            if (atomic_cas_uint(&rw->rw_owner, owner, RW_READ_INCR | keep) == owner)
                break;
            continue;
        }

        turnstile *ts = turnstile_lookup(rw);
        const unsigned readers = waiters_on(ts, TS_READER_Q);
        const unsigned writers = waiters_on(ts, TS_WRITER_Q);
        const std::uint32_t more = writers ? RW_HAS_WAITERS | RW_WRITE_WANTED : 0;

        // The caller becomes a reader along with those who slept: 2 asleep give 3 * RW_READ_INCR.
        // If a writer sleeps too, both flags stay, and readers who come later queue up.
        bool done = atomic_cas_uint(&rw->rw_owner, owner,
                                    (readers + 1) * RW_READ_INCR | more | keep) == owner;
        // Either call ends what turnstile_lookup() began. If only writers sleep, nobody is woken,
        // because the caller still holds the lock as a reader.
        if (done && readers)
            turnstile_wakeup(ts, TS_READER_Q, readers, nullptr);
        else
            turnstile_exit(rw);
        if (done)
            break;
    }
    RW_ASSERT(rw, (rw->rw_owner & RW_WRITE_LOCKED) == 0, "(rw->rw_owner & RW_WRITE_LOCKED) == 0");
    RW_ASSERT(rw, (rw->rw_owner & RW_THREAD) != 0, "RW_COUNT(rw) != 0");
}

int rw_tryupgrade(krwlock *rw)
{
    RW_ASSERT(rw, curlwp, "curthread != 0");
    RW_ASSERT(rw, rw_read_held(rw), "rw_read_held(rw)");

    // The first guess is a single reader and no flags. If it is wrong, the exchange returns the
    // real word, and the next try carries its flags over so that sleepers are not forgotten.
    std::uint32_t owner = RW_READ_INCR;
    for (;;) {
        std::uint32_t next = current_thread() | RW_WRITE_LOCKED | (owner & RW_FLAGS);
        std::uint32_t found = atomic_cas_uint(&rw->rw_owner, owner, next);
        if (found == owner)
            break;
        RW_ASSERT(rw, (found & RW_WRITE_LOCKED) == 0, "(next & RW_WRITE_LOCKED) == 0");
        // With other readers inside, the caller gets 0 and keeps his read hold. Waiting instead
        // could deadlock two readers who both want to upgrade.
        if ((found & RW_THREAD) != RW_READ_INCR) {
            RW_ASSERT(rw, (found & RW_THREAD) != 0, "(next & RW_THREAD) != 0");
            return 0;
        }
        owner = found;
    }
    membar_enter();
    RW_ASSERT(rw, rw->rw_owner & RW_WRITE_LOCKED, "rw->rw_owner & RW_WRITE_LOCKED");
    RW_ASSERT(rw, is_writer(rw, curlwp), "RW_OWNER(rw) == curthread");
    return 1;
}

bool rw_read_held(const krwlock *rw)
{
    // Tells that somebody reads, not that the caller does, as readers leave no more than a count.
    // A null lock counts as not held.
    return rw && (rw->rw_owner & RW_WRITE_LOCKED) == 0 && (rw->rw_owner & RW_THREAD) != 0;
}

krw_t rw_lock_op(const krwlock *rw)
{
    RW_ASSERT(rw, rw_lock_held(rw), "rw_lock_held(rw)");
    return rw->rw_owner & RW_WRITE_LOCKED ? RW_WRITER : RW_READER;
}

lwp *rw_owner(const void *lock)
{
    std::uint32_t owner = static_cast<const krwlock *>(lock)->rw_owner;

    // Readers have no names in the word, so a lock held by them yields null just like a free one.
    return owner & RW_WRITE_LOCKED ? reinterpret_cast<lwp *>(owner & RW_THREAD) : nullptr;
}

bool rw_owner_running(const krwlock *rw)
{
    return rw_owner(rw) == curlwp;
}
