/*
 * Runs queued errands on pool threads, with one job for each mount and one lock for all the
 * queues. errand_queue() appends an errand and schedules the job. run_errands() empties the queue
 * and signals after each errand, which is what errands_await() sleeps on. errands_init() has to
 * come first, then errands_begin() for a mount, and then its errands.
 */
#include "vfs/mount/errand.h"
#include "kern/base/assert.h"
#include "kern/sched/priorities.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/mount.h"

static constinit kmutex errands_lock = {}; /* of all queues */
static constinit threadpool *errand_threads = nullptr;

static void run_errands(threadpool_job *job)
{
    mount *mp = record_of<mount, &mount::mnt_errands>(record_of<errands, &errands::job>(job));
    {
        mutex_guard guard(*job->job_lock);
        while (errand *next = mp->mnt_errands.due.pop_front()) {
            // The lock is shared by all mounts, so an errand that hangs with it held would stop
            // every queue.
            mutex_exit(job->job_lock);
            next->er_function(next);
            mutex_enter(job->job_lock);
            cv_broadcast(&job->job_cv);
        }
        threadpool_job_done(job);
    }
    // The job lies inside the mount, so the reference goes after the last use of both.
    vfs_rele(mp);
    fstrans_lwp_dtor(curlwp); /* or a mount that goes would stay as long as the idle thread */
}

void errand_queue(mount *mp, errand *e, void (*function)(errand *))
{
    threadpool_job *job = &mp->mnt_errands.job;

    e->er_function = function;
    mutex_guard guard(*job->job_lock);
    mp->mnt_errands.due.push_back(e);
    if (!job->job_thread)
        vfs_ref(mp);
    threadpool_schedule_job(errand_threads, job);
}

bool errands_are_due(const mount *mp)
{
    const threadpool_job *job = &mp->mnt_errands.job;
    mutex_guard guard(*job->job_lock);
    return job->job_thread;
}

void errands_await(mount *mp, int ticks)
{
    threadpool_job *job = &mp->mnt_errands.job;
    // Unsigned, so the difference survives a wrap of the counter: of 100 ticks, 70 are left after
    // 30.
    const unsigned start = getticks();
    mutex_guard guard(*job->job_lock);

    /* There may always be new ones. */
    for (int left = ticks; job->job_thread && left > 0; left = ticks - int(getticks() - start))
        if (cv_timedwait_sig(&job->job_cv, job->job_lock, left))
            return;
}

void errands_begin(mount *mp)
{
    threadpool_job_init(&mp->mnt_errands.job, run_errands, &errands_lock, "errands");
}

void errands_init()
{
    mutex_init(&errands_lock, MUTEX_DEFAULT, IPL_NONE);
    if (int error = threadpool_get(&errand_threads, PRI_KTHREAD))
        panic("errands_init %d", error);
}
