/*
 * Moves data between the pages of objects and a uio, and clears ranges of objects. Where the uio
 * belongs to the running process, bytes go straight from page to page; otherwise a range is shown
 * in one of a fixed set of kernel windows, and each ubc_alloc() is paired with a ubc_release().
 * Touching a window whose pages are not mapped leads to ubc_fault(), which has the object's pager
 * bring them. Unused windows keep their object and mappings until they are taken for another
 * range. A thread that needs both locks takes the one of ubc_object before that of the shown
 * object.
 */
#include "uvm/pager/ubc.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/sysctl/hashstat.h"
#include "kern/time/clock/ticks.h"
#include "lib/container/hash_table.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/fault/fault.h"
#include "uvm/map/map.h"
#include "uvm/page/loan.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/pager/pager.h"
#include "uvm/pager/resident.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uio.h"

// With 16 KiB each, 1024 windows take 16 MiB of kernel address space.
constinit int ubc_nwins = 1024;
// Must agree with WINDOW, as 1 << 14 is 16384; ubc_init() asserts it.
constinit int ubc_winshift = 14;

// Has to be a power of two: offsets are split into window and remainder by masking with WINDOW -
// 1.
static constexpr vsize_t WINDOW = 16 * 1024;
static constexpr int WINDOW_PAGES = WINDOW / PAGE_SIZE;

enum : int {
    UMAP_PAGES_LOCKED = 0x1,   /* mapped and busy, for the only user */
    UMAP_MAPPING_CACHED = 0x2, /* nobody uses the window, but some of it may be mapped */
};

// A window has no address of its own in here: its index in the array gives it. It is on the
// inactive list exactly while refcount is 0, and may still have an object then, so that a later
// ubc_alloc() finds it by hash.
struct ubc_map {
    uvm_object *uobj; /* null: free */
    // A multiple of WINDOW, since find_window() compares it for equality.
    voff_t offset;
    vsize_t writeoff; /* of what is being written, in the window */
    vsize_t writelen; /* 0: nothing is */
    int refcount;
    int flags;
    // From the latest ubc_alloc(); faults hand it on to the pager.
    int advice;
    list_link<ubc_map> hash;
    tailq_link<ubc_map> inactive;
    list_link<ubc_map> of_object;
};

inline list_link<ubc_map> &link_by(const ubc_map *umap, ubc_link)
{
    return const_cast<ubc_map *>(umap)->of_object;
}

using ubc_bucket = list<ubc_map, &ubc_map::hash>;

/* Its lock guards the windows and comes before those of the objects that they show. */
static constinit struct {
    // What is mapped at kva. Its pager is ubc_pager, so a fault in any window ends up in
    // ubc_fault().
    uvm_object uobj;
    char *kva;
    ubc_map *umap;
    ubc_bucket *hash;
    unsigned long hashmask;
    tailq<ubc_map, &ubc_map::inactive> inactive; /* first the one to take next */
} ubc_object = {};

// The window with index 2 begins 32768 bytes behind kva.
static vaddr_t address_of(const ubc_map *umap)
{
    return vaddr_t(ubc_object.kva) + vsize_t(umap - ubc_object.umap) * WINDOW;
}

bool ubc_is_window(vaddr_t va)
{
    // An address below kva wraps round to a huge unsigned number, so one comparison checks both
    // ends.
    return va - vaddr_t(ubc_object.kva) < ubc_nwins * WINDOW;
}

// Any address inside the window will do, because the division rounds down: kva + 20000 gives index
// 1. The range is not checked here.
static ubc_map *window_at(vaddr_t va)
{
    return &ubc_object.umap[(va - vaddr_t(ubc_object.kva)) / WINDOW];
}

static ubc_bucket &window_bucket(const uvm_object *uobj, voff_t offset)
    REQUIRES(ubc_object.uobj.vmobjlock)
{
    // Cutting the offset to 32 bits can only make chains longer, since find_window() compares the
    // whole of it.
    const unsigned long hash = (vaddr_t(uobj) >> 8) + (std::uint32_t(offset) >> PAGE_SHIFT);
    return ubc_object.hash[hash & ubc_object.hashmask];
}

