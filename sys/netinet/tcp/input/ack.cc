/* Acknowledgements: what has arrived at the peer, and what seems to be lost. */
#include "io/socket/socket.h"
#include "netinet/tcp/congestion/congctl.h"
#include "netinet/tcp/input/segment.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/timer.h"
#include "uvm/uio.h"

void tcp_sample_rtt(tcpcb *tp, const tcp_segment &seg)
{
    if (seg.rtt)
        tcp_xmit_timer(tp, seg.rtt - 1);
    else if (tp->t_rtt_start && seg.ack > tp->t_rtt_seq)
        tcp_xmit_timer(tp, int(tcp_now - tp->t_rtt_start));
}

/* Who has much more to send sleeps on, instead of filling up the buffer for every answer. */
static bool has_room_for_waiter(const sockbuf *sb) REQUIRES(lock_of(sb))
{
    return !sb->sb_unsent || is_watched(sb->sb_selrec) ||
           sbfreespace(sb) >=
               long(min<std::size_t>(sb->sb_unsent->uio_resid, sb->sb_highwater / 8));
}

/*
 * Where full segments arrived before, it may have been the way that was gone for a while, and not
 * they alone. Once it works again, they are tried once more.
 */
static void note_full_segments(tcpcb *tp, tcp_seq ack)
{
    if (tp->t_mtudisc) {
        tp->t_full_arrived |= tcp_on_its_way(tp, tp->snd_full) && tp->snd_full <= ack;
    } else if (tp->t_full_arrived && tp->t_rexmt_shift == 0) {
        tp->t_full_arrived = false;
        tp->t_mtudisc = true;
        tp->snd_full = tp->snd_una; /* what was sent until now is small */
    }
}

/* Bytes leave the send buffer. */
void tcp_drop_acked(tcpcb *tp, int bytes, tcp_seq ack)
{
    socket *so = tcp_socket(tp);

    if (tp->t_inoff - tp->t_lastoff < bytes)
        tp->t_lastm = nullptr;
    sbdrop(&so->so_snd, bytes);
    tp->t_inoff -= bytes;
    if (ack > tp->t_pmtud_th_seq)
        tp->t_flags &= ~TF_PMTUD_PENDING;
    tp->t_pmtud_mss_acked = max(tp->t_pmtud_mss_acked, bytes);
    note_full_segments(tp, ack);
    if (has_room_for_waiter(&so->so_snd))
        sowwakeup(so);
}

/* This side's SYN has arrived: the connection stands. */
void tcp_syn_acked(tcpcb *tp, const tcp_segment &seg)
{
    socket *so = tcp_socket(tp);

    tcp_statinc(TCP_STAT_ESTABLISHED);
    tcp_timer_disarm(tp, TCPT_REXMT);
    tcp_sample_rtt(tp, seg);
    if (tp->t_srtt == 0 && tp->t_flags & TF_SYN_RETRANSMITTED) {
        /* The answer may only have been slower than was expected. */
        tp->t_rttvar = 4 * TCPTV_SYN_LOST;
        tp->t_rexmt_cur = TCPTV_SYN_LOST;
        tp->t_rexmt_shift = 0;
    }
    tp->t_timeouts = 0;
    tp->snd_una = seg.ack;
    tp->snd_nxt = max(tp->snd_nxt, seg.ack);
    tp->snd_high = max(tp->snd_high, seg.ack);
    tp->snd_fack = max(tp->snd_fack, seg.ack);
    if (tcp_window_scaling(tp)) {
        tp->snd_scale = tp->requested_s_scale;
        tp->rcv_scale = tp->request_r_scale;
    }
    tcp_established(tp);
    soisconnected(so);
    /* The program may have had nothing to say. */
    if (so->so_state & SS_NOMORESEND)
        tcp_usrclosed(tp);
}

/*
 * The first two duplicate acknowledgements let one new segment go each, RFC 3042: where little is
 * on its way, nothing else would bring the third one.
 */
static void send_beyond_window(tcpcb *tp) REQUIRES(softnet_lock)
{
    const int window = tp->snd_cwnd;

    if (tp->t_partial_acks >= 0 || tp->snd_nxt != tp->snd_max)
        return;
    tp->snd_cwnd += tp->t_dupack_count * tp->t_seg_size;
    tcp_output(tp);
    tp->snd_cwnd = min(tp->snd_cwnd, window);
}

/* So far behind what is missing that it must be lost. */
static bool much_arrived(const tcpcb *tp, tcp_seq ack)
{
    return tp->t_flags & TF_SACK_ENABLED && tp->snd_fack - ack > tp->t_seg_size * tcprexmtthresh;
}

