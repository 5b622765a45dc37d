/*
 * Tests the routing core through its public functions, on the kernel's real IPv4 table. A test
 * puts addresses on the loopback interface, adds routes through made-up routers on their networks,
 * and checks what lookups, caches, timers, redirects and changes of address make of them. The
 * tests share the table and the counters, so each that adds routes deletes them again and waits
 * until `rttrash` is 0. That wait is a check as well: a reference that was not given back would
 * keep a deleted entry from being destroyed.
 */
#include "net/route/route.h"

#include "abi/errno.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/alloc/kern_malloc.h"
#include "kern/sysctl/sysctl.h"
#include "kern/test/ktest.h"
#include "kern/test/pages.h"
#include "kern/test/processes.h"
#include "kern/test/threads.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "machine/copy.h"
#include "net/interface/if.h"
#include "net/route/route_impl.h"
#include "netinet/address/in_var.h"
#include "uvm/map/map.h"

/* 10.1.2.3 is 0x0a010203. */
static sockaddr_in address(std::uint32_t number)
{
    // The number is stored as it is, without a swap of bytes, so masks and networks can be
    // computed on the same numbers.
    return {.sin_len = sizeof(sockaddr_in), .sin_family = AF_INET, .sin_addr = {number}};
}

static sockaddr_in mask(unsigned bits)
{
    // No bits are a case of their own, as shifting a 32-bit number by 32 is undefined. 24 bits
    // give 0xffffff00.
    return address(bits ? ~0u << (32 - bits) : 0);
}

// The result points into the argument. A temporary lives until the end of the full expression, so
// it may be passed to a call but not kept.
static const sockaddr *sa(const sockaddr_in &sin)
{
    return reinterpret_cast<const sockaddr *>(&sin);
}

static std::uint32_t number_of(const sockaddr *sa)
{
    return reinterpret_cast<const sockaddr_in *>(sa)->sin_addr.s_addr;
}

/* An address of the loopback interface, which brings no routes of its own. */
class test_address
{
public:
    // The address is filled in completely before it is inserted, because lookups can find it from
    // then on.
    test_address(std::uint32_t number, unsigned bits) : ifa_(kern_new<in_ifaddr>())
    {
        ifa_->ia_local = address(number);
        ifa_->ia_mask = mask(bits);
        ifa_->ifa_addr = reinterpret_cast<sockaddr *>(&ifa_->ia_local);
        ifa_->ifa_netmask = reinterpret_cast<sockaddr *>(&ifa_->ia_mask);
        ifa_psref_init(ifa_);
        // The test's own reference, which the destructor gives back last, so that the address
        // outlives its removal from the interface.
        ifaref(ifa_);
        mutex_guard guard(*lo0ifp->if_ioctl_lock);
        ifa_insert(lo0ifp, ifa_);
    }
    ~test_address()
    {
        {
            mutex_guard guard(*lo0ifp->if_ioctl_lock);
            ifa_remove(lo0ifp, ifa_);
        }
        ifafree(ifa_);
    }
    test_address(const test_address &) = delete;
    test_address &operator=(const test_address &) = delete;

    // Lets a test address stand wherever an `ifaddr *` is wanted. Access to its fields needs a
    // cast first.
    operator ifaddr *() const { return ifa_; }

private:
    in_ifaddr *ifa_;
};

static int add(std::uint32_t destination, unsigned bits, std::uint32_t gateway, int flags,
               rtentry **rt = nullptr)
{
    return rtrequest(RTM_ADD, sa(address(destination)), sa(address(gateway)), sa(mask(bits)), flags,
                     rt);
}

// With RTF_HOST the mask is ignored, so any number of bits will do.
static int remove(std::uint32_t destination, unsigned bits, int flags = 0)
{
    return rtrequest(RTM_DELETE, sa(address(destination)), nullptr, sa(mask(bits)), flags, nullptr);
}

/* The key of the route to an address; 0: there is none. */
static std::uint32_t route_to(std::uint32_t destination)
{
    rtentry *rt = rtalloc1(sa(address(destination)), 0);
    if (!rt)
        return 0;
    // The key is read while the reference is still held. A default route would give 0 as well, so
    // no test here adds one.
    std::uint32_t key = number_of(rt_getkey(rt));
    rt_unref(rt);
    return key;
}

