/*
 * A file gets another length.
 *
 * What is cut off is first taken out of the inode or the indirect block, and that is on the disk
 * before the blocks are free: nobody else can get a block that a file still names. When it cannot
 * be written, the file keeps its blocks.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/record.h"
#include "ufs/ufs/bmap.h"
#include "uvm/pager/ubc.h"
#include "vfs/file/pages.h"
#include <span>
#include <utility>

/* Without a journal, so many blocks go in one step. */
static constexpr int MOST_AT_ONCE = 8192;
/* So many pointers are looked at for one: a file in pieces has an indirect block for each. */
static constexpr int MOST_POINTERS = 1 << 18;

/* Blocks that a file gives up. */
struct block_cut {
    inode *ip;
    std::int64_t most; /* more than the volume has are a branch that leads back into itself */
    bool went_astray;  /* said already: there may be thousands of pointers that lead nowhere */
};

/* Blocks that lie together. */
static int release_blocks(block_cut &cut, std::int64_t address, int count)
{
    inode *ip = cut.ip;
    if (cut.most < count)
        return ffs_damaged(ip->i_ump, "inode %llu has too many blocks", ip->i_number);
    cut.most -= count;
    ip->i_din.blocks -= ffs_btodb(std::int64_t{count} << ip->fs()->fs_bshift);
    return ffs_release_blocks(ip, address, count);
}

static int free_branch(block_cut &cut, daddr_t lbn, std::int64_t address, int level);

/*
 * What pointers of an indirect block lead to, from the last one on. Ends at a block that is free
 * already: nothing more that is found there can be trusted.
 */
template <class Pointer>
static int free_below(block_cut &cut, daddr_t lbn, int level, int first, int last, Pointer pointer)
{
    const fs *fs = cut.ip->fs();
    const std::int64_t each = std::int64_t{1} << (cut.ip->i_ump->um_lognindir * level);
    int error = 0;
    for (int i = last, next; i >= first && error == 0; i = next) {
        std::int64_t address = pointer(i);
        next = i - 1;
        if (address == 0)
            continue;
        if (level > 0) {
            error = free_branch(cut, lbn + 1 - i * each, address, level - 1);
            continue;
        }
        for (; next >= first && address > fs->fs_frag && pointer(next) == address - fs->fs_frag;
             next--)
            address -= fs->fs_frag;
        error = release_blocks(cut, address, i - next);
    }
    return error;
}

/* An indirect block with everything below it. */
static int free_branch(block_cut &cut, daddr_t lbn, std::int64_t address, int level)
{
    inode *ip = cut.ip;
    buf_guard bp;
    if (!ufs_is_address(ip->fs(), address) && std::exchange(cut.went_astray, true))
        return 0;
    if (ffs_read_indirect(ip, lbn, address, 0, bp.out()) != 0)
        return 0; /* a check of the volume will find these blocks */
    const int error = free_below(cut, lbn, level, 0, ip->fs()->fs_nindir - 1,
                                 [&](int i) { return ufs_pointer(ip->i_ump, bp, i); });
    bp.release(BC_INVAL);
    return error ? error : release_blocks(cut, address, 1);
}

/* The write that should have taken them out has failed, or will happen only later. */
static void put_back(inode *ip, daddr_t lbn, std::int64_t address, int first,
                     std::span<const std::int64_t> pointers)
{
    buf *bp;
    if (ffs_read_indirect(ip, lbn, address, B_MODIFY, &bp))
        return;
    for (std::size_t i = 0; i < pointers.size(); i++)
        ufs_set_pointer(ip->i_ump, bp, first + int(i), pointers[i]);
    bdwrite(bp);
}

/* Of a branch, the first `keep` data blocks stay. */
static int cut_branch(block_cut &cut, daddr_t lbn, std::int64_t address, int level,
                      std::int64_t keep)
{
    inode *ip = cut.ip;
    const ufsmount *ump = ip->i_ump;
    const fs *fs = ump->um_fs;
    const int shift = ump->um_lognindir * level;
    const std::int64_t each = std::int64_t{1} << shift;
    const int whole = int(keep >> shift), first_to_go = int((keep + each - 1) >> shift);
    buf_guard bp;
    if (int error = ffs_read_indirect(ip, lbn, address, B_MODIFY, bp.out()))
        return error;
    const std::int64_t parted = whole < first_to_go ? ufs_pointer(ump, bp, whole) : 0;

    int last = fs->fs_nindir - 1;
    while (last >= first_to_go && ufs_pointer(ump, bp, last) == 0)
        last--;
    if (last >= first_to_go) {
        const int count = last + 1 - first_to_go;
        auto *gone = kmem_alloc_array<std::int64_t>(count);
        for (int i = 0; i < count; i++) {
            gone[i] = ufs_pointer(ump, bp, first_to_go + i);
            ufs_set_pointer(ump, bp, first_to_go + i, 0);
        }
        int error = bwrite(bp.keep());
        if (error)
            put_back(ip, lbn, address, first_to_go, {gone, std::size_t(count)});
        if (error == 0)
            error = free_below(cut, lbn, level, first_to_go, last,
                               [=](int i) { return gone[i - first_to_go]; });
        kmem_free_array(gone, count);
        if (error)
            return error;
    }
    if (parted == 0)
        return 0;
    bp.release();
    return cut_branch(cut, lbn + 1 - whole * each, parted, level - 1, keep & (each - 1));
}

