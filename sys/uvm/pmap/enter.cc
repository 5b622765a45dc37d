/* Mapping pages, and what changes, queries and removes mappings by address. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pmap/impl.h"
#include "uvm/uvm.h"

static constexpr unsigned CACHE_MODE = 0xf00; /* in the flags of an entered mapping */
static constexpr unsigned ACCESS = VM_PROT_ALL;
static constexpr uvm_paddr_t PA_ATTRIBUTES = PMAP_PA_NOCACHE | PMAP_PA_DEVICE;

static bool bad_color(vaddr_t va, uvm_paddr_t pa)
{
    return (va ^ vaddr_t(pa)) & pmap_page_colormask;
}

void pmap_pte_unmap(pmap *map, vaddr_t va, pt_entry_t *ptep)
{
    pt_entry_t pte = *ptep;

    pmap_count(map == pmap_kernel() ? pmap_event::kernel_unmapped : pmap_event::user_unmapped);
    map->pm_stats.resident_count--;
    map->pm_stats.wired_count -= pte_wired(pte);
    *ptep = pte_invalid(map);
    pmap_tlb_invalidate_addr(map, va);
}

/* Most of a large range is empty, so what it takes to pass an entry counts. */
static pt_entry_t *next_valid(pt_entry_t *ptep, const pt_entry_t *end)
{
    while (end - ptep >= 4 && !((ptep[0] | ptep[1] | ptep[2] | ptep[3]) & PTE_V))
        ptep += 4;
    while (ptep != end && !(*ptep & PTE_V))
        ptep++;
    return ptep;
}

static void remove_entries(pmap *map, vaddr_t start, vaddr_t end, pt_entry_t *first, void *spares)
{
    pt_entry_t *const last = first + ((end - start) >> PAGE_SHIFT);

    for (pt_entry_t *ptep = first; (ptep = next_valid(ptep, last)) != last; ptep++) {
        const pt_entry_t pte = *ptep;
        const vaddr_t va = start + (vaddr_t(ptep - first) << PAGE_SHIFT);
        pmap_pte_unmap(map, va, ptep);
        if (vm_page *pg = uvm_phys_to_vm_page(pte_to_paddr(pte)))
            pmap_remove_pv(map, va, pg, pte & PTE_D, *static_cast<pv_spares *>(spares));
    }
}

/*
 * The first store to a page must be noticed, so a page that is not known to be modified is
 * mapped without the right to store, and without PTE_RO, which would refuse it.
 */
static pt_entry_t managed_entry(unsigned attributes, uvm_paddr_t pa, vm_prot_t prot, unsigned flags)
{
    pt_entry_t pte = pte_frame(pa) | PTE_V;

    if (!(prot & VM_PROT_WRITE))
        return pte | pte_cached() | PTE_RO;
    if (attributes & VM_PAGEMD_MODIFIED)
        pte |= PTE_D;
    bool uncached = (attributes & VM_PAGEMD_UNCACHED) || (pa & PMAP_PA_NOCACHE) ||
                    (flags & CACHE_MODE) == PMAP_NOCACHE;
    return pte | (uncached ? PTE_UNCACHED : pte_cached());
}

/* Registers, or memory that is nobody's: nothing is to be noticed. */
static pt_entry_t unmanaged_entry(uvm_paddr_t pa, vm_prot_t prot)
{
    return pte_frame(pa) | PTE_V | (pa & PMAP_PA_DEVICE ? pte_device() : PTE_UNCACHED) |
           (prot & VM_PROT_WRITE ? PTE_D : PTE_RO);
}

/* Is there code that was written since the instruction cache was last in step with the page? */
static bool has_new_code(vm_page *pg)
{
    const unsigned attributes = pg->mdpage.mdpg_attrs;
    const bool written = (attributes & VM_PAGEMD_MODIFIED) && pmap_page_await_stores(pg);
    return written || !(attributes & VM_PAGEMD_EXECPAGE);
}

/*
 * The caches for instructions and data are separate. A page that cannot be written through
 * this mapping need be synchronised only once, and again when others have written to it.
 */