KTEST(routes_come_and_go)
{
    test_address own(0x0a010203, 24);

    KCHECK_EQ(add(0x0b000000, 8, 0x14000001, RTF_GATEWAY), ENETUNREACH);
    KCHECK_EQ(add(0x0b010203, 16, 0x0a010204, RTF_GATEWAY), 0);
    KCHECK_EQ(add(0x0b010000, 16, 0x0a010205, RTF_GATEWAY), EEXIST);
    KCHECK_EQ(route_to(0x0b01ffff), 0x0b010000); /* without what the mask hides */
    /* A host needs no mask. */
    KCHECK_EQ(add(0x0b010203, 8, 0x0a010204, RTF_GATEWAY | RTF_HOST), 0);
    // The host's route wins over that of 16 bits, which leads to the same address.
    KCHECK_EQ(route_to(0x0b010203), 0x0b010203);
    // A mask of all 32 bits is not the same as no mask: the host's route is found only with
    // RTF_HOST.
    KCHECK_EQ(remove(0x0b010203, 32), ESRCH);
    KCHECK_EQ(remove(0x0b010203, 0, RTF_HOST), 0);
    KCHECK_EQ(route_to(0x0b010203), 0x0b010000);
    KCHECK_EQ(remove(0x0b010000, 8), ESRCH);
    KCHECK_EQ(remove(0x0b010000, 16), 0);
    KCHECK_EQ(remove(0x0b010000, 16), ESRCH);
    const std::uint64_t misses = rtstat.rts_unreach;
    KCHECK_EQ(route_to(0x0b010203), 0);
    KCHECK_EQ(rtstat.rts_unreach, misses + 1);
    KCHECK(wait_until([] { return rttrash == 0; }));
}

KTEST(a_deleted_route_stays_for_who_has_it)
{
    test_address own(0x0a010203, 24);
    rtentry *rt, *again;

    KREQUIRE(add(0x0b000000, 8, 0x0a010204, RTF_GATEWAY, &rt) == 0);
    // Two references now, one from adding and one from looking up; the table's hold is not among
    // them.
    again = rtalloc1(sa(address(0x0b000001)), 0);
    KCHECK_EQ(again, rt);
    KCHECK_EQ(remove(0x0b000000, 8), 0);
    rt_unref(again);
    // Gives the destroying thread time to run, so that a premature destruction would show in the
    // checks that follow.
    kpause("test", false, 10, nullptr);
    KCHECK_EQ(rttrash, 1);
    KCHECK_EQ(rt->rt_flags & RTF_UP, 0);
    KCHECK_EQ(number_of(rt->rt_gateway), 0x0a010204);
    // The last reference. Only now may the entry be destroyed and `rttrash` fall to 0.
    rt_free(rt);
    KCHECK(wait_until([] { return rttrash == 0; }));
}

