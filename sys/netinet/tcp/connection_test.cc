/* What the host answers to single segments, in the states that matter. */
#include "abi/errno.h"
#include "io/mbuf/test_memory.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "machine/machdep.h"
#include "netinet/address/in_var.h"
#include "netinet/icmp/icmp_var.h"
#include "netinet/tcp/congestion/congctl.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/tcp_impl.h"
#include "netinet/tcp/test_peer.h"
#include "netinet/tcp/timer.h"
#include <utility>

enum outcome { ignored, acknowledged, reset, accepted };

/* A stranger has to guess numbers, and what he gets wrong changes nothing. */
KTEST(segments_of_strangers)
{
    static constexpr int WINDOW = 32768;
    static constexpr struct {
        said_segment what;
        outcome result;
    } cases[] = {
        {{.flags = TH_RST}, reset},
        {{.flags = TH_RST | TH_ACK, .seq = 1}, acknowledged},
        {{.flags = TH_RST, .seq = WINDOW - 100}, acknowledged},
        {{.flags = TH_RST, .seq = -1}, ignored},
        {{.flags = TH_RST, .seq = 100000}, ignored},
        {{.flags = TH_SYN}, acknowledged},
        {{.flags = TH_SYN, .seq = 5000}, acknowledged},
        {{.flags = TH_SYN, .seq = -5000}, acknowledged},
        {{.flags = TH_SYN | TH_ACK, .seq = 100000}, acknowledged},
        {{.length = 10}, accepted},
        {{.ack = 100, .length = 10}, acknowledged},     /* of what was never sent */
        {{.ack = -100000, .length = 10}, acknowledged}, /* older than any window */
        {{.seq = -10, .length = 10}, acknowledged},
        {{.seq = 100000, .length = 10}, acknowledged},
        {{.flags = 0, .length = 10}, ignored},
    };

    for (const auto &one : cases) {
        tcp_peer peer;
        peer.connect();
        KREQUIRE(peer.tp() && peer.tp()->t_state == TCPS_ESTABLISHED);
        const tcp_seq received = peer.tp()->rcv_nxt, sent = peer.tp()->snd_nxt;
        peer.say(one.what);
        KCHECK_EQ(peer.tp() == nullptr, one.result == reset);
        KCHECK_EQ(peer.readable(), one.result == accepted ? 10 : 0);
        KCHECK_EQ(peer.link.count, one.result == acknowledged);
        if (one.result == acknowledged) {
            KCHECK(peer.link.last().is(TH_ACK));
            KCHECK_EQ(peer.link.last().seq().number, sent.number);
            KCHECK_EQ(peer.link.last().ack().number, received.number);
        }
    }
}

KTEST(both_ask_at_the_same_time)
{
    tcp_peer peer;

    peer.begin_connect();
    peer.say({.flags = TH_SYN});
    KREQUIRE(peer.link.count == 1 && peer.link.last().is(TH_SYN | TH_ACK));
    KCHECK_EQ(peer.link.last().seq().number + 1, peer.expected.number);
    KCHECK_EQ(peer.tp()->t_state, TCPS_SYN_RECEIVED);
    peer.say({.flags = TH_SYN | TH_ACK});
    KCHECK_EQ(peer.tp()->t_state, TCPS_ESTABLISHED);
    KCHECK(peer.so->so_state & SS_CONNECTED);
}

static int close_writing(tcp_peer &peer)
{
    peer.link.forget();
    const socket_guard guard(peer.so);
    return soshutdown(peer.so, SHUT_WR);
}

KTEST(both_end_at_the_same_time)
{
    tcp_peer peer;

    peer.connect();
    KCHECK_EQ(close_writing(peer), 0);
    KREQUIRE(peer.link.count == 1 && peer.link.last().is(TH_FIN | TH_ACK));
    peer.say({.flags = TH_FIN | TH_ACK});
    KCHECK_EQ(peer.tp()->t_state, TCPS_CLOSING);
    peer.next += 1;
    peer.say({.ack = 1});
    KCHECK_EQ(peer.tp()->t_state, TCPS_TIME_WAIT);
    /* The peer did not hear the last answer. */
    peer.say({.flags = TH_FIN | TH_ACK, .seq = -1, .ack = 1});
    KCHECK(peer.link.count == 1 && peer.link.last().is(TH_ACK));
    KCHECK_EQ(peer.link.last().ack().number, peer.next.number);
    peer.run_out(TCPT_2MSL);
    KCHECK(!peer.tp());
}

/* Who says it again loses nothing of what the peer still sends. */
KTEST(end_said_twice)
{
    tcp_peer peer;

    peer.connect();
    for (int said = 1; said <= 2; said++) {
        KCHECK_EQ(close_writing(peer), 0);
        KCHECK_EQ(peer.link.count, said == 1);
        peer.say({.ack = 1, .length = 100});
        peer.next += 100;
        KCHECK_EQ(peer.readable(), 100 * said);
    }
    peer.say({.flags = TH_FIN | TH_ACK, .ack = 1});
    KCHECK_EQ(peer.tp()->t_state, TCPS_TIME_WAIT);
    KCHECK_EQ(close_writing(peer), 0);
    KCHECK_EQ(peer.readable(), 200);
}

