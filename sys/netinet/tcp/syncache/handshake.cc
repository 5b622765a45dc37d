/* A handshake with somebody who has no socket here yet. */
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/thread/lwp.h"
#include "net/interface/if.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"
#include "netinet/tcp/option_list.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/syncache/syncache_impl.h"
#include "netinet/tcp/timer.h"
#include <utility>

// The options come from the entry alone, so an answer that is sent again offers what the first one
// did. Apart from the segment size, only what agreed_options() has recorded is included.
static void list_options(const syn_cache *sc, option_list *options)
{
    options->add_maxseg(sc->sc_our_mss);
    if (sc->sc_flags & SCF_WSCALE)
        options->add_wscale(sc->sc_request_r_scale);
    if (sc->sc_flags & SCF_SACK_PERMIT)
        options->add({TCPOPT_SACK_PERMITTED, TCPOLEN_SACK_PERMITTED});
    // Our clock counts from the entry's own time base: with a base of 1000 and tcp_now at 1500 the
    // peer sees 500. take_over_options() hands the same base to the connection, so that its stamps
    // go on from there.
    if (sc->sc_flags & SCF_TIMESTAMP)
        options->add_timestamp(tcp_now - sc->sc_timebase, sc->sc_peer_ts.number);
    options->finish();
}

int syn_cache_respond(syn_cache *sc)
{
    const syn_cache_ends &ends = sc->sc_ends;
    tcp_headers headers = tcp_headers_between(ends.local, ends.lport, ends.foreign, ends.fport);
    std::uint8_t flags = TH_SYN | TH_ACK;
    option_list options;

    if (sc->sc_flags & SCF_ECN_PERMIT) {
        flags |= TH_ECE;
        tcp_statinc(TCP_STAT_ECN_AGREED);
    }
    // These are read through the listener's control block, so sc_tp has to be set before the first
    // answer.
    headers.ip.ip_ttl = sc->sc_tp->t_inpcb->inp_iphdr.ip_ttl;
    headers.ip.ip_tos = sc->sc_tp->t_inpcb->inp_iphdr.ip_tos;
    // The cast loses nothing, as syn_cache_add() keeps the window within TCP_MAXWIN. The window of
    // a SYN is not scaled.
    headers.th.th_win = std::uint16_t(sc->sc_win);
    list_options(sc, &options);
    return tcp_send_bare(headers, options,
                         {.seq = sc->sc_iss, .ack = sc->sc_irs + 1u, .flags = flags},
                         {.options = sc->sc_ipopts,
                          .route = &sc->sc_route,
                          .flags = ip_mtudisc ? int{IP_MTUDISC} : 0});
}

static void count_answer() REQUIRES(softnet_lock)
{
    tcp_statinc(TCP_STAT_SENT_ACKS);
    tcp_statinc(TCP_STAT_SENT);
}

/* A SYN that was sent again wants its answer again. */
static void answer_again(syn_cache *sc, const tcp_segment &seg, mbuf *way_back)
    REQUIRES(softnet_lock)
{
    tcp_statinc(TCP_STAT_SC_DUPLICATE_SYNS);
    // The newest way back replaces the old one, which the entry owned; without a new one the old
    // one stays.
    if (way_back) {
        m_freem(sc->sc_ipopts);
        sc->sc_ipopts = way_back;
    }
    sc->sc_peer_ts = seg.options.ts_val;
    if (syn_cache_respond(sc) == 0)
        count_answer();
}

static int mss_for(const mbuf *m)
{
    // The interface must not go away between finding it by its index and reading its MTU.
    const pserialize_read_guard reading;

    return tcp_mss_to_advertise(if_byindex(m->m_pkthdr.rcvif.index));
}

static std::uint16_t agreed_options(const tcp_segment &seg)
{
    std::uint16_t flags = 0;

    if (seg.options.ts_present && tcp_do_rfc1323 && tcp_do_timestamps)
        flags |= SCF_TIMESTAMP;
    // A shift of 0 is an offer too; a negative one means that the option was not there.
    if (seg.options.wscale >= 0 && tcp_do_rfc1323 && tcp_do_win_scale)
        flags |= SCF_WSCALE;
    if (seg.options.sack_permitted && tcp_do_sack)
        flags |= SCF_SACK_PERMIT;
    // A SYN asks for ECN with both flags together; one alone is no request.
    if ((seg.flags & (TH_ECE | TH_CWR)) == (TH_ECE | TH_CWR) && tcp_do_ecn)
        flags |= SCF_ECN_PERMIT;
    return flags;
}

