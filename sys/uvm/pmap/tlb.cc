/*
 * Gives address spaces their TLB numbers out of a bitmap. pmap_tlb_asid_assign takes the number at
 * the hint and, when none is free, has reinit_asids rebuild the bitmap from what the TLB still
 * holds. A set bit means that entries may be left under that number, even if its space has dropped
 * it, while ti_pais lists the spaces that have one. The update and invalidate calls read the
 * number from the map.
 */
#include "uvm/pmap/tlb.h"
#include "kern/base/assert.h"
#include "kern/cpu/info.h"
#include "uvm/map/map.h"
#include <bit>

constinit kmutex pmap_tlb0_lock = {};
constinit pmap_tlb_info pmap_tlb0_info = {
    .ti_name = "tlb0",
    .ti_lock = &pmap_tlb0_lock,
    .ti_asid_hint = KERNEL_PID + 1,
    .ti_asid_bitmap = {1 << KERNEL_PID},
};

void pmap_tlb_info_init(pmap_tlb_info *ti)
{
    KASSERT(ti == &pmap_tlb0_info);
    KASSERT(ti->ti_lock == &pmap_tlb0_lock);
    mutex_init(ti->ti_lock, MUTEX_DEFAULT, IPL_SCHED);
    // A maximum of 0, or of 256 and more, becomes 255, the last number with a bit in the bitmap.
    // Number 0 is not counted as free.
    if (ti->ti_asid_max == 0 || ti->ti_asid_max >= ASID_LIMIT)
        ti->ti_asid_max = ti->ti_asids_free = ASID_LIMIT - 1;
}

void pmap_tlb_info_evcnt_attach(pmap_tlb_info *ti)
{
    evcnt_attach_dynamic_nozero(&ti->ti_evcnt_asid_reinits, EVCNT_TYPE_MISC, nullptr, ti->ti_name,
                                "asid pool reinit");
}

// The bitmap is left alone: a bit that is set keeps the number from other spaces while old entries
// may remain.
static void forget_asid(pmap_tlb_info *ti, pmap_asid_info *pai)
{
    KASSERT(pai->pai_asid > KERNEL_PID && pai->pai_asid <= ti->ti_asid_max);
    ti->ti_pais.remove(pai);
    pai->pai_link.prev = nullptr;
    pai->pai_asid = 0;
}

static void forget_all_asids(pmap_tlb_info *ti)
{
    for (std::uint32_t &word : ti->ti_asid_bitmap)
        word = 0;
    ti->ti_asid_bitmap[0] = 1 << KERNEL_PID;
    ti->ti_asids_free = ti->ti_asid_max;
    ti->ti_asid_hint = KERNEL_PID + 1;
}

/* Address spaces with entries in the TLB keep their numbers, unless that would leave too few. */
static void reinit_asids(pmap_tlb_info *ti)
{
    ti->ti_evcnt_asid_reinits.ev_count++;
    forget_all_asids(ti);
    std::uint32_t found = tlb_record_asids(ti->ti_asid_bitmap, ti->ti_asid_max);
    // With a maximum of 255, finding 127 numbers leads to a flush; finding 126 leaves 129 free.
    if (found >= ti->ti_asid_max / 2) {
        tlb_invalidate_asids(KERNEL_PID + 1, ti->ti_asid_max);
        forget_all_asids(ti);
    } else {
        ti->ti_asids_free -= found;
    }

    for (pmap_asid_info &pai : ti->ti_pais)
        if (!pmap_tlb_asid_inuse_p(ti, pai.pai_asid))
            forget_asid(ti, &pai);
    KASSERT(ti->ti_asids_free > 0 && ti->ti_asids_free <= ti->ti_asid_max);
}

void pmap_tlb_asid_assign(pmap_asid_info *pai)
{
    pmap_tlb_info *ti = &pmap_tlb0_info;
    mutex_spin_guard guard(*ti->ti_lock);

    KASSERT_TEXT(!pai->pai_link.prev, "pai->pai_link.le_prev == NULL");
    if (ti->ti_asids_free == 0)
        reinit_asids(ti);
    KASSERT(ti->ti_asid_hint > KERNEL_PID && ti->ti_asid_hint <= ti->ti_asid_max);
    // At least one number is free here, so the search ends. With word 0 full and 7 in word 1, it
    // gives 32 + 3 = 35.
    if (pmap_tlb_asid_inuse_p(ti, ti->ti_asid_hint)) {
        unsigned word = 0;
        while (ti->ti_asid_bitmap[word] == ~0u)
            word++;
        ti->ti_asid_hint = word * 32 + std::countr_one(ti->ti_asid_bitmap[word]);
        KASSERT(ti->ti_asid_hint <= ti->ti_asid_max);
    }
    pai->pai_asid = ti->ti_asid_hint++;
    ti->ti_asid_bitmap[pai->pai_asid / 32] |= 1u << pai->pai_asid % 32;
    ti->ti_asids_free--;
    ti->ti_pais.push_front(pai);
}

/*
 * There is one CPU, and its interrupt handlers use the kernel's map only. So with preemption
 * off an address space keeps its number, and only handing one out needs the lock.
 */

void pmap_tlb_asid_release_all(pmap *map)
{
    pmap_asid_info *pai = &map->pm_pai[0];

    KASSERT_TEXT(map != pmap_kernel(), "pm != pmap_kernel()");
    if (pai->pai_asid == 0)
        return;
    mutex_spin_guard guard(pmap_tlb0_lock);
    // The current space keeps its number, so its entries have to go. Another space drops its
    // number instead, and its old entries match nobody.
    if (pai->pai_asid == curcpu()->ci_pmap_asid_cur)
        tlb_invalidate_asids(pai->pai_asid, pai->pai_asid);
    else
        forget_asid(&pmap_tlb0_info, pai);
}

/* 1 when an entry was written, 0 when there was none, -1 when there can be none. */
int pmap_tlb_update_addr(pmap *map, vaddr_t va, pt_entry_t pte, unsigned flags)
{
    std::uint32_t asid = map->pm_pai[0].pai_asid;

    KASSERTMSG_TEXT(pte & PTE_V, "pte_valid_p(pte)", "va %#x %#x", unsigned(va), pte);
    // A user map with number 0 has none; passing 0 on would reach the kernel's entries.
    if (asid == 0 && map != pmap_kernel())
        return -1;
    return tlb_update_addr(va, asid, pte, flags & PMAP_TLB_INSERT);
}

void pmap_tlb_invalidate_addr(pmap *map, vaddr_t va)
{
    std::uint32_t asid = map->pm_pai[0].pai_asid;

    if (asid != 0 || map == pmap_kernel())
        tlb_invalidate_addr(va, asid);
}

void pmap_db_tlb_print(pmap *map, pmap_printer print)
{
    print(" asid %5u\n", map->pm_pai[0].pai_asid);
}
