/*
 * Drives ARP over a test Ethernet and checks what the host sends, remembers and counts. Each test
 * builds an arp_fixture, puts messages in with hear() and datagrams with send(), and takes the
 * host's frames out in order with sent() or sent_datagram(). Both use up a frame even if it is the
 * wrong one, so frames of no interest have to be dropped with forget_sent() first. state_of()
 * shows the neighbour's entry and flags_of() the state of an address. Many checks depend on time,
 * which the tests let pass with kpause() or measure with pause().
 */
#include "net/ethernet/arp.h"

#include "kern/print/msgbuf.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/time/clock/ticks.h"
#include "net/ethernet/arp_impl.h"
#include "net/ethernet/ether_test_link.h"
#include "net/ethernet/lltable.h"
#include "net/ethernet/nd.h"
#include "net/interface/netstat.h"
#include "net/route/route.h"
#include "netinet/icmp/icmp_impl.h"

static constexpr in_addr host = {0x0a000001}, neighbour = {0x0a000002}, stranger = {0x0a000003};
static constexpr std::uint32_t mask = 0xffffff00;

struct arp_bytes {
    arp_header header = {.ar_hrd = ARPHRD_ETHER,
                         .ar_pro = ETHERTYPE_IP,
                         .ar_hln = ETHER_ADDR_LEN,
                         .ar_pln = sizeof(in_addr),
                         .ar_op = ARPOP_REQUEST};
    std::uint8_t sender_hardware[ETHER_ADDR_LEN];
    be32 sender;
    std::uint8_t target_hardware[ETHER_ADDR_LEN];
    be32 target;
};
// 8 + 6 + 4 + 6 + 4: there is no padding, although sender stands at byte 14. hear() relies on
// this, as it sends the structure as it is.
static_assert(sizeof(arp_bytes) == 28);

// Both hardware addresses stay zero; a test that needs them fills them in.
static arp_bytes message_between(in_addr sender, in_addr target)
{
    return {.sender = std::uint32_t(sender.s_addr), .target = std::uint32_t(target.s_addr)};
}

/* An Ethernet where the host has an address. */
struct arp_fixture {
    test_ethernet link;

    arp_fixture()
    {
        KCHECK_EQ(link.add(host.s_addr, mask), 0);
        // What the host said about its new address must not be mistaken for an answer later.
        link.forget_sent();
    }

    /* The neighbour says something, and the host has understood it. */
    void hear(arp_bytes message, const std::uint8_t *to = etherbroadcastaddr)
    {
        link.receive(to, ETHERTYPE_ARP, &message, sizeof(message));
        // The sleep lets the host process the frame, so that the caller can check the outcome at
        // once.
        kpause("heard", false, 1, nullptr);
    }
    void hear(std::uint16_t operation, in_addr sender, in_addr target,
              const std::uint8_t *hardware = test_ethernet::other)
    {
        arp_bytes message = message_between(sender, target);
        message.header.ar_op = operation;
        memcpy(message.sender_hardware, hardware, ETHER_ADDR_LEN);
        hear(message);
    }

    /* A datagram whose first byte after the header is this one. */
    int send(in_addr to, char content = 0)
    {
        const mutex_guard guard(*softnet_lock);
        const sockaddr_in sin = in_sockaddr(to);
        mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
        ip_header ip = {.ip_src = host, .ip_dst = to};
        ip.set_header_length(sizeof(ip));
        // Leaves room in front of the datagram for the link-level header.
        m->m_data += max_linkhdr;
        m_copyback(m, 0, sizeof(ip), &ip);
        m_copyback(m, sizeof(ip), 1, &content);
        // The result is 0 also for a datagram that has to wait for the address, and EHOSTDOWN once
        // the neighbour has left too many questions unanswered.
        return ether_output(link, m, sintocsa(&sin), nullptr);
    }

