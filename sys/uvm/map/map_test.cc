/*
 * Tests address maps from the outside, mostly on spaces of 96 pages that no thread runs in.
 * modelled_map pairs such a space with a table of the protection each page should have; random
 * requests go to both, and agrees() compares them after each. The other tests use it as a plain
 * map whose space is freed at the end of the scope. They cover merging, the order of teardown,
 * waiting for addresses or for a busy map, replacing a reservation, and core file planning. The
 * last one exhausts kernel_map and checks that everything comes back.
 */
#include "abi/errno.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/pages.h"
#include "kern/test/threads.h"
#include "kern/test/user_memory.h"
#include "kern/thread/kthread.h"
#include "kern/time/clock/ticks.h"
#include "uvm/map/impl.h"
#include "uvm/map/km.h"
#include "uvm/map/segments.h"
#include "uvm/uvm.h"
#include <initializer_list>

static constexpr vaddr_t BASE = 0x10000;
static constexpr unsigned PAGES = 96;
static constexpr vaddr_t TOP = BASE + PAGES * PAGE_SIZE;
static constexpr unsigned COLORS = 4;

// Maximum protection, inheritance and advice are the same for all, so that pieces mapped alike
// differ only in `prot` and may join.
static constexpr uvm_flag_t attributes(vm_prot_t prot, uvm_flag_t flags = 0)
{
    return UVM_MAPFLAG(prot, VM_PROT_ALL, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL, flags);
}

namespace
{
/* A map that nobody runs on, and what each of its pages should say. */
struct modelled_map {
    vmspace *space;
    vm_map *map;
    vm_prot_t prot[PAGES] = {}; /* 0: free */

    explicit modelled_map(bool topdown)
        : space(uvmspace_alloc(BASE, TOP, topdown)), map(&space->vm_map_)
    {
    }
    ~modelled_map() { uvmspace_free(space); }

    bool is_free(unsigned first, unsigned count) const
    {
        // Pages past the end count as taken, so that a range that would leave the map never fits.
        for (unsigned i = first; i < first + count; i++)
            if (i >= PAGES || prot[i])
                return false;
        return true;
    }

    /* The first place from the hint on, in the map's direction; PAGES: none. */
    unsigned place(unsigned hint, unsigned count, unsigned align, unsigned color) const
    {
        // The hint itself is tried first, and the search does not wrap around. Alignment counts
        // from address 0, not from BASE: with pages of 4 KiB, BASE is page 16, so going up from
        // hint 6 with align 4 and color 1 the first candidate is 9, as 25 % 4 is 1. `at` is signed
        // so that the way down can end at -1.
        const bool topdown = map->flags & VM_MAP_DOWNWARD;
        for (int at = int(hint); at >= 0 && at < int(PAGES); at += topdown ? -1 : 1)
            if ((BASE / PAGE_SIZE + at) % align == color && is_free(at, count))
                return at;
        return PAGES;
    }

    void add(uvm_flag_t how)
    {
        static constexpr vm_prot_t kinds[] = {VM_PROT_READ, VM_PROT_READ | VM_PROT_WRITE};
        const vm_prot_t kind = kinds[ktest_random() % 2];
        const unsigned hint = ktest_random() % PAGES, count = 1 + ktest_random() % 8;
        const bool colored = how & UVM_FLAG_COLORMATCH;
        // A plain request (how is 0) is aligned to 1, 2, 4 or 8 pages. The `wish` passed to
        // uvm_map() is that alignment in bytes, or the color itself with UVM_FLAG_COLORMATCH, or 0
        // at a fixed address.
        const unsigned align = colored ? COLORS : how ? 1 : 1u << ktest_random() % 4;
        const unsigned color = colored ? ktest_random() % COLORS : 0;
        const vsize_t wish = colored ? color : how ? 0 : align * PAGE_SIZE;
        vaddr_t address = BASE + hint * PAGE_SIZE;

        // What the model expects, worked out before the map is asked; PAGES stands for a refusal.
        // A fixed request fails if it leaves the map or, without UVM_FLAG_UNMAP, if any of its
        // pages is taken.
        unsigned wanted = hint;
        if ((how & UVM_FLAG_FIXED) == 0)
            wanted = place(hint, count, align, color);
        else if (hint + count > PAGES || ((how & UVM_FLAG_UNMAP) == 0 && !is_free(hint, count)))
            wanted = PAGES;
        if ((how & UVM_FLAG_UNMAP) && wanted == PAGES)
            return; /* the caller keeps to the map */

        int error = uvm_map(map, &address, count * PAGE_SIZE, nullptr, UVM_UNKNOWN_OFFSET, wish,
                            attributes(kind, how));
        KCHECK_EQ(error, wanted == PAGES ? ENOMEM : 0);
        if (error)
            return;
        KCHECK_EQ(address, BASE + wanted * PAGE_SIZE);
        for (unsigned i = wanted; i < wanted + count; i++)
            prot[i] = kind;
    }

