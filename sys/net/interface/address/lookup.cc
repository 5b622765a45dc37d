/* Which of all interfaces' addresses something belongs to. */
#include "abi/if_dl.h"
#include "io/socket/domain.h"
#include "kern/sync/pserialize.h"
#include "net/interface/if.h"
#include "net/route/route.h"

/* The first address of the family that is wanted, on any live interface. One that goes is not. */
template <class Wanted>
static ifaddr *find_address(int family, Wanted wanted)
{
    for (const ifnet &ifp : ifnet_pslist) {
        if (if_is_deactivated(&ifp))
            continue;
        for (ifaddr &ifa : ifp.if_addr_pslist) {
            if (ifa.ifa_addr->sa_family == family && !ifa_is_destroying(&ifa) && wanted(ifp, ifa))
                return &ifa;
        }
    }
    return nullptr;
}

/* What a lookup found, kept beyond its read section. */
template <class Lookup>
static ifaddr *hold_address(psref *reference, Lookup lookup)
{
    const pserialize_read_guard reading;
    ifaddr *ifa = lookup();
    if (ifa)
        ifa_acquire(ifa, reference);
    return ifa;
}

static bool is_peer(const ifaddr &ifa, const sockaddr *sa)
{
    return ifa.ifa_dstaddr && sockaddr_cmp(sa, ifa.ifa_dstaddr) == 0;
}

ifaddr *ifa_ifwithaddr(const sockaddr *sa)
{
    return find_address(sa->sa_family, [sa](const ifnet &ifp, const ifaddr &ifa) {
        return sockaddr_cmp(sa, ifa.ifa_addr) == 0 ||
               ((ifp.if_flags & IFF_BROADCAST) && ifa.ifa_dstaddr && ifa.ifa_dstaddr->sa_len != 0 &&
                is_peer(ifa, sa));
    });
}

ifaddr *ifa_ifwithdstaddr(const sockaddr *sa)
{
    return find_address(sa->sa_family, [sa](const ifnet &ifp, const ifaddr &ifa) {
        return (ifp.if_flags & IFF_PTP) && is_peer(ifa, sa);
    });
}

/* Addresses are as long as they say. Behind that, as behind a netmask, there are zeroes. */
static unsigned byte_of(const sockaddr *sa, unsigned i)
{
    return i < sa->sa_len ? reinterpret_cast<const std::uint8_t *>(sa)[i] : 0;
}

static bool on_network(const ifaddr &ifa, const sockaddr *sa)
{
    for (unsigned i = 2; i < ifa.ifa_netmask->sa_len; i++) {
        if ((byte_of(sa, i) ^ byte_of(ifa.ifa_addr, i)) & byte_of(ifa.ifa_netmask, i))
            return false;
    }
    return true;
}

/* A link-level address names its interface. */
static ifaddr *named_interface(const sockaddr *sa)
{
    if (sa->sa_family != AF_LINK)
        return nullptr;
    const std::uint16_t index = reinterpret_cast<const sockaddr_dl *>(sa)->sdl_index;
    const ifnet *ifp = index ? if_byindex(index) : nullptr;
    return ifp ? ifp->if_dl : nullptr;
}

ifaddr *ifa_ifwithnet(const sockaddr *sa)
{
    if (ifaddr *ifa = named_interface(sa))
        return ifa;

    ifaddr *best = nullptr;
    find_address(sa->sa_family, [sa, &best](const ifnet &, ifaddr &ifa) {
        if (ifa.ifa_netmask && on_network(ifa, sa) &&
            (!best || rt_refines(ifa.ifa_netmask, best->ifa_netmask)))
            best = &ifa;
        return false;
    });
    return best;
}

bool ifa_reaches(const ifaddr *ifa, const sockaddr *sa)
{
    if (ifa->ifa_addr->sa_family != sa->sa_family)
        return false;
    return (ifa->ifa_ifp->if_flags & IFF_PTP && is_peer(*ifa, sa)) ||
           (ifa->ifa_netmask && on_network(*ifa, sa));
}

ifaddr *ifa_ifwithladdr(const sockaddr *sa)
{
    if (ifaddr *ifa = ifa_ifwithaddr(sa))
        return ifa;
    if (ifaddr *ifa = ifa_ifwithdstaddr(sa))
        return ifa;
    return ifa_ifwithnet(sa);
}

/* One with an empty netmask is good for everything. */
static bool serves(const ifaddr &ifa, const sockaddr *sa)
{
    if (!ifa.ifa_netmask)
        return sockaddr_cmp(sa, ifa.ifa_addr) == 0 || is_peer(ifa, sa);
    return ifa.ifa_netmask->sa_len >= 2 && on_network(ifa, sa);
}

ifaddr *ifaof_ifpforaddr(const sockaddr *sa, ifnet *ifp)
{
    if (if_is_deactivated(ifp) || sa->sa_family >= AF_MAX)
        return nullptr;

    ifaddr *last = nullptr;
    for (ifaddr &ifa : ifp->if_addr_pslist) {
        if (ifa.ifa_addr->sa_family != sa->sa_family || ifa_is_destroying(&ifa))
            continue;
        if (serves(ifa, sa))
            return &ifa;
        last = &ifa;
    }
    return last;
}

ifaddr *ifa_ifwithaddr_psref(const sockaddr *sa, psref *reference)
{
    return hold_address(reference, [sa] { return ifa_ifwithaddr(sa); });
}

ifaddr *ifa_ifwithdstaddr_psref(const sockaddr *sa, psref *reference)
{
    return hold_address(reference, [sa] { return ifa_ifwithdstaddr(sa); });
}

ifaddr *ifa_ifwithnet_psref(const sockaddr *sa, psref *reference)
{
    return hold_address(reference, [sa] { return ifa_ifwithnet(sa); });
}

ifaddr *ifa_ifwithladdr_psref(const sockaddr *sa, psref *reference)
{
    return hold_address(reference, [sa] { return ifa_ifwithladdr(sa); });
}

ifaddr *ifaof_ifpforaddr_psref(const sockaddr *sa, ifnet *ifp, psref *reference)
{
    return hold_address(reference, [sa, ifp] { return ifaof_ifpforaddr(sa, ifp); });
}

ifaddr *ifa_ifwithaf(int family, psref *reference)
{
    return hold_address(reference, [family] {
        return find_address(family, [](const ifnet &, const ifaddr &) { return true; });
    });
}
