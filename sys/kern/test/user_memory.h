/* Memory of an address space that no processor uses: for tests of what its program would see. */
#pragma once

#include "kern/base/assert.h"
#include "kern/cpu/count.h"
#include "kern/cpu/cpu.h"
#include "kern/sched/preempt.h"
#include "uvm/fault/fault.h"
#include "uvm/map/map.h"
#include "uvm/pmap/impl.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

/*
 * One load or store of the byte at an address. What the page tables refuse is a fault, as it would
 * be on the processor; false when the fault handler refuses it too.
 */
template <class Deed>
bool user_access(vmspace *vm, vaddr_t va, vm_prot_t access, Deed deed)
{
    pmap *map = vm->vm_map_.pmap;

    for (int faults = 0; faults < 1000; faults++) {
        {
            kpreempt_guard guard; /* nobody takes the page away meanwhile */
            const pt_entry_t *pte = pmap_pte_lookup(map, va);
            if (pte && (*pte & PTE_V) && !((access & VM_PROT_WRITE) && (*pte & PTE_RO))) {
                uvm_paddr_t pa = 0;
                pmap_extract(map, va, &pa);
                if (access & VM_PROT_WRITE)
                    pmap_set_modified(pa & ~uvm_paddr_t{PAGE_MASK});
                vaddr_t page = pmap_md_pool_phystov(pa & ~uvm_paddr_t{PAGE_MASK});
                deed(*reinterpret_cast<std::uint8_t *>(page | (va & PAGE_MASK)));
                return true;
            }
        }
        if (uvm_fault_internal(&vm->vm_map_, va, access, 0) != 0)
            return false;
    }
    panic("faults at %#x are resolved, and yet the access is refused", unsigned(va));
}

inline bool user_store(vmspace *vm, vaddr_t va, std::uint8_t value)
{
    return user_access(vm, va, VM_PROT_WRITE, [=](std::uint8_t &byte) { byte = value; });
}

/* -1: refused. */
inline int user_load(vmspace *vm, vaddr_t va)
{
    int value = -1;
    user_access(vm, va, VM_PROT_READ, [&](const std::uint8_t &byte) { value = byte; });
    return value;
}

/* Pages that anons hold, in all of the system. */
inline int count_anon_pages()
{
    cpu_count_sync(false);
    return int(cpu_counts[CPU_COUNT_ANONUNKNOWN] + cpu_counts[CPU_COUNT_ANONCLEAN] +
               cpu_counts[CPU_COUNT_ANONDIRTY]);
}
