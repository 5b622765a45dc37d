/* The fault handler: from the map to a layer, and the upper of the two layers. */
#include "uvm/fault/fault.h"
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/base/system.h"
#include "kern/cpu/count.h"
#include "kern/print/printf.h"
#include "kern/process/proc.h"
#include "kern/sched/preempt.h"
#include "kern/sched/switch.h"
#include "kern/thread/head.h"
#include "kern/time/ticks.h"
#include "uvm/fault/impl.h"
#include "uvm/page/loan.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

/* How many neighbours of a fault are looked at, by the entry's advice. */
static constexpr struct uvm_advice {
    int advice;
    int nback;
    int nforw;
} uvmadvice[] = {
    {UVM_ADVICE_NORMAL, 3, 4},
    {UVM_ADVICE_RANDOM, 0, 0},
    {UVM_ADVICE_SEQUENTIAL, 8, 7},
};
static_assert(8 + 1 + 7 <= UVM_MAXRANGE);

void uvmfault_update_stats(fault_lookup *ufi)
{
    const proc *p = curproc();
    KASSERT(p != NULL);

    vmspace *space = p->p_vmspace;
    if (!space || ufi->orig_map != &space->vm_map_)
        return;
    unsigned resident = pmap_resident_count(ufi->orig_map->pmap);
    if (resident > space->vm_rsspeak)
        space->vm_rsspeak = resident;
}

void uvmfault_unlockmaps(fault_lookup *ufi, bool write_locked)
{
    uvmfault_update_stats(ufi);
    if (write_locked)
        vm_map_unlock(ufi->map);
    else
        vm_map_unlock_read(ufi->map);
}

void uvmfault_unlockall(fault_lookup *ufi, vm_amap *amap, uvm_object *uobj)
{
    if (uobj)
        rw_exit(uobj->vmobjlock);
    if (amap)
        rw_exit(amap->am_lock);
    uvmfault_unlockmaps(ufi, false);
}

bool uvmfault_relock(fault_lookup *ufi)
{
    cpu_count(CPU_COUNT_RELOCKS, 1);
    vm_map_lock_read(ufi->map);
    if (ufi->map_version != ufi->map->version) {
        vm_map_unlock_read(ufi->map);
        return false;
    }
    cpu_count(CPU_COUNT_RELOCKS_OK, 1);
    return true;
}

/* Find the entry, through submaps. False: there is none, and nothing is locked. */
static bool lookup(fault_lookup *ufi, bool write_lock)
{
    ufi->map = ufi->orig_map;
    for (;;) {
        if (write_lock)
            vm_map_lock(ufi->map);
        else
            vm_map_lock_read(ufi->map);
        if (!uvm_map_lookup_entry(ufi->map, ufi->orig_rvaddr, &ufi->entry)) {
            uvmfault_unlockmaps(ufi, write_lock);
            return false;
        }
        if (__builtin_expect(!(ufi->entry->entry_type & UVM_ET_SUBMAP), 1)) {
            ufi->map_version = ufi->map->version;
            return true;
        }
        vm_map *submap = ufi->entry->object.submap;
        uvmfault_unlockmaps(ufi, write_lock);
        ufi->map = submap;
    }
}

/* The entry is to get an amap of its own before it is written. */
static void copy_amap(fault_lookup *ufi)
{
    uvmfault_unlockmaps(ufi, false);
    while (lookup(ufi, true)) {
        vm_map_entry *entry = ufi->entry;
        if (entry->entry_type & UVM_ET_NEEDSCOPY)
            amap_copy(ufi->map, entry, AMAPCOPY_NOSLEEP, ufi->orig_rvaddr, ufi->orig_rvaddr + 1);
        bool out_of_memory = entry->entry_type & UVM_ET_NEEDSCOPY;
        uvmfault_unlockmaps(ufi, true);
        if (!out_of_memory)
            break;
        uvm_wait("fltamapcopy");
    }
    cpu_count(CPU_COUNT_AMAPCOPY, 1);
}

