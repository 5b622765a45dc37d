#include "net/ethernet/ether.h"

#include "kern/hook/simplehook.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/sysctl_path.h"
#include "lib/libkern/minmax.h"
#include "net/capture/tap.h"
#include "net/ethernet/ether_test_link.h"

static std::uint64_t counted(const ifnet *ifp, if_counter which)
{
    if_data data;
    if_export_if_data(const_cast<ifnet *>(ifp), &data, false);
    return data.ifi_counters[which];
}

static constexpr std::uint8_t group[ETHER_ADDR_LEN] = {1, 0, 0x5e, 1, 2, 3};
static constexpr char zeroes[2000] = {};
static constexpr char priority_and_ip[] = {char(0xe0), 0, 8, 0}, vlan_and_ip[] = {0, 5, 8, 0};
static constexpr char priority_and_tag[] = {char(0xe0), 0, char(0x81), 0};

/* What becomes of a frame shows in the one counter that moves. The MTU is for sending only. */
KTEST(frames_are_for_a_protocol_or_they_are_counted)
{
    constexpr if_counter accepted = IF_STAT_COUNT; /* none moves */
    static constexpr struct {
        const std::uint8_t *to;
        std::uint16_t type;
        int length;
        int flags;
        if_counter counter;
        const char *data = zeroes;
    } cases[] = {
        {test_ethernet::own, ETHERTYPE_IP, 1500, 0, accepted},
        {test_ethernet::own, ETHERTYPE_IP, 1501, 0, IF_STAT_IERRORS},
        {test_ethernet::own, ETHERTYPE_IP, 1504, M_LINK0, accepted},
        {test_ethernet::own, ETHERTYPE_IP, 1505, M_LINK0, IF_STAT_IERRORS},
        {test_ethernet::own, ETHERTYPE_VLAN, 1504, 0, IF_STAT_NOPROTO},
        {test_ethernet::own, ETHERTYPE_VLAN, 1505, 0, IF_STAT_IERRORS},
        {test_ethernet::own, ETHERTYPE_VLAN, 3, 0, IF_STAT_IERRORS},
        {test_ethernet::own, ETHERTYPE_VLAN, 4, 0, accepted, priority_and_ip},
        {test_ethernet::own, ETHERTYPE_VLAN, 4, 0, IF_STAT_IQDROPS, priority_and_tag},
        {test_ethernet::own, ETHERTYPE_VLAN, 4, 0, IF_STAT_NOPROTO, vlan_and_ip},
        {test_ethernet::own, ETHERTYPE_PPPOE, 1508, 0, IF_STAT_NOPROTO},
        {test_ethernet::own, ETHERTYPE_PPPOE, 1509, 0, IF_STAT_IERRORS},
        {test_ethernet::own, ETHERTYPE_MPLS, 2000, 0, IF_STAT_NOPROTO},
        {test_ethernet::own, 1514, 100, 0, IF_STAT_NOPROTO},
        {test_ethernet::own, 1515, 100, 0, IF_STAT_NOPROTO},
        {test_ethernet::own, ETHERTYPE_SLOWPROTOCOLS, 0, 0, IF_STAT_IERRORS},
        {test_ethernet::own, ETHERTYPE_SLOWPROTOCOLS, 1, 0, IF_STAT_IERRORS},
        {test_ethernet::own, ETHERTYPE_SLOWPROTOCOLS, 1, 0, IF_STAT_NOPROTO, "\x0a"},
        {group, ETHERTYPE_IP, 100, 0, IF_STAT_IMCASTS},
        {etherbroadcastaddr, ETHERTYPE_IP, 100, 0, IF_STAT_IMCASTS},
        {test_ethernet::own, ETHERTYPE_IP, 100, M_LINK1, IF_STAT_IQDROPS},
    };
    test_ethernet link;
    KCHECK_EQ(link.add(0x0a000001, 0xffffff00), 0);

    for (const auto &one : cases) {
        std::uint64_t before[IF_STAT_COUNT];
        link->if_mtu = one.length % 2 ? 1500 : 1400;
        for (unsigned i = 0; i < IF_STAT_COUNT; i++)
            before[i] = counted(link, if_counter(i));
        link.receive(one.to, one.type, one.data, one.length, one.flags);
        for (unsigned i = 0; i < IF_STAT_COUNT; i++) {
            if (i != IF_STAT_IPACKETS && i != IF_STAT_IBYTES)
                KCHECK_EQ(counted(link, if_counter(i)) - before[i], i == one.counter);
        }
    }
}

