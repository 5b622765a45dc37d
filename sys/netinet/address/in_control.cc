/* The ioctls for an interface's addresses. */
#include "abi/errno.h"
#include "abi/sockio.h"
#include "kern/alloc/kern_malloc.h"
#include "kern/auth/kauth.h"
#include "kern/time/clock/timecounter.h"
#include "net/ethernet/arp.h"
#include "net/ethernet/lltable.h"
#include "net/interface/if.h"
#include "net/interface/pfil.h"
#include "net/route/route.h"
#include "netinet/address/in_impl.h"
#include "netinet/ip/in.h"

static int may_configure(ifnet *ifp, unsigned long command)
{
    return kauth_authorize_network(kauth_cred_get(), KAUTH_NETWORK_INTERFACE,
                                   KAUTH_REQ_NETWORK_INTERFACE_PRIV, ifp, KAUTH_ARG(command))
               ? EPERM
               : 0;
}

/* Nothing of what a program gave is kept but the address. */
static int take_address(const sockaddr_in &given, sockaddr_in *taken)
{
    if (given.sin_family != AF_INET)
        return EAFNOSUPPORT;
    *taken = in_sockaddr(given.sin_addr);
    return 0;
}

/* Of masks, programs often tell no family. */
static int check_mask(const sockaddr_in &given)
{
    return given.sin_family == AF_INET || given.sin_family == AF_UNSPEC ? 0 : EAFNOSUPPORT;
}

static int get_neighbor(in_neighbor_info *info, const ifnet *ifp)
{
    // The entry comes back locked, so nothing may return between here and the unlock.
    llentry *lle = arplookup(ifp, info->ifnb_addr, false);

    if (!lle)
        return EINVAL;
    info->ifnb_asked = lle->la_asked;
    info->ifnb_state = lle->ln_state;
    // Entries expire by uptime, while programs are told the time of day: with an expiry of 1000,
    // an uptime of 940 and a clock at 5000, the answer is 5060. Zero stays zero and does not
    // become a date.
    info->ifnb_expire =
        lle->la_expire == 0 ? 0 : std::int32_t(lle->la_expire - time_uptime + time_second);
    llentry_unlock(lle);
    return 0;
}

/* What programs may read of an address without asking anybody. */
static int get_address(unsigned long command, ifreq *ifr, const in_ifaddr *ia)
{
    const unsigned flags = ia->ifa_ifp->if_flags;
    sockaddr_in mask;

    switch (command) {
    case IFIOC_GETADDR:
        return ifreq_setaddr(command, ifr, sintocsa(&ia->ia_local));
    // The peer and the broadcast address share `ia_dest`, and the interface's flags decide which
    // of the two it is.
    case IFIOC_GETDSTADDR:
        return flags & IFF_PTP ? ifreq_setaddr(command, ifr, sintocsa(&ia->ia_dest)) : EINVAL;
    case IFIOC_GETBRDADDR:
        return flags & IFF_BROADCAST ? ifreq_setaddr(command, ifr, sintocsa(&ia->ia_dest)) : EINVAL;
    case IFIOC_GETNETMASK:
        mask = in_sockaddr(ia->ia_subnet_mask);
        return ifreq_setaddr(command, ifr, sintocsa(&mask));
    // This is IFIOC_GETADDRFLAGS_IN, the one other command that in_control lets through to here.
    default:
        ifr->ifr_addrflags = ia->ia_addrflags;
        return 0;
    }
}

static void get_alias(in_alias_request *ifra, const in_ifaddr *ia)
{
    // Without a peer or broadcast address, the answer is all zeroes, so that nothing of the
    // request is left in it.
    const bool has_dest =
        ia->ifa_ifp->if_flags & (IFF_PTP | IFF_BROADCAST) && ia->ia_dest.sin_family == AF_INET;

    ifra->ifra_mask = ia->ia_mask;
    ifra->ifra_dstaddr = has_dest ? ia->ia_dest : sockaddr_in{};
}

static int set_destination(ifnet *ifp, in_ifaddr *ia, const sockaddr_in &dest)
    REQUIRES(softnet_lock, ifp->if_ioctl_lock)
{
    // Null stands for the parts that stay as they are, here the address and the mask.
    return ifp->if_flags & IFF_PTP ? in_ifinit(ifp, ia, nullptr, &dest, nullptr) : EINVAL;
}

static int set_broadcast(const ifnet *ifp, in_ifaddr *ia, const sockaddr_in &dest)
{
    if (!(ifp->if_flags & IFF_BROADCAST))
        return EINVAL;
    // The hash table holds a copy of the old broadcast address, so the entries come out before it
    // changes. They go back only if they were there.
    const bool known = in_addrhash_remove(ia);
    ia->ia_dest = dest;
    if (known)
        in_addrhash_insert(ia);
    return 0;
}

static int set_mask(ifnet *ifp, in_ifaddr *ia, const sockaddr_in &mask)
    REQUIRES(softnet_lock, ifp->if_ioctl_lock)
{
    // The mask is not passed through take_address, which would refuse one without a family.
    if (int error = check_mask(mask))
        return error;
    return in_ifinit(ifp, ia, nullptr, nullptr, &mask.sin_addr);
}

