/*
 * The contents of files. Regular ones go through their pages, which the generic page I/O reads and
 * writes; directories and long symbolic links through buffers.
 */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/rounding.h"
#include "miscfs/genfs/pages.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/mount.h"
#include "ufs/ffs/snapshot.h"
#include "ufs/ufs/bmap.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/pager/pager.h"
#include "uvm/pager/ubc.h"
#include "uvm/uio.h"
#include "vfs/file/move.h"
#include "vfs/file/pages.h"
#include "vfs/file/resident.h"
#include "vfs/journal/journal.h"

int ffs_write_pages(vnode *vp, off_t from, off_t to, int flags)
{
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    return VOP_PUTPAGES(vp, from, to, flags | PGO_CLEANIT | PGO_JOURNALHELD);
}

void ffs_wait_for_pages(vnode *vp, off_t from)
{
    if (vp->v_type != VREG || vp->v_numoutput == 0)
        return;
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    VOP_PUTPAGES(vp, trunc_page(from), 0, PGO_SYNCIO | PGO_JOURNALHELD);
}

/* What gets its storage in one step: a block, or a page with several. */
static int step_of(const fs *fs)
{
    return max(int{fs->fs_bsize}, int(PAGE_SIZE));
}

off_t ffs_complete_end(const fs *fs, off_t size, off_t new_size)
{
    const off_t step = step_of(fs), end = round_up(size, step);
    const bool may_miss_some = ffs_lblkno(fs, size) < UFS_NDADDR || step > fs->fs_bsize;
    if (new_size <= size || !may_miss_some || ffs_lblkno(fs, size) == ffs_lblkno(fs, new_size))
        return size;
    return min(end, new_size);
}

static void has_been_read(vnode *vp)
{
    if (!(vp->v_mount->mnt_flag & (MNT_NOATIME | MNT_RDONLY)))
        VTOI(vp)->i_state |= IN_ATIME_DUE;
}

int ffs_read(vop_read_args *ap)
{
    vnode *vp = ap->a_vp;
    inode *ip = VTOI(vp);
    uio *uio = ap->a_uio;
    if (vp->v_type == VDIR)
        return ffs_bufrd(vp, uio);
    if (ffs_is_snapshot(ip))
        return ffs_snapshot_read(vp, uio, ap->a_ioflag);
    if (std::uint64_t(uio->uio_offset) > ip->i_ump->um_maxfilesize)
        return EFBIG;
    if (uio->uio_resid == 0)
        return 0;
    const int advice = ap->a_ioflag & IO_ADV_MASK;
    int error = 0;
    while (uio->uio_resid > 0 && std::uint64_t(uio->uio_offset) < ip->i_din.size && error == 0) {
        if (ap->a_ioflag & IO_DIRECT) {
            genfs_directio(vp, uio, ap->a_ioflag);
            if (uio->uio_resid == 0 || std::uint64_t(uio->uio_offset) >= ip->i_din.size)
                break;
        }
        const std::uint64_t left = ip->i_din.size - uio->uio_offset;
        const vsize_t count = left < uio->uio_resid ? vsize_t(left) : uio->uio_resid;
        error = ubc_uiomove(&vp->v_uobj, uio, count, advice, UBC_READ | UBC_STOPONERR);
    }
    has_been_read(vp);
    if ((ap->a_ioflag & IO_SYNC) == IO_SYNC && error == 0) {
        journal_transaction transaction(vp->v_mount);
        error =
            transaction.error() ? transaction.error() : ffs_update(vp, nullptr, nullptr, UPD_WAIT);
    }
    return error;
}

/* Of a snapshot, no block may go to another place between the look at its pointer and the read. */
static int read_with_next(inode *ip, daddr_t lbn, std::uint64_t size, buf **bpp)
{
    vnode *vp = ITOV(ip);
    const fs *fs = ip->fs();
    const snapshot_guard guard(ffs_is_snapshot(ip) ? ip->i_ump->um_snapinfo : nullptr);
    const int length = ffs_blksize(fs, size, lbn);
    if (std::uint64_t(ffs_lblktosize(fs, lbn + 1)) >= size)
        return bread(vp, lbn, length, 0, bpp);
    const daddr_t next = lbn + 1;
    const int next_length = ffs_blksize(fs, size, next);
    return breadn(vp, lbn, length, &next, &next_length, 1, 0, bpp);
}

