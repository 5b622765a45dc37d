/* The ioctls for addresses that come with the length of their network's prefix. */
#include "abi/errno.h"
#include "abi/sockio.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "netinet/address/in_impl.h"
#include "netinet/ip/in.h"
#include <bit>

// Adds, finds and deletes an interface's IPv4 addresses for requests that give a prefix length in
// place of a mask. in_lifaddr_ioctl checks the request, then hands an addition to in_control as an
// alias, or looks for the first address that matches and has it deleted through in_control or
// described in the request. Additions and deletions thus end in the same function as the ordinary
// address ioctls.
static in_addr prefix_mask(unsigned length)
{
    in_addr mask;

    in_len2mask(&mask, length);
    return mask;
}

static bool is_sound(const sockaddr_in *addr, const sockaddr_in *dest)
{
    return addr->sin_len == sizeof(*addr) && addr->sin_family == AF_INET &&
           (dest->sin_len == 0 || dest->sin_len == sizeof(*dest)) &&
           (dest->sin_family == AF_UNSPEC || dest->sin_family == AF_INET);
}

static int add_address(socket *so, const if_prefixaddr_request *iflr, ifnet *ifp)
    REQUIRES(softnet_lock)
{
    auto *dest = reinterpret_cast<const sockaddr_in *>(&iflr->iflr_dstaddr);
    in_alias_request alias = {};

    if (iflr->iflr_flags & IFLR_PREFIX)
        return EINVAL;
    memcpy(alias.ifra_name, iflr->iflr_name, sizeof(alias.ifra_name));
    alias.ifra_addr = *reinterpret_cast<const sockaddr_in *>(&iflr->iflr_addr);
    if (dest->sin_family != AF_UNSPEC)
        alias.ifra_dstaddr = *dest;
    alias.ifra_mask = in_sockaddr(prefix_mask(iflr->iflr_prefixlen));
    return in_control(so, IFIOC_ADDALIAS, &alias, ifp);
}

static in_ifaddr *first_match(const ifnet *ifp, in_addr wanted, in_addr mask)
    REQUIRES(ifp->if_ioctl_lock)
{
    for (ifaddr &ifa : ifp->if_addrlist) {
        auto *ia = static_cast<in_ifaddr *>(&ifa);
        // The family is tested first, because the list may hold addresses of other families, whose
        // records are no in_ifaddr.
        if (ifa.ifa_addr->sa_family == AF_INET && (ia->ia_local.sin_addr & mask) == wanted)
            return ia;
    }
    return nullptr;
}

static void describe_address(const in_ifaddr *ia, if_prefixaddr_request *iflr)
{
    iflr->iflr_addr = iflr->iflr_dstaddr = {};
    *reinterpret_cast<sockaddr_in *>(&iflr->iflr_addr) = ia->ia_local;
    if (ia->ifa_ifp->if_flags & IFF_PTP)
        *reinterpret_cast<sockaddr_in *>(&iflr->iflr_dstaddr) = ia->ia_dest;
    iflr->iflr_prefixlen = unsigned(std::countl_one(std::uint32_t(ia->ia_subnet_mask.s_addr)));
    iflr->iflr_flags = 0;
}

static int delete_address(socket *so, const in_ifaddr *ia, ifnet *ifp) REQUIRES(softnet_lock)
{
    ifreq request = {};

    memcpy(request.ifr_name, ifp->if_name, sizeof(request.ifr_name));
    *satosin(&request.ifr_addr) = ia->ia_local;
    return in_control(so, IFIOC_DELADDR, &request, ifp);
}

int in_lifaddr_ioctl(socket *so, unsigned long command, if_prefixaddr_request *iflr, ifnet *ifp)
{
    auto *given = reinterpret_cast<const sockaddr_in *>(&iflr->iflr_addr);
    const bool by_prefix = iflr->iflr_flags & IFLR_PREFIX;
    const bool any = command == IFIOC_GETLADDR && !by_prefix;

    // Tested before the length is used, so that prefix_mask gets 0 to 32.
    if (iflr->iflr_prefixlen > 32)
        return EINVAL;
    if (!any && !is_sound(given, reinterpret_cast<const sockaddr_in *>(&iflr->iflr_dstaddr)))
        return EINVAL;
    if (command == IFIOC_ADDLADDR)
        return add_address(so, iflr, ifp);

    const in_addr wanted = any ? zeroin_addr : given->sin_addr;
    // A plain get has a mask of zero, so the first IPv4 address matches. With IFLR_PREFIX as many
    // bits count as the request says, and a deletion without it compares all 32.
    const in_addr mask = prefix_mask(any ? 0 : by_prefix ? iflr->iflr_prefixlen : 32);
    if ((wanted & mask) != wanted)
        return EINVAL;
    const in_ifaddr *ia = first_match(ifp, wanted, mask);
    if (!ia)
        return EADDRNOTAVAIL;
    if (command == IFIOC_DELLADDR)
        return delete_address(so, ia, ifp);
    describe_address(ia, iflr);
    return 0;
}
