/* What every interface answers to ioctls, whatever its driver. */
#include "abi/errno.h"
#include "abi/sockio.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/string.h"
#include "net/interface/impl.h"
#include "net/interface/ioctl/old_requests.h"
#include "net/route/rtsock.h"

// Serves both IFIOC_GETDATA and IFIOC_ZERODATA; the callers differ in `zero`, which goes on to
// if_stats_to_if_data() with the counters.
void if_export_if_data(ifnet *ifp, if_data *to, bool zero)
{
    if_stats_to_if_data(ifp, to, zero);
    to->ifi_type = ifp->if_type;
    to->ifi_addrlen = ifp->if_addrlen;
    to->ifi_hdrlen = ifp->if_hdrlen;
    to->ifi_link_state = ifp->if_link_state;
    to->ifi_mtu = ifp->if_mtu;
    to->ifi_metric = ifp->if_metric;
    to->ifi_baudrate = ifp->if_baudrate;
    to->ifi_lastchange = ifp->if_lastchange;
}

static int set_flags(ifnet *ifp, std::uint16_t wanted) REQUIRES(ifp->if_ioctl_lock)
{
    {
        // The level is raised for the change of state alone and drops at the end of this block.
        const spl_guard level(IPL_SOFTNET);
        if ((ifp->if_flags & IFF_UP) && !(wanted & IFF_UP))
            _if_down(ifp);
        else if (!(ifp->if_flags & IFF_UP) && (wanted & IFF_UP))
            if_up_locked(ifp);
    }
    // if_flags is read again after the change of state, so what that did to the fixed bits is
    // kept. Bits of the request outside IFF_USER_MASK are dropped without an error.
    const std::uint16_t flags = (ifp->if_flags & IFF_FIXED_MASK) | (wanted & IFF_USER_MASK);
    if (flags != ifp->if_flags) {
        ifp->if_flags = flags;
        rt_ifmsg(ifp);
    }
    return 0;
}

static int set_mtu(ifnet *ifp, std::int32_t mtu) REQUIRES(ifp->if_ioctl_lock)
{
    const auto wanted = std::uint64_t(std::int64_t{mtu});
    if (ifp->if_mtu == wanted)
        return 0;
    ifp->if_mtu = wanted;
    rt_ifmsg(ifp);
    // Not a refusal: the new MTU is stored and announced by now. An unchanged MTU gives 0 and no
    // message.
    return ENETRESET;
}

static int set_capabilities(ifnet *ifp, std::uint64_t enable) REQUIRES(ifp->if_ioctl_lock)
{
    struct capability {
        std::uint32_t bit;
        std::uint32_t tx;
        std::uint32_t rx;
    };
    static constexpr capability capabilities[] = {
        {IFCAP_TSO4, M_CSUM_TSOv4, 0},        {IFCAP_IP4CSUM_RX, 0, M_CSUM_IPv4},
        {IFCAP_IP4CSUM_TX, M_CSUM_IPv4, 0},   {IFCAP_TCP4CSUM_RX, 0, M_CSUM_TCPv4},
        {IFCAP_TCP4CSUM_TX, M_CSUM_TCPv4, 0}, {IFCAP_UDP4CSUM_RX, 0, M_CSUM_UDPv4},
        {IFCAP_UDP4CSUM_TX, M_CSUM_UDPv4, 0}, {IFCAP_TCP6CSUM_RX, 0, M_CSUM_TCPv6},
        {IFCAP_TCP6CSUM_TX, M_CSUM_TCPv6, 0}, {IFCAP_UDP6CSUM_RX, 0, M_CSUM_UDPv6},
        {IFCAP_UDP6CSUM_TX, M_CSUM_UDPv6, 0}, {IFCAP_TSO6, M_CSUM_TSOv6, 0},
    };

    // One unsupported bit refuses the whole request, before anything is changed.
    if (enable & ~ifp->if_capabilities)
        return EINVAL;
    if (enable == ifp->if_capenable)
        return 0;
    ifp->if_capenable = enable;
    // Both masks are built anew, so a capability that was switched off loses its bits. Enabling
    // IFCAP_TSO4 and IFCAP_IP4CSUM_RX, for example, leaves M_CSUM_TSOv4 for sending and
    // M_CSUM_IPv4 for receiving.
    ifp->if_csum_flags_tx = 0;
    ifp->if_csum_flags_rx = 0;
    for (const capability &one : capabilities) {
        if (enable & one.bit) {
            ifp->if_csum_flags_tx |= one.tx;
            ifp->if_csum_flags_rx |= one.rx;
        }
    }
    // An interface that is down has nothing running to be reset and gets 0.
    return ifp->if_flags & IFF_UP ? ENETRESET : 0;
}

int ifioctl_common(ifnet *ifp, unsigned long command, void *data)
{
    // Three views of the same memory; the command decides which of them is valid.
    auto ifr = static_cast<ifreq *>(data);
    auto caps = static_cast<if_capabilities_request *>(data);
    auto counters = static_cast<if_data_request *>(data);

    KASSERT(IFNET_LOCKED(ifp));
    switch (command) {
    case IFIOC_GETFLAGS:
        ifr->ifr_flags = ifp->if_flags;
        return 0;
    case IFIOC_SETFLAGS:
        return set_flags(ifp, ifr->ifr_flags);
    case IFIOC_GETMETRIC:
        ifr->ifr_metric = ifp->if_metric;
        return 0;
    case IFIOC_SETMETRIC:
        ifp->if_metric = ifr->ifr_metric;
        return 0;
    case IFIOC_GETMTU:
        ifr->ifr_mtu = ifp->if_mtu;
        return 0;
    case IFIOC_SETMTU:
        return set_mtu(ifp, ifr->ifr_mtu);
    case IFIOC_GETCAPS:
        caps->ifcr_capabilities = ifp->if_capabilities;
        caps->ifcr_capenable = ifp->if_capenable;
        return 0;
    case IFIOC_SETCAPS:
        return set_capabilities(ifp, caps->ifcr_capenable);
    case IFIOC_GETDATA:
        if_export_if_data(ifp, &counters->ifdr_data, false);
        return 0;
    case IFIOC_ZERODATA:
        if_export_if_data(ifp, &counters->ifdr_data, true);
        // Stamped after the export, so the reply still carries the previous time of change.
        getnanotime(&ifp->if_lastchange);
        return 0;
    case IFIOC_GETINDEX:
        ifr->ifr_index = ifp->if_index;
        return 0;
    case IFIOC_GETDLT:
        ifr->ifr_dlt = ifp->if_dlt;
        return 0;
    default:
        // if_locked() takes this code as the sign to ask the socket's protocol, so a known command
        // must not fail with it.
        return ENOTTY;
    }
}

/* Older commands have a shorter ifreq, with room for a shorter address. */
int ifreq_setaddr(unsigned long command, ifreq *request, const sockaddr *sa)
{
    unsigned long current = command;
    // The hook rewrites `current` if the command is an older one. A difference therefore means
    // that the caller's buffer ends after OLD_IFREQ_SIZE bytes, and writing a full ifreq would run
    // past it.
    if_cvtcmd_43_hook.call(0, &current, command);
    const std::size_t room =
        (current == command ? sizeof(ifreq) : OLD_IFREQ_SIZE) - offsetof(ifreq, ifr_addr);

    // Checked before the first write: on EFBIG the request is unchanged.
    if (sa->sa_len > room)
        return EFBIG;
    // Clears the whole room, so no bytes of an earlier address remain behind a shorter one.
    memset(&request->ifr_space, 0, room);
    memcpy(&request->ifr_space, sa, sa->sa_len);
    return 0;
}