    /* The next frame that the host sent is this message. */
    bool sent(std::uint16_t operation, in_addr sender, in_addr target, bool to_all)
    {
        struct {
            ether_header ether;
            arp_bytes arp;
        } frame = {};
        mbuf *m = link.next_sent();
        if (!m)
            return false;
        const int length = m->m_pkthdr.len;
        // Only a frame of exactly 14 + 28 bytes is copied. For others the structure stays zero,
        // and the comparison of the type below fails.
        if (length == sizeof(frame))
            m_copydata(m, 0, length, &frame);
        m_freem(m);
        // A message to one host must have the same address in the Ethernet header as in its target
        // field.
        return frame.ether.ether_type == ETHERTYPE_ARP && frame.arp.header.ar_hrd == ARPHRD_ETHER &&
               frame.arp.header.ar_op == operation && frame.arp.sender == sender.s_addr &&
               frame.arp.target == target.s_addr &&
               memcmp(frame.ether.ether_dhost,
                      to_all ? etherbroadcastaddr : frame.arp.target_hardware, ETHER_ADDR_LEN) == 0;
    }
    /* It is the datagram with this content. */
    bool sent_datagram(char content)
    {
        mbuf *m = link.next_sent();
        // Starts out different from the content, so that a missing frame gives false.
        char last = ~content;
        if (m)
            m_copydata(m, m->m_pkthdr.len - 1, 1, &last);
        m_freem(m);
        return last == content;
    }

    /* What is known of somebody; ND_PURGE: nothing. */
    int state_of(in_addr addr)
    {
        llentry *lle = arplookup(link, addr, false);
        if (!lle)
            return ND_PURGE;
        const int state = lle->ln_state;
        // arplookup() returned the entry with a shared lock, which has to be released here.
        rw_exit(&lle->lle_lock);
        return state;
    }

    /* Wait for the next frame. Returns how many seconds that took, rounded; -1: too many. */
    int pause()
    {
        // The frame stays in the queue for sent(). Rounding is to the nearest second: with hz at
        // 100, 149 ticks give 1 and 150 give 2. After 62 seconds without a frame the link counts
        // as silent.
        for (int ticks = 0; ticks < 62 * hz; ticks++) {
            if (link.waiting())
                return (ticks + hz / 2) / hz;
            kpause("frame", false, 1, nullptr);
        }
        return -1;
    }
};

// The counters are kept for each CPU, so only the sum means something. Tests compare it before and
// after an event, as earlier tests have counted, too.
static std::uint64_t arp_counted(arp_stat which)
{
    std::uint64_t sums[ARP_NSTATS];
    netstat_sum(arpstat_percpu, sums);
    return sums[which];
}

// The loop sends 46 datagrams, numbered 0 to 45, but the queue takes 45. Number 0, the oldest, is
// lost, and 1 to 45 leave in their order once the answer is there.
KTEST(a_datagram_waits_for_its_neighbours_address)
{
    arp_fixture t;

    /* So do all fragments of a large one, which takes the place of what came before. */
    for (char i = 0; i <= 45; i++)
        KCHECK_EQ(t.send(neighbour, i), 0);
    KCHECK(t.sent(ARPOP_REQUEST, host, neighbour, true));
    // One question served for all of them, as the second is due only after a second.
    KCHECK_EQ(t.link.waiting(), 0);
    t.hear(ARPOP_REPLY, neighbour, host);
    for (char i = 1; i <= 45; i++)
        KCHECK(t.sent_datagram(i));
    // The address is known now, so the datagram leaves at once and no question follows.
    KCHECK_EQ(t.send(neighbour, 'c'), 0);
    KCHECK(t.sent_datagram('c'));
    KCHECK_EQ(t.link.waiting(), 0);
    KCHECK_EQ(t.state_of(neighbour), ND_REACHABLE);

    /* It may also ask first. */
    t.send(stranger, 'd');
    KCHECK(t.sent(ARPOP_REQUEST, host, stranger, true));
    t.hear(ARPOP_REQUEST, stranger, host);
    KCHECK(t.sent_datagram('d'));
    // The question itself told the host the stranger's address. The waiting datagram leaves first,
    // then the reply.
    KCHECK(t.sent(ARPOP_REPLY, host, stranger, false));
}

