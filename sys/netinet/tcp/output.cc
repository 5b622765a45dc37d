/* Is there something to send now, and how much? */
#include "abi/errno.h"
#include "io/socket/socket.h"
#include "net/interface/if.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/ip_var.h"
#include "netinet/tcp/congestion/congctl.h"
#include "netinet/tcp/output_impl.h"
#include "netinet/tcp/sack.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/timer.h"

static constexpr int HEADERS = sizeof(tcp_headers);
static constexpr int maxburst = 4; /* segments in one call */

/* What segments have in each state. */
static constexpr std::array<std::uint8_t, 11> tcp_outflags = {
    0,
    0,
    TH_SYN,
    TH_SYN | TH_ACK,
    TH_ACK,
    TH_ACK,
    TH_FIN | TH_ACK,
    TH_FIN | TH_ACK,
    TH_FIN | TH_ACK,
    TH_ACK,
    TH_ACK,
};

/* What fits into a packet on the way, without the two headers. */
static int path_segment(tcpcb *tp, bool *offload)
{
    inpcb *inp = tp->t_inpcb;
    rtentry *rt = inpcb_rtentry(inp);
    std::uint64_t mtu = 0;

    if (rt) {
        const ifnet *ifp = rt->rt_ifp;
        *offload = ifp->if_capenable & IFCAP_TSO4;
        if (tp->t_mtudisc && rt->rt_rmx.rmx_mtu)
            mtu = rt->rt_rmx.rmx_mtu;
        else if (tp->t_mtudisc || ifp->if_flags & IFF_LOOPBACK ||
                 in_localaddr(inp->inp_foreign_addr()))
            mtu = ifp->if_mtu;
        inpcb_rtentry_unref(rt, inp);
    }
    return mtu ? int(min(mtu, std::uint64_t{IP_MAXPACKET})) - HEADERS : tcp_mssdflt;
}

/* Windows are counted in segments, so they change with them. */
static void change_segment_size(tcpcb *tp, int size)
{
    if (size < tp->t_seg_size) {
        tp->snd_cwnd = max(size, tp->snd_cwnd / tp->t_seg_size * size);
        tp->snd_ssthresh = max(size, tp->snd_ssthresh / tp->t_seg_size * size);
    }
    tp->t_seg_size = size;
}

/* After a pause nobody knows what the path takes. */
static void slow_down_after_pause(tcpcb *tp, const tcp_sending &all)
{
    if (tcp_cwm)
        tp->snd_cwnd =
            min(tp->snd_cwnd, all.segment * tcp_cwm_burstsize + (tp->snd_nxt - tp->snd_una));
    else if (all.idle && tcp_now - tp->t_rcvtime >= unsigned(tp->t_rexmt_cur))
        tp->snd_cwnd = min(tp->snd_cwnd, tcp_initial_window(tp, all.segment));
}

static int begin_sending(tcpcb *tp, tcp_sending *all) REQUIRES(softnet_lock)
{
    const int path = path_segment(tp, &all->offload);
    const int options = tcp_optlen(tp) + ip_optlen(tp->t_inpcb);
    const int least = options + HEADERS;
    /* Two fit into the buffer, so that there is one to send while the other is on its way. */
    const int half = max(int(tcp_socket(tp)->so_snd.sb_highwater) / 2, least);

    /* However small a program wants segments, there is something in them. */
    const int wanted = max(tp->t_peer_mss, options + least);

    all->segment = min(min(path, wanted) - options, half);
    all->rcv_segment = min(path, tp->t_our_mss) - options;
    all->idle = tp->snd_max == tp->snd_una;
    if (all->segment < least)
        return EMSGSIZE;
    if (all->segment != tp->t_seg_size)
        change_segment_size(tp, all->segment);
    slow_down_after_pause(tp, *all);
    return 0;
}

/* Fill a hole, as far as what is on its way leaves room in the congestion window. */
static bool plan_retransmission(const tcpcb *tp, const sack_retransmission &next, int buffered,
                                tcp_departure *out)
{
    if (!next.hole || next.hole->rxmit >= tp->snd_recover)
        return false;
    const int room = min(tp->snd_wnd, tp->snd_cwnd) - next.bytes;
    const int offset = next.hole->rxmit - tp->snd_una;
    int length = min(next.hole->end, tp->snd_recover) - next.hole->rxmit;

    length = min(min(length, room), buffered - offset);
    if (length <= 0)
        return false;
    out->offset = offset;
    out->length = length;
    out->hole = next.hole;
    out->more = true;
    out->flags &= ~TH_FIN;
    return true;
}

/* How far into the buffer may be sent? */
static int limit_of(tcpcb *tp, int offset, int buffered, int resent, tcp_departure *out)
{
    const int window = min(tp->snd_wnd, tp->snd_cwnd);

    if (tp->t_force && window == 0) {
        if (offset < buffered)
            out->flags &= ~TH_FIN;
        return 1;
    }
    if (tp->t_force) {
        tcp_timer_disarm(tp, TCPT_PERSIST);
        tp->t_rexmt_shift = 0;
    }
    if (tp->t_partial_acks < 0 || !(tp->t_flags & TF_SACK_ENABLED))
        return window;
    const int new_data = max(tp->snd_nxt - tp->sack_newdata, 0);
    return min(tp->snd_wnd, offset + max(tp->snd_cwnd - new_data - resent, 0));
}

