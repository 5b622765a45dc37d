/* The upper layer: pages that an anon of the entry's amap holds. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/cpu/count.h"
#include "uvm/fault/impl.h"
#include "uvm/page/loan.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include <bit>

static void map_anon(const fault_lookup *ufi, const fault_ctx *flt, vaddr_t va, vm_anon *anon)
{
    vm_page *pg = anon->an_page;

    KASSERT(pg->uobject == NULL);
    KASSERT(pg->uanon != NULL);
    KASSERT(uvm_pagegetdirty(pg) != UVM_PAGE_STATUS_CLEAN);
    cpu_count(CPU_COUNT_NEIGHBOR_ANON, 1);
    // With more than one reference the page is mapped without write permission, so that a later
    // write faults and gets its own copy in copy_shared_anon().
    uvm_fault_enter_neighbour(
        ufi, va, pg, anon->an_ref > 1 ? flt->enter_prot & ~VM_PROT_WRITE : flt->enter_prot);
}

void uvm_fault_map_neighbours(const fault_lookup *ufi, const fault_ctx *flt, vm_anon *const *anons)
{
    bool entered = false;

    // Each set bit is a page still to be mapped, lowest first. With 4 pages, the fault at index 1
    // and page 0 mapped, the mask is 1100 in binary, so i is 2 and then 3.
    for (auto left = uvm_fault_unmapped(ufi, flt); left != 0; left &= left - 1) {
        const int i = std::countr_zero(left);
        vm_anon *anon = anons[i];
        if (!anon)
            continue;
        KASSERT(anon->an_lock == ufi->amap_lock);
        vm_page *pg = anon->an_page;
        // Pages that are paged out, lent or busy would need waiting or copying. They are left for
        // a fault of their own.
        if (pg && pg->loan_count == 0 && !(pg->flags & PG_BUSY)) {
            map_anon(ufi, flt, flt->startva + vaddr_t(i) * PAGE_SIZE, anon);
            entered = true;
        }
    }
    // Once for the whole batch, and not at all if nothing was entered.
    if (entered)
        pmap_update(ufi->orig_map->pmap);
}

static int uvm_fault_upper_enter(fault_lookup *ufi, const fault_ctx *flt, vm_anon *anon)
{
    KASSERT(rw_lock_op(ufi->amap_lock) == flt->upper_lock_type);
    KASSERT(anon->an_lock == ufi->amap_lock);
    KASSERT_TEXT(anon->an_page->uobject || uvm_pagegetdirty(anon->an_page) != UVM_PAGE_STATUS_CLEAN,
                 "uvm_pagegetdirty(pg) != UVM_PAGE_STATUS_CLEAN");
    return uvm_fault_enter(ufi, flt, anon, anon->an_page, "flt_pmfail1");
}

/* Write to a page that others have too. */
static int copy_shared_anon(fault_lookup *ufi, fault_ctx *flt, vm_anon *oanon)
{
    vm_anon *anon;

    flt->promote = true;
    // The new anon takes the old one's place in the amap, which needs the amap locked for writing.
    if (!uvm_fault_upgrade(&flt->upper_lock_type, ufi->amap_lock))
        return ERESTART;
    cpu_count(CPU_COUNT_CASE_ANONCOW, 1);
    // PGO_DONTCARE stands for no object page here: the contents come from the old anon.
    if (int error = uvmfault_promote(ufi, oanon, PGO_DONTCARE, &anon, &flt->anon_spare))
        return error;
    KASSERT(anon->an_lock == oanon->an_lock);
    KASSERT((anon->an_page->flags & (PG_BUSY | PG_FAKE)) == 0);
    KASSERT(oanon->an_ref > 1);
    // The amap no longer refers to the old anon, so its reference goes. A count of 2 falls to 1,
    // and the other holder keeps the old page; the assertion above makes sure that this is not the
    // last one.
    uvm_anon_unref(oanon);
    return uvm_fault_upper_enter(ufi, flt, anon);
}

/* 0: the page may be entered as it is, and its lender, if there was one, is unlocked. */
static int break_anon_loan(fault_lookup *ufi, fault_ctx *flt, vm_anon *anon)
{
    if (!uvm_fault_upgrade(&flt->upper_lock_type, ufi->amap_lock))
        return ERESTART;
    // Anything but 0 means that there was no memory for the copy. The wait unlocks everything, so
    // the fault has to start over.
    if (uvm_loanbreak_anon(anon, anon->an_page->uobject) != 0)
        return uvm_fault_wait(ufi, "flt_noram2");
    // The lender's lock is released already. If it stayed in the record, uvmfault_unlockall()
    // would release it a second time.
    ufi->object_lock = nullptr;
    return 0;
}

int uvm_fault_upper(fault_lookup *ufi, fault_ctx *flt, vm_anon *anon)
{
    int error;

    KASSERT(anon->an_lock == ufi->amap_lock);
    // ENOLCK asks for the amap to be locked for writing. If the upgrade works, the same anon is
    // tried again without starting over, as the amap was never unlocked.
    while ((error = uvmfault_anonget(ufi, anon)) == ENOLCK) {
        if (!uvm_fault_upgrade(&flt->upper_lock_type, ufi->amap_lock))
            return ERESTART;
    }
    if (error)
        return error == EAGAIN ? uvm_fault_pause(ufi, "fltagain1") : error;

    // A lent page may be read through this mapping but not written. For a write, an_ref 1 breaks
    // the loan here, while an_ref 2 leaves it to copy_shared_anon() below. Without a write,
    // own_page decides, and a loan that stays costs the mapping its write permission.
    if (anon->an_page->loan_count != 0) {
        /* Who writes to a page that others have too gets a copy anyway. */
        const bool own = flt->cow_now ? anon->an_ref == 1 : flt->own_page;
        if (own && (error = break_anon_loan(ufi, flt, anon)) != 0)
            return error;
        if (!own)
            flt->enter_prot &= ~VM_PROT_WRITE;
    }
    if (anon->an_ref > 1) {
        if (flt->cow_now)
            return copy_shared_anon(ufi, flt, anon);
        // Only reading for now. The first write faults again, comes here with cow_now set and gets
        // the copy.
        flt->enter_prot &= ~VM_PROT_WRITE;
    }
    cpu_count(CPU_COUNT_CASE_ANON, 1);
    return uvm_fault_upper_enter(ufi, flt, anon);
}
