/*
 * Runs jobs in kernel threads that a pool makes on demand. Scheduling gives a job straight to an
 * idle thread, or else queues it for the dispatcher, which hands it over and first makes a thread
 * if none is idle. Workers do not look at the queue: they run what is put in their `tpt_job`. A
 * job's state is guarded by its own lock, the lists and the thread count by the pool's.
 * threadpool_threads_init() has to come before the first pool, and a pool's queue must be empty
 * when it is destroyed.
 */
#include "kern/thread/threadpool.h"
#include "kern/alloc/pool.h"
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "kern/sched/switch.h"
#include "kern/thread/kthread.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/thread/threadpool_impl.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include <utility>

constinit int threadpool_idle_time_ms = 30000;

static constinit pool_cache_of<threadpool_thread> *threadpool_thread_pc = nullptr;

void threadpool_threads_init()
{
    threadpool_thread_pc = pool_cache_init<threadpool_thread>({.name = "thplthrd"});
}

/* Jobs. */

static void threadpool_job_dead(threadpool_job *job)
{
    panic("threadpool job %p ran after destruction", static_cast<void *>(job));
}

void threadpool_job_init(threadpool_job *job, void (*function)(threadpool_job *), kmutex *lock,
                         const char *name, ...)
{
    va_list arguments;
    va_start(arguments, name);
    vsnprintf(job->job_name, sizeof(job->job_name), name, arguments);
    va_end(arguments);

    job->job_lock = lock;
    job->job_thread = nullptr;
    job->job_refcnt = 0;
    cv_init(&job->job_cv, job->job_name);
    job->job_func = function;
}

// Atomic, since hand_over() calls this with only the pool's lock, while others change the count
// under the job's.
static void threadpool_job_hold(threadpool_job *job)
{
    const unsigned users = atomic_inc_uint_nv(&job->job_refcnt);
    KASSERT(users != 0);
}

// threadpool_job_destroy() tests the count under the job's lock before it sleeps. As that lock is
// held here, the last decrement and its wakeup cannot fall between the test and the sleep.
static void threadpool_job_rele(threadpool_job *job) REQUIRES(job->job_lock)
{
    KASSERT(mutex_owned(job->job_lock));
    KASSERT(0 < job->job_refcnt);
    if (atomic_dec_uint_nv(&job->job_refcnt) == 0)
        cv_broadcast(&job->job_cv);
}

// The job must be idle already: cancel it or wait for it first. Even then hand_over() may still
// refer to it, hence the wait. The record's memory stays the caller's to free.
void threadpool_job_destroy(threadpool_job *job)
{
    KASSERTMSG(job->job_thread == NULL, "job %p still running", static_cast<void *>(job));
    {
        mutex_guard guard(*job->job_lock);
        while (job->job_refcnt > 0) /* the dispatcher looks at it */
            cv_wait(&job->job_cv, job->job_lock);
    }
    job->job_lock = nullptr;
    KASSERT(job->job_thread == NULL);
    KASSERT(job->job_refcnt == 0);
    KASSERT(!cv_has_waiters(&job->job_cv));
    cv_destroy(&job->job_cv);
    job->job_func = threadpool_job_dead;
    strlcpy(job->job_name, "deadjob", sizeof(job->job_name));
}

// Called in the thread that runs the job. The thread's name is put back first, because `l_name`
// points into the job, which its owner may free once the lock is released. Waiters need that lock
// to go on, so they see `job_thread` cleared although the broadcast comes before.
void threadpool_job_done(threadpool_job *job)
{
    KASSERT(mutex_owned(job->job_lock));
    KASSERT(job->job_thread != NULL);
    KASSERT(job->job_thread->tpt_lwp == curlwp);

    lwp_lock(curlwp);
    curlwp->l_name = job->job_thread->tpt_lwp_savedname;
    lwp_unlock(curlwp);

    KASSERT(0 < job->job_refcnt);
    atomic_dec_uint(&job->job_refcnt);
    cv_broadcast(&job->job_cv);
    job->job_thread = nullptr;
}

