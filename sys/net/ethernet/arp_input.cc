/* ARP messages that came in: learn from them, and answer those who ask for an address of ours. */
#include "abi/if_ether.h"
#include "abi/route.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/base/printf.h"
#include "kern/thread/bound.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/string.h"
#include "net/carp/carp.h"
#include "net/ethernet/arp_impl.h"
#include "net/ethernet/ether.h"
#include "net/ethernet/lltable.h"
#include "net/ethernet/nd.h"
#include "net/interface/address/text.h"
#include "net/interface/pktqueue.h"
#include "net/route/rtsock.h"
#include "netinet/ip/in.h"

namespace
{
struct arp_input {
    ifnet *ifp;
    mbuf *m;
    arp_header *ah;
    in_addr isaddr; /* the sender's address */
    in_addr itaddr; /* the target's address */
    in_ifaddr *own; /* this host's address that the message is about, or null */
    in_addr myaddr; /* that address, or else any of this host on the link */

    std::uint8_t *sender_hardware() const { return ah->sender_hardware(); }
};
} // namespace

static void arp_count(arp_stat which)
{
    arp_stat_add(which, 1);
}

static mbuf *arp_reject(mbuf *m, arp_stat reason)
{
    arp_count(reason);
    return m_freem(m);
}

bool arp_may_log()
{
    static constinit message_limit limit = {};
    return limit.allows();
}

/* Only one kind of link has messages of another layout, and it has no others. */
static bool fits_link(const arp_header *ah, const ifnet *ifp)
{
    return (ah->ar_hrd == ARPHRD_IEEE1394) == (ifp->if_type == IFT_IEEE1394);
}

static bool is_about_ipv4(const arp_header *ah)
{
    return ah->ar_pro == ETHERTYPE_IP || ah->ar_pro == ETHERTYPE_TRAIL;
}

/* The message in one piece that is ours alone; or null. */
static mbuf *arp_check(mbuf *m, const ifnet *ifp)
{
    if (m->m_len < int(sizeof(arp_header)) && !(m = m_pullup(m, sizeof(arp_header)))) {
        arp_count(ARP_STAT_RCVBADLEN);
        return nullptr;
    }
    const auto *ah = mtod<arp_header>(m);
    const int length = ah->length();

    if (!fits_link(ah, ifp) || !is_about_ipv4(ah))
        return arp_reject(m, ARP_STAT_RCVBADPROTO);
    if (ah->ar_pln != sizeof(in_addr))
        return m_freem(m);
    if (m->m_pkthdr.len < length)
        return arp_reject(m, ARP_STAT_RCVBADLEN);
    m_adj(m, length - m->m_pkthdr.len); /* short frames are filled up */
    /* The answer will be written over the question. */
    if ((m->m_len < length || M_DATA_READONLY(m)) && !(m = m_copyup(m, length, 0)))
        arp_count(ARP_STAT_RCVBADLEN);
    return m;
}

/* Does this host answer for the address on the link that the message came from? */
static bool answers_for(const in_ifaddr &ia, const arp_input &in, int *virtual_hosts, int *number)
    REQUIRES(softnet_lock)
{
    const ifnet *ifp = ia.ifa_ifp;

    if (ifp->if_type != IFT_CARP || !if_is_running(ifp))
        return ifp == in.ifp;
    ++*number;
    return ifp == in.ifp && carp_iamatch(&ia, in.sender_hardware(), virtual_hosts, *number);
}

/* The host's address that the message speaks of, with a reference; or null. */
static in_ifaddr *find_own(const arp_input &in, in_addr addr, psref *ref) REQUIRES(softnet_lock)
{
    const pserialize_read_guard reading;
    int virtual_hosts = 0, number = 0;

    for (in_ifaddr &ia : in_ifaddrhashtbl[in_hash(addr) % in_ifaddrhashtbl.size()]) {
        if (ia.ia_local.sin_addr == addr && answers_for(ia, in, &virtual_hosts, &number)) {
            ifa_acquire(&ia, ref);
            return &ia;
        }
    }
    return nullptr;
}

