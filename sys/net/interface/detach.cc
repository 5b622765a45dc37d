/* How an interface goes. */
#include "abi/errno.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/cpu/xcall.h"
#include "kern/hook/simplehook.h"
#include "kern/sync/pserialize.h"
#include "kern/sync/rwlock.h"
#include "kern/sysctl/sysctl.h"
#include "net/carp/carp.h"
#include "net/interface/impl.h"
#include "net/interface/pfil.h"
#include "net/interface/pktqueue.h"
#include "net/route/route.h"
#include "net/route/rtsock.h"
#include <span>

// The packet is the output function's to free, even when it fails. The address of this function is
// also the mark by which if_is_deactivated() knows a dead interface.
static int if_nulloutput(ifnet *, mbuf *m, const sockaddr *, const rtentry *)
{
    m_freem(m);
    return ENXIO;
}

static void if_nullinput(ifnet *, mbuf *m)
{
    m_freem(m);
}

static void if_nullstart(ifnet *) {}

int if_nulltransmit(ifnet *, mbuf *m)
{
    m_freem(m);
    return ENXIO;
}

int if_nullioctl(ifnet *, unsigned long, void *)
{
    return ENXIO;
}

static int if_nullinit(ifnet *)
{
    return ENXIO;
}

void if_nullstop(ifnet *, int) {}
static void if_nullslowtimo(ifnet *) {}
static void if_nulldrain(ifnet *) {}

/* Nothing new is sent, received or queued, and lookups do not find it any more. */
void if_deactivate(ifnet *ifp)
{
    const spl_guard level(IPL_SOFTNET);
    ifnet_ops &ops = ifp->if_ops;

    ops.output = if_nulloutput;
    ops.input = if_nullinput;
    ops.start = if_nullstart;
    ops.transmit = if_nulltransmit;
    ops.ioctl = if_nullioctl;
    ops.init = if_nullinit;
    ops.stop = if_nullstop;
    // A null pointer means that there is no such timer function, and it stays that way.
    if (ops.slowtimo)
        ops.slowtimo = if_nullslowtimo;
    ops.drain = if_nulldrain;
    // The limit changes under the queue's own lock. Packets that are already queued are not
    // touched here.
    mutex_guard guard(*ifp->if_sendq.sq_lock);
    ifp->if_sendq.sq_packets.sq_maxlen = 0;
}

bool if_is_deactivated(const ifnet *ifp)
{
    return ifp->if_ops.output == if_nulloutput;
}

/* In the protocols' requests there always is a socket. */
static void purge_protocol(const protosw &protocol, ifnet *ifp)
{
    // The socket lives on the stack for this one call, and only its protocol and lock are set; all
    // else is zero.
    socket nobody = {};
    nobody.so_proto = &protocol;
    nobody.so_lock = softnet_lock;
    protocol.pr_usrreqs->pr_purgeif(&nobody, ifp);
}

/* Have the protocols of a family forget the interface, those with all these flags. */
static void purge_protocols(const domain &family, std::uint16_t flags, ifnet *ifp)
{
    for (const protosw &protocol : std::span(family.dom_protosw, family.dom_protosw_end)) {
        // With flags of 0 the test holds for each protocol, which is what purge_addresses() wants;
        // detach_domains() asks for PR_IFPURGE.
        if ((protocol.pr_flags & flags) == flags && protocol.pr_usrreqs &&
            protocol.pr_usrreqs->pr_purgeif)
            purge_protocol(protocol, ifp);
    }
}

// Link-level addresses are passed over, as they have to last until the routes are deleted.
static ifaddr *first_protocol_address(ifnet *ifp) HAS_IT_ALONE
{
    for (ifaddr &ifa : ifp->if_addrlist) {
        if (ifa.ifa_addr->sa_family != AF_LINK)
            return &ifa;
    }
    return nullptr;
}

/* A family takes its addresses down itself: there are routes and memberships that go with them. */
static void purge_addresses(ifnet *ifp) HAS_IT_ALONE
{
    // The search starts anew each time, because one purge may take down several addresses of the
    // family, and the old pointer may be gone.
    while (ifaddr *ifa = first_protocol_address(ifp)) {
        const int family = ifa->ifa_addr->sa_family;
        const domain *dom = pffinddomain(family);
        KASSERTMSG(dom != NULL, "no domain for AF %d", family);
        purge_protocols(*dom, 0, ifp);
        // The pointer is only compared, not followed. If the same address is still first, its
        // family did not remove it, and it is taken out by force so that the loop ends.
        if (first_protocol_address(ifp) != ifa)
            continue;
        printf("if_detach: WARNING: AF %d not purged\n", family);
        ifa_remove(ifp, ifa);
    }
}

