/*
 * Mapping. A new range joins its neighbours when they are alike in everything; otherwise it
 * gets an entry of its own.
 */
#include "uvm/map/map.h"
#include "abi/errno.h"
#include "kern/base/system.h"
#include "kern/time/clock/ticks.h"
#include "uvm/amap/amap.h"
#include "uvm/map/impl.h"
#include "uvm/map/km.h"
#include "uvm/object/aobj.h"
#include "uvm/pager/pager.h"
#include "uvm/pmap/pmap.h"

/* Slots beyond the end of a new amap, for entries that are about to grow. */
static constexpr vsize_t AMAP_SLACK = 128 * 1024;

// The first attempt also fails on a busy map; only UVM_FLAG_LOCKTRY makes that final.
static bool lock_map(vm_map *map, uvm_flag_t flags) TRY_ACQUIRES(true, map->lock)
{
    if (vm_map_lock_try(map))
        return true;
    if (flags & UVM_FLAG_LOCKTRY)
        return false;
    vm_map_lock(map);
    return true;
}

/* The map is unlocked. Wait until something was unmapped, or a second; false: may not wait. */
static bool wait_for_space(vm_map *map, unsigned version, uvm_flag_t flags)
{
    mutex_guard guard(map->wait_lock);

    // A changed version means that someone has had the map since, so a new search is worth it even
    // for a caller that may not wait.
    while ((map->flags & VM_MAP_VAWAIT) && map->version == version) {
        if ((flags & UVM_FLAG_WAITVA) == 0)
            return false;
        if (cv_timedwait(&map->wait_cv, &map->wait_lock, hz) == EWOULDBLOCK)
            break;
    }
    return true;
}

/* The entry that ends at or before the address, for a range that replaces what is there. */
static vm_map_entry *make_place(vm_map *map, vaddr_t start) REQUIRES(map->lock)
{
    vm_map_entry *entry;

    // An entry from 0x1000 to 0x5000 with the new start at 0x3000 is split there, and its first
    // half is returned. For one that begins right at the start, its predecessor is returned.
    if (uvm_map_lookup_entry(map, start, &entry)) {
        if (entry->start == start)
            entry = entry->prev;
        else
            uvm_map_clip_end(map, entry, start);
    }
    // uvm_map_enter() insists that the hint is the entry before the range.
    map->hint = entry;
    return entry;
}

// On success the map stays locked, and uvm_map_enter() must follow to unlock it; on failure it is
// not locked.
int uvm_map_prepare(vm_map *map, vaddr_t start, vsize_t size, uvm_object *uobj, voff_t uoffset,
                    vsize_t align, uvm_flag_t flags, uvm_map_args *args)
{
    // `flags` packs it all: protection in the low bits, inheritance from bit 4, the maximum
    // protection from bit 8, advice from bit 12.
    const vm_prot_t prot = flags & VM_PROT_ALL;
    const vm_prot_t maxprot = flags >> 8 & VM_PROT_ALL;
    vm_map_entry *prev;

    KASSERT(doing_shutdown || curlwp != NULL);
    KASSERT(size > 0);
    KASSERT((~flags & (UVM_FLAG_NOWAIT | UVM_FLAG_WAITVA)) != 0);
    if (prot & ~maxprot)
        return EACCES;

    for (;;) {
        if (!lock_map(map, flags))
            return EAGAIN;
        prev = flags & UVM_FLAG_UNMAP
                   ? make_place(map, start)
                   : uvm_map_findspace(map, start, size, &start, uobj, uoffset, align, flags);
        if (prev)
            break;
        // Both are done under the lock, so an unmapping right after the unlock shows as a new
        // version.
        const unsigned version = map->version;
        map->flags |= VM_MAP_VAWAIT;
        vm_map_unlock(map);
        if (!wait_for_space(map, version, flags))
            return ENOMEM;
    }

    // Kernel page tables must reach the end of the range before anything is entered there.
    if (map == kernel_map && uvm_maxkaddr < start + size)
        uvm_maxkaddr = pmap_growkernel(start + size);

    if (!uobj) {
        uoffset = 0;
    } else if (uoffset == UVM_UNKNOWN_OFFSET) {
        // Only kernel objects may leave the offset open: it follows from the address, so a page is
        // found again from its address alone.
        KASSERT_TEXT(uobj->uo_refs == UVM_OBJ_KERN, "UVM_OBJ_IS_KERN_OBJECT(uobj)");
        uoffset = start - vm_map_min(kernel_map);
    }
    *args = {prev, start, size, uobj, uoffset, flags};
    return 0;
}