    void remove()
    {
        // The range may run up to 11 pages past the end of the map (95 + 12 is 107); the table
        // leaves that part out, and the map is expected to do the same.
        const unsigned first = ktest_random() % PAGES, count = 1 + ktest_random() % 12;
        uvm_unmap1(map, BASE + first * PAGE_SIZE, BASE + (first + count) * PAGE_SIZE, 0);
        for (unsigned i = first; i < first + count && i < PAGES; i++)
            prot[i] = 0;
    }

    bool agrees()
    {
        // `joints` counts the runs of equal protection, the fewest entries that can describe the
        // table. Pages read, read, write, free, read give 4 mapped and 3 joints. More entries are
        // accepted, since neighbours that are alike need not have been joined.
        unsigned mapped = 0, joints = 0;
        for (unsigned i = 0; i < PAGES; i++) {
            vm_map_entry *entry;
            if (uvm_map_lookup_entry(map, BASE + i * PAGE_SIZE, &entry) != (prot[i] != 0))
                return false;
            if (prot[i] && entry->protection != prot[i])
                return false;
            mapped += prot[i] != 0;
            joints += prot[i] && (i == 0 || prot[i - 1] != prot[i]);
        }
        return map->size == mapped * PAGE_SIZE && unsigned(map->nentries) >= joints &&
               _uvm_map_sanity(map) == 0 && _uvm_tree_sanity(map) == 0;
    }
};
} // namespace

KTEST(map_agrees_with_a_table_of_pages)
{
    // place() reckons with COLORS, so the page colors of the system have to be the same number.
    uvm_page_recolor(COLORS);
    for (bool topdown : {false, true}) {
        modelled_map m(topdown);
        for (int round = 0; round < 3000; round++) {
            // Removal has two chances in seven, with up to 12 pages against at most 8 for a
            // mapping, so that the map keeps changing instead of staying full.
            switch (ktest_random() % 7) {
            case 0:
            case 1:
                m.add(0);
                break;
            case 2:
                m.add(UVM_FLAG_FIXED);
                break;
            case 3:
                m.add(UVM_FLAG_FIXED | UVM_FLAG_UNMAP);
                break;
            case 4:
                m.add(UVM_FLAG_COLORMATCH);
                break;
            default:
                m.remove();
            }
            KREQUIRE(m.agrees());
        }
    }
}

KTEST(alike_neighbours_become_one_entry)
{
    modelled_map m(false);
    // The last step fills the hole at page 3 and joins on both sides, so three entries become two:
    // pages 0 to 1 and pages 2 to 4.
    static constexpr struct {
        unsigned page;
        vm_prot_t prot;
        int entries;
    } steps[] = {
        {0, VM_PROT_READ, 1}, {1, VM_PROT_READ, 1}, /* joined at its end */
        {2, VM_PROT_ALL, 2},  {4, VM_PROT_ALL, 3},
        {3, VM_PROT_ALL, 2}, /* between two that are like it */
    };
    for (auto &step : steps) {
        vaddr_t address = BASE + step.page * PAGE_SIZE;
        KCHECK_EQ(uvm_map(m.map, &address, PAGE_SIZE, nullptr, UVM_UNKNOWN_OFFSET, 0,
                          attributes(step.prot, UVM_FLAG_FIXED)),
                  0);
        KCHECK_EQ(m.map->nentries, step.entries);
    }
}

