/* Between the mounting of a volume and its superblock. */
#pragma once

#include "ufs/ufs/inode.h"

struct journal_place;
struct modinfo;

extern const modinfo ffs_modinfo;
extern vfsops ffs_vfsops;

void ffs_free_old_parts(ufsmount *);

/* For all types of file systems that are such volumes. The first takes over the reference. */
int ffs_mount_device(mount *mp, vnode *devvp) REQUIRES(mp->mnt_updating);
int ffs_unmount(mount *, int flags);
int ffs_statvfs(mount *, statvfs *);
int ffs_become_read_only(mount *mp) REQUIRES(mp->mnt_updating);
int ffs_become_writable(mount *mp) REQUIRES(mp->mnt_updating);

/* The volume as a whole is on the disk, and says so. */
int ffs_write_clean(ufsmount *);
/* If the disk does not take all, a check has to find out whose changes are lost. */
int ffs_flush_device(mount *, int flags);
int ffs_sync(mount *, int waitfor, kauth_cred *);
int ffs_vfs_fsync(vnode *devvp, int flags);
/* All that was written and logged survives a power cut now. Flags of VOP_FSYNC(). */
int ffs_settle(mount *, int flags);

int ufs_vget(mount *, ino_t, int lktype, vnode **);
int ufs_root(mount *, int lktype, vnode **);
int ffs_vptofh(vnode *, fid *, std::size_t *size);
int ffs_fhtovp(mount *, fid *, int lktype, vnode **);

/*
 * Where the superblock says that the journal is. EFTYPE: nothing can be there, or it says nothing.
 */
int ffs_find_log(const mount *, const fs *, vnode *devvp, journal_place *);

int ffs_wapbl_start(mount *mp) REQUIRES(mp->mnt_updating);
int ffs_wapbl_stop(mount *, bool force);

/* From here on the volume changes: by way of a journal, or with a superblock that knows of none. */
int ffs_begin_changes(mount *mp) REQUIRES(mp->mnt_updating);
int ffs_leave_log(mount *); /* and goes on without */
/* Forced, it always ends; what is still to be done then stays in the log. */
int ffs_end_changes(mount *, bool forced);

/* What stands in the journal: opened for reading, brought home, and done with. */
int ffs_wapbl_replay_start(mount *, const fs *, vnode *devvp);
int ffs_wapbl_replay_write(mount *, vnode *devvp);
void ffs_wapbl_replay_finish(mount *);

/* The summary lies in blocks, the last of which may be shorter. */
template <class Visit>
void ffs_each_summary_piece(const fs *fs, Visit visit)
{
    const std::int64_t fragments = ffs_numfrags(fs, ffs_fragroundup(fs, fs->fs_cssize));
    for (std::int64_t i = 0; i < fragments; i += fs->fs_frag) {
        const std::int64_t count =
            fragments - i < fs->fs_frag ? fragments - i : std::int64_t{fs->fs_frag};
        visit(fs->fs_csaddr + i, int(i << fs->fs_fshift), int(count << fs->fs_fshift));
    }
}