/* It said that it takes small datagrams only, which a route of its own remembers. */
KTEST(a_neighbour_is_reached_by_a_route_of_its_own)
{
    arp_fixture t;
    const sockaddr_in sin = in_sockaddr(neighbour);
    struct {
        icmp_header icmp;
        ip_header quoted;
    } message = {};
    message.icmp.icmp_pmtu.nextmtu = 1000;
    message.quoted.ip_dst = neighbour;

    // The host learns the neighbour's address from this, so that the datagram below need not wait.
    // Its reply is thrown away.
    t.hear(ARPOP_REQUEST, neighbour, host);
    t.link.forget_sent();
    // Held to the end of the test, for the routing calls below as well.
    const mutex_guard guard(*softnet_lock);
    icmp_mtudisc(&message.icmp, neighbour);
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
    ip_header ip = {.ip_ttl = 9, .ip_p = IPPROTO_UDP, .ip_dst = neighbour};
    ip.ip_len = sizeof(ip) + 1;
    m_copyback(m, 0, sizeof(ip), &ip);
    m_copyback(m, sizeof(ip), 1, "x");
    KCHECK_EQ(ip_output(m), 0);
    KCHECK(t.sent_datagram('x'));
    // The deletion succeeds only if icmp_mtudisc() has made a host route.
    KCHECK_EQ(rtrequest(RTM_DELETE, sintocsa(&sin), nullptr, nullptr, RTF_HOST, nullptr), 0);

    /* The neighbours go with the route to their network. */
    const sockaddr_in netmask = in_sockaddr({mask});
    // The entry has outlived the host route. Sending took it from stale to delay, where it waits
    // before the neighbour is asked.
    KCHECK_EQ(t.state_of(neighbour), ND_DELAY);
    KCHECK_EQ(rtrequest(RTM_DELETE, sintocsa(&sin), nullptr, sintocsa(&netmask), 0, nullptr), 0);
    KCHECK_EQ(t.state_of(neighbour), ND_PURGE);
}

/* Who still sends meanwhile is told. A neighbour that comes back is soon found. */
KTEST(nobody_is_asked_for_ever)
{
    // What each send returns, and the seconds until the next question. The first asks at once and
    // the next two follow a second apart, which uses up the three tries. From then on senders get
    // EHOSTDOWN, and the pause grows from one second to three, the limit in nd_maxretrans.
    static constexpr struct {
        int error;
        int pause;
    } attempts[] = {{0, 0},         {0, 1},         {0, 1},        {EHOSTDOWN, 1},
                    {EHOSTDOWN, 3}, {EHOSTDOWN, 3}, {EHOSTDOWN, 3}};
    arp_fixture t;

    for (const auto &one : attempts) {
        KCHECK_EQ(t.send(neighbour), one.error);
        KCHECK_EQ(t.pause(), one.pause);
        KCHECK(t.sent(ARPOP_REQUEST, host, neighbour, true));
    }
    KCHECK_EQ(t.state_of(neighbour), ND_WAITDELETE);
    // With no more datagrams to send, the entry goes within four seconds, and nothing further is
    // asked.
    kpause("deletion", false, 4 * hz, nullptr);
    KCHECK_EQ(t.state_of(neighbour), ND_PURGE);
    KCHECK_EQ(t.link.waiting(), 0);
}

/* A router sent the host to a better one, which is gone now. */
KTEST(a_silent_router_is_forgotten)
{
    constexpr in_addr far = {0x0b000001};
    const sockaddr_in network = in_sockaddr({0x0b000000}), netmask = in_sockaddr({0xff000000});
    const sockaddr_in router = in_sockaddr(neighbour), to = in_sockaddr(far);
    arp_fixture t;
    struct {
        icmp_header icmp;
        ip_header quoted;
    } message = {};
    message.icmp.icmp_gateway = stranger;
    message.quoted.ip_dst = far;
    // Looks the route up afresh each time, to see which router is in use. The address is copied
    // before the reference is given up.
    const auto gateway = [&] {
        rtentry *rt = rtalloc1(sintocsa(&to), 0);
        const in_addr addr = satocsin(rt->rt_gateway)->sin_addr;
        rt_unref(rt);
        return addr.s_addr;
    };
    const auto change = [&](int request) {
        const mutex_guard guard(*softnet_lock);
        return rtrequest(request, sintocsa(&network), sintocsa(&router), sintocsa(&netmask),
                         RTF_GATEWAY, nullptr);
    };

    KCHECK_EQ(change(RTM_ADD), 0);
    {
        const mutex_guard guard(*softnet_lock);
        // The redirect comes from the neighbour, which is the router in use at this time, and
        // names the stranger as the better one.
        icmp_redirect(&message.icmp, neighbour);
    }
    KCHECK_EQ(gateway(), stranger.s_addr);
    t.send(stranger);
    // Long enough for three questions, one second apart, to stay unanswered. nd_missed then drops
    // the redirected route, and the one to the whole network counts again.
    kpause("silence", false, 4 * hz, nullptr);
    KCHECK_EQ(gateway(), neighbour.s_addr);
    KCHECK_EQ(change(RTM_DELETE), 0);
}

