/*
 * The first store to a clean page. Nothing in the hardware keeps a modified bit: the page is
 * mapped without the right to store, and the exception that follows is answered here, without
 * the rest of virtual memory.
 */
#include "arch/mips/trap/trap.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "uvm/map/map.h"
#include "uvm/pmap/impl.h"

bool emulate_dirty_bit(vaddr_t va, bool kernel_mode)
{
    pmap *map = kernel_mode && va >= VM_MAXUSER_ADDRESS ? pmap_kernel()
                                                        : curproc()->p_vmspace->vm_map_.pmap;
    kpreempt_guard guard;
    pt_entry_t *ptep = pmap_pte_lookup(map, va);

    if (!ptep)
        panic("%ctlbmod: %#x: no pte", kernel_mode ? 'k' : 'u', unsigned(va));
    /* The mapping may have gone since: then this is a fault like any other. */
    if (!(*ptep & PTE_V) || (*ptep & PTE_RO))
        return false;
    *ptep |= PTE_D;
    pmap_tlb_update_addr(map, trunc_page(va), *ptep, 0);
    pmap_set_modified(pte_to_paddr(*ptep));
    return true;
}