/* Without an alias request, the address alone is new. */
static int set_address(ifnet *ifp, in_ifaddr *ia, const sockaddr_in &addr,
                       const in_alias_request *ifra) REQUIRES(softnet_lock, ifp->if_ioctl_lock)
{
    if (!ifra)
        return in_ifinit(ifp, ia, &addr, nullptr, nullptr);

    // A destination counts if its family is set, a mask if its length is. On a link with a peer
    // the destination is the peer, and elsewhere it can only be the broadcast address.
    const bool has_dest = ifra->ifra_dstaddr.sin_family == AF_INET;
    const bool has_mask = ifra->ifra_mask.sin_len != 0;
    const bool has_peer = ifp->if_flags & IFF_PTP && has_dest;
    const sockaddr_in dest = in_sockaddr(ifra->ifra_dstaddr.sin_addr);

    // Checked before anything is changed, so a bad mask leaves the address as it was.
    if (int error = has_mask ? check_mask(ifra->ifra_mask) : 0)
        return error;
    // An address that is given again with nothing new is not set up a second time. If only the
    // broadcast address differs, set_broadcast below is all that runs.
    if (has_peer || has_mask || ia->ia_local.sin_family != AF_INET ||
        ia->ia_local.sin_addr != addr.sin_addr) {
        if (int error = in_ifinit(ifp, ia, &addr, has_peer ? &dest : nullptr,
                                  has_mask ? &ifra->ifra_mask.sin_addr : nullptr))
            return error;
    }
    /* A given broadcast address stands in place of the computed one. */
    if (has_dest)
        set_broadcast(ifp, ia, dest);
    // The result of set_broadcast is not looked at. On an interface without broadcasts it changes
    // nothing, and a peer was already set above.
    return 0;
}

static in_ifaddr *new_address(ifnet *ifp)
{
    // The allocation does not wait, and null becomes ENOBUFS in create_address.
    auto *ia = kern_new<in_ifaddr>(MALLOC_NOWAIT);

    if (!ia)
        return nullptr;
    // The generic part points into the same object, so later changes to these fields are seen
    // through either.
    ia->ifa_addr = sintosa(&ia->ia_local);
    ia->ifa_dstaddr = sintosa(&ia->ia_dest);
    ia->ifa_netmask = sintosa(&ia->ia_mask);
    ia->ifa_ifp = ifp;
    // The mask and the broadcast address get their family and length here, though they have no
    // value yet. get_alias goes by that family.
    ia->ia_mask = in_sockaddr(zeroin_addr);
    if (ifp->if_flags & IFF_BROADCAST)
        ia->ia_dest = in_sockaddr(zeroin_addr);
    ifa_psref_init(ia);
    ifaref(ia);
    return ia;
}

static int create_address(ifnet *ifp, const sockaddr_in &addr, const in_alias_request *ifra)
    REQUIRES(softnet_lock, ifp->if_ioctl_lock)
{
    in_ifaddr *ia = new_address(ifp);

    if (!ia)
        return ENOBUFS;
    // new_address has set `ifa_ifp` to this interface, so both expressions name one lock.
    mutex_is_also(*ifp->if_ioctl_lock, *ia->ifa_ifp->if_ioctl_lock);
    int error = set_address(ifp, ia, addr, ifra);
    /* What a failed attempt has installed is found and taken back like that of any address. */
    in_addaddr(ia);
    // The hooks hear of an address only after it was set up without an error.
    if (error)
        in_purgeaddr(ia);
    else
        pfil_run_addrhooks(if_pfil, ifra ? IFIOC_ADDALIAS : IFIOC_SETADDR, ia);
    return error;
}

static int change_address(unsigned long command, ifnet *ifp, in_ifaddr *ia,
                          const sockaddr_in &given, const in_alias_request *ifra)
    REQUIRES(softnet_lock, ifp->if_ioctl_lock)
{
    sockaddr_in addr;

    // An empty address means the present one, so a program can change the mask or destination
    // alone. With no address to stand in, it is refused by its family.
    if (ia && given.sin_len == 0)
        addr = ia->ia_local;
    else if (int error = take_address(given, &addr))
        return error;
    // Nothing has been changed up to here, so a caller without the right leaves no trace.
    if (int error = may_configure(ifp, command))
        return error;
    // The alias request goes along, so that a new address starts out with its mask and
    // destination.
    if (!ia)
        return create_address(ifp, addr, ifra);
    if (int error = set_address(ifp, ia, addr, ifra))
        return error;
    pfil_run_addrhooks(if_pfil, command, ia);
    return 0;
}

static int delete_address(ifnet *ifp, in_ifaddr *ia) REQUIRES(softnet_lock, ifp->if_ioctl_lock)
{
    if (int error = may_configure(ifp, IFIOC_DELADDR))
        return error;
    // The address was looked up on this interface, so here, too, the two locks are one.
    mutex_is_also(*ifp->if_ioctl_lock, *ia->ifa_ifp->if_ioctl_lock);
    // in_purgeaddr gives up the address, but the hooks still read it afterwards. This reference
    // keeps it until ifafree.
    ifaref(ia);
    in_purgeaddr(ia);
    pfil_run_addrhooks(if_pfil, IFIOC_DELADDR, ia);
    ifafree(ia);
    return 0;
}

