/* Calls that name files by their handles. They pass by all directories, and so by their rights. */
#include "abi/errno.h"
#include "io/descriptor/filedesc.h"
#include "kern/auth/kauth.h"
#include "kern/thread/head.h"
#include "machine/copy.h"
#include "vfs/calls/directory.h"
#include "vfs/calls/statvfs_buffer.h"
#include "vfs/calls/syscalls.h"
#include "vfs/mount/handle.h"
#include "vfs/veriexec/veriexec.h"

// Each call here asks this before it makes or reads a handle.
static int may_use_handles(lwp *l)
{
    return kauth_authorize_system(cred_of(l), KAUTH_SYSTEM_FILEHANDLE);
}

int sys___getfh30(lwp *l, const sys___getfh30_args *uap, register_t *)
{
    if (int error = may_use_handles(l))
        return error;
    fhandle *fh;
    {
        named_vnode vp(AT_FDCWD, uap->fname, NSM_FOLLOW_TRYEMULROOT);
        if (vp.error())
            return vp.error();
        // Declared after the vnode's reference, so it unlocks before that is dropped. Both are
        // gone by the end of the block, and the copies below, which may fault and sleep, hold no
        // vnode.
        vnode_lock_guard guard(vp);
        if (int error = vfs_composefh_alloc(vp, &fh))
            return error;
    }
    const std::uint32_t size = std::uint32_t(FHANDLE_SIZE(fh));
    std::uint32_t room;
    // The size goes both ways: the program's room is read, then overwritten with the size needed,
    // even if the handle does not fit. With room for 16 and a handle of 28, the program finds 28
    // and gets E2BIG.
    int error = copyin(uap->fh_size, &room);
    if (error == 0)
        error = copyout(size, uap->fh_size);
    if (error == 0)
        error = room >= size ? copyout(fh, uap->fhp, size) : E2BIG;
    vfs_freefh(fh);
    return error;
}

/* The file that a program's handle stands for, locked for a scope. */
namespace
{
class handled_vnode
{
public:
    handled_vnode(lwp *l, user_ptr<const void> from, std::size_t size)
    {
        fhandle *fh;
        // Stops at the first error. The handle exists only if both steps succeed, so there is
        // nothing to free on this return.
        if ((error_ = may_use_handles(l)) || (error_ = vfs_copyinfh_alloc(from, size, &fh)))
            return;
        // The vnode comes locked and referenced, which is why the destructor uses vput. The handle
        // is freed whether or not a file was found.
        error_ = vfs_fhtovp(fh, &vp_);
        vfs_freefh(fh);
    }
    ~handled_vnode()
    {
        if (vp_)
            vput(vp_);
    }
    handled_vnode(const handled_vnode &) = delete;
    handled_vnode &operator=(const handled_vnode &) = delete;

    int error() const { return error_; }
    operator vnode *() const { return vp_; }
    // Hands over the lock along with the reference; the caller must give back both.
    vnode *keep() { return std::exchange(vp_, nullptr); }

private:
    vnode *vp_ = nullptr;
    int error_ = 0;
};
} // namespace

int do_fhstat(lwp *l, user_ptr<const void> handle, std::size_t size, struct stat *sb)
{
    handled_vnode vp(l, handle, size);
    return vp.error() ? vp.error() : vn_stat(vp, sb);
}

int sys___fhstat50(lwp *l, const sys___fhstat50_args *uap, register_t *)
{
    struct stat sb;
    // The vnode is unlocked and released in there, before the result is copied out.
    const int error = do_fhstat(l, uap->fhp, uap->fh_size, &sb);
    return error ? error : copyout(sb, uap->sb);
}

int do_fhstatvfs(lwp *l, user_ptr<const void> handle, std::size_t size, int flags, statvfs *sb)
{
    handled_vnode vp(l, handle, size);
    if (vp.error())
        return vp.error();
    /* The way from the process's root to the mount may lead by this very file. */
    vnode *unlocked = vp.keep();
    // Only the lock is given up; the reference keeps the vnode until the vrele below.
    VOP_UNLOCK(unlocked);
    const int error = do_vnode_statvfs(unlocked, sb, l, flags);
    vrele(unlocked);
    return error;
}

int sys___fhstatvfs190(lwp *l, const sys___fhstatvfs190_args *uap, register_t *)
{
    const statvfs_buffer sb;
    const int error = do_fhstatvfs(l, uap->fhp, uap->fh_size, uap->flags, sb);
    return error ? error : copyout(*sb, uap->buf);
}

// The vnode comes locked and is locked again on each return, as the caller's handled_vnode will
// unlock it.
static int open_vnode(vnode *vp, int flags, kauth_cred *cred)
{
    if (int error = veriexec_openchk(curlwp, vp, nullptr, flags))
        return error;
    const int error = vn_open_found(vp, flags, false, cred);
    if (error != EDUPFD && error != EMOVEFD)
        return error;
    /* Such devices need a descriptor that they were opened through. */
    VOP_UNLOCK(vp);
    fd_refuse_clone(error);
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    return EOPNOTSUPP;
}

int sys___fhopen40(lwp *l, const sys___fhopen40_args *uap, register_t *retval)
{
    if (int error = may_use_handles(l))
        return error;
    const int flags = FFLAGS(uap->flags & ~O_SEARCH);
    // Neither reading nor writing is refused, and so is O_CREAT: a handle gives no directory or
    // name to create a file under.
    if (!(flags & (FREAD | FWRITE)) || flags & O_CREAT)
        return EINVAL;
    file *fp;
    int fd;
    // Taken before the file is opened: if none is free, there is nothing to close again.
    if (int error = fd_allocfile(&fp, &fd))
        return error;
    handled_vnode vp(l, uap->fhp, uap->fh_size);
    if (int error = vp.error() ? vp.error() : open_vnode(vp, flags, cred_of(l))) {
        fd_abort(proc_of(l), fp, fd);
        return error;
    }
    vnode *opened = vp.keep();
    if (int error = open_setfp(l, fp, opened, fd, flags))
        return error;
    VOP_UNLOCK(opened);
    file_opened_async(fp);
    *retval = fd;
    // Last, since from here on other threads can use the descriptor and must find the file
    // complete.
    fd_affix(proc_of(l), fp, fd);
    return 0;
}
