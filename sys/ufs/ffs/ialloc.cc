/*
 * Inodes for new files. Files stay in their directory's group, directories spread over all groups,
 * so that files and their blocks are close to each other and none of the groups fills up early.
 */
#include "abi/errno.h"
#include "kern/base/printf.h"
#include "kern/entropy/cprng.h"
#include "lib/libkern/bytes.h"
#include "lib/libkern/minmax.h"
#include "ufs/ffs/group.h"
#include "vfs/journal/io.h"
#include "vfs/journal/journal.h"
#include <bit>

static std::uint32_t random_number()
{
    std::uint32_t number;
    cprng_fast(&number, sizeof(number));
    return number;
}

/* The first group from one on that is good enough; `otherwise` if none is. */
template <class Good>
static std::uint32_t group_from(const fs *fs, std::uint32_t start, std::uint32_t otherwise,
                                Good good)
{
    for (std::uint32_t i = 0; i < fs->fs_ncg; i++) {
        const std::uint32_t group = (start + i) % fs->fs_ncg;
        if (good(fs->fs_csp[group], group))
            return group;
    }
    return otherwise;
}

/* Directories of the root are expected to grow large, and to have little to do with each other. */
static std::uint32_t group_below_root(const fs *fs, std::int64_t inodes, std::int64_t blocks)
{
    const std::uint32_t start = random_number() % fs->fs_ncg;
    std::uint32_t best = start;
    std::int32_t fewest = fs->fs_ipg;
    group_from(fs, start, 0, [&](const csum &summary, std::uint32_t group) {
        if (summary.cs_ndir < fewest && summary.cs_nifree >= inodes &&
            summary.cs_nbfree >= blocks) {
            fewest = summary.cs_ndir;
            best = group;
        }
        return false;
    });
    return best;
}

/* A directory stays near its parent while there is room for what it will probably hold. */
static std::uint32_t group_for_directory(const inode *parent)
{
    const fs *fs = parent->fs();
    const std::int64_t groups = fs->fs_ncg;
    const std::int64_t inodes = fs->fs_cstotal.cs_nifree / groups;
    const std::int64_t blocks = fs->fs_cstotal.cs_nbfree / groups;
    const std::int64_t directories = fs->fs_cstotal.cs_ndir / groups;
    if (parent->i_number == UFS_ROOTINO)
        return group_below_root(fs, inodes, blocks);

    const std::int64_t group_size = std::int64_t{fs->fs_fsize} * fs->fs_fpg;
    std::int64_t size = std::int64_t{fs->fs_avgfilesize} * fs->fs_avgfpdir;
    if (directories > 0)
        size = max(size, (group_size - blocks * fs->fs_bsize) / directories);
    std::int64_t in_a_row = group_size < size * 255 ? blocks * fs->fs_bsize / size : 255;
    in_a_row = max(min(in_a_row, std::int64_t{fs->fs_ipg} / fs->fs_avgfpdir), std::int64_t{1});

    const std::int64_t most = min(directories + fs->fs_ipg / 16, std::int64_t{fs->fs_ipg});
    const std::int64_t least_inodes = max(inodes - inodes / 4, std::int64_t{1});
    const std::int64_t least_blocks = max(blocks - blocks / 4, std::int64_t{1});
    const std::uint32_t start = ffs_ino_to_cg(fs, std::uint32_t(parent->i_number));
    const std::uint32_t with_inodes =
        group_from(fs, start, start,
                   [&](const csum &summary, std::uint32_t) { return summary.cs_nifree >= inodes; });
    return group_from(fs, start, with_inodes, [&](const csum &summary, std::uint32_t group) {
        return summary.cs_ndir < most && summary.cs_nifree >= least_inodes &&
               summary.cs_nbfree >= least_blocks && fs->fs_contigdirs[group] < in_a_row;
    });
}

/* The first free inode of a map from `from` on, below `end`. -1: none. */
static std::int32_t free_inode(const std::uint8_t *map, std::int32_t from, std::int32_t end)
{
    const std::size_t start = from / 8, bytes = (end + 7) / 8;
    std::size_t at = start;
    if (map[at] == 0xff) {
        std::size_t left = skpc(0xff, bytes - start, map + start);
        at = bytes - left;
        if (left == 0) {
            left = skpc(0xff, start + 1, map);
            at = start + 1 - left;
        }
        if (left == 0)
            return -1;
    }
    const std::int32_t index = std::int32_t(at * 8) + std::countr_one(map[at]);
    return index < end ? index : -1;
}

