/* Pages are written back and given up while others use them. */
#include "abi/errno.h"
#include "kern/test/ktest.h"
#include "kern/test/memfs.h"
#include "kern/test/threads.h"
#include "miscfs/genfs/node.h"
#include "miscfs/genfs/pages.h"
#include "uvm/page/page.h"
#include "uvm/pager/pager.h"
#include "uvm/uvm.h"
#include "vfs/mount/fstrans.h"
#include <initializer_list>

static constexpr int PAGES = 3;
// How often each page was handed to `gop_write`, by its number in the file. The constructor of
// flushed_file starts the counts again, so they belong to the latest file.
static constinit int written[PAGES] = {};
static constinit int write_error = 0;

static int note_written(vnode *, vm_page **pages, int count, int)
{
    for (int i = 0; i < count; i++)
        written[atop(pages[i]->offset)]++;
    // There is no disk, so the transfer ends at once. Whoever implements `gop_write` has to unbusy
    // the pages, and those marked PG_RELEASED go here.
    uvm_aio_aiodone_pages(pages, count, true, write_error);
    return write_error;
}

static int flush_meanwhile(vnode *, off_t, off_t, int, kauth_cred *);

// The storage reaches over all the pages, whatever the size. Without `gop_putrange` the file
// system sets no limits to a cluster, and without `gop_markupdate` finish() marks no times.
static constinit const genfs_ops counting_ops = {
    .gop_size = [](vnode *, off_t, off_t *end, int) { *end = off_t(ptoa(PAGES)); },
    .gop_alloc = flush_meanwhile,
    .gop_write = note_written,
};

namespace
{

/* A file with clean pages, which another thread writes back. */
class flushed_file
{
public:
    // The file gets the counting operations in place of its own, and its pages are put in by hand,
    // so that no read is needed.
    explicit flushed_file(int flags) : vp_(memfs_file("", 1)), flags_(flags)
    {
        VTOG(vp_)->g_op = &counting_ops;
        rw_write_guard guard(*vp_->v_uobj.vmobjlock);
        for (int i = 0; i < PAGES; i++) {
            written[i] = 0;
            pages_[i] = uvm_pagealloc(&vp_->v_uobj, voff_t(ptoa(i)), nullptr, 0);
            // A page left busy would make every flush that waits sleep on it for good.
            pages_[i]->flags &= ~(PG_FAKE | PG_BUSY);
        }
    }
    // PGO_FREE without PGO_CLEANIT drops even dirty pages unwritten. It still waits for busy ones,
    // so a test has to let go of what it holds before the file goes out of scope.
    ~flushed_file()
    {
        rw_enter(vp_->v_uobj.vmobjlock, RW_WRITER);
        // This gives up the object's lock itself, so no rw_exit() follows.
        genfs_do_putpages(vp_, 0, 0, PGO_FREE, nullptr);
        // The last reference must not find the operations of the test in the node.
        VTOG(vp_)->g_op = nullptr;
        vrele(vp_);
    }
    flushed_file(const flushed_file &) = delete;
    flushed_file &operator=(const flushed_file &) = delete;

    int resident() const { return vp_->v_uobj.uo_npages; }
    void change(int page)
    {
        // A flush that sleeps on a busy page has given up this lock, so a test can change other
        // pages in the meantime.
        rw_write_guard guard(*vp_->v_uobj.vmobjlock);
        uvm_pagemarkdirty(pages_[page], UVM_PAGE_STATUS_DIRTY);
    }
    void hold(int page)
    {
        rw_write_guard guard(*vp_->v_uobj.vmobjlock);
        pages_[page]->flags |= PG_BUSY;
    }
    void let_go(int page)
    {
        rw_write_guard guard(*vp_->v_uobj.vmobjlock);
        // Unlike clearing the flag, this also wakes whoever sleeps on the page.
        uvm_page_unbusy(&pages_[page], 1);
    }
    /* Through a mapping. It stays busy. */
    int write_to_hole(int page)
    {
        rw_enter(vp_->v_uobj.vmobjlock, RW_WRITER);
        // A page marked so has no block yet. Asking for it with VM_PROT_WRITE makes
        // genfs_getpages() call `gop_alloc`, which is flush_meanwhile() here.
        pages_[page]->flags |= PG_RDONLY;
        vm_page *found = nullptr;
        int count = 1;
        vop_getpages_args args = {.a_vp = vp_,
                                  .a_offset = voff_t(ptoa(page)),
                                  .a_m = &found,
                                  .a_count = &count,
                                  .a_access_type = VM_PROT_WRITE,
                                  .a_flags = PGO_SYNCIO | PGO_NOTIMES | PGO_NODELOCKHELD};
        // The lock taken above is given up in there.
        return genfs_getpages(&args);
    }
    lwp *flush(test_threads &threads) { return threads.start(run, this); }
    int flush_as_page_daemon()
    {
        lwp *const daemon = uvm.pagedaemon_lwp;
        // page_writer compares the current thread with this field when it is constructed. So the
        // flush runs in the calling thread, which plays the page daemon until the old value is put
        // back.
        uvm.pagedaemon_lwp = curlwp;
        rw_enter(vp_->v_uobj.vmobjlock, RW_WRITER);
        const int result = genfs_do_putpages(vp_, 0, 0, PGO_CLEANIT | PGO_FREE, nullptr);
        uvm.pagedaemon_lwp = daemon;
        return result;
    }
    /* What a device does with the page. */
    void transfer(int page, bool begins)
    {
        rw_write_guard guard(*vp_->v_uobj.vmobjlock);
        // The count of holds is what treat() looks at before it frees a page.
        begins ? uvm_pagehold(pages_[page]) : uvm_pageletgo(pages_[page]);
    }
    /* As the vnode does when it is reclaimed. */
    void lose()
    {
        mutex_guard guard(*vp_->v_interlock);
        vp_->v_iflag |= VI_DEADCHECK;
    }
    bool waits_for(lwp *l, int page) const
    {
        // Either end of the flush stops the waiting: it sleeps on the page, or it has returned
        // without doing so, which makes the answer false. As `done` is not set back, this tells
        // something only about the first flush of a file.
        return wait_until([=, this] { return done || is_asleep_on(l, pages_[page]); }) && !done;
    }