static void prepare_execution(vm_page *pg, vm_prot_t prot, pt_entry_t pte)
{
    vm_page_md *md = &pg->mdpage;

    pmap_count(pmap_event::exec_mappings);
    if (prot & VM_PROT_WRITE) {
        pmap_page_syncicache(pg);
        pmap_page_clear_attributes(md, VM_PAGEMD_EXECPAGE);
    } else if ((pte & PTE_CACHE) == pte_cached() && has_new_code(pg)) {
        pmap_page_syncicache(pg);
        pmap_page_set_attributes(md, VM_PAGEMD_EXECPAGE);
        pmap_count(pmap_event::exec_synced);
    }
}

/* The page notes what can happen to it through the entry. */
static pt_entry_t enter_managed(vm_page_md *md, uvm_paddr_t pa, vm_prot_t prot, unsigned flags)
{
    unsigned attributes = md->mdpg_attrs;
    if (flags & VM_PROT_WRITE)
        attributes |= VM_PAGEMD_REFERENCED | VM_PAGEMD_MODIFIED;
    else if (flags & ACCESS)
        attributes |= VM_PAGEMD_REFERENCED;
    if (attributes & VM_PAGEMD_UNCACHED)
        pmap_count(pmap_event::uncached_mapped);
    pmap_count(pmap_event::managed_mapped);
    const pt_entry_t pte = managed_entry(attributes, pa, prot, flags);
    md->mdpg_attrs = attributes | (pte & PTE_D ? unsigned{VM_PAGEMD_STORES} : 0);
    return pte;
}

/* False: no memory, and nothing has changed. */
static bool pmap_enter_page(pmap *map, vaddr_t va, uvm_paddr_t pa, vm_prot_t prot, unsigned flags,
                            pv_spares &spares)
{
    const bool kernel = map == pmap_kernel();
    vm_page *pg = uvm_phys_to_vm_page(pa & ~PA_ATTRIBUTES);

    pt_entry_t *ptep = pmap_pte_find_or_make(map, va, PMAP_CANFAIL);
    if (!ptep)
        return false;
    /* A page that a user has at this address already is on its list. */
    auto is_there = [=] { return (*ptep & PTE_V) && pte_same_page(*ptep, pte_frame(pa)); };
    if (pg && pg->mdpage.mdpg_first.pv_pmap && (kernel || !is_there()) && !spares.get())
        return false;

    pt_entry_t pte;
    if (pg) {
        pte = enter_managed(&pg->mdpage, pa, prot, flags);
    } else {
        pmap_count(pmap_event::unmanaged_mapped);
        pte = unmanaged_entry(pa, prot);
    }
    if (kernel)
        pte |= PTE_G;
    if (flags & PMAP_WIRED)
        pte |= PTE_WIRED;

    if (!is_there()) {
        if (*ptep & PTE_V) {
            KASSERT_TEXT(!kernel, "!is_kernel_pmap_p");
            remove_entries(map, va, va + PAGE_SIZE, ptep, &spares);
            pmap_count(pmap_event::user_changed);
        }
        map->pm_stats.resident_count++;
    }
    if (pg)
        pmap_enter_pv(map, va, pg, &pte, 0, spares);
    map->pm_stats.wired_count += pte_wired(pte) - pte_wired(*ptep);

    *ptep = pte;
    pmap_tlb_update_addr(map, va, pte, flags & ACCESS ? PMAP_TLB_INSERT : 0u);
    if (pg && (prot & VM_PROT_EXECUTE))
        prepare_execution(pg, prot, pte);
    if (pg && pg->mdpage.mdpg_more > PMAP_MOST_MAPPINGS)
        pmap_remove_surplus(pg, spares);
    return true;
}

int pmap_enter(pmap *map, vaddr_t va, uvm_paddr_t pa, vm_prot_t prot, unsigned flags)
{
    const bool kernel = map == pmap_kernel();

    KASSERTMSG(prot & VM_PROT_READ, "no READ (%#x) in prot %#x", VM_PROT_READ, unsigned(prot));
    pmap_count(kernel ? pmap_event::kernel_mapped : pmap_event::user_mapped);
    if (bad_color(va, pa))
        pmap_count(kernel ? pmap_event::kernel_mapped_bad : pmap_event::user_mapped_bad);
    for (;;) {
        {
            pv_spares spares;
            kpreempt_guard guard;
            if (pmap_enter_page(map, va, pa, prot, flags, spares))
                return 0;
        }
        if (flags & PMAP_CANFAIL)
            return ENOMEM;
        uvm_wait("pmapenter");
    }
}

