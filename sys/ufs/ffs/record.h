/*
 * Inodes' records between the disk and memory, where all are in the form of the second version.
 */
#pragma once

#include "ufs/ufs/inode.h"

void ffs_load_record(const ufsmount *, ufs2_dinode &, const buf *, int slot);

/* Of a record that a new file is going to have. */
struct ffs_old_record {
    mode_t mode;
    bool has_blocks;
    std::uint32_t generation;
};
ffs_old_record ffs_look_at_record(const ufsmount *, const buf *, int slot);
void ffs_store_generation(const ufsmount *, std::uint32_t generation, buf *, int slot);
void ffs_store_record(const ufsmount *, const ufs2_dinode &, buf *, int slot);

/* Whether the record has a symbolic link's text where others have their pointers. */
bool ufs_is_short_link(const ufsmount *, const ufs2_dinode &);
