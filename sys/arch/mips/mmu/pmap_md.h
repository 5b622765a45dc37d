/*
 * The processor's side of the physical maps.
 *
 * The first 512 MiB of memory are always mapped, cached, in a window of their own: page
 * tables, pools and most temporary mappings live there and cost no TLB entry. A page beyond
 * them, or one whose lines a cache could hold twice, is reached through a window of the CPU.
 *
 * Where the data cache can alias, a page that is mapped at addresses of different colours is
 * uncached in all of its mappings for as long as that lasts.
 */
#pragma once

#include "arch/mips/cpu/cp0.h"
#include "arch/mips/mmu/cache.h"
#include "arch/mips/mmu/pte.h"
#include "arch/mips/mmu/tlb.h"
#include "machine/direct_map.h"
#include "uvm/page/physseg.h"
#include "uvm/pmap/mdpage.h"

struct cpu_info;
struct proc;
struct vm_page;

extern "C" {
extern vaddr_t pmap_page_colormask;        /* address bits that choose a page's colour */
extern vaddr_t pmap_page_cache_alias_mask; /* and those that choose its lines */

void pmap_md_init();
void pmap_md_alloc_ephemeral_address_space(cpu_info *);
bool pmap_md_ok_to_steal_p(uvm_physseg_t, std::size_t pages);

/* Pages in the direct map, for pools and page tables. Null: none is free. */
vm_page *pmap_md_alloc_poolpage(unsigned flags);
vaddr_t pmap_md_map_poolpage(uvm_paddr_t, vsize_t);
uvm_paddr_t pmap_md_unmap_poolpage(vaddr_t, vsize_t);
vaddr_t pmap_md_pool_phystov(uvm_paddr_t);
uvm_paddr_t pmap_md_direct_mapped_vaddr_to_paddr(vaddr_t);

/* A page for a moment, at its colour. The caller keeps the entry that this replaces. */
vaddr_t pmap_md_map_ephemeral_page(vm_page_md *, vm_prot_t, pt_entry_t *replaced);
void pmap_md_unmap_ephemeral_page(vm_page_md *, vaddr_t, pt_entry_t replaced);

void pmap_md_page_syncicache(vm_page_md *);
void pmap_procwr(proc *, vaddr_t, vsize_t); /* the kernel wrote code into a process */

/* Care for aliases, only where the data cache has them. With the lists' lock held ... */
void pmap_md_vca_add(vm_page_md *, vaddr_t, pt_entry_t *) REQUIRES(pmap_pvlist_mutex);
void pmap_md_vca_clean(vm_page_md *);
/* ... and without. */
void pmap_md_vca_remove(vm_page_md *);

/* For debugging: every TLB entry, until the function returns false. */
void tlb_walk(void *context, bool (*)(void *context, vaddr_t, std::uint32_t asid, pt_entry_t));
bool pmap_md_tlb_check_entry(void *pmap, vaddr_t, std::uint32_t asid, pt_entry_t);
}

constexpr bool pmap_md_direct_mapped_vaddr_p(vaddr_t va)
{
    return va >> 29 == MIPS_KSEG0_START >> 29;
}
constexpr bool pmap_md_io_vaddr_p(vaddr_t va)
{
    return va >> 29 == MIPS_KSEG1_START >> 29;
}
inline bool pmap_md_cache_aliases()
{
    return mips_cache_info.mci_cache_virtual_alias;
}

/* Can a page be read and written in the direct map, whatever its mappings are? */
inline bool pmap_md_is_direct(uvm_paddr_t pa)
{
    return pa < DIRECT_MAP_SIZE && !pmap_md_cache_aliases();
}
inline vaddr_t pmap_md_direct_address(uvm_paddr_t pa)
{
    return MIPS_KSEG0_START + vaddr_t(pa);
}