/* How many data blocks a branch keeps of a file with so many in all, and how many it can have. */
static std::int64_t kept_in_branch(const fs *fs, int level, std::int64_t blocks)
{
    const std::int64_t first = -ufs_indirect_lbn(fs, level) - level;
    return max(blocks - first, std::int64_t{0});
}
static std::int64_t most_in_branch(const ufsmount *ump, int level)
{
    return std::int64_t{1} << (ump->um_lognindir * (level + 1));
}

/* Its end must not be written any more once others may have the fragments. */
static int shorten_buffer(vnode *vp, daddr_t lbn, int size, int new_size)
{
    buf *bp;
    if (int error = bread(vp, lbn, size, B_MODIFY, &bp))
        return error;
    allocbuf(bp, new_size, 1);
    return bwrite(bp);
}

/* What lies behind the new end goes, also when the file is not longer than that already. */
static int shrink_file(inode *ip, std::uint64_t length)
{
    vnode *vp = ITOV(ip);
    const fs *fs = ip->fs();
    ufs2_dinode &din = ip->i_din;
    const ufs2_dinode old = din;
    const std::int64_t blocks = ffs_lblkno(fs, length + fs->fs_bsize - 1);
    const std::int64_t old_blocks = ffs_lblkno(fs, old.size + fs->fs_bsize - 1);

    ip->i_state &= ~IN_END_CLEAN;
    bool changed = false;
    auto drop = [&changed](disk_i64 &pointer) {
        changed |= pointer != 0;
        pointer = 0;
    };
    for (std::int64_t i = min(blocks, std::int64_t{UFS_NDADDR}); i < UFS_NDADDR; i++)
        drop(din.db[i]);
    for (int level = 0; level < UFS_NIADDR; level++)
        if (kept_in_branch(fs, level, blocks) == 0)
            drop(din.ib[level]);
    din.size = length;
    ip->i_state |= IN_CHANGED;

    /* The last block may keep fewer fragments: those go, too, and the size must say so before. */
    const daddr_t last = blocks - 1;
    const int had = last >= 0 && last < UFS_NDADDR ? ffs_blksize(fs, old.size, last) : 0;
    const int has = had ? ffs_blksize(fs, length, last) : 0;
    int error = had > has && vp->v_type != VREG ? shorten_buffer(vp, last, had, has) : 0;
    if (error == 0 && (changed || had > has))
        error = ffs_update(vp, nullptr, nullptr, UPD_WAIT);
    if (error) {
        din = old;
        if (had > has && vp->v_type != VREG)
            binvalbuf(vp, last); /* it may be short already */
        return error;
    }
    uvm_vnp_setsize(vp, length);
    error = vtruncbuf(vp, blocks, false, 0);
    /* The page with the new end stays. A write of it may still go to what is free soon. */
    ffs_wait_for_pages(vp, off_t(length));

    block_cut cut = {ip, ffs_fragstoblks(fs, fs->fs_size), false};
    for (int level = UFS_NIADDR - 1; level >= 0; level--) {
        const std::int64_t kept = kept_in_branch(fs, level, blocks);
        if (old.ib[level] == 0 || kept >= most_in_branch(ip->i_ump, level))
            continue;
        const daddr_t lbn = ufs_indirect_lbn(fs, level);
        const int failed = din.ib[level] == 0 ? free_branch(cut, lbn, old.ib[level], level)
                                              : cut_branch(cut, lbn, old.ib[level], level, kept);
        error = error ? error : failed;
    }
    auto release = [&](std::int64_t address, int size) {
        ffs_release(ip, address, size);
        din.blocks -= ffs_btodb(size);
    };
    /* How many fragments a block has that was behind the end already, only a check can tell. */
    for (std::int64_t i = min(old_blocks, std::int64_t{UFS_NDADDR}) - 1; i > last; i--)
        if (old.db[i])
            release(old.db[i], ffs_blksize(fs, old.size, i));
    if (had > has && din.db[last])
        release(din.db[last] + ffs_numfrags(fs, has), had - has);
    ip->i_state |= IN_CHANGED;
    if (error == 0)
        ip->i_state |= IN_END_CLEAN;
    return error;
}

