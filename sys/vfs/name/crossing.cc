/*
 * Steps across a mount point in either direction, and keeps the mount in place only while the
 * vnode on the far side is fetched.
 */
#include "vfs/name/crossing.h"

#include "vfs/mount/fstrans.h"
#include "vfs/mount/mount.h"
#include "vfs/name/namecache.h"

int mounted_root(vnode *covered, vnode **root)
{
    *root = nullptr;
    for (;;) {
        mount *mp = covered->v_mountedhere;
        if (!mp)
            return 0;
        /* Another one may be there when the transaction has begun, or none. */
        const fstrans_guard transaction(mp);
        // `continue` also ends the transaction, so each try begins one on the mount that it has
        // just read.
        if (!fstrans_held(mp) || mp != covered->v_mountedhere)
            continue;
        const int error = VFS_ROOT(mp, LK_NONE, root);
        if (error == 0)
            cache_enter_mount(covered, *root);
        else
            *root = nullptr;
        return error;
    }
}

vnode *covered_directory(vnode *root)
{
    if (!(root->v_vflag & VV_ROOT))
        return nullptr;
    mount *mp = vfs_busy_mount_of(root);
    vnode *covered = mp->mnt_vnodecovered;
    // Referenced before vfs_unbusy, since an unmount may give up the covered vnode after that.
    if (covered)
        vref(covered);
    vfs_unbusy(mp);
    return covered;
}
