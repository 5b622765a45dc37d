/* Frames that an Ethernet interface received: are they for this host, and for which protocol? */
#include "io/mbuf/mbuf.h"
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "kern/entropy/pool.h"
#include "kern/entropy/rndsource.h"
#include "kern/sched/preempt.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/carp/carp.h"
#include "net/ethernet/arp.h"
#include "net/ethernet/ether_impl.h"
#include "net/interface/link_address.h"
#include "net/interface/pfil.h"
#include "netinet/ip/ip_var.h"

constinit kmutex bigpktpps_lock = {};

static void ether_drop(ifnet *ifp, mbuf *m, if_counter reason)
{
    m_freem(m);
    if_count(ifp, reason);
}

static bool is_own_address(const ifnet *ifp, const std::uint8_t *address)
{
    return memcmp(address, CLLADDR(ifp->if_sadl), ETHER_ADDR_LEN) == 0;
}

/*
 * Nobody can foresee all headers. The first ones help, and while there is too little to start from,
 * one a second: they never count as entropy, and so cannot end that.
 */
static void stir_entropy(const ether_header *eh)
{
    constexpr unsigned early_packets = 100;
    constexpr std::uint32_t never_full = ~std::uint32_t{0};
    static constinit unsigned seen = 0;
    static constinit time_t last = 0;

    if (seen >= early_packets && (time_uptime == last || entropy_epoch() != never_full))
        return;
    seen += seen < early_packets;
    last = time_uptime;
    rnd_add_data(nullptr, eh, sizeof(*eh), 0);
}

/* What else may stand in a frame besides the header and the data. */
static unsigned extra_length(const mbuf *m, std::uint16_t type)
{
    constexpr unsigned pppoe_header = 8;
    const unsigned check_sequence = m->m_flags & M_LINK0 ? ETHER_CRC_LEN : 0;

    if (type == ETHERTYPE_VLAN)
        return check_sequence + ETHER_VLAN_ENCAP_LEN;
    return check_sequence + (type == ETHERTYPE_PPPOE ? pppoe_header : 0);
}

/* A smaller MTU is for sending: other stations may not know of it. */
static bool is_oversize(const ifnet *ifp, const mbuf *m, std::uint16_t type)
{
    if (type == ETHERTYPE_MPLS)
        return false;
    return std::uint64_t(m->m_pkthdr.len) >
           max(ifp->if_mtu, std::uint64_t{ETHERMTU}) + sizeof(ether_header) + extra_length(m, type);
}

static void report_oversize(const ifnet *ifp, const mbuf *m)
{
    static constinit message_limit limit = {};
    const mutex_guard guard(bigpktpps_lock);

    if (limit.allows())
        printf("%s: discarding oversize frame (len=%d)\n", ifp->if_name, m->m_pkthdr.len);
}

/* To how many does the frame go? False: it is one of our own, heard back. */
static bool classify_multicast(ifnet *ifp, mbuf *m, const ether_header *eh)
{
    if (!ether_is_multicast(eh->ether_dhost))
        return true;
    if (!(ifp->if_flags & IFF_SIMPLEX) && is_own_address(ifp, eh->ether_shost))
        return false;
    const bool everybody = memcmp(eh->ether_dhost, etherbroadcastaddr, ETHER_ADDR_LEN) == 0;
    m->m_flags |= everybody ? M_BCAST : M_MCAST;
    if_count(ifp, IF_STAT_IMCASTS);
    return true;
}

/* A sound frame, without check sequence and tag; or null, and the reason is counted. */
static mbuf *check_frame(ifnet *ifp, mbuf *m)
{
    if (m->m_len < int(sizeof(ether_header)) && !(m = m_pullup(m, sizeof(ether_header)))) {
        if_count(ifp, IF_STAT_IERRORS);
        return nullptr;
    }
    const auto *eh = mtod<ether_header>(m);
    const std::uint16_t type = eh->ether_type;

    stir_entropy(eh);
    if (is_oversize(ifp, m, type)) {
        report_oversize(ifp, m);
        ether_drop(ifp, m, IF_STAT_IERRORS);
        return nullptr;
    }
    if (!classify_multicast(ifp, m, eh)) {
        ether_drop(ifp, m, IF_STAT_IQDROPS);
        return nullptr;
    }
    if (m->m_flags & M_LINK0) {
        m_adj(m, -ETHER_CRC_LEN);
        m->m_flags &= ~M_LINK0;
    }
    if_count(ifp, IF_STAT_IBYTES, m->m_pkthdr.len);
    if (!(m->m_flags & M_VLANTAG) && type == ETHERTYPE_VLAN && !(m = ether_strip_vlantag(m)))
        if_count(ifp, IF_STAT_IERRORS);
    return m;
}

