/*
 * Physical pages for who cares where they are: below an address, contiguous, aligned, within
 * a boundary. They are picked from the free lists of all segments at once, with every free
 * list locked, so that no page changes meanwhile.
 *
 * Each segment remembers where the last search ended, and the next one goes on from there.
 */
#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "lib/libkern/rounding.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pgfl.h"
#include "uvm/page/pgflcache.h"

/* All in pages. */
struct request {
    std::uint64_t num; /* still to be found */
    uvm_pfn_t low;     /* from here */
    uvm_pfn_t high;    /* to before this */
    std::uint64_t align;
    std::uint64_t boundary; /* 0: none */
    pglist *rlist;
    std::uint64_t reachable; /* all there are between `low` and `high`, free or not */
};

static constinit kmutex uvm_pglistalloc_contig_lock =
    {}; /* one hunt for contiguous pages at a time */

static vm_page *page_at(const uvm_physseg &seg, uvm_pfn_t frame)
{
    return &seg.pgs[std::size_t(frame - seg.start)];
}

static void uvm_pglist_add(vm_page *pg, pglist *rlist)
{
    uvm_pgfl_take(uvm_page_get_pgfl(pg), pg, PG_CLEAN);
    rlist->push_back(pg);
}

static void set_start_hint(uvm_physseg &seg, uvm_pfn_t next)
{
    std::uint64_t hint = next - seg.avail_start;
    KASSERTMSG(hint <= seg.avail_end - seg.avail_start, "%#x %u (%#x) <= %#llx - %#llx (%#llx)",
               unsigned(next), unsigned(hint), unsigned(hint), seg.avail_end, seg.avail_start,
               seg.avail_end - seg.avail_start);
    seg.start_hint = std::size_t(hint);
}

/* Take free pages of [from, to) until there are enough; returns the frame to go on with. */
static uvm_pfn_t take_any(const uvm_physseg &seg, uvm_pfn_t from, uvm_pfn_t to, request &req)
{
    for (; from < to && req.num > 0; from++) {
        vm_page *pg = page_at(seg, from);
        if (pg->flags & PG_FREE) {
            uvm_pglist_add(pg, req.rlist);
            req.num--;
        }
    }
    return from;
}

static void search_any(uvm_physseg &seg, request &req)
{
    const uvm_pfn_t first = req.low > seg.avail_start ? req.low : seg.avail_start;
    const uvm_pfn_t limit = req.high < seg.avail_end ? req.high : seg.avail_end;
    const uvm_pfn_t hint = seg.avail_start + seg.start_hint;

    uvm_pfn_t next = take_any(seg, first > hint ? first : hint, limit, req);
    if (req.num > 0 && first < hint)
        next = take_any(seg, first, limit < hint ? limit : hint, req);
    set_start_hint(seg, next);
}

/*
 * The first aligned run of free pages in [from, to) that crosses no boundary; 0, which is the
 * page of the exception vectors, if there is none. A run is looked at from its end: behind the
 * last page in use lies the next candidate, and the free pages seen there need no second look.
 */
static uvm_pfn_t find_run(const uvm_physseg &seg, uvm_pfn_t from, uvm_pfn_t to, const request &req)
{
    uvm_pfn_t candidate = round_up(from, req.align);
    std::uint64_t known_free = 0; /* pages at the start of the candidate */

    while (candidate + req.num <= to) {
        uvm_pfn_t last = candidate + req.num - 1;
        if (req.boundary && ((candidate ^ last) & -req.boundary)) {
            candidate = round_up(last & -req.boundary, req.align);
            known_free = 0;
            continue;
        }
        const vm_page *pages = page_at(seg, candidate);
        std::size_t i = std::size_t(req.num);
        while (i > known_free && (pages[i - 1].flags & PG_FREE))
            i--;
        if (i == known_free)
            return candidate;
        std::uint64_t step = round_up(std::uint64_t{i}, req.align);
        candidate += step;
        known_free = step < req.num ? req.num - step : 0;
    }
    return 0;
}

static void search_run(uvm_physseg &seg, request &req)
{
    const uvm_pfn_t first = req.low > seg.avail_start ? req.low : seg.avail_start;
    const uvm_pfn_t limit = req.high < seg.avail_end ? req.high : seg.avail_end;
    const uvm_pfn_t hint = seg.avail_start + seg.start_hint;

    uvm_pfn_t run = find_run(seg, first > hint ? first : hint, limit, req);
    if (!run && seg.start_hint != 0)
        run = find_run(seg, first, limit, req);
    if (!run)
        return;
    for (; req.num > 0; req.num--)
        uvm_pglist_add(page_at(seg, run++), req.rlist);
    set_start_hint(seg, run);
}

using segment_search = void(uvm_physseg &, request &);

/* Try the segments in the order of their free lists. */
static void search_segment(segment_search *in_segment, request &req)
{
    req.reachable = 0;
    for (int fl = 0; fl < VM_NFREELIST; fl++) {
        for (int i = 0; i < vm_nphysseg; i++) {
            uvm_physseg &seg = vm_physmem[i];
            if (seg.free_list != fl || req.low >= seg.avail_end || req.high <= seg.avail_start)
                continue;
            in_segment(seg, req);
            if (req.num == 0)
                return;
            req.reachable += (req.high < seg.avail_end ? req.high : seg.avail_end) -
                             (req.low > seg.avail_start ? req.low : seg.avail_start);
        }
    }
}

/*
 * 0; EAGAIN: not enough is free; ENOMEM: there never will be enough; EINVAL: there is no memory
 * in the range at all.
 */
