#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "miscfs/genfs/node.h"
#include "miscfs/genfs/pages.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/pager/pager.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"
#include "vfs/file/pages.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/syncer.h"
#include <utility>

static constexpr int CLUSTER = MAXPHYS / PAGE_SIZE;
static constexpr off_t LAST = trunc_page(off_t{0x7fffffffffffffff});

namespace
{

/* One call: a walk over the object's pages, with the object's lock given up now and then. */
class page_writer
{
public:
    page_writer(vnode *vp, off_t start, off_t end, int flags, vm_page **busy)
        : vp_(vp), uobj_(&vp->v_uobj), ops_(VTOG(vp) ? VTOG(vp)->g_op : nullptr), start_(start),
          end_(end == 0 || flags & PGO_EVERYPAGE ? LAST : end), flags_(flags), busy_(busy),
          pagedaemon_(curlwp == uvm.pagedaemon_lwp), pageout_(pagedaemon_ && !is_on_server(vp)),
          in_steps_(!pagedaemon_ && !(flags & PGO_JOURNALHELD) && !is_on_server(vp)),
          async_(!(flags & PGO_SYNCIO)), backward_(!(flags & PGO_CLEANIT)),
          dirtyonly_(!(flags & (PGO_FREE | PGO_DEACTIVATE)))
    {
    }

    int run() RELEASES(uobj_->vmobjlock);

private:
    enum step { NEXT, STOP };

    void lock_object() ACQUIRES(uobj_->vmobjlock)
    {
        rw_enter(uobj_->vmobjlock, RW_WRITER);
        working_ = flags_; /* clean pages may have been written to meanwhile */
    }
    void unlock_object() RELEASES(uobj_->vmobjlock) { rw_exit(uobj_->vmobjlock); }
    void leave_worklist() REQUIRES(vp_->v_interlock);
    void wait_for_writes() LETS_GO(vp_->v_interlock);
    void start_transaction();
    void rest();
    bool begin() LETS_GO(uobj_->vmobjlock);
    int scan() LETS_GO(uobj_->vmobjlock);
    step visit(vm_page *) LETS_GO(uobj_->vmobjlock);
    step visit_busy(vm_page *) LETS_GO(uobj_->vmobjlock);
    bool protect(vm_page *);
    int gather(vm_page *, int *before);
    void treat(vm_page *, bool being_written);
    off_t next_to(const vm_page *pg) const
    {
        return backward_ ? pg->offset - PAGE_SIZE : pg->offset + PAGE_SIZE;
    }
    bool finish() RELEASES(uobj_->vmobjlock);

    vnode *vp_;
    uvm_object *uobj_;
    const genfs_ops *ops_;
    const off_t start_, end_;
    const int flags_;
    vm_page **busy_;
    const bool pagedaemon_;
    const bool pageout_;  /* the memory is counted on, which a server would keep for how long? */
    const bool in_steps_; /* what others may want is let go of now and then */
    const bool async_;
    const bool backward_; /* towards somebody who writes: then there is one transfer to wait for */
    const bool dirtyonly_;

    fstrans_guard transaction_;
    uvm_page_array array_;
    int working_ = 0; /* the flags, without cleaning as long as nothing is dirty */
    off_t next_ = 0;
    int transfers_ = 0;
    off_t written_ = 0; /* by this scan; what has changed again is left to whoever comes next */
    bool wasclean_ = false, cleanall_ = false, modified_ = false;
    int error_ = 0;
    bool has_written_ = false; /* since the last rest */
    vm_page *cluster_[CLUSTER];
};

} // namespace

void page_writer::leave_worklist()
{
    if (vp_->v_iflag & VI_ONWORKLST && !has_dirty_blocks(vp_))
        vn_syncer_remove_from_worklist(vp_);
}

void page_writer::wait_for_writes()
{
    while (vp_->v_numoutput != 0)
        cv_wait(&vp_->v_cv, vp_->v_interlock);
}

void page_writer::start_transaction()
{
    mount *mp = vp_->v_mount;
    transaction_.start_lazy(mp);
    if (vp_->v_mount != mp) /* it has been reclaimed */
        transaction_.done();
}

/* A long file takes long, and others may want the file system suspended meanwhile. */
void page_writer::rest()
{
    if (preempt_needed())
        preempt();
    if (!std::exchange(has_written_, false))
        return;
    transaction_.done();
    start_transaction();
}

/*
 * The object's lock does not come before the transaction, so it is given up for that. False: look
 * again.
 */
bool page_writer::begin()
{
    if (transaction_ || !(flags_ & PGO_CLEANIT))
        return true;
    if (pagedaemon_) {
        transaction_.start_lazy_nowait(vp_->v_mount); /* without it only clean pages go */
        return true;
    }
    unlock_object();
    start_transaction();
    lock_object();
    return false;
}

