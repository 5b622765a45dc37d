/*
 * Translates between kernel and physical addresses and tells which of them memory accesses may
 * use. Addresses in the unmapped windows are answered by arithmetic, the others from the kernel's
 * page table. The answers about colour rest on the address that a page's record keeps from its
 * mapping.
 */
#include "machine/physical.h"
#include "abi/errno.h"
#include "arch/mips/mmu/pmap_md.h"
#include "kern/base/assert.h"
#include "kern/base/system.h"
#include "uvm/page/page.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

/* A device would write to whatever address came out: without one there is no way to go on. */
uvm_paddr_t kvtophys(vaddr_t va)
{
    if (va >= MIPS_KSEG0_START && va < MIPS_KSEG2_START)
        return va & MIPS_PHYS_MASK;
    if (va < VM_MIN_KERNEL_ADDRESS || va >= VM_MAX_KERNEL_ADDRESS)
        panic("Virtual address %#x: cannot map to physical", unsigned(va));
    const pt_entry_t *pte = pmap_pte_lookup(pmap_kernel(), va);
    if (!pte || !(*pte & PTE_V))
        panic("kvtophys: pte not valid for %#x", unsigned(va));
    return pte_to_paddr(*pte) | (va & PAGE_MASK);
}

int mm_md_physacc(uvm_paddr_t pa, vm_prot_t)
{
    return pa < ptoa(physmem) ? 0 : EFAULT;
}

int mm_md_kernacc(vaddr_t va, vm_prot_t, bool *handled)
{
    *handled = va < MIPS_KSEG2_START;
    // Zero here means undecided, not allowed: the result counts only when *handled is true.
    if (!*handled)
        return 0;
    return va >= MIPS_KSEG0_START && va - MIPS_KSEG0_START < ptoa(physmem) ? 0 : EFAULT;
}

bool mm_md_page_color(uvm_paddr_t pa, unsigned *color)
{
    const vm_page *pg = pmap_md_cache_aliases() ? uvm_phys_to_vm_page(trunc_page(pa)) : nullptr;
    *color = 0;
    if (!pg)
        return true;
    const vaddr_t mapped = pg->mdpage.mdpg_first.pv_va;
    *color = unsigned(atop(mapped)) & uvmexp.colormask;
    // False when the physical address and the mapping select different cache lines; *color is then
    // the mapping's colour.
    return ((mapped ^ vaddr_t(pa)) & mips_cache_info.mci_cache_alias_mask & ~PAGE_MASK) == 0;
}

bool mm_md_direct_mapped_phys(uvm_paddr_t pa, vaddr_t *va)
{
    if (pa >= DIRECT_MAP_SIZE)
        return false;
    *va = MIPS_KSEG0_START + vaddr_t(pa);
    return true;
}
