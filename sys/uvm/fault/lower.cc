/* The lower layer: what no anon hides, the pages of the entry's object or zeroes. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/cpu/count.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "uvm/fault/impl.h"
#include "uvm/object/aobj.h"
#include "uvm/page/loan.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pager/vnode.h"
#include <bit>

/* What the object may be asked for: a private mapping never writes to it. */
static vm_prot_t access_mask(const vm_map_entry *entry)
{
    return entry->entry_type & UVM_ET_COPYONWRITE ? VM_PROT_ALL & ~VM_PROT_WRITE : VM_PROT_ALL;
}

static bool clean_file(uvm_object *uobj)
{
    return uobj->pgops == &uvm_vnodeops && uvm_obj_clean_p(uobj);
}

static void check_object_page(const fault_lookup *ufi, vm_page *pg)
{
    KASSERT(pg->uobject->vmobjlock == ufi->object_lock);
    KASSERT(!clean_file(pg->uobject) || (pg->flags & PG_CLEAN));
}

static void map_object_page(const fault_lookup *ufi, const fault_ctx *flt, vaddr_t va, vm_page *pg)
{
    vm_prot_t prot = flt->enter_prot & access_mask(ufi->entry);

    KASSERT((pg->flags & (PG_PAGEOUT | PG_RELEASED | PG_BUSY)) == 0);
    cpu_count(CPU_COUNT_NEIGHBOR_OBJ, 1);
    if ((prot & VM_PROT_WRITE) && (uvm_pagereadonly_p(pg) || pg->loan_count != 0))
        prot &= ~VM_PROT_WRITE;
    uvm_fault_enter_neighbour(ufi, va, pg, prot);
}

/*
 * Lock the object, get what is resident around the fault, and map the neighbours. Returns the
 * page itself, if it is there.
 */
static vm_page *get_resident_pages(fault_lookup *ufi, const fault_ctx *flt, uvm_object *uobj)
{
    const vm_map_entry *entry = ufi->entry;
    vm_page *pages[UVM_MAXRANGE];
    int found = flt->npages;

    uvm_fault_mark_hidden(ufi, flt, pages);
    uvmfault_lock_object(ufi, uobj->vmobjlock, flt->lower_lock_type);
    cpu_count(CPU_COUNT_GET_LOCKED, 1);
    uobj->pgops->pgo_get(uobj, entry->offset + voff_t(flt->startva - entry->start), pages, &found,
                         flt->center_index, flt->access_type & access_mask(entry), entry->advice,
                         PGO_LOCKED);
    if (found == 0)
        return nullptr;

    bool entered = false;
    for (auto left = uvm_fault_unmapped(ufi, flt); left != 0; left &= left - 1) {
        const int i = std::countr_zero(left);
        vm_page *pg = pages[i];
        if (!pg || pg == PGO_DONTCARE)
            continue;
        check_object_page(ufi, pg);
        map_object_page(ufi, flt, flt->startva + vaddr_t(i) * PAGE_SIZE, pg);
        entered = true;
    }
    if (entered)
        pmap_update(ufi->orig_map->pmap);
    return pages[flt->center_index];
}

/* See uvmspace_keep_shared(). In vfork, the memory is the parent's, who goes on with it. */
static bool memory_goes_first(const vm_map *map, const uvm_object *uobj)
{
    const proc *p = curlwp->l_proc;
    const vmspace *vm = p->p_vmspace;
    return (p->p_sflag & PS_WEXIT) && uobj->pgops != &aobj_pager && map == &vm->vm_map_ &&
           vm->vm_refcnt == 1 && !(map->flags & VM_MAP_ONLY_SHARED);
}

int uvm_fault_get_page(fault_lookup *ufi, vm_prot_t access, int advice, vm_page **page)
{
    const vm_map_entry *entry = ufi->entry;
    uvm_object *uobj = entry->object.uvm_obj;
    const voff_t offset = entry->offset + voff_t(uvm_fault_offset(ufi));
    int npages = 1;

    if (memory_goes_first(ufi->orig_map, uobj))
        return EDEADLK;
    uobj->pgops->pgo_reference(uobj);
    ufi->unlocked_object = uobj;
    fault_release(&ufi->object_lock); /* by pgo_get() */
    uvmfault_unlockall(ufi);
    *page = nullptr;
    return uobj->pgops->pgo_get(uobj, offset, page, &npages, 0, access, advice, PGO_SYNCIO);
}

/* The page is busy and ours: let others at it, or free it if it was given up meanwhile. */
static void let_go_of_read_page(vm_page *pg)
{
    if (pg->flags & PG_RELEASED) {
        cpu_count(CPU_COUNT_PGRELE, 1);
        uvm_pagefree(pg);
        return;
    }
    with_page_locked(pg, uvm_pagewakeup);
    pg->flags &= ~PG_BUSY;
}

/*
 * Have the object's page read, with only the object locked. 0: all is locked again, as before,
 * and the page is there; the object may be another one, which shares the lock.
 */
