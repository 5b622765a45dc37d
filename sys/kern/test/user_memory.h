/* Memory of an address space that no processor uses: for tests of what its program would see. */
#pragma once

#include "kern/base/assert.h"
#include "kern/cpu/count.h"
#include "kern/cpu/cpu.h"
#include "uvm/fault/fault.h"
#include "uvm/map/map.h"
#include "uvm/pmap/impl.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

/*
 * The byte at an address, for one load or store. What the page tables refuse is a fault, as it
 * would be on the processor; null when the fault handler refuses it too.
 */
inline std::uint8_t *user_byte(vmspace *vm, vaddr_t va, vm_prot_t access)
{
    pmap *map = vm->vm_map_.pmap;

    for (int faults = 0; faults < 2; faults++) {
        const pt_entry_t *pte = pmap_pte_lookup(map, va);
        if (pte && (*pte & PTE_V) && !((access & VM_PROT_WRITE) && (*pte & PTE_RO))) {
            uvm_paddr_t pa = 0;
            pmap_extract(map, va, &pa);
            if (access & VM_PROT_WRITE)
                pmap_set_modified(pa & ~uvm_paddr_t{PAGE_MASK});
            vaddr_t page = pmap_md_pool_phystov(pa & ~uvm_paddr_t{PAGE_MASK});
            return reinterpret_cast<std::uint8_t *>(page | (va & PAGE_MASK));
        }
        if (uvm_fault_internal(&vm->vm_map_, va, access, 0) != 0)
            return nullptr;
    }
    panic("the fault at %#x was resolved, and yet the access is refused", unsigned(va));
}

inline bool user_store(vmspace *vm, vaddr_t va, std::uint8_t value)
{
    std::uint8_t *byte = user_byte(vm, va, VM_PROT_WRITE);
    if (byte)
        *byte = value;
    return byte;
}

/* -1: refused. */
inline int user_load(vmspace *vm, vaddr_t va)
{
    const std::uint8_t *byte = user_byte(vm, va, VM_PROT_READ);
    return byte ? *byte : -1;
}

/* Pages that anons hold, in all of the system. */
inline int count_anon_pages()
{
    cpu_count_sync(false);
    return int(cpu_counts[CPU_COUNT_ANONUNKNOWN] + cpu_counts[CPU_COUNT_ANONCLEAN] +
               cpu_counts[CPU_COUNT_ANONDIRTY]);
}
