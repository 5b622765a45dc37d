/* What the host answers to datagrams, and which ones it passes on. */
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/interface/loop.h"
#include "net/route/route.h"
#include "netinet/address/in_test_link.h"
#include "netinet/icmp/icmp_var.h"

// Puts datagrams into test links and checks what leaves them again, which counter grows or what a
// socket hears. input_fixture gives the host an address on two links; peer is a neighbour on the
// first, and other_net is on the network of the second. ask() clears the first link, feeds it one
// datagram and copies the last packet sent there into `answer`. Tests that need forwarding switch
// the global ipforwarding on and put it back to 0. softnet_lock must be free while a test waits
// for input, as ipintr takes it.
static constexpr in_addr host = {0x0a010001}, peer = {0x0a010002}, other_net = {0x0a020002};
static constexpr in_addr refused = {0x0c000001}; /* by an administrator's route */

// Laid out for an ICMP error behind a header without options. If the answer has options, they
// start where `icmp` does, which options_are_obeyed makes use of.
struct reply {
    ip_header ip;
    icmp_header icmp;
    ip_header quoted;
    std::uint8_t rest[48];
};

struct input_fixture {
    test_link link{0, IFF_BROADCAST | IFF_MULTICAST};
    test_link other{1, IFF_BROADCAST | IFF_MULTICAST};
    reply answer;

    input_fixture()
    {
        KCHECK_EQ(link.add(host.s_addr, 0xffffff00), 0);
        KCHECK_EQ(other.add(0x0a020001, 0xffffff00), 0);
        settle(link);
        settle(other);
    }

    /* Forget what was sent, such as who joined which group. */
    static void settle(test_link &l)
    {
        l.last = m_freem(l.last);
        l.sent = 0;
    }

    /* What comes back, if anything does. */
    bool ask(const ip_header &header, const void *options, unsigned options_length,
             const void *data, unsigned length)
    {
        settle(link);
        link.receive(header, options, options_length, data, length);
        if (!wait_until([&] { return link.sent != 0; }))
            return false;
        answer = {};
        m_copydata(link.last, 0, min(link.last->m_pkthdr.len, int(sizeof(answer))), &answer);
        KCHECK_EQ(ip_header_cksum(mtod<ip_header>(link.last)), 0);
        KCHECK_EQ(link.last->m_pkthdr.len, answer.ip.ip_len);
        return true;
    }

    // Takes a literal of 16 characters and its closing null, which is not sent: with a 20 byte
    // header, such a datagram is 36 bytes long.
    bool ask(const ip_header &header, const char (&data)[17])
    {
        return ask(header, nullptr, 0, data, 16);
    }
};

static ip_header header_for(in_addr to, std::uint8_t protocol, std::uint8_t ttl = 64)
{
    return {.ip_id = 7, .ip_ttl = ttl, .ip_p = protocol, .ip_src = peer, .ip_dst = to};
}

/* An echo request with its checksum. */
static constexpr char echo[17] = "\x08\0\xf7\xff\0\0\0\0\0\0\0\0\0\0\0";
/* From port 1 to port 9, without a checksum. */
static constexpr char datagram[17] = "\0\1\0\x09\0\x10\0\0........";

