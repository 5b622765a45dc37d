/* Setting up pools: what a page looks like, and the list of all pools. */
#include "kern/alloc/pool_impl.h"
#include "kern/base/printf.h"
#include "machine/atomic.h"
#include <bit>

constinit tailq<pool, &pool::pr_poollist> pool_head;
constinit kmutex pool_head_lock = {};
constinit kcondvar pool_busy = {{}, "poolbusy"};

static constinit kmutex pool_allocator_lock = {};
static constinit volatile unsigned last_poolid = 0;

/* Headers outside of their page, by the bits of their bitmap. */
struct header_pool {
    unsigned bits;
    const char *name;
    pool store;
};

// Ordered from small to large, since place_header() takes the first that has enough bits: 100
// items per page get phpool-128.
static constinit header_pool phpool[] = {
    {32, "phpool-32"},   {64, "phpool-64"},     {128, "phpool-128"},   {256, "phpool-256"},
    {512, "phpool-512"}, {1024, "phpool-1024"}, {2048, "phpool-2048"}, {4096, "phpool-4096"},
};

// Where the bitmap starts. What a header has behind this offset, times 8, is the number of items
// it can track.
static constexpr unsigned BITMAP_OFFSET = offsetof(pool_item_header, ph_bitmap);

/* Takes a lock, except when there is nobody to keep out and perhaps no lock yet. */
class setup_guard
{
public:
    // Looks at `cold` once and remembers the answer, so the destructor releases exactly what was
    // taken even if `cold` changes in between.
    explicit setup_guard(kmutex &mutex) : mutex_(cold ? nullptr : &mutex)
    {
        if (mutex_)
            mutex_enter(mutex_);
    }
    ~setup_guard()
    {
        if (mutex_)
            mutex_exit(mutex_);
    }
    setup_guard(const setup_guard &) = delete;
    setup_guard &operator=(const setup_guard &) = delete;

private:
    kmutex *mutex_;
};

static void use_allocator(pool_allocator *pa)
{
    setup_guard guard(pool_allocator_lock);
    // Only the first pool sets the allocator up; a later one must not initialize a lock that may
    // be in use.
    if (pa->pa_refcnt++ > 0)
        return;
    if (pa->pa_pagesz == 0)
        pa->pa_pagesz = PAGE_SIZE;
    mutex_init(&pa->pa_lock, MUTEX_DEFAULT, IPL_VM);
    // Mask and shift both rely on a power of two: 4096 gives a mask that clears the low 12 bits,
    // and a shift of 12.
    pa->pa_pagemask = -std::uintptr_t{pa->pa_pagesz};
    pa->pa_pageshift = std::countr_zero(pa->pa_pagesz);
}

/* Room for the two bytes behind each item, if they are there or cost little. */
static void choose_redzone(pool *pp)
{
    if (pp->pr_roflags & PR_NOTOUCH)
        return;
    // Rounding may have left the room already: 20 bytes rounded up to 24 leave 4.
    if (pp->pr_size - pp->pr_reqsize >= POOL_REDZONE_SIZE) {
        pp->pr_redzone = true;
        return;
    }
    // Otherwise the item grows: 24 bytes with an alignment of 8 become 32. With pages of 4096, an
    // item of 2048 would pass half a page and only one would fit, so it goes without.
    unsigned larger = pool_round_up(pp->pr_size + POOL_REDZONE_SIZE, pp->pr_align);
    if (larger > pp->pr_alloc->pa_pagesz / 2) {
        aprint_debug("pool redzone disabled for '%s'\n", pp->pr_wchan);
        return;
    }
    pp->pr_size = larger;
    pp->pr_redzone = true;
}

/* In the page for small items, and wherever the header does not cost an item. */
static void place_header(pool *pp)
{
    unsigned page = pp->pr_alloc->pa_pagesz;
    unsigned header = pool_round_up(sizeof(pool_item_header), pp->pr_align);
    bool small = pp->pr_size < page / 16 && pp->pr_size < 256;
    // With pages of 4096 and a header of, say, 100 bytes, items of 1504 fit twice either way, but
    // items of 2048 fit only once beside it, so their header goes outside.
    bool costs_nothing = page / pp->pr_size == (page - sizeof(pool_item_header)) / pp->pr_size;

    if (!(pp->pr_roflags & (PR_NOTOUCH | PR_NOALIGN)) && (small || costs_nothing))
        pp->pr_roflags |= PR_PHINPAGE;
    pp->pr_itemoffset = pp->pr_roflags & PR_PHINPAGE ? header : 0;
    pp->pr_itemsperpage = (page - pp->pr_itemoffset) / pp->pr_size;

    // Read from the flags, as the caller may have asked for PR_PHINPAGE himself; the header pools
    // do.
    bool inside = pp->pr_roflags & PR_PHINPAGE;
    // A bitmap is needed if items may not be written to or the header is outside, and is also used
    // if the header has bits enough. Otherwise the free items form a list.
    if ((pp->pr_roflags & PR_NOTOUCH) || !inside ||
        (header - BITMAP_OFFSET) * 8 >= pp->pr_itemsperpage)
        pp->pr_roflags |= PR_USEBMAP;
    if (inside)
        return;
    for (header_pool &headers : phpool) {
        if (pp->pr_itemsperpage <= headers.bits) {
            pp->pr_phpool = &headers.store;
            return;
        }
    }
    panic("%s: [%s] too large itemsperpage(%d) for PR_USEBMAP", "pool_init", pp->pr_wchan,
          pp->pr_itemsperpage);
}