static int ubchash_stats(hashstat_record *record, bool fill)
{
    strlcpy(record->hash_name, "ubchash", sizeof(record->hash_name));
    strlcpy(record->hash_desc, "ubc object hash", sizeof(record->hash_desc));
    if (!fill)
        return 0;
    record->hash_size = ubc_object.hashmask + 1;
    for (unsigned long i = 0; i <= ubc_object.hashmask; i++) {
        std::uint64_t length = 0;
        {
            // Held for one bucket at a time, so the totals are no snapshot: windows may change
            // buckets in between.
            rw_read_guard guard(*ubc_object.uobj.vmobjlock);
            for ([[maybe_unused]] const ubc_map &umap : ubc_object.hash[i])
                length++;
        }
        record->hash_used += length > 0;
        record->hash_items += length;
        record->hash_maxchain = max(record->hash_maxchain, length);
        preempt_point();
    }
    return 0;
}

void ubc_init()
{
    static_assert(WINDOW_PAGES * PAGE_SIZE == WINDOW);
    KASSERT(vsize_t{1} << ubc_winshift == WINDOW);

    uvm_obj_init(&ubc_object.uobj, &ubc_pager, true, UVM_OBJ_KERN);
    ubc_object.umap = kmem_zalloc_array<ubc_map>(ubc_nwins);
    if (!ubc_object.umap)
        panic("ubc_init: failed to allocate ubc_map");
    // All windows begin free, and the one with index 0 is taken first.
    for (int i = 0; i < ubc_nwins; i++)
        ubc_object.inactive.push_back(&ubc_object.umap[i]);
    ubc_object.hash = hashinit<ubc_bucket>(ubc_nwins, HASH_LIST, true, &ubc_object.hashmask);

    vaddr_t va = vm_map_min(kernel_map);
    if (uvm_map(kernel_map, &va, ubc_nwins * WINDOW, &ubc_object.uobj, 0, 1,
                UVM_MAPFLAG(VM_PROT_READ | VM_PROT_WRITE, VM_PROT_READ | VM_PROT_WRITE,
                            UVM_INHERIT_NONE, UVM_ADVICE_RANDOM, UVM_FLAG_NOJOIN)) != 0)
        panic("ubc_init: failed to map ubc_object");
    ubc_object.kva = reinterpret_cast<char *>(va);
    hashstat_register("ubchash", ubchash_stats);
}

// Takes away the mappings of the whole window, whoever's fault entered them. It needs umap->uobj,
// so it has to come before forget_object().
static void unmap_window(ubc_map *umap) REQUIRES(umap->uobj->vmobjlock)
{
    const vaddr_t va = address_of(umap);

    umap->flags &= ~UMAP_MAPPING_CACHED;
    pmap_remove(pmap_kernel(), va, va + WINDOW);
    pmap_update(pmap_kernel());
}

/* No mapping is left. */
static void forget_object(ubc_map *umap) REQUIRES(ubc_object.uobj.vmobjlock)
{
    ubc_bucket::remove(umap);
    ubc_windows::remove(umap);
    // From now on take_window() sees a free window. The inactive list is left alone here: whether
    // the window is on it is the caller's affair.
    umap->uobj = nullptr;
}

static ubc_map *find_window(const uvm_object *uobj, voff_t offset)
    REQUIRES(ubc_object.uobj.vmobjlock)
{
    for (ubc_map &umap : window_bucket(uobj, offset))
        if (umap.uobj == uobj && umap.offset == offset)
            return &umap;
    return nullptr;
}

/* Null: all are in use. */
static ubc_map *take_window(uvm_object *uobj, voff_t offset) REQUIRES(ubc_object.uobj.vmobjlock)
{
    // The first is either one that was dropped with UBC_DROPMAP or the one that has been unused
    // longest.
    ubc_map *umap = ubc_object.inactive.first();
    if (!umap)
        return nullptr;

    if (uvm_object *old = umap->uobj) {
        if (umap->flags & UMAP_MAPPING_CACHED) {
            // The old object's lock is taken with that of the windows held, which is the order
            // that everybody must keep.
            rw_write_guard guard(*old->vmobjlock);
            unmap_window(umap);
        }
        forget_object(umap);
    } else {
        KASSERT((umap->flags & UMAP_MAPPING_CACHED) == 0);
    }
    // The window is still on the inactive list with refcount 0; ubc_alloc() takes it off.
    umap->uobj = uobj;
    umap->offset = offset;
    window_bucket(uobj, offset).push_front(umap);
    uobj->uo_ubc.push_front(umap);
    return umap;
}

/*
 * Get the pages that will be overwritten, and map them while they are busy. False: the pager
 * refused, and whoever touches the window will hear why.
 */
