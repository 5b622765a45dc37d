/*
 * Drives the TLB through the coprocessor 0 registers. An operation loads EntryHi, EntryLo and
 * Index, then probes, reads or writes an entry, with barriers between the steps that depend on
 * each other. These registers are shared with whatever else runs on the CPU, and EntryHi also
 * holds the current address space. Guards therefore keep interrupts off and put EntryHi and
 * PageMask back at the end.
 */
#include "arch/mips/mmu/tlb.h"

#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/options.h"
#include "arch/mips/cpu/routines.h"
#include "arch/mips/mmu/pte.h"
#include "arch/mips/trap/interrupts_off.h"

static constexpr std::uint32_t VPN_MASK = ~std::uint32_t{0x1fff};
// One frame of 4 KiB in the units of an entry: 0x1000 >> 6, the shift that pte_frame() uses.
static constexpr std::uint32_t NEXT_FRAME = 0x40;

static std::uint32_t read_entryhi()
{
    std::uint32_t value;
    asm volatile("mfc0 %0, $10" : "=r"(value));
    return value;
}

static void write_entryhi(std::uint32_t value)
{
    asm volatile("mtc0 %z0, $10; ehb" ::"Jr"(value) : "memory");
}

static std::uint32_t read_entrylo1()
{
    std::uint32_t value;
    asm volatile("mfc0 %0, $3" : "=r"(value));
    return value;
}

static void write_entrylos(std::uint32_t lo0, std::uint32_t lo1)
{
    asm volatile("mtc0 %z0, $2; mtc0 %z1, $3" ::"Jr"(lo0), "Jr"(lo1));
}

static void select(unsigned index)
{
    asm volatile("mtc0 %z0, $0; ehb" ::"Jr"(index));
}

/* The index of the entry for an EntryHi value; negative when there is none. */
static int probe(std::uint32_t hi)
{
    int index;
    write_entryhi(hi);
    asm volatile("tlbp; ehb; mfc0 %0, $0" : "=r"(index)::"memory");
    return index;
}

static void read_selected()
{
    asm volatile("tlbr; ehb" ::: "memory");
}

static void write_selected()
{
    // The leading ehb is for write_entrylos(), which has no barrier of its own: its values must
    // have arrived before the entry is written.
    asm volatile("ehb; tlbwi; ehb" ::: "memory");
}

static void write_random()
{
    asm volatile("ehb; tlbwr; ehb" ::: "memory");
}

/* Addresses of the unmapped window, one for each index: never looked up, never alike. */
static void invalidate_entry(unsigned index)
{
    select(index);
    write_entrylos(0, 0);
    write_entryhi(MIPS_KSEG0_START + (index << 13));
    write_selected();
}

namespace
{

/* Interrupts are off and the current address space is remembered for as long as this lives. */
class tlb_guard
{
public:
    tlb_guard() : entryhi_(read_entryhi()) {}
    ~tlb_guard() { write_entryhi(entryhi_); }
    tlb_guard(const tlb_guard &) = delete;
    tlb_guard &operator=(const tlb_guard &) = delete;

private:
    // Declared before entryhi_, so interrupts are off before EntryHi is read. On the way out the
    // destructor's body restores EntryHi first, and only then does this member let interrupts in
    // again.
    interrupts_off closed_;
    std::uint32_t entryhi_;
};

/* Reading an entry loads its page size too; everybody else relies on 4 KiB frames. */
class page_mask_guard
{
public:
    page_mask_guard() { asm volatile("mfc0 %0, $5" : "=r"(page_mask_)); }
    ~page_mask_guard() { mips3_cp0_pg_mask_write(page_mask_); }
    page_mask_guard(const page_mask_guard &) = delete;
    page_mask_guard &operator=(const page_mask_guard &) = delete;

private:
    std::uint32_t page_mask_;
};

} // namespace