/* The pages around the fault, as far as the entry reaches. */
static void set_window(const fault_lookup *ufi, fault_ctx *flt)
{
    const vm_map_entry *entry = ufi->entry;
    int nback = 0, nforw = 0;

    if (!flt->one_page) {
        KASSERT(uvmadvice[entry->advice].advice == entry->advice);
        int before = int(atop(uvm_fault_offset(ufi)));
        int behind = int(atop(entry->end - ufi->orig_rvaddr)) - 1;
        nback = uvmadvice[entry->advice].nback;
        nforw = uvmadvice[entry->advice].nforw;
        if (before < nback)
            nback = before;
        if (behind < nforw)
            nforw = behind;
        flt->one_page = true; /* after a restart */
    }
    flt->startva = ufi->orig_rvaddr - (vaddr_t(nback) << PAGE_SHIFT);
    flt->npages = nback + 1 + nforw;
    flt->center_index = nback;
}

/* Who reads in sequence does not come back to what lies behind. */
static void release_behind(const fault_lookup *ufi, fault_ctx *flt)
{
    const vm_map_entry *entry = ufi->entry;
    const int nback = flt->center_index;
    const vsize_t size = vsize_t(nback) << PAGE_SHIFT;

    if (entry->aref.ar_amap) {
        vm_anon *const *anons = uvm_fault_anons(ufi, flt);
        for (int i = 0; i < nback; i++) {
            vm_page *pg = anons[i] ? anons[i]->an_page : nullptr;
            if (!pg || (pg->flags & PG_BUSY))
                continue;
            uvm_pagelock(pg);
            uvm_pagedeactivate(pg);
            uvm_pageunlock(pg);
        }
    }
    if (uvm_object *uobj = entry->object.uvm_obj) {
        voff_t offset = entry->offset + voff_t(flt->startva - entry->start);
        flt->lower_lock_type = RW_WRITER;
        rw_enter(uobj->vmobjlock, RW_WRITER);
        uobj->pgops->pgo_put(uobj, offset, offset + size, PGO_DEACTIVATE);
    }
    flt->startva += size;
    flt->npages -= nback;
    flt->center_index = 0;
}

[[gnu::cold]] static void not_pageable(const fault_lookup *ufi)
{
    printf("Page fault on non-pageable map:\n");
    printf("ufi->map = %p\n", static_cast<void *>(ufi->map));
    printf("ufi->orig_map = %p\n", static_cast<void *>(ufi->orig_map));
    printf("ufi->orig_rvaddr = %#lx\n", static_cast<unsigned long>(ufi->orig_rvaddr));
    panic("uvm_fault: (ufi->map->flags & VM_MAP_PAGEABLE) == 0");
}

/*
 * Look the address up and decide what the fault needs. 0: the map and the amap are locked; else
 * nothing is.
 */
static int check(fault_lookup *ufi, fault_ctx *flt, bool maxprot)
{
    if (!lookup(ufi, false))
        return EFAULT;
    if (__builtin_expect(!(ufi->map->flags & VM_MAP_PAGEABLE), 0))
        not_pageable(ufi);

    vm_map_entry *entry = ufi->entry;
    const vm_prot_t check_prot = maxprot ? entry->max_protection : entry->protection;
    if (flt->access_type & ~check_prot) {
        uvmfault_unlockmaps(ufi, false);
        return EFAULT;
    }

    /* No page can be written or executed, but not read. */
    flt->enter_prot = entry->protection ? entry->protection | VM_PROT_READ : VM_PROT_NONE;
    flt->promote = false;
    if (VM_MAPENT_ISWIRED(entry))
        flt->map_wired = flt->page_wired = flt->one_page = true;
    if (flt->map_wired) {
        flt->access_type = flt->enter_prot;
        flt->cow_now = check_prot & VM_PROT_WRITE;
    } else {
        flt->cow_now = flt->access_type & VM_PROT_WRITE;
    }

    uvm_object *uobj = entry->object.uvm_obj;
    if (entry->entry_type & UVM_ET_NEEDSCOPY) {
        if (flt->cow_now || !uobj) {
            KASSERT(!maxprot);
            copy_amap(ufi);
            return ERESTART;
        }
        flt->enter_prot &= ~VM_PROT_WRITE;
    }

    vm_amap *amap = entry->aref.ar_amap;
    if (!amap && !uobj) {
        uvmfault_unlockmaps(ufi, false);
        return EFAULT;
    }
    if (amap && uobj && (flt->access_type & VM_PROT_WRITE))
        flt->one_page = true;
    set_window(ufi, flt);
    if (amap)
        rw_enter(amap->am_lock, flt->upper_lock_type);
    if (__builtin_expect(entry->advice == UVM_ADVICE_SEQUENTIAL && flt->center_index > 0, 0))
        release_behind(ufi, flt);
    return 0;
}

