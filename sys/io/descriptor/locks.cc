/* Advisory locks: on parts of a file for a process, on the whole of it for an open file. */
#include "abi/errno.h"
#include "abi/fcntl.h"
#include "io/descriptor/fd_impl.h"
#include "io/descriptor/syscalls.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "machine/atomic.h"
#include "vfs/vnode/vnode_lock.h"

void fd_will_claim(proc *p)
{
    // Read without the lock, which spares taking it once the flag is set. Two threads that both
    // get past here set the same bit, which does no harm.
    if (p->p_flag & PK_ADVLOCK)
        return;
    const mutex_guard guard(*p->p_lock);
    p->p_flag |= PK_ADVLOCK;
}

static int set_lock(file *fp, flock *lock, int flags)
{
    auto vp = static_cast<vnode *>(fp->f_data);
    proc *p = curproc();

    if (lock->l_type == F_UNLCK)
        return VOP_ADVLOCK(vp, p, F_UNLCK, lock, F_POSIX);
    if (lock->l_type != F_RDLCK && lock->l_type != F_WRLCK)
        return EINVAL;
    if (!(fp->f_flag & (lock->l_type == F_RDLCK ? FREAD : FWRITE)))
        return EBADF;
    // Marked before the lock is asked for, so there is no moment at which the process has a new
    // lock but not the flag.
    fd_will_claim(p);
    return VOP_ADVLOCK(vp, p, F_SETLK, lock, flags);
}

/* Whoever closes the descriptor meanwhile expects that the process has no lock any more. */
static int set_lock_when_free(int fd, file *fp, flock *lock)
{
    if (int error = set_lock(fp, lock, F_POSIX | F_WAIT))
        return error;
    // After the wait, the lock is kept if the descriptor still leads to the same open file. If
    // not, the request itself is turned into an unlock of the same range.
    if (lock->l_type == F_UNLCK || fd_guard(fd) == fp)
        return 0;
    lock->l_type = F_UNLCK;
    set_lock(fp, lock, F_POSIX);
    return EBADF;
}

int do_fcntl_lock(int fd, unsigned command, flock *lock)
{
    file *fp;
    if (int error = fd_getvnode(fd, &fp))
        return error;
    fd_guard descriptor(fd, fp);
    const long_use use(&descriptor, command == F_SETLKW);
    auto vp = static_cast<vnode *>(fp->f_data);

    // Makes l_start count from the start of the file: with the offset at 100, -20 becomes 80.
    // l_whence is left as it was. The guard ends with this block, so the vnode lock is given up
    // before a wait for the advisory lock.
    if (lock->l_whence == SEEK_CUR) {
        const vnode_lock_guard guard(vp, LK_SHARED);
        if (__builtin_add_overflow(lock->l_start, fp->f_offset, &lock->l_start))
            return EOVERFLOW;
    }
    switch (command) {
    case F_GETLK:
        if (lock->l_type != F_RDLCK && lock->l_type != F_UNLCK && lock->l_type != F_WRLCK)
            return EINVAL;
        return VOP_ADVLOCK(vp, curproc(), F_GETLK, lock, F_POSIX);
    case F_SETLK:
        return set_lock(fp, lock, F_POSIX);
    case F_SETLKW:
        return set_lock_when_free(fd, fp, lock);
    }
    return EINVAL;
}

int sys_flock(lwp *, const sys_flock_args *uap, register_t *)
{
    const bool waits = !(uap->how & LOCK_NB);
    const int how = uap->how & ~LOCK_NB;
    file *fp;
    if (int error = fd_getvnode(uap->fd, &fp))
        return error == EINVAL ? EOPNOTSUPP : error;
    fd_guard descriptor(uap->fd, fp);
    const long_use use(&descriptor, waits);
    auto vp = static_cast<vnode *>(fp->f_data);
    // l_start and l_len are left out and so zero: the range begins at the first byte, and a length
    // of zero reaches to the end however far the file grows.
    flock whole = {.l_whence = SEEK_SET};

    if (how == LOCK_UN) {
        whole.l_type = F_UNLCK;
        atomic_and_uint(&fp->f_flag, ~FHASLOCK);
        // The owner is the open file and not the process, so duplicates of a descriptor share one
        // lock.
        return VOP_ADVLOCK(vp, fp, F_UNLCK, &whole, F_FLOCK);
    }
    switch (how) {
    case LOCK_SH:
        whole.l_type = F_RDLCK;
        break;
    case LOCK_EX:
        whole.l_type = F_WRLCK;
        break;
    default:
        return EINVAL;
    }
    const int error = VOP_ADVLOCK(vp, fp, F_SETLK, &whole, waits ? F_FLOCK | F_WAIT : int{F_FLOCK});
    /* Who else has the file may have given up a lock meanwhile. The last close is still to come. */
    if (error == 0)
        atomic_or_uint(&fp->f_flag, FHASLOCK);
    return error;
}