static std::uint8_t entry_type_of(const uvm_map_args *args)
{
    std::uint8_t type = args->uma_uobj ? UVM_ET_OBJECT : 0;
    if (args->uma_flags & UVM_FLAG_COW) {
        type |= UVM_ET_COPYONWRITE;
        // Without an amap yet, the entry is marked to get one later, when it is written.
        if ((args->uma_flags & UVM_FLAG_AMAPNOW) == 0)
            type |= UVM_ET_NEEDSCOPY;
    }
    return type;
}

static void entry_from_args(vm_map_entry *entry, const uvm_map_args *args)
{
    entry->start = args->uma_start;
    entry->end = args->uma_start + args->uma_size;
    entry->object.uvm_obj = args->uma_uobj;
    entry->offset = args->uma_uoffset;
    entry->entry_type = entry_type_of(args);
    entry->protection = args->uma_flags & VM_PROT_ALL;
    entry->max_protection = args->uma_flags >> 8 & VM_PROT_ALL;
    entry->inheritance = args->uma_flags >> 4 & 0x3;
    entry->advice = args->uma_flags >> 12 & 0x7;
    entry->wired_count = 0;
    entry->aref = {0, nullptr};
    // Entries that noted different counts are not merged by join_both().
    entry->heard = args->uma_uobj ? args->uma_uobj->uo_losses : 0;
}

/* Whether a neighbour differs from the new range in nothing but its place. */
static bool entry_like_args(const vm_map *map, const vm_map_entry *entry, const uvm_map_args *args)
{
    // The header is no mapping, and a wired entry cannot take in a range that is not wired.
    return entry != &map->header && entry->entry_type == entry_type_of(args) &&
           (entry->flags & UVM_MAP_NOJOIN) == 0 && entry->object.uvm_obj == args->uma_uobj &&
           entry->protection == vm_prot_t(args->uma_flags & VM_PROT_ALL) &&
           entry->max_protection == vm_prot_t(args->uma_flags >> 8 & VM_PROT_ALL) &&
           entry->inheritance == int(args->uma_flags >> 4 & 0x3) &&
           entry->advice == (args->uma_flags >> 12 & 0x7) && !VM_MAPENT_ISWIRED(entry);
}

/* Only an amap that nobody else refers to may grow. */
static bool grow_amap(vm_map_entry *entry, vsize_t size, int flags)
{
    if (!entry->aref.ar_amap)
        return true;
    return amap_refs(entry->aref.ar_amap) == 1 && amap_extend(entry, size, flags) == 0;
}

// The entry that takes in the range already holds a reference to the object, so the extra one is
// given back.
static void drop_object(uvm_object *object)
{
    if (object && object->pgops->pgo_detach)
        object->pgops->pgo_detach(object);
}

/* The range stands between `prev` and `next`, and has joined `prev`: let it take in `next`. */
static void join_both(vm_map *map, vm_map_entry *prev, vm_map_entry *next, int amapflags)
    REQUIRES(map->lock)
{
    // Two amaps are not made into one. Giving up here loses nothing, as the range is already part
    // of `prev`.
    if ((prev->aref.ar_amap && next->aref.ar_amap) || prev->heard != next->heard)
        return;
    // `prev` already includes the new range. With 5 pages there and 4 in `next`, an amap of `next`
    // grows backward by 5, one of `prev` forward by 4.
    if (next->aref.ar_amap ? !grow_amap(next, entry_size(prev), amapflags)
                           : !grow_amap(prev, entry_size(next), amapflags | AMAPEXT_FORWARD))
        return;

    drop_object(next->object.uvm_obj);
    if (next->aref.ar_amap)
        prev->aref = next->aref;
    if (map->first_free == next)
        map->first_free = prev;
    // `next` leaves the tree before `prev` grows over it, so the two never overlap there.
    const vaddr_t end = next->end;
    uvm_map_entry_unlink(map, next);
    prev->end = end;
    uvm_map_gap_changed(map, prev);
    uvm_mapent_free(next);
}

