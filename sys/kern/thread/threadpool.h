/*
 * Thread pools: jobs that run in threads which come when they are needed and go when they are idle.
 *
 * A pool is known by the priority of its threads, and all who ask for the same share it. Either its
 * threads run anywhere, or there is a pool for each CPU. Each pool has a dispatcher, which takes
 * the jobs that found no idle thread and makes a thread for them.
 *
 * A job is a record of the caller's with a mutex that guards it, `job_lock`. It is idle, waits for
 * a thread, or runs; `job_thread` tells. Its function must end with threadpool_job_done(), and
 * from then on the job may be scheduled again, or destroyed.
 *
 * Locks: a job's lock, then its pool's.
 */
#pragma once

#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"
#include "machine/atomic.h"

struct cpu_info;
struct threadpool_percpu;
struct threadpool_thread;

struct threadpool_job {
    kmutex *job_lock;              /* null: the job was destroyed */
    threadpool_thread *job_thread; /* null: idle; the dispatcher: it waits; else who runs it */
    tailq_link<threadpool_job> job_entry;
    volatile unsigned job_refcnt; /* the scheduler's, and the dispatcher's while it looks at it */
    kcondvar job_cv;              /* the job is done, or nobody refers to it */
    void (*job_func)(threadpool_job *);
    char job_name[16]; /* and that of its thread, while it runs */
};

struct threadpool_thread {
    lwp *tpt_lwp; /* null: whoever makes the thread is not through */
    char *tpt_lwp_savedname;
    struct threadpool *tpt_pool;
    threadpool_job *tpt_job; /* null: idle */
    kcondvar tpt_cv;
    tailq_link<threadpool_thread> tpt_entry;
};

struct threadpool {
    kmutex tp_lock;
    threadpool_thread tp_dispatcher;
    tailq<threadpool_job, &threadpool_job::job_entry> tp_jobs GUARDED_BY(tp_lock);
    tailq<threadpool_thread, &threadpool_thread::tpt_entry> tp_idle_threads GUARDED_BY(tp_lock);
    std::uint64_t tp_refcnt GUARDED_BY(tp_lock); /* its threads */
    int tp_flags GUARDED_BY(tp_lock);
    cpu_info *tp_cpu; /* null: any */
    int tp_pri;
};

enum : int {
    THREADPOOL_DYING = 1,
};

extern "C" {
void threadpools_init();

/* Priorities are PRI_NONE or from 0 on. They sleep. EINVAL, ENOMEM. */
int threadpool_get(threadpool **, int priority);
void threadpool_put(threadpool *, int priority); /* the last user's jobs are done */
int threadpool_percpu_get(threadpool_percpu **, int priority);
void threadpool_percpu_put(threadpool_percpu *, int priority);
threadpool *threadpool_percpu_ref(threadpool_percpu *); /* this CPU's */
threadpool *threadpool_percpu_ref_remote(threadpool_percpu *, cpu_info *);

void threadpool_job_init(threadpool_job *, void (*function)(threadpool_job *), kmutex *,
                         const char *name, ...) __attribute__((format(printf, 4, 5)));
void threadpool_job_destroy(threadpool_job *);

void threadpool_job_done(threadpool_job *job) REQUIRES(job->job_lock);
/* Does nothing if the job is scheduled. */
void threadpool_schedule_job(threadpool *, threadpool_job *job) REQUIRES(job->job_lock);
/* False: it runs already. The second waits for its end. */
bool threadpool_cancel_job_async(threadpool *, threadpool_job *job) REQUIRES(job->job_lock);
void threadpool_cancel_job(threadpool *, threadpool_job *job) REQUIRES(job->job_lock);
}
