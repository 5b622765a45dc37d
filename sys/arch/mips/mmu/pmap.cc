/* The kernel's page tables at boot, and memory through the direct map. */
#include "arch/mips/mmu/bootmem.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/cpu/info.h"
#include "kern/process/proc.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/rounding.h"
#include "uvm/map/km.h"
#include "uvm/pager/buf.h"
#include "uvm/pager/pager.h"
#include "uvm/pager/ubc.h"
#include "uvm/pmap/impl.h"
#include "uvm/pmap/tlb.h"
#include "uvm/uvm.h"

/* Kernel addresses, in bytes and in pages, beyond those that others name. */
static constexpr vsize_t OTHER_SUBMAPS = 0x480000;
static constexpr std::size_t OTHER_PAGES = 20000;

constinit vaddr_t pmap_page_colormask = 0;
constinit vaddr_t pmap_page_cache_alias_mask = 0;

/* Entries for all that the kernel will ever map, in whole pages of entries. */
static std::size_t count_kernel_entries()
{
    int nkmempages = kmeminit_nkmempages();

    buf_setvalimit(0x7fff800);
    vsize_t buffers = buf_memcalc();
    buf_setvalimit(buffers);

    vsize_t bytes = (vsize_t(ubc_nwins) << ubc_winshift) + pager_map_size + pager_server_maps_size +
                    OTHER_SUBMAPS + buffers;
    std::size_t count = std::size_t(atop(bytes)) + maxproc + nkmempages + OTHER_PAGES;
    return round_up(count, NPTEPG);
}

static void find_limits(std::size_t *count)
{
    constexpr std::size_t MOST = (VM_MAX_KERNEL_ADDRESS - VM_MIN_KERNEL_ADDRESS) / PAGE_SIZE;

    pmap_limits.avail_start = ptoa(uvm_physseg_get_start(uvm_physseg_get_first()));
    pmap_limits.avail_end = ptoa(uvm_physseg_get_end(uvm_physseg_get_last()));
    pmap_limits.virtual_end = VM_MIN_KERNEL_ADDRESS + *count * PAGE_SIZE;
    if (*count <= MOST)
        return;
    printf("%s: changing last kernel VA from %#x to %#x\n", "pmap_bootstrap",
           unsigned(pmap_limits.virtual_end), unsigned(VM_MAX_KERNEL_ADDRESS));
    pmap_limits.virtual_end = VM_MAX_KERNEL_ADDRESS;
    *count = MOST;
}

/*
 * An entry of the TLB is global when both of its halves say so. The invalid ones say it too,
 * or the entry that a miss loads for an unmapped address would belong to whatever process
 * runs, and stand beside the right one later.
 */
static void map_nothing(std::size_t count)
{
    auto *sysmap = reinterpret_cast<pt_entry_t *>(uvm_pageboot_alloc(count * sizeof(pt_entry_t)));

    KASSERT(curcpu()->ci_pmap_kern_segtab == &pmap_kern_segtab);
    for (std::size_t i = 0; i < count; i++)
        sysmap[i] = PTE_G;
    for (std::size_t i = 0; i < count; i += NPTEPG)
        pmap_kern_segtab.seg_tab[(VM_MIN_KERNEL_ADDRESS >> SEGSHIFT & 127) + i / NPTEPG] =
            sysmap + i;
    KASSERT(pmap_pte_lookup(pmap_kernel(), VM_MIN_KERNEL_ADDRESS) == sysmap);
    pmap_curmaxkvaddr = pmap_limits.virtual_end;
}

