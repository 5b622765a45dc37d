/* Pages and their owners: the tree of an object, busy pages, wiring, requests to the policy. */
#include "kern/base/assert.h"
#include "kern/base/debugger.h"
#include "kern/cpu/count.h"
#include "kern/sched/switch.h"
#include "uvm/amap/anon.h"
#include "uvm/object/aobj.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/pager/vnode.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

// Ties pages to the object or anon that owns them, and keeps page flags, the object's tree and
// page count, and the global counters in step. A page enters an object with its flags and counts
// first and the tree second, and leaves in the opposite order. The owner's lock comes first and
// guards who owns the page; the page's interlock comes after it and guards wiring, waiting and
// queueing. Requests to the policy that were noted under the interlock are passed on once it is
// released. The tree is indexed by page number: with 4 KB pages, offset 0x3000 is index 3.
static inline std::uint64_t tree_index(const vm_page *pg)
{
    return atop(pg->offset);
}

// A page without an owner counts as locked, as there is no lock to hold. With both an object and
// an anon, as when an anon has borrowed the page, the object's lock decides.
bool uvm_page_owner_locked_p(vm_page *pg, bool exclusive)
{
    const krwlock *lock = pg->uobject ? pg->uobject->vmobjlock
                          : pg->uanon ? pg->uanon->an_lock
                                      : nullptr;
    return !lock || (exclusive ? rw_write_held(lock) : rw_lock_held(lock));
}

// Goes by the flags of the moment, so they have to be in place before a page is counted in and
// must not be cleared before it is counted out, or the counters drift.
static void count_page(uvm_object *uobj, const vm_page *pg, int delta)
{
    if (!(pg->flags & PG_STAT))
        return;
    if ((pg->flags & PG_FILE) && uvn_text_p(uobj))
        cpu_count(CPU_COUNT_EXECPAGES, delta);
    cpu_count(uvm_page_counter(pg, pg->flags & (PG_CLEAN | PG_DIRTY)), delta);
}

void uvm_pageinsert_object(uvm_object *uobj, vm_page *pg)
{
    KASSERT(uobj == pg->uobject);
    KASSERT(rw_write_held(uobj->vmobjlock));
    KASSERT((pg->flags & PG_TABLED) == 0);

    // Tested before the count goes up, so the vnode side hears of the first page only; removal
    // tells it of the last one in the same way, at a count of 1.
    if ((pg->flags & PG_FILE) && uobj->uo_npages == 0)
        uvn_has_pages(uobj, true);
    count_page(uobj, pg, 1);
    pg->flags |= PG_TABLED;
    uobj->uo_npages++;
}

// The page must be out of the tree by now: uvm_page_leave_tree finds the tree through `uobject`,
// which is cleared here.
void uvm_pageremove_object(uvm_object *uobj, vm_page *pg)
{
    KASSERT(uobj == pg->uobject);
    KASSERT(rw_write_held(uobj->vmobjlock));
    KASSERT(pg->flags & PG_TABLED);

    if ((pg->flags & PG_FILE) && uobj->uo_npages == 1)
        uvn_has_pages(uobj, false);
    count_page(uobj, pg, -1);
    uobj->uo_npages--;
    pg->uobject = nullptr;
    pg->flags &= ~(PG_TABLED | PG_FILE | PG_AOBJ);
}

int uvm_page_enter_object(vm_page *pg, uvm_object *uobj, voff_t off)
{
    {
        mutex_guard guard(pg->interlock);
        pg->uobject = uobj;
        pg->offset = off;
        if (uobj->pgops == &uvm_vnodeops)
            pg->flags |= PG_FILE;
        else if (uobj->pgops == &aobj_pager)
            pg->flags |= PG_AOBJ;
        uvm_pageinsert_object(uobj, pg);
    }
    // The insertion can fail, and then the counts and flags from above are taken back, so the page
    // again belongs to no object.
    if (int error = radix_tree_insert_node(&uobj->uo_pages, tree_index(pg), pg)) {
        mutex_guard guard(pg->interlock);
        uvm_pageremove_object(uobj, pg);
        return error;
    }
    // A page that is not clean also has to be marked in the object; the assertion below holds the
    // two together.
    if ((pg->flags & PG_CLEAN) == 0)
        uvm_obj_page_set_dirty(pg);
    KASSERT(((pg->flags & PG_CLEAN) == 0) == uvm_obj_page_dirty_p(pg));
    return 0;
}

