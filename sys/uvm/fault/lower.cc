/* Faults on what no anon hides: pages of the entry's object, or zeroes. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/cpu/count.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "kern/time/ticks.h"
#include "uvm/fault/impl.h"
#include "uvm/object/aobj.h"
#include "uvm/page/loan.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/pager/vnode.h"
#include "uvm/pmap/pmap.h"

/* What the object may be asked for: a private mapping never writes to it. */
static vm_prot_t access_mask(const vm_map_entry *entry)
{
    return entry->entry_type & UVM_ET_COPYONWRITE ? VM_PROT_ALL & ~VM_PROT_WRITE : VM_PROT_ALL;
}

static bool clean_file(uvm_object *uobj)
{
    return uobj->pgops == &uvm_vnodeops && uvm_obj_clean_p(uobj);
}

static void check_page(const uvm_object *uobj, vm_page *pg)
{
    KASSERT_TEXT(pg->uobject->vmobjlock == uobj->vmobjlock,
                 "uobjpage->uobject->vmobjlock == uobj->vmobjlock");
    KASSERT_TEXT(!clean_file(pg->uobject) || uvm_pagegetdirty(pg) == UVM_PAGE_STATUS_CLEAN,
                 "uvm_pagegetdirty(uobjpage) == UVM_PAGE_STATUS_CLEAN");
}

static void enter_neighbour(const fault_lookup *ufi, const fault_ctx *flt, vaddr_t va, vm_page *pg)
{
    const bool readonly = uvm_pagereadonly_p(pg) || pg->loan_count != 0;

    if (!uvmpdpol_pageisqueued_p(pg) && pg->wire_count == 0) {
        uvm_pagelock(pg);
        uvm_pageenqueue(pg);
        uvm_pageunlock(pg);
    }
    cpu_count(CPU_COUNT_NEIGHBOR_OBJ, 1);
    KASSERT((pg->flags & (PG_PAGEOUT | PG_RELEASED | PG_BUSY)) == 0);
    vm_prot_t prot = flt->enter_prot & (readonly ? ~VM_PROT_WRITE : access_mask(ufi->entry));
    unsigned flags = PMAP_CANFAIL;
    if (flt->map_wired)
        flags |= PMAP_WIRED | unsigned(prot);
    pmap_enter(ufi->orig_map->pmap, va, uvm_vm_page_to_phys(pg), prot, flags);
}

/*
 * Lock the object, get what is resident around the fault, and map the neighbours. Returns the
 * page itself, if it is there.
 */
static vm_page *look_around(const fault_lookup *ufi, const fault_ctx *flt, uvm_object *uobj)
{
    const vm_map_entry *entry = ufi->entry;
    pmap *map = ufi->orig_map->pmap;
    vm_page *pages[UVM_MAXRANGE];
    int found = flt->npages;

    uvm_fault_mark_hidden(ufi, flt, pages);
    rw_enter(uobj->vmobjlock, flt->lower_lock_type);
    cpu_count(CPU_COUNT_GET_LOCKED, 1);
    uobj->pgops->pgo_get(uobj, entry->offset + voff_t(flt->startva - entry->start), pages, &found,
                         flt->center_index, flt->access_type & access_mask(entry), entry->advice,
                         PGO_LOCKED);
    if (found == 0)
        return nullptr;

    const std::uint32_t mapped = pmap_mapped_pages(map, flt->startva, flt->npages);
    bool entered = false;
    for (int i = 0; i < flt->npages; i++) {
        vm_page *pg = pages[i];
        if (!pg || pg == PGO_DONTCARE || i == flt->center_index)
            continue;
        check_page(uobj, pg);
        if (mapped >> i & 1)
            continue;
        enter_neighbour(ufi, flt, flt->startva + vaddr_t(i) * PAGE_SIZE, pg);
        entered = true;
    }
    if (entered)
        pmap_update(map);
    return pages[flt->center_index];
}

/* The page is busy and ours: let others at it, or free it if it was given up meanwhile. */
static void unbusy(vm_page *pg)
{
    if (pg->flags & PG_RELEASED) {
        cpu_count(CPU_COUNT_PGRELE, 1);
        uvm_pagefree(pg);
        return;
    }
    uvm_pagelock(pg);
    uvm_pagewakeup(pg);
    uvm_pageunlock(pg);
    pg->flags &= ~PG_BUSY;
}

/*
 * Have the object's page read, with only the object locked. 0: all is locked again, as before,
 * and the page is there; the object may be another one, which shares the lock.
 */
