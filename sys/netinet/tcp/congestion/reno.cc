/*
 * Reno, and NewReno, RFC 6582, which ends a recovery only when all losses of an episode are mended.
 */
#include "lib/libkern/minmax.h"
#include "netinet/tcp/congestion/congctl_impl.h"
#include "netinet/tcp/sack.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/timer.h"

// Sets the congestion window and the slow start threshold for Reno and NewReno, and lends its
// helpers to other algorithms. A fast retransmit lowers both, notes in `snd_recover` how far had
// been sent, and sends the missing segment again. `t_partial_acks` is negative outside a recovery
// and counts from 0 within one. Reno ends the recovery at the next new acknowledgement, NewReno
// only at one that reaches `snd_recover`. Growth is computed from `snd_una`, so it has to run
// before that moves.
int tcp_largest_window(const tcpcb *tp)
{
    return TCP_MAXWIN << tp->snd_scale;
}

/* Whole segments, and two of them in any case. */
static int part_of_window(const tcpcb *tp, int numerator, int denominator)
{
    const auto part = int(std::int64_t{min(tp->snd_wnd, tp->snd_cwnd)} * numerator / denominator);

    // With segments of 1460, half of 14600 is 7300, which is five segments. Half of 4380 is 2190,
    // which rounds down to one and is raised to two, 2920.
    return max(part / tp->t_seg_size, 2) * tp->t_seg_size;
}

static void tell_peer_of_reduction(tcpcb *tp)
{
    if (tp->t_flags & TF_ECN_ENABLED)
        tp->t_flags |= TF_ECN_SEND_CWR;
}

void tcp_reduce_window(tcpcb *tp, int numerator, int denominator)
{
    tp->snd_recover = tp->snd_max;
    // With both equal, the window is no longer below the threshold, so it grows slowly from here.
    tp->snd_ssthresh = tp->snd_cwnd = part_of_window(tp, numerator, denominator);
    tell_peer_of_reduction(tp);
}

// Leaves the threshold alone. Whoever wants it from the old window must compute it first, as that
// is gone afterwards.
void tcp_note_timeout(tcpcb *tp)
{
    tp->snd_cwnd = tp->t_seg_size;
    tp->t_dupack_count = 0;
    tp->t_partial_acks = -1;
    tp->t_bytes_acked = 0;
    tell_peer_of_reduction(tp);
}

/* One segment from `ack` on, and then on from where one was. */
static void resend_first(tcpcb *tp, tcp_seq ack, int window) REQUIRES(softnet_lock)
{
    const tcp_seq next = tp->snd_nxt;

    tp->snd_nxt = ack;
    tp->snd_cwnd = window;
    tcp_output(tp);
    // Sending may have gone further than before or stopped short; the later place counts, so that
    // what follows is not sent twice.
    tp->snd_nxt = max(tp->snd_nxt, next);
}

static void forget_timing(tcpcb *tp)
{
    tcp_timer_disarm(tp, TCPT_REXMT);
    // An answer to a segment sent twice does not tell which of the two it means, so it is not
    // timed.
    tp->t_rtt_start = 0;
}

// The window must have been reduced before this, since the branch without SACK builds on the new
// threshold.
void tcp_do_fast_retransmit(tcpcb *tp, tcp_seq ack)
{
    tcp_sack_presume_lost(tp, ack);
    tp->t_partial_acks = 0;
    forget_timing(tp);
    if (tp->t_flags & TF_SACK_ENABLED) {
        tp->sack_newdata = tp->snd_nxt;
        /* Half of what was on its way, less what is: up to `snd_fack` all is there or lost. */
        tp->snd_cwnd = max(tp->t_seg_size, (tp->snd_max - ack) / 2 - (tp->snd_max - tp->snd_fack));
        tp->t_dupack_count = tcprexmtthresh;
        tcp_output(tp);
    } else {
        resend_first(tp, ack, tp->t_seg_size);
        // Each duplicate tells that a segment has left the network, so another may follow: a
        // threshold of 7300 and three duplicates give 7300 + 3 * 1460 = 11680.
        tp->snd_cwnd = tp->snd_ssthresh + tp->t_seg_size * tp->t_dupack_count;
    }
}

void tcp_leave_recovery(tcpcb *tp, tcp_seq ack)
{
    tp->t_bytes_acked = 0;
    tp->t_dupack_count = 0;
    tp->t_partial_acks = -1;
    tp->snd_fack = max(tp->snd_fack, ack);
}

static bool tcp_reno_fast_retransmit(tcpcb *tp, tcp_seq ack) REQUIRES(softnet_lock)
{
    tcp_reduce_window(tp, 1, 2);
    tcp_do_fast_retransmit(tp, ack);
    return false;
}

void tcp_reno_slow_retransmit(tcpcb *tp)
{
    // Only the first timeout in a row sees the window of the loss. At the second it is one
    // segment, and the threshold would drop to the minimum of two.
    if (tp->t_timeouts == 1)
        tp->snd_ssthresh = part_of_window(tp, 1, 2);
    tcp_note_timeout(tp);
}

static void tcp_reno_fast_retransmit_newack(tcpcb *tp, tcp_seq ack)
{
    if (tp->t_partial_acks < 0) {
        tp->t_dupack_count = 0;
        return;
    }
    // Takes back what the duplicates had added.
    tp->snd_cwnd = min(tp->snd_cwnd, tp->snd_ssthresh);
    tcp_leave_recovery(tp, ack);
}