/* An address is trusted for half a minute. Who uses it later makes the host look again. */
KTEST(an_old_neighbour_is_used_and_asked_whether_it_is_there)
{
    arp_fixture t;

    t.send(neighbour);
    t.hear(ARPOP_REPLY, neighbour, host);
    t.link.forget_sent();
    // 29 seconds and then two more lie on either side of the 30 in arp_reachable.
    kpause("reachable", false, 29 * hz, nullptr);
    KCHECK_EQ(t.state_of(neighbour), ND_REACHABLE);
    kpause("stale", false, 2 * hz, nullptr);
    KCHECK_EQ(t.state_of(neighbour), ND_STALE);

    // The same happens twice: first the neighbour answers and is trusted for another half minute,
    // then it keeps silent, and the loop below goes on from there.
    for (bool answers : {true, false}) {
        KCHECK_EQ(t.send(neighbour, 'x'), 0);
        KCHECK(t.sent_datagram('x'));
        KCHECK_EQ(t.state_of(neighbour), ND_DELAY);
        // The five seconds of nd_delay, during which the old address is used without a question.
        KCHECK_EQ(t.pause(), 5);
        // The address is still known, so the question goes to the neighbour alone.
        KCHECK(t.sent(ARPOP_REQUEST, host, neighbour, false));
        if (answers) {
            t.hear(ARPOP_REPLY, neighbour, host);
            KCHECK_EQ(t.state_of(neighbour), ND_REACHABLE);
            kpause("stale", false, 31 * hz, nullptr);
        }
    }
    // With the one above, that makes six questions to the old address. Only after these does the
    // host ask everybody, in case the neighbour has a new one.
    for (int i = 0; i < 5; i++) {
        KCHECK_EQ(t.pause(), 1);
        KCHECK(t.sent(ARPOP_REQUEST, host, neighbour, false));
    }
    KCHECK_EQ(t.state_of(neighbour), ND_UNREACHABLE);
    KCHECK_EQ(t.pause(), 1);
    KCHECK(t.sent(ARPOP_REQUEST, host, neighbour, true));
    KCHECK_EQ(t.state_of(neighbour), ND_WAITDELETE);
}

/* The answer to a request, or none, and the counter that tells why. */
KTEST(who_asks_is_answered_if_it_concerns_the_host)
{
    constexpr in_addr published = {0x0a000020}, known = {0x0a000021}, nobody = {};
    // Each case must raise its counter by exactly one. A published entry is answered for as if it
    // were the host's own address, while one that is merely known is not. Messages that carry the
    // host's own or the broadcast address as the sender's hardware get no answer, nor does the
    // last one, which contradicts a static entry.
    static constexpr struct {
        std::uint16_t operation;
        in_addr sender;
        in_addr target;
        const std::uint8_t *hardware;
        bool answered;
        arp_stat counter;
    } cases[] = {
        {ARPOP_REQUEST, neighbour, host, test_ethernet::other, true, ARP_STAT_RCVREQUEST},
        {ARPOP_REQUEST, nobody, host, test_ethernet::other, true, ARP_STAT_RCVZEROSPA},
        {ARPOP_REQUEST, neighbour, published, test_ethernet::other, true, ARP_STAT_SNDREPLY},
        {ARPOP_REQUEST, neighbour, known, test_ethernet::other, false, ARP_STAT_RCVREQUEST},
        {ARPOP_REQUEST, neighbour, stranger, test_ethernet::other, false, ARP_STAT_RCVREQUEST},
        {ARPOP_REQUEST, neighbour, nobody, test_ethernet::other, false, ARP_STAT_RCVZEROTPA},
        {ARPOP_REPLY, neighbour, host, test_ethernet::other, false, ARP_STAT_RCVREPLY},
        {ARPOP_REQUEST, neighbour, host, test_ethernet::own, false, ARP_STAT_RCVLOCALSHA},
        {ARPOP_REQUEST, neighbour, host, etherbroadcastaddr, false, ARP_STAT_RCVBCASTSHA},
        {ARPOP_REQUEST, known, host, test_ethernet::other, false, ARP_STAT_RCVOVERPERM},
    };
    // Differs from test_ethernet::other, so that the last case really tries to change the entry.
    static constexpr std::uint8_t elsewhere[] = {2, 0, 0, 0, 0, 9};
    arp_fixture t;

    for (in_addr addr : {published, known}) {
        const mutex_guard guard(*softnet_lock);
        llentry *lle = arp_create(t.link, addr);
        KREQUIRE(lle);
        memcpy(lle->ll_addr, elsewhere, sizeof(elsewhere));
        // Makes the entry look as if entered by hand: valid and permanent, and for one of the two
        // also published.
        lle->la_flags |= LLE_VALID | LLE_STATIC | (addr == published ? LLE_PUB : 0);
        lle->ln_state = ND_REACHABLE;
        // Ends the exclusive lock under which arp_create() returned the entry.
        rw_exit(&lle->lle_lock);
    }
    for (const auto &one : cases) {
        const std::uint64_t before = arp_counted(one.counter);
        t.hear(one.operation, one.sender, one.target, one.hardware);
        KCHECK_EQ(arp_counted(one.counter) - before, 1);
        // The bool stands for the number of frames: one reply or none.
        KCHECK_EQ(t.link.waiting(), one.answered);
        if (one.answered)
            KCHECK(t.sent(ARPOP_REPLY, one.target, one.sender, false));
    }
}

