/*
 * Hands out ranges of numbers and takes them back by editing a sorted list of taken regions. Both
 * kinds of allocation give extent_allocate a search; it gets a descriptor first, searches under
 * the lock and lets insert_region link or merge the result. Freeing looks for the one region that
 * holds the range and cuts it, which needs a descriptor only for a cut in the middle. Descriptors
 * come from the creator's storage or from a pool that all extents share, so extent_init has to run
 * before the pool is used. Waiters for space and for descriptors sleep on the same condition
 * variable and must look again after waking.
 */
#include "kern/alloc/extent.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include <new>

static constexpr int ER_ALLOC = 0x1; /* from the pool, also in a fixed extent */

using region_list = list<extent_region, &extent_region::er_link>;

static constinit pool_of<extent_region> expool = {};

void extent_init()
{
    pool_init(&expool, {.name = "extent", .ipl = IPL_VM});
}

/* An early extent has no lock: nobody runs beside who uses it. */
static void extent_lock(extent *ex) ACQUIRES(ex->ex_lock) UNCHECKED_LOCKS
{
    if (!(ex->ex_flags & EXF_EARLY))
        mutex_enter(&ex->ex_lock);
}

static void extent_unlock(extent *ex) RELEASES(ex->ex_lock) UNCHECKED_LOCKS
{
    if (!(ex->ex_flags & EXF_EARLY))
        mutex_exit(&ex->ex_lock);
}

/* Wait for a change of the extent; an error when a signal ended that. */
static int wait_for_change(extent *ex, int flags) LETS_GO(ex->ex_lock)
{
    KASSERT(!(ex->ex_flags & EXF_EARLY));
    if (flags & EX_CATCH)
        return cv_wait_sig(&ex->ex_cv, &ex->ex_lock);
    cv_wait(&ex->ex_cv, &ex->ex_lock);
    return 0;
}

static extent_fixed *fixed_part(extent *ex)
{
    // Works because fex_extent is the first member, and only for an extent with EXF_FIXED; any
    // other has no free list behind it.
    return reinterpret_cast<extent_fixed *>(ex);
}

static extent *create_fixed(void *storage, std::size_t storagesize) HAS_IT_ALONE
{
    if (storagesize < sizeof(extent_fixed))
        panic("extent_create: fixed extent, bad storagesize 0x%lx", (unsigned long)storagesize);
    // The zeroes also clear er_flags in each descriptor, so none of them is taken for one from the
    // pool later.
    memset(storage, 0, storagesize);
    auto *fex = new (storage) extent_fixed{};
    fex->fex_storage = storage;
    fex->fex_storagesize = storagesize;

    // With 140 bytes, 84 remain behind the 56 of the header: three descriptors of 24 bytes, and
    // the last 12 bytes stay unused.
    char *at = reinterpret_cast<char *>(fex + 1);
    std::size_t left = storagesize - sizeof(extent_fixed);
    for (; left >= EXTENT_DESCRIPTOR_SIZE; left -= EXTENT_DESCRIPTOR_SIZE) {
        fex->fex_freelist.push_front(reinterpret_cast<extent_region *>(at));
        at += EXTENT_DESCRIPTOR_SIZE;
    }
    fex->fex_extent.ex_flags = EXF_FIXED;
    return &fex->fex_extent;
}

// `end` belongs to the extent. Wrong arguments panic; null is returned only when there is no
// memory for an extent without storage.
extent *extent_create(const char *name, unsigned long start, unsigned long end, void *storage,
                      std::size_t storagesize, int flags)
{
    extent *ex;

    if (!name)
        panic("extent_create: name == NULL");
    if (end < start) {
        printf("extent_create: extent `%s', start 0x%lx, end 0x%lx\n", name, start, end);
        panic("extent_create: end < start");
    }
    if (storage) {
        ex = create_fixed(storage, storagesize);
    } else {
        if (storagesize != 0)
            panic("extent_create: storage provided for non-fixed");
        ex = kmem_new<extent>(flags & EX_WAITOK ? KM_SLEEP : KM_NOSLEEP);
        if (!ex)
            return nullptr;
    }
    // Only the pointer is kept, so the name must live as long as the extent.
    ex->ex_name = name;
    ex->ex_start = start;
    ex->ex_end = end;
    if (flags & EX_NOCOALESCE)
        ex->ex_flags |= EXF_NOCOALESCE;
    // The flag stays for the whole life of the extent: lock and condition variable are never set
    // up, and each later use of them tests it first.
    if (flags & EX_EARLY) {
        ex->ex_flags |= EXF_EARLY;
    } else {
        mutex_init(&ex->ex_lock, MUTEX_DEFAULT, IPL_VM);
        cv_init(&ex->ex_cv, "extent");
    }
    return ex;
}

