/* How IPv4 neighbours are found in an interface's table, and which ones may be there. */
#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/base/printf.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/ethernet/arp.h"
#include "net/ethernet/lltable.h"
#include "net/ethernet/nd.h"
#include "net/interface/if.h"
#include "net/interface/link_address.h"
#include "net/route/route.h"
#include "netinet/address/in_impl.h"
#include "netinet/ip/in.h"

static in_addr &address_in(llentry *lle)
{
    return *reinterpret_cast<in_addr *>(lle->r_l3addr);
}

static in_addr address_of(const llentry *lle)
{
    return *reinterpret_cast<const in_addr *>(lle->r_l3addr);
}

static std::uint32_t in_lltable_hash(const llentry *lle, std::uint32_t buckets)
{
    // This must choose the same bucket as neighbour_bucket(), or entries would be linked where no
    // search looks. The mask works only for a power of two: 32 buckets use the low five bits.
    return in_hash(address_of(lle)) & (buckets - 1);
}

static const llentry_list &neighbour_bucket(const lltable *table, in_addr addr)
    REQUIRES_SHARED(table->llt_ifp->if_afdata_lock)
{
    return table->llt_buckets[in_hash(addr) & (table->llt_hsize - 1)];
}

static llentry *find_entry(const lltable *table, const sockaddr *sa)
    REQUIRES_SHARED(table->llt_ifp->if_afdata_lock)
{
    const in_addr addr = satocsin(sa)->sin_addr;

    KASSERT(sa->sa_family == AF_INET);
    for (llentry &lle : neighbour_bucket(table, addr)) {
        // A deleted entry may still be in its chain while others hold it, and it must not be found
        // again.
        if (!(lle.la_flags & LLE_DELETED) && address_of(&lle) == addr)
            return &lle;
    }
    return nullptr;
}

static llentry *in_lltable_lookup(lltable *table, unsigned flags, const sockaddr *sa)
{
    KASSERT(rw_lock_held(table->llt_ifp->if_afdata_lock));
    llentry *lle = find_entry(table, sa);

    // The entry is returned locked, for writing if LLE_EXCLUSIVE is set, and the caller has to
    // unlock it.
    if (lle)
        llentry_lock(lle, flags & LLE_EXCLUSIVE ? RW_WRITER : RW_READER);
    return lle;
}

static int in_lltable_delete(lltable *table, unsigned, const sockaddr *sa)
{
    KASSERT(rw_write_held(table->llt_ifp->if_afdata_lock));
    llentry *lle = find_entry(table, sa);

    if (!lle)
        return ENOENT;
    llentry_lock(lle, RW_WRITER);
    llentry_free(lle);
    return 0;
}

static void in_lltable_free_entry(lltable *, llentry *lle)
{
    // Packets that waited for this neighbour's link address are dropped with it, and
    // llentry_free() tells how many there were.
    arp_stat_add(ARP_STAT_DFRDROPPED, llentry_free(lle));
}

static void in_lltable_destroy_lle(llentry *lle) HAS_IT_ALONE
{
    KASSERTMSG(lle->la_numheld == 0, "la_numheld=%d", lle->la_numheld);
    // The entry arrives locked, and a lock must be released before it is destroyed.
    llentry_unlock(lle);
    rw_destroy(&lle->lle_lock);
    callout_destroy(&lle->lle_timer);
    llentry_pool_put(lle);
}

/* Do both agree wherever the mask has a bit? The mask may be shorter than they are. */
static bool same_under(const sockaddr *mask, const sockaddr_in *a, const sockaddr_in *b)
{
    auto *bits = reinterpret_cast<const std::uint8_t *>(mask);
    auto *left = reinterpret_cast<const std::uint8_t *>(a);
    auto *right = reinterpret_cast<const std::uint8_t *>(b);

    for (unsigned i = offsetof(sockaddr_in, sin_addr); i < min<unsigned>(mask->sa_len, 8); i++) {
        if ((left[i] ^ right[i]) & bits[i])
            return false;
    }
    return true;
}

/* Of strangers' messages, and of memory that everybody uses. */
static constinit message_limit complaints = {};

