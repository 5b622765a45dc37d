/*
 * Puts a host on a make-believe link and checks which IGMP messages it sends, and when. The
 * fixture joins one group, hands made-up messages to igmp_input and moves time on by calling the
 * timer functions itself. What was sent is read from the link, and reading it starts the count
 * anew. A join leaves a second report pending, so tests that need a quiet membership first let
 * fifty fifths of a second pass.
 */
#include "kern/test/ktest.h"
#include "kern/test/sysctl_path.h"
#include "kern/test/threads.h"
#include "kern/time/clock/ticks.h"
#include "net/ethernet/ether_test_link.h"
#include "netinet/address/in_test_link.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/ip.h"

static constexpr in_addr group = {0xe1020304};
static constexpr in_addr other_group = {0xe1020305};
static constexpr in_addr all_hosts = {INADDR_ALLHOSTS_GROUP};

struct igmp_message {
    ip_header ip;
    igmp_header igmp;
};

/* A host on a link, in one group. */
struct member_fixture {
    test_link link{0, IFF_BROADCAST | IFF_MULTICAST};
    in_multi *membership;

    member_fixture()
    {
        // The address comes before the group, so that reports have a source to be sent from.
        KCHECK_EQ(link.add(0x0a010001, 0xffffff00), 0);
        const mutex_guard guard(*softnet_lock);
        membership = in_addmulti(group, link);
    }
    ~member_fixture()
    {
        // A test may have left the group by itself, and then the pointer is null.
        if (membership)
            leave();
    }

    void leave()
    {
        const mutex_guard guard(*softnet_lock);
        in_delmulti(membership);
        membership = nullptr;
    }

    /* What was sent since the last question; 0: nothing. */
    std::uint8_t sent()
    {
        // Only the type of the last message is told, however many there were.
        const unsigned count = link.sent;
        link.sent = 0;
        return count == 0 ? 0 : mtod<igmp_message>(link.last)->igmp.igmp_type;
    }

    // Older messages are dropped first. Fifty calls are ten seconds, the longest delay the code
    // draws, so a report that is due must show up within them.
    std::uint8_t sent_within(unsigned fifths)
    {
        sent();
        while (fifths-- > 0)
            igmp_fasttimo();
        return sent();
    }

    void hear(std::uint8_t type, std::uint8_t code, in_addr about, in_addr to, int damage = 0)
    {
        mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
        auto *message = mtod<igmp_message>(m);

        m->m_len = m->m_pkthdr.len = sizeof(*message);
        m->m_pkthdr.rcvif.index = link->if_index;
        *message = {};
        message->ip.ip_len = sizeof(*message);
        message->ip.ip_p = IPPROTO_IGMP;
        message->ip.ip_src = {0x0a010002};
        message->ip.ip_dst = to;
        message->igmp = {type, code, 0, about};
        // The sum is taken while its field is zero. Any `damage` other than zero then makes it
        // wrong, and the message has to be refused.
        const int sum = cpu_in_cksum(m, sizeof(igmp_header), sizeof(ip_header), 0);
        message->igmp.igmp_cksum = std::uint16_t(sum + damage);
        // igmp_input wants this lock held, and takes over the mbuf.
        const mutex_guard guard(*softnet_lock);
        igmp_input(m, sizeof(ip_header), IPPROTO_IGMP);
    }
};

KTEST(members_report_when_they_join_and_say_when_they_leave)
{
    member_fixture host;

    KREQUIRE(host.membership);
    const auto *report = mtod<igmp_message>(host.link.last);
    KCHECK_EQ(report->ip.ip_ttl, 1);
    KCHECK(report->ip.ip_src == in_addr{0x0a010001} && report->ip.ip_dst == group);
    KCHECK(report->igmp.igmp_group == group);
    // Summed together with its own checksum, an intact message gives zero.
    KCHECK_EQ(cpu_in_cksum(host.link.last, sizeof(igmp_header), sizeof(ip_header), 0), 0);
    KCHECK_EQ(host.sent(), IGMP_V2_REPORT);
    // The join's second report comes within ten seconds, and no third one follows.
    KCHECK_EQ(host.sent_within(50), IGMP_V2_REPORT);
    KCHECK_EQ(host.sent_within(50), 0);
    host.leave();
    KCHECK_EQ(host.sent(), IGMP_LEAVE);
}

/* The cable was out. An address is tested then, and until it can be used reports get nowhere. */
KTEST(members_report_again_when_the_link_is_back)
{
    member_fixture host;
    test_ethernet ether;
    in_multi *membership;
    int reports = 0;

    KCHECK_EQ(ether.add(0x0a020001, 0xffffff00), 0);
    {
        const mutex_guard guard(*softnet_lock);
        membership = in_addmulti(group, ether);
    }
    // The timers of both links run down here, since igmp_fasttimo walks the memberships of all
    // interfaces.
    host.sent_within(50);
    for (ifnet *ifp : {host.link.get(), ether.get()}) {
        in_if_link_state_change(ifp, IF_LINK_DOWN);
        in_if_link_state_change(ifp, IF_LINK_UP);
    }
    KCHECK_EQ(host.sent_within(5), IGMP_V2_REPORT);
    // What went out on this link so far does not count. The report has to come once the address
    // can be used.
    ether.forget_sent();
    kpause("test", false, 10 * hz, nullptr);
    while (mbuf *m = ether.next_sent()) {
        // Frames of other types, such as ARP, are not counted.
        reports += mtod<ether_header>(m)->ether_type == ETHERTYPE_IP;
        m_freem(m);
    }
    KCHECK_EQ(reports, 1);
    const mutex_guard guard(*softnet_lock);
    in_delmulti(membership);
}

