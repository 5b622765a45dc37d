/*
 * What it costs to take a lock, to change threads and to be woken, in cycles: one for each
 * instruction. The figures that count come from the image `quarix-RI120-bench`.
 */
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "kern/sched/switch.h"
#include "kern/sync/rwlock.h"
#include "kern/test/ktest.h"
#include "kern/thread/kthread.h"
#include "machine/cpu_counter.h"

// A multiple of the 10 by which the measuring loop is unrolled: 200 passes and no remainder.
static constexpr unsigned ROUNDS = 2000;

// Each test that uses it sets it up anew: free_locks leaves a spin mutex behind, while
// wake_and_wait needs one that suits a sleep in cv_wait().
static kmutex lock;

/* The loop is a small part of what is measured. */
template <class Pair>
static void measure_lock(const char *what, Pair enter_and_exit)
{
    const std::uint32_t start = cpu_counter32();
#pragma GCC unroll 10
    for (unsigned i = 0; i < ROUNDS; i++)
        enter_and_exit();
    // Unsigned subtraction stays right if the counter wraps once: from 0xfffffff0 to 0x10 makes
    // 0x20 counts.
    const std::uint32_t counts = cpu_counter32() - start;
    printf("%s: %u cycles\n", what, counts * CYCLES_PER_COUNT / ROUNDS);
}

KTEST(free_locks)
{
    krwlock rwlock;

    mutex_init(&lock, MUTEX_DEFAULT, IPL_NONE);
    measure_lock("enter and exit a free mutex", [] {
        mutex_enter(&lock);
        mutex_exit(&lock);
    });
    mutex_init(&lock, MUTEX_DEFAULT, IPL_VM);
    measure_lock("enter and exit a free spin mutex", [] {
        mutex_spin_enter(&lock);
        mutex_spin_exit(&lock);
    });
    rw_init(&rwlock);
    measure_lock("enter and exit a free lock as a reader", [&] {
        rw_enter(&rwlock, RW_READER);
        rw_exit(&rwlock);
    });
}

static void give_way(void *)
{
    for (unsigned i = 0; i < ROUNDS; i++)
        yield();
    kthread_exit(0);
}

KTEST(context_switch)
{
    lwp *threads[2];
    for (lwp *&l : threads)
        KREQUIRE(kthread_create({.function = give_way,
                                 .priority = PRI_KTHREAD,
                                 .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN},
                                &l, "give way") == 0);

    const std::uint64_t switches = curcpu()->ci_data.cpu_nswtch;
    const std::uint32_t start = cpu_counter32();
    for (lwp *l : threads)
        kthread_join(l);
    const std::uint32_t counts = cpu_counter32() - start;
    // A yield that finds nobody better returns from mi_switch() before anything is counted. Two
    // threads with 2000 yields each must therefore show at least 4000 real switches. Those of the
    // joining thread may come on top, so the time is divided by what was counted.
    const unsigned done = curcpu()->ci_data.cpu_nswtch - switches;

    KCHECK(done >= 2 * ROUNDS);
    printf("yield to another thread: %u cycles\n", counts * CYCLES_PER_COUNT / done);
}

static kcondvar turn;
// True while answer() has to act, false while the test has. Both change and test it with `lock`
// held, so a ping set before answer() first waits is not lost.
static bool ping;

static void answer(void *)
{
    mutex_enter(&lock);
    for (unsigned i = 0; i < ROUNDS; i++) {
        while (!ping)
            cv_wait(&turn, &lock);
        ping = false;
        cv_broadcast(&turn);
    }
    mutex_exit(&lock);
    kthread_exit(0);
}

KTEST(wake_and_wait)
{
    lwp *l;
    mutex_init(&lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&turn, "turn");
    KREQUIRE(kthread_create({.function = answer,
                             .priority = PRI_KTHREAD,
                             .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN},
                            &l, "answer") == 0);

    const std::uint32_t start = cpu_counter32();
    mutex_enter(&lock);
    for (unsigned i = 0; i < ROUNDS; i++) {
        ping = true;
        cv_broadcast(&turn);
        // Waiting lets go of the mutex, which answer() needs to go on. One round is thus two
        // wakeups, one each way.
        while (ping)
            cv_wait(&turn, &lock);
    }
    mutex_exit(&lock);
    // Taken before the join, so that the end of the thread is not in the figure.
    const std::uint32_t counts = cpu_counter32() - start;
    kthread_join(l);
    printf("wake a thread and wait for its answer: %u cycles\n",
           counts * CYCLES_PER_COUNT / ROUNDS);
}