/* A file that takes long to close keeps nobody's memory. */
KTEST(memory_is_given_back_before_files)
{
    // Set when the file is detached: how many anonymous pages were left at that moment.
    static int pages_left;
    static constexpr uvm_pagerops of_file = {
        .pgo_reference = [](uvm_object *) {},
        .pgo_detach = [](uvm_object *) { pages_left = count_anon_pages(); },
    };
    uvm_object file;
    uvm_obj_init(&file, &of_file, true, 1);
    const int pages_before = count_anon_pages();
    {
        modelled_map m(false);
        // The file lies below the memory, so a teardown that simply went up through the addresses
        // would detach it while the page was still there.
        vaddr_t address = BASE, memory = BASE + PAGE_SIZE;
        KCHECK_EQ(uvm_map(m.map, &address, PAGE_SIZE, &file, 0, 0,
                          attributes(VM_PROT_READ, UVM_FLAG_FIXED)),
                  0);
        KCHECK_EQ(uvm_map(m.map, &memory, PAGE_SIZE, nullptr, UVM_UNKNOWN_OFFSET, 0,
                          attributes(VM_PROT_READ | VM_PROT_WRITE, UVM_FLAG_FIXED | UVM_FLAG_COW)),
                  0);
        // The page exists only once something is stored in it; without this there would be nothing
        // to give back.
        KCHECK(user_store(m.space, memory, 1));
        KCHECK_EQ(count_anon_pages(), pages_before + 1);
    }
    KCHECK_EQ(pages_left, pages_before);
    uvm_obj_destroy(&file, true);
}

static void map_a_page(void *argument)
{
    // With UVM_FLAG_WAITVA a map without room makes the thread sleep instead of failing.
    vaddr_t address = BASE;
    KCHECK_EQ(uvm_map(static_cast<vm_map *>(argument), &address, PAGE_SIZE, nullptr,
                      UVM_UNKNOWN_OFFSET, 0, attributes(VM_PROT_READ, UVM_FLAG_WAITVA)),
              0);
    kthread_exit(0);
}

static lwp *start_mapping(vm_map *map)
{
    lwp *l = nullptr;
    KCHECK_EQ(
        kthread_create(
            {.function = map_a_page, .argument = map, .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN},
            &l, "mapper"),
        0);
    // Two ticks for the new thread to reach the point where it waits. The caller has to join it,
    // as it is made with KTHREAD_MUSTJOIN.
    kpause("test", false, 2, nullptr);
    return l;
}

KTEST(who_waits_for_a_map_is_woken)
{
    modelled_map m(false);
    vaddr_t address = BASE;

    /* For addresses: without the wake-up it would look again after a second. */
    KCHECK_EQ(uvm_map(m.map, &address, TOP - BASE, nullptr, UVM_UNKNOWN_OFFSET, 0,
                      attributes(VM_PROT_ALL)),
              0);
    lwp *l = start_mapping(m.map);
    // Shows that the mapper sleeps for want of addresses; otherwise the unmapping below would have
    // nobody to wake.
    KCHECK(m.map->flags & VM_MAP_VAWAIT);
    unsigned start = getticks();
    uvm_unmap1(m.map, TOP - PAGE_SIZE, TOP, 0);
    kthread_join(l);
    KCHECK(getticks() - start < unsigned(hz) / 2);
    // The new page is only readable and the rest allows everything, so the two stay separate
    // entries.
    KCHECK_EQ(m.map->nentries, 2);
    uvm_unmap1(m.map, BASE, TOP, 0);

    /* For the end of a long operation, whose thread may change the map itself. */
    vm_map_lock(m.map);
    // Marked busy under the lock, the map stays closed to other threads after the lock is dropped.
    // The mapper therefore has added nothing yet, and even a try by this thread fails, while its
    // plain vm_map_lock() succeeds.
    vm_map_busy(m.map);
    vm_map_unlock(m.map);
    l = start_mapping(m.map);
    KCHECK_EQ(m.map->nentries, 0);
    KCHECK(!vm_map_lock_try(m.map));
    vm_map_lock(m.map);
    vm_map_unbusy(m.map);
    vm_map_unlock(m.map);
    kthread_join(l);
    KCHECK_EQ(m.map->nentries, 1);
}

