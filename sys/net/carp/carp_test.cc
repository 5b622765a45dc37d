#include "net/carp/carp.h"

#include "abi/sockio.h"
#include "kern/print/msgbuf.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/time/clock/ticks.h"
#include "net/carp/carp_impl.h"
#include "net/carp/carp_packet.h"
#include "net/ethernet/arp_impl.h"
#include "net/ethernet/ether_test_link.h"
#include "net/interface/link_address.h"
#include "net/interface/netstat.h"
#include "net/interface/pfil.h"
#include "net/route/route.h"
#include "netinet/ip/checksum.h"
#include <optional>

static constexpr in_addr host = {0x0a000001}, shared = {0x0a00000a}, also_shared = {0x0a000009};
static constexpr in_addr peer = {0x0a000002}, group = {INADDR_CARP_GROUP};
static constexpr std::uint32_t mask = 0xffffff00;
static constexpr std::uint8_t group_station[] = {1, 0, 0x5e, 0, 0, 0x12};

static int clone(unsigned long command, const char *name)
{
    ifreq request = {};

    strlcpy(request.ifr_name, name, sizeof(request.ifr_name));
    return doifioctl(nullptr, command, &request, nullptr);
}

/* "carp0", created by name like any program does it. */
class virtual_host : public test_interface
{
public:
    explicit virtual_host(const char *name = "carp0") : test_interface(create(name)), name_(name) {}
    ~virtual_host() { KCHECK_EQ(clone(IFIOC_CLONE_DESTROY, name_), 0); }

    carp_vhreq wanted = {.carpr_carpdev = "ether0",
                         .carpr_vhid = 7,
                         .carpr_advskew = 100,
                         .carpr_advbase = 1,
                         .carpr_key = {'s', 'e', 'c', 'r', 'e', 't'}};

    int set() { return ask(IFIOC_SETVH, &wanted); }
    int state()
    {
        carp_vhreq now = {};
        ask(IFIOC_GETVH, &now);
        return now.carpr_state;
    }
    int set_flags(std::uint16_t flags)
    {
        ifreq request = {};
        request.ifr_flags = std::int16_t(flags);
        const mutex_guard guard(*ifp_->if_ioctl_lock);
        return if_ioctl(ifp_, IFIOC_SETFLAGS, &request);
    }

private:
    static ifnet *create(const char *name)
    {
        KCHECK_EQ(clone(IFIOC_CLONE_CREATE, name), 0);
        const pserialize_read_guard reading;
        return ifunit(name);
    }

    int ask(unsigned long command, carp_vhreq *host)
    {
        carp_request request = {.host = *host};
        const mutex_guard guard(*ifp_->if_ioctl_lock);
        int error = if_ioctl(ifp_, command, &request);
        *host = request.host;
        return error;
    }

    const char *name_;
};

struct carp_message {
    ip_header ip;
    carp_header carp;
};

/* A wire with a host that has an address of its own, and shares two more. */
struct carp_fixture {
    test_ethernet link;
    virtual_host vh;

    carp_fixture()
    {
        KCHECK_EQ(link.add(host.s_addr, mask), 0);
        KCHECK_EQ(vh.set(), 0);
        KCHECK_EQ(vh.add(shared.s_addr, mask), 0);
        KCHECK_EQ(vh.add(also_shared.s_addr, mask), 0);
        KCHECK_EQ(vh.state(), CARP_BACKUP);
        link.forget_sent();
    }

    /* Wait for the next message, and tell in how many tenths of a second it came; -1: never. */
    int next_message(carp_message *message)
    {
        for (int ticks = 0; ticks < 10 * hz; ticks++) {
            while (mbuf *m = link.next_sent()) {
                const bool wanted = m->m_pkthdr.len == sizeof(ether_header) + sizeof(*message) &&
                                    memcmp(m->m_data, group_station, ETHER_ADDR_LEN) == 0;
                if (wanted) {
                    KCHECK(memcmp(mtod<ether_header>(m)->ether_shost, CLLADDR(vh->if_sadl),
                                  ETHER_ADDR_LEN) == 0);
                    m_copydata(m, sizeof(ether_header), sizeof(*message), message);
                }
                m_freem(m);
                if (wanted)
                    return (ticks * 10 + hz / 2) / hz;
            }
            kpause("message", false, 1, nullptr);
        }
        return -1;
    }

