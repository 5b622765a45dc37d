/*
 * Exercises the page allocator on the machine's own free memory: how deep each kind of caller may
 * dig, clearing while idle, and the choice of colours. Pages are taken without an owner, kept on a
 * list or in an array, and given back before a test ends. Two tests compare the count of free
 * pages before and after, so a lost page shows up.
 */
#include "abi/errno.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/pages.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/pmap_md.h"
#include "uvm/map/map.h"
#include "uvm/page/page.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

// Stops at the first refusal, so how many pages stay free depends on the caller's rights at that
// moment.
static void take_all(pglist *list)
{
    while (vm_page *pg = uvm_pagealloc(nullptr, 0, nullptr, 0))
        list->push_front(pg);
}

KTEST(exhausted_memory_leaves_the_reserves_and_comes_back)
{
    const int available = settled_free_pages();
    const unsigned flags = curlwp->l_flag;
    pglist pages, more;

    // Without LW_SYSTEM the allocator does not add PGA_USE_RESERVE, and refuses once 5 pages,
    // resv_kernel, are left.
    curlwp->l_flag = flags & ~LW_SYSTEM;
    take_all(&pages);
    KCHECK_EQ(uvm_availmem(false), uvmexp.resv_kernel);
    // Now the reserve is open down to resv_pg, so 4 more pages come and 1 stays.
    curlwp->l_flag = flags | LW_SYSTEM;
    take_all(&pages);
    KCHECK_EQ(uvm_availmem(false), uvmexp.resv_pg);
    KCHECK_EQ(uvm_pglistalloc(PAGE_SIZE, 0, ~uvm_paddr_t{0}, 0, 0, &more, 1, false), ENOMEM);
    lwp *const daemon = uvm.pagedaemon_lwp;
    // Only the page daemon may take the last page, so this thread poses as it for a moment.
    uvm.pagedaemon_lwp = curlwp;
    take_all(&pages);
    KCHECK_EQ(uvm_availmem(false), 0);
    uvm.pagedaemon_lwp = daemon;
    curlwp->l_flag = flags;

    uvm_pglistfree(&pages);
    KCHECK_EQ(settled_free_pages(), available);
}

/* So that programs find them ready. */
KTEST(free_pages_are_cleared_while_nothing_runs)
{
    static constexpr unsigned PAGES = 16;
    vm_page *pages[PAGES];

    for (vm_page *&pg : pages) {
        pg = uvm_pagealloc(nullptr, 0, nullptr, 0);
        // Filled with ones, so that zeroes found later must come from clearing.
        memset(reinterpret_cast<void *>(pmap_md_pool_phystov(uvm_vm_page_to_phys(pg))), 0xff,
               PAGE_SIZE);
    }
    for (vm_page *pg : pages)
        uvm_pagefree(pg);
    kpause("idle", false, 20, nullptr); /* others may come first */
    // Allocation drops PG_ZERO, so the flag must have been set since the pages were freed.
    for (const vm_page *pg : pages)
        KCHECK(pg->flags & PG_ZERO);
    for (vm_page *&pg : pages) {
        // For a page with PG_ZERO the allocator skips its own clearing, so this also tests the
        // idle work.
        pg = uvm_pagealloc(nullptr, 0, nullptr, PGA_ZERO);
        const auto *words =
            reinterpret_cast<const int *>(pmap_md_pool_phystov(uvm_vm_page_to_phys(pg)));
        for (unsigned i = 0; i < PAGE_SIZE / sizeof(int); i++)
            KREQUIRE(words[i] == 0);
    }
    for (vm_page *pg : pages)
        uvm_pagefree(pg);
}

KTEST(pages_come_in_the_colour_of_their_offset)
{
    const int available = settled_free_pages();
    pglist pages;

    uvm_page_recolor(8);
    const int left = settled_free_pages();
    KCHECK(left == available || left == available - 1); /* which holds the longer lists */
    KCHECK_EQ(uvmexp.ncolors, 8);
    uvm_page_recolor(4); /* never fewer */
    KCHECK_EQ(uvmexp.ncolors, 8);

    for (unsigned i = 0; i < 100; i++) {
        vm_page *pg = uvm_pagealloc(nullptr, ptoa(i), nullptr, UVM_FLAG_COLORMATCH);
        KREQUIRE(pg);
        // Offset page 13 asks for colour 13 & 7 = 5, so the frame number must leave 5 as well.
        KCHECK_EQ(atop(pg->phys_addr) % 8, i % 8);
        KCHECK(uvm_phys_to_vm_page(uvm_vm_page_to_phys(pg)) == pg);
        pages.push_front(pg);
    }
    /* Without a wish they take turns. */
    vm_page *first = uvm_pagealloc(nullptr, 0, nullptr, 0);
    // The CPU's next_color moved on by one with the first page, and wraps from 7 to 0.
    vm_page *second = uvm_pagealloc(nullptr, 0, nullptr, 0);
    KCHECK_EQ((atop(first->phys_addr) + 1) % 8, atop(second->phys_addr) % 8);
    pages.push_front(first);
    pages.push_front(second);

    take_all(&pages); /* also when only some colours are left */
    // Not an exact count: a system thread gets below resv_kernel.
    KCHECK(uvm_availmem(false) <= uvmexp.resv_kernel);
    uvm_pglistfree(&pages);
    KCHECK_EQ(settled_free_pages(), left);
}
