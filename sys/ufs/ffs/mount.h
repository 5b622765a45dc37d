/* Between the mounting of a volume and its superblock. */
#pragma once

#include "ufs/ufs/inode.h"

struct modinfo;

extern const modinfo ffs_modinfo;
extern vfsops ffs_vfsops;

void ffs_free_old_parts(ufsmount *);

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
        const std::int64_t count = fragments - i < fs->fs_frag ? fragments - i : std::int64_t{fs->fs_frag};
        visit(fs->fs_csaddr + i, int(i << fs->fs_fshift), int(count << fs->fs_fshift));
    }
}
