#include "netinet/tcp/timer.h"
#include "abi/errno.h"
#include "io/socket/socket.h"
#include "netinet/icmp/icmp_var.h"
#include "netinet/tcp/congestion/congctl.h"
#include "netinet/tcp/sack.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/tcp_impl.h"
#include <utility>

constinit std::uint32_t tcp_now = 0;

static constexpr int PERSIST_MIN = 10;
static constexpr int PERSIST_MAX = 120;
static constexpr unsigned tcp_maxpersistidle = 2 * 60 * 60 * 2; /* behind a closed window */

static constinit callout tcp_slowtimo_ch = {};

void tcp_timer_init()
{
    tcp_delack_ticks = hz / 5;
}

static void tcp_slowtimo(void *)
{
    const mutex_guard guard(*softnet_lock);

    tcp_now++;
    tcp_iss_advance();
    callout_schedule(&tcp_slowtimo_ch, hz / 2);
}

void tcp_slowtimo_init()
{
    callout_init(&tcp_slowtimo_ch, CALLOUT_MPSAFE);
    callout_reset(&tcp_slowtimo_ch, 1, tcp_slowtimo, nullptr);
}

/*
 * A router said that the path has become smaller, which was doubtful as so much had got through
 * before. That the first segment of all now is missing speaks for it.
 */
static bool believe_late_report(tcpcb *tp) REQUIRES(softnet_lock)
{
    inpcb *inp = tp->t_inpcb;

    if (!(tp->t_flags & TF_PMTUD_PENDING) || tp->t_pmtud_th_seq < tp->snd_una ||
        tp->t_pmtud_th_seq >= tp->snd_una + std::uint32_t(tp->t_our_mss))
        return false;
    tp->t_flags &= ~TF_PMTUD_PENDING;

    struct {
        icmp_header icmp;
        ip_header quoted;
    } report = {};
    report.icmp.icmp_type = ICMP_UNREACH;
    report.icmp.icmp_code = ICMP_UNREACH_NEEDFRAG;
    report.icmp.icmp_pmtu.nextmtu = std::uint16_t(tp->t_pmtud_nextmtu);
    report.quoted.set_header_length(tp->t_pmtud_ip_hl);
    report.quoted.ip_len = tp->t_pmtud_ip_len;
    report.quoted.ip_dst = inp->inp_foreign_addr();

    /* Comes back to all connections there, this one too. */
    tcp_timer_arm(tp, TCPT_REXMT, unsigned(tp->t_rexmt_cur));
    tcp_believe_report(inp, &report.icmp);
    return true;
}

static void back_off(tcpcb *tp)
{
    tp->t_rexmt_cur =
        clamp(max(tcp_rexmtval(tp), tp->t_rttmin) * tcp_backoff[unsigned(tp->t_rexmt_shift)],
              tp->t_rttmin, TCPTV_REXMTMAX);
}

/*
 * Where much is lost, nearly all is sent twice, so that nothing can be measured and the time-out
 * would stay as long as it once became. But the first answer after a time-out may be one that came
 * late, and then the time-out was too short.
 */
void tcp_relax_timeout(tcpcb *tp)
{
    if (std::exchange(tp->t_timeouts, 0) > 0 || tp->t_rexmt_shift == 0)
        return;
    tp->t_rexmt_shift--;
    back_off(tp);
}

/* Nothing gets through. Do packets of this size vanish, or is it the route? */
static void doubt_path(tcpcb *tp) REQUIRES(softnet_lock)
{
    if (tp->t_mtudisc && tp->t_state >= TCPS_ESTABLISHED && tp->t_timeouts > 2) {
        tcp_statinc(TCP_STAT_BLACK_HOLES);
        tp->t_mtudisc = false;
    }
    if (tp->t_timeouts > 3) {
        inpcb_losing(tp->t_inpcb);
        tp->t_rttvar += tp->t_srtt >> 3;
        tp->t_srtt = 0;
    }
}

/* Whatever there is, even a piece that would wait for more, or for room in the peer's window. */
static void send_anything(tcpcb *tp) REQUIRES(softnet_lock)
{
    tp->t_force = true;
    tcp_output(tp);
    tp->t_force = false;
}

