/*
 * Exercises mutexes first from a single thread, where the level and the owner can be read after
 * each step, then with threads that contend for them. The contending threads sleep while they hold
 * a mutex, so that others run into it and go to sleep on the turnstile. The tests of lending start
 * their threads one by one and wait until each is asleep on its mutex, because the expected
 * priorities depend on that order.
 */
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/sync/mutex.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"
#include <initializer_list>

static int level()
{
    return curcpu()->ci_cpl;
}

KTEST(level_decides_between_sleeping_and_spinning)
{
    // The level moves only from IPL_VM up; below it the mutex is adaptive and the CPU stays at
    // IPL_NONE.
    static constexpr struct {
        int ipl;
        int level_while_held;
    } cases[] = {
        {IPL_NONE, IPL_NONE}, {IPL_SOFTCLOCK, IPL_NONE}, {IPL_SOFTSERIAL, IPL_NONE},
        {IPL_VM, IPL_VM},     {IPL_SCHED, IPL_SCHED},    {IPL_HIGH, IPL_HIGH},
    };
    for (auto &c : cases) {
        kmutex mutex;
        mutex_init(&mutex, MUTEX_DEFAULT, c.ipl);
        KCHECK(!mutex_owned(&mutex));
        mutex_enter(&mutex);
        KCHECK(mutex_owned(&mutex));
        KCHECK_EQ(level(), c.level_while_held);
        // A try on a mutex that the caller itself holds just fails. For a spin mutex it raises and
        // lowers again: ci_mtx_count goes from -1 to -2 and back to -1, so the level must not
        // fall.
        KCHECK_EQ(mutex_tryenter(&mutex), 0);
        KCHECK_EQ(level(), c.level_while_held);
        mutex_exit(&mutex);
        KCHECK(!mutex_owned(&mutex));
        KCHECK_EQ(level(), IPL_NONE);
        KCHECK_EQ(mutex_tryenter(&mutex), 1);
        mutex_exit(&mutex);
        KCHECK_EQ(level(), IPL_NONE);
        mutex_destroy(&mutex);
    }
    KCHECK(!mutex_owned(nullptr));
}

KTEST(level_falls_with_the_last_spin_mutex)
{
    kmutex low, high;
    mutex_init(&low, MUTEX_DEFAULT, IPL_VM);
    mutex_init(&high, MUTEX_DEFAULT, IPL_SCHED);

    for (bool low_first : {false, true}) {
        mutex_spin_enter(&low);
        mutex_spin_enter(&high);
        mutex_spin_exit(low_first ? &low : &high);
        // One of the two is still held, so ci_mtx_count is -1 and not 0. The level stays at the
        // higher one even when `high` was the one released.
        KCHECK_EQ(level(), IPL_SCHED);
        mutex_spin_exit(low_first ? &high : &low);
        KCHECK_EQ(level(), IPL_NONE);
    }

    /* Taken the other way round, and not from the lowest level. */
    int before = splvm();
    // The first spin mutex saves IPL_VM as the level to return to. Taking `low` next does not
    // lower the level, since splraise() only raises.
    mutex_spin_enter(&high);
    mutex_spin_enter(&low);
    mutex_spin_exit(&low);
    KCHECK_EQ(level(), IPL_SCHED);
    mutex_spin_exit(&high);
    // Back to the level from before the first mutex, not to IPL_NONE.
    KCHECK_EQ(level(), IPL_VM);
    splx(before);
}

KTEST(shared_mutex_lives_until_the_last_reference)
{
    kmutex *mutex = mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE);
    mutex_obj_hold(mutex);
    // One reference from mutex_obj_alloc() and one from the hold.
    KCHECK_EQ(mutex_obj_refcnt(mutex), 2);
    KCHECK(!mutex_obj_free(mutex));
    // The mutex must still work after the first of the two references is gone.
    mutex_enter(mutex);
    mutex_exit(mutex);
    KCHECK(mutex_obj_free(mutex));
}

/*
 * Threads that leave the CPU in the middle of a change, at random, so that each of them
 * meets the mutex free, held, and with others asleep on it.
 */
struct shared_counter {
    kmutex lock;
    // Threads between enter and exit; more than one at a time is a clash.
    unsigned inside;
    unsigned total;
    unsigned clashes;
};

static constexpr unsigned ROUNDS = 60;

static void count_under_mutex(void *argument)
{
    auto shared = static_cast<shared_counter *>(argument);

    for (unsigned i = 0; i < ROUNDS; i++) {
        mutex_enter(&shared->lock);
        // The value before the increment counts the others inside, which must be none.
        shared->clashes += shared->inside++ != 0;
        // Read here and written back only after the possible sleeps, so that a second thread
        // inside would make additions get lost and the total fall short.
        unsigned before = shared->total;
        if (ktest_random() % 3 == 0)
            yield();
        if (ktest_random() % 16 == 0)
            kpause("test", false, 1, nullptr);
        shared->total = before + 1;
        shared->inside--;
        mutex_exit(&shared->lock);
        if (ktest_random() % 4 == 0)
            yield();
    }
    kthread_exit(0);
}

