/*
 * CUBIC, RFC 9438: after a loss the window rises steeply at first, goes slowly past the size that
 * was too large, and then looks for more. That depends on the time, not on how quick answers are.
 */
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"
#include "netinet/tcp/congestion/congctl_impl.h"

/* What is left of a window after a loss: 0.8. How steep the curve is: 0.4 segments/s^3. */
static constexpr int DECREASE = 4, DECREASE_OF = 5;
static constexpr std::int64_t STEEPNESS = 2, STEEPNESS_OF = 5;

static std::uint64_t milliseconds()
{
    timeval now;

    getmicrouptime(&now);
    return std::uint64_t(now.tv_sec) * 1000 + std::uint64_t(now.tv_usec) / 1000;
}

static int cube_root(std::uint64_t of)
{
    std::uint64_t root = 0;

    for (std::uint64_t bit = 1u << 20; bit; bit >>= 1) {
        const std::uint64_t larger = root + bit;
        if (larger * larger * larger <= of)
            root = larger;
    }
    return int(root);
}

/* Growth begins: how long until the window is again as large as before the loss? */
static void begin_epoch(tcpcb *tp, std::uint64_t now)
{
    const auto missing = std::uint64_t(max(tp->t_cubic_wmax - tp->snd_cwnd, 0));
    constexpr std::uint64_t CUBE_OF_SECOND = 1000000000 * STEEPNESS_OF / STEEPNESS;

    tp->t_cubic_epoch = now;
    tp->t_cubic_rise = cube_root(missing * CUBE_OF_SECOND / unsigned(tp->t_seg_size));
    tp->t_cubic_wmax = max(tp->t_cubic_wmax, tp->snd_cwnd);
    tp->t_cubic_reno = tp->snd_cwnd;
    tp->t_bytes_acked = 0;
}

/* The window that the curve has some time after growth began. */
static std::int64_t window_at(const tcpcb *tp, std::uint64_t time)
{
    constexpr std::int64_t LONGEST = 100000; /* by then it is as large as any */
    const std::int64_t distance = clamp(std::int64_t(time) - tp->t_cubic_rise, -LONGEST, LONGEST);
    const std::int64_t cube = distance * distance * distance / 1000;

    return tp->t_cubic_wmax + cube * STEEPNESS * tp->t_seg_size / (STEEPNESS_OF * 1000000);
}

/*
 * What Reno would have by now, if it gave up as little at a loss: 3 (1 - 0.8) / (1 + 0.8) = 1/3 of
 * a segment for each window that arrives, however short the way is.
 */
static int window_of_reno(tcpcb *tp, int acked)
{
    tp->t_bytes_acked += acked;
    if (tp->t_bytes_acked / 3 >= tp->snd_cwnd) {
        tp->t_bytes_acked -= 3 * tp->snd_cwnd;
        tp->t_cubic_reno += tp->t_seg_size;
    }
    return tp->t_cubic_reno;
}

static void tcp_cubic_newack(tcpcb *tp, tcp_seq ack)
{
    const unsigned rtt = unsigned(tp->t_srtt) * 500 / 32;
    const std::uint64_t now = milliseconds();

    if (tp->t_partial_acks >= 0)
        return;
    if (tp->snd_cwnd < tp->snd_ssthresh || rtt == 0)
        return tcp_reno_newack(tp, ack);
    if (tp->t_cubic_epoch == 0)
        begin_epoch(tp, now);

    const std::int64_t window = tp->snd_cwnd;
    const std::uint64_t time = now - tp->t_cubic_epoch;
    const std::int64_t friendly = window_of_reno(tp, ack - tp->snd_una);
    std::int64_t next = max(window, friendly);
    if (window_at(tp, time) >= friendly) {
        /* Towards what the curve has when answers to this come, in small steps. */
        const std::int64_t target = clamp(window_at(tp, time + rtt), window, window * 3 / 2);
        next = window + (target - window) * (ack - tp->snd_una) / window;
    }
    tp->snd_cwnd = int(min(next, std::int64_t{tcp_largest_window(tp)}));
}

static void tcp_cubic_congestion_exp(tcpcb *tp)
{
    const int window = tp->snd_cwnd;

    /* Smaller than last time: others want more. Leave it to them. */
    tp->t_cubic_wmax =
        window < tp->t_cubic_wmax
            ? int(std::int64_t{window} * (DECREASE_OF + DECREASE) / (2 * DECREASE_OF))
            : window;
    tp->t_cubic_epoch = 0;
    tcp_reduce_window(tp, DECREASE, DECREASE_OF);
}

static bool tcp_cubic_fast_retransmit(tcpcb *tp, tcp_seq ack) REQUIRES(softnet_lock)
{
    if (ack < tp->snd_high) {
        tp->t_dupack_count = 0;
        return true;
    }
    tcp_cubic_congestion_exp(tp);
    tcp_do_fast_retransmit(tp, ack);
    return false;
}

static void tcp_cubic_slow_retransmit(tcpcb *tp)
{
    if (tp->t_timeouts == 1)
        tcp_cubic_congestion_exp(tp);
    tp->t_cubic_wmax = 0; /* growth will begin from whatever is reached */
    tcp_note_timeout(tp);
}

constinit const tcp_congctl tcp_cubic_ctl = {
    .fast_retransmit = tcp_cubic_fast_retransmit,
    .slow_retransmit = tcp_cubic_slow_retransmit,
    .fast_retransmit_newack = tcp_newreno_fast_retransmit_newack,
    .newack = tcp_cubic_newack,
    .congestion_exp = tcp_cubic_congestion_exp,
};
