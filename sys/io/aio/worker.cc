/* The thread that carries out a process's requests. */
#include "abi/errno.h"
#include "abi/termios.h"
#include "abi/ttycom.h"
#include "io/aio/aio.h"
#include "io/descriptor/file.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/alloc/pool.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/signal/signal.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "machine/copy.h"
#include "uvm/uio.h"
#include "vfs/file/vnops.h"
#include "vfs/vnode/vnode_ops.h"
#include <utility>

/* What other threads do for every call, on its way in and out. */
static void aio_see_to_process(lwp *l)
{
    if (l->l_prflag & LPR_CRMOD)
        lwp_update_creds(l);
    lwp_userret(l); /* the thread ends here with its process, or stops */
    preempt_point();
}

static int aio_transfer_some(const aio_job *job, std::size_t *moved)
{
    const aiocb &request = job->aiocbp;
    file *fp = job->fp;
    const bool reads = job->aio_op == AIO_READ;
    off_t offset = request.aio_offset;
    buffer_uio uio(reads ? UIO_READ : UIO_WRITE, user_ptr<void>(request.aio_buf).pointer(),
                   request.aio_nbytes, offset);
    const auto operation = reads ? fp->f_ops->fo_read : fp->f_ops->fo_write;

    uio.uio_vmspace = curproc()->p_vmspace;
    const int error = operation(fp, &offset, &uio, fp->f_cred, 0);
    *moved = request.aio_nbytes - uio.uio_resid;
    return error;
}

/*
 * All signals are blocked, so what interrupts a sleep is not for the request: the process stops or
 * ends, or a descriptor of the file is closed, and all who sleep in the file are sent off.
 */
static int aio_transfer(const aio_job *job, std::size_t *moved)
{
    for (;;) {
        const int error = aio_transfer_some(job, moved);
        const bool interrupted = error == EINTR || error == ERESTART;
        if (*moved > 0 && (interrupted || error == EWOULDBLOCK))
            return 0; /* what was moved is not lost */
        if (!interrupted)
            return error;
        aio_see_to_process(curlwp);
    }
}

static int aio_synchronise(const aio_job *job)
{
    if (job->fp->f_type != DTYPE_VNODE)
        return EINVAL;
    const int what = job->aio_op == AIO_DSYNC ? int{FSYNC_DATAONLY} : 0;

    return vn_fsync_file(job->fp, what | FSYNC_WAIT | FSYNC_CACHE);
}

/* Returns the request's error. */
static int aio_process(aio_job *job)
{
    std::size_t moved = 0;
    int error;

    KASSERT_TEXT(job->aio_op != 0, "a_job->aio_op != 0");
    if (!job->fp) {
        error = EBADF;
    } else if (job->aio_op & (AIO_SYNC | AIO_DSYNC)) {
        error = aio_synchronise(job);
    } else {
        error = aio_transfer(job, &moved);
        job->aiocbp.aio_nbytes = moved;
    }
    /* Whoever waits for the end of what it was written to finds it when the request is done. */
    if (file *fp = std::exchange(job->fp, nullptr))
        closef(fp);
    aio_tell(job->aiocb_uptr, job->aiocbp, error, error ? -1 : int(moved));
    return error;
}

/*
 * Some files never say that they are ready. A socket may have a time limit for each read, or refuse
 * it because nobody is connected.
 */
static bool tells_when_ready(const file *fp)
{
    if (fp->f_type != DTYPE_SOCKET)
        return fp->f_type == DTYPE_VNODE || fp->f_type == DTYPE_PIPE;
    const auto *so = static_cast<const socket *>(fp->f_data);
    return read_unlocked(so->so_rcv.sb_waitticks) == 0 &&
           (read_unlocked(so->so_state) & (SS_CONNECTED | SS_CONNECTING) ||
            !(so->so_proto->pr_flags & PR_NEEDCONN));
}

/* Without input, a read from a terminal may end at once, or after a time. */
static bool ends_without_input(file *fp)
{
    termios t;
    return fp->f_type == DTYPE_VNODE &&
           VOP_IOCTL(static_cast<vnode *>(fp->f_data), TIOCGETA, &t, fp->f_flag, fp->f_cred) == 0 &&
           !(t.c_lflag & ICANON) && t.c_cc[VMIN] == 0;
}

/* A read that waits, for ever perhaps, holds up no others but the next ones from its file. */
static bool has_to_wait(const aio_job &job)
{
    file *fp = job.fp;

    if (job.aio_op != AIO_READ || !fp || job.aiocbp.aio_nbytes == 0 || (fp->f_flag & FNONBLOCK) ||
        !tells_when_ready(fp))
        return false;
    return fp->f_ops->fo_poll(fp, POLLIN | POLLRDNORM | POLLERR | POLLHUP) == 0 &&
           !ends_without_input(fp);
}

static bool aio_take_next(void *process)
{
    auto *aio = static_cast<aioproc *>(process);
    const mutex_guard guard(aio->aio_mtx);

    selrecord(curlwp, &aio->aio_worker_sel);
    for (aio_job &ready : aio->jobs_queue) {
        if (has_to_wait(ready))
            continue;
        /* What has come since the look at an earlier read from the file is for that one. */
        aio_job *job = aio->jobs_queue.first();
        while (job != &ready && (job->fp != ready.fp || has_to_wait(*job)))
            job = aio->jobs_queue.next(job);
        aio->jobs_queue.remove(job);
        aio->jobs_count--;
        aio_uncount(job);
        aio->curjob = job;
        return true;
    }
    return false;
}

static void aio_finish(aioproc *aio, aio_job *job, int error)
{
    bool list_ends;
    {
        const mutex_guard guard(aio->aio_mtx);
        KASSERT_TEXT(aio->curjob == job, "aio->curjob == a_job");
        aio->curjob = nullptr;
        if (error && job->lio)
            job->lio->failed = true;
        list_ends = aio_leave_list(aio, job);
        aio->jobs_done++;
        cv_broadcast(&aio->done_cv);
    }
    aio_job_ends(curproc(), job, list_ends);
}

void aio_worker(void *)
{
    lwp *l = curlwp;
    aioproc *aio = l->l_proc->p_aio;

    for (;;) {
        aio_see_to_process(l);
        sel_wait_until("aiowork", aio_take_next, aio);
        /* Nobody else changes it. Null: something else is to be seen to. */
        if (aio_job *job = read_unlocked(aio->curjob))
            aio_finish(aio, job, aio_process(job));
    }
}

void aio_sendsig(proc *p, const sigevent *event)
{
    ksiginfo ksi = {};

    if (event->sigev_signo == 0 || event->sigev_notify == SIGEV_NONE)
        return;
    ksi.ksi_info._signo = event->sigev_signo;
    ksi.ksi_info._code = SI_ASYNCIO;
    ksi.ksi_info._reason._rt._value = event->sigev_value;
    const mutex_guard guard(proc_lock);
    kpsignal(p, &ksi, nullptr);
}

int aio_tell(user_ptr<aiocb> record, aiocb result, int error, int retval)
{
    const user_ptr<std::int32_t> last(record.address() + offsetof(aiocb, _errno));

    result._state = JOB_DONE;
    result._errno = EINPROGRESS;
    result._retval = retval;
    if (copyout(result, record))
        return EFAULT;
    return copyout(error, last);
}
