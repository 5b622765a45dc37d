/* The calls by which a program asks about its requests, waits for them and takes them back. */
#include "abi/errno.h"
#include "abi/fcntl.h"
#include "io/aio/aio.h"
#include "io/aio/syscalls.h"
#include "io/descriptor/call_buffer.h"
#include "io/descriptor/filedesc.h"
#include "kern/alloc/pool.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/timer/timeout.h"
#include "machine/copy.h"

int sys_aio_read(lwp *, const aiocb_args *uap, register_t *)
{
    // Without a list the request stands alone, and only its own event is signalled at the end.
    return aio_enqueue_job(AIO_READ, uap->aiocbp, nullptr);
}

int sys_aio_write(lwp *, const aiocb_args *uap, register_t *)
{
    return aio_enqueue_job(AIO_WRITE, uap->aiocbp, nullptr);
}

int sys_aio_fsync(lwp *, const sys_aio_fsync_args *uap, register_t *)
{
    if (uap->op != O_DSYNC && uap->op != O_SYNC)
        return EINVAL;
    return aio_enqueue_job(uap->op == O_DSYNC ? AIO_DSYNC : AIO_SYNC, uap->aiocbp, nullptr);
}

// aio_tell writes the whole record with JOB_DONE and EINPROGRESS first, and the real error last. A
// record seen between the two copies therefore does not count as done.
static bool is_done(const aiocb &record)
{
    return record._state == JOB_DONE && record._errno != EINPROGRESS;
}

int sys_aio_error(lwp *l, const aiocb_args *uap, register_t *result)
{
    aiocb record;

    if (!l->l_proc->p_aio)
        return EINVAL;
    if (int error = copyin(uap->aiocbp, &record))
        return error;
    // This is the state that sys_aio_return leaves behind, so a request whose result was fetched
    // can no longer be asked about.
    if (record._state == JOB_NONE)
        return EINVAL;
    *result = record._errno;
    return 0;
}

int sys_aio_return(lwp *l, const aiocb_args *uap, register_t *result)
{
    aiocb record;

    if (!l->l_proc->p_aio)
        return EINVAL;
    if (int error = copyin(uap->aiocbp, &record))
        return error;
    if (!is_done(record))
        return EINVAL;
    *result = record._retval;
    // The result is given out once: with JOB_NONE in the record, a second call fails in is_done
    // and gets EINVAL.
    record._errno = 0;
    record._retval = -1;
    record._state = JOB_NONE;
    return copyout(record, uap->aiocbp);
}

using job_list = tailq<aio_job, &aio_job::list>;

/* Take the requests for the file, or the one with that record, out of the queue. */
static int aio_take_back(aioproc *aio, int fd, const file *fp, user_ptr<aiocb> record,
                         job_list *taken, int *result)
{
    const mutex_guard guard(aio->aio_mtx);
    auto is_meant = [&](const aio_job &job) {
        return record ? job.aiocb_uptr.address() == record.address()
                      : job.aiocbp.aio_fildes == fd && job.fp == fp;
    };

    for (aio_job &job : aio->jobs_queue) {
        if (!is_meant(job))
            continue;
        // Only a request found by its record can get here, since the search without one has
        // compared the descriptor already.
        if (job.aiocbp.aio_fildes != fd)
            return EBADF;
        aio->jobs_queue.remove(&job);
        aio->jobs_count--;
        aio_uncount(&job);
        // The requests are only collected here. Ending one takes aio_mtx again in
        // aio_end_cancelled, which cannot be done while this guard holds it.
        taken->push_back(&job);
        *result = AIO_CANCELED;
    }
    /* Its file may be closed already, while the program does not know of the end. */
    const aio_job *current = aio->curjob;
    // The request being carried out is left alone, and it outweighs those taken out: with two
    // removed from the queue and one under way, the answer is AIO_NOTCANCELED.
    if (current && (record ? is_meant(*current) : current->aiocbp.aio_fildes == fd))
        *result = AIO_NOTCANCELED;
    return 0;
}

