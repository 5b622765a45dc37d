/*
 * Lends pages and anons without copying them, takes them back, and gives an owner a page of its
 * own in place of a lent one. uvm_loan starts from addresses and uvm_loanuobjpages from an object;
 * both lend all that is asked for or return what they had and fail. A lent page counts its loans
 * in loan_count and is mapped for reading only, while an anon gets one more reference. When the
 * owner has to write, uvm_loanbreak or uvm_loanbreak_anon puts a copy in its place. A page that
 * has lost its owner is freed with its last loan.
 */
#include "uvm/page/loan.h"
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/cpu/count.h"
#include "kern/cpu/cpu.h"
#include "kern/sched/switch.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/fault/impl.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"

/* Pages of an object that are busy at the same time. */
static constexpr int BATCH = 16;

static int ulz_put(uvm_object *, voff_t start, voff_t end, int flags);

/* Has the page that stands for all memory that was never used. It is made once, and stays. */
static constinit const uvm_pagerops ulz_pager = {.pgo_put = ulz_put};
static constinit uvm_object uvm_loanzero_object = {};

void uvm_loan_init()
{
    uvm_obj_init(&uvm_loanzero_object, &ulz_pager, true, 0);
}

/* The page daemon would have the page freed. */
static int ulz_put(uvm_object *uobj, voff_t, voff_t, int flags) RELEASES(uobj->vmobjlock)
{
    if (flags & PGO_FREE) {
        vm_page *pg = uvm_pagelookup(uobj, 0);
        KASSERT(pg != NULL);
        // The page is not freed, only taken off its queue, so that the daemon does not come upon
        // it again. The next loan puts it back.
        with_page_locked(pg, uvm_pagedequeue);
    }
    rw_exit(uobj->vmobjlock);
    return 0;
}

/* With the owner locked. */
static void lend_page(vm_page *pg)
{
    KASSERT(pg->wire_count == 0);
    // Only the first loan has to take write access away; it stays away as long as a loan lasts.
    if (pg->loan_count == 0)
        pmap_page_protect(pg, VM_PROT_READ);
    page_guard guard(pg);
    pg->loan_count++;
    // Fails if the count has wrapped around to zero.
    KASSERT(pg->loan_count > 0);
    uvm_pageactivate(pg);
}

/*
 * The ways to lend what stands at an address, with the map and the amap locked. ERESTART: look
 * again what that is.
 */

static int lend_anon(vm_anon *anon, void **result)
{
    vm_page *pg = anon->an_page;

    // Only an anon with a single reference can have its page mapped for writing. The second
    // reference, taken below, makes the owner copy at its next write.
    if (anon->an_ref == 1 && pg && (pg->flags & PG_ANON)) {
        if (pg->wire_count > 0)
            return EINVAL;
        pmap_page_protect(pg, VM_PROT_READ);
    }
    KASSERT(rw_write_held(anon->an_lock));
    anon->an_ref++;
    rw_obj_hold(anon->an_lock); /* the amap may go first */
    *result = anon;
    return 0;
}

static int lend_page_of_anon(fault_lookup *ufi, vm_anon *anon, void **result)
{
    // The page may have to come from swap first. A passing shortage is waited out, and a change
    // meanwhile means to look again; other errors become EINVAL.
    if (int error = uvmfault_anonget(ufi, anon)) {
        if (error == EAGAIN)
            return uvm_fault_pause(ufi, "loanagain");
        return error == ERESTART ? ERESTART : EINVAL;
    }
    if (anon->an_page->wire_count > 0)
        return EINVAL;
    lend_page(anon->an_page);
    *result = anon->an_page;
    return 0;
}

/* Have a page brought into memory. */
static int fetch_page(fault_lookup *ufi)
{
    vm_page *pg;

    if (int error = uvm_fault_get_page(ufi, VM_PROT_READ, UVM_ADVICE_NORMAL, &pg))
        return error == EAGAIN ? uvm_fault_pause(ufi, "fltagain2") : EINVAL;
    rw_write_guard guard(*pg->uobject->vmobjlock);
    with_page_locked(pg, uvm_pageactivate);
    // It must not stay busy, or the next attempt would find it so.
    uvm_page_unbusy(&pg, 1);
    // Locks were given up while the page was brought, so what stands at the address is looked up
    // again. This time the page should be in memory.
    return ERESTART;
}

