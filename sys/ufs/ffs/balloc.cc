/*
 * Storage for a part of a file.
 *
 * Fragments are only ever the end of a file of at most twelve blocks. Missing indirect blocks are
 * made from the bottom: each is on the disk, with its pointer, before anything points to it, so
 * that a failure at any step leaves nothing but blocks to give back.
 */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/snapshot.h"
#include "ufs/ufs/bmap.h"
#include "vfs/file/pages.h"
#include "vfs/journal/io.h"
#include "vfs/mount/fstrans.h"
#include <utility>

int ffs_getblk(vnode *vp, daddr_t lbn, std::int64_t address, int size, bool clear, buf **bpp)
{
    buf_guard bp(getblk(vp, lbn, size, 0, 0));
    if (!bp)
        return ENOMEM;
    if (address)
        bp->b_blkno = ffs_fragtodb(VTOI(vp)->fs(), address);
    if (clear) {
        memset(bp->b_data, 0, bp->b_bcount);
        bp->b_resid = 0;
    }
    if (int error = fscow_run(bp, false)) {
        bp.release(BC_INVAL);
        return error;
    }
    *bpp = bp.keep();
    return 0;
}

static int transfer_fragments(const ufsmount *ump, buf *bp, std::int64_t address,
                              unsigned direction)
{
    bp->b_blkno = ffs_fragtodb(ump->um_fs, address);
    buf_reuse(bp, direction);
    VOP_STRATEGY(ump->um_devvp, bp);
    return biowait(bp);
}

/* As the disk has them: what memory has is written later, and then to the new place. */
static int copy_fragments(const ufsmount *ump, std::int64_t from, std::int64_t to, int size)
{
    const buf_guard bp(geteblk(size));
    const int error = transfer_fragments(ump, bp, from, B_READ);
    return error ? error : transfer_fragments(ump, bp, to, 0);
}

/*
 * A file's last fragments move, and what the disk has of the file must not be lost, whatever of the
 * following gets there: the new ones have the data before the inode names them, and the old ones
 * belong to nobody else until it does. Of fragments that nothing was written to, nothing is lost.
 *
 * A commit sees to both: before it the file's pages go to the new place, and all of the last block
 * is among them, since the caller holds it to write there.
 */
static int move_fragments(inode *ip, daddr_t lbn, std::int64_t to, int old_size)
{
    vnode *vp = ITOV(ip);
    const ufsmount *ump = ip->i_ump;
    const mount *mp = ump->um_mountp;
    const std::int64_t from = ip->i_din.db[lbn];
    const bool is_careful =
        !(ip->i_state & IN_NEW_TAIL) && !(mp->mnt_flag & MNT_ASYNC) && !mp->mnt_wapbl;
    if (is_careful) {
        int error = vp->v_type == VREG ? copy_fragments(ump, from, to, old_size) : 0;
        if (error == 0)
            error = wapbl_cache_sync(ump->um_devvp);
        if (error)
            return error;
    }
    ip->i_din.db[lbn] = to;
    ip->i_state |= IN_CHANGED;
    if (is_careful &&
        (ffs_update(vp, nullptr, nullptr, UPD_WAIT) != 0 || wapbl_cache_sync(ump->um_devvp) != 0))
        return 0; /* the old ones are lost until the volume is checked */
    if (mp->mnt_wapbl) {
        if (vp->v_type == VREG)
            ffs_add_fresh(ip, ffs_lblktosize(ip->fs(), lbn), old_size);
        ffs_log_update(vp, 0); /* whatever fails after this */
    }
    ffs_release(ip, from, old_size);
    return 0;
}

/*
 * Another block, or part of one, for data that a snapshot relies on where they are. The file's
 * pages are written there: with a journal, before the commit that says so, and without one the
 * disk's own copy is there first.
 */
