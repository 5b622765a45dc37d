/*
 * Tests extents against a simple model, a table of known results and a storage of fixed size. The
 * random test keeps one flag for each number in `taken`, changes flags and extent together, and
 * compares them after each step. When a search fails, it tries every start by hand to prove that
 * none would do. The other tests use extents of their own and leave the flags alone.
 */
#include "abi/errno.h"
#include "kern/alloc/extent.h"
#include "kern/test/ktest.h"
#include <initializer_list>

static constexpr unsigned SPACE = 512;
static constexpr unsigned long BASE = 0x1000;
static bool taken[SPACE];

static bool all(bool wanted, unsigned long first, unsigned long count)
{
    // A count of 0 is true for either value, which check_extent needs when a region touches an end
    // of the extent.
    for (unsigned long i = 0; i < count; i++)
        if (taken[first + i] != wanted)
            return false;
    return true;
}

static void set(unsigned long first, unsigned long count, bool to)
{
    for (unsigned long i = 0; i < count; i++)
        taken[first + i] = to;
}

/* Regions are exactly the runs that are taken. */
static void check_extent(const extent *ex)
{
    unsigned long at = 0;
    for (extent_region &region : ex->ex_regions) {
        unsigned long start = region.er_start - BASE, end = region.er_end - BASE;
        // The start must lie strictly above `at`, since touching regions should have been merged:
        // [0, 9] followed by [10, 14] fails with both at 10. Only a region at the very beginning
        // has no gap before it.
        KCHECK(start == 0 || start > at);
        KCHECK(all(false, at, start - at));
        KCHECK(all(true, start, end - start + 1));
        at = end + 1;
    }
    KCHECK(all(false, at, SPACE - at));
}

struct request {
    unsigned long size, alignment, skew, boundary, low, high;
};

static bool allows(const request &r, unsigned long first)
{
    // `first` counts from BASE. Alignment applies to the real address, but boundaries count from
    // the start of the extent, so there the offset is used. With boundary 32, four numbers from 30
    // fail, as 30 / 32 is 0 and 33 / 32 is 1.
    return first >= r.low && first + r.size - 1 <= r.high &&
           (BASE + first - r.skew) % r.alignment == 0 &&
           (r.boundary == 0 || first / r.boundary == (first + r.size - 1) / r.boundary);
}

static void allocate_somewhere(extent *ex)
{
    request r = {.size = 1 + ktest_random() % 20, .alignment = 1u << ktest_random() % 6};
    r.skew = ktest_random() % r.alignment;
    // 32 is not below the largest size, 20; a smaller boundary than the size would panic.
    r.boundary = ktest_random() % 2 ? 0 : 32;
    r.low = ktest_random() % (SPACE - 20);
    // The window holds at least the size and ends at SPACE - 1 at most, so the request is always a
    // valid one.
    r.high = r.low + r.size - 1 + ktest_random() % (SPACE - r.low - r.size + 1);
    int fast = ktest_random() % 2 ? EX_FAST : 0;
    unsigned long result;
    int error = extent_alloc_subregion(ex,
                                       {.size = r.size,
                                        .alignment = r.alignment,
                                        .skew = r.skew,
                                        .boundary = r.boundary,
                                        .substart = BASE + r.low,
                                        .subend = BASE + r.high},
                                       fast, &result);
    if (error == 0) {
        unsigned long first = result - BASE;
        KCHECK(allows(r, first) && all(false, first, r.size));
        set(first, r.size, true);
        return;
    }
    KCHECK_EQ(error, EAGAIN);
    for (unsigned long first = r.low; first + r.size - 1 <= r.high; first++)
        KCHECK(!(allows(r, first) && all(false, first, r.size)));
}