static int read_buffers(vnode *vp, uio *uio, std::uint64_t size)
{
    inode *ip = VTOI(vp);
    const fs *fs = ip->fs();
    if (std::uint64_t(uio->uio_offset) > ip->i_ump->um_maxfilesize)
        return EFBIG;
    int error = 0;
    while (uio->uio_resid > 0 && std::uint64_t(uio->uio_offset) < size && error == 0) {
        const daddr_t lbn = ffs_lblkno(fs, uio->uio_offset);
        const int at = ffs_blkoff(fs, uio->uio_offset), length = ffs_blksize(fs, size, lbn);
        buf_guard bp;
        if ((error = read_with_next(ip, lbn, size, bp.out())))
            break;
        const std::uint64_t left = size - uio->uio_offset;
        std::size_t count = min(std::size_t(length - at), uio->uio_resid);
        count = left < count ? std::size_t(left) : count;
        if (bp->b_resid >= length - at)
            break;
        count = min(count, std::size_t(length - at - bp->b_resid));
        error = uiomove_under_lock(bp.bytes(at), count, uio);
    }
    has_been_read(vp);
    return error;
}

int ffs_bufrd(vnode *vp, uio *uio)
{
    return read_buffers(vp, uio, VTOI(vp)->i_din.size);
}

/* Its list of blocks is for the kernel. */
int ffs_snapshot_read(vnode *vp, uio *uio, int ioflag)
{
    const fs *fs = VTOI(vp)->fs();
    const std::uint64_t shown = std::uint64_t(fs->fs_size) << fs->fs_fshift;
    return read_buffers(vp, uio, ioflag & IO_ALTSEMANTICS ? VTOI(vp)->i_din.size : shown);
}

/* Whoever writes a program without being allowed to make it privileged takes that from it. */
static void drop_privileges(vnode *vp, kauth_cred *cred)
{
    inode *ip = VTOI(vp);
    mode_t mode = ip->i_din.mode;
    if (mode & S_ISUID && kauth_authorize_vnode(cred, KAUTH_VNODE_RETAIN_SUID, vp, nullptr, EPERM))
        mode &= ~S_ISUID;
    if (mode & S_ISGID && kauth_authorize_vnode(cred, KAUTH_VNODE_RETAIN_SGID, vp, nullptr, EPERM))
        mode &= ~S_ISGID;
    ip->i_din.mode = mode;
}

static void mark_written(vnode *vp)
{
    VTOI(vp)->i_state |= IN_CHANGED;
    if (vp->v_mount->mnt_flag & MNT_RELATIME)
        VTOI(vp)->i_state |= IN_ATIME_DUE;
}

/* A write to a file, and what both were before it began. */
struct begun_write {
    vnode *vp;
    ::uio *uio;
    int ioflag;
    kauth_cred *cred;
    std::uint64_t old_size = VTOI(vp)->i_din.size;
    std::size_t old_resid = uio->uio_resid;
    std::uint64_t old_blocks = VTOI(vp)->i_din.blocks;

    bool is_synchronous() const { return ioflag & IO_SYNC; }
    /* Without what has changed in the inode, the data would not be found again. */
    bool has_new_storage() const
    {
        const ufs2_dinode &din = VTOI(vp)->i_din;
        return din.size != old_size || din.blocks != old_blocks;
    }
};

