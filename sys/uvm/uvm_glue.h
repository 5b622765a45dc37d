/* What the core asks of virtual memory for its processes and threads. */
#pragma once

#include "abi/types.h"

struct cpu_info;
struct lwp;

extern "C" {
/* Kernel stacks, one page each, for kernel threads. May sleep. */
void *uvm_uarea_system_alloc(cpu_info *);
void uvm_uarea_system_free(void *);

void uvm_lwp_exit(lwp *); /* gives its stack back */

void uvm_idle(); /* work for a CPU that has nothing else to do */
}
