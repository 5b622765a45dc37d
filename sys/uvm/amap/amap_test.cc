/*
 * Checks the amap calls against a plain model of what each slot should hold. One test reads the
 * encoding of the page counts; another clones, splits and drops references at random and compares
 * every slot after each step. The other two cover an amap without page counts and growth at either
 * end. Each test gives back all its references, the last of which frees the amap.
 */
#include "abi/errno.h"
#include "kern/test/ktest.h"
#include "uvm/amap/amap.h"
#include "uvm/amap/impl.h"

static constexpr int SLOTS = 24;

// The slot counts from where the reference begins. The anon comes without a lock, so it is given
// the amap's before it goes in.
static vm_anon *add_anon(const vm_aref &aref, int slot)
{
    vm_anon *anon = uvm_analloc();
    rw_write_guard guard(*aref.ar_amap->am_lock);
    anon->an_lock = aref.ar_amap->am_lock;
    amap_add(&aref, vsize_t(slot) * PAGE_SIZE, anon, false);
    return anon;
}

KTEST(page_counts_of_part_of_an_amap)
{
    vm_amap *amap = amap_alloc(4 * PAGE_SIZE, 0, 0);
    // A run starts with its references plus one, negated if it is longer than one slot, and then
    // its length follows. Slot 0 has 0 + 1 = 1; slots 1 to 3 have -(1 + 1) = -2, then 3.
    amap_pp_establish(amap, 1);
    KCHECK_EQ(amap->am_pagerefs[0], 1);  /* one slot, no reference */
    KCHECK_EQ(amap->am_pagerefs[1], -2); /* one reference, */
    KCHECK_EQ(amap->am_pagerefs[2], 3);  /* three slots */
    amap_unref(amap, 1, 3);
}

namespace
{

/* References to parts of one amap, and what a slot must hold: the anon, while any covers it. */
struct references {
    struct range {
        int first;
        int count;
    };
    // clone() and split() do not check this; their caller must.
    static constexpr int MAXIMUM = 12;
    vm_amap *amap = amap_alloc(SLOTS * PAGE_SIZE, 0, 0);
    range ranges[MAXIMUM] = {{0, SLOTS}};
    int nranges = 1;
    vm_anon *anons[SLOTS] = {};

    range &any() { return ranges[ktest_random() % nranges]; }

    void clone()
    {
        range r = any();
        amap_ref(amap, r.first, r.count, 0);
        ranges[nranges++] = r;
    }

    void split()
    {
        range &r = any();
        if (r.count == 1)
            return;
        // From 1 to count - 1, so neither piece is empty: a count of 5 gives 1 to 4.
        int left = 1 + int(ktest_random() % (r.count - 1));
        vm_aref first = {r.first, amap}, second = first;
        amap_splitref(&first, &second, vsize_t(left) * PAGE_SIZE);
        KCHECK_EQ(second.ar_pageoff, r.first + left);
        // Stored before the count shrinks, as it needs the old one: {4, 10} split at 3 becomes {4,
        // 3} and {7, 7}.
        ranges[nranges++] = {r.first + left, r.count - left};
        r.count = left;
    }

    void drop()
    {
        range &r = any();
        amap_unref(amap, r.first, r.count);
        // The last range fills the gap. Only then can covered() tell which slots have lost their
        // last reference.
        r = ranges[--nranges];
        for (int slot = 0; slot < SLOTS; slot++)
            if (!covered(slot))
                anons[slot] = nullptr;
    }

    void add()
    {
        range r = any();
        int slot = int(ktest_random() % r.count);
        if (!anons[r.first + slot])
            anons[r.first + slot] = add_anon({r.first, amap}, slot);
    }

    bool covered(int slot) const
    {
        for (int i = 0; i < nranges; i++)
            if (slot >= ranges[i].first && slot < ranges[i].first + ranges[i].count)
                return true;
        return false;
    }

    bool agrees() const
    {
        vm_aref all = {0, amap};
        rw_read_guard guard(*amap->am_lock);
        int used = 0;
        for (int slot = 0; slot < SLOTS; slot++) {
            if (amap_lookup(&all, vsize_t(slot) * PAGE_SIZE) != anons[slot])
                return false;
            used += anons[slot] != nullptr;
        }
        // Each range stands for exactly one reference, however short a split has made it.
        return amap->am_nused == used && amap_refs(amap) == nranges;
    }
};

} // namespace

