/* How connections begin and end. */
#include "abi/errno.h"
#include "io/socket/socket.h"
#include "kern/alloc/pool.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"
#include "netinet/tcp/congestion/congctl.h"
#include "netinet/tcp/sack.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/tcp_impl.h"
#include "netinet/tcp/timer.h"
#include <new>

// Creates the state TCP keeps for a connection, moves it into the established and TIME_WAIT
// states, and tears it down. tcpcb_init has to run first, since creation and teardown share the
// pool cache it sets up. A new block and its inpcb point at each other until tcp_close teaches the
// route what was measured, cuts the link and destroys both. tcp_drop ends in tcp_close, so the
// block must not be touched after either call.
static constinit pool_cache_of<tcpcb> *tcpcb_cache = nullptr;

static constexpr int RTTVAR_AT_FIRST = 4 * TCPTV_SYN;
static constexpr int WINDOW_AT_FIRST = TCP_MAXWIN << TCP_MAX_WINSHIFT;

void tcpcb_init()
{
    tcpcb_cache = pool_cache_init<tcpcb>({.name = "tcpcbpl", .ipl = IPL_SOFTNET});
}

static std::uint32_t flags_at_first()
{
    std::uint32_t flags = 0;

    if (tcp_do_rfc1323 && tcp_do_win_scale)
        flags |= TF_WSCALE_REQUESTED;
    if (tcp_do_rfc1323 && tcp_do_timestamps)
        flags |= TF_TSTAMP_REQUESTED;
    return flags;
}

static void set_keepalive(tcpcb *tp)
{
    const unsigned longest = tcp_longest_time();

    tp->t_keepinit = min(unsigned(tcp_keepinit), longest);
    tp->t_keepidle = min(unsigned(tcp_keepidle), longest);
    tp->t_keepintvl = min(unsigned(tcp_keepintvl), longest);
    // At least 1, because the count is a divisor below.
    tp->t_keepcnt = clamp(unsigned(tcp_keepcnt), 1u, longest);
    // The interval is capped so that the product can't exceed longest. With longest 1000, count 8
    // and interval 150, the interval counts as 1000 / 8 = 125 and the result is 1000.
    tp->t_maxidle = tp->t_keepcnt * min(tp->t_keepintvl, longest / tp->t_keepcnt);
}

tcpcb *tcp_newtcpcb(inpcb *inp)
{
    // PR_NOWAIT fails rather than sleeps; the caller then gets null and inp is left as it was.
    tcpcb *tp = pool_cache_get(tcpcb_cache, PR_NOWAIT);

    if (!tp)
        return nullptr;
    new (tp) tcpcb();
    tp->t_inpcb = inp;
    tp->t_flags = flags_at_first();
    tp->t_peer_mss = tp->t_our_mss = tp->t_seg_size = tcp_mssdflt;
    tp->t_partial_acks = -1;
    tp->snd_cwnd = tp->snd_ssthresh = WINDOW_AT_FIRST;
    tp->t_rttmin = TCPTV_REXMTMIN;
    tp->t_rttvar = RTTVAR_AT_FIRST;
    // Worked out from tp itself, so the round-trip fields above are set first.
    tp->t_rexmt_cur = clamp(tcp_rexmtval(tp), TCPTV_REXMTMIN, TCPTV_REXMTMAX);
    tp->t_msl = 60;
    tp->t_mtudisc = ip_mtudisc;
    set_keepalive(tp);
    tcp_init_timers(tp);
    tcp_congctl_select(tp, tcp_congctl_global_name);

    inp->inp_protocb = tp;
    inp->inp_iphdr.ip_ttl = std::uint8_t(ip_defttl);
    return tp;
}

/* What a route is known for moves halfway to what this connection met. */
static void learn(std::uint64_t *known, std::uint64_t met)
{
    *known = *known && met ? (*known + met) / 2 : met;
}

/* The threshold is kept as what it means for packets with their headers. */
static void learn_threshold(rt_metrics *metrics, const tcpcb *tp)
{
    const unsigned size = unsigned(tp->t_seg_size);
    const unsigned threshold = unsigned(tp->snd_ssthresh);

    // With both values nonzero the route always learns. If either is zero, only a threshold below
    // half of rmx_sendpipe counts, so a sendpipe of 0 changes nothing.
    if (!(metrics->rmx_ssthresh && threshold) && threshold >= metrics->rmx_sendpipe / 2)
        return;
    // Rounds to the nearest whole segment, but never below two. A threshold of 10000 with size
    // 1460 gives 10730 / 1460 = 7, and 1000 gives 1, raised to 2. The size must not be zero.
    const std::uint64_t segments = max((threshold + size / 2) / size, 2u);
    learn(&metrics->rmx_ssthresh, segments * (size + sizeof(tcp_headers)));
}