page_writer::step page_writer::visit_busy(vm_page *pg)
{
    if (flags_ & PGO_FAILBUSY && pg->flags & (PG_RELEASED | PG_PAGEOUT)) {
        error_ = EDEADLK;
        if (busy_)
            *busy_ = pg;
        return STOP;
    }
    if (pagedaemon_)
        return STOP;
    if (async_ && !(flags_ & (PGO_FREE | PGO_RECLAIM))) {
        /* Somebody works on it; the next flush will find it. */
        next_ = next_to(pg);
        uvm_page_array_advance(&array_);
        return NEXT;
    }
    next_ = pg->offset;
    uvm_pagewait(pg, uobj_->vmobjlock, "genput");
    uvm_page_array_clear(&array_);
    lock_object();
    return NEXT;
}

/* Take away what would let the page change while it is written. Is it protected now? */
bool page_writer::protect(vm_page *pg)
{
    if (working_ & PGO_FREE) {
        uvm_page_unmap(pg);
        return true;
    }
    if (!(working_ & PGO_CLEANIT) || !cleanall_ || !wasclean_)
        return false;
    if (pg->wire_count > 0) {
        cleanall_ = false;
        return false;
    }
    pmap_page_protect(pg, VM_PROT_READ | VM_PROT_EXECUTE);
    return true;
}

/* The dirty pages around one, which are written together. Their number. */
int page_writer::gather(vm_page *pg, int *before)
{
    constexpr unsigned how = UFP_NOWAIT | UFP_NOALLOC | UFP_DIRTYPAGES;
    const off_t offset = pg->offset;
    memset(cluster_, 0, sizeof(cluster_));
    pg->flags |= PG_BUSY;
    off_t low = 0, high = 0;
    if (ops_ && ops_->gop_putrange)
        ops_->gop_putrange(vp_, offset, &low, &high);
    constexpr off_t half = MAXPHYS / 2;
    low = max(max(low, written_), trunc_page(offset - half));

    const unsigned room = unsigned((offset - low) / PAGE_SIZE);
    unsigned back = room;
    if (room > 0) {
        uvn_findpages(uobj_, offset - PAGE_SIZE, &back, cluster_, nullptr, how | UFP_DESCENDING);
        memmove(cluster_, &cluster_[room - back], back * sizeof(*cluster_));
        memset(&cluster_[back], 0, (room - back) * sizeof(*cluster_));
    }
    cluster_[back] = pg;
    unsigned forward = CLUSTER - back - 1;
    if (high != 0)
        forward = unsigned(min(off_t{forward}, (high - offset - 1) / PAGE_SIZE));
    if (forward > 0)
        uvn_findpages(uobj_, offset + PAGE_SIZE, &forward, &cluster_[back + 1], &array_, how);
    *before = int(back);
    return int(back + 1 + forward);
}

/*
 * Free or deactivate it, as asked; a page that is being written goes when that has ended. One that
 * a device uses for a program stays, or what is still to come would be lost, unless the range is
 * cut off, or the vnode is losing its file.
 */
void page_writer::treat(vm_page *pg, bool being_written)
{
    /*
     * What the page daemon writes with a page goes with it, if nobody uses that either: so it knows
     * how much is on its way, and who removes the file does not wait for more.
     */
    if ((pg->offset < start_ || pg->offset >= end_) && !(pageout_ && uvmpdpol_pageisunused_p(pg)))
        return;
    if (pg->hold_count != 0 && flags_ & PGO_CLEANIT && !(vp_->v_iflag & VI_DEADCHECK))
        return;
    if (working_ & PGO_DEACTIVATE) {
        if (pg->wire_count == 0)
            with_page_locked(pg, uvm_pagedeactivate);
    } else if (working_ & PGO_FREE) {
        uvm_page_unmap(pg);
        if (being_written) {
            pg->flags |= pageout_ ? PG_PAGEOUT : PG_RELEASED;
            if (pageout_) {
                uvm_pageout_start(1);
                with_page_locked(pg, uvm_pagedequeue);
            }
        } else {
            uvm_pagefree(pg);
            if (pagedaemon_)
                uvmexp.freed++;
        }
    }
}

