/* Snapshots are found when their volume is mounted, are read, and go with their last name. */
#include "ufs/ffs/snapshot_life.h"

#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/mount.h"
#include "ufs/ufs/bmap.h"
#include "uvm/uio.h"
#include "vfs/journal/journal.h"
#include "vfs/mount/fstrans.h"

/* --- The list of blocks that need no copy. --- */

/* A longer one is not worth its memory. */
static constexpr std::int64_t LONGEST_LIST = 65536;

// Either the whole length arrives or it fails: a read that ends early without an error still
// leaves a rest in `uio_resid`, which becomes EIO. `read_list` so never looks at memory that was
// only partly filled.
static int read_numbers(vnode *vp, off_t offset, void *data, std::size_t length)
{
    buffer_uio uio(UIO_READ, data, length, offset);
    const int error = ffs_snapshot_read(vp, &uio, IO_ALTSEMANTICS);
    return error || uio.uio_resid == 0 ? error : EIO;
}

/* Null: it has none that can be used. */
static disk_i64 *read_list(vnode *vp)
{
    const fs *fs = VTOI(vp)->fs();
    // The list lies directly behind the blocks that the snapshot shows. With 1000 of them and
    // 16384 bytes in each, it begins at byte 16384000.
    const off_t offset = ffs_lblktosize(fs, ffs_blocks_shown(fs));
    disk_i64 count;
    if (int error = read_numbers(vp, offset, &count, sizeof(count))) {
        printf("ffs_snapshot_mount: read_1 failed %d\n", error);
        return nullptr;
    }
    // The count includes its own place, as the entries begin at 1, so a count of 1 is an empty
    // list. The upper bound has to be checked before memory is taken, since the number comes from
    // the disk: 65536 numbers of 8 bytes are 512 KiB already.
    if (count <= 1 || count > LONGEST_LIST)
        return nullptr;
    auto *list = kmem_alloc_array<disk_i64>(std::size_t(count));
    if (int error = read_numbers(vp, offset, list, std::size_t(count) * sizeof(*list))) {
        printf("ffs_snapshot_mount: read_2 failed %d\n", error);
        kmem_free_array(list, std::size_t(count));
        return nullptr;
    }
    // The second read brought the count once more. `free_list` takes the size of the memory from
    // here and the search takes its end from here, so it must be the number that the memory was
    // allocated with.
    list[0] = count; /* as it was checked */
    return list;
}

static void free_list(inode *ip)
{
    if (ip->i_snapblocks)
        kmem_free_array(ip->i_snapblocks, std::size_t(ip->i_snapblocks[0]));
    ip->i_snapblocks = nullptr;
}

// A binary search, which needs the entries in ascending order. The newest snapshot is the last of
// the list. Without a snapshot or a usable list the answer is false for each block.
bool ffs_needs_no_copy(const snap_info *si, daddr_t lbn)
{
    const inode *newest = si->si_snapshots.last();
    const disk_i64 *list = newest ? newest->i_snapblocks : nullptr;
    if (!list)
        return false;
    // The range includes `from` but not `end`. With a count of 5 the entries are 1 to 4: the
    // middle is first 3, then 4 for a greater number, then `from` is 5 and the search ends.
    std::int64_t from = 1, end = list[0];
    while (from < end) {
        const std::int64_t middle = (from + end) / 2;
        if (list[middle] == lbn)
            return true;
        if (list[middle] < lbn)
            from = middle + 1;
        else
            end = middle;
    }
    return false;
}

/* --- Mounted and unmounted. --- */

/* With the file's number still to be looked at. */
static void drop_from_superblock(ufsmount *ump, int at)
{
    // `ffs_sbupdate` copies the superblock under the same lock, so no half-moved list gets to the
    // disk. The numbers stay without gaps, because the first 0 ends the list for who mounts: 7, 9,
    // 12 without place 1 becomes 7, 12, 0.
    mutex_guard guard(ump->um_lock);
    disk_u32 *numbers = ump->um_fs->fs_snapinum;
    for (; at + 1 < SNAPSHOTS; at++)
        numbers[at] = std::uint32_t{numbers[at + 1]};
    numbers[SNAPSHOTS - 1] = 0;
}

static bool is_listed(const snap_info *si, const inode *ip) REQUIRES(si->si_snaplock)
{
    for (const inode &snapshot : si->si_snapshots)
        if (&snapshot == ip)
            return true;
    return false;
}

// The file must be long enough for all blocks that it shows. One that is on the list already is
// refused too, so a number that the superblock has twice is taken once.
static bool is_good(const snap_info *si, const vnode *vp) HAS_IT_ALONE
{
    const inode *ip = VTOI(vp);
    const fs *fs = ip->fs();
    return vp->v_type == VREG && ffs_is_snapshot(ip) && ip->i_din.nlink > 0 &&
           ip->i_din.size >= std::uint64_t(ffs_lblktosize(fs, ffs_blocks_shown(fs))) &&
           !is_listed(si, ip);
}

/* False: it is none. */
static bool add_snapshot(mount *mp, snap_info *si, std::uint32_t number, int at) HAS_IT_ALONE
{
    const fs *fs = VFSTOUFS(mp)->um_fs;
    vnode *vp = nullptr;
    // A number that can't be an inode of this volume isn't looked up; `vp` stays null and the
    // number is dropped below. If reading fails, true is returned and the number stays in the
    // superblock, as nothing is known about the file.
    if (int error = ffs_has_inode(fs, number) ? ufs_vget(mp, number, LK_EXCLUSIVE, &vp) : 0) {
        printf("ffs_snapshot_mount: vget failed %d\n", error);
        return true;
    }
    if (!vp || !is_good(si, vp)) {
        printf("ffs_snapshot_mount: non-snapshot inode %d\n", int(number));
        if (vp)
            vput(vp);
        return false;
    }
    inode *ip = VTOI(vp);
    ip->i_snapblocks = read_list(vp);
    // The inode's address on the disk becomes the number of the volume's block that has it. The
    // index is the place in the superblock, which differs from that in the list once an inode
    // before it couldn't be read.
    si->si_inode_blocks[at] = ffs_fragstoblks(fs, ffs_dbtofrag(fs, ip->i_block));
    si->si_snapshots.push_back(ip);
    vp->v_vflag |= VV_SYSTEM;
    VOP_UNLOCK(vp); /* the reference is the list's */
    return true;
}