void uvm_fault_mark_hidden(const fault_lookup *ufi, const fault_ctx *flt, vm_page **pages)
{
    vm_anon *const *anons = ufi->entry->aref.ar_amap ? uvm_fault_anons(ufi, flt) : nullptr;
    for (int i = 0; i < flt->npages; i++)
        pages[i] = anons && anons[i] ? PGO_DONTCARE : nullptr;
}

static void enter_neighbour(const fault_lookup *ufi, const fault_ctx *flt, vaddr_t va,
                            vm_anon *anon)
{
    vm_page *pg = anon->an_page;

    KASSERT(pg->uobject == NULL);
    KASSERT(pg->uanon != NULL);
    KASSERT(uvm_pagegetdirty(pg) != UVM_PAGE_STATUS_CLEAN);
    if (!uvmpdpol_pageisqueued_p(pg) && pg->wire_count == 0) {
        uvm_pagelock(pg);
        uvm_pageenqueue(pg);
        uvm_pageunlock(pg);
    }
    cpu_count(CPU_COUNT_NEIGHBOR_ANON, 1);
    vm_prot_t prot = anon->an_ref > 1 ? flt->enter_prot & ~VM_PROT_WRITE : flt->enter_prot;
    pmap_enter(ufi->orig_map->pmap, va, uvm_vm_page_to_phys(pg), prot,
               PMAP_CANFAIL | (flt->map_wired ? unsigned(PMAP_WIRED) : 0u));
}

/* Map the pages of the upper layer that are in memory anyway. */
static void look_around(const fault_lookup *ufi, const fault_ctx *flt, vm_anon *const *anons)
{
    pmap *map = ufi->orig_map->pmap;
    const std::uint32_t mapped = pmap_mapped_pages(map, flt->startva, flt->npages);
    bool entered = false;

    for (int i = 0; i < flt->npages; i++) {
        vm_anon *anon = anons[i];
        if (!anon || (mapped >> i & 1) || i == flt->center_index)
            continue;
        KASSERT(anon->an_lock == ufi->entry->aref.ar_amap->am_lock);
        vm_page *pg = anon->an_page;
        if (pg && pg->loan_count == 0 && !(pg->flags & PG_BUSY)) {
            enter_neighbour(ufi, flt, flt->startva + vaddr_t(i) * PAGE_SIZE, anon);
            entered = true;
        }
    }
    if (entered)
        pmap_update(map);
}

bool uvm_fault_take_writer(fault_lookup *ufi, krw_t *lock_type, krwlock *lock, vm_amap *amap,
                           uvm_object *uobj)
{
    KASSERT(*lock_type == rw_lock_op(lock));
    *lock_type = RW_WRITER;
    if (rw_tryupgrade(lock)) {
        cpu_count(CPU_COUNT_UPGRADE_OK, 1);
        return true;
    }
    uvmfault_unlockall(ufi, amap, uobj);
    cpu_count(CPU_COUNT_UPGRADE_FAIL, 1);
    return false;
}

bool uvm_fault_is_wired(const fault_lookup *ufi, const fault_ctx *flt, const vm_page *pg)
{
    uvm_paddr_t pa;

    return !flt->wire_anew && pmap_extract(ufi->orig_map->pmap, ufi->orig_rvaddr, &pa) &&
           pa == uvm_vm_page_to_phys(pg);
}

int uvm_fault_wait(const char *wmesg)
{
    if (!uvm_reclaimable())
        return ENOMEM;
    uvm_wait(wmesg);
    return ERESTART;
}

