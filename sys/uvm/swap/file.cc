/*
 * Files as swap. A transfer to the drum becomes several on the disk below the file, each as long as
 * the file's blocks there are contiguous, and ends with the last of them.
 *
 * `sw_reg_lock` guards the transfers and the queues of the devices. Parts end in an interrupt, and
 * the file's own thread does the rest: one on a silent server keeps no other waiting.
 */
#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/base/system.h"
#include "kern/sched/priorities.h"
#include "kern/sched/switch.h"
#include "kern/signal/in_sleep.h"
#include "kern/thread/lwp.h"
#include "kern/thread/workqueue.h"
#include "lib/libkern/member.h"
#include "lib/libkern/minmax.h"
#include "uvm/pager/pager.h"
#include "uvm/swap/device.h"
#include "uvm/uvm.h"
#include "vfs/buffer/bufq.h"
#include "vfs/file/resident.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/vnode_call.h"
#include "vfs/vnode/vnode_impl.h"
#include <new>

static constexpr int BLOCK = 512;
static constexpr daddr_t HOLE = -1; /* a part of a file that has no place on its disk */

struct vndxfer {
    buf *vx_bp; /* the transfer to the drum */
    swapdev *vx_sdp;
    int vx_error; /* the first one */
    int vx_pending;
    bool vx_issuing; /* more parts may come */
};

struct vndbuf {
    work vb_work; /* first: a part is found from it */
    buf vb_buf;
    vndxfer *vb_xfer;
};

static constinit pool_of<vndxfer> vndxfer_pool = {};
static constinit pool_of<vndbuf> vndbuf_pool = {};
static constinit kmutex sw_reg_lock = {};

void sw_reg_init()
{
    pool_init(&vndxfer_pool, {.name = "swp vnx", .ipl = IPL_VM});
    pool_init(&vndbuf_pool, {.name = "swp vnd", .ipl = IPL_VM});
    /* Enough for one transfer when there is no memory. */
    pool_setlowat(&vndxfer_pool, 1);
    pool_setlowat(&vndbuf_pool, MAXPHYS / PAGE_SIZE);
}

static void put_part(vndbuf *part)
{
    buf_destroy(&part->vb_buf);
    pool_put(&vndbuf_pool, part);
}

static void sw_reg_biodone(buf *bp)
{
    auto *part = const_cast<vndbuf *>(record_of<vndbuf, &vndbuf::vb_buf>(bp));
    workqueue_enqueue(part->vb_xfer->vx_sdp->swd_workqueue, &part->vb_work, nullptr);
}

static void send_part(buf *bp)
{
    bp->b_error = 0;
    bp->b_resid = bp->b_bcount;
    bp->b_iodone = sw_reg_biodone;
    if (!(bp->b_flags & B_READ)) {
        mutex_guard guard(*bp->b_vp->v_interlock);
        bp->b_vp->v_numoutput++;
    }
    VOP_STRATEGY(bp->b_vp, bp);
}

/* Give the disk as much at once as it may have. */
static void sw_reg_start(swapdev *device) LETS_GO(sw_reg_lock)
{
    while (device->swd_nio < device->swd_maxio) {
        buf *bp = bufq_get(device->swd_bufq);
        if (!bp)
            return;
        device->swd_nio++;
        mutex_exit(&sw_reg_lock);
        send_part(bp);
        mutex_enter(&sw_reg_lock);
    }
}

/* No part is left, and no more will come. */
static void end_transfer(vndxfer *xfer)
{
    buf *bp = xfer->vx_bp;

    bp->b_error = xfer->vx_error ? xfer->vx_error : bp->b_resid != 0 ? EIO : 0;
    pool_put(&vndxfer_pool, xfer);
    biodone(bp);
}

static void sw_reg_iodone(work *wk, void *argument)
{
    auto *device = static_cast<swapdev *>(argument);
    auto *part = reinterpret_cast<vndbuf *>(wk);
    vndxfer *xfer = part->vb_xfer;

    /*
     * A signal came for the program that sent the part, or its server is silent while others want
     * the mount suspended. Neither shall cost anybody a page: this thread, which gets no signals,
     * tries on.
     */
    if (part->vb_buf.b_error == EINTR && !shutting_down) {
        kpause("swapagn", false, 1, nullptr);
        buf_reuse(&part->vb_buf, part->vb_buf.b_flags & B_READ);
        send_part(&part->vb_buf);
        return;
    }
    mutex_enter(&sw_reg_lock);
    xfer->vx_bp->b_resid -= part->vb_buf.b_bcount - part->vb_buf.b_resid;
    if (xfer->vx_error == 0)
        xfer->vx_error = part->vb_buf.b_error;
    put_part(part);
    const bool last = --xfer->vx_pending == 0 && !xfer->vx_issuing;
    mutex_exit(&sw_reg_lock);
    /* First: a server is asked for the next part here, and takes its time. */
    if (last)
        end_transfer(xfer);
    mutex_guard guard(sw_reg_lock);
    device->swd_nio--; /* only now: the page daemon does not wait for what others read */
    sw_reg_start(device);
}

/* Where some bytes of the file lie, and how many of them in one piece. */
struct file_piece {
    vnode *vp;
    daddr_t block;
    int length;
};

