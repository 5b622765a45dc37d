/*
 * Amaps: the anonymous layer of a map entry, with a slot for each page that may hold an anon.
 *
 * An entry refers to a run of slots. Entries share an amap when one was split in two, after a
 * fork that copies (until one side writes, and gets a copy of the slots), and when maps share
 * memory. `am_lock` guards the amap and all anons in it; the copies of an amap have the same
 * anons, and so share its lock.
 */
#pragma once

#include "uvm/amap/anon.h"
#include "uvm/map/map.h"

struct vm_amap {
    krwlock *am_lock; /* changes only while there are no anons, under `amap_list_lock` */
    int am_ref GUARDED_BY(am_lock);
    int am_flags GUARDED_BY(am_lock);
    int am_maxslot GUARDED_BY(am_lock); /* size of the arrays */
    int am_nslot GUARDED_BY(am_lock);
    int am_nused GUARDED_BY(am_lock);
    /* Null: an empty slot. It begins the block that all three arrays are in. */
    vm_anon **am_anon GUARDED_BY(am_lock);
    int *am_usedlist GUARDED_BY(am_lock); /* the slots that hold an anon, in any order */
    int *am_usedpos GUARDED_BY(am_lock);  /* where a used slot stands in that list */
    int *am_pagerefs GUARDED_BY(am_lock); /* see refs.cc */
    list_link<vm_amap> am_list;
    unsigned am_counted; /* when its memory was counted last, and what each reference stands for: */
    std::size_t am_part; /* see uvm/page/victim.cc */
};

/* Ranges from this size on get no amap for all of it, if that can be helped. */
inline constexpr vsize_t AMAP_LARGE = 256 * PAGE_SIZE;

/* `am_flags`. */
enum : int {
    AMAP_ISSHARED = 0x1, /* by several maps: a page that is replaced has to go from all */
    AMAP_SWAPOFF = 0x4,  /* at work on it while it is unlocked, and frees it if need be */
};

/* amap_copy(). */
enum : int {
    AMAPCOPY_NOSLEEP = 0x2, /* without memory nothing happens */
    AMAPCOPY_WHOLE = 0x4,   /* not only around the range */
    AMAPCOPY_NOMERGE = 0x8,
};

/* amap_extend(). */
enum : int {
    AMAPEXT_FORWARD = 0x1, /* at the end; else at the front */
    AMAPEXT_NOSLEEP = 0x2,
};

extern "C" {
void uvm_amap_init();

/* With one reference. Null only with UVM_FLAG_NOWAIT. */
vm_amap *amap_alloc(vsize_t size, vsize_t padsize, uvm_flag_t);
void amap_free(vm_amap *);

/* For a range of slots. The last reference takes the amap with it. */
void amap_ref(vm_amap *, int first_slot, int nslots, int flags);
void amap_unref(vm_amap *, int first_slot, int nslots);

/* Before anybody refers to a part only of what this reference covers. */
void amap_count_pages(const vm_aref *);

/* Two pieces of an entry: the second one, with the same amap, begins at the offset. */
void amap_splitref(vm_aref *first, vm_aref *second, vsize_t offset);

/* Give an entry that needs a copy an amap of its own, or only the part around a range. */
void amap_copy(vm_map *map, vm_map_entry *, int flags, vaddr_t start, vaddr_t end)
    REQUIRES(map->lock);
/* Let go of copy-on-write: every page becomes the entry's own. */
void amap_cow_now(vm_map *, vm_map_entry *);
/* What an entry without either, not copied from anybody, shares with others from now on. */
void amap_or_object(vm_map_entry *);
int amap_extend(vm_map_entry *, vsize_t addsize, int flags); /* ENOMEM, E2BIG */

/*
 * With the amap locked, which a map's entry or a fault mostly has done, so that no rule names it.
 * Offsets are in bytes, from where the reference begins.
 */
vm_anon *amap_lookup(const vm_aref *, vsize_t offset);
void amap_add(const vm_aref *, vsize_t offset, vm_anon *, bool replace);
void amap_unadd(const vm_aref *, vsize_t offset);
void amap_share_protect(vm_map_entry *, vm_prot_t);

/* Read in what stands in a range of swap. True: a page could not be read. */
bool amap_swap_off(int first_slot, int end_slot);
}

/* Consecutive slots, to look at while the amap is locked. */
inline vm_anon *const *amap_lookups(const vm_aref *aref, vsize_t offset, int npages)
{
    const vm_amap *amap = aref->ar_amap;
    const int slot = aref->ar_pageoff + int(atop(offset));

    KASSERT(rw_lock_held(amap->am_lock));
    KASSERT(slot + npages <= amap->am_nslot);
    return &amap->am_anon[slot];
}

/* One stays one while the map of the entry that has it is locked. */
inline int amap_refs(const vm_amap *amap)
{
    return read_unlocked(amap->am_ref);
}
