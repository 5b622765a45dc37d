/* How many pages a pool keeps, and giving back those that are idle. */
#include "kern/alloc/pool_impl.h"
#include "kern/base/debugger.h"
#include "kern/cpu/info.h"
#include "kern/time/clock/timecounter.h"

// Seconds an empty page must have lain unused before pool_reclaim gives it back; pool_drain_all
// passes 0 instead.
constinit unsigned pool_inactive_time = 10;

static constinit pool *drainpp = nullptr; /* the pool whose turn it is */

void pool_setlowat(pool *pp, int items)
{
    mutex_guard guard(pp->pr_lock);
    pp->pr_minitems = items;
    pool_catch_up(pp);
}

void pool_sethiwat(pool *pp, int items)
{
    mutex_guard guard(pp->pr_lock);
    pp->pr_maxitems = items;
}

static unsigned pages_for(const pool *pp, unsigned items)
{
    // Rounds up without adding to `items` first, which could overflow: 10 items at 4 to a page
    // give 2 + 1 = 3 pages.
    return items / pp->pr_itemsperpage + (items % pp->pr_itemsperpage != 0);
}

void pool_sethardlimit(pool *pp, int items, const char *warning, int ratecap)
{
    mutex_guard guard(pp->pr_lock);
    pp->pr_hardlimit = items;
    pp->pr_hardlimit_warning = warning;
    pp->pr_hardlimit_ratecap = {ratecap, 0};
    pp->pr_hardlimit_warning_last = {};
    pp->pr_maxpages = pages_for(pp, items);
    if (pp->pr_flags & PR_WANTED) {
        pp->pr_flags &= ~PR_WANTED; /* the limit may be higher now */
        cv_broadcast(&pp->pr_cv);
    }
}

void pool_prime(pool *pp, int items)
{
    mutex_guard guard(pp->pr_lock);
    pp->pr_minpages = pages_for(pp, items);
    // Leaves room for at least one page above the reserve: priming 10 items at 4 to a page sets
    // the minimum to 3 and lifts a smaller or equal maximum to 4.
    if (pp->pr_maxpages <= pp->pr_minpages)
        pp->pr_maxpages = pp->pr_minpages + 1;
    while (pp->pr_npages < pp->pr_minpages)
        pool_grow(pp, PR_WAITOK);
}

void pool_set_drain_hook(pool *pp, void (*hook)(void *, unsigned), void *argument)
{
    mutex_guard guard(pp->pr_lock);
    KASSERT(pp->pr_drain_hook == NULL);
    pp->pr_drain_hook_arg = argument;
    pp->pr_drain_hook = hook;
}

std::uint64_t pool_nget(pool *pp)
{
    mutex_guard guard(pp->pr_lock);
    return pp->pr_nget;
}

std::uint64_t pool_nput(pool *pp)
{
    mutex_guard guard(pp->pr_lock);
    return pp->pr_nput;
}

/* Give back the pages that nobody has used for some seconds. */
static bool reclaim_idle(pool *pp, unsigned seconds)
{
    KASSERT(!cpu_intr_p() && !cpu_softintr_p());
    // The hook runs before `pr_lock` is taken, so it may put items back into this very pool.
    if (pp->pr_drain_hook)
        pp->pr_drain_hook(pp->pr_drain_hook_arg, PR_NOWAIT);
    // Items resting in the cache count as handed out, so their pages cannot be empty until the
    // cache lets go of them.
    if (pp->pr_cache)
        pool_cache_invalidate(pp->pr_cache);

    /* A pool whose lock is held is in use, and so are its pages. */
    if (!mutex_tryenter(&pp->pr_lock))
        return false;
    // Pages are gathered here under the lock and freed after it is dropped.
    pool_page_list removed;
    std::uint32_t now = time_uptime;
    for (pool_item_header &ph : pp->pr_emptypages) {
        // Stops when one more page would break either minimum: with 12 free items, 4 to a page and
        // a minimum of 9, 12 - 4 = 8 is too few. An empty page has all its items free, so the
        // subtraction cannot go below zero.
        if (pp->pr_npages <= pp->pr_minpages ||
            pp->pr_nitems - pp->pr_itemsperpage < pp->pr_minitems)
            break;
        if (now - ph.ph_time >= seconds)
            pool_remove_page(pp, &ph, &removed);
    }
    mutex_exit(&pp->pr_lock);

    bool any = !removed.empty();
    pool_free_pages(pp, &removed);
    return any;
}

