/* What the files of the fault handler share. */
#pragma once

#include "uvm/amap/amap.h"
#include "uvm/fault/fault.h"
#include "uvm/pmap/pmap.h"

/* Pages around a fault that are looked at. */
inline constexpr int UVM_MAXRANGE = 16;

/* The layers. With the map and the amap locked; 0, ERESTART, or why the fault fails. */
int uvm_fault_upper(fault_lookup *, fault_ctx *, vm_anon *);
int uvm_fault_lower(fault_lookup *, fault_ctx *); /* no anon hides the page */

/* Map the pages of the upper layer that are in memory anyway; the anons are those around. */
void uvm_fault_map_neighbours(const fault_lookup *, const fault_ctx *, vm_anon *const *anons);

/*
 * Enter the page at the address of the fault, and keep it in memory if it is to be wired. The
 * page is the anon's, if there is one. ERESTART, ENOMEM; the message tells what waits.
 */
int uvm_fault_enter(fault_lookup *, const fault_ctx *, vm_anon *, vm_page *, const char *wmesg);

/* Map a page that is in memory anyway. Whether it works does not matter. */
void uvm_fault_enter_neighbour(const fault_lookup *, vaddr_t, vm_page *, vm_prot_t);

bool uvm_fault_has_wired_mapping(const fault_lookup *, const vm_page *);

/*
 * Is the page wired because it is mapped at this address already? Each mapping that the page tables
 * mark as wired counts once for its page. An entry is counted as wired before its pages are.
 */
inline bool uvm_fault_is_wired(const fault_lookup *ufi, const vm_page *pg)
{
    return pg->wire_count != 0 && uvm_fault_has_wired_mapping(ufi, pg);
}

/* Unlock everything and wait. ERESTART; or ENOMEM when no memory can be had. */
int uvm_fault_wait(fault_lookup *, const char *wmesg);
/* The same for whatever answered EAGAIN: half a second, then ERESTART. */
int uvm_fault_pause(fault_lookup *, const char *wmesg);

/*
 * Have the locked object of the entry bring the faulting page, which comes busy, with nothing
 * locked. The map may let go of the object meanwhile, so the record gets a reference.
 */
int uvm_fault_get_page(fault_lookup *, vm_prot_t access, int advice, vm_page **);

/* For a pager: the pages that anons hide are of no use. */
void uvm_fault_mark_hidden(const fault_lookup *, const fault_ctx *, vm_page **pages);

/* For uvm_fault_upgrade(). */
bool uvm_fault_take_writer(krw_t *lock_type, krwlock *);

/* Lock a layer for writing. False: the fault has to start over. */
inline bool uvm_fault_upgrade(krw_t *lock_type, krwlock *lock)
{
    return (*lock_type == RW_WRITER) || uvm_fault_take_writer(lock_type, lock);
}

/* Take a lock out of the record, for whoever releases it. */
inline krwlock *fault_release(krwlock **held)
{
    krwlock *lock = *held;
    *held = nullptr;
    return lock;
}

/* Where a fault's page lies in its entry. */
inline vsize_t uvm_fault_offset(const fault_lookup *ufi)
{
    return ufi->orig_rvaddr - ufi->entry->start;
}

/* The pages around the fault that are not mapped yet, a bit each; the faulting one is left out. */
inline std::uint32_t uvm_fault_unmapped(const fault_lookup *ufi, const fault_ctx *flt)
{
    if (flt->npages == 1)
        return 0;
    const std::uint32_t mapped =
        pmap_mapped_pages(ufi->orig_map->pmap, flt->startva, flt->npages) | 1u << flt->center_index;
    return ~mapped & ((1u << flt->npages) - 1);
}

/* The anons of the pages around the fault, while the amap is locked. */
inline vm_anon *const *uvm_fault_anons(const fault_lookup *ufi, const fault_ctx *flt)
{
    const vm_map_entry *entry = ufi->entry;
    return amap_lookups(&entry->aref, flt->startva - entry->start, flt->npages);
}
