#include "net/ethernet/lltable.h"
#include "abi/socket.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "net/ethernet/nd.h"
#include "net/interface/if.h"

constinit krwlock lltable_rwlock = {};
static constinit lltable *lltables GUARDED_BY(lltable_rwlock) = nullptr; /* newest first */
static constinit pool_of<llentry> llentry_pool = {};

/* Entries that were taken out of their table, and are still locked. */
using unlinked_entries = list<llentry, &llentry::lle_chain>;

void lltableinit()
{
    rw_init(&lltable_rwlock);
    pool_init(&llentry_pool, {.name = "llentrypl", .ipl = IPL_SOFTNET});
}

lltable *lltable_allocate_htbl(std::uint32_t buckets)
{
    auto *table = kmem_new<lltable>();

    table->llt_hsize = int(buckets);
    table->llt_buckets = kmem_zalloc_array<llentry_list>(buckets);
    return table;
}

void lltable_link(lltable *table)
{
    rw_write_guard guard(lltable_rwlock);

    table->llt_link = lltables;
    lltables = table;
}

void lltable_free(lltable *table)
{
    rw_enter_writer(&lltable_rwlock);
    lltable **link = &lltables;
    while (*link != table)
        link = &(*link)->llt_link;
    *link = table->llt_link;
    rw_exit(&lltable_rwlock);

    lltable_purge_entries(table);
    kmem_free_array(table->llt_buckets, table->llt_hsize);
    kmem_delete(table);
}

lltable *lltable_find(const ifnet *ifp, int family)
{
    KASSERT(rw_lock_held(&lltable_rwlock));
    for (lltable *table = lltables; table; table = table->llt_link) {
        if (table->llt_ifp == ifp && table->llt_af == family)
            return table;
    }
    return nullptr;
}

void lltable_link_entry(lltable *table, llentry *lle)
{
    if (lle->la_flags & LLE_LINKED)
        return;
    KASSERT(rw_write_held(table->llt_ifp->if_afdata_lock));
    lle->lle_tbl = table;
    lle->la_flags |= LLE_LINKED;
    table->llt_buckets[table->llt_hash(lle, table->llt_hsize)].push_front(lle);
    table->llt_lle_count++;
}

void lltable_unlink_entry(lltable *table, llentry *lle)
{
    if (!(lle->la_flags & LLE_LINKED))
        return;
    KASSERT(rw_write_held(table->llt_ifp->if_afdata_lock));
    KASSERT(table->llt_lle_count != 0);
    llentry_list::remove(lle);
    lle->la_flags &= ~(LLE_VALID | LLE_LINKED);
    table->llt_lle_count--;
}

/* How little is lost with an entry; 0: somebody made it to stay. */
static int expendability(const llentry *lle)
{
    if (lle->la_flags & LLE_STATIC)
        return 0;
    if (lle->ln_state <= ND_INCOMPLETE)
        return 3;
    return lle->ln_state == ND_STALE ? 2 : 1;
}

void lltable_make_room(lltable *table, const llentry_list &bucket)
{
    llentry *victim = nullptr;
    int count = 0;

    KASSERT(rw_write_held(table->llt_ifp->if_afdata_lock));
    for (llentry &lle : bucket) { /* newest first */
        const int rank = expendability(&lle);
        if (rank == 0)
            continue;
        count++;
        if (!victim || rank >= expendability(victim))
            victim = &lle;
    }
    if (count < LLTABLE_BUCKET_MAX)
        return;
    llentry_lock(victim, RW_WRITER);
    table->llt_free_entry(table, victim);
}

int lltable_foreach_lle(lltable *table, llentry_visitor *visit, void *argument)
{
    for (int i = 0; i < table->llt_hsize; i++) {
        for (llentry &lle : table->llt_buckets[i]) {
            if (int error = visit(table, &lle, argument))
                return error;
        }
    }
    return 0;
}

/* Entries are destroyed without the interface's lock, which their last holders may want. */
template <class Wanted, class Free>
static void free_entries(lltable *table, Wanted wanted, Free free)
{
    unlinked_entries unlinked;

    rw_enter_writer(table->llt_ifp->if_afdata_lock);
    for (int i = 0; i < table->llt_hsize; i++) {
        for (llentry &lle : table->llt_buckets[i]) {
            if (!wanted(&lle))
                continue;
            llentry_lock(&lle, RW_WRITER);
            lltable_unlink_entry(table, &lle);
            unlinked.push_front(&lle);
        }
    }
    rw_exit(table->llt_ifp->if_afdata_lock);

    while (llentry *lle = unlinked.pop_front())
        free(lle);
}

