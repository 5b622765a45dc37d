/* Neighbours, as routing sockets see them: routes to link-level addresses. */
#include "abi/errno.h"
#include "abi/if_inarp.h"
#include "io/socket/domain.h"
#include "kern/base/printf.h"
#include "kern/thread/bound.h"
#include "lib/libkern/string.h"
#include "net/ethernet/arp.h"
#include "net/ethernet/lltable.h"
#include "net/ethernet/nd.h"
#include "net/interface/if.h"
#include "net/interface/link_address.h"
#include "net/route/rtsock_impl.h"

/* An entry's link-level address, without the bytes while they are not known. */
static bool build_link_address(const llentry *lle, const ifnet *ifp, sockaddr_buffer *to)
{
    bool valid = lle->la_flags & LLE_VALID;

    return sockaddr_dl_init(&to->dl, sizeof(*to),
                            {.index = ifp->if_index,
                             .type = ifp->if_type,
                             .address = valid ? lle->ll_addr : nullptr,
                             .address_length = ifp->if_addrlen});
}

// Tells of one entry as if it were a host route. The result is 0 even if the message found no
// room, since rt_msg2 keeps account of that in the walkarg.
int lltable_dump_entry(const lltable *table, const llentry *lle, walkarg *w, const sockaddr *sa)
{
    const ifnet *ifp = table->llt_ifp;
    sockaddr_buffer destination, gateway;

    if (!build_link_address(lle, ifp, &gateway))
        return EINVAL;
    // A copy, because a published entry's mark is written into the destination and sa must not
    // change.
    sockaddr_copy(&destination.sa, sizeof(destination), sa);
    rt_msghdr rtm = {
        .rtm_type = RTM_GET,
        .rtm_index = ifp->if_index,
        .rtm_flags = RTF_UP | RTF_HOST | RTF_LLINFO | RTF_CLONED,
        .rtm_addrs = RTA_DST | RTA_GATEWAY,
    };
    if (lle->la_flags & LLE_PUB) {
        rtm.rtm_flags |= RTF_ANNOUNCE;
        // The mark lies in a field that only the IPv4 form of the address has.
        if (sa->sa_family == AF_INET)
            reinterpret_cast<sockaddr_inarp *>(&destination)->sin_other = SIN_PROXY;
    }
    // A static entry does not end, so its rmx_expire stays 0. Other times pass through
    // rt_expiry_told, the counterpart of rt_expiry_kept in add_neighbour.
    if (lle->la_flags & LLE_STATIC)
        rtm.rtm_flags |= RTF_STATIC;
    else
        rtm.rtm_rmx.rmx_expire = rt_expiry_told(lle->la_expire);
    rt_msg2(w, rtm, {.rti_info = {&destination.sa, &gateway.sa}});
    return 0;
}

// Results are meant for use after a return of 0 only. The lock on the tables is taken before the
// interface's lock, in the same order as in change_neighbour.
int lla_rt_lookup(const ifnet *ifp, const sockaddr *destination, sockaddr_buffer *gateway,
                  int *flags)
{
    rw_read_guard tables(lltable_rwlock);
    lltable *table = lltable_find(ifp, destination->sa_family);
    if (!table)
        return ESRCH;

    rw_read_guard entries(*ifp->if_afdata_lock);
    llentry *lle = table->llt_lookup(table, 0, destination);
    if (!lle)
        return ESRCH;
    *flags = lle->la_flags & LLE_STATIC ? RTF_STATIC : 0;
    bool built = build_link_address(lle, ifp, gateway);
    // The lookup returned the entry locked. It is let go once its link-level address has been
    // copied to the caller's buffer.
    llentry_unlock(lle);
    return built ? 0 : EINVAL;
}

/* An entry that somebody made to stay is not replaced. */
static int replace_entry(lltable *table, const sockaddr *destination, const rtentry *rt,
                         llentry **result)
{
    // Looked up for exclusive use, because the entry may be freed. One without an expiry time
    // counts as made to stay, just like a static one.
    if (llentry *old = table->llt_lookup(table, LLE_EXCLUSIVE, destination)) {
        if (old->la_flags & LLE_STATIC || old->la_expire == 0) {
            llentry_unlock(old);
            return EEXIST;
        }
        // The old entry is passed on while still locked, so there is no unlock on this path.
        table->llt_free_entry(table, old);
    }
    *result = table->llt_create(table, 0, destination, rt);
    return *result ? 0 : ENOMEM;
}

