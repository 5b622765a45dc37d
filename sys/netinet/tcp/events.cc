/* What others tell TCP: errors on the way, smaller paths, a shortage of memory. */
#include "abi/errno.h"
#include "io/socket/socket.h"
#include "netinet/icmp/icmp_var.h"
#include "netinet/ip/in.h"
#include "netinet/tcp/tcp_impl.h"
#include "netinet/tcp/timer.h"
#include <utility>

static constinit bool tcp_drainwanted = false;

/* That a router cannot get further now means little to a connection that worked. */
static bool may_pass(int error)
{
    return error == ENETUNREACH || error == EHOSTUNREACH || error == EHOSTDOWN;
}

void tcp_notify(inpcb *inp, int error)
{
    tcpcb *tp = intotcpcb(inp);
    socket *so = inp->inp_socket;

    if (!tp || (tp->t_state == TCPS_ESTABLISHED && may_pass(error)))
        return;
    if (tp->t_state < TCPS_ESTABLISHED && tp->t_rexmt_shift > 3 && tp->t_softerror)
        so->so_lasterror = std::uint16_t(error);
    else
        tp->t_softerror = error;
    cv_broadcast(&so->so_cv);
    sorwakeup(so);
    sowwakeup(so);
}

void tcp_doubt_attempt(tcpcb *tp, int error)
{
    const bool again = tp->t_softerror && tp->t_rexmt_shift > 0;

    if (error == ECONNREFUSED || error == EHOSTDOWN || (may_pass(error) && again))
        tcp_drop(tp, error);
    else
        tcp_notify(tp->t_inpcb, error);
}

void tcp_quench(tcpcb *tp)
{
    tp->snd_cwnd = tp->t_seg_size;
    tp->t_bytes_acked = 0;
}

static rtentry *route_to_host(inpcb *inp)
{
    rtentry *rt = inpcb_rtentry(inp);

    if (rt && !(rt->rt_flags & RTF_HOST)) {
        /* The report has made a more special one. */
        inpcb_rtentry_unref(rt, inp);
        inpcb_rtchange(inp, 0);
        rt = inpcb_rtentry(inp);
    }
    return rt;
}

void tcp_mtudisc(inpcb *inp, int)
{
    tcpcb *tp = intotcpcb(inp);
    rtentry *rt = tp ? route_to_host(inp) : nullptr;

    if (!rt)
        return;
    const auto mtu = int(rt->rt_rmx.rmx_mtu);
    inpcb_rtentry_unref(rt, inp);
    if (mtu)
        tp->snd_cwnd = tcp_initial_window(tp, mtu);
    tp->snd_nxt = tp->sack_newdata = tp->snd_una;
    tp->t_rtt_start = 0; /* all is sent again */
    tcp_output(tp);
}

/* The connection that a router has just spoken of, or null. */
static constinit const inpcb *reported GUARDED_BY(softnet_lock) = nullptr;

/*
 * A path that becomes smaller swallows segments of all connections on it, and they need not wait
 * for their timers. But a peer can have very many of them, and send one report after the other: in
 * each slow tick, only some send at once beside those that were spoken of. Where nothing is on its
 * way, the route tells as soon as there is something to send.
 */
void tcp_mtudisc_callback(in_addr foreign)
{
    constexpr int some = 128;
    static constinit std::uint32_t tick = 0;
    static constinit int left = some;

    if (std::exchange(tick, tcp_now) != tcp_now)
        left = some;
    inpcb_walk(&tcbtable, [&](inpcb *inp) REQUIRES(softnet_lock) {
        const tcpcb *tp = intotcpcb(inp);
        if (inp->inp_foreign_addr() == foreign && tp && tp->snd_max > tp->snd_una &&
            (inp == reported || left-- > 0))
            tcp_mtudisc(inp, EMSGSIZE);
    });
}

void tcp_believe_report(const inpcb *inp, const icmp_header *report)
{
    reported = inp;
    icmp_mtudisc(report, inp->inp_foreign_addr());
    reported = nullptr;
}

/*
 * A router could not pass on a segment. Anybody can claim that, so the segment must be one that is
 * on its way; and where so much has got through already, nothing is believed until a timer says
 * that something is missing.
 */