// Ends a request that never reached the worker, in the worker's order: the record is written
// first, then the request is counted as done and the sleepers are woken, so that they find the
// finished record when they look.
static int aio_end_cancelled(proc *p, aio_job *job)
{
    aioproc *aio = p->p_aio;
    const int error = aio_tell(job->aiocb_uptr, job->aiocbp, ECANCELED, -1);
    bool list_ends;
    {
        const mutex_guard guard(aio->aio_mtx);
        // This is set under the same mutex as the reference is dropped, so wait_for_list cannot
        // see the last request gone and miss the failure.
        if (job->lio)
            job->lio->failed = true;
        list_ends = aio_leave_list(aio, job);
        aio->jobs_done++;
        cv_broadcast(&aio->done_cv);
    }
    aio_job_ends(p, job, list_ends);
    return error;
}

int sys_aio_cancel(lwp *l, const sys_aio_cancel_args *uap, register_t *result)
{
    const fd_guard fp(uap->fildes);
    proc *p = l->l_proc;
    job_list taken;
    // This answer stays if neither the queue nor the current request has a match.
    int found = AIO_ALLDONE;

    if (!fp)
        return EBADF;
    if (!p->p_aio) {
        *result = AIO_NOTCANCELED;
        return 0;
    }
    int error = aio_take_back(p->p_aio, uap->fildes, fp, uap->aiocbp, &taken, &found);
    // All that were taken are ended even if one fails, since nothing else refers to them any more.
    // The last failure is the one returned.
    while (aio_job *job = taken.pop_front())
        if (int failure = aio_end_cancelled(p, job))
            error = failure;
    *result = found;
    return error;
}

/* A list of records, as the program gave it. */
using record_list = call_buffer<user_ptr<aiocb>, 8>;

/* Is one of them done? Or the error of a record that is not there. */
static int look_for_done(const user_ptr<aiocb> *records, int count, bool *found)
{
    aiocb record;

    *found = false;
    for (int i = 0; i < count && !*found; i++) {
        if (!records[i])
            continue;
        if (int error = copyin(records[i], &record))
            return error;
        *found = is_done(record);
    }
    return 0;
}

/* Until another request is done than had been before. */
static int wait_for_next(aioproc *aio, unsigned done_before, timespec *limit, timespec *start)
{
    const mutex_guard guard(aio->aio_mtx);

    // The count is of all the process's requests, so the one that ended may be a stranger to the
    // caller's list. The caller has to look at its records again.
    while (aio->jobs_done == done_before) {
        const int ticks = limit ? gettimeleft(limit, start) : 0;
        // To the sleep below, 0 ticks mean no limit, so a time that has run out must be caught
        // before it.
        if (limit && ticks == 0)
            return EAGAIN;
        if (int error =
                stop_here(cv_timedwait_sig(&aio->done_cv, &aio->aio_mtx, ticks), &aio->aio_mtx))
            return error;
    }
    return 0;
}

int aio_suspend1(lwp *l, const user_ptr<aiocb> *records, int count, const timespec *timeout)
{
    aioproc *aio = l->l_proc->p_aio;
    timespec limit, start;
    bool found;

    if (!aio)
        return EAGAIN;
    if (timeout) {
        limit = *timeout;
        if (int error = itimespecfix(&limit))
            return error == ETIMEDOUT ? EAGAIN : error;
        getnanouptime(&start);
    }
    for (;;) {
        mutex_enter(&aio->aio_mtx);
        // The count is read before the records are looked at. If it is 4 here and a request ends
        // during the look, it becomes 5 and wait_for_next returns at once instead of sleeping
        // through the wakeup.
        const unsigned done_before = aio->jobs_done;
        mutex_exit(&aio->aio_mtx);
        if (int error = look_for_done(records, count, &found))
            return error;
        if (found)
            return 0;
        /* A call that begins anew would do so with the whole time, after each signal. */
        if (int error = wait_for_next(aio, done_before, timeout ? &limit : nullptr, &start))
            return error == ERESTART && timeout ? EINTR : error;
    }
}

