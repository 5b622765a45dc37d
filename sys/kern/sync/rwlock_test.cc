/*
 * Exercises the reader/writer lock, first from one thread against a model, then with threads that
 * compete at random, queue in a scripted order, lend each other priority or meet a panic. The
 * threads report through records and static variables that they share with the test. Where the
 * order of waiters matters, the test holds the lock itself and starts the next thread only when
 * the last one sleeps on it. The lock's word is checked as well as the exclusion, since a
 * forgotten flag or count would show there.
 */
#include "kern/base/system.h"
#include "kern/process/proc.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/sync/rwlock.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"

/* One thread against a model of what it holds, with only the operations that never wait. */
KTEST(operations_that_do_not_wait_follow_the_model)
{
    krwlock lock;
    rw_init(&lock);
    unsigned readers = 0;
    bool writer = false;

    for (int i = 0; i < 2000; i++) {
        switch (ktest_random() % 5) {
        case 0: {
            // May succeed again and again in the same thread: without other threads no writer
            // waits, so the repeated read hold cannot block behind one.
            bool taken = rw_tryenter(&lock, RW_READER);
            KCHECK_EQ(taken, !writer);
            readers += taken;
            break;
        }
        case 1: {
            bool taken = rw_tryenter(&lock, RW_WRITER);
            KCHECK_EQ(taken, !writer && readers == 0);
            writer |= taken;
            break;
        }
        case 2:
            if (readers || writer) {
                // One call gives back one hold of either kind, so the model drops the writer or a
                // single reader.
                rw_exit(&lock);
                if (writer)
                    writer = false;
                else
                    readers--;
            }
            break;
        case 3:
            if (writer) {
                rw_downgrade(&lock);
                writer = false;
                readers = 1;
            }
            break;
        case 4:
            if (readers) {
                bool upgraded = rw_tryupgrade(&lock);
                // With three read holds the upgrade must fail and leave all three in place, so the
                // model changes only on success.
                KCHECK_EQ(upgraded, readers == 1);
                if (upgraded) {
                    writer = true;
                    readers = 0;
                }
            }
            break;
        }
        KCHECK_EQ(rw_read_held(&lock), readers > 0);
        KCHECK_EQ(rw_write_held(&lock), writer);
        KCHECK_EQ(rw_lock_held(&lock), readers > 0 || writer);
        if (readers || writer)
            KCHECK_EQ(rw_lock_op(&lock), writer ? RW_WRITER : RW_READER);
        KCHECK_EQ(rw_owner(&lock), writer ? curlwp : nullptr);
    }
    // The last test of the condition wraps the counter round, which does no harm as it is not read
    // again.
    while (readers-- > 0)
        rw_exit(&lock);
    if (writer)
        rw_exit(&lock);
    rw_destroy(&lock);
    KCHECK(!rw_read_held(nullptr) && !rw_write_held(nullptr));
}

struct shared_table {
    krwlock lock;
    unsigned readers;
    unsigned writers;
    unsigned clashes;
    unsigned done;
};

// Gives other threads a chance to run while the caller is inside the lock: of eight choices, 0 to
// 2 yield, 3 sleeps for a tick and 4 to 7 go straight on.
static void maybe_leave()
{
    std::uint32_t choice = ktest_random() % 8;

    if (choice < 3)
        yield();
    else if (choice == 3)
        kpause("test", false, 1, nullptr);
}

static void read_inside(shared_table *table)
{
    table->readers++;
    table->clashes += table->writers != 0;
    maybe_leave();
    // Looked at again after the pause, to notice a writer that came in meanwhile.
    table->clashes += table->writers != 0;
    table->readers--;
}

static void write_inside(shared_table *table)
{
    // The old value counts: a writer that is alone finds 0 here and 1 on its way out. The counter
    // stands left of the || so that it changes whatever the readers' number is.
    table->clashes += table->writers++ != 0 || table->readers != 0;
    maybe_leave();
    table->clashes += table->writers-- != 1 || table->readers != 0;
}

