/* What programs and the address layer ask of an Ethernet interface, and the settings net.ether. */
#include "abi/errno.h"
#include "abi/sockio.h"
#include "lib/libkern/string.h"
#include "net/ethernet/arp.h"
#include "net/ethernet/ether_impl.h"
#include "net/interface/ioctl/media.h"
#include "net/interface/link_address.h"

// Carries out requests to an Ethernet interface: ether_ioctl() handles what depends on Ethernet
// and hands the rest to ifioctl_common(). Changes of flags and capabilities end in
// ether_ioctl_reinit(), which stops the interface, asks the driver's callback or initializes it
// again. Apart from joining and leaving groups, requests need if_ioctl_lock. etherinit() prepares
// the lock for oversize reports and the hash function, then creates the net.ether settings.
constinit pktq_rps_hash_func *ether_pktq_rps_hash_p = nullptr;

/* Flags or capabilities changed: have the driver do what they say. */
static int ether_ioctl_reinit(ethercom *ec) REQUIRES(ec->if_ioctl_lock)
{
    ifnet *ifp = ec;
    // IFF_UP is what is wanted, IFF_RUNNING what is the case. Down but running stops the
    // interface, down and stopped does nothing, up but stopped initializes it. If it is up and
    // running, the callback may settle the change: 0 or an error is final, ENETRESET goes on to
    // if_init().
    const bool up = ifp->if_flags & IFF_UP, running = ifp->if_flags & IFF_RUNNING;

    KASSERTMSG(IFNET_LOCKED(ifp), "%s", ifp->if_name);
    if (!up) {
        if (running)
            if_stop(ifp, 1);
        return 0;
    }
    if (running && ec->ec_ifflags_cb) {
        int error = ec->ec_ifflags_cb(ec);
        if (error != ENETRESET)
            return error;
    }
    return if_init(ifp);
}

/* A new address brings the interface up. */
static int ether_init_address(ifnet *ifp, ifaddr *ifa) REQUIRES(ifp->if_ioctl_lock)
{
    // A link-layer address alone does not bring the interface up.
    if (ifa->ifa_addr->sa_family == AF_LINK)
        return 0;
    if (!if_is_running(ifp)) {
        ifp->if_flags |= IFF_UP;
        if (int error = if_init(ifp))
            return error;
    }
    if (ifa->ifa_addr->sa_family == AF_INET)
        arp_ifinit(ifp, ifa);
    return 0;
}

static int ether_set_mtu(ethercom *ec, ifreq *request) REQUIRES(ec->if_ioctl_lock)
{
    // The limit follows from what the driver offers, not from what is enabled. Without
    // ETHERCAP_JUMBO_MTU, 1500 is accepted and 1501 gives EINVAL.
    const int largest = ec->ec_capabilities & ETHERCAP_JUMBO_MTU ? ETHERMTU_JUMBO : ETHERMTU;

    if (request->ifr_mtu < ETHERMIN || request->ifr_mtu > largest)
        return EINVAL;
    int error = ifioctl_common(ec, IFIOC_SETMTU, request);
    // Only ENETRESET leads to a new start, and only if the interface is up; 0 and errors go
    // straight back to the caller.
    if (error != ENETRESET)
        return error;
    return ec->if_flags & IFF_UP ? if_init(ec) : 0;
}

static int ether_set_capabilities(ethercom *ec, const eccapreq *request) REQUIRES(ec->if_ioctl_lock)
{
    // One bit that is not offered refuses the whole request before anything is stored. With 0x5
    // offered, 0x4 passes and 0x6 fails.
    if (request->eccr_capenable & ~ec->ec_capabilities)
        return EINVAL;
    if (request->eccr_capenable == ec->ec_capenable)
        return 0;
    // Stored before the restart, and it stays stored if the restart fails.
    ec->ec_capenable = request->eccr_capenable;
    return ether_ioctl_reinit(ec);
}

