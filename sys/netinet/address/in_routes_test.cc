/*
 * Addresses and links change at random; the routes always are those of the addresses that there
 * are.
 */
#include "io/socket/domain.h"
#include "kern/test/ktest.h"
#include "net/route/route.h"
#include "netinet/address/in_test_link.h"
#include <optional>

// Drives a few test links through random changes and compares the routing table with the addresses
// after each one. check_routes works both ways: each route must be justified by an address that
// exists, and each address must find the routes it wants. What an address wants is worked out here
// from its flags and fields, not by asking the code under test. Routes through routers are tried
// alongside, since they depend on the same addresses.
static constexpr unsigned LINKS = 4, STATIC_ROUTES = 6;
static constexpr std::uint32_t FAR = 0x0b000000; /* behind routers */

static std::uint32_t number_of(const sockaddr *sa)
{
    return satocsin(sa)->sin_addr.s_addr;
}

/* A few networks within each other, so that much is the same. */
static std::uint32_t some_address()
{
    return 0x0a010001 + (ktest_random() % 2 << 8) + ktest_random() % 4;
}

static std::uint32_t some_mask()
{
    static constexpr std::uint32_t masks[] = {0xffff0000, 0xffffff00, 0xfffffffc, 0xffffffff};
    return masks[ktest_random() % 4];
}

static bool is_peer_link(const in_ifaddr &ia)
{
    return ia.ifa_ifp->if_flags & IFF_PTP;
}

/* Packets to the address stay on the host. */
static bool wants_own_route(const in_ifaddr &ia)
{
    return !is_peer_link(ia) ||
           (ia.ia_dest.sin_family == AF_INET && ia.ia_dest.sin_addr != ia.ia_local.sin_addr);
}

static bool wants_network_route(const in_ifaddr &ia)
{
    return !is_peer_link(ia) || ia.ia_dest.sin_family == AF_INET;
}

static std::uint32_t network_of(const in_ifaddr &ia)
{
    const in_addr net =
        is_peer_link(ia) ? ia.ia_dest.sin_addr : ia.ia_local.sin_addr & ia.ia_subnet_mask;
    return net.s_addr;
}

static bool is_there(const ifaddr *wanted)
{
    // Only pointers are compared, so the question may be asked of an address that is already
    // freed.
    for (const in_ifaddr &ia : in_ifaddrhead) {
        if (&ia == wanted)
            return true;
    }
    return false;
}

/* Is there exactly this route, whoever has it? */
static bool has_route(std::uint32_t destination, const in_addr *mask)
{
    const sockaddr_in to = in_sockaddr({destination});
    const sockaddr_in netmask = in_sockaddr(mask ? *mask : zeroin_addr);
    rtentry *rt;

    if (rtrequest(RTM_GET, sintocsa(&to), nullptr, sintocsa(&netmask), mask ? 0 : RTF_HOST, &rt))
        return false;
    // Read before the reference is dropped, after which the route may go.
    const bool host = rt->rt_flags & RTF_HOST;
    rt_unref(rt);
    return host == !mask; /* without one, any route that leads there is found */
}

static int check_route(rtentry *rt, void *)
{
    KCHECK(is_there(rt->rt_ifa));
    // Ends the walk, since the lines below would read from an address that is gone.
    if (!is_there(rt->rt_ifa))
        return 1;
    const auto &ia = *static_cast<const in_ifaddr *>(rt->rt_ifa);
    const std::uint32_t to = number_of(rt_getkey(rt));

    KCHECK_EQ(rt->rt_ifp, rt->rt_flags & RTF_LOCAL ? lo0ifp : ia.ifa_ifp);
    // The destination of such a route lies behind a router and says nothing about the address, so
    // only the interface is compared.
    if (rt->rt_flags & RTF_GATEWAY)
        return 0;
    if (rt->rt_flags & RTF_LOCAL) {
        KCHECK_EQ(to, ia.ia_local.sin_addr.s_addr);
        KCHECK(wants_own_route(ia));
    } else {
        KCHECK_EQ(to, network_of(ia));
        KCHECK(wants_network_route(ia));
        // A point-to-point link has a host route, which carries no mask; other links have a
        // network route with one.
        KCHECK_EQ(!rt_mask(rt), is_peer_link(ia));
    }
    return 0;
}