KTEST(messages_that_do_not_fit_are_dropped)
{
    // Numbers in the header are big-endian: byte 1 is the low half of ar_hrd, and 0x86 in byte 2
    // turns the protocol 0x0800 into 0x8600. Bytes 4 and 5 are the two lengths. A hardware length
    // of 7 would need 30 bytes where 28 are there; 5 would fit with 26, but is not the length that
    // Ethernet uses.
    static constexpr struct {
        unsigned at; /* which byte of the header is wrong */
        std::uint8_t value;
        arp_stat counter;
    } cases[] = {
        {1, ARPHRD_IEEE1394, ARP_STAT_RCVBADPROTO},
        {2, 0x86, ARP_STAT_RCVBADPROTO},
        {4, 7, ARP_STAT_RCVBADLEN},
        {4, 5, ARP_STAT_RCVBADLEN},
        {4, 255, ARP_STAT_RCVBADLEN},
        {5, 5, ARP_STAT_RCVTOTAL},
        {5, 3, ARP_STAT_RCVTOTAL},
    };
    arp_fixture t;

    for (const auto &one : cases) {
        arp_bytes message = message_between(neighbour, host);
        reinterpret_cast<std::uint8_t *>(&message)[one.at] = one.value;
        const std::uint64_t before = arp_counted(one.counter);
        t.hear(message);
        KCHECK_EQ(arp_counted(one.counter) - before, 1);
        KCHECK_EQ(t.link.waiting(), 0);
    }
    // Three bytes are less than the header of eight, so not even the lengths can be read. Nothing
    // is checked but that the host survives it.
    t.link.receive(test_ethernet::own, ETHERTYPE_ARP, "\0\1\x8", 3);

    /* Many of them do not hide who takes a known address, or the host's. */
    t.hear(ARPOP_REQUEST, neighbour, host, reinterpret_cast<const std::uint8_t *>("\2\0\0\0\0\7"));
    llentry *lle = arplookup(t.link, neighbour, true);
    KREQUIRE(lle);
    // From now on another hardware address for the neighbour contradicts a permanent entry.
    lle->la_flags |= LLE_STATIC;
    llentry_unlock(lle);
    KCHECK_EQ(t.link.add(stranger.s_addr, mask), 0);
    // These give the host cause to complain just before the two messages that matter.
    for (int i = 0; i < 5; i++) {
        arp_bytes message = message_between(neighbour, host);
        message.header.ar_hln = 5;
        t.hear(message);
    }
    // The neighbour now speaks from another hardware address than its entry has, and the
    // stranger's address has become one of the host's. Each must leave its own line in the log,
    // which shows as a changed write position.
    for (const in_addr taken : {neighbour, stranger}) {
        const std::int32_t logged = msgbufp->mb_write;
        t.hear(ARPOP_REPLY, taken, host);
        KCHECK(msgbufp->mb_write != logged);
    }
}

/* One that others ask for, or that talk to the host, is known, but only so many are. */
KTEST(strangers_cannot_fill_the_memory)
{
    arp_fixture t;
    const lltable *table = in_lltable(t.link);

    KCHECK_EQ(t.link.add(0x0a010001, 0xffff0000), 0);
    t.send(neighbour);
    t.hear(ARPOP_REPLY, neighbour, host);
    for (std::uint32_t i = 0; i < 5000; i++) {
        const in_addr asker = {0x0a010100 + i};
        const arp_bytes message = message_between(asker, {0x0a010001});
        t.link.receive(etherbroadcastaddr, ETHERTYPE_ARP, &message, sizeof(message));
        // A pause after every 32 messages lets the host catch up. The latest asker must be known
        // each time, also when the table is full, so older entries have to make way.
        if (i % 32 == 0) {
            kpause("answers", false, 1, nullptr);
            KCHECK_EQ(t.state_of(asker), ND_STALE);
            t.link.forget_sent();
        }
    }
    // Exactly full: every bucket has reached its limit and none has gone beyond it.
    KCHECK_EQ(table->llt_lle_count, unsigned(table->llt_hsize) * LLTABLE_BUCKET_MAX);
    // The neighbour that the host talks to was not pushed out by the strangers.
    KCHECK_EQ(t.state_of(neighbour), ND_REACHABLE);
}