/* The window is closed, maybe over what is on its way. Ask from time to time, from its edge on. */
static void stop_at_closed_window(tcpcb *tp)
{
    tp->snd_nxt = tp->snd_una;
    if (tcp_timer_armed(tp, TCPT_PERSIST))
        return;
    tcp_timer_disarm(tp, TCPT_REXMT);
    tp->t_rexmt_shift = tp->t_timeouts = 0;
    tcp_setpersist(tp);
}

/* New data, or what the retransmission timer went back to. */
static void plan_data(tcpcb *tp, int buffered, int resent, tcp_departure *out)
{
    const int offset = out->offset = tp->snd_nxt - tp->snd_una;
    const int limit = limit_of(tp, offset, buffered, resent, out);
    const bool closed =
        limit == 0 && tp->snd_wnd == 0 && (buffered > 0 || tp->snd_max > tp->snd_una);

    out->length = min(buffered, limit) - offset;
    /* The end goes with the last data, once. */
    if (out->length < 0 || limit < buffered || closed)
        out->flags &= ~TH_FIN;
    out->length = max(out->length, 0);
    if (closed)
        stop_at_closed_window(tp);
}

static void cut_to_segment(const tcpcb *tp, tcp_departure *out, bool offload)
{
    if (out->length <= out->segment)
        return;
    const int most = int(IP_MAXPACKET - HEADERS - TCP_MAXOPTIONS) - ip_optlen(tp->t_inpcb);
    const int whole = min(out->length, most) / out->segment * out->segment;

    out->large = offload && whole > out->segment && tp->snd_up <= tp->snd_nxt;
    out->length = out->large ? whole : out->segment;
    out->more = true;
    out->flags &= ~TH_FIN;
}

/* The buffer is what slows this connection down. */
static void grow_send_buffer(const tcpcb *tp, sockbuf *sb, int offset) REQUIRES(softnet_lock)
{
    const auto used = int(sb->sb_cc), size = int(sb->sb_highwater);

    if (!tcp_do_autosndbuf || !(sb->sb_flags & SB_AUTOGROW) || size > tp->snd_wnd / 4 * 5 ||
        used < size / 8 * 7 || used >= tcp_autosndbuf_max ||
        min(tp->snd_wnd, tp->snd_cwnd) < used - offset)
        return;
    if (!sbreserve(sb, unsigned(min(size + tcp_autosndbuf_inc, tcp_autosndbuf_max)), sb->sb_so))
        sb->sb_flags &= ~SB_AUTOGROW;
}

static tcp_departure plan(tcpcb *tp, const tcp_sending &all) REQUIRES(softnet_lock)
{
    socket *so = tcp_socket(tp);
    const auto buffered = int(so->so_snd.sb_cc);
    const bool sack = tp->t_flags & TF_SACK_ENABLED;
    bool offload = all.offload && !(tp->t_flags & (TF_ECN_SEND_CWR | TF_ECN_SEND_ECE));
    tcp_departure out = {.segment = all.segment, .flags = tcp_outflags[unsigned(tp->t_state)]};

    if (const int blocks = tcp_sack_numblks(tp)) {
        const int option = 4 + blocks * int(sizeof(sack_block));
        if (option < all.segment) {
            out.sack_blocks = blocks;
            out.segment -= option;
        }
        offload = offload && !tp->t_dsack_pending;
    }
    out.window = tcp_receive_room(tp);
    if (out.flags & TH_SYN) {
        /* That was sent, and nobody asks for it again. */
        if (tp->snd_nxt != tp->snd_una && !(tp->t_flags & TF_ACK_NOW))
            out.flags &= ~TH_SYN;
        return out;
    }

    if (sack && tp->snd_nxt < tp->snd_max)
        tcp_sack_adjust(tp);
    const sack_retransmission next =
        sack && tp->t_partial_acks >= 0 ? tcp_sack_output(tp) : sack_retransmission{};
    if (!plan_retransmission(tp, next, buffered, &out))
        plan_data(tp, buffered, next.bytes, &out);
    cut_to_segment(tp, &out, offload);
    grow_send_buffer(tp, &so->so_snd, out.offset);
    return out;
}

/*
 * On the way to oneself segments are so large that less than one may still be much. There is no use
 * in waiting for more of it when the buffer is full, when the peer has room for no more and nothing
 * is on its way to him, or when the program may be waiting itself, for an answer to what it has
 * just sent.
 */
static bool much_for_a_piece(const tcpcb *tp, int length, bool idle) REQUIRES(softnet_lock)
{
    const sockbuf *sb = &tcp_socket(tp)->so_snd;

    return length >= TCP_ORDINARY_SEGMENT &&
           (tp->t_large_piece || sbroom(sb) < long(sb->sb_lowwater) ||
            (idle && length < int(sb->sb_cc)));
}

