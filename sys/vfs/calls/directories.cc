/* Calls for where a process is, and for what is mounted there. */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "vfs/calls/directory.h"
#include "vfs/calls/statvfs_buffer.h"
#include "vfs/calls/syscalls.h"
#include "vfs/mount/mounting.h"
#include "vfs/mount/walk.h"
#include "vfs/name/crossing.h"
#include "vfs/name/cwd.h"
#include "vfs/vnode/vfs_impl.h"
#include <utility>

/* A directory that the process may enter: with a reference, unlocked. */
static int chdir_lookup(pathbuf *path, vnode **vpp, lwp *l)
{
    nameidata nd(LOOKUP, FOLLOW | LOCKSHARED | LOCKLEAF | TRYEMULROOT, path);
    if (int error = namei(&nd))
        return error;
    vnode *vp = nd.ni_vp;
    // Anything but a directory fails before its permissions are asked. On either error vput gives
    // back both lock and reference, so the caller has nothing to release.
    if (int error = vp->v_type == VDIR ? VOP_ACCESS(vp, VEXEC, l->l_cred) : ENOTDIR) {
        vput(vp);
        return error;
    }
    VOP_UNLOCK(vp);
    *vpp = vp;
    return 0;
}

int sys_chdir(lwp *l, const sys_unlink_args *uap, register_t *)
{
    path_guard path(uap->path);
    if (path.error())
        return path.error();
    vnode *vp;
    if (int error = chdir_lookup(path, &vp, l))
        return error;
    cwdinfo *cwdi = l->l_proc->p_cwdi;
    {
        rw_write_guard guard(cwdi->cwdi_lock);
        // The reference from the lookup passes to the process, and vp now names the directory it
        // left.
        std::swap(cwdi->cwdi_cdir, vp);
    }
    // Releasing a vnode may sleep in the file system, so it is done after the lock on cwdi is
    // gone.
    vrele(vp);
    return 0;
}

// The same test as in chdir_lookup, for a directory that comes from a descriptor and not from a
// path.
static int may_enter(vnode *vp, lwp *l)
{
    const vnode_lock_guard guard(vp, LK_SHARED);
    return vp->v_type == VDIR ? VOP_ACCESS(vp, VEXEC, l->l_cred) : ENOTDIR;
}

/* From a covered directory to the root that one sees there, with the reference. */
static int enter_mounts(vnode **vpp)
{
    for (;;) {
        vnode *root;
        // The loop goes on because a mounted root may itself be covered by another mount. After an
        // error *vpp still holds one reference, which the caller releases.
        if (int error = mounted_root(*vpp, &root))
            return error;
        if (!root)
            return 0;
        vrele(std::exchange(*vpp, root));
    }
}

/*
 * The directory that the process leaves comes back. Its root may change while one looks whether
 * that is above the new one.
 */
static int enter_below_root(vnode **vpp, lwp *l)
{
    cwdinfo *cwdi = l->l_proc->p_cwdi;
    for (;;) {
        const directories_of own(l->l_proc);
        // The search upward is made before the write lock is taken. A process without a root of
        // its own may go anywhere.
        if (own.own_root && !vn_isunder(*vpp, own.own_root, l))
            return EPERM;
        rw_write_guard guard(cwdi->cwdi_lock);
        // The answer is good only if the root is still the one that was tested. Otherwise the lock
        // is dropped and the test begins again with the new root.
        if (cwdi->cwdi_rdir == own.own_root) {
            std::swap(cwdi->cwdi_cdir, *vpp);
            return 0;
        }
    }
}

int sys_fchdir(lwp *l, const sys_fsync_args *uap, register_t *)
{
    vnode_of_fd file(uap->fd);
    if (file.error())
        return file.error();
    vnode *vp = file;
    if (int error = may_enter(vp, l))
        return error;
    // The descriptor keeps its own reference. This second one is for enter_mounts to trade for a
    // mounted root and for the process to keep.
    vref(vp);
    int error = enter_mounts(&vp);
    if (error == 0)
        error = enter_below_root(&vp, l);
    // After success vp is the directory that was left, after a failure the one that was not
    // entered. Either way exactly one reference is to be given back.
    vrele(vp);
    return error;
}

/* The process has changed who it is: its threads must see that. */
static void mark_chrooted(lwp *l)
{
    proc *p = l->l_proc;
    // Allocating may sleep, so it comes before proc_crmod_enter. The old credentials are cloned
    // and not altered, since others may still hold them.
    kauth_cred *wanted = kauth_cred_alloc();
    proc_crmod_enter();
    kauth_cred *old = p->p_cred;
    kauth_cred_clone(old, wanted);
    kauth_proc_chroot(wanted, p->p_cwdi);
    proc_crmod_leave(wanted, old, true);
}

