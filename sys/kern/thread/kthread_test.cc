#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/test/usage.h"
#include "kern/thread/kthread.h"

static kmutex lock;
static unsigned counter;
static unsigned inside;

/* Read and write back; some are switched away in between, and all others come to wait. */
static void contend(void *rounds)
{
    for (auto n = reinterpret_cast<std::uintptr_t>(rounds); n > 0; n--) {
        mutex_enter(&lock);
        KCHECK_EQ(inside++, 0u);
        unsigned before = counter;
        if (ktest_random() % 64 == 0)
            yield();
        counter = before + 1;
        inside--;
        mutex_exit(&lock);
        if (ktest_random() % 4 == 0)
            yield();
    }
    kthread_exit(0);
}

/* The first crowd fills caches and lets tables grow; the second must leave nothing behind. */
KTEST(thousand_threads_start_contend_and_leave_nothing)
{
    static constexpr unsigned THREADS = 1000, ROUNDS = 2;
    static lwp *threads[THREADS];
    static usage_count usage[2];

    mutex_init(&lock, MUTEX_DEFAULT, IPL_NONE);
    counter = 0;
    for (usage_count &after : usage) {
        for (lwp *&l : threads)
            KREQUIRE(kthread_create({.function = contend,
                                     .argument = reinterpret_cast<void *>(ROUNDS),
                                     .priority = PRI_KTHREAD - int(ktest_random() % 3),
                                     .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN},
                                    &l, "contend") == 0);
        for (lwp *l : threads)
            kthread_join(l);
        after.take();
    }
    KCHECK_EQ(counter, 2 * THREADS * ROUNDS);
    KCHECK(usage[1].same_as(usage[0]));
}

KTEST_PANICS(a_joined_thread_joins_another, "assertion .*kthread_jtarget != curlwp")
{
    test_threads threads;
    threads.start(
        [](void *) {
            yield(); /* until the test waits for this thread */
            test_threads().start([](void *) { kthread_exit(0); }, nullptr);
            kthread_exit(0);
        },
        nullptr);
}
