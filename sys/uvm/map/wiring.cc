/*
 * Keeping parts of a map in memory.
 *
 * The entries are counted as wired first, with the map locked for writing. Then the map is
 * only marked busy while its pages are faulted in: other writers wait, faults go on.
 */
#include "uvm/map/wiring.h"
#include "abi/errno.h"
#include "abi/mman.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "uvm/amap/amap.h"
#include "uvm/fault/fault.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

static void unwire_entry(vm_map *map, vm_map_entry *entry) REQUIRES(map->lock)
{
    entry->wired_count = 0;
    uvm_fault_unwire_locked(map, entry->start, entry->end);
}

/* One wiring less; the pages follow the last one. Faults of other threads may have wired some. */
static void undo_wiring(vm_map *map, vm_map_entry *entry) REQUIRES(map->lock)
{
    if (--entry->wired_count == 0)
        uvm_fault_unwire_locked(map, entry->start, entry->end);
}

/* A wired page must not be shared for copying at the next write. */
static void own_amap(vm_map *map, vm_map_entry *entry, vaddr_t start, vaddr_t end)
    REQUIRES(map->lock)
{
    if (VM_MAPENT_ISWIRED(entry) || (entry->entry_type & UVM_ET_SUBMAP) ||
        !(entry->entry_type & UVM_ET_NEEDSCOPY))
        return;
    if ((entry->max_protection & VM_PROT_WRITE) || !entry->object.uvm_obj)
        amap_copy(map, entry, 0, start, end);
}

static bool counted(const vm_map_entry *entry, bool all)
{
    return !all || entry->protection != VM_PROT_NONE;
}

/*
 * The second step, for entries from `first` to `end` that were counted. With `all`, those
 * without any protection were not. After an error nothing is wired that was not before.
 */
static int wire_entry_pages(vm_map *map, vm_map_entry *first, vaddr_t end, bool all,
                            const char *stale) LETS_GO(map->lock)
{
    const unsigned version = map->version;
    int error = 0;

    vm_map_busy(map);
    vm_map_unlock(map);
    vm_map_entry *failed = first;
    for (; failed != &map->header && failed->start < end; failed = failed->next) {
        if (!counted(failed, all) || failed->wired_count != 1)
            continue;
        error = uvm_fault_wire(map, failed->start, failed->end, failed->max_protection, true);
        if (error)
            break;
    }

    vm_map_lock(map);
    KASSERT(map->busy == curlwp);
    vm_map_unbusy(map);
    if (!error)
        return 0;
    if (version + 1 != map->version)
        panic("%s: stale map", stale);
    for (vm_map_entry *entry = first; entry != &map->header && entry->start < end;
         entry = entry->next) {
        if (counted(entry, all))
            undo_wiring(map, entry);
    }
    return error;
}

static int unwire_range(vm_map *map, vm_map_entry *first, vaddr_t start, vaddr_t end)
    REQUIRES(map->lock)
{
    if (start > first->start)
        uvm_map_clip_start(map, first, start);
    for (vm_map_entry *entry = first; entry != &map->header && entry->start < end;
         entry = entry->next) {
        if (entry->end < end && (entry->next == &map->header || entry->next->start > entry->end))
            return EINVAL;
    }
    for (vm_map_entry *entry = first; entry != &map->header && entry->start < end;
         entry = entry->next) {
        if (end < entry->end)
            uvm_map_clip_end(map, entry, end);
        if (VM_MAPENT_ISWIRED(entry))
            unwire_entry(map, entry);
        preempt_point();
    }
    return 0;
}

static int wire_range(vm_map *map, vm_map_entry *first, vaddr_t start, vaddr_t end)
    LETS_GO(map->lock)
{
    /* A merge or a split on the way leaves the entry of the address at hand. */
    vm_map_entry *entry = first;
    for (vaddr_t at = start; at < end; at = entry->end, entry = entry->next) {
        bool hole = entry == &map->header || entry->start > at;
        if (!hole) {
            own_amap(map, entry, at, end);
            if (at > entry->start)
                uvm_map_clip_start(map, entry, at);
            if (end < entry->end)
                uvm_map_clip_end(map, entry, end);
            if (at == start)
                first = entry;
        }
        if (hole || entry->protection == VM_PROT_NONE) {
            while (entry->prev != &map->header && entry->prev->start >= start) {
                entry = entry->prev;
                undo_wiring(map, entry);
            }
            return EINVAL;
        }
        entry->wired_count++;
        preempt_point();
    }
    return wire_entry_pages(map, first, end, false, "uvm_map_pageable");
}

static int wire_or_unwire(vm_map *map, vaddr_t start, vaddr_t end, bool unwire) LETS_GO(map->lock)
{
    vm_map_entry *first;

    uvm_map_clamp_range(map, &start, &end);
    if (!uvm_map_lookup_entry(map, start, &first))
        return EFAULT;
    if (start == end)
        return 0;
    return unwire ? unwire_range(map, first, start, end) : wire_range(map, first, start, end);
}

/* The flags say whether the map is locked before and afterwards. */
int uvm_map_pageable(vm_map *map, vaddr_t start, vaddr_t end, bool unwire,
                     int lockflags) UNCHECKED_LOCKS
{
    KASSERT(map->flags & VM_MAP_PAGEABLE);
    if (!(lockflags & UVM_LK_IN))
        vm_map_lock(map);
    int error = wire_or_unwire(map, start, end, unwire);
    if (!(lockflags & UVM_LK_OUT))
        vm_map_unlock(map);
    return error;
}

bool uvm_may_wire(const vm_map *map, std::uint64_t size, std::uint64_t limit)
{
    return atop(size) + uvmexp.wired <= std::uint64_t(uvmexp.wired_max) &&
           size + ptoa(pmap_wired_count(map->pmap)) <= limit;
}

static int check_limits(const vm_map *map, std::uint64_t limit) REQUIRES_SHARED(map->lock)
{
    std::uint64_t size = 0;

    for (const vm_map_entry *entry = map->header.next; entry != &map->header; entry = entry->next)
        if (entry->protection != VM_PROT_NONE && !VM_MAPENT_ISWIRED(entry))
            size += entry_size(entry);
    return uvm_may_wire(map, size, limit) ? 0 : ENOMEM;
}

static int wire_all(vm_map *map) LETS_GO(map->lock)
{
    for (vm_map_entry *entry = map->header.next; entry != &map->header; entry = entry->next) {
        if (entry->protection == VM_PROT_NONE)
            continue;
        own_amap(map, entry, entry->start, entry->end);
        entry->wired_count++;
        preempt_point();
    }
    return wire_entry_pages(map, map->header.next, vm_map_max(map), true, "uvm_map_pageable_all");
}

int uvm_map_pageable_all(vm_map *map, int flags, std::uint64_t limit)
{
    int error = 0;

    KASSERT(map->flags & VM_MAP_PAGEABLE);
    vm_map_lock(map);
    if (flags == 0) {
        for (vm_map_entry *entry = map->header.next; entry != &map->header; entry = entry->next)
            if (VM_MAPENT_ISWIRED(entry)) {
                unwire_entry(map, entry);
                preempt_point();
            }
        map->flags &= ~VM_MAP_WIREALL;
    }
    if (flags & MCL_CURRENT) {
        error = check_limits(map, limit);
        if (!error)
            error = wire_all(map);
    }
    if ((flags & MCL_FUTURE) && !error)
        map->flags |= VM_MAP_WIREALL;
    vm_map_unlock(map);
    return error;
}
