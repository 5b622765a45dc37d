/* Taking items from pools and bringing them back. */
#include "abi/errno.h"
#include "kern/alloc/pool_impl.h"
#include "kern/base/printf.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/timer/ratecheck.h"
#include <bit>

// Shows the one byte that differs, the upper if both do. For 0x12ff against 0x1234 the upper bytes
// agree, so the message has 0xff and 0x34.
void pool_redzone_mismatch(const pool *pp, unsigned got, unsigned wanted)
{
    unsigned shift = (got ^ wanted) >> 8 ? 8 : 0;
    panic("%s: [%s] 0x%02x != 0x%02x", "pool_redzone_check", pp->pr_wchan, got >> shift & 0xff,
          wanted >> shift & 0xff);
}

/* What of the three it is that does not hold. */
void pool_foreign_item(const pool *pp, const void *item, const char *function)
{
    // A page with its header inside starts with that header, and ph_page points back to it. This
    // has to be tested first, since the other fields mean nothing in a foreign page.
    const pool_item_header *ph = pool_page_start(pp, item);
    if (ph->ph_page != reinterpret_cast<const char *>(ph))
        panic("%s: [%s] item %p not part of pool", function, pp->pr_wchan, item);
    if (item < ph->ph_page + ph->ph_off)
        panic("%s: [%s] item %p below item space", function, pp->pr_wchan, item);
    panic("%s: [%s] item %p poolid %u != %u", function, pp->pr_wchan, item, ph->ph_poolid,
          pp->pr_poolid);
}

// A set bit is a free item. The assertion above the search matters: with no bit set, the loop
// would run past the bitmap. If word 0 is empty and the lowest bit of word 1 is bit 3, the index
// is 35, and clearing that bit takes the item.
static void *take_from_bitmap(pool *pp, pool_item_header *ph)
{
    KASSERTMSG(ph->ph_nmissing < pp->pr_itemsperpage, "%s: [%s] pool page empty", "pool_get",
               pp->pr_wchan);
    std::uint32_t *word = ph->ph_bitmap;
    while (*word == 0)
        word++;
    unsigned index = (word - ph->ph_bitmap) * 32 + std::countr_zero(*word);
    *word &= *word - 1;
    return ph->ph_page + ph->ph_off + index * pp->pr_size;
}

static void *pool_take_from_list(pool *pp, pool_item_header *ph)
{
    pool_item *item = ph->ph_itemlist.pop_front();
    if (!item)
        panic("%s: [%s] page empty", "pool_get", pp->pr_wchan);
    // The magic number was written when the item became free; another value means that someone
    // wrote to it since.
    KASSERTMSG(item->pi_magic == PI_MAGIC,
               "%s: [%s] free list modified: magic=%x; page %p; item addr %p", "pool_get",
               pp->pr_wchan, item->pi_magic, ph->ph_page, item);
    return item;
}

static void put_into_bitmap(pool *pp, pool_item_header *ph, void *item)
{
    // Index 35 leads back to bit 3 of word 1. The division rounds down, so the limit below catches
    // addresses in the unused end of the page.
    unsigned index = (static_cast<char *>(item) - ph->ph_page - ph->ph_off) / pp->pr_size;
    if (index >= pp->pr_itemsperpage)
        panic("%s: [%s] %u >= %u", "pool_put", pp->pr_wchan, index, pp->pr_itemsperpage);

    std::uint32_t bit = std::uint32_t{1} << index % 32;
    std::uint32_t &word = ph->ph_bitmap[index / 32];
    if (word & bit)
        panic("%s: [%s] %p already freed", "pool_put", pp->pr_wchan, item);
    word |= bit;
}

// The link and the magic number overwrite the start of the item. It goes to the front, so the last
// one returned is the next one taken.
static void put_into_list(pool_item_header *ph, void *memory)
{
    auto *item = static_cast<pool_item *>(memory);
    item->pi_magic = PI_MAGIC;
    ph->ph_itemlist.push_front(item);
}

