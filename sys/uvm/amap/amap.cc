/* Amaps: their records, their slots, and who refers to them. */
#include "uvm/amap/amap.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "uvm/amap/impl.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pmap/pmap.h"

// Keeps amaps, tables from page slots to anons, with three arrays in one block of memory: the anon
// of each slot, a dense list of the slots in use, and each used slot's position in that list.
// Records come from a pool cache, where they keep their lock and stay on amap_list while free.
// amap_alloc gives out an amap with one reference; amap_ref, amap_unref and amap_splitref change
// the count, and the last amap_unref goes through amap_wipeout to amap_free. Slots are looked up
// and changed with the amap's lock held.
static constexpr std::size_t BYTES_PER_SLOT = sizeof(vm_anon *) + 2 * sizeof(int);

// Guards the list and also the change of a record's am_lock, so a walker of the list can read
// am_lock while holding this one.
constinit kmutex amap_list_lock = {};
constinit list<vm_amap, &vm_amap::am_list> amap_list = {}; /* also the free records */

static constinit pool_cache_of<vm_amap> *uvm_amap_cache = nullptr;

/* Free records keep their locks. */
static int amap_ctor(void *, void *object, unsigned flags) HAS_IT_ALONE
{
    auto *amap = static_cast<vm_amap *>(object);

    amap->am_lock = flags & PR_NOWAIT ? rw_obj_tryalloc() : rw_obj_alloc();
    if (!amap->am_lock)
        return ENOMEM;
    amap->am_nused = 0;
    amap->am_counted = 0;
    amap->am_flags = 0;
    mutex_guard guard(amap_list_lock);
    amap_list.push_front(amap);
    return 0;
}

static void amap_dtor(void *, void *object) HAS_IT_ALONE
{
    auto *amap = static_cast<vm_amap *>(object);

    KASSERT(amap->am_nused == 0);
    {
        mutex_guard guard(amap_list_lock);
        amap_list.remove(amap);
    }
    rw_obj_free(amap->am_lock);
}

void uvm_amap_init()
{
    mutex_init(&amap_list_lock, MUTEX_DEFAULT, IPL_NONE);
    uvm_amap_cache = pool_cache_init<vm_amap>(
        {.name = "amappl", .flags = PR_LARGECACHE, .ctor = amap_ctor, .dtor = amap_dtor});
}

// Uses what the allocator's rounding would otherwise waste. With 8-byte pointers a slot takes 16
// bytes; if 80 bytes for 5 slots were rounded up to 96, the result would be 6.
int amap_capacity(int slots)
{
    return int(kmem_roundup_size(slots * BYTES_PER_SLOT) / BYTES_PER_SLOT);
}

vm_anon **amap_arrays_alloc(int capacity, bool wait)
{
    std::size_t size = capacity * BYTES_PER_SLOT;
    auto *arrays = static_cast<vm_anon **>(kmem_alloc(size, wait ? KM_SLEEP : KM_NOSLEEP));
    /* A caller that did not wait for memory comes back when there is some. */
    if (!arrays)
        atomic_add_int(&uvm_extrapages, int(size / PAGE_SIZE));
    return arrays;
}

void amap_arrays_free(vm_anon **arrays, int capacity)
{
    kmem_free(arrays, capacity * BYTES_PER_SLOT);
}

void amap_set_arrays(vm_amap *amap, vm_anon **arrays, int capacity)
{
    // The pointers come first, as they need the strictest alignment. A capacity of 4, with 8-byte
    // pointers, puts am_anon at byte 0, am_usedlist at 32 and am_usedpos at 48 of 64.
    amap->am_anon = arrays;
    amap->am_usedlist = reinterpret_cast<int *>(arrays + capacity);
    amap->am_usedpos = amap->am_usedlist + capacity;
    amap->am_maxslot = capacity;
}

/* Takes over the reference to the new lock. */
static void change_lock(vm_amap *amap, krwlock *lock)
{
    krwlock *old = amap->am_lock;
    {
        mutex_guard guard(amap_list_lock);
        amap->am_lock = lock;
    }
    rw_obj_free(old);
}

static void choose_lock(vm_amap *amap, krwlock *shared)
{
    if (shared) {
        rw_obj_hold(shared);
        change_lock(amap, shared);
    } else if (rw_obj_refcnt(amap->am_lock) > 1) {
        /* Others still have the lock of the record's last life. Without memory, so be it. */
        if (krwlock *own = rw_obj_tryalloc())
            change_lock(amap, own);
    }
}

// The arrays are left as they come from the allocator, so the caller must fill or zero am_anon
// before a slot is looked at.
vm_amap *amap_alloc1(int slots, int padslots, uvm_flag_t flags, krwlock *shared_lock) HAS_IT_ALONE
{
    const bool wait = !(flags & UVM_FLAG_NOWAIT);
    vm_amap *amap =
        pool_cache_get(uvm_amap_cache, wait ? unsigned(PR_WAITOK) : unsigned(PR_NOWAIT));
    if (!amap)
        return nullptr;
    KASSERT(amap->am_lock != NULL);
    KASSERT(amap->am_nused == 0);

    const int capacity = amap_capacity(slots + padslots);
    vm_anon **arrays = amap_arrays_alloc(capacity, wait);
    if (!arrays) {
        pool_cache_put(uvm_amap_cache, amap);
        return nullptr;
    }
    choose_lock(amap, shared_lock);
    amap_set_arrays(amap, arrays, capacity);
    amap->am_flags = 0;
    amap->am_pagerefs = nullptr;
    amap->am_ref = 1;
    amap->am_nslot = slots;
    return amap;
}

