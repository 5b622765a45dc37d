/* What a segment brings, once it is known to belong to the connection. */
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "netinet/tcp/input/segment.h"
#include "netinet/tcp/timer.h"

void tcp_update_window(tcpcb *tp, tcp_segment *seg)
{
    const bool larger = seg->window > tp->snd_wnd;

    /* A segment that was overtaken knows less than what came before it. */
    if (tp->snd_wl1 > seg->seq ||
        (tp->snd_wl1 == seg->seq &&
         (tp->snd_wl2 > seg->ack || (tp->snd_wl2 == seg->ack && !larger))))
        return;
    if (seg->length == 0 && tp->snd_wl2 == seg->ack && larger)
        tcp_statinc(TCP_STAT_RCVD_WINDOWS);
    tp->snd_wnd = seg->window;
    tp->snd_wl1 = seg->seq;
    tp->snd_wl2 = seg->ack;
    tp->max_sndwnd = max(tp->max_sndwnd, tp->snd_wnd);
    seg->needs_output = true;
}

/*
 * Take the urgent byte out of the data, which may be shared with whoever sent it: what stands
 * behind the byte gets an mbuf of its own instead of moving.
 */
static void tcp_pulloutofband(tcpcb *tp, mbuf *m, int place)
{
    mbuf *rest = m_split(m, place, M_NOSLEEP);

    if (!rest)
        return; /* no memory: the byte stays where it is */
    m_copydata(rest, 0, 1, &tp->t_oob_byte);
    tp->t_oob_flags |= TCPOOB_HELD;
    m_adj(rest, 1);
    m_cat(m, rest);
}

void tcp_append(tcpcb *tp, mbuf *m, tcp_seq seq, int length)
{
    socket *so = tcp_socket(tp);
    const int urgent = tp->rcv_up - seq;

    if (so->so_state & SS_NOMORERECV) {
        m_freem(m);
        return;
    }
    if (urgent > 0 && urgent <= length && !(so->so_options & SO_OOBINLINE))
        tcp_pulloutofband(tp, m, urgent - 1);
    sbappendstream(&so->so_rcv, m);
}

void tcp_take_urgent(tcpcb *tp, tcp_segment *seg)
{
    socket *so = tcp_socket(tp);
    const auto waiting = int(so->so_rcv.sb_cc);

    if (!seg->is(TH_URG) || seg->urgent == 0 || TCPS_HAVERCVDFIN(tp->t_state) ||
        unsigned(seg->urgent + waiting) > sb_max) {
        tp->rcv_up = max(tp->rcv_up, tp->rcv_nxt);
        return;
    }
    const tcp_seq end = seg->seq + std::uint32_t(seg->urgent);
    if (end <= max(tp->rcv_up, tp->rcv_nxt))
        return;
    tp->rcv_up = end;
    so->so_markdist = unsigned(waiting + (end - tp->rcv_nxt) - 1);
    if (so->so_markdist == 0)
        so->so_state |= SS_ATMARK;
    sohasoutofband(so);
    tp->t_oob_flags = 0;
}

/* The peer has sent all. */
static void take_fin(tcpcb *tp) REQUIRES(softnet_lock)
{
    socantrcvmore(tcp_socket(tp));
    tp->t_flags |= TF_ACK_NOW;
    tp->rcv_nxt += 1;
    switch (tp->t_state) {
    case TCPS_ESTABLISHED:
        tp->t_state = TCPS_CLOSE_WAIT;
        break;
    case TCPS_FIN_WAIT_1:
        tp->t_state = TCPS_CLOSING;
        break;
    default:
        tcp_time_wait(tp);
    }
}

/* The next data, and nothing waits for it: it need not be put in order. */
static bool take_in_order(tcpcb *tp, tcp_segment *seg) REQUIRES(softnet_lock)
{
    tcp_setup_ack(tp, *seg);
    tp->rcv_nxt += std::uint32_t(seg->length);
    tcp_statinc(TCP_STAT_RCVD_DATA);
    tcp_statadd(TCP_STAT_RCVD_BYTES, unsigned(seg->length));
    m_adj(seg->m, seg->strip);
    tcp_append(tp, seg->m, seg->seq, seg->length);
    sorwakeup(tcp_socket(tp));
    return seg->is(TH_FIN);
}

disposition tcp_take_data(tcpcb *tp, tcp_segment *seg)
{
    if (TCPS_HAVERCVDFIN(tp->t_state))
        return DROP;
    if (seg->length == 0 && !seg->is(TH_FIN)) {
        /* What came with the SYN may have waited for the end of the handshake. */
        if (tcp_present(tp))
            take_fin(tp);
        return DROP;
    }
    bool fin;
    if (seg->seq == tp->rcv_nxt && tp->segq.empty() && tp->t_state >= TCPS_ESTABLISHED) {
        fin = take_in_order(tp, seg);
    } else {
        fin = tcp_reass(tp, seg);
        tp->t_flags |= TF_ACK_NOW;
    }
    if (fin)
        take_fin(tp);
    return CONSUMED;
}
