/*
 * Page-table entries: what the TLB takes for the first of a page's two frames, and two bits
 * of our own, which the refill leaves out.
 */
#pragma once

#include "arch/mips/cpu/options.h"
#include "kern/base/vm_param.h"

inline constexpr pt_entry_t PTE_G = 0x1; /* for every address space: so are all of the kernel's */
inline constexpr pt_entry_t PTE_V = 0x2;
inline constexpr pt_entry_t PTE_D = 0x4; /* a store needs it; without, it traps */
inline constexpr pt_entry_t PTE_CACHE = 0x38;
inline constexpr pt_entry_t PTE_UNCACHED = 0x10;
inline constexpr pt_entry_t PTE_FRAME = 0x3fffffc0; /* in units of 4 KiB */
inline constexpr pt_entry_t PTE_RO = 0x40000000;    /* a store is an error, not the first one */
inline constexpr pt_entry_t PTE_WIRED = 0x80000000;

/* What of it goes into the TLB. */
constexpr pt_entry_t pte_for_tlb(pt_entry_t pte)
{
    return pte & ~(PTE_RO | PTE_WIRED);
}
constexpr pt_entry_t pte_frame(std::uint64_t pa)
{
    return pt_entry_t(pa >> 6) & PTE_FRAME;
}
constexpr std::uint64_t pte_to_paddr(pt_entry_t pte)
{
    return std::uint64_t{pte & PTE_FRAME} << 6;
}
constexpr bool pte_same_page(pt_entry_t a, pt_entry_t b)
{
    return ((a ^ b) & PTE_FRAME) == 0;
}
constexpr int pte_wired(pt_entry_t pte)
{
    return pte / PTE_WIRED;
}
inline pt_entry_t pte_cached()
{
    return mips_options.mips3_pg_cached;
}
inline pt_entry_t pte_device()
{
    return mips_options.mips3_cca_devmem << 3;
}