void pmap_kenter_pa(vaddr_t va, uvm_paddr_t pa, vm_prot_t prot, unsigned flags)
{
    pa &= ~PA_ATTRIBUTES;
    vm_page *pg = uvm_phys_to_vm_page(pa);
    unsigned mode = flags & CACHE_MODE;

    pmap_count(pmap_event::kenter_pa);
    if (!pg) {
        pmap_count(pmap_event::kenter_pa_unmanaged);
        if (mode == 0)
            mode = PMAP_NOCACHE;
    } else if (bad_color(va, pa)) {
        pmap_count(pmap_event::kenter_pa_bad);
    }
    pt_entry_t pte = pte_frame(pa) | (mode == PMAP_NOCACHE ? PTE_UNCACHED : pte_cached()) |
                     (prot & VM_PROT_WRITE ? PTE_D : PTE_RO) | PTE_WIRED | PTE_G | PTE_V;

    pv_spares spares;
    bool tracked = pg && !(flags & PMAP_KMPAGE) && pmap_md_cache_aliases();
    while (tracked && !spares.get())
        uvm_wait("pmapkenter");

    kpreempt_guard guard;
    pt_entry_t *ptep = pmap_pte_find_or_make(pmap_kernel(), va, 0);
    KASSERT_TEXT(!(*ptep & PTE_V), "!pte_valid_p(*ptep)");
    if (tracked)
        pmap_enter_pv(pmap_kernel(), va, pg, &pte, PV_KENTER, spares);
    *ptep = pte;
    pmap_tlb_update_addr(pmap_kernel(), va, pte, 0);
}

void pmap_remove(pmap *map, vaddr_t start, vaddr_t end)
{
    pmap_count(map == pmap_kernel() ? pmap_event::remove_kernel_calls
                                    : pmap_event::remove_user_calls);
    pv_spares spares;
    kpreempt_guard guard;
    pmap_pte_process(map, start, end, remove_entries, &spares);
}

static void kremove_entries(pmap *map, vaddr_t va, vaddr_t end, pt_entry_t *ptep, void *spares)
{
    for (; va < end; va += PAGE_SIZE, ptep++) {
        pt_entry_t pte = *ptep;
        if (!(pte & PTE_V))
            continue;
        pmap_count(pmap_event::kremove_pages);
        *ptep = PTE_G;
        pmap_tlb_invalidate_addr(map, va);
        if (!pmap_md_cache_aliases())
            continue;
        if (vm_page *pg = uvm_phys_to_vm_page(pte_to_paddr(pte)))
            pmap_remove_pv(map, va, pg, !(pte & PTE_RO), *static_cast<pv_spares *>(spares));
    }
}

void pmap_kremove(vaddr_t va, vsize_t size)
{
    pv_spares spares;
    kpreempt_guard guard;
    pmap_pte_process(pmap_kernel(), trunc_page(va), round_page(va + size), kremove_entries,
                     &spares);
}

bool pmap_pte_write_protect(pmap *map, vaddr_t va, pt_entry_t *ptep)
{
    pt_entry_t old = *ptep;
    pt_entry_t pte = (old & ~PTE_D) | PTE_RO;

    if (pte != old) {
        *ptep = pte;
        pmap_tlb_update_addr(map, va, pte, 0);
    }
    return old & PTE_D;
}

struct new_protection {
    vm_prot_t prot;
    bool sync;
};

/* Nobody has to fault to run what is mapped: here code is noticed that was written before. */
static void protect_entries(pmap *map, vaddr_t va, vaddr_t end, pt_entry_t *ptep, void *argument)
{
    auto *protection = static_cast<new_protection *>(argument);
    const bool executable = protection->prot & VM_PROT_EXECUTE;

    for (; va < end; va += PAGE_SIZE, ptep++) {
        pt_entry_t pte = *ptep;
        if (!(pte & PTE_V))
            continue;
        const bool written =
            protection->prot & VM_PROT_WRITE ? pte & PTE_D : pmap_pte_write_protect(map, va, ptep);
        if (!written && !executable)
            continue;
        vm_page *pg = uvm_phys_to_vm_page(pte_to_paddr(pte));
        if (!pg || !(executable ? written || has_new_code(pg)
                                : pg->mdpage.mdpg_attrs & VM_PAGEMD_EXECPAGE))
            continue;
        pmap_page_set_attributes(&pg->mdpage, VM_PAGEMD_EXECPAGE);
        pmap_count(pmap_event::exec_synced_protect);
        protection->sync = true;
    }
}

