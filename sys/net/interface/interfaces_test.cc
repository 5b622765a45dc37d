/*
 * Tries out interfaces on test_interface, a driver without a device: lookup, reuse of indexes,
 * references, routes, link changes, queues, watchdog, flags and suspending. Each test makes its
 * own interfaces, and their destructor detaches and frees them, so the next test can use the same
 * names. The driver's callbacks note what happened in static variables, which a test sets anew
 * before it relies on them. What soft interrupts and other threads do is awaited with
 * wait_until(), kpause() or a polled flag before the outcome is checked.
 */
#include "abi/errno.h"
#include "abi/in.h"
#include "abi/sockio.h"
#include "io/socket/sockbuf.h"
#include "kern/base/printf.h"
#include "kern/hook/simplehook.h"
#include "kern/sched/preempt.h"
#include "kern/sched/softint.h"
#include "kern/sync/pserialize.h"
#include "kern/test/pseudo_bus.h"
#include "kern/test/sysctl_path.h"
#include "kern/test/threads.h"
#include "kern/thread/bound.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "net/interface/power.h"
#include "net/route/route.h"
#include <optional>
#include <utility>

/* An interface without hardware: what it shall send stays in its queue. */
static int received;
static int watchdogs;
static unsigned long last_command;

// The packet is taken even when the queue refuses it, as output demands; no link header is put
// before it.
static int test_output(ifnet *ifp, mbuf *m, const sockaddr *, const rtentry *)
{
    return ifq_enqueue(ifp, m);
}

static void test_input(ifnet *, mbuf *m)
{
    received++;
    m_freem(m);
}

static void test_start(ifnet *) {}

static void test_watchdog(ifnet *)
{
    watchdogs++;
}

static int test_ioctl(ifnet *ifp, unsigned long command, void *data)
{
    last_command = command;
    return ifioctl_common(ifp, command, data);
}

class test_interface
{
public:
    explicit test_interface(int unit) : ifp_(if_alloc(IFT_OTHER))
    {
        // All this has to be there before if_attach(): nodes are named after the interface, and
        // the watchdog starts only if slowtimo is set. IFF_UP is not among the flags, so the
        // interface begins down.
        if_initname(ifp_, "test", unit);
        ifp_->if_mtu = 1500;
        ifp_->if_flags = IFF_BROADCAST | IFF_MULTICAST;
        ifp_->if_ops.output = test_output;
        ifp_->if_ops.input = test_input;
        ifp_->if_ops.start = test_start;
        ifp_->if_ops.ioctl = test_ioctl;
        ifp_->if_ops.slowtimo = test_watchdog;
        if_attach(ifp_);
        if_alloc_sadl(ifp_);
    }
    ~test_interface()
    {
        if_detach(ifp_);
        if_free(ifp_);
    }
    test_interface(const test_interface &) = delete;
    test_interface &operator=(const test_interface &) = delete;

    ifnet *operator->() const { return ifp_; }
    operator ifnet *() const { return ifp_; }
    ifnet *get() const { return ifp_; }

private:
    ifnet *ifp_;
};

// The pointer leaves the read section without a reference, so it is only good for comparing with
// interfaces that the test owns.
static ifnet *find(const char *name)
{
    const pserialize_read_guard reading;
    return ifunit(name);
}

KTEST(interfaces_are_found_by_name_and_index)
{
    test_interface first(0), second(1);
    char digits[17];

    KCHECK(second->if_index > first->if_index);
    KCHECK_EQ(find("test0"), first.get());
    KCHECK_EQ(find("test1"), second.get());
    KCHECK_EQ(find(""), nullptr);
    KCHECK_EQ(find("test"), nullptr);
    snprintf(digits, sizeof(digits), "%d", second->if_index);
    KCHECK_EQ(find(digits), second.get());
    // Sixteen digits fill IFNAMSIZ, and name_is_index() stops there without having seen a
    // terminator. Leading zeros do not change the value.
    snprintf(digits, sizeof(digits), "%016d", second->if_index);
    KCHECK_EQ(find(digits), second.get());
    // Sixteen nines are capped to 65535, an index that is never given.
    KCHECK_EQ(find("9999999999999999"), nullptr);

    const bound_guard bound;
    psref reference;
    ifnet *ifp = if_get_byindex(first->if_index, &reference);
    KCHECK_EQ(ifp, first.get());
    KCHECK(if_held(first));
    if_put(ifp, &reference);
    KCHECK_EQ(if_get_byindex(60000, &reference), nullptr);

    // The slot still holds it, but if_byindex() refuses it from now on.
    if_deactivate(first);
    KCHECK_EQ(find("test0"), nullptr);
    KCHECK_EQ(if_get_byindex(first->if_index, &reference), nullptr);
}

