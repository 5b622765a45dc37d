/*
 * Checks what becomes of an object's pages when a transfer ends, by calling
 * uvm_aio_aiodone_pages() or uvm_page_unbusy() without any device. All tests share `object`: each
 * sets it up, brings pages into the state a transfer would leave them in, ends the transfer, looks
 * at what is left and takes the object down again. The object's lock has to be free when
 * uvm_aio_aiodone_pages() is called, since that takes it as a writer.
 */
#include "abi/errno.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/thread/kthread.h"
#include "uvm/page/page.h"
#include "uvm/pager/pager.h"
#include "uvm/uvm.h"
#include <initializer_list>

// Page 20, counted from 0: a request for 19 pages ends before it, one for 24 does not.
static constexpr voff_t BAD_OFFSET = ptoa(20);

static constinit uvm_object object = {};

/* Fetches pages as a file system does, until it comes to a bad block. */
static int get_pages(uvm_object *uobj, voff_t off, vm_page **pgs, int *npages, int, vm_prot_t, int,
                     int)
{
    int error = 0;

    for (int i = 0; i < *npages; i++) {
        pgs[i] = uvm_pagealloc(uobj, off + voff_t(ptoa(i)), nullptr, 0);
        // One bad page spoils the whole batch, since a transfer has a single error for all its
        // pages.
        if (off + voff_t(ptoa(i)) == BAD_OFFSET)
            error = EIO;
    }
    rw_exit(uobj->vmobjlock);
    uvm_aio_aiodone_pages(pgs, *npages, false, error);
    // The pages were still PG_FAKE, so the failed read has released and freed them: `pgs` must not
    // be touched any more.
    if (error)
        return error;
    // The end of the transfer has made the pages free for use, but whoever called pgo_get expects
    // them busy.
    rw_enter(uobj->vmobjlock, RW_WRITER);
    for (int i = 0; i < *npages; i++)
        pgs[i]->flags |= PG_BUSY;
    rw_exit(uobj->vmobjlock);
    return 0;
}

// The error that pgo_lost was told of, or 0 while it has not been called. It outlives a test, so
// who makes it change sets it back.
static constinit int lost = 0;

static constinit const uvm_pagerops test_pager = {
    .pgo_get = get_pages,
    .pgo_lost = [](uvm_object *, int error) { lost = error; },
};

// Takes the lock itself, so the caller must not hold it.
static void free_all_pages()
{
    uvm_page_array pages;

    rw_enter(object.vmobjlock, RW_WRITER);
    uvm_page_array_init(&pages, &object, 0);
    while (vm_page *pg = uvm_page_array_fill_and_peek(&pages, 0, 0)) {
        // Without this step the next peek would give the freed page again.
        uvm_page_array_advance(&pages);
        uvm_pagefree(pg);
    }
    rw_exit(object.vmobjlock);
}

KTEST(pages_that_cannot_be_read_are_neither_kept_nor_wired)
{
    const int available = uvm_availmem(false), wired = uvmexp.wired;
    pglist pages;

    uvm_obj_init(&object, &test_pager, true, 1);
    // More than one batch: 16 pages and then 3, all before the bad one.
    KCHECK_EQ(uvm_obj_wirepages(&object, 0, ptoa(19), &pages), 0);
    KCHECK_EQ(uvmexp.wired, wired + 19);
    voff_t next = 0;
    for (const vm_page &pg : pages) {
        KCHECK_EQ(pg.offset, next);
        next += PAGE_SIZE;
    }
    uvm_obj_unwirepages(&object, 0, ptoa(19));
    KCHECK_EQ(uvmexp.wired, wired);
    free_all_pages();

    // Pages 0 to 15 arrive and are wired, then the batch from 16 to 23 fails at page 20. The first
    // batch has to be unwired again, but stays in the object.
    KCHECK_EQ(uvm_obj_wirepages(&object, 0, ptoa(24), nullptr), EIO);
    KCHECK_EQ(uvmexp.wired, wired);
    KCHECK_EQ(object.uo_npages, 16); /* the batch with the bad one is gone */
    free_all_pages();
    uvm_obj_destroy(&object, true);
    KCHECK_EQ(uvm_availmem(false), available);
}

KTEST(pages_stay_dirty_when_there_was_no_memory_to_write_them)
{
    vm_page *pgs[4];

    uvm_obj_init(&object, &test_pager, true, 1);
    // The same write twice, once with success and once without memory. ENOMEM says nothing about
    // the disk, so it is not counted as a failure of the page and can never make it lost.
    for (int error : {0, int(ENOMEM)}) {
        rw_enter(object.vmobjlock, RW_WRITER);
        for (unsigned i = 0; i < 4; i++) {
            pgs[i] = uvm_pagealloc(&object, ptoa(i), nullptr, 0);
            pgs[i]->flags &= ~PG_FAKE;
            // finish_object_page() asserts this mark for a write, and takes it off whatever the
            // error.
            uvm_obj_page_set_writeback(pgs[i]);
        }
        rw_exit(object.vmobjlock);
        uvm_aio_aiodone_pages(pgs, 4, true, error);
        KCHECK_EQ(lost, 0);

        rw_enter(object.vmobjlock, RW_WRITER);
        KCHECK(uvm_obj_nowriteback_p(&object));
        KCHECK_EQ(uvm_obj_clean_p(&object), error == 0);
        for (vm_page *pg : pgs)
            KCHECK((pg->flags & PG_BUSY) == 0);
        rw_exit(object.vmobjlock);
        free_all_pages();
    }
    uvm_obj_destroy(&object, true);
}