static void path_became_smaller(const ip_header *ip, const tcp_header *th) REQUIRES(softnet_lock)
{
    const inpcb *inp =
        inpcb_lookup(&tcbtable, ip->ip_dst, th->th_dport, ip->ip_src, th->th_sport, nullptr);
    tcpcb *tp = inp ? intotcpcb(inp) : nullptr;
    const tcp_seq seq(th->th_seq);
    const auto *icmp = reinterpret_cast<const icmp_header *>(ip) - 1;
    const int mtu = icmp->icmp_pmtu.nextmtu;

    if (!tp || seq < tp->snd_una || seq > tp->snd_max || mtu >= tp->t_pmtud_mtu_sent)
        return;
    if (mtu >= tp->t_pmtud_mss_acked + tcp_optlen(tp) + int(sizeof(tcp_headers))) {
        tp->t_flags &= ~TF_PMTUD_PENDING;
        tcp_believe_report(inp, icmp);
        return;
    }
    if (tp->t_flags & TF_PMTUD_PENDING && tp->t_pmtud_th_seq < seq)
        return;
    tp->t_flags |= TF_PMTUD_PENDING;
    tp->t_pmtud_th_seq = seq;
    tp->t_pmtud_nextmtu = mtu;
    tp->t_pmtud_ip_len = ip->ip_len;
    tp->t_pmtud_ip_hl = std::uint16_t(ip->header_length());
}

/* An error that a segment met: whose was it? */
static void notify_sender(const ip_header *ip, const tcp_header *th, int error)
    LETS_GO(softnet_lock)
{
    const inpcb *inp =
        inpcb_lookup(&tcbtable, ip->ip_dst, th->th_dport, ip->ip_src, th->th_sport, nullptr);
    tcpcb *tp = inp ? intotcpcb(inp) : nullptr;

    /* Anybody can claim that, but who has not seen the SYN does not know its number. */
    if (tp && tp->t_state == TCPS_SYN_SENT && tcp_seq(th->th_seq) == tp->iss)
        return tcp_doubt_attempt(tp, error);
    if (inpcb_notify(&tcbtable, ip->ip_dst, th->th_dport, ip->ip_src, th->th_sport, error,
                     tcp_notify) == 0 &&
        may_pass(error))
        syn_cache_unreach(ip->ip_dst, th->th_dport, ip->ip_src, th->th_sport, tcp_seq(th->th_seq));
}

void *tcp_ctlinput(int command, const sockaddr *sa, void *quoted)
{
    if (!in_ctlinput_known(command, sa) || command == PRC_QUENCH)
        return nullptr;
    const in_addr foreign = satocsin(sa)->sin_addr;
    const int error = inetctlerrmap[unsigned(command)];
    const auto *ip = static_cast<const ip_header *>(quoted);
    const auto *th = ip ? reinterpret_cast<const tcp_header *>(static_cast<const char *>(quoted) +
                                                               ip->header_length())
                        : nullptr;

    if (PRC_IS_REDIRECT(command))
        inpcb_notifyall(&tcbtable, foreign, error, inpcb_rtchange);
    else if (command == PRC_MSGSIZE && ip)
        path_became_smaller(ip, th);
    else if (error && ip)
        notify_sender(ip, th, error);
    else if (error)
        inpcb_notifyall(&tcbtable, foreign, error, tcp_notify);
    return nullptr;
}

/* Memory is short; maybe an interrupt says so. The next fast time-out gives up what it can. */
void tcp_drainstub()
{
    tcp_drainwanted = true;
}

static void tcp_drain() REQUIRES(softnet_lock)
{
    for (const inpcb &inp : tcbtable.inpt_queue) {
        tcpcb *tp = intotcpcb(&inp);
        if (tp && tcp_freeq(tp))
            tcp_statinc(TCP_STAT_DRAINED);
    }
}

void tcp_fasttimo()
{
    const mutex_guard guard(*softnet_lock);

    if (std::exchange(tcp_drainwanted, false)) {
        tcp_drain();
        tcp_give_memory_back();
    }
    tcp_make_room();
}
