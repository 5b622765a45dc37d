/* Blocks and inodes go back to their groups. */
#include "lib/libkern/minmax.h"
#include "ufs/ffs/group.h"
#include "ufs/ffs/snapshot.h"
#include "vfs/journal/journal.h"

/* Fragments of one block, or whole blocks of one group. */
static bool is_on_volume(const fs *fs, std::int64_t address, int size)
{
    // Address 0 means none. With 8 fragments to a block, 3 fragments from the block's fragment 5
    // on pass, as 5 + 3 = 8, but 4 would reach into the next block. Only what starts at fragment 0
    // may be longer than a block, and then in whole blocks.
    return address > 0 && address <= fs->fs_size - ffs_numfrags(fs, size) &&
           ffs_fragoff(fs, size) == 0 &&
           (ffs_fragnum(fs, address) + ffs_numfrags(fs, size) <= fs->fs_frag ||
            (ffs_fragnum(fs, address) == 0 && ffs_blkoff(fs, size) == 0));
}

/*
 * Blocks of one group. If that cannot be read, or has one of them free already, they stay in use
 * until the volume is checked.
 */
int ffs_blkfree_cg(ufsmount *ump, std::int64_t address, int size)
{
    const fs *fs = ump->um_fs;
    cylinder_group group(ump, ffs_dtog(fs, address));
    if (group.error())
        return 0;
    const std::int32_t first = ffs_dtogd(fs, address);
    const std::int32_t end = first + std::int32_t(ffs_numfrags(fs, size));
    // All is looked at before anything is freed, so one fragment that is free already leaves the
    // whole run as it was. Steps end at block boundaries: with 8 to a block, 5 up to 18 is looked
    // at as 3, 8 and 2.
    for (std::int32_t at = first, count; at < end; at += count) {
        count = min(end - at, fs->fs_frag - at % fs->fs_frag);
        if (!group.all_are(at, count, false))
            return ffs_damaged(ump, "block %lld is already free", address + at - first);
    }
    mutex_guard guard(ump->um_lock);
    group.free_run(first, end);
    return 0;
}

static int has_wrong_block(ufsmount *ump, std::int64_t address, ino_t owner)
{
    return ffs_damaged(ump, "inode %llu has block %lld", owner, address);
}

int ffs_blkfree(ufsmount *ump, std::int64_t address, int size, ino_t owner)
{
    if (!is_on_volume(ump->um_fs, address, size))
        return has_wrong_block(ump, address, owner);
    if (!ump->um_discarddata)
        return ffs_blkfree_cg(ump, address, size);
    // The answer 0 says only that the blocks were handed on; what goes wrong with them later does
    // not reach this caller.
    ffs_discard(ump, address, size);
    return 0;
}

int ffs_release(inode *ip, std::int64_t address, int size)
{
    ufsmount *ump = ip->i_ump;
    const mount *mp = ump->um_mountp;
    // A snapshot that takes the block over ends the matter: it is neither freed nor told to the
    // journal.
    if (is_on_volume(ump->um_fs, address, size) && ffs_snapblkfree(ump, address, size))
        return 0;
    // An impossible address goes this way even with a journal, since ffs_blkfree() reports it and
    // answers EIO.
    if (!mp->mnt_wapbl || !is_on_volume(ump->um_fs, address, size))
        return ffs_blkfree(ump, address, size, ip->i_number);
    const fs *fs = ump->um_fs;
    {
        mutex_guard guard(ump->um_lock);
        // Counted as pending until ffs_free_released() takes the same amount off again.
        ump->um_fs->fs_pendingblocks += ffs_btodb(size);
    }
    const bool begins_run =
        mp->mnt_wapbl_op->wo_wapbl_release(mp->mnt_wapbl, ffs_fragtodb(fs, address), size);
    // A run can go on from one group into the next. Then no run begins at the next group's first
    // block, but that group's header changes as well and has to be counted.
    if (begins_run || ffs_dtogd(fs, address) < fs->fs_frag) {
        /* The commit will change its header: the transaction counts what the log must hold. */
        cylinder_group group(ump, ffs_dtog(fs, address));
        if (group.error() == 0)
            group.set_changed();
    }
    return 0;
}

int ffs_release_blocks(inode *ip, std::int64_t address, int count)
{
    ufsmount *ump = ip->i_ump;
    const fs *fs = ump->um_fs;
    // The whole run is checked first, so a bad one gives up none of its blocks.
    if (!is_on_volume(fs, address, count << fs->fs_bshift))
        return has_wrong_block(ump, address, ip->i_number);
    /* Snapshots and disks that are told of free blocks look at each. */
    const bool one_by_one = ffs_has_snapshots(ump) || ump->um_discarddata;
    int error = 0;
    // Goes from the last block to the first, one group's share at a time. If 5 blocks end with the
    // third block of a group, in_group is 3: those 3 go first, then the 2 in the group before.
    // After an error the blocks in front are not released.
    for (int some; count > 0 && error == 0; count -= some) {
        const std::int64_t last = address + ffs_blkstofrags(fs, count - 1);
        const auto in_group = int(ffs_fragstoblks(fs, ffs_dtogd(fs, last))) + 1;
        some = one_by_one ? 1 : min(count, in_group);
        error = ffs_release(ip, last - ffs_blkstofrags(fs, some - 1), some << fs->fs_bshift);
    }
    return error;
}

void ffs_free_released(mount *mp, daddr_t block, std::int64_t length)
{
    ufsmount *ump = VFSTOUFS(mp);
    const fs *fs = ump->um_fs;
    std::int64_t address = ffs_dbtofrag(fs, block);
    {
        mutex_guard guard(ump->um_lock);
        ump->um_fs->fs_pendingblocks -= ffs_btodb(length);
    }
    for (std::int64_t left = ffs_numfrags(fs, length), count; left > 0; left -= count) {
        // ffs_blkfree_cg() handles a single group, so the run is cut where groups end. With 1000
        // fragments to a group, 30 from fragment 990 on become 10 and 20.
        count = min(left, std::int64_t{fs->fs_fpg} - ffs_dtogd(fs, address));
        ffs_blkfree_cg(ump, address, int(count << fs->fs_fshift));
        address += count;
    }
}

int ffs_vfree(ufsmount *ump, ino_t number, mode_t mode)
{
    const fs *fs = ump->um_fs;
    const std::uint32_t ino = std::uint32_t(number), ipg = fs->fs_ipg;
    cylinder_group group(ump, ffs_ino_to_cg(fs, ino));
    // Unlike ffs_blkfree_cg(), this tells the caller when the group cannot be read.
    if (group.error())
        return group.error();
    const std::int32_t index = std::int32_t(ino % ipg);
    std::uint8_t &byte = group.inodes_used()[index / 8];
    // One bit for each inode, set while it is in use: index 11 is bit 3 of byte 1. A clear bit
    // ends the call before any count changes.
    if (!(byte >> index % 8 & 1))
        return ffs_damaged(ump, "inode %u is already free", ino);
    byte &= ~(1 << index % 8);
    // The rotor moves back only, so it is never left beyond the inode just freed.
    if (index < group->cg_irotor)
        group->cg_irotor = index;
    if (const mount *mp = ump->um_mountp; mp->mnt_wapbl)
        mp->mnt_wapbl_op->wo_wapbl_unregister_inode(mp->mnt_wapbl, number);
    mutex_guard guard(ump->um_lock);
    // The mode matters only for its type: a directory also lowers the count of directories.
    group.count_inodes(+1, (mode & S_IFMT) == S_IFDIR ? -1 : 0);
    return 0;
}
