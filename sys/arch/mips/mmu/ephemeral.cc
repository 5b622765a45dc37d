/* Reaching a page for a moment: to fill it, to copy it, to bring the caches in order. */
#include "arch/mips/cpu/primitives.h"
#include "kern/base/assert.h"
#include "kern/cpu/info.h"
#include "uvm/map/km.h"
#include "uvm/pmap/impl.h"

// The larger of the two ways, so that the window has room for a page at whatever colour either
// primary cache gives it.
static vsize_t window_size()
{
    const struct mips_cache_info &info = mips_cache_info;
    return info.mci_pdcache_way_size > info.mci_picache_way_size ? info.mci_pdcache_way_size
                                                                 : info.mci_picache_way_size;
}

static vaddr_t alloc_window()
{
    vsize_t size = window_size();
    // Addresses only, with no memory behind them, and aligned to the window's size: the colour
    // bits of the base are then zero, and map_in_window() can add the page's own.
    vaddr_t va = uvm_km_alloc(kernel_map, size, size, UVM_KMF_VAONLY);

    KASSERT_TEXT(va && !pmap_md_direct_mapped_vaddr_p(va), "ci->ci_pmap_dstbase");
    KASSERTMSG((va & pmap_page_cache_alias_mask) == 0, "%#x", unsigned(va));
    return va;
}

void pmap_md_alloc_ephemeral_address_space(cpu_info *ci)
{
    const struct mips_cache_info &info = mips_cache_info;

    // With memory wholly inside the direct map and no aliases in either cache, pages are reached
    // there and no window is allocated.
    if (pmap_limits.avail_end <= DIRECT_MAP_SIZE && !info.mci_cache_virtual_alias &&
        !info.mci_icache_virtual_alias)
        return;
    // Two windows, since pmap_copy_page() holds a source and a target at once, and both may have
    // the same colour.
    ci->ci_pmap_dstbase = alloc_window();
    ci->ci_pmap_srcbase = alloc_window();
}

void pmap_md_init()
{
    pmap_md_alloc_ephemeral_address_space(curcpu());
}

static uvm_paddr_t paddr_of(const vm_page_md *md)
{
    return uvm_vm_page_to_phys(record_of<vm_page, &vm_page::mdpage>(md));
}

/* The window is the CPU's, so the thread stays on it until the page is unmapped. */
[[gnu::noinline]] static vaddr_t map_in_window(const vm_page_md *md, uvm_paddr_t pa, vm_prot_t prot,
                                               pt_entry_t *replaced)
{
    // This comes before curcpu(): a thread moved in between would use the window of a CPU that it
    // no longer runs on.
    kpreempt_disable();
    const cpu_info *ci = curcpu();
    vaddr_t base = prot & VM_PROT_WRITE ? ci->ci_pmap_dstbase : ci->ci_pmap_srcbase;
    // Where the data cache aliases, the page has to appear at the colour of its latest mapping, or
    // its cached lines would be missed. With an alias mask of 0x6000, a page last mapped at
    // 0x00404000 is shown at base + 0x4000.
    vaddr_t color = pmap_md_cache_aliases() ? md->mdpg_first.pv_va : vaddr_t(pa);
    vaddr_t va = base + (trunc_page(color) & pmap_page_cache_alias_mask);
    // A writable mapping has PTE_D from the start, so the first store does not trap into
    // emulate_dirty_bit().
    pt_entry_t pte = pte_frame(pa) | (prot & VM_PROT_WRITE ? PTE_D : PTE_RO) | pte_cached() |
                     PTE_WIRED | PTE_G | PTE_V;

    KASSERT_TEXT(base != 0, "ci->ci_pmap_dstbase != 0");
    pt_entry_t *ptep = pmap_pte_lookup(pmap_kernel(), va);
    *replaced = *ptep;
    *ptep = pte;
    pmap_tlb_update_addr(pmap_kernel(), va, pte, PMAP_TLB_INSERT);
    return va;
}

// The page table is put right before the TLB: in the other order, a miss in between could load the
// old entry again. If the replaced entry was valid, an outer use of the same window address gets
// its page back.
[[gnu::noinline]] static void unmap_from_window(vaddr_t va, pt_entry_t replaced)
{
    *pmap_pte_lookup(pmap_kernel(), va) = replaced;
    if (replaced & PTE_V)
        pmap_tlb_update_addr(pmap_kernel(), va, replaced, 0);
    else
        pmap_tlb_invalidate_addr(pmap_kernel(), va);
    kpreempt_enable();
}

// Primary before secondary: lines pushed out of the first may land in the second, and have to
// reach memory from there.
static void write_back(vaddr_t va)
{
    mips_cache_ops.pdcache_wbinv_range(va, PAGE_SIZE);
    if (mips_cache_ops.sdcache_wbinv_range)
        mips_cache_ops.sdcache_wbinv_range(va, PAGE_SIZE);
}

vaddr_t pmap_md_map_ephemeral_page(vm_page_md *md, vm_prot_t prot, pt_entry_t *replaced)
{
    uvm_paddr_t pa = paddr_of(md);
    vaddr_t va = MIPS_KSEG0_START + vaddr_t(pa);

    KASSERT_TEXT(md->mdpg_attrs & VM_PAGEMD_VMPAGE, "VM_PAGEMD_VMPAGE_P(mdpg)");
    // With an alias mask of 0x6000, a page at physical 0x2000 that was last mapped at 0x00404000
    // differs from 0x80002000 in those bits and goes through the window. Last mapped at
    // 0x00402000, it would use the direct map.
    if (pa >= DIRECT_MAP_SIZE ||
        (pmap_md_cache_aliases() &&
         ((va ^ md->mdpg_first.pv_va) & mips_cache_info.mci_cache_alias_mask)))
        return map_in_window(md, pa, prot, replaced);
    return va;
}