vm_amap *amap_alloc(vsize_t size, vsize_t padsize, uvm_flag_t flags) HAS_IT_ALONE
{
    KASSERT_TEXT((size & PAGE_MASK) == 0, "((sz) & (PAGE_SIZE - 1)) == 0");
    KASSERT_TEXT((padsize & PAGE_MASK) == 0, "((padsz) & (PAGE_SIZE - 1)) == 0");

    vm_amap *amap = amap_alloc1(int(atop(size)), int(atop(padsize)), flags, nullptr);
    // The whole capacity is cleared, with the padding. The two index arrays need no clearing,
    // since they are read only for slots in use.
    if (amap)
        memset(amap->am_anon, 0, amap->am_maxslot * sizeof(vm_anon *));
    return amap;
}

void amap_free(vm_amap *amap) HAS_IT_ALONE
{
    KASSERT(amap->am_ref == 0 && amap->am_nused == 0);
    KASSERT((amap->am_flags & AMAP_SWAPOFF) == 0);

    amap_pp_forget(amap);
    amap_arrays_free(amap->am_anon, amap->am_maxslot);
    pool_cache_put(uvm_amap_cache, amap);
}

/* Slots. */

static inline int slot_at(const vm_aref *aref, vsize_t offset)
    REQUIRES_SHARED(aref->ar_amap->am_lock)
{
    int slot = aref->ar_pageoff + int(atop(offset));
    KASSERT(slot < aref->ar_amap->am_nslot);
    return slot;
}

vm_anon *amap_lookup(const vm_aref *aref, vsize_t offset)
{
    vm_amap *amap = aref->ar_amap;
    KASSERT(rw_lock_held(amap->am_lock));
    return amap->am_anon[slot_at(aref, offset)];
}

static void replace_anon(vm_amap *amap, int slot, vm_anon *anon) REQUIRES(amap->am_lock)
{
    vm_anon *old = amap->am_anon[slot];

    KASSERT_TEXT(old, "oanon != NULL");
    // In a shared amap others may have the old page mapped and would go on using it, so it is
    // unmapped. The index arrays stay as they are, for the slot remains in use.
    if (old->an_page && (amap->am_flags & AMAP_ISSHARED))
        uvm_page_unmap(old->an_page);
    amap->am_anon[slot] = anon;
}

void amap_add(const vm_aref *aref, vsize_t offset, vm_anon *anon, bool replace)
{
    vm_amap *amap = aref->ar_amap;
    KASSERT(rw_write_held(amap->am_lock));
    KASSERT(anon->an_lock == amap->am_lock);
    const int slot = slot_at(aref, offset);
    if (replace) {
        replace_anon(amap, slot, anon);
        return;
    }
    KASSERT(amap->am_anon[slot] == NULL);
    KASSERT(amap->am_nused < amap->am_maxslot);
    // For each slot in use, am_usedlist[am_usedpos[slot]] == slot must hold. Adding slot 7 and
    // then 3 to an empty amap gives the list 7, 3, with positions 0 and 1.
    amap->am_usedpos[slot] = amap->am_nused;
    amap->am_usedlist[amap->am_nused++] = slot;
    amap->am_anon[slot] = anon;
}

/* Empty a slot; the last one of the list takes its place there. */
static vm_anon *empty_slot(vm_amap *amap, int slot) REQUIRES(amap->am_lock)
{
    vm_anon *anon = amap->am_anon[slot];
    KASSERT(anon);
    KASSERT(anon->an_lock == amap->am_lock);

    int position = amap->am_usedpos[slot];
    KASSERT(amap->am_usedlist[position] == slot);
    // From the list 7, 3, 5 slot 7 is taken out so: 5 moves to position 0 and the list is 5, 3. If
    // the slot is itself the last, it is written over itself beyond the new end.
    int last = amap->am_usedlist[--amap->am_nused];
    amap->am_usedlist[position] = last;
    amap->am_usedpos[last] = position;
    amap->am_anon[slot] = nullptr;
    return anon;
}

void amap_unadd(const vm_aref *aref, vsize_t offset)
{
    KASSERT(rw_write_held(aref->ar_amap->am_lock));
    empty_slot(aref->ar_amap, slot_at(aref, offset));
}

/* Whichever is shorter is walked: the range, or the list of the slots in use. */
void amap_wiperange(vm_amap *amap, int first, int nslots)
{
    KASSERT(rw_write_held(amap->am_lock));
    if (nslots < amap->am_nused) {
        for (int slot = first; slot < first + nslots; slot++)
            if (amap->am_anon[slot])
                uvm_anon_unref(empty_slot(amap, slot));
        return;
    }
    /* From the end: what is taken out is replaced by one that was looked at. */
    for (int i = amap->am_nused; i-- > 0;) {
        int slot = amap->am_usedlist[i];
        if (slot >= first && slot < first + nslots)
            uvm_anon_unref(empty_slot(amap, slot));
    }
}