/* Ends a wait that signals can end, as _lwp_wakeup() does and as signals do. */
static void disturb(lwp *l, unsigned reason = LW_CANCELLED)
{
    lwp_lock(l);
    // A thread that is awake, or in a wait that signals cannot end, is left alone; the flag would
    // otherwise stay with it for some later wait.
    if (l->l_stat != LSSLEEP || !(l->l_flag & LW_SINTR)) {
        lwp_unlock(l);
        return;
    }
    // Set before the wakeup, so that the thread finds the reason when it runs.
    l->l_flag |= reason;
    lwp_unsleep(l, true);
}

static constexpr unsigned ROUNDS = 80;

static void use_table(void *argument)
{
    auto table = static_cast<shared_table *>(argument);

    for (unsigned i = 0; i < ROUNDS; i++) {
        switch (ktest_random() % 8) {
        case 0:
            rw_enter(&table->lock, RW_WRITER);
            write_inside(table);
            break;
        case 6:
            // An error means that the lock was not taken, so the round ends without the rw_exit()
            // below.
            if (rw_enter_catching(&table->lock, RW_WRITER) != 0)
                continue;
            write_inside(table);
            break;
        case 7:
            if (rw_enter_catching(&table->lock, RW_READER) != 0)
                continue;
            read_inside(table);
            break;
        case 1:
            rw_enter(&table->lock, RW_WRITER);
            write_inside(table);
            // The lock is never let go between the two parts; the rw_exit() below then gives back
            // a read hold.
            rw_downgrade(&table->lock);
            read_inside(table);
            break;
        case 2:
            rw_enter(&table->lock, RW_READER);
            read_inside(table);
            // Held either way, as writer after success and still as reader after failure, so the
            // common rw_exit() fits both.
            if (rw_tryupgrade(&table->lock))
                write_inside(table);
            break;
        case 3:
            if (!rw_tryenter(&table->lock, RW_WRITER)) {
                maybe_leave();
                continue;
            }
            write_inside(table);
            break;
        default:
            rw_enter(&table->lock, RW_READER);
            read_inside(table);
            break;
        }
        rw_exit(&table->lock);
        maybe_leave();
    }
    table->done++;
    kthread_exit(0);
}

KTEST(writers_exclude_everybody_and_nobody_is_forgotten)
{
    static shared_table table;
    // Also frees the lock, as a word of zeroes needs no rw_init().
    table = {};

    test_threads threads;
    lwp *users[8];
    // Spreads the threads over three neighbouring priorities: users[5] gets PRI_KTHREAD + 2,
    // users[6] starts again at PRI_KTHREAD.
    for (lwp *&user : users)
        user = threads.start(use_table, &table, PRI_KTHREAD + (&user - users) % 3);
    while (table.done < 8) {
        {
            /* Whoever looks for the signal has to wait once more. */
            const mutex_guard guard(*curlwp->l_proc->p_lock);
            disturb(users[ktest_random() % 8], ktest_random() % 2 ? LW_CANCELLED : LW_PENDSIG);
            kpause("test", false, 1, nullptr);
        }
        kpause("test", false, 1, nullptr);
    }
    threads.join();
    KCHECK_EQ(table.clashes, 0);
    KCHECK_EQ(table.done, 8);
    // The whole word must be zero, so a waiters' flag left behind fails here too.
    KCHECK_EQ(table.lock.rw_owner, 0);
}

/* Who gets the lock when, told by the letters that the threads leave. */
struct visitor {
    krwlock *lock;
    krw_t op;
    char name;
    // Leads to the test's own end pointer, which all visitors of a case share, so each letter goes
    // behind the last.
    char **trail;
};

static void visit(void *argument)
{
    auto v = static_cast<visitor *>(argument);

    // Only these names wait in a way that disturb() can end; one that is sent away leaves no
    // letter.
    if (!strchr("xXy", v->name))
        rw_enter(v->lock, v->op);
    else if (rw_enter_catching(v->lock, v->op) != 0)
        kthread_exit(0);
    *(*v->trail)++ = v->name;
    kpause("test", false, 2, nullptr);
    rw_exit(v->lock);
    kthread_exit(0);
}