/* The table grows, and the slots of those that went are used again when the search gets there. */
KTEST(indexes_stay_when_the_table_grows)
{
    // Indexes start at 1 and the table with 8 slots, so twelve live interfaces make it grow to 16
    // at least.
    constexpr int count = 12;
    std::optional<test_interface> many[count];

    for (int i = 0; i < count; i++)
        many[i].emplace(i);
    for (int i = 0; i < count; i++) {
        ifnet *ifp = *many[i];
        KCHECK_EQ(_if_byindex(ifp->if_index), ifp);
        KCHECK(i == 0 || ifp->if_index > (*many[i - 1])->if_index);
    }
    KCHECK(if_indexlim >= 16);

    std::optional<test_interface> &last = many[count - 1];
    const int index = (*last)->if_index;
    // emplace() destroys the old interface before it makes the new one. The search starts at the
    // index given last, which is this one, and finds it free.
    last.emplace(count);
    KCHECK_EQ((*last)->if_index, index);
}

/* A new interface may take the place of one that is on its way out, and keeps it. */
KTEST(index_of_a_deactivated_interface_is_free)
{
    std::optional<test_interface> old(0);
    if_deactivate(*old);
    test_interface next(1);
    KCHECK_EQ(next->if_index, (*old)->if_index);
    // Releasing the old one must not clear the slot, which belongs to the new one by now.
    old.reset();
    KCHECK_EQ(_if_byindex(next->if_index), next.get());
}

/* Whoever visits an interface or an address may sleep there; neither goes meanwhile. */
struct visit {
    ifnet *where;
    volatile bool begun;
    volatile bool over;
};

// With ToAddress the visitor sleeps with a reference to an address of the interface, otherwise
// with one to the interface itself.
template <bool ToAddress>
static void stay_a_while(void *argument)
{
    auto v = static_cast<visit *>(argument);
    auto stay = [v](auto *) {
        v->begun = true;
        kpause("visit", false, 5, nullptr);
        v->over = true;
        return 1;
    };
    if_walk([&](ifnet *ifp) {
        if (ifp != v->where)
            return 0;
        return ToAddress ? if_walk_addresses(ifp, stay) : stay(ifp);
    });
    kthread_exit(0);
}

KTEST(visitors_are_waited_for)
{
    for (auto visitor : {stay_a_while<false>, stay_a_while<true>}) {
        std::optional<test_interface> ifp(0);
        visit v = {.where = *ifp};
        test_threads threads;
        threads.start(visitor, &v);
        while (!v.begun)
            yield();
        // Either call has to wait for the visitor's reference. If it returned early, `over` would
        // still be false.
        if (visitor == stay_a_while<true>)
            if_free_sadl(*ifp, true);
        else
            ifp.reset();
        KCHECK(v.over);
    }
}

// Anything but 0 ends rt_walktree() and is its result, so the sum in look_at_routes() stays 0 as
// long as each route has its address.
static int lacks_link_address(rtentry *rt, void *)
{
    return rt->rt_ifp && !rt->rt_ifp->if_dl;
}

static int incomplete_routes;

static void look_at_routes(void *argument)
{
    while (!static_cast<visit *>(argument)->over) {
        incomplete_routes += rt_walktree(AF_INET, lacks_link_address, nullptr);
        kpause("look", false, 1, nullptr);
    }
    kthread_exit(0);
}