page_writer::step page_writer::visit(vm_page *pg)
{
    if (preempt_needed() || has_written_) {
        next_ = pg->offset;
        unlock_object();
        rest();
        uvm_page_array_clear(&array_);
        lock_object();
        return NEXT;
    }
    if (pg->flags & PG_BUSY)
        return visit_busy(pg);
    next_ = next_to(pg);
    uvm_page_array_advance(&array_);

    /* Who removes the file waits for what is on its way: the rest of it is written in its turn. */
    const bool is_left = flags_ & PGO_DEACTIVATE && async_ && transfers_ > 4;
    const bool is_protected = protect(pg);
    if (!(working_ & PGO_CLEANIT) || is_left || !uvm_pagecheckdirty(pg, is_protected)) {
        treat(pg, false);
        return NEXT;
    }
    if (!transaction_ && pagedaemon_) {
        uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
        error_ = EBUSY;
        return STOP;
    }
    wasclean_ = false;
    modified_ = true;
    int before;
    const int npages = gather(pg, &before);
    for (int i = 0; i < npages; i++) {
        uvm_obj_page_set_writeback(cluster_[i]);
        treat(cluster_[i], true);
    }
    written_ = next_ = pg->offset + off_t{npages - before} * PAGE_SIZE;
    unlock_object();
    const int much = ++transfers_ > 4 ? int{PGO_MUCH} : 0;
    error_ = ops_->gop_write(vp_, cluster_, npages, working_ | much);
    uvm_page_array_clear(&array_);
    has_written_ = in_steps_;
    lock_object();
    return error_ ? STOP : NEXT;
}

int page_writer::scan()
{
    uvm_page_array_init(&array_, uobj_,
                        (backward_ ? int{UVM_PAGE_ARRAY_FILL_BACKWARD} : 0) |
                            (dirtyonly_ ? int{UVM_PAGE_ARRAY_FILL_DIRTY} : 0) |
                            (dirtyonly_ && !async_ ? int{UVM_PAGE_ARRAY_FILL_WRITEBACK} : 0));
    next_ = backward_ ? end_ - PAGE_SIZE : start_;
    written_ = 0;
    error_ = 0;
    cleanall_ = true;
    modified_ = false;
    step result = NEXT;
    while (result == NEXT && next_ >= start_) {
        vm_page *pg = uvm_page_array_fill_and_peek(&array_, next_, 0);
        if (!pg || pg->offset < start_ || pg->offset >= end_)
            break;
        result = visit(pg);
    }
    uvm_page_array_fini(&array_);
    return error_;
}

/* True: the vnode has still to be written, and that must not be. */
bool page_writer::finish()
{
    mutex_guard guard(*vp_->v_interlock);
    /* While it rested, the file may have been taken away from the vnode. */
    if (modified_ && vp_->v_iflag & VI_WRMAP && VTOG(vp_) && ops_->gop_markupdate &&
        !(vp_->v_type == VBLK && vp_->v_mount->mnt_flag & MNT_NODEVMTIME))
        ops_->gop_markupdate(vp_, GOP_MARK_MODIFIED);
    if (uvm_obj_clean_p(uobj_))
        leave_worklist();
    unlock_object();
    /*
     * Each page of a part has been waited for, and others may go on to write the rest for long.
     * Within a transaction of the journal, nobody should wait for more.
     */
    const bool is_part = (start_ > 0 || end_ < LAST) && !is_on_server(vp_);
    if (!wasclean_ && !async_ && !is_part && !(flags_ & PGO_JOURNALHELD))
        wait_for_writes();
    return flags_ & PGO_RECLAIM && vp_->v_iflag & VI_ONWORKLST;
}

int page_writer::run()
{
    for (;;) {
        const bool nodirty = uvm_obj_clean_p(uobj_);
        /* Whoever waits also waits for what others have sent to the disk. */
        const bool nothing = nodirty && (async_ || uvm_obj_nowriteback_p(uobj_));
        if (uobj_->uo_npages == 0 || (dirtyonly_ && nothing)) {
            {
                mutex_guard guard(*vp_->v_interlock);
                leave_worklist();
            }
            unlock_object();
            return 0;
        }
        if (!begin())
            continue;
        wasclean_ = uvm_obj_nowriteback_p(uobj_);
        working_ = nodirty ? flags_ & ~PGO_CLEANIT : flags_;
        const int error = scan();
        if (!finish() || error)
            return error;
        lock_object();
    }
}

/* The writer has the lock of the pages under a name of its own. */
int genfs_do_putpages(vnode *vp, off_t start, off_t end, int flags, vm_page **busy) UNCHECKED_LOCKS
{
    KASSERT(((start | end) & PAGE_MASK) == 0);
    KASSERT(start < end || end == 0);
    KASSERT(rw_write_held(vp->v_uobj.vmobjlock));
    return page_writer(vp, start, end, flags, busy).run();
}

int genfs_putpages(vop_putpages_args *ap)
{
    return genfs_do_putpages(ap->a_vp, ap->a_offlo, ap->a_offhi, ap->a_flags, nullptr);
}
