/* Packets on their way to an Ethernet: to which address, and with which header. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/base/printf.h"
#include "kern/thread/bound.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/string.h"
#include "net/carp/carp.h"
#include "net/ethernet/arp.h"
#include "net/ethernet/arp_packet.h"
#include "net/ethernet/ether_impl.h"
#include "net/interface/link_address.h"
#include "net/interface/loop.h"
#include "net/interface/pfil.h"
#include "netinet/ip/in.h"

/* A group's frames go to an address with the low 23 bits of its own. */
void ether_map_ip_multicast(in_addr group, std::uint8_t *address)
{
    const std::uint32_t number = group.s_addr;

    memcpy(address, ether_ipmulticast_min, ETHER_ADDR_LEN);
    address[3] = std::uint8_t(number >> 16 & 0x7f);
    address[4] = std::uint8_t(number >> 8);
    address[5] = std::uint8_t(number);
}

namespace
{
/* A packet on its way, and the header that it gets. */
struct departing_frame {
    ifnet *from;    /* whose address it bears */
    ifnet *through; /* another one only for a virtual host */
    mbuf *m;        /* null: it has been taken */
    const sockaddr *to;
    const rtentry *rt;
    ether_header header;
};
} // namespace

/* Programs on this host listen to broadcasts, too, and the interface does not hear itself. */
static void loop_broadcast(const departing_frame &frame)
{
    if (!(frame.m->m_flags & M_BCAST) || !(frame.through->if_flags & IFF_SIMPLEX))
        return;
    if (mbuf *copy = m_copypacket(frame.m, M_NOSLEEP))
        looutput(frame.through, copy, frame.to, frame.rt);
}

static int address_ipv4(departing_frame *frame)
{
    std::uint8_t *station = frame->header.ether_dhost;

    frame->header.ether_type = ETHERTYPE_IP;
    if (frame->m->m_flags & M_BCAST) {
        memcpy(station, etherbroadcastaddr, ETHER_ADDR_LEN);
    } else if (frame->m->m_flags & M_MCAST) {
        ether_map_ip_multicast(satocsin(frame->to)->sin_addr, station);
    } else if (int error = arpresolve(frame->from, frame->rt, frame->m, frame->to, station)) {
        frame->m = nullptr;
        return error == EWOULDBLOCK ? 0 : error; /* it waits for the neighbour's answer */
    }
    loop_broadcast(*frame);
    return 0;
}

static void address_arp(departing_frame *frame)
{
    auto *ah = mtod<arp_header>(frame->m);
    const std::uint8_t *station =
        frame->m->m_flags & M_BCAST ? etherbroadcastaddr : ah->target_hardware();
    const bool reverse = ah->ar_op == ARPOP_REVREQUEST || ah->ar_op == ARPOP_REVREPLY;

    if (!station) { /* the message does not say whom it is for */
        frame->m = m_freem(frame->m);
        return;
    }
    memcpy(frame->header.ether_dhost, station, ETHER_ADDR_LEN);
    frame->header.ether_type = reverse ? ETHERTYPE_REVARP : ETHERTYPE_ARP;
    ah->ar_hrd = ARPHRD_ETHER;
}

/* Fill in the header, as the destination's family wants it. */
static int address_frame(departing_frame *frame)
{
    static constinit message_limit limit = {};
    ether_header &header = frame->header;
    auto *given = reinterpret_cast<const ether_header *>(frame->to->sa_data);

    memcpy(header.ether_shost, CLLADDR(frame->from->if_sadl), ETHER_ADDR_LEN);
    switch (frame->to->sa_family) {
    case AF_INET:
        return address_ipv4(frame);
    case AF_ARP:
        address_arp(frame);
        return 0;
    case AF_HDRCMPLT:
        if (frame->from == frame->through)
            memcpy(header.ether_shost, given->ether_shost, ETHER_ADDR_LEN);
        [[fallthrough]];
    case AF_UNSPEC:
        memcpy(header.ether_dhost, given->ether_dhost, ETHER_ADDR_LEN);
        header.ether_type = given->ether_type;
        return 0;
    default:
        if (limit.allows())
            printf("%s: can't handle af%d\n", frame->through->if_name, frame->to->sa_family);
        return EAFNOSUPPORT;
    }
}

/* Is this the address of the virtual host itself? */
static bool is_address_of(const ifnet *ifp, const sockaddr *to)
{
    const pserialize_read_guard reading;
    const ifaddr *ifa = ifa_ifwithaddr(to);

    return ifa && ifa->ifa_ifp == ifp;
}

static int output_error(const departing_frame &frame, int error)
{
    if_count(frame.through, IF_STAT_OERRORS);
    m_freem(frame.m);
    return error;
}

static int send_frame(departing_frame frame)
{
    ifnet *ifp = frame.through;

    if (!if_is_running(ifp) || !if_is_running(frame.from))
        return output_error(frame, ENETDOWN);
    int error = address_frame(&frame);
    if (!frame.m)
        return error;
    if (error)
        return output_error(frame, error);

    KASSERT((frame.m->m_flags & M_PKTHDR) != 0);
    if (frame.header.ether_type == 0)
        frame.header.ether_type = std::uint16_t(frame.m->m_pkthdr.len);
    frame.m = m_add_header(frame.m, sizeof(frame.header), alignof(ether_header));
    if (!frame.m)
        return output_error(frame, ENOBUFS);
    *mtod<ether_header>(frame.m) = frame.header;

    error = pfil_run_hooks(ifp->if_pfilhead, &frame.m, ifp, PFIL_OUT);
    if (error || !frame.m)
        return error;
    if (ifp != frame.from)
        if_count(frame.from, IF_STAT_OBYTES, frame.m->m_pkthdr.len);
    return ifq_enqueue(ifp, frame.m);
}

int ether_output(ifnet *ifp, mbuf *m, const sockaddr *to, const rtentry *rt)
{
    departing_frame frame = {.from = ifp, .through = ifp, .m = m, .to = to, .rt = rt};

    if (ifp->if_type != IFT_CARP)
        return send_frame(frame);
    if (ifp->if_link_state == IF_LINK_UP && is_address_of(ifp, to))
        return looutput(ifp, m, to, rt);

    const bound_guard bound;
    psref ref;
    int error = ENETUNREACH;
    frame.through = carp_parent(ifp, &ref);
    if (frame.through)
        error = send_frame(frame);
    else
        m_freem(m);
    if_put(frame.through, &ref);
    return error;
}