// The first two cases are for the host itself: a port nobody listens on and an unknown protocol.
// The others need forwarding: a TTL that runs out, no route, and a route that rejects.
KTEST(errors_quote_what_they_are_about)
{
    input_fixture f;
    static constexpr struct {
        in_addr to;
        std::uint8_t protocol;
        std::uint8_t ttl;
        std::uint8_t type, code;
    } cases[] = {
        {host, IPPROTO_UDP, 64, ICMP_UNREACH, ICMP_UNREACH_PORT},
        {host, 200, 64, ICMP_UNREACH, ICMP_UNREACH_PROTOCOL},
        {other_net, IPPROTO_UDP, 1, ICMP_TIMXCEED, ICMP_TIMXCEED_INTRANS},
        {{0x0b000001}, IPPROTO_UDP, 9, ICMP_UNREACH, ICMP_UNREACH_NET},
        {refused, IPPROTO_UDP, 9, ICMP_UNREACH, ICMP_UNREACH_HOST},
    };
    const sockaddr_in to = in_sockaddr(refused);
    rt_addrinfo refusal = {.rti_flags = RTF_HOST | RTF_REJECT};

    refusal.rti_info[RTAX_DST] = refusal.rti_info[RTAX_GATEWAY] = sintocsa(&to);
    refusal.rti_info[RTAX_IFP] = lo0ifp->if_dl->ifa_addr;
    {
        // The block lets go of softnet_lock before the first question; otherwise ipintr could not
        // take the datagrams and no answer would come.
        const mutex_guard guard(*softnet_lock);
        refusal.rti_ifa = in_get_ia(host);
        KREQUIRE(rtrequest1(RTM_ADD, &refusal, nullptr) == 0);
    }
    ipforwarding = 1;
    for (const auto &one : cases) {
        KREQUIRE(f.ask(header_for(one.to, one.protocol, one.ttl), datagram));
        KCHECK_EQ(f.answer.ip.ip_dst.s_addr, peer.s_addr);
        KCHECK_EQ(f.answer.ip.ip_src.s_addr, host.s_addr);
        KCHECK_EQ(f.answer.icmp.icmp_type, one.type);
        KCHECK_EQ(f.answer.icmp.icmp_code, one.code);
        KCHECK_EQ(f.answer.quoted.ip_dst.s_addr, one.to.s_addr);
        KCHECK_EQ(f.answer.quoted.ip_len, 36);
        // These 8 bytes are the whole UDP header, whose ports tell the sender which socket the
        // error is about.
        KCHECK(memcmp(f.answer.rest, datagram, 8) == 0);
        KCHECK_EQ(in4_cksum(f.link.last, 0, sizeof(ip_header), f.answer.ip.ip_len - 20), 0);
    }
    ipforwarding = 0;
    const mutex_guard guard(*softnet_lock);
    KCHECK_EQ(rtrequest1(RTM_DELETE, &refusal, nullptr), 0);
}

/* Those that would multiply, or answer somebody who has not asked. */
KTEST(errors_that_are_never_sent)
{
    input_fixture f;
    static constexpr char unreachable[17] = "\x03\1\xfc\xfe\0\0\0\0\0\0\0\0\0\0\0";
    // With a TTL of 1 and a destination beyond the host, each of these would earn a time exceeded
    // error, so silence must come from what is special about it.
    ip_header later_fragment = header_for(other_net, IPPROTO_UDP, 1);
    ip_header from_all = header_for(other_net, IPPROTO_UDP, 1);
    const ip_header about_error = header_for(other_net, IPPROTO_ICMP, 1);

    // Offsets count in units of 8 bytes, so this piece claims to start at byte 800 and is not the
    // first.
    later_fragment.ip_off = 100;
    from_all.ip_src = {INADDR_BROADCAST};
    ipforwarding = 1;
    KCHECK(!f.ask(later_fragment, datagram));
    KCHECK(!f.ask(from_all, datagram));
    KCHECK(!f.ask(about_error, unreachable));
    // The counterpart: the same header around an echo request is answered, so the silence before
    // was not due to the protocol alone.
    KCHECK(f.ask(about_error, echo));
    ipforwarding = 0;
}

