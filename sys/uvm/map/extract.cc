/* Bringing a range of one map into another, or to another place: both then see the same pages. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "uvm/amap/amap.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

/* The copies, as uvm_map_replace() takes them: the first one's `prev` is the last one. */
struct entry_chain {
    // Null while the chain is empty, and again once the destination map has taken the copies. What
    // is still here belongs to the extraction and must be released by it.
    vm_map_entry *first;
    int count;
    // The sum of the entries without the holes between them, so it can be less than the range.
    vsize_t size;

    void append(vm_map_entry *entry)
    {
        // A lone entry is its own predecessor. The old last one has to be read here, before the
        // first one's link is turned to the new entry.
        vm_map_entry *last = first ? first->prev : entry;
        if (first)
            last->next = entry;
        else
            first = entry;
        entry->prev = last;
        entry->next = nullptr;
        first->prev = entry;
        count++;
        size += entry_size(entry);
    }
};

// One request, passed along by all steps. The destination address is the caller's or that of a
// fresh reservation, and is settled before anything is copied.
struct extraction {
    vm_map *srcmap;
    vaddr_t start;
    vaddr_t end;
    vaddr_t dstaddr;
    int flags;
};

static void set_protection(vm_map_entry *copy, int flags)
{
    // Full protection wins if both flags are given. With neither, the copy keeps both values of
    // its source.
    if (flags & UVM_EXTRACT_ALLPROT)
        copy->protection = copy->max_protection = VM_PROT_ALL;
    else if (flags & UVM_EXTRACT_MAXPROT)
        copy->protection = copy->max_protection;
}

/*
 * The part of an entry that lies in the range, with references of its own. Null: no memory. For a
 * quick look nobody waits for some: the map may be that of a process that has to end to give it
 * back.
 */
static vm_map_entry *copy_entry(const extraction &ex, const vm_map_entry *entry)
{
    // With an entry of 0x1000-0x5000, a range of 0x2000-0x4000 and a destination of 0x9000, 0x1000
    // bytes are skipped and the copy is 0x9000-0xb000. Holes keep their width, as addresses are
    // counted from the start of the range.
    const vaddr_t from = ex.start > entry->start ? ex.start : entry->start;
    const vaddr_t to = ex.end < entry->end ? ex.end : entry->end;
    const vsize_t skipped = from - entry->start;
    vm_map_entry *copy = uvm_mapent_alloc(ex.flags & UVM_EXTRACT_QREF ? int{UVM_FLAG_NOWAIT} : 0);

    KASSERT(!(entry->entry_type & UVM_ET_SUBMAP));
    if (!copy)
        return nullptr;
    *copy = *entry;
    copy->start = ex.dstaddr + (from - ex.start);
    copy->end = copy->start + (to - from);
    copy->flags = ex.flags & UVM_EXTRACT_QREF ? UVM_MAP_NOJOIN : 0;
    // The copied record brings the source's count along, but nothing has been wired through the
    // new mapping.
    copy->wired_count = 0;
    set_protection(copy, ex.flags);
    if (vm_amap *amap = copy->aref.ar_amap) {
        if (to - from != entry_size(entry))
            amap_count_pages(&entry->aref);
        // The amap counts in pages, the object's offset below in bytes: 0x2000 skipped is 2 here
        // and 0x2000 there, with pages of 0x1000.
        copy->aref.ar_pageoff += int(atop(skipped));
        amap_ref(amap, copy->aref.ar_pageoff, int(atop(to - from)), AMAP_ISSHARED);
    }
    if (uvm_object *uobj = copy->object.uvm_obj) {
        copy->offset += skipped;
        if (uobj->pgops->pgo_reference)
            uobj->pgops->pgo_reference(uobj);
    }
    return copy;
}

// After an error the copies made so far stay in the chain, for uvm_map_extract() to release.
static int copy_range(const extraction &ex, entry_chain *chain) REQUIRES(ex.srcmap->lock)
{
    vm_map_entry *entry = uvm_map_first_in_range(ex.srcmap, ex.start);
    vaddr_t at = ex.start;

    // A quick look leaves the source's entries uncut; copy_entry() takes just the part inside the
    // range.
    if (!(ex.flags & UVM_EXTRACT_QREF) && entry != &ex.srcmap->header && ex.start > entry->start)
        uvm_map_clip_start(ex.srcmap, entry, ex.start);
    for (; entry != &ex.srcmap->header && entry->start < ex.end;
         at = entry->end, entry = entry->next) {
        if ((ex.flags & UVM_EXTRACT_CONTIG) && entry->start > at)
            return EINVAL;
        if (!(ex.flags & UVM_EXTRACT_QREF) && ex.end < entry->end)
            uvm_map_clip_end(ex.srcmap, entry, ex.end);
        if (entry->entry_type & UVM_ET_NEEDSCOPY) {
            vaddr_t from = at > entry->start ? at : entry->start;
            // A copy still put off would be made later by each map for itself, and the two would
            // no longer see the same pages. The call returns no error: the flag, if still set,
            // tells that it failed for want of memory.
            amap_copy(ex.srcmap, entry, AMAPCOPY_NOSLEEP | AMAPCOPY_NOMERGE, from, ex.end);
            if (entry->entry_type & UVM_ET_NEEDSCOPY)
                return ENOMEM;
        }
        vm_map_entry *copy = copy_entry(ex, entry);
        if (!copy)
            return ENOMEM;
        chain->append(copy);
    }
    // The loop finds holes before an entry; this finds one at the end, or a range with no entries
    // at all. Where holes are allowed, an empty chain is a success.
    return (ex.flags & UVM_EXTRACT_CONTIG) && at < ex.end ? EINVAL : 0;
}