static int read_object_page(fault_lookup *ufi, fault_ctx *flt, vm_page **result)
{
    const vm_map_entry *entry = ufi->entry;

    curlwp->l_ru.ru_majflt++;
    if (!uvm_fault_upgrade(&flt->lower_lock_type, ufi->object_lock))
        return ERESTART;

    vm_page *pg;
    cpu_count(CPU_COUNT_GET_UNLOCKED, 1);
    int error = uvm_fault_get_page(ufi, flt->access_type & access_mask(entry), entry->advice, &pg);
    if (error == EAGAIN)
        return uvm_fault_pause(ufi, "fltagain2");
    if (error)
        return error == ERESTART ? EIO : error;

    const bool relocked = uvmfault_relock(ufi);
    const vm_amap *amap = relocked ? entry->aref.ar_amap : nullptr;
    if (amap)
        uvmfault_lock_amap(ufi, amap->am_lock, flt->upper_lock_type);
    uvmfault_lock_object(ufi, pg->uobject->vmobjlock, flt->lower_lock_type);
    KASSERT((pg->flags & PG_BUSY) != 0);
    KASSERT(flt->lower_lock_type == RW_WRITER);
    with_page_locked(pg, uvm_pageactivate);

    /* The page may have been given up, or an anon may have come to hide it. */
    const bool gone =
        (pg->flags & PG_RELEASED) || (amap && amap_lookup(&entry->aref, uvm_fault_offset(ufi)));
    let_go_of_read_page(pg);
    if (!relocked || gone)
        return ERESTART;
    *result = pg;
    return 0;
}

/* The page is the new anon's, or the object's own. */
static int uvm_fault_lower_enter(fault_lookup *ufi, const fault_ctx *flt, vm_anon *anon,
                                 vm_page *pg)
{
    KASSERT(!ufi->amap_lock || rw_lock_op(ufi->amap_lock) == flt->upper_lock_type);
    KASSERT(!ufi->object_lock || rw_lock_op(ufi->object_lock) == flt->lower_lock_type);
    KASSERT(!anon || anon->an_lock == ufi->amap_lock);
    KASSERT((pg->flags & (PG_RELEASED | PG_BUSY)) == 0);
    return uvm_fault_enter(ufi, flt, anon, pg, "flt_pmfail2");
}

/* Replace the object's page by a copy that nobody has borrowed. */
static int break_object_loan(fault_lookup *ufi, fault_ctx *flt, vm_page **pg)
{
    if (!uvm_fault_upgrade(&flt->lower_lock_type, ufi->object_lock))
        return ERESTART;
    vm_page *own = uvm_loanbreak(*pg);
    if (!own) {
        cpu_count(CPU_COUNT_NORAM, 1);
        return uvm_fault_wait(ufi, "flt_noram4");
    }
    own->flags &= ~PG_BUSY; /* nobody has seen it yet */
    *pg = own;
    return 0;
}

/* Map the object's own page. */
static int map_directly(fault_lookup *ufi, fault_ctx *flt, vm_page *pg)
{
    const vm_map_entry *entry = ufi->entry;

    cpu_count(CPU_COUNT_CASE_OBJ, 1);
    /* The first write to a file without a changed page has to be noticed. */
    if ((entry->entry_type & UVM_ET_COPYONWRITE) || clean_file(pg->uobject))
        flt->enter_prot &= ~VM_PROT_WRITE;
    if (pg->loan_count != 0) {
        if (!flt->cow_now && !flt->own_page)
            flt->enter_prot &= ~VM_PROT_WRITE;
        else if (int error = break_object_loan(ufi, flt, &pg))
            return error;
    }
    if (uvm_pagereadonly_p(pg)) {
        KASSERTMSG((flt->access_type & VM_PROT_WRITE) == 0,
                   "promote=%u cow_now=%u access_type=%x enter_prot=%x cow=%u entry=%p map=%p "
                   "orig_rvaddr=%p pg=%p",
                   flt->promote, flt->cow_now, unsigned(flt->access_type),
                   unsigned(flt->enter_prot), (entry->entry_type & UVM_ET_COPYONWRITE) != 0,
                   (const void *)entry, (void *)ufi->orig_map, (void *)ufi->orig_rvaddr,
                   (void *)pg);
        flt->enter_prot &= ~VM_PROT_WRITE;
    }
    return uvm_fault_lower_enter(ufi, flt, nullptr, pg);
}

/* Put a copy of the object's page, or zeroes, into the upper layer. */
static int promote_page(fault_lookup *ufi, fault_ctx *flt, vm_page *source)
{
    const vm_amap *amap = ufi->entry->aref.ar_amap;
    vm_anon *anon;

    KASSERT(amap != NULL);
    if (!uvm_fault_upgrade(&flt->upper_lock_type, ufi->amap_lock))
        return ERESTART;
    if (int error = uvmfault_promote(ufi, nullptr, source, &anon, &flt->anon_spare))
        return error;
    if (source == PGO_DONTCARE) {
        cpu_count(CPU_COUNT_CASE_PRZERO, 1);
    } else {
        cpu_count(CPU_COUNT_CASE_PRCOPY, 1);
        /* Others who share the amap are to see the new page too. */
        if (read_unlocked(amap->am_flags) & AMAP_ISSHARED)
            uvm_page_unmap(source);
    }
    return uvm_fault_lower_enter(ufi, flt, anon, anon->an_page);
}

int uvm_fault_lower(fault_lookup *ufi, fault_ctx *flt)
{
    uvm_object *uobj = ufi->entry->object.uvm_obj;

    if (!uobj) {
        flt->promote = true;
        curlwp->l_ru.ru_minflt++;
        return promote_page(ufi, flt, PGO_DONTCARE);
    }

    vm_page *pg = get_resident_pages(ufi, flt, uobj);
    KASSERT_TEXT(pg != PGO_DONTCARE, "uobjpage != PGO_DONTCARE");
    flt->promote = flt->cow_now && (ufi->entry->entry_type & UVM_ET_COPYONWRITE);
    if (pg)
        curlwp->l_ru.ru_minflt++;
    else if (int error = read_object_page(ufi, flt, &pg))
        return error;
    check_object_page(ufi, pg);
    return flt->promote ? promote_page(ufi, flt, pg) : map_directly(ufi, flt, pg);
}