static bool lock_pages(ubc_map *umap, vsize_t start, int npages, vm_page **pages)
{
    uvm_object *uobj = umap->uobj;
    int count = npages;

    KASSERT(umap->refcount == 1);
    rw_enter(uobj->vmobjlock, RW_WRITER);
    // Mappings left by earlier faults must go before the same addresses are entered anew below.
    if (umap->flags & UMAP_MAPPING_CACHED)
        unmap_window(umap);
    memset(pages, 0, npages * sizeof(*pages));
    // Called with the object's lock held and returns without it, also on failure; hence the lock
    // is taken again below, and the early return leaves nothing to unlock.
    if (uvm_obj_get(uobj, umap->offset + voff_t(start), pages, &count, VM_PROT_READ | VM_PROT_WRITE,
                    umap->advice,
                    PGO_SYNCIO | PGO_WILLOVERWRITE | PGO_BEYONDEOF | PGO_NOBLKALLOC |
                        PGO_NOTIMES) != 0)
        return false;
    {
        rw_write_guard guard(*uobj->vmobjlock);
        // A page on loan must not be written to, as the borrower would see the change. The page
        // that comes back may be another one, so the array has to be updated.
        for (int i = 0; i < npages; i++)
            pages[i] = uvm_loanbreak_busy(pages[i], "ubc_alloc");
    }

    const vaddr_t va = address_of(umap) + start;
    for (int i = 0; i < npages; i++)
        pmap_kenter_pa(va + ptoa(i), uvm_vm_page_to_phys(pages[i]), VM_PROT_READ | VM_PROT_WRITE,
                       0);
    pmap_update(pmap_kernel());
    umap->flags |= UMAP_PAGES_LOCKED;
    return true;
}

// Finds or takes the window for the offset and returns the address in it, having cut *length at
// the window's end. Offset 20000 lies 3616 bytes into the window at 16384, so at most 12768 bytes
// are granted, and the caller has to loop for more. May sleep until a window is free.
vaddr_t ubc_alloc(uvm_object *uobj, voff_t offset, vsize_t *length, int advice, int flags,
                  vm_page **pages, int *npages)
{
    KASSERT(*length > 0);
    const vsize_t start = vsize_t(offset) & (WINDOW - 1);
    const voff_t window_offset = offset - voff_t(start);
    ubc_map *umap;

    *length = min(*length, WINDOW - start);
    // After a sleep the search begins again from the hash, since somebody else may have set up
    // this very window meanwhile. The loop is left with the lock held.
    for (;;) {
        rw_enter(ubc_object.uobj.vmobjlock, RW_WRITER);
        umap = find_window(uobj, window_offset);
        if (!umap)
            umap = take_window(uobj, window_offset);
        if (umap != nullptr)
            break;
        rw_exit(ubc_object.uobj.vmobjlock);
        kpause("ubc_alloc", false, hz / 4, nullptr);
    }
    // Also true of a window found by hash: unused ones stay on the inactive list.
    if (umap->refcount++ == 0)
        ubc_object.inactive.remove(umap);
    if (flags & UBC_WRITE) {
        // One writer at a time for each window, as there is room for one written range only. A
        // writelen other than 0 is also what makes ubc_fault() ask for writable pages.
        KASSERTMSG(umap->writeoff == 0 && umap->writelen == 0,
                   "ubc_alloc: concurrent writes to uobj %p", static_cast<void *>(uobj));
        umap->writeoff = start;
        umap->writelen = *length;
    }
    umap->advice = advice;
    rw_exit(ubc_object.uobj.vmobjlock);

    if (flags & UBC_BUSYPAGES) {
        // With 4 KiB pages, start 5000 and length 6000 give first 4096 and an end of 12288, thus
        // two pages. On entry *npages is the room in the array; on return it is 0 if the pages
        // could not be had.
        const vsize_t first = trunc_page(start);
        const int count = int(atop(round_page(start + *length) - first));
        KASSERT(count <= *npages);
        *npages = lock_pages(umap, first, count, pages) ? count : 0;
    } else {
        KASSERT((umap->flags & UMAP_PAGES_LOCKED) == 0);
    }
    return address_of(umap) + start;
}

