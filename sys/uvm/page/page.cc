/* Taking pages from the free lists and giving them back; setting both up. */
#include "uvm/page/page.h"
#include "kern/base/assert.h"
#include "kern/cpu/cpu.h"
#include "kern/signal/in_sleep.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/rounding.h"
#include "machine/cache_line.h"
#include "uvm/amap/anon.h"
#include "uvm/map/map.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/page/pgfl.h"
#include "uvm/page/pgflcache.h"
#include "uvm/pmap/pmap.h"

constinit padded_mutex uvm_freelist_locks[PGFL_MAX_BUCKETS] = {};

static constinit uvm_cpu boot_cpu = {};

/*
 * The first free page of a bucket in the colour, or in the next colour that has any; that
 * one is stored.
 */
static vm_page *uvm_pagealloc_pgb(int free_list, unsigned bucket, unsigned *color, unsigned flags)
{
    pgfl_bucket *pgb = uvm.page_free[free_list][bucket];

    if (pgb->pgb_nfree == 0)
        return nullptr;

    mutex_spin_guard guard(uvm_freelist_locks[bucket].lock);
    if (pgb->pgb_nfree <= unsigned(uvmexp.resv_kernel)) {
        bool allowed = (flags & PGA_USE_RESERVE) &&
                       (pgb->pgb_nfree > unsigned(uvmexp.resv_pg) || curlwp == uvm.pagedaemon_lwp);
        if (!allowed)
            return nullptr;
    }

    unsigned c = *color;
    while (pgb->pgb_colors[c].empty()) {
        c = (c + 1) & uvmexp.colormask;
        if (c == *color)
            return nullptr;
    }
    vm_page *pg = pgb->pgb_colors[c].first();
    uvm_pgfl_take(pgb, pg, PG_BUSY | PG_CLEAN | PG_FAKE | (pg->flags & PG_ZERO));

    cpu_count_bound(c == *color ? CPU_COUNT_COLORHIT : CPU_COUNT_COLORMISS, 1);
    cpu_count_bound(CPU_COUNT_CPUMISS, 1);
    *color = c;
    return pg;
}

/* From one free list: this CPU's own bucket first. */
static vm_page *uvm_pagealloc_pgfl(int free_list, unsigned *color, unsigned flags)
{
    const uvm_cpu *ucpu = curcpu()->ci_data.cpu_uvm;
    unsigned bucket = ucpu->bucket;

    if (vm_page *pg = uvm_pgflcache_alloc(free_list, color))
        return pg;
    do {
        if (vm_page *pg = uvm_pagealloc_pgb(free_list, bucket, color, flags))
            return pg;
        if (++bucket == uvm.bucketcount)
            bucket = 0;
    } while (bucket != ucpu->bucket);
    return nullptr;
}

static vm_page *take_free_page(unsigned *color, unsigned flags, int strategy, int free_list)
{
    switch (strategy) {
    case PGA_STRAT_NORMAL:
        break;
    case PGA_STRAT_ONLY:
    case PGA_STRAT_FALLBACK:
        KASSERT(free_list >= 0 && free_list < VM_NFREELIST);
        if (vm_page *pg = uvm_pagealloc_pgfl(free_list, color, flags))
            return pg;
        if (strategy == PGA_STRAT_ONLY)
            return nullptr;
        break;
    case PGA_STRAT_NUMA:
        for (int fl = 0; fl < VM_NFREELIST; fl++) {
            unsigned bucket = curcpu()->ci_data.cpu_uvm->bucket;
            if (vm_page *pg = uvm_pgflcache_alloc(fl, color))
                return pg;
            if (vm_page *pg = uvm_pagealloc_pgb(fl, bucket, color, flags))
                return pg;
        }
        break;
    default:
        panic("uvm_pagealloc_strat: bad strat %d", strategy);
    }
    for (int fl = 0; fl < VM_NFREELIST; fl++)
        if (vm_page *pg = uvm_pagealloc_pgfl(fl, color, flags))
            return pg;
    return nullptr;
}

/* Zeroes are data too: they are nowhere else. */
static void give_to_anon(vm_page *pg, vm_anon *anon, voff_t off, bool zeroed)
{
    KASSERT(rw_write_held(anon->an_lock));
    mutex_guard guard(pg->interlock);
    pg->offset = off;
    pg->uanon = anon;
    anon->an_page = pg;
    pg->flags |= PG_ANON;
    if (zeroed)
        pg->flags ^= PG_CLEAN | PG_DIRTY;
    cpu_count(zeroed ? CPU_COUNT_ANONDIRTY : CPU_COUNT_ANONCLEAN, 1);
}

