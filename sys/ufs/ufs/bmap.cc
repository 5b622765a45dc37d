/*
 * Translates a file's block numbers into disk addresses. Direct blocks are looked up in the inode;
 * for the rest ufs_getlbns works out the chain of indirect blocks and the index in each, and
 * ffs_read_indirect fetches them as buffers of the same vnode under negative numbers.
 * ufs_bmaparray drives both and counts the blocks that follow on disk, so that a caller can
 * transfer several at once.
 */
#include "ufs/ufs/bmap.h"

#include "abi/errno.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/snapshot.h"
#include "uvm/pager/pager.h"
#include "vfs/mount/fstrans.h"

daddr_t ufs_indirect_lbn(const fs *fs, int level)
{
    const std::int64_t n = fs->fs_nindir;
    const std::int64_t first = UFS_NDADDR + (level > 0 ? n : 0) + (level > 1 ? n * n : 0);
    // The number is derived from the first data block reached through it. With 12 direct blocks
    // and 2048 pointers a block, the levels give -12, -2061 and -4196366.
    return -(first + level);
}

int ufs_getlbns(const ufsmount *ump, daddr_t lbn, indirect_path *path)
{
    const int bits = ump->um_lognindir;
    std::int64_t behind = lbn - UFS_NDADDR; /* behind the first block of the level */
    int level = 0;
    // Takes off what each lower level maps until the rest fits; beyond the last level the file
    // cannot reach.
    while (behind >> (bits * (level + 1))) {
        behind -= std::int64_t{1} << (bits * (level + 1));
        if (++level == UFS_NIADDR)
            return EFBIG;
    }
    path->level = level;
    std::int64_t first = lbn - behind;
    // With 12 direct blocks and 2048 pointers, block 5000 is 2940 behind the start of level 1: the
    // steps are index 1 in -2061, then index 892 in -4108.
    for (int i = 0; i <= level; i++) {
        const int below = level - i, shift = bits * below;
        const std::int64_t index = behind >> shift;
        path->steps[i] = {-(first + below), int(index)};
        first += index << shift;
        behind -= index << shift;
    }
    return 0;
}

int ffs_read_indirect(inode *ip, daddr_t lbn, std::int64_t address, int flags, buf **bpp)
{
    vnode *vp = ITOV(ip);
    const fs *fs = ip->fs();
    buf_guard bp(getblk(vp, lbn, fs->fs_bsize, 0, 0));
    if (!bp)
        return ENOMEM;
    // A buffer that already holds data is used as it is; the address is checked only when it must
    // be read from.
    if (!(bp->b_oflags & (BO_DONE | BO_DELWRI))) {
        if (address <= 0 || !ufs_is_address(fs, address)) {
            bp.release(BC_INVAL);
            return ffs_damaged(ip->i_ump, "inode %llu has block %lld", ip->i_number, address);
        }
        bp->b_blkno = ffs_fragtodb(fs, address);
        bp->b_flags |= B_READ;
        bp->b_iopri = BPRIO_TIMECRITICAL;
        VOP_STRATEGY(vp, bp);
        if (int error = biowait(bp))
            return error;
    }
    if (flags & B_MODIFY)
        if (int error = fscow_run(bp, true))
            return error;
    *bpp = bp.keep();
    return 0;
}

/* Whether a block lies directly behind the one before. */
static bool follows(const fs *fs, std::int64_t before, std::int64_t address)
{
    // With 8 fragments a block, 808 follows 800. The first test keeps a hole, address 0, from
    // counting as the neighbour of 8.
    return address > fs->fs_frag && before == address - fs->fs_frag;
}

int ufs_bmaparray(vnode *vp, daddr_t lbn, daddr_t *blkno, int *run)
{
    inode *ip = VTOI(vp);
    ufsmount *ump = ip->i_ump;
    const fs *fs = ump->um_fs;
    // One block is already being mapped, so blocks of 8192 and a MAXPHYS of 65536 would allow 7
    // more.
    const int most = run ? int(MAXPHYS) / fs->fs_bsize - 1 : 0;
    std::int64_t address;
    int following = 0;
    if (lbn < -UFS_NXADDR)
        return EINVAL;
    if (lbn < 0) {
        // Negative numbers name the extra blocks: -1 is extblk[0], -2 is extblk[1].
        address = ip->i_din.extblk[-1 - lbn];
    } else if (lbn < UFS_NDADDR) {
        const disk_i64 *db = ip->i_din.db;
        address = db[lbn];
        while (following < most && lbn + following + 1 < UFS_NDADDR &&
               follows(fs, db[lbn + following], db[lbn + following + 1]))
            following++;
    } else {
        indirect_path path;
        if (int error = ufs_getlbns(ump, lbn, &path))
            return error;
        address = ip->i_din.ib[path.level];
        // A zero at any level ends the walk: all that lies beneath is a hole.
        for (int i = 0; i < path.count() && address != 0; i++) {
            buf_guard bp;
            if (int error = ffs_read_indirect(ip, path.steps[i].lbn, address, 0, bp.out()))
                return error;
            const int index = path.steps[i].index;
            address = ufs_pointer(ump, bp, index);
            if (i == path.level)
                while (following < most && index + following + 1 < fs->fs_nindir &&
                       follows(fs, ufs_pointer(ump, bp, index + following),
                               ufs_pointer(ump, bp, index + following + 1)))
                    following++;
        }
    }
    if (!ufs_is_address(fs, address))
        return ffs_damaged(ump, "inode %llu has block %lld", ip->i_number, address);
    if (ffs_is_snapshot(ip) && lbn >= 0 && (address == 0 || ffs_is_mark(fs, address))) {
        // A zero in a snapshot means the block was not copied, so it is read from the same place
        // on the volume; marks and blocks past the shown range read as holes.
        const bool is_shown = address == 0 && lbn < ffs_blocks_shown(fs);
        *blkno = is_shown ? ffs_fragtodb(fs, ffs_blkstofrags(fs, lbn)) : -1;
        if (run)
            *run = 0;
        return 0;
    }
    if (address == 0)
        following = 0;
    *blkno = address ? ffs_fragtodb(fs, address) : -1;
    if (run)
        *run = following;
    return 0;
}

int ufs_bmap(vop_bmap_args *ap)
{
    if (ap->a_vpp)
        *ap->a_vpp = VTOI(ap->a_vp)->i_ump->um_devvp;
    // Without a_bnp only the device was asked for.
    return ap->a_bnp ? ufs_bmaparray(ap->a_vp, ap->a_bn, ap->a_bnp, ap->a_runp) : 0;
}
