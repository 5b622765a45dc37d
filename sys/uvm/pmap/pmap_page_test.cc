/*
 * Drives the mapping layer through its public calls and compares the results with its books: table
 * entries, resident and wired counts, records taken from the pool, and page attributes. Cases that
 * need memory take a fresh page, and those at user addresses a map of their own, which must be
 * empty before pmap_destroy() because that asserts a resident count of 0. Some change state that
 * the whole kernel shares, such as the page daemon's pointer or the cache masks, and put it back
 * before they end.
 */
#include "abi/errno.h"
#include "arch/mips/trap/trap.h"
#include "kern/cpu/info.h"
#include "kern/test/ktest.h"
#include "uvm/pmap/pv_entries.h"
#include "uvm/uvm.h"
#include <initializer_list>

static constexpr vm_prot_t READ_WRITE = VM_PROT_READ | VM_PROT_WRITE;
// The start of a 16 MiB segment: 0x10000000 >> 24 is 16 and the low 24 bits are 0. VA + NBSEG
// therefore needs a page table of its own.
static constexpr vaddr_t VA = 0x10000000;

static volatile std::uint32_t &word_at(vaddr_t va)
{
    return *reinterpret_cast<volatile std::uint32_t *>(va);
}

/* The kernel's own map fills up from below. */
static vaddr_t kernel_address(int page)
{
    // Page 0 lies 16 pages below the end and page 15 is the last one, so the argument must stay
    // within 0 to 15.
    return pmap_limits.virtual_end - (16 - page) * PAGE_SIZE;
}

namespace
{

/* A page, and its address in physical memory. */
struct test_page {
    vm_page *pg = uvm_pagealloc(nullptr, 0, nullptr, PGA_ZERO);
    // Members are initialised in the order of their declaration, so pg has to stand before pa.
    uvm_paddr_t pa = uvm_vm_page_to_phys(pg);

    ~test_page()
    {
        // The page must be unmapped before it is freed. Mappings made by pmap_kenter_pa() survive
        // this call, so a case that makes one removes it itself.
        pmap_page_protect(pg, VM_PROT_NONE);
        uvm_pagefree(pg);
    }
};

} // namespace

static unsigned cache_attribute(pmap *map, vaddr_t va)
{
    // The address needs a page table, since the lookup gives null without one.
    return *pmap_pte_lookup(map, va) & PTE_CACHE;
}

KTEST(kernel_tables_made_late_are_global_and_end_with_the_address_space)
{
    vaddr_t limit = pmap_curmaxkvaddr;
    vaddr_t last = VM_MAX_KERNEL_ADDRESS - PAGE_SIZE;
    test_page page;

    KCHECK_EQ(pmap_growkernel(limit - 1), limit);
    // Tables come in whole segments: one byte beyond the limit adds 16 MiB, one byte below it adds
    // nothing.
    KCHECK_EQ(pmap_growkernel(limit + 1), limit + NBSEG);
    // Rounded up to a segment this would be 0x100000000, which does not fit in 32 bits; the result
    // has to stop at the end of the kernel's addresses.
    KCHECK_EQ(pmap_growkernel(0xfffffffe), VM_MAX_KERNEL_ADDRESS);
    KCHECK_EQ(pmap_growkernel(VM_MAX_KERNEL_ADDRESS), VM_MAX_KERNEL_ADDRESS);
    // An invalid kernel entry still carries PTE_G. A MIPS TLB entry holds two pages and is global
    // only if both halves say so, so a plain 0 would spoil its neighbour.
    KCHECK_EQ(*pmap_pte_lookup(pmap_kernel(), limit), PTE_G);

    pmap_kenter_pa(last, page.pa, READ_WRITE, 0);
    word_at(last) = 77;
    KCHECK_EQ(word_at(pmap_md_pool_phystov(page.pa)), 77);
    // The range crosses from one table into the next, passes over many entries that map nothing,
    // and ends at VM_MAX_KERNEL_ADDRESS.
    pmap_kremove(last - NBSEG, NBSEG + PAGE_SIZE);
    KCHECK_EQ(*pmap_pte_lookup(pmap_kernel(), last), PTE_G);
}

