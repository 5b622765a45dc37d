/*
 * Opens files by path and gives the program a descriptor. do_open reserves a file and an index,
 * has vn_open find or make the vnode, and lets open_setfp join them. The vnode stays locked
 * throughout, except while lock_whole_file waits. The descriptor becomes usable only with fd_affix
 * at the very end, so a failure before that is undone with fd_abort.
 */
#include "abi/errno.h"
#include "abi/stat.h"
#include "dev/switch/devsw.h"
#include "io/descriptor/filedesc.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/thread/head.h"
#include "machine/atomic.h"
#include "vfs/calls/directory.h"
#include "vfs/calls/syscalls.h"
#include "vfs/file/vnops.h"
#include "vfs/name/cwd.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/losses.h"
#include "vfs/vnode/spec.h"

/*
 * O_SHLOCK and O_EXLOCK, and O_TRUNC with them. The vnode is unlocked while somebody else has the
 * lock. The call does not begin anew: it would find the file that it has made.
 */
static int lock_whole_file(file *fp, vnode *vp, int flags)
{
    // A start and length of zero cover the file to its end, however far it grows.
    flock whole = {};
    whole.l_type = flags & O_EXLOCK ? F_WRLCK : F_RDLCK;
    whole.l_whence = SEEK_SET;
    VOP_UNLOCK(vp);
    const int how = F_FLOCK | (flags & FNONBLOCK ? 0 : int{F_WAIT});
    // Begun anew, an O_EXCL open would fail with EEXIST on its own file, so it reports EINTR. Both
    // error returns leave the vnode unlocked, as vn_close in open_setfp expects.
    if (int error = try_between_stops([&] { return VOP_ADVLOCK(vp, fp, F_SETLK, &whole, how); }))
        return error == ERESTART && flags & O_EXCL ? EINTR : error;
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    // Emptied only once the lock is held, so that another holder does not lose the data it is
    // using.
    if (int error = flags & O_TRUNC ? vn_empty(vp, fp->f_cred) : 0) {
        VOP_UNLOCK(vp);
        VOP_ADVLOCK(vp, fp, F_UNLCK, &whole, F_FLOCK);
        return error;
    }
    atomic_or_uint(&fp->f_flag, FHASLOCK);
    return 0;
}

static const fileops *operations_of(vnode *vp)
{
    if (vp->v_type != VCHR)
        return &vnops;
    const dev_t dev = spec_node_dev(vp);
    const cdevsw *sw = cdevsw_lookup(dev);
    // Without a driver or operations of its own, a device is used like any file.
    return sw && sw->d_fileops ? sw->d_fileops(dev) : &vnops;
}

int open_setfp(lwp *l, file *fp, vnode *vp, int fd, int flags)
{
    fp->f_flag = flags & FMASK;
    fp->f_type = DTYPE_VNODE;
    fp->f_ops = operations_of(vp);
    fp->f_data = vp;
    vn_begin_to_hear(fp);
    if (flags & (O_EXLOCK | O_SHLOCK))
        if (int error = lock_whole_file(fp, vp, flags)) {
            // On failure the vnode and descriptor are both gone, so do_open simply returns.
            vn_close(vp, fp->f_flag, fp->f_cred);
            fd_abort(proc_of(l), fp, fd);
            return error;
        }
    if (flags & O_CLOEXEC)
        fd_set_exclose(l, fd, true);
    return 0;
}

int do_open(lwp *l, vnode *directory, pathbuf *path, int open_flags, int mode, int *fd)
{
    open_flags &= ~O_SEARCH;
    // O_RDONLY is 0, so O_EXEC may go with it but not with writing.
    if (open_flags & O_EXEC && open_flags & O_ACCMODE)
        return EINVAL;
    // Adds one to turn the access mode into bits: 0, 1 and 2 become FREAD, FWRITE and both. Mode 3
    // yields neither and is refused.
    const int flags = FFLAGS(open_flags);
    if (!(flags & (FREAD | FWRITE)))
        return EINVAL;

    file *fp;
    int index;
    if (int error = fd_allocfile(&fp, &index))
        return error;
    /* Whoever sees the mask change meanwhile may have either. */
    const mode_t mask = proc_of(l)->p_cwdi->cwdi_cmask;
    vnode *vp;
    bool move;
    int other;
    if (int error = vn_open(directory, path, TRYEMULROOT, flags, mode & ~mask & ALLPERMS & ~S_ISVTX,
                            &vp, &move, &other)) {
        fd_abort(proc_of(l), fp, index);
        return error;
    }
    // The path stood for a descriptor that is already open, so the reserved one is dropped and
    // `other` is duplicated or moved.
    if (!vp) {
        fd_abort(proc_of(l), fp, index);
        return fd_dupopen(other, move, flags, fd);
    }
    if (int error = open_setfp(l, fp, vp, index, flags))
        return error;
    VOP_UNLOCK(vp);
    file_opened_async(fp);
    *fd = index;
    fd_affix(proc_of(l), fp, index);
    return 0;
}

static int do_sys_openat(lwp *l, int fdat, user_ptr<const char> path, int flags, int mode,
                         register_t *retval)
{
    path_guard copy(path);
    if (copy.error())
        return copy.error();
    const start_directory from(fdat, copy);
    if (from.error())
        return from.error();
    int fd;
    const int error = do_open(l, from, copy, flags, mode, &fd);
    if (error == 0)
        *retval = fd;
    return error;
}

int sys_open(lwp *l, const sys_open_args *uap, register_t *retval)
{
    return do_sys_openat(l, AT_FDCWD, uap->path, uap->flags, uap->mode, retval);
}

int sys_openat(lwp *l, const sys_openat_args *uap, register_t *retval)
{
    return do_sys_openat(l, uap->fd, uap->path, uap->oflags, uap->mode, retval);
}
