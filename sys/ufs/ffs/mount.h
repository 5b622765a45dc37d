/* Between the mounting of a volume and its superblock. */
#pragma once

#include "ufs/ufs/inode.h"

struct modinfo;

extern const modinfo ffs_modinfo;
extern vfsops ffs_vfsops;

void ffs_free_old_parts(ufsmount *);

/* The volume as a whole is on the disk, and says so. */
int ffs_write_clean(ufsmount *);
/* If the disk does not take all, a check has to find out whose changes are lost. */
int ffs_flush_device(const mount *, kauth_cred *, int flags);
int ffs_sync(mount *, int waitfor, kauth_cred *);
int ffs_vfs_fsync(vnode *devvp, int flags);

int ufs_vget(mount *, ino_t, int lktype, vnode **);
int ufs_root(mount *, int lktype, vnode **);
int ffs_vptofh(vnode *, fid *, std::size_t *size);
int ffs_fhtovp(mount *, fid *, int lktype, vnode **);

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