/* A write that failed has not happened: the file is as long as before, and so is the request. */
static int finish_write(const begun_write &write, int error)
{
    const auto &[vp, uio, ioflag, cred, old_size, old_resid, old_blocks] = write;
    inode *ip = VTOI(vp);
    mark_written(vp);
    const std::size_t written = old_resid - uio->uio_resid;
    if (written > 0 && cred != NOCRED && ip->i_din.mode & (S_ISUID | S_ISGID))
        drop_privileges(vp, cred);
    if (error) {
        if (write.has_new_storage() || uio->uio_offset + off_t(uio->uio_resid) > off_t(old_size))
            ffs_take_back(vp, old_size, ioflag, cred);
        uio->uio_offset -= written;
        uio->uio_resid = old_resid;
        return error;
    }
    const bool has_new_blocks = write.is_synchronous() && ip->i_state & IN_GROWTH_LATE;
    if (written == 0 || ((ioflag & IO_SYNC) != IO_SYNC && !has_new_blocks))
        return ffs_log_update(vp, 0);
    if (has_new_blocks) {
        error = ffs_settle_data(vp);
        if (error == 0) /* indirect blocks */
            error = vflushbuf(vp, FSYNC_WAIT | FSYNC_NOPAGES);
    }
    if (error == 0)
        error = ffs_update(vp, nullptr, nullptr, UPD_WAIT);
    if (error == 0)
        ip->i_state &= ~IN_GROWTH_LATE;
    return error;
}

/* Whether a snapshot relies on a part of a file. */
static bool ffs_gop_is_shown(vnode *vp, off_t from, off_t length)
{
    inode *ip = VTOI(vp);
    const fs *fs = ip->fs();
    if (!ffs_has_snapshots(ip->i_ump))
        return false;
    const daddr_t end = ffs_lblkno(fs, from + length - 1) + 1;
    for (daddr_t lbn = ffs_lblkno(fs, from); lbn < end; lbn++) {
        daddr_t block;
        if (ufs_bmaparray(vp, lbn, &block, nullptr) == 0 && block != -1 &&
            ffs_is_shown(ip->i_ump, ffs_dbtofrag(fs, block)))
            return true;
    }
    return false;
}

/*
 * Whether all of a part of a file is on the disk already, without holes, and may be written over.
 */
static bool has_storage(vnode *vp, off_t from, off_t to)
{
    const inode *ip = VTOI(vp);
    const daddr_t end = ffs_lblkno(ip->fs(), to - 1) + 1;
    for (daddr_t lbn = ffs_lblkno(ip->fs(), from); lbn < end; lbn++) {
        daddr_t block;
        if (lbn < UFS_NDADDR ? ip->i_din.db[lbn] == 0
                             : ufs_bmaparray(vp, lbn, &block, nullptr) || block == -1)
            return false;
    }
    return !ffs_gop_is_shown(vp, from, to - from);
}

/*
 * Nothing but pages and times change, and it is not time to wait for the disk. Pages that miss some
 * of their storage can only be read.
 */
static bool may_overwrite(vnode *vp, std::uint32_t from, std::uint32_t end)
{
    const inode *ip = VTOI(vp);
    const mount *mp = vp->v_mount;
    if (ip->i_din.flags & APPEND || ip->i_din.mode & (S_ISUID | S_ISGID) ||
        mp->mnt_flag & MNT_SYNCHRONOUS || ((from ^ end) >= MAXPHYS && uvm_has_much_changed()) ||
        (ffs_has_snapshots(ip->i_ump) && ffs_gop_is_shown(vp, from, end - from)))
        return false;
    mark_written(vp);
    return true;
}

static_assert(VNODE_ACCESSED == IN_ATIME_DUE);
constinit const vnode_resident_ops ffs_resident_ops = {
    .vro_accessed = has_been_read,
    .vro_overwrite = may_overwrite,
    .vro_is_shown = ffs_gop_is_shown,
    .vro_wait_for_room = ffs_wait_for_room,
};

/* Whoever rests within a transfer loses the next blocks to another file that grows. */
static void limit_fresh(inode *ip, off_t offset)
{
    const off_t from = offset & -off_t{MAXPHYS};
    if (!ffs_is_fresh(ip, from, from + MAXPHYS))
        ffs_limit_fresh(ip->i_ump);
}

