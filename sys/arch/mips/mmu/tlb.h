/*
 * The translation look-aside buffer. Every entry maps a page of 8 KiB as two frames of
 * 4 KiB, for one address space or, with the global bit, for all of them. Entries below the
 * Wired register are left alone.
 */
#pragma once

#include "abi/types.h"

inline constexpr std::uint32_t ASID_MASK = 0xff; /* of `tlb_hi` */

struct tlbmask {
    std::uint32_t tlb_hi;
    std::uint32_t tlb_lo0;
    std::uint32_t tlb_lo1;
    std::uint32_t tlb_mask;
};

extern "C" {
std::uint32_t tlb_get_asid();
void tlb_set_asid(std::uint32_t asid);

/* Replace the entry of an address; with `insert`, make one. False when nothing was written. */
bool tlb_update_addr(vaddr_t, std::uint32_t asid, std::uint32_t pte, bool insert);

void tlb_invalidate_addr(vaddr_t, std::uint32_t asid);
void tlb_invalidate_asids(std::uint32_t low, std::uint32_t high);
void tlb_invalidate_globals();
void tlb_invalidate_all();

/* Mark the address spaces that have entries; the result counts the newly marked. */
unsigned tlb_record_asids(std::uint32_t *bitmap, std::uint32_t maximum);

void tlb_read_entry(unsigned index, tlbmask *);
void tlb_write_entry(int index, const tlbmask *); /* -1: any entry, at the present page size */

/* The bits of PageMask that this processor has. */
std::uint32_t mips3_cp0_tlb_page_mask_probe();
}