/* Whoever is told of a route gets the link-level address of its interface with it. */
KTEST(routes_go_before_the_link_level_address)
{
    std::optional<test_interface> ifp(0);
    const sockaddr_in network = {
        .sin_len = sizeof(network), .sin_family = AF_INET, .sin_addr = {0x0b000000}};
    const sockaddr_in mask = {.sin_len = sizeof(mask), .sin_addr = {0xff000000}};
    rt_addrinfo info = {.rti_info = {reinterpret_cast<const sockaddr *>(&network),
                                     (*ifp)->if_dl->ifa_addr,
                                     reinterpret_cast<const sockaddr *>(&mask)},
                        .rti_flags = RTF_DONTCHANGEIFA,
                        .rti_ifa = (*ifp)->if_dl};
    KCHECK_EQ(rtrequest1(RTM_ADD, &info, nullptr), 0);

    visit v = {.where = *ifp};
    test_threads threads;
    incomplete_routes = 0;
    // This visitor keeps the address for 5 ticks, so the detaching below has to stop in the
    // middle, and the other thread looks at the routes every tick meanwhile.
    threads.start(stay_a_while<true>, &v);
    threads.start(look_at_routes, &v);
    while (!v.begun)
        yield();
    ifp.reset();
    KCHECK(v.over);
    KCHECK_EQ(incomplete_routes, 0);
}

/* Packets to the loopback interface, but with an address of one that goes. */
KTEST(no_route_keeps_an_address_of_an_interface_that_is_gone)
{
    const sockaddr_in network = {
        .sin_len = sizeof(network), .sin_family = AF_INET, .sin_addr = {0x0b000000}};
    const auto *destination = reinterpret_cast<const sockaddr *>(&network);
    {
        const test_interface ifp(0);
        rt_addrinfo info = {.rti_info = {destination, ifp->if_dl->ifa_addr}, .rti_flags = RTF_HOST};
        // The route leads through loopback but has the other interface's address, so a search by
        // rt_ifp alone would not find it when that one goes.
        info.rti_info[RTAX_IFP] = lo0ifp->if_dl->ifa_addr;
        info.rti_info[RTAX_IFA] = ifp->if_dl->ifa_addr;
        // Declared after the interface and so destroyed before it: softnet_lock is free again when
        // the interface is detached.
        const mutex_guard guard(*softnet_lock);
        KCHECK_EQ(rtrequest1(RTM_ADD, &info, nullptr), 0);
    }
    const mutex_guard guard(*softnet_lock);
    KCHECK_EQ(rtrequest(RTM_DELETE, destination, nullptr, nullptr, RTF_HOST, nullptr), ESRCH);
}

/* What the hooks saw: one digit a state. */
static ifnet *watched;
static int states;
static int change_in_hook;

static int note_state(void *)
{
    states = states * 10 + watched->if_link_state;
    // Cleared before the call, so the hook causes one change and not one for each that it hears
    // of.
    if (const int state = std::exchange(change_in_hook, 0))
        if_link_state_change(watched, state);
    return 0;
}

KTEST(link_changes_are_told_in_order)
{
    struct sample {
        int before;
        const char *changes;
        int told;
    };
    // From up, "212" begins with what is already so, and only 1 and 2 are told. From down, "22211"
    // is one change up and one down. A 3 is told to nobody.
    static constexpr sample samples[] = {
        {IF_LINK_UP, "2", 0},
        {IF_LINK_UP, "212", 12},
        {IF_LINK_UP, "1", 1},
        {IF_LINK_DOWN, "22211", 21},
        {IF_LINK_UP, "3", 0},
        {IF_LINK_UNKNOWN, "2", 2},
        /* Nine at once: that the link was down first stays, the second one is lost. */
        {IF_LINK_UP, "120120120", 10120120},
    };
    test_interface ifp(0);
    watched = ifp;
    simplehook_entry *hook = if_linkstate_change_establish(ifp, note_state, nullptr);

    for (const sample &one : samples) {
        ifp->if_link_state = one.before;
        states = 0;
        {
            // Keeps the worker off this CPU, so that the changes pile up before they are told.
            const kpreempt_guard nobody_else;
            for (const char *state = one.changes; *state; state++)
                if_link_state_change(ifp, *state - '0');
        }
        KCHECK(wait_until([&] { return !ifp->if_link_scheduled; }));
        KCHECK_EQ(states, one.told);
    }

    /* The link comes back while everybody hears that it went. */
    ifp->if_link_state = IF_LINK_UP;
    states = 0;
    change_in_hook = IF_LINK_UP;
    if_link_state_change(ifp, IF_LINK_DOWN);
    // The change made in the hook is told after the one that the hook was hearing of, not instead
    // of it.
    KCHECK(wait_until([&] { return states == 12; }));
    if_linkstate_change_disestablish(ifp, hook, nullptr);
}

