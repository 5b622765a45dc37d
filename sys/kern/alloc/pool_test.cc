/*
 * Checks pools from the inside: the layout chosen for a size and flags, the counts and page lists
 * under random use, hard limits, sleeping requests, drain hooks and the round of pool_drain. Two
 * page allocators share the budget `pages_left`, so a test can make a pool run out at a chosen
 * point and afterwards count the pages that came back. A test that uses them sets the budget
 * before its first get. check_pool compares the pool's counters with its lists and runs after each
 * random step.
 */
#include "kern/alloc/pool_impl.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/thread/kthread.h"
#include <span>

/* Pages of which there are only so many. */
static unsigned pages_left;

// Fails on an empty budget whatever the flags say. The budget counts pages, not bytes, so a large
// page costs one as well.
static void *scarce_alloc(pool *pp, unsigned flags)
{
    if (pages_left == 0)
        return nullptr;
    void *page = pool_allocator_kmem.pa_alloc(pp, flags);
    // Charged for a page that was really obtained, so that scarce_free balances it.
    pages_left -= page != nullptr;
    return page;
}

static void scarce_free(pool *pp, void *page)
{
    pages_left++;
    pool_allocator_kmem.pa_free(pp, page);
}

static pool_allocator scarce_pages = {scarce_alloc, scarce_free};
static pool_allocator large_scarce_pages = {scarce_alloc, scarce_free, 4 * PAGE_SIZE};

// Counts by walking, so that the result does not depend on the counters it is compared with.
static unsigned length(const pool_page_list &pages)
{
    unsigned count = 0;
    for ([[maybe_unused]] pool_item_header &ph : pages)
        count++;
    return count;
}

/* What holds between any two operations. */
static void check_pool(pool &p)
{
    KCHECK_EQ(pool_chk(&p, nullptr), 0);
    KCHECK_EQ(p.pr_nitems + p.pr_nout, p.pr_npages * p.pr_itemsperpage);
    // Holds when a get that failed is not counted in `pr_nget`.
    KCHECK_EQ(p.pr_nget - p.pr_nput, p.pr_nout);
    KCHECK_EQ(length(p.pr_emptypages), p.pr_nidle);
    KCHECK_EQ(length(p.pr_emptypages) + length(p.pr_partpages) + length(p.pr_fullpages),
              p.pr_npages);
    // There is a current page exactly when some item is free.
    KCHECK_EQ(p.pr_curpage != nullptr, p.pr_nitems > 0);
    unsigned missing = 0;
    for (pool_item_header &ph : p.pr_partpages) {
        // With 4 items to a page, 1 to 3 may be missing here; with 0 or 4 the page belongs on
        // another list.
        KCHECK(ph.ph_nmissing > 0 && ph.ph_nmissing < p.pr_itemsperpage);
        missing += ph.ph_nmissing;
    }
    KCHECK_EQ(missing + length(p.pr_fullpages) * p.pr_itemsperpage, p.pr_nout);
}

KTEST(page_layout_follows_from_size_and_flags)
{
    // The stride includes the redzone and the alignment: 30 bytes aligned to 32 leave room for a
    // redzone in 32, while 32 bytes do not and take 64. 4096 items of 2 bytes fill all 8192 bytes
    // of a page, so their header has to live elsewhere.
    static constexpr struct {
        unsigned size, align, flags;
        unsigned stride, itemsperpage, headerbits; /* 0: the header is in the page */
        bool redzone, bitmap;
    } cases[] = {
        {4, 0, 0, 16, 509, 0, true, false},
        {30, 32, 0, 32, 254, 0, true, true},
        {32, 32, 0, 64, 127, 0, true, true},
        {2040, 8, 0, 2048, 4, 32, true, true},
        {PAGE_SIZE, 0, 0, PAGE_SIZE, 1, 32, false, true},
        {2, 2, PR_NOTOUCH, 2, 4096, 4096, false, true},
        {100, 0, PR_NOTOUCH, 104, 78, 128, false, true},
        {200, 0, PR_NOTOUCH | PR_PHINPAGE, 200, 40, 0, false, true},
    };
    for (auto &c : cases) {
        pool p;
        pool_init(&p, c.size, {.name = "layout", .align = c.align, .flags = c.flags});
        KCHECK_EQ(p.pr_size, c.stride);
        KCHECK_EQ(p.pr_itemsperpage, c.itemsperpage);
        KCHECK_EQ(p.pr_redzone, c.redzone);
        KCHECK_EQ((p.pr_roflags & PR_USEBMAP) != 0, c.bitmap);
        KCHECK_EQ(p.pr_phpool != nullptr, c.headerbits != 0);
        // The header's bitmap is what follows its fixed part; a tail of 4 bytes gives 32 bits.
        if (p.pr_phpool)
            KCHECK_EQ((p.pr_phpool->pr_reqsize - offsetof(pool_item_header, ph_bitmap)) * 8,
                      c.headerbits);
        pool_destroy(&p);
    }
}

