/*
 * Finds the pages of a file in memory or reads them from its blocks, and gives them to a
 * synchronous caller still busy. A page_reader serves one request: run() works out the ends of the
 * file, then either answers from memory alone or drops the object's lock, plans whole blocks,
 * begins the transaction and locks the node before the object again. PG_FAKE marks pages without
 * valid contents and PG_RDONLY those that still need storage; these two flags decide whether
 * read() is needed. An asynchronous read leaves its pages to the completion routine.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/rounding.h"
#include "lib/libkern/string.h"
#include "miscfs/genfs/node.h"
#include "miscfs/genfs/pages.h"
#include "miscfs/genfs/runs.h"
#include "uvm/pager/buf.h"
#include "uvm/pager/pager.h"
#include "vfs/file/pages.h"
#include "vfs/journal/journal.h"
#include "vfs/mount/fstrans.h"

static constexpr unsigned SMALL = MAXPHYS / PAGE_SIZE;

// Pages that were never filled are marked released, so that they are freed when they stop being
// busy; otherwise the next one to look would take their contents for the file's. Valid pages just
// stay in the object.
void genfs_rel_pages(vm_page **pages, unsigned npages)
{
    for (unsigned i = 0; i < npages; i++)
        if (pages[i] && pages[i] != PGO_DONTCARE && pages[i]->flags & PG_FAKE)
            pages[i]->flags |= PG_RELEASED;
    uvm_page_unbusy(pages, int(npages));
}

namespace
{

/* One request, and what of it is held. */
class page_reader
{
public:
    // Members are initialised in the order of their declaration, so flags_ and memwrite_ must stay
    // declared before blockalloc_, which is computed from them. A vnode without a genfs node
    // leaves ops_ null: sizes are then taken as they are, and no node lock is taken.
    explicit page_reader(vop_getpages_args *ap)
        : ap_(ap), vp_(ap->a_vp), uobj_(&vp_->v_uobj), ops_(VTOG(vp_) ? VTOG(vp_)->g_op : nullptr),
          flags_(ap->a_flags), memwrite_(ap->a_access_type & VM_PROT_WRITE),
          overwrite_(flags_ & PGO_WILLOVERWRITE),
          blockalloc_(memwrite_ && !(flags_ & PGO_NOBLKALLOC)), async_(!(flags_ & PGO_SYNCIO))
    {
    }
    ~page_reader() { free_array(); }
    page_reader(const page_reader &) = delete;
    page_reader &operator=(const page_reader &) = delete;

    int run() UNCHECKED_LOCKS; /* the flags say what is locked before and afterwards */

private:
    off_t size_of(off_t size, int flags) const
    {
        if (!ops_)
            return size;
        off_t end;
        ops_->gop_size(vp_, size, &end, flags);
        return end;
    }
    void lock_object() ACQUIRES(uobj_->vmobjlock) { rw_enter(uobj_->vmobjlock, RW_WRITER); }
    void unlock_object() RELEASES(uobj_->vmobjlock) { rw_exit(uobj_->vmobjlock); }
    void lock_node() UNCHECKED_LOCKS; /* unless the caller has done so */
    void unlock_node() UNCHECKED_LOCKS;
    void free_array();

    int find_ends();
    void mark_times();
    int look_up();
    int plan();
    int begin();
    int find(unsigned first, off_t offset, unsigned count) REQUIRES(uobj_->vmobjlock);
    bool all_there() const;
    void prepare_overwrite();
    int read();
    int start_reading(buf *, std::size_t bytes, bool *sawhole, bool *started);
    void clear_tail(char *address, std::size_t from) const;
    void finish() REQUIRES(uobj_->vmobjlock);

    vop_getpages_args *ap_;
    vnode *vp_;
    uvm_object *uobj_;
    const genfs_ops *ops_;
    const int flags_;
    const bool memwrite_, overwrite_, blockalloc_, async_;

