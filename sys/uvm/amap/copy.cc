/* Giving an entry its own amap: at its first write, or at once when its pages are wired. */
#include "kern/base/assert.h"
#include "lib/libkern/rounding.h"
#include "lib/libkern/string.h"
#include "uvm/amap/impl.h"
#include "uvm/object/aobj.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pmap/pmap.h"

/* Large entries get an amap only around what is used. */
static constexpr vsize_t CHUNK = 16 * PAGE_SIZE;

static uvm_flag_t wait_flag(int flags)
{
    return flags & AMAPCOPY_NOSLEEP ? uvm_flag_t{UVM_FLAG_NOWAIT} : uvm_flag_t{0};
}

static void clip_to_chunk(vm_map *map, vm_map_entry *entry, vaddr_t start, vaddr_t end)
    REQUIRES(map->lock)
{
    start &= ~(CHUNK - 1);
    end = round_up(end, CHUNK);
    if (start > entry->start && start < entry->end)
        uvm_map_clip_start(map, entry, start);
    if (end >= start && end > entry->start && end < entry->end)
        uvm_map_clip_end(map, entry, end);
}

static void first_amap(vm_map *map, vm_map_entry *entry, int flags, vaddr_t start, vaddr_t end)
    REQUIRES(map->lock)
{
    if (!(flags & AMAPCOPY_WHOLE) && entry_size(entry) >= AMAP_LARGE)
        clip_to_chunk(map, entry, start, end);
    /*
     * What is left is the next entry, with amaps of its own. One for everything would take up as
     * much of the kernel's addresses as a program likes.
     */
    if (entry_size(entry) > AMAP_LARGE)
        uvm_map_clip_end(map, entry, entry->start + AMAP_LARGE);
    if (!(flags & AMAPCOPY_NOMERGE) && uvm_mapent_trymerge(map, entry, UVM_MERGE_COPYING))
        return;

    entry->aref.ar_pageoff = 0;
    entry->aref.ar_amap = amap_alloc(entry_size(entry), 0, wait_flag(flags));
    if (entry->aref.ar_amap)
        entry->entry_type &= ~UVM_ET_NEEDSCOPY;
}

void amap_or_object(vm_map_entry *entry)
{
    const vsize_t size = entry_size(entry);

    KASSERT(!entry->aref.ar_amap && !entry->object.uvm_obj);
    if (size < AMAP_LARGE) {
        entry->aref = {0, amap_alloc(size, 0, 0)};
    } else {
        entry->object.uvm_obj = uao_create(size, 0);
        entry->offset = 0;
        entry->entry_type = UVM_ET_OBJECT;
    }
    entry->entry_type &= ~UVM_ET_NEEDSCOPY;
}

/* The same anons, with a reference more each. The new amap has the same lock. */
static void copy_slots(vm_amap *amap, const vm_amap *source, int first, int nslots)
    REQUIRES(source->am_lock) UNCHECKED_LOCKS
{
    int used = 0;

    memcpy(amap->am_anon, source->am_anon + first, nslots * sizeof(vm_anon *));
    memset(amap->am_anon + nslots, 0, (amap->am_maxslot - nslots) * sizeof(vm_anon *));
    for (int slot = 0; slot < nslots; slot++) {
        vm_anon *anon = amap->am_anon[slot];
        if (!anon)
            continue;
        KASSERT(anon->an_lock == source->am_lock);
        KASSERT(anon->an_ref > 0);
        anon->an_ref++;
        amap->am_usedpos[slot] = used;
        amap->am_usedlist[used++] = slot;
    }
    amap->am_nused = used;
}

/* True: the last one to refer to the source just keeps it. */
static bool copy_or_keep(vm_map_entry *entry, vm_amap *amap, int nslots)
{
    vm_amap *source = entry->aref.ar_amap;
    rw_write_guard guard(*source->am_lock);

    if (source->am_ref == 1)
        return true;
    copy_slots(amap, source, entry->aref.ar_pageoff, nslots);
    amap_unref_some(source, entry->aref.ar_pageoff, nslots);
    entry->aref = {0, amap};
    return false;
}