/* Every item holds its own number, in every word; whoever overlaps it changes it. */
static void write_number(std::uint32_t *item, std::size_t size, std::uint32_t number)
{
    // Works in words of four bytes, so bytes after the last whole word would go unchecked; the
    // sizes used below are multiples of four.
    for (std::size_t i = 0; i < size / 4; i++)
        item[i] = number;
}

static bool holds_number(const std::uint32_t *item, std::size_t size, std::uint32_t number)
{
    for (std::size_t i = 0; i < size / 4; i++)
        if (item[i] != number)
            return false;
    return true;
}

static void get_and_put_at_random(pool *p, unsigned pages)
{
    // Has to exceed what the largest case can hold, or the pool would not run dry and the later
    // check for zero pages left would fail.
    static constexpr unsigned MOST = 700;
    static std::uint32_t *items[MOST];
    unsigned out = 0;

    pages_left = pages;
    // Steps 0 to 1499 get in about six of eight draws, a surplus of some 750 items; steps 1500 to
    // 2999 put as often, and then both phases repeat.
    for (unsigned step = 0; step < 6000; step++) {
        /* Long phases of mostly getting and mostly putting reach both ends. */
        bool get = ktest_random() % 8 < (step / 1500 % 2 ? 2u : 6u);
        if (get && out < MOST) {
            void *item = pool_get(p, PR_NOWAIT);
            // A get may fail exactly when all items of all permitted pages are out.
            KCHECK_EQ(item == nullptr, out == pages * p->pr_itemsperpage);
            if (item) {
                items[out] = static_cast<std::uint32_t *>(item);
                // The number is the item's own address, cut to 32 bits.
                write_number(items[out], p->pr_reqsize, reinterpret_cast<std::uintptr_t>(item));
                out++;
            }
        } else if (!get && out > 0) {
            std::uint32_t *&item = items[ktest_random() % out];
            KCHECK(holds_number(item, p->pr_reqsize, reinterpret_cast<std::uintptr_t>(item)));
            pool_put(p, item);
            // The last pointer fills the hole, so the first `out` slots stay in use without gaps;
            // `item` is a reference into the array.
            item = items[--out];
        }
        KCHECK_EQ(p->pr_nout, out);
        check_pool(*p);
    }
    while (out > 0)
        pool_put(p, items[--out]);
    check_pool(*p);
}

KTEST(random_gets_and_puts_until_pages_run_out)
{
    static constexpr struct {
        unsigned size, align, flags;
        pool_allocator *allocator;
        unsigned pages;
    } cases[] = {
        {20, 0, 0, &scarce_pages, 2},            /* a list in the page */
        {512, 128, 0, &scarce_pages, 5},         /* a bitmap in the page */
        {1024, 0, PR_NOTOUCH, &scarce_pages, 5}, /* a bitmap outside */
        {PAGE_SIZE, PAGE_SIZE, 0, &scarce_pages, 5},
        {9000, 8, PR_NOALIGN, &large_scarce_pages, 5},
    };
    for (auto &c : cases) {
        pool p;
        pool_init(&p, c.size,
                  {.name = "random",
                   .align = c.align,
                   .flags = c.flags,
                   .allocator = c.allocator,
                   .ipl = IPL_VM});
        get_and_put_at_random(&p, c.pages);

        /* All pages stay until they are asked for. */
        KCHECK_EQ(pages_left, 0);
        // No page has been idle for that long, so nothing may be given back.
        pool_inactive_time = 1000000;
        KCHECK(!pool_reclaim(&p));
        pool_inactive_time = 0;
        // A minimum of one page, which the pool already has; of 5 pages the next reclaim returns
        // 4.
        pool_prime(&p, 1);
        KCHECK(pool_reclaim(&p));
        KCHECK_EQ(pages_left, c.pages - 1);
        // The setting is shared by all pools and has to be restored.
        pool_inactive_time = 10;
        pool_destroy(&p);
        KCHECK_EQ(pages_left, c.pages);
    }
}