/* The pages were overwritten: they are valid now, and anybody's again. */
static void unlock_pages(ubc_map *umap, vm_page **pages, int npages)
{
    uvm_object *uobj = umap->uobj;
    const vaddr_t va = address_of(umap);
    const vsize_t end = umap->writeoff + umap->writelen;
    const vaddr_t first = va + trunc_page(umap->writeoff);

    KASSERT(npages == int(atop(round_page(end) - trunc_page(umap->writeoff))));
    KASSERT((umap->flags & UMAP_MAPPING_CACHED) == 0);
    // The last page may be new, and what lies behind the written part must not show old memory. An
    // end at 11000 has 1288 bytes cleared, up to 12288. This needs the mapping, so it comes before
    // pmap_kremove().
    memset(reinterpret_cast<void *>(va + end), 0, round_page(end) - end);
    umap->flags &= ~UMAP_PAGES_LOCKED;

    rw_write_guard guard(*uobj->vmobjlock);
    for (int i = 0; i < npages; i++) {
        vm_page *pg = pages[i];
        pg->flags &= ~PG_FAKE;
        KASSERTMSG(uvm_pagegetdirty(pg) == UVM_PAGE_STATUS_DIRTY, "page %p not dirty",
                   static_cast<void *>(pg));
        KASSERT(pg->loan_count == 0);
        if (uvmpdpol_pageactivate_p(pg))
            with_page_locked(pg, uvm_pageactivate);
    }
    // The mappings go while the pages are still busy; afterwards others may use or free them.
    pmap_kremove(first, ptoa(npages));
    pmap_update(pmap_kernel());
    uvm_page_unbusy(pages, npages);
}

void ubc_release(vaddr_t va, int flags, vm_page **pages, int npages)
{
    ubc_map *umap = window_at(va);
    // Has to be read first, because unlock_pages() clears the flag.
    const bool unmapped = umap->flags & UMAP_PAGES_LOCKED;

    KASSERT(umap->uobj != NULL);
    // Before writeoff and writelen are reset below: unlock_pages() works out its range from them.
    if (unmapped)
        unlock_pages(umap, pages, npages);

    rw_write_guard guard(*ubc_object.uobj.vmobjlock);
    umap->writeoff = umap->writelen = 0;
    // Other users remain, so the window keeps its mappings and stays off the inactive list.
    if (--umap->refcount > 0)
        return;
    if (flags & UBC_DROPMAP) {
        {
            rw_write_guard object_guard(*umap->uobj->vmobjlock);
            unmap_window(umap);
        }
        forget_object(umap);
        // It shows nothing any more, so it is the cheapest to take next.
        ubc_object.inactive.push_front(umap);
        return;
    }
    // After unlock_pages() nothing is mapped, and there is nothing to remember.
    if (!unmapped)
        umap->flags |= UMAP_MAPPING_CACHED;
    // At the end, to be taken as late as possible: until then the same range can be had again with
    // its mappings.
    ubc_object.inactive.push_back(umap);
}

// For an object that has lost all its pages and whose windows nobody uses. The windows stay where
// they are on the inactive list, but free.
void ubc_purge(uvm_object *uobj)
{
    KASSERT(uobj->uo_npages == 0);
    if (uobj->uo_ubc.empty())
        return;
    rw_write_guard guard(*ubc_object.uobj.vmobjlock);
    while (ubc_map *umap = uobj->uo_ubc.first()) {
        KASSERT(umap->refcount == 0);
        umap->flags &= ~UMAP_MAPPING_CACHED; /* its pages took their mappings along */
        forget_object(umap);
    }
}

/* Which pages a fault wants: what is being written, or the rest of the window. */
static int pages_wanted(const ubc_map *umap, vsize_t at)
{
    // Reading at 4096 gives the remaining 12288 bytes, three pages of 4 KiB.
    if (umap->writelen == 0)
        return int(atop(WINDOW - at));
    const vsize_t end = umap->writeoff + umap->writelen;
    // A write may begin in the middle of a page while the fault is reported for its start, so the
    // lower bound is rounded down. With writeoff 5000 and writelen 6000, at 4096 is valid and
    // gives two pages.
    KASSERTMSG(at >= trunc_page(umap->writeoff), "out of range write: slot=%#x off=%#jx",
               unsigned(at), std::uintmax_t(umap->writeoff));
    KASSERTMSG(at < end, "out of range write: slot=%#x off=%#jx len=%#x", unsigned(at),
               std::uintmax_t(umap->writeoff), unsigned(umap->writelen));
    return int(atop(round_page(end) - at));
}