/* The end comes with the last data, not with the first. */
KTEST(end_behind_much_data)
{
    tcp_peer peer;

    peer.connect({.flags = TH_SYN | TH_ACK, .window = 100});
    peer.write(5000);
    KCHECK_EQ(close_writing(peer), 0);
    int data = 100;
    for (bool ended = false; !ended;) {
        peer.say({.ack = data});
        KREQUIRE(peer.link.count > 0);
        for (unsigned i = 0; i < peer.link.count; i++) {
            const seen_segment &s = peer.link.seen[i];
            KCHECK_EQ(s.seq() - peer.expected, data);
            data += s.length;
            ended = s.th.th_flags & TH_FIN;
            KCHECK_EQ(ended, data == 5000);
        }
    }
    KCHECK_EQ(data, 5000);
}

/* Without memory to send, somebody has to try again later. */
KTEST(first_data_finds_no_memory)
{
    for (const int shortage : {ENOBUFS, ENOMEM}) {
        tcp_peer peer;

        peer.connect();
        peer.link.failure = shortage;
        peer.write(10);
        KCHECK_EQ(peer.link.count, 0);
        peer.link.failure = 0;
        peer.run_out(TCPT_REXMT);
        KCHECK_EQ(peer.link.count, 1);
        KCHECK_EQ(peer.link.last().length, 10);
    }
}

/* While a user takes too much, all is taken that was announced, and little more is. */
KTEST(window_while_memory_is_scarce)
{
    constexpr int SEGMENT = 1000, MOST = 20;
    static uidinfo greedy = {.ui_uid = 1000, .ui_sbsize = 1 << 30, .ui_packetsize = 1 << 30};
    tcp_peer peer;

    peer.connect();
    peer.so->so_uinfo = &greedy;
    peer.so->so_creatorpid = 1; /* the system's own sockets have all they want */
    {
        const scarce_packet_memory memory;
        for (int i = 1; i < MOST; i++)
            peer.say({.seq = i * SEGMENT, .length = SEGMENT});
        peer.say({.length = SEGMENT});
        KCHECK_EQ(peer.readable(), MOST * SEGMENT);
        const int told = int(peer.link.last().th.th_win);
        KCHECK_EQ(told + MOST * SEGMENT, int(peer.so->so_rcv.sb_highwater));
        static char data[MOST * SEGMENT];
        buffer_uio u(UIO_READ, data, sizeof(data), 0);
        peer.link.forget();
        KCHECK_EQ(soreceive(peer.so, {.uio = &u}), 0);
        KCHECK(peer.readable() == 0 && peer.link.count == 0);
        peer.say({.seq = MOST * SEGMENT, .length = SEGMENT});
        KCHECK_EQ(peer.link.count, 1); /* at once: the sender's buffer may be as small */
    }
}

/* Whoever has written once has not to do so again because the network was away. */
KTEST(written_without_a_way)
{
    for (const int error : {ENETUNREACH, EADDRNOTAVAIL, ENXIO, EHOSTUNREACH, EMSGSIZE}) {
        tcp_peer peer;

        peer.connect();
        peer.link.failure = error;
        peer.write(10);
        peer.link.failure = 0;
        peer.run_out(TCPT_REXMT);
        KCHECK(peer.link.count == 1 && peer.link.last().length == 10);
        KCHECK_EQ(peer.so->so_snd.sb_cc, 10);
    }
}

/* Who hears that there is no way may try again later, and nothing goes on without him. */
KTEST(connecting_without_a_way)
{
    tcp_peer peer;
    const sockaddr_in to = in_sockaddr(test_peer, peer.port);

    KREQUIRE(socreate({.domain = AF_INET, .type = SOCK_STREAM}, &peer.so) == 0);
    const socket_guard guard(peer.so);
    for (const int error : {EHOSTUNREACH, ENETUNREACH, 0}) {
        peer.link.failure = error;
        KCHECK_EQ(soconnect(peer.so, sintocsa(&to), curlwp), error);
        peer.so->so_state &= ~SS_CONNECTING;
        KCHECK_EQ(tcp_timer_armed(peer.tp(), TCPT_REXMT), error == 0);
    }
    KCHECK(peer.link.count == 1 && peer.link.last().is(TH_SYN));
}

/* A router says something about a packet that it may have seen or not. */
static void tell(tcp_peer &peer, int event, tcp_seq about, int mtu = 0) REQUIRES(softnet_lock)
{
    struct {
        icmp_header icmp;
        ip_header ip;
        tcp_header th;
    } report = {};
    const sockaddr_in sin = in_sockaddr(test_peer);

    report.icmp.icmp_pmtu.nextmtu = std::uint16_t(mtu);
    report.ip = {.ip_len = 1500, .ip_p = IPPROTO_TCP, .ip_src = test_host, .ip_dst = test_peer};
    report.ip.set_header_length(sizeof(ip_header));
    report.th.th_sport = peer.host_port;
    report.th.th_dport = peer.port;
    report.th.th_seq = about.number;
    peer.link.forget();
    tcp_ctlinput(event, sintocsa(&sin), &report.ip);
}

/*
 * A refusal ends the attempt at once, and so does a neighbour who is off. Of a router, the second
 * report does: it may have lost its way for a moment. Who guesses cannot end anything.
 */