static int lend_page_of_object(fault_lookup *ufi, uvm_object *uobj, void **result)
{
    const voff_t offset = ufi->entry->offset + voff_t(uvm_fault_offset(ufi));
    vm_page *pg = nullptr;
    int npages = 1;

    if (!uobj->pgops->pgo_get)
        return EINVAL;
    uvmfault_lock_object(ufi, uobj->vmobjlock, RW_WRITER);
    // PGO_LOCKED asks only for what is in memory, since locks are held. EBUSY says that the page
    // must be fetched without them.
    int error = uobj->pgops->pgo_get(uobj, offset, &pg, &npages, 0, VM_PROT_READ, UVM_ADVICE_NORMAL,
                                     PGO_LOCKED);
    if (error == EBUSY)
        return fetch_page(ufi);
    if (error || pg->wire_count > 0)
        return EINVAL;
    lend_page(pg);
    *result = pg;
    return 0;
}

static int lend_zero_page(fault_lookup *ufi, void **result)
{
    uvmfault_lock_object(ufi, uvm_loanzero_object.vmobjlock, RW_WRITER);
    vm_page *pg = uvm_pagelookup(&uvm_loanzero_object, 0);
    if (!pg) {
        pg = uvm_pagealloc(&uvm_loanzero_object, 0, nullptr, PGA_ZERO);
        if (!pg)
            return uvm_fault_wait(ufi, "loanzero");
        // PGA_ZERO has filled the page, so its contents count. It stays in the object, where later
        // calls find it by the lookup above.
        pg->flags = (pg->flags & ~(PG_BUSY | PG_FAKE)) | PG_RDONLY;
    }
    lend_page(pg);
    *result = pg;
    return 0;
}

static int lend_at(vm_map *map, vaddr_t va, void **result, int flags)
{
    fault_lookup ufi(map, va, PAGE_SIZE);

    if (!uvmfault_lookup(&ufi, RW_READER))
        return ENOENT;
    const vm_map_entry *entry = ufi.entry;
    if (!(entry->protection & VM_PROT_READ))
        return EINVAL;
    // The order is that of a fault: an anon hides the object, and the zero page stands in only
    // where there is neither.
    if (entry->aref.ar_amap) {
        uvmfault_lock_amap(&ufi, entry->aref.ar_amap->am_lock, RW_WRITER);
        if (vm_anon *anon = amap_lookup(&entry->aref, uvm_fault_offset(&ufi)))
            return flags & UVM_LOAN_TOANON ? lend_anon(anon, result)
                                           : lend_page_of_anon(&ufi, anon, result);
    }
    // Only what has an anon already can be lent as one.
    if (flags & UVM_LOAN_TOANON)
        return EINVAL;
    if (uvm_object *uobj = entry->object.uvm_obj)
        return lend_page_of_object(&ufi, uobj, result);
    // Private memory that was never touched reads as zeroes. Otherwise there is nothing to lend.
    return entry->entry_type & UVM_ET_COPYONWRITE ? lend_zero_page(&ufi, result) : EINVAL;
}

int uvm_loan(vm_map *map, vaddr_t start, vsize_t length, void **result, int flags)
{
    const int npages = int(atop(length));

    // Exactly one of the two kinds must be asked for.
    KASSERT(((flags & UVM_LOAN_TOANON) == 0) ^ ((flags & UVM_LOAN_TOPAGE) == 0));
    KASSERT(((start | length) & PAGE_MASK) == 0);
    for (int i = 0; i < npages;) {
        // The index moves on only after a success, so ERESTART tries the same page again.
        int error = lend_at(map, start + ptoa(i), &result[i], flags);
        if (error == 0) {
            i++;
        } else if (error != ERESTART) {
            // If the third page fails, i is 2, and the two loans before it are returned.
            uvm_unloan(result, i, flags);
            return error;
        }
    }
    return 0;
}

