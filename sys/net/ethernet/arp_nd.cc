/* How IPv4 neighbours age, and what is done about it. */
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/base/printf.h"
#include "net/ethernet/arp_impl.h"
#include "net/ethernet/lltable.h"
#include "net/ethernet/nd.h"
#include "net/route/route.h"
#include "net/route/rtsock.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip.h"

// Milliseconds: a test finds an entry still reachable 29 seconds after the answer, and stale two
// seconds later.
constinit int arp_reachable = 30000;
constinit int arp_retrans = 1000;
constinit int arp_perform_nud = 1;

static bool arp_nud_enabled(ifnet *)
{
    return arp_perform_nud;
}

static int arp_llinfo_reachable(ifnet *)
{
    return arp_reachable;
}

static int arp_llinfo_retrans(ifnet *)
{
    return arp_retrans;
}

/* The source of a datagram, if its header is in one piece. */
static bool source_of(const mbuf *m, in_addr *source)
{
    // m_len covers the first buffer only, so a header spread over a chain counts as no source.
    if (!m || m->m_len <= int(sizeof(ip_header)))
        return false;
    *source = mtod<ip_header>(m)->ip_src;
    return true;
}

static const void *arp_llinfo_holdsrc(const llentry *lle, void *buffer)
    REQUIRES_SHARED(lle->lle_lock)
{
    // The entry's lock keeps the held packet in place while its header is read. Null leaves the
    // choice to the route.
    return source_of(lle->la_hold, static_cast<in_addr *>(buffer)) ? buffer : nullptr;
}

/* An address that the neighbour can answer to: the one it will hear from, or one on its link. */
static bool choose_source(const ifnet *ifp, in_addr target, const in_addr *wanted, in_addr *source)
{
    // The source of a waiting packet may belong to another host that this one forwards for; then
    // it is not on the interface, and the route decides.
    if (wanted) {
        const pserialize_read_guard reading;
        if (in_get_ia_on_iface(*wanted, ifp)) {
            *source = *wanted;
            return true;
        }
    }
    const sockaddr_in sin = in_sockaddr(target);
    // The route comes with a reference, so its address is copied before rt_unref(). One that
    // leaves by another interface is of no use, as the neighbour could not answer there.
    rtentry *rt = rtalloc1(sintocsa(&sin), 0);
    if (!rt)
        return false;
    const ifaddr *ifa = rt->rt_ifa;
    const bool usable = rt->rt_ifp == ifp && ifa && ifa->ifa_addr->sa_family == AF_INET;
    if (usable)
        *source = satocsin(ifa->ifa_addr)->sin_addr;
    rt_unref(rt);
    return usable;
}

static void arp_llinfo_output(ifnet *ifp, const void *taddr, const std::uint8_t *lladdr,
                              const void *wanted)
{
    const in_addr target = *static_cast<const in_addr *>(taddr);
    in_addr source;

    if (!choose_source(ifp, target, static_cast<const in_addr *>(wanted), &source)) {
        if (arp_may_log())
            log(LOG_DEBUG, "source can't be determined: dst=%s\n", in_text(target).text);
        return;
    }
    // With lladdr null the question is broadcast; otherwise it goes to the neighbour alone, as
    // when an old entry is checked.
    arprequest(ifp, {.sender = source,
                     .target = target,
                     .sender_hardware = own_lladdr(ifp),
                     .target_hardware = lladdr});
}

static void arp_llinfo_missed(ifnet *ifp, const void *taddr, std::int16_t, mbuf *m)
{
    const sockaddr_in target = in_sockaddr(*static_cast<const in_addr *>(taddr));
    in_addr addr;
    const bool known = source_of(m, &addr);
    const sockaddr_in source = in_sockaddr(known ? addr : zeroin_addr);

    // The packet ends here. Its source was copied above, for the message below.
    m_freem(m);
    {
        const mutex_guard guard(*softnet_lock);
        // Traffic through the silent neighbour can then fall back to another route, such as the
        // one a redirect had replaced.
        rt_forget_behind(target.sin_addr);
    }
    rt_clonedmsg(RTM_MISS, known ? sintocsa(&source) : nullptr, sintocsa(&target), nullptr, ifp);
}

/*
 * Entries are taken out of their table with the interface's lock, which comes before the entry's.
 * Between the two somebody else may have done it already.
 */
static void arp_free(llentry *lle, bool collect)
{
    lltable *table = lle->lle_tbl;
    ifnet *ifp = table->llt_ifp;
    const bool valid = lle->la_flags & LLE_VALID;

    if (valid || collect) {
        const sockaddr_in sin = in_sockaddr(*reinterpret_cast<const in_addr *>(lle->r_l3addr));
        rt_clonedmsg(RTM_DELETE, nullptr, sintocsa(&sin), valid ? lle->ll_addr : nullptr, ifp);
    }
    // The extra reference keeps the entry in memory while it is unlocked.
    lle_addref(lle);
    llentry_unlock(lle);

    const rw_write_guard guard(*ifp->if_afdata_lock);
    llentry_lock(lle, RW_WRITER);
    // Still linked: the extra reference goes back, and the table's own function frees the entry.
    // Otherwise that reference is left to lle_free_locked().
    if (lle->la_flags & LLE_LINKED) {
        lle_remref(lle);
        table->llt_free_entry(table, lle);
    } else {
        lle_free_locked(lle);
    }
}

// nd_delay counts seconds, nd_maxretrans milliseconds. A full Ethernet fragment carries 1480
// bytes, and 65515 / 1480 is a little over 44, hence 45 packets.
constinit nd_domain arp_nd_domain = {
    .nd_family = AF_INET,
    .nd_delay = 5,
    .nd_mmaxtries = 3,
    .nd_umaxtries = 3,
    .nd_retransmultiple = 3,
    .nd_maxretrans = 3000,
    .nd_maxnudhint = 0,
    .nd_maxqueuelen = 45, /* the fragments of the largest datagram */
    .nd_nud_enabled = arp_nud_enabled,
    .nd_reachable = arp_llinfo_reachable,
    .nd_retrans = arp_llinfo_retrans,
    .nd_holdsrc = arp_llinfo_holdsrc,
    .nd_output = arp_llinfo_output,
    .nd_missed = arp_llinfo_missed,
    .nd_free = arp_free,
};