KTEST(hard_limit_refuses_and_sends_pages_back)
{
    pool p;
    pages_left = 10;
    pool_init(&p, PAGE_SIZE, {.name = "limited", .allocator = &scarce_pages});
    void *items[4];
    for (void *&item : items)
        item = pool_get(&p, PR_WAITOK | PR_ZERO);
    pool_sethardlimit(&p, 4, nullptr, 0);
    KCHECK_EQ(pool_get(&p, PR_NOWAIT), nullptr);
    // PR_LIMITFAIL makes even a request that could sleep fail at the limit.
    KCHECK_EQ(pool_get(&p, PR_WAITOK | PR_LIMITFAIL), nullptr);
    KCHECK_EQ(p.pr_nfail, 2);

    pool_sethardlimit(&p, 1, nullptr, 0); /* below what is out */
    KCHECK_EQ(pool_get(&p, PR_NOWAIT), nullptr);
    for (void *item : items)
        pool_put(&p, item);
    // Each item has a page of its own and the limit allows one page. Of the 10 in the budget 4
    // were taken, and 3 of them return with the puts: 6 + 3 = 9.
    KCHECK_EQ(pages_left, 9);
    pool_destroy(&p);
}

static void get_one(void *p)
{
    auto *pp = static_cast<pool *>(p);
    pool_put(pp, pool_get(pp, PR_WAITOK));
    kthread_exit(0);
}

KTEST(waiting_request_gets_the_item_that_comes_back)
{
    pool p;
    lwp *waiter;
    pool_init(&p, 64, {.name = "awaited"});
    pool_sethardlimit(&p, 1, nullptr, 0);
    void *item = pool_get(&p, PR_WAITOK);
    KREQUIRE(kthread_create(
                 {.function = get_one, .argument = &p, .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN},
                 &waiter, "waiter") == 0);
    // The flag shows that the thread is asleep for an item; a put before that would not test the
    // wakeup.
    while (!(p.pr_flags & PR_WANTED))
        yield();
    pool_put(&p, item);
    // The thread uses `p`, which lives on this stack, so it has to end first.
    kthread_join(waiter);
    KCHECK_EQ(p.pr_nget, 2);
    pool_destroy(&p);
}

/* Frees what is kept in reserve, into the pool that is short. */
struct reserve {
    pool *pp;
    void *item;
};

// Called from within pool_get, and puts into the same pool. Clearing `item` lets a second call
// find nothing to give.
static void give_reserve(void *argument, unsigned)
{
    auto *r = static_cast<reserve *>(argument);
    if (r->item)
        pool_put(r->pp, r->item);
    r->item = nullptr;
}

KTEST(drain_hook_may_use_the_pool)
{
    pool p;
    pages_left = 1;
    pool_init(&p, PAGE_SIZE, {.name = "drained", .allocator = &scarce_pages, .ipl = IPL_VM});
    reserve r = {&p, pool_get(&p, PR_NOWAIT)};
    pool_set_drain_hook(&p, give_reserve, &r);

    void *item = pool_get(&p, PR_NOWAIT); /* no page */
    KCHECK(item);
    // Refills the reserve, so that the next failure, now from the limit, can be cured the same
    // way.
    r.item = item;
    pool_sethardlimit(&p, 1, nullptr, 0);
    item = pool_get(&p, PR_NOWAIT); /* over the limit */
    KCHECK(item);
    // The reserve was spent on the get before, so the hook cannot help.
    KCHECK_EQ(pool_get(&p, PR_NOWAIT), nullptr);
    pool_put(&p, item);
    pool_destroy(&p);
}

KTEST(draining_goes_round_the_pools)
{
    pool *last = nullptr;
    unsigned wraps = 0, pools = 0;
    // Assumes a list sorted by name, where a name that sorts before the last one means a wrap. The
    // first round may begin anywhere; the second wrap proves a full one.
    while (wraps < 2) {
        pool *pp;
        pool_drain(&pp);
        KREQUIRE(pp);
        if (last && strcmp(last->pr_wchan, pp->pr_wchan) > 0)
            wraps++;
        last = pp;
        KREQUIRE(pools++ < 1000);
    }
}
