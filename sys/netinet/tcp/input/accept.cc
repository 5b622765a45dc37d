/*
 * Does a segment belong here? It is cut to what is new and fits into the window, and resets and
 * SYNs are believed only where a stranger could not have guessed the numbers.
 */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "netinet/tcp/input/segment.h"
#include "netinet/tcp/sack.h"
#include "netinet/tcp/timer.h"

static constexpr std::uint32_t PAWS_IDLE = 24u * 24 * 60 * 60 * 2; /* 24 days */

static void count_both(tcp_stat segments, tcp_stat bytes, int length) REQUIRES(softnet_lock)
{
    tcp_statinc(segments);
    tcp_statadd(bytes, unsigned(length));
}

bool tcp_from_the_past(const tcp_segment &seg, tcp_seq recent)
{
    return seg.options.ts_present && !seg.is(TH_RST) && recent.number != 0 &&
           seg.options.ts_val < recent;
}

static disposition check_timestamp(tcpcb *tp, const tcp_segment &seg) REQUIRES(softnet_lock)
{
    if (!tcp_from_the_past(seg, tp->ts_recent))
        return GO_ON;
    if (tcp_now - tp->ts_recent_age > PAWS_IDLE) {
        tp->ts_recent = tcp_seq(0); /* so old that the clock went round */
        return GO_ON;
    }
    count_both(TCP_STAT_DUPLICATES, TCP_STAT_DUPLICATE_BYTES, seg.length);
    tcp_statinc(TCP_STAT_PAWS_DROPPED);
    if (seg.length > 0)
        tcp_new_dsack(tp, seg.seq, seg.length);
    return ACKNOWLEDGE;
}

static void cut_front(tcp_segment *seg, int bytes)
{
    seg->strip += bytes;
    seg->seq += std::uint32_t(bytes);
    seg->length -= bytes;
    seg->urgent -= bytes;
    if (seg->urgent <= 0) {
        seg->urgent = 0;
        seg->flags &= ~TH_URG;
    }
}

static void cut_end(tcp_segment *seg, int bytes)
{
    m_adj(seg->m, -bytes);
    seg->length -= bytes;
    seg->flags &= ~(TH_PUSH | TH_FIN);
}

disposition tcp_trim_front(tcp_seq rcv_nxt, tcp_segment *seg)
{
    int old = rcv_nxt - seg->seq;

    if (old <= 0)
        return GO_ON;
    if (seg->is(TH_SYN)) {
        seg->flags &= ~TH_SYN;
        seg->seq += 1;
        seg->urgent = max(seg->urgent - 1, 0);
        old--;
    }
    if (old > seg->length || (old == seg->length && !seg->is(TH_FIN))) {
        if (seg->is(TH_RST))
            return DROP;
        seg->flags &= ~TH_FIN;
        seg->duplicate = true;
        old = seg->length;
        count_both(TCP_STAT_DUPLICATES, TCP_STAT_DUPLICATE_BYTES, old);
    } else if (seg->is(TH_RST)) {
        return CHALLENGE;
    } else {
        count_both(TCP_STAT_PART_DUPLICATES, TCP_STAT_PART_DUPLICATE_BYTES, old);
    }
    cut_front(seg, old);
    return GO_ON;
}

/*
 * Once a stranger has made two ends disagree about their numbers, each takes the other's
 * acknowledgements for old ones. They must not answer each other for ever.
 */
bool tcp_deserves_answer(tcpcb *tp, const tcp_segment &seg)
{
    if (seg.bare && tp->t_bare_answered == tcp_now)
        return false;
    tp->t_bare_answered = tcp_now;
    return true;
}

static disposition take_off_old(tcpcb *tp, tcp_segment *seg) REQUIRES(softnet_lock)
{
    const tcp_seq from = seg->seq;

    /* Older than anything that may still be on its way: somebody guesses what to acknowledge. */
    if (from + (std::uint32_t{TCP_MAXWIN} << tp->rcv_scale) < tp->rcv_nxt)
        return seg->is(TH_RST) ? DROP : CHALLENGE;
    if (disposition d = tcp_trim_front(tp->rcv_nxt, seg))
        return d;
    if (seg->duplicate && tcp_deserves_answer(tp, *seg))
        tp->t_flags |= TF_ACK_NOW;
    if (seg->seq > from)
        tcp_new_dsack(tp, from, seg->seq - from);
    return GO_ON;
}

