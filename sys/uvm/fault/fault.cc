/* The fault handler: what the map says, the pages around the fault, and the layer they are in. */
#include "uvm/fault/fault.h"
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/cpu/count.h"
#include "kern/sched/preempt.h"
#include "uvm/fault/impl.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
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

/* The entry is to get an amap of its own before it is written. */
static int copy_amap(fault_lookup *ufi)
{
    uvmfault_unlockall(ufi);
    while (uvmfault_lookup(ufi, RW_WRITER)) {
        vm_map_entry *entry = ufi->entry;
        KASSERT(vm_map_locked_p(ufi->map));
        if (entry->entry_type & UVM_ET_NEEDSCOPY)
            amap_copy(ufi->map, entry, AMAPCOPY_NOSLEEP, ufi->orig_rvaddr, ufi->orig_rvaddr + 1);
        const bool out_of_memory = entry->entry_type & UVM_ET_NEEDSCOPY;
        uvmfault_unlockall(ufi);
        if (!out_of_memory)
            break;
        uvm_wait("fltamapcopy");
    }
    cpu_count(CPU_COUNT_AMAPCOPY, 1);
    return ERESTART;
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

/*
 * A busy one is left to whoever works on it: he may be waiting for our locks. One on loan may have
 * an owner that is not locked.
 */
static void put_aside(vm_page *pg)
{
    if (pg && !(pg->flags & PG_BUSY) && pg->loan_count == 0)
        with_page_locked(pg, uvm_pagedeactivate);
}

/* Who reads in sequence does not come back to what lies behind. */
static void release_behind(const fault_lookup *ufi, fault_ctx *flt)
{
    const vm_map_entry *entry = ufi->entry;
    const int nback = flt->center_index;

    if (entry->aref.ar_amap) {
        vm_anon *const *anons = uvm_fault_anons(ufi, flt);
        for (int i = 0; i < nback; i++)
            if (anons[i])
                put_aside(anons[i]->an_page);
    }
    if (uvm_object *uobj = entry->object.uvm_obj) {
        const voff_t offset = entry->offset + voff_t(flt->startva - entry->start);
        rw_write_guard guard(*uobj->vmobjlock);
        for (int i = 0; i < nback; i++)
            put_aside(uvm_pagelookup(uobj, offset + voff_t(ptoa(i))));
    }
    flt->startva += ptoa(nback);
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

/* Look the address up and decide what the fault needs. 0: the map and the amap are locked. */
static int check_entry(fault_lookup *ufi, fault_ctx *flt, bool maxprot)
{
    if (!uvmfault_lookup(ufi, RW_READER))
        return EFAULT;
    if (!(ufi->map->flags & VM_MAP_PAGEABLE))
        not_pageable(ufi);

    vm_map_entry *entry = ufi->entry;
    const vm_prot_t check_prot = maxprot ? entry->max_protection : entry->protection;
    if (flt->access_type & ~check_prot)
        return EFAULT;

    /* No page can be written or executed, but not read. */
    flt->enter_prot = entry->protection ? entry->protection | VM_PROT_READ : VM_PROT_NONE;
    flt->promote = false;
    if (VM_MAPENT_ISWIRED(entry))
        flt->map_wired = flt->page_wired = flt->one_page = flt->own_page = true;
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
            return copy_amap(ufi);
        }
        flt->enter_prot &= ~VM_PROT_WRITE;
    }

    vm_amap *amap = entry->aref.ar_amap;
    if (!amap && !uobj)
        return EFAULT;
    if (amap && uobj && (flt->access_type & VM_PROT_WRITE))
        flt->one_page = true;
    set_window(ufi, flt);
    if (amap)
        uvmfault_lock_amap(ufi, amap->am_lock, flt->upper_lock_type);
    if (entry->advice == UVM_ADVICE_SEQUENTIAL && flt->center_index > 0)
        release_behind(ufi, flt);
    return 0;
}

void uvm_fault_mark_hidden(const fault_lookup *ufi, const fault_ctx *flt, vm_page **pages)
{
    vm_anon *const *anons = ufi->entry->aref.ar_amap ? uvm_fault_anons(ufi, flt) : nullptr;
    for (int i = 0; i < flt->npages; i++)
        pages[i] = anons && anons[i] ? PGO_DONTCARE : nullptr;
}

/* The object resolves its faults itself. */
static int fault_object(fault_lookup *ufi, const fault_ctx *flt, uvm_object *uobj)
{
    vm_page *pages[UVM_MAXRANGE];

    uvm_fault_mark_hidden(ufi, flt, pages);
    uvmfault_lock_object(ufi, uobj->vmobjlock, RW_WRITER);
    int error = uobj->pgops->pgo_fault(ufi, flt->startva, pages, flt->npages, flt->center_index,
                                       flt->access_type, PGO_LOCKED | PGO_SYNCIO);
    return error == ENOMEM ? uvm_fault_wait(ufi, "pgo_fault") : error;
}

/* One try, from a look at the map to the page's mapping. ERESTART: something has changed. */
static int resolve_fault(vm_map *map, vaddr_t va, fault_ctx *flt, bool maxprot)
{
    fault_lookup ufi(map, va, PAGE_SIZE);

    if (int error = check_entry(&ufi, flt, maxprot))
        return error;
    const vm_map_entry *entry = ufi.entry;
    if (entry->aref.ar_amap) {
        vm_anon *const *anons = uvm_fault_anons(&ufi, flt);
        uvm_fault_map_neighbours(&ufi, flt, anons);
        if (vm_anon *anon = anons[flt->center_index])
            return uvm_fault_upper(&ufi, flt, anon);
    }
    uvm_object *uobj = entry->object.uvm_obj;
    if (uobj && uobj->pgops->pgo_fault)
        return fault_object(&ufi, flt, uobj);
    return uvm_fault_lower(&ufi, flt);
}

/* Count it, and tell the entropy pool of one address in many. */
static void count_fault(vaddr_t va)
{
    static constexpr unsigned SAMPLE_EVERY = 503;

    kpreempt_guard guard;
    if (!start_init_exec)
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
    fault_ctx flt;
    int error;

    count_fault(va);
    flt.one_page = wire;
    flt.anon_spare = nullptr;
    flt.lower_lock_type = flt.upper_lock_type = RW_WRITER;
    do {
        if (map != kernel_map) /* there it may be a window to a file that others wait for */
            uvm_let_others_first("fault");
        /* A wired entry changes these, and may be another one the next time. */
        flt.access_type = access_type;
        flt.map_wired = flt.page_wired = wire;
        flt.own_page = flags & (FAULT_FLAG_WIRE | FAULT_FLAG_OWN_PAGE);
        error = resolve_fault(map, trunc_page(va), &flt, flags & FAULT_FLAG_USE_MAXPROT);
    } while (error == ERESTART);

    if (flt.anon_spare != nullptr) {
        KASSERT(flt.anon_spare->an_lock == NULL);
        uvm_anon_unref(flt.anon_spare);
    }
    return error;
}