KTEST(queries_are_answered_in_time_and_only_by_those_asked)
{
    member_fixture host;
    host.sent_within(50);

    // A code of 1 gives a limit of one fifth, so the very next call reports.
    host.hear(IGMP_QUERY, 1, {}, all_hosts);
    KCHECK_EQ(host.sent_within(1), IGMP_V2_REPORT);
    host.hear(IGMP_QUERY, 100, group, group);
    // The limits are 50 and then 10 fifths. If the second query were ignored, the report could
    // come after the ten calls below.
    host.hear(IGMP_QUERY, 20, group, group); /* sooner than the last one wanted it */
    KCHECK_EQ(host.sent_within(10), IGMP_V2_REPORT);
    host.hear(IGMP_QUERY, 1, other_group, other_group);
    KCHECK_EQ(host.sent_within(50), 0);
    host.hear(IGMP_QUERY, 1, {}, all_hosts, 1); /* damaged */
    KCHECK_EQ(host.sent_within(50), 0);
}

KTEST(one_report_is_enough_for_a_group)
{
    member_fixture host;
    host.sent_within(50);

    host.hear(IGMP_QUERY, 100, {}, all_hosts);
    // This calls off the pending report and makes the membership lazy, which is also why it leaves
    // without a word.
    host.hear(IGMP_V2_REPORT, 0, group, group);
    KCHECK_EQ(host.sent_within(50), 0);
    host.leave();
    KCHECK_EQ(host.sent(), 0);
}

KTEST(old_routers_get_old_reports_and_no_farewell)
{
    member_fixture host;
    host.sent_within(50);

    host.hear(IGMP_QUERY, 0, {}, group); /* of version 1, but not to all hosts */
    KCHECK_EQ(host.sent_within(50), 0);
    host.hear(IGMP_QUERY, 0, {}, all_hosts);
    KCHECK_EQ(host.sent_within(50), IGMP_V1_REPORT);
    // The query set the age to zero, so 539 calls bring it one short of the 540 that end version
    // 1.
    for (int i = 0; i < 539; i++)
        igmp_slowtimo();
    // A version 2 query does not end the old router's time, so the answer is still of version 1.
    host.hear(IGMP_QUERY, 1, {}, all_hosts);
    KCHECK_EQ(host.sent_within(1), IGMP_V1_REPORT);
    igmp_slowtimo();
    host.hear(IGMP_QUERY, 1, {}, all_hosts);
    KCHECK_EQ(host.sent_within(1), IGMP_V2_REPORT);
}

KTEST(memberships_are_shared_and_outlive_what_is_known_of_routers)
{
    member_fixture host;
    const int groups = host.link.groups;
    // Held throughout, as joining and leaving need it. The fixture must therefore not leave by
    // itself at the end, since it would take the lock again.
    const mutex_guard guard(*softnet_lock);

    KCHECK_EQ(in_addmulti(group, host.link), host.membership);
    KCHECK_EQ(host.link.groups, groups);
    // The group was joined twice, so one membership remains after this.
    in_delmulti(host.membership);
    KCHECK(in_multi_group(group, host.link, 0));
    KCHECK(!in_multi_group(other_group, host.link, 0));
    // When the link refuses a group, the join gives null and the number of groups stays as it was.
    host.link.refusal = EIO;
    KCHECK_EQ(in_addmulti(other_group, host.link), nullptr);
    host.link.refusal = 0;
    KCHECK_EQ(host.link.groups, groups);

    // The membership loses its router here, and must still be able to send its farewell.
    igmp_purgeif(host.link);
    host.sent();
    in_delmulti(host.membership);
    host.membership = nullptr;
    KCHECK_EQ(host.sent(), IGMP_LEAVE);
}

KTEST(an_interface_lists_its_groups)
{
    int path[] = {CTL_NET, AF_INET, 0, 0};
    in_multicast_record records[3] = {};
    std::size_t size = sizeof(records);
    member_fixture host;

    path[2] = sysctl_child_number(path, 2, "multicast");
    path[3] = host.link->if_index;
    KCHECK_EQ(old_sysctl(path, 4, records, &size, nullptr, 0, nullptr), 0);
    // The second group is that of all hosts, which came with the address.
    KCHECK_EQ(size, 2 * sizeof(records[0]));
    for (const in_multicast_record &record : {records[0], records[1]}) {
        KCHECK(record.imc_ifaddr == in_addr{0x0a010001} && record.imc_refcount == 1);
        KCHECK(record.imc_group == group || record.imc_group == all_hosts);
    }
    // One byte more than a record holds no second one, so the call succeeds with a single whole
    // record.
    size = sizeof(records[0]) + 1;
    KCHECK_EQ(old_sysctl(path, 4, records, &size, nullptr, 0, nullptr), 0);
    KCHECK_EQ(size, sizeof(records[0]));
    path[3] = 60000;
    KCHECK_EQ(old_sysctl(path, 4, records, &size, nullptr, 0, nullptr), ENODEV);
}