/* The owner may change as long as it is not locked, or let go of the page. */
static void return_page(vm_page *pg)
{
    krwlock *owner;
    bool last;

    for (;;) {
        mutex_enter(&pg->interlock);
        owner = uvmpd_trylockowner(pg);
        page_guard guard(pg);
        // There is an owner, but its lock could not be had. Start over, as the page may have
        // another owner by then, or none.
        if (!owner && (pg->uobject || pg->uanon))
            continue;
        KASSERT(pg->loan_count > 0);
        // With an owner the page stays where it is. Without one, the last loan was all that kept
        // it.
        last = --pg->loan_count == 0 && !owner;
        break;
    }
    if (last)
        uvm_pagefree(pg);
    if (owner)
        uvmpd_unlockowner(owner);
}

static void return_anon(vm_anon *anon)
{
    // The anon may be gone after the reference is dropped, so its lock is remembered. The hold
    // that lend_anon took keeps the lock itself alive until it is released.
    krwlock *lock = anon->an_lock;
    {
        rw_write_guard guard(*lock);
        uvm_anon_unref(anon);
    }
    rw_obj_free(lock);
}

void uvm_unloan(void **lent, int count, int flags)
{
    for (int i = 0; i < count; i++) {
        if (flags & UVM_LOAN_TOPAGE)
            return_page(static_cast<vm_page *>(lent[i]));
        else
            return_anon(static_cast<vm_anon *>(lent[i]));
    }
}

/* Can the pages that the pager has returned be lent? ERESTART: not these. */
static int check_pages(const uvm_object *uobj, vm_page *const *pages, int npages)
{
    for (int i = 0; i < npages; i++) {
        const vm_page *pg = pages[i];
        if (!pg)
            return EINVAL; /* the object ends before */
        KASSERT_TEXT(pg->uobject->vmobjlock == uobj->vmobjlock,
                     "pgpp[i]->uobject->vmobjlock == uobj->vmobjlock");
        if (pg->flags & PG_RELEASED)
            return ERESTART;
        if (pg->wire_count > 0)
            return EBUSY;
    }
    return 0;
}

static int lend_batch(uvm_object *uobj, voff_t offset, int npages, vm_page **pages)
{
    int found = npages;

    // After a failed attempt the array may hold old pointers, which the pager must not take for
    // pages it was given.
    memset(pages, 0, npages * sizeof(*pages));
    rw_enter(uobj->vmobjlock, RW_WRITER);
    if (int error = uvm_obj_get(uobj, offset, pages, &found, VM_PROT_READ, 0, PGO_SYNCIO))
        return error;
    // uvm_obj_get has released the lock. The pages it returned are busy, which keeps them in place
    // until the lock is taken again.
    rw_write_guard guard(*uobj->vmobjlock);
    // All pages are checked before the first is lent, so a batch is lent whole or not at all.
    const int error = check_pages(uobj, pages, npages);
    for (int i = 0; i < npages && error == 0; i++)
        lend_page(pages[i]);
    uvm_page_unbusy(pages, npages);
    return error;
}

int uvm_loanuobjpages(uvm_object *uobj, voff_t offset, int npages, vm_page **pages)
{
    KASSERT(npages > 0);
    for (int done = 0; done < npages;) {
        // 40 pages go in batches of 16, 16 and 8.
        const int count = min(npages - done, BATCH);
        int error = lend_batch(uobj, offset + voff_t(ptoa(done)), count, &pages[done]);
        if (error == 0) {
            done += count;
        } else if (error == EAGAIN) {
            kpause("loanuopg", false, hz / 2, nullptr);
        } else if (error != ERESTART) {
            // Loans from earlier batches are returned, too, and the caller gets an array without
            // stale pointers.
            while (done > 0)
                return_page(pages[--done]);
            memset(pages, 0, npages * sizeof(*pages));
            return error;
        }
    }
    return 0;
}

/* Nobody's page yet, with the same contents, in place of one that is mapped nowhere any more. */
static vm_page *copy_of(vm_page *lent)
{
    vm_page *copy = uvm_pagealloc(nullptr, 0, nullptr, 0);
    if (!copy)
        return nullptr;
    uvm_pagecopy(lent, copy);
    copy->flags &= ~PG_FAKE;
    // With all mappings gone, the next access faults and finds the copy.
    pmap_page_protect(lent, VM_PROT_NONE);
    return copy;
}