KTEST(connecting_to_nobody)
{
    static constexpr struct {
        int event, guess; /* a router's, about the SYN or another segment */
        int failure;      /* or what sending again meets */
        int after;        /* so many times the SYN was sent again; -1: not that soon */
        int error;
    } cases[] = {
        {PRC_UNREACH_PORT, 0, 0, 0, ECONNREFUSED}, {PRC_UNREACH_PORT, 1, 0, -1, 0},
        {PRC_UNREACH_HOST, 0, 0, 1, EHOSTUNREACH}, {PRC_UNREACH_HOST, 1, 0, -1, 0},
        {0, 0, EHOSTDOWN, 1, EHOSTDOWN},           {0, 0, EHOSTUNREACH, 2, EHOSTUNREACH},
    };

    for (const auto &one : cases) {
        tcp_peer peer;
        int again = 0;
        peer.begin_connect();
        peer.link.failure = one.failure;
        for (;;) {
            if (one.event) {
                const mutex_guard guard(*softnet_lock);
                tell(peer, one.event, peer.expected - 1u + unsigned(one.guess));
            }
            if (!peer.tp() || again == 3)
                break;
            peer.run_out(TCPT_REXMT);
            again++;
        }
        KCHECK_EQ(peer.tp() ? -1 : again, one.after);
        KCHECK_EQ(peer.so->so_lasterror, one.error);
    }
}

/* The program reads nothing. What it writes is acknowledged all the same, also behind a probe. */
KTEST(writing_behind_an_own_closed_window)
{
    constexpr int SEGMENT = 1024;

    for (const int probe : {0, 1, 536}) {
        tcp_peer peer;
        int window;

        peer.connect();
        do {
            peer.say({.length = SEGMENT});
            peer.next += SEGMENT;
            window = peer.tp()->rcv_adv - peer.tp()->rcv_nxt;
        } while (window > 0);
        peer.write(100);
        peer.say({.seq = probe, .ack = 100});
        KCHECK_EQ(peer.so->so_snd.sb_cc, 0);
        KCHECK_EQ(peer.link.count, 0);
        peer.write(100);
        peer.say({.seq = 5000, .ack = 200});
        KCHECK_EQ(peer.so->so_snd.sb_cc, 100);
    }
}

/* A closed window is asked about, byte by byte, for as long as the peer answers. */
KTEST(window_stays_closed)
{
    tcp_peer peer;

    peer.connect({.flags = TH_SYN | TH_ACK, .window = 0});
    peer.write(3000);
    KCHECK_EQ(peer.link.count, 0);
    for (int probe = 0; probe < 15; probe++) {
        peer.run_out(TCPT_PERSIST);
        KREQUIRE(peer.link.count == 1);
        KCHECK_EQ(peer.link.last().length, 1);
        KCHECK_EQ(peer.link.last().seq().number, peer.expected.number);
        peer.say({.window = 0});
    }
    peer.say({.window = 30000});
    KCHECK(peer.link.count >= 2);
    KCHECK_EQ(peer.link.seen[0].length, peer.tp()->t_seg_size);
}

/* It opens while the timer that would ask about it already waits for the network. */
KTEST(window_opens_as_its_timer_runs_out)
{
    tcp_peer peer;

    peer.connect({.flags = TH_SYN | TH_ACK, .window = 0});
    peer.write(3000);
    mbuf *m = peer.segment({.window = 30000});
    {
        const mutex_guard guard(*softnet_lock);
        callout *timer = &peer.tp()->t_timer[TCPT_PERSIST];
        callout_schedule(timer, 1);
        while (callout_pending(timer))
            delay(1000);
        tcp_input(m, sizeof(ip_header), IPPROTO_TCP);
    }
    kpause("tcptest", false, 3, nullptr);
    KCHECK(tcp_timer_armed(peer.tp(), TCPT_REXMT));
    KCHECK(!tcp_timer_armed(peer.tp(), TCPT_PERSIST));
}

/* However small a program wants its segments, there is something in them. */
KTEST(tiny_segments)
{
    const int least = 1;
    tcp_peer peer;

    peer.connect();
    KCHECK_EQ(so_setsockopt(curlwp, peer.so, IPPROTO_TCP, TCP_MAXSEG, &least, sizeof(least)), 0);
    peer.write(10);
    KCHECK_EQ(peer.link.count, 1);
}

static int sack_option(char *bytes, std::initializer_list<std::uint32_t> numbers)
{
    char *at = bytes;
    *at++ = TCPOPT_NOP;
    *at++ = TCPOPT_NOP;
    *at++ = TCPOPT_SACK;
    *at++ = char(2 + 4 * numbers.size());
    for (const be32 number : numbers) {
        memcpy(at, &number, sizeof(number));
        at += sizeof(number);
    }
    return int(at - bytes);
}

/* The peer has the second and the fourth segment: the others are sent again, and only they. */
KTEST(holes_are_filled)
{
    static constexpr char permitted[] = {TCPOPT_SACK_PERMITTED, 2, TCPOPT_MAXSEG, 4, 3, char(0xe8)};
    tcp_peer peer;
    char option[40];

    peer.connect({.flags = TH_SYN | TH_ACK, .options = permitted, .options_length = 8});
    KREQUIRE(peer.tp()->t_flags & TF_SACK_ENABLED);
    peer.tp()->snd_cwnd = 20000;
    peer.write(4000);
    peer.write(4000);
    KCHECK_EQ(peer.tp()->snd_max - peer.expected, 8000);

    const std::uint32_t first = peer.expected.number;
    const int length =
        sack_option(option, {first + 3000, first + 4000, first + 1000, first + 2000});
    int resent[8] = {};
    for (int i = 0; i < 4; i++) {
        peer.say({.options = option, .options_length = unsigned(length)});
        for (unsigned j = 0; j < peer.link.count; j++)
            resent[(peer.link.seen[j].seq() - peer.expected) / 1000]++;
    }
    KCHECK_EQ(peer.tp()->snd_numholes, 2);
    KCHECK_EQ(resent[0], 1);
    KCHECK_EQ(resent[1], 0);
    KCHECK_EQ(resent[3], 0);
    KCHECK_EQ(resent[4] + resent[5] + resent[6] + resent[7], 0);

    /* The first hole is mended: on to the second, and then all is well. */
    peer.say({.ack = 2000, .options = option, .options_length = 12});
    KCHECK_EQ(peer.link.seen[0].seq() - peer.expected, 2000);
    peer.say({.ack = 8000});
    KCHECK_EQ(peer.tp()->snd_numholes, 0);
    KCHECK(peer.tp()->t_partial_acks < 0);
}