/* Whoever may write from now on finds out by a fault. */
void pmap_protect(pmap *map, vaddr_t start, vaddr_t end, vm_prot_t prot)
{
    pmap_count(pmap_event::protects);
    if (!(prot & VM_PROT_READ)) {
        pmap_remove(map, start, end);
        return;
    }
    if ((prot & (VM_PROT_WRITE | VM_PROT_EXECUTE)) == VM_PROT_WRITE)
        return;
    new_protection protection = {.prot = prot};
    kpreempt_guard guard;
    pmap_pte_process(map, start, end, protect_entries, &protection);
    if (protection.sync) /* once, however many pages there are */
        mips_cache_ops.icache_sync_all();
}

void pmap_unwire(pmap *map, vaddr_t va)
{
    pmap_count(pmap_event::unwires);
    kpreempt_guard guard;
    pt_entry_t *ptep = pmap_pte_lookup(map, va);
    KASSERTMSG(ptep != NULL, "pmap %p va %#x invalid STE", static_cast<void *>(map), unsigned(va));
    KASSERTMSG_TEXT(*ptep & PTE_V, "pte_valid_p(pte)", "pmap %p va %#x invalid PTE %#x @ %p",
                    static_cast<void *>(map), unsigned(va), *ptep, static_cast<void *>(ptep));
    if (*ptep & PTE_WIRED) {
        *ptep &= ~PTE_WIRED;
        map->pm_stats.wired_count--;
    } else {
        printf("%s: wiring for pmap %p va %#x unchanged!\n", "pmap_unwire",
               static_cast<void *>(map), unsigned(va));
    }
}

bool pmap_is_wired(pmap *map, vaddr_t va)
{
    const pt_entry_t *ptep = pmap_pte_find(map, va);
    return ptep && pte_wired(*ptep);
}

bool pmap_extract(pmap *map, vaddr_t va, uvm_paddr_t *pa)
{
    if (map == pmap_kernel()) {
        if (pmap_md_direct_mapped_vaddr_p(va)) {
            if (pa)
                *pa = pmap_md_direct_mapped_vaddr_to_paddr(va);
            return true;
        }
        if (pmap_md_io_vaddr_p(va))
            panic("pmap_extract: io address %#x", unsigned(va));
        if (va >= pmap_limits.virtual_end)
            panic("%s: illegal kernel mapped address %#x", "pmap_extract", unsigned(va));
    }
    const pt_entry_t *ptep = pmap_pte_find(map, va);
    pt_entry_t pte = ptep ? *ptep : 0;
    if (!(pte & PTE_V))
        return false;
    if (pa)
        *pa = pte_to_paddr(pte) | (va & PAGE_MASK);
    return true;
}

std::uint32_t pmap_mapped_pages(pmap *map, vaddr_t va, int npages)
{
    std::uint32_t mapped = 0;

    for (int i = 0; i < npages;) {
        /* As far as one page table reaches. */
        const int left = int(atop(NBSEG - (va & (NBSEG - 1))));
        const int end = npages - i < left ? npages : i + left;
        const pt_entry_t *ptep = pmap_pte_find(map, va);
        va += ptoa(end - i);
        if (!ptep) {
            i = end;
            continue;
        }
        for (; i < end; i++)
            mapped |= (*ptep++ / PTE_V & 1u) << i;
    }
    return mapped;
}

/* Nothing is copied in advance: the new map's pages come by faults. */
void pmap_copy(pmap *, pmap *, vaddr_t, vsize_t, vaddr_t)
{
    pmap_count(pmap_event::copies);
}

/* Move a proposed address to the colour of the offset that will be mapped there. */
void pmap_prefer(voff_t offset, vaddr_t *va, vsize_t, bool topdown)
{
    vaddr_t mask = mips_cache_info.mci_cache_prefer_mask | vaddr_t(uvmexp.colormask) << PAGE_SHIFT;
    vaddr_t distance = (vaddr_t(offset) - *va) & mask;

    pmap_count(pmap_event::prefer_requests);
    if (distance == 0)
        return;
    if (topdown)
        *va = trunc_page(*va - (-distance & mask));
    else
        *va = round_page(*va + distance);
    pmap_count(pmap_event::prefer_adjustments);
}