static int allocate_pages(segment_search *in_segment, request &req, std::uint64_t total)
{
    uvm_pgfl_lock();
    bool enough = uvm_availmem(false) > uvmexp.resv_pg + uvmexp.resv_kernel;
    if (enough)
        search_segment(in_segment, req);
    uvm_pgfl_unlock();

    if (req.num == 0)
        return 0;
    if (!enough || req.reachable >= total)
        return EAGAIN;
    return req.reachable == 0 ? EINVAL : ENOMEM;
}

static int allocate_any(request &req, bool waitok)
{
    const std::uint64_t total = req.num;

    for (;;) {
        int error = allocate_pages(search_any, req, total);
        if (error != EINVAL)
            uvm_kick_pdaemon();
        if (error != EAGAIN || !waitok)
            return error;
        if (!pool_drain_all())
            uvm_wait("pglalloc");
    }
}

static bool is_hoarded(const uvm_physseg &seg, uvm_pfn_t frame, std::uint64_t count)
{
    for (const vm_page *pg = page_at(seg, frame); count > 0; pg++, count--)
        if (!(pg->flags & PG_PGLCA))
            return false;
    return true;
}

/* The start of a run of hoarded pages that the newest one, at `frame`, completes; else 0. */
static uvm_pfn_t completed_run(const uvm_physseg &seg, uvm_pfn_t frame, const request &req)
{
    uvm_pfn_t lowest = frame >= req.num ? frame - (req.num - 1) : 0;
    uvm_pfn_t highest = req.high < seg.avail_end ? req.high : seg.avail_end;

    if (lowest < req.low)
        lowest = req.low;
    if (lowest < seg.avail_start)
        lowest = seg.avail_start;
    if (req.boundary) {
        uvm_pfn_t block = frame & -req.boundary;
        if (lowest < block)
            lowest = block;
        if (highest > block + req.boundary)
            highest = block + req.boundary;
    }
    lowest = round_up(lowest, req.align);

    uvm_pfn_t start = frame & -req.align;
    if (start < lowest)
        return 0;
    while (start > lowest && is_hoarded(seg, start - req.align, req.align))
        start -= req.align;
    return start + req.num <= highest && is_hoarded(seg, start, req.num) ? start : 0;
}

/*
 * The last resort: hoard pages, whatever the allocator gives, while the page daemon frees
 * others, until the hoard has a run of them.
 */
static int hunt(request &req)
{
    pglist hoard;
    uvm_pfn_t run = 0;

    mutex_guard guard(uvm_pglistalloc_contig_lock);
    while (!run && uvm_reclaimable()) {
        vm_page *pg = uvm_pagealloc(nullptr, 0, nullptr, 0);
        if (!pg) {
            uvm_wait("pglac2");
            continue;
        }
        pg->flags |= PG_PGLCA;
        hoard.push_front(pg);

        uvm_pfn_t frame = atop(pg->phys_addr);
        if (frame < req.low || frame >= req.high)
            continue;
        uvm_physseg_t upm = uvm_physseg_find(frame, nullptr);
        KASSERT(uvm_physseg_valid_p(upm));
        run = completed_run(vm_physmem[upm], frame, req);
    }
    for (; run && req.num > 0; req.num--) {
        vm_page *pg = uvm_phys_to_vm_page(ptoa(run++));
        hoard.remove(pg);
        pg->flags &= ~PG_PGLCA;
        req.rlist->push_back(pg);
    }
    while (vm_page *pg = hoard.pop_front()) {
        pg->flags &= ~PG_PGLCA;
        uvm_pagefree(pg);
    }
    return run ? 0 : ENOMEM;
}

static int allocate_run(request &req, bool waitok)
{
    int error = allocate_pages(search_run, req, req.num);
    if (error == EAGAIN && waitok && pool_drain_all())
        error = allocate_pages(search_run, req, req.num);
    if (error != EAGAIN)
        return error;
    if (waitok)
        return hunt(req);
    uvm_kick_pdaemon();
    return error;
}

void uvm_pglistalloc_init()
{
    mutex_init(&uvm_pglistalloc_contig_lock, MUTEX_DEFAULT, IPL_NONE);
}

int uvm_pglistalloc(std::uint64_t size, uvm_paddr_t low, uvm_paddr_t high, std::uint64_t alignment,
                    std::uint64_t boundary, pglist *rlist, int nsegs, bool waitok)
{
    KASSERT(!cpu_intr_p());
    KASSERT(!cpu_softintr_p());
    KASSERT((alignment & (alignment - 1)) == 0);
    KASSERT((boundary & (boundary - 1)) == 0);

    if (alignment < PAGE_SIZE)
        alignment = PAGE_SIZE;
    rlist->init();
    if (boundary != 0 && boundary < size)
        return EINVAL;
    request req = {
        .num = atop(size + PAGE_MASK),
        .low = atop(round_up(std::uint64_t{low}, alignment)),
        .high = atop(high),
        .align = atop(alignment),
        .boundary = atop(boundary),
        .rlist = rlist,
    };
    if (req.num == 0 || req.low >= req.high)
        return EINVAL;

    uvm_pgflcache_pause();
    bool any = nsegs >= 0 && req.num <= unsigned(nsegs) && req.align == 1 && boundary == 0;
    int error = any ? allocate_any(req, waitok) : allocate_run(req, waitok);
    uvm_pgflcache_resume();
    if (error)
        uvm_pglistfree(rlist);
    return error == EAGAIN ? ENOMEM : error;
}

void uvm_pglistfree(pglist *list)
{
    KASSERT(!cpu_intr_p());
    KASSERT(!cpu_softintr_p());
    while (vm_page *pg = list->pop_front())
        uvm_pagefree(pg);
}