/* What was sent to others is only seen by who asked to see everything. */
KTEST(nobody_takes_what_is_for_another_station)
{
    test_ethernet link;
    KCHECK_EQ(link.add(0x0a000001, 0xffffff00), 0);
    const std::uint64_t before = ip_counted(IP_STAT_TOTAL);

    KCHECK_EQ(ifpromisc(link, 1), 0);
    link.receive(test_ethernet::other, ETHERTYPE_IP, zeroes, 100);
    KCHECK_EQ(counted(link, IF_STAT_IQDROPS), 1);
    link.receive(test_ethernet::own, ETHERTYPE_IP, zeroes, 100);
    KCHECK_EQ(counted(link, IF_STAT_IQDROPS), 1);
    KCHECK_EQ(ifpromisc(link, 0), 0);
    kpause("input", false, 2, nullptr);
    KCHECK_EQ(ip_counted(IP_STAT_TOTAL) - before, 1);
}

static sockaddr_in group_address(std::uint32_t number)
{
    return in_sockaddr({number});
}

/* The setting net.ether.multicast.INDEX. */
static int read_ranges(int index, ether_multi_sysctl *records, std::size_t *length)
{
    int path[4] = {CTL_NET};

    path[1] = sysctl_child_number(path, 1, "ether");
    path[2] = sysctl_child_number(path, 2, "multicast");
    path[3] = index;
    return old_sysctl(path, 4, records, length, nullptr, 0, nullptr);
}

KTEST(groups_are_counted_and_listed_by_their_range)
{
    test_ethernet link;
    const sockaddr_in one = group_address(0xe0010203), same = group_address(0xef810203);
    const sockaddr_in all = group_address(0), station = {.sin_len = 16, .sin_family = AF_UNSPEC};
    const sockaddr_in other_family = {.sin_len = 16, .sin_family = AF_INET6};
    std::uint8_t low[ETHER_ADDR_LEN], high[ETHER_ADDR_LEN];

    /* The low 23 bits decide. */
    KCHECK_EQ(ether_addmulti(sintocsa(&one), link.ec()), ENETRESET);
    KCHECK_EQ(ether_addmulti(sintocsa(&same), link.ec()), 0);
    KCHECK_EQ(ether_addmulti(sintocsa(&all), link.ec()), ENETRESET);
    KCHECK_EQ(ether_addmulti(sintocsa(&station), link.ec()), EINVAL);
    KCHECK_EQ(ether_addmulti(sintocsa(&other_family), link.ec()), EAFNOSUPPORT);
    KCHECK_EQ(link.ec()->ec_multicnt, 2);
    KCHECK_EQ(ether_multiaddr(sintocsa(&same), low, high), 0);
    KCHECK(memcmp(low, group, sizeof(low)) == 0 && memcmp(high, group, sizeof(high)) == 0);

    /* Programs get whole records, as many as they have room for. */
    ether_multi_sysctl records[3];
    for (std::size_t room : {sizeof(records), sizeof(records[0]) + 1, std::size_t{0}}) {
        std::size_t length = room;
        KCHECK_EQ(read_ranges(link->if_index, records, &length), 0);
        KCHECK_EQ(length, min(room / sizeof(records[0]), std::size_t{2}) * sizeof(records[0]));
    }
    KCHECK_EQ(records[1].enm_refcount, 2);
    KCHECK(memcmp(records[1].enm_addrlo, group, sizeof(group)) == 0);

    KCHECK_EQ(ether_delmulti(sintocsa(&one), link.ec()), 0);
    KCHECK_EQ(ether_delmulti(sintocsa(&one), link.ec()), ENETRESET);
    KCHECK_EQ(ether_delmulti(sintocsa(&one), link.ec()), ENXIO);
    KCHECK_EQ(link.ec()->ec_multicnt, 1);
}

