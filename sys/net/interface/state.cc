/* Interfaces up, down and promiscuous. */
#include "abi/sockio.h"
#include "io/socket/domain.h"
#include "kern/time/clock/timecounter.h"
#include "net/carp/carp.h"
#include "net/interface/impl.h"
#include "net/route/rtsock.h"

// The flag and the time are set first, so that CARP, the routing socket and the protocol families
// find the interface already up when they are told.
void if_up_locked(ifnet *ifp)
{
    KASSERT(IFNET_LOCKED(ifp));
    KASSERT(!if_is_deactivated(ifp));

    ifp->if_flags |= IFF_UP;
    nanotime(&ifp->if_lastchange);
    if (ifp->if_carp)
        carp_carpdev_state(ifp);
    rt_ifmsg(ifp);
    for (const domain &family : domains) {
        if (family.dom_if_up)
            family.dom_if_up(ifp);
    }
}

// For callers that do not hold the interface's lock; those that do use if_up_locked().
void if_up(ifnet *ifp)
{
    mutex_guard guard(*ifp->if_ioctl_lock);
    if_up_locked(ifp);
}

static void drop_sendq(if_sendq &queue)
{
    mutex_guard guard(*queue.sq_lock);
    while (mbuf *m = queue.sq_packets.pop_front())
        m_freem(m);
}

// Does not check the lock itself: if_down_locked() asserts it and if_down() takes it.
void _if_down(ifnet *ifp)
{
    ifp->if_flags &= ~IFF_UP;
    nanotime(&ifp->if_lastchange);

    if_walk_addresses(ifp, [](ifaddr *ifa) {
        pfctlinput(PRC_IFDOWN, ifa->ifa_addr);
        return 0;
    });
    // Packets still waiting are freed after the flag is cleared, so that they do not go out when
    // the interface comes up again.
    drop_sendq(ifp->if_sendq);
    if (ifp->if_carp)
        carp_carpdev_state(ifp);
    rt_ifmsg(ifp);
    for (const domain &family : domains) {
        if (family.dom_if_down)
            family.dom_if_down(ifp);
    }
}

void if_down_locked(ifnet *ifp)
{
    KASSERT(IFNET_LOCKED(ifp));
    _if_down(ifp);
}

void if_down(ifnet *ifp)
{
    mutex_guard guard(*ifp->if_ioctl_lock);
    _if_down(ifp);
}

/* Multicast groups come and go where the interface's lock cannot be taken. */
int if_ioctl(ifnet *ifp, unsigned long command, void *data)
{
    KASSERT(command == IFIOC_ADDMULTI || command == IFIOC_DELMULTI || IFNET_LOCKED(ifp));
    return ifp->if_ops.ioctl(ifp, command, data);
}

int if_init(ifnet *ifp)
{
    KASSERT(IFNET_LOCKED(ifp));
    return ifp->if_ops.init(ifp);
}

void if_stop(ifnet *ifp, int disable)
{
    KASSERT(IFNET_LOCKED(ifp));
    ifp->if_ops.stop(ifp, disable);
}

int if_flags_set(ifnet *ifp, std::uint16_t flags)
{
    KASSERT(IFNET_LOCKED(ifp));
    // A driver with its own function takes over the whole change, and nothing below applies to it.
    if (ifp->if_setflags)
        return ifp->if_setflags(ifp, flags);

    // The XOR leaves the bits that differ. Those in the fixed mask are switched here, before the
    // driver is asked.
    const std::uint16_t changed = ifp->if_flags ^ flags;
    const std::uint16_t fixed = changed & IFF_FIXED_MASK;
    ifp->if_flags ^= fixed;
    // The driver is not called if promiscuous mode is all that changes on an interface that is
    // down. A further changed bit makes the comparison fail, and the driver is asked.
    if (changed == IFF_PROMISC && !(ifp->if_flags & IFF_UP))
        return 0;

    ifreq request = {};
    request.ifr_flags = flags & IFF_USER_MASK;
    int error = if_ioctl(ifp, IFIOC_SETFLAGS, &request);
    // The same XOR a second time puts the bits back.
    if (error)
        ifp->if_flags ^= fixed;
    return error;
}

// Counts those who want promiscuous mode, so that only the first and the last of them change the
// flag. After on, on and off the count is 1 and the flag stays. If the change fails, the count
// returns to its old value.
int ifpromisc_locked(ifnet *ifp, int on)
{
    KASSERT(IFNET_LOCKED(ifp));
    const int before = ifp->if_promisc_count;
    int error = 0;

    if (on) {
        if (ifp->if_promisc_count++ == 0)
            error = if_flags_set(ifp, ifp->if_flags | IFF_PROMISC);
    } else if (--ifp->if_promisc_count <= 0) {
        error = if_flags_set(ifp, ifp->if_flags & ~IFF_PROMISC);
    }
    if (error)
        ifp->if_promisc_count = before;
    return error;
}

int ifpromisc(ifnet *ifp, int on)
{
    mutex_guard guard(*ifp->if_ioctl_lock);
    return ifpromisc_locked(ifp, on);
}