/*
 * A small piece waits until the last small one has arrived, a gentler form of RFC 896. It does not
 * wait for full segments: a peer that lacks the end of a request may delay their acknowledgement.
 */
static bool data_worth_sending(const tcpcb *tp, const tcp_sending &all, const tcp_departure &out)
    REQUIRES(softnet_lock)
{
    const socket *so = tcp_socket(tp);

    if (out.length == 0)
        return false;
    if (out.length >= out.segment || out.hole || tp->t_force || tp->snd_nxt < tp->snd_max ||
        out.length >= tp->max_sndwnd / 2 || much_for_a_piece(tp, out.length, all.idle))
        return true;
    return !(so->so_state & SS_MOREDATA) &&
           (!tcp_on_its_way(tp, tp->snd_small) || tp->t_flags & TF_NODELAY) &&
           out.offset + out.length >= int(so->so_snd.sb_cc);
}

/* The peer is told of more room when that is worth two segments, or half of the buffer. */
static bool window_worth_telling(const tcpcb *tp, const tcp_sending &all, const tcp_departure &out)
    REQUIRES(softnet_lock)
{
    const int shift = tp->rcv_scale;
    const int window = min(out.window, TCP_MAXWIN << shift);
    const int told = max(tp->rcv_adv - tp->rcv_nxt, 0);
    const int more = window - told;

    return !TCPS_HAVERCVDFIN(tp->t_state) && told >> shift < window >> shift &&
           (more >= 2 * all.rcv_segment || 2 * more >= tcp_buffer_size(&tcp_socket(tp)->so_rcv));
}

static bool worth_sending(const tcpcb *tp, const tcp_sending &all, const tcp_departure &out)
    REQUIRES(softnet_lock)
{
    return data_worth_sending(tp, all, out) || tp->t_flags & TF_ACK_NOW ||
           out.flags & (TH_SYN | TH_FIN) || tp->snd_up > tp->snd_nxt ||
           (out.window > 0 && window_worth_telling(tp, all, out));
}

/* As long as anything is to be sent or to be answered, one of the two timers runs. */
static void keep_a_timer(tcpcb *tp) REQUIRES(softnet_lock)
{
    const bool outstanding = tp->snd_max > tp->snd_una;

    if ((!outstanding && tcp_socket(tp)->so_snd.sb_cc == 0) || tcp_timer_armed(tp, TCPT_REXMT) ||
        tcp_timer_armed(tp, TCPT_PERSIST))
        return;
    if (outstanding) {
        tcp_timer_arm(tp, TCPT_REXMT, unsigned(tp->t_rexmt_cur));
    } else {
        tp->t_rexmt_shift = 0;
        tcp_setpersist(tp);
    }
}

/* Is all on its way that may be? Where the window is closed, a timer asks for more. */
static bool nothing_may_go(tcpcb *tp) REQUIRES(softnet_lock)
{
    const int on_its_way = tp->snd_nxt - tp->snd_una;
    const int buffered = int(tcp_socket(tp)->so_snd.sb_cc);
    const int window = min(tp->snd_wnd, tp->snd_cwnd);

    if (window == 0)
        return on_its_way == 0 && (buffered == 0 || tcp_timer_armed(tp, TCPT_PERSIST));
    return on_its_way == buffered || on_its_way >= window;
}

/* What most calls find: the peer knows how much it may send, and there is nothing else to say. */
static bool nothing_new(tcpcb *tp) REQUIRES(softnet_lock)
{
    const int more = tcp_receive_room(tp) - (tp->rcv_adv - tp->rcv_nxt);
    const int little =
        min(2 * min(tp->t_seg_size, tp->t_our_mss), tcp_buffer_size(&tcp_socket(tp)->so_rcv) / 2);

    return tp->t_state == TCPS_ESTABLISHED && tp->snd_nxt == tp->snd_max &&
           !(tp->t_flags & TF_ACK_NOW) && !tp->t_force && tp->t_partial_acks < 0 &&
           tp->snd_up <= tp->snd_nxt && more < little && nothing_may_go(tp);
}

int tcp_bear(tcpcb *tp, int error)
{
    if (tp->t_state < TCPS_SYN_RECEIVED)
        return error;
    tp->t_softerror = error;
    keep_a_timer(tp);
    return 0;
}

int tcp_output(tcpcb *tp)
{
    tcp_sending all = {};

    KASSERT(solocked(tcp_socket(tp)));
    if (nothing_new(tp))
        return 0;
    if (int error = begin_sending(tp, &all))
        return tcp_bear(tp, error);
    for (int left = maxburst;;) {
        const tcp_departure out = plan(tp, all);
        if (!worth_sending(tp, all, out)) {
            keep_a_timer(tp);
            return 0;
        }
        if (int error = tcp_send_segment(tp, all, out))
            return error == ENOBUFS ? 0 : tcp_bear(tp, error);
        if (!out.more || (--left == 0 && !tp->t_congctl->whole_window))
            return 0;
    }
}