/*
 * Enter a page that the pager has returned busy, and let it go. False:
 * there was no memory for it, and whoever needs the page will fault again.
 */
static bool enter_page(const ubc_map *umap, pmap *map, vaddr_t va, vm_page *pg, vm_prot_t access)
    REQUIRES(umap->uobj->vmobjlock)
{
    vm_prot_t prot = VM_PROT_READ | VM_PROT_WRITE;

    KASSERT(rw_write_held(pg->uobject->vmobjlock));
    KASSERT((pg->flags & PG_FAKE) == 0);
    // Somebody wanted it freed while it was busy, which is done now. True, as there is no lack of
    // memory to wait for.
    if (pg->flags & PG_RELEASED) {
        uvm_pagefree(pg);
        return true;
    }
    // A reader may share a loaned page if it is mapped read-only; a writer needs a copy of his
    // own.
    if (pg->loan_count != 0) {
        if (!(access & VM_PROT_WRITE)) {
            prot &= ~VM_PROT_WRITE;
        } else if (vm_page *own = uvm_loanbreak(pg)) {
            pg = own;
        } else {
            uvm_page_unbusy(&pg, 1);
            return false;
        }
    }
    if (uvm_pagereadonly_p(pg)) {
        // A page that lies wholly in the written part must have storage by now. Only those at its
        // edges, which reach beyond it, may still be read-only.
        KASSERT((access & VM_PROT_WRITE) == 0 ||
                pg->offset < umap->offset + voff_t(umap->writeoff) ||
                pg->offset + voff_t(PAGE_SIZE) >
                    umap->offset + voff_t(umap->writeoff + umap->writelen));
        prot &= ~VM_PROT_WRITE;
        access &= ~VM_PROT_WRITE;
    }
    const int error =
        pmap_enter(map, va, uvm_vm_page_to_phys(pg), prot, PMAP_CANFAIL | unsigned(access));
    {
        // Done even if the mapping failed: the page is then in memory for the next fault.
        page_guard guard(pg);
        uvm_pageactivate(pg);
        uvm_pagewakeup(pg);
    }
    pg->flags &= ~PG_BUSY;
    return error == 0;
}

/*
 * Storage was asked for before anything is written, but somebody else who wanted more at once and
 * got only a part of it has left the pages read-only.
 */
static bool release_read_only(uvm_object *uobj, vm_page **pages, int npages)
{
    bool found = false;

    // Entries may be null or PGO_DONTCARE, neither of which can be looked into.
    for (int i = 0; i < npages; i++)
        found |= pages[i] && pages[i] != PGO_DONTCARE && pages[i]->flags & PG_RDONLY;
    if (!found)
        return false;
    rw_write_guard guard(*uobj->vmobjlock);
    // After this the array is stale, and the caller has to ask for the pages again.
    uvm_page_unbusy(pages, npages);
    return true;
}

/*
 * Have the object's pager bring pages, which come busy; null: there is none. With `write` they have
 * storage.
 */
static int get_pages(uvm_object *uobj, voff_t offset, vm_page **pages, int wanted, bool write,
                     int advice)
{
    int flags = PGO_SYNCIO | PGO_NOBLKALLOC | PGO_NOTIMES | (write ? int{PGO_BEYONDEOF} : 0);

    for (;;) {
        // The pager may change the count, so each attempt starts from the full number and an empty
        // array.
        int npages = wanted;
        memset(pages, 0, wanted * sizeof(*pages));
        rw_enter(uobj->vmobjlock, RW_WRITER);
        const int error = uvm_obj_get(uobj, offset, pages, &npages,
                                      write ? VM_PROT_WRITE : VM_PROT_READ, advice, flags);
        if (error == 0 && write && release_read_only(uobj, pages, wanted)) {
            // Without PGO_NOBLKALLOC the pager may allocate the storage itself this time.
            flags = (flags & ~PGO_NOBLKALLOC) | PGO_JOURNALHELD;
            continue;
        }
        if (error != EAGAIN)
            return error;
        // No lock is held here, so others can go on.
        kpause("ubc_get", false, hz / 4, nullptr);
    }
}