bool pool_reclaim(pool *pp)
{
    return reclaim_idle(pp, pool_inactive_time);
}

static pool *pool_after(const pool *pp)
{
    pool *next = pool_head.next(pp);
    return next ? next : pool_head.first();
}

/* With `pool_head_lock`, for a pool that goes away. */
void pool_forget_drained(pool *pp)
{
    // Keeps `drainpp` from pointing to a pool that is gone. After the last pool it becomes null,
    // and the next round starts at the head.
    if (drainpp == pp)
        drainpp = pool_head.next(pp);
}

/* The next one that has pages; null after one fruitless round. */
static pool *next_to_drain()
{
    pool *start = drainpp ? drainpp : pool_head.first();
    pool *pp = start;
    // `pr_npages` is read without the pool's own lock and is just a hint; reclaim_idle compares it
    // again under `pr_lock`.
    while (pp && pp->pr_npages == 0) {
        pp = pool_after(pp);
        if (pp == start)
            return nullptr;
    }
    return pp;
}

// Takes one pool per call. `*drained` is set even when no page came back, and the reference is
// dropped before the return, so the pointer no longer keeps the pool alive.
bool pool_drain(pool **drained)
{
    mutex_enter(&pool_head_lock);
    pool *pp = next_to_drain();
    if (drained)
        *drained = pp;
    if (!pp) {
        mutex_exit(&pool_head_lock);
        return false;
    }
    drainpp = pool_after(pp);
    pp->pr_refcnt++;
    mutex_exit(&pool_head_lock);

    bool any = pool_reclaim(pp);

    mutex_enter(&pool_head_lock);
    pp->pr_refcnt--;
    cv_broadcast(&pool_busy);
    mutex_exit(&pool_head_lock);
    return any;
}

bool pool_drain_all()
{
    bool any = false;

    mutex_guard guard(pool_head_lock);
    for (pool *pp = pool_head.first(); pp; pp = pool_head.next(pp)) {
        if (pp->pr_npages == 0)
            continue;
        pp->pr_refcnt++; /* keeps it on the list */
        mutex_exit(&pool_head_lock);
        any |= reclaim_idle(pp, 0);
        // The list lock is back before the count falls, so the loop can still step from `pp` to
        // its successor.
        mutex_enter(&pool_head_lock);
        pp->pr_refcnt--;
        cv_broadcast(&pool_busy);
    }
    return any;
}

unsigned pool_totalpages_locked()
{
    std::uint64_t bytes = 0;

    KASSERT(db_active || mutex_owned(&pool_head_lock));
    for (const pool &p : pool_head) {
        bytes += std::uint64_t{p.pr_npages} * p.pr_alloc->pa_pagesz;
        if (p.pr_roflags & PR_RECURSIVE) /* what is handed out counts for who has it */
            bytes -= std::uint64_t{p.pr_nout} * p.pr_size;
    }
    return bytes / PAGE_SIZE;
}

unsigned pool_totalpages()
{
    mutex_guard guard(pool_head_lock);
    return pool_totalpages_locked();
}

unsigned pool_idlepages()
{
    std::uint64_t bytes = 0;

    mutex_guard guard(pool_head_lock);
    for (const pool &p : pool_head) {
        bytes += std::uint64_t{p.pr_nidle} * p.pr_alloc->pa_pagesz;
        // Items in full groups are idle too, though their pages are not empty. Three idle pages of
        // 4096 bytes and 8 groups of 15 items of 64 bytes make 12288 + 7680 = 19968 bytes, or 4
        // whole pages of 4096.
        if (const pool_cache *pc = p.pr_cache)
            for (unsigned i = 0; i < pc->pc_ncpu; i++)
                bytes += std::uint64_t{pc->pc_cpus[i]->cc_nfull} * pc->pc_pcgsize * p.pr_size;
    }
    return bytes / PAGE_SIZE;
}
