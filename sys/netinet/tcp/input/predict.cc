/*
 * What most segments are: the next data, or the acknowledgement of data on its way, with nothing
 * else to it.
 */
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "netinet/tcp/congestion/congctl.h"
#include "netinet/tcp/input/segment.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/timer.h"

// Handles the plain segment of an established connection without the longer way through the other
// steps. tcp_predict() asks predicted() first, which changes nothing, so after GO_ON tcp_process()
// can carry on as if nothing had been tried. Otherwise tcp_believe() notes what the options say,
// take_ack() releases what the peer has, take_next_data() gives new data to the socket, and one
// call of tcp_output() at the end serves both. The mbuf is used up only if there was data; a bare
// acknowledgement leaves it to the caller, with DROP.
static void take_ack(tcpcb *tp, const tcp_segment &seg, int acked) REQUIRES(softnet_lock)
{
    tcp_statinc(TCP_STAT_PREDICTED_ACKS);
    tcp_statinc(TCP_STAT_RCVD_ACKS);
    tcp_statadd(TCP_STAT_ACKED_BYTES, unsigned(acked));
    tcp_sample_rtt(tp, seg);
    tp->t_dupack_count = tp->t_timeouts = 0;
    if (tp->snd_cwnd < tp->snd_wnd)
        tp->t_congctl->newack(tp, seg.ack);
    tcp_drop_acked(tp, acked, seg.ack);
    tp->snd_una = tp->snd_fack = tp->snd_wl2 = seg.ack;
    tp->snd_high = max(tp->snd_high, seg.ack);
    if (tp->snd_una == tp->snd_max)
        tcp_timer_disarm(tp, TCPT_REXMT);
    else if (!tcp_timer_armed(tp, TCPT_PERSIST))
        tcp_timer_arm(tp, TCPT_REXMT, unsigned(tp->t_rexmt_cur));
}

/*
 * In the time of one tick there and back, so much came that the program could hardly have had more
 * on its way: the buffer is what holds the peer back. Without time stamps, it is one tick here.
 */
static void grow_receive_buffer(tcpcb *tp, const tcp_segment &seg) REQUIRES(softnet_lock)
{
    sockbuf *sb = &tcp_socket(tp)->so_rcv;
    const auto size = int(sb->sb_highwater);
    const std::uint32_t now = seg.options.ts_present ? seg.options.ts_ecr : tcp_now;

    if (!seg.options.ts_present && tp->rcv_autosize_ts == 0)
        tp->rcv_autosize_ts = now;
    if (!tcp_do_autorcvbuf || !(sb->sb_flags & SB_AUTOGROW) || now == 0 || tp->rcv_autosize_ts == 0)
        return;
    const int later = tcp_seq(now) - tcp_seq(tp->rcv_autosize_ts);
    // Still the same tick, or an older echo: go on counting. The segment that ends the measurement
    // is not counted itself.
    if (later <= 0) {
        tp->rcv_autosize_bytes += seg.length;
        return;
    }
    // With a size of 32768, more than 28672 bytes must have come; the buffer then at least
    // doubles, unless tcp_autorcvbuf_max cuts that short. If the space is refused, SB_AUTOGROW
    // goes, so it is not tried again.
    if (later == 1 && tp->rcv_autosize_bytes > size / 8 * 7 && size < tcp_autorcvbuf_max &&
        !sbreserve(sb, unsigned(min(size + max(size, tcp_autorcvbuf_inc), tcp_autorcvbuf_max)),
                   sb->sb_so))
        sb->sb_flags &= ~SB_AUTOGROW;
    tp->rcv_autosize_ts = 0;
    tp->rcv_autosize_bytes = 0;
}

static void take_next_data(tcpcb *tp, const tcp_segment &seg) REQUIRES(softnet_lock)
{
    socket *so = tcp_socket(tp);

    tcp_statinc(TCP_STAT_PREDICTED_DATA);
    tcp_statinc(TCP_STAT_RCVD_DATA);
    tcp_statadd(TCP_STAT_RCVD_BYTES, unsigned(seg.length));
    grow_receive_buffer(tp, seg);
    tp->rcv_nxt = tp->rcv_up = seg.end();
    tp->snd_wl1 = seg.seq;
    // Nobody will read the data, but rcv_nxt has moved past it, so it is acknowledged all the
    // same.
    if (so->so_state & SS_NOMORERECV) {
        m_freem(seg.m);
    } else {
        m_adj(seg.m, seg.strip);
        sbappendstream(&so->so_rcv, seg.m);
        sorwakeup(so);
    }
    tcp_setup_ack(tp, seg);
}

/* Is that all there is to it? */
static bool predicted(const tcpcb *tp, const tcp_segment &seg, int acked) REQUIRES(softnet_lock)
{
    if (tp->t_state != TCPS_ESTABLISHED || (seg.flags & ~TH_PUSH) != TH_ACK ||
        seg.seq != tp->rcv_nxt || seg.window == 0 || seg.window != tp->snd_wnd ||
        tp->snd_nxt != tp->snd_max || tp->rcv_up > tp->rcv_nxt ||
        (seg.options.ts_present && seg.options.ts_val < tp->ts_recent))
        return false;
    // Neither new data nor a new acknowledgement means a repeated one, which has to take the
    // longer way.
    if (acked < 0 || seg.ack > tp->snd_max || (acked == 0 && seg.length == 0))
        return false;
    if (acked > 0 && (tp->t_rexmt_shift > 0 || tp->t_partial_acks >= 0))
        return false;
    // Data may pass `segq` by only while that is empty, or it could miss entries that it touches
    // or overlaps. A bare acknowledgement does not care.
    return seg.length == 0 || (tp->segq.empty() && seg.length <= tcp_receive_room(tp));
}

disposition tcp_predict(tcpcb *tp, tcp_segment *seg)
{
    const int acked = seg->ack - tp->snd_una;
    const bool data = seg->length > 0;

    if (!predicted(tp, *seg, acked))
        return GO_ON;
    tcp_believe(tp, seg);
    if (acked > 0)
        take_ack(tp, *seg, acked);
    if (data)
        take_next_data(tp, *seg);
    if (tp->t_flags & TF_ACK_NOW || (acked > 0 && tcp_socket(tp)->so_snd.sb_cc))
        tcp_output(tp);
    return data ? CONSUMED : DROP;
}
