/*
 * Tries control blocks through real datagram sockets, from the visit of a table to the packets
 * that leave an interface. Two tests use UDP's table udbtable directly: they hold softnet_lock
 * while they walk it or change its blocks, and give the lock up to close sockets. The last test
 * sends through two test links and compares the destination and next hop of each packet with a
 * list. It adds a route for that and deletes it at the end.
 */
#include "netinet/pcb/in_pcb.h"

#include "io/socket/sockbuf.h"
#include "io/socket/socket.h"
#include "io/socket/sockopt.h"
#include "kern/test/ktest.h"
#include "net/route/route.h"
#include "netinet/address/in_test_link.h"
#include "netinet/ip/in.h"
#include "netinet/udp/udp_var.h"
#include <utility>

static socket *new_socket()
{
    socket *so;
    KCHECK_EQ(socreate({.domain = AF_INET, .type = SOCK_DGRAM}, &so), 0);
    return so;
}

/* While the network's lock is given up, others close their sockets. */
KTEST(blocks_may_vanish_under_who_visits_them)
{
    constexpr int sockets = 6;
    socket *so[sockets];
    int visits = 0;

    for (socket *&each : so)
        each = new_socket();
    mutex_enter(softnet_lock);
    inpcb_walk(&udbtable, [&](inpcb *inp) {
        /* The newest one comes first. The two behind it go. */
        visits++;
        // Only the visit to the newest block closes sockets; the others are just counted.
        if (inp != so[sockets - 1]->so_pcb)
            return;
        // soclose is called without the lock, and the lock is taken again before the walk goes on,
        // as it expects to hold it.
        mutex_exit(softnet_lock);
        // Leaves nullptr behind, so that the loop at the end does not close the socket a second
        // time.
        soclose(std::exchange(so[sockets - 2], nullptr));
        soclose(std::exchange(so[sockets - 3], nullptr));
        mutex_enter(softnet_lock);
    });
    mutex_exit(softnet_lock);
    // Six sockets less the two closed before their turn make 4. One of those was next in line, so
    // a walk that had merely remembered its successor would go wrong. Other UDP sockets in the
    // table would raise the count.
    KCHECK_EQ(visits, sockets - 2);
    for (socket *each : so) {
        if (each)
            soclose(each);
    }
}

// Static, so that the lambda which adds to it needs no capture.
static int notified;

KTEST(errors_reach_those_who_are_connected_to_their_origin)
{
    constexpr in_addr here = {0x0a000001}, there = {0x0a000002};
    socket *so[2] = {new_socket(), new_socket()};

    mutex_enter(softnet_lock);
    for (int i = 0; i < 2; i++) {
        auto *inp = static_cast<inpcb *>(so[i]->so_pcb);
        // The peer is written by hand instead of connecting. inpcb_set_state comes last, since it
        // files the block by these fields.
        inp->inp_local_addr() = here;
        inp->inp_foreign_addr() = there;
        inp->inp_fport = 53;
        inpcb_set_port(inp, std::uint16_t(1000 + i));
        inpcb_set_state(inp, INPCB_ST_CONNECTED);
    }
    auto count = [](inpcb *, int error) { notified += error; };
    notified = 0;
    KCHECK_EQ(inpcb_notify(&udbtable, there, 53, here, 1001, 1, count), 1);
    // Ports 1000 and 1001 are taken, 1002 is nobody's.
    KCHECK_EQ(inpcb_notify(&udbtable, there, 53, here, 1002, 1, count), 0);
    KCHECK_EQ(inpcb_notify(&udbtable, zeroin_addr, 53, here, 1001, 1, count), 0);
    KCHECK_EQ(notified, 1);
    inpcb_notifyall(&udbtable, there, 10, count);
    inpcb_notifyall(&udbtable, here, 100, count);
    inpcb_notifyall(&udbtable, zeroin_addr, 100, count);
    // One from inpcb_notify and 10 for each of the two blocks make 21. The calls with 100 must
    // reach nobody: here is the local address of the blocks, not their peer, and the zero address
    // is turned away.
    KCHECK_EQ(notified, 21);
    mutex_exit(softnet_lock);
    soclose(so[0]);
    soclose(so[1]);
}

/* Where datagrams go that name an interface, or a source; and what the others do. */
KTEST(everybody_is_answered_where_he_asked)
{
    constexpr in_addr first = {0x0a000001}, second = {0x0a000101}, router = {0x0a000109};
    constexpr in_addr all = {INADDR_BROADCAST}, behind_router = {0x0a090001}, any = {};
    static constexpr struct {
        in_addr to;
        in_addr bound_to;
        // If set, the datagram carries an in_pktinfo with the index of the second link.
        bool named; /* the second link */
        bool arrives_there;
        in_addr destination;
        // Differs from the destination only for the host behind the router, where the packet has
        // to be handed to the router first.
        in_addr next_hop;
    } cases[] = {
        {behind_router, any, true, true, behind_router, router},
        {{0x0a000105}, any, true, true, {0x0a000105}, {0x0a000105}},
        {all, any, true, true, all, all},
        {all, second, false, true, {0x0a0001ff}, {0x0a0001ff}},
        {all, any, false, false, {0x0a0000ff}, {0x0a0000ff}},
    };
    const sockaddr_in network = in_sockaddr({0x0a090000}), mask = in_sockaddr({0xffff0000});
    const sockaddr_in gateway = in_sockaddr(router);
    constexpr int on = 1;
    test_link links[] = {{0, IFF_BROADCAST}, {1, IFF_BROADCAST}};

    KCHECK_EQ(links[0].add(first.s_addr, 0xffffff00), 0);
    KCHECK_EQ(links[1].add(second.s_addr, 0xffffff00), 0);
    const auto change = [&](int request) {
        // The lock is held just for the change of the route, and is free again when the sockets
        // are used below.
        const mutex_guard guard(*softnet_lock);
        return rtrequest(request, sintocsa(&network), sintocsa(&gateway), sintocsa(&mask),
                         RTF_GATEWAY, nullptr);
    };
    KCHECK_EQ(change(RTM_ADD), 0);
    for (const auto &one : cases) {
        const in_pktinfo info = {.ipi_ifindex = links[1]->if_index};
        const sockaddr_in to = in_sockaddr(one.to, 68), own = in_sockaddr(one.bound_to, 67);
        socket *so = new_socket();
        KCHECK_EQ(so_setsockopt(curlwp, so, SOL_SOCKET, SO_BROADCAST, &on, sizeof(on)), 0);
        KCHECK_EQ(sobind(so, sintocsa(&own), curlwp), 0);
        KCHECK_EQ(sosend(so, {.to = sintocsa(&to),
                              .packet = m_gethdr(M_MAYSLEEP, MT_DATA),
                              .control = one.named ? sbcreatecontrol(&info, sizeof(info),
                                                                     IP_PKTINFO, IPPROTO_IP)
                                                   : nullptr}),
                  0);
        soclose(so);
        // The bool serves as index: false is the first link, true the second.
        test_link &link = links[one.arrives_there];
        // The packet is read in the next lines, so there has to be one.
        KREQUIRE(link.last);
        KCHECK_EQ(mtod<ip_header>(link.last)->ip_dst.s_addr, one.destination.s_addr);
        KCHECK_EQ(link.next_hop.s_addr, one.next_hop.s_addr);
        m_freem(link.last);
        // Cleared so that the next case cannot pass with the packet of this one.
        link.last = nullptr;
    }
    KCHECK_EQ(change(RTM_DELETE), 0);
}