void uvm_page_leave_tree(vm_page *pg)
{
    void *opg = radix_tree_remove_node(&pg->uobject->uo_pages, tree_index(pg));
    KASSERT(pg == opg);
}

vm_page *uvm_pagelookup(uvm_object *obj, voff_t off)
{
    // The kernel debugger cannot wait for a lock, so it may look without one.
    KASSERT(db_active || rw_lock_held(obj->vmobjlock));

    auto *pg = static_cast<vm_page *>(radix_tree_lookup_node(&obj->uo_pages, atop(off)));
    KASSERT(pg == NULL || obj->uo_npages != 0);
    KASSERT_TEXT(!pg || (pg->flags & (PG_RELEASED | PG_PAGEOUT)) == 0 || (pg->flags & PG_BUSY) != 0,
                 "pg == NULL || (pg->flags & (PG_RELEASED|PG_PAGEOUT)) == 0 || "
                 "(pg->flags & PG_BUSY) != 0");
    return pg;
}

void uvm_pagereplace(vm_page *oldpg, vm_page *newpg)
{
    uvm_object *uobj = oldpg->uobject;

    KASSERT((oldpg->flags & PG_TABLED) != 0);
    KASSERT(uobj != NULL);
    KASSERT((newpg->flags & PG_TABLED) == 0);
    KASSERT(newpg->uobject == NULL);
    KASSERT(rw_write_held(uobj->vmobjlock));
    KASSERT(mutex_owned(&oldpg->interlock));
    KASSERT(mutex_owned(&newpg->interlock));

    // Set before the tree is touched, because the index is worked out from the new page's offset.
    newpg->uobject = uobj;
    newpg->offset = oldpg->offset;
    void *pg = radix_tree_replace_node(&uobj->uo_pages, tree_index(newpg), newpg);
    KASSERT(pg == oldpg);
    // The mark in the object belongs to the place in the tree and is still that of the old page,
    // so it changes only if one page is clean and the other is not.
    if ((oldpg->flags ^ newpg->flags) & PG_CLEAN) {
        if (newpg->flags & PG_CLEAN)
            uvm_obj_page_clear_dirty(newpg);
        else
            uvm_obj_page_set_dirty(newpg);
    }
    // Has to come before the insertion, where count_page looks at it; otherwise the old page would
    // be counted out and the new one not in.
    newpg->flags |= oldpg->flags & PG_STAT;
    // In before out: an object with one page goes from 1 to 2 and back to 1, so it never seems to
    // have lost its last page.
    uvm_pageinsert_object(uobj, newpg);
    uvm_pageremove_object(uobj, oldpg);
}

// Without a new object the page is just taken out of the old one. If entering the new object
// fails, the page is in neither, and the caller still has it to deal with.
int uvm_pagerealloc(vm_page *pg, uvm_object *newobj, voff_t newoff)
{
    if (pg->uobject) {
        uvm_page_leave_tree(pg);
        mutex_guard guard(pg->interlock);
        uvm_pageremove_object(pg->uobject, pg);
    }
    return newobj ? uvm_page_enter_object(pg, newobj, newoff) : 0;
}

void uvm_page_unbusy(vm_page **pgs, int npgs)
{
    int pageouts = 0;

    for (int i = 0; i < npgs; i++) {
        vm_page *pg = pgs[i];
        if (!pg || pg == PGO_DONTCARE)
            continue;
        KASSERT(uvm_page_owner_locked_p(pg, true));
        KASSERT(pg->flags & PG_BUSY);

        // A page that was being paged out becomes a released one, so the next branch frees it. The
        // number of them is reported once, after the loop.
        if (pg->flags & PG_PAGEOUT) {
            pg->flags &= ~PG_PAGEOUT;
            pg->flags |= PG_RELEASED;
            pageouts++;
            uvmexp_add(&uvmexp.freed, 1);
        }
        if (pg->flags & PG_RELEASED) {
            KASSERT(pg->uobject != NULL || (pg->uanon != NULL && pg->uanon->an_ref > 0));
            pg->flags &= ~PG_RELEASED;
            uvm_pagefree(pg);
        } else {
            KASSERT((pg->flags & PG_FAKE) == 0);
            pg->flags &= ~PG_BUSY;
            with_page_locked(pg, uvm_pagewakeup);
        }
    }
    if (pageouts > 0)
        uvm_pageout_done(pageouts);
}