// The caller has checked that a thread is idle, and holds the job's lock too. Threads queue up at
// the end, so the one idle longest gets the job.
static void give_to_idle_thread(threadpool *pool, threadpool_job *job) REQUIRES(pool->tp_lock)
{
    threadpool_thread *thread = pool->tp_idle_threads.pop_front();

    KASSERT(thread->tpt_job == NULL);
    thread->tpt_job = job;
    job->job_thread = thread;
    cv_broadcast(&thread->tpt_cv);
}

void threadpool_schedule_job(threadpool *pool, threadpool_job *job)
{
    KASSERT(mutex_owned(job->job_lock));
    if (job->job_thread)
        return;

    threadpool_job_hold(job);
    mutex_spin_guard guard(pool->tp_lock);
    if (!pool->tp_idle_threads.empty()) {
        give_to_idle_thread(pool, job);
        return;
    }
    job->job_thread = &pool->tp_dispatcher;
    pool->tp_jobs.push_back(job);
    cv_broadcast(&pool->tp_dispatcher.tpt_cv);
}

// Only a job still in the queue can be taken back. Once a worker is in `job_thread` it is too
// late, even if that worker has not woken yet. True is also the answer for a job that was idle.
bool threadpool_cancel_job_async(threadpool *pool, threadpool_job *job)
{
    KASSERT(mutex_owned(job->job_lock));
    if (!job->job_thread)
        return true;
    if (job->job_thread != &pool->tp_dispatcher)
        return false;

    job->job_thread = nullptr;
    {
        mutex_spin_guard guard(pool->tp_lock);
        pool->tp_jobs.remove(job);
    }
    // Only after the job has left the queue, where the dispatcher finds it. If hand_over() refers
    // to it already, that second reference keeps it from being destroyed.
    threadpool_job_rele(job);
    return true;
}

void threadpool_cancel_job(threadpool *pool, threadpool_job *job)
{
    if (threadpool_cancel_job_async(pool, job))
        return;
    while (job->job_thread)
        cv_wait(&job->job_cv, job->job_lock);
}

/* Threads. */

static int create_thread(threadpool *pool, threadpool_thread *thread, void (*function)(void *),
                         const char *name, lwp **created)
{
    // For CPU 3 and priority 100 this becomes "/3@100", and a worker is called "poolthread/3@100".
    char suffix[16] = "";
    int flags = KTHREAD_MPSAFE;

    if (pool->tp_cpu)
        snprintf(suffix, sizeof(suffix), "/%d", int(pool->tp_cpu->ci_data.cpu_index));
    if (pool->tp_pri != PRI_NONE) {
        const std::size_t used = strlen(suffix);
        snprintf(suffix + used, sizeof(suffix) - used, "@%d", pool->tp_pri);
    }
    if (pool->tp_pri < PRI_KERNEL)
        flags |= KTHREAD_TS;
    return kthread_create({.function = function,
                           .argument = thread,
                           .priority = pool->tp_pri,
                           .flags = flags,
                           .cpu = pool->tp_cpu},
                          created, "%s%s", name, suffix);
}

static void check_cpu([[maybe_unused]] const threadpool *pool)
{
    KASSERT(pool->tp_cpu == NULL || pool->tp_cpu == curcpu());
    KASSERT(pool->tp_cpu == NULL || (curlwp->l_pflag & LP_BOUND));
}

/* With the pool locked: one thread less. */
static void threadpool_rele(threadpool *pool) REQUIRES(pool->tp_lock)
{
    KASSERT(mutex_owned(&pool->tp_lock));
    KASSERT(0 < pool->tp_refcnt);
    if (--pool->tp_refcnt == 0)
        cv_broadcast(&pool->tp_dispatcher.tpt_cv);
}

/* At least one: without any, the thread would wait for ever. */
static int idle_ticks()
{
    // Small values are multiplied first for precision, big ones divided first to keep the product
    // small. With hz at 100, 30000 ms give 3000 ticks, 1 ms gives 0 and is raised to 1, and 200500
    // ms give 20000, without the half second.
    const int ms = threadpool_idle_time_ms;
    return max(ms < 0x20000 ? ms * hz / 1000 : ms / 1000 * hz, 1);
}