/* A page on a free list has no owner, so only the new one is noted. */
vm_page *uvm_pagealloc_strat(uvm_object *obj, voff_t off, vm_anon *anon, unsigned flags,
                             int strategy, int free_list)
{
    KASSERT(obj == NULL || anon == NULL);
    KASSERT(anon == NULL || (flags & UVM_FLAG_COLORMATCH) || off == 0);
    KASSERT_TEXT((off & PAGE_MASK) == 0, "off == trunc_page(off)");
    KASSERT(obj == NULL || rw_write_held(obj->vmobjlock));
    KASSERT(anon == NULL || anon->an_lock == NULL || rw_write_held(anon->an_lock));

    uvm_cpu *ucpu = curcpu()->ci_data.cpu_uvm;
    unsigned color = flags & UVM_FLAG_COLORMATCH ? unsigned(atop(off)) : ucpu->next_color;
    color &= uvmexp.colormask;
    if (curlwp->l_flag & LW_SYSTEM)
        flags |= PGA_USE_RESERVE;

    vm_page *pg;
    while (!(pg = take_free_page(&color, flags, strategy, free_list))) {
        if (flags & PGA_USE_RESERVE || !is_killed(curlwp)) {
            uvm_kick_pdaemon();
            return nullptr;
        }
        /* Who is killed needs a little more to end, and then gives back all it has. */
        flags |= PGA_USE_RESERVE;
    }
    /* Walk the colours, so that neighbouring allocations do not share cache lines. */
    ucpu->next_color = (color + 1) & uvmexp.colormask;

    if (anon) {
        give_to_anon(pg, anon, off, flags & PGA_ZERO);
    } else if (obj) {
        if (uvm_page_enter_object(pg, obj, off) != 0) {
            uvm_pagefree(pg);
            return nullptr;
        }
    } else {
        pg->offset = off;
    }

    if (flags & PGA_ZERO) {
        if (obj)
            uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
        if (!(pg->flags & PG_ZERO))
            pmap_zero_page(uvm_vm_page_to_phys(pg));
    }
    pg->flags &= ~PG_ZERO; /* not for long */
    return pg;
}

/* From its anon, which owns it or has borrowed it from an object that is gone. */
static void leave_anon(vm_page *pg) REQUIRES(pg->interlock)
{
    KASSERT(rw_write_held(pg->uanon->an_lock));
    if (pg->flags & PG_ANON) {
        cpu_count(CPU_COUNT_ANONUNKNOWN + uvm_pagegetdirty(pg), -1);
        pg->flags &= ~PG_ANON;
    } else {
        pg->loan_count--;
    }
    pg->uanon->an_page = nullptr;
    pg->uanon = nullptr;
}

/*
 * The owner lets go of a page that others have borrowed. False: it lives on, and belongs to
 * them.
 */
static bool release_loaned(vm_page *pg)
{
    KASSERT(pg->wire_count == 0);
    page_guard guard(pg);
    if (pg->uobject)
        uvm_pageremove_object(pg->uobject, pg);
    else if (pg->uanon)
        leave_anon(pg);
    uvm_pagewakeup(pg);
    pg->flags &= ~(PG_BUSY | PG_RELEASED | PG_PAGER1 | PG_FAILURES);
    KASSERT((pg->flags & PG_STAT) == 0);

    if (!pg->uanon)
        uvm_pagedequeue(pg);
    else if (!uvmpdpol_pageisqueued_p(pg))
        uvmpdpol_pageenqueue(pg); /* the page daemon had it written, and counts on it */
    return pg->loan_count == 0;
}

static void release_owned(vm_page *pg)
{
    page_guard guard(pg);
    if (pg->uobject)
        uvm_pageremove_object(pg->uobject, pg);
    else if (pg->uanon)
        leave_anon(pg);
    if (pg->wire_count > 0) {
        pg->wire_count = 0;
        uvmexp_add(&uvmexp.wired, -1);
    }
    uvm_pagewakeup(pg);
    uvm_pagedequeue(pg);
}

void uvm_pagefree(vm_page *pg)
{
    KASSERT((pg->flags & PG_PAGEOUT) == 0);
    KASSERT(!(pg->flags & PG_FREE));
    KASSERT(pg->uobject == NULL || rw_write_held(pg->uobject->vmobjlock));
    KASSERT(pg->uobject != NULL || pg->uanon == NULL || rw_write_held(pg->uanon->an_lock));

    if (pg->uobject)
        uvm_page_leave_tree(pg);
    if (pg->loan_count != 0 && !release_loaned(pg))
        return;
    if (pg->uobject || pg->uanon || pg->wire_count > 0)
        release_owned(pg);
    else
        KASSERT(!uvmpdpol_pageisqueued_p(pg));
    if (pg->hold_count != 0)
        return;

    if (uvm_pgflcache_free(pg))
        return;
    pgfl_bucket *pgb = uvm_page_get_pgfl(pg);
    mutex_spin_guard guard(uvm_freelist_locks[uvm_page_get_bucket(pg)].lock);
    /* Under the lock: who holds all of them may trust the flags of every page. */
    uvm_pgfl_put(pgb, pg, PG_FREE);
}

/* As many locks as there are buckets. */
void uvm_pgfl_lock() UNCHECKED_LOCKS
{
    for (padded_mutex &mutex : uvm_freelist_locks)
        mutex_spin_enter(&mutex.lock);
}