/* Not even the reserve has a page, neither for a table nor for a record of a mapping. */
KTEST(without_memory_a_mapping_fails_and_leaves_nothing)
{
    test_page page;
    pmap *map = pmap_create();
    unsigned pv_entries = pv_entries_out();
    pglist all;

    // This makes the table for the segment and uses the record embedded in the page. Later
    // mappings in the same segment need one record from the pool each, and no table.
    KCHECK_EQ(pmap_enter(map, VA, page.pa, VM_PROT_READ, PMAP_CANFAIL), 0);
    int available = uvm_availmem(false);
    lwp *pagedaemon = uvm.pagedaemon_lwp;
    uvm.pagedaemon_lwp = curlwp;
    while (vm_page *pg = uvm_pagealloc(nullptr, 0, nullptr, PGA_USE_RESERVE))
        all.push_front(pg);

    int tables = map->pm_uobject.uo_npages;
    KCHECK_EQ(pmap_enter(map, VA + NBSEG, page.pa, VM_PROT_READ, PMAP_CANFAIL), ENOMEM);
    KCHECK_EQ(map->pm_uobject.uo_npages, tables);
    int more = 0;
    // Wired mappings are not dropped as surplus, so the number of successful calls stays equal to
    // the number of new mappings.
    while (pmap_enter(map, VA + (more + 1) * PAGE_SIZE, page.pa, VM_PROT_READ,
                      PMAP_CANFAIL | PMAP_WIRED) == 0)
        more++;
    KCHECK_EQ(pmap_resident_count(map), more + 1);
    // With 200 further mappings there are 201 resident pages but 200 records, because the first is
    // embedded.
    KCHECK_EQ(pv_entries_out(), pv_entries + more);
    /* What is mapped already needs no more memory. */
    KCHECK_EQ(pmap_enter(map, VA, page.pa, READ_WRITE, PMAP_CANFAIL), 0);

    // The real page daemon gets its place back before the pages are returned.
    uvm.pagedaemon_lwp = pagedaemon;
    uvm_pglistfree(&all);
    KCHECK_EQ(uvm_availmem(false), available);
    pmap_page_protect(page.pg, VM_PROT_NONE);
    KCHECK_EQ(pmap_resident_count(map), 0);
    KCHECK_EQ(pv_entries_out(), pv_entries);
    pmap_destroy(map);
}

/* All of them are walked with interrupts off. Old ones go, unless they are wired. */
KTEST(a_page_has_only_so_many_mappings)
{
    constexpr int ALL = 2 * PMAP_MOST_MAPPINGS, NEWEST = 32;
    test_page page;
    pmap *map = pmap_create();
    const unsigned pv_entries = pv_entries_out();

    for (int round = 0; round < 2; round++) {
        for (int i = 0; i < ALL; i++) {
            // 64 of the 1024 mappings are wired, well below the limit, so there are enough others
            // to drop.
            const bool wired = i % 16 == 0;
            KCHECK_EQ(pmap_enter(map, VA + i * PAGE_SIZE, page.pa, READ_WRITE,
                                 wired ? unsigned{PMAP_WIRED} : 0),
                      0);
            // The embedded mapping is not in this count: a full page has 513.
            KCHECK(page.pg->mdpage.mdpg_more <= PMAP_MOST_MAPPINGS);
        }
        int there = 0;
        for (int i = 0; i < ALL; i++) {
            const bool mapped = pmap_extract(map, VA + i * PAGE_SIZE, nullptr);
            // Number 16 is wired and number 1000 is among the newest 32, so both must be there;
            // number 5 may be gone.
            KCHECK(mapped || (i % 16 != 0 && i < ALL - NEWEST));
            there += mapped;
        }
        KCHECK_EQ(pmap_resident_count(map), there);
        KCHECK_EQ(pmap_wired_count(map), ALL / 16);
        KCHECK_EQ(pv_entries_out(), pv_entries + there - 1);
        // The first round empties the page's list, the second walks the addresses and meets the
        // holes that dropped mappings left.
        if (round == 0)
            pmap_page_protect(page.pg, VM_PROT_NONE);
        else
            pmap_remove(map, VA, VA + ALL * PAGE_SIZE);
        KCHECK_EQ(pmap_resident_count(map), 0);
        KCHECK_EQ(pv_entries_out(), pv_entries);
        KCHECK_EQ(page.pg->mdpage.mdpg_more, 0);
    }
    pmap_destroy(map);
}

