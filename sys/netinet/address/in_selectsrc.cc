/* From which of its addresses the host sends. */
#include "abi/errno.h"
#include "abi/socket.h"
#include "net/route/route.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"

/* That of the route, unless it leads back to the host. */
static in_ifaddr *source_of_route(const sockaddr_in *dest, rtcache *ro, psref *ref)
{
    rtentry *rt = rtcache_lookup(ro, sintocsa(dest));
    in_ifaddr *source = nullptr;

    if (rt && !(rt->rt_ifp->if_flags & IFF_LOOPBACK)) {
        pserialize_read_guard guard;
        // The route's address is looked for on the interface's list and not used directly, so that
        // a reference is only taken to one that is still there.
        for (ifaddr &ifa : rt->rt_ifp->if_addr_pslist) {
            if (&ifa != rt->rt_ifa || ifa.ifa_addr->sa_family != AF_INET)
                continue;
            ifa_acquire(&ifa, ref);
            source = static_cast<in_ifaddr *>(&ifa);
            break;
        }
    }
    // The source has a reference of its own by now and outlasts the route.
    rtcache_unref(rt, ro);
    return source;
}

/* Any that others could answer to. */
static in_ifaddr *first_public_address(psref *ref)
{
    pserialize_read_guard guard;

    for (in_ifaddr &ia : in_ifaddrhead) {
        if (ia.ifa_ifp->if_flags & IFF_LOOPBACK)
            continue;
        ifa_acquire(&ia, ref);
        return &ia;
    }
    return nullptr;
}

/* The first of an interface, if it is in use. */
static in_ifaddr *usable_address_of(unsigned ifindex, psref *ref)
{
    pserialize_read_guard guard;
    const ifnet *ifp = if_byindex(ifindex);
    in_ifaddr *ia = ifp ? in_get_ia_from_ifp(ifp) : nullptr;

    // A missing interface also ends here, with a null address.
    if (!ia || !in_usable(*ia))
        return nullptr;
    ifa_acquire(ia, ref);
    return ia;
}

/* An address may have others that stand in for it, depending on the destination. */
static in_ifaddr *stand_in_for(in_ifaddr *ia, const sockaddr_in *dest, psref *ref)
{
    if (!ia->ifa_getifa)
        return ia;
    pserialize_read_guard guard;
    ifaddr *other = ia->ifa_getifa(ia, sintocsa(dest));
    ifa_release(ia, ref);
    if (other)
        ifa_acquire(other, ref);
    return static_cast<in_ifaddr *>(other);
}

static in_ifaddr *source_for(const sockaddr_in *dest, rtcache *ro, int socket_options, psref *ref)
{
    // Without routing, a cached route must not decide the source, so it is dropped and the search
    // begins with the addresses themselves.
    if (socket_options & SO_DONTROUTE)
        rtcache_free(ro);
    else if (in_ifaddr *ia = source_of_route(dest, ro, ref))
        return ia;
    if (ifaddr *ifa = ifa_ifwithladdr_psref(sintocsa(dest), ref))
        return static_cast<in_ifaddr *>(ifa);
    return first_public_address(ref);
}

in_ifaddr *in_selectsrc(const sockaddr_in *sin, rtcache *ro, int socket_options,
                        const ip_moptions *options, int *error, psref *ref)
{
    // Made from the address alone, so the caller's port plays no part in the lookups.
    const sockaddr_in dest = in_sockaddr(sin->sin_addr);
    in_ifaddr *ia;

    // An interface chosen for multicast is binding: if it has no usable address the call fails and
    // does not turn to the route.
    if (in_multicast(dest.sin_addr) && options && options->imo_ifindex != 0)
        ia = usable_address_of(options->imo_ifindex, ref);
    else
        ia = source_for(&dest, ro, socket_options, ref);
    if (ia)
        ia = stand_in_for(ia, &dest, ref);
    // The error is written on failure only. On success the caller holds the address through `ref`
    // and has to release it.
    if (!ia)
        *error = EADDRNOTAVAIL;
    return ia;
}
