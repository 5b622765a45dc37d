/*
 * Address-space numbers. The TLB marks the entries of each address space with a number of 8
 * bits, so that they stay good while other spaces run. The kernel's entries are global, and
 * number 0 is its own.
 *
 * Numbers are handed out in increasing order and not taken back one by one: entries may be
 * left of a space that is long gone. When none is free, whatever is not in the TLB becomes
 * free again; and when the TLB holds too many, it is emptied.
 */
#pragma once

#include "uvm/pmap/impl.h"

inline constexpr std::uint32_t KERNEL_PID = 0;
inline constexpr std::uint32_t ASID_LIMIT = 256;

struct pmap_tlb_info {
    char ti_name[8];
    std::uint32_t ti_asids_free; /* can be handed out before the next clean-up */
    kmutex *ti_lock;
    std::uint32_t ti_wired; /* entries that are never replaced */
    std::uint32_t ti_asid_hint;
    std::uint32_t ti_asid_max;
    list<pmap_asid_info, &pmap_asid_info::pai_link> ti_pais; /* address spaces that have a number */
    evcnt ti_evcnt_asid_reinits;
    std::uint32_t ti_asid_bitmap[ASID_LIMIT / 32]; /* may have entries in the TLB */
};

extern "C" {
extern pmap_tlb_info pmap_tlb0_info;
extern kmutex pmap_tlb0_lock;

void pmap_tlb_info_init(pmap_tlb_info *);
void pmap_tlb_info_evcnt_attach(pmap_tlb_info *);
}

inline bool pmap_tlb_asid_inuse_p(const pmap_tlb_info *ti, std::uint32_t asid)
{
    return ti->ti_asid_bitmap[asid / 32] >> asid % 32 & 1;
}