/* With a reference that the process takes over. */
static void change_root(vnode *vp)
{
    lwp *l = curlwp;
    cwdinfo *cwdi = l->l_proc->p_cwdi;
    vnode *old_root, *old_dir = nullptr;
    for (;;) {
        const directories_of own(l->l_proc);
        // Tested without the write lock, and therefore valid only while the process's directory is
        // still own.current, which is checked again below.
        const bool is_inside = vn_isunder(own.current, vp, l);
        rw_write_guard guard(cwdi->cwdi_lock);
        if (cwdi->cwdi_cdir != own.current)
            continue; /* another thread has gone elsewhere meanwhile */
        old_root = std::exchange(cwdi->cwdi_rdir, vp);
        /* Nobody keeps a way out under his feet. */
        if (!is_inside) {
            // Root and current directory then both name vp, and each needs a reference of its own;
            // the caller brought only one.
            vref(vp);
            old_dir = std::exchange(cwdi->cwdi_cdir, vp);
        }
        break;
    }
    // Done after the lock is dropped. Either may be null: the process had no root of its own, or
    // its directory could stay.
    for (vnode *old : {old_root, old_dir})
        if (old)
            vrele(old);
    mark_chrooted(l);
}

static int ask_chroot(lwp *l, int request)
{
    return kauth_authorize_system(l->l_cred, KAUTH_SYSTEM_CHROOT, request);
}

int sys_chroot(lwp *l, const sys_unlink_args *uap, register_t *)
{
    // The right is asked for before the path is even copied, so a refused caller learns nothing
    // about the path.
    if (int error = ask_chroot(l, KAUTH_REQ_SYSTEM_CHROOT_CHROOT))
        return error;
    path_guard path(uap->path);
    if (path.error())
        return path.error();
    vnode *vp;
    if (int error = chdir_lookup(path, &vp, l))
        return error;
    // The reference from the lookup now belongs to the process, so vp must not be released here.
    change_root(vp);
    return 0;
}

int sys_fchroot(lwp *l, const sys_fsync_args *uap, register_t *)
{
    if (int error = ask_chroot(l, KAUTH_REQ_SYSTEM_CHROOT_FCHROOT))
        return error;
    vnode_of_fd file(uap->fd);
    if (file.error())
        return file.error();
    vnode *vp = file;
    if (int error = may_enter(vp, l))
        return error;
    // change_root takes over a reference, and the descriptor's own must remain with the
    // descriptor.
    vref(vp);
    change_root(vp);
    return 0;
}

/* Where a mount is for a process with a root of its own. EPERM: outside. */
static int rewrite_mountpoint(statvfs *sp, lwp *l, bool show_outside)
{
    path_buffer *buffer = pool_cache_get(pnbuf_cache, PR_WAITOK);
    // The path is built from the end of the buffer towards its start, so at begins on the closing
    // zero and moves down.
    char *end = buffer->text + sizeof(buffer->text), *at = end - 1;
    *at = '\0';
    int error;
    {
        const directories_of own(l->l_proc);
        error = getcwd_common(own.own_root, rootvnode, &at, buffer->text, GETCWD_NO_LIMIT, 0, l);
    }
    const std::size_t length = end - 1 - at;
    // A length of 1 is just "/", with nothing to cut off.
    if (error == 0 && length > 1) {
        char *on = sp->f_mntonname;
        // The prefix must end where a name ends: with the root at /jail, both /jail and /jail/home
        // match, but /jailer does not.
        if (strncmp(on, at, length) == 0 && (on[length] == '/' || on[length] == '\0')) {
            // A mount exactly at the process's root becomes "/", as cutting would leave an empty
            // string. Otherwise /jail/home becomes /home, moved together with its closing zero.
            if (on[length] == '\0')
                strlcpy(on, "/", sizeof(sp->f_mntonname));
            else
                memmove(on, on + length, strlen(on + length) + 1);
        } else if (show_outside) {
            // The mount lies outside but holds something the process has reached, so it is shown
            // as the root.
            strlcpy(on, "/", sizeof(sp->f_mntonname));
        } else {
            error = EPERM;
        }
    }
    // Errors are kept in a variable and not returned at once, so that the buffer gets back to its
    // pool on every path.
    pool_cache_put(pnbuf_cache, buffer);
    return error;
}

