/* Keeping ranges of a map in memory. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "kern/signal/in_sleep.h"
#include "uvm/fault/fault.h"
#include "uvm/map/map.h"
#include "uvm/page/page.h"
#include "uvm/pager/device.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

// Takes back the wiring of one page, if it has any. Pages that are not wired are skipped, so a
// range may be wired in part.
static void unwire_page(pmap *pm, const vm_map_entry *entry, vaddr_t va)
{
    uvm_paddr_t pa;

    if (!pmap_is_wired(pm, va) || !pmap_extract(pm, va, &pa))
        return;
    // The mapping itself stays; only its wired mark goes. The page's own count is lowered
    // separately below, to keep the two in step.
    pmap_unwire(pm, va);
    /* What a device shows was never counted, even if it is main memory. */
    const uvm_object *uobj = entry->object.uvm_obj;
    if (uobj && uobj->pgops == &uvm_deviceops)
        return;
    // Addresses that no vm_page describes have no count to lower.
    if (vm_page *pg = uvm_phys_to_vm_page(trunc_page(vaddr_t(pa))))
        with_page_locked(pg, uvm_pageunwire);
}

// The caller holds the map locked. The start has to lie in an entry even if the range is empty,
// and there may be no gap between the entries up to the end.
void uvm_fault_unwire_locked(vm_map *map, vaddr_t start, vaddr_t end)
{
    vm_map_entry *entry;

    KASSERT(start >= vm_map_min(map) && end <= vm_map_max(map));
    if (!uvm_map_lookup_entry(map, start, &entry))
        panic("uvm_fault_unwire_locked: address not in map");
    uvm_map_lock_entry(entry, RW_WRITER);
    for (vaddr_t va = start; va < end; va += PAGE_SIZE) {
        KASSERT(va >= entry->start);
        // One entry is locked at a time. With entries from 0x1000 to 0x3000 and from 0x3000 to
        // 0x5000, the lock passes to the second when va reaches 0x3000.
        if (va >= entry->end) {
            uvm_map_unlock_entry(entry);
            KASSERT(entry->next != &map->header && entry->next->start <= entry->end);
            entry = entry->next;
            uvm_map_lock_entry(entry, RW_WRITER);
        }
        unwire_page(map->pmap, entry, va);
        preempt_point();
    }
    uvm_map_unlock_entry(entry);
}

void uvm_fault_unwire(vm_map *map, vaddr_t start, vaddr_t end)
{
    map_read_guard guard(map);
    uvm_fault_unwire_locked(map, start, end);
}

/* Between two pages. Several programs may have found the same room below the system's limit. */
static int go_on_wiring()
{
    // A large range can take long, so a killed process gives up here; uvm_fault_wire() then undoes
    // what it did.
    if (killed_at_preempt_point())
        return EINTR;
    return uvmexp.wired > uvmexp.wired_max ? EAGAIN : 0;
}

int uvm_fault_wire(vm_map *map, vaddr_t start, vaddr_t end, vm_prot_t access, bool maxprot)
{
    const int flags = FAULT_FLAG_WIRE | (maxprot ? int{FAULT_FLAG_USE_MAXPROT} : 0);

    if (start > end)
        return EFAULT;
    for (vaddr_t va = start; va < end; va += PAGE_SIZE) {
        // The first page is tried without this check, so the limit is only looked at once a page
        // has been wired.
        int error = va > start ? go_on_wiring() : 0;
        if (error == 0)
            error = uvm_fault_internal(map, va, access, flags);
        // All or nothing: the pages before the failing one are unwired. If start is 0x1000 and the
        // fault at 0x3000 fails, those at 0x1000 and 0x2000 are undone. The map is locked only for
        // this, not while the faults run.
        if (error) {
            map_read_guard guard(map);
            if (va > start)
                uvm_fault_unwire_locked(map, start, va);
            return error;
        }
    }
    return 0;
}