/* See uvm_pgfl_lock(). */
void uvm_pgfl_unlock() UNCHECKED_LOCKS
{
    for (padded_mutex &mutex : uvm_freelist_locks)
        mutex_spin_exit(&mutex.lock);
}

int uvm_availmem(bool cached)
{
    cpu_count_sync(cached);
    /* While pages are on their way from CPU to CPU the sum may fall below zero. */
    std::int64_t pages = cpu_counts[CPU_COUNT_FREEPAGES];
    return pages < 0 ? 0 : int(pages);
}

/* Every mapping asks for it. There are one or two segments, so a search by halves would cost. */
vm_page *uvm_phys_to_vm_page(uvm_paddr_t pa)
{
    /* Nearly all memory is in the first segment. */
    const uvm_physseg &seg = vm_physmem[0];
    if (std::size_t frame = atop(pa) - seg.start; frame < std::size_t(seg.end - seg.start))
        return &seg.pgs[frame];

    const uvm_pfn_t frame = atop(pa);

    for (int i = 0; i < vm_nphysseg; i++) {
        const uvm_physseg &seg = vm_physmem[i];
        if (frame - seg.start < seg.end - seg.start)
            return &seg.pgs[std::size_t(frame - seg.start)];
    }
    return nullptr;
}

bool uvm_pageismanaged(uvm_paddr_t pa)
{
    return uvm_physseg_find(atop(pa), nullptr) != UVM_PHYSSEG_TYPE_INVALID;
}

int uvm_page_lookup_freelist(vm_page *pg)
{
    uvm_physseg_t upm = uvm_physseg_find(atop(pg->phys_addr), nullptr);
    KASSERT(upm != UVM_PHYSSEG_TYPE_INVALID);
    return uvm_physseg_get_free_list(upm);
}

std::size_t uvm_pgfl_bucket_size(unsigned ncolors)
{
    std::size_t size = sizeof(pgfl_bucket) + ncolors * sizeof(pgfl_bucket::pgb_colors[0]);
    return round_up(size, coherency_unit);
}

static void init_colors()
{
    if (uvmexp.ncolors == 0)
        uvmexp.ncolors = 1;
    uvmexp.colormask = uvmexp.ncolors - 1;
    KASSERT((uvmexp.colormask & uvmexp.ncolors) == 0);
}

/* Memory of the boot allocator is zeroed: empty buckets, and pages that are not free yet. */
void uvm_page_init(vaddr_t *kvm_start, vaddr_t *kvm_end)
{
    KASSERT(ncpu <= 1);
    curcpu()->ci_data.cpu_uvm = &boot_cpu;
    uvmpdpol_init();
    for (padded_mutex &mutex : uvm_freelist_locks)
        mutex_init(&mutex.lock, MUTEX_DEFAULT, IPL_VM);

    if (vm_nphysseg == 0)
        panic("uvm_page_bootstrap: no memory pre-allocated");
    std::uint64_t frames = 0;
    for (int i = 0; i < vm_nphysseg; i++)
        frames += vm_physmem[i].end - vm_physmem[i].start;
    init_colors();
    uvm.bucketcount = 1;

    /* As many descriptors as fit when every page also pays for its own. */
    std::size_t count = (frames + 1) * PAGE_SIZE / (PAGE_SIZE + sizeof(vm_page));
    std::size_t bucket_size = uvm_pgfl_bucket_size(uvmexp.ncolors);
    std::size_t buckets_size = VM_NFREELIST * bucket_size;
    vaddr_t memory = uvm_pageboot_alloc(buckets_size + count * sizeof(vm_page));
    for (int fl = 0; fl < VM_NFREELIST; fl++)
        uvm.page_free[fl][0] = reinterpret_cast<pgfl_bucket *>(memory + fl * bucket_size);
    uvm_pgflcache_init();

    auto *pages = reinterpret_cast<vm_page *>(memory + buckets_size);
    uvm_physseg_seg_chomp_slab(uvm_physseg_get_first(), pages, count);
    for (int i = 0; i < vm_nphysseg; i++) {
        std::size_t size = std::size_t(vm_physmem[i].end - vm_physmem[i].start);
        uvm_physseg_init_seg(i, uvm_physseg_seg_alloc_from_slab(i, size));
    }

    uvm_pageboot_range(kvm_start, kvm_end);
    uvmexp.resv_pg = 1;
    uvmexp.resv_kernel = 5;
    uvm.page_init_done = true;
}

/* Where programs fault, and when, is hard to foretell. */
void uvm_cpu_attach(cpu_info *ci)
{
    static constexpr std::uint32_t RND_TYPE_VM = 8;
    static constexpr std::uint32_t RND_FLAG_COUNT_VALUE = 0x8000;
    uvm_cpu *ucpu = ci->ci_data.cpu_uvm;

    uvmpdpol_init_cpu(ucpu);
    rnd_attach_source(&ucpu->rs, ci->ci_data.cpu_name, RND_TYPE_VM,
                      RND_FLAG_TAKE_TIME | RND_FLAG_TAKE_VALUE | RND_FLAG_COUNT_VALUE);
}
