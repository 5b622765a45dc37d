/* What ICMP teaches about the way to single hosts. */
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/time/clock/ticks.h"
#include "net/route/route.h"
#include "netinet/address/in_test_link.h"
#include "netinet/icmp/icmp_impl.h"

static constexpr in_addr host = {0x0a010001}, router = {0x0a010002}, better = {0x0a010003};
static constexpr in_addr stranger = {0x0a010009}, far = {0x0b010101};

// 8 + 20 + 8 = 36 bytes, ICMP_ADVLENMIN: the shortest error that quotes_enough() accepts.
// icmp_header::quoted() finds the IP header right behind the ICMP header, so the members must stay
// in this order.
struct message {
    icmp_header icmp;
    ip_header quoted;
    std::uint8_t rest[8];
};

/* A host on a link, with a network behind a router. */
struct routes_fixture {
    test_link link{0, IFF_BROADCAST | IFF_MULTICAST};
    const sockaddr_in network = in_sockaddr({0x0b000000});
    const sockaddr_in gateway = in_sockaddr(router);
    const sockaddr_in mask = in_sockaddr({0xff000000});

    routes_fixture()
    {
        KCHECK_EQ(link.add(host.s_addr, 0xffffff00), 0);
        const mutex_guard guard(*softnet_lock);
        KCHECK_EQ(rtrequest(RTM_ADD, sintocsa(&network), sintocsa(&gateway), sintocsa(&mask),
                            RTF_GATEWAY | RTF_STATIC, nullptr),
                  0);
    }
    ~routes_fixture()
    {
        const mutex_guard guard(*softnet_lock);
        KCHECK_EQ(rtrequest(RTM_DELETE, sintocsa(&network), sintocsa(&gateway), sintocsa(&mask),
                            RTF_GATEWAY | RTF_STATIC, nullptr),
                  0);
    }

    void hear(in_addr from, message m)
    {
        m.quoted.ip_vhl = 0x45;
        m.quoted.ip_len = 1500;
        m.quoted.ip_p = IPPROTO_UDP;
        m.quoted.ip_src = host;
        m.quoted.ip_dst = far;
        // Last, because the sum covers the quoted header as well; the field itself is still 0
        // here.
        m.icmp.icmp_cksum = std::uint16_t(~in_cksum_sum(&m, sizeof(m)));
        link.receive({.ip_ttl = 9, .ip_p = IPPROTO_ICMP, .ip_src = from, .ip_dst = host}, nullptr,
                     0, &m, sizeof(m));
        // The message is handled on the work queue under `softnet_lock`, so the caller must not
        // hold that lock.
        kpause("heard", false, 2, nullptr);
    }
};

/* How the host would send there. */
struct way {
    in_addr gateway = {};
    int flags = 0;
    unsigned mtu = 0;
    unsigned locks = 0;

    way()
    {
        const mutex_guard guard(*softnet_lock);
        const sockaddr_in sin = in_sockaddr(far);
        // No route leaves the fields at 0. What is found is copied, so that the reference can be
        // given back at once.
        rtentry *rt = rtalloc1(sintocsa(&sin), 0);
        if (!rt)
            return;
        gateway = satocsin(rt->rt_gateway)->sin_addr;
        flags = rt->rt_flags;
        mtu = unsigned(rt->rt_rmx.rmx_mtu);
        locks = unsigned(rt->rt_rmx.rmx_locks);
        rt_unref(rt);
    }
};

static message redirect_to(in_addr gateway)
{
    message m = {.icmp = {.icmp_type = ICMP_REDIRECT, .icmp_code = ICMP_REDIRECT_HOST}};
    m.icmp.icmp_gateway = gateway;
    return m;
}

