/*
 * How many references cover each page of an amap, so that a page is freed with the last
 * entry that could reach it, and not only with the whole amap.
 *
 * Nobody counts while all references cover the same slots; the first one that differs
 * begins. The counts are kept for runs of equal ones, and stand where a run begins: for a
 * single slot count + 1, for more slots -(count + 1) and the length behind it.
 */
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "uvm/amap/impl.h"

struct slot_run {
    int count;
    int length;
};

static slot_run read_run(const int *refs, int slot)
{
    int value = refs[slot];
    return value > 0 ? slot_run{value - 1, 1} : slot_run{-value - 1, refs[slot + 1]};
}

static void write_run(int *refs, int slot, slot_run run)
{
    if (run.length == 1) {
        refs[slot] = run.count + 1;
    } else {
        refs[slot] = -(run.count + 1);
        refs[slot + 1] = run.length;
    }
}

/* Cut off what lies at and behind a slot, and return what is left. */
static slot_run split_run(int *refs, int slot, slot_run run, int at)
{
    if (slot + run.length <= at)
        return run;
    write_run(refs, at, {run.count, slot + run.length - at});
    run.length = at - slot;
    write_run(refs, slot, run);
    return run;
}

/*
 * Begin. A single reference covers the slots from the first one on, and none before it;
 * several ones cover all.
 */
void amap_pp_establish(vm_amap *amap, int first)
{
    if (amap->am_ref > 1)
        first = 0;
    auto *refs = kmem_zalloc_array<int>(amap->am_maxslot, KM_NOSLEEP);
    if (!refs) {
        amap->am_pagerefs = PAGEREFS_OFF;
        return;
    }
    if (first > 0)
        write_run(refs, 0, {0, first});
    if (first < amap->am_nslot)
        write_run(refs, first, {amap->am_ref, amap->am_nslot - first});
    amap->am_pagerefs = refs;
}

void amap_pp_adjref(vm_amap *amap, int first, int nslots, int delta)
{
    int *refs = amap->am_pagerefs;
    const int end = first + nslots;
    int slot = 0;
    int before = -1; /* the run that ends where the current one begins */
    slot_run run;

    for (; slot < first; slot += run.length) {
        run = split_run(refs, slot, read_run(refs, slot), first);
        before = slot;
    }
    KASSERT_TEXT(slot == first, "lcv == curslot");
    for (; slot < end; slot += run.length) {
        run = split_run(refs, slot, read_run(refs, slot), end);
        run.count += delta;
        KASSERT_TEXT(run.count >= 0, "ref >= 0");
        KASSERT_TEXT(run.count <= amap->am_ref, "ref <= amap->am_ref");

        slot_run left = before >= 0 ? read_run(refs, before) : slot_run{-1, 0};
        if (left.count == run.count) {
            write_run(refs, before, {run.count, left.length + run.length});
        } else {
            write_run(refs, slot, run);
            before = slot;
        }
        if (run.count == 0)
            amap_wiperange(amap, slot, run.length);
    }
}

/* Stop counting: once more all references cover the same slots. */
void amap_pp_forget(vm_amap *amap)
{
    if (amap_counts_pages(amap)) {
        kmem_free_array(amap->am_pagerefs, amap->am_maxslot);
        amap->am_pagerefs = nullptr;
    }
}
