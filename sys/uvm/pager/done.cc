/* What happens to the pages when an asynchronous transfer has ended. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "uvm/amap/anon.h"
#include "uvm/object/aobj.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pager/buf.h"
#include "uvm/pager/pager.h"
#include "uvm/pager/swap.h"
#include "uvm/uvm.h"
#include <utility>

static constexpr int MAX_PAGES = 16;

static bool is_swap_transfer(const vm_page *pg)
{
    return (!pg->uobject && pg->uanon) || (pg->flags & PG_AOBJ);
}

int uvm_swap_slot_of(const vm_page *pg)
{
    return pg->uobject ? uao_find_swslot(pg->uobject, atop(pg->offset)) : pg->uanon->an_swslot;
}

/* The data is still needed from memory. True: the page daemon had meant to free the page. */
static bool keep_dirty(vm_page *pg)
{
    bool was_pageout = pg->flags & PG_PAGEOUT;

    pg->flags &= ~PG_PAGEOUT;
    uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
    with_page_locked(pg, uvm_pageactivate);
    return was_pageout;
}

/*
 * The next try may succeed, and until then the disk has what others have left there. But if it
 * never takes the page, the memory is needed.
 */
static bool is_lost(const vm_page *pg, int error)
{
    return error && error != ENOMEM && (pg->flags & PG_FAILURES) == PG_FAILURES;
}

/* True: the page daemon had meant to free it. */
static bool finish_file_write(vm_page *pg, int error)
{
    if (!error || is_lost(pg, error)) {
        pg->flags &= ~PG_FAILURES;
        return false;
    }
    if (error != ENOMEM)
        pg->flags += PG_FAILURE;
    pg->flags &= ~PG_RELEASED;
    return keep_dirty(pg);
}

/*
 * True if the page was kept from being freed. A read may also have had pages in its way that were
 * there already: they stay whatever became of it.
 */
static bool finish_object_page(vm_page *pg, bool write, int error)
{
    if (write) {
        KASSERT(uvm_obj_page_writeback_p(pg));
        uvm_obj_page_clear_writeback(pg);
        return finish_file_write(pg, error);
    }
    if (!(pg->flags & PG_FAKE))
        return false;
    if (error) {
        pg->flags |= PG_RELEASED;
        return false;
    }
    pg->flags &= ~PG_FAKE;
    KASSERT(uvm_pagegetdirty(pg) == UVM_PAGE_STATUS_CLEAN);
    with_page_locked(pg, uvm_pageenqueue);
    return false;
}

static void finish_object_pages(vm_page **pgs, int npages, bool write, int error)
{
    uvm_object *uobj = pgs[0]->uobject;
    int kept = 0;
    bool lost = false;

    rw_write_guard guard(*uobj->vmobjlock);
    for (int i = 0; i < npages; i++) {
        KASSERT(pgs[i]->uobject == uobj);
        lost |= write && is_lost(pgs[i], error);
        kept += finish_object_page(pgs[i], write, error);
    }
    /* Before anybody finds the pages clean. */
    uobj->uo_losses += lost;
    if (lost && uobj->pgops->pgo_lost)
        uobj->pgops->pgo_lost(uobj, error);
    if (kept > 0)
        uvm_pageout_done(kept);
    uvm_page_unbusy(pgs, npages);
}

/* The copy in swap is no good: forget its slot. */
static void forget_slot(vm_page *pg, int slot)
{
    if (pg->uobject) {
        int old = uao_set_swslot(pg->uobject, atop(pg->offset), 0);
        KASSERT(old == slot);
    } else {
        KASSERT(pg->uanon->an_swslot == slot);
        KASSERT(rw_write_held(pg->uanon->an_lock));
        pg->uanon->an_swslot = 0;
    }
}

/*
 * Each page may have an owner of its own, which can go with it, and its lock too. True if the page
 * was kept from being freed.
 */
static bool finish_swap_page(vm_page *pg, int slot, int error) UNCHECKED_LOCKS
{
    vm_anon *anon = pg->uobject ? nullptr : pg->uanon;
    krwlock *lock = anon ? anon->an_lock : pg->uobject->vmobjlock;
    bool kept = false;

    rw_enter(lock, RW_WRITER);
    bool disposed_of = pg->flags & PG_RELEASED;
    KASSERT(!disposed_of || !anon || anon->an_ref == 0);
    if (error) {
        kept = keep_dirty(pg);
        forget_slot(pg, slot);
    }
    if (disposed_of && anon) {
        uvm_anon_release(anon);
    } else {
        uvm_page_unbusy(&pg, 1);
        rw_exit(lock);
    }
    return kept;
}

/*
 * Anonymous memory has no other copy, so after any error its pages stay, dirty. A slot that
 * cannot be written is not used again.
 */
static void finish_swap_pages(vm_page **pgs, int npages, int error)
{
    int first_slot = error ? uvm_swap_slot_of(pgs[0]) : 0;
    int kept = 0;

    KASSERT_TEXT(!error || first_slot != 0, "swslot");
    /*
     * Before the pages are let go: whoever reads one back counts it out again, as does
     * uvm_swap_markbad() with those that could not be written.
     */
    if (error != ENOMEM)
        uvmexp_add(&uvmexp.swpgonly, npages);
    for (int i = 0; i < npages; i++)
        kept += finish_swap_page(pgs[i], first_slot + i, error);
    if (kept > 0)
        uvm_pageout_done(kept);

    if (error)
        uvmexp_add(&uvmexp.pgswapout, -npages);
    if (error == ENOMEM)
        uvm_swap_free(first_slot, npages);
    else if (error)
        uvm_swap_markbad(first_slot, npages);
    uvmexp_add(&uvmexp.pending, -npages);
}

void uvm_aio_aiodone_pages(vm_page **pgs, int npages, bool write, int error)
{
    KASSERT(write || !is_swap_transfer(pgs[0]));
    if (is_swap_transfer(pgs[0]))
        finish_swap_pages(pgs, npages, error);
    else
        finish_object_pages(pgs, npages, write, error);
}

void uvm_aio_aiodone(buf *bp)
{
    const int npages = bp->b_bufsize >> PAGE_SHIFT;
    const bool write = !(bp->b_flags & B_READ);
    const vaddr_t kva = vaddr_t(bp->b_data);
    vm_page *pgs[MAX_PAGES];

    KASSERT(unsigned(bp->b_bufsize) <= MAXPHYS);
    KASSERT(npages <= MAX_PAGES);
    for (int i = 0; i < npages; i++)
        pgs[i] = uvm_pageratop(kva + ptoa(i));
    if (write && bp->b_error && is_swap_transfer(pgs[0]))
        uvm_swap_undo_encryption(uvm_swap_slot_of(pgs[0]), kva, npages);
    uvm_pagermapout(kva, npages);
    uvm_aio_aiodone_pages(pgs, npages, write, std::exchange(bp->b_error, 0));

    if (write && (bp->b_cflags & BC_AGE)) {
        mutex_guard guard(*bp->b_objlock);
        vwakeup(bp);
    }
    putiobuf(bp);
}