KTEST(options_are_obeyed)
{
    input_fixture f;
    static constexpr struct {
        std::uint8_t options[13]; /* 12 bytes */
        // `place` counts from the start of the IP header, whose options begin at byte 20. In the
        // first case the second record starts behind the 7 bytes of the first, at 27. The refusal
        // of a source route names no place, hence 0.
        std::uint8_t type, code, place;
    } cases[] = {
        {"\x07\x07\4....\x07\3\4\0", ICMP_PARAMPROB, 0, 27}, /* only one record */
        {"\x07\x07\3....\1\1\1\1", ICMP_PARAMPROB, 0, 22},   /* over its own head */
        {"\1\x07\x0c\4.......", ICMP_PARAMPROB, 0, 22},      /* longer than the header */
        {"\1\1\1\1\1\1\1\1\1\1\1\x07", ICMP_PARAMPROB, 0, 32},
        {"\x44\x0c\4\0........", ICMP_PARAMPROB, 0, 22},
        {"\x44\x0c\5\2........", ICMP_PARAMPROB, 0, 23},
        {"\x83\x07\4\x0a\1\0\2\0\0\0\0", ICMP_UNREACH, ICMP_UNREACH_NET_PROHIB, 0},
    };

    for (const auto &one : cases) {
        KREQUIRE(f.ask(header_for(host, IPPROTO_UDP), one.options, 12, datagram, 16));
        KCHECK_EQ(f.answer.icmp.icmp_type, one.type);
        KCHECK_EQ(f.answer.icmp.icmp_code, one.code);
        KCHECK_EQ(f.answer.icmp.icmp_pointer, one.place);
    }

    /* An echo brings back what was recorded. */
    KREQUIRE(f.ask(header_for(host, IPPROTO_ICMP), "\x07\x0b\4\0\0\0\0\0\0\0", 12, echo, 16));
    KCHECK_EQ(f.answer.ip.header_length(), 32);
    const auto *record = reinterpret_cast<const std::uint8_t *>(&f.answer.icmp);
    // The host wrote its own address into the free place of 4 bytes, and the pointer moved on from
    // 4 to 8.
    KCHECK(memcmp(record, "\x07\x0b\x08\x0a\1\0\1\0\0\0\0\0", 12) == 0);

    /* So it does with the time, in the last place, too; who comes later is counted. */
    KREQUIRE(f.ask(header_for(host, IPPROTO_ICMP), "\x44\x08\5\0\0\0\0", 8, echo, 16));
    KCHECK(memcmp(&f.answer.icmp, "\x44\x08\x09\0", 4) == 0);
    KREQUIRE(f.ask(header_for(host, IPPROTO_ICMP), "\x44\x08\x09\0\0\0\0", 8, echo, 16));
    // The pointer was already past the option's 8 bytes, so it stays, and the overflow count in
    // the upper four bits goes from 0 to 1.
    KCHECK(memcmp(&f.answer.icmp, "\x44\x08\x09\x10", 4) == 0);
}

KTEST(datagrams_for_others_go_on)
{
    input_fixture f;
    static char large[1400];
    ip_header header = header_for(other_net, IPPROTO_UDP);

    KCHECK(!f.ask(header, datagram)); /* not before somebody says so */
    KCHECK_EQ(f.other.sent, 0);
    ipforwarding = 1;
    f.link.receive(header, nullptr, 0, datagram, 16);
    KCHECK(wait_until([&] { return f.other.sent == 1; }));
    const auto *ip = mtod<ip_header>(f.other.last);
    KCHECK_EQ(ip->ip_ttl, 63);
    KCHECK_EQ(ip->ip_id, 7);
    KCHECK_EQ(ip_header_cksum(ip), 0);

    /* In pieces, unless it may not be cut: then the sender hears what would fit. */
    f.other->if_mtu = 600;
    f.link.receive(header, nullptr, 0, large, sizeof(large));
    // An MTU of 600 leaves 580 bytes for data, cut down to 576 as offsets count by 8. So 1400
    // bytes go as 576, 576 and 248, three packets on top of the one before.
    KCHECK(wait_until([&] { return f.other.sent == 4; }));
    header.ip_off = IP_DF;
    KREQUIRE(f.ask(header, nullptr, 0, large, sizeof(large)));
    KCHECK_EQ(f.answer.icmp.icmp_code, ICMP_UNREACH_NEEDFRAG);
    KCHECK_EQ(f.answer.icmp.icmp_pmtu.nextmtu, 600);
    ipforwarding = 0;
}

/* The host's own address is not in use yet, so a datagram for it is neither taken nor passed on. */
KTEST(datagrams_do_not_go_in_circles)
{
    input_fixture f;
    const std::uint64_t forwarded = ip_counted(IP_STAT_FORWARD);
    const std::uint64_t dropped = ip_counted(IP_STAT_CANTFORWARD);
    {
        const pserialize_read_guard reading;
        in_get_ia(host)->ia_addrflags |= IN_ADDRF_DUPLICATED;
    }
    ipforwarding = 1;
    f.link.receive(header_for(host, IPPROTO_UDP), nullptr, 0, datagram, 16);
    // No packet is expected that the test could wait for, so it gives the input two ticks.
    kpause("circles", false, 2, nullptr);
    ipforwarding = 0;
    KCHECK_EQ(ip_counted(IP_STAT_FORWARD), forwarded);
    KCHECK_EQ(ip_counted(IP_STAT_CANTFORWARD), dropped + 1);
}

