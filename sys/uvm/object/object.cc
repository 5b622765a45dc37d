/*
 * Sets up and tears down memory objects, wires their pages and keeps the dirty and writeback tags
 * in the tree of pages. An object starts with uvm_obj_init() and needs a lock before its pages are
 * used; all pages must be gone before it is cleared or destroyed. Wiring fetches pages through the
 * pager in batches, and since the pager gives up the object's lock, the lock is taken again for
 * each batch. The tag functions go from a page to its object's tree by the page's offset: asking
 * needs the lock in any mode, changing needs it for writing.
 */
#include "uvm/object/object.h"
#include "kern/base/assert.h"
#include "uvm/map/map.h"
#include "uvm/object/aobj.h"
#include "uvm/page/loan.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pager/ubc.h"

static constexpr unsigned WIRE_BATCH = 16;

// Without `alock` the object has no lock until uvm_obj_setlock() provides one.
void uvm_obj_init(uvm_object *uo, const uvm_pagerops *ops, bool alock, unsigned refs) HAS_IT_ALONE
{
    uo->vmobjlock = alock ? rw_obj_alloc() : nullptr;
    uo->pgops = ops;
    uo->uo_npages = 0;
    uo->uo_refs = refs;
    uo->uo_losses = 0;
    uo->uo_ubc = {};
    radix_tree_init_tree(&uo->uo_pages);
}

void uvm_obj_clear(uvm_object *uo)
{
    KASSERT(uo->uo_npages == 0 && radix_tree_empty_tree_p(&uo->uo_pages));
    if (!uo->uo_ubc.empty())
        ubc_purge(uo);
}

// Without `dlock` the lock is left alone, and letting go of it remains the caller's business.
void uvm_obj_destroy(uvm_object *uo, bool dlock)
{
    uvm_obj_clear(uo);
    if (dlock)
        rw_obj_free(uo->vmobjlock);
    radix_tree_fini_tree(&uo->uo_pages);
}

// Lets go of the lock held so far. The new one is stored without a further hold, so the caller's
// hold passes to the object; null means a fresh lock.
void uvm_obj_setlock(uvm_object *uo, krwlock *lock)
{
    if (uo->vmobjlock)
        rw_obj_free(uo->vmobjlock);
    uo->vmobjlock = lock ? lock : rw_obj_alloc();
}

// Expects the pages busy and the object locked for writing. The pages are released at the end, and
// being wired keeps them in memory from then on.
static void wire_batch(uvm_object *uo, vm_page **pgs, int npages, pglist *list)
{
    for (int i = 0; i < npages; i++) {
        KASSERT_TEXT(pgs[i], "pg != NULL");
        KASSERT(!(pgs[i]->flags & PG_RELEASED));
        // Breaking a loan can put another page in place of this one, so the array is updated for
        // the release below.
        vm_page *pg = pgs[i] = uvm_loanbreak_busy(pgs[i], "uobjwirepg");

        /* A wired page will not go to swap, so a copy there only takes up space. */
        if (pg->flags & PG_AOBJ) {
            // Dirty first: without its slot, memory has the only copy, and a page that counted as
            // clean could be thrown away.
            uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
            uao_dropswap(uo, atop(pg->offset));
        }
        with_page_locked(pg, uvm_pagewire);
        if (list)
            list->push_back(pg);
    }
    uvm_page_unbusy(pgs, npages);
}

int uvm_obj_wirepages(uvm_object *uo, voff_t start, voff_t end, pglist *list)
{
    vm_page *pgs[WIRE_BATCH];

    rw_enter(uo->vmobjlock, RW_WRITER);
    for (voff_t offset = start; offset < end;) {
        // 20 pages are done as 16 and then 4.
        std::uint64_t left = atop(end - offset);
        int npages = left < WIRE_BATCH ? int(left) : WIRE_BATCH;
        // Otherwise the get would be handed the pages of the round before.
        for (vm_page *&pg : pgs)
            pg = nullptr;

        /* Returns with the object unlocked. */
        int error = uvm_obj_get(uo, offset, pgs, &npages, VM_PROT_READ | VM_PROT_WRITE,
                                UVM_ADVICE_SEQUENTIAL, PGO_SYNCIO);
        if (error) {
            // Undoes the earlier batches only, which end at `offset`; this one was not wired. The
            // lock is not held here, and uvm_obj_unwirepages() takes it itself.
            uvm_obj_unwirepages(uo, start, offset);
            return error;
        }
        rw_enter(uo->vmobjlock, RW_WRITER);
        wire_batch(uo, pgs, npages, list);
        // The get may change npages, so the next round starts behind what it reported.
        offset += voff_t(ptoa(npages));
    }
    rw_exit(uo->vmobjlock);
    return 0;
}

