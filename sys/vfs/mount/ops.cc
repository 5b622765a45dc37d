/* A mount's operations, and what it remembers of itself. */
#include "abi/errno.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/uio.h"
#include "vfs/mount/mount.h"
#include "vfs/name/cwd.h"
#include "vfs/vnode/vfs_impl.h"

// Passes calls on to the mount's type and fills in the names and figures that a mount keeps in
// `mnt_stat`. set_statvfs_info() writes the type, the place and the source there, and
// copy_statvfs_info() hands them on to a caller's buffer. The VFS_ functions go through `mnt_op`
// and return what the type answers; they take no lock and begin no transaction, which is left to
// their callers.
void copy_statvfs_info(statvfs *to, mount *mp)
{
    const statvfs &from = mp->mnt_stat;
    // A caller may pass the mount's own record, as start_mounted() does with VFS_STATVFS(). There
    // is nothing to copy then, and memcpy() must not be given overlapping memory.
    if (to == &from)
        return;
    to->f_fsidx = from.f_fsidx;
    to->f_fsid = from.f_fsid;
    to->f_owner = from.f_owner;
    to->f_flag = from.f_flag;
    to->f_syncwrites = from.f_syncwrites;
    to->f_asyncwrites = from.f_asyncwrites;
    to->f_syncreads = from.f_syncreads;
    to->f_asyncreads = from.f_asyncreads;
    memcpy(to->f_spare, from.f_spare, sizeof(from.f_spare));
    memcpy(to->f_fstypename, from.f_fstypename, sizeof(from.f_fstypename));
    memcpy(to->f_mntonname, from.f_mntonname, sizeof(from.f_mntonname));
    memcpy(to->f_mntfromname, from.f_mntfromname, sizeof(from.f_mntfromname));
    memcpy(to->f_mntfromlabel, from.f_mntfromlabel, sizeof(from.f_mntfromlabel));
    to->f_namemax = from.f_namemax;
}

/* A name for the mount's record: of the program's or of the kernel. The rest is zeroed. */
static int copy_name(const char *name, int space, char *to, std::size_t room)
{
    std::size_t done = 0;
    // strlcpy() returns the length of the whole source, even if it was cut: 2000 characters for a
    // room of 1024 count as 1023. copyinstr() counts the final zero too, hence the decrement
    // below.
    if (space == UIO_SYSSPACE)
        done = min(strlcpy(to, name, room), room - 1);
    else if (int error = copyinstr(as_user_ptr(name), to, room, &done))
        return error;
    else
        done--;
    // Clears the tail, so that no remains of an earlier, longer name are left in a record that is
    // copied out whole.
    memset(to + done, 0, room - done);
    return 0;
}

/* Where the covered directory is, whatever the program called it that mounts. */
static int tell_place(vnode *covered, char *to, std::size_t room, lwp *l)
{
    path_buffer *buffer = pool_cache_get(pnbuf_cache, PR_WAITOK);
    // The path is built backwards from the end of the buffer, and `at` moves down to its first
    // character.
    char *at = buffer->text + sizeof(buffer->text);
    *--at = '\0';
    // Measured from the system's root and not from that of the process, so a program in a changed
    // root gets the full path recorded.
    const int error = getcwd_common(covered, rootvnode, &at, buffer->text, GETCWD_NO_LIMIT, 0, l);
    if (error == 0) {
        // Touched only after success: a failed search leaves the former name in place.
        memset(to, 0, room);
        strlcpy(to, at, room);
    }
    pool_cache_put(pnbuf_cache, buffer);
    return error;
}

// A null `on` or `from` leaves that name as it was. Over a covered directory `on` merely tells
// that the name is wanted, and its text is not used; without one, as for the root, it is copied.
// After an error the type's name has been replaced already.
int set_statvfs_info(const char *on, int onspace, const char *from, int fromspace, const char *type,
                     mount *mp, lwp *l)
{
    statvfs &info = mp->mnt_stat;
    strlcpy(info.f_fstypename, type, sizeof(info.f_fstypename));
    if (on) {
        vnode *covered = mp->mnt_vnodecovered;
        const std::size_t room = sizeof(info.f_mntonname);
        if (int error = covered ? tell_place(covered, info.f_mntonname, room, l)
                                : copy_name(on, onspace, info.f_mntonname, room))
            return error;
    }
    return from ? copy_name(from, fromspace, info.f_mntfromname, sizeof(info.f_mntfromname)) : 0;
}

int VFS_MOUNT(mount *mp, user_ptr<const char> path, void *data, std::size_t *length)
{
    return mp->mnt_op->vfs_mount(mp, path, data, length);
}
int VFS_START(mount *mp, int flags)
{
    return mp->mnt_op->vfs_start(mp, flags);
}
int VFS_UNMOUNT(mount *mp, int flags)
{
    return mp->mnt_op->vfs_unmount(mp, flags);
}
// With LK_EXCLUSIVE the vnode comes back locked, and mount_checkdirs() ends with vput();
// vfs_enter_root() passes LK_NONE and has just the reference to care for.
int VFS_ROOT(mount *mp, int lktype, vnode **vpp)
{
    return mp->mnt_op->vfs_root(mp, lktype, vpp);
}
int VFS_QUOTACTL(mount *mp, quotactl_args *args)
{
    return mp->mnt_op->vfs_quotactl(mp, args);
}
int VFS_STATVFS(mount *mp, statvfs *sbp)
{
    return mp->mnt_op->vfs_statvfs(mp, sbp);
}
int VFS_SYNC(mount *mp, int waitfor, kauth_cred *cred)
{
    return mp->mnt_op->vfs_sync(mp, waitfor, cred);
}
int VFS_FHTOVP(mount *mp, fid *id, int lktype, vnode **vpp)
{
    return mp->mnt_op->vfs_fhtovp(mp, id, lktype, vpp);
}
// The mount is taken from the vnode, so the caller must keep the vnode from being moved off it
// meanwhile.
int VFS_VPTOFH(vnode *vp, fid *id, std::size_t *size)
{
    return vp->v_mount->mnt_op->vfs_vptofh(vp, id, size);
}
int VFS_SNAPSHOT(mount *mp, vnode *vp, timespec *time)
{
    return mp->mnt_op->vfs_snapshot(mp, vp, time);
}
int VFS_EXTATTRCTL(mount *mp, int command, vnode *vp, int attrnamespace, const char *name)
{
    return mp->mnt_op->vfs_extattrctl(mp, command, vp, attrnamespace, name);
}
// A vnode that is passed comes locked and is unlocked even though the call fails. start_extattr()
// passes null, and on this error it clears MNT_EXTATTR.
int vfs_stdextattrctl(mount *, int, vnode *vp, int, const char *)
{
    if (vp)
        VOP_UNLOCK(vp);
    return EOPNOTSUPP;
}
int VFS_SUSPENDCTL(mount *mp, int command)
{
    return mp->mnt_op->vfs_suspendctl(mp, command);
}