static void tcp_timer_rexmt(tcpcb *tp) LETS_GO(softnet_lock)
{
    if (tp->snd_max == tp->snd_una)
        return send_anything(tp); /* for which there was no memory before */
    if (believe_late_report(tp))
        return;
    tcp_free_sackholes(tp);
    tp->snd_fack = tp->snd_una;

    if (++tp->t_timeouts > TCP_MAXRXTSHIFT) {
        tcp_statinc(TCP_STAT_REXMT_DROPPED);
        return tcp_drop(tp, tp->t_softerror ? tp->t_softerror : ETIMEDOUT);
    }
    tcp_statinc(TCP_STAT_REXMT_EXPIRED);
    tp->t_rexmt_shift = min(tp->t_rexmt_shift + 1, TCP_MAXRXTSHIFT);
    back_off(tp);
    tcp_timer_arm(tp, TCPT_REXMT, unsigned(tp->t_rexmt_cur));
    doubt_path(tp);

    tp->snd_nxt = tp->snd_una;
    tp->snd_high = tp->snd_max;
    tp->t_rtt_start = 0; /* an answer may be to either of both */
    if (tp->t_state == TCPS_SYN_SENT)
        tp->t_flags |= TF_SYN_RETRANSMITTED;
    else
        tp->t_congctl->slow_retransmit(tp);
    if (const int error = tcp_output(tp); error && tp->t_state == TCPS_SYN_SENT)
        tcp_doubt_attempt(tp, error);
}

static bool peer_is_gone(const tcpcb *tp)
{
    const unsigned silence = tcp_now - tp->t_rcvtime;
    const int rto = max(tcp_rexmtval(tp), tp->t_rttmin);

    return tp->t_rexmt_shift == TCP_MAXRXTSHIFT &&
           (silence >= tcp_maxpersistidle || silence >= unsigned(rto * tcp_totbackoff));
}

static void tcp_timer_persist(tcpcb *tp) LETS_GO(softnet_lock)
{
    if (tp->snd_max == tp->snd_una && tcp_socket(tp)->so_snd.sb_cc == 0)
        return send_anything(tp); /* the last byte got through, and only the end may be left */
    if (peer_is_gone(tp)) {
        tcp_statinc(TCP_STAT_PERSIST_DROPPED);
        return tcp_drop(tp, ETIMEDOUT);
    }
    tcp_statinc(TCP_STAT_PERSIST_EXPIRED);
    tcp_setpersist(tp);
    send_anything(tp);
}

static void give_up_on_peer(tcpcb *tp) LETS_GO(softnet_lock)
{
    tcp_statinc(TCP_STAT_KEEP_DROPPED);
    tcp_drop(tp, ETIMEDOUT);
}

static void tcp_timer_keep(tcpcb *tp) LETS_GO(softnet_lock)
{
    const unsigned silence = tcp_now - tp->t_rcvtime, since_asked = tcp_now - tp->t_asked;

    if (tcp_abandoned(tp))
        return give_up_on_peer(tp);
    /* Segments that come in do not put the timer off. It finds out itself that there were some. */
    if (tp->t_state >= TCPS_ESTABLISHED && silence < tp->t_keepidle)
        return tcp_timer_arm(tp, TCPT_KEEP, tp->t_keepidle - silence);
    /* While the last question is not answered, the next one has a time of its own. */
    if (silence > since_asked && since_asked < tp->t_keepintvl)
        return tcp_timer_arm(tp, TCPT_KEEP, tp->t_keepintvl - since_asked);
    tcp_statinc(TCP_STAT_KEEP_EXPIRED);
    if (tp->t_state < TCPS_ESTABLISHED)
        return give_up_on_peer(tp);
    if (!(tcp_socket(tp)->so_options & SO_KEEPALIVE) || tp->t_state == TCPS_TIME_WAIT)
        return tcp_timer_arm(tp, TCPT_KEEP, tp->t_keepidle);
    if (tp->t_maxidle && silence >= tp->t_keepidle + tp->t_maxidle)
        return give_up_on_peer(tp);
    tcp_statinc(TCP_STAT_KEEP_PROBES);
    tcp_probe(tp);
    tp->t_asked = tcp_now;
    tcp_timer_arm(tp, TCPT_KEEP, min(tp->t_keepidle, tp->t_keepintvl));
}

static void tcp_timer_2msl(tcpcb *tp) LETS_GO(softnet_lock)
{
    tcp_free_sackholes(tp);
    tp->snd_fack = tp->snd_una;
    if (tp->t_state == TCPS_TIME_WAIT || tcp_abandoned(tp) ||
        (tp->t_maxidle && tcp_now - tp->t_rcvtime > tp->t_maxidle))
        return tcp_close(tp);
    tcp_timer_arm(tp, TCPT_2MSL, tp->t_keepintvl);
}