void lltable_purge_entries(lltable *table)
{
    free_entries(table, [](llentry *) { return true; }, llentry_free);
}

void lltable_purge_learned(lltable *table)
{
    free_entries(
        table, [](const llentry *lle) { return !(lle->la_flags & LLE_STATIC); }, llentry_free);
}

void lltable_prefix_free(int family, const sockaddr *prefix, const sockaddr *mask, unsigned flags)
{
    rw_read_guard guard(lltable_rwlock);

    for (lltable *table = lltables; table; table = table->llt_link) {
        if (table->llt_af != family)
            continue;
        free_entries(
            table, [=](llentry *lle) { return table->llt_match_prefix(prefix, mask, flags, lle); },
            [=](llentry *lle) { table->llt_free_entry(table, lle); });
    }
}

void lltable_drain(int family)
{
    rw_read_guard guard(lltable_rwlock);
    auto drop_packets = [](lltable *, llentry *lle, void *) {
        rw_write_guard locked(lle->lle_lock);
        lltable_drop_entry_queue(lle);
        return 0;
    };

    for (lltable *table = lltables; table; table = table->llt_link) {
        if (table->llt_af != family)
            continue;
        rw_read_guard reading(*table->llt_ifp->if_afdata_lock);
        lltable_foreach_lle(table, drop_packets, nullptr);
    }
}

static int dump_entry(lltable *table, llentry *lle, void *walk)
{
    return table->llt_dump_entry(table, lle, static_cast<walkarg *>(walk));
}

int lltable_sysctl_dump(int family, walkarg *w)
{
    rw_read_guard guard(lltable_rwlock);

    for (lltable *table = lltables; table; table = table->llt_link) {
        if (table->llt_af != family || table->llt_ifp->if_flags & IFF_LOOPBACK)
            continue;
        rw_read_guard reading(*table->llt_ifp->if_afdata_lock);
        if (int error = lltable_foreach_lle(table, dump_entry, w))
            return error;
    }
    return 0;
}

llentry *llentry_pool_get(unsigned flags)
{
    return pool_get(&llentry_pool, flags | PR_ZERO);
}

void llentry_pool_put(llentry *lle)
{
    pool_put(&llentry_pool, lle);
}

void lle_addref(llentry *lle)
{
    KASSERTMSG(lle->lle_refcnt >= 0, "negative refcnt %d on lle %p", lle->lle_refcnt, (void *)lle);
    lle->lle_refcnt++;
}

void lle_remref(llentry *lle)
{
    KASSERTMSG(lle->lle_refcnt > 0, "bogus refcnt %d on lle %p", lle->lle_refcnt, (void *)lle);
    lle->lle_refcnt--;
}

void lle_free_locked(llentry *lle)
{
    if (lle->lle_refcnt != 1) {
        lle_remref(lle);
        llentry_unlock(lle);
        return;
    }
    if (lle->lle_ll_free)
        lle->lle_ll_free(lle);
    lle->lle_free(lle);
}

std::size_t lltable_drop_entry_queue(llentry *lle)
{
    std::size_t dropped = 0;

    KASSERT(rw_write_held(&lle->lle_lock));
    while (mbuf *m = lle->la_hold) {
        lle->la_hold = m->m_nextpkt;
        m->m_nextpkt = nullptr;
        m_freem(m);
        dropped++;
    }
    lle->la_numheld = 0;
    return dropped;
}

std::size_t llentry_free(llentry *lle)
{
    lle->la_flags |= LLE_DELETED;
    if (lle->la_flags & LLE_LINKED)
        lltable_unlink_entry(lle->lle_tbl, lle);
    /* A timer that already fired gives its reference back itself. */
    if (callout_pending(&lle->lle_timer) && !callout_stop(&lle->lle_timer))
        lle_remref(lle);
    std::size_t dropped = lltable_drop_entry_queue(lle);
    lle_free_locked(lle);
    return dropped;
}