/* Longer than one mbuf, shared with others, and so short that it has to be filled up. */
KTEST(tags_come_and_go_and_leave_the_frame_alone)
{
    static constexpr int lengths[] = {14, 60, 64, 500, 1514};
    static char bytes[1514], back[1514];

    for (unsigned i = 0; i < sizeof(bytes); i++)
        bytes[i] = char(i * 7 + 1);
    for (int length : lengths) {
        mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
        m_copyback(m, 0, length, bytes);
        mbuf *shared = m_copypacket(m, M_MAYSLEEP);
        KCHECK_EQ(ether_inject_vlantag(&m, ETHERTYPE_VLAN, 0x6123), 0);
        KCHECK_EQ(m->m_pkthdr.len, length + 4 < 64 ? 64 : length + 4);
        const auto *evl = mtod<ether_vlan_header>(m);
        KCHECK_EQ(evl->evl_encap_proto, ETHERTYPE_VLAN);
        KCHECK_EQ(evl->evl_tag, 0x6123);
        m = ether_strip_vlantag(m);
        KREQUIRE(m);
        KCHECK_EQ(m->m_pkthdr.vlan_tag, 0x6123);
        KCHECK(m->m_flags & M_VLANTAG);
        for (const mbuf *copy : {m, shared}) {
            m_copydata(copy, 0, length, back);
            KCHECK(memcmp(bytes, back, length) == 0);
        }
        m_freem(m);
        m_freem(shared);
    }
}

static char captured[200];
static int captured_length;

static void capture(bpf_if *, void *header, unsigned length, mbuf *m, unsigned)
{
    memcpy(captured, header, length);
    captured_length = int(length) + m_length(m);
    m_copydata(m, 0, captured_length - int(length), captured + length);
}

KTEST(captures_show_the_tag_that_hardware_took)
{
    static constexpr struct bpf_ops recorder = {.bpf_mtap2 = capture};
    constexpr int length = sizeof(ether_header) + 100;
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
    for (int i = 0; i < length; i++) {
        const char byte = char(i);
        m_copyback(m, i, 1, &byte);
    }
    m->m_flags |= M_VLANTAG;
    m->m_pkthdr.vlan_tag = 0x2005;

    const struct bpf_ops *before = bpf_ops;
    bpf_ops = &recorder;
    ether_bpf_mtap(reinterpret_cast<bpf_if *>(captured), m, BPF_D_IN);
    bpf_ops = before;
    KCHECK_EQ(captured_length, length + 4);
    KCHECK(memcmp(captured + 12, "\x81\0\x20\5", 4) == 0);
    KCHECK(memcmp(captured, m->m_data, 12) == 0);
    KCHECK(memcmp(captured + 16, m->m_data + 12, length - 12) == 0);
    m_freem(m);
}

/* A broadcast is also for the programs of this host. */
KTEST(each_family_says_where_its_packets_go)
{
    test_ethernet link;
    KCHECK_EQ(link.add(0x0a000001, 0xffffff00), 0);
    link.forget_sent();
    sockaddr to = {.sa_len = sizeof(to), .sa_data = "ABCDEFabcdef\x88"};
    auto send = [&](const sockaddr *sa, int flags) {
        mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
        m_copyback(m, 0, 28, zeroes);
        m->m_flags |= flags;
        return ether_output(link, m, sa, nullptr);
    };
    auto went = [&](const char *header) {
        mbuf *m = link.next_sent();
        const bool as_wanted =
            m && m->m_pkthdr.len == 42 && memcmp(m->m_data, header, sizeof(ether_header)) == 0;
        m_freem(m);
        return as_wanted;
    };

    to.sa_family = AF_HDRCMPLT;
    KCHECK_EQ(send(&to, 0), 0);
    KCHECK(went("ABCDEFabcdef\x88"));
    to.sa_family = AF_UNSPEC;
    KCHECK_EQ(send(&to, 0), 0);
    KCHECK(went("ABCDEF\2\0\0\0\0\1\x88"));
    to.sa_family = AF_INET6;
    KCHECK_EQ(send(&to, 0), EAFNOSUPPORT);

    const sockaddr_in sin = group_address(0xe0810203);
    KCHECK_EQ(send(sintocsa(&sin), M_MCAST), 0);
    KCHECK(went("\1\0\x5e\1\2\3\2\0\0\0\0\1\x8"));
    const std::uint64_t before = counted(link, IF_STAT_OPACKETS);
    KCHECK_EQ(send(sintocsa(&sin), M_BCAST), 0);
    KCHECK(went("\xff\xff\xff\xff\xff\xff\2\0\0\0\0\1\x8"));
    KCHECK_EQ(counted(link, IF_STAT_OPACKETS) - before, 1); /* the copy */

    link->if_flags &= ~IFF_RUNNING;
    KCHECK_EQ(send(sintocsa(&sin), M_BCAST), ENETDOWN);
    KCHECK_EQ(link.waiting(), 0);
}

