/* What snapshots rely on is kept for them. */
#include "ufs/ffs/snapshot.h"

#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "lib/libkern/minmax.h"
#include "ufs/ffs/group.h"
#include "ufs/ffs/record.h"
#include "ufs/ffs/snapshot_life.h"
#include "ufs/ufs/bmap.h"
#include "vfs/journal/io.h"

/* --- Pointers. --- */

int ffs_last_indirect(inode *ip, daddr_t lbn, int flags, buf_guard &bp, int *index)
{
    // Goes down from the inode's pointer for that level to the indirect block whose entry `*index`
    // is the one for lbn. Success with an empty `bp` means that a block on the way is missing, so
    // callers have to test it before they use the index.
    indirect_path path;
    if (int error = ufs_getlbns(ip->i_ump, lbn, &path))
        return error;
    std::int64_t address = ip->i_din.ib[path.level];
    for (int i = 0; i < path.count() && address != 0; i++) {
        // The flags are for the last block alone, as the ones above it are just read.
        const bool is_last = i == path.level;
        if (int error =
                ffs_read_indirect(ip, path.steps[i].lbn, address, is_last ? flags : 0, bp.out()))
            return error;
        *index = path.steps[i].index;
        if (!is_last)
            address = ufs_pointer(ip->i_ump, bp, *index);
    }
    // After a gap further down, `bp` still holds the block above it, which callers would take for
    // the last one.
    if (address == 0)
        bp.release();
    return 0;
}

// A missing indirect block reads as pointer 0, like a missing entry. For a snapshot, 0 means that
// it has no copy and shows the block where the volume has it.
static int read_pointer(inode *ip, daddr_t lbn, std::int64_t *pointer)
{
    if (lbn < UFS_NDADDR) {
        *pointer = ip->i_din.db[lbn];
        return 0;
    }
    buf_guard bp;
    int index;
    if (int error = ffs_last_indirect(ip, lbn, 0, bp, &index))
        return error;
    *pointer = bp ? ufs_pointer(ip->i_ump, bp, index) : 0;
    return 0;
}

/* Its own record, past `i_state`: others may write it at the same time. */
static int write_record(inode *ip)
{
    // The block has the records of other inodes too, so it is read first and just this slot is
    // replaced.
    buf *bp;
    if (int error = bread(ip->i_ump->um_devvp, ip->i_block, ip->fs()->fs_bsize, B_MODIFY, &bp))
        return error;
    ffs_store_record(ip->i_ump, ip->i_din, bp, ip->i_slot);
    return bwrite(bp);
}

/* ENOENT: the indirect block for it is missing. */
static int write_pointer(inode *ip, daddr_t lbn, std::int64_t pointer)
{
    if (lbn < UFS_NDADDR) {
        // This changes memory alone: the caller has to follow with write_record(). A pointer in an
        // indirect block is written at once.
        ip->i_din.db[lbn] = pointer;
        return 0;
    }
    buf_guard bp;
    int index;
    if (int error = ffs_last_indirect(ip, lbn, B_MODIFY, bp, &index))
        return error;
    if (!bp)
        return ENOENT;
    ufs_set_pointer(ip->i_ump, bp, index, pointer);
    // bwrite() releases the buffer, so the guard has to give it up.
    return bwrite(bp.keep());
}

/* --- Copies. --- */

namespace
{

/* A block as the disk has it, read once if anybody wants it. */
class old_block
{
public:
    /* With `data`, it is in memory already. */
    old_block(ufsmount *ump, daddr_t lbn, char *data) : ump_(ump), lbn_(lbn), data_(data) {}
    // Data that came from the caller is not freed, and own_ is freed even if reading into it
    // failed.
    ~old_block()
    {
        if (own_)
            kmem_free(own_, ump_->um_fs->fs_bsize);
    }
    // A second object with the same own_ would free it twice.
    old_block(const old_block &) = delete;
    old_block &operator=(const old_block &) = delete;

    int copy_to(inode *snapshot);

private:
    int read();

    ufsmount *ump_;
    daddr_t lbn_;
    char *data_, *own_ = nullptr;
};

} // namespace