/* No station can have a group's address, or none at all. */
static bool is_station_address(const sockaddr_dl *sdl)
{
    static constexpr std::uint8_t nobody[ETHER_ADDR_LEN] = {};
    std::uint8_t address[ETHER_ADDR_LEN];

    // The address stands behind the name, so a long name moves it towards the end. It has to lie
    // within a sockaddr_storage before CLLADDR() may be read.
    if (sockaddr_dl_measure(0, ETHER_ADDR_LEN) + sdl->sdl_nlen > int(sizeof(sockaddr_storage)))
        return false;
    memcpy(address, CLLADDR(sdl), sizeof(address));
    return !ether_is_multicast(address) && memcmp(address, nobody, sizeof(address)) != 0;
}

int ether_ioctl(ifnet *ifp, unsigned long command, void *data)
{
    ethercom *ec = ethercom_of(ifp);
    auto *request = static_cast<ifreq *>(data);

    // These two rely on ec_lock, which they take themselves, and so come before the assertion:
    // their callers need not hold if_ioctl_lock.
    if (command == IFIOC_ADDMULTI)
        return ether_addmulti(&request->ifr_addr, ec);
    if (command == IFIOC_DELMULTI)
        return ether_delmulti(&request->ifr_addr, ec);
    KASSERT(IFNET_LOCKED(ec));
    switch (command) {
    case IFIOC_INITADDR:
        return ether_init_address(ec, static_cast<ifaddr *>(data));
    case IFIOC_SETMTU:
        return ether_set_mtu(ec, request);
    case IFIOC_SETFLAGS: {
        int error = ifioctl_common(ifp, command, data);
        return error ? error : ether_ioctl_reinit(ec);
    }
    case IFIOC_GETFLAGS: {
        int error = ifioctl_common(ifp, command, data);
        // This state is kept in ec_flags, not in if_flags, so it is added to the answer only.
        if (!error && ec->ec_flags & ETHER_F_ALLMULTI)
            request->ifr_flags |= IFF_ALLMULTI;
        return error;
    }
    case IFIOC_SETMEDIA:
    case IFIOC_GETMEDIA:
        // If both are set, the media of the PHYs win.
        if (ifmedia *media = ec->ec_mii ? ec->ec_mii : ec->ec_ifmedia)
            return ifmedia_ioctl(ec, request, media, command);
        return ENOTTY;
    case IFIOC_GETETHERCAPS: {
        auto *capabilities = static_cast<eccapreq *>(data);
        capabilities->eccr_capabilities = ec->ec_capabilities;
        capabilities->eccr_capenable = ec->ec_capenable;
        return 0;
    }
    case IFIOC_SETETHERCAPS:
        return ether_set_capabilities(ec, static_cast<const eccapreq *>(data));
    case IFIOC_ADDLADDR: {
        auto *sa = reinterpret_cast<const sockaddr *>(
            &static_cast<const if_prefixaddr_request *>(data)->iflr_addr);
        if (sa->sa_family == AF_LINK &&
            !is_station_address(reinterpret_cast<const sockaddr_dl *>(sa)))
            return EINVAL;
        return ifioctl_common(ifp, command, data);
    }
    default:
        return ifioctl_common(ifp, command, data);
    }
}

void etherinit()
{
    static constexpr sysctl_item settings[] = {
        {.number = CTL_CREATE,
         .name = "multicast",
         .type = CTLTYPE_NODE,
         .handler = ether_multicast_sysctl},
        {.number = CTL_CREATE,
         .name = "rps_hash",
         .type = CTLTYPE_STRING,
         .flags = CTLFLAG_READWRITE,
         .data = &ether_pktq_rps_hash_p,
         .size = 32,
         .handler = sysctl_pktq_rps_hash_handler},
    };

    mutex_init(&bigpktpps_lock, MUTEX_DEFAULT, IPL_VM);
    // Set before the sysctl node exists, so that its handler finds a function here from the start.
    ether_pktq_rps_hash_p = pktq_rps_hash_default;
    sysctl_create_group({.path = {CTL_NET, CTL_CREATE}, .name = "ether"}, settings);
}