/* What is wrong with a header decides which counter grows. */
KTEST(unsound_headers_are_counted)
{
    input_fixture f;
    // One byte of a sound 36 byte datagram is replaced. `right_sum` has the checksum made after
    // that, so that it is not the sum that is at fault; only the TTL case keeps the old one, which
    // no longer fits.
    static constexpr struct {
        unsigned at;
        std::uint8_t value;
        ip_stat reason;
        bool right_sum;
    } cases[] = {
        {0, 0x65, IP_STAT_BADVERS, true},      {0, 0x44, IP_STAT_BADHLEN, true},
        {0, 0x4f, IP_STAT_BADHLEN, true},      {12, 0xe1, IP_STAT_BADADDR, true},
        {12, 0x7f, IP_STAT_BADADDR, true},     {8, 1, IP_STAT_BADSUM, false},
        {3, 12, IP_STAT_BADLEN, true},         {3, 37, IP_STAT_TOOSHORT, true},
        {16, 0xe1, IP_STAT_CANTFORWARD, true},
    };

    for (const auto &one : cases) {
        mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
        ip_header header = header_for(host, IPPROTO_UDP);
        header.ip_vhl = 0x45;
        header.ip_len = 36;
        m_copyback(m, 0, sizeof(header), &header);
        m_copyback(m, sizeof(header), 16, datagram);
        auto *ip = mtod<ip_header>(m);
        if (!one.right_sum)
            ip->ip_sum = ip_header_cksum(ip);
        // In the first byte, 0x44 claims a header of 16 bytes, below the least of 20, and 0x4f one
        // of 60, more than arrived.
        m->m_data[one.at] = char(one.value);
        // A header that claims 60 bytes would have the sum read past the 36 that are there.
        if (one.right_sum && ip->header_length() <= 36)
            ip->ip_sum = ip_header_cksum(ip);
        const std::uint64_t before = ip_counted(one.reason);
        f.link.receive(m);
        KCHECK_EQ(ip_counted(one.reason), before + 1);
    }
}

/* What goes to many on the link may also come in through a virtual host, which shares its bytes. */
KTEST(shared_datagrams_stay_as_they_are)
{
    input_fixture f;
    ip_header header = header_for(host, 200);
    socket *raw;

    KREQUIRE(socreate({.domain = AF_INET, .type = SOCK_RAW, .protocol = 200}, &raw) == 0);
    // A cluster, because m_copypacket shares its bytes between the copies, where it would
    // duplicate those kept in the mbuf itself.
    mbuf *m = m_getcl(M_MAYSLEEP, MT_DATA, M_PKTHDR);
    header.set_header_length(sizeof(header));
    header.ip_len = sizeof(header) + 16;
    header.ip_sum = ip_header_cksum(&header);
    m_copyback(m, 0, sizeof(header), &header);
    m_copyback(m, sizeof(header), 16, datagram);
    // The copy is received first; if the input left its header changed, the original would fail
    // the header checks and the socket would not hear it.
    for (mbuf *shared : {m_copypacket(m, M_MAYSLEEP), m}) {
        const std::size_t heard = raw->so_rcv.sb_cc;
        f.link.receive(shared);
        KCHECK(raw->so_rcv.sb_cc > heard);
    }
    soclose(raw);
}

/* A neighbour sends something here that this host gives to another neighbour. */
KTEST(neighbours_hear_of_a_shorter_way)
{
    input_fixture f;
    const sockaddr_in network = in_sockaddr({0x0b000000}), mask = in_sockaddr({0xff000000});
    // The gateway is on the same link as peer, so the datagram leaves where it came in, which is
    // what calls for a redirect.
    const sockaddr_in gateway = in_sockaddr({0x0a010003});
    auto route = [&](int request) {
        const mutex_guard guard(*softnet_lock);
        return rtrequest(request, sintocsa(&network), sintocsa(&gateway), sintocsa(&mask),
                         RTF_GATEWAY | RTF_STATIC, nullptr);
    };

    KCHECK_EQ(route(RTM_ADD), 0);
    ipforwarding = 1;
    KREQUIRE(f.ask(header_for({0x0b000007}, IPPROTO_UDP), datagram));
    // The datagram itself and the redirect; `answer` holds the last one sent, so the redirect has
    // to come second.
    KCHECK_EQ(f.link.sent, 2);
    KCHECK_EQ(f.answer.icmp.icmp_type, ICMP_REDIRECT);
    KCHECK_EQ(f.answer.icmp.icmp_gateway.s_addr, gateway.sin_addr.s_addr);
    // The redirect quotes the datagram as it arrived, not with the TTL of 63 that it goes on with.
    KCHECK_EQ(f.answer.quoted.ip_ttl, 64);
    ipforwarding = 0;
    KCHECK_EQ(route(RTM_DELETE), 0);
}

