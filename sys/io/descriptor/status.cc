/* What descriptors tell of their files, and what programs tell of how they will use them. */
#include "abi/errno.h"
#include "abi/fcntl.h"
#include "abi/pathconf.h"
#include "abi/stat.h"
#include "io/descriptor/syscalls.h"
#include "io/pipe/pipe.h"
#include "lib/libkern/minmax.h"
#include "machine/copy.h"
#include "uvm/pager/readahead.h"
#include "vfs/vnode/vnode_lock.h"

int do_sys_fstat(int fd, struct stat *st)
{
    // The guard holds the file until the return, so that the call into it cannot outlive it.
    const fd_guard fp(fd);
    return fp ? fp->f_ops->fo_stat(fp, st) : EBADF;
}

int sys___fstat50(lwp *, const sys___fstat50_args *uap, register_t *)
{
    struct stat st;

    if (int error = do_sys_fstat(uap->fd, &st))
        return error;
    // The guard in `do_sys_fstat` is gone by now: a page fault in this copy holds no file.
    return copyout(st, uap->sb);
}

int sys_fpathconf(lwp *, const sys_fpathconf_args *uap, register_t *result)
{
    const fd_guard fp(uap->fd);
    if (!fp)
        return EBADF;

    switch (fp->f_type) {
    case DTYPE_VNODE: {
        auto vp = static_cast<vnode *>(fp->f_data);
        // The lock goes after the result of VOP_PATHCONF is there, as the guard ends with the
        // return.
        const vnode_lock_guard guard(vp, LK_SHARED);
        return VOP_PATHCONF(vp, uap->name, result);
    }
    case DTYPE_SOCKET:
    case DTYPE_PIPE:
        if (uap->name != PC_PIPE_BUF)
            return EINVAL;
        *result = PIPE_BUF;
        return 0;
    case DTYPE_KQUEUE:
        return EINVAL;
    default:
        return EOPNOTSUPP;
    }
}

/* Let go of the whole pages of a range, and begin to write what has changed of them. */
static int let_go_of_range(vnode *vp, off_t start, off_t end)
{
    // Rounding up adds PAGE_MASK first, which would overflow for a start this near to the end.
    if (start > INT64_MAX - PAGE_MASK)
        return 0;
    // Both ends go inwards, so that pages partly outside the range stay. With pages of 4096, 100
    // to 10000 becomes 4096 to 8192, and 100 to 200 becomes 4096 to 0: nothing to do.
    start = round_page(start);
    end = trunc_page(end);
    if (start >= end)
        return 0;
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER); /* which comes back released */
    return VOP_PUTPAGES(vp, start, end, PGO_DEACTIVATE | PGO_CLEANIT);
}

static int advise(file *fp, off_t start, off_t end, int advice)
{
    auto vp = static_cast<vnode *>(fp->f_data);
    const bool has_pages = vp->v_type == VREG || vp->v_type == VBLK;

    switch (advice) {
    case POSIX_FADV_NORMAL:
    case POSIX_FADV_RANDOM:
    case POSIX_FADV_SEQUENTIAL: {
        // The advice is kept with the open file, so descriptors that share the file share it too.
        const mutex_guard guard(fp->f_lock);
        fp->f_advice = advice;
        return 0;
    }
    case POSIX_FADV_WILLNEED:
        // An open end gives a huge length, which is cut to what 32 bits hold.
        return has_pages ? uvm_readahead(&vp->v_uobj, start, min<off_t>(end - start, UINT32_MAX))
                         : 0;
    case POSIX_FADV_DONTNEED:
        return has_pages ? let_go_of_range(vp, start, end) : 0;
    case POSIX_FADV_NOREUSE:
        return 0;
    }
    return EINVAL;
}

int do_posix_fadvise(int fd, off_t offset, off_t length, int advice)
{
    off_t end = INT64_MAX;

    // A length of 0 leaves `end` at INT64_MAX, that is, up to the end of the file. Otherwise 4096
    // and 100 give 4196, and a sum beyond INT64_MAX is refused.
    if (offset < 0 || length < 0 || (length > 0 && __builtin_add_overflow(offset, length, &end)))
        return EINVAL;
    const fd_guard fp(fd);
    if (!fp)
        return EBADF;
    if (fp->f_type == DTYPE_SOCKET || fp->f_type == DTYPE_PIPE)
        return ESPIPE;
    return fp->f_type == DTYPE_VNODE ? advise(fp, offset, end, advice) : EOPNOTSUPP;
}

/* The error is the result: the call itself goes well. */
int sys___posix_fadvise50(lwp *, const sys___posix_fadvise50_args *uap, register_t *result)
{
    *result = do_posix_fadvise(uap->fd, uap->offset, uap->len, uap->advice);
    return 0;
}