// Works from the window's state and not from the page array or access type of the fault. All pages
// that pages_wanted() counts are fetched at once, so one fault usually serves a whole copy.
static int ubc_fault(fault_lookup *ufi, vaddr_t, vm_page **, int, int, vm_prot_t, int)
{
    const vaddr_t va = ufi->orig_rvaddr;
    pmap *const map = ufi->orig_map->pmap;

    // The pager may sleep, which must not happen with the map locked.
    uvmfault_unlockall(ufi);
    ubc_map *umap = window_at(va);
    // While somebody uses the window it cannot be taken for another range, so its fields are read
    // without its lock.
    KASSERT(umap->refcount != 0);
    KASSERT((umap->flags & UMAP_PAGES_LOCKED) == 0);

    uvm_object *uobj = umap->uobj;
    const vsize_t at = va - address_of(umap);
    // Even a read fault, such as that of touch_window(), brings writable pages if the window is
    // being written.
    const bool write = umap->writelen != 0;
    const int npages = pages_wanted(umap, at);
    vm_page *pages[WINDOW_PAGES];
    if (int error = get_pages(uobj, umap->offset + voff_t(at), pages, npages, write, umap->advice))
        return error;

    rw_enter(uobj->vmobjlock, RW_WRITER);
    for (int i = 0; i < npages; i++) {
        if (!pages[i] || pages[i] == PGO_DONTCARE)
            continue;
        if (enter_page(umap, map, va + ptoa(i), pages[i], write ? VM_PROT_WRITE : VM_PROT_READ))
            continue;
        // Finish what was entered so far, and give up the lock before sleeping for memory. The
        // loop then goes on with the next page.
        pmap_update(map);
        rw_exit(uobj->vmobjlock);
        uvm_wait("ubc_fault");
        rw_enter(uobj->vmobjlock, RW_WRITER);
    }
    pmap_update(map);
    rw_exit(uobj->vmobjlock);
    return 0;
}

constinit const uvm_pagerops ubc_pager = {.pgo_fault = ubc_fault};

/*
 * Pages that were made to be overwritten hold anything, and must not keep it. What was in memory
 * before is a file's data.
 */
static void clear_new_pages(vaddr_t va, vsize_t length, vm_page **pages, int npages)
{
    const vaddr_t end = va + length;

    for (int i = 0; i < npages; i++) {
        // The first piece may begin inside a page. From 5000 on, 6000 bytes are seen to as 5000 to
        // 8192 and 8192 to 11000; what follows in the last page is cleared by unlock_pages().
        const vaddr_t next = min(trunc_page(va) + PAGE_SIZE, end);
        if (pages[i]->flags & PG_FAKE)
            memset(reinterpret_cast<void *>(va), 0, next - va);
        va = next;
    }
}

/* The object's page has to be there first: a copy that waits for no program waits for nobody. */
static int touch_window(vaddr_t window)
{
    // One byte is enough, since the fault it causes fetches the other pages too. An error of the
    // pager comes back as the result of kcopy().
    char byte;
    return kcopy(reinterpret_cast<const void *>(window), &byte, 1);
}

/* After an error, pages that were made to be overwritten are still seen to. */
static int move_by_window(uvm_object *uobj, uio *uio, vsize_t todo, int advice, int flags)
{
    // Kept apart from uio_offset, which no longer advances once a copy has failed, while the loop
    // still has to go on.
    voff_t offset = uio->uio_offset;
    int error = 0;

    do {
        vm_page *pages[WINDOW_PAGES];
        int npages = WINDOW_PAGES;
        vsize_t length = todo;
        const vaddr_t window = ubc_alloc(uobj, offset, &length, advice, flags, pages, &npages);

        if (error == 0 && !(flags & UBC_BUSYPAGES))
            error = touch_window(window);
        if (error == 0)
            error = uiomove_under_lock(reinterpret_cast<void *>(window), length, uio);
        // Must come before ubc_release(), which clears PG_FAKE and so makes the pages visible as
        // valid.
        if (error != 0 && (flags & UBC_BUSYPAGES))
            clear_new_pages(window, length, pages, npages);
        ubc_release(window, flags, pages, npages);
        offset += voff_t(length);
        // The loop repeats only after an error, to go through the rest. After a success it ends
        // with one window done, and the callers come back for more.
        todo -= length;
    } while (error != 0 && todo > 0 && !(flags & UBC_STOPONERR));
    return error;
}

/* What a copy between two pages is in want of. */
enum class missing { nothing, object_page, program_page };

