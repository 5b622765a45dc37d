#include "nfs/node/writers.h"
#include "kern/alloc/kmem.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include <utility>

/* Numbers are used again, but not by processes that have started at the same time. */
static bool is_writer(const nfs_writer &writer, const proc *p)
{
    const timeval start = p->p_stats->p_start;

    return writer.nw_process == p->p_pid && writer.nw_start.tv_sec == start.tv_sec &&
           writer.nw_start.tv_usec == start.tv_usec;
}

static nfs_writer *find_writer(const nfsnode *np)
{
    for (nfs_writer &writer : np->n_writers)
        if (is_writer(writer, curproc()))
            return &writer;
    return nullptr;
}

void nfs_begin_writing(nfsnode *np)
{
    nfs_writer *writer = find_writer(np);

    if (!writer) {
        writer = kmem_new<nfs_writer>();
        writer->nw_process = curproc()->p_pid;
        writer->nw_start = curproc()->p_stats->p_start;
        mutex_guard guard(*NFSTOV(np)->v_interlock);
        np->n_writers.push_front(writer);
    }
    writer->nw_opens++;
}

/* Who opened the file has passed it on, or was killed. If all of them live, it may be any. */
static nfs_writer *find_former_writer(const nfsnode *np)
{
    mutex_guard guard(proc_lock);

    for (nfs_writer &writer : np->n_writers) {
        const proc *p = proc_find(writer.nw_process);
        if (!p || !is_writer(writer, p))
            return &writer;
    }
    return np->n_writers.first();
}

int nfs_end_writing(nfsnode *np)
{
    /* When the system closes the file for somebody who was killed, nobody hears the result. */
    const int error = curproc() == &proc0 ? 0 : nfs_take_write_error(np);
    nfs_writer *writer = find_writer(np);

    if (!writer)
        writer = find_former_writer(np);
    if (writer && --writer->nw_opens == 0) {
        {
            mutex_guard guard(*NFSTOV(np)->v_interlock);
            np->n_writers.remove(writer);
            if (writer->nw_error)
                np->n_flag |= NWRITEERR; /* a process that lives has still to hear of it */
        }
        kmem_delete(writer);
    }
    /* Who opens it later has lost nothing. */
    if (np->n_writers.empty())
        np->n_flag &= ~NWRITEERR;
    return error;
}

void nfs_note_write_error(nfsnode *np, int error)
{
    mutex_guard guard(*NFSTOV(np)->v_interlock);

    for (nfs_writer &writer : np->n_writers)
        writer.nw_error = error;
    np->n_error = error;
    np->n_flag |= NWRITEERR;
}

int nfs_take_write_error(nfsnode *np)
{
    mutex_guard guard(*NFSTOV(np)->v_interlock);

    if (nfs_writer *writer = find_writer(np))
        return std::exchange(writer->nw_error, 0);
    if (!(np->n_flag & NWRITEERR))
        return 0;
    np->n_flag &= ~NWRITEERR;
    return np->n_error;
}

void nfs_forget_writers(nfsnode *np)
{
    while (nfs_writer *writer = np->n_writers.first()) {
        np->n_writers.remove(writer);
        kmem_delete(writer);
    }
}