/* Enter the anon's page at the address of the fault. Unlocks everything. */
static int uvm_fault_upper_enter(fault_lookup *ufi, const fault_ctx *flt, uvm_object *uobj,
                                 vm_anon *anon, vm_page *pg, vm_anon *oanon)
{
    pmap *map = ufi->orig_map->pmap;
    vm_amap *amap = ufi->entry->aref.ar_amap;

    KASSERT(rw_lock_op(amap->am_lock) == flt->upper_lock_type);
    KASSERT(anon->an_lock == amap->am_lock);
    KASSERT(oanon->an_lock == amap->am_lock);
    KASSERT(uobj == NULL || rw_lock_op(uobj->vmobjlock) == flt->lower_lock_type);
    KASSERT(uvm_pagegetdirty(pg) != UVM_PAGE_STATUS_CLEAN);

    const bool wire = uvm_fault_wires_page(ufi, flt, pg);
    unsigned flags = unsigned(flt->access_type) | PMAP_CANFAIL;
    if (flt->map_wired)
        flags |= PMAP_WIRED;
    if (pmap_enter(map, ufi->orig_rvaddr, uvm_vm_page_to_phys(pg), flt->enter_prot, flags) != 0) {
        /* It may be new, and then no queue has it yet. */
        uvm_pagelock(pg);
        uvm_pageenqueue(pg);
        uvm_pageunlock(pg);
        uvmfault_unlockall(ufi, amap, uobj);
        return uvm_fault_wait("flt_pmfail1");
    }

    if (wire) {
        uvm_pagelock(pg);
        uvm_pagewire(pg);
        uvm_pageunlock(pg);
        uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
        uvm_anon_dropswap(anon);
    } else if (!flt->page_wired && uvmpdpol_pageactivate_p(pg)) {
        uvm_pagelock(pg);
        uvm_pageactivate(pg);
        uvm_pageunlock(pg);
    }
    pmap_update(map);
    uvmfault_unlockall(ufi, amap, uobj);
    return 0;
}

/* Write to a page that others have too. */
static int copy_shared_anon(fault_lookup *ufi, fault_ctx *flt, uvm_object *uobj, vm_anon *oanon)
{
    vm_amap *amap = ufi->entry->aref.ar_amap;
    vm_page *old = oanon->an_page;
    vm_anon *anon;

    flt->promote = true;
    if (!uvm_fault_upgrade(ufi, &flt->upper_lock_type, amap->am_lock, amap, uobj))
        return ERESTART;
    cpu_count(CPU_COUNT_CASE_ANONCOW, 1);
    const bool was_wired = flt->page_wired && uvm_fault_is_wired(ufi, flt, old);
    if (int error = uvmfault_promote(ufi, oanon, PGO_DONTCARE, &anon, &flt->anon_spare))
        return error;
    KASSERT(anon->an_lock == oanon->an_lock);
    KASSERT((anon->an_page->flags & (PG_BUSY | PG_FAKE)) == 0);
    KASSERT(oanon->an_ref > 1);
    oanon->an_ref--;
    if (was_wired) {
        /* For this entry, which has let go of it. */
        uvm_pagelock(old);
        uvm_pageunwire(old);
        uvm_pageunlock(old);
    }
    return uvm_fault_upper_enter(ufi, flt, uobj, anon, anon->an_page, oanon);
}

/* 0: the page may be entered as it is, and its lender, if there was one, is unlocked. */
static int break_loan(fault_lookup *ufi, fault_ctx *flt, uvm_object *uobj, vm_anon *anon)
{
    vm_amap *amap = ufi->entry->aref.ar_amap;

    if (!uvm_fault_upgrade(ufi, &flt->upper_lock_type, amap->am_lock, amap, uobj))
        return ERESTART;
    if (uvm_loanbreak_anon(anon, uobj) == 0)
        return 0;
    uvmfault_unlockall(ufi, amap, uobj);
    uvm_wait("flt_noram2");
    return ERESTART;
}