/* Copy as far as both sides are in memory. */
template <bool Write>
static missing copy_resident(uvm_object *uobj, uio *uio, std::size_t rest, vsize_t *piece)
{
    rw_write_guard guard(*uobj->vmobjlock);
    // Also ends when another thread should run. That too returns missing::nothing, so the caller
    // has to look at uio_resid again.
    while (uio->uio_resid > rest && !preempt_needed()) {
        // Empty entries are passed over; as bytes are left to move, one that is not empty must
        // follow.
        for (; uio->uio_iov->iov_len == 0; uio->uio_iovcnt--)
            uio->uio_iov++;
        const iovec *iov = uio->uio_iov;
        const voff_t offset = uio->uio_offset;
        *piece = min(length_in_page(offset, uio->uio_resid - rest), vsize_t{iov->iov_len});
        vm_page *pg = find_resident<Write>(uobj, offset);
        if (!pg)
            return missing::object_page;
        // The uio has not been advanced, so a piece that was moved in part is moved again from its
        // start.
        if (!move_resident<Write>(pg, offset, iov->iov_base, *piece))
            return missing::program_page;
        uio_advance(uio, *piece);
    }
    return missing::nothing;
}

/* A page that comes busy, to be written to. Without memory for a copy it stays on loan. */
static vm_page *end_loan(vm_page *pg)
{
    vm_page *own = nullptr;
    // If the loan stays, is_page_ready() refuses the page for writing, and move_directly() turns
    // to a window.
    if (pg->loan_count > 0 && !(pg->flags & PG_RELEASED))
        own = uvm_loanbreak(pg);
    return own ? own : pg;
}

/* Who reads a little will want what follows: that is cheap now. */
static int bring_object_pages(uvm_object *uobj, voff_t offset, vsize_t length, bool write,
                              int advice)
{
    vm_page *pages[MAXPHYS / PAGE_SIZE];
    const voff_t first = trunc_page(offset);
    // Reading 100 bytes at 5000 asks for 4096 up to the window's end at 16384, three pages of 4
    // KiB; writing them asks for one.
    const vsize_t least = write ? 0 : WINDOW - (vsize_t(first) & (WINDOW - 1));
    const vsize_t wanted = max(round_page(vsize_t(offset - first) + length), least);
    const int npages = int(atop(min(wanted, vsize_t{MAXPHYS})));
    if (int error = get_pages(uobj, first, pages, npages, write, advice))
        return error;
    rw_write_guard guard(*uobj->vmobjlock);
    for (int i = 0; i < npages; i++) {
        if (!pages[i] || pages[i] == PGO_DONTCARE)
            continue;
        if (write)
            pages[i] = end_loan(pages[i]);
        with_page_locked(pages[i], uvm_pageactivate);
    }
    uvm_page_unbusy(pages, npages);
    return 0;
}

/* Without a copy of what it should have: away with it. */
static void drop_new_page(vm_page *pg)
{
    // Marked clean so that its meaningless contents are not written back; PG_RELEASED has it freed
    // when it is no longer busy.
    uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_CLEAN);
    pg->flags |= PG_RELEASED;
}

/*
 * What is overwritten whole need not be read first. Nobody sees the new page until all of it is
 * there, not even the program, whose data may come from the same file: then they are read after
 * all.
 */
static bool fill_new_page(uvm_object *uobj, voff_t offset, user_ptr<void> buffer, int advice)
{
    // The offset must be the start of a page: a piece of PAGE_SIZE occurs nowhere else.
    vm_page *pg = nullptr;
    int npages = 1;
    rw_enter(uobj->vmobjlock, RW_WRITER);
    if (uvm_pagelookup(uobj, offset)) {
        rw_exit(uobj->vmobjlock); /* it is there, but on loan or busy */
        return false;
    }
    if (uvm_obj_get(uobj, offset, &pg, &npages, VM_PROT_READ | VM_PROT_WRITE, advice,
                    PGO_SYNCIO | PGO_WILLOVERWRITE | PGO_BEYONDEOF | PGO_NOBLKALLOC |
                        PGO_NOTIMES) != 0)
        return false;
    // Without PG_FAKE the page holds valid data after all, and is left as it is for the usual way.
    const bool is_new = pg->flags & PG_FAKE;
    const unsigned attributes = pg->mdpage.mdpg_attrs & (VM_PAGEMD_DIRECT | VM_PAGEMD_EXECPAGE);
    // Copied without the object's lock; being busy keeps the page from others. The copy fails if
    // the program's page is not in memory.
    const bool filled = is_new && attributes == VM_PAGEMD_DIRECT &&
                        move_resident<true>(pg, offset, buffer, PAGE_SIZE);
    rw_write_guard guard(*uobj->vmobjlock);
    if (filled) {
        pg->flags &= ~PG_FAKE;
        with_page_locked(pg, uvm_pageactivate);
    } else if (is_new) {
        drop_new_page(pg);
    }
    uvm_page_unbusy(&pg, 1);
    return filled;
}