/* Whoever may only read a device's registers must not write to them. */
KTEST(registers_keep_their_protection_and_stay_uncached)
{
    constexpr uvm_paddr_t REGISTERS = 0x18020000;
    pmap *map = pmap_create();

    pmap_enter(map, VA, REGISTERS, VM_PROT_READ, 0);
    KCHECK_EQ(*pmap_pte_lookup(map, VA), pte_frame(REGISTERS) | PTE_V | PTE_UNCACHED | PTE_RO);
    pmap_enter(map, VA, REGISTERS, READ_WRITE, 0);
    // A device has no page whose first store must be noticed, so the entry is writable at once.
    KCHECK_EQ(*pmap_pte_lookup(map, VA), pte_frame(REGISTERS) | PTE_V | PTE_UNCACHED | PTE_D);
    pmap_remove(map, VA, VA + PAGE_SIZE);
    pmap_destroy(map);
}

/* The page daemon was faster than the answer to the exception. */
KTEST(a_first_store_to_a_page_that_was_just_taken_away_is_a_fault)
{
    test_page page;
    vaddr_t va = kernel_address(0);

    pmap_enter(pmap_kernel(), va, page.pa, READ_WRITE, 0);
    pmap_page_protect(page.pg, VM_PROT_NONE);
    // The entry is invalid by now. Making it writable would revive a mapping that is gone, so the
    // answer must be false.
    KCHECK(!emulate_dirty_bit(va, true));
    pmap_enter(pmap_kernel(), va, page.pa, READ_WRITE, 0);
    KCHECK(emulate_dirty_bit(va, true));
    KCHECK(pmap_is_modified(page.pg));
}

KTEST(a_proposed_address_moves_to_the_nearest_of_the_colour)
{
    constexpr vaddr_t MASK = 3 * PAGE_SIZE;

    mips_cache_info.mci_cache_prefer_mask = MASK;
    for (int i = 0; i < 64; i++) {
        vaddr_t proposed = VA + i % 4 * PAGE_SIZE;
        // Bits 0 and 1 of i choose the proposed colour, bits 2 and 3 the wanted one, bit 5 the
        // direction. The high bit of the offset must not matter.
        voff_t offset = voff_t(i / 4 % 4 * PAGE_SIZE) + (voff_t{1} << 40);
        bool topdown = i & 32;
        vaddr_t va = proposed;
        pmap_prefer(offset, &va, PAGE_SIZE, topdown);
        KCHECK_EQ((va ^ vaddr_t(offset)) & MASK, 0);
        // With i = 6 the address goes from colour 2 up three pages to colour 1; with i = 38 it
        // goes down one. A step the wrong way wraps the unsigned difference and fails.
        KCHECK((topdown ? proposed - va : va - proposed) <= MASK);
    }
    mips_cache_info.mci_cache_prefer_mask = 0;
}

/* `jr ra` with `li v0, n` behind it. */
static void write_function(vaddr_t va, unsigned n)
{
    word_at(va) = 0x03e00008;
    // This stands in the delay slot and runs before the return takes effect. The immediate is
    // sign-extended, so n must be below 0x8000.
    word_at(va + 4) = 0x24020000 | n;
}

