/* Packets on their way to an Ethernet: to which address, and with which header. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/base/printf.h"
#include "kern/thread/bound.h"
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

/* Programs on this host listen to broadcasts, too, and the interface does not hear itself. */
static void loop_broadcast(ifnet *ifp, mbuf *m, const sockaddr *to, const rtentry *rt)
{
    if (!(m->m_flags & M_BCAST) || !(ifp->if_flags & IFF_SIMPLEX))
        return;
    if (mbuf *copy = m_copypacket(m, M_NOSLEEP))
        looutput(ifp, copy, to, rt);
}

/* Fill in the header for an IPv4 packet. On an error, ARP has taken the packet. */
static int address_ipv4(ifnet *ifp0, ifnet *ifp, mbuf *m, const sockaddr *to, const rtentry *rt,
                        ether_header *eh)
{
    eh->ether_type = ETHERTYPE_IP;
    if (m->m_flags & M_BCAST)
        memcpy(eh->ether_dhost, etherbroadcastaddr, ETHER_ADDR_LEN);
    else if (m->m_flags & M_MCAST)
        ether_map_ip_multicast(satocsin(to)->sin_addr, eh->ether_dhost);
    else if (int error = arpresolve(ifp0, rt, m, to, eh->ether_dhost, ETHER_ADDR_LEN))
        return error;
    loop_broadcast(ifp, m, to, rt);
    return 0;
}

/* False: the message does not say whom it is for. */
static bool address_arp(mbuf *m, ether_header *eh)
{
    auto *ah = mtod<arp_header>(m);

    if (m->m_flags & M_BCAST)
        memcpy(eh->ether_dhost, etherbroadcastaddr, ETHER_ADDR_LEN);
    else if (const std::uint8_t *target = ah->target_hardware())
        memcpy(eh->ether_dhost, target, ETHER_ADDR_LEN);
    else
        return false;
    ah->ar_hrd = ARPHRD_ETHER;
    const bool reverse = ah->ar_op == ARPOP_REVREQUEST || ah->ar_op == ARPOP_REVREPLY;
    eh->ether_type = reverse ? ETHERTYPE_REVARP : ETHERTYPE_ARP;
    return true;
}

/* The header of a packet with that destination. `*m` is null where the packet has been taken. */
static int choose_header(ifnet *ifp0, ifnet *ifp, mbuf **m, const sockaddr *to, const rtentry *rt,
                         ether_header *eh)
{
    memcpy(eh->ether_shost, CLLADDR(ifp->if_sadl), ETHER_ADDR_LEN);
    switch (to->sa_family) {
    case AF_INET:
        if (int error = address_ipv4(ifp0, ifp, *m, to, rt, eh)) {
            *m = nullptr;
            return error == EWOULDBLOCK ? 0 : error;
        }
        return 0;
    case AF_ARP:
        if (!address_arp(*m, eh))
            *m = m_freem(*m);
        return 0;
    case AF_HDRCMPLT:
        memcpy(eh, to->sa_data, sizeof(*eh));
        return 0;
    case AF_UNSPEC: {
        ether_header given;
        memcpy(&given, to->sa_data, sizeof(given));
        memcpy(eh->ether_dhost, given.ether_dhost, ETHER_ADDR_LEN);
        eh->ether_type = given.ether_type;
        return 0;
    }
    default:
        printf("%s: can't handle af%d\n", ifp->if_name, to->sa_family);
        return EAFNOSUPPORT;
    }
}

static bool is_running(const ifnet *ifp)
{
    return (ifp->if_flags & (IFF_UP | IFF_RUNNING)) == (IFF_UP | IFF_RUNNING);
}

/* Is this the address of the virtual host itself? */
static bool is_address_of(const ifnet *ifp, const sockaddr *to)
{
    const pserialize_read_guard reading;
    const ifaddr *ifa = ifa_ifwithaddr(to);

    return ifa && ifa->ifa_ifp == ifp;
}

static int output_error(ifnet *ifp, mbuf *m, int error)
{
    if_count(ifp, IF_STAT_OERRORS);
    m_freem(m);
    return error;
}

/* Send from `ifp0` through `ifp`, which are two only for a virtual host. */
static int send_frame(ifnet *ifp0, ifnet *ifp, mbuf *m, const sockaddr *to, const rtentry *rt)
{
    ether_header header;

    if (!is_running(ifp))
        return output_error(ifp, m, ENETDOWN);
    int error = choose_header(ifp0, ifp, &m, to, rt, &header);
    if (!m)
        return error;
    if (error)
        return output_error(ifp, m, error);

    KASSERT((m->m_flags & M_PKTHDR) != 0);
    if (header.ether_type == 0)
        header.ether_type = std::uint16_t(m->m_pkthdr.len);
    if (ifp != ifp0)
        memcpy(header.ether_shost, CLLADDR(ifp0->if_sadl), ETHER_ADDR_LEN);
    m = m_add_header(m, sizeof(header), alignof(ether_header));
    if (!m)
        return output_error(ifp, nullptr, ENOBUFS);
    *mtod<ether_header>(m) = header;

    error = pfil_run_hooks(ifp->if_pfilhead, &m, ifp, PFIL_OUT);
    if (error || !m)
        return error;
    if (ifp != ifp0)
        if_count(ifp0, IF_STAT_OBYTES, m->m_pkthdr.len);
    return ifq_enqueue(ifp, m);
}

int ether_output(ifnet *ifp0, mbuf *m, const sockaddr *to, const rtentry *rt)
{
    if (ifp0->if_type != IFT_CARP)
        return send_frame(ifp0, ifp0, m, to, rt);

    if (to && ifp0->if_link_state == IF_LINK_UP && is_address_of(ifp0, to))
        return looutput(ifp0, m, to, rt);
    ifnet *parent = carp_parent(ifp0);
    if (!is_running(ifp0))
        return output_error(parent, m, ENETDOWN);
    return send_frame(ifp0, parent, m, to, rt);
}