KTEST(caches_notice_every_change)
{
    test_address own(0x0a010203, 24);
    const sockaddr_in near = address(0x0b000001), far = address(0x0c000001);
    rtcache cache = {};
    int hit = -1;
    // Looks up through the one cache and leaves in `hit` whether it already had the answer. The
    // key is read before the reference goes.
    auto look = [&](const sockaddr_in &to) {
        rtentry *rt = rtcache_lookup2(&cache, sa(to), 0, &hit);
        std::uint32_t key = rt ? number_of(rt_getkey(rt)) : 0;
        rtcache_unref(rt, &cache);
        return key;
    };

    KCHECK_EQ(look(near), 0);
    KCHECK_EQ(add(0x0b000000, 8, 0x0a010204, RTF_GATEWAY), 0);
    KCHECK_EQ(look(near), 0x0b000000);
    KCHECK_EQ(hit, 0);
    rtcache copy = {};
    // The copy must remember the same entry and still be valid, since no route has come or gone in
    // between.
    rtcache_copy(&copy, &cache);
    rtentry *same = rtcache_validate(&copy);
    KCHECK(same && same == cache._ro_rt);
    rtcache_unref(same, &copy);
    rtcache_free(&copy);
    KCHECK_EQ(look(near), 0x0b000000);
    KCHECK_EQ(hit, 1);

    /* One that has nothing to do with it, and one that is better. */
    KCHECK_EQ(add(0x0c000000, 8, 0x0a010204, RTF_GATEWAY), 0);
    KCHECK_EQ(rtcache_validate(&cache), nullptr);
    KCHECK_EQ(look(near), 0x0b000000);
    KCHECK_EQ(hit, 0);
    KCHECK_EQ(add(0x0b000000, 16, 0x0a010204, RTF_GATEWAY), 0);
    rtentry *rt = rtcache_update(&cache, 0);
    KCHECK(rt && rt_mask(rt)->sa_len == 6);
    rtcache_unref(rt, &cache);

    KCHECK_EQ(look(far), 0x0c000000);
    KCHECK_EQ(remove(0x0c000000, 8), 0);
    // Once the entry is destroyed, the cache still has its old pointer. The next lookup must
    // reject it by the generation.
    KCHECK(wait_until([] { return rttrash == 0; }));
    KCHECK_EQ(look(far), 0);
    // The single bar makes both calls happen even if one fails, and the result is 0 only if both
    // succeed.
    KCHECK_EQ(remove(0x0b000000, 16) | remove(0x0b000000, 8), 0);
    rtcache_free(&cache);
    KCHECK(wait_until([] { return rttrash == 0; }));
}

// Must be true before the threads start and false before they are joined, or joining would not
// end.
static bool changing;

/* Sleeps with a route in hand, and looks at it afterwards. */
static void use_routes(void *)
{
    rtcache cache = {};

    while (changing) {
        const sockaddr_in to = address(0x0b000001 + (ktest_random() % 4 << 24));
        rtentry *rt = rtcache_lookup(&cache, sa(to));
        // During this sleep the main thread may delete the route. The reference from the lookup
        // must keep its key readable.
        kpause("test", false, 1, nullptr);
        if (rt)
            KCHECK_EQ(number_of(rt_getkey(rt)) | 1, to.sin_addr.s_addr);
        rtcache_unref(rt, &cache);
    }
    rtcache_free(&cache);
    kthread_exit(0);
}

KTEST(routes_in_use_may_be_deleted)
{
    test_address own(0x0a010203, 24);
    test_threads threads;
    // What is in the table, so that every addition and deletion below is known to succeed.
    bool there[4] = {};

    changing = true;
    for (int i = 0; i < 3; i++)
        threads.start(use_routes, nullptr);
    for (int i = 0; i < 400; i++) {
        const unsigned which = ktest_random() % 4;
        const std::uint32_t network = 0x0b000000 + (which << 24);
        KCHECK_EQ(there[which] ? remove(network, 8) : add(network, 8, 0x0a010204, RTF_GATEWAY), 0);
        there[which] = !there[which];
        // The threads get to run after every second change, so they also meet two changes at once.
        if (i % 2)
            kpause("test", false, 1, nullptr);
    }
    changing = false;
    threads.join();
    for (unsigned i = 0; i < 4; i++)
        KCHECK_EQ(there[i] ? remove(0x0b000000 + (i << 24), 8) : 0, 0);
    KCHECK(wait_until([] { return rttrash == 0; }));
}

// Counts the calls of both timer functions; it is set to 0 before the first timer is added.
static int fired;

static void note_timer(rtentry *rt, rttimer *)
{
    fired++;
    KCHECK(mutex_owned(softnet_lock));
    // Every timer function is given a reference on the route and must give it back.
    rt_unref(rt);
}

static void delete_route(rtentry *rt, rttimer *)
{
    fired++;
    // The key and mask passed here lie in the entry itself. The timer's reference keeps them
    // readable until the call is over.
    rtrequest(RTM_DELETE, rt_getkey(rt), rt->rt_gateway, rt_mask(rt), 0, nullptr);
    rt_unref(rt);
}