void pmap_bootstrap()
{
    if (pmap_md_cache_aliases()) {
        const struct mips_cache_info &info = mips_cache_info;
        /* As many as there are places for a page in a way of the data cache. */
        uvmexp.ncolors = max(uvmexp.ncolors, int(atop(info.mci_cache_alias_mask)) + 1);
        pmap_page_colormask = vaddr_t(uvmexp.ncolors - 1) << PAGE_SHIFT;
        pmap_page_cache_alias_mask = info.mci_cache_alias_mask | info.mci_icache_alias_mask;
    }
    pmap_bootstrap_common();
    pmap_tlb_info_init(&pmap_tlb0_info);
    pmap_pvlist_lock_init(mips_cache_info.mci_pdcache_line_size);

    std::size_t count = count_kernel_entries();
    find_limits(&count);
    map_nothing(count);

    pool_cache_bootstrap(&pmap_pmap_cache, {.name = "pmappl", .allocator = &pool_allocator_nointr});
    pool_cache_bootstrap(&pmap_pv_cache, {.name = "pvpl", .allocator = &pmap_pv_page_allocator});
    tlb_set_asid(KERNEL_PID);
}

bool pmap_md_ok_to_steal_p(uvm_physseg_t seg, std::size_t pages)
{
    return uvm_physseg_get_avail_start(seg) + pages <= atop(DIRECT_MAP_SIZE);
}

vm_page *pmap_md_alloc_poolpage(unsigned flags)
{
    return uvm_pagealloc_strat(nullptr, 0, nullptr, flags,
                               mips_poolpage_vmfreelist ? PGA_STRAT_ONLY : PGA_STRAT_NORMAL,
                               mips_poolpage_vmfreelist);
}

uvm_paddr_t pmap_md_direct_mapped_vaddr_to_paddr(vaddr_t va)
{
    if (!pmap_md_direct_mapped_vaddr_p(va))
        panic("%s: va %#x not direct mapped!", "pmap_md_direct_mapped_vaddr_to_paddr",
              unsigned(va));
    return va & MIPS_PHYS_MASK;
}

std::uint64_t pmap_md_pool_vtophys(vaddr_t va)
{
    KASSERT_TEXT(pmap_md_direct_mapped_vaddr_p(va), "MIPS_KSEG0_P(va)");
    return va & MIPS_PHYS_MASK;
}

vaddr_t pmap_md_pool_phystov(uvm_paddr_t pa)
{
    KASSERT_TEXT(pa < DIRECT_MAP_SIZE, "(pa & ~MIPS_PHYS_MASK) == 0");
    return MIPS_KSEG0_START + vaddr_t(pa);
}

/* The page as the window shows it; others map it only to look at all memory, and ask again. */
static vm_page_md *unmapped_page(uvm_paddr_t pa)
{
    vm_page *pg = uvm_phys_to_vm_page(pa);
    if (!pg)
        return nullptr;
    pmap_page_protect(pg, VM_PROT_NONE);
    KASSERT_TEXT(!pg->mdpage.mdpg_first.pv_pmap, "pv->pv_pmap == NULL");
    KASSERT_TEXT(!(pg->mdpage.mdpg_attrs & VM_PAGEMD_EXECPAGE), "!VM_PAGEMD_EXECPAGE_P(mdpg)");
    return &pg->mdpage;
}

vaddr_t pmap_md_map_poolpage(uvm_paddr_t pa, [[maybe_unused]] vsize_t length)
{
    vaddr_t va = pmap_md_pool_phystov(pa);
    vm_page_md *md = unmapped_page(pa);

    KASSERT(length == PAGE_SIZE);
    KASSERT_TEXT(cold || md, "cold || pg != NULL");
    if (!md)
        return va;
    if (pmap_md_cache_aliases() &&
        ((md->mdpg_first.pv_va ^ va) & mips_cache_info.mci_cache_alias_mask))
        pmap_md_vca_clean(md);
    md->mdpg_first.pv_va = va;
    return va;
}

uvm_paddr_t pmap_md_unmap_poolpage(vaddr_t va, [[maybe_unused]] vsize_t length)
{
    uvm_paddr_t pa = pmap_md_direct_mapped_vaddr_to_paddr(va);
    vm_page_md *md = unmapped_page(pa);

    KASSERT(length == PAGE_SIZE);
    KASSERT_TEXT(md, "pg");
    KASSERT_TEXT(!(md->mdpg_attrs & VM_PAGEMD_UNCACHED), "VM_PAGEMD_CACHED_P(mdpg)");
    md->mdpg_first.pv_va = va;
    return pa;
}