static int write_pages(const begun_write &write, journal_transaction &transaction)
{
    const auto &[vp, uio, ioflag, cred, size, resid, blocks] = write;
    const fs *fs = VTOI(vp)->fs();
    const int advice = ioflag & IO_ADV_MASK;
    const off_t start = uio->uio_offset, old_size = off_t(size);
    const off_t end = max(old_size, start + off_t(resid));

    if (int error = uvm_vnp_clear_gap(vp, start))
        return error;
    if (const off_t whole = ffs_complete_end(fs, old_size, end); whole > old_size) {
        uvm_vnp_setwritesize(vp, whole);
        if (int error = ufs_balloc_range(vp, old_size, whole - old_size, cred, 0))
            return error;
        if (ioflag & IO_SYNC)
            if (int error = ffs_write_pages(vp, trunc_page(old_size & fs->fs_bmask),
                                            round_page(whole), PGO_SYNCIO))
                return error;
    }

    /* What is new and written whole needs neither be read nor be cleared. */
    const off_t step = step_of(fs);
    const off_t new_from = round_up(max(old_size, start), step), new_to = end & -step;
    while (uio->uio_resid > 0) {
        if (ioflag & IO_DIRECT) {
            VTOI(vp)->i_state &= ~IN_NEW_TAIL;
            genfs_directio(vp, uio, ioflag | IO_JOURNALLOCKED);
            if (uio->uio_resid == 0)
                break;
        }
        const off_t from = uio->uio_offset;
        const vsize_t count = min(vsize_t(step - (from & (step - 1))), uio->uio_resid);
        const off_t to = from + off_t(count);
        const bool is_new = new_from <= from && from < new_to;
        if (vp->v_size < to)
            uvm_vnp_setwritesize(vp, to);
        int error = 0;
        if (to <= old_size && has_storage(vp, from & -step, min(round_up(to, step), old_size))) {
            /* Nothing to do but to copy. */
        } else if (is_new) {
            genfs_node_wrlock(vp);
            error = ffs_genfsops.gop_alloc(vp, from, off_t(count), 0, cred);
            genfs_node_unlock(vp);
        } else {
            error = ufs_balloc_range(vp, from, off_t(count), cred, 0);
        }
        if (error)
            return error;
        error = ubc_uiomove(&vp->v_uobj, uio, count, advice,
                            UBC_WRITE | (is_new ? int{UBC_BUSYPAGES} : 0));
        /* Somebody may have written all that was fresh before there were any pages here. */
        if (to > old_size && vp->v_mount->mnt_wapbl)
            ffs_add_fresh(VTOI(vp), from, off_t(count), !is_new);
        if (vp->v_size < to)
            uvm_vnp_setsize(vp, to);
        if (uio->uio_missing > 0 && uio->uio_resid < resid &&
            resid > (end > old_size ? VN_WHOLE_WRITE : PAGE_SIZE)) {
            /*
             * The program's pages are gone. The rest is another write, and this one ends here. But
             * what little is written, or added to a file, stays together: that begins anew.
             */
            if (end > old_size)
                ffs_take_back(vp, max(old_size, uio->uio_offset), ioflag, cred);
            break;
        }
        if (error)
            return error;

        if (uio->uio_resid > 0 && (uio->uio_offset & (MAXPHYS - 1)) == 0) {
            transaction.end();
            limit_fresh(VTOI(vp), uio->uio_offset);
            if (int failed = transaction.begin(vp->v_mount))
                return failed;
        }
    }
    if (ioflag & IO_SYNC)
        return ffs_write_pages(vp, trunc_page(start & fs->fs_bmask),
                               round_page(ffs_blkroundup(fs, uio->uio_offset)), PGO_SYNCIO);
    return 0;
}

/* What a long write has added goes in transactions of its own, but for a rest. */
static void cut_in_steps(vnode *vp, std::uint64_t size, kauth_cred *cred,
                         journal_transaction &transaction)
{
    for (std::uint64_t next; (next = ffs_next_cut(vp, size)) != size;)
        if (transaction.begin_next() || ffs_truncate(vp, next, 0, cred))
            return;
}

static int write_in_transaction(const begun_write &write)
{
    const auto &[vp, uio, ioflag, cred, size, resid, blocks] = write;
    journal_transaction transaction(vp->v_mount);
    if (transaction.error())
        return transaction.error();
    if (std::uint64_t(uio->uio_offset) + resid > size)
        if (int error = ffs_clean_end(vp))
            return error;
    const int error = write_pages(write, transaction);
    if (error && vp->v_mount->mnt_wapbl)
        cut_in_steps(vp, size, cred, transaction);
    if (transaction.error()) /* nothing can change any more, so what was written stays */
        return transaction.error();
    return finish_write(write, error);
}