/* Who sent enough to know the path leaves that to the next connection. */
static void teach_route(tcpcb *tp) REQUIRES(softnet_lock)
{
    const socket *so = tcp_socket(tp);
    rtcache *ro = &tp->t_inpcb->inp_rtcache;

    if (tp->iss + 16 * std::uint32_t(so->so_snd.sb_highwater) >= tp->snd_max)
        return;
    rtentry *rt = rtcache_validate(ro);
    if (!rt)
        return;
    // A zero key is the default route, shared by unrelated destinations, so it learns nothing.
    if (satocsin(rt_getkey(rt))->sin_addr != zeroin_addr) {
        rt_metrics *metrics = &rt->rt_rmx;
        if (!(metrics->rmx_locks & RTV_RTT))
            learn(&metrics->rmx_rtt, std::uint64_t(tp->t_srtt) * (500000 / 32));
        if (!(metrics->rmx_locks & RTV_RTTVAR))
            learn(&metrics->rmx_rttvar, std::uint64_t(tp->t_rttvar) * (500000 / 16));
        if (!(metrics->rmx_locks & RTV_SSTHRESH))
            learn_threshold(metrics, tp);
    }
    rtcache_unref(rt, ro);
}

void tcp_close(tcpcb *tp)
{
    inpcb *inp = tp->t_inpcb;

    teach_route(tp);
    tcp_freeq(tp);
    tcp_free_sackholes(tp);
    tcp_congctl_release(tp);
    syn_cache_cleanup(tp);
    tcp_forget_abandoned(tp);
    tcp_statinc(TCP_STAT_CLOSED);

    // Marked dead and unlinked before the lock can be given up, so that whoever runs meanwhile
    // can't reach a half-dismantled block through the inpcb.
    tp->t_flags |= TF_DEAD;
    inp->inp_protocb = nullptr;
    soisdisconnected(inp->inp_socket);
    /* Both of these give up the lock for a moment. */
    inpcb_destroy(inp);
    // The timers live on until here, so the memory goes back to the pool only after them.
    tcp_destroy_timers(tp);
    pool_cache_put(tcpcb_cache, tp);
}

void tcp_drop(tcpcb *tp, int error)
{
    if (tp->t_state >= TCPS_SYN_RECEIVED) {
        tcp_send_reset(tp);
        tcp_statinc(TCP_STAT_DROPPED);
    } else {
        tcp_statinc(TCP_STAT_UNBORN);
    }
    // An error noted earlier says more than a bare timeout, so it replaces ETIMEDOUT but no other
    // error.
    if (error == ETIMEDOUT && tp->t_softerror)
        error = tp->t_softerror;
    // Stored before tcp_close, which destroys the inpcb that leads to the socket.
    tcp_socket(tp)->so_lasterror = std::uint16_t(error);
    tcp_close(tp);
}

// A setting of 0 selects the built-in default. With tcp_msl_enable off, every connection uses the
// remote value.
static int lifetime_of_segments(const inpcb *inp)
{
    if (tcp_msl_enable) {
        if (inp->inp_local_addr().s_addr == INADDR_LOOPBACK)
            return tcp_msl_loop ? tcp_msl_loop : 15;
        if (tcp_rttlocal || in_localaddr(inp->inp_foreign_addr()))
            return tcp_msl_local ? tcp_msl_local : 30;
    }
    return tcp_msl_remote ? tcp_msl_remote : 60;
}

void tcp_established(tcpcb *tp)
{
    // Half the longest time, because tcp_time_wait arms its timer with twice this value.
    tp->t_msl = min(unsigned(lifetime_of_segments(tp->t_inpcb)), tcp_longest_time() / 2);
    tp->t_state = TCPS_ESTABLISHED;
    tcp_timer_arm(tp, TCPT_KEEP, tp->t_keepidle);
    tcp_fit_receive_buffer(tp);
}

void tcp_time_wait(tcpcb *tp)
{
    tp->t_state = TCPS_TIME_WAIT;
    tp->t_rexmt_shift = 0;
    // Cancelling comes before arming, or it would take the 2MSL timer down as well.
    tcp_canceltimers(tp);
    tcp_timer_arm(tp, TCPT_2MSL, 2 * tp->t_msl);
    soisdisconnected(tcp_socket(tp));
}