static in_ifaddr *address_on(const ifnet *ifp, in_addr addr)
{
    const pserialize_read_guard reading;
    // No reference is taken, so the result is good only as long as the address stays. A test that
    // removes it needs a reference of its own.
    return in_get_ia_on_iface(addr, ifp);
}

static std::uint32_t flags_of(const ifnet *ifp, in_addr addr)
{
    const in_ifaddr *ia = address_on(ifp, addr);
    // All bits set means that there is no such address, which no check for a single flag or for
    // zero takes for a match.
    return ia ? ia->ia_addrflags : ~0u;
}

/* The address is added while the interface runs, so the host looks whether it is free. */
KTEST(a_new_address_is_tested_and_then_announced)
{
    constexpr in_addr fresh = {0x0a000005}, nobody = {};
    arp_fixture t;

    KCHECK_EQ(t.link.add(fresh.s_addr, mask), 0);
    for (int i = 0; i < 3; i++) {
        KCHECK(t.pause() <= 2);
        KCHECK(t.sent(ARPOP_REQUEST, nobody, fresh, true));
        KCHECK_EQ(flags_of(t.link, fresh), IN_ADDRF_TENTATIVE);
    }
    // Nobody objected: the flag is gone, and the address is announced twice, with itself as sender
    // and target.
    for (int i = 0; i < 2; i++) {
        KCHECK_EQ(t.pause(), 2);
        KCHECK(t.sent(ARPOP_REQUEST, fresh, fresh, true));
        KCHECK_EQ(flags_of(t.link, fresh), 0);
    }
    KCHECK_EQ(t.pause(), -1);

    /* One that goes in the middle is forgotten, even if the link comes up just then. */
    KCHECK_EQ(t.link.add(stranger.s_addr, mask), 0);
    KCHECK(t.pause() <= 1);
    t.link.forget_sent();
    in_ifaddr *going = address_on(t.link, stranger);
    // Keeps the structure alive beyond remove(), for the late arp_dad_start() below.
    ifaref(going);
    KCHECK_EQ(t.link.remove(stranger.s_addr), 0);
    // The address is gone already, so this must not begin a new test: the link stays silent.
    arp_dad_start(going);
    KCHECK_EQ(t.pause(), -1);
    ifafree(going);
}

/*
 * Drivers that take their time. Timers run meanwhile, but for those that want the network's lock.
 */
static int refuse_late(ifnet *, ifaddr *, bool)
{
    // Six ticks are more than the four that wait_until_a_test_ends() leaves, so the end of the
    // test falls into the driver's call.
    for (const unsigned end = getticks() + 6; getticks() < end;) {
    }
    return EIO;
}

static int accept_late(ifnet *ifp, ifaddr *ifa, bool source)
{
    // The real setup comes first and its result is returned; refuse_late() serves only for the
    // delay.
    const int error = if_ioctl(ifp, IFIOC_INITADDR, ifa);
    refuse_late(ifp, ifa, source);
    return error;
}

/* Nearly: a moment later, nobody has answered any of the three questions. */
static void wait_until_a_test_ends(arp_fixture &t)
{
    for (int i = 0; i < 3; i++) {
        KCHECK(t.pause() <= 2);
        t.link.forget_sent();
    }
    // The result is due two seconds after the third question. This returns four ticks before, and
    // the caller has to act within them.
    kpause("test", false, 2 * hz - 4, nullptr);
}

