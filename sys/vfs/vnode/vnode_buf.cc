/*
 * The buffers of a vnode. Each is on the clean or on the dirty list, under `bufcache_lock`, and
 * holds the vnode. Flushing gives that lock up around each write, and then begins again.
 */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/minmax.h"
#include "vfs/journal/journal.h"
#include "vfs/mount/fstrans.h"
#include "vfs/vnode/losses.h"
#include "vfs/vnode/print.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/syncer.h"
#include "vfs/vnode/vnode_impl.h"

static void take_off_list(buf *bp) REQUIRES(bufcache_lock)
{
    if (bp->b_vnlink.next == NOLIST)
        return;
    buflists::remove(bp);
    bp->b_vnlink.next = NOLIST;
}

static void check_owned(buf *bp, vnode *vp) REQUIRES(bufcache_lock, vp->v_interlock)
{
    KASSERT(mutex_owned(&bufcache_lock));
    KASSERT(mutex_owned(vp->v_interlock));
    KASSERT((bp->b_cflags & BC_BUSY) != 0);
}

/* With nothing left to write, the syncer need not come by. */
static void leave_worklist(vnode *vp) REQUIRES(bufcache_lock, vp->v_interlock)
{
    if ((vp->v_iflag & (VI_ONWORKLST | VI_PAGES)) == VI_ONWORKLST && !has_dirty_blocks(vp))
        vn_syncer_remove_from_worklist(vp);
}

void bgetvp(vnode *vp, buf *bp)
{
    KASSERT_TEXT(!bp->b_vp, "bp->b_vp == NULL");
    KASSERT(bp->b_objlock == &buffer_lock);
    check_owned(bp, vp);
    KASSERT(!cv_has_waiters(&bp->b_done));
    vholdl(vp);
    bp->b_vp = vp;
    bp->b_dev = vp->v_type == VBLK || vp->v_type == VCHR ? spec_node_dev(vp) : NODEV;
    vp->v_cleanblkhd.push_front(bp);
    bp->b_objlock = vp->v_interlock;
}

void brelvp(buf *bp)
{
    vnode *vp = bp->b_vp;
    KASSERT_TEXT(vp, "vp != NULL");
    KASSERT(bp->b_objlock == vp->v_interlock);
    mutex_is_also(*bp->b_objlock, *vp->v_interlock);
    check_owned(bp, vp);
    KASSERT(!cv_has_waiters(&bp->b_done));
    take_off_list(bp);
    leave_worklist(vp);
    bp->b_objlock = &buffer_lock;
    bp->b_vp = nullptr;
    holdrelel(vp);
}

static std::int64_t sync_delay(vnode *vp)
{
    if (vp->v_type == VDIR)
        return dirdelay;
    return vp->v_type == VBLK && spec_node_getmountedfs(vp) ? metadelay : filedelay;
}

void reassignbuf(buf *bp, vnode *vp)
{
    KASSERT(bp->b_objlock == vp->v_interlock);
    mutex_is_also(*bp->b_objlock, *vp->v_interlock);
    check_owned(bp, vp);
    take_off_list(bp);
    if (!(bp->b_oflags & BO_DELWRI)) {
        leave_worklist(vp);
        vp->v_cleanblkhd.push_front(bp);
        return;
    }
    if (!(vp->v_iflag & VI_ONWORKLST) && (!vp->v_mount || !(vp->v_mount->mnt_flag & MNT_ASYNC)))
        vn_syncer_add_to_worklist(vp, sync_delay(vp));
    vp->v_dirtyblkhd.push_front(bp);
}

/* Up to the end of the file, if `to` is 0. */
static int put_pages(vnode *vp, off_t from, off_t to, int flags)
{
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    return VOP_PUTPAGES(vp, from, to, flags);
}

/*
 * Throw away the buffers that the function chooses, the dirty ones first. EPASSTHROUGH from
 * bbusy(): the lists have changed, so that the walk begins again.
 */