static void detach_domains(ifnet *ifp)
{
    for (domain &family : domains) {
        void *&data = ifp->if_afdata[family.dom_family];
        if (family.dom_ifdetach && data) {
            void *kept = data;
            // The slot is emptied first, so nobody finds the data there while the family takes it
            // apart.
            data = nullptr;
            family.dom_ifdetach(ifp, kept);
        }
        purge_protocols(family, PR_IFPURGE, ifp);
    }
}

/* From here on only those find the interface who have a reference. */
static void unpublish(ifnet *ifp)
{
    if_link_detach(ifp);
    {
        // Whoever holds the ioctl lock finishes with the old operations before they are exchanged.
        // The block ends so that this lock is released before ifnet_mtx is taken.
        mutex_guard guard(*ifp->if_ioctl_lock);
        if_deactivate(ifp);
    }
    mutex_guard guard(ifnet_mtx);
    if_index_release(ifp);
    ifnet_list.remove(ifp);
    ifnet_pslist.remove(ifp);
    // Readers walk the list without a lock, so this waits until those who may still see the
    // interface in it have left their read sections.
    pserialize_perform(ifnet_psz);
}

static void free_parts(ifnet *ifp) HAS_IT_ALONE
{
    // The hooks and the announcement come while the interface still has its parts; only then are
    // these freed.
    pfil_run_ifhooks(if_pfil, PFIL_IFNET_DETACH, ifp);
    pfil_head_destroy(ifp->if_pfilhead);
    rt_ifannouncemsg(ifp, IFAN_DEPARTURE);

    rw_obj_free(ifp->if_afdata_lock);
    if_percpuq_destroy(ifp->if_percpuq);
    mutex_obj_free(ifp->if_ioctl_lock);
    mutex_obj_free(ifp->if_sendq.sq_lock);
    if_stats_fini(ifp);
    KASSERT(!simplehook_has_hooks(ifp->if_linkstate_hooks));
    simplehook_destroy(ifp->if_linkstate_hooks);
    if (ifp->if_description)
        kmem_free_array(ifp->if_description, IFDESCRSIZE);
}

static int if_delroute_matcher(rtentry *rt, void *ifp)
{
    // Both ends count: a local route that p2p_rtrequest() moved to the loopback interface is still
    // found by the interface of its address.
    return rt->rt_ifp == ifp || rt->rt_ifa->ifa_ifp == ifp;
}

static void delete_routes(ifnet *ifp)
{
    const mutex_guard guard(*softnet_lock);

    for (int family = 0; family <= AF_MAX; family++)
        rt_delete_matched_entries(family, if_delroute_matcher, ifp, false);
}

static void remove_link_addresses(ifnet *ifp) HAS_IT_ALONE
{
    // The factory address goes too. By now purge_addresses() has left only link-level addresses in
    // the list, and the loop removes the rest of them.
    if_free_sadl(ifp, true);
    while (ifaddr *ifa = ifp->if_addrlist.first())
        ifa_remove(ifp, ifa);
}

// The order matters: first the interface becomes unreachable, then work in progress is waited for,
// then addresses and routes go, and memory is freed last.
void if_detach(ifnet *ifp)
{
    sysctl_teardown(&ifp->if_sysctl_nodes);
    unpublish(ifp);
    if_slowtimo_stop(ifp);
    if_deferred_start_fini(ifp);

    /* Nobody configures it any more, and nothing of it is on its way to a protocol. */
    _if_down(ifp);
    if (ifp->if_type != IFT_CARP)
        carp_ifdetach(ifp);
    pktq_ifdetach();
    // The barrier returns once each CPU has got past the software interrupts that were running, so
    // no handler is still using a packet's interface.
    xc_barrier(0);

    purge_addresses(ifp);
    /* Who tells of a route shows the link-level address of its interface, too. */
    delete_routes(ifp);
    remove_link_addresses(ifp);
    detach_domains(ifp);

    // Passive references taken before unpublish() may still be held. This waits for the last of
    // them, so it has to come before free_parts().
    psref_target_destroy(&ifp->if_psref, ifnet_psref_class);
    free_parts(ifp);
}
