/*
 * Runs the table of physical segments through made-up page ranges: sorted loading, lookup,
 * walking, and taking pages from the ends. Each test first makes an empty_table, which sets the
 * real table aside and lets the test fill it from index 0; leaving the test puts the real one
 * back. The ranges are only numbers here, and no page behind them is touched.
 */
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"
#include "uvm/page/physseg.h"
#include "uvm/uvm.h"

namespace
{

uvm_physseg saved[VM_PHYSSEG_MAX];

/* An empty table as at boot, for as long as this lives. */
class empty_table
{
public:
    empty_table() : count_(vm_nphysseg), page_init_done_(uvm.page_init_done)
    {
        memcpy(saved, vm_physmem, sizeof saved);
        vm_nphysseg = 0;
        // Segments are loaded and shrunk in the state before pages have descriptors, so the tests
        // need this flag off.
        uvm.page_init_done = false;
    }
    ~empty_table()
    {
        memcpy(vm_physmem, saved, sizeof saved);
        vm_nphysseg = count_;
        uvm.page_init_done = page_init_done_;
    }

private:
    // Declared first, so the level is raised before the count is read, and lowered only after the
    // destructor's body has put the table back.
    spl_guard level_{IPL_HIGH};
    int count_;
    bool page_init_done_;
};

} // namespace

static void load(uvm_pfn_t start, uvm_pfn_t end, int free_list = VM_FREELIST_DEFAULT)
{
    uvm_page_physload(start, end, start, end, free_list);
}

KTEST(segments_are_sorted_and_found)
{
    empty_table table;
    std::size_t offset;

    // Loaded out of order; each free list number is the place expected after sorting, plus one.
    load(500, 600, 3);
    load(100, 200, 1);
    load(200, 300, 2);
    load(900, 901, 4);

    for (int upm = 0; upm < 4; upm++)
        KCHECK_EQ(uvm_physseg_get_free_list(upm), upm + 1);
    for (uvm_pfn_t frame = 90; frame < 910; frame++) {
        int segment = frame < 100    ? -1
                      : frame < 200  ? 0
                      : frame < 300  ? 1
                      : frame < 500  ? -1
                      : frame < 600  ? 2
                      : frame == 900 ? 3
                                     : -1;
        uvm_physseg_t found = uvm_physseg_find(frame, &offset);
        if (found != segment ||
            (segment >= 0 && uvm_physseg_get_start(segment) + offset != frame)) {
            // The frame is at least 90, so this check must fail; it names the first wrong frame,
            // and the break avoids hundreds more.
            KCHECK_EQ(frame, 0);
            break;
        }
    }
    KCHECK_EQ(uvm_physseg_get_highest_frame(), 901);

    int visited = 0;
    for (uvm_physseg_t upm = uvm_physseg_get_first(); uvm_physseg_valid_p(upm);
         upm = uvm_physseg_get_next(upm))
        visited++;
    KCHECK_EQ(visited, 4);
    KCHECK_EQ(uvm_physseg_get_start(UVM_PHYSSEG_TYPE_INVALID), ~uvm_pfn_t{0});
}

KTEST(pages_are_taken_from_the_ends)
{
    empty_table table;
    uvm_paddr_t address;

    load(100, 200);
    load(300, 310);
    KCHECK(uvm_physseg_unplug(100, 5));
    KCHECK(uvm_physseg_unplug(190, 10));
    KCHECK_EQ(uvm_physseg_get_start(0), 105);
    KCHECK_EQ(uvm_physseg_get_avail_start(0), 105);
    KCHECK_EQ(uvm_physseg_get_end(0), 190);
    KCHECK_EQ(uvm_physseg_get_avail_end(0), 190);
    KCHECK(!uvm_physseg_unplug(50, 1));
    // Frames 185 to 190, but the segment now ends before 190.
    KCHECK(!uvm_physseg_unplug(185, 6));

    KCHECK(!uvm_page_physunload(0, 1, &address)); /* another free list */
    KCHECK(uvm_page_physunload(0, VM_FREELIST_DEFAULT, &address));
    KCHECK_EQ(address, ptoa(105));

    // The call above took frame 105, so 106 to 189 are left, 84 frames. The emptied segment
    // vanishes and the next one moves down to index 0.
    KCHECK(uvm_physseg_unplug(106, 84)); /* all of it */
    KCHECK_EQ(uvm_physseg_get_last(), 0);
    KCHECK_EQ(uvm_physseg_get_start(0), 300);
}