static constexpr int NONE = -1;

/*
 * The peer lacks the first segment, and has what follows up to some place. Which one does it get
 * then? Less than NONE: several.
 */
static int gets_for(tcp_peer &peer, int end, int window)
{
    const std::uint32_t first = peer.expected.number;
    char option[12];

    sack_option(option, {first + 1000, first + unsigned(end)});
    peer.say({.window = window, .options = option, .options_length = sizeof(option)});
    return peer.link.count == 1 ? peer.link.last().seq() - peer.expected
                                : NONE - int(peer.link.count);
}

static void send_segments(tcp_peer &peer, int on_way, int all)
{
    static constexpr char permitted[] = {TCPOPT_SACK_PERMITTED, 2, TCPOPT_MAXSEG, 4, 3, char(0xe8)};

    peer.connect({.flags = TH_SYN | TH_ACK, .options = permitted, .options_length = 8});
    peer.tp()->snd_cwnd = on_way * 1000;
    int sent = 0;
    for (int left = all; left > 0; left -= 4) {
        peer.write(min(left, 4) * 1000);
        sent += int(peer.link.count);
    }
    KCHECK_EQ(sent, on_way);
}

/*
 * The first segment gets lost twice. Each acknowledgement tells of another window, which counts as
 * long as it also tells of something that has arrived.
 */
KTEST(lost_again)
{
    static constexpr int gets[] = {4000, 5000, 0, 6000, 7000, 8000, 9000, 0};
    tcp_peer peer;
    int window = 29000;

    send_segments(peer, 4, 10);
    for (int i = 0; i < 8; i++) {
        peer.tp()->snd_ssthresh = 20000;
        KCHECK_EQ(gets_for(peer, 2000 + 1000 * i, window--), gets[i]);
        /* The second loss lowers the threshold, too. */
        KCHECK(i < 7 || peer.tp()->snd_ssthresh == 10000);
        for (int again = 0; again < 4; again++)
            KCHECK_EQ(gets_for(peer, 2000 + 1000 * i, window--), NONE);
    }
}

/* No neighbour answers while a loss is mended. It is mended once somebody does. */
KTEST(mending_without_a_way)
{
    for (const char *algorithm : {"reno", "newreno"}) {
        for (const int error : {EHOSTDOWN, EHOSTUNREACH, EACCES, ENOBUFS}) {
            tcp_peer peer;
            send_segments(peer, 8, 10);
            KCHECK_EQ(tcp_congctl_select(peer.tp(), algorithm), 0);
            peer.link.failure = error;
            KCHECK_EQ(gets_for(peer, 8000, 30000), NONE);
            KCHECK_EQ(peer.link.refused, 1);
            peer.link.failure = 0;
            peer.run_out(TCPT_REXMT);
            KREQUIRE(peer.link.count > 0);
            KCHECK_EQ(peer.link.seen[0].seq().number, peer.expected.number);
        }
    }
}

/* Of what is sent while a loss is mended, the first segment gets lost, too. */
KTEST(lost_while_mending)
{
    tcp_peer peer;
    char option[20];

    send_segments(peer, 8, 20);
    const std::uint32_t first = peer.expected.number;
    /* All else is there: half as much as before may be on its way. */
    KCHECK_EQ(gets_for(peer, 8000, 30000), NONE - 4);
    for (const unsigned end : {10000, 11000}) {
        const int length =
            sack_option(option, {first + 1000, first + 8000, first + 9000, first + end});
        peer.say({.options = option, .options_length = unsigned(length)});
        KCHECK_EQ(peer.link.last().seq() - peer.expected, int(end) + 1000);
    }
    sack_option(option, {first + 9000, first + 13000});
    peer.say({.ack = 8000, .options = option, .options_length = 12});
    KREQUIRE(peer.link.count > 0);
    KCHECK_EQ(peer.link.seen[0].seq() - peer.expected, 8000);
}

/*
 * While a loss is mended, the path becomes smaller, and others are lost behind it. If what is sent
 * again gets lost as well, nobody but a timer knows.
 */
KTEST(path_becomes_smaller_while_mending)
{
    tcp_peer peer;
    char option[12];

    send_segments(peer, 8, 20);
    const std::uint32_t first = peer.expected.number;
    gets_for(peer, 8000, 30000);
    peer.write(6000);
    while (peer.tp()->snd_max - peer.expected < 26000) {
        peer.tp()->snd_cwnd = 20000;
        gets_for(peer, 8000, 30000);
    }
    {
        const mutex_guard guard(*softnet_lock);
        peer.tp()->snd_cwnd = 1000;
        tcp_mtudisc(peer.tp()->t_inpcb, EMSGSIZE);
    }
    sack_option(option, {first + 17000, first + 26000});
    peer.say({.ack = 8000, .options = option, .options_length = sizeof(option)});
    KCHECK_EQ(peer.link.count, 8);
    peer.run_out(TCPT_REXMT);
    KCHECK_EQ(peer.link.last().seq() - peer.expected, 8000);
}