int aio_suspend_list(lwp *l, user_ptr<const user_ptr<aiocb>> from, int count, const timespec *limit)
{
    // The bound comes before the fetch, so the program cannot make the kernel copy a list of any
    // length it likes.
    if (count <= 0 || count > aio_listio_max)
        return EAGAIN;
    record_list list;
    const int error = list.fetch(from, count);
    return error ? error : aio_suspend1(l, list.first, count, limit);
}

int sys___aio_suspend50(lwp *l, const sys___aio_suspend50_args *uap, register_t *)
{
    timespec timeout;

    if (uap->timeout)
        if (int error = copyin(uap->timeout, &timeout))
            return error;
    return aio_suspend_list(l, uap->list, uap->nent, uap->timeout ? &timeout : nullptr);
}

/* What is to be signalled when all of the list is done. */
static int get_list_event(const sys_lio_listio_args *uap, sigevent *event)
{
    *event = {.sigev_notify = SIGEV_NONE};
    // The event stays SIGEV_NONE, so leave_list signals nothing: a caller that waits learns the
    // outcome from the return value.
    if (uap->mode == LIO_WAIT)
        return 0;
    if (uap->mode != LIO_NOWAIT)
        return EINVAL;
    if (!uap->sig)
        return 0;
    if (int error = copyin(uap->sig, event))
        return error;
    return aio_is_valid(*event) ? 0 : EINVAL;
}

/* All that were queued; the caller still has its own reference. EIO: not all of them worked. */
static int wait_for_list(aioproc *aio, const lio_req *lio)
{
    const mutex_guard guard(aio->aio_mtx);

    // Each queued request holds one reference and the caller one more. With three queued the count
    // begins at 4, and the wait is over when it is down to 1.
    while (lio->refcnt > 1)
        if (stop_here(cv_wait_sig(&aio->done_cv, &aio->aio_mtx), &aio->aio_mtx))
            return EINTR;
    return lio->failed ? EIO : 0;
}

// Gives up the caller's reference. If requests are still pending, the last of them signals and
// frees the list in aio_job_ends; otherwise it is done here, outside the mutex, as nobody else
// refers to the list by then.
static void leave_list(lwp *l, lio_req *lio)
{
    aioproc *aio = l->l_proc->p_aio;

    mutex_enter(&aio->aio_mtx);
    const bool list_ends = --lio->refcnt == 0;
    mutex_exit(&aio->aio_mtx);
    if (!list_ends)
        return;
    aio_sendsig(l->l_proc, &lio->sig);
    pool_put(&aio_lio_pool, lio);
}

int sys_lio_listio(lwp *l, const sys_lio_listio_args *uap, register_t *)
{
    sigevent event;
    int error = 0;

    if (uap->nent <= 0 || uap->nent > aio_listio_max)
        return EINVAL;
    if (int invalid = get_list_event(uap, &event))
        return invalid;
    record_list list;
    if (int failure = list.fetch(uap->list, uap->nent))
        return failure;
    // This only refuses early what is plainly too much. The places themselves are taken one by one
    // in aio_append, which may still refuse.
    if (aio_jobs_count + uap->nent > unsigned(aio_max))
        return EAGAIN;
    if (!l->l_proc->p_aio && aio_procinit(l))
        return EAGAIN;

    // The caller's own reference keeps the list from ending while requests are still being added,
    // even if the first ones are done at once.
    auto *lio = pool_get(&aio_lio_pool, PR_WAITOK);
    *lio = {.refcnt = 1, .failed = false, .sig = event};
    // Null entries are passed over, and a refused one does not stop those after it. Operation 0
    // has aio_enqueue_job take the operation from the record.
    for (int i = 0; i < uap->nent; i++)
        if (list.first[i] && aio_enqueue_job(0, list.first[i], lio))
            error = EIO;
    if (!error && uap->mode == LIO_WAIT)
        error = wait_for_list(l->l_proc->p_aio, lio);
    // This is needed after errors too: what was queued goes on and still uses the list.
    leave_list(l, lio);
    return error;
}
