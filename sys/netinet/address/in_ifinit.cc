/* How an address is configured, and how it goes. */
#include "lib/libkern/minmax.h"
#include "net/interface/if.h"
#include "net/route/route.h"
#include "netinet/address/in_impl.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"

constinit int in_maxmtu = 0;

void in_len2mask(in_addr *mask, unsigned length)
{
    // Shifting 32 bits by 32 is undefined, so length 0 is a case of its own. A length of 20 gives
    // 0xfffff000; more than 32 is not allowed.
    mask->s_addr = length == 0 ? 0 : ~std::uint32_t{0} << (32 - length);
}

/* Masks of routes are as short as they can be. */
static void in_socktrim(sockaddr_in *mask)
{
    const std::uint32_t bits = mask->sin_addr.s_addr;

    mask->sin_len = 0;
    for (unsigned byte = 0; byte < 4; byte++) {
        // The shift drops the bytes before this one, so the length ends up just behind the last
        // byte that is not zero. 0xffff0000 gives 4 + 1 + 1 = 6, and an empty mask keeps 0.
        if (bits << 8 * byte != 0)
            mask->sin_len = std::uint8_t(offsetof(sockaddr_in, sin_addr) + byte + 1);
    }
}

static void in_setmaxmtu()
{
    pserialize_read_guard guard;
    std::uint64_t largest = 0;

    for (const in_ifaddr &ia : in_ifaddrhead) {
        const ifnet *ifp = ia.ifa_ifp;
        if ((ifp->if_flags & (IFF_UP | IFF_LOOPBACK)) == IFF_UP)
            largest = max(largest, ifp->if_mtu);
    }
    // When no interface that is up has an address, the last value stays.
    if (largest != 0)
        in_maxmtu = int(largest);
}

/* What changes with a new configuration, and is the old one's again while that is taken back. */
struct in_settings {
    sockaddr_in local;
    sockaddr_in dest;
    sockaddr_in mask;
    in_addr subnet_mask;
    std::uint32_t flags;

    explicit in_settings(const in_ifaddr &ia)
        : local(ia.ia_local), dest(ia.ia_dest), mask(ia.ia_mask), subnet_mask(ia.ia_subnet_mask),
          flags(ia.ia_addrflags)
    {
    }
    /* What the timer of duplicate-address detection decided since the flags were `known` stays. */
    void restore(in_ifaddr *ia, std::uint32_t known) const
    {
        const spl_guard level(IPL_SOFTNET);
        ia->ia_local = local;
        ia->ia_dest = dest;
        ia->ia_mask = mask;
        ia->ia_subnet_mask = subnet_mask;
        // Only the bits in which `flags` and `known` differ are flipped. With old flags 0, known
        // flags 4 and a present value of 5, the result is 1: the 4 is taken back, and the 1 that
        // came meanwhile stays.
        ia->ia_addrflags ^= flags ^ known;
    }
};

/* Give up the routes of the old configuration that the new one does not want. */
static void leave_old_routes(in_ifaddr *ia, const in_settings &old, bool host_changed)
    REQUIRES(softnet_lock)
{
    // An address that is only now being configured has no old routes.
    if (old.local.sin_family != AF_INET)
        return;

    const in_settings now(*ia);
    const in_target own = in_own_target(*ia), network = in_network_target(*ia);
    // The functions that give up routes read the settings from the address itself, so the old ones
    // are put back for as long as they run.
    old.restore(ia, now.flags);
    const bool moved = host_changed || in_network_target(*ia) != network;
    if (moved)
        in_leave_network_route(ia);
    if (host_changed || (in_own_target(*ia).wanted && in_own_target(*ia) != own))
        in_leave_own_route(ia);
    now.restore(ia, old.flags);
    // Routes through routers that still use this address come last, with the new settings in place
    // and the network's route already passed on. Only then can they be found on another interface.
    if (moved)
        rt_leave_ifa(ia);
}

