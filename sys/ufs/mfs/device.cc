/* The device below a file system in memory. */
#include "abi/errno.h"
#include "dev/disk/disk.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "machine/copy.h"
#include "miscfs/specfs/specops.h"
#include "ufs/mfs/mfs.h"
#include "uvm/pager/buf.h"
#include "vfs/buffer/bufq.h"
#include "vfs/vnode/spec.h"

// Filled in through the descriptor at the end. mfs_attach copies it into the vnode, so it must be
// set before the first mount.
static constinit vnodeop_t *mfs_vnodeop_p = nullptr;

// Valid from mfs_attach until mfs_reclaim clears v_data.
static mfs_node *node_of(const vnode *vp)
{
    return static_cast<mfs_node *>(vp->v_data);
}

// Turns a plain block device vnode, still without private data, into one backed by the calling
// process's memory.
void mfs_attach(vnode *vp, user_ptr<char> base, std::uint32_t size)
{
    KASSERT(vp->v_op == spec_vnodeop_p && !vp->v_data);
    auto *node = kmem_new<mfs_node>();
    node->mfs_base = base;
    node->mfs_size = size;
    // The base is an address in this process, so only this process can copy to or from the image.
    // Later code compares curproc() with it to choose between copying and queueing.
    node->mfs_server = curproc();
    node->mfs_mounter = curlwp;
    cv_init(&node->mfs_wakeup, "mfsidl");
    bufq *queue;
    bufq_alloc(&queue, "fcfs", 0);
    {
        mutex_guard guard(mfs_lock);
        // This reference belongs to the vnode, and mfs_reclaim gives it up.
        node->mfs_refs = 1;
        node->mfs_buflist = queue;
    }
    vp->v_data = node;
    vp->v_tag = VT_MFS;
    // Set after v_data, because the operations behind it use the node without checking for null.
    vp->v_op = mfs_vnodeop_p;
}

// Drops one reference; the last one frees the node. From 2 to 1 it just returns, from 1 to 0 it
// goes on. The freeing happens after the lock is left, when no other holder remains.
void mfs_release(mfs_node *node)
{
    bufq *queue;
    {
        mutex_guard guard(mfs_lock);
        if (--node->mfs_refs > 0)
            return;
        queue = node->mfs_buflist;
    }
    bufq_free(queue);
    cv_destroy(&node->mfs_wakeup);
    kmem_delete(node);
}

/* In the process that has the image. */
static void mfs_doio(buf *bp, user_ptr<char> base)
{
    // With blocks of 512 bytes, block 8 begins 4096 bytes after the base. The number is widened
    // before it is multiplied.
    const user_ptr<char> image = base + std::size_t(bp->b_blkno) * DEV_BSIZE;
    // A read of the device copies in from user memory, a write copies out to it.
    bp->b_error = bp->b_flags & B_READ ? copyin(image, bp->b_data, bp->b_bcount)
                                       : copyout(bp->b_data, image, bp->b_bcount);
    // All or nothing: a copy that fails halfway still counts as if no byte had moved.
    bp->b_resid = bp->b_error ? bp->b_bcount : 0;
    // Hands the buffer back, so bp must not be touched afterwards.
    biodone(bp);
}

/* The system stops, and its processes do not run any more: the image is lost anyway. */
static void give_up_mfs_request(buf *bp)
{
    // A write is reported as done, with nothing left over and no error set here. A read has no
    // data to give, so it fails with EIO and its full count left.
    bp->b_resid = 0;
    if (bp->b_flags & B_READ) {
        printf("warning: mfs read during shutdown\n");
        bp->b_error = EIO;
        bp->b_resid = bp->b_bcount;
    }
    biodone(bp);
}

// Call with mfs_lock held; it is held again on return, but is released around each buffer, so the
// caller must recheck what it knew before.
void mfs_serve_queue(mfs_node *node)
{
    while (buf *bp = bufq_get(node->mfs_buflist)) {
        // Copying user memory may fault and sleep, so it must not happen under the lock.
        mutex_exit(&mfs_lock);
        if (curproc() == node->mfs_server)
            mfs_doio(bp, node->mfs_base);
        else
            give_up_mfs_request(bp);
        mutex_enter(&mfs_lock);
        // Counted down after the transfer, not when the buffer leaves the queue, so zero means
        // that all requests are finished. With two pending, the first leaves 1 and wakes nobody;
        // the second wakes the waiters.
        if (--node->mfs_pending == 0)
            cv_broadcast(&node->mfs_wakeup);
    }
}

/*
 * The server may leave when it has done all that it was asked for. It still needs the mount when it
 * begins, so nobody unmounts that earlier; only the mounting thread itself may change its mind.
 */
static void end_service(mfs_node *node)
{
    mutex_guard guard(mfs_lock);
    // Both close and reclaim come here; the second call finds the service already ended.
    if (node->mfs_stop)
        return;
    // The server must empty the queue itself, or it would wait below for work that only it can do.
    if (curproc() == node->mfs_server || doing_shutdown)
        mfs_serve_queue(node);
    // Two things must hold to go on: no request is pending, and the server has begun, or the
    // caller is the mounting thread, or the system is stopping.
    while (node->mfs_pending > 0 ||
           !(node->mfs_served || curlwp == node->mfs_mounter || doing_shutdown))
        cv_wait(&node->mfs_wakeup, &mfs_lock);
    node->mfs_stop = true;
    // New requests, an emptied queue and the stop share one condition variable, so every sleeper
    // is woken and tests its own condition.
    cv_broadcast(&node->mfs_wakeup);
}