    /* The peer speaks. */
    void hear(carp_message message)
    {
        message.ip.ip_src = peer;
        message.ip.ip_sum = 0;
        message.ip.ip_sum = ip_header_cksum(&message.ip);
        link.receive(group_station, ETHERTYPE_IP, &message, sizeof(message));
        kpause("heard", false, 2, nullptr);
    }
    carp_message advertisement(int base, int skew)
    {
        carp_message message = {};
        message.ip.set_header_length(sizeof(ip_header));
        message.ip.ip_len = sizeof(message);
        message.ip.ip_ttl = 255;
        message.ip.ip_p = IPPROTO_CARP;
        message.ip.ip_dst = group;
        message.carp = {.carp_vertype = 0x21,
                        .carp_vhid = 7,
                        .carp_advskew = std::uint8_t(skew),
                        .carp_authlen = 7,
                        .carp_advbase = std::uint8_t(base),
                        .carp_counter = 0x0102030405060708};
        /* HMAC-SHA1 of 2, 1, 7, both addresses and the counter, computed elsewhere. */
        static constexpr std::uint8_t digest[] = {0x97, 0xe5, 0xdd, 0x65, 0xe0, 0xeb, 0x1f,
                                                  0x56, 0xda, 0xb0, 0x3d, 0x61, 0x43, 0xa8,
                                                  0xf3, 0x4c, 0x23, 0x51, 0xa7, 0xf6};
        memcpy(message.carp.carp_md, digest, sizeof(digest));
        message.carp.carp_cksum = std::uint16_t(~in_cksum_sum(&message.carp, sizeof(message.carp)));
        return message;
    }
};

static std::uint64_t carp_counted(carp_stat which)
{
    std::uint64_t sums[CARP_NSTATS];
    netstat_sum(carpstat_percpu, sums);
    return sums[which];
}

/* A setting, for as long as this object lives. */
class changed
{
public:
    changed(int &setting, int value) : setting_(setting), before_(setting) { setting = value; }
    ~changed() { setting_ = before_; }
    changed(const changed &) = delete;
    changed &operator=(const changed &) = delete;

private:
    int &setting_;
    const int before_;
};

KTEST(who_hears_no_master_becomes_it)
{
    carp_fixture t;
    carp_message message;
    const std::uint8_t *station = reinterpret_cast<const std::uint8_t *>(CLLADDR(t.vh->if_sadl));
    const std::uint64_t before = ip_counted(IP_STAT_TOTAL);

    /* Until then, neither its frames are taken, nor those of other stations on the wire. */
    t.link.receive(station, ETHERTYPE_IP, "", 1);
    t.link.receive(test_ethernet::other, ETHERTYPE_IP, "", 1);
    KCHECK_EQ(t.next_message(&message), 34);
    KCHECK_EQ(t.vh.state(), CARP_MASTER);
    KCHECK_EQ(message.ip.ip_ttl, 255);
    KCHECK(message.ip.ip_dst == group && message.ip.ip_src == host);
    KCHECK_EQ(message.carp.carp_vertype, 0x21);
    KCHECK_EQ(message.carp.carp_advskew, 100);
    KCHECK_EQ(in_cksum_sum(&message.carp, sizeof(message.carp)), 0xffff);
    KCHECK_EQ(t.next_message(&message), 14);

    /* Now it takes frames for the virtual host, and looks like it. */
    KCHECK_EQ(ip_counted(IP_STAT_TOTAL) - before, 0);
    t.link.receive(station, ETHERTYPE_IP, "", 1);
    KCHECK_EQ(t.vh.set_flags(0), 0);
    KCHECK_EQ(t.next_message(&message), 0);
    KCHECK_EQ(message.carp.carp_advbase, 255);
    KCHECK_EQ(message.carp.carp_advskew, 255);
    KCHECK_EQ(t.vh.state(), CARP_INIT);
    t.link.receive(station, ETHERTYPE_IP, "", 1);
    KCHECK_EQ(ip_counted(IP_STAT_TOTAL) - before, 1);
    KCHECK_EQ(t.next_message(&message), -1);
}