static std::uint32_t class_mask_of(const ifnet *ifp, in_addr addr)
{
    const std::uint32_t number = addr.s_addr;

    // The top bits tell the class: 0 is A, 10 is B, and everything else gets 24 bits. 0xac100101
    // >> 30 is 2, hence 0xffff0000.
    if (ifp->if_flags & IFF_PTP)
        return 0xffffffff;
    if (number >> 31 == 0)
        return 0xff000000;
    return number >> 30 == 2 ? 0xffff0000 : 0xffffff00;
}

/* In a network of two hosts no address is left for broadcasts. */
static in_addr broadcast_of(in_addr net, in_addr mask, in_addr subnet_mask)
{
    // The subnet's mask decides for the class's broadcast address too, so both become
    // 255.255.255.255.
    if (subnet_mask.s_addr == 0xfffffffe)
        return {INADDR_BROADCAST};
    return {net.s_addr | ~mask.s_addr};
}

static void set_networks(const ifnet *ifp, in_ifaddr *ia)
{
    const in_addr addr = ia->ia_local.sin_addr;

    ia->ia_class_mask = {class_mask_of(ifp, addr)};
    if (ia->ia_subnet_mask == zeroin_addr)
        ia->ia_subnet_mask = ia->ia_mask.sin_addr = ia->ia_class_mask;
    else
        ia->ia_class_mask = ia->ia_class_mask & ia->ia_subnet_mask;
    ia->ia_class_net = addr & ia->ia_class_mask;
    ia->ia_subnet_net = addr & ia->ia_subnet_mask;
    in_socktrim(&ia->ia_mask);
}

static void set_destination(const ifnet *ifp, in_ifaddr *ia)
{
    // This needs the results of set_networks(). It runs with each configuration, so a destination
    // given for a broadcast link is overwritten, while that of a point-to-point link stays as
    // given.
    if (ifp->if_flags & IFF_BROADCAST) {
        ia->ia_dest.sin_addr =
            broadcast_of(ia->ia_subnet_net, ia->ia_subnet_mask, ia->ia_subnet_mask);
        ia->ia_class_broadcast =
            broadcast_of(ia->ia_class_net, ia->ia_class_mask, ia->ia_subnet_mask);
    } else if (ifp->if_flags & IFF_LOOPBACK) {
        ia->ia_dest = ia->ia_local;
    }
}

static void join_allhosts(ifnet *ifp, in_ifaddr *ia) REQUIRES(softnet_lock)
{
    mutex_guard guard(in_ifaddr_lock);

    // One membership for each address, however often it is configured, because in_purgeaddr()
    // gives up just one.
    if (ifp->if_flags & IFF_MULTICAST && !ia->ia_allhosts)
        ia->ia_allhosts = in_addmulti({INADDR_ALLHOSTS_GROUP}, ifp);
}

/* The link decides whether the address may be used at once. */
static void set_address_state(const ifnet *ifp, in_ifaddr *ia, bool host_changed)
{
    if (ifp->if_link_state == IF_LINK_DOWN) {
        ia->ia_addrflags &= ~IN_ADDRF_TENTATIVE;
        ia->ia_addrflags |= IN_ADDRF_DETACHED;
    } else if (host_changed && if_do_dad(ifp) && ip_dad_count > 0) {
        // This is only a wish. forget_old_test() makes it IN_ADDRF_TENTATIVE when the driver has
        // agreed, and a refusal takes it back with the other flags.
        ia->ia_addrflags |= IN_ADDRF_TRYTENTATIVE;
    }
}

/* What duplicate-address detection has found out by now is about the address that was there. */
static void forget_old_test(in_ifaddr *ia)
{
    // The old test is stopped before the new flag is set, or it could still decide about the new
    // address.
    if (ia->ia_dad_stop)
        ia->ia_dad_stop(ia);
    if (ia->ia_dad_start && ia->ia_addrflags & IN_ADDRF_TRYTENTATIVE)
        ia->ia_addrflags |= IN_ADDRF_TENTATIVE;
    ia->ia_addrflags &= ~IN_ADDRF_TRYTENTATIVE;
}