static int find_other_place(inode *ip, daddr_t lbn, std::int64_t address, int size,
                            kauth_cred *cred, int flags, std::int64_t *other)
{
    const ufsmount *ump = ip->i_ump;
    if (int error = ffs_alloc(ip, address, size, flags, cred, other))
        return error;
    ip->i_din.blocks -= ffs_btodb(size);
    if (ump->um_mountp->mnt_wapbl) {
        ffs_add_fresh(ip, ffs_lblktosize(ump->um_fs, lbn), size);
        return 0;
    }
    const int error = copy_fragments(ump, address, *other, size);
    if (error)
        ffs_release(ip, *other, size);
    return error;
}

static int leave_to_snapshots(inode *ip, daddr_t lbn, int size, kauth_cred *cred, int flags)
{
    const std::int64_t address = ip->i_din.db[lbn];
    if (!ffs_is_shown(ip->i_ump, address))
        return 0;
    std::int64_t other;
    if (int error = find_other_place(ip, lbn, address, size, cred, flags, &other))
        return error;
    ip->i_din.db[lbn] = other;
    ip->i_state |= IN_CHANGED;
    if (int error = ffs_update(ITOV(ip), nullptr, nullptr, UPD_WAIT)) {
        ip->i_din.db[lbn] = address;
        ffs_release(ip, other, size);
        return error;
    }
    return ffs_release(ip, address, size);
}

/* The same below an indirect block, which has the pointer. */
static int leave_to_snapshots_below(inode *ip, daddr_t lbn, buf *parent, int index,
                                    kauth_cred *cred, int flags)
{
    const ufsmount *ump = ip->i_ump;
    const int size = ip->fs()->fs_bsize;
    const std::int64_t address = ufs_pointer(ump, parent, index);
    std::int64_t other;
    int error = find_other_place(ip, lbn, address, size, cred, flags, &other);
    if (error) {
        brelse(parent, 0);
        return error;
    }
    ufs_set_pointer(ump, parent, index, other);
    if ((error = bwrite(parent)))
        return error; /* either may be the file's now: a check of the volume finds the other one */
    return ffs_release(ip, address, size);
}

/* The last fragments of a file become `size` bytes. What is in them moves along in the buffer. */
static int grow_fragments(inode *ip, daddr_t lbn, int old_size, int size, kauth_cred *cred,
                          int flags, buf **bpp)
{
    vnode *vp = ITOV(ip);
    buf_guard bp;
    if (int error = bpp ? bread(vp, lbn, old_size, B_MODIFY, bp.out())
                        : leave_to_snapshots(ip, lbn, old_size, cred, flags))
        return error;
    const std::int64_t old_address = ip->i_din.db[lbn];
    const std::int64_t preferred =
        ffs_blkpref(ip, lbn, int(lbn), lbn > 0 ? std::int64_t{ip->i_din.db[lbn - 1]} : 0, flags);
    std::int64_t address;
    if (int error =
            ffs_realloccg(ip, old_address, preferred, old_size, size, flags, cred, &address))
        return error;
    int error = 0;
    if (bp) {
        allocbuf(bp, size, 1);
        memset(bp.bytes(old_size), 0, size - old_size);
        bp->b_blkno = ffs_fragtodb(ip->fs(), address);
        if (address != old_address) {
            error = bwrite(bp.keep());
            if (error == 0)
                error = bread(vp, lbn, size, B_MODIFY, bp.out());
        }
    }
    if (error == 0 && address != old_address)
        error = move_fragments(ip, lbn, address, old_size);
    if (error) {
        bp.release();
        binvalbuf(vp, lbn);
        ffs_release(ip, address, size);
        ip->i_din.blocks -= ffs_btodb(size - old_size);
        return error;
    }
    if (bpp)
        *bpp = bp.keep();
    return 0;
}

/* A file that goes on behind its last block has that one whole. */
static int complete_last_block(inode *ip, daddr_t lbn, kauth_cred *cred, int flags, bool buffered)
{
    const fs *fs = ip->fs();
    const daddr_t last = ffs_lblkno(fs, ip->i_din.size);
    if (last >= UFS_NDADDR || last >= lbn || ip->i_din.db[last] == 0)
        return 0;
    const int size = ffs_blksize(fs, ip->i_din.size, last);
    if (size == 0 || size == fs->fs_bsize)
        return 0;
    buf *bp = nullptr;
    if (int error =
            grow_fragments(ip, last, size, fs->fs_bsize, cred, flags, buffered ? &bp : nullptr))
        return error;
    ip->i_din.size = ffs_lblktosize(fs, last + 1);
    uvm_vnp_setsize(ITOV(ip), ip->i_din.size);
    ip->i_state |= IN_CHANGED;
    if (!bp)
        return 0;
    if (flags & BA_SYNC)
        return bwrite(bp);
    bawrite(bp);
    return 0;
}