static mbuf *new_packet(int length = 100)
{
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
    m->m_len = m->m_pkthdr.len = length;
    return m;
}

/* The value of a node below an interface's own. */
static int setting(const char *name, const char *group, const char *leaf,
                   const int *value = nullptr)
{
    int path[6] = {CTL_NET};
    unsigned length = 1;
    for (const char *one : {"interfaces", name, group, leaf}) {
        path[length] = sysctl_child_number(path, length, one);
        length++;
    }
    std::uint64_t words = 0;
    std::size_t size = sizeof(words);
    KCHECK_EQ(old_sysctl(path, length, &words, &size, value, value ? sizeof(*value) : 0, nullptr),
              0);
    // An int fills the first 4 of the 8 bytes, which on a big-endian machine are the upper half.
    return size == sizeof(int) ? int(words >> 32) : int(words);
}

KTEST(input_queue_keeps_what_has_room)
{
    static int others_turn;
    test_interface ifp(0), other(1);
    other->if_ops.input = [](ifnet *, mbuf *m) {
        others_turn = received;
        m_freem(m);
    };
    received = 0;
    {
        // Keeps the soft interrupt from running here, so that all 257 packets meet the same queue:
        // 256 fit and the last is dropped.
        const spl_guard no_softint(IPL_SOFTNET);
        for (int i = 0; i < 257; i++)
            if_percpuq_enqueue(ifp->if_percpuq, new_packet());
        if_percpuq_enqueue(other->if_percpuq, new_packet());
        KCHECK_EQ(received, 0);
    }
    KCHECK(wait_until([] { return received == 256; }));
    // A turn ends after 32 packets, so the other interface's packet comes through while the first
    // still has some queued.
    KCHECK(others_turn > 0 && others_turn < 256); /* others do not wait for all of it */
    KCHECK_EQ(setting("test0", "rcvq", "drops"), 1);

    if_data data;
    if_export_if_data(ifp, &data, true);
    KCHECK_EQ(data.ifi_counters[IF_STAT_IPACKETS], 256);
    KCHECK_EQ(data.ifi_mtu, 1500);
    if_export_if_data(ifp, &data, false);
    KCHECK_EQ(data.ifi_counters[IF_STAT_IPACKETS], 0);

    /* What is in the queue when the interface goes is freed with it. */
    const spl_guard no_softint(IPL_SOFTNET);
    if_percpuq_enqueue(ifp->if_percpuq, new_packet());
}

/* No turn is left for when the queue is gone, even if another soft interrupt sleeps before it. */
KTEST(input_queue_of_an_interface_that_goes_is_emptied_at_once)
{
    static constinit kmutex lock = {};
    static void *sleeper;
    mutex_init(&lock, MUTEX_DEFAULT, IPL_SOFTNET);
    sleeper = softint_establish(
        SOFTINT_NET | SOFTINT_MPSAFE, [](void *) { const mutex_guard guard(lock); }, nullptr);

    test_interface ifp(0);
    if_deactivate(ifp);
    // Only has to be non-null, so that input_packet() calls the tap, which ignores it.
    ifp->if_bpf = reinterpret_cast<bpf_if *>(ifp.get());
    ifp->if_ops.tap = [](bpf_if *, mbuf *, unsigned) { softint_schedule(sleeper); };
    {
        // The sleeper blocks on this lock until the scope ends. With 100 packets and turns of 32,
        // a turn scheduled again would have to wait behind it, while if_percpuq_destroy() waits
        // for one turn only.
        const mutex_guard guard(lock);
        const spl_guard no_softint(IPL_SOFTNET);
        for (int i = 0; i < 100; i++)
            if_percpuq_enqueue(ifp->if_percpuq, new_packet());
        // Null, so that detaching does not destroy the queue a second time.
        if_percpuq_destroy(std::exchange(ifp->if_percpuq, nullptr));
    }
    ifp->if_bpf = nullptr;
    softint_disestablish(sleeper);
}

