/* What the two layers of the fault handler share. */
#pragma once

#include "uvm/uvm_amap.h"
#include "uvm/uvm_fault.h"

/* Pages around a fault that are looked at. */
inline constexpr int UVM_MAXRANGE = 16;

/* The page is not hidden by an anon, and the object has no fault routine of its own. */
int uvm_fault_lower(fault_lookup *, fault_ctx *, vm_page **pages);

/* Lock a layer for writing. False: everything is unlocked, and the fault has to start over. */
bool uvm_fault_upgrade(fault_lookup *, krw_t *lock_type, krwlock *, vm_amap *, uvm_object *);

/* After pmap_enter() failed, with nothing locked: ERESTART when there is memory again. */
int uvm_fault_wait(const char *wmesg);

/*
 * With the page locked by its owner and not entered yet: is it to be wired? A wired entry
 * counts once for each page that it maps, however often that one faults.
 */
bool uvm_fault_wires_page(const fault_lookup *, const fault_ctx *, const vm_page *);

/* Where a fault's page lies in its entry. */
inline vsize_t uvm_fault_offset(const fault_lookup *ufi)
{
    return ufi->orig_rvaddr - ufi->entry->start;
}
