/* Joining an entry with neighbours that have become like it. */
#include "uvm/amap/amap.h"
#include "uvm/map/impl.h"

/* Two neighbours, the lower one first, that differ in nothing but their place. */
static bool entries_alike(const vm_map_entry *lower, const vm_map_entry *upper, bool copying)
{
    // An entry about to get its amap may still be marked UVM_ET_NEEDSCOPY when the neighbour that
    // has one is not. That difference must not keep them apart; absorb_neighbour() clears the
    // mark.
    const int ignored = copying ? UVM_ET_NEEDSCOPY : 0;

    // Offsets matter only with an object: a lower entry of 0x2000 bytes at offset 0x8000 needs an
    // upper one at 0xa000.
    return lower->end == upper->start &&
           ((lower->entry_type ^ upper->entry_type) & ~ignored) == 0 &&
           ((lower->flags ^ upper->flags) & UVM_MAP_NOJOIN) == 0 &&
           lower->object.uvm_obj == upper->object.uvm_obj &&
           lower->protection == upper->protection &&
           lower->max_protection == upper->max_protection &&
           lower->inheritance == upper->inheritance && lower->advice == upper->advice &&
           lower->wired_count == upper->wired_count && lower->heard == upper->heard &&
           (!lower->object.uvm_obj || lower->offset + entry_size(lower) == upper->offset);
}

/*
 * Whether the neighbour's amap allows it. An entry that is being copied has none yet, and takes
 * over the neighbour's, if nobody else has it.
 */
static bool take_amap(vm_map_entry *entry, vm_map_entry *neighbour, bool copying, int direction)
{
    if (!copying)
        return !neighbour->aref.ar_amap;
    // amap_extend() comes last because it changes the neighbour's amap: once it succeeds, the
    // merge has to go through. It may not sleep, and if it fails the entries just stay separate.
    return neighbour->aref.ar_amap && amap_refs(neighbour->aref.ar_amap) == 1 &&
           amap_extend(neighbour, entry_size(entry), direction | AMAPEXT_NOSLEEP) == 0;
}

static void absorb_neighbour(vm_map *map, vm_map_entry *entry, vm_map_entry *neighbour,
                             bool copying) REQUIRES(map->lock)
{
    // Two entries held two references to the object and one remains, so one is dropped.
    if (entry->entry_type & UVM_ET_OBJECT)
        entry->object.uvm_obj->pgops->pgo_detach(entry->object.uvm_obj);
    // The neighbour's record is freed below, so neither pointer may go on naming it.
    if (map->hint == neighbour)
        map->hint = entry;
    if (map->first_free == neighbour)
        map->first_free = entry;
    if (copying) {
        entry->aref = neighbour->aref;
        entry->entry_type &= ~UVM_ET_NEEDSCOPY;
    }
    uvm_map_entry_unlink(map, neighbour);
    uvm_mapent_free(neighbour);
}

// Returns how many neighbours were absorbed, 0 to 2. An entry that already has an amap is left
// alone.
int uvm_mapent_trymerge(vm_map *map, vm_map_entry *entry, int flags)
{
    const bool copying = flags & UVM_MERGE_COPYING;
    int merged = 0;

    if (entry->aref.ar_amap || (entry->flags & UVM_MAP_NOJOIN) ||
        (entry->entry_type & UVM_ET_SUBMAP))
        return 0;

    vm_map_entry *next = entry->next;
    if (next != &map->header && entries_alike(entry, next, copying) &&
        take_amap(entry, next, copying, 0)) {
        // Read first, since absorb_neighbour() frees the record.
        const vaddr_t end = next->end;
        absorb_neighbour(map, entry, next, copying);
        entry->end = end;
        uvm_map_gap_changed(map, entry);
        merged++;
    }

    vm_map_entry *prev = entry->prev;
    // When copying, the entry has taken over an amap if the first merge worked, and it cannot take
    // a second one.
    if (prev != &map->header && (!copying || merged == 0) && entries_alike(prev, entry, copying) &&
        take_amap(entry, prev, copying, AMAPEXT_FORWARD)) {
        const vaddr_t start = prev->start;
        const voff_t offset = prev->offset;
        absorb_neighbour(map, entry, prev, copying);
        entry->start = start;
        entry->offset = offset;
        // The start moved, so the gap that may change is the one behind the entry before it.
        uvm_map_gap_changed(map, entry->prev);
        merged++;
    }
    return merged;
}