/* Whose address may the host use to talk to the sender? False: it has none there. */
static bool any_address_on(const ifnet *ifp, in_addr preferred, in_addr *address)
{
    const pserialize_read_guard reading;
    const in_ifaddr *ia = in_get_ia_on_iface(preferred, ifp);

    if (!ia)
        ia = in_get_ia_from_ifp(ifp);
    if (ia)
        *address = ia->ia_local.sin_addr;
    return ia;
}

/* The frame came from another station than the message: somebody forwarded it, or lies. */
static bool is_from_others(const arp_input &in)
{
    m_tag *tag = m_tag_find(in.m, PACKET_TAG_ETHERNET_SRC);

    return tag && (in.ah->ar_hln != ETHER_ADDR_LEN ||
                   memcmp(m_tag_data<std::uint8_t>(tag), in.sender_hardware(), ETHER_ADDR_LEN));
}

/* Does the sender use, or test, the address that the host has or tests itself? */
static bool is_conflict(const arp_input &in)
{
    constexpr std::uint32_t in_doubt = IN_ADDRF_TENTATIVE | IN_ADDRF_DUPLICATED;

    if (!in.own)
        return false;
    const bool probe = in.isaddr == zeroin_addr && in.itaddr == in.myaddr &&
                       in.m->m_flags & M_BCAST && in.own->ia_addrflags & in_doubt;
    return (in.isaddr == in.myaddr || probe) && !is_from_others(in);
}

/* The entry says something else. May the message change that? */
static bool may_overwrite(const arp_input &in, const llentry *lle)
{
    const ifnet *ifp = lle->lle_tbl->llt_ifp;
    char lladdr[3 * ETHER_ADDR_LEN];
    static constinit message_limit limit = {}; /* whoever wants to be somebody else is heard of */

    lla_snprintf(lladdr, sizeof(lladdr), in.sender_hardware(), in.ah->ar_hln);
    if (lle->la_flags & LLE_STATIC) {
        arp_count(ARP_STAT_RCVOVERPERM);
        if (log_permanent_modify && limit.allows())
            log(LOG_INFO, "%s tried to overwrite permanent arp info for %s\n", lladdr,
                in_text(in.isaddr).text);
        return false;
    }
    if (ifp != in.ifp) {
        arp_count(ARP_STAT_RCVOVERINT);
        if (log_wrong_iface && limit.allows())
            log(LOG_INFO, "%s on %s tried to overwrite arp info for %s on %s\n", lladdr,
                in.ifp->if_name, in_text(in.isaddr).text, ifp->if_name);
        return false;
    }
    arp_count(ARP_STAT_RCVOVER);
    if (log_movements && limit.allows())
        log(LOG_INFO, "arp info overwritten for %s by %s\n", in_text(in.isaddr).text, lladdr);
    return true;
}

/* Take the sender's address over. What it means for the entry's state and its listeners. */
static void update_entry(const arp_input &in, llentry *lle, bool changed)
{
    const bool answer = in.ah->ar_op == ARPOP_REPLY && in.itaddr == in.myaddr;
    const bool news = changed || !(lle->la_flags & LLE_VALID);

    KASSERT(in.ifp->if_sadl->sdl_alen == in.ifp->if_addrlen);
    KASSERT(in.ifp->if_addrlen <= sizeof(lle->ll_addr));
    memcpy(lle->ll_addr, in.sender_hardware(), in.ifp->if_addrlen);
    lle->la_flags |= LLE_VALID;
    lle->la_asked = 0;
    if (!changed && answer) {
        lle->ln_byhint = 0;
        lle->ln_state = ND_REACHABLE;
        if (!(lle->la_flags & LLE_STATIC))
            nd_set_timer(lle, ND_TIMER_REACHABLE);
    } else if (changed || lle->ln_state <= ND_INCOMPLETE) {
        /* Who only asks is known from now on, too, but not for ever. */
        lle->ln_state = ND_STALE;
        nd_set_timer(lle, ND_TIMER_GC);
    }
    if (news) {
        const sockaddr_in sin = in_sockaddr(in.isaddr);
        rt_clonedmsg(changed ? RTM_CHANGE : RTM_ADD, nullptr, sintocsa(&sin), lle->ll_addr, in.ifp);
    }
}