static int configure(ifnet *ifp, in_ifaddr *ia, const sockaddr_in *local, const sockaddr_in *dest,
                     const in_addr *mask) REQUIRES(softnet_lock, ifp->if_ioctl_lock)
{
    const in_settings old(*ia);

    if (local)
        ia->ia_local = *local;
    if (dest)
        ia->ia_dest = *dest;
    if (mask) {
        ia->ia_mask = in_sockaddr(*mask);
        ia->ia_subnet_mask = *mask;
    }
    bool host_changed =
        old.local.sin_family != AF_INET || old.local.sin_addr != ia->ia_local.sin_addr;
    if (ia->ia_addrflags & IN_ADDRF_DUPLICATED) {
        ia->ia_addrflags &= ~IN_ADDRF_DUPLICATED;
        // Configuring a duplicate again, even unchanged, has it tested anew.
        host_changed = true;
    }

    set_address_state(ifp, ia, host_changed);
    // Flags that change while the driver is at work differ from these, and so restore() keeps
    // them.
    const std::uint32_t asked = ia->ia_addrflags;
    int error = if_addr_init(ifp, ia, local || mask);
    if (error) {
        // No network or route has been touched so far, so the settings are all there is to take
        // back.
        old.restore(ia, asked);
        return error;
    }
    if (host_changed)
        forget_old_test(ia);

    set_networks(ifp, ia);
    set_destination(ifp, ia);
    in_setmaxmtu();
    ia->ifa_metric = int(ifp->if_metric);
    leave_old_routes(ia, old, host_changed);
    // On a point-to-point link the routes, the group and the test wait until the other end is
    // known.
    if (!in_has_other_end(*ia))
        return 0;
    in_take_own_route(ia);
    // An error is returned at the end, but the address stays and the remaining steps are still
    // done.
    error = in_take_network_route(ia);
    join_allhosts(ifp, ia);
    if (host_changed && ia->ia_addrflags & IN_ADDRF_TENTATIVE && if_do_dad(ifp))
        ia->ia_dad_start(ia);
    return error;
}

int in_ifinit(ifnet *ifp, in_ifaddr *ia, const sockaddr_in *local, const sockaddr_in *dest,
              const in_addr *mask)
{
    // The address may change, so it has to leave the hash table while its old value still finds
    // it. One that was not there is new, and in_addaddr() inserts it later.
    const bool known = in_addrhash_remove(ia);
    int error = configure(ifp, ia, local, dest, mask);

    if (known)
        in_addrhash_insert(ia);
    return error;
}

void in_addaddr(in_ifaddr *ia)
{
    ifa_insert(ia->ifa_ifp, ia);
    in_addrhash_insert(ia);
    mutex_guard guard(in_ifaddr_lock);
    in_ifaddrhead.push_back(ia);
}

void in_purgeaddr(ifaddr *ifa)
{
    auto *ia = static_cast<in_ifaddr *>(ifa);

    ia->ifa_flags |= IFA_DESTROYING;
    if (ia->ia_dad_stop)
        ia->ia_dad_stop(ia);
    in_leave_network_route(ia);
    in_leave_own_route(ia);
    rt_leave_ifa(ia);
    in_addrhash_remove(ia);
    {
        mutex_guard guard(in_ifaddr_lock);
        if (ia->ia_allhosts)
            in_delmulti(ia->ia_allhosts);
        ia->ia_allhosts = nullptr;
        in_ifaddrhead.remove(ia);
    }
    ifa_remove(ia->ifa_ifp, ia);
    // The address may be gone after this. The MTU is worked out last, when the list no longer has
    // it.
    ifafree(ia);
    in_setmaxmtu();
}

void in_purgeif(ifnet *ifp)
{
    // Addresses go first, since they give up their multicast groups on this interface as they
    // leave.
    if_purgeaddrs(ifp, AF_INET, in_purgeaddr);
    igmp_purgeif(ifp);
}