/* Before the first one whose name is greater. */
static void pool_insert_by_name(pool *pp)
{
    setup_guard guard(pool_head_lock);
    for (pool &other : pool_head) {
        // A pool with an equal name goes behind those already there.
        if (strcmp(other.pr_wchan, pp->pr_wchan) > 0) {
            pool_head.insert_before(&other, pp);
            return;
        }
    }
    pool_head.push_back(pp);
}

void pool_init(pool *pp, std::size_t size, const pool_setup &setup) HAS_IT_ALONE
{
    // Zero passes too and later stands for 8.
    KASSERT((setup.align & (setup.align - 1)) == 0);
    pool_allocator *palloc = setup.allocator ? setup.allocator : &pool_allocator_kmem;
    // Comes before any use of pa_pagesz, which may still be 0 until then.
    use_allocator(palloc);
    unsigned flags = setup.flags;
    // Readers may still look at a freed item, so neither a list link nor a redzone may be written
    // to it.
    if (flags & PR_PSERIALIZE)
        flags |= PR_NOTOUCH;
    unsigned align = setup.align ? setup.align : 8;

    *pp = {};
    pp->pr_wchan = setup.name;
    pp->pr_alloc = palloc;
    pp->pr_roflags = flags;
    pp->pr_ipl = setup.ipl;
    pp->pr_align = align;
    pp->pr_reqsize = size;
    // A free item has to hold its list entry, unless nothing may be written to it.
    std::size_t smallest = flags & PR_NOTOUCH ? 1 : sizeof(pool_item);
    KASSERTMSG(size <= palloc->pa_pagesz,
               "%s: [%s] pool item size (%zu) larger than page size (%u)", "pool_init", setup.name,
               size, palloc->pa_pagesz);
    pp->pr_size = pool_round_up(size < smallest ? smallest : size, align);
    // May enlarge pr_size, from which place_header() then works out the items per page.
    choose_redzone(pp);
    place_header(pp);

    unsigned slack = palloc->pa_pagesz - pp->pr_itemoffset - pp->pr_itemsperpage * pp->pr_size;
    unsigned most = UINT16_MAX - pp->pr_itemoffset; /* see ph_off */
    // Successive pages shift their first item by one alignment step, up to this much of the spare
    // room: 100 spare bytes with an alignment of 8 allow shifts of 0 to 96.
    pp->pr_maxcolor = (slack < most ? slack : most) & -align;
    pp->pr_maxpages = ~0u;
    pp->pr_hardlimit = ~0u;
    pp->pr_poolid = atomic_inc_uint_nv(&last_poolid);
    mutex_init(&pp->pr_lock, MUTEX_DEFAULT, setup.ipl);
    cv_init(&pp->pr_cv, setup.name);

    // From here on others can find the pool, so its lock and condition variable have to be ready.
    pool_insert_by_name(pp);
    setup_guard guard(palloc->pa_lock);
    palloc->pa_list.push_front(pp);
}

/* Out of every list, once nobody looks at it any more. */
static void pool_forget(pool *pp)
{
    {
        mutex_guard guard(pool_head_lock);
        // cv_wait() gives up the lock while it sleeps, hence the loop. Once the count is 0 the
        // lock is kept until the pool is off the list, so nobody can take a new reference.
        while (pp->pr_refcnt > 0)
            cv_wait(&pool_busy, &pool_head_lock);
        pool_forget_drained(pp);
        pool_head.remove(pp);
    }
    pool_allocator *pa = pp->pr_alloc;
    {
        mutex_guard guard(pa->pa_lock);
        pa->pa_list.remove(pp);
    }
    mutex_guard guard(pool_allocator_lock);
    if (--pa->pa_refcnt == 0)
        mutex_destroy(&pa->pa_lock);
}

void pool_destroy(pool *pp)
{
    pool_page_list removed;

    // Done before pr_lock is taken, as pool_head_lock must come first and this may sleep.
    pool_forget(pp);
    mutex_enter(&pp->pr_lock);
    KASSERT(pp->pr_cache == NULL);
    KASSERTMSG(pp->pr_nout == 0, "%s: [%s] pool busy: still out: %u", __func__, pp->pr_wchan,
               pp->pr_nout);
    KASSERT(pp->pr_fullpages.empty());
    KASSERT(pp->pr_partpages.empty());
    while (pool_item_header *ph = pp->pr_emptypages.first())
        pool_remove_page(pp, ph, &removed);
    // The pages were only collected under the lock; they are given back without it, since that may
    // enter a header pool and the allocator.
    mutex_exit(&pp->pr_lock);

    pool_free_pages(pp, &removed);
    cv_destroy(&pp->pr_cv);
    mutex_destroy(&pp->pr_lock);
}

void pool_subsystem_init()
{
    mutex_init(&pool_head_lock, MUTEX_DEFAULT, IPL_NONE);
    mutex_init(&pool_allocator_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&pool_busy, "poolbusy");

    /* A header pool's own headers must not come from a header pool. */
    for (header_pool &headers : phpool)
        pool_init(&headers.store, BITMAP_OFFSET + headers.bits / 8,
                  {.name = headers.name,
                   .flags = PR_PHINPAGE,
                   .allocator = &pool_allocator_meta,
                   .ipl = IPL_VM});
    // Comes last, so that pools set up there find the header pools ready.
    pool_cache_subsystem_init();
}