KTEST(code_is_seen_by_the_instruction_cache_when_it_is_mapped)
{
    test_page page;
    vaddr_t direct = pmap_md_pool_phystov(page.pa), va = kernel_address(0);
    auto *function = reinterpret_cast<int (*)()>(va);

    for (int n : {1, 2}) {
        write_function(direct, unsigned(n));
        pmap_enter(pmap_kernel(), va, page.pa, VM_PROT_READ | VM_PROT_EXECUTE, VM_PROT_EXECUTE);
        KCHECK_EQ(function(), n);
        KCHECK(page.pg->mdpage.mdpg_attrs & VM_PAGEMD_EXECPAGE);
        // Without its last mapping the page loses the mark, so the next executable mapping
        // synchronises the caches again. Otherwise round 2 could still return 1.
        pmap_page_protect(page.pg, VM_PROT_NONE);
        KCHECK(!(page.pg->mdpage.mdpg_attrs & VM_PAGEMD_EXECPAGE));
    }
}

/* Files are written through mappings that stay. Some look at the code before they run it. */
KTEST(code_that_was_changed_since_it_ran_is_seen_by_the_instruction_cache)
{
    constexpr vm_prot_t EXECUTABLE = VM_PROT_READ | VM_PROT_EXECUTE;
    test_page page;
    const vaddr_t va = kernel_address(0), window = kernel_address(1);
    auto *function = reinterpret_cast<int (*)()>(va);

    for (bool looks_first : {false, true}) {
        for (int n : {1, 2, 3}) {
            pmap_enter(pmap_kernel(), window, page.pa, READ_WRITE, VM_PROT_WRITE);
            write_function(window, unsigned(n));
            if (looks_first) {
                pmap_enter(pmap_kernel(), va, page.pa, VM_PROT_READ, VM_PROT_READ);
                pmap_protect(pmap_kernel(), va, va + PAGE_SIZE, EXECUTABLE);
            } else {
                pmap_enter(pmap_kernel(), va, page.pa, EXECUTABLE, VM_PROT_EXECUTE);
            }
            KCHECK_EQ(function(), n);
            // The window stays, so the page is still mapped and its attributes are not reset by a
            // last unmapping, unlike in the case above.
            pmap_remove(pmap_kernel(), va, va + PAGE_SIZE);
        }
    }
}

/* Pages that are there already need no fault to be run. */
KTEST(code_that_becomes_executable_is_seen_by_the_instruction_cache)
{
    test_page page;
    const vaddr_t va = kernel_address(0);
    auto *function = reinterpret_cast<int (*)()>(va);

    for (int n : {1, 2, 3, 4}) {
        // Odd rounds take write permission away as execution is added, even rounds keep both.
        const vm_prot_t writable = n % 2 ? VM_PROT_NONE : VM_PROT_WRITE;
        pmap_enter(pmap_kernel(), va, page.pa, READ_WRITE, VM_PROT_WRITE);
        write_function(va, unsigned(n));
        pmap_protect(pmap_kernel(), va, va + PAGE_SIZE, VM_PROT_READ | VM_PROT_EXECUTE | writable);
        KCHECK_EQ(function(), n);
    }
}

/* The processor's caches do not alias; here they are said to, in the lowest bit of the frame. */
class pretended_aliases
{
public:
    pretended_aliases()
    {
        // One bit makes two colours, those of even and odd page frames. The windows set below are
        // two pages apart, so each has a page of either colour.
        mips_cache_info.mci_cache_alias_mask = pmap_page_cache_alias_mask = PAGE_SIZE;
        mips_cache_info.mci_cache_virtual_alias = true;
        curcpu()->ci_pmap_srcbase = kernel_address(0);
        curcpu()->ci_pmap_dstbase = kernel_address(2);
    }
    ~pretended_aliases()
    {
        mips_cache_info.mci_cache_alias_mask = pmap_page_cache_alias_mask = 0;
        mips_cache_info.mci_cache_virtual_alias = false;
        curcpu()->ci_pmap_srcbase = curcpu()->ci_pmap_dstbase = 0;
    }
};