/* Nothing new, for the third time: something must be missing there. */
static disposition count_duplicate(tcpcb *tp, const tcp_segment &seg) REQUIRES(softnet_lock)
{
    const int threshold = tcprexmtthresh;

    tcp_statinc(TCP_STAT_DUPLICATE_ACKS);
    if (seg.ack != tp->snd_una || !tcp_timer_armed(tp, TCPT_REXMT)) {
        tp->t_dupack_count = 0;
        return GO_ON;
    }
    tp->t_dupack_count++;
    if (tp->t_partial_acks < 0 && (tp->t_dupack_count == threshold || much_arrived(tp, seg.ack)))
        return tp->t_congctl->fast_retransmit(tp, seg.ack) ? GO_ON : DROP;
    if (tp->t_dupack_count < threshold && (seg.news || !(tp->t_flags & TF_SACK_ENABLED)))
        send_beyond_window(tp);
    if (tp->t_dupack_count <= threshold)
        return GO_ON;
    /* Each one means that a segment has left the network. */
    tp->snd_cwnd = min(tp->snd_cwnd + tp->t_seg_size, TCP_MAXWIN << tp->snd_scale);
    tcp_output(tp);
    return DROP;
}

/* Whose window has changed may only have read something, unless more has arrived there. */
static disposition process_old_ack(tcpcb *tp, tcp_segment *seg) REQUIRES(softnet_lock)
{
    if (seg->length > 0 || seg->duplicate || seg->is(TH_FIN) ||
        (seg->window != tp->snd_wnd && !seg->news))
        return GO_ON;
    tcp_update_window(tp, seg);
    return count_duplicate(tp, *seg);
}

/* The peer has all that this side will ever send. */
static disposition process_fin_ack(tcpcb **place) LETS_GO(softnet_lock)
{
    tcpcb *tp = *place;
    socket *so = tcp_socket(tp);

    switch (tp->t_state) {
    case TCPS_FIN_WAIT_1:
        tp->t_state = TCPS_FIN_WAIT_2;
        if (so->so_state & SS_NOMORERECV) {
            soisdisconnected(so);
            if (tp->t_maxidle)
                tcp_timer_arm(tp, TCPT_2MSL, tp->t_maxidle);
        }
        return GO_ON;
    case TCPS_CLOSING:
        tcp_time_wait(tp);
        return GO_ON;
    case TCPS_LAST_ACK:
        *place = nullptr;
        tcp_close(tp);
        return DROP;
    default:
        return GO_ON;
    }
}

static disposition process_new_ack(tcpcb **place, tcp_segment *seg) LETS_GO(softnet_lock)
{
    tcpcb *tp = *place;
    const int acked = seg->ack - tp->snd_una;

    tcp_statinc(TCP_STAT_RCVD_ACKS);
    tcp_statadd(TCP_STAT_ACKED_BYTES, unsigned(acked));
    tp->t_congctl->fast_retransmit_newack(tp, seg->ack);
    tcp_relax_timeout(tp);
    tcp_sample_rtt(tp, *seg);
    if (seg->ack == tp->snd_max) {
        tcp_timer_disarm(tp, TCPT_REXMT);
        seg->needs_output = true;
    } else if (!tcp_timer_armed(tp, TCPT_PERSIST)) {
        tcp_timer_arm(tp, TCPT_REXMT, unsigned(tp->t_rexmt_cur));
    }
    tp->t_congctl->newack(tp, seg->ack);

    const auto buffered = int(tcp_socket(tp)->so_snd.sb_cc);
    const bool with_fin = acked > buffered;
    tcp_drop_acked(tp, min(acked, buffered), seg->ack);
    tp->snd_wnd = max(tp->snd_wnd - acked, 0);
    tp->snd_una = seg->ack;
    tp->snd_fack = max(tp->snd_fack, seg->ack);
    tp->snd_nxt = max(tp->snd_nxt, seg->ack);
    tp->snd_high = max(tp->snd_high, seg->ack);
    if (tp->t_left_on)
        tcp_note_progress(tp);
    /* More was lost while a loss was mended. If all else is there, no duplicate will follow. */
    if (tp->t_partial_acks < 0 && much_arrived(tp, seg->ack)) {
        tcp_update_window(tp, seg);
        tp->t_congctl->fast_retransmit(tp, seg->ack);
    }
    return with_fin ? process_fin_ack(place) : GO_ON;
}

disposition tcp_process_ack(tcpcb **place, tcp_segment *seg)
{
    tcpcb *tp = *place;

    if (tp->t_state == TCPS_SYN_RECEIVED) {
        tcp_syn_acked(tp, *seg);
        tp->snd_wl1 = seg->seq - 1u;
        seg->needs_output = true;
        return GO_ON;
    }
    return seg->ack > tp->snd_una ? process_new_ack(place, seg) : process_old_ack(tp, seg);
}