void uvm_obj_unwirepages(uvm_object *uo, voff_t start, voff_t end)
{
    rw_write_guard guard(*uo->vmobjlock);

    for (voff_t offset = start; offset < end; offset += PAGE_SIZE) {
        vm_page *pg = uvm_pagelookup(uo, offset);
        // A wired page stays resident, so every page of a range that was wired must be found.
        KASSERT(pg != NULL);
        KASSERT_TEXT(!(pg->flags & PG_RELEASED), "!(pgs[i]->flags & PG_RELEASED)");
        with_page_locked(pg, uvm_pageunwire);
    }
}

bool uvm_obj_clean_p(uvm_object *uobj)
{
    KASSERT(rw_lock_held(uobj->vmobjlock));
    // Asks the tree for its tag and visits no page, so the cost does not grow with the object.
    return radix_tree_empty_tagged_tree_p(&uobj->uo_pages, UVM_PAGE_DIRTY_TAG);
}

bool uvm_obj_nowriteback_p(uvm_object *uobj)
{
    KASSERT(rw_lock_held(uobj->vmobjlock));
    return radix_tree_empty_tagged_tree_p(&uobj->uo_pages, UVM_PAGE_WRITEBACK_TAG);
}

static bool has_tag(vm_page *pg, radix_tree_tagmask tag)
{
    uvm_object *uobj = pg->uobject;
    KASSERT(uobj != NULL);
    KASSERT(rw_lock_held(uobj->vmobjlock));
    return radix_tree_get_tag(&uobj->uo_pages, atop(pg->offset), tag) != 0;
}

static void set_tag(vm_page *pg, radix_tree_tagmask tag)
{
    uvm_object *uobj = pg->uobject;
    KASSERT(uobj != NULL);
    KASSERT(rw_write_held(uobj->vmobjlock));
    radix_tree_set_tag(&uobj->uo_pages, atop(pg->offset), tag);
}

static void clear_tag(vm_page *pg, radix_tree_tagmask tag)
{
    uvm_object *uobj = pg->uobject;
    KASSERT(uobj != NULL);
    KASSERT(rw_write_held(uobj->vmobjlock));
    radix_tree_clear_tag(&uobj->uo_pages, atop(pg->offset), tag);
}

/* clang-format off */
bool uvm_obj_page_dirty_p(vm_page *pg) { return has_tag(pg, UVM_PAGE_DIRTY_TAG); }
void uvm_obj_page_set_dirty(vm_page *pg) { set_tag(pg, UVM_PAGE_DIRTY_TAG); }
void uvm_obj_page_clear_dirty(vm_page *pg) { clear_tag(pg, UVM_PAGE_DIRTY_TAG); }
bool uvm_obj_page_writeback_p(vm_page *pg) { return has_tag(pg, UVM_PAGE_WRITEBACK_TAG); }
void uvm_obj_page_set_writeback(vm_page *pg) { set_tag(pg, UVM_PAGE_WRITEBACK_TAG); }
void uvm_obj_page_clear_writeback(vm_page *pg) { clear_tag(pg, UVM_PAGE_WRITEBACK_TAG); }
/* clang-format on */

void uvm_object_printit(uvm_object *uobj, bool full, void (*print)(const char *, ...))
{
    // Shows 1 only for a writer; an object locked for reading prints as 0.
    print("OBJECT %p: locked=%d, pgops=%p, npages=%d, ", (void *)uobj,
          int(rw_write_held(uobj->vmobjlock)), (const void *)uobj->pgops, uobj->uo_npages);
    if (uobj->uo_refs == UVM_OBJ_KERN)
        print("refs=<SYSTEM>\n");
    else
        print("refs=%d\n", int(uobj->uo_refs));
    if (!full)
        return;

    uvm_page_array pages;
    int count = 0;
    voff_t off = 0;
    print("  PAGES <pg,offset>:\n  ");
    uvm_page_array_init(&pages, uobj, 0);
    // Continues behind the last page printed, so gaps between pages are skipped.
    while (vm_page *pg = uvm_page_array_fill_and_peek(&pages, off, 0)) {
        print("<%p,0x%llx> ", (void *)pg, (unsigned long long)pg->offset);
        if (++count % 3 == 0)
            print("\n  ");
        off = pg->offset + PAGE_SIZE;
        uvm_page_array_advance(&pages);
    }
    // Every third page has already ended its line; only a line begun with one or two pages is
    // closed here.
    if (count % 3 != 0)
        print("\n");
    uvm_page_array_fini(&pages);
}