static int add_neighbour(lltable *table, const sockaddr *destination, const sockaddr_dl *gateway,
                         int flags, time_t expire)
{
    const ifnet *ifp = table->llt_ifp;
    llentry *lle;

    // The copy below takes if_addrlen bytes from the gateway. The lengths have to agree before an
    // old entry is given up.
    if (gateway->sdl_alen != ifp->if_addrlen)
        return EINVAL;
    // The route is looked up before the entries are locked. There may be none, and replace_entry
    // then gets a null pointer.
    rtentry *rt = rtalloc1(destination, 0);
    rw_write_guard entries(*ifp->if_afdata_lock);
    int error = replace_entry(table, destination, rt, &lle);
    if (rt)
        rt_unref(rt);
    if (error)
        return error;

    // The new entry is still locked here, so nobody who honours the lock sees it half filled.
    memcpy(lle->ll_addr, CLLADDR(gateway), ifp->if_addrlen);
    lle->la_flags |= LLE_VALID;
    if (flags & RTF_ANNOUNCE)
        lle->la_flags |= LLE_PUB;
    lle->ln_state = ND_REACHABLE;
    lle->la_expire = rt_expiry_kept(expire);
    // A time of 0 means for good: no timer, and the static mark that guards the entry in
    // replace_entry. With another time, the timer removes the need for that mark.
    if (expire)
        nd_set_timer(lle, ND_TIMER_EXPIRE);
    else
        lle->la_flags |= LLE_STATIC;
    llentry_unlock(lle);
    return 0;
}

/* Others may know an address of this host by the old link-level address. */
static void announce_own(ifnet *ifp, const sockaddr *destination, const sockaddr_dl *gateway)
{
    psref ref;
    ifaddr *ifa = ifa_ifwithaddr_psref(destination, &ref);

    // The address must sit on this very interface. A neighbour published on behalf of another host
    // is not announced.
    if (ifa && ifa->ifa_ifp == ifp)
        arpannounce(ifp, ifa, reinterpret_cast<const std::uint8_t *>(CLLADDR(gateway)));
    ifa_release(ifa, &ref);
}

static int change_neighbour(ifnet *ifp, int type, int flags, time_t expire, const rt_addrinfo *info)
{
    const sockaddr *destination = info->rti_info[RTAX_DST];
    auto *gateway = reinterpret_cast<const sockaddr_dl *>(info->rti_info[RTAX_GATEWAY]);
    // Held until the return, so the table cannot go away while its entries are changed.
    rw_read_guard tables(lltable_rwlock);
    lltable *table = lltable_find(ifp, destination->sa_family);

    if (!table)
        return EAFNOSUPPORT;
    // No lock on the entries yet: add_neighbour takes it itself, after its route lookup.
    if (type == RTM_ADD)
        return add_neighbour(table, destination, gateway, flags, expire);
    if (type != RTM_DELETE)
        return EINVAL;
    rw_write_guard entries(*ifp->if_afdata_lock);
    // Whatever the table reports as a failure is told as a missing entry.
    return table->llt_delete(table, 0, destination) ? ENOENT : 0;
}

int lla_rt_output(int type, int flags, time_t expire, const rt_addrinfo *info, int index)
{
    const sockaddr *destination = info->rti_info[RTAX_DST];
    auto *gateway = reinterpret_cast<const sockaddr_dl *>(info->rti_info[RTAX_GATEWAY]);
    // The passive references here and in announce_own have to be released on the CPU that took
    // them, so the thread stays bound until both are given back.
    bound_guard bound;
    psref ref;

    // Callers look at the gateway first; in output.cc, gateway_link does so.
    KASSERTMSG(gateway && gateway->sdl_family == AF_LINK, "invalid dl");
    // An index given by the caller goes before the one in the gateway.
    if (index == 0)
        index = gateway->sdl_index;
    ifnet *ifp = if_get_byindex(index, &ref);
    if (!ifp) {
        log(LOG_INFO, "%s: invalid ifp (sdl_index %d)\n", "lla_rt_output", index);
        return EINVAL;
    }
    int error = change_neighbour(ifp, type, flags, expire, info);
    // By now change_neighbour has released its locks. Only IPv4 is announced, as this is done by
    // ARP.
    if (!error && type == RTM_ADD && flags & RTF_ANNOUNCE && destination->sa_family == AF_INET)
        announce_own(ifp, destination, gateway);
    if_put(ifp, &ref);
    return error;
}
