/* How a virtual host is configured. */
#include "abi/errno.h"
#include "abi/route.h"
#include "abi/sockio.h"
#include "kern/auth/kauth.h"
#include "kern/thread/bound.h"
#include "lib/libkern/string.h"
#include "net/carp/carp_impl.h"
#include "net/carp/carp_packet.h"
#include "net/ethernet/arp.h"
#include "netinet/ip/in.h"

// Carries out the requests that configure a virtual host and reacts to changes of its addresses.
// carp_ioctl() sends most of its own commands through change_virtual_host(), which holds
// `softnet_lock` around them, while carp_set_flags() takes the lock in two separate stretches.
// Changes that affect what the members must agree on put the host back to CARP_INIT, recompute the
// digest state with carp_identity_changed(), and end in carp_setrun(). Several helpers may let go
// of the lock on the way, so state read before calling them can be out of date afterwards.
static int carp_join(carp_softc *sc) REQUIRES(softnet_lock)
{
    if (!sc->sc_membership)
        sc->sc_membership = in_addmulti({INADDR_CARP_GROUP}, sc);
    return sc->sc_membership ? 0 : ENOBUFS;
}

// Clearing the pointer makes a second call harmless and lets carp_join() join anew.
void carp_leave(carp_softc *sc)
{
    if (sc->sc_membership)
        in_delmulti(sc->sc_membership);
    sc->sc_membership = nullptr;
}

/* The Ethernet on whose network the address is, with a reference; or null. */
static ifnet *natural_parent(in_addr addr, psref *ref)
{
    const pserialize_read_guard reading;

    for (const in_ifaddr &ia : in_ifaddrhead) {
        ifnet *ifp = ia.ifa_ifp;
        if (ifp->if_type != IFT_ETHER || !(ifp->if_flags & IFF_MULTICAST) ||
            (addr & ia.ia_subnet_mask) != ia.ia_subnet_net)
            continue;
        if_acquire(ifp, ref);
        return ifp;
    }
    return nullptr;
}

/* Without a parent, the address chooses one. It cannot belong to another one's network. */
static int choose_parent(carp_softc *sc, in_addr addr) LETS_GO(softnet_lock)
{
    const bound_guard bound;
    psref ref;
    ifnet *parent = natural_parent(addr, &ref);
    int error = 0;

    // With a parent already set, an address on no known network is accepted, and only one on
    // another Ethernet's network is refused. Without a parent, a matching network is required.
    if (sc->sc_carpdev ? parent && parent != sc->sc_carpdev : !parent)
        error = EADDRNOTAVAIL;
    else if (!sc->sc_carpdev)
        error = carp_set_ifp(sc, parent);
    if_put(parent, &ref);
    return error;
}

/* The virtual host begins to take part when the address is complete: see carp_address_event(). */
static int carp_init_address(carp_softc *sc, ifaddr *ifa) LETS_GO(softnet_lock)
{
    if (ifa->ifa_addr->sa_family != AF_INET)
        return EAFNOSUPPORT;
    const in_addr addr = satocsin(ifa->ifa_addr)->sin_addr;

    ifa->ifa_rtrequest = arp_rtrequest;
    ifa->ifa_flags |= RTF_CONNECTED;
    if (addr != zeroin_addr) {
        if (int error = choose_parent(sc, addr))
            return error;
        if (int error = carp_join(sc))
            return error;
    }
    sc->if_flags |= IFF_UP;
    return 0;
}

void carp_address_event(void *, unsigned long command, void *address)
{
    ifnet *ifp = static_cast<ifaddr *>(address)->ifa_ifp;
    if (ifp->if_type != IFT_CARP)
        return;

    const softnet_guard guard;
    carp_softc *sc = carp_softc_of(ifp);
    // This also counts the addresses anew, and the tests below depend on that count.
    carp_identity_changed(sc);
    if (sc->sc_naddrs == 0)
        carp_leave(sc);
    // Deleting one of two addresses leaves a count of 1, so the state is kept. Deleting the last
    // one, or any other event, starts over from CARP_INIT.
    if (sc->sc_naddrs == 0 || command != IFIOC_DELADDR) {
        /* The others must agree first. */
        carp_stop_timers(sc);
        carp_set_state(sc, CARP_INIT);
    }
    carp_setrun(sc);
}

/* A master that goes says so, while it still can. */
static int carp_set_flags(carp_softc *sc, ifreq *request)
{
    const bool up = request->ifr_flags & IFF_UP;

    if (!up) {
        // This has to come before ifioctl_common() takes the interface down.
        const softnet_guard guard;
        sc->sc_bow_out = sc->sc_state == CARP_MASTER;
        if (sc->sc_bow_out)
            carp_send_ad(sc);
    }
    if (int error = ifioctl_common(sc, IFIOC_SETFLAGS, request))
        return error;

    const softnet_guard guard;
    if (!up) {
        carp_stop_timers(sc);
        carp_set_state(sc, CARP_INIT);
    }
    // Setting flags on a host that is up and already backup or master does not disturb it.
    if (!up || sc->sc_state == CARP_INIT)
        carp_setrun(sc);
    return 0;
}

// A number of zero or below passes, because set_vhid() takes it as "leave it as it is". So the -1
// that get_virtual_host() reports for no number can be handed back.
static bool is_valid(const carp_vhreq &host)
{
    return host.carpr_vhid <= 255 && host.carpr_advskew >= 0 && host.carpr_advskew < 255 &&
           host.carpr_advbase >= 0 && host.carpr_advbase < 256;
}