KTEST(anons_go_with_the_last_reference_to_their_page)
{
    for (int round = 0; round < 40; round++) {
        references refs;
        for (int step = 0; step < 80; step++) {
            unsigned choice = ktest_random() % 6;
            if (choice == 0 && refs.nranges < references::MAXIMUM)
                refs.clone();
            else if (choice == 1 && refs.nranges < references::MAXIMUM)
                refs.split();
            else if (choice == 2 && refs.nranges > 1)
                refs.drop();
            else
                refs.add();
            KREQUIRE(refs.agrees());
        }
        while (refs.nranges > 0) {
            references::range r = refs.ranges[--refs.nranges];
            amap_unref(refs.amap, r.first, r.count);
        }
    }
}

/* Then they stay until the amap goes, or until its only entry grows to where they are. */
KTEST(pages_without_memory_to_count_them)
{
    vm_map_entry entry = {.start = 0, .end = 2 * PAGE_SIZE};
    vm_amap *amap = amap_alloc(4 * PAGE_SIZE, 0, 0);
    vm_aref second = {0, amap};

    // Set before the split, so that dropping the second half cannot tell which slots are free.
    amap->am_pagerefs = PAGEREFS_OFF;
    entry.aref = {0, amap};
    for (int slot = 0; slot < 4; slot++)
        add_anon(entry.aref, slot);
    amap_splitref(&entry.aref, &second, 2 * PAGE_SIZE);
    amap_unref(amap, 2, 2);
    KCHECK_EQ(amap->am_nused, 4);

    KCHECK_EQ(amap_extend(&entry, PAGE_SIZE, AMAPEXT_FORWARD), 0);
    // With a single reference left, slots 2 and 3 lie outside the entry's two pages, so both are
    // emptied though only one page is added.
    KCHECK_EQ(amap->am_nused, 2);
    {
        rw_read_guard guard(*amap->am_lock);
        KCHECK(!amap_lookup(&entry.aref, 2 * PAGE_SIZE));
    }
    amap_unref(amap, 0, 3);
}

/* Wherever the amap moves them to, an entry's pages keep their anons as it grows. */
KTEST(extension_keeps_the_pages)
{
    static constexpr int LIMIT = 255;
    // An address stays the same when growth at the front shifts offsets and slots. Starting at
    // page 255 leaves room both ways.
    static constinit vm_anon *wanted[2 * LIMIT] = {}; /* by address */

    for (int round = 0; round < 12; round++) {
        vm_map_entry entry = {};
        entry.start = LIMIT * PAGE_SIZE;
        entry.end = entry.start + 2 * PAGE_SIZE;
        entry.aref = {0, amap_alloc(2 * PAGE_SIZE, round % 3 * PAGE_SIZE, 0)};
        // The array is static and still holds the last round's anons.
        for (vm_anon *&each : wanted)
            each = nullptr;

        int error = 0;
        while (!error) {
            int pages = int(atop(entry.end - entry.start));
            int slot = int(ktest_random() % pages);
            vm_anon *&anon = wanted[atop(entry.start) + slot];
            if (!anon)
                anon = add_anon(entry.aref, slot);

            vsize_t added = (1 + ktest_random() % 20) * PAGE_SIZE;
            // Round 0 grows only forward, round 1 only backward, later ones either way.
            bool forward = round == 0 || (round > 1 && ktest_random() % 2);
            error = amap_extend(&entry, added, forward ? int{AMAPEXT_FORWARD} : 0);
            if (error) {
                KCHECK_EQ(error, E2BIG);
                // Refusal is right only past the limit: offset 0, 250 pages and 6 more make 256.
                KCHECK(entry.aref.ar_pageoff + pages + int(atop(added)) > LIMIT);
            } else if (forward) {
                entry.end += added;
            } else {
                entry.start -= added;
            }
            // This runs after a refusal too, which must leave the pages as they were.
            rw_read_guard guard(*entry.aref.ar_amap->am_lock);
            for (vaddr_t va = entry.start; va < entry.end; va += PAGE_SIZE)
                KREQUIRE(amap_lookup(&entry.aref, va - entry.start) == wanted[atop(va)]);
        }
        amap_unref(entry.aref.ar_amap, entry.aref.ar_pageoff, int(atop(entry.end - entry.start)));
    }
}