/* Who insists on having the address gets it, but not for ever. Meanwhile, the host may go. */
KTEST(a_master_takes_its_address_back)
{
    socket *listener; /* to what is said of addresses */

    KREQUIRE(socreate({.domain = AF_ROUTE, .type = SOCK_RAW}, &listener) == 0);
    for (const bool goes : {false, true}) {
        std::optional<carp_fixture> t(std::in_place);
        carp_message message;

        KCHECK_EQ(t->next_message(&message), 34);
        in_ifaddr *ia;
        {
            const pserialize_read_guard reading;
            ia = in_get_ia_on_iface(shared, t->vh);
        }
        for (std::uint32_t flags : {0u, unsigned{IN_ADDRF_DUPLICATED}}) {
            const mutex_guard guard(*softnet_lock);
            arp_dad_conflict(ia, test_ethernet::other);
            KCHECK_EQ(ia->ia_addrflags, flags);
        }
        if (goes)
            t.reset();
        kpause("later", false, 125 * hz, nullptr);
        if (goes)
            break;
        KCHECK_EQ(ia->ia_addrflags, 0);
        KCHECK_EQ(t->vh.state(), CARP_MASTER);
    }
    soclose(listener);
}

/* A server answers on the virtual host's interface: its neighbours, and who is behind a router. */
KTEST(a_shared_address_answers_everybody)
{
    constexpr in_addr far = {0x0b000001};
    const sockaddr_in network = in_sockaddr({0x0b000000}), router = in_sockaddr(peer);
    const sockaddr_in netmask = in_sockaddr({0xff000000});
    /* From the peer, 10.0.0.2, at 02:00:00:00:00:02. */
    static constexpr std::uint8_t answer[] = {0,  1, 8, 0, 6, 4, 0,    2, 2, 0, 0,  0, 0, 2,
                                              10, 0, 0, 2, 0, 0, 0x5e, 0, 1, 7, 10, 0, 0, 10};
    test_ethernet link;
    virtual_host vh;
    const auto change = [&](int request) {
        const mutex_guard guard(*softnet_lock);
        return rtrequest(request, sintocsa(&network), sintocsa(&router), sintocsa(&netmask),
                         RTF_GATEWAY, nullptr);
    };

    KCHECK_EQ(link.add(host.s_addr, mask), 0);
    KCHECK_EQ(vh.set(), 0);
    KCHECK_EQ(vh.add(shared.s_addr, 0xffffffff), 0);
    KCHECK_EQ(change(RTM_ADD), 0);
    kpause("master", false, 5 * hz, nullptr);
    KCHECK_EQ(vh.state(), CARP_MASTER);
    for (const in_addr to : {peer, far}) {
        ip_moptions options = {.imo_ifindex = std::uint16_t(vh->if_index)};
        const mutex_guard guard(*softnet_lock);
        mbuf *m = m_gethdr(M_NOSLEEP, MT_HEADER);
        KREQUIRE(m);
        m->m_len = m->m_pkthdr.len = sizeof(ip_header);
        *mtod<ip_header>(m) = {.ip_len = sizeof(ip_header), .ip_src = shared, .ip_dst = to};
        KCHECK_EQ(ip_output(m, {.flags = IP_ROUTETOIFINDEX, .multicast = &options}), 0);
    }
    link.forget_sent();
    link.receive(answer + 18, ETHERTYPE_ARP, answer, sizeof(answer));
    kpause("answer", false, 2, nullptr);
    for (const in_addr to : {peer, far}) {
        mbuf *m = link.next_sent();
        KREQUIRE(m);
        ip_header ip;
        m_copydata(m, sizeof(ether_header), sizeof(ip), &ip);
        KCHECK(ip.ip_src == shared && ip.ip_dst == to);
        KCHECK_EQ(memcmp(m->m_data, test_ethernet::other, ETHER_ADDR_LEN), 0);
        m_freem(m);
    }
    KCHECK_EQ(change(RTM_DELETE), 0);
}

