/* Fetching the page of an anon, and giving a slot an anon of its own. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/cpu/count.h"
#include "kern/cpu/cpu.h"
#include "kern/thread/lwp.h"
#include "uvm/fault/impl.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pmap/pmap.h"
#include "uvm/swap/swap.h"

static void unlock(fault_lookup *ufi, vm_amap *amap)
{
    if (amap)
        rw_exit(amap->am_lock);
    if (ufi)
        uvmfault_unlockmaps(ufi, false);
}

/* Sleep until whoever has the page busy is done with it. */
static void wait_for_page(fault_lookup *ufi, vm_amap *amap, vm_anon *anon)
{
    vm_page *pg = anon->an_page;

    cpu_count(CPU_COUNT_PGWAIT, 1);
    if (pg->uobject) {
        krwlock *lock = pg->uobject->vmobjlock;
        rw_exit(amap ? amap->am_lock : anon->an_lock);
        if (ufi)
            uvmfault_unlockmaps(ufi, false);
        uvm_pagewait(pg, lock, "anonget1");
    } else {
        if (ufi)
            uvmfault_unlockmaps(ufi, false);
        uvm_pagewait(pg, anon->an_lock, "anonget2");
    }
}

/*
 * With the anon locked for writing and its page, which is ours, read or not. 0: the page is
 * there for all. Else the anon and the map, if it was locked again, are unlocked.
 */
static int finish_read(fault_lookup *ufi, vm_anon *anon, vm_page *pg, int error)
{
    if (error) {
        if (anon->an_swslot > 0)
            uvm_swap_markbad(anon->an_swslot, 1);
        anon->an_swslot = SWSLOT_BAD;
    }
    if (pg->flags & PG_RELEASED) {
        /* The last reference went meanwhile, and the rest was left to us. */
        KASSERT(anon->an_ref == 0);
        if (ufi)
            uvmfault_unlockmaps(ufi, false);
        uvm_anon_release(anon);
        return error ? error : ERESTART;
    }
    if (error) {
        krwlock *lock = anon->an_lock;
        uvm_pagefree(pg);
        if (ufi)
            uvmfault_unlockmaps(ufi, false);
        rw_exit(lock);
        return error;
    }
    uvm_pagelock(pg);
    uvm_pageactivate(pg);
    uvm_pagewakeup(pg);
    uvm_pageunlock(pg);
    pg->flags &= ~(PG_BUSY | PG_FAKE);
    uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_UNKNOWN);
    return 0;
}

/* As uvmfault_anonget(), for a page that is not there; ours says that this thread reads it. */
static int read_page(fault_lookup *ufi, vm_amap *amap, vm_anon *anon, bool *ours, int *error)
{
    vm_page *pg = ufi ? uvm_pagealloc(nullptr, ufi->orig_rvaddr, anon, UVM_FLAG_COLORMATCH)
                      : uvm_pagealloc(nullptr, 0, anon, 0);
    if (!pg) {
        unlock(ufi, amap);
        cpu_count(CPU_COUNT_NORAM, 1);
        if (!uvm_reclaimable())
            return ENOMEM;
        uvm_wait("flt_noram1");
        return 0;
    }
    *ours = true;
    unlock(ufi, amap);
    cpu_count(CPU_COUNT_PAGEINS, 1);
    *error = uvm_swap_get(pg, anon->an_swslot, PGO_SYNCIO);
    return 0;
}

/*
 * Wait for the page or read it. 0: look at the anon again, with everything locked as before.
 * While nothing is locked the anon may go, unless its page is ours. Only a map that is still
 * as it was vouches for it.
 */
