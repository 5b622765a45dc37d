/*
 * Stress test for kernel threads: waves of them fight for one mutex, end and are joined. A shared
 * counter shows whether the lock kept them apart, and a stock of resources taken after the first
 * wave and after the last shows whether anything was left behind.
 */
#include "kern/alloc/pool.h"
#include "kern/process/kthread.h"
#include "kern/process/pidtable.h"
#include "kern/sched/switch.h"
#include "kern/sync/turnstile.h"
#include "kern/test/ktest.h"
#include "uvm/uvm_page.h"

static constexpr int PRI_TEST = PRI_KTHREAD;

static kmutex lock;
static unsigned counter;
static unsigned inside;

/* Read and write back with a chance to be switched away in between. */
static void contend(void *rounds)
{
    for (auto n = reinterpret_cast<std::uintptr_t>(rounds); n > 0; n--) {
        // Yielding with the mutex held makes others run into it. If two got in together, `inside`
        // would not be 0, or an increment would be lost.
        mutex_enter(&lock);
        KCHECK_EQ(inside++, 0u);
        unsigned before = counter;
        if (ktest_random() % 4 == 0)
            yield();
        counter = before + 1;
        inside--;
        mutex_exit(&lock);
        if (ktest_random() % 4 == 0)
            yield();
    }
    kthread_exit(0);
}

/* What threads take; once the caches are filled, a crowd that comes and goes takes no more. */
struct taken {
    int threads;
    unsigned turnstiles;
    int pages;
};

static taken take_stock()
{
    // Free pages are negated, so that for all three fields a larger number means more taken.
    return {proc0.p_nlwps, turnstile_pool.pr_nout, -uvm_availmem(false)};
}

KTEST(thousand_threads_start_contend_and_leave_nothing)
{
    static constexpr unsigned WAVES = 20, THREADS = 50, ROUNDS = 5;
    static lwp *threads[THREADS];

    mutex_init(&lock, MUTEX_DEFAULT, IPL_NONE);
    counter = 0;
    taken before = {};
    // One wave more than WAVES: wave 0 fills the caches, and the stock is taken once its threads
    // are joined.
    for (unsigned wave = 0; wave <= WAVES; wave++) {
        for (lwp *&l : threads)
            KREQUIRE(kthread_create(PRI_TEST - int(ktest_random() % 3),
                                    KTHREAD_MPSAFE | KTHREAD_MUSTJOIN, nullptr, contend,
                                    reinterpret_cast<void *>(ROUNDS), &l, "contend") == 0);
        for (lwp *l : threads)
            kthread_join(l);
        if (wave == 0)
            before = take_stock();
    }
    // 21 waves of 50 threads with 5 rounds each make 5250.
    KCHECK_EQ(counter, (WAVES + 1) * THREADS * ROUNDS);

    const taken after = take_stock();
    KCHECK_EQ(after.threads, before.threads);
    KCHECK_EQ(after.turnstiles, before.turnstiles);
    KCHECK_EQ(after.pages, before.pages);
}
