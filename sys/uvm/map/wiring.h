/* How much may be kept in memory. */
#pragma once

#include "uvm/map/map.h"

/* Whether so many bytes more may be: for the system, and for a process with this limit. */
bool uvm_may_wire(const vm_map *, std::uint64_t size, std::uint64_t limit);