/* At the hard limit: whether it is worth another look. */
static bool wait_below_limit(pool *pp, unsigned flags) LETS_GO(pp->pr_lock)
{
    // The hook runs without the lock so that it can return items to this very pool. The count is
    // read again afterwards, as others may have come and gone.
    if (pp->pr_drain_hook) {
        mutex_exit(&pp->pr_lock);
        pp->pr_drain_hook(pp->pr_drain_hook_arg, flags);
        mutex_enter(&pp->pr_lock);
        if (pp->pr_nout < pp->pr_hardlimit)
            return true;
    }
    if (flags & (PR_NOWAIT | PR_LIMITFAIL)) {
        if (pp->pr_hardlimit_warning &&
            ratecheck(&pp->pr_hardlimit_warning_last, &pp->pr_hardlimit_ratecap))
            log(LOG_ERR, "%s\n", pp->pr_hardlimit_warning);
        return false;
    }
    // pool_return() clears the flag under the same lock and wakes everyone. True only means that
    // an item came back: another thread may have taken it first, so await_item() checks the limit
    // again.
    pp->pr_flags |= PR_WANTED;
    do
        cv_wait(&pp->pr_cv, &pp->pr_lock);
    while (pp->pr_flags & PR_WANTED);
    return true;
}

/* Wait for an item, or make some: there is none to take, or none may be taken. */
static bool await_item(pool *pp, unsigned flags) LETS_GO(pp->pr_lock)
{
    // Waiting and growing may let go of the lock, so each pass starts again from the limit.
    for (;;) {
        if (pp->pr_nout >= pp->pr_hardlimit) {
            if (!wait_below_limit(pp, flags))
                return false;
            continue;
        }
        if (pp->pr_curpage)
            return true;
        KASSERTMSG(pp->pr_nitems == 0, "%s: [%s] curpage NULL, inconsistent nitems %u", "pool_get",
                   pp->pr_wchan, pp->pr_nitems);
        int error = pool_grow(pp, flags);
        // A failed attempt to grow does not matter if a page with free items has turned up
        // meanwhile; ERESTART also asks for another pass.
        if (error != 0 && error != ERESTART && !pp->pr_curpage) {
            KASSERT_TEXT((flags & (PR_NOWAIT | PR_LIMITFAIL)) != 0,
                         "(flags & (PR_NOWAIT|PR_LIMITFAIL)) != 0");
            return false;
        }
    }
}

void *pool_get(pool *pp, unsigned flags)
{
    KASSERTMSG(pp->pr_itemsperpage != 0, "%s: [%s] pr_itemsperpage is zero, pool not initialized?",
               __func__, pp->pr_wchan);
    pool_check_request(pp, flags, __func__);

    mutex_enter(&pp->pr_lock);
    // The usual case, a current page and room below the limit, goes straight on without
    // await_item().
    if ((!pp->pr_curpage || pp->pr_nout >= pp->pr_hardlimit) && !await_item(pp, flags)) {
        pp->pr_nfail++;
        mutex_exit(&pp->pr_lock);
        return nullptr;
    }

    pool_item_header *ph = pp->pr_curpage;
    void *item =
        pp->pr_roflags & PR_USEBMAP ? take_from_bitmap(pp, ph) : pool_take_from_list(pp, ph);
    pp->pr_nitems--;
    pp->pr_nout++;
    // The first item taken from an idle page moves it to the partly used ones. With one item per
    // page it moves on to the full ones right below.
    if (ph->ph_nmissing++ == 0) {
        KASSERT(pp->pr_nidle > 0);
        pp->pr_nidle--;
        pool_page_list::remove(ph);
        pp->pr_partpages.push_front(ph);
    }
    // The current page must have a free item, so a full one has to be replaced before the lock is
    // released.
    if (ph->ph_nmissing == pp->pr_itemsperpage) {
        KASSERTMSG((pp->pr_roflags & PR_USEBMAP) || ph->ph_itemlist.empty(),
                   "%s: [%s] nmissing (%u) inconsistent", __func__, pp->pr_wchan, ph->ph_nmissing);
        pool_page_list::remove(ph);
        pp->pr_fullpages.push_front(ph);
        pool_choose_page(pp);
    }
    pp->pr_nget++;
    // Refilling comes after the counts are updated, since it is decided by what is left now.
    if (pp->pr_nitems < pp->pr_minitems || pp->pr_npages < pp->pr_minpages)
        pool_catch_up(pp);
    mutex_exit(&pp->pr_lock);

    KASSERT((reinterpret_cast<std::uintptr_t>(item) & (pp->pr_align - 1)) == 0);
    pool_mark_allocated(pp, item);
    pool_redzone_fill(pp, item);
    // The item already belongs to this caller alone, so it is cleared without holding the lock.
    if (flags & PR_ZERO)
        memset(item, 0, pp->pr_reqsize);
    return item;
}

