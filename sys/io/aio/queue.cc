/* Requests on their way into a process's queue, and how they end. */
#include "abi/errno.h"
#include "io/aio/aio.h"
#include "io/descriptor/filedesc.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/auth/cred.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/life/exit.h"
#include "kern/process/proc.h"
#include "kern/signal/pending.h"
#include "kern/signal/sigset.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "machine/copy.h"
#include "uvm/glue.h"
#include <climits>

constinit int aio_max = 8192;
// Besides the length of one list, this limits how many requests a process may have queued, as
// aio_append checks.
constinit int aio_listio_max = 512;
// Counts the queued requests of all processes. One that a worker has taken up is no longer among
// them.
constinit volatile unsigned aio_jobs_count = 0;
constinit pool_of<aio_job> aio_jobs_pool = {};
constinit pool_of<lio_req> aio_lio_pool = {};

/* Nobody waits for the worker, and it takes no signals. */
static int aio_create_worker(lwp *l, aioproc *aio)
{
    void *uarea = uvm_uarea_alloc();
    sigset_t mask = {{~0u, ~0u, ~0u, ~0u}};

    if (!uarea)
        return EAGAIN;
    // The signals that cannot be blocked are taken out of the full mask again.
    sigminusset(&sigcantmask, &mask);
    const int error = lwp_create(l, l->l_proc,
                                 {.entry = {.function = aio_worker},
                                  .uarea = uarea,
                                  .flags = LWP_DETACHED,
                                  .sigmask = &mask},
                                 &aio->aio_worker);
    // A thread that was not created has not taken over its uarea, so it is given back here.
    if (error)
        uvm_uarea_free(uarea);
    return error;
}

static void aioproc_free(aioproc *aio)
{
    seldestroy(&aio->aio_worker_sel);
    cv_destroy(&aio->done_cv);
    mutex_destroy(&aio->aio_mtx);
    kmem_delete(aio);
}

int aio_procinit(lwp *l)
{
    proc *p = l->l_proc;
    // The lock makes the check and the creation one step, so two threads with their first requests
    // do not start two workers.
    const mutex_guard guard(p->p_auxlock);

    if (p->p_aio)
        return 0; /* another thread was faster */
    auto *aio = kmem_new<aioproc>();
    mutex_init(&aio->aio_mtx, MUTEX_DEFAULT, IPL_NONE);
    selinit(&aio->aio_worker_sel);
    cv_init(&aio->done_cv, "aiodone");
    if (aio_create_worker(l, aio)) {
        aioproc_free(aio);
        return EAGAIN;
    }
    // This has to be set before lwp_start, because the worker reads p_aio once, as it begins, and
    // keeps it.
    p->p_aio = aio;

    lwp *worker = aio->aio_worker;
    {
        const mutex_guard process_guard(*p->p_lock);
        worker->l_prflag |= LPR_WORKER;
    }
    lwp_lock(worker);
    if (worker->l_class == SCHED_OTHER) /* otherwise it is as urgent as its creator */
        worker->l_priority = PRI_USER_BEST;
    lwp_unlock(worker);
    lwp_start(worker, 0);
    return 0;
}

// Signal 0 is allowed: aio_sendsig then sends nothing.
bool aio_is_valid(const sigevent &event)
{
    return event.sigev_signo >= 0 && event.sigev_signo < NSIG && event.sigev_notify >= 0 &&
           event.sigev_notify <= SIGEV_HIGHEST;
}

/* What a list's entry asks for; 0: nothing. */
static int operation_of(const aiocb &request, unsigned *op)
{
    switch (request.aio_lio_opcode) {
    case LIO_NOP:
        // The operation stays 0, and aio_enqueue_job returns success without queueing anything or
        // touching the record.
        return 0;
    case LIO_WRITE:
        *op = AIO_WRITE;
        return 0;
    case LIO_READ:
        *op = AIO_READ;
        return 0;
    default:
        return EINVAL;
    }
}

static int check_request(const aiocb &request, unsigned *op)
{
    if (!aio_is_valid(request.aio_sigevent))
        return EINVAL;
    // Synchronising moves no data, so buffer, length and offset are not looked at.
    if (*op & (AIO_SYNC | AIO_DSYNC))
        return 0;
    // The number of bytes moved is returned as an int, so a longer transfer could not be reported.
    if (request.aio_buf == 0 || request.aio_nbytes > INT_MAX || request.aio_offset < 0)
        return EINVAL;
    return *op == 0 ? operation_of(request, op) : 0;
}

static bool is_queued(aioproc *aio, user_ptr<aiocb> record)
{
    const mutex_guard guard(aio->aio_mtx);

    for (const aio_job &job : aio->jobs_queue)
        if (job.aiocb_uptr.address() == record.address())
            return true;
    return false;
}

/* The descriptor's file, if it is open for that; it stays the request's when that is closed. */
static file *file_for(proc *p, int fd, unsigned op)
{
    file *fp = fd_getfile2(p, fd);

    if (!fp)
        return nullptr;
    // Everything but a read needs a file open for writing, and that includes synchronising.
    if ((fp->f_flag & (op == AIO_READ ? FREAD : FWRITE)) && fp->f_type != DTYPE_KQUEUE)
        return fp;
    closef(fp);
    return nullptr;
}