static int mfs_open(vop_open_args *ap)
{
    if (ap->a_vp->v_type != VBLK)
        panic("mfs_open not VBLK");
    return 0;
}

static int mfs_close(vop_close_args *ap)
{
    vnode *vp = ap->a_vp;
    // Dirty buffers are written through mfs_strategy, so this comes while requests are still
    // served. An error does not keep the service from ending; it is returned afterwards.
    const int error = vinvalbuf(vp, V_SAVE, ap->a_cred, curlwp, false, 0);
    end_service(node_of(vp));
    return error;
}

static int mfs_reclaim(vop_reclaim_args *ap)
{
    vnode *vp = ap->a_vp;
    mfs_node *node = node_of(vp);
    end_service(node); /* somebody may have revoked the device */
    vp->v_data = nullptr;
    // Gives up the vnode's reference only; the node lives on while another holder remains.
    mfs_release(node);
    return spec_reclaim(ap);
}

static int mfs_bmap(vop_bmap_args *ap)
{
    const int error = spec_bmap(ap);
    // Reports no contiguous blocks after this one, so callers do not cluster. The pointer may be
    // null.
    if (ap->a_runp)
        *ap->a_runp = 0;
    return error;
}

static int mfs_strategy(vop_strategy_args *ap)
{
    const vnode *vp = ap->a_vp;
    buf *bp = ap->a_bp;
    if (vp->v_type != VBLK || vrefcnt(vp) == 0)
        panic("mfs_strategy: bad dev");
    mfs_node *node = node_of(vp);
    // The limit is in whole blocks: an image of 1048576 bytes has 2048 of 512, and a partial block
    // at the end is out of reach.
    if (bounds_check_with_mediasize(bp, DEV_BSIZE, node->mfs_size / DEV_BSIZE) <= 0) {
        bp->b_resid = bp->b_bcount;
        biodone(bp);
    } else if (curproc() == node->mfs_server) {
        // Queueing here would leave the server waiting for itself.
        mfs_doio(bp, node->mfs_base);
    } else if (doing_shutdown) {
        give_up_mfs_request(bp);
    } else {
        mutex_guard guard(mfs_lock);
        bufq_put(node->mfs_buflist, bp);
        // Raised under the same lock as the insertion, so end_service cannot see the queue filled
        // and the count still zero.
        node->mfs_pending++;
        cv_broadcast(&node->mfs_wakeup);
    }
    // Says only that the request was accepted. Its outcome is in the buffer, perhaps not until the
    // server has run.
    return 0;
}

static int mfs_print(vop_print_args *ap)
{
    const mfs_node *node = node_of(ap->a_vp);
    printf("tag VT_MFS, pid %d, base %p, size %ld\n", node->mfs_server->p_pid,
           static_cast<void *>(node->mfs_base.pointer()), long(node->mfs_size));
    return 0;
}

/* No path leads to the vnode: only the volume uses it. */
static constinit const vnodeopv_entry_desc mfs_vnodeop_entries[] = {
    vop_default<vn_default_error>,
    vop<genfs_parsepath>,
    vop_with<vop_lookup_args, genfs_badop>,
    vop_with<vop_create_args, genfs_badop>,
    vop_with<vop_mknod_args, genfs_badop>,
    vop<mfs_open>,
    vop<mfs_close>,
    vop_with<vop_access_args, genfs_badop>,
    vop_with<vop_accessx_args, genfs_badop>,
    vop_with<vop_getattr_args, genfs_badop>,
    vop_with<vop_setattr_args, genfs_badop>,
    vop_with<vop_read_args, genfs_badop>,
    vop_with<vop_write_args, genfs_badop>,
    vop_with<vop_fallocate_args, genfs_eopnotsupp>,
    vop_with<vop_fdiscard_args, genfs_eopnotsupp>,
    vop_with<vop_ioctl_args, genfs_enoioctl>,
    vop_with<vop_poll_args, genfs_badop>,
    vop<genfs_revoke>,
    vop_with<vop_mmap_args, genfs_badop>,
    vop<spec_fsync>,
    vop_with<vop_seek_args, genfs_badop>,
    vop_with<vop_remove_args, genfs_badop>,
    vop_with<vop_link_args, genfs_badop>,
    vop_with<vop_rename_args, genfs_badop>,
    vop_with<vop_mkdir_args, genfs_badop>,
    vop_with<vop_rmdir_args, genfs_badop>,
    vop_with<vop_symlink_args, genfs_badop>,
    vop_with<vop_readdir_args, genfs_badop>,
    vop_with<vop_readlink_args, genfs_badop>,
    vop_with<vop_abortop_args, genfs_badop>,
    vop<spec_inactive>,
    vop<mfs_reclaim>,
    vop<genfs_lock>,
    vop<genfs_unlock>,
    vop<genfs_islocked>,
    vop<mfs_bmap>,
    vop<mfs_strategy>,
    vop<mfs_print>,
    vop_with<vop_pathconf_args, genfs_badop>,
    vop_with<vop_advlock_args, genfs_badop>,
    vop_with<vop_bwrite_args, vn_bwrite>,
    vop<genfs_null_putpages>,
    {},
};
static constinit const vnodeopv_desc mfs_vnodeop_opv_desc = {&mfs_vnodeop_p, mfs_vnodeop_entries};
constinit const vnodeopv_desc *const mfs_vnodeopv_descs[] = {&mfs_vnodeop_opv_desc, nullptr};