/* What a backup and a master make of somebody who speaks that often. Their own skew is 100. */
KTEST(the_one_who_speaks_more_often_is_master)
{
    static constexpr struct {
        carp_state before;
        int base;
        int skew;
        bool preempt;
        carp_state after;
    } cases[] = {
        {CARP_BACKUP, 1, 50, true, CARP_BACKUP},   {CARP_BACKUP, 1, 150, false, CARP_BACKUP},
        {CARP_BACKUP, 1, 150, true, CARP_MASTER},  {CARP_BACKUP, 3, 100, false, CARP_BACKUP},
        {CARP_BACKUP, 3, 101, false, CARP_MASTER}, {CARP_BACKUP, 255, 255, false, CARP_MASTER},
        {CARP_MASTER, 1, 99, false, CARP_BACKUP},  {CARP_MASTER, 1, 100, false, CARP_BACKUP},
        {CARP_MASTER, 1, 101, false, CARP_MASTER},
    };
    carp_fixture t;
    const std::uint64_t refused = carp_counted(CARP_STAT_BADAUTH);

    for (const auto &one : cases) {
        const changed preempt(carp_preempt, one.preempt);
        t.vh.wanted.carpr_state = one.before;
        KCHECK_EQ(t.vh.set(), 0);
        KCHECK_EQ(t.vh.state(), one.before);
        t.hear(t.advertisement(one.base, one.skew));
        KCHECK_EQ(t.vh.state(), one.after);
    }
    KCHECK_EQ(carp_counted(CARP_STAT_BADAUTH), refused);
}

KTEST(messages_that_prove_nothing_change_nothing)
{
    carp_fixture t;
    auto hear = [&](auto damage, bool new_sum = true) {
        carp_message message = t.advertisement(255, 255); /* would make it master */
        damage(message);
        if (new_sum) {
            message.carp.carp_cksum = 0;
            message.carp.carp_cksum =
                std::uint16_t(~in_cksum_sum(&message.carp, sizeof(message.carp)));
        }
        t.hear(message);
    };
    auto counts = [&](carp_stat counter, auto damage, bool new_sum = true) {
        const std::uint64_t before = carp_counted(counter);
        hear(damage, new_sum);
        KCHECK_EQ(carp_counted(counter) - before, 1);
        KCHECK_EQ(t.vh.state(), CARP_BACKUP);
    };

    counts(CARP_STAT_BADTTL, [](carp_message &m) { m.ip.ip_ttl = 254; });
    counts(CARP_STAT_BADSUM, [](carp_message &m) { m.carp.carp_pad1 ^= 1; }, false);
    counts(CARP_STAT_BADVERSION, [](carp_message &m) { m.carp.carp_vertype = 0x31; });
    counts(CARP_STAT_BADVHID, [](carp_message &m) { m.carp.carp_vhid = 8; });
    counts(CARP_STAT_BADAUTH, [](carp_message &m) { m.carp.carp_counter = 1; });
    counts(CARP_STAT_BADAUTH, [](carp_message &m) { m.carp.carp_md[19] ^= 1; });
    counts(CARP_STAT_TOOSHORT, [](carp_message &m) { m.ip.ip_len = sizeof(m) - 1; });

    /* Nor do peers count that share other addresses. */
    KCHECK_EQ(t.vh.remove(also_shared.s_addr), 0);
    counts(CARP_STAT_BADAUTH, [](carp_message &) {});
    KCHECK_EQ(t.vh.add(also_shared.s_addr, mask), 0);
    t.vh.wanted.carpr_key[0] = 'S';
    KCHECK_EQ(t.vh.set(), 0);
    counts(CARP_STAT_BADAUTH, [](carp_message &) {});
    t.vh.wanted.carpr_key[0] = 's';
    KCHECK_EQ(t.vh.set(), 0);
    hear([](carp_message &) {});
    KCHECK_EQ(t.vh.state(), CARP_MASTER);

    /* Nor do they fill the log. */
    const std::int32_t logged = msgbufp->mb_write;
    carp_logging = 1;
    for (int i = 0; i < 20; i++)
        hear([](carp_message &m) { m.carp.carp_md[19] ^= 1; });
    carp_logging = 0;
    const std::int32_t more = msgbufp->mb_write - logged;
    const std::int32_t length = more < 0 ? more + msgbufp->mb_size : more;
    KCHECK(length > 0 && length < 300);
}

