/*
 * Adds, changes and removes IPv4 addresses on test links and checks what follows for masks,
 * broadcasts, routes and tunnels. A test acts through its link's add(), remove() and configure(),
 * then looks at the result with find() for the address and with way_to() and is_own() for the
 * routing table; change_route() alters routes by hand. Every test builds its own links, but inside
 * one the order of the steps matters, because a route that one address gives up may pass to
 * another. Addresses are plain numbers, so 0x0a010203 is 10.1.2.3.
 */
#include "kern/test/ktest.h"
#include "net/route/route.h"
#include "netinet/address/in_test_link.h"

static constexpr unsigned lan = IFF_BROADCAST | IFF_MULTICAST;

static in_ifaddr *find(const test_link &link, std::uint32_t addr)
{
    // Null means that the address is not on this link, which is what the tests expect after a
    // removal or a refused change.
    const pserialize_read_guard guard;
    return in_get_ia_on_iface({addr}, link);
}

KTEST(networks_follow_from_address_and_mask)
{
    constexpr struct {
        std::uint32_t addr, mask, wanted_mask, class_mask, broadcast, class_broadcast;
    } cases[] = {
        {0x0a010203, 0, 0xff000000, 0xff000000, 0x0affffff, 0x0affffff},
        {0xac100101, 0, 0xffff0000, 0xffff0000, 0xac10ffff, 0xac10ffff},
        {0xc0a80101, 0, 0xffffff00, 0xffffff00, 0xc0a801ff, 0xc0a801ff},
        {0xc0a80101, 0xffff0000, 0xffff0000, 0xffff0000, 0xc0a8ffff, 0xc0a8ffff},
        {0xc0a80101, 0xfffffff0, 0xfffffff0, 0xffffff00, 0xc0a8010f, 0xc0a801ff},
        {0xc0a80101, 0xfffffffe, 0xfffffffe, 0xffffff00, 0xffffffff, 0xffffffff},
    };
    test_link link(0, lan);

    for (const auto &c : cases) {
        KCHECK_EQ(link.add(c.addr, c.mask), 0);
        const in_ifaddr *ia = find(link, c.addr);
        KREQUIRE(ia);
        KCHECK_EQ(ia->ia_subnet_mask.s_addr, c.wanted_mask);
        KCHECK_EQ(ia->ia_class_mask.s_addr, c.class_mask);
        KCHECK_EQ(ia->ia_subnet_net.s_addr, c.addr & c.wanted_mask);
        KCHECK_EQ(ia->ia_dest.sin_addr.s_addr, c.broadcast);
        KCHECK_EQ(ia->ia_class_broadcast.s_addr, c.class_broadcast);
        KCHECK(in_broadcast({c.broadcast}, link));
        KCHECK(!in_broadcast({c.addr}, link));
        KCHECK_EQ(link.remove(c.addr), 0);
        KCHECK_EQ(find(link, c.addr), nullptr);
    }
    // Each address had joined the all-hosts group on this multicast link, and its removal has to
    // give that membership back.
    KCHECK_EQ(link.groups, 0);
}

KTEST(a_given_broadcast_address_replaces_the_computed_one)
{
    test_link link(0, lan);
    ifreq request = {};

    KCHECK_EQ(link.add(0x0a010203, 0xffffff00), 0);
    KCHECK(in_broadcast({0x0a0102ff}, link));
    *satosin(&request.ifr_addr) = in_sockaddr({0x0a010280});
    KCHECK_EQ(link.configure(IFIOC_SETBRDADDR, &request), 0);
    KCHECK(in_broadcast({0x0a010280}, link));
    KCHECK(!in_broadcast({0x0a0102ff}, link));
    // The broadcast address of the whole class A network, 0x0a000000 | 0x00ffffff, is kept apart
    // from the one that was replaced and still counts.
    KCHECK(in_broadcast({0x0affffff}, link));
}

