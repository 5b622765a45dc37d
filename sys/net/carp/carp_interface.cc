/* The interfaces "carp0", "carp1": how they are made, and how frames get to them and away. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/string.h"
#include "net/carp/carp_impl.h"
#include "net/interface/ioctl/clone.h"
#include "net/interface/link_address.h"
#include "net/interface/pfil.h"

// Makes and destroys the virtual interfaces and passes frames between them and their parent.
// carp_input() is given each frame with the parent it came in on: broadcasts and multicasts are
// copied to the virtual hosts there, while a unicast frame goes to the master whose link-level
// address it carries. In the other direction carp_output() lets frames out only in the master
// state. Creation fills in the softc before it enters `carp_list`, which the receiving side
// searches; destruction takes it out again before freeing it.
constinit pslist<carp_softc, &carp_softc::sc_list> carp_list;

/* Only the master speaks. */
static int carp_output(ifnet *ifp, mbuf *m, const sockaddr *to, const rtentry *rt)
{
    if (carp_softc_of(ifp)->sc_state == CARP_MASTER)
        return ether_output(ifp, m, to, rt);
    // The caller has given the packet away, as with ether_output(), so it must be freed here too.
    m_freem(m);
    return ENETUNREACH;
}

/* There is no hardware, and frames wait at the parent. */
static void carp_start(ifnet *) {}
static int carp_restart(ifnet *)
{
    return 0;
}

/* A frame that goes to many goes to all virtual hosts, and stays the parent's, too. */
static void copy_to_all(const ifnet *parent, mbuf *m)
{
    pslist_walk(
        carp_list, ifnet_psref_class, [](carp_softc *sc) { return &sc->if_psref; },
        [=](carp_softc *sc) { return sc->sc_carpdev == parent; },
        [=](carp_softc *sc) {
            // Without memory for a copy this virtual host misses the frame; the walk goes on to
            // the others.
            if (mbuf *copy = m_copypacket(m, M_NOSLEEP)) {
                copy->m_flags &= ~(M_BCAST | M_MCAST); /* the interface finds out itself */
                // carp_process() later finds the interface by this index.
                copy->m_pkthdr.rcvif.index = sc->if_index;
                sc->if_ops.input(sc, copy);
            }
            return 0;
        });
}

/* The master with that link-level address, with a reference; or null. */
static carp_softc *find_master(const ifnet *parent, const std::uint8_t *address, psref *ref)
{
    const pserialize_read_guard reading;

    for (carp_softc &sc : carp_list) {
        if (sc.sc_carpdev == parent && sc.sc_state == CARP_MASTER && if_is_running(&sc) &&
            memcmp(CLLADDR(sc.if_sadl), address, ETHER_ADDR_LEN) == 0) {
            // The reference must be taken inside the read section; after it, nothing else would
            // keep the softc from being freed.
            if_acquire(&sc, ref);
            return &sc;
        }
    }
    return nullptr;
}

bool carp_input(ifnet *parent, mbuf *m)
{
    const bound_guard bound;
    psref ref;

    if (m->m_flags & (M_BCAST | M_MCAST)) {
        copy_to_all(parent, m);
        return false;
    }
    carp_softc *sc = find_master(parent, mtod<ether_header>(m)->ether_dhost, &ref);
    if (!sc)
        return false;
    m->m_pkthdr.rcvif.index = sc->if_index;
    if_input(sc, m);
    if_put(sc, &ref);
    return true;
}

static int carp_clone_create(if_clone *cloner, int unit) HAS_IT_ALONE
{
    auto *sc = kmem_new<carp_softc>(KM_NOSLEEP);
    if (!sc)
        return ENOMEM;

    sc->sc_advbase = 1;
    sc->sc_vhid = -1;
    sc->sc_init_counter = true;
    callout_init(&sc->sc_adv_tmo, CALLOUT_MPSAFE);
    callout_setfunc(&sc->sc_adv_tmo, carp_adv_timer, sc);
    callout_init(&sc->sc_md_tmo, CALLOUT_MPSAFE);
    callout_setfunc(&sc->sc_md_tmo, carp_md_timer, sc);

    if_initname(sc, cloner->ifc_name, unit);
    sc->if_private = sc;
    sc->if_flags = IFF_BROADCAST | IFF_SIMPLEX | IFF_MULTICAST;
    sc->if_ops.ioctl = carp_ioctl;
    sc->if_ops.start = carp_start;
    sc->if_ops.init = carp_restart;
    if_initialize(sc);
    ether_ifattach(sc, nullptr);
    // ether_ifattach() fills in the type and output routine of a plain Ethernet, so ours must be
    // set after it.
    sc->if_type = IFT_CARP;
    sc->if_link_state = IF_LINK_DOWN;
    sc->if_ops.output = carp_output;
    carp_set_enaddr(sc);
    carp_identity_changed(sc);
    {
        const mutex_guard guard(*softnet_lock);
        carp_list.push_back(sc);
    }
    if_register(sc);
    return 0;
}

static void free_softc(carp_softc *sc) HAS_IT_ALONE
{
    callout_destroy(&sc->sc_adv_tmo);
    callout_destroy(&sc->sc_md_tmo);
    while (carp_mc_entry *mc = sc->sc_mc_list.pop_front())
        kmem_intr_delete(mc);
    kmem_delete(sc);
}

static int carp_clone_destroy(ifnet *ifp)
{
    carp_softc *sc = carp_softc_of(ifp);

    mutex_enter(softnet_lock);
    carpdetach(sc);
    carp_leave(sc);
    carp_list.remove(sc);
    // The timers take `softnet_lock` themselves. callout_halt() is given the lock so that it can
    // let go of it while it waits for a running one; otherwise both would wait forever.
    callout_halt(&sc->sc_adv_tmo, softnet_lock);
    callout_halt(&sc->sc_md_tmo, softnet_lock);
    mutex_exit(softnet_lock);

    ether_ifdetach(sc);
    if_detach(sc);
    free_softc(sc);
    return 0;
}

static constinit if_clone carp_cloner = {
    .ifc_list = {},
    .ifc_name = "carp",
    .ifc_namelen = 4,
    .ifc_create = carp_clone_create,
    .ifc_destroy = carp_clone_destroy,
};

void carpattach(int)
{
    if_clone_attach(&carp_cloner);
    // The hook reports addresses of other interfaces too; carp_address_event() sorts those out.
    pfil_add_ihook(carp_address_event, nullptr, PFIL_IFADDR, if_pfil);
}