void ffs_snapshot_mount(mount *mp) HAS_IT_ALONE
{
    ufsmount *ump = VFSTOUFS(mp);
    const fs *fs = ump->um_fs;
    if (fs->fs_snapinum[0] == 0)
        return;
    auto *si = kmem_new<snap_info>();
    si->si_snapshots.init();
    mutex_init(&si->si_snaplock, MUTEX_DEFAULT, IPL_NONE);
    // After a drop the next number has moved to place `i`, so `i` stays. The loop still ends, as
    // each drop puts a 0 in at the end.
    for (int i = 0; i < SNAPSHOTS && fs->fs_snapinum[i] != 0;)
        if (add_snapshot(mp, si, fs->fs_snapinum[i], i))
            i++;
        else
            drop_from_superblock(ump, i);
    // The list is complete before others can find it, and the hook, which gets `ump`, comes last.
    ump->um_snapinfo = si;
    fscow_establish(mp, ffs_copyonwrite, ump);
}

void ffs_snapshot_unmount(mount *mp) HAS_IT_ALONE
{
    ufsmount *ump = VFSTOUFS(mp);
    snap_info *si = ump->um_snapinfo;
    if (!si)
        return;
    // The hook goes first, so that no write comes to the list while it is taken apart.
    fscow_disestablish(mp, ffs_copyonwrite, ump);
    ump->um_snapinfo = nullptr;
    while (inode *ip = si->si_snapshots.first()) {
        si->si_snapshots.remove(ip);
        free_list(ip);
        vnode *vp = ITOV(ip);
        // The flag tells whether the list still has its reference. `ffs_snapgone` clears it and
        // gives the reference up while the inode may still be on the list; without the test it
        // would be given up twice.
        if (vp->v_vflag & VV_SYSTEM) {
            vp->v_vflag &= ~VV_SYSTEM;
            vrele(vp);
        }
    }
    mutex_destroy(&si->si_snaplock);
    kmem_delete(si);
}

/* --- Removed. --- */

void ffs_snapgone(inode *ip)
{
    ufsmount *ump = ip->i_ump;
    vnode *vp = ITOV(ip);
    for (int i = 0; i < SNAPSHOTS; i++)
        if (ump->um_fs->fs_snapinum[i] == ip->i_number) {
            drop_from_superblock(ump, i);
            // `ffs_sync` writes the superblock if this is set. The inode itself stays on the list
            // of snapshots until `ffs_snapremove`.
            ump->um_fs->fs_fmod = 1;
            break;
        }
    if (!(vp->v_vflag & VV_SYSTEM))
        return;
    vp->v_vflag &= ~VV_SYSTEM;
    vrele(vp); /* the list's; the caller has another one */
}

static void retire_snapshot(inode *ip)
{
    snap_info *si = ip->i_ump->um_snapinfo;
    // The guard takes a null `si` as well, so it can stand before the test. With the lock held
    // nobody is searching the list of blocks that is freed here.
    const snapshot_guard guard(si);
    if (!si || !is_listed(si, ip))
        return;
    si->si_snapshots.remove(ip);
    free_list(ip);
}

/* Its own blocks are left, which are given up as any file's. */
int ffs_snapremove(vnode *vp)
{
    inode *ip = VTOI(vp);
    const fs *fs = ip->fs();
    // First of all, so that nobody puts copies into the file while its pointers are changed below.
    retire_snapshot(ip);
    /* Behind these, where a damaged file may go on for very long, there are no marks. */
    const std::int64_t blocks = ffs_blocks_shown(fs);
    // Each step is one indirect block, and each has its own transaction, which keeps them small.
    // With 2048 pointers in a block the steps begin at 12, 2060, 4108 and so on.
    for (daddr_t lbn = UFS_NDADDR; lbn < blocks; lbn += fs->fs_nindir) {
        journal_transaction transaction(vp->v_mount);
        if (transaction.error())
            return transaction.error();
        buf_guard bp;
        int index;
        if (ffs_last_indirect(ip, lbn, B_MODIFY, bp, &index) || !bp)
            continue;
        for (int i = 0; i < fs->fs_nindir; i++)
            if (ffs_is_mark(fs, ufs_pointer(ip->i_ump, bp, i)))
                ufs_set_pointer(ip->i_ump, bp, i, 0);
        // `keep` takes the buffer from the guard, because `bwrite` releases it.
        bwrite(bp.keep());
    }
    journal_transaction transaction(vp->v_mount);
    if (transaction.error())
        return transaction.error();
    for (disk_i64 &pointer : ip->i_din.db)
        if (ffs_is_mark(fs, pointer))
            pointer = 0;
    // The flags go only after the marks. If a transaction can't begin before this, the file is
    // still a snapshot by its flags and the work can be done again: pointers that are 0 already
    // stay so.
    ip->i_din.flags &= ~(SF_SNAPSHOT | SF_SNAPINVAL);
    ip->i_state |= IN_CHANGED;
    return ffs_update(vp, nullptr, nullptr, UPD_WAIT);
}
