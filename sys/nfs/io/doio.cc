/* Buffers, from those who start them to the calls that carry them out. */
#include "abi/errno.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "nfs/io/buffer.h"
#include "nfs/io/io.h"
#include "nfs/io/readdir.h"
#include "nfs/io/transfer.h"
#include "nfs/node/commit.h"
#include "nfs/node/ops.h"
#include "nfs/rpc/request.h"
#include "nfs/rpc/transport.h"
#include "uvm/uio.h"
#include "uvm/uvm.h"

/* Past all caches. */
static int transfer_raw(vnode *vp, uio *uio)
{
    if (uio->uio_rw == UIO_READ) {
        nfsstats.read_uncached++;
        return nfs_readrpc(vp, uio);
    }
    nfsstats.write_uncached++;
    // Asks the server to have the data on its disk before it replies, as no cached page stays here
    // from which it could be sent again.
    int stability = NFS_WRITE_DATASYNC, error;
    bool restarted = false;
    {
        const rw_read_guard writers(VFSTONFS(vp->v_mount)->nm_verflock);
        error = nfs_writerpc(vp, uio, &stability, false, &restarted);
    }
    if (restarted)
        nfs_clearcommit(vp->v_mount);
    return error;
}

static int read_directory(buf *bp, uio *uio)
{
    vnode *vp = bp->b_vp;
    nfsmnt *nmp = VFSTONFS(vp->v_mount);

    nfsstats.readdir_transfers++;
    uio->uio_offset = bp->b_dcookie;
    // Starting with ENOTSUP lets a mount without NFSMNT_DIRPLUS and a server that refuses it take
    // the same way to nfs_readdirrpc(). A refusal clears the flag for the whole mount, so that
    // later reads do not ask in vain.
    int error = ENOTSUP;
    if (nmp->nm_flag & NFSMNT_DIRPLUS) {
        error = nfs_readdirplusrpc(vp, uio, nfs_transfer_cred(vp, &nfsnode::n_rcred));
        if (error == ENOTSUP)
            nmp->nm_flag &= ~NFSMNT_DIRPLUS;
    }
    if (error == ENOTSUP)
        error = nfs_readdirrpc(vp, uio, nfs_transfer_cred(vp, &nfsnode::n_rcred));
    if (!error)
        bp->b_dcookie = uio->uio_offset;
    return error;
}

static int read_buffer(buf *bp, uio *uio)
{
    vnode *vp = bp->b_vp;
    int error;

    switch (vp->v_type) {
    case VREG:
        nfsstats.read_transfers++;
        error = nfs_readrpc(vp, uio);
        /*
         * Writes behind that have not reached the server yet, or the file was never written here.
         */
        if (!error && uio->uio_resid > 0) {
            // If 3000 of 8192 bytes came, iov_base has moved past them, and the other 5192 are
            // cleared, so that old memory does not show up in the file.
            memset(uio->uio_iov->iov_base.pointer(), 0, uio->uio_resid);
            uio->uio_resid = 0;
        }
        return error;
    case VLNK:
        KASSERT(uio->uio_offset == 0);
        nfsstats.readlink_transfers++;
        return nfs_readlinkrpc(vp, uio, nfs_transfer_cred(vp, &nfsnode::n_rcred));
    case VDIR:
        return read_directory(bp, uio);
    default:
        printf("nfs_doio:  type %x unexpected\n", vp->v_type);
        return 0;
    }
}

static int carry_out_transfer(buf *bp)
{
    const bool read = bp->b_flags & B_READ;

    // Such a write goes by the pages behind the buffer, which nfs_write_pages() handles itself.
    // Reads and raw transfers are what needs the uio below.
    if (!read && !(bp->b_flags & B_PHYS))
        return nfs_write_pages(bp);
    /* Of a directory, a block's number is a cookie, which may be anything. */
    const off_t offset = bp->b_vp->v_type == VDIR ? 0 : off_t(bp->b_blkno) * DEV_BSIZE;
    buffer_uio uio(read ? UIO_READ : UIO_WRITE, bp->b_data, bp->b_bcount, offset);
    const int error = bp->b_flags & B_PHYS ? transfer_raw(bp->b_vp, &uio) : read_buffer(bp, &uio);
    bp->b_resid = int(uio.uio_resid);
    return error;
}

int nfs_doio(buf *bp)
{
    // Kept in a variable because the buffer may be gone after biodone(), so `bp` must not be
    // touched from there on.
    const int error = carry_out_transfer(bp);

    bp->b_error = error;
    biodone(bp);
    return error;
}

// An asynchronous buffer goes to an "nfsio" thread. If nfs_asyncio() refuses it, this thread
// carries it out and waits for the server, unless it is the page daemon, which gives up with
// ENOMEM.
int nfs_strategy(vop_strategy_args *ap)
{
    buf *bp = ap->a_bp;

    if ((bp->b_flags & (B_PHYS | B_ASYNC)) == (B_PHYS | B_ASYNC))
        panic("nfs physio/async");
    if (bp->b_flags & B_ASYNC && nfs_asyncio(bp) == 0)
        return 0;
    if (curlwp != uvm.pagedaemon_lwp)
        return nfs_doio(bp);
    /* All threads may wait for another server. The pages stay, and their turn comes again. */
    bp->b_error = ENOMEM;
    biodone(bp);
    return ENOMEM;
}

buf *nfs_getcacheblk(vnode *vp, daddr_t block, int size, lwp *l)
{
    const nfsmnt *nmp = VFSTONFS(vp->v_mount);

    if (!(nmp->nm_flag & NFSMNT_INTR))
        return getblk(vp, block, size, 0, 0);
    buf *bp = getblk(vp, block, size, PCATCH, 0);
    // Only the first wait ends on a signal. One that nfs_sigintr() does not count stays pending
    // and would end further waits at once, so these ignore signals and last two seconds, after
    // which it is asked again.
    while (!bp) {
        if (nfs_sigintr(nmp, nullptr, l))
            return nullptr;
        bp = getblk(vp, block, size, 0, 2 * hz);
    }
    return bp;
}
