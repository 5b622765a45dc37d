/*
 * Checks the radix tree in two ways. The first test makes random changes to a tree and to a table
 * with one slot for each listed index, and after each change compares lookups, tags, emptiness and
 * the results of scans. The second swaps the global node cache for one whose constructor fails
 * once a budget is spent, and checks that a failed insertion leaves the entries as they were. Both
 * store addresses inside one static array, so a pointer that comes back shows which slot it
 * belongs to.
 */
#include "libc/gen/radix_tree.h"

#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/test/ktest.h"
#include "machine/ipl.h"
#include <span>

namespace
{

/*
 * Indices around every place where a digit or a word ends, in ascending order, and for each
 * what the tree should know of it.
 */
constexpr std::uint64_t indices[] = {
    0,          1,           2,           3,           14,         15,
    16,         17,          31,          32,          255,        256,
    257,        4095,        4096,        0x0fffffff,  0x10000000, 0xfffffffe,
    0xffffffff, 0x100000000, 0x100000001, 0x123456789, ~0ull - 1,  ~0ull,
};
constexpr unsigned COUNT = std::size(indices);

} // namespace

// What the tree should hold at the index of the same position. An absent entry has tags 0, so the
// tags of the whole table can be combined without looking at `present`.
struct entry {
    bool present;
    unsigned tags;
};

// Only the addresses matter. Four-byte elements on a four-byte boundary leave the two low bits of
// each pointer free for tags.
alignas(4) static char pages[COUNT][4];

/* The entries that a scan should find, by walking the table. */
static unsigned scan_model(const entry *model, std::uint64_t start, void **results,
                           unsigned maximum, bool dense, unsigned tagmask, int step)
{
    unsigned found = 0;
    std::uint64_t next = start;
    // Downwards, `i` wraps from 0 to the largest unsigned value, so `i < COUNT` ends the loop in
    // both directions.
    for (unsigned i = step > 0 ? 0 : COUNT - 1; i < COUNT && found < maximum; i += step) {
        if (step > 0 ? indices[i] < start : indices[i] > start)
            continue;
        if (!model[i].present || (tagmask && !(model[i].tags & tagmask)))
            continue;
        // `next` begins as `start`, so a dense scan finds nothing unless the start itself fits.
        // With entries at 2, 3 and 14, a dense scan up from 2 gives two: `next` is 4 when 14 comes
        // up.
        if (dense && indices[i] != next)
            break;
        results[found++] = pages[i];
        next = indices[i] + step;
        if (dense && (step > 0 ? indices[i] == ~0ull : indices[i] == 0))
            break;
    }
    return found;
}

static bool scans_agree(const radix_tree *t, const entry *model, std::uint64_t start)
{
    // Bit 0 of `kind` is dense, bit 1 is reverse and the upper two are the tag mask, with 0 for an
    // untagged scan. So 11 is a dense reverse scan for tag 2.
    for (unsigned kind = 0; kind < 16; kind++) {
        void *wanted[COUNT], *got[COUNT];
        bool dense = kind & 1;
        int step = kind & 2 ? -1 : 1;
        unsigned tagmask = kind >> 2;
        // From 1 to COUNT, so neither result array can overflow.
        unsigned maximum = 1 + ktest_random() % COUNT;
        unsigned expected = scan_model(model, start, wanted, maximum, dense, tagmask, step);
        unsigned found;
        if (tagmask && step > 0)
            found = radix_tree_gang_lookup_tagged_node(t, start, got, maximum, dense, tagmask);
        else if (tagmask)
            found =
                radix_tree_gang_lookup_tagged_node_reverse(t, start, got, maximum, dense, tagmask);
        else if (step > 0)
            found = radix_tree_gang_lookup_node(t, start, got, maximum, dense);
        else
            found = radix_tree_gang_lookup_node_reverse(t, start, got, maximum, dense);
        if (found != expected)
            return false;
        for (unsigned i = 0; i < found; i++) {
            if (got[i] != wanted[i])
                return false;
        }
    }
    return true;
}