/* By the bytes that arrived, RFC 3465. */
static int growth_by_bytes(tcpcb *tp, int acked)
{
    const int segment = tp->t_seg_size;

    if (tp->snd_cwnd < tp->snd_ssthresh) {
        // Two segments for one acknowledgement only while nothing is being sent again: 4000 bytes
        // acknowledged then add 2920, not 4000.
        const bool aggressive = tcp_abc_aggressive && tp->snd_nxt == tp->snd_max;
        return min(aggressive ? 2 * segment : segment, acked);
    }
    tp->t_bytes_acked += acked;
    // One segment for each full window acknowledged. At 8760 the sixth acknowledgement of 1460
    // bytes adds one, and anything beyond the window is kept for the next round.
    if (tp->t_bytes_acked < tp->snd_cwnd)
        return 0;
    tp->t_bytes_acked -= tp->snd_cwnd;
    return segment;
}

static int growth_by_acks(const tcpcb *tp)
{
    const int segment = tp->t_seg_size;

    // In slow growth each acknowledgement adds a share: 1460 * 1460 / 14600 = 146 bytes, so about
    // ten of them make a segment.
    return tp->snd_cwnd < tp->snd_ssthresh ? segment
                                           : int(std::int64_t{segment} * segment / tp->snd_cwnd);
}

void tcp_reno_newack(tcpcb *tp, tcp_seq ack)
{
    const int growth = tcp_do_abc ? growth_by_bytes(tp, ack - tp->snd_una) : growth_by_acks(tp);

    tp->snd_cwnd = min(tp->snd_cwnd + growth, tcp_largest_window(tp));
}

void tcp_reno_congestion_exp(tcpcb *tp)
{
    tcp_reduce_window(tp, 1, 2);
}

static bool tcp_newreno_fast_retransmit(tcpcb *tp, tcp_seq ack) REQUIRES(softnet_lock)
{
    if (ack < tp->snd_high) {
        /* They answer what was sent again without need after a timeout. */
        tp->t_dupack_count = 0;
        return true;
    }
    return tcp_reno_fast_retransmit(tp, ack);
}

/* The next loss begins where this acknowledgement ends. */
static void go_on_mending(tcpcb *tp, tcp_seq ack) REQUIRES(softnet_lock)
{
    const int acked = ack - tp->snd_una;
    const int window = tp->snd_cwnd;

    /* What is next may only be late: the peer tells if something behind it comes first. */
    if (!tp->t_tells_blocks || tp->snd_max == tp->snd_recover)
        tcp_sack_presume_lost(tp, ack);
    tp->t_partial_acks++;
    forget_timing(tp);
    if (tp->t_flags & TF_SACK_ENABLED) {
        // An acknowledgement of three segments or more, 4380 bytes at 1460 each, makes room for
        // two; a smaller one for one.
        const int segments = acked / tp->t_seg_size < 3 ? 1 : 2;
        /* `snd_nxt` goes back when the window closes. */
        tp->snd_cwnd = tcp_sack_output(tp).bytes + max(tp->snd_nxt - tp->sack_newdata, 0) +
                       segments * tp->t_seg_size;
        tcp_output(tp);
    } else {
        // `snd_una` has not moved yet, so the window must span the acknowledged bytes as well to
        // leave room for one segment behind them.
        resend_first(tp, ack, tp->t_seg_size + acked);
        // What was acknowledged is no longer on its way: from 11680, with 2920 acknowledged, 8760
        // + 1460 = 10220 remain.
        tp->snd_cwnd = max(window - acked, 0) + tp->t_seg_size;
    }
}

// Below `snd_recover` another loss of the same episode is mended; from there on the recovery ends.
// With a threshold of 7300 and 2000 bytes still on their way, the window becomes 3460.
void tcp_newreno_fast_retransmit_newack(tcpcb *tp, tcp_seq ack)
{
    if (tp->t_partial_acks < 0) {
        tp->t_dupack_count = 0;
    } else if (ack < tp->snd_recover) {
        go_on_mending(tp, ack);
    } else {
        /* No burst when little is on its way. */
        tp->snd_cwnd = min(tp->snd_ssthresh, (tp->snd_max - ack) + tp->t_seg_size);
        tcp_leave_recovery(tp, ack);
    }
}

static void tcp_newreno_newack(tcpcb *tp, tcp_seq ack)
{
    // During a recovery the window is set by the functions above, and growth would upset their
    // sums.
    if (tp->t_partial_acks < 0)
        tcp_reno_newack(tp, ack);
}

constinit const tcp_congctl tcp_reno_ctl = {
    .fast_retransmit = tcp_reno_fast_retransmit,
    .slow_retransmit = tcp_reno_slow_retransmit,
    .fast_retransmit_newack = tcp_reno_fast_retransmit_newack,
    .newack = tcp_reno_newack,
    .congestion_exp = tcp_reno_congestion_exp,
    .whole_window = true,
};

// Timeouts and other signs of congestion are handled as in Reno. `whole_window` is left out and
// therefore false.
constinit const tcp_congctl tcp_newreno_ctl = {
    .fast_retransmit = tcp_newreno_fast_retransmit,
    .slow_retransmit = tcp_reno_slow_retransmit,
    .fast_retransmit_newack = tcp_newreno_fast_retransmit_newack,
    .newack = tcp_newreno_newack,
    .congestion_exp = tcp_reno_congestion_exp,
};
