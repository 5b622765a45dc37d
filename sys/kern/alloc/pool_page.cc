/*
 * The pages of pools: adding them, finding an item's, taking them out.
 *
 * A thread that may wait gives up the pool's lock while it gets a page; PR_GROWING tells
 * others so. Who may not wait keeps the lock.
 */
#include "abi/errno.h"
#include "kern/alloc/pool_impl.h"
#include "kern/cpu/xcall.h"
#include "kern/signal/in_sleep.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"

/* Prefers pages in use, so that empty ones can go. */
void pool_choose_page(pool *pp)
{
    pp->pr_curpage = pp->pr_partpages.first();
    if (!pp->pr_curpage)
        pp->pr_curpage = pp->pr_emptypages.first();
    KASSERT_TEXT((pp->pr_curpage == nullptr) == (pp->pr_nitems == 0),
                 "(pp->pr_curpage == NULL && pp->pr_nitems == 0) || "
                 "(pp->pr_curpage != NULL && pp->pr_nitems > 0)");
}

static pool_item_header *find_in_tree(pool *pp, char *item) REQUIRES(pp->pr_lock)
{
    if (!(pp->pr_roflags & PR_NOALIGN))
        return pp->pr_phtree.find(reinterpret_cast<char *>(pool_page_start(pp, item)));

    pool_item_header *ph = pp->pr_phtree.find_leq(item);
    return ph && std::size_t(item - ph->ph_page) < pp->pr_alloc->pa_pagesz ? ph : nullptr;
}

pool_item_header *pool_find_page(pool *pp, void *item)
{
    if (!pp->pr_phpool)
        return pool_page_start(pp, item);
    pool_item_header *ph = find_in_tree(pp, static_cast<char *>(item));
    if (!ph)
        panic("%s: [%s] page header missing", "pool_put", pp->pr_wchan);
    return ph;
}

/* A page with its header, which the pool does not know yet. */
static pool_item_header *pool_get_page(pool *pp, unsigned flags)
{
    flags &= PR_WAITOK | PR_NOWAIT | PR_LIMITFAIL;
    auto *page = static_cast<char *>(pp->pr_alloc->pa_alloc(pp, flags));
    if (!page)
        return nullptr;

    void *header = pp->pr_phpool ? pool_get(pp->pr_phpool, flags) : page;
    if (!header) {
        pp->pr_alloc->pa_free(pp, page);
        return nullptr;
    }
    auto *ph = static_cast<pool_item_header *>(header);
    ph->ph_page = page;
    return ph;
}

static void fill_page(pool *pp, pool_item_header *ph)
{
    if (pp->pr_roflags & PR_USEBMAP) {
        for (unsigned word = 0; word * 32 < pp->pr_itemsperpage; word++)
            ph->ph_bitmap[word] = ~0;
        return;
    }
    ph->ph_itemlist = {};
    char *at = ph->ph_page + ph->ph_off;
    for (unsigned i = 0; i < pp->pr_itemsperpage; i++, at += pp->pr_size) {
        auto *item = reinterpret_cast<pool_item *>(at);
        item->pi_magic = PI_MAGIC;
        ph->ph_itemlist.push_front(item);
    }
}

static void pool_add_page(pool *pp, pool_item_header *ph) REQUIRES(pp->pr_lock)
{
    KASSERTMSG((pp->pr_roflags & PR_NOALIGN) || (reinterpret_cast<std::uintptr_t>(ph->ph_page) &
                                                 (pp->pr_alloc->pa_pagesz - 1)) == 0,
               "%s: [%s] unaligned page: %p", "pool_prime_page", pp->pr_wchan, ph->ph_page);
    ph->ph_nmissing = 0;
    ph->ph_time = time_uptime;
    if (pp->pr_phpool)
        pp->pr_phtree.insert(ph);
    else
        ph->ph_poolid = pp->pr_poolid;

    ph->ph_off = pp->pr_itemoffset + pp->pr_curcolor;
    pp->pr_curcolor += pp->pr_align;
    if (pp->pr_curcolor > pp->pr_maxcolor)
        pp->pr_curcolor = 0;
    fill_page(pp, ph);
    if (pool_is_marked(pp)) {
        mark_unallocated(ph->ph_page, pp->pr_alloc->pa_pagesz);
        mark_allocated(ph->ph_page, pp->pr_itemoffset, pp->pr_itemoffset);
    }

    pp->pr_emptypages.push_front(ph);
    pp->pr_nidle++;
    pp->pr_nitems += pp->pr_itemsperpage;
    pp->pr_npages++;
    if (pp->pr_hiwat < pp->pr_npages)
        pp->pr_hiwat = pp->pr_npages;
    pp->pr_npagealloc++;
    if (!pp->pr_curpage)
        pp->pr_curpage = ph;
}