    volatile bool done = false;
    // Not 0, so that a flush which has not returned cannot pass for one that succeeded.
    int error = -1;

private:
    static void run(void *self)
    {
        auto *file = static_cast<flushed_file *>(self);
        // genfs_do_putpages() wants the lock held by the thread that calls it, and returns without
        // it.
        rw_enter(file->vp_->v_uobj.vmobjlock, RW_WRITER);
        file->error = genfs_do_putpages(file->vp_, 0, 0, file->flags_, nullptr);
        // Set after the error, for those who poll it.
        file->done = true;
        kthread_exit(0);
    }

    vnode *vp_;
    const int flags_;
    vm_page *pages_[PAGES];
};

} // namespace

/* Nothing was dirty when it began, and then it had to wait. */
KTEST(what_is_written_to_a_page_about_to_be_given_up_reaches_the_disk)
{
    for (int flags : {PGO_CLEANIT | PGO_FREE | PGO_SYNCIO, PGO_CLEANIT | PGO_FREE}) {
        flushed_file file(flags);
        test_threads threads;
        // With nothing dirty, run() takes PGO_CLEANIT out of the working flags. The walk goes
        // forward and sleeps on page 0, even without PGO_SYNCIO, because pages are to be freed.
        // When it has the lock again the flag is back; otherwise page 1 would be freed with its
        // change unwritten.
        file.hold(0);
        lwp *flusher = file.flush(threads);
        KCHECK(file.waits_for(flusher, 0));
        file.change(1);
        file.let_go(0);
        threads.join();
        KCHECK_EQ(file.error, 0);
        KCHECK_EQ(written[0], 0);
        KCHECK_EQ(written[1], 1);
        KCHECK_EQ(file.resident(), 0);
    }
}

/* Nothing that is written to a file may be left when it goes, wherever in the file that was. */
KTEST(a_change_behind_what_was_written_is_written_before_a_file_goes)
{
    flushed_file file(PGO_CLEANIT | PGO_SYNCIO | PGO_RECLAIM);
    test_threads threads;
    for (int page : {1, 2})
        file.change(page);
    // Page 1 is written first, as a cluster does not wait for the busy page 2. Then the walk
    // sleeps there, and page 0 becomes dirty behind it. That scan does not go back; the vnode is
    // still on the worklist, so finish() asks for another one, which writes page 0.
    file.hold(2);
    lwp *flusher = file.flush(threads);
    KCHECK(file.waits_for(flusher, 2));
    file.change(0);
    file.let_go(2);
    threads.join();
    KCHECK_EQ(file.error, 0);
    for (int times : written)
        KCHECK_EQ(times, 1);
}

/* Whoever wants to know that all is on the disk waits for pages that others have in their hands. */
KTEST(only_a_flush_that_nobody_waits_for_leaves_busy_pages_out)
{
    static constexpr struct {
        int flags;
        bool waits;
    } cases[] = {
        {PGO_CLEANIT | PGO_SYNCIO, true}, {PGO_CLEANIT, false}, {PGO_CLEANIT | PGO_RECLAIM, true}};
    for (const auto &[flags, waits] : cases) {
        flushed_file file(flags);
        test_threads threads;
        file.change(0);
        file.change(2);
        file.hold(0);
        lwp *flusher = file.flush(threads);
        KCHECK_EQ(file.waits_for(flusher, 0), waits);
        file.let_go(0);
        threads.join();
        KCHECK_EQ(file.error, 0);
        // The flush that does not wait passes over page 0 and leaves it dirty, so the count is 0
        // where `waits` is false and 1 where it is true.
        KCHECK_EQ(written[0], waits);
        KCHECK_EQ(written[2], 1);
        KCHECK_EQ(file.resident(), PAGES);
    }
}

