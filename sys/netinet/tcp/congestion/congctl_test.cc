/* Windows of connections that lose something, and of those that do not. */
#include "abi/errno.h"
#include "kern/sched/switch.h"
#include "kern/sysctl/sysctl.h"
#include "kern/test/ktest.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "netinet/tcp/congestion/congctl.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/test_peer.h"
#include "netinet/tcp/timer.h"

static constexpr int SEGMENT = 1460;

/* As if so many bytes were on their way. */
static tcpcb *with_window(tcp_peer &peer, const char *algorithm, int window)
{
    static constexpr std::uint8_t mss[] = {TCPOPT_MAXSEG, TCPOLEN_MAXSEG, 1460 >> 8, 1460 & 255};

    peer.connect({.flags = TH_SYN | TH_ACK, .options = mss, .options_length = sizeof(mss)});
    tcpcb *tp = peer.tp();
    KCHECK_EQ(tcp_congctl_select(tp, algorithm), 0);
    tp->t_seg_size = SEGMENT;
    tp->snd_cwnd = window;
    tp->snd_wnd = 60000;
    return tp;
}

KTEST(window_after_a_loss)
{
    static constexpr struct {
        const char *algorithm;
        int before, after;
    } cases[] = {
        {"reno", 10 * SEGMENT, 5 * SEGMENT},
        {"newreno", 3 * SEGMENT, 2 * SEGMENT},
        {"cubic", 10 * SEGMENT, 8 * SEGMENT},
    };

    for (const auto &one : cases) {
        tcp_peer peer;
        tcpcb *tp = with_window(peer, one.algorithm, one.before);
        tp->t_congctl->congestion_exp(tp);
        KCHECK_EQ(tp->snd_cwnd, one.after);
        KCHECK_EQ(tp->snd_ssthresh, one.after);
        tp->t_congctl->slow_retransmit(tp);
        KCHECK_EQ(tp->snd_cwnd, SEGMENT);
    }
}

KTEST(window_without_losses)
{
    tcp_peer peer;
    tcpcb *tp = with_window(peer, "newreno", 4 * SEGMENT);

    tp->t_congctl->newack(tp, tp->snd_una + 4000u);
    KCHECK_EQ(tp->snd_cwnd, 6 * SEGMENT);
    tp->snd_ssthresh = tp->snd_cwnd;
    for (int i = 0; i < 6; i++)
        tp->t_congctl->newack(tp, tp->snd_una + unsigned(SEGMENT));
    KCHECK_EQ(tp->snd_cwnd, 7 * SEGMENT);
    tp->snd_cwnd = 65535;
    for (int i = 0; i < 100; i++)
        tp->t_congctl->newack(tp, tp->snd_una + unsigned(SEGMENT));
    KCHECK_EQ(tp->snd_cwnd, 65535);
}

/* The rest follows the acknowledgements. Only Reno always sends all that it may. */
KTEST(segments_at_once)
{
    static constexpr struct {
        const char *algorithm;
        unsigned first, more;
    } cases[] = {{"newreno", 4, 4}, {"cubic", 4, 4}, {"reno", 12, 8}};

    for (const auto &one : cases) {
        tcp_peer peer;
        with_window(peer, one.algorithm, 20 * SEGMENT);
        peer.write(12 * SEGMENT);
        KCHECK_EQ(peer.link.count, one.first);
        peer.write(8 * SEGMENT);
        KCHECK_EQ(peer.link.count, one.more);
    }
}

/*
 * In each of these ways to write a request, all of it goes to a peer that acknowledges every second
 * segment at once. After that, small pieces wait for each other.
 */
KTEST(end_of_a_request)
{
    static constexpr int ways[][2] = {
        {5 * SEGMENT + 100}, {200, 2 * SEGMENT + 100}, {3 * SEGMENT, 100}, {8192, 8192}};

    for (const auto &pieces : ways) {
        tcp_peer peer;
        tcpcb *tp = with_window(peer, "newreno", 20 * SEGMENT);
        int written = 0, got = 0, segments = 0, acknowledged = 0;
        const auto take = [&] {
            for (unsigned i = 0; i < peer.link.count; i++) {
                got += peer.link.seen[i].length;
                if (++segments % 2 == 0)
                    acknowledged = got;
            }
        };

        tp->snd_small = tp->snd_max + 0x40000000u; /* 3 GB ago */
        for (const int piece : pieces) {
            if (piece == 0)
                continue;
            peer.write(piece);
            written += piece;
            take();
        }
        for (int said = 0; said < acknowledged; take()) {
            said = acknowledged;
            peer.say({.ack = said});
        }
        KCHECK_EQ(got, written);
        peer.write(100);
        peer.write(100);
        KCHECK_EQ(peer.link.count, 0);
    }
}

