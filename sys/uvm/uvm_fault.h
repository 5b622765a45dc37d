/* Resolving page faults. */
#pragma once

#include "uvm/uvm_param.h"

struct vm_map;

extern "C" {
/* Make an access to a page of the map possible. 0, or what is wrong with it. May sleep. */
int uvm_fault_internal(vm_map *, vaddr_t page, vm_prot_t access, int flags);

/* Fault a range in and keep it in memory, until it is unwired as often. */
int uvm_fault_wire(vm_map *, vaddr_t start, vaddr_t end, vm_prot_t access, bool maxprot);
}