/* The interface that packets to an address go through, if there is a way. */
static ifnet *way_to(std::uint32_t addr, bool *own = nullptr)
{
    const mutex_guard guard(*softnet_lock);
    const sockaddr_in sin = in_sockaddr({addr});
    rtentry *rt = rtalloc1(sintocsa(&sin), 0);
    if (!rt)
        return nullptr;
    // Both values are read while the reference is held, because the route may go away once it is
    // given up.
    ifnet *ifp = rt->rt_ifp;
    if (own)
        *own = rt->rt_flags & RTF_LOCAL;
    rt_unref(rt);
    return ifp;
}

static bool is_own(std::uint32_t addr)
{
    // Without a route way_to() leaves this untouched, so an address that cannot be reached is not
    // an own one.
    bool own = false;
    way_to(addr, &own);
    return own;
}

/* As an administrator does. */
static int change_route(int command, std::uint32_t network, std::uint32_t netmask,
                        std::uint32_t router = 0)
{
    // A deletion leaves the router at 0: the network and its mask are enough to find the route.
    const mutex_guard guard(*softnet_lock);
    const sockaddr_in to = in_sockaddr({network}), mask = in_sockaddr({netmask});
    const sockaddr_in gateway = in_sockaddr({router});
    return rtrequest(command, sintocsa(&to), sintocsa(&gateway), sintocsa(&mask), RTF_GATEWAY,
                     nullptr);
}

KTEST(the_route_to_a_network_passes_from_address_to_address)
{
    test_link first(0, lan), second(1, lan);

    KCHECK_EQ(first.add(0x0a010001, 0xffff0000), 0);
    KCHECK_EQ(second.add(0x0a010002, 0xffff0000), 0);
    KCHECK_EQ(way_to(0x0a010003), first.get());
    KCHECK(is_own(0x0a010001));

    /* A smaller network within it is another one. */
    KCHECK_EQ(second.add(0x0a010011, 0xfffffff0), 0);
    // 0x0a010011 under 0xfffffff0 is the network 0x0a010010, which has 0x0a010012 in it. Its route
    // is more specific than the one with 16 bits and therefore wins.
    KCHECK_EQ(way_to(0x0a010012), second.get());
    KCHECK_EQ(second.remove(0x0a010011), 0);

    /* Whose route was deleted may have it again. */
    KCHECK_EQ(change_route(RTM_DELETE, 0x0a010000, 0xffff0000), 0);
    KCHECK_EQ(second.add(0x0a010004, 0xffff0000), 0);
    KCHECK_EQ(way_to(0x0a010003), second.get());
    KCHECK_EQ(second.remove(0x0a010004), 0);
    KCHECK_EQ(way_to(0x0a010003), first.get());

    KCHECK_EQ(first.remove(0x0a010001), 0);
    KCHECK_EQ(way_to(0x0a010003), second.get());
    KCHECK_EQ(second.remove(0x0a010002), 0);
    // With the last address of the network its route goes too.
    KCHECK_EQ(way_to(0x0a010003), nullptr);
}

/* From then on its addresses get no routes, but those that there are still go with them. */
KTEST(an_interface_becomes_unnumbered)
{
    for (unsigned flags : {lan, unsigned{IFF_PTP}}) {
        test_link link(0, flags);
        KCHECK_EQ(link.add(0x0a010001, 0xffffff00, 0x0a010002), 0);
        // The flag is set after the first address took its routes. Giving them up must therefore
        // not depend on whether the interface would still want them now.
        link->if_flags |= IFF_UNNUMBERED;
        KCHECK_EQ(link.add(0x0a010007, 0xffffff00, 0x0a010008), 0);
        KCHECK(!is_own(0x0a010007));
        KCHECK_EQ(link.remove(0x0a010001), 0);
        KCHECK_EQ(way_to(0x0a010001), nullptr);
        // On the broadcast link 0x0a010002 was reached by the network's route, on the
        // point-to-point link as the other end. Neither may be left over.
        KCHECK_EQ(way_to(0x0a010002), nullptr);
    }
}