static void check_routes()
{
    const mutex_guard guard(*softnet_lock);

    rt_walktree(AF_INET, check_route, nullptr);
    for (const in_ifaddr &ia : in_ifaddrhead) {
        if (wants_own_route(ia))
            KCHECK(has_route(ia.ia_local.sin_addr.s_addr, nullptr));
        if (wants_network_route(ia))
            KCHECK(has_route(network_of(ia), is_peer_link(ia) ? nullptr : &ia.ia_subnet_mask));
    }
}

/* A route through a router stays as long as an address leads there. */
class static_route
{
public:
    void add_or_check(std::uint32_t destination)
    {
        const mutex_guard guard(*softnet_lock);
        const sockaddr_in to = in_sockaddr({destination}), mask = in_sockaddr({0xffff0000});

        // A route may vanish only along with the way to its router. If the router can still be
        // reached, something removed the route wrongly.
        if (there_ && !has_route(destination, &mask.sin_addr)) {
            there_ = false;
            KCHECK(!is_reached());
        }
        if (there_ || ktest_random() % 4)
            return;
        router_ = in_sockaddr({some_address()});
        // Fails when no address leads to the router chosen; the route then counts as absent and a
        // later round tries again.
        there_ = rtrequest(RTM_ADD, sintocsa(&to), sintocsa(&router_), sintocsa(&mask), RTF_GATEWAY,
                           nullptr) == 0;
    }

private:
    bool is_reached() const
    {
        const pserialize_read_guard reading;
        return ifa_ifwithdstaddr(sintocsa(&router_)) || ifa_ifwithnet(sintocsa(&router_));
    }

    bool there_ = false;
    // Set before there_ can become true, and only read after that.
    sockaddr_in router_;
};

static int set(test_link &link, unsigned long command, std::uint32_t value)
{
    ifreq request = {};

    *satosin(&request.ifr_addr) = in_sockaddr({value});
    return link.configure(command, &request);
}

static void change_addresses(test_link &link)
{
    const bool peers = link->if_flags & IFF_PTP;

    // One time in eight the driver refuses new addresses, which also exercises the paths that undo
    // a change.
    link.refusal = ktest_random() % 8 ? 0 : EIO;
    switch (ktest_random() % 8) {
    case 0:
        set(link, IFIOC_SETADDR, some_address());
        break;
    case 1:
        set(link, IFIOC_SETNETMASK, some_mask());
        break;
    case 2:
        set(link, IFIOC_SETDSTADDR, some_address());
        break;
    case 3:
    case 4:
    case 5:
        // Three cases of eight remove and two add, which keeps the lists short. Many removals name
        // an address the link lacks; results are ignored, because check_routes judges by what is
        // there afterwards.
        link.remove(some_address());
        break;
    default:
        // A zero leaves the mask or the far end out of the request, so point-to-point links
        // sometimes have no other end.
        link.add(some_address(), ktest_random() % 4 ? some_mask() : 0,
                 peers && ktest_random() % 4 ? some_address() : 0);
    }
}

KTEST(routes_follow_from_the_addresses)
{
    std::optional<test_link> links[LINKS];
    static_route routes[STATIC_ROUTES];

    for (int i = 0; i < 1500; i++) {
        // Each round attaches a missing link, or else detaches it one time in 32 or changes its
        // addresses. Links 1 and 3 are point-to-point, 0 and 2 broadcast.
        const unsigned which = ktest_random() % LINKS;
        if (!links[which])
            links[which].emplace(int(which), which % 2 ? IFF_PTP : IFF_BROADCAST | IFF_MULTICAST);
        else if (ktest_random() % 32 == 0)
            links[which].reset();
        else
            change_addresses(*links[which]);
        for (unsigned route = 0; route < STATIC_ROUTES; route++)
            routes[route].add_or_check(FAR + (route << 16));
        check_routes();
    }
    for (auto &link : links)
        link.reset();
    // With the links' addresses gone, a route that still names one of them would stop the walk
    // with 1.
    KCHECK_EQ(rt_walktree(AF_INET, check_route, nullptr), 0);
}