/* It only comes late. Of what is on its way behind it, nothing is sent again. */
KTEST(late_segment)
{
    tcp_peer peer;

    send_segments(peer, 8, 14);
    for (const int end : {2000, 3000, 4000, 5000})
        gets_for(peer, end, 30000);
    KCHECK_EQ(peer.link.last().seq() - peer.expected, 10000);
    for (int ack = 5000; ack <= 11000; ack += 1000) {
        peer.say({.ack = ack});
        for (unsigned i = 0; i < peer.link.count; i++)
            KCHECK(peer.link.seen[i].seq() - peer.expected > 10000);
    }
}

/* The program takes what comes: in each slow tick more than the buffer holds. */
KTEST(receive_buffer_grows)
{
    constexpr int chosen = 20000;

    for (const bool chooses : {false, true}) {
        tcp_peer peer;
        peer.connect();
        sockbuf &sb = peer.so->so_rcv;
        if (chooses)
            so_setsockopt(curlwp, peer.so, SOL_SOCKET, SO_RCVBUF, &chosen, sizeof(chosen));
        const auto before = sb.sb_highwater;
        for (int i = 0; i < 2; i++) {
            char stamp[12] = {TCPOPT_NOP, TCPOPT_NOP, TCPOPT_TIMESTAMP, TCPOLEN_TIMESTAMP};
            stamp[11] = 2;
            peer.tp()->rcv_autosize_ts = 1;
            peer.tp()->rcv_autosize_bytes = int(sb.sb_highwater);
            peer.say({.seq = i, .length = 1, .options = stamp, .options_length = sizeof(stamp)});
        }
        KCHECK_EQ(sb.sb_highwater, chooses ? before : 4 * before);
    }
}

/* The same where the peer has no time stamps: the host's own clock tells. */
KTEST(receive_buffer_grows_without_time_stamps)
{
    const std::uint32_t now = tcp_now;
    tcp_peer peer;

    peer.connect();
    const auto before = peer.so->so_rcv.sb_highwater;
    for (int i = 0; i < 4; i++) {
        peer.say({.seq = i, .length = 1});
        if (i % 2 == 0) {
            peer.tp()->rcv_autosize_bytes += int(peer.so->so_rcv.sb_highwater);
            tcp_now++;
        }
    }
    KCHECK_EQ(peer.so->so_rcv.sb_highwater, 4 * before);
    tcp_now = now;
}

/* An acknowledgement waits for data that could take it along, but not where there will be none. */
KTEST(answers_of_who_only_reads)
{
    tcp_peer peer;

    peer.connect();
    peer.say({.flags = TH_ACK | TH_PUSH, .length = 10});
    KCHECK_EQ(peer.link.count, 0);
    {
        const socket_guard guard(peer.so);
        soshutdown(peer.so, SHUT_WR);
    }
    for (int i = 1; i < 4; i++) {
        peer.say({.flags = TH_ACK | TH_PUSH, .seq = 10 * i, .ack = 1, .length = 10});
        KCHECK_EQ(peer.link.count, 1);
    }
}

/* What comes out of order waits, is told to the peer, and is read in one piece. */
KTEST(data_out_of_order)
{
    static constexpr char permitted[] = {TCPOPT_SACK_PERMITTED, 2, TCPOPT_NOP, TCPOPT_NOP};
    tcp_peer peer;

    peer.connect({.flags = TH_SYN | TH_ACK, .options = permitted, .options_length = 4});
    const std::uint32_t first = peer.next.number;
    peer.say({.seq = 100, .length = 100});
    peer.say({.seq = 300, .length = 100});
    const auto *blocks = peer.link.last().option(TCPOPT_SACK);
    KREQUIRE(blocks && blocks[1] == 18);
    const auto *edges = reinterpret_cast<const be32 *>(blocks + 2);
    KCHECK_EQ(edges[0], first + 300);
    KCHECK_EQ(edges[1], first + 400);
    KCHECK_EQ(edges[2], first + 100);
    KCHECK_EQ(edges[3], first + 200);
    KCHECK_EQ(peer.readable(), 0);
    peer.say({.seq = 150, .length = 200}); /* overlaps both */
    KCHECK_EQ(peer.tp()->t_segqlen, 1);
    peer.say({.length = 100});
    KCHECK_EQ(peer.readable(), 400);
    KCHECK_EQ(peer.tp()->rcv_nxt.number, first + 400);

    char data[400];
    buffer_uio u(UIO_READ, data, sizeof(data), 0);
    KCHECK_EQ(soreceive(peer.so, {.uio = &u}), 0);
    unsigned wrong = 0;
    for (unsigned i = 0; i < sizeof(data); i++)
        wrong += data[i] != tcp_peer::byte_at(peer.next + i);
    KCHECK_EQ(wrong, 0);
}

/* The program may have read all of that long ago. */
KTEST(urgent_data_of_the_past)
{
    tcp_peer peer;

    peer.connect();
    peer.say({.length = 100, .window = 20000});
    peer.next += 100;
    peer.say({.flags = TH_ACK | TH_URG, .seq = -100, .length = 10, .urgent = 50});
    KCHECK_EQ(peer.so->so_markdist, 0);
    KCHECK(!(peer.so->so_state & SS_URGENTPOLL));
    peer.say({.flags = TH_ACK | TH_URG, .seq = -100, .length = 110, .urgent = 110});
    KCHECK_EQ(peer.so->so_markdist, 109);
}

