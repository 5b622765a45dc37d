/*
 * The Ethernet interface through which a virtual host talks: how it is chosen, and what it has to
 * receive for the virtual host.
 */
#include "abi/errno.h"
#include "abi/sockio.h"
#include "kern/alloc/kmem.h"
#include "kern/thread/bound.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/carp/carp_impl.h"

ifnet *carp_parent(ifnet *ifp, psref *ref)
{
    const pserialize_read_guard reading;
    ifnet *parent = carp_softc_of(ifp)->sc_carpdev;

    if (parent)
        if_acquire(parent, ref);
    return parent;
}

/*
 * Frames to the virtual hosts' addresses are others' to the parent, so it must receive everything.
 * Its lock comes before `softnet_lock`, which the caller has and which is given up meanwhile. The
 * caller also has a reference, and nobody gets another one to an interface that goes.
 */
static int set_promiscuous(ifnet *parent, bool on) LETS_GO(softnet_lock)
{
    mutex_exit(softnet_lock);
    const int error = ifpromisc(parent, on);
    mutex_enter(softnet_lock);
    return error;
}

/* The virtual host's own address is made of its number. */
void carp_set_enaddr(carp_softc *sc)
{
    if (sc->sc_vhid < 0) {
        sc->if_addrlen = 0;
        if_alloc_sadl(sc);
        return;
    }
    const std::uint8_t address[ETHER_ADDR_LEN] = {0, 0, 0x5e, 0, 1, std::uint8_t(sc->sc_vhid)};
    if_set_sadl(sc, address, sizeof(address), false);
}

static int change_group(carp_softc *sc, carp_mc_entry *mc, bool receive) REQUIRES(softnet_lock)
{
    if (mc->mc_at_parent == receive)
        return 0;
    const int error = if_mcast_op(sc->sc_carpdev, receive ? IFIOC_ADDMULTI : IFIOC_DELMULTI,
                                  reinterpret_cast<const sockaddr *>(&mc->mc_addr));
    mc->mc_at_parent = receive && error == 0;
    return error;
}

/* The parent receives what the virtual host receives. */
static int change_groups(carp_softc *sc, bool receive) REQUIRES(softnet_lock)
{
    int error = 0;

    for (carp_mc_entry &mc : sc->sc_mc_list) {
        const int one = change_group(sc, &mc, receive);
        error = error ? error : one;
    }
    return error;
}

carp_softc *carp_find(const ifnet *parent, int vhid)
{
    for (carp_softc &sc : carp_list) {
        if (sc.sc_carpdev == parent && sc.sc_vhid == vhid)
            return &sc;
    }
    return nullptr;
}

static int parent_changed(void *parent)
{
    carp_carpdev_state(static_cast<ifnet *>(parent));
    return 0;
}

/* It may be on its way out, or have another virtual host with this number. */
static bool may_be_parent(const carp_softc *sc, const ifnet *ifp) REQUIRES(softnet_lock)
{
    return !if_is_deactivated(ifp) && !(sc->sc_vhid > 0 && carp_find(ifp, sc->sc_vhid));
}

int carp_set_ifp(carp_softc *sc, ifnet *parent)
{
    constexpr std::uint64_t offload_capabilities = 0x7ff80;

    if (!(parent->if_flags & IFF_MULTICAST))
        return EADDRNOTAVAIL;
    if (parent->if_type != IFT_ETHER)
        return EINVAL;
    if (int error = set_promiscuous(parent, true))
        return error;
    if (may_be_parent(sc, parent))
        carpdetach(sc);
    /* The lock was given up meanwhile. */
    if (!may_be_parent(sc, parent)) {
        set_promiscuous(parent, false);
        return EINVAL;
    }

    parent->if_carp++;
    sc->sc_carpdev = parent;
    sc->if_capabilities = parent->if_capabilities & offload_capabilities;
    sc->sc_linkstate_hook = if_linkstate_change_establish(parent, parent_changed, parent);
    if (int error = change_groups(sc, true)) {
        carpdetach(sc);
        return error;
    }
    if (sc->sc_naddrs > 0)
        sc->if_flags |= IFF_UP;
    carp_carpdev_state(parent);
    return 0;
}

