/* Does the TLB hold what the page tables say? For debugging. */
#include "kern/base/assert.h"
#include "uvm/pmap/impl.h"

void tlb_walk(void *context, bool (*function)(void *, vaddr_t, std::uint32_t, pt_entry_t))
{
    // The TLB belongs to the CPU, so the thread must not move during the walk.
    kpreempt_guard guard;

    for (unsigned i = 0; i < mips_options.mips_num_tlb_entries; i++) {
        tlbmask entry;
        tlb_read_entry(i, &entry);
        if (entry.tlb_lo0 == 0)
            continue;
        // A global entry matches under any ASID, so the one stored with it says nothing; it is
        // reported as 0.
        std::uint32_t asid = entry.tlb_lo0 & PTE_G ? 0 : entry.tlb_hi & ASID_MASK;
        if (!function(context, trunc_page(entry.tlb_hi), asid, entry.tlb_lo0))
            return;
    }
}

/* Entries of other address spaces are none of this map's business. */
bool pmap_md_tlb_check_entry(void *context, vaddr_t va, std::uint32_t asid, pt_entry_t pte)
{
    auto *map = static_cast<pmap *>(context);

    if (asid != map->pm_pai[0].pai_asid || (asid == 0 && map != pmap_kernel()))
        return true;
    if (!(pte & PTE_V)) {
        // An unmapped kernel address has just the global bit in its table, as map_nothing() sets
        // it, and a miss loads that.
        KASSERTMSG_TEXT(pte == PTE_G, "pte == MIPS3_PG_G", "va %#x pte %#x", unsigned(va), pte);
        return true;
    }
    const pt_entry_t *ptep = pmap_pte_lookup(map, va);
    KASSERTMSG(ptep != NULL, "va %#x asid %u pte %#x", unsigned(va), asid, pte);
    // The table's own two bits are left out of the TLB, so they are removed before comparing.
    pt_entry_t real = pte_for_tlb(*ptep);
    KASSERTMSG_TEXT(pte == real, "pte == xpte",
                    "pmap=%p va=%#x asid=%u: TLB pte (%#x) != real pte (%#x/%#x) @ %p", context,
                    unsigned(va), asid, pte, real, *ptep, static_cast<const void *>(ptep));
    return true;
}
