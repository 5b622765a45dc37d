/*
 * Whether a page was changed since it was read or written: clean, dirty, or unknown, when
 * only the mappings can tell.
 */
#include "kern/base/assert.h"
#include "kern/cpu/count.h"
#include "uvm/page/page.h"
#include "uvm/pmap/pmap.h"

// Neither bit means unknown, and both together are refused below.
static constexpr unsigned STATUS = PG_CLEAN | PG_DIRTY;

static void check_tag(vm_page *pg)
{
    // The object's tag means that a page may have changed, so unknown pages carry it as well as
    // dirty ones. A page without an object has no tag to compare.
    KASSERT_TEXT(!pg->uobject || ((pg->flags & PG_CLEAN) == 0) == uvm_obj_page_dirty_p(pg),
                 "((pg->flags & PG_CLEAN) == 0) == uvm_obj_page_dirty_p(pg)");
}

unsigned uvm_page_counter(const vm_page *pg, unsigned status)
{
    // The status is added to the counter for unknown pages, so the counters have to lie in the
    // order of the status values.
    unsigned base = pg->flags & PG_FILE ? CPU_COUNT_FILEUNKNOWN : CPU_COUNT_ANONUNKNOWN;
    KASSERT_TEXT((unsigned)base + status < CPU_COUNT_MAX,
                 "(unsigned)base + oldstatus < CPU_COUNT_MAX");
    return base + status;
}

unsigned uvm_pagegetdirty(vm_page *pg)
{
    KASSERT_TEXT((~pg->flags & (PG_CLEAN | PG_DIRTY)) != 0,
                 "(~pg->flags & (PG_CLEAN|PG_DIRTY)) != 0");
    KASSERT(uvm_page_owner_locked_p(pg, false));
    check_tag(pg);
    return pg->flags & STATUS;
}

static void update_tag(vm_page *pg, unsigned status)
{
    uvm_object *uobj = pg->uobject;

    // Going between dirty and unknown leaves the tag alone. The page's flags must still hold the
    // old status here, since they tell whether it was clean.
    if (status == UVM_PAGE_STATUS_CLEAN) {
        uvm_obj_page_clear_dirty(pg);
    } else if (pg->flags & PG_CLEAN) {
        /* The first change of the whole object may matter to its pager. */
        if (uobj->pgops->pgo_markdirty && uvm_obj_clean_p(uobj))
            uobj->pgops->pgo_markdirty(pg);
        uvm_obj_page_set_dirty(pg);
    }
}

void uvm_pagemarkdirty(vm_page *pg, unsigned newstatus)
{
    KASSERT_TEXT((~newstatus & (PG_CLEAN | PG_DIRTY)) != 0,
                 "(~newstatus & (PG_CLEAN|PG_DIRTY)) != 0");
    KASSERT_TEXT((newstatus & ~(PG_CLEAN | PG_DIRTY)) == 0,
                 "(newstatus & ~(PG_CLEAN|PG_DIRTY)) == 0");
    KASSERT(uvm_page_owner_locked_p(pg, true));
    check_tag(pg);

    unsigned oldstatus = pg->flags & STATUS;
    if (newstatus == oldstatus)
        return;
    if (pg->uobject)
        update_tag(pg, newstatus);
    /* From now on the mappings tell of later changes only. */
    if (newstatus == UVM_PAGE_STATUS_UNKNOWN)
        pmap_clear_modify(pg);
    pg->flags = (pg->flags & ~STATUS) | newstatus;
    check_tag(pg);

    // Only pages that take part in the statistics move from one counter to the other.
    if (pg->flags & PG_STAT) {
        cpu_count(uvm_page_counter(pg, oldstatus), -1);
        cpu_count(uvm_page_counter(pg, newstatus), 1);
    }
}

bool uvm_pagecheckdirty(vm_page *pg, bool pgprotected)
{
    unsigned oldstatus = uvm_pagegetdirty(pg);
    bool modified;

    KASSERT(uvm_page_owner_locked_p(pg, true));
    if (oldstatus == UVM_PAGE_STATUS_CLEAN)
        return false;
    // The answer is known already. The mappings are cleared only if some may still be written
    // through, so that they show later changes.
    if (oldstatus == UVM_PAGE_STATUS_DIRTY) {
        modified = true;
        if (!pgprotected)
            pmap_clear_modify(pg);
    } else {
        // Asks and clears in one call. It cannot be left to uvm_pagemarkdirty(), which returns
        // early if an unknown page stays unknown.
        modified = pmap_clear_modify(pg);
    }
    /* Without a writable mapping nothing can be missed. */
    uvm_pagemarkdirty(pg, pgprotected ? UVM_PAGE_STATUS_CLEAN : UVM_PAGE_STATUS_UNKNOWN);
    // Tells of changes up to now, although the page may already be marked clean.
    return modified;
}
