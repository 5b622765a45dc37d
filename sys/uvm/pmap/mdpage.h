/*
 * What the physical-map layer keeps for each page: attributes, and who maps it.
 *
 * The first mapping is embedded. Kernel mappings gather at the front of the list. The
 * address of the last mapping stays after it is gone: it remembers the cache colour.
 */
#pragma once

#include "abi/types.h"
#include "kern/base/annotations.h"

struct kmutex;
struct pmap;

extern "C" kmutex pmap_pvlist_mutex; /* of the mapping lists of all pages; before the TLB's lock */

struct pv_entry {
    pv_entry *pv_next;
    pmap *pv_pmap; /* null in the embedded entry: no mapping */
    vaddr_t pv_va; /* page aligned; bit 0 marks a pmap_kenter_pa() mapping */
};

inline constexpr vaddr_t PV_KENTER = 0x1;

enum : unsigned {
    VM_PAGEMD_VMPAGE = 0x1,
    VM_PAGEMD_REFERENCED = 0x2, /* by a fault */
    VM_PAGEMD_MODIFIED = 0x4,
    VM_PAGEMD_POOLPAGE = 0x8,  /* used through the direct map */
    VM_PAGEMD_EXECPAGE = 0x10, /* the instruction cache has seen its contents */
    VM_PAGEMD_UNCACHED = 0x20, /* mapped at addresses that would alias */
    VM_PAGEMD_DIRECT = 0x40,   /* its contents are in the direct map, whatever its mappings are */
    VM_PAGEMD_STORES = 0x80,   /* some mapping may take them without a fault */
};

/* Beside a page's first one: as many as can be looked at while nobody else runs. */
inline constexpr unsigned PMAP_MOST_MAPPINGS = 512;

struct vm_page_md {
    std::uint16_t mdpg_more; /* mappings beside the first one */
    std::uint16_t mdpg_attrs;
    pv_entry mdpg_first;
};

/* Until it is mapped, a page has the colour that it has in the direct map. */
inline void VM_MDPAGE_INIT(vm_page_md *md, uvm_paddr_t pa)
{
    md->mdpg_attrs = VM_PAGEMD_VMPAGE;
    md->mdpg_first = {.pv_va = vaddr_t(pa)};
}