/* This host has one reason less not to be master. */
static void forget_troubles(carp_softc *sc) REQUIRES(softnet_lock)
{
    carp_suppress_preempt -= sc->sc_suppress;
    carp_suppress_preempt -= sc->sc_sendad_errors >= CARP_MANY_ERRORS;
    sc->sc_suppress = false;
    sc->sc_sendad_errors = 0;
}

void carpdetach(carp_softc *sc)
{
    const bound_guard bound;
    ifnet *parent = sc->sc_carpdev;
    psref ref;

    KASSERT(mutex_owned(softnet_lock));
    carp_stop_timers(sc);
    forget_troubles(sc);
    carp_set_state(sc, CARP_INIT);
    sc->if_flags &= ~IFF_UP;
    carp_setrun(sc);
    if (!parent)
        return;

    if_acquire(parent, &ref);
    change_groups(sc, false);
    sc->sc_carpdev = nullptr;
    parent->if_carp--;
    if_linkstate_change_disestablish(parent, sc->sc_linkstate_hook, softnet_lock);
    set_promiscuous(parent, false);
    if_put(parent, &ref);
}

static carp_softc *first_on(const ifnet *parent)
{
    for (carp_softc &sc : carp_list) {
        if (sc.sc_carpdev == parent)
            return &sc;
    }
    return nullptr;
}

void carp_ifdetach(ifnet *parent)
{
    const softnet_guard guard;

    while (carp_softc *sc = first_on(parent))
        carpdetach(sc);
}

int carp_addmulti(carp_softc *sc, const sockaddr *group)
{
    std::uint8_t low[ETHER_ADDR_LEN], high[ETHER_ADDR_LEN];

    if (!sc->sc_carpdev)
        return EINVAL;
    int error = ether_addmulti(group, sc);
    if (error != ENETRESET)
        return error;

    auto *mc = kmem_intr_new<carp_mc_entry>(KM_NOSLEEP);
    if (mc)
        memcpy(&mc->mc_addr, group, min(std::size_t{group->sa_len}, sizeof(mc->mc_addr)));
    error = mc ? change_group(sc, mc, true) : ENOMEM;
    if (error) {
        if (mc)
            kmem_intr_delete(mc);
        ether_delmulti(group, sc);
        return error;
    }
    ether_multiaddr(group, low, high);
    const mutex_guard guard(sc->ec_lock);
    mc->mc_enm = ether_lookup_multi(low, high, sc);
    sc->sc_mc_list.push_front(mc);
    return 0;
}

/* The record of the range that the group's frames go to. */
static carp_mc_entry *find_entry(carp_softc *sc, const sockaddr *group) REQUIRES(softnet_lock)
{
    std::uint8_t low[ETHER_ADDR_LEN], high[ETHER_ADDR_LEN];

    if (ether_multiaddr(group, low, high))
        return nullptr;
    const mutex_guard guard(sc->ec_lock);
    const ether_multi *enm = ether_lookup_multi(low, high, sc);
    for (carp_mc_entry &mc : sc->sc_mc_list) {
        if (enm && mc.mc_enm == enm)
            return &mc;
    }
    return nullptr;
}

int carp_delmulti(carp_softc *sc, const sockaddr *group)
{
    carp_mc_entry *mc = find_entry(sc, group);

    if (!mc)
        return EINVAL;
    int error = ether_delmulti(group, sc);
    if (error != ENETRESET)
        return error;
    change_group(sc, mc, false);
    sc->sc_mc_list.remove(mc);
    kmem_intr_delete(mc); /* a connection may leave its groups in a soft interrupt */
    return 0;
}