/* The wire fails under one virtual host; that on another wire lets other machines go first. */
KTEST(a_host_in_trouble_steps_back)
{
    carp_fixture t;
    test_ethernet other(1);
    virtual_host second("carp1");
    carp_message message;

    KCHECK_EQ(other.add(0x0b000001, mask), 0);
    KCHECK_EQ(second.add(0x0b00000a, mask), 0); /* chooses its wire by itself */
    strlcpy(second.wanted.carpr_carpdev, "ether1", IFNAMSIZ);
    KCHECK_EQ(second.set(), 0);
    KCHECK_EQ(t.next_message(&message), 34);

    if_link_state_change(other, IF_LINK_DOWN);
    KCHECK_EQ(t.next_message(&message), 0);
    KCHECK_EQ(message.carp.carp_advskew, 240);
    KCHECK_EQ(second.state(), CARP_INIT);
    if_link_state_change(other, IF_LINK_UP);
    t.next_message(&message);
    KCHECK_EQ(t.next_message(&message), 14);
    KCHECK_EQ(message.carp.carp_advskew, 100);
    KCHECK_EQ(second.state(), CARP_BACKUP);
    KCHECK_EQ(carp_suppress_preempt, 0);
}

KTEST(impossible_settings_are_refused)
{
    static constexpr struct {
        int vhid, skew, base;
        const char *parent;
        int error;
    } cases[] = {
        {256, 0, 1, "ether0", EINVAL}, {7, 255, 1, "ether0", EINVAL},
        {7, 0, 256, "ether0", EINVAL}, {7, -1, 1, "ether0", EINVAL},
        {7, 0, -1, "ether0", EINVAL},  {7, 0, 1, "ether9", EINVAL},
        {7, 0, 1, "lo0", EINVAL},      {7, 0, 1, "carp0", EINVAL},
        {7, 0, 1, "ether0", EINVAL}, /* taken */
        {8, 254, 255, "ether0", 0},
    };
    carp_fixture t;
    virtual_host second("carp1");

    KCHECK_EQ(second->if_addrlen, 0);
    KCHECK_EQ(second.add(0x0c000001, mask), EADDRNOTAVAIL); /* on no wire */
    for (const auto &one : cases) {
        second.wanted.carpr_vhid = one.vhid;
        second.wanted.carpr_advskew = one.skew;
        second.wanted.carpr_advbase = one.base;
        strlcpy(second.wanted.carpr_carpdev, one.parent, IFNAMSIZ);
        KCHECK_EQ(second.set(), one.error);
    }
    KCHECK_EQ(CLLADDR(second->if_sadl)[5], 8);
}