// Gives back the place that aio_append took. It belongs to the moment a request leaves the queue,
// whether for the worker, by cancelling or at exit, and must be done once for each.
void aio_uncount(const aio_job *job)
{
    uid_give_place(job->user, &uidinfo::ui_aiocnt, &aio_jobs_count);
}

/* False: there are too many. */
static bool aio_append(aioproc *aio, aio_job *job)
{
    const mutex_guard guard(aio->aio_mtx);

    if (aio->jobs_count >= unsigned(aio_listio_max))
        return false;
    // This one call takes a place both in the user's count and in the global one. The user is kept
    // in the request, so that the place goes back to the same one later.
    job->user = uid_take_place(kauth_cred_get(), &uidinfo::ui_aiocnt, &aio_jobs_count, aio_max);
    if (!job->user)
        return false;
    aio->jobs_queue.push_back(job);
    aio->jobs_count++;
    // The reference is added while the mutex still keeps the worker from taking the request;
    // otherwise the request could end before it was counted.
    if (job->lio)
        job->lio->refcnt++;
    selnotify(&aio->aio_worker_sel, 0, 0);
    return true;
}

static void aio_free_job(aio_job *job, bool list_ends)
{
    if (list_ends)
        pool_put(&aio_lio_pool, job->lio);
    // There is no file if the descriptor was unsuitable, or if the worker has closed it already.
    if (job->fp)
        closef(job->fp);
    pool_put(&aio_jobs_pool, job);
}

static int aio_submit(proc *p, unsigned op, const aiocb &request, user_ptr<aiocb> record,
                      lio_req *lio)
{
    auto *job = pool_get(&aio_jobs_pool, PR_WAITOK | PR_ZERO);

    *job = {.aio_op = op, .aiocbp = request, .aiocb_uptr = record, .lio = lio};
    // A missing file is not refused here. The request is queued all the same, and the worker
    // reports EBADF in its record.
    job->fp = file_for(p, request.aio_fildes, op);
    if (aio_append(p->p_aio, job))
        return 0;
    // The request was not appended and so holds no reference to the list, which remains the
    // caller's.
    aio_free_job(job, false);
    return EAGAIN;
}

int aio_enqueue_job(unsigned op, user_ptr<aiocb> record, lio_req *lio)
{
    proc *p = curproc();
    aiocb request;

    if (int error = copyin(record, &request))
        return error;
    int error = check_request(request, &op);
    if (!error) {
        if (op == 0)
            return 0;
        if (!p->p_aio && aio_procinit(curlwp))
            return EAGAIN;
        if (is_queued(p->p_aio, record))
            return EINVAL; /* whose record tells of the request that is there */
        request._state = JOB_WIP;
        request._errno = EINPROGRESS;
        request._retval = -1;
        // The record has to say "in progress" before the request is queued. The worker may be done
        // before aio_submit returns, and a later copy would overwrite its result.
        error = copyout(request, record);
        if (error)
            return error;
        error = aio_submit(p, op, request, record, lio);
    }
    /* A list's owner finds out here which ones were refused. */
    if (error)
        aio_tell(record, request, error, -1);
    return error;
}

// The caller holds aio_mtx. True goes to the one who dropped the last reference, and that one has
// to see to the list's end; without a list it is false.
bool aio_leave_list(aioproc *, const aio_job *job)
{
    return job->lio && --job->lio->refcnt == 0;
}

void aio_job_ends(proc *p, aio_job *job, bool list_ends)
{
    // Both events lie inside what aio_free_job gives back, so the signals have to come first.
    aio_sendsig(p, &job->aiocbp.aio_sigevent);
    if (list_ends)
        aio_sendsig(p, &job->lio->sig);
    aio_free_job(job, list_ends);
}

/* The process or its program has ended, and with it the worker. */
void aio_exit(proc *p, void *) HAS_IT_ALONE
{
    aioproc *aio = p->p_aio;

    if (!aio)
        return;
    const bool is_exec = (p->p_sflag & PS_WEXIT) == 0;
    // Unlike aio_job_ends, this sends no signals and writes no record, for the program that asked
    // is gone.
    auto drop = [aio, is_exec](aio_job *job) {
        mutex_enter(&aio->aio_mtx);
        const bool list_ends = aio_leave_list(aio, job);
        mutex_exit(&aio->aio_mtx);
        if (job->fp && is_exec)
            file_forbid_lingering(job->fp);
        aio_free_job(job, list_ends);
    };

    // The current request is not uncounted, as aio_take_next did that when it took it. Those still
    // in the queue are.
    if (aio->curjob)
        drop(aio->curjob); /* it waited for something */
    while (aio_job *job = aio->jobs_queue.pop_front()) {
        aio_uncount(job);
        drop(job);
    }
    /* Closing files may have taken long. Until here the module could not go. */
    p->p_aio = nullptr;
    aioproc_free(aio);
}

void aio_lwp_exit(lwp *l)
{
    proc *p = l->l_proc;
    aioproc *aio = p->p_aio;

    if (!aio)
        return;
    const mutex_guard guard(*p->p_lock);
    // A worker that leaves takes its pointer away, so nobody tells a dead thread to exit. When one
    // thread is left that is not a zombie, say 3 threads with 2 zombies, it is the worker, which
    // must not keep the process alive by itself.
    if (l == aio->aio_worker)
        aio->aio_worker = nullptr;
    else if (aio->aio_worker && p->p_nlwps - p->p_nzlwps == 1)
        tell_to_exit(aio->aio_worker);
}