/* The router stays where it is, and so it is reached through whoever still is on its network. */
KTEST(a_router_is_found_again_when_an_address_changes)
{
    static constexpr struct {
        unsigned long command;
        std::uint32_t value;
    } changes[] = {{IFIOC_SETADDR, 0x0a020001}, {IFIOC_SETNETMASK, 0xffffff00}};
    constexpr std::uint32_t far = 0x0b000000, mask = 0xff000000, router = 0x0a010109;

    for (const auto &change : changes) {
        test_link first(0, lan), second(1, lan);
        ifreq request = {};

        KCHECK_EQ(first.add(0x0a010001, 0xffff0000), 0);
        KCHECK_EQ(second.add(0x0a010002, 0xffff0000), 0);
        KCHECK_EQ(change_route(RTM_ADD, far, mask, router), 0);
        // A deletion must leave nothing behind that keeps the same route from being added again.
        KCHECK_EQ(change_route(RTM_DELETE, far, mask), 0);
        KCHECK_EQ(change_route(RTM_ADD, far, mask, router), 0);
        KCHECK_EQ(way_to(0x0b000001), first.get());
        *satosin(&request.ifr_addr) = in_sockaddr({change.value});
        KCHECK_EQ(first.configure(change.command, &request), 0);
        // The network's route passes to the second link first, and the route through the router
        // has to follow it there.
        KCHECK_EQ(way_to(0x0b000001), second.get());
        KCHECK_EQ(way_to(router), second.get());
        KCHECK_EQ(second.remove(0x0a010002), 0);
        // Nobody is on the router's network any more, so what lay behind the router is out of
        // reach as well.
        KCHECK_EQ(way_to(0x0b000001), nullptr);
    }
}

KTEST(an_address_on_two_interfaces_stays_reachable)
{
    test_link first(0, lan), second(1, lan);

    KCHECK_EQ(first.add(0x0a010001, 0xffffff00), 0);
    KCHECK_EQ(second.add(0x0a010001, 0xffffff00), 0);
    KCHECK_EQ(first.remove(0x0a010001), 0);
    // The route to the address itself was the first link's and passes to the same address on the
    // second.
    KCHECK(is_own(0x0a010001));
    KCHECK_EQ(second.remove(0x0a010001), 0);
    KCHECK_EQ(way_to(0x0a010001), nullptr);
}

KTEST(a_driver_that_refuses_changes_nothing)
{
    test_link link(0, lan);
    ifreq request = {};

    link.refusal = EIO;
    KCHECK_EQ(link.add(0x0a010001, 0), EIO);
    KCHECK_EQ(find(link, 0x0a010001), nullptr);
    link.refusal = 0;
    KCHECK_EQ(link.add(0x0a010001, 0), 0);
    link.refusal = EIO;
    *satosin(&request.ifr_addr) = in_sockaddr({0x0a020001});
    // This time the address exists already, so the refusal has to bring back its old settings. Its
    // routes need no repair, because the driver is asked before they are touched.
    KCHECK_EQ(link.configure(IFIOC_SETADDR, &request), EIO);
    KCHECK_EQ(find(link, 0x0a020001), nullptr);
    KCHECK(find(link, 0x0a010001) != nullptr);
    KCHECK_EQ(way_to(0x0a010002), link.get());
}

/* Both ends of a link may become known one after the other. */
KTEST(point_to_point_links_lead_to_their_other_end)
{
    test_link link(0, IFF_PTP);
    ifreq request = {};

    KCHECK_EQ(link.add(0x0a010001, 0), 0);
    // Without the other end the address is configured, but it takes no routes yet.
    KCHECK_EQ(way_to(0x0a010002), nullptr);
    for (std::uint32_t peer : {0x0a010002u, 0x0a010003u}) {
        *satosin(&request.ifr_addr) = in_sockaddr({peer});
        KCHECK_EQ(link.configure(IFIOC_SETDSTADDR, &request), 0);
        KCHECK_EQ(way_to(peer), link.get());
    }
    // The second peer replaced the first, and the route to 0x0a010002 went with the old setting.
    KCHECK_EQ(way_to(0x0a010002), nullptr);
    KCHECK_EQ(link.configure(IFIOC_GETBRDADDR, &request), EINVAL);
}