/* The interlock is held from here into the sleep, so the wake-up cannot come too early. */
void uvm_pagewait(vm_page *pg, krwlock *lock, const char *wmesg)
{
    // Returns with the owner's lock released. The page may have been freed or replaced during the
    // sleep, so the caller has to lock again and look it up anew.
    KASSERT(rw_lock_held(lock));
    KASSERT((pg->flags & PG_BUSY) != 0);
    KASSERT(uvm_page_owner_locked_p(pg, false));

    mutex_enter(&pg->interlock);
    pg->pqflags |= PQ_WANTED;
    rw_exit(lock);
    mtsleep_unlock(pg, PVM, wmesg, 0, &pg->interlock);
}

void uvm_pagewakeup(vm_page *pg)
{
    KASSERT(mutex_owned(&pg->interlock));

    // One wake-up serves all who sleep on the page; each new waiter sets the flag again.
    if (pg->pqflags & PQ_WANTED) {
        wakeup(pg);
        pg->pqflags &= ~PQ_WANTED;
    }
}

bool uvm_pagewanted_p(vm_page *pg)
{
    KASSERT(uvm_page_owner_locked_p(pg, true));
    // Read without the interlock. A waiter sets PQ_WANTED while it holds the owner's lock, so none
    // can be added while the caller has that lock exclusively; other bits may still change.
    return *const_cast<volatile unsigned *>(&pg->pqflags) & PQ_WANTED;
}

void uvm_pagelock(vm_page *pg)
{
    mutex_enter(&pg->interlock);
}

/* In the order of their addresses. */
void uvm_pagelock2(vm_page *pg1, vm_page *pg2) UNCHECKED_LOCKS
{
    // The same page twice would wait for itself. With one fixed order, two threads that lock the
    // same pair cannot wait for each other.
    KASSERT(pg1 != pg2);
    mutex_enter(pg1 < pg2 ? &pg1->interlock : &pg2->interlock);
    mutex_enter(pg1 < pg2 ? &pg2->interlock : &pg1->interlock);
}

/* True for whoever finds a request that nobody was told of, and then has to tell. */
static bool claim_request(vm_page *pg) REQUIRES(pg->interlock)
{
    // With only PQ_INTENT_SET the caller gets true and the request is marked as queued; a second
    // caller then finds both flags and gets false, so the policy is told once.
    if ((pg->pqflags & (PQ_INTENT_SET | PQ_INTENT_QUEUED)) != PQ_INTENT_SET)
        return false;
    pg->pqflags |= PQ_INTENT_QUEUED;
    return true;
}

void uvm_pageunlock(vm_page *pg)
{
    // Claimed while the flags are still guarded, but passed on only after the interlock is
    // released.
    bool request = claim_request(pg);
    mutex_exit(&pg->interlock);
    if (request)
        uvmpdpol_pagerealize(pg);
}

void uvm_pageunlock2(vm_page *pg1, vm_page *pg2)
{
    bool request1 = claim_request(pg1);
    bool request2 = claim_request(pg2);
    mutex_exit(&pg1->interlock);
    mutex_exit(&pg2->interlock);
    if (request1)
        uvmpdpol_pagerealize(pg1);
    if (request2)
        uvmpdpol_pagerealize(pg2);
}

void uvm_pageactivate(vm_page *pg)
{
    KASSERT(uvm_page_owner_locked_p(pg, false));
    KASSERT(mutex_owned(&pg->interlock));
    // Wired pages are kept off the policy's queues, so this does nothing for them; the last
    // uvm_pageunwire calls it again.
    if (pg->wire_count == 0)
        uvmpdpol_pageactivate(pg);
}

void uvm_pagedeactivate(vm_page *pg)
{
    KASSERT(uvm_page_owner_locked_p(pg, false));
    KASSERT(mutex_owned(&pg->interlock));
    if (pg->wire_count == 0) {
        KASSERT(uvmpdpol_pageisqueued_p(pg));
        uvmpdpol_pagedeactivate(pg);
    }
}