static void note_request(syn_cache *sc, const tcp_segment &seg)
{
    const syn_cache_ends &ends = sc->sc_ends = ends_of(seg);

    sc->sc_flags = agreed_options(seg);
    sc->sc_irs = seg.seq;
    sc->sc_iss = tcp_new_iss(ends.local, ends.foreign, ends.lport, ends.fport);
    sc->sc_peer_ts = seg.options.ts_val;
    if (sc->sc_flags & SCF_TIMESTAMP)
        sc->sc_timebase = tcp_timebase(ends.local, ends.foreign);
    sc->sc_peer_mss = seg.options.maxseg;
    sc->sc_our_mss = mss_for(seg.m);
    if (sc->sc_flags & SCF_WSCALE) {
        sc->sc_requested_s_scale = std::uint8_t(seg.options.wscale);
        // The smallest shift with which a window can cover sb_max: if that is 262144, a shift of 2
        // reaches only 262140, so it is 3.
        sc->sc_request_r_scale = tcp_scale_for_buffers();
    }
}

bool syn_cache_add(socket *listening, tcp_segment *seg)
{
    mbuf *way_back = ip_srcroute(seg->m);

    // Only a SYN with the same sequence number is a repetition. Another number from the same port
    // goes on to get an entry of its own.
    if (syn_cache *sc = syn_cache_lookup(
            ends_of(*seg), [seg](const syn_cache &asked) { return asked.sc_irs == seg->seq; })) {
        answer_again(sc, *seg, way_back);
        m_freem(seg->m);
        return true;
    }
    syn_cache *sc = syn_cache_new();
    if (!sc) {
        // The caller keeps the segment when this returns false, so only the source route is freed.
        m_freem(way_back);
        return false;
    }
    note_request(sc, *seg);
    sc->sc_tp = intotcpcb(static_cast<inpcb *>(listening->so_pcb));
    sc->sc_ipopts = way_back;
    sc->sc_win = min(int(sbroom(&listening->so_rcv)), TCP_MAXWIN);
    m_freem(seg->m);
    // The entry goes into the cache only once its answer is sent, so a failure needs no
    // syn_cache_rm(). The segment is gone by now, hence true even then.
    if (syn_cache_respond(sc) != 0) {
        tcp_statinc(TCP_STAT_SC_UNANSWERED);
        syn_cache_discard(sc);
        return true;
    }
    count_answer();
    syn_cache_insert(sc, sc->sc_tp);
    return true;
}

/* The control block gets its addresses as if it had connected. */
static int take_addresses(inpcb *inp, syn_cache *sc, mbuf *way_back) REQUIRES(softnet_lock)
{
    const sockaddr_in peer = in_sockaddr(sc->sc_ends.foreign, sc->sc_ends.fport);

    // The local end is filled in first, so that inpcb_connect() finds the address and port the
    // peer has been talking to.
    inp->inp_local_addr() = sc->sc_ends.local;
    inpcb_set_port(inp, sc->sc_ends.lport);
    inpcb_set_state(inp, INPCB_ST_BOUND);
    // What moves to the control block is cleared in the entry, so that options and route have one
    // owner when the entry is discarded.
    inp->inp_ipopts = way_back ? way_back : std::exchange(sc->sc_ipopts, nullptr);
    inp->inp_rtcache = std::exchange(sc->sc_route, {});
    return inpcb_connect(inp, &peer, &lwp0);
}

static std::uint32_t flags_from(const syn_cache *sc, const tcpcb *listener)
{
    // Of the listener's flags only TF_NODELAY is passed on; the others come from what this
    // handshake agreed on.
    std::uint32_t flags = listener->t_flags & TF_NODELAY;

    if (sc->sc_rexmt_shift)
        flags |= TF_SYN_RETRANSMITTED;
    if (sc->sc_flags & SCF_WSCALE)
        flags |= TF_WSCALE_REQUESTED | TF_WSCALE_RECEIVED;
    if (sc->sc_flags & SCF_TIMESTAMP)
        flags |= TF_TSTAMP_REQUESTED | TF_TSTAMP_RECEIVED;
    if (sc->sc_flags & SCF_SACK_PERMIT)
        flags |= TF_SACK_OFFERED | TF_SACK_ENABLED;
    if (sc->sc_flags & SCF_ECN_PERMIT)
        flags |= TF_ECN_ENABLED;
    return flags;
}

/* What the program has set on its listening socket holds for all connections. */
static void inherit_settings(tcpcb *tp, const tcpcb *listener)
{
    inpcb *inp = tp->t_inpcb;
    const inpcb *from = listener->t_inpcb;

    inp->inp_iphdr.ip_ttl = from->inp_iphdr.ip_ttl;
    inp->inp_iphdr.ip_tos = from->inp_iphdr.ip_tos;
    inp->inp_min_ttl = from->inp_min_ttl;
    tcp_inherit_keepalive(tp, listener);
    tp->t_wanted_mss = listener->t_wanted_mss;
}