    off_t size_ = 0;    /* of the file, when we began */
    off_t diskeof_ = 0; /* of what is read from the disk */
    off_t memeof_ = 0;  /* where the last page ends that may exist */
    off_t start_ = 0;   /* of the blocks that the pages are part of */
    // All three count pages: first_ is the index of the first wanted page in pages_, wanted_ how
    // many are wanted from there, and npages_ how many the surrounding blocks take in all.
    unsigned wanted_ = 0, first_ = 0, npages_ = 0;
    vm_page *small_[SMALL];
    vm_page **pages_ = nullptr;
    unsigned allocated_ = 0;
    // Members go in reverse order, so journal_, which is begun after transaction_, is destroyed
    // before it.
    fstrans_guard transaction_;
    journal_transaction journal_;
    // Stays false when the caller holds the node's lock, so that unlock_node() leaves that lock
    // alone.
    bool node_locked_ = false;
};

} // namespace

void page_reader::free_array()
{
    // Zero means that pages_ is small_ or not set, and nothing is to be freed. Resetting both lets
    // the destructor call this again after a retry.
    if (allocated_ > 0)
        kmem_free_array(pages_, allocated_);
    allocated_ = 0;
    pages_ = nullptr;
}

void page_reader::lock_node()
{
    if (!ops_ || flags_ & PGO_NODELOCKHELD)
        return;
    // Allocating changes the block map and needs the lock exclusively; mere reading shares it.
    if (blockalloc_)
        genfs_node_wrlock(vp_);
    else
        genfs_node_rdlock(vp_);
    node_locked_ = true;
}

void page_reader::unlock_node()
{
    if (node_locked_)
        genfs_node_unlock(vp_);
    node_locked_ = false;
}

int page_reader::find_ends()
{
    // Kept for run(), which compares it with the size once all locks are held.
    size_ = vp_->v_size;
    /* Storage may go on behind the file's last page, with what others had there. */
    diskeof_ = min(size_of(size_, 0), round_up(size_, PAGE_SIZE));
    off_t size = size_;
    // A writer may ask for pages that the file does not have yet, but must have raised v_writesize
    // first. With a size of 5000 and 4096-byte pages, two pages from 8192 on make the size 16384
    // here; v_size itself stays as it is.
    if (flags_ & PGO_BEYONDEOF) {
        size = max(size_, ap_->a_offset + off_t{*ap_->a_count} * PAGE_SIZE);
        const off_t most = round_up(size_of(vp_->v_writesize, GOP_SIZE_CACHED), PAGE_SIZE);
        if (size > most)
            panic("%s: past eof: %lld vs. %lld", "genfs_getpages", size, most);
    }
    memeof_ = size_of(size, GOP_SIZE_CACHED);
    // Only the centre page must lie before the end. Others behind it are cut off in plan().
    return ap_->a_offset + off_t{ap_->a_centeridx} * PAGE_SIZE >= memeof_ ? EINVAL : 0;
}

void page_reader::mark_times()
{
    if (flags_ & PGO_NOTIMES || !ops_ || !ops_->gop_markupdate)
        return;
    const std::uint32_t mount_flags = vp_->v_mount->mnt_flag;
    if (vp_->v_type == VBLK && mount_flags & MNT_NODEVMTIME)
        return;
    const int times = (mount_flags & MNT_NOATIME ? 0 : int{GOP_MARK_ACCESSED}) |
                      (memwrite_ ? int{GOP_MARK_MODIFIED} : 0);
    if (times)
        ops_->gop_markupdate(vp_, times);
}

