/* Resolving page faults. */
#pragma once

#include "uvm/uvm_param.h"

struct vm_map;

extern "C" {
/* Make an access to a page of the map possible. 0, or what is wrong with it. May sleep. */
int uvm_fault_internal(vm_map *, vaddr_t page, vm_prot_t access, int flags);
}
