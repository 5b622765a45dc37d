/*
 * Asynchronous I/O: a process leaves requests, and a thread of its own carries them out in their
 * order, but for reads that have to wait for data. That thread never runs in user mode, but has the
 * process's memory, descriptors and identity. It comes with the first request, and ends with the
 * program.
 *
 * The program's record of a request says how far it is: JOB_WIP until everything is done, then
 * JOB_DONE. Its address names the request.
 *
 * `aio_mtx` guards what a process has. Nobody holds it while he carries out a request or copies
 * from or to the program.
 */
#pragma once

#include "abi/aio.h"
#include "io/descriptor/select.h"
#include "kern/base/annotations.h"
#include "kern/base/user_ptr.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"

struct file;
struct lwp;
struct proc;
struct uidinfo;
template <class T>
struct pool_of;

/* `aio_op`. */
enum : unsigned {
    AIO_READ = 0x1,
    AIO_WRITE = 0x2,
    AIO_SYNC = 0x4,
    AIO_DSYNC = 0x8,
};

/* Several requests that were left with one call. */
struct lio_req {
    unsigned refcnt; /* the requests, and the call while it lasts */
    bool failed;     /* one of them did */
    sigevent sig;    /* for when all are done */
};

struct aio_job {
    tailq_link<aio_job> list;
    unsigned aio_op;
    aiocb aiocbp; /* a copy of the program's record */
    user_ptr<aiocb> aiocb_uptr;
    file *fp; /* what the descriptor was when the request was left; null: not open for it */
    lio_req *lio;
    uidinfo *user; /* whose request it is */
};

struct aioproc {
    kmutex aio_mtx;
    selinfo aio_worker_sel;              /* the worker waits for requests, and for their files */
    kcondvar done_cv;                    /* one is done */
    aio_job *curjob GUARDED_BY(aio_mtx); /* is being carried out */
    tailq<aio_job, &aio_job::list> jobs_queue GUARDED_BY(aio_mtx);
    unsigned jobs_count GUARDED_BY(aio_mtx); /* in the queue */
    unsigned jobs_done GUARDED_BY(aio_mtx);  /* ever; tells whether one was done meanwhile */
    lwp *aio_worker;                         /* null: it has ended; under p_lock */
};

extern int aio_max;        /* requests in all queues */
extern int aio_listio_max; /* in one, and in a list */
extern volatile unsigned aio_jobs_count;
void aio_uncount(const aio_job *); /* it has left its queue */
extern pool_of<aio_job> aio_jobs_pool;
extern pool_of<lio_req> aio_lio_pool;

void aio_worker(void *);
void aio_sendsig(proc *, const sigevent *);
bool aio_is_valid(const sigevent &);

/* The program sees the result only when all of the record is there. EFAULT. */
int aio_tell(user_ptr<aiocb>, aiocb, int error, int retval);

/* True: the request was the last one of its list. */
bool aio_leave_list(aioproc *aio, const aio_job *) REQUIRES(aio->aio_mtx);
/* It is done, and in no queue any more. Raises the signals that it and its list asked for. */
void aio_job_ends(proc *, aio_job *, bool list_ends);

int aio_procinit(lwp *); /* what the process needs for its first request. EAGAIN */

extern "C" {
/* The operation 0: what the record of a list's request says. */
int aio_enqueue_job(unsigned op, user_ptr<aiocb>, lio_req *);
/* Wait until one of the requests is done. EAGAIN: the time, if there is a limit, is over. */
int aio_suspend1(lwp *, const user_ptr<aiocb> *, int count, const timespec *limit);
/* The same with a program's list. EAGAIN: it is empty, or too long. */
int aio_suspend_list(lwp *, user_ptr<const user_ptr<aiocb>>, int count, const timespec *limit);

void aio_exit(proc *, void *);
void aio_print_jobs(void (*print)(const char *, ...)); /* for the debugger */
}

/* A thread ends. The last one of the program's own takes the worker along, and so the process. */
void aio_lwp_exit(lwp *);

extern const struct modinfo aio_modinfo;