KTEST(agrees_with_a_table)
{
    radix_tree t;
    radix_tree_init_tree(&t);
    entry model[COUNT] = {};

    for (unsigned step = 0; step < 6000; step++) {
        /* Tall and low trees by turns. */
        unsigned i = ktest_random() % (step / 300 % 2 ? COUNT : 12);
        std::uint64_t index = indices[i];
        unsigned tag = 1 + ktest_random() % 2;
        entry &here = model[i];

        KREQUIRE(radix_tree_lookup_node(&t, index) == (here.present ? pages[i] : nullptr));
        // A free index can only take an insertion. For a held one, 0 to 2 removes, 3 and 4 set a
        // tag, 5 and 6 clear one, and 7 replaces.
        if (!here.present) {
            KREQUIRE(radix_tree_insert_node(&t, index, pages[i]) == 0);
            here = {true, 0};
        } else if (unsigned what = ktest_random() % 8; what < 3) {
            KREQUIRE(radix_tree_remove_node(&t, index) == pages[i]);
            here = {false, 0};
        } else if (what < 5) {
            radix_tree_set_tag(&t, index, tag);
            here.tags |= tag;
        } else if (what < 7) {
            radix_tree_clear_tag(&t, index, tag);
            here.tags &= ~tag;
        } else {
            // Swapped and put back, so the table stays right; the tag check below then shows that
            // the tags survived both replacements.
            KREQUIRE(radix_tree_replace_node(&t, index, pages[0]) == pages[i]);
            KREQUIRE(radix_tree_replace_node(&t, index, pages[i]) == pages[0]);
        }

        unsigned tags = 0;
        bool empty = true;
        for (const entry &e : model) {
            tags |= e.tags;
            empty &= !e.present;
        }
        if (here.present)
            KREQUIRE(radix_tree_get_tag(&t, index, 3) == here.tags);
        KREQUIRE(radix_tree_empty_tree_p(&t) == empty);
        KREQUIRE(!empty || t.t_height == 0);
        KREQUIRE(radix_tree_empty_tagged_tree_p(&t, 1) == !(tags & 1));
        KREQUIRE(radix_tree_empty_tagged_tree_p(&t, 2) == !(tags & 2));
        // Adding 0 or 1 also starts scans between the listed indices, such as at 4; from the
        // largest index the sum wraps to 0.
        KREQUIRE(scans_agree(&t, model, indices[ktest_random() % COUNT] + ktest_random() % 2));
    }
    for (unsigned i = 0; i < COUNT; i++) {
        if (model[i].present)
            radix_tree_remove_node(&t, indices[i]);
    }
    radix_tree_fini_tree(&t);
}

static unsigned nodes_left;

// Node constructor that takes one from the budget for each node it makes, and fails when none is
// left. A new node must start with all 16 entries null.
static int scarce_node(void *, void *node, unsigned)
{
    if (nodes_left == 0)
        return ENOMEM;
    nodes_left--;
    __builtin_memset(node, 0, 16 * sizeof(void *));
    return 0;
}

KTEST(failed_insertion_changes_nothing)
{
    auto *usual = radix_tree_node_cache;
    unsigned failures = 0;

    for (unsigned budget = 0; budget < 32; budget++) {
        /* The first three of these need one node, the others up to 15 more. */
        constexpr std::uint64_t wanted[] = {0, 5, 9, 0x1234, 0x1235, 0xabcdef0123456789, 0x3000};
        // A new cache for each budget, so no node constructed in an earlier round can be handed
        // out without being counted.
        radix_tree_node_cache = static_cast<pool_cache_of<radix_tree_node> *>(pool_cache_init(
            16 * sizeof(void *), {.name = "scarce", .align = 64, .ctor = scarce_node}));
        nodes_left = budget;
        radix_tree t;
        radix_tree_init_tree(&t);
        bool present[std::size(wanted)] = {};
        for (unsigned i = 0; i < std::size(wanted); i++) {
            int error = radix_tree_insert_node(&t, wanted[i], pages[i]);
            KCHECK(error == 0 || error == ENOMEM);
            present[i] = error == 0;
            failures += error != 0;
            if (error == 0)
                radix_tree_set_tag(&t, wanted[i], 1);
            // Looks up all the indices, not just the one tried: earlier entries must still be
            // there, and failed or untried ones must give null.
            for (unsigned k = 0; k < std::size(wanted); k++)
                KCHECK_EQ(radix_tree_lookup_node(&t, wanted[k]), present[k] ? pages[k] : nullptr);
            KCHECK(!radix_tree_empty_tree_p(&t) || t.t_height == 0);
        }
        for (unsigned i = 0; i < std::size(wanted); i++) {
            if (present[i])
                KCHECK_EQ(radix_tree_remove_node(&t, wanted[i]), pages[i]);
        }
        radix_tree_fini_tree(&t);
        // The tree's nodes come from this cache, so it goes only after the tree has been emptied
        // and finished.
        pool_cache_destroy(radix_tree_node_cache);
    }
    // Shows that the budgets really ran out; otherwise the test could pass without having tried
    // the failure path.
    KCHECK(failures > 20);
    radix_tree_node_cache = usual;
}
