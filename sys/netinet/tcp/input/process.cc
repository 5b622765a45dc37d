/* A segment and its connection. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "netinet/tcp/congestion/congctl.h"
#include "netinet/tcp/input/segment.h"
#include "netinet/tcp/sack.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/timer.h"
#include "netinet/tcp/timewait/vtw.h"

/* The low bits of `ip_tos`. */
static constexpr std::uint8_t IPTOS_ECN_MASK = 0x3, IPTOS_ECN_ECT0 = 0x2, IPTOS_ECN_CE = 0x3;

void tcp_setup_ack(tcpcb *tp, const tcp_segment &seg)
{
    /*
     * Every second segment is acknowledged at once, and all while memory is short: a sender in this
     * machine may then have no room for the second one. Once this side has sent all, no data will
     * take the acknowledgement along, and the sender of a small piece may wait for it.
     */
    if (tp->t_flags & TF_DELAYED_ACK || m_have_much() ||
        ((tcp_ack_on_push || tp->t_state != TCPS_ESTABLISHED) && seg.is(TH_PUSH)))
        tp->t_flags |= TF_ACK_NOW;
    else
        tcp_delay_ack(tp);
}

/* Routers mark packets when they are nearly full. The receiver tells the sender, who slows down. */
static void notice_ecn(tcpcb *tp, const tcp_segment &seg) REQUIRES(softnet_lock)
{
    const unsigned mark = seg.ip->ip_tos & IPTOS_ECN_MASK;

    if (seg.is(TH_CWR))
        tp->t_flags &= ~TF_ECN_SEND_ECE;
    if (mark == IPTOS_ECN_ECT0)
        tcp_statinc(TCP_STAT_ECN_CAPABLE);
    if (mark == IPTOS_ECN_CE) {
        tp->t_flags |= TF_ECN_SEND_ECE;
        tcp_statinc(TCP_STAT_ECN_CONGESTION);
    }
    if (seg.is(TH_ECE) && tp->snd_una >= tp->snd_recover)
        tp->t_congctl->congestion_exp(tp);
}

/* How long ago was that sent which the segment answers, and one more? 0: not known. */
static int rtt_of(const tcpcb *tp, const tcp_opt_info &options)
{
    constexpr std::uint32_t LONGEST = 24u * 24 * 60 * 60 * 2;
    const std::uint32_t rtt = tcp_now + 1 - options.ts_ecr - tp->ts_timebase;

    return options.ts_present && options.ts_ecr && rtt <= LONGEST ? int(rtt) : 0;
}

static void take_timestamp(tcpcb *tp, const tcp_segment &seg)
{
    const int numbers = seg.length + ((seg.flags & (TH_SYN | TH_FIN)) != 0);

    /* Of what is acknowledged, the oldest: its sender wants to know how long that took. */
    if (!seg.options.ts_present || seg.seq > tp->last_ack_sent ||
        tp->last_ack_sent > seg.seq + std::uint32_t(numbers))
        return;
    tp->ts_recent_age = tcp_now;
    tp->ts_recent = seg.options.ts_val;
}

void tcp_believe(tcpcb *tp, tcp_segment *seg)
{
    /*
     * Half of all numbers are old ones, which makes them easy to guess. But who repeats his last
     * word, or asks whether this side lives, knows where that ended.
     */
    if (seg->seq + 1u < tp->rcv_nxt)
        return tcp_del_sackholes(tp, seg->ack);
    if (seg->options.sack)
        seg->news = tcp_sack_option(tp, seg->ack, seg->options.sack, seg->options.sack_count);
    tcp_del_sackholes(tp, seg->ack);
    tp->t_rcvtime = tcp_now;
    take_timestamp(tp, *seg);
    if (tp->t_flags & TF_ECN_ENABLED)
        notice_ecn(tp, *seg);
}

/* What the peer's SYN says of it. */
static void learn_from_syn(tcpcb *tp, const tcp_segment &seg) REQUIRES(softnet_lock)
{
    const tcp_opt_info &options = seg.options;

    if (options.wscale >= 0) {
        tp->t_flags |= TF_WSCALE_RECEIVED;
        tp->requested_s_scale = std::uint8_t(options.wscale);
    }
    if (options.sack_permitted && tcp_do_sack)
        tp->t_flags |= TF_SACK_OFFERED | TF_SACK_ENABLED;
    if (options.ts_present) {
        tp->t_flags |= TF_TSTAMP_RECEIVED;
        tp->ts_recent = options.ts_val;
        tp->ts_recent_age = tcp_now;
    }
    tp->t_rcvtime = tcp_now;
    tp->irs = seg.seq;
    tp->rcv_nxt = tp->rcv_adv = seg.seq + 1u;
    tcp_mss_from_peer(tp, options.maxseg);
    tp->snd_cwnd = tp->t_flags & TF_SYN_RETRANSMITTED ? tp->t_peer_mss
                                                      : tcp_initial_window(tp, tp->t_peer_mss);
    tcp_rmx_rtt(tp);
}

