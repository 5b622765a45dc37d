/* Writing out, putting aside or giving up the pages behind a range of a map. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/signal/in_sleep.h"
#include "uvm/amap/amap.h"
#include "uvm/object/aobj.h"
#include "uvm/page/page.h"
#include "uvm/pmap/pmap.h"
#include <utility>

static int check_range(vm_map *map, vaddr_t start, vaddr_t end, int flags, vm_map_entry **first)
    REQUIRES_SHARED(map->lock)
{
    if (!uvm_map_lookup_entry(map, start, first))
        return EFAULT;
    for (vm_map_entry *entry = *first; entry->start < end; entry = entry->next) {
        if (entry->entry_type & UVM_ET_SUBMAP)
            return EINVAL;
        if ((flags & PGO_FREE) && VM_MAPENT_ISWIRED(entry))
            return EBUSY;
        if (end <= entry->end)
            break;
        if (entry->next == &map->header || entry->next->start != entry->end)
            return EFAULT;
    }
    return 0;
}

static void clean_anon(vm_map *map, const vm_map_entry *entry, vsize_t offset, int flags)
{
    const vm_aref *aref = &entry->aref;
    vm_amap *amap = aref->ar_amap;
    vm_anon *anon = amap_lookup(aref, offset);
    if (!anon)
        return;
    KASSERT(anon->an_lock == amap->am_lock);
    vm_page *pg = anon->an_page;
    if (!pg || (pg->flags & PG_BUSY))
        return;

    /* A process can give up for good only memory of its own. */
    const bool give_up =
        (flags & (PGO_CLEANIT | PGO_FREE | PGO_DEACTIVATE)) == PGO_FREE && amap_refs(amap) == 1;
    if (!give_up) {
        if (pg->loan_count != 0 || pg->wire_count != 0)
            return;
        with_page_locked(pg, uvm_pagedeactivate);
    } else if (pg->wire_count == 0) {
        /* What others write to the page from now on is not for this map to see. */
        const vaddr_t va = entry->start + offset;
        pmap_remove(map->pmap, va, va + PAGE_SIZE);
        pmap_update(map->pmap);
        amap_unadd(aref, offset);
        uvm_anon_unref(anon);
    }
}

static void clean_amap(vm_map *map, const vm_map_entry *entry, vsize_t start, vsize_t end,
                       int flags)
{
    if (!entry->aref.ar_amap || !(flags & (PGO_DEACTIVATE | PGO_FREE)))
        return;
    rw_write_guard guard(*entry->aref.ar_amap->am_lock);
    for (vsize_t offset = start; offset < end; offset += PAGE_SIZE) {
        clean_anon(map, entry, offset, flags);
        preempt_point();
    }
}

static int clean_object(uvm_object *uobj, voff_t start, voff_t end, int flags)
{
    if (!uobj || !uobj->pgops->pgo_put)
        return 0;
    /* What has no file behind it can be given up without being written. */
    if (uobj->pgops != &aobj_pager)
        flags |= PGO_CLEANIT;
    rw_enter(uobj->vmobjlock, RW_WRITER);
    return uvm_obj_put(uobj, start, end, flags);
}

/* All objects are written, whatever happens to one of them; the first error counts. */
int uvm_map_clean(vm_map *map, vaddr_t start, vaddr_t end, int flags)
{
    vm_map_entry *entry;
    int result = 0;

    KASSERT_TEXT((flags & (PGO_FREE | PGO_DEACTIVATE)) != (PGO_FREE | PGO_DEACTIVATE),
                 "(flags & (PGO_FREE|PGO_DEACTIVATE)) != (PGO_FREE|PGO_DEACTIVATE)");
    vm_map_lock(map);
    uvm_map_clamp_range(map, &start, &end);
    if (int error = check_range(map, start, end, flags, &entry)) {
        vm_map_unlock(map);
        return error;
    }
    vm_map_busy(map);
    vm_map_unlock(map);

    for (; start < end; entry = entry->next) {
        KASSERT_TEXT(start >= entry->start, "start >= current->start");
        const vaddr_t stop = end < entry->end ? end : entry->end;
        const vsize_t from = start - entry->start, to = stop - entry->start;

        clean_amap(map, entry, from, to, flags);
        int error =
            clean_object(entry->object.uvm_obj, entry->offset + from, entry->offset + to, flags);
        if (!result)
            result = error;
        start = stop;
        if (killed_at_preempt_point())
            break;
    }
    vm_map_unbusy(map);
    return result;
}

/* A part of an object that a map shows to others, too. Null: there is none behind the address. */
struct shared_part {
    uvm_object *uobj; /* with a reference */
    voff_t start, end;
};

static int find_shared_part(vm_map *map, vaddr_t *start, vaddr_t end, shared_part *part)
{
    map_read_guard guard(map);
    vm_map_entry *entry;
    if (!uvm_map_lookup_entry(map, *start, &entry))
        return EFAULT;
    const vaddr_t stop = end < entry->end ? end : entry->end;
    const voff_t shift = entry->offset - voff_t{entry->start};
    uvm_object *uobj =
        entry->entry_type & (UVM_ET_SUBMAP | UVM_ET_COPYONWRITE) ? nullptr : entry->object.uvm_obj;
    *part = {uobj && uobj->pgops->pgo_settle ? uobj : nullptr, *start + shift, stop + shift};
    if (part->uobj)
        part->uobj->pgops->pgo_reference(part->uobj);
    *start = stop;
    return 0;
}

/* Since the mapping was made, or heard of it last; whoever else has heard. */
static bool has_lost_data(vm_map *map, vaddr_t start, const uvm_object *uobj)
{
    map_read_guard guard(map);
    const unsigned losses = uobj->uo_losses;
    vm_map_entry *entry;
    return uvm_map_lookup_entry(map, start, &entry) && entry->object.uvm_obj == uobj &&
           std::exchange(entry->heard, losses) != losses;
}

/* With nothing locked: the object may be waiting for who needs a page of this map. */
int uvm_map_settle(vm_map *map, vaddr_t start, vaddr_t end)
{
    uvm_map_clamp_range(map, &start, &end);
    int result = 0;
    while (start < end && !killed_at_preempt_point()) {
        const vaddr_t from = start;
        shared_part part;
        if (int error = find_shared_part(map, &start, end, &part))
            return result ? result : error; /* the next call finds the hole, but not what is lost */
        if (!part.uobj)
            continue;
        int error = part.uobj->pgops->pgo_settle(part.uobj, part.start, part.end);
        if (has_lost_data(map, from, part.uobj) && error == 0)
            error = EIO;
        part.uobj->pgops->pgo_detach(part.uobj);
        result = result ? result : error;
    }
    return result;
}
