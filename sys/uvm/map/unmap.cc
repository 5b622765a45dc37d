/*
 * Unmapping, in two steps: with the map locked, entries go onto a list of the dead and their
 * translations away; without it, their objects and amaps are let go, which may take long.
 */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/signal/in_sleep.h"
#include "uvm/amap/amap.h"
#include "uvm/fault/fault.h"
#include "uvm/map/impl.h"
#include "uvm/map/km.h"
#include "uvm/object/aobj.h"
#include "uvm/pmap/pmap.h"

static void remove_translations(vm_map *map, vm_map_entry *entry)
{
    if ((map->flags & VM_MAP_PAGEABLE) == 0) {
        KASSERT(map->pmap == pmap_kernel());
        uvm_km_pgremove_intrsafe(map, entry->start, entry->end);
        return;
    }
    if ((entry->entry_type & UVM_ET_OBJECT) && entry->object.uvm_obj->uo_refs == UVM_OBJ_KERN)
        panic("%s: kernel object %p %p\n", "uvm_unmap_remove", (void *)map, (void *)entry);
    if ((entry->entry_type & UVM_ET_OBJECT) == 0 && !entry->aref.ar_amap)
        return; /* nothing was ever touched */
    if (pmap_resident_count(map->pmap) == 0)
        return; /* nothing since a fork, or all of it has gone already */

    entry_guard guard(entry);
    pmap_remove(map->pmap, entry->start, entry->end);
    /* A map that nobody runs on any more has no translations in the TLB. */
    if (map->flags & VM_MAP_DYING)
        KASSERT_TEXT(map->pmap != pmap_kernel(), "vm_map_pmap(map) != pmap_kernel()");
    else
        pmap_update(map->pmap);
}

/* The pages are not wired any more, and not mapped. */
static void let_go_of_pages(vm_map *map, vm_map_entry *entry, int flags) REQUIRES(map->lock)
{
    KASSERT((entry->flags & UVM_MAP_STATIC) == 0);
    if (VM_MAPENT_ISWIRED(entry)) {
        entry->wired_count = 0;
        uvm_fault_unwire_locked(map, entry->start, entry->end);
    }
    if ((flags & UVM_FLAG_NOPAGES) == 0)
        remove_translations(map, entry);
}

/* Of the same mapping: it shows another part of the same object. */
static bool is_other_piece(const vm_map_entry *entry, const vm_map_entry *gone)
{
    return (entry->entry_type & UVM_ET_OBJECT) && entry->object.uvm_obj == gone->object.uvm_obj &&
           entry->offset - voff_t{entry->start} == gone->offset - voff_t{gone->start};
}

/*
 * An object lives as long as any part of it is mapped. When all who refer to it are pieces of one
 * mapping, the pages of a piece can go before. Not with very many: they would all be looked at for
 * each.
 */
static bool is_last_with_pages(const vm_map_entry *gone, unsigned unlinked)
{
    constexpr unsigned MOST = 32;
    unsigned refs = 1 + unlinked; /* until they are detached, they refer to it, too */

    if (!(gone->entry_type & UVM_ET_OBJECT) || gone->object.uvm_obj->pgops != &aobj_pager)
        return false;
    for (auto *entry = gone->prev; refs < MOST && is_other_piece(entry, gone); entry = entry->prev)
        refs++;
    for (auto *entry = gone->next; refs < MOST && is_other_piece(entry, gone); entry = entry->next)
        refs++;
    return refs > 1 && refs == gone->object.uvm_obj->uo_refs;
}

/* Nobody will look for an entry again, so the tree need not be kept in order meanwhile. */
void uvm_unmap_all(vm_map *map, vm_map_entry **dead, int flags)
{
    vm_map_entry *const header = &map->header;

    KASSERT(vm_map_locked_p(map));
    KASSERT(map->flags & VM_MAP_DYING);
    *dead = nullptr;
    if (header->next == header)
        return;
    for (vm_map_entry *entry = header->next; entry != header; entry = entry->next) {
        let_go_of_pages(map, entry, flags);
        map->size -= entry_size(entry);
        map->nentries--;
        preempt_point();
    }
    *dead = header->next;
    header->prev->next = nullptr;
    uvm_map_forget_entries(map);
}