static int read_page(fault_lookup *ufi, fault_ctx *flt, uvm_object **uobjp, vm_page **result)
{
    const vm_map_entry *entry = ufi->entry;
    const voff_t offset = entry->offset + voff_t(uvm_fault_offset(ufi));
    const vm_prot_t access = flt->access_type & access_mask(entry);
    const int advice = entry->advice;
    vm_amap *amap = entry->aref.ar_amap;
    uvm_object *uobj = *uobjp;

    curlwp->l_ru.ru_majflt++;
    if (!uvm_fault_upgrade(ufi, &flt->lower_lock_type, uobj->vmobjlock, amap, uobj))
        return ERESTART;
    uvmfault_unlockall(ufi, amap, nullptr);

    vm_page *pg = nullptr;
    int npages = 1;
    cpu_count(CPU_COUNT_GET_UNLOCKED, 1);
    int error = uobj->pgops->pgo_get(uobj, offset, &pg, &npages, 0, access, advice, PGO_SYNCIO);
    if (error == EAGAIN) {
        kpause("fltagain2", false, hz / 2, nullptr);
        return ERESTART;
    }
    if (error)
        return error == ERESTART ? int{EIO} : error;

    bool relocked = uvmfault_relock(ufi);
    if (relocked && amap)
        rw_enter(amap->am_lock, flt->upper_lock_type);
    uobj = pg->uobject;
    rw_enter(uobj->vmobjlock, flt->lower_lock_type);
    KASSERT((pg->flags & PG_BUSY) != 0);
    KASSERT(flt->lower_lock_type == RW_WRITER);
    uvm_pagelock(pg);
    uvm_pageactivate(pg);
    uvm_pageunlock(pg);

    /* An anon may have come to hide the page. */
    if ((pg->flags & PG_RELEASED) ||
        (relocked && amap && amap_lookup(&ufi->entry->aref, uvm_fault_offset(ufi)))) {
        if (relocked)
            uvmfault_unlockall(ufi, amap, nullptr);
        relocked = false;
    }
    unbusy(pg);
    if (!relocked) {
        rw_exit(uobj->vmobjlock);
        return ERESTART;
    }
    *uobjp = uobj;
    *result = pg;
    return 0;
}

static void wire_page(vm_page *pg)
{
    uvm_pagelock(pg);
    uvm_pagewire(pg);
    uvm_pageunlock(pg);
    if (pg->flags & PG_AOBJ) {
        /* It stays in memory, so a copy in swap only takes up space. */
        KASSERT(rw_write_held(pg->uobject->vmobjlock));
        uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
        uao_dropswap(pg->uobject, atop(pg->offset));
    }
}

/* Enter the page at the address of the fault. Unlocks everything. */
static int uvm_fault_lower_enter(fault_lookup *ufi, const fault_ctx *flt, uvm_object *uobj,
                                 vm_anon *anon, vm_page *pg)
{
    pmap *map = ufi->orig_map->pmap;
    const vm_map_entry *entry = ufi->entry;
    vm_amap *amap = entry->aref.ar_amap;
    /* An anon's new page is written here for the first time. */
    const bool readonly = !anon && uvm_pagereadonly_p(pg);

    KASSERT(amap == NULL || rw_lock_op(amap->am_lock) == flt->upper_lock_type);
    KASSERT(uobj == NULL || rw_lock_op(uobj->vmobjlock) == flt->lower_lock_type);
    KASSERT(anon == NULL || anon->an_lock == amap->am_lock);
    KASSERT((pg->flags & (PG_RELEASED | PG_BUSY)) == 0);
    KASSERTMSG((flt->access_type & VM_PROT_WRITE) == 0 || !readonly,
               "promote=%u cow_now=%u access_type=%x enter_prot=%x cow=%u entry=%p map=%p "
               "orig_rvaddr=%p pg=%p",
               flt->promote, flt->cow_now, unsigned(flt->access_type), unsigned(flt->enter_prot),
               (entry->entry_type & UVM_ET_COPYONWRITE) != 0, (const void *)entry,
               (void *)ufi->orig_map, (void *)ufi->orig_rvaddr, (void *)pg);

    const bool wire = uvm_fault_wires_page(ufi, flt, pg);
    vm_prot_t prot = readonly ? flt->enter_prot & ~VM_PROT_WRITE : flt->enter_prot;
    unsigned flags = unsigned(flt->access_type) | PMAP_CANFAIL;
    if (flt->map_wired)
        flags |= PMAP_WIRED;
    if (pmap_enter(map, ufi->orig_rvaddr, uvm_vm_page_to_phys(pg), prot, flags) != 0) {
        if (anon) {
            /* The page is new, and no queue has it yet. */
            uvm_pagelock(pg);
            uvm_pageenqueue(pg);
            uvm_pagewakeup(pg);
            uvm_pageunlock(pg);
        }
        uvmfault_unlockall(ufi, amap, uobj);
        return uvm_fault_wait("flt_pmfail2");
    }

    if (wire) {
        wire_page(pg);
    } else if (!flt->page_wired && uvmpdpol_pageactivate_p(pg)) {
        uvm_pagelock(pg);
        uvm_pageactivate(pg);
        uvm_pageunlock(pg);
    }
    pmap_update(map);
    uvmfault_unlockall(ufi, amap, uobj);
    return 0;
}

