/* Reading and writing blocks by way of the cache. */
#include "abi/errno.h"
#include "dev/switch/devsw.h"
#include "kern/base/assert.h"
#include "kern/thread/lwp.h"
#include "vfs/buffer/buf_impl.h"
#include "vfs/journal/journal.h"
#include "vfs/mount/fstrans.h"

/* Null: only for the page daemon. */
static buf *bio_doread(vnode *vp, daddr_t block, int size, bool async)
{
    buf *bp = getblk(vp, block, size, 0, 0);
    if (!bp)
        return nullptr;
    // A dirty block is newer than the disk, so reading it again would lose the changes.
    if (!(bp->b_oflags & (BO_DONE | BO_DELWRI))) {
        bp->b_flags |= B_READ | (async ? unsigned{B_ASYNC} : 0);
        bp->b_iopri = async ? BPRIO_TIMELIMITED : BPRIO_TIMECRITICAL;
        VOP_STRATEGY(vp, bp);
        curlwp->l_ru.ru_inblock++;
    } else if (async) {
        // Nobody waits for a block read ahead, so one that was cached is released here. The
        // pointer returned for an async read is therefore not to be used.
        brelse(bp, 0);
    }
    count_transfer(vp, &statvfs::f_syncreads, &statvfs::f_asyncreads, async);
    return bp;
}

// On success the caller gets the buffer still busy and has to release it. On failure it is
// released here, and *bpp stays null.
int finish_read(buf *bp, int flags, buf **bpp)
{
    *bpp = nullptr;
    if (!bp)
        return ENOMEM;
    int error = biowait(bp);
    // The copy-on-write hooks must see the old contents, so they run before the caller can change
    // the block. bdwrite asserts B_COWDONE for UFS files.
    if (error == 0 && flags & B_MODIFY)
        error = fscow_run(bp, true);
    if (error) {
        brelse(bp, 0);
        return error;
    }
    *bpp = bp;
    return 0;
}

int read_block(vnode *vp, daddr_t block, int size, int flags, buf **bpp)
{
    return finish_read(bio_doread(vp, block, size, false), flags, bpp);
}

int breadn(vnode *vp, daddr_t block, int size, const daddr_t *ahead, const int *ahead_sizes,
           int ahead_count, int flags, buf **bpp)
{
    // The wanted block is started first and waited for last, so the reads ahead overlap with it.
    // Their errors are not reported.
    buf *bp = bio_doread(vp, block, size, false);
    for (int i = 0; bp && i < ahead_count; i++) {
        mutex_enter(&bufcache_lock);
        const bool there = incore(vp, ahead[i]);
        mutex_exit(&bufcache_lock);
        // The lock is dropped by now, so the block may have entered the cache meanwhile;
        // bio_doread then just releases it.
        if (!there)
            bio_doread(vp, ahead[i], ahead_sizes[i], true);
    }
    return finish_read(bp, flags, bpp);
}

static void check_busy([[maybe_unused]] buf *bp)
{
    KASSERT((bp->b_cflags & BC_BUSY) != 0);
    KASSERT(!cv_has_waiters(&bp->b_done));
}

/* Is it the journal's business when the block goes to the disk? */
static mount *journal_of(buf *bp)
{
    mount *mp = journalled_mount(bp->b_vp);
    // The journal's own writes carry its completion routine. Were they not let through, bwrite
    // would delay them again instead of writing.
    return mp && bp->b_iodone != mp->mnt_wapbl_op->wo_wapbl_biodone ? mp : nullptr;
}

/* It is clean from the moment that its write begins. */
static void begin_write(buf *bp)
{
    vnode *vp = bp->b_vp;
    if (bp->b_oflags & BO_DELWRI) {
        mutex_guard cache_guard(bufcache_lock);
        mutex_guard guard(*bp->b_objlock);
        // BO_DONE has to go before the request starts, or biowait could take the old state for
        // completion.
        bp->b_oflags = (bp->b_oflags & ~(BO_DONE | BO_DELWRI)) | BO_OWED;
        reassignbuf(bp, vp);
        cv_broadcast(&bp->b_busycv);
        mutex_is_also(*bp->b_objlock, *vp->v_interlock);
        vp->v_numoutput++;
        return;
    }
    // A delayed write was charged to the thread that made the block dirty, in mark_dirty; only a
    // direct one is charged here.
    curlwp->l_ru.ru_oublock++;
    mutex_guard guard(*bp->b_objlock);
    bp->b_oflags &= ~(BO_DONE | BO_DELWRI);
    mutex_is_also(*bp->b_objlock, *vp->v_interlock);
    // Counted before VOP_STRATEGY, since the write may complete at once and take the count down
    // again.
    vp->v_numoutput++;
}