/* This side has asked for the connection. */
static disposition answer_to_syn(tcpcb **place, tcp_segment *seg) LETS_GO(softnet_lock)
{
    tcpcb *tp = *place;

    if (seg->is(TH_ACK) && (seg->ack <= tp->iss || seg->ack > tp->snd_max))
        return RESET;
    if (seg->is(TH_RST)) {
        if (seg->is(TH_ACK)) {
            *place = nullptr;
            tcp_drop(tp, ECONNREFUSED);
        }
        return DROP;
    }
    if (!seg->is(TH_SYN))
        return DROP;

    learn_from_syn(tp, *seg);
    if (seg->is(TH_ACK)) {
        if ((seg->flags & (TH_ECE | TH_CWR)) == TH_ECE && tcp_do_ecn) {
            tp->t_flags |= TF_ECN_ENABLED;
            tcp_statinc(TCP_STAT_ECN_AGREED);
        }
        tcp_syn_acked(tp, *seg);
    } else {
        tp->t_state = TCPS_SYN_RECEIVED; /* both have asked at the same time */
    }
    tp->t_flags |= TF_ACK_NOW;

    seg->flags &= ~TH_SYN;
    seg->seq += 1;
    if (const int beyond = seg->length - tp->rcv_wnd; beyond > 0) {
        m_adj(seg->m, -beyond);
        seg->length = tp->rcv_wnd;
        seg->flags &= ~TH_FIN;
        tcp_statinc(TCP_STAT_BEYOND_WINDOW);
        tcp_statadd(TCP_STAT_BEYOND_WINDOW_BYTES, unsigned(beyond));
    }
    tp->snd_wl1 = seg->seq - 1u;
    tp->rcv_up = seg->seq;
    return GO_ON;
}

/* Who did not hear that all is done says its last word again, but not for ever. */
static disposition last_words(tcpcb *tp)
{
    if (!(tp->t_flags & TF_ACK_NOW))
        return DROP;
    if (tp->t_rexmt_shift < TCP_MAXRXTSHIFT) {
        tp->t_rexmt_shift++;
        tcp_timer_arm(tp, TCPT_2MSL, 2 * tp->t_msl);
    }
    return ACKNOWLEDGE;
}

static disposition accept_and_acknowledge(tcpcb **place, tcp_segment *seg) LETS_GO(softnet_lock)
{
    tcpcb *tp = *place;

    if (tp->t_state == TCPS_SYN_RECEIVED && seg->is(TH_ACK) &&
        (seg->ack <= tp->iss || seg->ack > tp->snd_max))
        return RESET;
    if (disposition d = tcp_accept_segment(place, seg))
        return d;
    tcp_believe(tp, seg);
    if (tp->t_state == TCPS_TIME_WAIT)
        return last_words(tp);
    return tcp_process_ack(place, seg);
}

disposition tcp_process(tcpcb **place, tcp_segment *seg)
{
    tcpcb *tp = *place;

    seg->rtt = rtt_of(tp, seg->options);
    if (disposition d = tcp_predict(tp, seg))
        return d;

    tp->rcv_autosize_ts = 0;
    tp->rcv_autosize_bytes = 0;
    tp->rcv_wnd = max(tcp_receive_room(tp), tp->rcv_adv - tp->rcv_nxt);
    if (disposition d = tp->t_state == TCPS_SYN_SENT ? answer_to_syn(place, seg)
                                                     : accept_and_acknowledge(place, seg))
        return d;
    if (seg->is(TH_ACK))
        tcp_update_window(tp, seg);
    tcp_take_urgent(tp, seg);
    const disposition d = tcp_take_data(tp, seg);
    if (seg->needs_output || tp->t_flags & TF_ACK_NOW)
        tcp_output(tp);
    if (tp->t_state == TCPS_TIME_WAIT && tcp_socket(tp)->so_state & SS_NOFDREF &&
        tcp4_vtw_enable & 1 && vtw_add(tp))
        *place = nullptr;
    return d;
}
