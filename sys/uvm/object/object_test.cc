/*
 * Does random things to the pages of one object and keeps a plain table of what each place should
 * hold, then checks after every round that both agree. Each operation changes the object and the
 * table together. object_agrees compares lookups, counters and the clean and writeback state, and
 * walk_agrees compares a batched walk from a random place. The table and the object are static and
 * shared by the helpers, which expect the object's lock to be held for writing: the test takes it
 * before the first round and gives it up after the last page is freed.
 */
#include "kern/cpu/count.h"
#include "kern/test/ktest.h"
#include "kern/test/pages.h"
#include "uvm/object/aobj.h"
#include "uvm/object/object.h"
#include "uvm/page/page.h"
#include <array>

static constexpr unsigned COUNT = 70;

/* Scattered, so that the tree has several levels and gaps. */
static constexpr voff_t offset_of(unsigned i)
{
    // Runs of ten neighbouring pages, 1000 pages apart: 23 gives page 2003, and the last one, 69,
    // page 6009. Offsets rise with the index, which walk_agrees relies on.
    return voff_t(ptoa(std::uint64_t{i / 10} * 1000 + i % 10));
}

struct model {
    vm_page *pages[COUNT];
    bool writeback[COUNT];
};

static constinit model known = {};
static constinit uvm_object object = {};

static bool is_wanted(unsigned i, int flags)
{
    const vm_page *pg = known.pages[i];
    if (!pg || !(flags & UVM_PAGE_ARRAY_FILL_DIRTY))
        return pg;
    // A page not marked PG_CLEAN counts as dirty; a clean one is still wanted if writeback is
    // asked for and it has that mark.
    return !(pg->flags & PG_CLEAN) ||
           ((flags & UVM_PAGE_ARRAY_FILL_WRITEBACK) && known.writeback[i]);
}

/* Walk from a page on as the pagers do, and compare with the model. */
static bool walk_agrees(unsigned from, int flags)
{
    const int step = flags & UVM_PAGE_ARRAY_FILL_BACKWARD ? -1 : 1;
    uvm_page_array array;
    voff_t off = offset_of(from);
    unsigned i = from;

    uvm_page_array_init(&array, &object, flags);
    for (;;) {
        // Between 0 and 19 pages are asked for, so that batches end at different places; 0 means
        // as many as fit.
        vm_page *pg = uvm_page_array_fill_and_peek(&array, off, ktest_random() % 20);
        // Going backward from 0, the unsigned i wraps to a huge value, so this one comparison ends
        // the search at both ends.
        while (i < COUNT && !is_wanted(i, flags))
            i += step;
        if (pg != (i < COUNT ? known.pages[i] : nullptr))
            return false;
        if (!pg)
            break;
        uvm_page_array_advance(&array);
        off = pg->offset + step * voff_t(PAGE_SIZE);
        i += step;
        // Backward from offset 0 nothing is left, and a negative offset would become a huge page
        // index.
        if (off < 0)
            break;
    }
    uvm_page_array_fini(&array);
    return true;
}

static void add_or_remove(unsigned i)
{
    if (vm_page *pg = known.pages[i]) {
        uvm_pagefree(pg);
        known.pages[i] = nullptr;
    } else {
        known.pages[i] = uvm_pagealloc(&object, offset_of(i), nullptr, 0);
        // A fresh page has no mark, whatever the former one at this place had.
        known.writeback[i] = false;
    }
}

static void change(unsigned i)
{
    constexpr unsigned status[] = {UVM_PAGE_STATUS_UNKNOWN, UVM_PAGE_STATUS_CLEAN,
                                   UVM_PAGE_STATUS_DIRTY};
    vm_page *pg = known.pages[i];

    if (!pg)
        return;
    // Three times out of four the status changes, otherwise the writeback mark flips.
    if (ktest_random() % 4) {
        uvm_pagemarkdirty(pg, status[ktest_random() % 3]);
        return;
    }
    known.writeback[i] = !known.writeback[i];
    (known.writeback[i] ? uvm_obj_page_set_writeback : uvm_obj_page_clear_writeback)(pg);
}