int old_block::read()
{
    const fs *fs = ump_->um_fs;
    const std::int64_t address = ffs_blkstofrags(fs, lbn_);
    // The volume may end within its last block. With 8 fragments to a block and fs_size 1003,
    // block 125 starts at 1000 and has 3 to read; the rest of the copy stays zero.
    const std::int64_t fragments = min(std::int64_t{fs->fs_frag}, fs->fs_size - address);
    own_ = static_cast<char *>(kmem_zalloc(fs->fs_bsize, KM_SLEEP));
    if (int error = wapbl_read(own_, std::size_t(fragments << fs->fs_fshift), ump_->um_devvp,
                               ffs_fragtodb(fs, address)))
        return error;
    data_ = own_;
    return 0;
}

/* The copy is on the disk before a commit, or else the synchronous write, says where it is. */
int old_block::copy_to(inode *snapshot)
{
    const fs *fs = ump_->um_fs;
    if (!data_)
        if (int error = read())
            return error;
    // No buffer is asked for, so the new block's address has to be looked up in the pointer
    // afterwards.
    if (int error = ffs_balloc(ITOV(snapshot), ffs_lblktosize(fs, lbn_), fs->fs_bsize, FSCRED,
                               BA_SYNC, nullptr))
        return error;
    std::int64_t address;
    if (int error = read_pointer(snapshot, lbn_, &address))
        return error;
    if (int error = wapbl_write(data_, fs->fs_bsize, ump_->um_devvp, ffs_fragtodb(fs, address)))
        return error;
    return write_record(snapshot);
}

/* Without a look at the pointers: the block has copies. */
static bool is_known(const ufsmount *ump, daddr_t lbn)
{
    const fs *fs = ump->um_fs;
    const std::uint32_t group = ffs_dtog(fs, ffs_blkstofrags(fs, lbn));
    if (ffs_fragstoblks(fs, ffs_cgtod(fs, group)) == lbn)
        return true;
    for (const std::int64_t block : ump->um_snapinfo->si_inode_blocks)
        if (block == lbn)
            return true;
    return false;
}

int ffs_copyonwrite(void *argument, buf *bp, bool data_valid)
{
    auto *ump = static_cast<ufsmount *>(argument);
    const fs *fs = ump->um_fs;
    const std::int64_t address = ffs_dbtofrag(fs, bp->b_blkno);
    const daddr_t lbn = ffs_fragstoblks(fs, address);
    // The thread in si_owner gets by below without a copy and without taking the guard.
    snap_info *si = ump->um_snapinfo;
    /* What is written without having been read is new, or has another place since. */
    if (!data_valid || si->si_owner == curlwp || !ffs_has_snapshots(ump) || bp->b_blkno < 0 ||
        address >= fs->fs_size || is_known(ump, lbn))
        return 0;

    // The buffer can serve as the copy if it is exactly one block. A smaller or shifted one has
    // just a part, so the whole block is read from the disk.
    const bool is_whole = bp->b_bcount == fs->fs_bsize && ffs_fragnum(fs, address) == 0;
    const snapshot_guard guard(si);
    if (ffs_needs_no_copy(si, lbn))
        return 0;
    old_block old(ump, lbn, is_whole ? static_cast<char *>(bp->b_data) : nullptr);
    for (inode &snapshot : si->si_snapshots) {
        std::int64_t pointer;
        int error = read_pointer(&snapshot, lbn, &pointer);
        // Marks such as BLK_NOCOPY are not 0 either, and need no copy. The first snapshot without
        // one causes the read, and later ones share the data.
        if (error == 0 && pointer == 0)
            error = old.copy_to(&snapshot);
        if (error)
            return error;
    }
    return 0;
}

/* --- Blocks of files. --- */

bool ffs_is_shown(ufsmount *ump, std::int64_t address)
{
    snap_info *si = ump->um_snapinfo;
    if (!ffs_has_snapshots(ump) || si->si_owner == curlwp)
        return false;
    const snapshot_guard guard(si);
    for (inode &snapshot : si->si_snapshots) {
        std::int64_t pointer;
        // A pointer that cannot be read counts as shown, which is the cautious answer.
        if (read_pointer(&snapshot, ffs_fragstoblks(ump->um_fs, address), &pointer) || pointer == 0)
            return true;
    }
    return false;
}

/* The snapshot has the block now, in its place. */
static int hand_over(inode *snapshot, std::int64_t address)
{
    const fs *fs = snapshot->fs();
    // A snapshot's block number is that of the volume: with 8 fragments to a block, address 1000
    // becomes pointer 125. The pointer goes first, so that a failure leaves the block count as it
    // was.
    if (int error = write_pointer(snapshot, ffs_fragstoblks(fs, address), address))
        return error;
    snapshot->i_din.blocks += ffs_btodb(fs->fs_bsize);
    return write_record(snapshot);
}