static int fault_upper(fault_lookup *ufi, fault_ctx *flt, vm_anon *anon)
{
    vm_amap *amap = ufi->entry->aref.ar_amap;
    int error;

    KASSERT(anon->an_lock == amap->am_lock);
    while ((error = uvmfault_anonget(ufi, amap, anon)) == ENOLCK) {
        if (!uvm_fault_upgrade(ufi, &flt->upper_lock_type, amap->am_lock, amap, nullptr))
            return ERESTART;
    }
    if (error == EAGAIN) {
        kpause("fltagain1", false, hz / 2, nullptr);
        return ERESTART;
    }
    if (error)
        return error;

    uvm_object *uobj = anon->an_page->uobject; /* only if the page is borrowed */
    if (anon->an_page->loan_count != 0) {
        if (!flt->cow_now) {
            flt->enter_prot &= ~VM_PROT_WRITE;
        } else if (anon->an_ref == 1) {
            if (int failed = break_loan(ufi, flt, uobj, anon))
                return failed;
            uobj = nullptr;
        }
    }

    if (anon->an_ref > 1) {
        if (flt->cow_now)
            return copy_shared_anon(ufi, flt, uobj, anon);
        flt->enter_prot &= ~VM_PROT_WRITE;
    }
    cpu_count(CPU_COUNT_CASE_ANON, 1);
    return uvm_fault_upper_enter(ufi, flt, uobj, anon, anon->an_page, anon);
}

/* The object resolves its faults itself. */
static int fault_object(fault_lookup *ufi, const fault_ctx *flt, uvm_object *uobj)
{
    vm_page *pages[UVM_MAXRANGE];

    uvm_fault_mark_hidden(ufi, flt, pages);
    rw_enter(uobj->vmobjlock, RW_WRITER);
    int error = uobj->pgops->pgo_fault(ufi, flt->startva, pages, flt->npages, flt->center_index,
                                       flt->access_type, PGO_LOCKED | PGO_SYNCIO);
    if (error == ENOMEM)
        return uvm_fault_wait("pgo_fault");
    return error;
}

static int fault_once(fault_lookup *ufi, fault_ctx *flt, bool maxprot)
{
    if (int error = check(ufi, flt, maxprot))
        return error;
    const vm_map_entry *entry = ufi->entry;
    if (entry->aref.ar_amap) {
        vm_anon *const *anons = uvm_fault_anons(ufi, flt);
        look_around(ufi, flt, anons);
        if (vm_anon *anon = anons[flt->center_index])
            return fault_upper(ufi, flt, anon);
    }
    uvm_object *uobj = entry->object.uvm_obj;
    if (uobj && uobj->pgops->pgo_fault)
        return fault_object(ufi, flt, uobj);
    return uvm_fault_lower(ufi, flt);
}

/* Count it, and tell the entropy pool of one address in many. */
static void count_fault(vaddr_t va)
{
    static constexpr unsigned SAMPLE_EVERY = 503;

    kpreempt_guard guard;
    if (__builtin_expect(!start_init_exec, 0))
        return;
    cpu_count_bound(CPU_COUNT_FAULTS, 1);
    uvm_cpu *ucpu = curcpu()->ci_data.cpu_uvm;
    if (++ucpu->fault_samples == SAMPLE_EVERY) {
        ucpu->fault_samples = 0;
        rnd_add_uint32(&ucpu->rs, va);
    }
}

int uvm_fault_internal(vm_map *map, vaddr_t va, vm_prot_t access_type, int flags)
{
    const bool wire = flags & FAULT_FLAG_WIRE;
    fault_lookup ufi;
    fault_ctx flt;
    int error;

    count_fault(va);
    ufi.orig_map = map;
    ufi.orig_rvaddr = trunc_page(va);
    ufi.orig_size = PAGE_SIZE;
    flt.one_page = flt.map_wired = flt.page_wired = flt.wire_anew = wire;
    flt.anon_spare = nullptr;
    flt.lower_lock_type = flt.upper_lock_type = RW_WRITER;
    do {
        flt.access_type = access_type; /* changes for wired entries, which may change too */
        error = fault_once(&ufi, &flt, flags & FAULT_FLAG_USE_MAXPROT);
    } while (error == ERESTART);

    if (__builtin_expect(flt.anon_spare != nullptr, 0)) {
        flt.anon_spare->an_ref--;
        KASSERT(flt.anon_spare->an_ref == 0);
        KASSERT(flt.anon_spare->an_lock == NULL);
        uvm_anfree(flt.anon_spare);
    }
    return error;
}