/* What a program gives may be as long as it says, but nothing of that is kept. */
KTEST(lengths_of_addresses_are_not_believed)
{
    test_link link(0, lan);
    ifreq request = {};
    auto &sin = *satosin(&request.ifr_addr);

    sin = in_sockaddr({0x0a010001});
    sin.sin_len = 255;
    KCHECK_EQ(link.configure(IFIOC_SETADDR, &request), 0);
    for (unsigned long command : {IFIOC_SETBRDADDR, IFIOC_SETNETMASK}) {
        // One value serves as broadcast address and as mask, since only the length matters here.
        sin = in_sockaddr({0xffffff00});
        sin.sin_len = 255;
        KCHECK_EQ(link.configure(command, &request), 0);
    }
    for (unsigned long command : {IFIOC_GETADDR, IFIOC_GETBRDADDR, IFIOC_GETNETMASK}) {
        KCHECK_EQ(link.configure(command, &request), 0);
        KCHECK_EQ(sin.sin_len, sizeof(sin));
    }
    sin.sin_family = AF_LINK;
    for (unsigned long command : {IFIOC_SETADDR, IFIOC_SETBRDADDR, IFIOC_SETNETMASK})
        KCHECK_EQ(link.configure(command, &request), EAFNOSUPPORT);
}

KTEST(addresses_by_the_length_of_their_prefix)
{
    test_link link(0, lan);
    if_prefixaddr_request request = {};
    // This is a view of the request itself, so clearing the request clears the address too.
    auto &sin = *reinterpret_cast<sockaddr_in *>(&request.iflr_addr);

    sin = in_sockaddr({0x0a010101});
    request.iflr_prefixlen = 33;
    KCHECK_EQ(link.configure(IFIOC_ADDLADDR, &request), EINVAL);
    // Twenty bits make the mask 0xfffff000.
    request.iflr_prefixlen = 20;
    KCHECK_EQ(link.configure(IFIOC_ADDLADDR, &request), 0);
    KCHECK_EQ(link.add(0x0a020101, 0xffffff00), 0);

    request = {};
    // Without IFLR_PREFIX an empty request gets the interface's first address, with the length
    // worked out from its mask.
    KCHECK_EQ(link.configure(IFIOC_GETLADDR, &request), 0);
    KCHECK_EQ(sin.sin_addr.s_addr, 0x0a010101);
    KCHECK_EQ(request.iflr_prefixlen, 20);

    request.iflr_flags = IFLR_PREFIX;
    request.iflr_prefixlen = 16;
    sin = in_sockaddr({0x0a020101});
    KCHECK_EQ(link.configure(IFIOC_GETLADDR, &request), EINVAL); /* more than a prefix */
    sin = in_sockaddr({0x0a020000});
    KCHECK_EQ(link.configure(IFIOC_DELLADDR, &request), 0);
    KCHECK_EQ(find(link, 0x0a020101), nullptr);
    KCHECK_EQ(link.configure(IFIOC_DELLADDR, &request), EADDRNOTAVAIL);
}

KTEST(a_tunnel_takes_packets_between_its_two_ends_only)
{
    // The tunnel's own end is always 10.1.2.3. The second case has the wrong sender and the third
    // the wrong receiver. In the last three the sender equals the remote end but is a multicast, a
    // loopback or a broadcast address, which no single host can send from.
    constexpr struct {
        std::uint32_t from, to, remote;
        int fits;
    } cases[] = {
        {0x0a020202, 0x0a010203, 0x0a020202, 8}, {0x0a020203, 0x0a010203, 0x0a020202, 0},
        {0x0a020202, 0x0a010204, 0x0a020202, 0}, {0xe0000001, 0x0a010203, 0xe0000001, 0},
        {0x7f000001, 0x0a010203, 0x7f000001, 0}, {0x0a0102ff, 0x0a010203, 0x0a0102ff, 0},
    };
    test_link link(0, lan);

    // The mask matters: it makes 0x0a0102ff a broadcast address of this link, as the last case
    // needs.
    KCHECK_EQ(link.add(0x0a010203, 0xffffff00), 0);
    for (const auto &c : cases) {
        const ip_header header = {.ip_src = {c.from}, .ip_dst = {c.to}};
        KCHECK_EQ(in_tunnel_validate(&header, {0x0a010203}, {c.remote}), c.fits);
    }
}
