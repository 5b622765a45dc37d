/* Anons: from their creation for a page to the end of the page, wherever it is by then. */
#include "uvm/amap/anon.h"
#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/cpu/count.h"
#include "kern/cpu/cpu.h"
#include "uvm/amap/impl.h"
#include "uvm/fault/fault.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/pager/swap.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

static constinit pool_cache_of<vm_anon> *uvm_anon_cache = nullptr;

static int anon_ctor(void *, void *object, unsigned)
{
    *static_cast<vm_anon *>(object) = {};
    return 0;
}

void uvm_anon_init()
{
    uvm_anon_cache =
        pool_cache_init<vm_anon>({.name = "anonpl", .flags = PR_LARGECACHE, .ctor = anon_ctor});
}

vm_anon *uvm_analloc() HAS_IT_ALONE
{
    vm_anon *anon = pool_cache_get(uvm_anon_cache, PR_NOWAIT);
    if (anon) {
        KASSERT(anon->an_ref == 0);
        KASSERT(anon->an_lock == NULL);
        KASSERT(anon->an_page == NULL);
        KASSERT(anon->an_swslot == 0);
        KASSERT(anon->an_holds == 0);
        anon->an_copies = 0;
        anon->an_ref = 1;
    }
    return anon;
}

void uvm_anon_dropswap(vm_anon *anon)
{
    if (anon->an_swslot == 0)
        return;
    KASSERT(rw_write_held(anon->an_lock));
    uvm_swap_free(anon->an_swslot, 1);
    anon->an_swslot = 0;
}

/*
 * The page stays with the object that lent it, which need not be locked. False: that has let go of
 * the page, so it is the anon's own.
 */
static bool return_loan(vm_anon *anon) REQUIRES(anon->an_lock)
{
    vm_page *pg = anon->an_page;
    page_guard guard(pg);

    uvm_anon_inherit_page(pg);
    if (!pg->uobject)
        return false;
    KASSERT(pg->loan_count > 0);
    pg->loan_count--;
    pg->uanon = nullptr;
    anon->an_page = nullptr;
    return true;
}

bool uvm_anon_free_page(vm_anon *anon)
{
    vm_page *pg = anon->an_page;

    KASSERT(anon->an_lock != NULL);
    KASSERT(rw_write_held(anon->an_lock));
    if (!(pg->flags & PG_ANON) && return_loan(anon))
        return true;
    KASSERT((pg->flags & PG_RELEASED) == 0);
    pmap_page_protect(pg, VM_PROT_NONE);
    if (pg->flags & PG_BUSY) {
        pg->flags |= PG_RELEASED;
        rw_obj_hold(anon->an_lock);
        return false;
    }
    uvm_pagefree(pg);
    return true;
}

/* The last reference is gone, but somebody still works with the page. */
static bool is_in_use(const vm_anon *anon)
{
    return anon->an_holds != 0 && anon->an_page && !anon->an_page->uobject &&
           anon->an_page->wire_count != 0;
}

void uvm_anfree(vm_anon *anon)
{
    KASSERT(anon->an_ref == 0);
    KASSERT(anon->an_lock == NULL || rw_write_held(anon->an_lock));

    if (is_in_use(anon)) {
        pmap_page_protect(anon->an_page, VM_PROT_NONE);
        uvm_anon_dropswap(anon);
        return;
    }
    if (anon->an_page) {
        if (!uvm_anon_free_page(anon))
            return;
    } else if (anon->an_swslot > 0) {
        KASSERT(uvmexp.swpgonly > 0);
        uvmexp_add(&uvmexp.swpgonly, -1);
    }
    uvm_anon_dropswap(anon);
    if (anon->an_holds != 0)
        return;
    anon->an_lock = nullptr;
    uvmpdpol_anfree(anon);
    pool_cache_put(uvm_anon_cache, anon);
}

/* What has no lock yet is the caller's alone. */
void uvm_anon_unref(vm_anon *anon) UNCHECKED_LOCKS
{
    KASSERT(anon->an_ref > 0);
    if (--anon->an_ref == 0)
        uvm_anfree(anon);
}

void uvm_anon_hold(vm_anon *anon)
{
    KASSERT(rw_write_held(anon->an_lock));
    rw_obj_hold(anon->an_lock);
    anon->an_holds++;
}

void uvm_anon_let_go(vm_anon *anon)
{
    krwlock *lock = anon->an_lock;
    {
        rw_write_guard guard(*anon->an_lock);
        KASSERT(anon->an_holds > 0);
        /* A page that was released while it was busy takes the anon along. */
        if (--anon->an_holds == 0 && anon->an_ref == 0 &&
            !(anon->an_page && (anon->an_page->flags & PG_RELEASED)))
            uvm_anfree(anon);
    }
    rw_obj_free(lock);
}

void uvm_anon_inherit_page(vm_page *pg)
{
    KASSERT(mutex_owned(&pg->interlock));
    if (pg->uobject || (pg->flags & PG_ANON))
        return;
    KASSERT(pg->loan_count > 0);
    pg->loan_count--;
    /* The object may have a copy elsewhere, and the anon has none. */
    pg->flags = (pg->flags & ~(PG_CLEAN | PG_RDONLY)) | PG_DIRTY | PG_ANON;
    cpu_count(CPU_COUNT_ANONDIRTY, 1);
}

/* The lock goes to the caller, by the pointer. */
bool uvm_anon_lock_lender(vm_page *pg, krwlock **lender) UNCHECKED_LOCKS
{
    page_guard guard(pg);

    uvm_anon_inherit_page(pg);
    if (!pg->uobject)
        return true;
    if (!rw_tryenter(pg->uobject->vmobjlock, RW_WRITER))
        return false;
    *lender = pg->uobject->vmobjlock;
    return true;
}

/* The lock goes with the record. */
bool uvm_anon_pagein(vm_amap *amap, vm_anon *anon) UNCHECKED_LOCKS
{
    KASSERT(anon->an_lock == amap->am_lock);
    KASSERT(rw_write_held(anon->an_lock));

    fault_lookup found(anon->an_lock);
    switch (uvmfault_anonget(&found, anon)) {
    case 0:
        KASSERT(rw_write_held(anon->an_lock));
        break;
    case EIO:
    case ERESTART:
        /* Lost for good, or not needed any more. */
        return false;
    case ENOLCK:
        panic("uvm_anon_pagein");
    default:
        return true;
    }

    vm_page *pg = anon->an_page;
    if (anon->an_swslot > 0)
        uvm_swap_free(anon->an_swslot, 1);
    anon->an_swslot = 0;

    uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
    with_page_locked(pg, uvm_pagedeactivate);
    return false;
}

void uvm_anon_release(vm_anon *anon)
{
    vm_page *pg = anon->an_page;
    krwlock *lock = anon->an_lock;

    KASSERT(rw_write_held(lock));
    KASSERT(pg != NULL);
    KASSERT((pg->flags & PG_RELEASED) != 0);
    KASSERT((pg->flags & PG_BUSY) != 0);
    KASSERT(pg->uobject == NULL);
    KASSERT(pg->uanon == anon);
    KASSERT(anon->an_ref == 0);

    if (pg->flags & PG_PAGEOUT) {
        pg->flags &= ~PG_PAGEOUT;
        uvm_pageout_done(1);
    }
    uvm_pagefree(pg);
    KASSERT(anon->an_page == NULL);
    uvm_anfree(anon);
    rw_exit(lock);
    rw_obj_free(lock);
}