vm_page *uvm_loanbreak(vm_page *lent)
{
    const uvm_object *uobj = lent->uobject;

    KASSERT(uobj != NULL);
    KASSERT(rw_write_held(uobj->vmobjlock));
    // On failure nothing has changed yet, so the caller can wait for memory and try again.
    vm_page *own = copy_of(lent);
    if (!own)
        return nullptr;
    /* What the pager knows of the page holds for the copy, too. */
    if (uvm_pagegetdirty(lent) == UVM_PAGE_STATUS_CLEAN)
        uvm_pagemarkdirty(own, UVM_PAGE_STATUS_CLEAN);
    own->flags |= lent->flags & PG_RDONLY;
    lent->flags &= ~PG_BUSY;

    uvm_pagelock2(lent, own);
    // The new page was allocated busy and takes over that part; who waited for the old one must
    // look again.
    uvm_pagewakeup(lent);
    // A borrowing anon keeps the old page, and its next reads are copied for a while. With no
    // anon, the page daemon could do nothing with the page, so it leaves its queue.
    if (lent->uanon)
        lent->uanon->an_copies = COPIES_AFTER_LOAN;
    else
        uvm_pagedequeue(lent);
    uvm_pagereplace(lent, own);
    uvm_pageactivate(own);
    // If the last loan ended meanwhile, nobody else is left to free the old page. This is read
    // while the page is still locked.
    const bool returned = lent->loan_count == 0; /* by an anon, which need not lock the object */
    uvm_pageunlock2(lent, own);
    if (returned)
        uvm_pagefree(lent);
    return own;
}

/* The object's lock is given up meanwhile. */
vm_page *uvm_loanbreak_busy(vm_page *pg, const char *wmesg) UNCHECKED_LOCKS
{
    krwlock *lock = pg->uobject->vmobjlock;

    KASSERT((pg->flags & PG_BUSY) != 0);
    while (pg->loan_count > 0) {
        if (vm_page *own = uvm_loanbreak(pg))
            return own;
        // Memory may only become free if others can take this lock. The loan may also end during
        // the wait, and then the page is kept without a copy.
        rw_exit(lock);
        uvm_wait(wmesg);
        rw_enter(lock, RW_WRITER);
    }
    return pg;
}

/* The lender, if there is one, is unlocked when it has its page back. */
int uvm_loanbreak_anon(vm_anon *anon, uvm_object *uobj) UNCHECKED_LOCKS
{
    vm_page *lent = anon->an_page;

    KASSERT(rw_write_held(anon->an_lock));
    KASSERT(uobj == NULL || rw_write_held(uobj->vmobjlock));
    KASSERT(anon->an_page->loan_count > 0);
    vm_page *own = copy_of(lent);
    if (!own)
        return ENOMEM;

    uvm_pagelock2(lent, own);
    // With an object, the anon was the borrower: it gives its loan back, and the page stays with
    // the object. Otherwise the anon was the owner, and the page is left to its borrowers, the
    // last of whom frees it.
    if (uobj) {
        anon->an_copies = COPIES_AFTER_LOAN;
        lent->loan_count--;
    } else {
        KASSERT((lent->flags & PG_ANON) != 0);
        uvm_pagedequeue(lent);
        // The old page is no longer anonymous memory, so it leaves the counter of its present
        // status.
        cpu_count(uvm_page_counter(lent, uvm_pagegetdirty(lent)), -1);
        lent->flags &= ~PG_ANON;
    }
    lent->uanon = nullptr;
    anon->an_page = own;
    own->uanon = anon;
    own->flags = (own->flags & ~PG_BUSY) | PG_ANON;
    uvm_pageactivate(own);
    uvm_pageunlock2(lent, own);
    // The copy is counted as dirty, whatever the old page was.
    cpu_count(CPU_COUNT_ANONDIRTY, 1);
    if (uobj)
        rw_exit(uobj->vmobjlock);
    return 0;
}