/* Null: there was no memory, and the fault has to start over. */
static vm_page *break_loan(fault_lookup *ufi, fault_ctx *flt, uvm_object *uobj, vm_page *pg)
{
    vm_amap *amap = ufi->entry->aref.ar_amap;

    if (!uvm_fault_upgrade(ufi, &flt->lower_lock_type, uobj->vmobjlock, amap, uobj))
        return nullptr;
    vm_page *own = uvm_loanbreak(pg);
    if (!own) {
        uvmfault_unlockall(ufi, amap, uobj);
        cpu_count(CPU_COUNT_NORAM, 1);
        uvm_wait("flt_noram4");
        return nullptr;
    }
    uvm_pagelock(own);
    uvm_pagewakeup(own);
    uvm_pageunlock(own);
    own->flags &= ~PG_BUSY;
    return own;
}

/* Map the object's own page. */
static int fault_direct(fault_lookup *ufi, fault_ctx *flt, uvm_object *uobj, vm_page *pg)
{
    cpu_count(CPU_COUNT_CASE_OBJ, 1);
    /* The first write to a file without a changed page has to be noticed. */
    if ((ufi->entry->entry_type & UVM_ET_COPYONWRITE) || clean_file(pg->uobject))
        flt->enter_prot &= ~VM_PROT_WRITE;
    if (pg->loan_count != 0) {
        if (!flt->cow_now)
            flt->enter_prot &= ~VM_PROT_WRITE;
        else if (!(pg = break_loan(ufi, flt, uobj, pg)))
            return ERESTART;
    }
    return uvm_fault_lower_enter(ufi, flt, uobj, nullptr, pg);
}

/* Put a copy of the object's page, or zeroes, into the upper layer. */
static int fault_promote(fault_lookup *ufi, fault_ctx *flt, uvm_object *uobj, vm_page *source)
{
    vm_amap *amap = ufi->entry->aref.ar_amap;
    vm_anon *anon;

    KASSERT(amap != NULL);
    if (!uvm_fault_upgrade(ufi, &flt->upper_lock_type, amap->am_lock, amap, uobj))
        return ERESTART;
    if (int error = uvmfault_promote(ufi, nullptr, source, &anon, &flt->anon_spare))
        return error;
    if (source == PGO_DONTCARE) {
        cpu_count(CPU_COUNT_CASE_PRZERO, 1);
    } else {
        cpu_count(CPU_COUNT_CASE_PRCOPY, 1);
        /* Others who share the amap are to see the new page too. */
        if (amap->am_flags & AMAP_ISSHARED)
            pmap_page_protect(source, VM_PROT_NONE);
    }
    return uvm_fault_lower_enter(ufi, flt, uobj, anon, anon->an_page);
}

int uvm_fault_lower(fault_lookup *ufi, fault_ctx *flt)
{
    uvm_object *uobj = ufi->entry->object.uvm_obj;

    if (!uobj) {
        flt->promote = true;
        curlwp->l_ru.ru_minflt++;
        return fault_promote(ufi, flt, nullptr, PGO_DONTCARE);
    }

    vm_page *pg = look_around(ufi, flt, uobj);
    KASSERT_TEXT(pg != PGO_DONTCARE, "uobjpage != PGO_DONTCARE");
    flt->promote = flt->cow_now && (ufi->entry->entry_type & UVM_ET_COPYONWRITE);
    if (pg)
        curlwp->l_ru.ru_minflt++;
    else if (int error = read_page(ufi, flt, &uobj, &pg))
        return error;
    check_page(uobj, pg);
    return flt->promote ? fault_promote(ufi, flt, uobj, pg) : fault_direct(ufi, flt, uobj, pg);
}