KTEST(timers_fire_once_and_go_with_their_route)
{
    test_address own(0x0a010203, 24);
    rtentry *rt;

    mutex_enter(softnet_lock);
    // One queue fires after a second, the other not within this test until its limit is changed.
    rttimer_queue *soon = rt_timer_queue_create(1), *late = rt_timer_queue_create(100);
    KREQUIRE(add(0x0b000000, 8, 0x0a010204, RTF_GATEWAY, &rt) == 0);
    fired = 0;
    KCHECK_EQ(rt_timer_add(rt, note_timer, late), 0);
    // A route has one timer for each function, so this one takes the place of that on `late`. The
    // next has another function and stays beside it, which leaves one timer on each queue.
    KCHECK_EQ(rt_timer_add(rt, note_timer, soon), 0); /* instead */
    KCHECK_EQ(rt_timer_add(rt, delete_route, late), 0);
    KCHECK_EQ(rt_timer_count(soon), 1);
    KCHECK_EQ(rt_timer_count(late), 1);
    mutex_exit(softnet_lock);

    kpause("test", false, hz, nullptr);
    KCHECK_EQ(fired, 0);
    kpause("test", false, 3 * hz, nullptr);
    KCHECK_EQ(fired, 1);
    mutex_enter(softnet_lock);
    // The timer was added about four seconds ago and keeps that time, so with a limit of 2 it is
    // overdue and fires soon.
    rt_timer_queue_change(late, 2);
    mutex_exit(softnet_lock);
    KCHECK(wait_until([] { return fired == 2; }));
    // `delete_route` has taken the route out of the table, but the test's own reference still lets
    // its flags be read.
    KCHECK_EQ(rt->rt_flags & RTF_UP, 0);
    rt_free(rt);

    /* Neither a deleted route nor a destroyed queue calls anybody. */
    mutex_enter(softnet_lock);
    for (int i = 0; i < 2; i++) {
        KREQUIRE(add(0x0b000000 + (i << 16), 16, 0x0a010204, RTF_GATEWAY, &rt) == 0);
        KCHECK_EQ(rt_timer_add(rt, note_timer, soon), 0);
        // The route stays in the table without this reference, and its timer with it.
        rt_unref(rt);
    }
    KCHECK_EQ(remove(0x0b000000, 16), 0);
    KCHECK_EQ(rt_timer_count(soon), 1);
    rt_timer_queue_destroy(soon);
    rt_timer_queue_destroy(late);
    mutex_exit(softnet_lock);
    kpause("test", false, 3 * hz, nullptr);
    // Still the two calls from before: none of the forgotten timers fired, though more than their
    // limit has passed.
    KCHECK_EQ(fired, 2);
    KCHECK_EQ(remove(0x0b010000, 16), 0);
    KCHECK(wait_until([] { return rttrash == 0; }));
}

KTEST(routes_with_a_time_limit_end)
{
    test_address own(0x0a010203, 24);
    rtentry *routes[2];

    for (int i = 0; i < 2; i++) {
        KREQUIRE(add(0x0b000000 + (i << 16), 16, 0x0a010204, RTF_GATEWAY, &routes[i]) == 0);
        // Limits are kept in seconds of uptime. The first route ends in 2 seconds, the second in
        // 102, long after the test.
        routes[i]->rt_rmx.rmx_expire = time_uptime + 2 + 100 * i;
    }
    kpause("test", false, hz, nullptr);
    KCHECK(routes[0]->rt_flags & RTF_UP);
    kpause("test", false, 3 * hz, nullptr);
    // About four seconds have passed, so only the first route is over. The reference shows that it
    // was taken out of the table.
    KCHECK(!(routes[0]->rt_flags & RTF_UP) && routes[1]->rt_flags & RTF_UP);
    KCHECK_EQ(remove(0x0b010000, 16), 0);
    // Both are deleted by now, one by its time limit and one by the test, so both references end
    // with `rt_free()`.
    for (rtentry *rt : routes)
        rt_free(rt);
    KCHECK(wait_until([] { return rttrash == 0; }));
}