/* The other mappings of an uncached page must find in memory what was written here. */
void pmap_md_unmap_ephemeral_page(vm_page_md *md, vaddr_t va, pt_entry_t replaced)
{
    if (md->mdpg_attrs & VM_PAGEMD_UNCACHED)
        write_back(va);
    // Only a window address has an entry to restore; for a direct one `replaced` was not filled
    // in. The write back comes first because it needs the address still mapped.
    if (!pmap_md_direct_mapped_vaddr_p(va))
        unmap_from_window(va, replaced);
}

void pmap_zero_page(uvm_paddr_t pa)
{
    vm_page_md *md = &uvm_phys_to_vm_page(pa)->mdpage;
    pt_entry_t replaced;

    pmap_count(pmap_event::zeroed_pages);
    pmap_page_protect(uvm_phys_to_vm_page(pa), VM_PROT_NONE); /* see unmapped_page() */
    KASSERT_TEXT(!(md->mdpg_attrs & VM_PAGEMD_EXECPAGE), "!VM_PAGEMD_EXECPAGE_P(dst_mdpg)");
    // The mappings are gone, but pv_va still tells the colour at which lines of the page may be
    // cached.
    vaddr_t va = pmap_md_map_ephemeral_page(md, VM_PROT_READ | VM_PROT_WRITE, &replaced);
    mips_pagezero(reinterpret_cast<void *>(va));
    pmap_md_unmap_ephemeral_page(md, va, replaced);
}

void pmap_copy_page(uvm_paddr_t from, uvm_paddr_t to)
{
    vm_page_md *from_md = &uvm_phys_to_vm_page(from)->mdpage;
    vm_page_md *to_md = &uvm_phys_to_vm_page(to)->mdpage;
    pt_entry_t from_replaced, to_replaced;

    pmap_count(pmap_event::copied_pages);
    pmap_page_protect(uvm_phys_to_vm_page(to), VM_PROT_NONE); /* see unmapped_page() */
    KASSERT_TEXT(!to_md->mdpg_first.pv_pmap, "VM_PAGEMD_PVLIST_EMPTY_P(dst_mdpg)");
    KASSERT_TEXT(!(to_md->mdpg_attrs & VM_PAGEMD_EXECPAGE), "!VM_PAGEMD_EXECPAGE_P(dst_mdpg)");
    vaddr_t source = pmap_md_map_ephemeral_page(from_md, VM_PROT_READ, &from_replaced);
    vaddr_t target = pmap_md_map_ephemeral_page(to_md, VM_PROT_READ | VM_PROT_WRITE, &to_replaced);
    mips_pagecopy(reinterpret_cast<void *>(target), reinterpret_cast<const void *>(source));
    pmap_md_unmap_ephemeral_page(to_md, target, to_replaced);
    pmap_md_unmap_ephemeral_page(from_md, source, from_replaced);
}

/* By address only the lines of this one are found: where the cache has others, all go. */
void pmap_md_page_syncicache(vm_page_md *md)
{
    pt_entry_t replaced;

    if ((mips_options.mips_cpu_flags & CPU_MIPS_I_D_CACHE_COHERENT) ||
        (md->mdpg_attrs & VM_PAGEMD_UNCACHED))
        return;
    if (mips_cache_info.mci_icache_virtual_alias) {
        mips_cache_ops.icache_sync_all();
        return;
    }
    vaddr_t va = pmap_md_map_ephemeral_page(md, VM_PROT_READ, &replaced);
    mips_cache_ops.icache_sync_range(va, PAGE_SIZE);
    pmap_md_unmap_ephemeral_page(md, va, replaced);
}

/* Not by address, also for the current process: its pages may have gone since, to make room. */
void pmap_procwr(proc *, vaddr_t va, vsize_t length)
{
    mips_cache_ops.icache_sync_range_index(va, length);
}

// Works at the colour in pv_va, so a caller that is about to change pv_va has to call this first,
// as pmap_md_map_poolpage() does.
void pmap_md_vca_clean(vm_page_md *md)
{
    pt_entry_t replaced;
    vaddr_t va = pmap_md_map_ephemeral_page(md, VM_PROT_READ, &replaced);
    write_back(va);
    pmap_md_unmap_ephemeral_page(md, va, replaced);
}

static bool same_lines(vaddr_t a, vaddr_t b)
{
    return ((a ^ b) & mips_cache_info.mci_cache_alias_mask) == 0;
}

void pmap_md_vca_add(vm_page_md *md, vaddr_t va, pt_entry_t *pte)
{
    if (!(md->mdpg_attrs & VM_PAGEMD_UNCACHED)) {
        // While a page is cached its mappings agree in colour, so comparing with the first stands
        // for comparing with the rest.
        if (same_lines(va, md->mdpg_first.pv_va))
            return;
        // Uncached first, then cleaned: in the other order, a mapping that is still cached could
        // fill lines again after the write back.
        pmap_page_cache(md, false);
        pmap_md_vca_clean(md);
    }
    *pte = (*pte & ~PTE_CACHE) | PTE_UNCACHED;
    pmap_count(pmap_event::page_cache_evictions);
}

/* A mapping less: if the others agree, the page can be cached again. */
void pmap_md_vca_remove(vm_page_md *md)
{
    const pv_entry *first = &md->mdpg_first;
    mutex_spin_guard guard(pmap_pvlist_mutex);

    // Agreeing with the first implies agreeing with one another. A page with no mappings left
    // becomes cached at once.
    if (first->pv_pmap)
        for (const pv_entry *pv = first->pv_next; pv; pv = pv->pv_next)
            if (!same_lines(pv->pv_va, first->pv_va))
                return;
    pmap_page_cache(md, true);
}