/* The packets that waited for this neighbour. Unlocks the entry. */
static void send_held(ifnet *ifp, in_addr addr, llentry *lle)
{
    KASSERT(rw_write_held(&lle->lle_lock));
    const sockaddr_in to = in_sockaddr(addr);
    mbuf *next = lle->la_hold;
    const int count = lle->la_numheld;

    lle->la_hold = nullptr;
    lle->la_numheld = 0;
    llentry_unlock(lle);
    arp_stat_add(ARP_STAT_DFRSENT, count);
    arp_stat_add(ARP_STAT_DFRTOTAL, count);
    while (mbuf *m = next) {
        next = m->m_nextpkt;
        m->m_nextpkt = nullptr;
        ifp->if_ops.output(ifp, m, sintocsa(&to), nullptr);
    }
}

/* False: the message contradicts what is known, and is not worth an answer. */
static bool learn_sender(const arp_input &in)
{
    llentry *lle = arplookup(in.ifp, in.isaddr, true);

    /* Who speaks to others is no news, unless he is known. */
    if (!lle && in.itaddr == in.myaddr)
        lle = arp_create(in.ifp, in.isaddr);
    if (!lle)
        return true;
    const bool changed =
        lle->la_flags & LLE_VALID && memcmp(lle->ll_addr, in.sender_hardware(), in.ah->ar_hln) != 0;
    if (changed && !may_overwrite(in, lle)) {
        llentry_unlock(lle);
        return false;
    }
    update_entry(in, lle, changed);
    send_held(in.ifp, in.isaddr, lle);
    return true;
}

/* Among several virtual hosts with one address, only one answers. */
static bool is_asked_for(const arp_input &in)
{
    const pserialize_read_guard reading;
    const in_ifaddr *ia = in_get_ia_on_iface(in.itaddr, in.ifp);

    return ia && !(ia->ia_addrflags & IN_ADDRF_NOTREADY) && (in.own || in.ifp->if_type != IFT_CARP);
}

/* The address to answer with: the host's own, or that of a neighbour it speaks for. */
static bool find_answer(const arp_input &in, std::uint8_t *lladdr)
{
    if (in.itaddr == in.myaddr) {
        memcpy(lladdr, own_lladdr(in.ifp), in.ah->ar_hln);
        return is_asked_for(in);
    }
    llentry *lle = arplookup(in.ifp, in.itaddr, false);
    if (!lle)
        return false;
    const bool published = lle->la_flags & LLE_PUB;
    memcpy(lladdr, lle->ll_addr, in.ah->ar_hln);
    llentry_unlock(lle);
    return published;
}

/* Write the answer over the question. Takes the message. */
static void answer_request(const arp_input &in)
{
    std::uint8_t lladdr[sizeof(llentry::ll_addr)];
    arp_header *ah = in.ah;

    arp_count(ARP_STAT_RCVREQUEST);
    if (!find_answer(in, lladdr)) {
        m_freem(in.m);
        return;
    }
    if (std::uint8_t *target = ah->target_hardware())
        memcpy(target, in.sender_hardware(), ah->ar_hln);
    memcpy(ah->sender_hardware(), lladdr, ah->ar_hln);
    arp_set_address(ah->target_protocol(), in.isaddr);
    arp_set_address(ah->sender_protocol(), in.itaddr);
    ah->ar_op = ARPOP_REPLY;
    ah->ar_pro = ETHERTYPE_IP;
    in.m->m_flags &= ~(M_BCAST | M_MCAST);
    if (in.ifp->if_type == IFT_IEEE1394)
        in.m->m_flags |= M_BCAST;
    arp_count(ARP_STAT_SNDREPLY);
    arp_send(in.ifp, in.m);
}