/* What becomes of a redirect to 10.1.2.9 for 11.0.0.1, by a router on the host's network. */
KTEST(redirects_are_believed_from_the_gateway)
{
    test_address own(0x0a010203, 24);
    const std::uint32_t router = 0x0a010204, better = 0x0a010209;
    // Gives the flags that the redirect left on the route, or -1 if it was refused, in which case
    // there is no entry.
    auto redirect = [](std::uint32_t gateway, std::uint32_t source) {
        rtentry *rt;
        rtredirect(sa(address(0x0b000001)), sa(address(gateway)), nullptr, RTF_GATEWAY | RTF_HOST,
                   sa(address(source)), &rt);
        int flags = rt ? rt->rt_flags & (RTF_DYNAMIC | RTF_MODIFIED) : -1;
        if (rt)
            rt_unref(rt);
        return flags;
    };
    auto gateway_now = [] {
        rtentry *rt = rtalloc1(sa(address(0x0b000001)), 0);
        std::uint32_t gateway = rt ? number_of(rt->rt_gateway) : 0;
        if (rt)
            rt_unref(rt);
        return gateway;
    };
    const std::uint64_t refused = rtstat.rts_badredirect;

    KCHECK_EQ(add(0x0b000000, 8, router, RTF_GATEWAY), 0);
    KCHECK_EQ(redirect(better, better), -1);     /* not from the gateway */
    KCHECK_EQ(redirect(0x14000001, router), -1); /* to another network */
    KCHECK_EQ(redirect(0x0a010203, router), -1); /* to this host */
    KCHECK_EQ(rtstat.rts_badredirect, refused + 3);
    KCHECK_EQ(gateway_now(), router);

    /* The route to the network is for others, too; the new one is not. */
    KCHECK_EQ(redirect(better, router), RTF_DYNAMIC);
    KCHECK_EQ(gateway_now(), better);
    // The route to the host now has `better` as its gateway, so only that may redirect it. As it
    // is for this host alone, it is changed in place, which adds RTF_MODIFIED.
    KCHECK_EQ(redirect(router, better), RTF_DYNAMIC | RTF_MODIFIED);
    KCHECK_EQ(gateway_now(), router);
    KCHECK_EQ(rtstat.rts_badredirect, refused + 3);
    // The redirect made a route to one host, which has no mask and must be deleted separately from
    // the network's.
    KCHECK_EQ(remove(0x0b000001, 0, RTF_HOST), 0);
    KCHECK_EQ(remove(0x0b000000, 8), 0);
    KCHECK(wait_until([] { return rttrash == 0; }));
}

KTEST(the_routes_of_an_address_follow_it)
{
    test_address own(0x0a010203, 24), second(0x0a010207, 24);
    // Null if there is no route or if the best one is not local. The pointer is only compared, so
    // no reference on the address is needed.
    auto local = [] {
        rtentry *rt = rtalloc1(sa(address(0x0a010203)), 0);
        const ifaddr *ifa = rt && rt->rt_flags & RTF_LOCAL ? rt->rt_ifa : nullptr;
        if (rt)
            rt_unref(rt);
        return ifa;
    };

    KCHECK_EQ(rtinit(own, RTM_ADD, 0), 0);
    KCHECK_EQ(route_to(0x0a0102ff), 0x0a010200);
    KCHECK_EQ(rtinit(second, RTM_ADD, 0), EEXIST);
    KCHECK_EQ(rtinit(second, RTM_DELETE, 0), ENETUNREACH);
    KCHECK_EQ(route_to(0x0a0102ff), 0x0a010200);

    KCHECK_EQ(rt_ifa_addlocal(own), 0);
    KCHECK_EQ(rt_ifa_addlocal(own), 0); /* once is enough */
    KCHECK(local() == own);
    // With an alternative the local route is not deleted but handed over, although its key remains
    // the address of `own`.
    KCHECK_EQ(rt_ifa_remlocal(own, second), 0);
    KCHECK(local() == second);
    KCHECK_EQ(rt_ifa_remlocal(own, nullptr), 0);
    // A lookup still finds the network's route here, but that is not a local one.
    KCHECK_EQ(local(), nullptr);
    KCHECK_EQ(rtinit(own, RTM_DELETE, 0), 0);
    KCHECK_EQ(route_to(0x0a0102ff), 0);
    KCHECK(wait_until([] { return rttrash == 0; }));
}

