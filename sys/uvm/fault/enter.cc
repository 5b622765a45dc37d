/* The end of a fault: entering what was found into the map's page tables. */
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "kern/time/clock/ticks.h"
#include "uvm/fault/impl.h"
#include "uvm/object/aobj.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/pmap/pmap.h"

// Finishes a fault by mapping its page, or unlocks everything and waits so that the fault can
// start over. uvm_fault_enter puts the mapping in first and only then wires or activates the page,
// so a failed attempt leaves no wiring behind. Neighbours of the fault are mapped only if that
// works at once.
int uvm_fault_wait(fault_lookup *ufi, const char *wmesg)
{
    uvmfault_unlockall(ufi);
    return uvm_await_page(wmesg) == 0 ? ERESTART : ENOMEM;
}

int uvm_fault_pause(fault_lookup *ufi, const char *wmesg)
{
    uvmfault_unlockall(ufi);
    kpause(wmesg, false, hz / 2, nullptr);
    return ERESTART;
}

bool uvm_fault_has_wired_mapping(const fault_lookup *ufi, const vm_page *pg)
{
    pmap *map = ufi->orig_map->pmap;
    uvm_paddr_t pa;

    // A wired mapping at this address may belong to another page, so the physical addresses are
    // compared too.
    return pmap_is_wired(map, ufi->orig_rvaddr) && pmap_extract(map, ufi->orig_rvaddr, &pa) &&
           pa == uvm_vm_page_to_phys(pg);
}

/* The page stays in memory, so a copy in swap only takes up space. */
static void wire_page(vm_anon *anon, vm_page *pg)
{
    with_page_locked(pg, uvm_pagewire);
    if (anon) {
        // Marked dirty before the swap copy goes, because memory then holds the only copy.
        uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
        uvm_anon_dropswap(anon);
    } else if (pg->flags & PG_AOBJ) {
        KASSERT(rw_write_held(pg->uobject->vmobjlock));
        uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
        uao_dropswap(pg->uobject, atop(pg->offset));
    }
}

int uvm_fault_enter(fault_lookup *ufi, const fault_ctx *flt, vm_anon *anon, vm_page *pg,
                    const char *wmesg)
{
    pmap *map = ufi->orig_map->pmap;
    // Asked before pmap_enter, which replaces the mapping and would hide what was there.
    const bool was_wired = uvm_fault_is_wired(ufi, pg);
    // A mapping that was wired stays so, even if this fault does not ask for it.
    const unsigned flags = unsigned(flt->access_type) | PMAP_CANFAIL |
                           (flt->map_wired || was_wired ? unsigned(PMAP_WIRED) : 0u);

    /* Wired mappings stay, however many a page has. */
    if (flt->page_wired && !was_wired &&
        pg->wire_count >= places_for(kauth_cred_get(), PMAP_MOST_MAPPINGS))
        return ENOMEM;
    if (pmap_enter(map, ufi->orig_rvaddr, uvm_vm_page_to_phys(pg), flt->enter_prot, flags) != 0) {
        /* An anon's page may be new, and then no queue has it yet. */
        if (anon)
            with_page_locked(pg, uvm_pageenqueue);
        return uvm_fault_wait(ufi, wmesg);
    }
    // The page is wired once for a wired mapping; entering the same one again must not raise its
    // count.
    if (flt->page_wired && !was_wired)
        wire_page(anon, pg);
    else if (!flt->page_wired && uvmpdpol_pageactivate_p(pg))
        with_page_locked(pg, uvm_pageactivate);
    pmap_update(map);
    return 0;
}

void uvm_fault_enter_neighbour(const fault_lookup *ufi, vaddr_t va, vm_page *pg, vm_prot_t prot)
{
    if (!uvmpdpol_pageisqueued_p(pg) && pg->wire_count == 0)
        with_page_locked(pg, uvm_pageenqueue);
    // The result is ignored: a neighbour left unmapped simply faults when it is touched.
    pmap_enter(ufi->orig_map->pmap, va, uvm_vm_page_to_phys(pg), prot, PMAP_CANFAIL);
}