int dostatvfs(mount *mp, statvfs *sp, lwp *l, int mode, bool show_outside)
{
    constexpr std::uint32_t hidden = MNT_OP_FLAGS | MNT_RELATIME;
    KASSERT(l == curlwp);
    /* Who has a root of his own keeps one. */
    const bool chrooted = read_unlocked(l->l_proc->p_cwdi->cwdi_rdir);
    // These two modes ask the file system anew; other modes are answered from the copy kept in the
    // mount.
    if (mode == 0 || mode == MNT_WAIT) {
        *sp = {};
        if (int error = VFS_STATVFS(mp, sp))
            return error;
        // The kept copy is renewed only for a process without its own root, and from an answer
        // whose mount point has not been rewritten.
        if (!chrooted)
            mp->mnt_stat = *sp;
    } else {
        *sp = mp->mnt_stat;
    }
    const int error = chrooted ? rewrite_mountpoint(sp, l, show_outside) : 0;
    // The flags come from the mount as it is now, even when the rest is from the kept copy.
    sp->f_flag = mp->mnt_flag & ~hidden;
    return error;
}

int do_vnode_statvfs(vnode *vp, statvfs *sp, lwp *l, int mode)
{
    // While it is busy the mount cannot be taken away under the call.
    mount *mp = vfs_busy_mount_of(vp);
    const int error = dostatvfs(mp, sp, l, mode, true);
    vfs_unbusy(mp);
    return error;
}

int do_sys_pstatvfs(lwp *l, user_ptr<const char> path, int flags, statvfs *sb)
{
    named_vnode vp(AT_FDCWD, path, NSM_FOLLOW_TRYEMULROOT);
    return vp.error() ? vp.error() : do_vnode_statvfs(vp, sb, l, flags);
}

int do_sys_fstatvfs(lwp *l, int fd, int flags, statvfs *sb)
{
    vnode_of_fd vp(fd);
    return vp.error() ? vp.error() : do_vnode_statvfs(vp, sb, l, flags);
}

int sys___statvfs190(lwp *l, const sys___statvfs190_args *uap, register_t *)
{
    const statvfs_buffer sb;
    const int error = do_sys_pstatvfs(l, uap->path, uap->flags, sb);
    return error ? error : copyout(*sb, uap->buf);
}

int sys___fstatvfs190(lwp *l, const sys___fstatvfs190_args *uap, register_t *)
{
    const statvfs_buffer sb;
    const int error = do_sys_fstatvfs(l, uap->fd, uap->flags, sb);
    return error ? error : copyout(*sb, uap->buf);
}

static int statvfs_if_mounted(mount *mp, statvfs *sb, lwp *l, int flags)
{
    if (int error = vfs_busy(mp))
        return error;
    // With false, a mount outside the process's root gives EPERM, and the list in
    // do_sys_getvfsstat passes over it.
    const int error = dostatvfs(mp, sb, l, flags, false);
    vfs_unbusy(mp);
    return error;
}

int do_sys_getvfsstat(lwp *l, const vfsstat_request &request, register_t *retval)
{
    // Only whole entries count: 1000 bytes for entries of 300 have room for 3.
    const std::size_t most = request.size / request.entry_size;
    std::size_t count = 0;
    bool saw_root = false;
    const statvfs_buffer sb;
    mount_walk walk;
    // The place in the buffer follows from count, so count may go up only after the entry is
    // copied.
    const auto tell = [&] {
        return request.copyout(*sb, request.buffer + count * request.entry_size);
    };
    while (mount *mp = walk.step()) {
        const bool has_room = request.buffer && count < most;
        // Without a buffer, or once it is full, mounts are counted without being asked.
        int error = has_room ? statvfs_if_mounted(mp, sb, l, request.flags) : 0;
        vfs_rele(mp);
        // A mount that cannot be told of is left out and the walk goes on, while a failed copy to
        // the program ends the call.
        if (error)
            continue;
        if (has_room) {
            if ((error = tell()))
                return error;
            saw_root |= strcmp(sb->f_mntonname, "/") == 0;
        }
        count++;
    }
    const directories_of own(l->l_proc);
    // If the process's root is not itself a mount point, no entry was named "/". The mount that
    // holds it is added then, so that the program finds its root in the list.
    if (own.own_root && !saw_root) {
        if (int error = do_vnode_statvfs(own.own_root, sb, l, request.flags))
            return error;
        // The entry counts even without room. With a buffer the result is cut to most, so no more
        // is reported than fits; without one the full count tells how much to provide.
        if (request.buffer && count < most)
            if (int error = tell())
                return error;
        count++;
    }
    *retval = request.buffer && count > most ? most : count;
    return 0;
}

int sys___getvfsstat90(lwp *l, const sys___getvfsstat90_args *uap, register_t *retval)
{
    // Entry size and copy function travel in the request, so the walk does not depend on the
    // layout the program gets.
    return do_sys_getvfsstat(
        l,
        {.buffer = uap->buf.as<char>(),
         .size = uap->bufsize,
         .entry_size = sizeof(statvfs),
         .copyout = [](const statvfs &sb,
                       user_ptr<char> to) { return copyout(sb, to.as<statvfs>()); },
         .flags = uap->flags},
        retval);
}
