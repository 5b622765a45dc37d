/* Memory that the kernel maps into a process on its behalf. */
#pragma once

#include "kern/base/vm_param.h"

struct proc;

extern "C" {
/* Where a mapping goes when the program does not say: of its emulation. */
vaddr_t uvm_default_mapaddr(proc *, vaddr_t data_start, vsize_t, int topdown);

/* Private memory of zeroes, at an address of the system's choosing if it is 0. */
int uvm_mmap_anon(proc *, vaddr_t *address, vsize_t);
}