/* Whoever suspends the file system may wait for memory, and so for the page daemon. */
static int start_paging(mount *mp)
{
    if (curlwp == uvm.pagedaemon_lwp)
        return fstrans_start_lazy_nowait(mp) ? ENOMEM : 0;
    fstrans_start_lazy(mp);
    return 0;
}

static int find_piece(const swapdev *device, off_t offset, int left, file_piece *piece)
{
    const int size = device->swd_fsbsize, within = int(offset % size);
    int ahead = 0;
    mount *mp;

    if (int error = start_transaction(device->swd_vp, &mp, start_paging))
        return error;
    const int error = VOP_BMAP(device->swd_vp, offset / size, &piece->vp, &piece->block, &ahead);
    fstrans_done(mp);
    if (error)
        return error;
    if (piece->block != HOLE)
        piece->block += within / BLOCK;
    piece->length = int(min(off_t{1 + ahead} * size - within, off_t{left}));
    return 0;
}

static vndbuf *make_part(vndxfer *xfer, const file_piece &piece, char *data)
{
    auto *part = new (pool_get(&vndbuf_pool, PR_WAITOK)) vndbuf{};
    buf *bp = &part->vb_buf;

    part->vb_xfer = xfer;
    buf_init(bp);
    bp->b_flags = xfer->vx_bp->b_flags & (B_READ | B_ASYNC);
    buf_set_flags(bp, BC_BUSY);
    bp->b_bcount = bp->b_bufsize = piece.length;
    bp->b_data = data;
    bp->b_blkno = bp->b_rawblkno = piece.block;
    bp->b_vp = piece.vp;
    bp->b_objlock = piece.vp->v_interlock;
    if (piece.vp->v_type == VBLK)
        bp->b_dev = spec_node_dev(piece.vp);
    return part;
}

void sw_reg_strategy(swapdev *device, buf *bp, daddr_t block)
{
    auto *xfer = pool_get(&vndxfer_pool, PR_WAITOK);
    auto *data = static_cast<char *>(bp->b_data);
    off_t offset = block * BLOCK;

    *xfer = {.vx_bp = bp, .vx_sdp = device, .vx_issuing = true};
    bp->b_resid = bp->b_bcount;
    for (int left = bp->b_bcount; left > 0;) {
        file_piece piece;
        int error = find_piece(device, offset, left, &piece);
        if (!error && piece.block == HOLE)
            error = EIO;
        vndbuf *part = error == 0 ? make_part(xfer, piece, data) : nullptr;

        mutex_guard guard(sw_reg_lock);
        if (error && xfer->vx_error == 0)
            xfer->vx_error = error;
        if (xfer->vx_error) {
            if (part)
                put_part(part);
            break;
        }
        xfer->vx_pending++;
        bufq_put(device->swd_bufq, &part->vb_buf);
        sw_reg_start(device);
        offset += piece.length;
        data += piece.length;
        left -= piece.length;
    }
    mutex_enter(&sw_reg_lock);
    xfer->vx_issuing = false;
    const bool last = xfer->vx_pending == 0;
    mutex_exit(&sw_reg_lock);
    if (last)
        end_transfer(xfer);
}

/* Pages are written where the file has its blocks now, past the file system. */
static bool may_write_in_place(const swapdev *device, off_t offset, int length)
{
    const vnode_resident_ops *ops = VNODE_TO_VIMPL(device->swd_vp)->vi_resident;
    return !ops || !ops->vro_is_shown(device->swd_vp, offset, length);
}

static int check_blocks(const swapdev *device, off_t size)
{
    file_piece piece;

    for (off_t offset = 0; offset < size; offset += piece.length) {
        const int left = int(min(size - offset, off_t{1 << 30}));
        if (int error = find_piece(device, offset, left, &piece))
            return error;
        if (piece.block == HOLE || !may_write_in_place(device, offset, piece.length))
            return EINVAL;
        if (killed_at_preempt_point())
            return EINTR;
    }
    return 0;
}

/* As long as pages are written to the file, its volume stays writable, and it is busy. */
static void count_writer(vnode *vp, int change)
{
    mutex_guard guard(*vp->v_interlock);
    vp->v_writecount += change;
    vp->v_iflag = change > 0 ? vp->v_iflag | VI_SWAP : vp->v_iflag & ~VI_SWAP;
}

int sw_reg_attach(swapdev *device, int pages)
{
    device->swd_fsbsize = 1 << device->swd_vp->v_mount->mnt_fs_bshift;
    device->swd_maxio = device->swd_vp->v_tag == VT_NFS ? 2 : 8;
    /* What memory still has for the file would get there later, over pages of programs. */
    if (int error = VOP_FSYNC(device->swd_vp, curlwp->l_cred, FSYNC_WAIT, 0, 0))
        return error;
    if (int error = check_blocks(device, off_t{pages} * PAGE_SIZE))
        return error;
    count_writer(device->swd_vp, 1);
    if (workqueue_create(&device->swd_workqueue, {.name = "swapiod",
                                                  .function = sw_reg_iodone,
                                                  .argument = device,
                                                  .priority = PRI_KERNEL + 16,
                                                  .ipl = IPL_VM,
                                                  .flags = WQ_MPSAFE}) != 0)
        panic("%s: workqueue_create failed", "swap_on");
    return 0;
}

void sw_reg_detach(swapdev *device)
{
    count_writer(device->swd_vp, -1);
    workqueue_destroy(device->swd_workqueue);
}