/* Nothing of it fits into the window, but who asks whether that is still closed gets an answer. */
static disposition all_beyond(tcpcb *tp, const tcp_segment &seg) REQUIRES(softnet_lock)
{
    tcp_statadd(TCP_STAT_BEYOND_WINDOW_BYTES, unsigned(seg.length));
    if (tp->rcv_wnd != 0 || seg.seq != tp->rcv_nxt)
        return seg.is(TH_RST) ? DROP : ACKNOWLEDGE;
    tp->t_flags |= TF_ACK_NOW;
    tcp_statinc(TCP_STAT_RCVD_PROBES);
    return GO_ON;
}

/*
 * Who has asked with a piece of data whether the window is still closed counts that as sent, and
 * goes on to acknowledge what he gets.
 */
static bool follows_probe(const tcpcb *tp, const tcp_segment &seg)
{
    return seg.bare && !seg.is(TH_RST) && tp->rcv_adv == tp->rcv_nxt &&
           seg.seq - tp->rcv_nxt <= tp->t_our_mss;
}

static disposition take_off_beyond(tcpcb *tp, tcp_segment *seg) REQUIRES(softnet_lock)
{
    const int beyond = seg->end() - (tp->rcv_nxt + std::uint32_t(tp->rcv_wnd));

    if (beyond <= 0)
        return GO_ON;
    if (follows_probe(tp, *seg)) {
        seg->seq = tp->rcv_nxt;
        return GO_ON;
    }
    tcp_statinc(TCP_STAT_BEYOND_WINDOW);
    if (beyond < seg->length)
        tcp_statadd(TCP_STAT_BEYOND_WINDOW_BYTES, unsigned(beyond));
    else if (disposition d = all_beyond(tp, *seg))
        return d;
    cut_end(seg, min(beyond, seg->length));
    return GO_ON;
}

static disposition believe_reset(tcpcb **place, const tcp_segment &seg) LETS_GO(softnet_lock)
{
    tcpcb *tp = *place;

    if (seg.seq != tp->rcv_nxt)
        return CHALLENGE;
    if (tp->t_state != TCPS_CLOSING && tp->t_state != TCPS_LAST_ACK &&
        tp->t_state != TCPS_TIME_WAIT) {
        tcp_socket(tp)->so_lasterror =
            std::uint16_t(tp->t_state == TCPS_SYN_RECEIVED ? ECONNREFUSED : ECONNRESET);
        tcp_statinc(TCP_STAT_DROPPED);
    }
    *place = nullptr;
    tcp_close(tp);
    return DROP;
}

bool tcp_begins_another(const tcp_segment &seg, tcp_seq rcv_nxt, tcp_seq recent)
{
    const bool later = seg.options.ts_present && recent.number != 0 && seg.options.ts_val > recent;

    return (seg.seq > rcv_nxt || later) && (seg.flags & (TH_SYN | TH_RST | TH_ACK)) == TH_SYN;
}

/* Of what was never sent, or older than anything that may still be on its way: somebody guesses. */
static disposition check_ack(const tcpcb *tp, tcp_seq ack) REQUIRES(softnet_lock)
{
    if (ack > tp->snd_max) {
        tcp_statinc(TCP_STAT_ACKS_OF_UNSENT);
        return CHALLENGE;
    }
    return ack + std::uint32_t(tp->max_sndwnd) < tp->snd_una ? CHALLENGE : GO_ON;
}

disposition tcp_accept_segment(tcpcb **place, tcp_segment *seg)
{
    tcpcb *tp = *place;

    if (disposition d = check_timestamp(tp, *seg))
        return d;
    if (tp->t_state == TCPS_TIME_WAIT && tcp_begins_another(*seg, tp->rcv_nxt, tp->ts_recent)) {
        *place = nullptr;
        tcp_close(tp);
        return AGAIN;
    }
    if (disposition d = take_off_old(tp, seg))
        return d;
    if (disposition d = take_off_beyond(tp, seg))
        return d;
    if (seg->is(TH_RST))
        return believe_reset(place, *seg);
    if (seg->is(TH_SYN))
        return CHALLENGE;
    if (!seg->is(TH_ACK))
        return tp->t_flags & TF_ACK_NOW ? ACKNOWLEDGE : DROP;
    if (disposition d = check_ack(tp, seg->ack))
        return d;
    if (seg->length > 0 && tcp_abandoned(tp)) {
        /* Nobody will ever read this, and the peer should know. */
        tcp_statinc(TCP_STAT_AFTER_CLOSE);
        *place = nullptr;
        tcp_close(tp);
        return RESET;
    }
    return GO_ON;
}