/* A silent peer is asked, again and again, and then given up. */
KTEST(peer_falls_silent)
{
    const int on = 1;
    const std::uint32_t now = tcp_now;
    tcp_peer peer;

    peer.connect();
    KCHECK_EQ(so_setsockopt(curlwp, peer.so, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof(on)), 0);
    peer.run_out(TCPT_KEEP);
    KCHECK_EQ(peer.link.count, 0); /* it was heard just now */
    tcp_now += unsigned(tcp_keepidle);
    peer.run_out(TCPT_KEEP);
    KREQUIRE(peer.link.count == 1 && peer.link.last().is(TH_ACK));
    KCHECK_EQ(peer.link.last().seq().number + 1, peer.expected.number);
    tcp_now += peer.tp()->t_maxidle;
    peer.run_out(TCPT_KEEP);
    KCHECK(!peer.tp());
    KCHECK_EQ(peer.so->so_lasterror, ETIMEDOUT);
    tcp_now = now;
}

/*
 * Whoever answers is asked again after the pause that the program has chosen, also by one that has
 * sent all. Who does not is asked more rarely, and then given up.
 */
KTEST(peer_is_asked)
{
    static constexpr struct {
        int name;
        unsigned value;
    } settings[] = {{TCP_KEEPIDLE, 2}, {TCP_KEEPINTVL, 8}, {TCP_KEEPCNT, 2}};
    const int on = 1;

    for (const int sent_all : {0, 1}) {
        tcp_peer peer;
        peer.connect();
        so_setsockopt(curlwp, peer.so, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof(on));
        for (const auto &one : settings)
            so_setsockopt(curlwp, peer.so, IPPROTO_TCP, one.name, &one.value, sizeof(one.value));
        if (sent_all) {
            const socket_guard guard(peer.so);
            soshutdown(peer.so, SHUT_WR);
        }
        peer.say({.ack = sent_all});
        const auto asked_within = [&](int seconds, bool answers) {
            unsigned questions = 0;
            for (int i = 0; i < 2 * seconds && peer.tp(); i++) {
                peer.link.forget();
                kpause("tcptest", false, hz / 2, nullptr);
                questions += peer.link.count;
                if (peer.link.count && answers)
                    peer.say({.ack = sent_all});
            }
            return questions;
        };
        const unsigned often = asked_within(8, true), rarely = asked_within(8, false);
        KCHECK(often >= 6 && often <= 8);
        KCHECK(rarely == 2 && peer.tp());
        asked_within(3, false);
        KCHECK(!peer.tp());
        KCHECK_EQ(peer.so->so_lasterror, ETIMEDOUT);
    }
}

static void connect_for_large_segments(tcp_peer &peer)
{
    static constexpr std::uint8_t mss[] = {TCPOPT_MAXSEG, TCPOLEN_MAXSEG, 1460 >> 8, 1460 & 255};

    peer.connect({.flags = TH_SYN | TH_ACK, .options = mss, .options_length = sizeof(mss)});
}

static void write_large_segment(tcp_peer &peer)
{
    connect_for_large_segments(peer);
    peer.write(1460);
}

/* What is larger than fits through a tunnel may vanish on its way here, so nobody is to send it. */
KTEST(segments_fit_the_interface)
{
    tcp_peer peer;
    const int largest = std::exchange(in_maxmtu, 1500); /* another interface's */

    peer.link->if_mtu = 1400;
    peer.begin_connect();
    const std::uint8_t *mss = peer.link.last().option(TCPOPT_MAXSEG);
    KREQUIRE(mss != nullptr);
    KCHECK_EQ(mss[2] << 8 | mss[3], 1360);
    in_maxmtu = largest;
}

static void tell_of_smaller_path(tcp_peer &peer, tcp_seq about, int mtu) REQUIRES(softnet_lock)
{
    tell(peer, PRC_MSGSIZE, about, mtu);
}

/*
 * Three time-outs tell that large segments vanish, also where small ones have got through. Had
 * large ones done so before, it may only have been an outage, and they are tried again; but not for
 * ever.
 */
KTEST(large_segments_vanish)
{
    for (const bool arrived : {false, true}) {
        tcp_peer peer;
        int sent = 0;
        const auto write = [&](int length) {
            peer.write(length);
            sent += length;
        };

        connect_for_large_segments(peer);
        peer.tp()->t_flags |= TF_NODELAY;
        for (int i = 0; i < 3; i++)
            write(700);
        peer.say({.ack = sent});
        if (arrived) {
            write(1600); /* a full one, and a small one behind it */
            peer.say({.ack = sent});
        }
        for (int outage = 0; outage <= arrived; outage++) {
            write(1460);
            for (int i = 0; i < 3; i++) {
                KCHECK(peer.tp()->t_mtudisc);
                peer.run_out(TCPT_REXMT);
            }
            KCHECK(!peer.tp()->t_mtudisc);
            peer.say({.ack = sent});
            for (int i = 0; i < 5; i++) {
                write(700);
                peer.say({.ack = sent});
            }
            KCHECK_EQ(peer.tp()->t_mtudisc, outage < arrived);
        }
    }
}

KTEST(path_becomes_smaller)
{
    tcp_peer peer;

    write_large_segment(peer);
    const mutex_guard guard(*softnet_lock);
    tell_of_smaller_path(peer, peer.expected + 5000u, 1000);
    KCHECK_EQ(peer.link.count, 0);
    tell_of_smaller_path(peer, peer.expected, 1000);
    KREQUIRE(peer.link.count >= 1);
    KCHECK_EQ(peer.link.seen[0].seq().number, peer.expected.number);
    KCHECK_EQ(peer.link.seen[0].length, 960);
}

/*
 * Each connection on it sends two segments again. Of very many, only some do, and only once. Those
 * that have nothing on its way do not count, and find out when they send.
 */