template <class Wanted>
static int invalidate_buffers(vnode *vp, bool save, bool catch_signals, int timeout, Wanted wanted)
{
    mutex_guard guard(bufcache_lock);
again:
    for (buflists *list : {&vp->v_dirtyblkhd, &vp->v_cleanblkhd})
        for (buf *bp = list->first(), *next; bp; bp = next) {
            KASSERT(bp->b_vp == vp);
            next = buflists::next(bp);
            if (!wanted(bp))
                continue;
            const int error = bbusy(bp, catch_signals, timeout, nullptr);
            if (error == EPASSTHROUGH)
                goto again;
            if (error)
                return error;
            if (save && bp->b_oflags & BO_DELWRI) {
                bp->b_cflags |= BC_BUSY | BC_VFLUSH;
                mutex_exit(&bufcache_lock);
                VOP_BWRITE(bp->b_vp, bp);
                mutex_enter(&bufcache_lock);
                goto again;
            }
            brelsel(bp, BC_INVAL | BC_VFLUSH);
        }
    return 0;
}

/* Most files that go have been written long ago, or never had anything. */
static bool has_nothing_cached(const vnode *vp)
{
    return vp->v_uobj.uo_npages == 0 && !has_blocks(vp) && vp->v_numoutput == 0 &&
           !(vp->v_iflag & VI_ONWORKLST);
}

int vinvalbuf(vnode *vp, int flags, kauth_cred *cred, lwp *, bool catch_signals, int timeout)
{
    const bool save = flags & V_SAVE;
    if (has_nothing_cached(vp))
        return 0;
    constexpr int free_all = PGO_FREE | PGO_SYNCIO | PGO_EVERYPAGE;
    if (int error = put_pages(vp, 0, 0, free_all | (save ? PGO_CLEANIT | PGO_RECLAIM : 0)))
        return error;
    if (save) {
        if (int error = VOP_FSYNC(vp, cred, FSYNC_WAIT | FSYNC_RECLAIM, 0, 0))
            return error;
        KASSERT_TEXT(!has_dirty_blocks(vp), "LIST_EMPTY(&vp->v_dirtyblkhd)");
    }
    if (int error =
            invalidate_buffers(vp, save, catch_signals, timeout, [](buf *) { return true; }))
        return error;
    if (has_blocks(vp))
        panic("vinvalbuf: flush failed, vp %p", static_cast<void *>(vp));
    return 0;
}

int vflush_and_forget(vnode *vp)
{
    int error, tries = 4; /* a disk that refuses a write may take it the next time */
    do
        error = vinvalbuf(vp, V_SAVE, nullptr, curlwp, false, 0);
    while (error && --tries > 0);
    if (error) {
        journal_discard(vp);
        [[maybe_unused]] const int failed = vinvalbuf(vp, 0, nullptr, curlwp, false, 0);
        KASSERTMSG(failed == 0, "vinvalbuf failed: %d", failed);
    }
    const int lost = vn_take_loss(vp);
    return error ? error : lost;
}

int vtruncbuf(vnode *vp, daddr_t from, bool catch_signals, int timeout)
{
    const off_t offset = round_page(from << vp->v_mount->mnt_fs_bshift);
    if (int error = put_pages(vp, offset, 0, PGO_FREE | PGO_SYNCIO))
        return error;
    return invalidate_buffers(vp, false, catch_signals, timeout,
                              [from](buf *bp) { return bp->b_lblkno >= from; });
}

/*
 * Start writing all that nobody else is busy with. What the disk refuses now it may take the next
 * time that somebody wants all to be written.
 */
static void write_dirty(vnode *vp)
{
    mutex_guard guard(bufcache_lock);
    for (buf &bp : vp->v_dirtyblkhd)
        bp.b_cflags &= ~BC_REFUSED;
    for (buf *bp = vp->v_dirtyblkhd.first(); bp;) {
        if (bp->b_cflags & (BC_BUSY | BC_REFUSED)) {
            bp = buflists::next(bp);
            continue;
        }
        if (!(bp->b_oflags & BO_DELWRI))
            panic("vflushbuf: not dirty, bp %p", static_cast<void *>(bp));
        bp->b_cflags |= BC_BUSY | BC_VFLUSH;
        mutex_exit(&bufcache_lock);
        bawrite(bp);
        mutex_enter(&bufcache_lock);
        bp = vp->v_dirtyblkhd.first();
    }
}

static void wait_for_writes(vnode *vp)
{
    mutex_guard guard(*vp->v_interlock);
    while (vp->v_numoutput != 0)
        cv_wait(&vp->v_cv, vp->v_interlock);
}