KTEST(full_send_queue_refuses)
{
    test_interface ifp(0);
    // Two packets of 100 bytes go in, hence the 200 bytes below; the third counts as a drop and
    // not in the bytes.
    ifp->if_sendq.sq_packets.sq_maxlen = 2;
    KCHECK_EQ(ifq_enqueue(ifp, new_packet()), 0);
    KCHECK_EQ(ifq_enqueue(ifp, new_packet()), 0);
    KCHECK_EQ(ifq_enqueue(ifp, new_packet()), ENOBUFS);
    KCHECK_EQ(setting("test0", "sndq", "len"), 2);
    KCHECK_EQ(setting("test0", "sndq", "drops"), 1);
    if_data data;
    if_export_if_data(ifp, &data, false);
    KCHECK_EQ(data.ifi_counters[IF_STAT_OBYTES], 200);

    if_up(ifp);
    if_down(ifp);
    KCHECK_EQ(ifp->if_sendq.sq_packets.sq_len, 0);
    if_deactivate(ifp);
    KCHECK_EQ(ifq_enqueue(ifp, new_packet()), ENXIO);
}

KTEST(watchdog_runs_out_and_can_be_triggered)
{
    test_interface ifp(0);
    watchdogs = 0;
    ifp->if_watchdog_timer = 2;
    // The timer counts whole seconds; half a second on top leaves room for the last of them.
    kpause("test", false, 2 * hz + hz / 2, nullptr);
    KCHECK_EQ(watchdogs, 1);
    kpause("test", false, 2 * hz, nullptr);
    KCHECK_EQ(watchdogs, 1);
    constexpr int yes = 1;
    setting("test0", "watchdog", "trigger", &yes);
    KCHECK(wait_until([] { return watchdogs == 2; }));
}

KTEST(flags_and_promiscuity)
{
    test_interface ifp(0);
    auto set = [&](int flags) {
        ifreq request = {};
        strlcpy(request.ifr_name, "test0", IFNAMSIZ);
        request.ifr_flags = flags;
        KCHECK_EQ(doifioctl(nullptr, IFIOC_SETFLAGS, &request, nullptr), 0);
        return ifp->if_flags;
    };
    // The request cannot set IFF_RUNNING, nor clear IFF_BROADCAST and IFF_MULTICAST.
    KCHECK_EQ(set(IFF_UP | IFF_RUNNING | IFF_LINK1),
              IFF_BROADCAST | IFF_MULTICAST | IFF_UP | IFF_LINK1);
    KCHECK_EQ(set(0), IFF_BROADCAST | IFF_MULTICAST);

    /*
     * Only the first one and the last one change anything, and of an interface that is down the
     * driver need not hear.
     */
    last_command = 0;
    KCHECK_EQ(ifpromisc(ifp, 1), 0);
    KCHECK_EQ(ifpromisc(ifp, 1), 0);
    KCHECK_EQ(last_command, 0);
    KCHECK_EQ(ifpromisc(ifp, 0), 0);
    KCHECK(ifp->if_flags & IFF_PROMISC);
    if_up(ifp);
    KCHECK_EQ(ifpromisc(ifp, 0), 0);
    KCHECK_EQ(last_command, IFIOC_SETFLAGS);
    KCHECK(!(ifp->if_flags & IFF_PROMISC) && (ifp->if_flags & IFF_UP));
}

/* A device that sleeps has its interface stopped; it starts again if it was up. */
static int runs, starts;

KTEST(interfaces_sleep_with_their_devices)
{
    pseudo_bus::drivers_present drivers;
    test_interface ifp(0);
    device *dev = pseudo_bus::new_bus();
    pmf_class_network_register(dev, ifp);
    runs = 1;
    starts = 0;
    // init adds one and stop takes one away, so `runs` tells whether the interface is running.
    ifp->if_ops.init = [](ifnet *) { return runs++, 0; };
    ifp->if_ops.stop = [](ifnet *, int) { runs--; };
    ifp->if_ops.start = [](ifnet *) { starts++; };

    KCHECK(pmf_device_suspend(dev, &PMF_Q_DRVCTL));
    // It was 1, although the interface is down: suspending stops it in any case.
    KCHECK_EQ(runs, 0);
    KCHECK(pmf_device_resume(dev, &PMF_Q_DRVCTL));
    KCHECK(runs == 0 && starts == 0); /* it is down */
    if_up(ifp);
    KCHECK(pmf_device_suspend(dev, &PMF_Q_DRVCTL));
    runs = 0;
    KCHECK(pmf_device_resume(dev, &PMF_Q_DRVCTL));
    KCHECK(runs == 1 && starts == 1);
    KCHECK_EQ(config_detach(dev, DETACH_QUIET), 0);
}
