/* Fetching the page of an anon, and giving a slot an anon of its own. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/cpu/count.h"
#include "kern/cpu/cpu.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "uvm/fault/impl.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pager/swap.h"
#include "uvm/pmap/pmap.h"

/* Sleep until whoever has the page busy is done with it. Unlocks everything. */
static void wait_for_page(fault_lookup *ufi, vm_page *pg) UNCHECKED_LOCKS
{
    const bool borrowed = pg->uobject;
    krwlock *lock = fault_release(borrowed ? &ufi->object_lock : &ufi->amap_lock);

    cpu_count(CPU_COUNT_PGWAIT, 1);
    uvmfault_unlockall(ufi);
    uvm_pagewait(pg, lock, borrowed ? "anonget1" : "anonget2");
}

/*
 * With the anon locked for writing and its page, which is ours, read or not. 0: the page is
 * there for all.
 */
static int finish_read(fault_lookup *ufi, vm_anon *anon, int error)
{
    vm_page *pg = anon->an_page;
    KASSERT(rw_write_held(anon->an_lock));

    if (error) {
        if (anon->an_swslot > 0)
            uvm_swap_markbad(anon->an_swslot, 1);
        anon->an_swslot = SWSLOT_BAD;
    }
    if (pg->flags & PG_RELEASED) {
        /* The last reference went meanwhile, and the rest was left to us, also the lock. */
        KASSERT(anon->an_ref == 0);
        if (!error)
            uvm_anon_dropswap(anon); /* which no longer has the only copy */
        ufi->amap_lock = nullptr;
        uvm_anon_release(anon);
        return error ? error : ERESTART;
    }
    if (error) {
        uvm_pagefree(pg);
        return error;
    }
    {
        page_guard guard(pg);
        uvm_pageactivate(pg);
        uvm_pagewakeup(pg);
    }
    pg->flags &= ~(PG_BUSY | PG_FAKE);
    uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_UNKNOWN);
    return 0;
}

static vm_page *allocate_for_read(const fault_lookup *ufi, vm_anon *anon)
{
    return ufi->map ? uvm_pagealloc(nullptr, ufi->orig_rvaddr, anon, UVM_FLAG_COLORMATCH)
                    : uvm_pagealloc(nullptr, 0, anon, 0);
}

/*
 * Wait for the page or read it. 0: look at the anon again, with everything locked as before.
 * While nothing is locked the anon may go, unless its page is ours. Only a map that is still
 * as it was vouches for it.
 */
static int make_resident(fault_lookup *ufi, vm_anon *anon)
{
    krwlock *lock = ufi->amap_lock;
    const krw_t mode = rw_lock_op(lock);
    bool ours = false;
    int error = 0;

    if (anon->an_page) {
        wait_for_page(ufi, anon->an_page);
    } else if (mode == RW_READER) {
        return ENOLCK;
    } else if (vm_page *pg = allocate_for_read(ufi, anon)) {
        ours = true;
        uvmfault_unlockall(ufi);
        cpu_count(CPU_COUNT_PAGEINS, 1);
        error = uvm_swap_get(pg, anon->an_swslot, PGO_SYNCIO);
    } else {
        cpu_count(CPU_COUNT_NORAM, 1);
        if (uvm_fault_wait(ufi, "flt_noram1") == ENOMEM)
            return ENOMEM;
    }

    const bool relocked = uvmfault_relock(ufi);
    if (!ours && (!ufi->map || !relocked))
        return ERESTART;
    uvmfault_lock_amap(ufi, lock, mode);
    if (ours) {
        KASSERT_TEXT(mode == RW_WRITER, "lock_type == RW_WRITER");
        if (int failed = finish_read(ufi, anon, error))
            return failed;
    }
    if (!relocked || (ufi->map && amap_lookup(&ufi->entry->aref, uvm_fault_offset(ufi)) != anon))
        return ERESTART;
    return 0;
}

int uvmfault_anonget(fault_lookup *ufi, vm_anon *anon)
{
    KASSERT(rw_lock_held(anon->an_lock));
    KASSERT_TEXT(anon->an_lock == ufi->amap_lock, "anon->an_lock == amap->am_lock");

    cpu_count(CPU_COUNT_ANGET, 1);
    if (anon->an_page)
        curlwp->l_ru.ru_minflt++;
    else
        curlwp->l_ru.ru_majflt++;

    for (;;) {
        vm_page *pg = anon->an_page;
        if (pg && pg->loan_count != 0 && !uvm_anon_lock_lender(pg, &ufi->object_lock)) {
            uvmfault_unlockall(ufi);
            kpause("lkloanpg", false, 1, nullptr);
            return ERESTART;
        }
        if (pg && !(pg->flags & PG_BUSY))
            return 0;
        if (int error = make_resident(ufi, anon))
            return error;
        cpu_count(CPU_COUNT_ANGET_RETRY, 1);
    }
}

static vm_anon *take_anon(vm_anon **spare)
{
    vm_anon *anon = *spare;
    *spare = nullptr;
    return anon ? anon : uvm_analloc();
}

static int wait_to_promote(fault_lookup *ufi)
{
    cpu_count(uvm_reclaimable() ? CPU_COUNT_NORAM : CPU_COUNT_NOANON, 1);
    return uvm_fault_wait(ufi, "flt_noram5");
}

int uvmfault_promote(fault_lookup *ufi, vm_anon *oanon, vm_page *uobjpage, vm_anon **nanon,
                     vm_anon **spare)
{
    vm_amap *amap = ufi->entry->aref.ar_amap;
    vm_page *source = oanon ? oanon->an_page : uobjpage == PGO_DONTCARE ? nullptr : uobjpage;
    uvm_object *uobj = source ? source->uobject : nullptr;

    KASSERT(amap != NULL);
    KASSERT(rw_write_held(amap->am_lock));
    KASSERT(!oanon || source);
    KASSERT(oanon == NULL || amap->am_lock == oanon->an_lock);
    KASSERT(!oanon || !uobj || source->loan_count > 0);
    KASSERT(uobj == NULL || rw_lock_held(uobj->vmobjlock));

    vm_anon *anon = take_anon(spare);
    vm_page *pg = nullptr;
    if (anon) {
        KASSERT(anon->an_lock == NULL);
        anon->an_lock = amap->am_lock;
        pg = uvm_pagealloc(nullptr, ufi->orig_rvaddr, anon,
                           UVM_FLAG_COLORMATCH | (source ? 0u : unsigned(PGA_ZERO)));
    }
    if (!pg) {
        if (anon) {
            anon->an_lock = nullptr;
            *spare = anon;
        }
        return wait_to_promote(ufi);
    }

    if (source) {
        /* Not a moment with the old page at this address and the new one written elsewhere. */
        pmap *map = ufi->orig_map->pmap;
        const bool was_wired = uvm_fault_is_wired(ufi, source);
        pmap_remove(map, ufi->orig_rvaddr, ufi->orig_rvaddr + PAGE_SIZE);
        pmap_update(map);
        if (was_wired)
            with_page_locked(source, uvm_pageunwire);
        uvm_pagecopy(source, pg);
    }
    KASSERT(pg->flags & PG_DIRTY);
    amap_add(&ufi->entry->aref, uvm_fault_offset(ufi), anon, oanon != nullptr);
    /* Nobody can wait for the page: the amap was locked all the time. */
    pg->flags &= ~(PG_BUSY | PG_FAKE);
    *nanon = anon;
    return 0;
}
