/*
 * Finding free addresses: the lowest range at or above a hint that fits, or, in maps that fill
 * from the top, the highest at or below it.
 */
#include "kern/base/assert.h"
#include "lib/libkern/rounding.h"
#include "uvm/map/impl.h"
#include "uvm/uvm.h"

namespace
{
struct space_search {
    vm_map *map;
    vsize_t length;
    vsize_t align; /* or a colour */
    bool color;
    bool topdown;
    vaddr_t hint; /* where the range is to begin */

    vaddr_t aligned(vaddr_t at) const;
    bool fits(const vm_map_entry *);
    vm_map_entry *run(vm_map_entry *) REQUIRES_SHARED(map->lock);
    vm_map_entry *begin_upwards() REQUIRES_SHARED(map->lock);
    vm_map_entry *begin_downwards() REQUIRES_SHARED(map->lock);
};
} // namespace

/* Never against the direction of the search. */
vaddr_t space_search::aligned(vaddr_t at) const
{
    if (color) {
        const unsigned colors = uvmexp.ncolors;
        const unsigned mask = uvmexp.colormask;
        if (colors <= 1 || ((at >> PAGE_SHIFT) & mask) == align)
            return at;
        const vsize_t cycle = vsize_t{colors} << PAGE_SHIFT;
        vaddr_t wanted = (at & ~(cycle - 1)) + (align << PAGE_SHIFT);
        if (topdown)
            return wanted > at ? wanted - cycle : wanted;
        return wanted < at ? wanted + cycle : wanted;
    }
    if (align == 0)
        return at;
    return topdown ? at & ~(align - 1) : round_up(at, align);
}

/* Whether the range can begin at the hint, or near it in the same gap. */
bool space_search::fits(const vm_map_entry *entry)
{
    const vaddr_t at = aligned(hint);
    /* An aligned address beyond the end of all addresses is a small one again. */
    if ((topdown ? at > hint : at < hint) || at < entry->end || at > entry->next->start ||
        entry->next->start - at < length)
        return false;
    hint = at;
    return true;
}

/* From an entry whose gap was tried already, or the header to begin at the end of the map. */
vm_map_entry *space_search::run(vm_map_entry *entry)
{
    if (!topdown) {
        while ((entry = uvm_map_next_gap(map, entry, RB_DIR_RIGHT, length)) != nullptr) {
            hint = entry->end;
            if (fits(entry))
                return entry;
        }
        return nullptr;
    }
    while (entry != &map->header) {
        entry = uvm_map_next_gap(map, entry, RB_DIR_LEFT, length);
        /* The space below all entries belongs to the header. */
        if (!entry)
            entry = &map->header;
        if (entry->next->start - entry->end < length)
            continue;
        hint = entry->next->start - length;
        if (fits(entry))
            return entry;
    }
    return nullptr;
}

vm_map_entry *space_search::begin_upwards()
{
    vm_map_entry *entry;

    if (hint == vm_map_min(map)) {
        entry = map->first_free;
        hint = entry->end;
    } else if (uvm_map_lookup_entry(map, hint, &entry)) {
        hint = entry->end;
    }
    if (hint + length < hint)
        return nullptr;
    return fits(entry) ? entry : run(entry);
}

vm_map_entry *space_search::begin_downwards()
{
    vm_map_entry *entry;

    if (hint == vm_map_max(map)) {
        entry = map->header.prev;
    } else if (uvm_map_lookup_entry(map, hint, &entry)) {
        entry = entry->prev;
    }
    const vsize_t gap = entry->next->start - entry->end;
    if (gap >= length) {
        if (entry->next->start - length < hint)
            hint = entry->next->start - length;
        if (fits(entry))
            return entry;
    }
    return run(entry);
}

static vm_map_entry *find_fixed(vm_map *map, vaddr_t start, vsize_t length)
    REQUIRES_SHARED(map->lock)
{
    vm_map_entry *entry;

    if (uvm_map_lookup_entry(map, start, &entry) || start + length < start ||
        start + length > entry->next->start)
        return nullptr;
    return entry;
}

vm_map_entry *uvm_map_findspace(vm_map *map, vaddr_t hint, vsize_t length, vaddr_t *result,
                                [[maybe_unused]] uvm_object *uobj, [[maybe_unused]] voff_t uoffset,
                                vsize_t align, uvm_flag_t flags)
{
    const bool topdown = map->flags & VM_MAP_DOWNWARD;

    KASSERT_TEXT((flags & UVM_FLAG_COLORMATCH) != 0 || (align & (align - 1)) == 0,
                 "(flags & UVM_FLAG_COLORMATCH) != 0 || powerof2(align)");
    KASSERT_TEXT((flags & UVM_FLAG_COLORMATCH) == 0 || align < unsigned(uvmexp.ncolors),
                 "(flags & UVM_FLAG_COLORMATCH) == 0 || align < uvmexp.ncolors");
    KASSERT((flags & UVM_FLAG_FIXED) == 0 || align == 0);
    KASSERT(vm_map_locked_p(map));

    if (hint < vm_map_min(map)) {
        if (flags & UVM_FLAG_FIXED)
            return nullptr;
        hint = vm_map_min(map);
    }
    if (hint > vm_map_max(map))
        return nullptr;

    vm_map_entry *entry;
    if (flags & UVM_FLAG_FIXED) {
        entry = find_fixed(map, hint, length);
    } else {
        space_search search{map, length, align, (flags & UVM_FLAG_COLORMATCH) != 0, topdown, hint};
        entry = topdown ? search.begin_downwards() : search.begin_upwards();
        if (entry) {
            KASSERT_TEXT(topdown || search.hint >= hint, "topdown || hint >= orig_hint");
            KASSERT_TEXT(!topdown || search.hint <= hint, "!topdown || hint <= orig_hint");
        }
        hint = search.hint;
    }
    if (!entry)
        return nullptr;
    KASSERT(entry->end <= hint);
    KASSERT(hint + length <= entry->next->start);
    map->hint = entry;
    *result = hint;
    return entry;
}
