/*
 * Tests the pools with jobs that count their own runs. use_at_random() schedules, cancels and
 * pauses at random, keeps in `scheduled` how many runs it expects, and compares once all jobs are
 * idle. It is run on shared pools and on one CPU's pool. The last test shortens the idle time and
 * watches the pool's thread count fall.
 */
#include "abi/errno.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/thread/lwp.h"
#include "kern/thread/threadpool_impl.h"
#include "lib/libkern/string.h"
#include <initializer_list>

struct counted_job {
    threadpool_job job; /* first */
    kmutex lock;
    unsigned scheduled; /* times that it was idle before, and was not cancelled */
    unsigned runs;
    bool running;
};

static void run_counted(threadpool_job *job)
{
    auto *counted = reinterpret_cast<counted_job *>(job);

    KCHECK(strcmp(curlwp->l_name, "counted") == 0);
    KCHECK(!counted->running);
    counted->running = true;
    if (ktest_random() % 2 == 0)
        kpause("job", false, 1 + ktest_random() % 3, nullptr);
    counted->running = false;

    // The run is counted under the same lock that threadpool_job_done() needs, so whoever sees the
    // job idle sees the count as well.
    mutex_guard guard(counted->lock);
    counted->runs++;
    threadpool_job_done(job);
}

/* Whatever comes together: each time a job was scheduled, it runs once, or is cancelled. */
static void use_at_random(threadpool *pool)
{
    static counted_job jobs[8];

    for (counted_job &c : jobs) {
        c = {};
        mutex_init(&c.lock, MUTEX_DEFAULT, IPL_NONE);
        threadpool_job_init(&c.job, run_counted, &c.lock, "counted");
    }
    // Five of the eight draws schedule, so about 250 of the 400 rounds do, often on a job that is
    // already scheduled.
    for (int i = 0; i < 400; i++) {
        counted_job &c = jobs[ktest_random() % 8];
        mutex_guard guard(c.lock);
        switch (ktest_random() % 8) {
        case 0:
            // Cancelling an idle job also returns true, but takes no expected run away, so
            // `job_thread` is tested first.
            if (c.job.job_thread && threadpool_cancel_job_async(pool, &c.job))
                c.scheduled--;
            break;
        case 1:
            // A job that a worker already has is waited for instead, and its run still counts.
            if (c.job.job_thread == &pool->tp_dispatcher)
                c.scheduled--; /* nobody can take it: we hold the lock */
            threadpool_cancel_job(pool, &c.job);
            KCHECK(!c.job.job_thread);
            break;
        case 2:
            // Sleeps with the job's lock held, which holds up the end of its run, and the
            // dispatcher if it wants to hand over this job.
            kpause("test", false, 1, nullptr);
            break;
        default:
            // Has to come before the call, which sets `job_thread`. Scheduling a job twice gives
            // one run, so only an idle one adds 1.
            c.scheduled += !c.job.job_thread;
            threadpool_schedule_job(pool, &c.job);
        }
    }
    for (counted_job &c : jobs) {
        {
            mutex_guard guard(c.lock);
            while (c.job.job_thread)
                cv_wait(&c.job.job_cv, &c.lock);
        }
        KCHECK_EQ(c.runs, c.scheduled);
        threadpool_job_destroy(&c.job);
        mutex_destroy(&c.lock);
    }
}

KTEST(each_job_runs_once_or_never)
{
    threadpool *pool, *same;

    for (int priority : {-2, int(PRI_COUNT)})
        KCHECK_EQ(threadpool_get(&pool, priority), EINVAL);
    for (int priority : {-1, 0, PRI_COUNT - 1}) {
        KREQUIRE(threadpool_get(&pool, priority) == 0);
        KCHECK_EQ(threadpool_get(&same, priority), 0);
        KCHECK_EQ(pool, same);
        threadpool_put(same, priority);
        use_at_random(pool);
        threadpool_put(pool, priority);
    }
}

KTEST(each_cpu_has_a_pool_of_its_own)
{
    threadpool_percpu *family;

    KCHECK_EQ(threadpool_percpu_get(&family, -2), EINVAL);
    KREQUIRE(threadpool_percpu_get(&family, 100) == 0);
    threadpool *pool = threadpool_percpu_ref(family);
    KCHECK_EQ(pool, threadpool_percpu_ref_remote(family, curcpu()));
    KCHECK_EQ(pool->tp_cpu, curcpu());
    use_at_random(pool);
    threadpool_percpu_put(family, 100);
}

KTEST(idle_threads_go)
{
    static counted_job c;
    threadpool *pool;

    c = {};
    mutex_init(&c.lock, MUTEX_DEFAULT, IPL_NONE);
    threadpool_job_init(&c.job, run_counted, &c.lock, "counted");
    KREQUIRE(threadpool_get(&pool, PRI_NONE) == 0);
    // A count of 2 is the dispatcher and one worker. With 1 ms the worker may have gone before the
    // check, so any count passes there. With hz at 100, 50 ms are 5 ticks, and the pause of 10
    // outlasts them.
    for (int idle_ms : {50, 1}) {
        threadpool_idle_time_ms = idle_ms;
        {
            mutex_guard guard(c.lock);
            threadpool_schedule_job(pool, &c.job);
            while (c.job.job_thread)
                cv_wait(&c.job.job_cv, &c.lock);
        }
        KCHECK(pool->tp_refcnt == 2 || idle_ms == 1);
        kpause("test", false, 10, nullptr);
        KCHECK_EQ(pool->tp_refcnt, 1);
    }
    threadpool_idle_time_ms = 30000;
    threadpool_put(pool, PRI_NONE);
    threadpool_job_destroy(&c.job);
    mutex_destroy(&c.lock);
}