static void discard_copy(vm_amap *amap) HAS_IT_ALONE
{
    amap->am_ref = 0;
    amap_free(amap);
}

void amap_copy(vm_map *map, vm_map_entry *entry, int flags, vaddr_t start, vaddr_t end)
{
    const int nslots = int(atop(entry_size(entry)));
    vm_amap *source = entry->aref.ar_amap;

    KASSERT(map != kernel_map);
    /* A fork may need one for each entry of a program that has thousands. */
    if (flags & AMAPCOPY_WHOLE)
        uvm_let_others_first("amapcopy");
    if (!source) {
        first_amap(map, entry, flags, start, end);
        return;
    }
    /* No other thread can add a reference: the entry's map is locked. */
    if (amap_refs(source) > 1) {
        vm_amap *amap = amap_alloc1(nslots, 0, wait_flag(flags), source->am_lock);
        if (!amap)
            return;
        if (copy_or_keep(entry, amap, nslots))
            discard_copy(amap);
    }
    entry->entry_type &= ~UVM_ET_NEEDSCOPY;
}

enum class cow_result { done, busy, no_memory };

/*
 * Put a copy of its own into the slot, in place of an anon that others have too. The amap stays
 * locked only if that is done.
 */
static cow_result own_copy(vm_amap *amap, int slot) UNCHECKED_LOCKS
{
    vm_anon *anon = amap->am_anon[slot];
    vm_page *pg = anon->an_page;

    /* Not even a wired entry has all pages wired: it may not have used them since they came. */
    if (!pg || pg->loan_count != 0)
        return cow_result::done;
    if (pg->wire_count == 0) {
        pmap_page_protect(pg, VM_PROT_READ);
        return cow_result::done;
    }
    KASSERT(pg->uanon == anon && pg->uobject == NULL);
    if (pg->flags & PG_BUSY) {
        uvm_pagewait(pg, amap->am_lock, "cownow");
        return cow_result::busy;
    }

    vm_anon *copy = uvm_analloc();
    vm_page *copy_pg = nullptr;
    if (copy) {
        copy->an_lock = amap->am_lock;
        copy_pg = uvm_pagealloc(nullptr, 0, copy, 0);
    }
    if (!copy_pg) {
        rw_exit(amap->am_lock);
        if (copy) {
            copy->an_lock = nullptr;
            uvm_anon_unref(copy);
        }
        return cow_result::no_memory;
    }

    uvm_pagecopy(pg, copy_pg);
    anon->an_ref--;
    KASSERT(anon->an_ref > 0);
    amap->am_anon[slot] = copy;
    with_page_locked(copy_pg, uvm_pageactivate);
    copy_pg->flags &= ~(PG_BUSY | PG_FAKE);
    return cow_result::done;
}

/* The amap stays locked only if all is done: see own_copy(). */
static cow_result own_all(vm_amap *amap) UNCHECKED_LOCKS
{
    for (int i = 0; i < amap->am_nused; i++) {
        int slot = amap->am_usedlist[i];
        vm_anon *anon = amap->am_anon[slot];

        KASSERT(anon->an_lock == amap->am_lock);
        if (anon->an_ref == 1) {
            KASSERT(anon->an_page != NULL || anon->an_swslot != 0);
            continue;
        }
        if (cow_result result = own_copy(amap, slot); result != cow_result::done)
            return result;
    }
    return cow_result::done;
}

/* See own_copy() for the lock. */
void amap_cow_now(vm_map *, vm_map_entry *entry) UNCHECKED_LOCKS
{
    vm_amap *amap = entry->aref.ar_amap;

    for (;;) {
        rw_enter(amap->am_lock, RW_WRITER);
        switch (own_all(amap)) {
        case cow_result::done:
            rw_exit(amap->am_lock);
            return;
        case cow_result::no_memory:
            uvm_wait("cownowpage");
            break;
        case cow_result::busy:
            break;
        }
    }
}
