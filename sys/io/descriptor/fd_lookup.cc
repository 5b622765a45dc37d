/* Using a descriptor, and closing it while others may use it. */
#include "abi/errno.h"
#include "io/descriptor/fd_impl.h"
#include "io/ipc/mqueue.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "machine/atomic.h"
#include "vfs/vnode/vnode.h"

file *fd_getfile(unsigned fd)
{
    const fdtab *dt = curlwp->l_fd->fd_dt;
    fdfile *ff = fd < dt->dt_nfiles ? dt->dt_ff[fd] : nullptr;
    if (!ff)
        return nullptr;
    const interrupts_off closed;
    file *fp = ff->ff_file;
    if (fp)
        ff->ff_refcnt = ff->ff_refcnt + 1;
    return fp;
}

void fd_putfile(unsigned fd)
{
    fdfile *ff = curlwp->l_fd->fd_dt->dt_ff[fd];
    /* Negative with FR_CLOSING. */
    const int users = atomic_change(
        &ff->ff_refcnt, [](unsigned users) { return int(users) > 0 ? users - 1 : users; });
    if (users <= 0)
        fd_close(fd); /* wakes who closes it */
}

void fd_putvnode(unsigned fd)
{
    fd_putfile(fd);
}

void fd_putsock(unsigned fd)
{
    fd_putfile(fd);
}

int fd_getvnode(unsigned fd, file **result)
{
    fd_guard fp(fd);
    if (!fp)
        return EBADF;
    if (fp->f_type != DTYPE_VNODE)
        return EINVAL;
    if (vn_is_revoked(static_cast<vnode *>(fp->f_data)))
        return EBADF;
    *result = fp.keep();
    return 0;
}

int fd_getsock1(unsigned fd, struct socket **so, file **fp)
{
    fd_guard found(fd);
    if (!found)
        return EBADF;
    if (found->f_type != DTYPE_SOCKET)
        return ENOTSOCK;
    *so = static_cast<struct socket *>(found->f_data);
    *fp = found.keep();
    return 0;
}

int fd_getsock(unsigned fd, struct socket **so)
{
    file *fp;
    return fd_getsock1(fd, so, &fp);
}

file *fd_getfile2(proc *p, unsigned fd)
{
    filedesc *fdp = p->p_fd;
    mutex_guard guard(fdp->fd_lock);

    const fdtab *dt = fdp->fd_dt;
    if (fd >= dt->dt_nfiles || !dt->dt_ff[fd])
        return nullptr;
    file *fp = dt->dt_ff[fd]->ff_file;
    if (fp) {
        mutex_guard file_guard(fp->f_lock);
        fp->f_count++;
    }
    return fp;
}

/* Whether its reads and writes may sleep for as long as others like, and no close ends that. */
bool long_use::waits_for_others(const file *fp)
{
    if (fp->f_type != DTYPE_VNODE)
        return fp->f_ops->fo_restart == fnullop_restart; /* /dev/tty is one */
    const vtype type = static_cast<const vnode *>(fp->f_data)->v_type;
    return type == VCHR || type == VFIFO;
}

void long_use::hold(fd_guard *descriptor)
{
    file_ = *descriptor;
    {
        mutex_guard guard(file_->f_lock);
        file_->f_count++;
    }
    descriptor->put();
}

bool fd_waits_for_users()
{
    return curlwp->l_fd->fd_closing > 0;
}

/*
 * A user that has looked the descriptor up but does not sleep in the file yet misses a restart, so
 * they are told again until they are gone.
 */
static void wait_for_users(filedesc *fdp, fdfile *ff, unsigned fd, file *fp) LETS_GO(fdp->fd_lock)
{
    constexpr int PATIENCE = 2; /* ticks */

    atomic_or_uint(&ff->ff_refcnt, FR_CLOSING);
    fdp->fd_closing++;
    mutex_exit(&fdp->fd_lock);
    if (ff->ff_knlist)
        knote_fdclose(fd);

    for (;;) {
        fp->f_ops->fo_restart(fp);
        mutex_enter(&fdp->fd_lock);
        if (ff->ff_refcnt & FR_MASK)
            cv_timedwait(&ff->ff_closing, &fdp->fd_lock, PATIENCE);
        if ((ff->ff_refcnt & FR_MASK) == 0)
            break;
        mutex_exit(&fdp->fd_lock);
    }
    fdp->fd_closing--;
    atomic_and_uint(&ff->ff_refcnt, ~FR_CLOSING);
}

/*
 * A process's locks on a file go with the first of its descriptors that is closed, and so does its
 * registration at a message queue.
 */
static void drop_claims(proc *p, file *fp)
{
    if (fp->f_type == DTYPE_MQUEUE)
        return mqueue_process_closes(p, fp);
    flock whole = {.l_type = F_UNLCK, .l_whence = SEEK_SET};
    VOP_ADVLOCK(static_cast<vnode *>(fp->f_data), p, F_UNLCK, &whole, F_POSIX);
}

int fd_close(unsigned fd)
{
    proc *p = curproc();
    filedesc *fdp = curlwp->l_fd;

    mutex_enter(&fdp->fd_lock);
    fdfile *ff = fdp->fd_dt->dt_ff[fd];
    KASSERT((ff->ff_refcnt & FR_MASK) > 0);
    file *fp = ff->ff_file;

    if (!fp) {
        atomic_dec_uint(&ff->ff_refcnt);
        cv_broadcast(&ff->ff_closing);
        mutex_exit(&fdp->fd_lock);
        return EBADF;
    }

    KASSERT((ff->ff_refcnt & FR_CLOSING) == 0);
    ff->ff_file = nullptr;
    ff->ff_exclose = false;
    if (atomic_dec_uint_nv(&ff->ff_refcnt) != 0)
        wait_for_users(fdp, ff, fd, fp);
    else
        KASSERT(!ff->ff_knlist);

    if (fd_may_be_claimed(p, fp)) {
        mutex_exit(&fdp->fd_lock);
        drop_claims(p, fp);
        mutex_enter(&fdp->fd_lock);
    }
    fd_unused(fdp, fd);
    mutex_exit(&fdp->fd_lock);
    return closef(fp);
}