/* That nobody has an address turns out while it gets another netmask, or does not. */
KTEST(an_address_that_changes_is_tested_all_the_same)
{
    constexpr in_addr fresh = {0x0a000005};

    for (const bool refused : {true, false}) {
        arp_fixture t;

        KCHECK_EQ(t.link.add(fresh.s_addr, mask), 0);
        wait_until_a_test_ends(t);
        KCHECK_EQ(flags_of(t.link, fresh), IN_ADDRF_TENTATIVE);
        if (refused) {
            // The driver is still busy when the test is due to end, and then refuses the change.
            // The address has to come out of it usable.
            t.link->if_initaddr = refuse_late;
            KCHECK_EQ(t.link.add(fresh.s_addr, mask << 1), EIO);
            t.link->if_initaddr = nullptr;
        }
        // Only in the second round: the netmask goes to and fro between /23 and /24 for six ticks,
        // so that the end of the test meets a change.
        for (const unsigned end = getticks() + 6; !refused && getticks() < end;) {
            t.link.add(fresh.s_addr, mask << 1);
            t.link.add(fresh.s_addr, mask);
        }
        kpause("test", false, 5 * hz, nullptr);
        KCHECK_EQ(flags_of(t.link, fresh), 0);
    }
}

/* What is found out about an address says nothing about the one that takes its place. */
KTEST(a_new_address_in_an_old_place_has_a_test_of_its_own)
{
    arp_fixture t;
    ifreq request = {};
    auto replace = [&](in_addr addr) {
        const sockaddr_in sin = in_sockaddr(addr);
        memcpy(&request.ifr_addr, &sin, sizeof(sin));
        return t.link.configure(IFIOC_SETADDR, &request);
    };

    KCHECK_EQ(replace(stranger), 0);
    wait_until_a_test_ends(t);
    // The stranger's test is due to end while the driver sets up the neighbour's address.
    t.link->if_initaddr = accept_late;
    KCHECK_EQ(replace(neighbour), 0);
    t.link->if_initaddr = nullptr;
    // The result of the old test must not have cleared the flag of the new address.
    KCHECK_EQ(flags_of(t.link, neighbour), IN_ADDRF_TENTATIVE);
    // Enough for a whole test: three questions, at most two seconds before each, and two seconds
    // more for the result.
    kpause("test", false, 10 * hz, nullptr);
    KCHECK_EQ(flags_of(t.link, neighbour), 0);
}

/*
 * Down and up again: the address is tested once more, and then in use. Neighbours are forgotten,
 * but for those that somebody has entered.
 */
KTEST(an_address_comes_back_with_its_interface)
{
    arp_fixture t;
    ifreq request = {};
    auto set_flags = [&](int flags) {
        strlcpy(request.ifr_name, t.link->if_name, IFNAMSIZ);
        request.ifr_flags = flags;
        return doifioctl(nullptr, IFIOC_SETFLAGS, &request, curlwp);
    };

    // The host learns both neighbours in the same way, so only LLE_STATIC, set below on the first,
    // accounts for the difference after the interface went down.
    t.hear(ARPOP_REQUEST, neighbour, host);
    t.hear(ARPOP_REQUEST, stranger, host);
    llentry *lle = arplookup(t.link, neighbour, true);
    KREQUIRE(lle);
    lle->la_flags |= LLE_STATIC;
    llentry_unlock(lle);
    // Without IFF_UP the address is detached, not removed, so it can come back below.
    KCHECK_EQ(set_flags(0), 0);
    KCHECK_EQ(flags_of(t.link, host), IN_ADDRF_DETACHED);
    KCHECK_EQ(t.state_of(neighbour), ND_STALE);
    KCHECK_EQ(t.state_of(stranger), ND_PURGE);
    KCHECK_EQ(set_flags(IFF_UP), 0);
    KCHECK_EQ(flags_of(t.link, host), IN_ADDRF_TENTATIVE);
    kpause("test", false, 10 * hz, nullptr);
    KCHECK_EQ(flags_of(t.link, host), 0);
}