/* The parent by name; an empty name takes it away. */
static int set_parent(carp_softc *sc, carp_vhreq *host) LETS_GO(softnet_lock)
{
    const bound_guard bound;
    psref ref;

    // The name comes from the caller and may lack its final zero byte.
    host->carpr_carpdev[IFNAMSIZ - 1] = '\0';
    if (host->carpr_carpdev[0] == '\0') {
        if (sc->sc_carpdev)
            carpdetach(sc);
        return 0;
    }
    ifnet *parent = if_get(host->carpr_carpdev, &ref);
    if (!parent)
        return EINVAL;
    // Naming the present parent again is no change, and spares the host being attached anew.
    int error = parent == sc->sc_carpdev ? 0 : carp_set_ifp(sc, parent);
    if_put(parent, &ref);
    return error;
}

static void set_state(carp_softc *sc, int state) REQUIRES(softnet_lock)
{
    // A request cannot lead out of CARP_INIT, since something may still be missing there. Asking
    // for CARP_INIT has no effect either.
    if (sc->sc_state == CARP_INIT || sc->sc_state == state)
        return;
    if (state == CARP_MASTER)
        carp_master_down(sc);
    if (state == CARP_BACKUP)
        carp_step_back(sc);
}

static int set_vhid(carp_softc *sc, int vhid) LETS_GO(softnet_lock)
{
    if (vhid <= 0 || vhid == sc->sc_vhid)
        return 0;
    // carp_find() looks up by parent and number, so a number may be used once per parent.
    if (sc->sc_carpdev && carp_find(sc->sc_carpdev, vhid))
        return EINVAL;
    carp_stop_timers(sc);
    carp_set_state(sc, CARP_INIT);
    sc->sc_vhid = vhid;
    /* It may wait for memory. The interface does not run meanwhile, nor does another request. */
    mutex_exit(softnet_lock);
    carp_set_enaddr(sc);
    mutex_enter(softnet_lock);
    return 0;
}

static int set_virtual_host(carp_softc *sc, carp_vhreq *host) LETS_GO(softnet_lock)
{
    if (!is_valid(*host))
        return EINVAL;
    // The parent comes before the number, because set_vhid() looks for duplicates on the parent
    // that will be in use.
    if (int error = set_parent(sc, host))
        return error;
    set_state(sc, host->carpr_state);
    if (int error = set_vhid(sc, host->carpr_vhid))
        return error;
    // Both zero means keep the interval. Otherwise both values are taken over: base 0 with skew
    // 100 gives 390625 microseconds, whatever the base was before.
    if (host->carpr_advbase > 0 || host->carpr_advskew > 0) {
        sc->sc_advbase = host->carpr_advbase;
        sc->sc_advskew = host->carpr_advskew;
    }
    // The key is replaced on each request, so a caller who changes only the interval must send the
    // key along. The digest state is derived from key and number, and is therefore renewed after
    // both.
    memcpy(sc->sc_key, host->carpr_key, sizeof(sc->sc_key));
    carp_identity_changed(sc);
    carp_setrun(sc);
    return 0;
}

/* The pass phrase is only for those who may set it. */
static void get_virtual_host(carp_softc *sc, carp_vhreq *host) REQUIRES(softnet_lock)
{
    *host = {.carpr_state = sc->sc_state,
             .carpr_vhid = sc->sc_vhid,
             .carpr_advskew = sc->sc_advskew,
             .carpr_advbase = sc->sc_advbase};
    if (sc->sc_carpdev)
        strlcpy(host->carpr_carpdev, sc->sc_carpdev->if_name, sizeof(host->carpr_carpdev));
    // Without the privilege the request still succeeds, but the key is left out of the answer.
    if (kauth_authorize_network(kauth_cred_get(), KAUTH_NETWORK_INTERFACE,
                                KAUTH_REQ_NETWORK_INTERFACE_PRIV, sc, KAUTH_ARG(IFIOC_GETVH)) == 0)
        memcpy(host->carpr_key, sc->sc_key, sizeof(host->carpr_key));
}

static int change_virtual_host(carp_softc *sc, unsigned long command, void *data)
{
    const softnet_guard guard;

    switch (command) {
    case IFIOC_INITADDR:
        return carp_init_address(sc, static_cast<ifaddr *>(data));
    case IFIOC_ADDMULTI:
        return carp_addmulti(sc, &static_cast<const ifreq *>(data)->ifr_addr);
    case IFIOC_DELMULTI:
        return carp_delmulti(sc, &static_cast<const ifreq *>(data)->ifr_addr);
    case IFIOC_SETVH:
        return set_virtual_host(sc, &static_cast<carp_request *>(data)->host);
    // This is IFIOC_GETVH. A command added to the list in carp_ioctl() needs its own case here, or
    // it would be answered as that one.
    default:
        get_virtual_host(sc, &static_cast<carp_request *>(data)->host);
        return 0;
    }
}

int carp_ioctl(ifnet *ifp, unsigned long command, void *data)
{
    carp_softc *sc = carp_softc_of(ifp);

    switch (command) {
    case IFIOC_INITADDR:
    case IFIOC_ADDMULTI:
    case IFIOC_DELMULTI:
    case IFIOC_SETVH:
    case IFIOC_GETVH:
        return change_virtual_host(sc, command, data);
    case IFIOC_SETFLAGS:
        return carp_set_flags(sc, static_cast<ifreq *>(data));
    case IFIOC_SETCAPS: {
        int error = ifioctl_common(ifp, command, data);
        // ENETRESET asks the driver to set up its hardware again; there is none, so the change is
        // already complete.
        return error == ENETRESET ? 0 : error;
    }
    default:
        return ether_ioctl(ifp, command, data);
    }
}