/* Make the new range a part of the entries next to it; false: it needs one of its own. */
static bool join_neighbours(vm_map *map, const uvm_map_args *args) REQUIRES(map->lock)
{
    vm_map_entry *prev = args->uma_prev;
    vm_map_entry *next = prev->next;
    uvm_object *object = args->uma_uobj;
    const vaddr_t end = args->uma_start + args->uma_size;
    const int amapflags = args->uma_flags & UVM_FLAG_NOWAIT ? int{AMAPEXT_NOSLEEP} : 0;
    bool joined = false;

    // Offsets must run on: an entry at offset 0x2000 with 0x3000 bytes takes only a range at
    // offset 0x5000.
    if (prev->end == args->uma_start && entry_like_args(map, prev, args) &&
        (!object || prev->offset + entry_size(prev) == args->uma_uoffset) &&
        (!prev->aref.ar_amap || amap_refs(prev->aref.ar_amap) == 1)) {
        if (!grow_amap(prev, args->uma_size, amapflags | AMAPEXT_FORWARD))
            return false;
        drop_object(object);
        prev->end = end;
        uvm_map_gap_changed(map, prev);
        joined = true;
    }

    if (next->start != end || !entry_like_args(map, next, args) ||
        (object && next->offset != args->uma_uoffset + voff_t(args->uma_size)))
        return joined;
    if (joined) {
        // Whether or not this merges, the range has its place in `prev`.
        join_both(map, prev, next, amapflags);
        return true;
    }
    if (!grow_amap(next, args->uma_size, amapflags))
        return false;
    drop_object(object);
    next->start = args->uma_start;
    next->offset = args->uma_uoffset;
    // The gap that shrank lies behind `prev`, so that is the entry to report.
    uvm_map_gap_changed(map, prev);
    // `first_free` is the last entry before the first hole; with the hole filled it moves on.
    if (map->first_free == prev && prev->end == args->uma_start)
        map->first_free = next;
    return true;
}

// Owns `entry` from here: on failure it is freed, even when the caller brought it.
static int map_insert_entry(vm_map *map, const uvm_map_args *args, vm_map_entry *entry)
    REQUIRES(map->lock)
{
    vm_map_entry *prev = args->uma_prev;
    const uvm_flag_t flags = args->uma_flags;
    vm_amap *amap = nullptr;

    if (!entry && !(entry = uvm_mapent_alloc(flags)))
        return ENOMEM;
    if (flags & UVM_FLAG_AMAPNOW) {
        amap = amap_alloc(args->uma_size, flags & UVM_FLAG_AMAPSLACK ? AMAP_SLACK : 0,
                          flags & UVM_FLAG_NOWAIT);
        if (!amap) {
            uvm_mapent_free(entry);
            return ENOMEM;
        }
    }
    if (flags & UVM_FLAG_NOJOIN)
        entry->flags |= UVM_MAP_NOJOIN;
    entry_from_args(entry, args);
    entry->aref.ar_amap = amap;
    uvm_map_entry_link(map, prev, entry);
    if (map->first_free == prev && prev->end >= entry->start)
        map->first_free = entry;
    return 0;
}