KTEST(reserved_range_takes_a_submap_or_a_chain)
{
    modelled_map m(false);
    vaddr_t address = BASE;
    vm_map_entry *old;

    KREQUIRE(uvm_map_reserve(m.map, 4 * PAGE_SIZE, 0, 0, &address, 0));
    // The new entry starts as a copy of the reservation, the only entry of the map, and is cut
    // down to the second of its four pages.
    auto *entry = uvm_mapent_alloc(0);
    *entry = *m.map->header.next;
    entry->start = address + PAGE_SIZE;
    entry->end = entry->start + PAGE_SIZE;
    // A chain ends in null, and the `prev` of its first entry is its last one; a chain of one
    // points to itself.
    entry->next = nullptr;
    entry->prev = entry;
    vm_map_lock(m.map);
    KCHECK_EQ(uvm_map_replace(m.map, address, address + 4 * PAGE_SIZE, entry, 1, PAGE_SIZE, &old),
              true);
    vm_map_unlock(m.map);
    // The entry that was replaced comes back through `old` and is the caller's to free. The size
    // falls from four pages to one, as the other three are now holes.
    uvm_mapent_free(old);
    KCHECK_EQ(m.map->size, PAGE_SIZE);
    KCHECK_EQ(_uvm_tree_sanity(m.map), 0);

    KCHECK_EQ(uvm_map_submap(m.map, TOP - PAGE_SIZE, TOP, m.map), EINVAL); /* nothing there */
}

/* There may be tens of thousands of pieces. */
KTEST(others_run_while_a_core_file_is_planned)
{
    static constinit volatile bool ran;
    static constinit proc process = {};
    modelled_map m(false);
    test_threads threads;

    for (int piece = 0; piece < 3; piece++) {
        // A free page between the pieces keeps them apart, so that three segments are counted.
        vaddr_t address = BASE + 2 * piece * PAGE_SIZE;
        KREQUIRE(uvm_map(m.map, &address, PAGE_SIZE, nullptr, UVM_UNKNOWN_OFFSET, 0,
                         attributes(VM_PROT_READ, UVM_FLAG_FIXED)) == 0);
    }
    process.p_vmspace = m.space;
    ran = false;
    threads.start(
        [](void *) {
            ran = true;
            kthread_exit(0);
        },
        nullptr);
    KCHECK_EQ(uvm_coredump_count_segs(&process), 3);
    KCHECK(ran);
}

KTEST(kernel_memory_runs_out_and_comes_back)
{
    static constexpr uvm_flag_t kinds[] = {
        UVM_KMF_WIRED | UVM_KMF_ZEROED | UVM_KMF_NOWAIT,
        UVM_KMF_VAONLY | UVM_KMF_NOWAIT,
        UVM_KMF_PAGEABLE | UVM_KMF_NOWAIT,
    };
    for (uvm_flag_t kind : kinds) {
        // The state to return to: whatever is not given back shows up in the entries, the size or
        // the free pages.
        const int pages = settled_free_pages(), entries = kernel_map->nentries;
        const vsize_t size = kernel_map->size;
        {
            page_hog hog(600);
            const vsize_t space = vm_map_max(kernel_map) - vm_map_min(kernel_map);
            // Wired memory is asked for in small pieces and runs out of pages. The other kinds
            // take a hundredth of the addresses at a time, so that about a hundred pieces would
            // fill even an empty map and the loop ends before 200.
            const vsize_t length = kind & UVM_KMF_WIRED ? 5 * PAGE_SIZE : trunc_page(space / 100);
            vaddr_t got[200];
            unsigned n = 0;

            while (n < 200 && (got[n] = uvm_km_alloc(kernel_map, length, 0, kind)) != 0)
                n++;
            KCHECK(n > 10 && n < 200);
            /* The pages of pageable memory come now. */
            for (unsigned i = 0; i < n && !(kind & UVM_KMF_VAONLY); i++) {
                // Ranges of addresses alone are skipped, as there are no pages behind them to
                // touch.
                auto *word = reinterpret_cast<volatile unsigned *>(got[i]);
                KCHECK_EQ(*word, 0);
                *word = i + 1;
            }
            // A second pass, after all numbers are written: if two ranges shared a page, the
            // earlier one would now show the later number.
            for (unsigned i = 0; i < n && !(kind & UVM_KMF_VAONLY); i++)
                KCHECK_EQ(*reinterpret_cast<volatile unsigned *>(got[i]), i + 1);
            while (n > 0)
                uvm_km_free(kernel_map, got[--n], length, kind & UVM_KMF_TYPEMASK);
        }
        KCHECK_EQ(kernel_map->nentries, entries);
        KCHECK_EQ(kernel_map->size, size);
        KCHECK_EQ(settled_free_pages(), pages);
    }
}