/* Null: go to the pool, if that is allowed. */
static extent_region *take_fixed_descriptor(extent *ex, int flags) LETS_GO(ex->ex_lock)
{
    for (;;) {
        extent_region *region = fixed_part(ex)->fex_freelist.pop_front();
        // With EX_MALLOCOK an empty list sends the caller to the pool, even if it could sleep.
        // Without that flag, only EX_WAITOK waits here.
        if (region || (flags & EX_MALLOCOK) || !(flags & EX_WAITOK))
            return region;
        // Set again in each round, because free_descriptor clears it when it wakes everybody, and
        // another thread may take the descriptor first.
        ex->ex_flwanted = true;
        if (wait_for_change(ex, flags) != 0)
            return nullptr;
    }
}

// Must be called without the extent's lock, which is taken here for the free list. The pool is
// asked with the lock released, as that may sleep.
static extent_region *alloc_descriptor(extent *ex, int flags)
{
    if (ex->ex_flags & EXF_FIXED) {
        extent_lock(ex);
        extent_region *region = take_fixed_descriptor(ex, flags);
        extent_unlock(ex);
        if (region || !(flags & EX_MALLOCOK))
            return region;
    }
    extent_region *region = pool_get(&expool, flags & EX_WAITOK ? PR_WAITOK : PR_NOWAIT);
    if (region)
        region->er_flags = ER_ALLOC;
    return region;
}

/* Null is a descriptor that found its use. */
static void free_descriptor(extent *ex, extent_region *region) REQUIRES(ex->ex_lock)
{
    if (!region)
        return;
    // A descriptor from the pool goes to the free list instead when somebody waits for one. It
    // keeps ER_ALLOC there, so that it finds its way back to the pool in the end. An extent that
    // is not fixed never gets past the return below: its descriptors are all from the pool and
    // ex_flwanted stays false.
    bool from_pool = region->er_flags & ER_ALLOC;
    if (from_pool && !ex->ex_flwanted) {
        pool_put(&expool, region);
        return;
    }
    fixed_part(ex)->fex_freelist.push_front(region);
    if (ex->ex_flwanted) {
        ex->ex_flwanted = false;
        cv_broadcast(&ex->ex_cv);
    }
}

void extent_destroy(extent *ex) HAS_IT_ALONE
{
    if (!ex)
        panic("extent_destroy: NULL extent");
    // The regions go first: in a fixed extent this may put descriptors on the free list, which is
    // then searched for those that belong to the pool. The creator's storage is not freed.
    while (extent_region *region = ex->ex_regions.pop_front())
        free_descriptor(ex, region);
    if (ex->ex_flags & EXF_FIXED)
        while (extent_region *region = fixed_part(ex)->fex_freelist.pop_front())
            if (region->er_flags & ER_ALLOC)
                pool_put(&expool, region);
    if (!(ex->ex_flags & EXF_EARLY)) {
        cv_destroy(&ex->ex_cv);
        mutex_destroy(&ex->ex_lock);
    }
    if (!(ex->ex_flags & EXF_FIXED))
        kmem_delete(ex);
}

static extent_region *first_after(const extent *ex, const extent_region *region)
    REQUIRES(ex->ex_lock)
{
    // Null stands for the place before the first region, so a walk can start with it.
    return region ? region_list::next(region) : ex->ex_regions.first();
}