KTEST(lock_goes_to_the_other_side_when_both_wait)
{
    static constexpr struct {
        krw_t holder;
        const char *arrivals; /* capital letters write; an X goes away again, a y later */
        const char *order;
    } cases[] = {
        {RW_READER, "Wr", "Wr"},     /* a reader does not overtake a waiting writer */
        {RW_WRITER, "Wrs", "rsW"},   /* after a writer all waiting readers go first */
        {RW_WRITER, "VW", "VW"},     /* only writers: each once */
        {RW_READER, "VrWs", "VrsW"}, /* one writer, then the readers, then the next */
        {RW_READER, "Xr", "r"},      /* who is gone keeps nobody */
        {RW_WRITER, "xWX", "W"},     {RW_WRITER, "Xx", ""}, {RW_READER, "Wy", "W"},
    };
    for (auto &c : cases) {
        krwlock lock;
        rw_init(&lock);
        char trail[5] = {};
        char *end = trail;
        visitor visitors[4];
        lwp *waiting[4];

        rw_enter(&lock, c.holder);
        test_threads threads;
        for (int i = 0; c.arrivals[i]; i++) {
            // Capitals come before 'a' in ASCII: 'W' is 87 and writes, 'r' is 114 and reads.
            bool writes = c.arrivals[i] < 'a';
            visitors[i] = {&lock, writes ? RW_WRITER : RW_READER, c.arrivals[i], &end};
            waiting[i] = threads.start(visit, &visitors[i]);
            // Makes the queue follow the letters. Where a reader holds the lock, a case has to
            // begin with a writer, or its first reader would get in at once and never sleep here.
            KREQUIRE(wait_until_asleep_on(waiting[i], &lock));
        }
        // The y is spared until the lock has been released, so in "Wy" it gives up while W already
        // has its turn.
        for (int i = 0; c.arrivals[i]; i++)
            if (c.arrivals[i] != 'y')
                disturb(waiting[i]);
        KCHECK_EQ(end - trail, 0);
        KCHECK(!rw_tryenter(&lock, RW_READER));
        rw_exit(&lock);
        for (int i = 0; c.arrivals[i]; i++)
            disturb(waiting[i]);
        threads.join();
        for (int i = 0; c.order[i]; i++)
            KCHECK_EQ(trail[i], c.order[i]);
        KCHECK_EQ(lock.rw_owner, 0);
    }
}

/* Who is given the lock while a more urgent thread waits for it has to hurry. */
KTEST(a_lock_is_handed_over_with_its_debts)
{
    // Static because the threads' functions are lambdas without captures, which can become plain
    // function pointers.
    static krwlock lock;
    static int priority_of_writer, priority_after;

    rw_init(&lock);
    rw_enter(&lock, RW_READER);
    test_threads threads;
    lwp *writer = threads.start(
        [](void *) {
            rw_enter(&lock, RW_WRITER);
            priority_of_writer = lwp_eprio(curlwp);
            rw_exit(&lock);
            priority_after = curlwp->l_inheritedprio;
            kthread_exit(0);
        },
        nullptr, 100);
    // The writer must queue first: while only a reader holds the lock, the second thread would
    // walk straight in instead of waiting behind the writer.
    KREQUIRE(wait_until_asleep_on(writer, &lock));
    lwp *reader = threads.start(
        [](void *) {
            rw_enter(&lock, RW_READER);
            rw_exit(&lock);
            kthread_exit(0);
        },
        nullptr, 125);
    KREQUIRE(wait_until_asleep_on(reader, &lock));
    rw_exit(&lock);
    threads.join();
    // The writer runs at 100 by itself, so 125 can only come from the reader waiting behind it;
    // after rw_exit() nothing of that may remain.
    KCHECK_EQ(priority_of_writer, 125);
    KCHECK_EQ(priority_after, -1);
    rw_destroy(&lock);
}

