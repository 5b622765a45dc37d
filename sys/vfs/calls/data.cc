/* Calls for an open file's place and contents, and for its way to the disk. */
#include "abi/errno.h"
#include "io/descriptor/syscalls.h"
#include "kern/auth/kauth.h"
#include "kern/hook/tracer.h"
#include "kern/thread/head.h"
#include "kern/thread/lwp.h"
#include "kern/trace/ktrace.h"
#include "vfs/calls/directory.h"
#include "vfs/calls/syscalls.h"
#include "vfs/file/vnops.h"
#include "vfs/veriexec/veriexec.h"
#include <limits>

// Moves a file's offset, transfers data at a given place, changes length and storage, and sends
// data to the disk; it also revokes vnodes and reads directories. Calls on a descriptor check how
// the file was opened before they change its length or storage, sync a range or read entries.
// Where a start and a length are given, they are tested against this limit before they are added,
// so the sum cannot overflow. Changes of length and storage run with the vnode locked, and
// truncate and ftruncate meet in set_length after different checks.
static constexpr off_t OFF_T_MAX = std::numeric_limits<off_t>::max();

// The general way, with the file held by fd_guard for the length of the seek. It also finds the
// proper error when the short way in sys_lseek gave none.
[[gnu::noinline]] static int seek_any(const sys_lseek_args *uap, off_t *offset)
{
    fd_guard fp(uap->fd);
    if (!fp)
        return EBADF;
    // A kind of file without a seek operation, such as a pipe, has no offset to move.
    if (!fp->f_ops->fo_seek)
        return ESPIPE;
    return fp->f_ops->fo_seek(fp, uap->offset, uap->whence, offset, FOF_UPDATE_OFFSET);
}

int sys_lseek(lwp *, const sys_lseek_args *uap, register_t *retval)
{
    // As an unsigned number a negative whence becomes very large (-1 is 4294967295), so one
    // comparison refuses both too small and too large.
    if (std::uint32_t(uap->whence) > SEEK_END)
        return EINVAL;
    off_t offset;
    file *own = fd_find_own(curlwp->l_fd, uap->fd);
    // The short way may decline for whatever reason; seek_any then does the whole work again and
    // its answer counts.
    if (!own || !vn_seek_own(own, uap->offset, uap->whence, &offset)) {
        if (int error = seek_any(uap, &offset))
            return error;
    }
    // The result takes two registers, upper half first: with a 32-bit register_t, 0x100000002 is
    // returned as 1 and 2.
    retval[0] = register_t(offset >> 32);
    retval[1] = register_t(offset);
    return 0;
}

int sys_pread(lwp *, const sys_pread_args *uap, register_t *retval)
{
    // The transfer works on this local offset, so the file's own offset stays where it was.
    off_t offset = uap->offset;
    return read_at(uap, &offset, retval);
}

int sys_pwrite(lwp *, const sys_pwrite_args *uap, register_t *retval)
{
    off_t offset = uap->offset;
    return write_at(uap, &offset, retval);
}

int sys_preadv(lwp *, const sys_preadv_args *uap, register_t *retval)
{
    off_t offset = uap->offset;
    return do_filereadv(uap->fd, uap->iovp.pointer(), uap->iovcnt, &offset, 0, retval);
}

int sys_pwritev(lwp *, const sys_preadv_args *uap, register_t *retval)
{
    off_t offset = uap->offset;
    return do_filewritev(uap->fd, uap->iovp.pointer(), uap->iovcnt, &offset, 0, retval);
}

/* With the vnode locked. */
static int set_length(vnode *vp, off_t length, kauth_cred *cred)
{
    if (length > vp->v_size) { /* what is above the process's limit may still become shorter */
        // An empty write at the new end lets the usual limit check judge the length: growing from
        // 1000 to 5000 is tested as a write of 0 bytes at 5000.
        buffer_uio end(UIO_WRITE, nullptr, 0, length);
        if (int error = enforce_rlimit_fsize(vp, &end, 0))
            return error;
    }
    vattr va;
    vattr_null(&va);
    va.va_size = length;
    return VOP_SETATTR(vp, &va, cred);
}

int sys_truncate(lwp *l, const sys_truncate_args *uap, register_t *)
{
    if (uap->length < 0)
        return EINVAL;
    named_vnode vp(AT_FDCWD, uap->path, NSM_FOLLOW_TRYEMULROOT);
    if (vp.error())
        return vp.error();
    vnode_lock_guard guard(vp);
    // There is no open file here whose mode could be checked, so the checks for opening with
    // FWRITE are made now, under the lock that also covers the change.
    if (int error = veriexec_openchk(l, vp, nullptr, FWRITE))
        return error;
    if (int error = vn_openchk(vp, cred_of(l), FWRITE))
        return error;
    return set_length(vp, uap->length, cred_of(l));
}

int sys_ftruncate(lwp *, const sys_ftruncate_args *uap, register_t *)
{
    if (uap->length < 0)
        return EINVAL;
    vnode_of_fd vp(uap->fd);
    if (vp.error())
        return vp.error();
    if (!(vp.file()->f_flag & FWRITE))
        return EINVAL;
    vnode_lock_guard guard(vp);
    if (static_cast<vnode *>(vp)->v_type == VDIR)
        return EISDIR;
    const int error = vn_writechk(vp);
    // The credentials are those the file was opened with, not those of the thread that calls now.
    return error ? error : set_length(vp, uap->length, vp.file()->f_cred);
}

