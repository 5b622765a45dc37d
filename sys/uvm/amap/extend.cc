/* Growing the amap of an entry that grows. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "lib/libkern/string.h"
#include "uvm/amap/impl.h"

// Makes room for pages added in front of or behind an entry's slots, in an amap that only this
// entry references. What lies outside the entry is emptied first; then free slots in front are
// tried, then the existing arrays, then larger ones. The lock is dropped while larger arrays are
// allocated and taken again to switch to them.
static constexpr int MAX_SLOTS = 255; /* beyond that, another entry is cheaper */

/* A run of slots that moves, within the amap's arrays or to larger ones. */
struct slot_move {
    int from;
    int to;
    int nslots;
};

static void move_slots(vm_amap *amap, vm_anon **arrays, int capacity, slot_move move)
    REQUIRES(amap->am_lock)
{
    vm_anon **const old_anon = amap->am_anon;
    const int *const old_usedlist = amap->am_usedlist, *const old_usedpos = amap->am_usedpos;
    const int end = move.to + move.nslots;

    amap_set_arrays(amap, arrays, capacity);
    memmove(amap->am_anon + move.to, old_anon + move.from, move.nslots * sizeof(vm_anon *));
    // Only after the anons have moved: within the same arrays the old and new places may overlap.
    memset(amap->am_anon, 0, move.to * sizeof(vm_anon *));
    memset(amap->am_anon + end, 0, (capacity - end) * sizeof(vm_anon *));
    memmove(amap->am_usedpos + move.to, old_usedpos + move.from, move.nslots * sizeof(int));
    // The used list holds slot numbers, which shift with the run: when it moves from 1 to 12, slot
    // 3 becomes 14. Positions in the list do not change, so am_usedpos is copied as it is.
    for (int i = 0; i < amap->am_nused; i++)
        amap->am_usedlist[i] = old_usedlist[i] + move.to - move.from;
}

/*
 * The only entry of the amap, so what lies outside it is nobody's; afterwards the amap ends
 * with it, and nobody need count pages.
 */
static void amap_prepare_slots(vm_amap *amap, int first, int nslots) REQUIRES(amap->am_lock)
{
    // Without counts, nothing was freed when single pages lost their last reference, so anons may
    // still lie outside the entry.
    if (amap->am_pagerefs == PAGEREFS_OFF) {
        amap_wiperange(amap, 0, first);
        amap_wiperange(amap, first + nslots, amap->am_nslot - first - nslots);
    }
    amap_pp_forget(amap);
    for (int slot = 0; slot < first; slot++)
        KASSERT_TEXT(!amap->am_anon[slot], "amap->am_anon[i] == NULL");
    for (int slot = first + nslots; slot < amap->am_nslot; slot++)
        KASSERT_TEXT(!amap->am_anon[slot], "amap->am_anon[i] == NULL");
}

int amap_extend(vm_map_entry *entry, vsize_t addsize, int flags)
{
    vm_amap *amap = entry->aref.ar_amap;
    const int first = entry->aref.ar_pageoff;
    const int nslots = int(atop(entry_size(entry)));
    const int added = int(atop(addsize));
    const bool forward = flags & AMAPEXT_FORWARD;
    const int needed = nslots + added + (forward ? first : 0);

    /* Free slots stay where the entry may grow again: in front, or behind. */
    auto grow = [=](vm_anon **arrays, int capacity) REQUIRES(amap->am_lock) {
        if (!forward) {
            // With 4 slots from slot 1 on, 3 added and a capacity of 16, the run moves to 12, the
            // entry begins at 9, and slots 0 to 8 are left for growing again.
            move_slots(amap, arrays, capacity, {first, capacity - nslots, nslots});
            entry->aref.ar_pageoff = capacity - nslots - added;
            amap->am_nslot = capacity;
            return;
        }
        if (arrays != amap->am_anon)
            move_slots(amap, arrays, capacity, {0, 0, first + nslots});
        amap->am_nslot = needed;
    };

    KASSERT(amap_refs(amap) == 1);
    {
        rw_write_guard guard(*amap->am_lock);
        amap_prepare_slots(amap, first, nslots);
        if (!forward && added <= first) {
            entry->aref.ar_pageoff -= added;
            amap->am_nslot = first + nslots;
            return 0;
        }
        if (needed <= amap->am_maxslot) {
            grow(amap->am_anon, amap->am_maxslot);
            return 0;
        }
        // Holds even if the allocation below fails.
        amap->am_nslot = first + nslots;
    }

    // Checked only here, so an amap with larger arrays can still grow within them.
    if (needed > MAX_SLOTS)
        return E2BIG;
    const int capacity = amap_capacity(needed);
    vm_anon **arrays = amap_arrays_alloc(capacity, !(flags & AMAPEXT_NOSLEEP));
    if (!arrays)
        return ENOMEM;
    vm_anon **old_arrays;
    int old_capacity;
    {
        rw_write_guard guard(*amap->am_lock);
        old_arrays = amap->am_anon;
        old_capacity = amap->am_maxslot;
        KASSERT_TEXT(old_capacity < needed, "amap->am_maxslot < slotneed");
        grow(arrays, capacity);
    }
    amap_arrays_free(old_arrays, old_capacity);
    return 0;
}
