/*
 * The page daemon's sweep. The replacement policy names one victim after the other; a clean page
 * is freed, a file's is left to its pager, and the rest goes to swap, several pages at a time.
 */
#include "kern/base/assert.h"
#include "kern/hook/module.h"
#include "uvm/amap/anon.h"
#include "uvm/object/aobj.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/pager/pager.h"
#include "uvm/pager/swap.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

static constexpr int CLUSTER = MAXPHYS / PAGE_SIZE;

/* Pages that cannot be written out; more of them end the sweep. */
static constexpr int DIRTYREACT_MAX = 16;

static krwlock *uvmpd_page_owner_lock(const vm_page *pg)
{
    if (const uvm_object *uobj = pg->uobject) {
        KASSERTMSG_TEXT(uobj->vmobjlock, "slock != NULL", "pg %p uobj %p, NULL lock",
                        static_cast<const void *>(pg), static_cast<const void *>(uobj));
        return uobj->vmobjlock;
    }
    if (const vm_anon *anon = pg->uanon) {
        KASSERTMSG_TEXT(anon->an_lock, "slock != NULL", "pg %p anon %p, NULL lock",
                        static_cast<const void *>(pg), static_cast<const void *>(anon));
        return anon->an_lock;
    }
    return nullptr;
}

/* The owner was busy: sleep, and see whether the page is still its own. */
static krwlock *await_owner(vm_page *pg, krwlock *lock) RELEASES(pg->interlock) UNCHECKED_LOCKS
{
    rw_obj_hold(lock); /* the owner may go meanwhile */
    mutex_exit(&pg->interlock);
    rw_enter(lock, RW_WRITER);
    mutex_enter(&pg->interlock);
    const bool same = uvmpd_page_owner_lock(pg) == lock;
    if (same)
        uvm_anon_inherit_page(pg);
    else
        rw_exit(lock);
    mutex_exit(&pg->interlock);
    rw_obj_free(lock);
    return same ? lock : nullptr;
}

/* The owner's lock goes to the caller, by the pointer. */
krwlock *uvmpd_trylockowner(vm_page *pg) UNCHECKED_LOCKS
{
    KASSERT(mutex_owned(&pg->interlock));
    krwlock *lock = uvmpd_page_owner_lock(pg);
    if (lock && !rw_tryenter(lock, RW_WRITER))
        return await_owner(pg, lock);
    if (lock)
        uvm_anon_inherit_page(pg);
    mutex_exit(&pg->interlock);
    return lock;
}

bool uvmpd_dropswap(vm_page *pg)
{
    int slot = 0;

    if (pg->flags & PG_ANON) {
        slot = pg->uanon->an_swslot;
        uvm_anon_dropswap(pg->uanon);
    } else if (pg->flags & PG_AOBJ) {
        slot = uao_find_swslot(pg->uobject, atop(pg->offset));
        uao_dropswap(pg->uobject, atop(pg->offset));
    }
    if (slot == 0)
        return false;
    uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY); /* the only copy is in memory now */
    return true;
}

namespace
{

class page_sweep
{
public:
    void run();
    int freed() const { return uvmexp.freed - freed_before_; }

private:
    void visit(vm_page *, krwlock *owner);
    void clean_file_page(vm_page *);
    void write_out(vm_page *);
    bool open_cluster();
    void flush(bool now);

    const int freed_before_ = uvmexp.freed;
    int dirtyreacts_ = 0;

    /* Consecutive slots of swap, and the pages that will be written there in one transfer. */
    int slot_ = 0;
    int nallocated_ = 0;
    int nused_ = 0;
    vm_page *pages_[CLUSTER];
};

} // namespace

/* Swap has the same data, or they are the zeroes that the page began with. */
static void free_clean_page(vm_page *pg)
{
    const int slot = uvm_swap_slot_of(pg);

    KASSERT(pg->uobject || slot > 0);
    uvm_pagefree(pg);
    uvmexp_add(&uvmexp.freed, 1);
    if (slot > 0) {
        KASSERT(uvmexp.swpgonly < uvmexp.swpginuse);
        uvmexp_add(&uvmexp.swpgonly, 1);
    }
}

/* Takes all mappings away first, so that nobody writes to the page any more. */
static bool is_dirty(vm_page *pg)
{
    pmap_page_protect(pg, VM_PROT_NONE);
    if (uvm_pagegetdirty(pg) == UVM_PAGE_STATUS_UNKNOWN)
        uvm_pagemarkdirty(pg, pmap_clear_modify(pg) ? unsigned{UVM_PAGE_STATUS_DIRTY}
                                                    : unsigned{UVM_PAGE_STATUS_CLEAN});
    return uvm_pagegetdirty(pg) != UVM_PAGE_STATUS_CLEAN;
}

