/*
 * Transfers between pages and the blocks of a file. One master buffer stands for the whole range;
 * each run of blocks that lie together on the device is a piece of it.
 */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"
#include "miscfs/genfs/node.h"
#include "miscfs/genfs/pages.h"
#include "miscfs/genfs/runs.h"
#include "uvm/pager/buf.h"
#include "uvm/pager/pager.h"
#include "uvm/uio.h"
#include "uvm/uvm.h"
#include "vfs/buffer/buf_impl.h"
#include "vfs/mount/mount.h"

block_shifts genfs_block_shifts(const vnode *vp)
{
    if (vp->v_type == VBLK)
        return {9, 9};
    return {vp->v_mount->mnt_fs_bshift, vp->v_mount->mnt_dev_bshift};
}

int genfs_next_run(vnode *vp, off_t offset, std::size_t most, block_run *run)
{
    const block_shifts shifts = genfs_block_shifts(vp);
    const daddr_t lbn = offset >> shifts.fs;
    daddr_t block;
    int more;
    if (int error = VOP_BMAP(vp, lbn, &run->devvp, &block, &more))
        return error;
    const off_t end = (lbn + 1 + more) << shifts.fs;
    run->length = std::size_t(min(end - offset, off_t(most)));
    run->is_hole = block == -1;
    run->blkno = block + ((offset - (lbn << shifts.fs)) >> shifts.dev);
    return 0;
}

void genfs_count_transfer(vnode *vp, uio_rw direction, bool async)
{
    if (direction == UIO_READ) {
        curlwp->l_ru.ru_inblock++;
        count_transfer(vp, &statvfs::f_syncreads, &statvfs::f_asyncreads, async);
    } else {
        curlwp->l_ru.ru_oublock++;
        count_transfer(vp, &statvfs::f_syncwrites, &statvfs::f_asyncwrites, async);
    }
}

void genfs_start_run(buf *master, std::size_t from, const block_run &run)
{
    buf *bp = master;
    const uio_rw direction = master->b_flags & B_READ ? UIO_READ : UIO_WRITE;
    /* A server gets pages, and later is told to keep them: only its file system can tell which. */
    if (direction == UIO_READ || !is_on_server(master->b_vp))
        genfs_count_transfer(master->b_vp, direction, master->b_flags & B_ASYNC);
    if (from != 0 || run.length != std::size_t(master->b_bcount)) {
        bp = getiobuf(master->b_vp, true);
        nestiobuf_setup(master, bp, int(from), run.length);
    }
    bp->b_lblkno = 0;
    bp->b_blkno = run.blkno;
    VOP_STRATEGY(run.devvp, bp);
}

/* Of the first `bytes`, everything that lies on the device; the rest counts as done. */
static void start_runs(vnode *vp, buf *master, off_t start, std::size_t bytes, uio_rw direction)
{
    std::size_t done = 0, skipped = master->b_bcount - bytes;
    int error = 0;
    while (done < bytes) {
        block_run run;
        if ((error = genfs_next_run(vp, start + done, bytes - done, &run))) {
            skipped += bytes - done;
            break;
        }
        if (run.is_hole) {
            if (direction == UIO_READ)
                memset(static_cast<char *>(master->b_data) + done, 0, run.length);
            skipped += run.length;
        } else {
            genfs_start_run(master, done, run);
        }
        done += run.length;
    }
    nestiobuf_done(master, int(skipped), error);
}

/* Who waits for a transfer does not wait for all that is written without haste, too. */
static int priority_of(int flags)
{
    if (curlwp == uvm.pagedaemon_lwp)
        return BPRIO_TIMELIMITED;
    if (!(flags & PGO_AWAITED) && (flags & PGO_LAZY || !(flags & PGO_SYNCIO)))
        return BPRIO_NONCRITICAL;
    return flags & PGO_MUCH ? BPRIO_TIMELIMITED : BPRIO_TIMECRITICAL;
}

int genfs_do_io(vnode *vp, off_t offset, vaddr_t address, std::size_t length, int flags,
                uio_rw direction, void (*done)(buf *))
{
    const bool async = !(flags & PGO_SYNCIO);
    KASSERT(vp->v_size <= vp->v_writesize);
    off_t eof;
    VTOG(vp)->g_op->gop_size(vp, vp->v_writesize, &eof, 0);
    const std::size_t bytes = std::size_t(min(off_t(length), eof - offset));
    KASSERT(bytes != 0);

    std::size_t stored = bytes;
    if (direction == UIO_WRITE) {
        /* One for the transfer, and one until the pages have been told. */
        mutex_guard guard(*vp->v_interlock);
        vp->v_numoutput += 2;
        /* What is behind the last fragment of a file that is about to grow is still another's. */
        VTOG(vp)->g_op->gop_size(vp, vp->v_writesize, &eof, GOP_SIZE_STORED);
        stored = std::size_t(clamp(eof - offset, off_t{0}, off_t(bytes)));
    }
    buf *master = getiobuf(vp, true);
    master->b_bufsize = int(length);
    master->b_data = reinterpret_cast<void *>(address);
    master->b_bcount = master->b_resid = int(bytes);
    buf_set_flags(master, BC_BUSY | BC_AGE);
    master->b_flags =
        (direction == UIO_READ ? unsigned{B_READ} : 0) | (async ? unsigned{B_ASYNC} : 0);
    master->b_iodone = async ? done : nullptr;
    master->b_iopri = priority_of(flags);
    start_runs(vp, master, offset, stored, direction);
    if (async)
        return 0;
    const int error = biowait(master);
    const int s = splvm();
    done(master);
    splx(s);
    return error;
}

static int write_pages(vnode *vp, vm_page **pages, int npages, int flags, int mapping)
{
    const vaddr_t address =
        uvm_pagermapin(pages, npages, PAGERMAP_WAITOK | mapping, transfer_map_of(vp));
    if (address == 0) {
        uvm_aio_aiodone_pages(pages, npages, true, ENOMEM);
        return ENOMEM;
    }
    return genfs_do_io(vp, pages[0]->offset, address, std::size_t(npages) * PAGE_SIZE, flags,
                       UIO_WRITE, uvm_aio_aiodone);
}

int genfs_gop_write(vnode *vp, vm_page **pages, int npages, int flags)
{
    return write_pages(vp, pages, npages, flags, 0);
}

int genfs_gop_write_rwmap(vnode *vp, vm_page **pages, int npages, int flags)
{
    return write_pages(vp, pages, npages, flags, PAGERMAP_READ);
}