/* Add [start, end] behind a region, or at the head; merges where it can. */
static void insert_region(extent *ex, extent_region *after, unsigned long start, unsigned long end,
                          extent_region *fresh) REQUIRES(ex->ex_lock)
{
    extent_region *next = first_after(ex, after);

    if (!(ex->ex_flags & EXF_NOCOALESCE)) {
        // With [0, 9] and [20, 29] taken, adding [10, 19] joins both sides: the first region
        // becomes [0, 29], and the descriptors of the second and of the new range are given back.
        // Adding [10, 14] only stretches the first to [0, 14].
        bool joins_next = next && next->er_start == end + 1;
        if (after && after->er_end + 1 == start) {
            after->er_end = joins_next ? next->er_end : end;
            if (joins_next) {
                region_list::remove(next);
                free_descriptor(ex, next);
            }
            free_descriptor(ex, fresh);
            return;
        }
        if (joins_next) {
            next->er_start = start;
            free_descriptor(ex, fresh);
            return;
        }
    }
    fresh->er_start = start;
    fresh->er_end = end;
    if (after)
        region_list::insert_after(after, fresh);
    else
        ex->ex_regions.push_front(fresh);
}

/*
 * The requests: a search, which finds the region that the new one goes behind, is repeated
 * until it succeeds or the caller does not want to wait.
 */
struct place {
    // Null for the head of the list. It is good only while the lock is held, since the region may
    // be freed during a sleep.
    extent_region *after;
    unsigned long start;
};

template <class Search>
static int extent_allocate(extent *ex, unsigned long size, int flags, const char *function,
                           unsigned long *result, Search search)
{
    // Fetched before the lock is taken, as this may sleep and takes the lock itself. It is needed
    // even if the range will merge, so a fixed extent without free descriptors can answer ENOMEM
    // for a range that would need none.
    extent_region *fresh = alloc_descriptor(ex, flags);
    if (!fresh) {
        printf("%s: can't allocate region descriptor\n", function);
        return ENOMEM;
    }
    place where = {};
    int error = 0;
    extent_lock(ex);
    // After a sleep the whole search runs again, because the list may have changed in any way.
    while (!search(&where)) {
        error = flags & EX_WAITSPACE ? wait_for_change(ex, flags) : EAGAIN;
        if (error != 0)
            break;
    }
    if (error == 0)
        insert_region(ex, where.after, where.start, where.start + size - 1, fresh);
    else
        free_descriptor(ex, fresh);
    extent_unlock(ex);
    if (error == 0 && result)
        *result = where.start;
    return error;
}

int extent_alloc_region(extent *ex, unsigned long start, unsigned long size, int flags)
{
    unsigned long end = start + size - 1;

    if (!ex)
        panic("extent_alloc_region: NULL extent");
    // In 32 bits, start 0xfffff000 with size 0x1000 ends at 0xffffffff and is accepted; size
    // 0x2000 wraps round to 0xfff. Size 0 has its own test because with start 0 the end wraps to
    // the highest address and is not below the start.
    if (size == 0 || end < start) {
        const char *what = size == 0 ? "bad size" : "overflow";
        printf("extent_alloc_region: extent `%s', start 0x%lx, size 0x%lx\n", ex->ex_name, start,
               size);
        panic("extent_alloc_region: %s", what);
    }
    if (start < ex->ex_start || end > ex->ex_end) {
        printf("extent_alloc_region: extent `%s' (0x%lx - 0x%lx)\n", ex->ex_name, ex->ex_start,
               ex->ex_end);
        printf("extent_alloc_region: start 0x%lx, end 0x%lx\n", start, end);
        panic("extent_alloc_region: region lies outside extent");
    }

    return extent_allocate(ex, size, flags, __func__, nullptr,
                           [=](place *where) REQUIRES(ex->ex_lock) {
                               *where = {nullptr, start};
                               // The list is sorted, so the first region above `end` settles it:
                               // all before it lie below `start`, and the last of those is the one
                               // to insert behind.
                               for (extent_region &region : ex->ex_regions) {
                                   if (region.er_start > end)
                                       return true;
                                   if (region.er_end >= start)
                                       return false;
                                   where->after = &region;
                               }
                               return true;
                           });
}

/* Sums of addresses may be larger than any address. */
using wide = std::uint64_t;

struct subregion {
    wide start;
    wide end;
    wide size;
    wide alignment;
    wide skew;
    wide boundary; /* 0: none */
    wide origin;   /* that the boundaries count from */
};

static wide extent_align_up(wide x, wide alignment, wide skew)
{
    // The distance of x above the last good value. For x 0x1234, alignment 0x100 and skew 0x10 it
    // is 0x24, which gives 0x1310. Adding the alignment before taking off the skew keeps the
    // difference from going below 0 when x is small.
    wide above = (x + alignment - skew % alignment) % alignment;
    return above == 0 ? x : x + alignment - above;
}