/* The last item came back: the page is kept, unless the pool has more than it should. */
static void page_became_empty(pool *pp, pool_item_header *ph, pool_page_list *removed)
    REQUIRES(pp->pr_lock)
{
    pp->pr_nidle++;
    // Would the pool still have enough without this page? With 25 free items, 10 per page and a
    // minimum of 16, only 15 would be left, so the page stays. The subtraction cannot wrap: all
    // items of this page are already counted as free.
    if (pp->pr_nitems - pp->pr_itemsperpage >= pp->pr_minitems && pp->pr_npages > pp->pr_minpages &&
        pp->pr_npages > pp->pr_maxpages) {
        pool_remove_page(pp, ph, removed);
        return;
    }
    pool_page_list::remove(ph);
    pp->pr_emptypages.push_front(ph);
    ph->ph_time = time_uptime;
    pool_choose_page(pp);
}

void pool_put(pool *pp, void *item)
{
    // Marked while the item is still the caller's. Once it is back, another thread may get it and
    // mark it as allocated.
    pool_mark_freed(pp, item, __builtin_return_address(0));
    pool_return(pp, item);
}

void pool_return(pool *pp, void *item)
{
    // Pages to give up are gathered under the lock and freed after it is released.
    pool_page_list removed;

    pool_redzone_check(pp, item);
    pool_check_owner(pp, item, "pool_put");

    mutex_enter(&pp->pr_lock);
    KASSERTMSG(pp->pr_nout > 0, "%s: [%s] putting with none out", "pool_put", pp->pr_wchan);
    pool_item_header *ph = pool_find_page(pp, item);
    if (pp->pr_roflags & PR_USEBMAP)
        put_into_bitmap(pp, ph, item);
    else
        put_into_list(ph, item);
    ph->ph_nmissing--;
    pp->pr_nput++;
    pp->pr_nitems++;
    pp->pr_nout--;
    // There was no page with a free item; now this one has one.
    if (!pp->pr_curpage)
        pp->pr_curpage = ph;
    // One flag stands for all waiters, so all are woken, and each looks at the limit for itself.
    if (pp->pr_flags & PR_WANTED) {
        pp->pr_flags &= ~PR_WANTED;
        cv_broadcast(&pp->pr_cv);
    }

    // The count is already lowered: 0 means the whole page is free, one less than a full page
    // means it was full until now. A page with a single item fits both and must be treated as
    // empty, hence the order.
    if (ph->ph_nmissing == 0) {
        page_became_empty(pp, ph, &removed);
    } else if (ph->ph_nmissing == pp->pr_itemsperpage - 1) {
        pool_page_list::remove(ph);
        pp->pr_partpages.push_front(ph);
        pp->pr_curpage = ph;
    }
    mutex_exit(&pp->pr_lock);

    if (!removed.empty())
        pool_free_pages(pp, &removed);
}