KTEST(path_of_many_becomes_smaller)
{
    static constexpr struct {
        unsigned others, one_in, resent, then; /* one in so many has something on its way */
    } cases[] = {{20, 1, 42, 42}, {200, 1, 258, 2}, {200, 10, 42, 42}};
    static socket *others[200];

    for (const auto &one : cases) {
        tcp_peer peer;
        write_large_segment(peer);
        socket *const oldest = peer.so;
        const std::uint16_t port = peer.host_port;
        const tcp_seq expected = peer.expected;
        for (unsigned i = 0; i < one.others; i++) {
            write_large_segment(peer);
            if (i % one.one_in != 0)
                peer.say({.ack = 1460});
            others[i] = peer.so;
        }
        {
            const mutex_guard guard(*softnet_lock);
            peer.host_port = port;
            tcp_now++;
            tell_of_smaller_path(peer, expected, 1000);
            KCHECK_EQ(peer.link.count, one.resent);
            tell_of_smaller_path(peer, expected, 900);
            KCHECK_EQ(peer.link.count, one.then);
        }
        for (unsigned i = 0; i < one.others; i++) {
            peer.so = others[i];
            if (i % one.one_in != 0) {
                peer.write(1460);
                KCHECK_EQ(peer.link.seen[0].length, 860);
            }
            peer.abandon();
        }
        peer.so = oldest;
    }
}

/* The peer's clock tells old segments from new ones, and comes back to it. */
KTEST(segments_of_another_time)
{
    tcp_peer peer;
    const auto echoed = [&] {
        const std::uint8_t *option = peer.link.last().option(TCPOPT_TIMESTAMP);
        return option ? std::uint32_t(*reinterpret_cast<const be32 *>(option + 6)) : 0;
    };

    peer.begin_connect();
    peer.say_at(1000, {.flags = TH_SYN | TH_ACK});
    peer.next += 1;
    peer.say_at(1001, {.length = 10});
    peer.say_at(1005, {.seq = 10, .length = 10});
    KCHECK_EQ(peer.readable(), 20);
    KCHECK_EQ(echoed(), 1001); /* of the first that was not answered yet */
    peer.say_at(999, {.seq = 20, .length = 10});
    KCHECK_EQ(peer.readable(), 20);
    KCHECK_EQ(peer.link.count, 1);
    peer.say_at(1006, {.seq = 20, .length = 10});
    KCHECK_EQ(peer.readable(), 30);
}

/*
 * The peer may remember the last connection from this port, and what its clock said. It may also
 * ignore whatever comes without a time.
 */
KTEST(time_stamps_go_on)
{
    std::uint32_t last = 0;
    const auto told = [](const tcp_peer &peer) {
        const std::uint8_t *option = peer.link.last().option(TCPOPT_TIMESTAMP);
        return option ? std::uint32_t(*reinterpret_cast<const be32 *>(option + 2)) : 0;
    };

    for (int connection = 0; connection < 3; connection++) {
        tcp_peer peer;
        peer.begin_connect();
        KCHECK_EQ(peer.tp()->t_rexmt_cur, 2);
        KCHECK(connection == 0 || told(peer) - last - 1 < 10);
        peer.say_at(1000, {.flags = TH_SYN | TH_ACK});
        tcp_now += 5;
        peer.link.forget();
        {
            const mutex_guard guard(*softnet_lock);
            tcp_probe(peer.tp());
        }
        KREQUIRE(peer.link.count == 1);
        last = told(peer);
        KCHECK_EQ(last, tcp_now - peer.tp()->ts_timebase);
    }
    KCHECK(last > 1000); /* which would tell how long the system has run */
}

/* That SYNs got lost says that answers may be slow, but nothing of windows or sizes. */
KTEST(answer_after_several_syns)
{
    tcp_peer peer;

    peer.begin_connect();
    const int threshold = peer.tp()->snd_ssthresh;
    for (int i = 0; i < 4; i++) {
        peer.run_out(TCPT_REXMT);
        KCHECK(peer.link.count == 1 && peer.link.last().is(TH_SYN));
        KCHECK_EQ(peer.tp()->t_rexmt_cur, 4 << i);
    }
    peer.say({.flags = TH_SYN | TH_ACK});
    KCHECK_EQ(peer.tp()->t_rexmt_cur, 6);
    KCHECK_EQ(peer.tp()->snd_cwnd, peer.tp()->t_peer_mss);
    KCHECK_EQ(peer.tp()->snd_ssthresh, threshold);
    KCHECK(peer.tp()->t_mtudisc);
}

/* Nobody answers: each time it takes twice as long, and in the end that is an error. */
KTEST(no_answer)
{
    tcp_peer peer;

    peer.connect();
    peer.write(10);
    peer.say({.ack = 10});
    KCHECK(!tcp_timer_armed(peer.tp(), TCPT_REXMT));
    peer.write(100);
    for (int time = peer.tp()->t_rexmt_cur, i = 0; i < TCP_MAXRXTSHIFT; i++) {
        peer.run_out(TCPT_REXMT);
        KCHECK_EQ(peer.link.count, 1);
        KCHECK_EQ(peer.link.last().length, 100);
        time = min(2 * time, TCPTV_REXMTMAX);
        if (i < 3)
            KCHECK_EQ(peer.tp()->t_rexmt_cur, time);
    }
    peer.run_out(TCPT_REXMT);
    KCHECK(!peer.tp());
    KCHECK_EQ(peer.so->so_lasterror, ETIMEDOUT);
}