/* The reservation gives way to the copies. */
static int install_extraction(const extraction &ex, vm_map *dstmap, entry_chain *chain)
    REQUIRES(dstmap->lock)
{
    vm_map_entry *reserved = nullptr;

    if (!uvm_map_replace(dstmap, ex.dstaddr, ex.dstaddr + (ex.end - ex.start), chain->first,
                         chain->count, chain->size, &reserved))
        return EIO;
    // The entries belong to the destination map now; left in the chain, they would be released a
    // second time by the caller.
    chain->first = nullptr;
    uvm_mapent_free(reserved);
    return 0;
}

static void finish_source(const extraction &ex, vm_map_entry **dead) REQUIRES(ex.srcmap->lock)
{
    // The entries are only unlinked here. Their references are dropped after the maps are
    // unlocked.
    if (ex.flags & UVM_EXTRACT_REMOVE)
        uvm_unmap_remove(ex.srcmap, ex.start, ex.end, dead, 0);
    pmap_update(ex.srcmap->pmap);
}

/* Both maps may be one, with one lock. */
static int move_over(const extraction &ex, vm_map *dstmap, entry_chain *chain, vm_map_entry **dead)
    RELEASES(ex.srcmap->lock) UNCHECKED_LOCKS
{
    vm_map *srcmap = ex.srcmap;
    const bool same = srcmap == dstmap;
    int error;

    // If both are one map, its lock is held already and must be neither taken nor released twice.
    // On this path the source loses its range only after the copies are in place.
    if (same || vm_map_lock_try(dstmap)) {
        error = install_extraction(ex, dstmap, chain);
        if (!error)
            finish_source(ex, dead);
        if (!same)
            vm_map_unlock(dstmap);
        vm_map_unlock(srcmap);
        return error;
    }
    /* Never wait for one map while holding another. */
    finish_source(ex, dead);
    // From here to the next lock neither map is held. The copies have references of their own, and
    // the reservation keeps the destination addresses taken.
    vm_map_unlock(srcmap);
    vm_map_lock(dstmap);
    error = install_extraction(ex, dstmap, chain);
    vm_map_unlock(dstmap);
    return error;
}

static int reserve_addresses(vm_map *map, vaddr_t start, vsize_t len, vaddr_t *address)
{
    *address = vm_map_min(map);
    // The new range gets the colour of the source's address: page 7 with a mask of 3 gives colour
    // 3. Without joining, the reservation stays an entry by itself that can be exchanged whole.
    int error = uvm_map(map, address, len, nullptr, UVM_UNKNOWN_OFFSET,
                        vsize_t(atop(start)) & uvmexp.colormask,
                        UVM_MAPFLAG(VM_PROT_NONE, VM_PROT_NONE, UVM_INHERIT_NONE, UVM_ADVICE_RANDOM,
                                    UVM_FLAG_NOJOIN | UVM_FLAG_COLORMATCH));
    return error ? ENOMEM : 0;
}

// With a reservation made beforehand, the destination address is read from the caller; otherwise
// it is chosen here. It is written back only on success.
int uvm_map_extract(vm_map *srcmap, vaddr_t start, vsize_t len, vm_map *dstmap, vaddr_t *dstaddrp,
                    int flags)
{
    extraction ex = {srcmap, start, start + len, *dstaddrp, flags};
    entry_chain chain = {};
    vm_map_entry *dead = nullptr;

    KASSERT((start & PAGE_MASK) == 0 && (len & PAGE_MASK) == 0);
    KASSERT((flags & UVM_EXTRACT_REMOVE) == 0 ||
            (flags & (UVM_EXTRACT_CONTIG | UVM_EXTRACT_QREF)) == 0);
    // Done before the source is locked, since this takes the destination's lock and may wait for
    // it.
    if (!(flags & UVM_EXTRACT_PRERESERVED)) {
        if (int error = reserve_addresses(dstmap, start, len, &ex.dstaddr))
            return error;
        KASSERT_TEXT((atop(start ^ ex.dstaddr) & uvmexp.colormask) == 0,
                     "(atop(start ^ dstaddr) & uvmexp.colormask) == 0");
    }

    vm_map_lock(ex.srcmap);
    // The source's lock is released here only if copying fails; otherwise move_over() releases it,
    // whatever its result.
    int error = copy_range(ex, &chain);
    if (error)
        vm_map_unlock(ex.srcmap);
    else
        error = move_over(ex, dstmap, &chain, &dead);
    if (dead)
        uvm_unmap_detach(dead, 0);
    if (!error) {
        *dstaddrp = ex.dstaddr;
        return 0;
    }
    if (chain.first)
        uvm_unmap_detach(chain.first, 0);
    // Only a reservation made here is undone; one that the caller brought stays with the caller.
    if (!(flags & UVM_EXTRACT_PRERESERVED))
        uvm_unmap1(dstmap, ex.dstaddr, ex.dstaddr + len, 0);
    return error;
}
