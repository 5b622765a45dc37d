#include "nfs/node/writers.h"
#include "kern/alloc/kmem.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include <utility>

static nfs_writer *find_writer(const nfsnode *np, pid_t process)
{
    for (nfs_writer &writer : np->n_writers)
        if (writer.nw_process == process)
            return &writer;
    return nullptr;
}

void nfs_begin_writing(nfsnode *np)
{
    const pid_t process = curproc()->p_pid;
    nfs_writer *writer = find_writer(np, process);

    if (!writer) {
        writer = kmem_new<nfs_writer>();
        writer->nw_process = process;
        mutex_guard guard(*NFSTOV(np)->v_interlock);
        np->n_writers.push_front(writer);
    }
    writer->nw_opens++;
}

int nfs_end_writing(nfsnode *np)
{
    const int error = nfs_take_write_error(np);
    nfs_writer *writer = find_writer(np, curproc()->p_pid);

    /* Who opened it has passed it on. */
    if (!writer)
        writer = np->n_writers.first();
    if (writer && --writer->nw_opens == 0) {
        {
            mutex_guard guard(*NFSTOV(np)->v_interlock);
            np->n_writers.remove(writer);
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

    if (nfs_writer *writer = find_writer(np, curproc()->p_pid))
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