KTEST(addresses_are_read_as_people_write_them)
{
    static constexpr struct {
        const char *text;
        int error;
        const char *bytes;
    } cases[] = {
        {"00:1a:2B:3c:4d:5e", 0, "\0\x1a\x2b\x3c\x4d\x5e"},
        {"1-2.3:4-5-6", 0, "\1\2\3\4\5\6"},
        {"001a2b3c4d5e", 0, "\0\x1a\x2b\x3c\x4d\x5e"},
        {"1:2:3:4:5", ENOBUFS, nullptr},
        {"", ENOBUFS, nullptr},
        {"1:2:3:4:5:6:7", ENAMETOOLONG, nullptr},
        {"1:2:x:4:5:6", EINVAL, nullptr},
        {"1::3:4:5:6", EINVAL, nullptr},
    };
    std::uint8_t address[ETHER_ADDR_LEN];

    for (const auto &one : cases) {
        KCHECK_EQ(ether_aton_r(address, sizeof(address), one.text), one.error);
        KCHECK(one.error || memcmp(address, one.bytes, sizeof(address)) == 0);
    }
    KCHECK_EQ(ether_aton_r(address, 5, "1:2:3:4:5:6"), ENOSPC);
    KCHECK_EQ(strcmp(ether_sprintf(test_ethernet::other), "02:00:00:00:00:02"), 0);
}

/* The published check value of this polynomial, which has all bits inverted in the end. */
KTEST(check_sequences_are_those_of_the_standard)
{
    static constexpr std::uint8_t digits[] = {'1', '2', '3', '4', '5', '6', '7', '8', '9'};

    KCHECK_EQ(ether_crc32_le(digits, sizeof(digits)), std::uint32_t(~0xcbf43926));
    KCHECK_EQ(ether_crc32_be(digits, sizeof(digits)), 0x9b63d02c);
}

/* Who hangs on an interface lets go of it. */
struct dependent {
    ifnet *ifp;
    simplehook_entry *hook;
    int calls;
};

static int let_go(void *argument)
{
    auto *self = static_cast<dependent *>(argument);

    self->calls++;
    ether_ifdetachhook_disestablish(self->ifp, self->hook, nullptr);
    return 0;
}

KTEST(limits_of_settings_and_the_end_of_an_interface)
{
    dependent above = {};
    {
        test_ethernet link(0, ETHERCAP_VLAN_MTU);
        above.ifp = link;
        above.hook = ether_ifdetachhook_establish(link, let_go, &above);
        const sockaddr_in all = group_address(0);
        ifreq request = {};
        auto set_mtu = [&](int mtu) {
            const mutex_guard guard(*link->if_ioctl_lock);
            request.ifr_mtu = mtu;
            return if_ioctl(link, IFIOC_SETMTU, &request);
        };
        KCHECK_EQ(set_mtu(45), EINVAL);
        KCHECK_EQ(set_mtu(1501), EINVAL);
        KCHECK_EQ(set_mtu(46), 0);
        KCHECK_EQ(set_mtu(1500), 0);

        bool enabled = false;
        KCHECK_EQ(ether_add_vlantag(link, 0x2007, &enabled), 0);
        KCHECK(enabled && link.ec()->ec_capenable == ETHERCAP_VLAN_MTU);
        KCHECK_EQ(ether_add_vlantag(link, 8, &enabled), 0);
        KCHECK(!enabled);
        KCHECK_EQ(ether_del_vlantag(link, 9), ENOENT);
        KCHECK_EQ(ether_del_vlantag(link, 7), 0);
        KCHECK_EQ(link.ec()->ec_capenable, ETHERCAP_VLAN_MTU);
        KCHECK_EQ(ether_del_vlantag(link, 8), 0);
        KCHECK_EQ(link.ec()->ec_capenable, 0);
        KCHECK_EQ(ether_addmulti(sintocsa(&all), link.ec()), ENETRESET);
    }
    KCHECK_EQ(above.calls, 1);
}