int ffs_clean_end(vnode *vp)
{
    inode *ip = VTOI(vp);
    if (ip->i_state & IN_END_CLEAN)
        return 0;
    genfs_node_wrlock(vp);
    const int error = shrink_file(ip, ip->i_din.size);
    genfs_node_unlock(vp);
    return error;
}

/* Whether nothing of the page around an offset has storage. */
static bool is_in_hole(vnode *vp, off_t offset)
{
    const fs *fs = VTOI(vp)->fs();
    const daddr_t end = ffs_lblkno(fs, trunc_page(offset) + PAGE_MASK) + 1;
    for (daddr_t lbn = ffs_lblkno(fs, trunc_page(offset)); lbn < end; lbn++) {
        daddr_t block;
        if (ufs_bmaparray(vp, lbn, &block, nullptr) || block != -1)
            return false;
    }
    return true;
}

/* The rest of the last page and block must read as zeros when the file grows again. */
static int clear_tail(inode *ip, std::uint64_t length, int ioflag, kauth_cred *cred)
{
    vnode *vp = ITOV(ip);
    const fs *fs = ip->fs();
    const off_t end = off_t(length), size = off_t(ip->i_din.size);
    if (vp->v_type != VREG || (ffs_blkoff(fs, end) == 0 && trunc_page(end) == end))
        return 0;
    if (ffs_blkoff(fs, end) != 0) {
        const bool in_hole = is_in_hole(vp, end);
        const int error =
            ufs_balloc_range(vp, end - 1, 1, cred, ioflag & IO_SYNC ? int{BA_SYNC} : 0);
        if (error == ENOSPC && in_hole)
            return 0; /* it reads as zeros, and a full volume must be able to get space back */
        if (error)
            return error;
    }
    const daddr_t lbn = ffs_lblkno(fs, end);
    const off_t zeros = min(
        max(ffs_lblktosize(fs, lbn) + ffs_blksize(fs, ip->i_din.size, lbn), round_page(end)), size);
    if (int error = ubc_zerorange(&vp->v_uobj, end, vsize_t(zeros - end), 0))
        return error;
    if (round_page(zeros) <= round_page(end))
        return 0;
    return ffs_write_pages(vp, round_page(end), round_page(zeros),
                           PGO_DEACTIVATE | (ioflag & IO_SYNC ? int{PGO_SYNCIO} : 0));
}

/* Only the new last byte gets storage, and what the old end misses. */
static int grow_file(inode *ip, std::uint64_t length, int ioflag, kauth_cred *cred)
{
    vnode *vp = ITOV(ip);
    const fs *fs = ip->fs();
    const std::uint64_t size = ip->i_din.size;
    const int flags = ioflag & IO_SYNC ? int{BA_SYNC} : 0;
    int error = ffs_clean_end(vp);
    if (error == 0)
        error = uvm_vnp_clear_gap(vp, off_t(length));
    if (error)
        return error;
    if (const off_t end = ffs_complete_end(fs, off_t(size), off_t(length)); end > off_t(size)) {
        uvm_vnp_setwritesize(vp, end);
        error = ufs_balloc_range(vp, size, end - off_t(size), cred, flags);
        if (error == 0 && ioflag & IO_SYNC)
            error =
                ffs_write_pages(vp, trunc_page(size & fs->fs_bmask), round_page(end), PGO_SYNCIO);
    }
    if (error == 0) {
        uvm_vnp_setwritesize(vp, length);
        error = ufs_balloc_range(vp, length - 1, 1, cred, flags);
    }
    if (error) {
        ffs_take_back(vp, size, ioflag, cred);
        return error;
    }
    uvm_vnp_setsize(vp, length);
    ip->i_state |= IN_CHANGED;
    KASSERT(vp->v_size == off_t(ip->i_din.size));
    return ffs_update(vp, nullptr, nullptr, 0);
}

/* Of a file's end: `indirect` of the blocks may be such ones. */
struct cut_step {
    int blocks, indirect;
};

/*
 * Walks a branch back from its end, until so many of its blocks were seen. The number of the data
 * block from which on there are no more, or -1: there are fewer.
 */
static daddr_t count_back(inode *ip, daddr_t lbn, std::int64_t address, int level, cut_step *left)
{
    const std::int64_t each = std::int64_t{1} << (ip->i_ump->um_lognindir * level);
    buf_guard bp;
    if (address == 0)
        return -1;
    if (--left->blocks <= 0 || --left->indirect <= 0)
        return -lbn - level + (each << ip->i_ump->um_lognindir);
    if (ffs_read_indirect(ip, lbn, address, 0, bp.out()))
        return -1;
    for (int i = ip->fs()->fs_nindir - 1; i >= 0; i--) {
        const std::int64_t below = ufs_pointer(ip->i_ump, bp, i);
        if (level > 0) {
            const daddr_t found = count_back(ip, lbn + 1 - i * each, below, level - 1, left);
            if (found >= 0)
                return found;
        } else if (below && --left->blocks <= 0) {
            return -lbn + i;
        }
    }
    return -1;
}