KTEST(random_requests_agree_with_a_row_of_flags)
{
    extent *ex = extent_create("random", BASE, BASE + SPACE - 1, nullptr, 0, EX_WAITOK);
    for (unsigned step = 0; step < 6000; step++) {
        // At most 495 + 16 = 511, so the run stays inside the row.
        unsigned long first = ktest_random() % (SPACE - 16), count = 1 + ktest_random() % 16;
        if (ktest_random() % 3 == 0) {
            allocate_somewhere(ex);
        } else if (all(true, first, count)) {
            // Merging makes a run of taken numbers part of one region, whichever allocations it
            // came from, so freeing it must work.
            KCHECK_EQ(extent_free(ex, BASE + first, count, 0), 0);
            set(first, count, false);
        } else {
            // A run that is only partly free must be refused and leave everything as it was.
            bool free = all(false, first, count);
            KCHECK_EQ(extent_alloc_region(ex, BASE + first, count, 0), free ? 0 : EAGAIN);
            if (free)
                set(first, count, true);
        }
        check_extent(ex);
    }
    extent_destroy(ex);
}

KTEST(search_takes_the_tightest_gap_or_the_first)
{
    // `busy` holds start and size; size 0 is an unused entry. The last case ends at the highest
    // address, where one more would wrap in 32 bits.
    static constexpr struct {
        unsigned long end, busy[2][2];
        unsigned long size, alignment, skew, boundary;
        int flags;
        unsigned long result;
    } cases[] = {
        {0xffff, {}, 0x20, 0x100, 0x10, 0, 0, 0x10},
        {0xffff, {{0, 0xc00}}, 0x800, 0x100, 0, 0x1000, 0, 0x1000},
        {0x7ff, {{0x300, 0x100}, {0x500, 0x300}}, 0x100, 1, 0, 0, 0, 0x400},
        {0x7ff, {{0x300, 0x100}, {0x500, 0x300}}, 0x100, 1, 0, 0, EX_FAST, 0},
        {~0ul, {{0, 0xfffff000}}, 0x1000, 0x1000, 0, 0, 0, 0xfffff000},
    };
    for (auto &c : cases) {
        extent *ex = extent_create("search", 0, c.end, nullptr, 0, EX_WAITOK);
        for (auto &busy : c.busy)
            if (busy[1])
                KCHECK_EQ(extent_alloc_region(ex, busy[0], busy[1], 0), 0);
        // None of the expected results is 1, so a result that was not written shows up.
        unsigned long result = 1;
        KCHECK_EQ(extent_alloc(ex, {c.size, c.alignment, c.skew, c.boundary}, c.flags, &result), 0);
        KCHECK_EQ(result, c.result);
        extent_destroy(ex);
    }
}

KTEST(fixed_storage_can_be_used_up_and_emptied)
{
    alignas(8) static char storage[EXTENT_FIXED_STORAGE_SIZE(3)];
    for (int early : {0, int{EX_EARLY}}) {
        extent *ex = extent_create("fixed", 0, 99, storage, sizeof(storage), early);
        // The gaps between the ranges prevent merging, so each one uses up a descriptor.
        for (unsigned long start : {0, 20, 40})
            KCHECK_EQ(extent_alloc_region(ex, start, 10, EX_NOWAIT), 0);
        KCHECK_EQ(extent_alloc_region(ex, 60, 10, EX_NOWAIT), ENOMEM);
        KCHECK_EQ(extent_free(ex, 22, 5, EX_NOWAIT), ENOMEM); /* would make a fourth */
        KCHECK_EQ(extent_alloc_region(ex, 60, 10, EX_MALLOCOK), 0);
        KCHECK_EQ(extent_free(ex, 22, 5, EX_MALLOCOK), 0);
        // Whole regions need no descriptor to be freed. [20, 21] and [27, 29] remain for
        // extent_destroy, the second in a descriptor from the pool.
        for (unsigned long start : {0, 40, 60})
            KCHECK_EQ(extent_free(ex, start, 10, EX_NOWAIT), 0);
        extent_destroy(ex);
    }
}