/* What is on the disk survives a power cut, and not what is in the disk's own cache. */
static int synchronise(int fd, int flags)
{
    vnode_of_fd vp(fd);
    if (vp.error())
        return vp.error();
    return vn_fsync_file(vp.file(), flags | FSYNC_WAIT | FSYNC_CACHE);
}

int sys_fsync(lwp *, const sys_fsync_args *uap, register_t *)
{
    return synchronise(uap->fd, 0);
}

int sys_fdatasync(lwp *, const sys_fsync_args *uap, register_t *)
{
    return synchronise(uap->fd, FSYNC_DATAONLY);
}

int sys_fsync_range(lwp *, const sys_fsync_range_args *uap, register_t *)
{
    enum { FDATASYNC = 0x10, FFILESYNC = 0x20, FDISKSYNC = 0x40 };
    vnode_of_fd vp(uap->fd);
    if (vp.error())
        return vp.error();
    if (!(vp.file()->f_flag & FWRITE))
        return EBADF;
    const int what = uap->flags & (FDATASYNC | FFILESYNC);
    // Exactly one of the two must be given: neither leaves 0 and both leave 0x30, and each of
    // these is refused.
    if (what != FDATASYNC && what != FFILESYNC)
        return EINVAL;
    const int flags = FSYNC_WAIT | (what == FDATASYNC ? int{FSYNC_DATAONLY} : 0) |
                      (uap->flags & FDISKSYNC ? int{FSYNC_CACHE} : 0);
    off_t start = 0, end = 0;
    // A length of 0 means the whole file, passed on as 0 and 0. The start is then ignored, even a
    // negative one.
    if (uap->length != 0) {
        // The start is known not to be negative before it is subtracted, so the subtraction cannot
        // overflow, while start + length could.
        if (uap->start < 0 || uap->length < 0 || uap->length > OFF_T_MAX - uap->start)
            return EINVAL;
        start = uap->start;
        end = start + uap->length;
    }
    return vn_fsync_file(vp.file(), flags, start, end);
}

/* Give a part of a file its storage, or take that away. */
static int change_storage(const sys_fdiscard_args *uap, int (*change)(vnode *, off_t, off_t))
{
    // The same test as for a range to sync, but here a length of 0 has no special meaning and goes
    // on to the file system.
    if (uap->pos < 0 || uap->len < 0 || uap->len > OFF_T_MAX - uap->pos)
        return EINVAL;
    vnode_of_fd vp(uap->fd);
    if (vp.error())
        return vp.error();
    if (!(vp.file()->f_flag & FWRITE))
        return EBADF;
    vnode_lock_guard guard(vp);
    if (static_cast<vnode *>(vp)->v_type == VDIR)
        return EISDIR;
    return change(vp, uap->pos, uap->len);
}

// The system call itself succeeds even when the change fails, and the program finds the error
// number in the returned value.
int sys_posix_fallocate(lwp *, const sys_fdiscard_args *uap, register_t *retval)
{
    *retval = change_storage(uap, VOP_FALLOCATE); /* the error is the function's result */
    return 0;
}

int sys_fdiscard(lwp *, const sys_fdiscard_args *uap, register_t *)
{
    return change_storage(uap, VOP_FDISCARD);
}

int dorevoke(vnode *vp, kauth_cred *cred)
{
    vattr va;
    {
        // The lock is needed only for reading the owner, and the block ends it before VOP_REVOKE
        // is called.
        vnode_lock_guard guard(vp);
        if (int error = VOP_GETATTR(vp, &va, cred))
            return error;
    }
    // Ownership is only the file system's opinion: authorisation gets 0 or EPERM with the question
    // and may still allow one who is not the owner.
    const int owner = kauth_cred_geteuid(cred) == va.va_uid ? 0 : EPERM;
    if (int error = kauth_authorize_vnode(cred, KAUTH_VNODE_REVOKE, vp, nullptr, owner))
        return error;
    /* The mount itself uses these, whoever owns them. */
    return vp->v_vflag & (VV_ROOT | VV_SYSTEM) ? EBUSY : VOP_REVOKE(vp, REVOKEALL);
}

int sys_revoke(lwp *l, const sys_unlink_args *uap, register_t *)
{
    named_vnode vp(AT_FDCWD, uap->path, NSM_FOLLOW_TRYEMULROOT);
    return vp.error() ? vp.error() : dorevoke(vp, cred_of(l));
}

int sys___getdents30(lwp *l, const sys___getdents30_args *uap, register_t *retval)
{
    vnode_of_fd vp(uap->fd);
    if (vp.error())
        return vp.error();
    if (!(vp.file()->f_flag & FREAD))
        return EBADF;
    int done = 0;
    const int error = vn_readdir(vp.file(), uap->buf.pointer(), UIO_USERSPACE, uap->count, &done, l,
                                 nullptr, nullptr);
    // The trace is written after a failure too, with the bytes delivered until then.
    if (ktrace_on)
        ktr_genio(uap->fd, UIO_READ, uap->buf, done, error);
    *retval = done;
    return error;
}