std::uint64_t ffs_next_cut(vnode *vp, std::uint64_t length)
{
    inode *ip = VTOI(vp);
    const fs *fs = ip->fs();
    cut_step left = {vp->v_mount->mnt_wapbl ? ip->i_ump->um_most_released : MOST_AT_ONCE,
                     MOST_POINTERS / fs->fs_nindir};
    /* Mostly the lengths tell that few go; and a file has no more than it has. */
    const std::uint64_t data =
        (max(std::uint64_t{ip->i_din.size}, length) - length) >> fs->fs_bshift;
    const std::uint64_t indirect = (data >> ip->i_ump->um_lognindir) + 4;
    const std::uint64_t all = ip->i_din.blocks >> (fs->fs_bshift - 9);
    if (min(all, data + indirect) <= std::uint64_t(left.blocks) &&
        min(all, indirect) <= std::uint64_t(left.indirect))
        return length;
    for (int level = UFS_NIADDR - 1; level >= 0; level--) {
        const daddr_t lbn =
            count_back(ip, ufs_indirect_lbn(fs, level), ip->i_din.ib[level], level, &left);
        if (lbn < 0)
            continue;
        /*
         * Whole pages: to clear the rest of one takes new blocks where a snapshot shows the old.
         * What lies behind the file's end goes at once, with the last block, which may be a hole:
         * the file must not grow on its way.
         */
        const off_t size = off_t(ip->i_din.size);
        const daddr_t last = ffs_lblkno(fs, max(size, off_t{1}) - 1);
        return max(length, std::uint64_t(trunc_page(ffs_lblktosize(fs, min(lbn, last)))));
    }
    return length;
}

int ffs_truncate(vnode *vp, std::uint64_t length, int ioflag, kauth_cred *cred)
{
    inode *ip = VTOI(vp);
    ufs2_dinode &din = ip->i_din;
    if (ioflag & IO_EXT && din.extsize != 0)
        if (int error = ffs_replace_attributes(ip, nullptr, 0, cred))
            return error;
    if (vp->v_type == VBLK || vp->v_type == VCHR || vp->v_type == VFIFO || vp->v_type == VSOCK)
        return 0;
    if (std::int64_t(length) < 0)
        return EINVAL;
    if (length > ip->i_ump->um_maxfilesize && length > din.size)
        return EFBIG;
    if (ufs_is_short_link(ip->i_ump, din)) {
        if (length != 0)
            return EINVAL;
        memset(din.db, 0, sizeof(din.db) + sizeof(din.ib));
        din.size = 0;
        uvm_vnp_setsize(vp, 0);
        ip->i_state |= IN_CHANGED;
        return ffs_update(vp, nullptr, nullptr, 0);
    }
    if (length > din.size)
        return grow_file(ip, length, ioflag, cred);
    if (length == din.size) {
        uvm_vnp_setsize(vp, length); /* pages may exist behind it, from a write that failed */
        ip->i_state |= IN_CHANGED;
        const int error = ffs_clean_end(vp);
        const int failed = ffs_update(vp, nullptr, nullptr, 0);
        return error ? error : failed;
    }
    if (int error = clear_tail(ip, length, ioflag, cred))
        return error;
    genfs_node_wrlock(vp);
    int error = shrink_file(ip, length);
    genfs_node_unlock(vp);
    if (int failed = ffs_update(vp, nullptr, nullptr, 0); error == 0)
        error = failed;
    return error;
}

void ffs_take_back(vnode *vp, std::uint64_t size, int ioflag, kauth_cred *cred)
{
    inode *ip = VTOI(vp);
    ip->i_state &= ~IN_END_CLEAN;
    int error = ffs_truncate(vp, size, ioflag & IO_SYNC, cred);
    if (error) {
        /*
         * Mostly, clearing the end of the last page would need a block for a hole in it. Nothing
         * was written to such a page, so there is nothing to clear.
         */
        genfs_node_wrlock(vp);
        error = shrink_file(ip, size);
        genfs_node_unlock(vp);
    }
    if (error == 0)
        return;

    /* Without the size nobody knows how many fragments a direct block has: these are lost now. */
    const fs *fs = ip->fs();
    ufs2_dinode &din = ip->i_din;
    for (std::int64_t i = ffs_lblkno(fs, size + fs->fs_bsize - 1); i < UFS_NDADDR; i++) {
        if (din.db[i])
            din.blocks -= ffs_btodb(ffs_blksize(fs, din.size, i));
        din.db[i] = 0;
    }
    din.size = size;
    uvm_vnp_setsize(vp, off_t(size));
    ip->i_state |= IN_CHANGED;
}