extern "C" {

std::uint32_t mips32r2_tlb_get_asid()
{
    return read_entryhi() & ASID_MASK;
}

void mips32r2_tlb_set_asid(std::uint32_t asid)
{
    write_entryhi(asid & ASID_MASK);
}

bool mips32r2_tlb_update_addr(vaddr_t va, std::uint32_t asid, std::uint32_t pte, bool insert)
{
    tlb_guard guard;
    // For 0x00401234 and address space 5 the value is 0x00400005: the low 13 bits of the address
    // give way to the ASID.
    int index = probe((va & VPN_MASK) | (asid & ASID_MASK));
    if (index < 0 && !insert)
        return false;
    write_entrylos(pte_for_tlb(pte), pte_for_tlb(pte) + NEXT_FRAME);
    // A successful probe has left the index in the Index register and the address in EntryHi, so
    // neither is set again. Without a match EntryHi still serves the random write, which spares
    // the wired entries.
    if (index >= 0)
        write_selected();
    else
        write_random();
    return true;
}

void mips32r2_tlb_invalidate_addr(vaddr_t va, std::uint32_t asid)
{
    tlb_guard guard;
    int index = probe((va & VPN_MASK) | (asid & ASID_MASK));
    if (index >= 0)
        invalidate_entry(unsigned(index));
}

void mips32r2_tlb_invalidate_asids(std::uint32_t low, std::uint32_t high)
{
    tlb_guard guard;
    page_mask_guard page_mask;
    unsigned count = mips_options.mips_num_tlb_entries;
    for (unsigned index = mips3_cp0_wired_read(); index < count; index++) {
        select(index);
        read_selected();
        std::uint32_t asid = read_entryhi() & ASID_MASK;
        // Reading an entry gives its global bit in both halves, so one half is enough. A global
        // entry stays, whatever ASID its EntryHi shows.
        if (!(read_entrylo1() & PTE_G) && asid >= low && asid <= high) {
            // read_selected() has loaded the page size of the old entry, and the invalid one must
            // not inherit it.
            mips3_cp0_pg_mask_write(0);
            invalidate_entry(index);
        }
    }
}

/* Global entries map the kernel, which is the same everywhere. */
void mips32r2_tlb_invalidate_globals() {}

void mips32r2_tlb_invalidate_all()
{
    tlb_guard guard;
    page_mask_guard page_mask;
    // Once is enough here, since the loop reads no entries that could change it.
    mips3_cp0_pg_mask_write(0);
    unsigned count = mips_options.mips_num_tlb_entries;
    for (unsigned index = mips3_cp0_wired_read(); index < count; index++)
        invalidate_entry(index);
}

unsigned mips32r2_tlb_record_asids(std::uint32_t *bitmap, std::uint32_t maximum)
{
    tlb_guard guard;
    page_mask_guard page_mask;
    unsigned marked = 0;
    unsigned count = mips_options.mips_num_tlb_entries;
    for (unsigned index = mips3_cp0_wired_read(); index < count; index++) {
        select(index);
        read_selected();
        std::uint32_t asid = read_entryhi() & ASID_MASK;
        // The limit also keeps the index within the caller's bitmap: ASID 40 is bit 8 of word 1,
        // and a maximum of 255 needs eight words. Entries emptied by invalidate_entry() have ASID
        // 0 without the global bit, and so mark address space 0.
        if ((read_entrylo1() & PTE_G) || asid > maximum)
            continue;
        std::uint32_t &word = bitmap[asid >> 5];
        std::uint32_t bit = std::uint32_t{1} << (asid & 31);
        marked += !(word & bit);
        word |= bit;
    }
    return marked;
}

void mips32r2_tlb_read_entry(unsigned index, tlbmask *entry)
{
    tlb_guard guard;
    page_mask_guard page_mask;
    select(index);
    read_selected();
    // The registers are copied out while they still hold the entry; the guards overwrite EntryHi
    // and PageMask on return.
    entry->tlb_hi = read_entryhi();
    entry->tlb_lo1 = read_entrylo1();
    asm volatile("mfc0 %0, $2" : "=r"(entry->tlb_lo0));
    asm volatile("mfc0 %0, $5" : "=r"(entry->tlb_mask));
}

void mips32r2_tlb_write_entry(int index, const tlbmask *entry)
{
    tlb_guard guard;
    page_mask_guard page_mask;
    write_entrylos(entry->tlb_lo0, entry->tlb_lo1);
    write_entryhi(entry->tlb_hi);
    if (index == -1)
        return write_random();
    select(unsigned(index));
    mips3_cp0_pg_mask_write(entry->tlb_mask);
    write_selected();
}

std::uint32_t mips3_cp0_tlb_page_mask_probe()
{
    std::uint32_t implemented;
    page_mask_guard page_mask;
    // Mask bits that the processor lacks read back as zero, so what remains is the set it
    // implements.
    mips3_cp0_pg_mask_write(0x1fffe000);
    asm volatile("mfc0 %0, $5" : "=r"(implemented));
    return implemented;
}
}