/* Only what is in memory, for a fault that cannot sleep. The object stays locked. */
int page_reader::look_up()
{
    // The search changes its count, so it gets a copy and the caller's number stays good for the
    // loops below.
    unsigned count = *ap_->a_count;
    const int found = uvn_findpages(uobj_, ap_->a_offset, &count, ap_->a_m, nullptr,
                                    UFP_NOWAIT | UFP_NOALLOC | UFP_NOBUSY |
                                        (memwrite_ ? unsigned{UFP_SKIPRDONLY} : 0));
    if (found == 0)
        return EBUSY;
    if (ops_) {
        /* Blocks are on the move: what was found may be cut off in a moment. */
        if (!genfs_node_rdtrylock(vp_)) {
            // The lock can only be tried, since the object is already locked and run() takes the
            // two in the other order: waiting could deadlock. The pages were not made busy, so
            // forgetting the pointers is enough.
            for (int i = 0; i < *ap_->a_count; i++)
                if (ap_->a_m[i] != PGO_DONTCARE)
                    ap_->a_m[i] = nullptr;
            return EBUSY;
        }
        genfs_node_unlock(vp_);
    }
    if (!ap_->a_m[ap_->a_centeridx])
        return EBUSY;
    if (memwrite_)
        for (int i = 0; i < *ap_->a_count; i++) {
            vm_page *pg = ap_->a_m[i];
            // The program will write through its mapping without telling the page. Left as clean,
            // the page would be passed over when the file is written back; unknown makes the pmap
            // be asked.
            if (pg && pg != PGO_DONTCARE && uvm_pagegetdirty(pg) == UVM_PAGE_STATUS_CLEAN)
                uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_UNKNOWN);
        }
    return 0;
}

/* Which pages the blocks take that hold the wanted ones. */
int page_reader::plan()
{
    const off_t block = off_t{1} << genfs_block_shifts(vp_).fs;
    const off_t offset = ap_->a_offset;
    wanted_ =
        unsigned(min(off_t{*ap_->a_count}, round_up(memeof_ - offset, PAGE_SIZE) / PAGE_SIZE));
    // With 4096-byte pages and 16384-byte blocks, two pages from 20480 on give start_ 16384 and an
    // end of 32768, if the file reaches that far: first_ is 1, wanted_ 2 and npages_ 4. With
    // blocks smaller than a page, start_ is the offset itself.
    start_ = trunc_page(offset & ~(block - 1));
    const off_t end = min(round_up(round_up(offset + off_t{wanted_} * PAGE_SIZE, block), PAGE_SIZE),
                          round_up(memeof_, PAGE_SIZE));
    first_ = unsigned((offset - start_) / PAGE_SIZE);
    npages_ = unsigned((end - start_) / PAGE_SIZE);
    if (npages_ <= SMALL) {
        pages_ = small_;
        // Null means a page that is not held, and finish() passes over it. After a retry the array
        // could still have old pointers.
        memset(small_, 0, sizeof(small_));
        return 0;
    }
    pages_ = kmem_zalloc_array<vm_page *>(npages_, async_ ? KM_NOSLEEP : KM_SLEEP);
    if (!pages_)
        return ENOMEM;
    allocated_ = npages_;
    return 0;
}

int page_reader::begin()
{
    // On a retry, the transaction and the journal are still held from the first pass and must not
    // be begun twice.
    if (transaction_)
        return 0;
    mount *mp = vp_->v_mount;
    transaction_.start_lazy(mp);
    {
        // The object's lock is gone by now, so the vnode may have died since run() looked. Nothing
        // is locked here, so this check may wait.
        mutex_guard guard(*vp_->v_interlock);
        if (int error = vdead_check(vp_, 0))
            return error;
    }
    if (!blockalloc_ || flags_ & PGO_JOURNALHELD)
        return 0;
    if (ops_ && ops_->gop_before_alloc)
        ops_->gop_before_alloc(vp_);
    return journal_.begin(mp);
}

/* EBUSY: somebody has one, and we may not wait. ENOMEM. */
int page_reader::find(unsigned first, off_t offset, unsigned count)
{
    // It is all or nothing: if fewer than count pages come back, those that did are let go again,
    // and the caller has none to release.
    unsigned found = count;
    if (unsigned(uvn_findpages(uobj_, offset, &found, &pages_[first], nullptr,
                               async_ ? unsigned{UFP_NOWAIT} : 0)) == count)
        return 0;
    genfs_rel_pages(&pages_[first], count);
    return async_ ? EBUSY : ENOMEM;
}