/* The first good start from `from` on, with the range ending by `limit`. */
static bool extent_fit(const subregion &want, wide from, wide limit, wide *start)
{
    wide at = extent_align_up(from, want.alignment, want.skew);
    if (want.boundary != 0) {
        // The next boundary above `at`. From 0xc00 with size 0x800 and boundary 0x1000 the line is
        // 0x1000; the range would reach 0x1400, so it moves up to 0x1000. Ending exactly at the
        // line is no crossing.
        wide line = at + want.boundary - (at - want.origin) % want.boundary;
        if (at + want.size > line)
            at = extent_align_up(line, want.alignment, want.skew);
        line = at + want.boundary - (at - want.origin) % want.boundary;
        if (at + want.size > line)
            return false; /* and so would every other that is aligned */
    }
    *start = at;
    return at + want.size - 1 <= limit;
}

/* Looks at each gap; the tightest is the one with the least left behind the range. */
static bool find_subregion(extent *ex, const subregion &want, bool first_fit, place *best)
    REQUIRES(ex->ex_lock)
{
    // All ones means that no gap has fitted yet.
    wide best_rest = ~wide{0};
    wide from = want.start;

    for (extent_region *before = nullptr;;) {
        extent_region *next = first_after(ex, before);
        // One past the gap. Behind the last region this is ex_end + 1, which needs the wide type
        // when ex_end is the highest address.
        wide free_end = next ? wide{next->er_start} : wide{ex->ex_end} + 1;
        wide limit = free_end - 1 < want.end ? free_end - 1 : want.end;
        wide start;
        // A region at 0 makes free_end 0 and the limit meaningless; the first test keeps such an
        // empty gap out.
        if (free_end > from && extent_fit(want, from, limit, &start)) {
            // Measured to the end of the gap, even if the request must end earlier. For size
            // 0x100, a gap from 0 to 0x2ff leaves 0x200 and one from 0x400 to 0x4ff leaves 0, so
            // the second wins. On a tie the lower gap stays.
            wide rest = free_end - start - want.size;
            if (rest < best_rest) {
                best_rest = rest;
                *best = {before, static_cast<unsigned long>(start)};
            }
            if (first_fit || rest == 0)
                return true;
        }
        if (!next || next->er_start > want.end)
            return best_rest != ~wide{0};
        before = next;
        // A region that ends below the wanted start must not pull the search back.
        if (from <= next->er_end)
            from = wide{next->er_end} + 1;
    }
}

static void check_subregion(const extent *ex, const extent_request &want)
{
    static constexpr char function[] = "extent_alloc_subregion";

    if (!ex)
        panic("%s: NULL extent", function);
    if (want.substart < ex->ex_start || want.subend > ex->ex_end || want.substart > want.subend) {
        printf("%s: extent `%s', ex_start 0x%lx, ex_end 0x%lx\n", function, ex->ex_name,
               ex->ex_start, ex->ex_end);
        printf("%s: substart 0x%lx, subend 0x%lx\n", function, want.substart, want.subend);
        panic("%s: bad subregion", function);
    }
    // Comparing size - 1 with the distance avoids a sum that could wrap; size 0 is caught first
    // because it would wrap here.
    if (want.size == 0 || want.size - 1 > want.subend - want.substart) {
        printf("%s: extent `%s', size 0x%lx\n", function, ex->ex_name, want.size);
        printf("%s: substart 0x%lx, subend 0x%lx\n", function, want.substart, want.subend);
        panic("%s: bad size", function);
    }
    if (want.alignment == 0)
        panic("%s: bad alignment", function);
    if (want.boundary != 0 && want.boundary < want.size) {
        printf("%s: extent `%s', size 0x%lx, boundary 0x%lx\n", function, ex->ex_name, want.size,
               want.boundary);
        panic("%s: bad boundary", function);
    }
}