/* To a free place of the same object. */
static void move(unsigned from, unsigned to)
{
    if (!known.pages[from] || known.pages[to])
        return;
    KCHECK_EQ(uvm_pagerealloc(known.pages[from], &object, offset_of(to)), 0);
    known.pages[to] = known.pages[from];
    known.pages[from] = nullptr;
    // The mark belongs to the place, not to the page, and does not move along. For the same reason
    // replace() leaves it as it is.
    known.writeback[to] = false;
}

/* By a page that has another status. */
static void replace(unsigned i)
{
    vm_page *oldpg = known.pages[i], *newpg;

    if (!oldpg || !(newpg = uvm_pagealloc(nullptr, 0, nullptr, 0)))
        return;
    if (ktest_random() % 2)
        uvm_pagemarkdirty(newpg, UVM_PAGE_STATUS_DIRTY);
    uvm_pagelock2(oldpg, newpg);
    uvm_pagereplace(oldpg, newpg);
    uvm_pageunlock2(oldpg, newpg);
    uvm_pagefree(oldpg);
    known.pages[i] = newpg;
}

// Indexed by what uvm_pagegetdirty returns: unknown, clean, dirty.
struct counts {
    std::int64_t of[3];
};

static counts count_anonymous()
{
    cpu_count_sync(false);
    return {{cpu_counts[CPU_COUNT_ANONUNKNOWN], cpu_counts[CPU_COUNT_ANONCLEAN],
             cpu_counts[CPU_COUNT_ANONDIRTY]}};
}

static bool object_agrees(const counts &before)
{
    // The counters must be those of the empty object plus one for each page, under its present
    // status.
    counts wanted = before;
    int npages = 0;
    // Both hold for an object without pages.
    bool clean = true, nowriteback = true;

    for (unsigned i = 0; i < COUNT; i++) {
        vm_page *pg = known.pages[i];
        if (uvm_pagelookup(&object, offset_of(i)) != pg)
            return false;
        if (!pg)
            continue;
        npages++;
        wanted.of[uvm_pagegetdirty(pg)]++;
        clean = clean && (pg->flags & PG_CLEAN);
        nowriteback = nowriteback && !known.writeback[i];
    }
    counts now = count_anonymous();
    for (int i = 0; i < 3; i++)
        if (now.of[i] != wanted.of[i])
            return false;
    return object.uo_npages == npages && uvm_obj_clean_p(&object) == clean &&
           uvm_obj_nowriteback_p(&object) == nowriteback;
}

KTEST(object_agrees_with_a_table)
{
    uvm_obj_init(&object, &aobj_pager, true, 1);
    const int free_before = settled_free_pages();
    rw_enter(object.vmobjlock, RW_WRITER);
    const counts before = count_anonymous();

    for (int round = 0; round < 4000; round++) {
        unsigned i = ktest_random() % COUNT;
        // Of eight draws one moves, one replaces, two add or remove and four change a page.
        switch (ktest_random() % 8) {
        case 0:
            move(i, ktest_random() % COUNT);
            break;
        case 1:
            replace(i);
            break;
        case 2:
        case 3:
            add_or_remove(i);
            break;
        default:
            change(i);
        }
        KREQUIRE(object_agrees(before));
        constexpr int walks[] = {
            0,
            UVM_PAGE_ARRAY_FILL_BACKWARD,
            UVM_PAGE_ARRAY_FILL_DIRTY,
            UVM_PAGE_ARRAY_FILL_DIRTY | UVM_PAGE_ARRAY_FILL_WRITEBACK,
            UVM_PAGE_ARRAY_FILL_DIRTY | UVM_PAGE_ARRAY_FILL_BACKWARD,
        };
        KREQUIRE(walk_agrees(ktest_random() % COUNT, walks[round % std::size(walks)]));
    }

    for (unsigned i = 0; i < COUNT; i++)
        if (known.pages[i])
            add_or_remove(i);
    rw_exit(object.vmobjlock);
    KCHECK_EQ(settled_free_pages(), free_before);
    uvm_obj_destroy(&object, true);
}