KTEST(rejecting_routes_say_why)
{
    constexpr struct {
        int flags;
        int interface;
        // A limit of 0 means none, 1 is a second of uptime long past, and the largest 32-bit
        // number is far ahead.
        std::uint64_t expire;
        int error;
    } cases[] = {
        {0, 0, 0, 0},
        {RTF_REJECT, IFF_LOOPBACK, 0, ENETUNREACH},
        {RTF_REJECT | RTF_HOST, IFF_LOOPBACK, 0, EHOSTUNREACH},
        {RTF_REJECT, 0, 0, EHOSTDOWN},
        {RTF_REJECT | RTF_GATEWAY, 0, 0, EHOSTUNREACH},
        {RTF_REJECT, 0, 1, 0}, /* it was over long ago */
        {RTF_REJECT, 0, ~0u, EHOSTDOWN},
    };
    // Zeroed, and in no table and no list: the function is tested on the fields that each case
    // sets, without a real route.
    static rtentry rt;
    static ifnet ifp;

    for (const auto &c : cases) {
        rt.rt_flags = c.flags;
        rt.rt_rmx.rmx_expire = c.expire;
        ifp.if_flags = std::uint16_t(c.interface);
        KCHECK_EQ(rt_check_reject_route(&rt, &ifp), c.error);
    }
}

/* A route keeps its own MTU, unless the one to its router has a smaller one. */
KTEST(routes_change_between_routers_and_interfaces)
{
    test_address own(0x0a010203, 24);
    const sockaddr_in destination = address(0x0b000000), netmask = mask(8);
    const sockaddr_in first = address(0x0a010204), second = address(0x0a010205);
    const sockaddr_in interface = address(0x0a010203);
    const struct {
        const sockaddr *gateway;
        // The gateway decides, not these flags: an address of this host or its interface makes the
        // route direct, a router makes it indirect. Without a gateway the route stays as the case
        // before left it, so the order matters.
        int flags; /* whatever the program says */
        int wanted;
    } changes[] = {
        {sa(interface), 0, 0},           {sa(second), RTF_GATEWAY, RTF_GATEWAY},
        {lo0ifp->if_dl->ifa_addr, 0, 0}, {sa(first), 0, RTF_GATEWAY},
        {nullptr, 0, RTF_GATEWAY},
    };
    rtentry *rt;

    KREQUIRE(add(0x0b000000, 8, 0x0a010204, RTF_GATEWAY, &rt) == 0);
    rt->rt_rmx.rmx_mtu = 1000;
    KCHECK_EQ(add(0x0a010200, 24, 0x0a010203, 0), 0);
    for (const auto &c : changes) {
        // All zeroes, so the message asks for no change of metrics and the MTU of 1000 must
        // remain.
        const rt_msghdr message = {};
        rt_addrinfo info = {.rti_info = {sa(destination), c.gateway, sa(netmask)},
                            .rti_flags = c.flags};
        KCHECK_EQ(rt_update(rt, &info, &message), 0);
        KCHECK_EQ(rt->rt_flags & RTF_GATEWAY, c.wanted);
        KCHECK_EQ(rt->rt_rmx.rmx_mtu, 1000);
    }
    // The entry is still in the table, so this is not yet the time for `rt_free()`.
    rt_unref(rt);
    KCHECK_EQ(remove(0x0b000000, 8) | remove(0x0a010200, 24), 0);
    KCHECK(wait_until([] { return rttrash == 0; }));
}

static int uses_address(rtentry *rt, void *ifa)
{
    return rt->rt_ifa == ifa;
}

static int count_routes(ifaddr *ifa)
{
    int count = 0;
    // The walk takes a plain function, which can capture nothing, so the address and the counter
    // go through its argument.
    struct {
        ifaddr *ifa;
        int *count;
    } counted = {ifa, &count};
    auto visit = [](rtentry *rt, void *argument) {
        auto *routes = static_cast<decltype(counted) *>(argument);
        *routes->count += rt->rt_ifa == routes->ifa;
        return 0;
    };

    rt_walktree(AF_INET, visit, &counted);
    return count;
}