KTEST(a_page_that_is_never_written_is_lost_in_the_end)
{
    vm_page *pg;

    uvm_obj_init(&object, &test_pager, true, 1);
    rw_enter(object.vmobjlock, RW_WRITER);
    pg = uvm_pagealloc(&object, 0, nullptr, 0);
    pg->flags &= ~PG_FAKE;
    // Each EIO adds PG_FAILURE to a small count in the page's flags. The first three fill it and
    // leave the page dirty; the fourth finds it full, so the page is given up and pgo_lost hears
    // of it.
    for (int expected : {0, 0, 0, int(EIO)}) {
        // The round before left the page dirty and not busy. This makes it look again as if its
        // write had just begun.
        pg->flags |= PG_BUSY;
        uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_CLEAN);
        uvm_obj_page_set_writeback(pg);
        rw_exit(object.vmobjlock);
        uvm_aio_aiodone_pages(&pg, 1, true, EIO);
        KCHECK_EQ(lost, expected);
        rw_enter(object.vmobjlock, RW_WRITER);
    }
    rw_exit(object.vmobjlock);
    lost = 0;
    free_all_pages();
    uvm_obj_destroy(&object, true);
}

KTEST(pages_that_were_there_survive_a_read_that_fails)
{
    vm_page *pgs[4];

    uvm_obj_init(&object, &test_pager, true, 1);
    rw_enter(object.vmobjlock, RW_WRITER);
    for (unsigned i = 0; i < 4; i++) {
        pgs[i] = uvm_pagealloc(&object, ptoa(i), nullptr, 0);
        // Pages 1 and 3 count as there already. Pages 0 and 2 are still PG_FAKE, waiting for their
        // data, and so are the ones that the error frees.
        if (i % 2)
            pgs[i]->flags &= ~PG_FAKE;
    }
    rw_exit(object.vmobjlock);
    uvm_aio_aiodone_pages(pgs, 4, false, EIO);

    rw_enter(object.vmobjlock, RW_READER);
    for (unsigned i = 0; i < 4; i++)
        KCHECK_EQ(uvm_pagelookup(&object, ptoa(i)), i % 2 ? pgs[i] : nullptr);
    rw_exit(object.vmobjlock);
    free_all_pages();
    uvm_obj_destroy(&object, true);
}

static constinit int woken = 0;

static void wait_for_page(void *)
{
    rw_enter(object.vmobjlock, RW_READER);
    for (vm_page *pg; (pg = uvm_pagelookup(&object, 0)) && (pg->flags & PG_BUSY);) {
        // This lets go of the lock to sleep, and the page may be gone afterwards. So it is looked
        // up anew each time, and finding none ends the wait as well.
        uvm_pagewait(pg, object.vmobjlock, "testpage");
        rw_enter(object.vmobjlock, RW_READER);
    }
    rw_exit(object.vmobjlock);
    woken++;
    kthread_exit(0);
}

/* Both when the page becomes free for use, and when it goes. */
KTEST(everybody_who_waits_for_a_page_is_woken)
{
    lwp *threads[3];

    uvm_obj_init(&object, &test_pager, true, 1);
    for (unsigned released : {0u, unsigned(PG_RELEASED)}) {
        rw_enter(object.vmobjlock, RW_WRITER);
        vm_page *pg = uvm_pagealloc(&object, 0, nullptr, 0);
        // Still busy from uvm_pagealloc(), which is what the threads wait for. With PG_RELEASED,
        // uvm_page_unbusy() frees the page instead of keeping it.
        pg->flags = (pg->flags & ~PG_FAKE) | released;
        rw_exit(object.vmobjlock);
        woken = 0;
        for (lwp *&l : threads)
            KREQUIRE(kthread_create({.function = wait_for_page,
                                     .priority = PRI_KTHREAD,
                                     .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN},
                                    &l, "wait") == 0);
        // Time for the threads to find the page busy and fall asleep, so that there is somebody to
        // wake.
        for (int i = 0; i < 10; i++)
            yield();
        KCHECK_EQ(woken, 0);

        rw_enter(object.vmobjlock, RW_WRITER);
        KCHECK(uvm_pagewanted_p(pg));
        uvm_page_unbusy(&pg, 1);
        KCHECK_EQ(object.uo_npages, released ? 0 : 1);
        rw_exit(object.vmobjlock);
        // Joined before the count is read, and before the page and the object they look at go.
        for (lwp *l : threads)
            kthread_join(l);
        KCHECK_EQ(woken, 3);
        free_all_pages();
    }
    uvm_obj_destroy(&object, true);
}