/* These name one of the interface's addresses, or none and mean the first one. */
static int named_address_ioctl(unsigned long command, void *data, ifnet *ifp)
    REQUIRES(softnet_lock, ifp->if_ioctl_lock)
{
    auto *ifra = static_cast<in_alias_request *>(data);
    const sockaddr_in given = ifra->ifra_addr;
    const bool named = given.sin_family == AF_INET;
    in_ifaddr *ia = named ? in_get_ia_on_iface(given.sin_addr, ifp) : in_get_ia_from_ifp(ifp);

    // This has to come before the test for null, for a named address that is not there yet is to
    // be created.
    if (named && command == IFIOC_ADDALIAS)
        return change_address(command, ifp, ia, given, ifra);
    if (!ia)
        return EADDRNOTAVAIL;
    // Something other than an IPv4 address was given. Only a deletion may leave the family
    // unspecified, and then it takes the first address. A length of zero passes for all four
    // commands.
    if (!named && given.sin_len != 0 &&
        !(command == IFIOC_DELADDR && given.sin_family == AF_UNSPEC))
        return EAFNOSUPPORT;

    switch (command) {
    case IFIOC_ADDALIAS:
        // Only a request without a name gets here, so the first address keeps its value and takes
        // on the new mask or destination.
        return change_address(command, ifp, ia, ia->ia_local, ifra);
    case IFIOC_DELADDR:
        return delete_address(ifp, ia);
    case IFIOC_GETALIAS:
        get_alias(ifra, ia);
        return 0;
    default:
        return get_address(command, static_cast<ifreq *>(data), ia);
    }
}

/* And these are always about the first one. */
static int first_address_ioctl(unsigned long command, ifreq *ifr, ifnet *ifp)
    REQUIRES(softnet_lock, ifp->if_ioctl_lock)
{
    const sockaddr_in given = *satocsin(&ifr->ifr_addr);
    in_ifaddr *ia = in_get_ia_from_ifp(ifp);
    sockaddr_in addr;

    // The first address may not exist yet and is then created, so this comes before the test for
    // null. change_address asks for permission itself.
    if (command == IFIOC_SETADDR)
        return change_address(command, ifp, ia, given, nullptr);
    // Permission is asked before anything else, so a caller without it gets EPERM whether or not
    // there is an address.
    if (command == IFIOC_SETNETMASK || command == IFIOC_SETDSTADDR || command == IFIOC_SETBRDADDR) {
        if (int error = may_configure(ifp, command))
            return error;
    }
    if (!ia)
        return EADDRNOTAVAIL;

    switch (command) {
    case IFIOC_SETNETMASK:
        // The mask goes on as it was given, since check_mask also accepts one without a family.
        return set_mask(ifp, ia, given);
    case IFIOC_SETDSTADDR:
    case IFIOC_SETBRDADDR:
        // Both commands need a proper IPv4 address, of which a clean copy is passed on.
        if (int error = take_address(given, &addr))
            return error;
        return command == IFIOC_SETDSTADDR ? set_destination(ifp, ia, addr)
                                           : set_broadcast(ifp, ia, addr);
    default:
        return get_address(command, ifr, ia);
    }
}

/*
 * The interface's lock is held, without which no address of it comes or goes, and so is the
 * socket's, which is that of the network. Requests that are for no interface mean nothing here.
 */
int in_control(socket *so, unsigned long command, void *data, ifnet *ifp)
{
    if (!ifp)
        return ENOTTY;
    KASSERT(IFNET_LOCKED(ifp));
    // Alias requests carry an address to look for, while the older ones below have room for just
    // one value and so work on the first address.
    switch (command) {
    case IFIOC_GETNEIGHBOR_IN:
        return get_neighbor(static_cast<in_neighbor_info *>(data), ifp);
    case IFIOC_SETADDRPREF:
    case IFIOC_GETADDRPREF:
        return ifaddrpref_ioctl(so, command, data, ifp);
    case IFIOC_ADDLADDR:
    case IFIOC_GETLADDR:
    case IFIOC_DELLADDR:
        return in_lifaddr_ioctl(so, command, static_cast<if_prefixaddr_request *>(data), ifp);
    case IFIOC_ADDALIAS:
    case IFIOC_GETALIAS:
    case IFIOC_DELADDR:
    case IFIOC_GETADDRFLAGS_IN:
        return named_address_ioctl(command, data, ifp);
    case IFIOC_SETADDR:
    case IFIOC_SETDSTADDR:
    case IFIOC_SETBRDADDR:
    case IFIOC_SETNETMASK:
    case IFIOC_GETADDR:
    case IFIOC_GETDSTADDR:
    case IFIOC_GETBRDADDR:
    case IFIOC_GETNETMASK:
        return first_address_ioctl(command, static_cast<ifreq *>(data), ifp);
    // Commands that are not known here get the same answer as those without an interface.
    default:
        return ENOTTY;
    }
}