/* Whatever goes first, nothing of it is left behind. */
KTEST(wires_and_virtual_hosts_go_in_any_order)
{
    virtual_host vh;
    {
        test_ethernet link;
        KCHECK_EQ(link.add(host.s_addr, mask), 0);
        KCHECK_EQ(vh.set(), 0);
        KCHECK_EQ(vh.add(shared.s_addr, mask), 0);
        KCHECK(link->if_flags & IFF_PROMISC);
        vh.wanted.carpr_carpdev[0] = '\0';
        KCHECK_EQ(vh.set(), 0);
        KCHECK(!(link->if_flags & IFF_PROMISC));
        KCHECK_EQ(link.ec()->ec_multicnt, 1);
        strlcpy(vh.wanted.carpr_carpdev, "ether0", IFNAMSIZ);
        KCHECK_EQ(vh.set(), 0);
        KCHECK_EQ(link.ec()->ec_multicnt, 2);
        kpause("master", false, 4 * hz, nullptr);
        KCHECK_EQ(vh.state(), CARP_MASTER);
    }
    KCHECK_EQ(vh.state(), CARP_INIT);
    KCHECK_EQ(carp_suppress_preempt, 0);
}

/* The length of a group's address is whatever the program says. */
KTEST(a_group_with_an_impossible_length_is_refused)
{
    carp_fixture t;
    struct {
        ifreq request;
        char behind[UINT8_MAX];
    } given = {};

    *satosin(&given.request.ifr_addr) = in_sockaddr({0xe1020304});
    given.request.ifr_addr.sa_len = UINT8_MAX;
    const mutex_guard guard(*t.vh->if_ioctl_lock);
    KCHECK_EQ(if_ioctl(t.vh, IFIOC_ADDMULTI, &given.request), EFBIG);
}

static constexpr sockaddr to_nobody = {.sa_len = sizeof(to_nobody), .sa_family = AF_UNSPEC};

/* A filter that takes its time with frames to nobody. Their wire must be there afterwards. */
static int filter_slowly(void *filtering, mbuf **m, ifnet *wire, int)
{
    if (mtod<ether_header>(*m)->ether_dhost[0] == 0) {
        *static_cast<volatile bool *>(filtering) = true;
        kpause("filter", false, hz, nullptr);
        KCHECK_EQ(pfil_head_get(PFIL_TYPE_IFNET, wire), wire->if_pfilhead);
    }
    return 0;
}

KTEST(a_wire_waits_for_what_a_virtual_host_sends)
{
    volatile bool filtering = false;
    virtual_host vh;
    test_threads threads;
    test_ethernet link;

    KCHECK_EQ(link.add(host.s_addr, mask), 0);
    KCHECK_EQ(vh.set(), 0);
    KCHECK_EQ(vh.add(shared.s_addr, mask), 0);
    kpause("master", false, 4 * hz, nullptr);
    KCHECK_EQ(vh.state(), CARP_MASTER);
    KCHECK_EQ(
        pfil_add_hook(filter_slowly, const_cast<bool *>(&filtering), PFIL_OUT, link->if_pfilhead),
        0);
    threads.start(
        [](void *vh) {
            ifnet *ifp = *static_cast<virtual_host *>(vh);
            ifp->if_ops.output(ifp, m_gethdr(M_MAYSLEEP, MT_DATA), &to_nobody, nullptr);
            kthread_exit(0);
        },
        &vh);
    while (!filtering)
        kpause("sender", false, 1, nullptr);
}

KTEST(a_wire_goes_while_a_virtual_host_moves_to_it)
{
    test_ethernet from;
    std::optional<test_ethernet> to(1);
    virtual_host vh;

    KCHECK_EQ(vh.set(), 0);
    strlcpy(vh.wanted.carpr_carpdev, "ether1", IFNAMSIZ);
    {
        mutex_held_elsewhere configuring(*from->if_ioctl_lock);
        test_threads threads;
        lwp *mover = threads.start(
            [](void *vh) {
                KCHECK_EQ(static_cast<virtual_host *>(vh)->set(), EINVAL);
                kthread_exit(0);
            },
            &vh);
        KCHECK(wait_until_asleep_on(mover, from->if_ioctl_lock));
        threads.start(
            [](void *wire) {
                static_cast<std::optional<test_ethernet> *>(wire)->reset();
                kthread_exit(0);
            },
            &to);
        kpause("going", false, 2, nullptr);
        configuring.release();
    }
    KCHECK_EQ(vh.state(), CARP_INIT);
    KCHECK(!(from->if_flags & IFF_PROMISC));
}
