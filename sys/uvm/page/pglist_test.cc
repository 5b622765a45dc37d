#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include "uvm/page/page.h"
#include "uvm/uvm.h"

/* A window of memory that only this test takes pages from. */
static constexpr unsigned PAGES = 64;

namespace
{

struct window {
    uvm_pfn_t start;
    bool free[PAGES];

    unsigned count_free() const
    {
        unsigned count = 0;
        for (bool each : free)
            count += each;
        return count;
    }

    bool has_run(unsigned num, unsigned align, unsigned boundary) const
    {
        for (unsigned at = 0; at + num <= PAGES; at++) {
            uvm_pfn_t first = start + at, last = first + num - 1;
            if (first % align || (boundary && first / boundary != last / boundary))
                continue;
            unsigned length = 0;
            while (length < num && free[at + length])
                length++;
            if (length == num)
                return true;
        }
        return false;
    }

    bool take(const pglist &list, unsigned num)
    {
        unsigned count = 0;
        for (const vm_page &pg : list) {
            std::size_t at = std::size_t(atop(pg.phys_addr) - start);
            if (at >= PAGES || !free[at] || (pg.flags & PG_FREE))
                return false;
            free[at] = false;
            count++;
        }
        return count == num;
    }
};

} // namespace

static constinit window pages = {};

static bool is_good_run(const pglist &list, unsigned num, unsigned align, unsigned boundary)
{
    uvm_pfn_t first = atop(list.first()->phys_addr), next = first;
    for (const vm_page &pg : list)
        if (atop(pg.phys_addr) != next++)
            return false;
    return first % align == 0 && (!boundary || first / boundary == (first + num - 1) / boundary);
}

static int allocate(unsigned num, unsigned align, unsigned boundary, int nsegs, pglist *list)
{
    return uvm_pglistalloc(ptoa(num), ptoa(pages.start), ptoa(pages.start + PAGES), ptoa(align),
                           ptoa(boundary), list, nsegs, false);
}

static void free_one(vm_page *pg)
{
    pages.free[std::size_t(atop(pg->phys_addr) - pages.start)] = true;
    uvm_pagefree(pg);
}

KTEST(lists_are_found_exactly_when_they_exist)
{
    const int available = uvm_availmem(false);
    pglist held, list;

    /* What was taken while the system started lies here and there at the beginning. */
    pages.start = (vm_physmem[0].avail_start + 100) & ~uvm_pfn_t{15};
    while (allocate(PAGES, 1, 0, PAGES, &held) != 0) {
        pages.start += 16;
        KREQUIRE(pages.start + PAGES <= vm_physmem[0].avail_end);
    }
    for (bool &each : pages.free)
        each = true;
    KREQUIRE(pages.take(held, PAGES));

    for (int round = 0; round < 3000; round++) {
        /* Free some at random, more at some times than at others. */
        for (vm_page &pg : held) {
            if (ktest_random() % 256 < 64u + round % 128) {
                held.remove(&pg);
                free_one(&pg);
            }
        }
        unsigned num = 1 + ktest_random() % (round & 1 ? 4 : 20);
        unsigned align = 1u << ktest_random() % 4;
        unsigned boundary = ktest_random() % 2 ? 0 : 1u << ktest_random() % 6;
        int nsegs = ktest_random() % 4 ? 1 : int(num);
        bool anywhere = num <= unsigned(nsegs) && align == 1 && boundary == 0;
        int wanted = boundary && boundary < num ? EINVAL
                     : anywhere                 ? (pages.count_free() >= num ? 0 : ENOMEM)
                     : pages.has_run(num, align, boundary) ? 0
                                                           : ENOMEM;

        int error = allocate(num, align, boundary, nsegs, &list);
        KREQUIRE(error == wanted);
        KREQUIRE(error != 0 || pages.take(list, num));
        KREQUIRE(error != 0 || anywhere || is_good_run(list, num, align, boundary));
        KREQUIRE(error == 0 || list.empty());
        held.splice_back(list);
    }
    uvm_pglistfree(&held);
    KCHECK_EQ(uvm_availmem(false), available);
}

KTEST(impossible_lists_are_refused_even_to_who_would_wait)
{
    const uvm_paddr_t start = ptoa(vm_physmem[0].avail_start);
    const uvm_paddr_t end = ptoa(uvm_physseg_get_highest_frame());
    pglist list;
    const struct {
        std::uint64_t size;
        uvm_paddr_t low, high;
        int nsegs, error;
    } requests[] = {
        {PAGE_SIZE, end, end + 100 * PAGE_SIZE, 1, EINVAL}, /* no memory there */
        {PAGE_SIZE, start, start, 1, EINVAL},
        {3 * PAGE_SIZE, start, start + 2 * PAGE_SIZE, 3, ENOMEM},
        {3 * PAGE_SIZE, start, start + 2 * PAGE_SIZE, 1, ENOMEM},
    };
    for (const auto &r : requests)
        KCHECK_EQ(uvm_pglistalloc(r.size, r.low, r.high, 0, 0, &list, r.nsegs, true), r.error);
    KCHECK_EQ(uvm_pglistalloc(1, start, end, 4096, 0, &list, 1, false), 0);
    KCHECK(list.first() == list.last());
    uvm_pglistfree(&list);
}

/* A device may need its buffer when pools have spread over all of memory. */
KTEST(pools_make_room_for_a_run)
{
    void *last = nullptr;
    pglist list;

    while (void *block = kmem_alloc(PAGE_SIZE / 2, KM_NOSLEEP)) {
        *static_cast<void **>(block) = last;
        last = block;
    }
    while (void *block = last) {
        last = *static_cast<void **>(block);
        kmem_free(block, PAGE_SIZE / 2);
    }
    KREQUIRE(uvm_pglistalloc(ptoa(256), 0, ~uvm_paddr_t{0}, 0, 0, &list, 1, true) == 0);
    uvm_pglistfree(&list);
}
