/* Between what snapshots keep and how they come and go. */
#pragma once

#include "ufs/ffs/snapshot.h"

/* The indirect block with the pointer to a file's block, which is not in the inode. Null: none. */
int ffs_last_indirect(inode *, daddr_t lbn, int flags, buf_guard &, int *index);

/* Before a block changes that was read; of the mount's copy-on-write hooks. */
int ffs_copyonwrite(void *ufsmount, buf *, bool data_valid);

/* Whether the newest snapshot's list says so. */
bool ffs_needs_no_copy(const snap_info *si, daddr_t lbn) REQUIRES(si->si_snaplock);