KTEST(errors_are_not_sent_without_end)
{
    input_fixture f;

    // Errors are limited by the second. The pause keeps what earlier tests caused out of the
    // count.
    kpause("second", false, 2 * hz, nullptr);
    f.settle(f.link);
    for (int i = 0; i < 150; i++)
        f.link.receive(header_for(host, 200), nullptr, 0, datagram, 16);
    KCHECK_EQ(f.link.sent, 100);

    /* That something was too large is told all the same, but not without end either. */
    ip_header unbreakable = header_for(other_net, IPPROTO_UDP);
    unbreakable.ip_off = IP_DF;
    f.other->if_mtu = 30;
    ipforwarding = 1;
    for (int i = 0; i < 150; i++)
        f.link.receive(unbreakable, nullptr, 0, datagram, 16);
    ipforwarding = 0;
    // 100 more than before: these errors have an allowance of their own, which the ones above did
    // not use up.
    KCHECK_EQ(f.link.sent, 200);
    kpause("second", false, 2 * hz, nullptr);
}

/* The loopback network's addresses mean somebody else elsewhere. */
KTEST(what_is_for_the_host_itself_stays_there)
{
    // `unused` is in the loopback network, but no interface has it. `elsewhere` is the host's
    // address on the other link.
    constexpr in_addr self = {INADDR_LOOPBACK}, unused = {0x7f000009}, group = {0xe0000105},
                      elsewhere = {0x0a020001};
    // `error` is what ip_output returns, `sent` what left on the first link. A datagram from an
    // address still being tested goes nowhere, yet reports no error; one from `elsewhere` is not
    // held up.
    static constexpr struct {
        in_addr from;
        in_addr to;
        int error;
        unsigned sent;
        bool tested = false; /* the link's own address */
    } cases[] = {
        {host, peer, 0, 1},
        {host, peer, 0, 0, true},
        {elsewhere, peer, 0, 1, true},
        {self, peer, EADDRNOTAVAIL, 0},
        {host, unused, EHOSTUNREACH, 0},
        {self, self, 0, 0},
        {self, host, 0, 0},
        {host, self, 0, 0},
        {self, group, EADDRNOTAVAIL, 0},
        {host, group, 0, 1},
    };
    const sockaddr_in any = {.sin_len = sizeof(any), .sin_family = AF_INET},
                      router = in_sockaddr(peer);
    input_fixture f;
    test_interface loopback(lo0ifp);
    KCHECK_EQ(loopback.add(self.s_addr, 0xff000000), 0);
    mutex_enter(softnet_lock);
    // A default route through peer. It would give datagrams for loopback addresses a way out to
    // the link, so the cases show that it is not taken.
    KCHECK_EQ(
        rtrequest(RTM_ADD, sintocsa(&any), sintocsa(&router), sintocsa(&any), RTF_GATEWAY, nullptr),
        0);

    for (const auto &one : cases) {
        f.settle(f.link);
        mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
        const ip_header ip = {.ip_len = sizeof(ip),
                              .ip_ttl = 1,
                              .ip_p = IPPROTO_UDP,
                              .ip_src = one.from,
                              .ip_dst = one.to};
        m_copyback(m, 0, sizeof(ip), &ip);
        // Set anew each time, so that one case does not carry over to the next, and the last
        // leaves the address usable.
        in_get_ia(host)->ia_addrflags = one.tested ? int{IN_ADDRF_TENTATIVE} : 0;
        KCHECK_EQ(ip_output(m), one.error);
        KCHECK_EQ(f.link.sent, one.sent);
    }
    KCHECK_EQ(rtrequest(RTM_DELETE, sintocsa(&any), nullptr, sintocsa(&any), 0, nullptr), 0);
    mutex_exit(softnet_lock);
    KCHECK_EQ(loopback.remove(self.s_addr), 0);
}