/* Both want the address: who is there first keeps it, once. */
KTEST(an_address_that_somebody_has_is_not_used)
{
    constexpr in_addr wanted = {0x0a000005}, tested = {0x0a000006}, chosen = {0x0a000007},
                      nobody = {};
    arp_fixture t;

    KCHECK_EQ(t.link.add(wanted.s_addr, mask), 0);
    KCHECK_EQ(t.link.add(tested.s_addr, mask), 0);
    t.hear(ARPOP_REPLY, wanted, host);
    t.hear(ARPOP_REQUEST, nobody, tested); /* somebody else tests it, too */
    KCHECK_EQ(flags_of(t.link, wanted), IN_ADDRF_DUPLICATED);
    KCHECK_EQ(flags_of(t.link, tested), IN_ADDRF_DUPLICATED);
    t.link.forget_sent();
    // An address found to be taken is neither asked for again nor announced within the minute that
    // this waits.
    KCHECK_EQ(t.pause(), -1);

    /* Whoever sent this is not who it speaks of. */
    t.hear(ARPOP_REQUEST, host, host, reinterpret_cast<const std::uint8_t *>("\2\0\0\0\0\7"));
    // An ordinary reply, and not an announcement: the message did not count as a conflict.
    KCHECK(t.sent(ARPOP_REPLY, host, host, false));
    // Conflicts eleven seconds apart are each met with an announcement, and the host keeps the
    // address.
    for (int i = 0; i < 2; i++) {
        kpause("peace", false, 11 * hz, nullptr);
        t.hear(ARPOP_REQUEST, host, host);
        KCHECK(t.sent(ARPOP_REQUEST, host, host, true));
        KCHECK_EQ(flags_of(t.link, host), 0);
    }
    // This one follows the last at once, so the host gives in without a word.
    t.hear(ARPOP_REQUEST, host, host);
    KCHECK_EQ(t.link.waiting(), 0);
    KCHECK_EQ(flags_of(t.link, host), IN_ADDRF_DUPLICATED);

    /* Who gives it another address need not wait. */
    ifreq request = {};
    *satosin(&request.ifr_addr) = in_sockaddr(chosen);
    // The new address takes the place of the lost one and has a test of its own, whatever happened
    // to the old.
    KCHECK_EQ(t.link.configure(IFIOC_SETADDR, &request), 0);
    kpause("test", false, 10 * hz, nullptr);
    KCHECK_EQ(flags_of(t.link, chosen), 0);

    /* Nobody has the others any more, as the host finds out in time. */
    kpause("later", false, 130 * hz, nullptr);
    for (in_addr lost : {wanted, tested})
        KCHECK_EQ(flags_of(t.link, lost), 0);
}

KTEST(the_address_of_the_root_or_of_a_router_is_never_given_up)
{
    for (const bool router : {false, true}) {
        arp_fixture t;
        {
            const pserialize_read_guard reading;
            // In the first round the address itself is marked as one to keep; in the second that
            // mark is off, and the host forwards packets instead.
            in_get_ia_on_iface(host, t.link)->ia_kept = !router;
        }
        ipforwarding = router;
        for (int i = 0; i < 12; i++) {
            t.hear(ARPOP_REQUEST, host, host);
            KCHECK_EQ(flags_of(t.link, host), 0);
            // Of the twelve conflicts, two seconds apart, only numbers 0 and 6 are answered, so
            // twelve seconds lie between two announcements. The host keeps the address during the
            // others, too.
            KCHECK_EQ(t.link.waiting(), i % 6 == 0); /* it says so now and then */
            t.link.forget_sent();
            kpause("insisting", false, 2 * hz, nullptr);
        }
    }
    // The setting is global and would change how later tests come out.
    ipforwarding = 0;
}

/* A server that takes its time. */
static void answer_reverse_request(void *fixture)
{
    auto &link = static_cast<arp_fixture *>(fixture)->link;
    arp_bytes message = message_between(neighbour, host);

    message.header.ar_op = ARPOP_REVREPLY;
    // The target hardware address is still zero here, so the host must not take this reply for its
    // own.
    link.receive(test_ethernet::own, ETHERTYPE_REVARP, &message, sizeof(message)); /* not for us */
    memcpy(message.target_hardware, test_ethernet::own, ETHER_ADDR_LEN);
    link.receive(test_ethernet::own, ETHERTYPE_REVARP, &message, sizeof(message));
}

KTEST(a_host_learns_its_own_address)
{
    arp_fixture t;
    callout server;
    in_addr from = {}, own = {};
    const int start = hardclock_ticks;

    // Nobody answers: the call gives up after ten seconds, having asked 20 times, which is twice a
    // second.
    KCHECK_EQ(revarpwhoarewe(t.link, &from, &own), ENETUNREACH);
    KCHECK_EQ((hardclock_ticks - start + hz / 2) / hz, 10);
    KCHECK_EQ(t.link.waiting(), 20);

    callout_init(&server, CALLOUT_MPSAFE);
    // Runs one second into the second call, well before that would give up.
    callout_reset(&server, hz, answer_reverse_request, &t);
    KCHECK_EQ(revarpwhoarewe(t.link, &from, &own), 0);
    // from is the server that answered, and own is the address it gave to the host.
    KCHECK(from == neighbour && own == host);
    // The callout is on the stack, so it must be finished with before the test returns.
    callout_destroy(&server);
}