static int make_resident(fault_lookup *ufi, vm_amap *amap, vm_anon *anon)
{
    krwlock *lock = anon->an_lock;
    krw_t mode = rw_lock_op(lock);
    bool ours = false;
    int error = 0;

    if (anon->an_page)
        wait_for_page(ufi, amap, anon);
    else if (mode == RW_READER)
        return ENOLCK;
    else if (int failed = read_page(ufi, amap, anon, &ours, &error))
        return failed;

    const bool relocked = !ufi || uvmfault_relock(ufi);
    if (!ours && (!ufi || !relocked))
        return ERESTART;
    rw_enter(lock, mode);
    if (ours) {
        KASSERT_TEXT(mode == RW_WRITER, "lock_type == RW_WRITER");
        error = finish_read(ufi && relocked ? ufi : nullptr, anon, anon->an_page, error);
        if (error)
            return error;
    }
    if (!relocked) {
        rw_exit(lock);
        return ERESTART;
    }
    if (ufi && amap_lookup(&ufi->entry->aref, uvm_fault_offset(ufi)) != anon) {
        unlock(ufi, amap);
        return ERESTART;
    }
    return 0;
}

int uvmfault_anonget(fault_lookup *ufi, vm_amap *amap, vm_anon *anon)
{
    KASSERT(rw_lock_held(anon->an_lock));
    KASSERT_TEXT(!amap || anon->an_lock == amap->am_lock, "anon->an_lock == amap->am_lock");

    cpu_count(CPU_COUNT_ANGET, 1);
    if (anon->an_page)
        curlwp->l_ru.ru_minflt++;
    else
        curlwp->l_ru.ru_majflt++;

    for (;;) {
        vm_page *pg = anon->an_page;
        if (pg && pg->loan_count != 0)
            pg = uvm_anon_lockloanpg(anon);
        if (pg && !(pg->flags & PG_BUSY))
            return 0;
        if (int error = make_resident(ufi, amap, anon))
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

static int no_memory(fault_lookup *ufi, vm_amap *amap, uvm_object *uobj)
{
    uvmfault_unlockall(ufi, amap, uobj);
    if (!uvm_reclaimable()) {
        cpu_count(CPU_COUNT_NOANON, 1);
        return ENOMEM;
    }
    cpu_count(CPU_COUNT_NORAM, 1);
    uvm_wait("flt_noram5");
    return ERESTART;
}

int uvmfault_promote(fault_lookup *ufi, vm_anon *oanon, vm_page *uobjpage, vm_anon **nanon,
                     vm_anon **spare)
{
    vm_amap *amap = ufi->entry->aref.ar_amap;
    vm_page *source = oanon ? oanon->an_page : uobjpage == PGO_DONTCARE ? nullptr : uobjpage;
    uvm_object *uobj = source ? source->uobject : nullptr;

    KASSERT(amap != NULL);
    KASSERT(rw_write_held(amap->am_lock));
    KASSERT_TEXT(!oanon || source, "opg != NULL");
    KASSERT(oanon == NULL || amap->am_lock == oanon->an_lock);
    KASSERT_TEXT(!oanon || !uobj || source->loan_count > 0, "uobj == NULL || opg->loan_count > 0");
    KASSERT(uobj == NULL || rw_lock_held(uobj->vmobjlock));

    vm_anon *anon = take_anon(spare);
    vm_page *pg = nullptr;
    if (anon) {
        KASSERT(anon->an_lock == NULL);
        anon->an_lock = amap->am_lock;
        pg = uvm_pagealloc(nullptr, ufi->orig_rvaddr, anon,
                           UVM_FLAG_COLORMATCH | (source ? 0u : unsigned(PGA_ZERO)));
    }
    if (__builtin_expect(!pg, 0)) {
        if (anon) {
            anon->an_lock = nullptr;
            *spare = anon;
        }
        return no_memory(ufi, amap, uobj);
    }

    if (source) {
        /* Not a moment with the old page at this address and the new one written elsewhere. */
        pmap *map = ufi->orig_map->pmap;
        pmap_remove(map, ufi->orig_rvaddr, ufi->orig_rvaddr + PAGE_SIZE);
        pmap_update(map);
        uvm_pagecopy(source, pg);
    }
    KASSERT(pg->flags & PG_DIRTY);
    amap_add(&ufi->entry->aref, uvm_fault_offset(ufi), anon, oanon != nullptr);
    /* Nobody can wait for the page: the amap was locked all the time. */
    pg->flags &= ~(PG_BUSY | PG_FAKE);
    *nanon = anon;
    return 0;
}