/* Where nobody else has any of a block, a part of it becomes the whole, or that the part again. */
static bool take_rest(ufsmount *ump, std::int64_t address, int size, bool take)
{
    // `true` stands for free in the group's map. If 2 fragments from number 3 on are being freed
    // in a block of 8, then 0 to 2 and 5 to 7 must be free to be taken, or in use to be given
    // back.
    const fs *fs = ump->um_fs;
    cylinder_group group(ump, ffs_dtog(fs, address));
    if (group.error())
        return false;
    const std::int32_t block = ffs_dtogd(fs, ffs_blknum(fs, address));
    const int from = int(ffs_fragnum(fs, address)), end = from + int(ffs_numfrags(fs, size));
    // Both sides are checked before either changes, so a refusal leaves the group untouched.
    if (!group.all_are(block, from, take) || !group.all_are(block + end, fs->fs_frag - end, take))
        return false;
    mutex_guard guard(ump->um_lock);
    if (from > 0)
        group.change(block, from, !take);
    if (end < fs->fs_frag)
        group.change(block + end, fs->fs_frag - end, !take);
    return true;
}

int ffs_check_copies(inode *ip)
{
    ufsmount *ump = ip->i_ump;
    const fs *fs = ump->um_fs;
    if (!ffs_has_snapshots(ump) || ip->i_din.flags & SF_SNAPSHOT)
        return 0;
    int needed = 0;
    // Four free blocks are wanted for each snapshot: with two of them, 8 suffice and 7 lead to the
    // closer look below.
    for (const std::uint32_t snapshot : fs->fs_snapinum)
        needed += snapshot ? 4 : 0;
    if (fs->fs_cstotal.cs_nbfree >= needed)
        return 0;
    // Changing the inode also changes the block with its record, which may need a copy itself.
    bool shown = ffs_is_shown(ump, ffs_dbtofrag(fs, ip->i_block));
    // A short link has text in place of addresses, which must not be looked up.
    if (ip->i_din.blocks != 0 && !ufs_is_short_link(ump, ip->i_din))
        for (const std::int64_t address : ip->i_din.db)
            shown = shown ||
                    (address != 0 && ufs_is_address(fs, address) && ffs_is_shown(ump, address));
    return shown ? ENOSPC : 0;
}

bool ffs_snapblkfree(ufsmount *ump, std::int64_t address, int size)
{
    // True tells the caller not to free the block: a snapshot has taken it over, or an error left
    // its state in doubt. False means that no snapshot needs it where it is.
    const fs *fs = ump->um_fs;
    const daddr_t lbn = ffs_fragstoblks(fs, address);
    snap_info *si = ump->um_snapinfo;
    if (!ffs_has_snapshots(ump) || si->si_owner == curlwp)
        return false;
    const snapshot_guard guard(si);
    old_block old(ump, lbn, nullptr);
    for (inode &snapshot : si->si_snapshots) {
        std::int64_t pointer;
        int error = read_pointer(&snapshot, lbn, &pointer);
        if (error == 0 && pointer == BLK_SNAP) {
            error = write_pointer(&snapshot, lbn, BLK_NOCOPY);
            // write_pointer() has written an indirect block already, but a direct pointer is still
            // in memory alone.
            if (error == 0 && lbn < UFS_NDADDR)
                error = write_record(&snapshot);
        } else if (error == 0 && pointer == 0) {
            /* Those that follow go on to read the block where it is. */
            const bool is_part = size < fs->fs_bsize;
            // Handing over saves a copy, but a snapshot takes whole blocks, so a part needs its
            // neighbours first. If they are in use, or the handing over fails, a copy is made
            // instead.
            if (!is_part || take_rest(ump, address, size, true)) {
                if (hand_over(&snapshot, ffs_blknum(fs, address)) == 0)
                    return true;
                if (is_part)
                    take_rest(ump, address, size, false);
            }
            error = old.copy_to(&snapshot);
        }
        if (error) {
            // Freed now, the block could be reused while a snapshot still shows it. Losing the
            // space is the lesser harm.
            ffs_damaged(ump, "block %lld stays in use for a snapshot, error %d", address, error);
            return true;
        }
    }
    return false;
}