/* The window comes back to what was too large, slows down there, and goes on. */
KTEST(cubic_curve)
{
    tcp_peer peer;
    tcpcb *tp = with_window(peer, "cubic", 40 * SEGMENT);

    tp->t_srtt = 100 * 32 / 500; /* a tenth of a second */
    tp->t_congctl->congestion_exp(tp);
    int at_half = 0, at_plateau = 0, after = 0;
    /* (40 * 0.2 / 0.4)^(1/3) = 2.7 seconds until it is as large as before */
    for (int tenths = 0; tenths < 60; tenths++) {
        for (int sent = 0; sent < tp->snd_cwnd; sent += SEGMENT)
            tp->t_congctl->newack(tp, tp->snd_una + unsigned(SEGMENT));
        if (tenths == 13)
            at_half = tp->snd_cwnd / SEGMENT;
        if (tenths == 27)
            at_plateau = tp->snd_cwnd / SEGMENT;
        after = tp->snd_cwnd / SEGMENT;
        kpause("tcptest", false, hz / 10, nullptr);
    }
    KCHECK(at_half >= 36 && at_half <= 40);
    KCHECK(at_plateau >= 38 && at_plateau <= 41);
    KCHECK_EQ(after, 44); /* unless 65535 bytes are fewer */
}

/* On a short way the clock says little: the window grows with what arrives. */
KTEST(cubic_among_neighbours)
{
    tcp_peer peer;
    tcpcb *tp = with_window(peer, "cubic", 10 * SEGMENT);

    tp->t_srtt = 4;
    tp->t_congctl->congestion_exp(tp);
    for (int i = 0; i < 100; i++)
        tp->t_congctl->newack(tp, tp->snd_una + unsigned(SEGMENT));
    KCHECK_EQ(tp->snd_cwnd / SEGMENT, 11);
}

KTEST(algorithms_by_name)
{
    KCHECK(strcmp(tcp_congctl_avail, "reno newreno cubic") == 0);
    KCHECK(strcmp(tcp_congctl_global_name, "newreno") == 0);
    KCHECK_EQ(tcp_congctl_register("reno", &tcp_reno_ctl), EEXIST);
    KCHECK_EQ(tcp_congctl_select(nullptr, "vegas"), EINVAL);
    KCHECK_EQ(tcp_congctl_unregister("newreno"), EBUSY);
    KCHECK_EQ(tcp_congctl_unregister("vegas"), ENOENT);
    {
        tcp_peer peer;
        with_window(peer, "cubic", SEGMENT);
        KCHECK_EQ(tcp_congctl_unregister("cubic"), EBUSY);
    }
    KCHECK_EQ(tcp_congctl_unregister("cubic"), 0);
    KCHECK(strcmp(tcp_congctl_avail, "reno newreno") == 0);
    KCHECK_EQ(tcp_congctl_register("cubic", &tcp_cubic_ctl), 0);
}

KTEST(timeouts_follow_the_way_there_and_back)
{
    tcp_peer peer;
    tcpcb *tp = with_window(peer, "reno", SEGMENT);

    tp->t_srtt = tp->t_rttvar = 0;
    tcp_xmit_timer(tp, 1);
    KCHECK_EQ(tp->t_rexmt_cur, 3);
    for (int i = 0; i < 50; i++)
        tcp_xmit_timer(tp, 20);
    KCHECK(tp->t_rexmt_cur >= 22 && tp->t_rexmt_cur <= 24);
}

/*
 * Half of what was on its way when something got lost, however long the silence lasts after that.
 */
KTEST(several_timeouts_in_a_row)
{
    for (const char *algorithm : {"reno", "newreno", "cubic"}) {
        tcp_peer peer;
        tcpcb *tp = with_window(peer, algorithm, 10 * SEGMENT);
        const int after = strcmp(algorithm, "cubic") == 0 ? 8 * SEGMENT : 5 * SEGMENT;

        peer.write(10 * SEGMENT);
        for (int i = 0; i < 3; i++) {
            peer.run_out(TCPT_REXMT);
            KCHECK_EQ(tp->snd_ssthresh, after);
            KCHECK_EQ(tp->snd_cwnd, SEGMENT);
        }
    }
}

/* With no segment at all, nothing would ever be sent. */
KTEST(first_windows)
{
    constexpr int path[] = {CTL_NET, AF_INET, IPPROTO_TCP, 8};

    for (const int segments : {0, 11, 10, tcp_init_win}) {
        const int error =
            old_sysctl(path, 4, nullptr, nullptr, &segments, sizeof(segments), nullptr);
        KCHECK_EQ(error, segments == 0 || segments == 11 ? EINVAL : 0);
    }
}