/* The connection is where it would be if it had sent the SYN|ACK itself. */
static void take_over_options(tcpcb *tp, const syn_cache *sc, const tcpcb *listener)
    REQUIRES(softnet_lock)
{
    // This has to come before tcp_mss_from_peer(), which reads t_wanted_mss.
    inherit_settings(tp, listener);
    tp->t_flags = flags_from(sc, listener);
    tp->snd_scale = tp->requested_s_scale = sc->sc_requested_s_scale;
    tp->rcv_scale = tp->request_r_scale = sc->sc_request_r_scale;
    tp->ts_timebase = sc->sc_timebase;
    tp->ts_recent = sc->sc_peer_ts;
    tp->ts_recent_age = tcp_now;
    tcp_template(tp);

    // Our SYN counts as sent but not yet acknowledged: with an iss of 1000, snd_una is 1000 and
    // snd_nxt 1001.
    tp->iss = tp->snd_una = tp->snd_up = sc->sc_iss;
    tp->snd_fack = tp->snd_high = tp->snd_recover = sc->sc_iss;
    tp->snd_nxt = tp->snd_max = sc->sc_iss + 1u;
    tp->irs = tp->snd_wl1 = sc->sc_irs;
    tp->rcv_nxt = tp->rcv_up = tp->last_ack_sent = sc->sc_irs + 1u;
    tp->rcv_adv = tp->rcv_nxt + std::uint32_t(sc->sc_win);
    tp->t_state = TCPS_SYN_RECEIVED;
    tcp_timer_arm(tp, TCPT_KEEP, tp->t_keepinit);

    tp->t_our_mss = sc->sc_our_mss;
    tcp_mss_from_peer(tp, sc->sc_peer_mss);
    // If the SYN|ACK had to be sent again, the connection starts with a single segment.
    // tcp_mss_from_peer() must have set t_peer_mss before.
    tp->snd_cwnd = sc->sc_rexmt_shift ? tp->t_peer_mss : tcp_initial_window(tp, tp->t_peer_mss);
    // A round trip time known from the route sets t_rexmt_cur, so this precedes arming the timer
    // with it.
    tcp_rmx_rtt(tp);
    tcp_timer_arm(tp, TCPT_REXMT, unsigned(tp->t_rexmt_cur));
}

/* There can be no connection. */
static syn_cache_result refuse_handshake(syn_cache *sc, tcp_segment *seg) REQUIRES(softnet_lock)
{
    tcp_respond(seg->m, {.seq = seg->ack, .ack = tcp_seq(0), .flags = TH_RST}, {});
    tcp_statinc(TCP_STAT_SC_ABORTED);
    syn_cache_discard(sc);
    return syn_cache_result::consumed;
}

/* Would the connection take the segment? If not, it would wait for its program half finished. */
static bool completes(const syn_cache &sc, const tcp_segment &seg)
{
    // With an irs of 5000 and a window of 100, number 5001 has offset 0. An empty segment fits up
    // to offset 100, one with data up to 99, and 5000 gives -1 and is refused.
    const int offset = seg.seq - (sc.sc_irs + 1u);

    return seg.ack == sc.sc_iss + 1u && offset >= 0 && offset + (seg.length > 0) <= sc.sc_win &&
           !tcp_from_the_past(seg, sc.sc_peer_ts);
}

/* Whoever sent this may not have heard the answer to his SYN. */
static void remind(syn_cache *sc, const tcp_segment &seg) REQUIRES(softnet_lock)
{
    m_freem(seg.m);
    // However many such segments arrive while tcp_now stays the same, only the first is answered.
    if (std::exchange(sc->sc_reminded, tcp_now) != tcp_now)
        syn_cache_respond(sc);
}

syn_cache_result syn_cache_get(socket *listening, tcp_segment *seg, socket **connected)
{
    const syn_cache_ends ends = ends_of(*seg);
    syn_cache *sc =
        syn_cache_lookup(ends, [seg](const syn_cache &asked) { return completes(asked, *seg); });

    if (!sc) {
        // No entry took the segment. Any entry with the same ends still means a handshake is under
        // way; without one the segment remains the caller's.
        sc = syn_cache_lookup(ends, [](const syn_cache &) { return true; });
        if (!sc)
            return syn_cache_result::none;
        remind(sc, *seg);
        return syn_cache_result::consumed;
    }

    socket *so = sonewconn(listening, false);
    if (!so) {
        /* The program or memory is behind for a moment, and the peer will say it again. */
        m_freem(seg->m);
        // The entry is still in the cache, so a later acknowledgement can complete it.
        return syn_cache_result::consumed;
    }
    const tcpcb *listener = sc->sc_tp;
    // From here on no lookup finds the entry, and both ways out must end in syn_cache_discard().
    syn_cache_rm(sc);
    auto *inp = static_cast<inpcb *>(so->so_pcb);
    if (take_addresses(inp, sc, ip_srcroute(seg->m)) != 0) {
        soqremque(so, 0);
        soabort(so);
        // soabort() comes back without softnet_lock, which refuse_handshake() requires.
        mutex_enter(softnet_lock);
        return refuse_handshake(sc, seg);
    }
    take_over_options(intotcpcb(inp), sc, listener);
    tcp_statinc(TCP_STAT_ACCEPTED);
    tcp_statinc(TCP_STAT_SC_COMPLETED);
    syn_cache_discard(sc);
    *connected = so;
    // The segment is not freed here: the caller goes on with it, now for the new socket.
    return syn_cache_result::connected;
}