void uvm_unmap_remove(vm_map *map, vaddr_t start, vaddr_t end, vm_map_entry **dead, int flags)
{
    vm_map_entry *entry;

    KASSERT(vm_map_locked_p(map));
    uvm_map_clamp_range(map, &start, &end);

    if (uvm_map_lookup_entry(map, start, &entry)) {
        if (start > entry->start)
            uvm_map_clip_start(map, entry, start);
        if (map->hint == entry)
            map->hint = entry->prev;
    } else {
        entry = entry->next;
    }
    if (map->first_free != &map->header && map->first_free->start >= start)
        map->first_free = entry->prev;

    /* In order: an amap finds the reference that goes quickly when those before it are gone. */
    *dead = nullptr;
    vm_map_entry **last = dead;
    unsigned unlinked = 0; /* pieces of the same mapping, right before this one */
    while (entry != &map->header && entry->start < end) {
        if (*dead && (map->flags & VM_MAP_PAGEABLE) && killed_at_preempt_point() &&
            (flags & UVM_FLAG_MAYSTOP))
            break;
        if (entry->end > end)
            uvm_map_clip_end(map, entry, end);
        vm_map_entry *next = entry->next;
        const vsize_t size = entry_size(entry);

        let_go_of_pages(map, entry, flags);
        if (map->hint == entry)
            map->hint = entry->prev;
        if (is_last_with_pages(entry, unlinked))
            entry->flags |= UVM_MAP_LAST;
        unlinked = is_other_piece(next, entry) ? unlinked + 1 : 0;
        uvm_map_entry_unlink(map, entry);
        KASSERT_TEXT(map->size >= size, "map->size >= len");
        map->size -= size;
        entry->prev = entry->next = nullptr;
        *last = entry;
        last = &entry->next;
        entry = next;
    }

    if (map->flags & VM_MAP_VAWAIT) {
        mutex_guard guard(map->wait_lock);
        map->flags &= ~VM_MAP_VAWAIT;
        cv_broadcast(&map->wait_cv);
    }
}

/* What nobody but the map has, or shares with it: memory, whatever it is called. */
static void give_memory_back(vm_map_entry *entry)
{
    uvm_object *uobj = entry->entry_type & UVM_ET_OBJECT ? entry->object.uvm_obj : nullptr;

    if (entry->aref.ar_amap)
        amap_unref(entry->aref.ar_amap, entry->aref.ar_pageoff, atop(entry_size(entry)));
    if (!uobj || uobj->pgops != &aobj_pager)
        return;
    if (entry->flags & UVM_MAP_LAST)
        uao_forget_range(uobj, entry->offset, entry->offset + voff_t(entry_size(entry)));
    uao_detach(uobj);
    entry->entry_type &= ~UVM_ET_OBJECT;
}

/* Files come last: it may take long to let one go, and others may be waiting for the memory. */
void uvm_unmap_detach(vm_map_entry *dead, int)
{
    vm_map_entry *files = nullptr;

    while (vm_map_entry *entry = dead) {
        dead = entry->next;
        KASSERT_TEXT(!VM_MAPENT_ISWIRED(entry), "!VM_MAPENT_ISWIRED(first_entry)");
        KASSERT_TEXT((entry->entry_type & UVM_ET_SUBMAP) == 0, "!UVM_ET_ISSUBMAP(first_entry)");
        give_memory_back(entry);
        if (entry->entry_type & UVM_ET_OBJECT) {
            entry->next = files;
            files = entry;
        } else {
            uvm_mapent_free(entry);
        }
        if (dead)
            preempt_point();
    }
    while (vm_map_entry *entry = files) {
        files = entry->next;
        uvm_object *uobj = entry->object.uvm_obj;
        KASSERT_TEXT(uobj->pgops->pgo_detach, "uobj->pgops->pgo_detach != NULL");
        uobj->pgops->pgo_detach(uobj);
        uvm_mapent_free(entry);
        preempt_point();
    }
}

