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
    fd_will_claim(p);
    return VOP_ADVLOCK(vp, p, F_SETLK, lock, flags);
}

int do_fcntl_lock(int fd, unsigned command, flock *lock)
{
    file *found;
    if (int error = fd_getvnode(fd, &found))
        return error;
    const fd_guard fp(fd, found);
    auto vp = static_cast<vnode *>(fp->f_data);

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
        return set_lock(fp, lock, F_POSIX | F_WAIT);
    }
    return EINVAL;
}

int sys_flock(lwp *, const sys_flock_args *uap, register_t *)
{
    file *found;
    if (int error = fd_getvnode(uap->fd, &found))
        return error == EINVAL ? EOPNOTSUPP : error;
    const fd_guard fp(uap->fd, found);
    auto vp = static_cast<vnode *>(fp->f_data);
    flock whole = {.l_whence = SEEK_SET};

    if (uap->how == LOCK_UN) {
        whole.l_type = F_UNLCK;
        atomic_and_uint(&fp->f_flag, ~FHASLOCK);
        return VOP_ADVLOCK(vp, fp, F_UNLCK, &whole, F_FLOCK);
    }
    switch (uap->how & ~LOCK_NB) {
    case LOCK_SH:
        whole.l_type = F_RDLCK;
        break;
    case LOCK_EX:
        whole.l_type = F_WRLCK;
        break;
    default:
        return EINVAL;
    }
    /* Before the lock is there: the last close must not miss it. */
    atomic_or_uint(&fp->f_flag, FHASLOCK);
    return VOP_ADVLOCK(vp, fp, F_SETLK, &whole, uap->how & LOCK_NB ? F_FLOCK : F_FLOCK | F_WAIT);
}