int ffs_write(vop_write_args *ap)
{
    vnode *vp = ap->a_vp;
    inode *ip = VTOI(vp);
    uio *uio = ap->a_uio;
    KASSERT(vp->v_type == VREG && vp->v_size == off_t(ip->i_din.size));
    if (ap->a_ioflag & IO_APPEND)
        uio->uio_offset = off_t(ip->i_din.size);
    if (ip->i_din.flags & APPEND && uio->uio_offset != off_t(ip->i_din.size))
        return EPERM;
    if (uio->uio_offset < 0 ||
        std::uint64_t(uio->uio_offset) + uio->uio_resid > ip->i_ump->um_maxfilesize)
        return EFBIG;
    if (uio->uio_resid == 0)
        return 0;
    limit_fresh(ip, uio->uio_offset);
    const begun_write write = {vp, uio, ap->a_ioflag, ap->a_cred};
    const int error = write_in_transaction(write);
    return error || !write.is_synchronous() || ap->a_ioflag & IO_NOLOG
               ? error
               : ffs_settle(vp->v_mount, FSYNC_WAIT | FSYNC_CACHE);
}

int ffs_bufwr(vnode *vp, uio *uio, int ioflag, kauth_cred *cred)
{
    inode *ip = VTOI(vp);
    const fs *fs = ip->fs();
    const begun_write write = {vp, uio, ioflag, cred};
    if (uio->uio_offset < 0 ||
        std::uint64_t(uio->uio_offset) + uio->uio_resid > ip->i_ump->um_maxfilesize)
        return EFBIG;
    int error = 0;
    while (uio->uio_resid > 0 && error == 0) {
        const int at = ffs_blkoff(fs, uio->uio_offset);
        const int count = int(min(std::size_t(fs->fs_bsize - at), uio->uio_resid));
        const off_t end = uio->uio_offset + count;
        buf_guard bp;
        error = ffs_balloc(vp, uio->uio_offset, count, cred,
                           (ioflag & IO_SYNC ? int{BA_SYNC} : 0) |
                               (count < fs->fs_bsize ? int{BA_CLRBUF} : 0),
                           bp.out());
        if (error)
            break;
        if (std::uint64_t(end) > ip->i_din.size) {
            ip->i_din.size = end;
            uvm_vnp_setsize(vp, end);
        }
        error = uiomove_under_lock(bp.bytes(at), count, uio);
        if (error)
            bp.release(BC_INVAL);
        else if (ioflag & IO_SYNC)
            error = bwrite(bp.keep());
        else
            bdwrite(bp.keep());
    }
    return finish_write(write, error);
}

/*
 * Storage for a part of a file, within one step of it. Its pages are held meanwhile: nobody sees
 * old data in new blocks. A page gets all that it misses, since it can only be written to as a
 * whole.
 */
int ufs_balloc_range(vnode *vp, off_t offset, off_t length, kauth_cred *cred, int flags)
{
    const fs *fs = VTOI(vp)->fs();
    const off_t step = step_of(fs), start = offset & -step;
    const off_t size = max(vp->v_size, offset + length);
    off_t storage_end;
    ffs_genfsops.gop_size(vp, size, &storage_end, 0);
    int npages = int(min(step, round_page(storage_end) - start) / off_t{PAGE_SIZE});
    vm_page *pages[MAXBSIZE / PAGE_SIZE] = {};

    genfs_node_wrlock(vp);
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    const int wanted = npages;
    int error =
        VOP_GETPAGES(vp, start, pages, &npages, 0, VM_PROT_WRITE, 0,
                     PGO_SYNCIO | PGO_BEYONDEOF | PGO_NOBLKALLOC | PGO_NOTIMES | PGO_NODELOCKHELD);
    if (error) {
        genfs_node_unlock(vp);
        return error;
    }
    const off_t end =
        fs->fs_bsize < int(PAGE_SIZE) ? min(round_page(offset + length), size) : offset + length;
    error = ffs_genfsops.gop_alloc(vp, start, end - start, flags, cred);
    genfs_node_unlock(vp);
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    for (int i = 0; i < wanted; i++) {
        vm_page *pg = pages[i];
        if (!pg)
            continue;
        if (error == 0)
            pg->flags &= ~PG_RDONLY;
        /* Also after an error: a hole may have got a block, with old data until this is written. */
        uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
        if (uvmpdpol_pageactivate_p(pg))
            with_page_locked(pg, uvm_pageactivate);
    }
    uvm_page_unbusy(pages, wanted);
    rw_exit(vp->v_uobj.vmobjlock);
    return error;
}