static bool is_from_this_host(const arp_input &in)
{
    psref ref;
    ifnet *ifp = if_get_bylla(in.sender_hardware(), in.ah->ar_hln, &ref);

    if_put(ifp, &ref);
    return ifp;
}

/* Could another station on this link have sent the message? */
static bool is_plausible(const arp_input &in)
{
    const ifnet *ifp = in.ifp;

    if (in.ah->ar_hln != ifp->if_addrlen) {
        arp_count(ARP_STAT_RCVBADLEN);
        if (arp_may_log())
            log(LOG_WARNING, "arp from %s: addr len: new %d, i/f %d (ignored)\n",
                in_text(in.isaddr).text, in.ah->ar_hln, ifp->if_addrlen);
        return false;
    }
    if (is_from_this_host(in)) {
        arp_count(ARP_STAT_RCVLOCALSHA);
        return false;
    }
    if (memcmp(in.sender_hardware(), ifp->if_broadcastaddr, ifp->if_addrlen) == 0) {
        arp_count(ARP_STAT_RCVBCASTSHA);
        if (arp_may_log())
            log(LOG_ERR, "%s: arp: link address is broadcast for IP address %s!\n", ifp->if_name,
                in_text(in.isaddr).text);
        return false;
    }
    return !(in.isaddr == zeroin_addr && in.itaddr == zeroin_addr);
}

/* Takes the message. */
static void arp_process(const arp_input &in)
{
    const bool nameless = in.isaddr == zeroin_addr;

    if (nameless || in.isaddr == in.myaddr)
        arp_count(nameless ? ARP_STAT_RCVZEROSPA : ARP_STAT_RCVLOCALSPA);
    if (in.itaddr == zeroin_addr)
        arp_count(ARP_STAT_RCVZEROTPA);

    if (is_conflict(in)) {
        arp_dad_conflict(in.own, in.sender_hardware());
    } else if (in.itaddr != zeroin_addr && (nameless || learn_sender(in))) {
        if (in.ah->ar_op == ARPOP_REQUEST)
            return answer_request(in);
        if (in.ah->ar_op == ARPOP_REPLY)
            arp_count(ARP_STAT_RCVREPLY);
    }
    m_freem(in.m);
}

void in_arpinput(ifnet *ifp, mbuf *m)
{
    auto *ah = mtod<arp_header>(m);
    arp_input in = {.ifp = ifp,
                    .m = m,
                    .ah = ah,
                    .isaddr = arp_address(ah->sender_protocol()),
                    .itaddr = arp_address(ah->target_protocol())};
    psref ref;

    if (m->m_flags & (M_BCAST | M_MCAST))
        arp_count(ARP_STAT_RCVMCAST);
    if (ifp->if_flags & IFF_NORESOLVE || !is_plausible(in)) {
        m_freem(m);
        return;
    }
    if (in.isaddr != zeroin_addr)
        in.own = find_own(in, in.isaddr, &ref);
    if (!in.own)
        in.own = find_own(in, in.itaddr, &ref);
    if (in.own)
        in.myaddr = in.own->ia_local.sin_addr;
    else if (!any_address_on(ifp, in.isaddr, &in.myaddr)) {
        arp_reject(m, ARP_STAT_RCVNOINT);
        return;
    }
    arp_process(in);
    ifa_release(in.own, &ref);
}

void arp_receive(mbuf *m, void (*process)(ifnet *, mbuf *))
{
    const bound_guard bound;
    psref ref;
    ifnet *ifp = if_get_byindex(m->m_pkthdr.rcvif.index, &ref);

    if (!ifp)
        arp_reject(m, ARP_STAT_RCVNOINT);
    else if ((m = arp_check(m, ifp)))
        process(ifp, m);
    if_put(ifp, &ref);
}

void arpintr(void *)
{
    const mutex_guard guard(*softnet_lock);

    while (mbuf *m = pktq_dequeue(arp_pktq)) {
        arp_count(ARP_STAT_RCVTOTAL);
        arp_receive(m, in_arpinput);
    }
}
