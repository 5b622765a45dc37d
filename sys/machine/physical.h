/*
 * Kernel addresses and the physical memory behind them, for those who go around the maps: DMA,
 * and the device through which programs read memory.
 */
#pragma once

#include "kern/base/vm_param.h"

extern "C" {
uvm_paddr_t kvtophys(vaddr_t); /* the address must be mapped */

/* May main memory be accessed there? 0 or EFAULT. */
int mm_md_physacc(uvm_paddr_t, vm_prot_t);

/*
 * The same for a kernel address. Where `*handled` comes back false, the address is one of the
 * kernel's maps, which have the last word.
 */
int mm_md_kernacc(vaddr_t, vm_prot_t, bool *handled);

/* True: the page can be used where mm_md_direct_mapped_phys() says; else only at this colour. */
bool mm_md_page_color(uvm_paddr_t, unsigned *color);
bool mm_md_direct_mapped_phys(uvm_paddr_t, vaddr_t *);
}