KTEST(only_one_thread_is_inside)
{
    static shared_counter shared;
    // Zeroes make the lock a free adaptive mutex, without mutex_init().
    shared = {};

    test_threads threads;
    // Three priorities with two threads each, so that sleepers of equal and of different priority
    // meet on the turnstile.
    for (int i = 0; i < 6; i++)
        threads.start(count_under_mutex, &shared, PRI_KTHREAD + i % 3);
    threads.join();
    KCHECK_EQ(shared.clashes, 0);
    // 6 threads of 60 rounds make 360 when no addition was lost.
    KCHECK_EQ(shared.total, 6 * ROUNDS);
    // Zero means neither an owner nor a leftover MTX_WAITERS.
    KCHECK_EQ(shared.lock.mtx_owner, 0);
}

/*
 * A chain: the first thread holds mutex 0; each further one holds its own and waits for the
 * one before. Whoever waits at the end must hurry all of them.
 */
struct chain_link {
    // Null for the last thread, which only waits.
    kmutex *own;
    kmutex *wanted; /* null: holds its own until it is told to go on */
    volatile bool *go_on;
    unsigned *finished;
    unsigned place;
    int priority_after;
};

static void hold_and_want(void *argument)
{
    auto link = static_cast<chain_link *>(argument);

    if (link->own)
        mutex_enter(link->own);
    if (link->wanted) {
        mutex_enter(link->wanted);
        mutex_exit(link->wanted);
    } else {
        while (!*link->go_on)
            kpause("test", false, 1, nullptr);
    }
    if (link->own)
        mutex_exit(link->own);
    link->place = ++*link->finished;
    // Read after its own mutex is released, when nothing should be lent to it any more.
    link->priority_after = curlwp->l_inheritedprio;
    kthread_exit(0);
}

KTEST(priority_is_lent_through_three_owners)
{
    static kmutex mutexes[3];
    static volatile bool go_on;
    static unsigned finished;
    go_on = false;
    finished = 0;

    // Thread 3 waits for thread 2, that one for thread 1, and that one for thread 0, which sleeps
    // until go_on.
    chain_link links[] = {
        {&mutexes[0], nullptr, &go_on, &finished, 0, 0},
        {&mutexes[1], &mutexes[0], &go_on, &finished, 0, 0},
        {&mutexes[2], &mutexes[1], &go_on, &finished, 0, 0},
        {nullptr, &mutexes[2], &go_on, &finished, 0, 0},
    };
    static constexpr int priorities[] = {97, 98, 99, 120};
    lwp *owners[4];

    test_threads threads;
    for (int i = 0; i < 4; i++) {
        // The next thread starts only when this one holds its mutex and, if it wants another,
        // sleeps on that; otherwise a later thread could find its wanted mutex free and the chain
        // would not form.
        owners[i] = threads.start(hold_and_want, &links[i], priorities[i]);
        if (links[i].wanted)
            KREQUIRE(wait_until_asleep_on(owners[i], links[i].wanted));
        else
            KREQUIRE(wait_until([&] { return mutexes[0].mtx_owner != 0; }));
    }
    for (int i = 0; i < 3; i++) {
        // The 120 of the last thread must pass through all three owners, whose own priorities are
        // 97, 98 and 99.
        KCHECK_EQ(owners[i]->l_inheritedprio, 120);
        KCHECK_EQ(lwp_eprio(owners[i]), 120);
    }

    go_on = true;
    threads.join();
    // -1 means that nothing is lent: each owner gave the loan back with its mutex.
    for (int i = 0; i < 4; i++)
        KCHECK_EQ(links[i].priority_after, -1);
    KCHECK_EQ(finished, 4);
}

static void take_and_release(void *argument)
{
    auto mutex = static_cast<kmutex *>(argument);

    mutex_enter(mutex);
    mutex_exit(mutex);
    kthread_exit(0);
}

// Here the test's own thread owns all three mutexes, and each has one waiter.
KTEST(owner_keeps_the_best_of_what_it_still_owes)
{
    static kmutex mutexes[3];
    static constexpr int priorities[] = {115, 125, 118};

    test_threads threads;
    for (int i = 0; i < 3; i++) {
        mutex_enter(&mutexes[i]);
        lwp *waiter = threads.start(take_and_release, &mutexes[i], priorities[i]);
        KREQUIRE(wait_until_asleep_on(waiter, &mutexes[i]));
    }
    // The waiter with 118 comes last, when 125 is lent already, and must not lower the loan.
    KCHECK_EQ(curlwp->l_inheritedprio, 125);
    mutex_exit(&mutexes[1]);
    KCHECK_EQ(curlwp->l_inheritedprio, 118); /* from who came when there was enough */
    mutex_exit(&mutexes[2]);
    // With 125 and 118 served, the waiter with 115 is the only one left.
    KCHECK_EQ(curlwp->l_inheritedprio, 115);
    mutex_exit(&mutexes[0]);
    KCHECK_EQ(curlwp->l_inheritedprio, -1);
}
