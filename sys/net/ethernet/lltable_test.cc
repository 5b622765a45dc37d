#include "net/ethernet/lltable.h"

#include "io/mbuf/mbuf.h"
#include "kern/test/ktest.h"
#include "net/interface/if.h"
#include "net/route/route.h"
#include "netinet/ip/in.h"

/* The loopback interface's own table, in which each address may be a neighbour's. */
static lltable *table()
{
    rw_read_guard guard(lltable_rwlock);
    return lltable_find(lo0ifp, AF_INET);
}

static const sockaddr_in *sin_of(std::uint32_t number)
{
    static sockaddr_in sin;
    sin = in_sockaddr({number});
    return &sin;
}

/* Returns it locked. */
static llentry *create(std::uint32_t number, unsigned flags = 0)
{
    rw_write_guard guard(*lo0ifp->if_afdata_lock);
    return table()->llt_create(table(), LLE_IFADDR | LLE_EXCLUSIVE | flags,
                               sintocsa(sin_of(number)), nullptr);
}

static bool exists(std::uint32_t number)
{
    rw_read_guard guard(*lo0ifp->if_afdata_lock);
    llentry *lle = table()->llt_lookup(table(), 0, sintocsa(sin_of(number)));
    if (lle)
        rw_exit(&lle->lle_lock);
    return lle;
}

static void never(void *) {}

/* What a timer and other holders have of an entry outlives it, and its packets do not. */
KTEST(an_entry_stays_until_its_last_reference)
{
    llentry *lle = create(0x0b000001);
    KREQUIRE(lle);
    for (int i = 0; i < 3; i++) {
        mbuf *m = m_gethdr(M_NOSLEEP, MT_DATA);
        m->m_nextpkt = lle->la_hold;
        lle->la_hold = m;
        lle->la_numheld++;
    }
    lle_addref(lle); /* the timer's */
    callout_reset(&lle->lle_timer, 1000, never, nullptr);
    lle_addref(lle); /* the test's */
    rw_exit(&lle->lle_lock);

    rw_enter(lo0ifp->if_afdata_lock, RW_WRITER);
    rw_enter(&lle->lle_lock, RW_WRITER);
    KCHECK_EQ(llentry_free(lle), 3);
    rw_exit(lo0ifp->if_afdata_lock);
    KCHECK(!exists(0x0b000001));
    KCHECK_EQ(lle->lle_refcnt, 1);
    KCHECK(!callout_pending(&lle->lle_timer));
    KCHECK_EQ(lle->la_numheld, 0);
    KCHECK_EQ(lle->la_flags & (LLE_LINKED | LLE_VALID | LLE_DELETED), LLE_DELETED);
    rw_enter(&lle->lle_lock, RW_WRITER);
    lle_free_locked(lle);
    KCHECK_EQ(table()->llt_lle_count, 0);
}

static int stop_at(lltable *, llentry *, void *left)
{
    return --*static_cast<int *>(left) == 0 ? 77 : 0;
}

/* 11.0.0.1 to 11.0.1.40, each second one to stay. */
KTEST(a_network_takes_its_neighbours_with_it)
{
    constexpr unsigned count = 40;
    const sockaddr_in network = *sin_of(0x0b000000), mask = *sin_of(0xffffff00);
    auto left_in = [](std::uint32_t net) {
        unsigned left = 0;
        for (unsigned i = 1; i <= count; i++)
            left += exists(net + i);
        return left;
    };

    for (unsigned i = 0; i < 2 * count; i++) {
        llentry *lle = create(0x0b000001 + i % count + (i / count << 8));
        KREQUIRE(lle);
        if (i % 2)
            lle->la_flags &= ~LLE_STATIC;
        rw_exit(&lle->lle_lock);
    }
    KCHECK_EQ(table()->llt_lle_count, 2 * count);
    int left = 5;
    KCHECK_EQ(lltable_foreach_lle(table(), stop_at, &left), 77);
    KCHECK_EQ(left, 0);

    lltable_prefix_free(AF_INET, sintocsa(&network), sintocsa(&mask), 0);
    KCHECK_EQ(left_in(0x0b000000), count / 2);
    KCHECK_EQ(left_in(0x0b000100), count);
    lltable_prefix_free(AF_INET, sintocsa(&network), sintocsa(&mask), LLE_STATIC);
    KCHECK_EQ(left_in(0x0b000000), 0);
    lltable_purge_entries(table());
    KCHECK_EQ(table()->llt_lle_count, 0);
}