void page_sweep::flush(bool now)
{
    KASSERT(nused_ <= nallocated_);
    if (slot_ == 0 || (nused_ < nallocated_ && !now))
        return;
    if (nused_ < nallocated_)
        uvm_swap_free(slot_ + nused_, nallocated_ - nused_);
    if (nused_ > 0) {
        uvmexp.pageouts++;
        uvm_pageout_start(nused_);
        /* Without memory for the transfer the pages stay. That has been seen to by then. */
        uvm_swap_put(slot_, pages_, nused_, 0);
    }
    slot_ = nallocated_ = nused_ = 0;
}

bool page_sweep::open_cluster()
{
    if (slot_ == 0) {
        nallocated_ = CLUSTER;
        slot_ = uvm_swap_alloc(&nallocated_, true);
        if (slot_ == 0)
            nallocated_ = 0;
    }
    return slot_ != 0;
}

/* The owner is locked, and stays so. */
void page_sweep::write_out(vm_page *pg)
{
    uvmpd_dropswap(pg);
    if (!open_cluster()) {
        dirtyreacts_++;
        with_page_locked(pg, uvm_pageactivate);
        return;
    }
    const int slot = slot_ + nused_;
    if (pg->uobject && uao_set_swslot(pg->uobject, atop(pg->offset), slot) == -1) {
        dirtyreacts_++;
        with_page_locked(pg, uvm_pageactivate);
        return;
    }
    if (!pg->uobject) {
        KASSERT(rw_write_held(pg->uanon->an_lock));
        pg->uanon->an_swslot = slot;
    }
    pg->flags |= PG_BUSY | PG_PAGEOUT;
    with_page_locked(pg, uvm_pagedequeue);
    uvmexp_add(&uvmexp.pgswapout, 1);
    uvmexp_add(&uvmexp.pending, 1);
    pages_[nused_++] = pg;
}

/* Written if need be, and freed. The pager unlocks the object. */
void page_sweep::clean_file_page(vm_page *pg)
{
    uvm_object *uobj = pg->uobject;
    uobj->pgops->pgo_put(uobj, pg->offset, pg->offset + PAGE_SIZE, PGO_CLEANIT | PGO_FREE);
}

void page_sweep::visit(vm_page *pg, krwlock *owner)
{
    KASSERT(uvmpdpol_pageisqueued_p(pg));
    KASSERT(uvm_page_owner_locked_p(pg, true));
    KASSERT(pg->wire_count == 0);

    if (pg->flags & PG_BUSY) {
        uvmexp.busy++;
        uvmpd_unlockowner(owner);
        return;
    }
    if (pg->uobject) {
        uvmexp.obscans++;
    } else {
        KASSERT(pg->uanon != NULL);
        uvmexp.anscans++;
    }
    if (!(pg->flags & (PG_ANON | PG_AOBJ))) {
        KASSERT(pg->uobject != NULL);
        clean_file_page(pg);
        return;
    }
    if (!is_dirty(pg))
        free_clean_page(pg);
    else if (uvm_availmem(false) + uvmexp.paging <= 4 * uvmexp.free_target)
        write_out(pg);
    uvmpd_unlockowner(owner);
    flush(false);
}

void page_sweep::run()
{
    krwlock *owner;

    uvmexp.revs++;
    uvmpdpol_scaninit();
    while (uvm_availmem(false) + uvmexp.paging + nused_ < 4 * uvmexp.free_target &&
           dirtyreacts_ < DIRTYREACT_MAX) {
        vm_page *pg = uvmpdpol_selectvictim(&owner);
        if (!pg)
            break;
        visit(pg, owner);
    }
    uvmpdpol_scanfini();
    flush(true);
}

/* All of swap is taken, though much of it by pages that are in memory, too. */
static int swap_shortage(int available, int freed)
{
    if (available >= uvmexp.free_target || uvmexp.swpginuse < uvmexp.swpgavail ||
        uvm_swapisfull() || freed != 0)
        return 0;
    return uvmexp.free_target - available;
}

void uvmpd_scan()
{
    page_sweep sweep;

    sweep.run();
    const int available = uvm_availmem(false);
    uvmpdpol_balancequeue(swap_shortage(available, sweep.freed()));
    if (available < uvmexp.freemin)
        module_thread_kick();
}