/*
 * Between the current process and an object, from page to page. Where the object's page is missing,
 * its pager is asked for it; where the program's is, that is for vn_move(). What only a mapping can
 * do, as writing to code that was run, is left to a window.
 */
template <bool Write>
static int move_directly(uvm_object *uobj, uio *uio, std::size_t rest, int advice, int flags)
{
    // Where the pager was last asked. If the page at the same offset is still not usable, asking
    // again would go on for ever, so that piece goes through a window.
    voff_t asked = -1;
    while (uio->uio_resid > rest) {
        vsize_t piece;
        int error = 0;
        switch (copy_resident<Write>(uobj, uio, rest, &piece)) {
        case missing::nothing:
            preempt_point();
            break;
        case missing::program_page:
            // Tells vn_move() how much of the program's memory to bring before it tries again.
            uio->uio_missing = min(uio->uio_resid - rest, std::size_t{MAXPHYS});
            return EFAULT;
        case missing::object_page:
            if (asked == uio->uio_offset) {
                error = move_by_window(uobj, uio, piece, advice, flags);
                break;
            }
            if (Write && piece == PAGE_SIZE &&
                fill_new_page(uobj, uio->uio_offset, uio->uio_iov->iov_base, advice)) {
                uio_advance(uio, piece);
                break;
            }
            asked = uio->uio_offset;
            error = bring_object_pages(uobj, asked, uio->uio_resid - rest, Write, advice);
        }
        if (error)
            return error;
    }
    return 0;
}

int ubc_uiomove(uvm_object *uobj, uio *uio, vsize_t todo, int advice, int flags)
{
    // What uio_resid will be at the end: of 10000 bytes with 6000 to do, 4000 are left.
    const std::size_t rest = uio->uio_resid - todo;

    KASSERT(todo <= uio->uio_resid);
    KASSERT(((flags & UBC_WRITE) != 0 && uio->uio_rw == UIO_WRITE) ||
            ((flags & UBC_READ) != 0 && uio->uio_rw == UIO_READ));
    // The direct copy reaches the program's memory through the current address space, so it serves
    // neither another process nor the kernel's own buffers.
    if (!(flags & UBC_BUSYPAGES) && uio->uio_vmspace == curproc()->p_vmspace &&
        uio->uio_vmspace != &vmspace0)
        return flags & UBC_WRITE ? move_directly<true>(uobj, uio, rest, advice, flags)
                                 : move_directly<false>(uobj, uio, rest, advice, flags);
    // Each pass moves no more than one window's worth.
    while (uio->uio_resid > rest)
        if (int error = move_by_window(uobj, uio, uio->uio_resid - rest, advice, flags))
            return error;
    return 0;
}

/* Unlike memset(), this survives a page that cannot be read. */
static int clear_window(vaddr_t va, vsize_t length)
{
    // Longer ranges are cleared in pieces of this size. After an error the pieces before it stay
    // cleared.
    static constexpr char zeroes[1024] = {};

    while (length > 0) {
        const vsize_t piece = min(length, vsize_t{sizeof(zeroes)});
        if (int error = kcopy(zeroes, reinterpret_cast<void *>(va), piece))
            return error;
        va += piece;
        length -= piece;
    }
    return 0;
}

// Goes on after an error to clear what it can, and returns the first one.
int ubc_zerorange(uvm_object *uobj, voff_t offset, vsize_t todo, int flags)
{
    int result = 0;

    while (todo > 0) {
        vm_page *pages[WINDOW_PAGES];
        int npages = WINDOW_PAGES;
        vsize_t length = todo;
        // UBC_WRITE is added here, so that faults in the window fetch pages with storage.
        const vaddr_t window =
            ubc_alloc(uobj, offset, &length, UVM_ADVICE_NORMAL, flags | UBC_WRITE, pages, &npages);

        if (int error = clear_window(window, length))
            result = result ? result : error;
        ubc_release(window, flags, pages, npages);
        offset += voff_t(length);
        todo -= length;
    }
    return result;
}