static buf *next_busy_block(vnode *vp, daddr_t last) REQUIRES(bufcache_lock)
{
    buf *next = nullptr;
    for (buf &bp : vp->v_cleanblkhd)
        if (bp.b_cflags & BC_BUSY && bp.b_lblkno > last && (!next || bp.b_lblkno < next->b_lblkno))
            next = &bp;
    return next;
}

/*
 * Each block is waited for once, in order, whatever others write meanwhile. It is taken, since a
 * wake-up is only for the next who wants it.
 */
void vn_wait_for_blocks(vnode *vp)
{
    mutex_guard guard(bufcache_lock);
    daddr_t last = INT64_MIN;
    while (buf *bp = next_busy_block(vp, last)) {
        last = bp->b_lblkno;
        int error;
        do
            error = bbusy(bp, false, 0, nullptr);
        while (error == EPASSTHROUGH && (bp = incore(vp, last)));
        if (error == 0)
            brelsel(bp, BC_VFLUSH);
    }
}

static bool has_refused_blocks(vnode *vp)
{
    mutex_guard guard(bufcache_lock);
    for (const buf &bp : vp->v_dirtyblkhd)
        if (bp.b_cflags & BC_REFUSED)
            return true;
    return false;
}

int vn_write_pages(vnode *vp, int flags, off_t from, off_t to)
{
    const off_t end = to == 0 ? vp->v_size : min(to, vp->v_size);
    if (vp->v_type != VREG || is_on_server(vp) || from >= end)
        return 0;
    return put_pages(vp, trunc_page(from), round_page(end),
                     PGO_CLEANIT | PGO_SYNCIO | (flags & FSYNC_LAZY ? int{PGO_LAZY} : 0));
}

/* Buffers that a journal has are its own to write: then this is only about pages. */
int vflushbuf(vnode *vp, int flags, off_t from, off_t to)
{
    const bool wait = flags & FSYNC_WAIT, journalled = journalled_mount(vp);
    const vnode_impl *vip = VNODE_TO_VIMPL(vp);
    const unsigned losses = vip->vi_losses;
    if (has_nothing_cached(vp))
        return 0;
    int error = 0;
    if (vp->v_type != VREG || !(flags & FSYNC_NOPAGES))
        error =
            put_pages(vp, trunc_page(from), to < vp->v_size ? round_page(to) : 0,
                      PGO_CLEANIT | (to == 0 ? PGO_EVERYPAGE : 0) | (wait ? int{PGO_SYNCIO} : 0));
    for (;;) {
        if (!journalled)
            write_dirty(vp);
        if (!wait)
            return 0;
        if (vp->v_type != VREG)
            wait_for_writes(vp);
        else if (!journalled)
            vn_wait_for_blocks(vp);
        if (error == 0 && vip->vi_losses != losses)
            error = vip->vi_loss;
        if (error || journalled || !has_dirty_blocks(vp))
            return error;
        if (has_refused_blocks(vp))
            return EIO;
        vprint("vflushbuf: dirty", vp);
        kpause("flushbuf", false, 1, nullptr); /* somebody else is busy with them, and needs time */
    }
}

int vn_fsync(vnode *vp, kauth_cred *cred, int flags, off_t from, off_t to)
{
    if (from == 0 && to == 0 && !(flags & FSYNC_DATAONLY))
        vn_syncer_postpone(vp);
    int error = vn_write_pages(vp, flags, from, to);
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    /* A disk's blocks may belong to another file system, with a journal of its own. */
    const int later = vp->v_type == VBLK ? 0 : int{FSYNC_NOLOG};
    const int failed = VOP_FSYNC(vp, cred, flags | later | FSYNC_NOPAGES, from, to);
    error = error ? error : failed;
    if (error == 0 && later)
        return vn_unlock_and_settle(vp, flags);
    VOP_UNLOCK(vp);
    return error;
}

int vn_unlock_and_settle(vnode *vp, int flags)
{
    mount *mp = vp->v_mount;
    /* As long as the thread is in there, the journal stays, whatever becomes of the file. */
    const fstrans_guard guard(mp);
    VOP_UNLOCK(vp);
    return mp->mnt_op->vfs_settle ? mp->mnt_op->vfs_settle(mp, flags) : 0;
}