/* Filters do not see what was sent to others. Null: a filter took the frame. */
static mbuf *filter_frame(ifnet *ifp, mbuf *m)
{
    if (!(m->m_flags & (M_BCAST | M_MCAST | M_LINK1)) && ifp->if_flags & IFF_PROMISC &&
        !is_own_address(ifp, mtod<ether_header>(m)->ether_dhost))
        m->m_flags |= M_LINK1;
    if (!(m->m_flags & M_LINK1) && pfil_run_hooks(ifp->if_pfilhead, &m, ifp, PFIL_IN))
        return nullptr;
    return m;
}

/* There are no VLANs. A tag may also give nothing but a priority. */
static bool take_priority_tag(ifnet *ifp, mbuf *m)
{
    const std::uint16_t type = mtod<ether_header>(m)->ether_type;

    if (!(m->m_flags & M_VLANTAG))
        return true;
    if (m->m_pkthdr.vlan_tag & VLAN_ID_MASK) {
        ether_drop(ifp, m, IF_STAT_NOPROTO);
        return false;
    }
    if (type == ETHERTYPE_VLAN || type == ETHERTYPE_QINQ) {
        ether_drop(ifp, m, IF_STAT_IQDROPS);
        return false;
    }
    m->m_flags &= ~M_VLANTAG;
    return true;
}

/* Is the frame for one of the virtual hosts on this interface? Then that one has it now. */
static bool give_to_carp(ifnet *ifp, mbuf *m)
{
    const int for_others = m->m_flags & M_LINK1;

    if (!ifp->if_carp || ifp->if_type == IFT_CARP)
        return false;
    m->m_flags &= ~M_LINK1;
    if (carp_input(ifp, m))
        return true;
    m->m_flags |= for_others;
    return false;
}

static bool is_slow_protocol(const mbuf *m)
{
    std::uint8_t subtype;

    if (m->m_pkthdr.len <= int(sizeof(ether_header)))
        return false;
    m_copydata(m, sizeof(ether_header), sizeof(subtype), &subtype);
    return subtype >= 1 && subtype <= 10;
}

/* ARP checks whether who sent the frame is who the message speaks of. */
static void note_sender(mbuf *m)
{
    m_tag *tag = m_tag_get(PACKET_TAG_ETHERNET_SRC, ETHER_ADDR_LEN, M_NOSLEEP);

    if (!tag)
        return;
    memcpy(m_tag_data<std::uint8_t>(tag), mtod<ether_header>(m)->ether_shost, ETHER_ADDR_LEN);
    m_tag_prepend(m, tag);
}

static void enqueue_packet(pktqueue *queue, mbuf *m, std::uint32_t hash)
{
    const kpreempt_guard on_this_cpu;

    KASSERT(queue != NULL);
    if (!pktq_enqueue(queue, m, hash))
        m_freem(m);
}

static void deliver_frame(ifnet *ifp, mbuf *m)
{
    const std::uint16_t type = mtod<ether_header>(m)->ether_type;

    if (type == ETHERTYPE_ARP)
        note_sender(m);
    m_adj(m, sizeof(ether_header));
    switch (type) {
    case ETHERTYPE_IP:
        return enqueue_packet(ip_pktq, m, pktq_rps_hash(&ether_pktq_rps_hash_p, m));
    case ETHERTYPE_ARP:
        return enqueue_packet(arp_pktq, m, 0);
    case ETHERTYPE_REVARP:
        return revarpinput(m);
    default: /* also the lengths that old frames have in this place */
        return ether_drop(ifp, m, IF_STAT_NOPROTO);
    }
}

void ether_input(ifnet *ifp, mbuf *m)
{
    KASSERT(!cpu_intr_p());
    KASSERT((m->m_flags & M_PKTHDR) != 0);

    if (!(ifp->if_flags & IFF_UP))
        return ether_drop(ifp, m, IF_STAT_IQDROPS);
    if (!(m = check_frame(ifp, m)) || !(m = filter_frame(ifp, m)))
        return;
    if (!take_priority_tag(ifp, m) || give_to_carp(ifp, m))
        return;
    if (mtod<ether_header>(m)->ether_type == ETHERTYPE_SLOWPROTOCOLS && !is_slow_protocol(m))
        return ether_drop(ifp, m, IF_STAT_IERRORS);
    if (m->m_flags & M_LINK1)
        return ether_drop(ifp, m, IF_STAT_IQDROPS);
    deliver_frame(ifp, m);
}