static int balloc_direct(inode *ip, daddr_t lbn, int size, kauth_cred *cred, int flags, buf **bpp)
{
    vnode *vp = ITOV(ip);
    const fs *fs = ip->fs();
    const std::int64_t address = ip->i_din.db[lbn];
    const int has = address ? ffs_blksize(fs, ip->i_din.size, lbn) : 0;
    const bool is_last = ip->i_din.size < std::uint64_t(ffs_lblktosize(fs, lbn + 1));
    int wanted = is_last ? int(ffs_fragroundup(fs, size)) : int{fs->fs_bsize};
    if (!ufs_is_address(fs, address))
        return ffs_damaged(ip->i_ump, "inode %llu has block %lld", ip->i_number, address);
    if (address && wanted <= has)
        return bpp ? bread(vp, lbn, has, B_MODIFY, bpp)
                   : leave_to_snapshots(ip, lbn, has, cred, flags);
    if (address && has > 0)
        return grow_fragments(ip, lbn, has, wanted, cred, flags, bpp);

    /* A last block that was a hole gets all that the size says it has. */
    if (lbn == ffs_lblkno(fs, ip->i_din.size))
        wanted = max(wanted, int(ffs_blksize(fs, ip->i_din.size, lbn)));
    const std::int64_t preferred =
        ffs_blkpref(ip, lbn, int(lbn), lbn > 0 ? std::int64_t{ip->i_din.db[lbn - 1]} : 0, flags);
    std::int64_t found;
    if (int error = ffs_alloc(ip, preferred, wanted, flags, cred, &found))
        return error;
    if (bpp)
        if (int error = ffs_getblk(vp, lbn, found, wanted, flags & BA_CLRBUF, bpp)) {
            ffs_release(ip, found, wanted);
            ip->i_din.blocks -= ffs_btodb(wanted);
            return error;
        }
    ip->i_din.db[lbn] = found;
    if (is_last)
        ip->i_state |= IN_NEW_TAIL;
    return 0;
}

namespace
{

/* Blocks that a file gets in one go. Until they are kept, they go back when something fails. */
class new_blocks
{
public:
    explicit new_blocks(inode *ip) : ip_(ip) {}
    ~new_blocks()
    {
        const int size = ip_->fs()->fs_bsize;
        while (count_ > 0) {
            ffs_release(ip_, blocks_[--count_], size);
            ip_->i_din.blocks -= ffs_btodb(size);
        }
    }
    new_blocks(const new_blocks &) = delete;
    new_blocks &operator=(const new_blocks &) = delete;

    int add(std::int64_t preferred, int flags, kauth_cred *cred)
    {
        const int error =
            ffs_alloc(ip_, preferred, ip_->fs()->fs_bsize, flags, cred, &blocks_[count_]);
        count_ += error == 0;
        return error;
    }
    std::int64_t operator[](int i) const { return blocks_[i]; }
    void keep() { count_ = 0; }

private:
    inode *ip_;
    int count_ = 0;
    std::int64_t blocks_[UFS_NIADDR + 1];
};

} // namespace

/* A new indirect block with one pointer. */
static int write_indirect(inode *ip, const indirect_step &step, std::int64_t address,
                          std::int64_t pointer)
{
    buf *bp;
    if (int error = ffs_getblk(ITOV(ip), step.lbn, address, ip->fs()->fs_bsize, true, &bp))
        return error;
    ufs_set_pointer(ip->i_ump, bp, step.index, pointer);
    return bwrite(bp);
}

/*
 * `depth` indirect blocks on the path exist, the last of them is `parent`. The others come now, and
 * the data block.
 */
