/*
 * Where a file's blocks are. Indirect blocks are in the buffer cache, too: as blocks of the file
 * with negative numbers, which tell the first data block below them and how far below that is.
 */
#pragma once

#include "ufs/ufs/inode.h"

struct indirect_step {
    daddr_t lbn; /* of the indirect block */
    int index;   /* of the pointer in it */
};

/* From an inode's indirect pointer `level` through one to three blocks. */
struct indirect_path {
    int level;
    indirect_step steps[UFS_NIADDR];
    int count() const { return level + 1; }
};

int ufs_getlbns(const ufsmount *, daddr_t lbn, indirect_path *); /* EFBIG */
daddr_t ufs_indirect_lbn(const fs *, int level); /* of the block that the inode points to */
/* The device's block, or -1 for a hole; and how many blocks follow it there. */
int ufs_bmaparray(vnode *, daddr_t lbn, daddr_t *, int *run);
int ufs_bmap(vop_bmap_args *);

/* Pointers in indirect blocks. */
inline std::int64_t ufs_pointer(const ufsmount *ump, const buf *bp, int index)
{
    return ump->um_ufs1 ? static_cast<const disk_i32 *>(bp->b_data)[index]
                        : static_cast<const disk_i64 *>(bp->b_data)[index];
}
inline void ufs_set_pointer(const ufsmount *ump, buf *bp, int index, std::int64_t address)
{
    if (ump->um_ufs1)
        static_cast<disk_i32 *>(bp->b_data)[index] = std::int32_t(address);
    else
        static_cast<disk_i64 *>(bp->b_data)[index] = address;
}
/* A pointer from the disk: 0, or somewhere on the volume. */
inline bool ufs_is_address(const fs *fs, std::int64_t address)
{
    return address >= 0 && address < fs->fs_size;
}
