/* What memory has of a volume goes to the disk. */
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "kern/time/clock/timecounter.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/mount.h"
#include "vfs/journal/io.h"
#include "vfs/journal/journal.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/losses.h"
#include "vfs/vnode/spec.h"
#include <utility>

int ffs_write_clean(ufsmount *ump)
{
    fs *fs = ump->um_fs;
    KASSERT(!ump->um_mountp->mnt_wapbl);
    fs->fs_time = time_second; /* a machine without a clock goes on from there */
    if (int error = ffs_cgupdate(ump, MNT_WAIT))
        return error;
    if (fs->fs_clean & FS_WASCLEAN) {
        if (int error = wapbl_cache_sync(ump->um_devvp))
            return error;
        fs->fs_clean = FS_ISCLEAN;
        fs->fs_fmod = 0;
        if (int error = ffs_sbupdate(ump, MNT_WAIT)) {
            fs->fs_clean = FS_WASCLEAN;
            return error;
        }
    }
    const int error = wapbl_cache_sync(ump->um_devvp);
    if (!(fs->fs_flags & FS_DOWAPBL))
        return 0; /* all else was safe before, or the volume had not been clean anyway */
    /* Only now: half a superblock could say that there is neither a journal nor a clean volume. */
    if (error)
        return error;
    fs->fs_flags &= ~FS_DOWAPBL;
    return ffs_sbupdate(ump, MNT_WAIT);
}

int ffs_flush_device(mount *mp, int flags)
{
    ufsmount *ump = VFSTOUFS(mp);
    /* With the device locked, the file system would be busy that has its name. */
    int error = vflushbuf(ump->um_devvp, flags);
    if (error == 0 && !(flags & FSYNC_NOLOG))
        error = journal_flush(mp, flags & FSYNC_WAIT);
    if (!error && flags & FSYNC_WAIT) {
        const int lost = vn_take_loss(ump->um_devvp), lost_before = std::exchange(mp->mnt_loss, 0);
        error = lost ? lost : lost_before;
    }
    if (error)
        ffs_want_check(ump);
    return error;
}

/* Whether a vnode has anything to write, as far as the kind of sync goes. */
static bool ffs_sync_selector(void *context, vnode *vp)
{
    const int waitfor = *static_cast<int *>(context);
    if (!vp->v_data || vp->v_type == VNON)
        return false;
    return VTOI(vp)->i_state & IN_TO_WRITE ||
           (waitfor != MNT_LAZY &&
            (has_dirty_blocks(vp) || vp->v_iflag & VI_ONWORKLST || vp->v_numoutput > 0));
}

/* Who has the file system suspended writes all that is left, and others have written the pages. */
static int sync_vnode(vnode *vp, int waitfor, kauth_cred *cred)
{
    const int flags = FSYNC_NOLOG | (waitfor == MNT_WAIT ? int{FSYNC_WAIT} : 0) |
                      (fstrans_is_owner(vp->v_mount) ? 0 : int{FSYNC_NOPAGES});
    if (vn_lock(vp, LK_EXCLUSIVE | (waitfor == MNT_LAZY ? int{LK_NOWAIT} : 0)))
        return 0;
    int error;
    if (waitfor == MNT_LAZY) {
        journal_transaction transaction(vp->v_mount);
        error =
            transaction.error() ? transaction.error() : ffs_update(vp, nullptr, nullptr, UPD_CLOSE);
    } else {
        error = VOP_FSYNC(vp, cred, flags, 0, 0);
    }
    VOP_UNLOCK(vp);
    /* A device's blocks are on another disk, which may be silent. */
    if (waitfor == MNT_NOWAIT && !vp->v_mount->mnt_wapbl && vp->v_type != VBLK)
        vn_wait_for_blocks(vp);
    return error;
}

int ffs_sync(mount *mp, int waitfor, kauth_cred *cred)
{
    ufsmount *ump = VFSTOUFS(mp);
    fs *fs = ump->um_fs;
    KASSERT(!fs->fs_fmod || !fs->fs_ronly);
    int error = 0;
    {
        vnode_walk walk(mp);
        while (vnode *vp = walk.next(ffs_sync_selector, &waitfor)) {
            if (int failed = sync_vnode(vp, waitfor, cred))
                error = failed;
            vrele(vp);
        }
    }
    const vnode *devvp = ump->um_devvp;
    if (waitfor != MNT_LAZY && (devvp->v_numoutput > 0 || has_dirty_blocks(devvp)))
        if (int failed =
                ffs_flush_device(mp, FSYNC_NOLOG | (waitfor == MNT_WAIT ? int{FSYNC_WAIT} : 0)))
            error = failed;
    /* A machine without a clock goes on from the root's time, even if nobody writes there. */
    constexpr time_t day = 86400;
    const bool has_old_time = mp->mnt_flag & MNT_ROOTFS && !fs->fs_ronly &&
                              (fs->fs_time > time_second || fs->fs_time <= time_second - day);
    if (fs->fs_fmod || has_old_time) {
        journal_transaction transaction(mp);
        fs->fs_fmod = 0;
        fs->fs_time = time_second;
        if (int failed = transaction.error() ? transaction.error() : ffs_cgupdate(ump, waitfor)) {
            fs->fs_fmod = 1;
            error = failed;
        }
    }
    if (waitfor == MNT_NOWAIT && !mp->mnt_wapbl)
        vn_wait_for_blocks(ump->um_devvp);
    int failed = journal_flush(mp, waitfor == MNT_WAIT);
    /*
     * The syncer writes files between two commits, and the next one may be long in coming. Nor is
     * there one each time that somebody calls sync(), after which he may cut the power.
     */
    if (failed == 0 && waitfor != MNT_WAIT)
        failed = wapbl_cache_sync_late(ump->um_devvp);
    return failed ? failed : error;
}

int ffs_settle(mount *mp, int flags)
{
    if (mp->mnt_wapbl)
        return flags & FSYNC_WAIT ? mp->mnt_wapbl_op->wo_wapbl_settle(mp->mnt_wapbl)
                                  : journal_flush(mp, false);
    return flags & FSYNC_CACHE ? wapbl_cache_sync(VFSTOUFS(mp)->um_devvp) : 0;
}

int ffs_vfs_fsync(vnode *devvp, int flags)
{
    if (int error = vflushbuf(devvp, flags))
        return error;
    constexpr int later = FSYNC_DATAONLY | FSYNC_LAZY | FSYNC_NOLOG;
    if (!(flags & later))
        if (int error = journal_flush(spec_node_getmountedfs(devvp), flags & FSYNC_WAIT))
            return error;
    return flags & FSYNC_CACHE ? wapbl_cache_sync(devvp) : 0;
}