/* May the route's destination be a neighbour on this interface? */
static bool route_allows(const lltable *table, const sockaddr_in *sin, const rtentry *rt)
{
    const ifnet *ifp = rt->rt_ifp;

    // A route through a router makes a neighbour only if it leads to a single host that is its own
    // router, on an Ethernet that resolves addresses.
    if (rt->rt_flags & RTF_GATEWAY)
        return rt->rt_flags & RTF_HOST && ifp->if_type == IFT_ETHER &&
               !(ifp->if_flags & IFF_NORESOLVE) && rt->rt_gateway->sa_family == AF_INET &&
               satocsin(rt->rt_gateway)->sin_addr == sin->sin_addr;
    if (rt->rt_flags & RTF_HOST || ifp == table->llt_ifp)
        return true;
    // The route belongs to another interface here, but its network still covers the address.
    if (rt_mask(rt) && same_under(rt_mask(rt), sin, satocsin(rt_getkey(rt))))
        return true;

    if (complaints.allows())
        log(LOG_INFO, "IPv4 address: \"%s\" is not on the network\n", in_text(sin->sin_addr).text);
    return false;
}

static llentry *new_entry(in_addr addr, unsigned flags)
{
    // The caller holds the table's lock for writing, so this must not sleep and may fail.
    llentry *lle = llentry_pool_get(PR_NOWAIT);

    if (!lle) {
        if (complaints.allows())
            log(LOG_INFO, "lla_lookup: new lle malloc failed\n");
        return nullptr;
    }
    address_in(lle) = addr;
    lle->lle_refcnt = 1;
    lle->lle_free = in_lltable_destroy_lle;
    lle->ln_state = ND_NOSTATE;
    lle->la_flags = std::uint16_t(flags);
    rw_init(&lle->lle_lock);
    callout_init(&lle->lle_timer, CALLOUT_MPSAFE);
    return lle;
}

static llentry *in_lltable_create(lltable *table, unsigned flags, const sockaddr *sa,
                                  const rtentry *rt)
{
    const sockaddr_in *sin = satocsin(sa);
    ifnet *ifp = table->llt_ifp;

    KASSERT(rw_write_held(ifp->if_afdata_lock));
    llentry *lle = find_entry(table, sa);
    if (!lle) {
        // The host's own addresses need no route. For others a missing route is a refusal, and the
        // caller gets null.
        if (!(flags & LLE_IFADDR) && (!rt || !route_allows(table, sin, rt)))
            return nullptr;
        lltable_make_room(table, neighbour_bucket(table, sin->sin_addr));
        lle = new_entry(sin->sin_addr, flags);
        if (!lle)
            return nullptr;
        if (flags & LLE_IFADDR) {
            // The link address of an own entry is known from the start, so it is valid at once and
            // never has to be asked for.
            memcpy(lle->ll_addr, CLLADDR(ifp->if_sadl), ifp->if_addrlen);
            lle->la_flags |= LLE_VALID | LLE_STATIC;
        }
        lltable_link_entry(table, lle);
    }
    // New or found, the entry is returned locked for writing. One that was there already is not
    // checked against the route again.
    llentry_lock(lle, RW_WRITER);
    return lle;
}

static bool in_lltable_match_prefix(const sockaddr *prefix, const sockaddr *mask, unsigned flags,
                                    const llentry *lle)
{
    const sockaddr_in sin = in_sockaddr(address_of(lle));

    // Static entries match only when the caller asks for them with LLE_STATIC, so clearing a
    // prefix otherwise spares them.
    return same_under(mask, &sin, satocsin(prefix)) &&
           (flags & LLE_STATIC || !(lle->la_flags & LLE_STATIC));
}

static void in_lltable_fill_sa_entry(const llentry *lle, sockaddr *sa)
{
    *satosin(sa) = in_sockaddr(address_of(lle));
}

static int in_lltable_dump_entry(lltable *table, llentry *lle, walkarg *walk)
{
    const sockaddr_in sin = in_sockaddr(address_of(lle));

    KASSERT(rw_lock_held(&lltable_rwlock));
    // A deleted entry is passed over with 0, which is no error.
    return lle->la_flags & LLE_DELETED ? 0 : lltable_dump_entry(table, lle, walk, sintocsa(&sin));
}

void in_lltable_setup(lltable *table, ifnet *ifp)
{
    table->llt_af = AF_INET;
    table->llt_ifp = ifp;
    table->llt_lookup = in_lltable_lookup;
    table->llt_create = in_lltable_create;
    table->llt_delete = in_lltable_delete;
    table->llt_dump_entry = in_lltable_dump_entry;
    table->llt_hash = in_lltable_hash;
    table->llt_fill_sa_entry = in_lltable_fill_sa_entry;
    table->llt_free_entry = in_lltable_free_entry;
    table->llt_match_prefix = in_lltable_match_prefix;
}
