/* What the two layers of the fault handler share. */
#pragma once

#include "uvm/amap/amap.h"
#include "uvm/fault/fault.h"

/* Pages around a fault that are looked at. */
inline constexpr int UVM_MAXRANGE = 16;

/* The page is not hidden by an anon, and the object has no fault routine of its own. */
int uvm_fault_lower(fault_lookup *, fault_ctx *);

/* For uvm_fault_upgrade(). */
bool uvm_fault_take_writer(fault_lookup *, krw_t *lock_type, krwlock *, vm_amap *, uvm_object *);

/* Lock a layer for writing. False: everything is unlocked, and the fault has to start over. */
inline bool uvm_fault_upgrade(fault_lookup *ufi, krw_t *lock_type, krwlock *lock, vm_amap *amap,
                              uvm_object *uobj)
{
    return __builtin_expect(*lock_type == RW_WRITER, 1) ||
           uvm_fault_take_writer(ufi, lock_type, lock, amap, uobj);
}

/* After pmap_enter() failed, with nothing locked: ERESTART when there is memory again. */
int uvm_fault_wait(const char *wmesg);

/* Is the page wired because it is mapped at this address already? */
bool uvm_fault_is_wired(const fault_lookup *, const fault_ctx *, const vm_page *);

/*
 * Before the page is entered: is it to be wired? A wired entry counts once for each page that it
 * maps, however often that one faults.
 */
inline bool uvm_fault_wires_page(const fault_lookup *ufi, const fault_ctx *flt, const vm_page *pg)
{
    return __builtin_expect(flt->page_wired, 0) && !uvm_fault_is_wired(ufi, flt, pg);
}

/* For a pager: the pages that anons hide are of no use. */
void uvm_fault_mark_hidden(const fault_lookup *, const fault_ctx *, vm_page **pages);

/* Where a fault's page lies in its entry. */
inline vsize_t uvm_fault_offset(const fault_lookup *ufi)
{
    return ufi->orig_rvaddr - ufi->entry->start;
}

/* The anons of the pages around the fault, while the amap is locked. */
inline vm_anon *const *uvm_fault_anons(const fault_lookup *ufi, const fault_ctx *flt)
{
    const vm_map_entry *entry = ufi->entry;
    return amap_lookups(&entry->aref, flt->startva - entry->start, flt->npages);
}