bool page_reader::all_there() const
{
    // For a reader, a read-only page is good enough. For a writer that allocates, it means a hole
    // that has to get blocks first, so read() must run even though the contents are valid.
    for (unsigned i = first_; i < first_ + wanted_; i++)
        if (pages_[i]->flags & PG_FAKE || (blockalloc_ && pages_[i]->flags & PG_RDONLY))
            return false;
    return true;
}

void page_reader::prepare_overwrite()
{
    for (unsigned i = first_; i < first_ + wanted_; i++) {
        // This way never reaches gop_alloc(), so a page that still lacks storage must not come
        // along with a request to allocate.
        KASSERT(!blockalloc_ || !(pages_[i]->flags & PG_RDONLY));
        pages_[i]->flags &= ~PG_RDONLY;
        uvm_pagemarkdirty(pages_[i], UVM_PAGE_STATUS_DIRTY);
    }
}

/* Behind the end of the file there is nothing to read. */
void page_reader::clear_tail(char *address, std::size_t from) const
{
    const std::size_t end = std::size_t(npages_) * PAGE_SIZE;
    while (from < end) {
        // If from is 5000 and two 4096-byte pages are held, next is 8192 and 3192 bytes are
        // cleared. Valid pages are left alone, as they may hold data newer than the disk's.
        const std::size_t next = (from & ~std::size_t{PAGE_MASK}) + PAGE_SIZE;
        if (pages_[from / PAGE_SIZE]->flags & PG_FAKE)
            memset(address + from, 0, next - from);
        from = next;
    }
}

int page_reader::start_reading(buf *master, std::size_t bytes, bool *sawhole, bool *started)
{
    char *address = static_cast<char *>(master->b_data);
    std::size_t at = 0, skipped = 0;
    int error = 0;
    while (at < bytes) {
        vm_page *pg = pages_[at / PAGE_SIZE];
        // A valid page counts as done without a transfer. If it is read-only, it still counts as a
        // hole, so that read() gets blocks for it.
        if (!(pg->flags & PG_FAKE)) {
            *sawhole |= (pg->flags & PG_RDONLY) != 0;
            const std::size_t next = min((at & ~std::size_t{PAGE_MASK}) + PAGE_SIZE, bytes);
            skipped += next - at;
            at = next;
            continue;
        }
        /* As far as the pages want it: valid ones must not be read over. */
        std::size_t last = at / PAGE_SIZE + 1;
        while (last * PAGE_SIZE < bytes && pages_[last]->flags & PG_FAKE)
            last++;
        block_run run;
        if ((error = genfs_next_run(vp_, start_ + at, min(last * PAGE_SIZE, bytes) - at, &run))) {
            skipped += bytes - at;
            break;
        }
        const bool is_hole = run.is_hole;
        if (!is_hole) {
            genfs_start_run(master, at, run);
            *started = true;
        } else {
            memset(address + at, 0, run.length);
            skipped += run.length;
        }
        // A run can have blocks and still be treated like a hole; it is then read and also marked
        // as needing storage.
        if (is_hole || genfs_is_shown(vp_, start_ + at, run.length)) {
            *sawhole = true;
            if (!blockalloc_) {
                /* Writing there faults again, and then gets its blocks. */
                rw_write_guard guard(*uobj_->vmobjlock);
                // A page that the run touches only in part is marked too: a run of 1024 bytes at
                // 6144 marks page 1.
                for (std::size_t i = at / PAGE_SIZE; i * PAGE_SIZE < at + run.length; i++)
                    pages_[i]->flags |= PG_RDONLY;
            }
        }
        at += run.length;
    }
    // The master ends when its whole count is accounted for. Of 16384 bytes with one valid
    // 4096-byte page and a hole as long, 8192 are reported here and the pieces report the rest;
    // without this it would never end.
    nestiobuf_done(master, int(skipped), error);
    return error;
}