/* False: the pool dies, or there was nothing to do for long. */
static bool wait_for_job(threadpool *pool, threadpool_thread *thread) LETS_GO(pool->tp_lock)
{
    // A job that was given is run even if the pool is dying or the time ran out just as it came.
    // So `tpt_job` is looked at again after a timeout: leaving then would lose the job.
    while (!thread->tpt_job) {
        if (pool->tp_flags & THREADPOOL_DYING)
            return false;
        if (cv_timedwait(&thread->tpt_cv, &pool->tp_lock, idle_ticks()) != 0 && !thread->tpt_job)
            return false;
    }
    return true;
}

static void run_job(threadpool_thread *thread, threadpool_job *job)
{
    lwp_lock(curlwp);
    thread->tpt_lwp_savedname = std::exchange(curlwp->l_name, job->job_name);
    lwp_unlock(curlwp);
    job->job_func(job); /* which may free the job */
    KASSERTMSG(curlwp->l_name == thread->tpt_lwp_savedname,
               "someone forgot to call threadpool_job_done()!");
}

static void threadpool_thread_main(void *argument)
{
    auto *thread = static_cast<threadpool_thread *>(argument);
    threadpool *pool = thread->tpt_pool;

    check_cpu(pool);
    mutex_spin_enter(&pool->tp_lock);
    while (!thread->tpt_lwp)
        cv_wait(&thread->tpt_cv, &pool->tp_lock);
    KASSERT(thread->tpt_lwp == curlwp);

    while (wait_for_job(pool, thread)) {
        threadpool_job *job = thread->tpt_job;
        mutex_spin_exit(&pool->tp_lock);
        run_job(thread, job);
        mutex_spin_enter(&pool->tp_lock);
        KASSERT(thread->tpt_job == job);
        thread->tpt_job = nullptr;
        pool->tp_idle_threads.push_back(thread);
    }
    // Without a job the thread is still on the idle list. It has to leave both list and count
    // before it lets go of the lock: from then on the pool may be freed, so only `thread` is used
    // below.
    pool->tp_idle_threads.remove(thread);
    threadpool_rele(pool);
    mutex_spin_exit(&pool->tp_lock);

    KASSERT(!cv_has_waiters(&thread->tpt_cv));
    cv_destroy(&thread->tpt_cv);
    pool_cache_put(threadpool_thread_pc, thread);
    kthread_exit(0);
}

/* Without memory, it sleeps for a second. */
static void add_thread(threadpool *pool) LETS_GO(pool->tp_lock)
{
    pool->tp_refcnt++;
    KASSERT(pool->tp_refcnt != 0);
    mutex_spin_exit(&pool->tp_lock);

    threadpool_thread *thread = pool_cache_get(threadpool_thread_pc, PR_WAITOK);
    lwp *created = nullptr;
    thread->tpt_lwp = nullptr;
    thread->tpt_pool = pool;
    thread->tpt_job = nullptr;
    cv_init(&thread->tpt_cv, "pooljob");
    const int error = create_thread(pool, thread, threadpool_thread_main, "poolthread", &created);

    mutex_spin_enter(&pool->tp_lock);
    if (error) {
        cv_destroy(&thread->tpt_cv);
        mutex_spin_exit(&pool->tp_lock);
        pool_cache_put(threadpool_thread_pc, thread);
        mutex_spin_enter(&pool->tp_lock);
        threadpool_rele(pool);
        // The job is still queued, so the dispatcher tries again afterwards, or uses a worker that
        // has become idle meanwhile.
        kpause("thrdplcr", false, hz, &pool->tp_lock);
        return;
    }
    // A job may be given to the thread from here on, even before it has run: it waits for
    // `tpt_lwp` first and then finds the job.
    pool->tp_idle_threads.push_back(thread);
    thread->tpt_lwp = created;
    cv_broadcast(&thread->tpt_cv);
}

/*
 * The job's lock comes first, so the job may be cancelled
 * or the idle thread get another one meanwhile.
 */