KTEST(redirects_by_the_router_are_followed_for_a_while)
{
    routes_fixture f;

    // A redirect counts only from the gateway in use, and not if it leads to the host itself.
    f.hear(stranger, redirect_to(better));
    KCHECK_EQ(way().gateway.s_addr, router.s_addr);
    f.hear(router, redirect_to(host));
    KCHECK_EQ(way().gateway.s_addr, router.s_addr);
    {
        const mutex_guard guard(*softnet_lock);
        icmp_set_redirtimeout(1);
    }
    f.hear(router, redirect_to(better));
    KCHECK_EQ(way().gateway.s_addr, better.s_addr);
    KCHECK_EQ(way().flags & (RTF_HOST | RTF_DYNAMIC), RTF_HOST | RTF_DYNAMIC);
    kpause("timeout", false, 4 * hz, nullptr);
    KCHECK_EQ(way().gateway.s_addr, router.s_addr);
    {
        const mutex_guard guard(*softnet_lock);
        icmp_set_redirtimeout(600);
    }
}

static int count_route(rtentry *, void *count)
{
    ++*static_cast<int *>(count);
    return 0;
}

/* The last ones are known, whether they end some time or not. */
KTEST(redirects_make_a_limited_number_of_routes)
{
    // `most` is compared with the count of all IPv4 routes, and not just of those from redirects.
    constexpr int sent = 3000, most = 1100;
    routes_fixture f;

    // 600 puts the routes on the timed queue, 0 on the one for redirects that are for good.
    for (int timeout : {600, 0}) {
        const mutex_guard guard(*softnet_lock);
        message m = redirect_to(better);
        int count = 0;

        icmp_set_redirtimeout(timeout);
        for (std::uint32_t i = 0; i < sent; i++) {
            m.quoted.ip_dst = {far.s_addr + i};
            icmp_redirect(&m.icmp, router);
        }
        rt_walktree(AF_INET, count_route, &count);
        KCHECK(count < most);
        const sockaddr_in last = in_sockaddr(m.quoted.ip_dst);
        KCHECK_EQ(rtrequest(RTM_DELETE, sintocsa(&last), nullptr, nullptr, RTF_HOST, nullptr), 0);
        const auto own = [](rtentry *rt, void *) { return rt->rt_flags & RTF_DYNAMIC; };
        // The second round has to start without the routes of the first.
        rt_delete_matched_entries(AF_INET, own, nullptr, false);
    }
    // Declared after `f` and so released before the fixture's destructor takes the lock itself.
    const mutex_guard guard(*softnet_lock);
    icmp_set_redirtimeout(600);
}

static void too_large(unsigned told, unsigned was)
{
    message m = {};
    const mutex_guard guard(*softnet_lock);

    m.icmp.icmp_pmtu = {.unused = 0, .nextmtu = std::uint16_t(told)};
    m.quoted.ip_vhl = 0x45;
    m.quoted.ip_len = std::uint16_t(was);
    m.quoted.ip_dst = far;
    icmp_mtudisc(&m.icmp, far);
}

static unsigned times_called;

KTEST(path_mtus_only_shrink_to_something_useful)
{
    routes_fixture f;
    // Each step starts from the MTU that the one before left. 1450 is more than 1400 and is not
    // taken. Told 0, ICMP guesses the next usual MTU below 1400, which is 1006. 200 is under the
    // smallest believed, 296, so the MTU stays 576 and is locked, after which 500 changes nothing.
    static constexpr struct {
        unsigned told, was, mtu, locks;
    } steps[] = {
        {1400, 1500, 1400, 0}, {1450, 1500, 1400, 0}, {0, 1400, 1006, 0},
        {576, 1006, 576, 0},   {200, 576, 576, 1},    {500, 576, 576, 1}, /* locked by then */
    };

    icmp_mtudisc_callback_register([](in_addr) { times_called++; });
    for (const auto &step : steps) {
        too_large(step.told, step.was);
        const way now;
        KCHECK_EQ(now.mtu, step.mtu);
        KCHECK_EQ(now.locks, step.locks);
        KCHECK_EQ(now.gateway.s_addr, router.s_addr);
    }
    // Callbacks run at each step, also when the MTU stays.
    KCHECK_EQ(times_called, std::size(steps));
    const sockaddr_in sin = in_sockaddr(far);
    const mutex_guard guard(*softnet_lock);
    KCHECK_EQ(rtrequest(RTM_DELETE, sintocsa(&sin), nullptr, nullptr, RTF_HOST, nullptr), 0);
}