int extent_alloc_subregion(extent *ex, const extent_request &request, int flags,
                           unsigned long *result)
{
    check_subregion(ex, request);
    if (!result)
        panic("extent_alloc_subregion: NULL result pointer");

    // In an extent that starts at 0x80, a boundary of 0x100 puts lines at 0x180 and 0x280, but
    // with EX_BOUNDZERO at 0x100 and 0x200.
    const subregion want = {
        .start = request.substart,
        .end = request.subend,
        .size = request.size,
        .alignment = request.alignment,
        .skew = request.skew,
        .boundary = request.boundary,
        .origin = flags & EX_BOUNDZERO ? 0 : ex->ex_start,
    };
    return extent_allocate(ex, request.size, flags, "extent_alloc_subregion", result,
                           [&](place *where) REQUIRES(ex->ex_lock) {
                               return find_subregion(ex, want, flags & EX_FAST, where);
                           });
}

static extent_region *find_holder(extent *ex, unsigned long start, unsigned long end)
    REQUIRES(ex->ex_lock)
{
    // One region must hold the whole range. Without merging, a range across two touching regions
    // finds none.
    for (extent_region &region : ex->ex_regions) {
        if (region.er_start > end)
            break;
        if (region.er_start <= start && region.er_end >= end)
            return &region;
    }
    return nullptr;
}

/* Cut [start, end] out of a region that holds it; `rest` is for what a split leaves behind it. */
static void extent_cut(extent *ex, extent_region *region, unsigned long start, unsigned long end,
                       extent_region *rest) REQUIRES(ex->ex_lock)
{
    if (region->er_start == start && region->er_end == end) {
        region_list::remove(region);
        free_descriptor(ex, region);
    } else if (region->er_start == start) {
        region->er_start = end + 1;
    } else if (region->er_end == end) {
        region->er_end = start - 1;
    } else {
        // The upper part is copied before the region is shortened. Cutting [20, 29] out of [0, 99]
        // leaves [0, 19] here and puts [30, 99] into `rest`, which must not be null in this case.
        rest->er_start = end + 1;
        rest->er_end = region->er_end;
        region->er_end = start - 1;
        region_list::insert_after(region, rest);
    }
}

int extent_free(extent *ex, unsigned long start, unsigned long size, int flags)
{
    unsigned long end = start + size - 1;

    if (!ex)
        panic("extent_free: NULL extent");
    if (start < ex->ex_start || end > ex->ex_end || end < start) {
        extent_print(ex);
        printf("extent_free: extent `%s', start 0x%lx, size 0x%lx\n", ex->ex_name, start, size);
        if (end < start)
            panic("extent_free: overflow");
        panic("extent_free: extent `%s', region not within extent", ex->ex_name);
    }
    /* Only a split takes a descriptor, so a full extent can always be emptied. */
    extent_region *spare = nullptr;
    extent_lock(ex);
    // At most two rounds: a cut in the middle without a spare drops the lock to get one, then
    // looks for the region again, as others may have changed it. If no descriptor is to be had,
    // nothing has been freed.
    for (;;) {
        extent_region *region = find_holder(ex, start, end);
        bool at_start = region && region->er_start == start;
        bool at_end = region && region->er_end == end;
        if (!region || ((ex->ex_flags & EXF_NOCOALESCE) && !(at_start && at_end)))
            break;
        if (spare || at_start || at_end) {
            bool splits = !at_start && !at_end;
            extent_cut(ex, region, start, end, spare);
            // By the second round the cut may no longer be a split; the spare is then given back.
            free_descriptor(ex, splits ? nullptr : spare);
            if (!(ex->ex_flags & EXF_EARLY))
                cv_broadcast(&ex->ex_cv);
            extent_unlock(ex);
            return 0;
        }
        extent_unlock(ex);
        spare = alloc_descriptor(ex, flags);
        if (!spare)
            return ENOMEM;
        extent_lock(ex);
    }
    // Released first, because extent_print takes the lock itself.
    extent_unlock(ex);
    extent_print(ex);
    printf("extent_free: start 0x%lx, end 0x%lx\n", start, end);
    panic("extent_free: region not found");
}

void extent_print(extent *ex)
{
    if (!ex)
        panic("extent_print: NULL extent");
    extent_lock(ex);
    printf("extent `%s' (0x%lx - 0x%lx), flags = 0x%x\n", ex->ex_name, ex->ex_start, ex->ex_end,
           unsigned(ex->ex_flags));
    for (extent_region &region : ex->ex_regions)
        printf("     0x%lx - 0x%lx\n", region.er_start, region.er_end);
    extent_unlock(ex);
}