/* Without the object's lock. An asynchronous transfer ends on its own: EINPROGRESS. */
int page_reader::read()
{
    const std::size_t total = std::size_t(npages_) * PAGE_SIZE;
    // The blocks may begin behind what the disk has: with start_ at 16384 and diskeof_ at 8192
    // this is 0, and the pages are only cleared.
    const std::size_t bytes = std::size_t(min(off_t(total), max(diskeof_ - start_, off_t{0})));
    const vaddr_t address =
        uvm_pagermapin(pages_, int(npages_), PAGERMAP_READ | (async_ ? 0 : int{PAGERMAP_WAITOK}),
                       transfer_map_of(vp_));
    if (address == 0)
        return EBUSY;
    clear_tail(reinterpret_cast<char *>(address), bytes);

    buf *master = getiobuf(vp_, true);
    master->b_bufsize = int(total);
    master->b_data = reinterpret_cast<void *>(address);
    master->b_bcount = master->b_resid = int(bytes);
    buf_set_flags(master, BC_BUSY);
    master->b_flags = B_READ | (async_ ? unsigned{B_ASYNC} : 0);
    master->b_iodone = async_ ? uvm_aio_aiodone : nullptr;
    master->b_iopri = async_ ? BPRIO_TIMELIMITED : BPRIO_TIMECRITICAL;
    bool sawhole = false, started = false;
    int error;
    if (bytes > 0) {
        error = start_reading(master, bytes, &sawhole, &started);
    } else {
        error = 0;
        // No piece will end this buffer, so it is ended by hand; its completion routine then deals
        // with the mapping and the pages.
        if (async_)
            biodone(master);
    }
    // From here on the buffer and the pages belong to the completion routine, which may already
    // have run. Errors reach it through the buffer.
    if (async_)
        return EINPROGRESS;
    if (started)
        error = biowait(master);
    uvm_pagermapout(address, int(npages_));
    putiobuf(master);

    if (error == 0 && sawhole && blockalloc_) {
        /*
         * New blocks have old data until these pages are written; also after an error, some holes
         * may have got theirs. Whoever writes the file meanwhile passes over clean pages, and waits
         * for dirty ones.
         */
        rw_enter(uobj_->vmobjlock, RW_WRITER);
        // The pages are marked before gop_alloc(), so that there is no moment when a new block is
        // in the file and its page looks clean.
        for (unsigned i = 0; i < npages_; i++)
            uvm_pagemarkdirty(pages_[i], UVM_PAGE_STATUS_DIRTY);
        rw_exit(uobj_->vmobjlock);
        error = ops_->gop_alloc(vp_, start_, total, 0, curlwp->l_cred);
        rw_write_guard guard(*uobj_->vmobjlock);
        for (unsigned i = 0; i < npages_; i++) {
            vm_page *pg = pages_[i];
            if (error == 0) {
                pg->flags &= ~PG_RDONLY;
            } else {
                // The contents are valid, and some blocks may depend on them. Without PG_FAKE,
                // genfs_rel_pages() keeps the pages instead of freeing them, and PG_RDONLY makes
                // the next write try for storage again.
                pg->flags = (pg->flags & ~PG_FAKE) | PG_RDONLY;
                with_page_locked(pg, uvm_pageenqueue);
            }
        }
    }
    return error;
}