[[gnu::noinline]] static int write_now(buf *bp, bool async)
{
    vnode *vp = bp->b_vp;
    count_transfer(vp, &statvfs::f_syncwrites, &statvfs::f_asyncwrites, async);
    bp->b_error = 0;
    // A block that came from the disk still has B_READ set, and the driver would read over the new
    // data.
    bp->b_flags &= ~B_READ;
    begin_write(bp);
    bp->b_iopri = async ? BPRIO_TIMELIMITED : BPRIO_TIMECRITICAL;
    VOP_STRATEGY(vp, bp);
    // An async buffer belongs to its completion once started, and may be released already: it is
    // not touched again.
    if (async)
        return 0;
    const int error = biowait(bp);
    brelse(bp, 0);
    return error;
}

int vn_bwrite(void *arguments)
{
    return bwrite(static_cast<vop_bwrite_args *>(arguments)->a_bp);
}

void bawrite(buf *bp)
{
    KASSERT(bp->b_vp);
    bp->b_flags |= B_ASYNC;
    VOP_BWRITE(bp->b_vp, bp);
}

int bwrite(buf *bp)
{
    vnode *vp = bp->b_vp;
    if (!vp)
        panic("bwrite given buffer with null vnode");
    const bool async = bp->b_flags & B_ASYNC;
    const mount *mp = mount_of_blocks(vp);
    // A synchronous write on an MNT_ASYNC mount, and any write that concerns the journal, is only
    // delayed. The 0 then says nothing about the disk.
    if ((!async && mp && mp->mnt_flag & MNT_ASYNC) || journal_of(bp)) {
        bdwrite(bp);
        return 0;
    }
    check_busy(bp);
    KASSERT(bp->b_objlock == vp->v_interlock);
    return write_now(bp, async);
}

static void mark_dirty(buf *bp)
{
    mutex_guard cache_guard(bufcache_lock);
    mutex_guard guard(*bp->b_objlock);
    if (!(bp->b_oflags & BO_DELWRI)) {
        bp->b_oflags |= BO_DELWRI;
        curlwp->l_ru.ru_oublock++;
        reassignbuf(bp, bp->b_vp);
        cv_broadcast(&bp->b_busycv);
    }
    // BO_DELWRI without BO_DONE is the state that bdwrite recognises as dirty already.
    bp->b_oflags &= ~BO_DONE;
}

[[gnu::noinline]] static void record_delayed_write(buf *bp, bool dirty)
{
    // Tape blocks must go out in order, so they are not delayed. bawrite sets B_ASYNC, so
    // MNT_ASYNC does not send them back here.
    if (!dirty && bp->b_dev != NODEV && bdev_type(bp->b_dev) == D_TAPE) {
        bawrite(bp);
        return;
    }
    // The journal is told while the buffer is still busy, before brelse lets others have it.
    if (mount *mp = journal_of(bp))
        mp->mnt_wapbl_op->wo_wapbl_add_buf(mp->mnt_wapbl, bp);
    if (!dirty)
        mark_dirty(bp);
    brelse(bp, 0);
}

/* Most blocks change several times before they are written, and then are dirty already. */
void bdwrite(buf *bp)
{
    vnode *vp = bp->b_vp;
    check_busy(bp);
    KASSERT(!vp || vp->v_tag != VT_UFS || vp->v_type == VBLK || bp->b_flags & B_COWDONE);
    const bool dirty = (bp->b_oflags & (BO_DELWRI | BO_DONE)) == BO_DELWRI;
    // A block that is dirty already needs only its release, but with a journal it still has to be
    // added, as the current transaction may not know it.
    if (dirty && !journalled_mount(vp))
        brelse(bp, 0);
    else
        record_delayed_write(bp, dirty);
}
