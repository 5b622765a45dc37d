/*
 * Tests the TLB operations on the real TLB, by writing entries and reading them all back. Each
 * test raises the interrupt level and empties the TLB first, so that the entries it finds are its
 * own. Addresses lie 8 KiB apart, the span of one entry.
 */
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/options.h"
#include "arch/mips/mmu/tlb.h"
#include "kern/test/ktest.h"
#include "machine/ipl.h"
#include <initializer_list>

static constexpr vaddr_t VA = 0x00400000;
static constexpr std::uint32_t PTE = 0x00012346; /* valid, dirty, for one address space */
static constexpr std::uint32_t GLOBAL = 1;
static constexpr std::uint32_t SOFTWARE_BITS = 0xc0000000;

/* The entry's index, looked for by reading them all; -1 when there is none. */
static int find(vaddr_t va, std::uint32_t asid, tlbmask &entry)
{
    for (unsigned index = 0; index < mips_options.mips_num_tlb_entries; index++) {
        tlb_read_entry(index, &entry);
        // An exact match, so the address has to be aligned to 8 KiB.
        if (entry.tlb_hi == (va | asid))
            return int(index);
    }
    return -1;
}

KTEST(an_entry_maps_a_page_as_two_frames)
{
    spl_guard guard(IPL_HIGH);
    std::uint32_t asid = tlb_get_asid();
    tlbmask entry;

    tlb_invalidate_all();
    KCHECK(!tlb_update_addr(VA, 5, PTE, false));
    KCHECK_EQ(find(VA, 5, entry), -1);

    for (std::uint32_t pte : {PTE, PTE + 0x80}) { /* written, then written over */
        // The offset 0x1234 lies inside the 8 KiB page and the two software bits are not for the
        // TLB: neither may show in the entry.
        KCHECK(tlb_update_addr(VA + 0x1234, 5, pte | SOFTWARE_BITS, true));
        int index = find(VA, 5, entry);
        KREQUIRE(index >= 0);
        KCHECK_EQ(entry.tlb_lo0, pte);
        KCHECK_EQ(entry.tlb_lo1, pte + 0x40);
        KCHECK_EQ(entry.tlb_mask, 0);
    }

    tlb_invalidate_addr(VA, 6); /* another address space's: stays */
    KCHECK(find(VA, 5, entry) >= 0);
    tlb_invalidate_addr(VA, 5);
    KCHECK_EQ(find(VA, 5, entry), -1);
    // The probes above put 5 and 6 into EntryHi; the current address space must have survived
    // them.
    KCHECK_EQ(tlb_get_asid(), asid);
}

KTEST(address_spaces_are_dropped_by_range)
{
    spl_guard guard(IPL_HIGH);
    tlbmask entry;
    std::uint32_t bitmap[8] = {};

    tlb_invalidate_all();
    tlbmask global = {0xc0400000 | 7, PTE | GLOBAL, (PTE + 0x40) | GLOBAL, 0};
    tlb_write_entry(0, &global);
    std::uint32_t index = 1;
    for (std::uint32_t asid : {3, 4, 4, 40}) {
        tlbmask one = {(VA + (index << 13)) | asid, PTE, PTE + 0x40, 0};
        tlb_write_entry(int(index++), &one);
    }

    bitmap[0] = 1; /* invalid entries count for address space 0 */
    // Address spaces 3 and 4 are new, the second entry of 4 adds nothing, and 40 is above the
    // limit.
    KCHECK_EQ(tlb_record_asids(bitmap, 39), 2);
    KCHECK_EQ(bitmap[0], 1 << 3 | 1 << 4 | 1);
    KCHECK_EQ(tlb_record_asids(bitmap, 255), 1);
    KCHECK_EQ(bitmap[1], 1 << (40 - 32));

    tlb_invalidate_asids(4, 255);
    KCHECK(find(VA + (1 << 13), 3, entry) >= 0);
    KCHECK_EQ(find(VA + (2 << 13), 4, entry), -1);
    KCHECK_EQ(find(VA + (4 << 13), 40, entry), -1);
    // ASID 7 is within the range, but the entry is global and stays; only the full invalidation
    // below removes it.
    KCHECK(find(0xc0400000, 7, entry) >= 0);
    tlb_invalidate_all();
    KCHECK_EQ(find(0xc0400000, 7, entry), -1);
}
