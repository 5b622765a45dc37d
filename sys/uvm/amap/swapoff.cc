/* Emptying swap: whatever anon has its data there is read into memory. */
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "kern/signal/in_sleep.h"
#include "uvm/amap/impl.h"

using amaps = list<vm_amap, &vm_amap::am_list>;

static vm_anon *find_in_swap(const vm_amap *amap, int start, int end) REQUIRES_SHARED(amap->am_lock)
{
    for (int i = 0; i < amap->am_nused; i++) {
        vm_anon *anon = amap->am_anon[amap->am_usedlist[i]];
        KASSERT(anon->an_lock == amap->am_lock);
        if (anon->an_swslot >= start && anon->an_swslot < end)
            return anon;
    }
    return nullptr;
}

/* True: a page could not be read, or the thread has been killed. */
static bool page_in(vm_amap *amap, int start, int end) RELEASES(amap->am_lock)
{
    bool failed = false;

    while (!failed) {
        vm_anon *anon = find_in_swap(amap, start, end);
        if (!anon)
            break;
        amap->am_flags |= AMAP_SWAPOFF;
        failed = uvm_anon_pagein(amap, anon) || killed_at_preempt_point();
        rw_enter(amap->am_lock, RW_WRITER);
        amap->am_flags &= ~AMAP_SWAPOFF;
        if (amap_refs(amap) == 0) {
            /* The thread that dropped the last reference left the amap to us. */
            amap_wipeout(amap);
            return false;
        }
    }
    rw_exit(amap->am_lock);
    return failed;
}

/*
 * The list is unlocked while an amap is worked on, and the amap may go. So it stands between
 * two markers, and the walk goes on behind the second one.
 */
bool amap_swap_off(int start, int end)
{
    vm_amap before = {}, after = {};
    bool failed = false;
    mutex_guard guard(amap_list_lock);

    for (vm_amap *amap = amap_list.first(), *next; amap && !failed; amap = next) {
        amaps::insert_before(amap, &before);
        amaps::insert_after(amap, &after);

        if (!rw_tryenter(amap->am_lock, RW_WRITER)) {
            kpause("amapswpo", false, 1, &amap_list_lock);
            /* The same one again, if it is still there. */
            next = amaps::next(&before);
            if (next == &after)
                next = amaps::next(&after);
        } else if (amap->am_nused == 0) {
            /* Perhaps a free record, whose lock may change as soon as the list is unlocked. */
            rw_exit(amap->am_lock);
            next = amaps::next(&after);
        } else {
            mutex_exit(&amap_list_lock);
            failed = page_in(amap, start, end);
            mutex_enter(&amap_list_lock);
            next = amaps::next(&after);
        }
        KASSERT_TEXT(amaps::next(&before) == &after || amaps::next(amaps::next(&before)) == &after,
                     "LIST_NEXT(&marker_prev, am_list) == &marker_next || "
                     "LIST_NEXT(LIST_NEXT(&marker_prev, am_list), am_list) == &marker_next");
        amaps::remove(&before);
        amaps::remove(&after);
    }
    return failed;
}