/* Nothing arrives at once, but all does when it is sent again. */
KTEST(late_answers)
{
    tcp_peer peer;

    peer.connect();
    for (int sent = 100; sent < 200 * TCP_MAXRXTSHIFT; sent += 100) {
        peer.write(100);
        peer.run_out(TCPT_REXMT);
        peer.say({.ack = sent});
        KREQUIRE(peer.tp() != nullptr);
    }
    KCHECK(peer.tp()->t_mtudisc);
}

/* The same, and each time somebody presses the interrupt key before the answer comes. */
KTEST(late_answers_to_urgent_data)
{
    tcp_peer peer;
    char key = 3;

    peer.connect();
    for (int round = 1; round < 2 * TCP_MAXRXTSHIFT; round++) {
        buffer_uio u(UIO_WRITE, &key, 1, 0);
        peer.write(100);
        peer.run_out(TCPT_REXMT);
        KCHECK_EQ(sosend(peer.so, {.uio = &u, .flags = MSG_OOB | MSG_DONTWAIT}), 0);
        peer.say({.ack = round * 101});
        KREQUIRE(peer.tp() != nullptr);
    }
    KCHECK(peer.tp()->t_mtudisc);
}

/* What the peer may send never becomes less, and an acknowledgement may have been overtaken. */
KTEST(windows_and_late_segments)
{
    tcp_peer peer;
    tcp_seq edge(0);

    peer.connect();
    edge = peer.link.last().ack() + std::uint32_t(peer.link.last().th.th_win);
    peer.write(500);
    peer.say({.ack = 500});
    for (int got = 0; got < 30000; got += 1000) {
        peer.say({.seq = got, .ack = got % 500, .length = 1000});
        KCHECK_EQ(peer.readable(), got + 1000);
        if (peer.link.count == 0)
            continue;
        const seen_segment &s = peer.link.last();
        const tcp_seq told = s.ack() + std::uint32_t(s.th.th_win);
        KCHECK(told >= edge);
        edge = told;
    }
}

/* Pieces of a stream that overlap in all ways are put together as it was. */
KTEST(random_pieces)
{
    constexpr int TOTAL = 20000;
    static char data[TOTAL];
    tcp_peer peer;

    peer.connect();
    for (int i = 0; i < 3000 && peer.readable() < TOTAL; i++) {
        const int from = max(int(ktest_random() % (TOTAL + 1400)) - 1400, 0);
        const int length = min(1 + int(ktest_random() % 1400), TOTAL - from);
        peer.say({.seq = from, .length = length});
    }
    KCHECK_EQ(peer.readable(), TOTAL);
    buffer_uio u(UIO_READ, data, sizeof(data), 0);
    KCHECK_EQ(soreceive(peer.so, {.uio = &u}), 0);
    unsigned wrong = 0;
    for (unsigned i = 0; i < TOTAL; i++)
        wrong += data[i] != tcp_peer::byte_at(peer.next + i);
    KCHECK_EQ(wrong, 0);
}

/* Old segments without data may be questions whether this side lives, or the peer's own answers. */
KTEST(no_endless_answers)
{
    tcp_peer peer;
    unsigned answers = 0;

    peer.connect();
    tcp_now++;
    for (int i = 0; i < 10; i++) {
        peer.say({.seq = -1});
        answers += peer.link.count;
    }
    KCHECK_EQ(answers, 1);
    tcp_now++;
    peer.say({.seq = -1});
    KCHECK_EQ(peer.link.count, 1);
    peer.say({.seq = -1, .length = 1});
    KCHECK_EQ(peer.link.count, 1);
}

/* A router marks a packet instead of losing it: its sender is told, and slows down. RFC 3168 */
KTEST(marked_packets)
{
    constexpr unsigned CAPABLE = 2, MARKED = 3;
    tcp_peer peer;

    tcp_do_ecn = 1;
    peer.begin_connect();
    KCHECK(peer.link.last().is(TH_SYN | TH_ECE | TH_CWR));
    peer.say({.flags = TH_SYN | TH_ACK | TH_ECE});
    peer.next += 1;
    tcp_do_ecn = 0;

    peer.say({.length = 100, .tos = MARKED});
    peer.say({.seq = 100, .length = 100, .tos = CAPABLE});
    KCHECK(peer.link.last().is(TH_ACK | TH_ECE));
    peer.say({.flags = TH_ACK | TH_CWR, .seq = 200, .length = 100, .tos = CAPABLE});
    peer.say({.seq = 300, .length = 100, .tos = CAPABLE});
    KCHECK(peer.link.last().is(TH_ACK));

    peer.next += 400;
    const int window = peer.tp()->snd_cwnd;
    peer.write(1000);
    KCHECK_EQ(peer.link.last().tos, CAPABLE);
    peer.say({.flags = TH_ACK | TH_ECE, .ack = 1000});
    KCHECK(peer.tp()->snd_cwnd < window);
    peer.write(1000);
    KCHECK(peer.link.seen[0].is(TH_ACK | TH_CWR));
}

/* Where all new sockets linger, they do so for a time: none at all would reset the connection. */
KTEST(new_sockets_linger_if_that_is_set)
{
    socket *so;
    sockopt option(SOL_SOCKET, SO_LINGER, sizeof(linger));

    sooptions = SO_LINGER;
    const int error = socreate({.domain = AF_INET, .type = SOCK_STREAM}, &so);
    sooptions = 0;
    KREQUIRE(error == 0);
    KCHECK_EQ(sogetopt(so, &option), 0);
    KCHECK_EQ(static_cast<const linger *>(option.opt_data)->l_linger, 120);
    soclose(so);
}