static void tcp_delack(tcpcb *tp) REQUIRES(softnet_lock)
{
    if (!(tp->t_flags & TF_DELAYED_ACK))
        return;
    tp->t_flags |= TF_ACK_NOW;
    tcp_output(tp);
}

/* The callout's handler: whoever held the lock before may have stopped it, or ended all. */
template <auto Place, void (*Handler)(tcpcb *)>
static void timer_fired(void *argument)
{
    auto *tp = static_cast<tcpcb *>(argument);
    const mutex_guard guard(*softnet_lock);

    if (tp->t_flags & TF_DEAD || !callout_expired(Place(tp)))
        return;
    callout_stop(Place(tp)); /* from here on it is not armed */
    Handler(tp);
}

template <tcp_timer Which, void (*Handler)(tcpcb *)>
static void init_timer(tcpcb *tp)
{
    constexpr auto place = [](tcpcb *owner) { return &owner->t_timer[Which]; };

    callout_init(place(tp), CALLOUT_MPSAFE);
    callout_setfunc(place(tp), timer_fired<place, Handler>, tp);
}

void tcp_init_timers(tcpcb *tp)
{
    constexpr auto delack = [](tcpcb *owner) { return &owner->t_delack_timer; };

    init_timer<TCPT_REXMT, tcp_timer_rexmt>(tp);
    init_timer<TCPT_PERSIST, tcp_timer_persist>(tp);
    init_timer<TCPT_KEEP, tcp_timer_keep>(tp);
    init_timer<TCPT_2MSL, tcp_timer_2msl>(tp);
    callout_init(delack(tp), CALLOUT_MPSAFE);
    callout_setfunc(delack(tp), timer_fired<delack, tcp_delack>, tp);
}

static void destroy_timer(callout *timer)
{
    callout_halt(timer, softnet_lock);
    callout_destroy(timer);
}

void tcp_destroy_timers(tcpcb *tp)
{
    for (callout &timer : tp->t_timer)
        destroy_timer(&timer);
    destroy_timer(&tp->t_delack_timer);
}

void tcp_canceltimers(tcpcb *tp)
{
    for (callout &timer : tp->t_timer)
        callout_stop(&timer);
}

void tcp_delay_ack(tcpcb *tp)
{
    tp->t_flags |= TF_DELAYED_ACK;
    callout_schedule(&tp->t_delack_timer, tcp_delack_ticks);
}

void tcp_setpersist(tcpcb *tp)
{
    const int usual = max(((tp->t_srtt >> 2) + tp->t_rttvar) >> 3, tp->t_rttmin);

    if (tcp_timer_armed(tp, TCPT_REXMT))
        panic("tcp_output REXMT");
    tcp_timer_arm(tp, TCPT_PERSIST,
                  unsigned(clamp(usual * tcp_backoff[unsigned(tp->t_rexmt_shift)], PERSIST_MIN,
                                 PERSIST_MAX)));
    if (tp->t_rexmt_shift < TCP_MAXRXTSHIFT)
        tp->t_rexmt_shift++;
}

/* Jacobson's estimator: the mean moves by an eighth, what times differ from it by a quarter. */
static void refine_estimate(tcpcb *tp, int rtt)
{
    const int delta = (rtt << 2) - (tp->t_srtt >> 3);

    tp->t_srtt += delta;
    if (tp->t_srtt <= 0)
        tp->t_srtt = 1 << 2;
    tp->t_rttvar += (delta < 0 ? -delta : delta) - (tp->t_rttvar >> 2);
    if (tp->t_rttvar <= 0)
        tp->t_rttvar = 1 << 2;

    /* Too slow to be a neighbour after all. */
    if (tcp_rttlocal && tcp_msl_enable && tp->t_srtt > tcp_msl_remote_threshold &&
        int(tp->t_msl) < tcp_msl_remote)
        tp->t_msl = min(unsigned(tcp_msl_remote), tcp_longest_time() / 2);
}

void tcp_xmit_timer(tcpcb *tp, int rtt)
{
    tcp_statinc(TCP_STAT_RTT_UPDATED);
    if (tp->t_srtt) {
        refine_estimate(tp, rtt);
    } else {
        tp->t_srtt = rtt << 5;
        tp->t_rttvar = rtt << 3;
    }
    tp->t_rtt_start = 0;
    tp->t_rexmt_shift = 0;
    tp->t_rexmt_cur = clamp(max(tcp_rexmtval(tp), rtt + 2), tp->t_rttmin, TCPTV_REXMTMAX);
    tp->t_softerror = 0;
}