KTEST(routes_of_an_address_that_goes_find_another_one)
{
    test_address own(0x0a010203, 24), heir(0x0a010207, 24), second(0x0a020203, 24);

    for (unsigned i = 0; i < 40; i++)
        KCHECK_EQ(add((i * 37 % 40 + 1) << 24, 8, i % 4 ? 0x0a010204 : 0x0a020204, RTF_GATEWAY), 0);
    KCHECK_EQ(count_routes(own), 30);
    // Marks the address as one that goes, so that its routes must not find it again.
    static_cast<ifaddr *>(own)->ifa_flags |= IFA_DESTROYING;
    rt_leave_ifa(own);
    // `heir` is on the same network and reaches the same router, so it takes over all 30.
    KCHECK_EQ(count_routes(heir), 30);
    static_cast<ifaddr *>(heir)->ifa_flags |= IFA_DESTROYING;
    rt_leave_ifa(heir);
    KCHECK_EQ(count_routes(own) + count_routes(heir), 0);
    KCHECK_EQ(count_routes(second), 10);
    rt_delete_matched_entries(AF_INET, uses_address, static_cast<ifaddr *>(second), true);
    KCHECK_EQ(count_routes(second), 0);
    KCHECK(wait_until([] { return rttrash == 0; }));
}

/* Files have all memory: there is none for a copy of the list. */
KTEST(a_long_list_of_routes_is_to_be_had_without_memory)
{
    static constexpr unsigned routes = 1000;
    test_address own(0x0a010203, 24);

    for (unsigned i = 0; i < routes; i++)
        KCHECK_EQ(add(0x14000000 + (i << 8), 24, 0x0a010204, RTF_GATEWAY), 0);
    // The list is written to a program's memory, so this needs a process with an address space of
    // its own.
    run_process([] {
        constexpr int path[] = {CTL_NET, AF_ROUTE, 0, AF_INET, NET_RT_DUMP, 0};
        constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
        std::size_t size = 0;
        vaddr_t list = 0x10000000;
        // Without a buffer the call only tells how much room the list needs.
        KCHECK_EQ(old_sysctl(path, 6, nullptr, &size, nullptr, 0, curlwp), 0);
        KREQUIRE(uvm_map(&curproc()->p_vmspace->vm_map_, &list, round_page(size), nullptr,
                         UVM_UNKNOWN_OFFSET, 0,
                         UVM_MAPFLAG(rw, rw, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL,
                                     UVM_FLAG_FIXED | UVM_FLAG_COW)) == 0);
        auto *at = reinterpret_cast<char *>(list);
        // Touches every page of the buffer beforehand, so that writing the list needs no new pages
        // while memory is short.
        for (std::size_t i = 0; i < size; i += PAGE_SIZE)
            KCHECK_EQ(copyout("", user_ptr<void>(list + i), 1), 0);
        {
            // Memory is scarce only for this one call; the block ends before the list is read.
            const page_hog hog(20);
            KCHECK_EQ(old_sysctl(path, 6, at, &size, nullptr, 0, curlwp), 0);
        }
        unsigned listed = 0;
        // Messages of different lengths follow each other directly, and each tells where the next
        // begins. A length greater than the header's is required before going on, so the loop gets
        // ahead each time.
        for (const char *end = at + size; at < end;) {
            rt_msghdr message;
            KREQUIRE(copyin(user_ptr<const void>(vaddr_t(at)), &message, sizeof(message)) == 0);
            KREQUIRE(message.rtm_type == RTM_GET && message.rtm_msglen > sizeof(message));
            at += message.rtm_msglen;
            listed++;
        }
        // The list has the whole IPv4 table, so this also relies on the other tests having left no
        // routes.
        KCHECK_EQ(listed, routes);
    });
    rt_delete_matched_entries(AF_INET, uses_address, static_cast<ifaddr *>(own), false);
    KCHECK(wait_until([] { return rttrash == 0; }));
}