void amap_wipeout(vm_amap *amap)
{
    KASSERT(amap->am_ref == 0);
    // amap_free insists that AMAP_SWAPOFF is clear. While it is set nothing is freed: the amap
    // stays, with no references, and only its lock is let go.
    if (amap->am_flags & AMAP_SWAPOFF) {
        rw_exit(amap->am_lock);
        return;
    }
    for (int i = 0; i < amap->am_nused; i++) {
        vm_anon *anon = amap->am_anon[amap->am_usedlist[i]];
        KASSERT(anon != NULL && anon->an_ref != 0);
        KASSERT(anon->an_lock == amap->am_lock);
        uvm_anon_unref(anon);
        if (i % 32 == 31)
            preempt_point();
    }
    amap->am_nused = 0;
    rw_exit(amap->am_lock);
    amap_free(amap);
}

/* References. */

static void adjust_refs(vm_amap *amap, int first, int nslots, int delta) REQUIRES(amap->am_lock)
{
    // A reference to the whole amap needs only am_ref. The first to a part begins the page counts,
    // before am_ref changes; amap_counts_pages is asked afterwards, since they may not have been
    // established.
    if (!amap->am_pagerefs && (first != 0 || nslots != amap->am_nslot))
        amap_pp_establish(amap, first);
    amap->am_ref += delta;
    if (amap_counts_pages(amap))
        amap_pp_adjref(amap, first, nslots, delta);
}

void amap_ref(vm_amap *amap, int first, int nslots, int flags)
{
    rw_write_guard guard(*amap->am_lock);
    if (flags & AMAP_ISSHARED)
        amap->am_flags |= AMAP_ISSHARED;
    adjust_refs(amap, first, nslots, 1);
}

void amap_unref_some(vm_amap *amap, int first, int nslots)
{
    KASSERT(amap->am_ref > 1);
    // One reference will be left, so replace_anon need no longer unmap pages for others.
    if (amap->am_ref == 2)
        amap->am_flags &= ~AMAP_ISSHARED;
    adjust_refs(amap, first, nslots, -1);
}

void amap_unref(vm_amap *amap, int first, int nslots)
{
    rw_enter(amap->am_lock, RW_WRITER);
    KASSERT(amap->am_ref > 0);
    if (amap->am_ref == 1) {
        amap->am_ref = 0;
        // amap_wipeout lets go of the lock and may free the amap, so it must not be touched
        // afterwards.
        amap_wipeout(amap);
        return;
    }
    amap_unref_some(amap, first, nslots);
    rw_exit(amap->am_lock);
}

static void count_pages(const vm_aref *aref) REQUIRES(aref->ar_amap->am_lock)
{
    if (!aref->ar_amap->am_pagerefs)
        amap_pp_establish(aref->ar_amap, aref->ar_pageoff);
}

void amap_count_pages(const vm_aref *aref)
{
    rw_write_guard guard(*aref->ar_amap->am_lock);
    count_pages(aref);
}

void amap_splitref(vm_aref *first, vm_aref *second, vsize_t offset)
{
    vm_amap *amap = first->ar_amap;
    const int leftslots = int(atop(offset));

    KASSERT(leftslots != 0);
    KASSERT_TEXT(second->ar_amap == amap, "splitref->ar_amap == origref->ar_amap");
    rw_write_guard guard(*amap->am_lock);
    count_pages(first);
    KASSERT_TEXT(amap->am_nslot - first->ar_pageoff - leftslots > 0,
                 "amap->am_nslot - origref->ar_pageoff - leftslots > 0");
    // am_ref grows because two references now exist, but each page still has as many as before, so
    // the page counts are not raised. With first at slot 2 and an offset of 3 pages, second starts
    // at 5.
    amap->am_ref++;
    second->ar_pageoff = first->ar_pageoff + leftslots;
}

void amap_share_protect(vm_map_entry *entry, vm_prot_t prot)
{
    vm_amap *amap = entry->aref.ar_amap;
    const int first = entry->aref.ar_pageoff;
    const int nslots = int(atop(entry_size(entry)));
    auto protect = [=](int slot) REQUIRES(amap->am_lock) {
        vm_anon *anon = amap->am_anon[slot];
        if (anon && anon->an_page)
            pmap_page_protect(anon->an_page, prot);
    };

    KASSERT(rw_write_held(amap->am_lock));
    KASSERT(first + nslots <= amap->am_nslot);
    // Walks the entry's slots or the used list, whichever is shorter; a slot without an anon, or
    // whose anon has no page, is passed over.
    if (nslots < amap->am_nused) {
        for (int slot = first; slot < first + nslots; slot++)
            protect(slot);
        return;
    }
    for (int i = 0; i < amap->am_nused; i++) {
        int slot = amap->am_usedlist[i];
        if (slot >= first && slot < first + nslots)
            protect(slot);
    }
}
