/*
 * Moves data straight between memory and a block device in a buf of its own, set up for one
 * transfer and given back after the wait for it. Each started transfer therefore needs exactly one
 * finish, and its data must stay in place until then. The cache syncs reach the same device as
 * ioctls.
 */
#include "vfs/journal/io.h"
#include "abi/disk.h"
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "kern/thread/lwp.h"
#include "uvm/pager/buf.h"
#include "vfs/vnode/spec.h"

static void wapbl_doio_accounting(vnode *device, unsigned direction)
{
    if (direction == B_READ) {
        curlwp->l_ru.ru_inblock++;
        return;
    }
    curlwp->l_ru.ru_oublock++;
    mutex_guard guard(*device->v_interlock);
    device->v_numoutput++;
}

buf *wapbl_start_io(void *data, std::size_t length, vnode *device, daddr_t block, unsigned flags)
{
    KASSERT(device->v_type == VBLK);
    // Comes before the strategy call, because a write may be over by the time that returns.
    wapbl_doio_accounting(device, flags & B_READ);
    buf *bp = getiobuf(device, true);
    bp->b_flags = flags;
    buf_set_flags(bp, BC_BUSY);
    bp->b_dev = spec_node_dev(device);
    bp->b_data = data;
    bp->b_bufsize = bp->b_bcount = bp->b_resid = int(length);
    bp->b_blkno = block;
    bp->b_iopri = BPRIO_TIMECRITICAL;
    VOP_STRATEGY(device, bp);
    return bp;
}

int wapbl_finish_io(buf *bp)
{
    const int error = biowait(bp);
    putiobuf(bp);
    return error;
}

int wapbl_read(void *data, std::size_t length, vnode *device, daddr_t block)
{
    return wapbl_finish_io(wapbl_start_io(data, length, device, block, B_READ));
}

int wapbl_write(void *data, std::size_t length, vnode *device, daddr_t block)
{
    return wapbl_finish_io(wapbl_start_io(data, length, device, block, 0));
}

static int sync_disk_cache(vnode *device, int force)
{
    const int error = VOP_IOCTL(device, DIO_SYNCCACHE, &force, FWRITE, FSCRED);
    // A device that does not know the request counts as synced; other errors reach the caller, and
    // a commit fails with them.
    return error == ENOTTY || error == ENODEV || error == EPASSTHROUGH ? 0 : error;
}

int wapbl_cache_sync(vnode *device)
{
    return sync_disk_cache(device, 1);
}

int wapbl_cache_sync_late(vnode *device)
{
    return sync_disk_cache(device, 0);
}