static void hand_over(threadpool *pool, threadpool_job *job) LETS_GO(pool->tp_lock) UNCHECKED_LOCKS
{
    // The pool's lock must go before the job's can be taken. The reference keeps
    // threadpool_job_destroy() from finishing in between.
    threadpool_job_hold(job);
    mutex_spin_exit(&pool->tp_lock);
    mutex_enter(job->job_lock);
    if (job->job_thread == &pool->tp_dispatcher) {
        mutex_spin_guard guard(pool->tp_lock);
        if (!pool->tp_idle_threads.empty()) {
            pool->tp_jobs.remove(job);
            give_to_idle_thread(pool, job);
        }
    }
    kmutex *lock = job->job_lock;
    threadpool_job_rele(job);
    mutex_exit(lock);
    mutex_spin_enter(&pool->tp_lock);
}

static void threadpool_dispatcher_thread(void *argument)
{
    auto *dispatcher = static_cast<threadpool_thread *>(argument);
    threadpool *pool = dispatcher->tpt_pool;

    check_cpu(pool);
    mutex_spin_enter(&pool->tp_lock);
    while (!dispatcher->tpt_lwp)
        cv_wait(&dispatcher->tpt_cv, &pool->tp_lock);

    // Adding a thread, handing over and waiting all release the lock, so each round looks at the
    // lists anew.
    for (;;) {
        if (pool->tp_jobs.empty()) {
            if (pool->tp_flags & THREADPOOL_DYING)
                break;
            cv_wait(&dispatcher->tpt_cv, &pool->tp_lock);
        } else if (pool->tp_idle_threads.empty()) {
            add_thread(pool);
        } else {
            hand_over(pool, pool->tp_jobs.first());
        }
    }
    threadpool_rele(pool);
    mutex_spin_exit(&pool->tp_lock);
    kthread_exit(0);
}

int threadpool_create(threadpool *pool, cpu_info *ci, int priority) HAS_IT_ALONE
{
    threadpool_thread *dispatcher = &pool->tp_dispatcher;
    lwp *created = nullptr;

    KASSERT(threadpool_pri_is_valid(priority));
    mutex_init(&pool->tp_lock, MUTEX_DEFAULT, IPL_VM);
    pool->tp_jobs.init();
    pool->tp_idle_threads.init();
    pool->tp_refcnt = 1;
    pool->tp_flags = 0;
    pool->tp_cpu = ci;
    pool->tp_pri = priority;
    dispatcher->tpt_lwp = nullptr;
    dispatcher->tpt_pool = pool;
    dispatcher->tpt_job = nullptr;
    cv_init(&dispatcher->tpt_cv, "pooldisp");

    if (int error =
            create_thread(pool, dispatcher, threadpool_dispatcher_thread, "pooldisp", &created)) {
        cv_destroy(&dispatcher->tpt_cv);
        mutex_destroy(&pool->tp_lock);
        return error;
    }
    mutex_spin_guard guard(pool->tp_lock);
    dispatcher->tpt_lwp = created;
    cv_broadcast(&dispatcher->tpt_cv);
    return 0;
}

// Sleeps until the dispatcher and all workers have left; then the caller may free the pool. Busy
// workers need no wakeup, as they see THREADPOOL_DYING before they wait again. The last
// threadpool_rele() reports on the dispatcher's condition variable.
void threadpool_destroy(threadpool *pool)
{
    threadpool_thread *dispatcher = &pool->tp_dispatcher;
    {
        mutex_spin_guard guard(pool->tp_lock);
        KASSERT_TEXT(pool->tp_jobs.empty(), "TAILQ_EMPTY(&pool->tp_jobs)");
        pool->tp_flags |= THREADPOOL_DYING;
        cv_broadcast(&dispatcher->tpt_cv);
        for (threadpool_thread &thread : pool->tp_idle_threads)
            cv_broadcast(&thread.tpt_cv);
        while (pool->tp_refcnt > 0)
            cv_wait(&dispatcher->tpt_cv, &pool->tp_lock);
    }
    cv_destroy(&dispatcher->tpt_cv);
    mutex_destroy(&pool->tp_lock);
}