void uvm_unmap1(vm_map *map, vaddr_t start, vaddr_t end, int flags)
{
    vm_map_entry *dead;

    KASSERTMSG(start < end, "%s: map %p: start %#x < end %#x", "uvm_unmap1", (void *)map,
               unsigned(start), unsigned(end));
    {
        map_guard guard(map);
        uvm_unmap_remove(map, start, end, &dead, flags);
    }
    if (dead)
        uvm_unmap_detach(dead, 0);
}

void uvm_deallocate(vm_map *map, vaddr_t start, vsize_t size)
{
    if (size != 0)
        uvm_unmap1(map, trunc_page(start), round_page(start + size), 0);
}

/* The chain that is to take a reserved range's place has to lie in it, in order. */
static void check_chain(vaddr_t start, vaddr_t end, vm_map_entry *chain, int count, vsize_t size)
{
    vaddr_t at = start;
    vm_map_entry *last = nullptr;
    int n = 0;
    vsize_t total = 0;

    for (vm_map_entry *entry = chain; entry; last = entry, entry = entry->next) {
        if (entry->start < at)
            panic("uvm_map_replace1");
        if (entry->start >= entry->end || entry->end > end)
            panic("uvm_map_replace2: tmpent->start=%#x, tmpent->end=%#x, end=%#x",
                  unsigned(entry->start), unsigned(entry->end), unsigned(end));
        at = entry->end;
        if (entry->next && entry->next->prev != entry)
            panic("uvm_map_replace3");
        total += entry_size(entry);
        n++;
    }
    if (chain->prev != last)
        panic("uvm_map_replace4");
    if (n != count)
        panic("uvm_map_replace5");
    if (total != size)
        panic("uvm_map_replace6");
}

int uvm_map_replace(vm_map *map, vaddr_t start, vaddr_t end, vm_map_entry *chain, int count,
                    vsize_t size, vm_map_entry **old)
{
    vm_map_entry *blank;

    if (!uvm_map_lookup_entry(map, start, &blank) || blank->start != start)
        return false;
    if (blank->end > end && !blank->aref.ar_amap)
        uvm_map_clip_end(map, blank, end);
    if (blank->end != end || blank->object.uvm_obj || blank->aref.ar_amap)
        return false;

    vm_map_entry *before = blank->prev;
    const bool was_first_free = map->first_free == blank;

    if (chain)
        check_chain(start, end, chain, count, size);
    uvm_map_entry_unlink(map, blank);
    map->size = map->size - entry_size(blank) + size;
    map->hint = chain ? chain : before;

    vm_map_entry *last = before;
    for (vm_map_entry *entry = chain, *next; entry; entry = next) {
        next = entry->next;
        uvm_map_entry_link(map, last, entry);
        last = entry;
    }
    if (was_first_free)
        map->first_free = last;
    else if (!chain && map->first_free != &map->header && map->first_free->start >= start)
        map->first_free = before;
    *old = blank;
    return true;
}

int uvm_map_submap(vm_map *map, vaddr_t start, vaddr_t end, vm_map *submap)
{
    vm_map_entry *entry;

    map_guard guard(map);
    uvm_map_clamp_range(map, &start, &end);
    if (!uvm_map_lookup_entry(map, start, &entry))
        return EINVAL;
    if (entry->start < start)
        uvm_map_clip_start(map, entry, start);
    if (entry->end > end)
        uvm_map_clip_end(map, entry, end);
    if (entry->start != start || entry->end != end || entry->object.uvm_obj ||
        entry->aref.ar_amap || (entry->entry_type & (UVM_ET_COPYONWRITE | UVM_ET_NEEDSCOPY)))
        return EINVAL;
    entry->entry_type |= UVM_ET_SUBMAP;
    entry->object.submap = submap;
    entry->offset = 0;
    uvm_map_reference(submap);
    return 0;
}
