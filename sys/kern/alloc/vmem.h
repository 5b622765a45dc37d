/*
 * Resource arenas hand out ranges of numbers: addresses, offsets, identifiers. An arena
 * that runs dry asks its import function for more.
 */
#pragma once

#include "abi/types.h"

struct vmem;

using vmem_addr_t = vaddr_t;
using vmem_size_t = vsize_t;
using vm_flag_t = unsigned;

enum : vm_flag_t {
    VM_SLEEP = 0x1,
    VM_NOSLEEP = 0x2,
    VM_INSTANTFIT = 0x1000,
    VM_BESTFIT = 0x2000,
};

using vmem_ximport_t = int (*)(void *argument, vmem_size_t wanted, vmem_size_t *got, vm_flag_t,
                               vmem_addr_t *);
using vmem_release_t = void (*)(void *argument, vmem_addr_t, vmem_size_t);

extern "C" {
vmem *vmem_xcreate(const char *name, vmem_addr_t base, vmem_size_t size, vmem_size_t quantum,
                   vmem_ximport_t, vmem_release_t, vmem *source, vmem_size_t qcache_max, vm_flag_t,
                   int ipl);
int vmem_alloc(vmem *, vmem_size_t, vm_flag_t, vmem_addr_t *);
void vmem_free(vmem *, vmem_addr_t, vmem_size_t);
}