/*
 * Inodes of the format's second version are written for the first time when the group needs them,
 * one block at a time. The block is on the disk before the header says that it is, and the header
 * before anybody gets an inode there: a check of the volume looks at no others.
 */
static void initialise_inodes(ufsmount *ump, cylinder_group &group)
{
    const fs *fs = ump->um_fs;
    const std::int32_t first = group->cg_initediblk;
    const std::int64_t address =
        ffs_ino_to_fsba(fs, std::uint32_t(group->cg_index) * fs->fs_ipg + first);
    buf *bp;
    if (ffs_getblk(ump->um_devvp, ffs_fragtodb(fs, address), 0, fs->fs_bsize, true, &bp))
        return;
    auto *inodes = static_cast<ufs2_dinode *>(bp->b_data);
    for (int i = 0; i < fs->fs_inopb; i++)
        inodes[i].gen = (random_number() & 0x7fffffff) / 2 + 1;
    if (bwrite(bp))
        return;
    const mount *mp = ump->um_mountp;
    if (!mp->mnt_wapbl && !(mp->mnt_flag & MNT_ASYNC) && wapbl_cache_sync(ump->um_devvp))
        return;
    group->cg_initediblk = first + fs->fs_inopb;
    group.set_changed();
    group.write();
}

static std::int64_t inode_in_group(ufsmount *ump, std::uint32_t index, std::int64_t preferred,
                                   mode_t mode)
{
    const fs *fs = ump->um_fs;
    if (fs->fs_csp[index].cs_nifree == 0)
        return 0;
    cylinder_group group(ump, index);
    if (group.error())
        return -group.error();
    if (group->cg_cs.cs_nifree <= 0)
        return 0;
    std::int32_t end = fs->fs_ipg;
    if (!ump->um_ufs1) {
        end = group->cg_initediblk;
        if (fs->fs_ipg - group->cg_cs.cs_nifree + fs->fs_inopb > end && end < group->cg_ninodes) {
            initialise_inodes(ump, group);
            if (group.error())
                return -group.error();
            end = group->cg_initediblk;
        }
    }

    std::uint8_t *used = group.inodes_used();
    std::int32_t at = std::int32_t(std::uint32_t(preferred) % std::uint32_t(fs->fs_ipg));
    if (preferred == 0 || at >= end || used[at / 8] >> at % 8 & 1) {
        at = free_inode(used, group->cg_irotor < end ? std::int32_t{group->cg_irotor} : 0, end);
        if (at < 0) {
            ffs_damaged(ump, "no free inode in cylinder group %u", index);
            return 0;
        }
        group->cg_irotor = at;
    }
    used[at / 8] |= 1 << at % 8;
    mutex_guard guard(ump->um_lock);
    group.count_inodes(-1, (mode & S_IFMT) == S_IFDIR ? 1 : 0);
    return std::int64_t{index} * fs->fs_ipg + at;
}

int ffs_valloc(vnode *directory, mode_t mode, kauth_cred *cred, ino_t *number)
{
    const inode *parent = VTOI(directory);
    ufsmount *ump = parent->i_ump;
    fs *fs = ump->um_fs;
    std::int64_t found;
    {
        journal_transaction transaction(ump->um_mountp);
        if (transaction.error())
            return transaction.error();
        const bool is_directory = (mode & S_IFMT) == S_IFDIR;
        std::uint32_t group = parent->group();
        if (is_directory || fs->fs_contigdirs[group] > 0) {
            mutex_guard guard(ump->um_lock);
            if (is_directory)
                group = group_for_directory(parent);
            std::uint8_t &in_a_row = fs->fs_contigdirs[group];
            if (is_directory && in_a_row < 255)
                in_a_row++;
            else if (!is_directory && in_a_row > 0)
                in_a_row--;
        }
        const std::int64_t place = is_directory ? 0 : std::int64_t(parent->i_number);
        found = ffs_hashalloc(fs, group, place, false,
                              [&](std::uint32_t index, std::int64_t preferred) {
                                  return inode_in_group(ump, index, preferred, mode);
                              });
        if (const mount *mp = ump->um_mountp; mp->mnt_wapbl && found > 0)
            mp->mnt_wapbl_op->wo_wapbl_register_inode(mp->mnt_wapbl, ino_t(found), mode);
    }
    if (found < 0)
        return int(-found);
    *number = ino_t(found);
    if (found > 0)
        return 0;
    if (ffs_fserr(ump, cred, "out of inodes"))
        uprintf("\n%s: create/symlink failed, no inodes free\n", fs->fs_fsmnt);
    return ENOSPC;
}