/*
 * More urgent writers who come again and again keep nobody from the lock for ever. Whoever has been
 * put before them for that is afterwards as urgent as those who wait for him make him.
 */
static void find_turn_of_least_urgent(int writers, int readers)
{
    // The lender stands between the busy threads and the writer, so its priority can be told apart
    // from theirs.
    constexpr int OTHERS = PRI_KTHREAD + 10, LENDER = PRI_KTHREAD + 5;
    static krwlock lock, own;
    static volatile bool had_turn, is_over;
    static constexpr auto use_again_and_again = [](krw_t op) {
        while (!is_over) {
            rw_enter(&lock, op);
            kpause("test", false, 2, nullptr);
            rw_exit(&lock);
            if (op == RW_WRITER)
                kpause("test", false, 1, nullptr);
        }
        kthread_exit(0);
    };

    rw_init(&lock);
    rw_init(&own);
    // The statics keep their values from the previous call, so both flags are reset before a
    // thread starts.
    had_turn = false;
    is_over = false;
    test_threads threads;
    for (int i = 0; i < writers; i++)
        threads.start([](void *) { use_again_and_again(RW_WRITER); }, nullptr, OTHERS);
    for (int i = 0; i < readers; i++)
        threads.start([](void *) { use_again_and_again(RW_READER); }, nullptr, OTHERS);
    KREQUIRE(wait_until([] { return rw_lock_held(&lock); }));
    lwp *writer = threads.start(
        [](void *) {
            // Taken first and kept throughout, so that the lender has something of this writer's
            // to wait for.
            rw_enter(&own, RW_WRITER);
            rw_enter(&lock, RW_WRITER);
            had_turn = true;
            rw_exit(&lock);
            // The lock that was fought over is gone, but the lender still waits for the other one,
            // so exactly its priority must remain until that is released.
            KCHECK_EQ(curlwp->l_auxprio, LENDER);
            rw_exit(&own);
            KCHECK_EQ(curlwp->l_auxprio, -1);
            kthread_exit(0);
        },
        nullptr);
    KCHECK(wait_until_asleep_on(writer, &lock));
    threads.start(
        [](void *) {
            rw_enter(&own, RW_READER);
            rw_exit(&own);
            kthread_exit(0);
        },
        nullptr, LENDER);
    KCHECK(wait_until([] { return bool(had_turn); }));
    // Must come before join(), as the busy threads loop until they see it.
    is_over = true;
    threads.join();
    rw_destroy(&lock);
    rw_destroy(&own);
}

KTEST(the_least_urgent_writer_has_a_turn)
{
    find_turn_of_least_urgent(3, 0);
    find_turn_of_least_urgent(3, 6);
}

/* As it is for the thread that panicked, if another one was writing. */
KTEST(a_panic_does_not_wait_for_writers)
{
    static constinit krwlock lock = {};
    static constinit volatile bool held = false;
    test_threads threads;

    rw_init(&lock);
    threads.start(
        [](void *) {
            rw_enter(&lock, RW_WRITER);
            held = true;
            while (held)
                kpause("test", false, 1, nullptr);
            rw_exit(&lock);
            kthread_exit(0);
        },
        nullptr);
    KREQUIRE(wait_until([] { return bool(held); }));
    {
        // This level and panicstr together are what nobody_else_runs() asks for; panicstr is
        // cleared again before the level drops.
        const spl_guard closed(IPL_HIGH);
        panicstr = "test";
        for (const krw_t op : {RW_READER, RW_WRITER}) {
            // Has to return although another thread is writing; that thread cannot be waited for
            // here.
            rw_enter(&lock, op);
            rw_exit(&lock);
        }
        panicstr = nullptr;
    }
    // The enters and exits above must not have taken the lock from its writer, who still has to
    // release it.
    KCHECK(rw_owner(&lock) != nullptr);
    held = false;
    threads.join();
    rw_destroy(&lock);
}