static int extend_path(inode *ip, daddr_t lbn, const indirect_path &path, int depth, buf *parent,
                       kauth_cred *cred, int flags, std::int64_t *address)
{
    const ufsmount *ump = ip->i_ump;
    const int missing = path.count() - depth;
    const indirect_step *at = depth > 0 ? &path.steps[depth - 1] : nullptr;
    new_blocks blocks(ip);
    for (int i = 0; i < missing; i++) {
        std::int64_t preferred = ffs_blkpref(ip, lbn, 0, 0, flags);
        if (flags & BA_CONTIG)
            preferred =
                std::exchange(ip->i_first_indir_blk, ip->i_first_indir_blk + ip->fs()->fs_frag);
        if (int error = blocks.add(preferred, flags, cred))
            return error;
    }
    const std::int64_t previous =
        missing == 0 && at->index > 0 ? ufs_pointer(ump, parent, at->index - 1) : 0;
    if (int error =
            blocks.add(ffs_blkpref(ip, lbn, missing ? 0 : at->index, previous, flags), flags, cred))
        return error;

    for (int i = missing - 1; i >= 0; i--)
        if (int error = write_indirect(ip, path.steps[depth + i], blocks[i], blocks[i + 1])) {
            for (; i < missing; i++)
                binvalbuf(ITOV(ip), path.steps[depth + i].lbn);
            return error;
        }
    if (parent)
        ufs_set_pointer(ump, parent, at->index, blocks[0]);
    else
        ip->i_din.ib[path.level] = blocks[0];
    *address = blocks[missing];
    blocks.keep();
    return 0;
}

static int balloc_indirect(inode *ip, daddr_t lbn, kauth_cred *cred, int flags, buf **bpp)
{
    vnode *vp = ITOV(ip);
    const fs *fs = ip->fs();
    indirect_path path;
    if (int error = ufs_getlbns(ip->i_ump, lbn, &path))
        return error;
    std::int64_t address = ip->i_din.ib[path.level];
    buf_guard parent;
    int depth = 0;
    while (address != 0 && depth < path.count()) {
        if (int error =
                ffs_read_indirect(ip, path.steps[depth].lbn, address, B_MODIFY, parent.out()))
            return error;
        address = ufs_pointer(ip->i_ump, parent, path.steps[depth].index);
        depth++;
    }

    const bool is_new = address == 0;
    if (is_new) {
        if (int error = extend_path(ip, lbn, path, depth, parent, cred, flags, &address))
            return error;
        ip->i_state |= IN_CHANGED;
        if (parent && flags & BA_SYNC) {
            if (int error = bwrite(parent.keep()))
                return error;
        } else if (parent) {
            bdwrite(parent.keep());
        }
    } else if (!bpp && ufs_is_address(fs, address) && ffs_is_shown(ip->i_ump, address)) {
        return leave_to_snapshots_below(ip, lbn, parent.keep(), path.steps[path.level].index, cred,
                                        flags);
    }
    parent.release();
    if (!ufs_is_address(fs, address))
        return ffs_damaged(ip->i_ump, "inode %llu has block %lld", ip->i_number, address);
    if (!bpp)
        return 0;
    if (!is_new && flags & BA_CLRBUF)
        return bread(vp, lbn, fs->fs_bsize, B_MODIFY, bpp);
    return ffs_getblk(vp, lbn, address, fs->fs_bsize, true, bpp);
}

int ffs_balloc(vnode *vp, off_t offset, int size, kauth_cred *cred, int flags, buf **bpp)
{
    inode *ip = VTOI(vp);
    const fs *fs = ip->fs();
    const daddr_t lbn = ffs_lblkno(fs, offset);
    size += ffs_blkoff(fs, offset);
    KASSERT_TEXT(size <= fs->fs_bsize, "ffs_balloc: blk too big");
    if (bpp)
        *bpp = nullptr;
    if (lbn < 0)
        return EFBIG;
    if (int error = complete_last_block(ip, lbn, cred, flags, bpp))
        return error;
    return lbn < UFS_NDADDR ? balloc_direct(ip, lbn, size, cred, flags, bpp)
                            : balloc_indirect(ip, lbn, cred, flags, bpp);
}