static void ffs_gop_size(vnode *vp, off_t size, off_t *end, int flags)
{
    const inode *ip = VTOI(vp);
    const fs *fs = ip->fs();
    if (flags & GOP_SIZE_STORED && vp->v_type == VREG &&
        ffs_lblkno(fs, ip->i_din.size) < UFS_NDADDR) /* others have whole blocks */
        /* A cut shortens the inode first, and takes that back if the disk refuses it. */
        size = min(size, max(off_t(ip->i_din.size), vp->v_size));
    const daddr_t last = ffs_lblkno(fs, size);
    *end = last < UFS_NDADDR && ffs_lblkno(fs, ip->i_din.size) <= last ? ffs_fragroundup(fs, size)
                                                                       : ffs_blkroundup(fs, size);
}

static int ufs_gop_alloc(vnode *vp, off_t offset, off_t length, int flags, kauth_cred *cred)
{
    inode *ip = VTOI(vp);
    const int block = ip->fs()->fs_bsize, before = ffs_blkoff(ip->fs(), offset);
    /* Whoever wants whole pages gets no more than the file has, or is about to have. */
    const off_t end = min(offset + length, vp->v_writesize);
    const std::uint64_t blocks = ip->i_din.blocks;
    int error = 0;
    for (off_t at = offset - before; at < end; at += block) {
        const int count = int(min(off_t{block}, end - at));
        if ((error = ffs_balloc(vp, at, count, cred, flags, nullptr)))
            break;
        if (ip->i_din.size < std::uint64_t(at + count)) {
            ip->i_din.size = at + count;
            /* What moved fragments wrote has the old size. */
            ip->i_state |= IN_CHANGED | IN_GROWTH_LATE;
        }
    }
    /* Also of a request that failed: the file keeps what it got before that. */
    if (vp->v_mount->mnt_wapbl && ip->i_din.blocks != blocks)
        ffs_add_fresh(ip, offset - before, end - (offset - before));
    const int failed = ffs_log_update(vp, 0);
    return error ? error : failed;
}

/*
 * The next commit waits until new blocks have their data, and everybody for the commit: whoever
 * writes them, and be it without haste, they don't queue behind all that is swapped out.
 */
static int ffs_gop_write(vnode *vp, vm_page **pages, int npages, int flags)
{
    const off_t from = pages[0]->offset;
    VTOI(vp)->i_state &= ~IN_NEW_TAIL;
    if (ffs_is_fresh(VTOI(vp), from, from + off_t{npages} * PAGE_SIZE))
        flags |= PGO_AWAITED;
    return genfs_gop_write(vp, pages, npages, flags);
}

static void ufs_gop_markupdate(vnode *vp, int what)
{
    std::uint32_t &state = VTOI(vp)->i_state;
    if (what & GOP_MARK_ACCESSED)
        state |= IN_ATIME_DUE;
    if (what & GOP_MARK_MODIFIED)
        state |= vp->v_type == VREG ? IN_CHANGED : IN_LAZY_MODIFY;
}

constinit const genfs_ops ffs_genfsops = {
    .gop_size = ffs_gop_size,
    .gop_alloc = ufs_gop_alloc,
    .gop_before_alloc = [](vnode *vp) { ffs_limit_fresh(VTOI(vp)->i_ump); },
    .gop_write = ffs_gop_write,
    .gop_markupdate = ufs_gop_markupdate,
    .gop_putrange = genfs_gop_putrange,
    .gop_is_shown = ffs_gop_is_shown,
};