/*
 * The hook may need what the caller of pool_get() would deadlock on under the pool's lock,
 * so it runs without it.
 */
static pool_item_header *get_page_after_drain(pool *pp, unsigned flags) LETS_GO(pp->pr_lock)
{
    if (!pp->pr_drain_hook)
        return nullptr;
    mutex_exit(&pp->pr_lock);
    pp->pr_drain_hook(pp->pr_drain_hook_arg, flags);
    mutex_enter(&pp->pr_lock);
    return pool_get_page(pp, flags);
}

static int grow_at_once(pool *pp, unsigned flags) LETS_GO(pp->pr_lock)
{
    if (pp->pr_flags & PR_GROWING)
        return EWOULDBLOCK;
    pool_item_header *ph = pool_get_page(pp, flags);
    if (!ph)
        ph = get_page_after_drain(pp, flags);
    if (!ph)
        return ENOMEM;
    pool_add_page(pp, ph);
    return 0;
}

/*
 * ERESTART: another thread has added one, or tried to. If it waits for memory, that may have to
 * come from whoever is killed: he gets the last pages, and adds one himself.
 */
int pool_grow(pool *pp, unsigned flags)
{
    if (!(flags & PR_WAITOK))
        return grow_at_once(pp, flags);
    const bool shared = pp->pr_flags & PR_GROWING;
    if (shared && !is_killed(curlwp)) {
        cv_timedwait(&pp->pr_cv, &pp->pr_lock, hz / 10);
        return ERESTART;
    }

    pp->pr_flags |= PR_GROWING;
    mutex_exit(&pp->pr_lock);
    pool_item_header *ph = pool_get_page(pp, flags);
    mutex_enter(&pp->pr_lock);
    if (!shared)
        pp->pr_flags &= ~PR_GROWING;
    if (ph)
        pool_add_page(pp, ph);
    cv_broadcast(&pp->pr_cv);
    return ph ? 0 : ENOMEM;
}

void pool_catch_up(pool *pp)
{
    while (pp->pr_nitems < pp->pr_minitems || pp->pr_npages < pp->pr_minpages)
        if (pool_grow(pp, PR_NOWAIT) != 0)
            return;
}

void pool_remove_page(pool *pp, pool_item_header *ph, pool_page_list *removed)
{
    if (ph->ph_nmissing == 0) {
        KASSERT(pp->pr_nidle > 0);
        KASSERTMSG(pp->pr_nitems >= pp->pr_itemsperpage, "%s: [%s] nitems=%u < itemsperpage=%u",
                   "pr_rmpage", pp->pr_wchan, pp->pr_nitems, pp->pr_itemsperpage);
        pp->pr_nidle--;
    }
    pp->pr_nitems -= pp->pr_itemsperpage;
    pool_page_list::remove(ph);
    if (pp->pr_phpool)
        pp->pr_phtree.remove(ph);
    else if (ph->ph_poolid != pp->pr_poolid)
        panic("%s: [%s] ph %p poolid %u != %u", "pr_rmpage", pp->pr_wchan, ph, ph->ph_poolid,
              pp->pr_poolid);
    removed->push_front(ph);
    pp->pr_npages--;
    pp->pr_npagefree++;
    pool_choose_page(pp);
}

void pool_free_pages(pool *pp, pool_page_list *removed)
{
    if (removed->empty())
        return;
    if (pp->pr_roflags & PR_PSERIALIZE)
        xc_barrier(0); /* nobody reads the items any more */

    while (pool_item_header *ph = removed->pop_front()) {
        char *page = ph->ph_page;
        if (pool_is_marked(pp))
            mark_allocated(page, pp->pr_alloc->pa_pagesz, pp->pr_alloc->pa_pagesz);
        if (pp->pr_phpool)
            pool_put(pp->pr_phpool, ph);
        pp->pr_alloc->pa_free(pp, page);
    }
}