// Unlocks the map in any case and disposes of `new_entry`: it is linked, or freed when the range
// joined a neighbour or failed.
int uvm_map_enter(vm_map *map, const uvm_map_args *args, vm_map_entry *new_entry)
{
    const uvm_flag_t flags = args->uma_flags;
    vm_map_entry *dead = nullptr;
    int error = 0;

    KASSERT_TEXT(map->hint == args->uma_prev, "map->hint == prev_entry");
    KASSERT(vm_map_locked_p(map));
    KASSERT((flags & (UVM_FLAG_NOWAIT | UVM_FLAG_UNMAP)) != (UVM_FLAG_NOWAIT | UVM_FLAG_UNMAP));

    if (flags & UVM_FLAG_UNMAP) {
        KASSERT(flags & UVM_FLAG_FIXED);
        // Old mappings go under the same lock that enters the new one, so no other holder of the
        // lock sees the range empty.
        uvm_unmap_remove(map, args->uma_start, args->uma_start + args->uma_size, &dead, 0);
        map->hint = args->uma_prev;
    }
    if ((flags & UVM_FLAG_NOJOIN) == 0 && join_neighbours(map, args)) {
        if (new_entry)
            uvm_mapent_free(new_entry);
    } else {
        error = map_insert_entry(map, args, new_entry);
    }
    if (!error)
        map->size += args->uma_size;
    vm_map_unlock(map);
    // Dropping the old references may sleep, so it waits for the unlock.
    if (dead)
        uvm_unmap_detach(dead, 0);
    return error;
}

/*
 * An amap has room for every page from the start, which is too much for a large range. A private
 * one gets amaps around what is used, as it is used. A shared one is an object's.
 */
static uvm_object *spare_amap(vsize_t size, uvm_flag_t *flags)
{
    if (!(*flags & UVM_FLAG_AMAPNOW) || size < AMAP_LARGE)
        return nullptr;
    *flags &= ~(UVM_FLAG_AMAPNOW | UVM_FLAG_AMAPSLACK);
    // A private range returns null too, but without UVM_FLAG_AMAPNOW entry_type_of() marks it for
    // a later amap.
    return *flags & UVM_FLAG_COW ? nullptr : uao_create(size, 0);
}

// `*start` is the hint, and the result on success only. The map takes over the caller's reference
// to `uobj`; on failure the caller keeps it.
int uvm_map(vm_map *map, vaddr_t *start, vsize_t size, uvm_object *uobj, voff_t uoffset,
            vsize_t align, uvm_flag_t flags)
{
    vm_map_entry *entry = nullptr;
    uvm_map_args args;

    KASSERT((size & PAGE_MASK) == 0);
    KASSERT((flags & UVM_FLAG_FIXED) == 0 || align == 0);

    /* Such as a window for I/O. Memory may be gone, and nobody waits for some under the lock. */
    if ((flags & UVM_FLAG_NOJOIN) && !(entry = uvm_mapent_alloc(flags)))
        return ENOMEM;
    uvm_object *const shared = uobj ? nullptr : spare_amap(size, &flags);
    if (shared) {
        uobj = shared;
        uoffset = 0;
    }
    int error = uvm_map_prepare(map, *start, size, uobj, uoffset, align, flags, &args);
    // uvm_map_enter() has not seen the entry yet, so it is still ours to free.
    if (error) {
        if (entry)
            uvm_mapent_free(entry);
    } else {
        error = uvm_map_enter(map, &args, entry);
    }
    if (!error)
        *start = args.uma_start;
    else if (shared)
        uao_detach(shared);
    return error;
}

// Address space without any access, nor a way to allow it later. Returns 1 for success and 0 for
// failure, unlike uvm_map().
int uvm_map_reserve(vm_map *map, vsize_t size, vaddr_t offset, vsize_t align, vaddr_t *address,
                    uvm_flag_t flags)
{
    const uvm_flag_t request = UVM_MAPFLAG(VM_PROT_NONE, VM_PROT_NONE, UVM_INHERIT_NONE,
                                           UVM_ADVICE_RANDOM, UVM_FLAG_NOJOIN | flags);
    return uvm_map(map, address, round_page(size), nullptr, offset, align, request) == 0;
}