// `gop_alloc` has no argument for the test's own objects, so they are handed over here, before
// write_to_hole() is called.
static constinit flushed_file *filled = nullptr;
static constinit test_threads *flushers = nullptr;

static int flush_meanwhile(vnode *, off_t, off_t, int, kauth_cred *)
{
    // The page must be busy and already dirty at this point. With nothing dirty, run() would
    // return at once, and the flush would be done instead of asleep.
    KCHECK(filled->waits_for(filled->flush(*flushers), 0));
    return 0;
}

/* Or the hole's new block would be taken for written, with what another file had there. */
KTEST(a_flush_waits_for_a_page_whose_hole_gets_a_block)
{
    flushed_file file(PGO_CLEANIT | PGO_SYNCIO);
    test_threads threads;
    filled = &file;
    flushers = &threads;
    KCHECK_EQ(file.write_to_hole(0), 0);
    file.let_go(0);
    threads.join();
    KCHECK_EQ(file.error, 0);
    KCHECK_EQ(written[0], 1);
}

/* A device writes to a page of a mapping, which only the file's end takes from it. */
KTEST(a_page_stays_until_a_transfer_to_it_has_ended)
{
    // Page 2 is not held and goes in each case. Pages 0 and 1 stay if the flags have PGO_CLEANIT
    // and the vnode is not dying, which makes 2. PGO_FREE alone takes no notice of holds, as when
    // a range is cut off.
    static constexpr struct {
        int flags;
        bool dying;
        int left;
    } cases[] = {{PGO_CLEANIT | PGO_FREE, false, 2},
                 {PGO_CLEANIT | PGO_FREE | PGO_RECLAIM, false, 2},
                 {PGO_CLEANIT | PGO_FREE | PGO_RECLAIM, true, 0},
                 {PGO_FREE, false, 0}};
    for (const auto &[flags, dying, left] : cases) {
        flushed_file file(flags);
        if (dying)
            file.lose();
        test_threads threads;
        file.change(0);
        for (int page : {0, 1})
            file.transfer(page, true);
        file.flush(threads);
        threads.join();
        KCHECK_EQ(file.error, 0);
        KCHECK_EQ(file.resident(), left);
        for (int page : {0, 1})
            file.transfer(page, false);
    }
}

static constinit volatile bool suspended = false, resume = false;

static void suspend_for_a_while(void *mount_point)
{
    auto *mp = static_cast<mount *>(mount_point);
    KCHECK_EQ(vfs_suspend_surely(mp), 0);
    suspended = true;
    wait_until([] { return resume; });
    vfs_resume(mp);
    kthread_exit(0);
}

/* Whoever is in a file system may wait for a flush, and a suspension waits for both. */
KTEST(pages_are_written_while_a_file_system_is_being_suspended)
{
    mount *mp = rootvnode->v_mount;
    flushed_file file(PGO_CLEANIT | PGO_SYNCIO);
    test_threads threads;

    // These outlive a run of the test, so they are set before the other thread starts.
    suspended = false;
    resume = false;
    file.change(1);
    file.hold(1);
    // This transaction keeps the suspension at its first stage, where the flush must still be let
    // in with its lazy one.
    fstrans_start(mp);
    threads.start(suspend_for_a_while, mp);
    KCHECK(wait_until([=] { return fstrans_getstate(mp) == FSTRANS_SUSPENDING; }));
    lwp *flusher = file.flush(threads);
    KCHECK(file.waits_for(flusher, 1));
    fstrans_done(mp);
    KCHECK(wait_until([=] { return fstrans_getstate(mp) == FSTRANS_SUSPENDED; }));
    // The state has moved on, but the flush is asleep inside its transaction, and
    // vfs_suspend_surely() does not return before that has ended.
    KCHECK(!suspended);
    file.let_go(1);
    KCHECK(wait_until([] { return suspended; }));
    KCHECK_EQ(file.error, 0);
    KCHECK_EQ(written[1], 1);

    /* Now the page daemon gets only what need not be written. */
    file.change(2);
    // The daemon does not wait for a transaction and gets none now. Pages 0 and 1 are clean and
    // are freed; at page 2 the walk stops, marks it dirty again and returns EBUSY. So one page is
    // left.
    KCHECK_EQ(file.flush_as_page_daemon(), EBUSY);
    KCHECK_EQ(file.resident(), 1);
    resume = true;
    threads.join();
    // With the file system resumed, the page that was refused is written after all.
    file.flush(threads);
    threads.join();
    KCHECK_EQ(written[2], 1);
}