/* Hand over what was wanted, and let go of the rest. */
void page_reader::finish()
{
    for (unsigned i = 0; i < npages_; i++) {
        vm_page *pg = pages_[i];
        if (!pg)
            continue;
        // With overwrite_ nothing was read, so the flag stays on the pages handed over until the
        // caller has filled them.
        if (pg->flags & PG_FAKE && !overwrite_) {
            KASSERT(blockalloc_ || uvm_pagegetdirty(pg) == UVM_PAGE_STATUS_CLEAN);
            pg->flags &= ~PG_FAKE;
        }
        if (i >= first_ && i < first_ + wanted_ && !async_) {
            if (memwrite_ && !overwrite_ && uvm_pagegetdirty(pg) == UVM_PAGE_STATUS_CLEAN)
                uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_UNKNOWN);
            continue;
        }
        // Only an asynchronous overwrite gets here with the flag set: nobody is going to fill the
        // page, and it must not show old memory.
        if (pg->flags & PG_FAKE)
            uvm_pagezero(pg);
        // Somebody wanted the page gone while it was busy, and left the freeing to whoever held
        // it.
        if (pg->flags & PG_RELEASED) {
            uvm_pagefree(pg);
            continue;
        }
        with_page_locked(pg, uvm_pageenqueue);
        with_page_locked(pg, uvm_pagewakeup);
        pg->flags &= ~(PG_BUSY | PG_FAKE);
    }
}

// Comes with the object locked. With PGO_LOCKED it is still locked on return, and otherwise each
// return has let it go, errors included.
int page_reader::run()
{
    if (vp_->v_iflag & VI_DEADCHECK) {
        mutex_enter(vp_->v_interlock);
        const int error = vdead_check(vp_, VDEAD_NOWAIT);
        mutex_exit(vp_->v_interlock);
        if (error) {
            if (!(flags_ & PGO_LOCKED))
                unlock_object();
            return error;
        }
    }
    for (;;) {
        if (int error = find_ends()) {
            if (!(flags_ & PGO_LOCKED))
                unlock_object();
            return error;
        }
        mark_times();
        if (flags_ & PGO_LOCKED)
            return look_up();
        // Planning and beginning may sleep, and the node's lock comes before the object's, so this
        // one has to be dropped and the size looked at again afterwards.
        unlock_object();
        if (int error = plan())
            return error;
        if (int error = begin())
            return error;
        lock_node();
        lock_object();
        // A file that has grown leaves the plan usable. One that shrank from 20000 to 5000 would
        // have us read blocks it no longer owns, so everything is worked out anew.
        if (vp_->v_size >= size_)
            break;
        /* It has become shorter. */
        unlock_node();
        free_array();
    }

    int error = find(first_, ap_->a_offset, wanted_);
    if (error == 0 && (overwrite_ || all_there())) {
        unlock_node();
        if (overwrite_)
            prepare_overwrite();
        // Slots before first_ are null and those behind the wanted pages were never filled, so
        // finish() need not look further.
        npages_ = first_ + wanted_;
    } else if (error == 0) {
        if (first_ != 0 || npages_ != wanted_) {
            /* Pages are taken in ascending order only. */
            genfs_rel_pages(&pages_[first_], wanted_);
            memset(pages_, 0, npages_ * sizeof(*pages_));
            error = find(0, start_, npages_);
        }
        if (error == 0) {
            // The transfer sleeps and takes the object's lock itself for marking pages. The busy
            // pages keep others off meanwhile.
            unlock_object();
            error = read();
            unlock_node();
            if (error == EINPROGRESS)
                return 0;
            lock_object();
            if (error)
                genfs_rel_pages(pages_, npages_);
        }
    }
    if (error) {
        // Does nothing if the node was unlocked after read(). When find() failed, it is still
        // locked here.
        unlock_node();
        unlock_object();
        return error;
    }
    finish();
    unlock_object();
    // If the end of the file cut the request short, entries behind the wanted ones are left as the
    // caller had them.
    if (ap_->a_m)
        memcpy(ap_->a_m, &pages_[first_], wanted_ * sizeof(*pages_));
    return 0;
}

int genfs_getpages(vop_getpages_args *ap)
{
    KASSERT(ap->a_offset >= 0 && (ap->a_offset & PAGE_MASK) == 0);
    KASSERT(*ap->a_count > 0 && ap->a_centeridx >= 0 && ap->a_centeridx < *ap->a_count);
    return page_reader(ap).run();
}