void uvm_pageenqueue(vm_page *pg)
{
    KASSERT(uvm_page_owner_locked_p(pg, false));
    KASSERT(mutex_owned(&pg->interlock));
    if (pg->wire_count == 0 && !uvmpdpol_pageisqueued_p(pg))
        uvmpdpol_pageenqueue(pg);
}

void uvm_pagedequeue(vm_page *pg)
{
    KASSERT(uvm_page_owner_locked_p(pg, true));
    KASSERT(mutex_owned(&pg->interlock));
    if (uvmpdpol_pageisqueued_p(pg))
        uvmpdpol_pagedequeue(pg);
}

void uvm_pagewire(vm_page *pg)
{
    KASSERT(uvm_page_owner_locked_p(pg, true));
    KASSERT(mutex_owned(&pg->interlock));
    // Only the first wiring takes the page off its queue and counts it: a page wired three times
    // adds 1 to `uvmexp.wired`.
    if (pg->wire_count == 0) {
        uvm_pagedequeue(pg);
        uvmexp_add(&uvmexp.wired, 1);
    }
    pg->wire_count++;
    // Checked after the increment, to catch a count that has wrapped round.
    KASSERT(pg->wire_count > 0);
}

void uvm_pageunwire(vm_page *pg)
{
    KASSERT(uvm_page_owner_locked_p(pg, true));
    KASSERT(mutex_owned(&pg->interlock));
    KASSERT(pg->wire_count != 0);
    KASSERT(!uvmpdpol_pageisqueued_p(pg));
    // The count has to reach 0 before uvm_pageactivate, which passes over wired pages.
    if (--pg->wire_count == 0) {
        uvm_pageactivate(pg);
        KASSERT(uvmexp.wired != 0);
        uvmexp_add(&uvmexp.wired, -1);
    }
}

// A hold is a wiring with a count of its own, by which uvm_pageletgo can tell the last holder when
// the owner has gone. Needs the owner's lock exclusively, for the wiring.
void uvm_pagehold(vm_page *pg)
{
    page_guard guard(pg);
    uvm_pagewire(pg);
    pg->hold_count++;
}

void uvm_pageletgo(vm_page *pg)
{
    bool last;
    {
        page_guard guard(pg);
        KASSERT(pg->hold_count > 0);
        // With an owner left, only the wiring is undone and the page stays. Without one, of two
        // holds the first to go leaves the page alone and the second frees it, after the interlock
        // is released.
        last = --pg->hold_count == 0;
        /* The wiring has ended with the ownership. */
        if (pg->uobject || pg->uanon) {
            uvm_pageunwire(pg);
            return;
        }
    }
    if (last)
        uvm_pagefree(pg);
}

void uvm_page_unmap(vm_page *pg)
{
    // Counted before the mappings are removed, since afterwards there are none to count. Only that
    // many wirings are undone, so those from uvm_pagehold stay.
    unsigned wirings = pg->wire_count == 0 ? 0 : pmap_page_wired_mappings(pg);

    pmap_page_protect(pg, VM_PROT_NONE);
    for (; wirings > 0; wirings--)
        with_page_locked(pg, uvm_pageunwire);
}

void uvm_pagezero(vm_page *pg)
{
    uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
    pmap_zero_page(uvm_vm_page_to_phys(pg));
}

void uvm_pagecopy(vm_page *src, vm_page *dst)
{
    // The target is dirty whatever the source was; who wants the copy to count as clean has to
    // mark it so afterwards.
    uvm_pagemarkdirty(dst, UVM_PAGE_STATUS_DIRTY);
    pmap_copy_page(uvm_vm_page_to_phys(src), uvm_vm_page_to_phys(dst));
}

/* The first write to a file without a changed page has to fault, so that it is noted. */
bool uvm_pagereadonly_p(vm_page *pg)
{
    uvm_object *uobj = pg->uobject;

    KASSERT(uobj == NULL || rw_lock_held(uobj->vmobjlock));
    KASSERT(uobj != NULL || rw_lock_held(pg->uanon->an_lock));

    // In a file without changes even a page that is not marked clean itself is read-only.
    // Otherwise the page's own state decides, and anything but clean may be mapped for writing.
    if ((pg->flags & PG_RDONLY) || (uobj && uobj->pgops == &uvm_vnodeops && uvm_obj_clean_p(uobj)))
        return true;
    return uvm_pagegetdirty(pg) == UVM_PAGE_STATUS_CLEAN;
}