KTEST(a_page_is_uncached_while_it_has_two_colours)
{
    test_page page;
    pmap *map = pmap_create();
    unsigned pv_entries = pv_entries_out();
    pretended_aliases aliases;
    const vaddr_t kernel = kernel_address(8);

    auto check = [&](std::initializer_list<vaddr_t> mapped, unsigned attribute) {
        // User and kernel addresses may be mixed in one list; the address itself tells which map
        // to look in.
        for (vaddr_t va : mapped)
            KCHECK_EQ(cache_attribute(va < VM_MAXUSER_ADDRESS ? map : pmap_kernel(), va),
                      attribute);
        KCHECK_EQ(!!(page.pg->mdpage.mdpg_attrs & VM_PAGEMD_UNCACHED), attribute == PTE_UNCACHED);
    };

    pmap_enter(map, VA, page.pa, READ_WRITE, 0);
    pmap_enter(map, VA + 2 * PAGE_SIZE, page.pa, VM_PROT_READ, 0);
    check({VA, VA + 2 * PAGE_SIZE}, pte_cached());
    // VA and VA + 2 pages share a colour, this one differs. The entries that already exist must
    // change along with the new one.
    pmap_enter(map, VA + PAGE_SIZE, page.pa, VM_PROT_READ, 0);
    check({VA, VA + PAGE_SIZE, VA + 2 * PAGE_SIZE}, PTE_UNCACHED);
    pmap_remove(map, VA, VA + PAGE_SIZE);
    check({VA + PAGE_SIZE, VA + 2 * PAGE_SIZE}, PTE_UNCACHED);
    pmap_remove(map, VA + PAGE_SIZE, VA + 2 * PAGE_SIZE);
    // Only one colour is left, so caching comes back without the mapping being entered again.
    check({VA + 2 * PAGE_SIZE}, pte_cached());

    /* The kernel's own mapping counts too, and stays when all others are taken away. */
    pmap_kenter_pa(kernel + PAGE_SIZE, page.pa, READ_WRITE, 0);
    check({VA + 2 * PAGE_SIZE, kernel + PAGE_SIZE}, PTE_UNCACHED);
    pmap_page_protect(page.pg, VM_PROT_NONE);
    check({kernel + PAGE_SIZE}, pte_cached());
    pmap_kremove(kernel + PAGE_SIZE, PAGE_SIZE);
    KCHECK_EQ(page.pg->mdpage.mdpg_first.pv_pmap, nullptr);
    KCHECK_EQ(pv_entries_out(), pv_entries);
    pmap_destroy(map);
}

KTEST(a_page_of_the_other_colour_is_filled_through_a_window)
{
    test_page page;
    vaddr_t direct = pmap_md_pool_phystov(page.pa);
    pretended_aliases aliases;
    // Picks the page of the window whose colour is not that of the direct map.
    vaddr_t window = curcpu()->ci_pmap_dstbase + (~direct & PAGE_SIZE);

    word_at(direct) = 5;
    // The 5 has to reach memory, as a mapping of another colour would not find it in the cache.
    mips_cache_ops.pdcache_wbinv_range(direct, PAGE_SIZE);
    // An unmapped page has the colour of its last address, so this alone gives it the other one.
    page.pg->mdpage.mdpg_first.pv_va = direct ^ PAGE_SIZE;

    pt_entry_t replaced = 0;
    vaddr_t va = pmap_md_map_ephemeral_page(&page.pg->mdpage, READ_WRITE, &replaced);
    KCHECK_EQ(va, window);
    KCHECK_EQ(word_at(va), 5);
    pmap_md_unmap_ephemeral_page(&page.pg->mdpage, va, replaced);
    KCHECK_EQ(*pmap_pte_lookup(pmap_kernel(), window), PTE_G);

    pmap_zero_page(page.pa);
    KCHECK_EQ(word_at(direct), 0);
}