/* The administrator leads a host's network elsewhere, or a link to it comes up. */
KTEST(what_was_learned_of_a_host_ends_with_the_way_there)
{
    constexpr in_addr next = {0x0a010004};
    const sockaddr_in nearby = in_sockaddr({0x0b010000}), nearby_mask = in_sockaddr({0xffff0000});
    routes_fixture f;
    socket *so;

    const auto ask = [&](int type, const sockaddr_in &network, const sockaddr_in &mask,
                         in_addr gateway) {
        const struct {
            rt_msghdr rtm;
            // In the order of the RTA_ bits: destination, gateway, mask.
            sockaddr_in addresses[3];
        } request = {.rtm = {.rtm_msglen = sizeof(request),
                             .rtm_version = RTM_VERSION,
                             .rtm_type = std::uint8_t(type),
                             .rtm_flags = RTF_UP | RTF_GATEWAY,
                             .rtm_addrs = RTA_DST | RTA_GATEWAY | RTA_NETMASK},
                     .addresses = {network, in_sockaddr(gateway), mask}};
        mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
        m_copyback(m, 0, sizeof(request), &request);
        KCHECK_EQ(sosend(so, {.packet = m}), 0);
    };

    KREQUIRE(socreate({.domain = AF_ROUTE, .type = SOCK_RAW}, &so) == 0);
    too_large(1400, 1500);
    KCHECK_EQ(way().mtu, 1400);
    ask(RTM_CHANGE, f.network, f.mask, next);
    KCHECK_EQ(way().gateway.s_addr, next.s_addr);
    // The learned host route is gone with its MTU; the lookup finds the changed network route.
    KCHECK_EQ(way().mtu, 0);

    f.hear(next, redirect_to(better));
    KCHECK_EQ(way().gateway.s_addr, better.s_addr);
    ask(RTM_ADD, nearby, nearby_mask, router);
    KCHECK_EQ(way().gateway.s_addr, router.s_addr);
    f.hear(router, redirect_to(better));
    KCHECK_EQ(way().gateway.s_addr, better.s_addr);
    ask(RTM_DELETE, nearby, nearby_mask, router);
    KCHECK_EQ(way().gateway.s_addr, next.s_addr);
    soclose(so);

    f.hear(next, redirect_to(better));
    KCHECK_EQ(way().gateway.s_addr, better.s_addr);
    test_link nearer(1, IFF_BROADCAST | IFF_MULTICAST);
    KCHECK_EQ(nearer.add(far.s_addr + 1, 0xffffff00), 0);
    KCHECK_EQ(way().flags & (RTF_GATEWAY | RTF_HOST), 0);
    KCHECK_EQ(nearer.remove(far.s_addr + 1), 0);
}

KTEST(redirects_do_not_change_what_the_administrator_said_of_a_host)
{
    routes_fixture f;
    const sockaddr_in to = in_sockaddr(far);
    // Locks for each call, because hear() between the two needs the lock free.
    const auto change = [&](int request) {
        const mutex_guard guard(*softnet_lock);
        return rtrequest(request, sintocsa(&to), sintocsa(&f.gateway), nullptr,
                         RTF_GATEWAY | RTF_HOST | RTF_STATIC, nullptr);
    };

    KCHECK_EQ(change(RTM_ADD), 0);
    f.hear(router, redirect_to(better));
    KCHECK_EQ(way().gateway.s_addr, router.s_addr);
    KCHECK_EQ(change(RTM_DELETE), 0);
}

KTEST(usual_mtus)
{
    // Direction 0 asks for the next smaller one, -1 for the next larger. 1500 is not in the table
    // and gives 1492; 1492 is, and gives 1006. Below 68 the answer is 0 either way, and 70000
    // gives the top, 65535.
    static constexpr struct {
        unsigned mtu;
        int direction;
        unsigned next;
    } cases[] = {{1500, 0, 1492}, {1492, 0, 1006}, {1492, -1, 2002}, {65535, -1, 0},
                 {68, 0, 0},      {67, 0, 0},      {67, -1, 0},      {70000, 0, 65535}};

    for (const auto &one : cases)
        KCHECK_EQ(ip_next_mtu(one.mtu, one.direction), one.next);
}
