/* Making a segment, and noting what it says. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/ip_var.h"
#include "netinet/tcp/congestion/congctl.h"
#include "netinet/tcp/option_list.h"
#include "netinet/tcp/output_impl.h"
#include "netinet/tcp/sack.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/timer.h"

/* The low bits of `ip_tos`. */
static constexpr std::uint8_t IPTOS_ECN_ECT0 = 0x2;

// `answers` is set for a SYN that also acknowledges one. Such an answer may carry a window scale
// only if the peer's SYN had one, while a first SYN offers it unasked.
static void add_syn_options(tcpcb *tp, bool answers, option_list *options)
{
    rtentry *rt = inpcb_rtentry(tp->t_inpcb);

    // Kept in the connection because begin_sending() later derives from it how much the peer may
    // put into one segment.
    tp->t_our_mss = tcp_mss_to_advertise(rt ? rt->rt_ifp : nullptr);
    inpcb_rtentry_unref(rt, tp->t_inpcb);
    options->add_maxseg(tp->t_our_mss);
    if (tp->t_flags & TF_WSCALE_REQUESTED && (!answers || tp->t_flags & TF_WSCALE_RECEIVED))
        options->add_wscale(tp->request_r_scale);
    if (tcp_do_sack)
        options->add({TCPOPT_SACK_PERMITTED, TCPOLEN_SACK_PERMITTED});
}

static void add_timestamp(tcpcb *tp, option_list *options) REQUIRES(softnet_lock)
{
    const std::uint32_t now = tcp_now - tp->ts_timebase;

    options->add_timestamp(now, tp->ts_recent.number);
    // Zero means that no measurement for growing the receive buffer is running, so a time already
    // noted is not overwritten.
    if (tp->rcv_autosize_ts == 0 && tcp_socket(tp)->so_rcv.sb_flags & SB_AUTOGROW)
        tp->rcv_autosize_ts = now;
}

static void add_sack_blocks(tcpcb *tp, int count, option_list *options)
{
    sack_block blocks[TCP_MAX_SACK_BLOCKS];

    // The length byte below is made from the count that comes back, not from the one asked for, so
    // that it agrees with the blocks written. Three blocks of eight bytes give 2 + 24 = 26.
    count = tcp_sack_blocks(tp, blocks, count);
    options->align_head();
    options->add({TCPOPT_SACK, std::uint8_t(2 + count * sizeof(sack_block))});
    for (int i = 0; i < count; i++) {
        options->add(blocks[i].left);
        options->add(blocks[i].right);
    }
}

static void list_options(tcpcb *tp, const tcp_departure &out, option_list *options)
    REQUIRES(softnet_lock)
{
    const bool syn = out.flags & TH_SYN, first = syn && !(out.flags & TH_ACK);

    if (tp->t_flags & TF_NO_OPTIONS)
        return;
    if (syn)
        add_syn_options(tp, !first, options);
    // The first SYN offers timestamps, and everything later carries them only if the peer sent
    // them too. In a SYN with all options, 4 bytes of segment size, 4 of window scale and 2 of
    // SACK permission make 10, so the timestamp's head needs no padding and the list ends at 20.
    if (tp->t_flags & TF_TSTAMP_REQUESTED && (first || tp->t_flags & TF_TSTAMP_RECEIVED))
        add_timestamp(tp, options);
    /* The blocks are aligned behind whole words. */
    if (out.sack_blocks && options->has_room(4 + unsigned(out.sack_blocks) * sizeof(sack_block)))
        add_sack_blocks(tp, out.sack_blocks, options);
    // The header's length field counts words of four bytes, so the list must end on one.
    options->finish();
}

static void count_departure(tcpcb *tp, const tcp_departure &out) REQUIRES(softnet_lock)
{
    // Has to run while TF_ACK_NOW is still set and before snd_nxt moves, since both decide what is
    // counted. These counters include segments that ip_output() then refuses; TCP_STAT_SENT does
    // not.
    if (out.length == 0) {
        tcp_statinc(tp->t_flags & TF_ACK_NOW        ? TCP_STAT_SENT_ACKS
                    : out.flags & (TH_SYN | TH_FIN) ? TCP_STAT_SENT_CONTROL
                    : tp->snd_up > tp->snd_una      ? TCP_STAT_SENT_URGENT
                                                    : TCP_STAT_SENT_WINDOWS);
    } else if (tp->t_force && out.length == 1) {
        tcp_statinc(TCP_STAT_SENT_PROBES);
    } else if (out.hole || tp->snd_nxt < tp->snd_max) {
        tcp_statinc(TCP_STAT_RESENT);
        tcp_statadd(TCP_STAT_RESENT_BYTES, unsigned(out.length));
        tp->t_sndrexmitpack++;
    } else {
        tcp_statinc(TCP_STAT_SENT_DATA);
        tcp_statadd(TCP_STAT_SENT_BYTES, unsigned(out.length));
    }
}

/* Mostly the data follows that of the last segment, so one begins to look there. */
static mbuf *find_data(tcpcb *tp, const tcp_departure &out, int *at) REQUIRES(softnet_lock)
{
    mbuf *m = tcp_socket(tp)->so_snd.sb_mb;
    int offset = out.offset;

    // `t_inoff` is the last segment's place in the whole buffer, `t_lastoff` its place in the mbuf
    // `t_lastm`. After 1460 bytes from the start of an mbuf of 2048, the next segment begins the
    // search at 1460 in the same mbuf; the one after it begins at 2920 and moves on to 872 in the
    // next.
    if (tp->t_lastm && out.offset == tp->t_inoff + tp->t_lastlen) {
        m = tp->t_lastm;
        offset = tp->t_lastoff + tp->t_lastlen;
    }
    // An offset equal to the mbuf's length belongs to the next one. The offset must lie inside the
    // buffered data, or the walk runs off the chain; make_packet() therefore does not come here
    // without data.
    while (offset >= m->m_len) {
        offset -= m->m_len;
        m = m->m_next;
    }
    // This points into the send buffer and is of use only as long as that mbuf stays there.
    tp->t_lastm = m;
    tp->t_lastoff = offset;
    tp->t_inoff = out.offset;
    tp->t_lastlen = out.length;
    *at = offset;
    return m;
}

/* A packet with room for its headers and with the data, which it shares with the buffer. */
static mbuf *make_packet(tcpcb *tp, const tcp_departure &out, int headers) REQUIRES(softnet_lock)
{
    mbuf *m = tcp_header_mbuf(headers);

    if (!m)
        return nullptr;
    m->m_len = headers;
    m->m_pkthdr.len = headers + out.length;
    if (out.length == 0)
        return m;

    int at;
    const mbuf *data = find_data(tp, out, &at);
    // Data that fits behind the headers is copied, which saves a second mbuf.
    if (out.length <= M_TRAILINGSPACE(m)) {
        m_copydata(data, at, out.length, m->m_data + headers);
        m->m_len += out.length;
    } else {
        m->m_next = m_copym(const_cast<mbuf *>(data), at, out.length, M_NOSLEEP);
        if (!m->m_next)
            return m_freem(m);
    }
    return m;
}

/* Routers that meet congestion mark packets instead of dropping them, RFC 3168. */
static void set_ecn(tcpcb *tp, const tcp_departure &out, tcp_headers *headers)
    REQUIRES(softnet_lock)
{
    std::uint8_t &flags = headers->th.th_flags;

    // A SYN asks for ECN by carrying both flags. With tcp_ecn_maxretries at 1, the first SYN and
    // one repetition ask, and the next repetition finds the counter at 0 and goes without.
    if (tp->t_state == TCPS_SYN_SENT && tcp_do_ecn) {
        if (!(tp->t_flags & TF_SYN_RETRANSMITTED))
            tp->t_ecn_retries = std::uint8_t(tcp_ecn_maxretries);
        else if (tp->t_ecn_retries)
            tp->t_ecn_retries--;
        else
            return; /* somebody on the way may not like such SYNs */
        flags |= TH_ECE | TH_CWR;
    }
    if (!(tp->t_flags & TF_ECN_ENABLED) || tp->t_state < TCPS_ESTABLISHED)
        return;
    // Only new data is marked as ECN capable, not retransmissions or window probes. The comparison
    // relies on snd_nxt not having moved for this segment yet.
    if (out.length > 0 && !out.hole && tp->snd_nxt >= tp->snd_max && !tp->t_force) {
        headers->ip.ip_tos |= IPTOS_ECN_ECT0;
        tcp_statinc(TCP_STAT_ECN_CAPABLE);
        // The answer to the peer's echo is given once, with new data, and then forgotten. The echo
        // below is repeated in each segment while its flag stands.
        if (tp->t_flags & TF_ECN_SEND_CWR) {
            flags |= TH_CWR;
            tp->t_flags &= ~TF_ECN_SEND_CWR;
        }
    }
    if (tp->t_flags & TF_ECN_SEND_ECE)
        flags |= TH_ECE;
}

/* Little room is none, and what the peer was once told stays true. */
static int window_to_tell(const tcpcb *tp, const tcp_sending &all, int room) REQUIRES(softnet_lock)
{
    // With a buffer of 65536 and segments of 1460, a room of 1000 is told as 0, so that the peer
    // does not fill it with tiny segments. If he was already promised 500 bytes that he has not
    // used, the result is 500.
    if (room < tcp_buffer_size(&tcp_socket(tp)->so_rcv) / 4 && room < all.rcv_segment)
        room = 0;
    return max(min(room, TCP_MAXWIN << tp->rcv_scale), tp->rcv_adv - tp->rcv_nxt);
}

static tcp_seq number_of(tcpcb *tp, const tcp_departure &out)
{
    if (out.hole)
        return out.hole->rxmit;
    const bool takes_numbers = out.length > 0 || out.flags & (TH_SYN | TH_FIN);
    // A bare acknowledgement uses the highest number sent, because snd_nxt may have gone back for
    // a retransmission and the peer could take an old number for a duplicate. While the persist
    // timer runs, snd_nxt is used instead.
    return takes_numbers || tcp_timer_armed(tp, TCPT_PERSIST) ? tp->snd_nxt : tp->snd_max;
}

/* Urgent data is announced until it has arrived. */
static void set_urgent(tcpcb *tp, tcp_seq seq, tcp_header *th)
{
    if (tp->snd_up > seq) {
        // The field is a distance from the segment's own number and has 16 bits: a segment at 1000
        // with urgent data up to 1200 says 200.
        th->th_urp = std::uint16_t(min(tp->snd_up - seq, 65535));
        th->th_flags |= TH_URG;
    }
    // Without urgent data the mark moves along with what is acknowledged. Left far behind, it
    // would seem to lie ahead once the sequence numbers wrap.
    tp->snd_up = max(tp->snd_up, tp->snd_una);
}

static void write_headers(tcpcb *tp, const tcp_departure &out, unsigned options, int window,
                          mbuf *m) REQUIRES(softnet_lock)
{
    tcp_headers &headers = *mtod<tcp_headers>(m);
    const inpcb *inp = tp->t_inpcb;
    const tcp_seq seq = number_of(tp, out);

    headers = tp->t_template;
    headers.ip.ip_len = std::uint16_t(m->m_pkthdr.len);
    headers.ip.ip_ttl = inp->inp_iphdr.ip_ttl;
    headers.ip.ip_tos = inp->inp_iphdr.ip_tos;

    tcp_header &th = headers.th;
    th.th_seq = seq.number;
    th.th_ack = tp->rcv_nxt.number;
    th.set_header_length(sizeof(th) + options);
    // Set before the next two calls, which add their own bits to it.
    th.th_flags = out.flags;
    th.th_win = tcp_window_field(tp, window);
    if (th.th_win == 0)
        tp->t_sndzerowin++;
    if (out.length > 0 && out.offset + out.length == int(tcp_socket(tp)->so_snd.sb_cc))
        th.th_flags |= TH_PUSH;
    set_urgent(tp, seq, &th);
    set_ecn(tp, out, &headers);

    // The template's sum is completed with the length of options and data, which differs from
    // segment to segment. Summing the contents is left to whoever acts on the flags below.
    th.th_sum = in_cksum_fold(th.th_sum + options + unsigned(out.length));
    m->m_pkthdr.csum_data = offsetof(tcp_header, th_sum);
    m->m_pkthdr.csum_flags = out.large ? M_CSUM_TSOv4 : M_CSUM_TCPv4;
    m->m_pkthdr.segsz = out.large ? unsigned(out.segment) : 0;
}

/* The segment takes its sequence numbers. */
static void take_sequence_numbers(tcpcb *tp, const tcp_departure &out) REQUIRES(softnet_lock)
{
    const tcp_seq first = tp->snd_nxt;
    // SYN and FIN take one number each in addition to the data: 1000 bytes with a FIN take 1001.
    const auto numbers = std::uint32_t(out.length + ((out.flags & (TH_SYN | TH_FIN)) != 0));

    // Filling a hole moves only the hole's own mark; snd_nxt stays where new data goes on.
    if (out.hole) {
        out.hole->rxmit += std::uint32_t(out.length);
        out.hole->later = tp->snd_max;
        return;
    }
    if (tp->t_force && tcp_timer_armed(tp, TCPT_PERSIST)) {
        /* A probe of the window, which may well be ignored. */
        tp->snd_max = max(tp->snd_max, first + numbers);
        // snd_nxt stays, so the next probe sends the same byte, but snd_max covers it in case the
        // peer does accept and acknowledge it.
        return;
    }
    tp->snd_nxt += numbers;
    if (tp->snd_nxt <= tp->snd_max)
        return;
    tp->snd_max = tp->snd_nxt;
    // `snd_small` is the end of the last short segment, and data_worth_sending() holds back
    // further small pieces until it is acknowledged. `snd_full` moves only when the full segment
    // it marks is no longer on its way.
    if (out.length < out.segment)
        tp->snd_small = tp->snd_max;
    else if (!tcp_on_its_way(tp, tp->snd_full))
        tp->snd_full = tp->snd_max;
    // One segment is timed at a time, and 0 means none. Retransmissions have returned above, since
    // an acknowledgement would not tell which copy it answers.
    if (tp->t_rtt_start == 0) {
        tp->t_rtt_start = tcp_now;
        tp->t_rtt_seq = first;
        tcp_statinc(TCP_STAT_TIMED);
    }
}

static void arm_a_timer(tcpcb *tp, const tcp_departure &out) REQUIRES(softnet_lock)
{
    if (tp->snd_nxt != tp->snd_una || out.hole) {
        if (tcp_timer_armed(tp, TCPT_REXMT))
            return;
        // The window was closed and data goes out again, so retransmission takes over from
        // probing. A probe itself leaves the persist timer running.
        if (tcp_timer_armed(tp, TCPT_PERSIST)) {
            if (tp->t_force)
                return;
            tcp_timer_disarm(tp, TCPT_PERSIST);
            tp->t_rexmt_shift = 0;
        }
        tcp_timer_arm(tp, TCPT_REXMT, unsigned(tp->t_rexmt_cur));
    } else if (out.length == 0 && tcp_socket(tp)->so_snd.sb_cc &&
               !tcp_timer_armed(tp, TCPT_REXMT) && !tcp_timer_armed(tp, TCPT_PERSIST)) {
        tp->t_rexmt_shift = 0;
        tcp_setpersist(tp);
    }
}

/* Also when nothing could be sent, somebody has to try again. */
static int no_memory(tcpcb *tp) REQUIRES(softnet_lock)
{
    // The connection slows down and a timer is sure to run, so the ENOBUFS returned here can
    // become a success in tcp_output().
    tcp_statinc(TCP_STAT_NO_BUFFERS);
    tcp_quench(tp);
    if (!tcp_timer_armed(tp, TCPT_REXMT) && !tcp_timer_armed(tp, TCPT_PERSIST))
        tcp_timer_arm(tp, TCPT_REXMT, unsigned(tp->t_rexmt_cur));
    return ENOBUFS;
}

static void note_departure(tcpcb *tp, int length, int window) REQUIRES(softnet_lock)
{
    tcp_statinc(TCP_STAT_SENT);
    tp->t_pmtud_mtu_sent = max(tp->t_pmtud_mtu_sent, length);
    // The promised edge only moves forward, and only once the segment that tells of it has left.
    if (window > 0)
        tp->rcv_adv = max(tp->rcv_adv, tp->rcv_nxt + std::uint32_t(window));
    tp->last_ack_sent = tp->rcv_nxt;
    if (tp->t_flags & TF_DELAYED_ACK)
        tcp_statinc(TCP_STAT_WITH_DELAYED_ACK); /* its timer finds nothing to do */
    // Each segment acknowledges all that has arrived, so neither kind of acknowledgement is owed
    // any longer.
    tp->t_flags &= ~(TF_ACK_NOW | TF_DELAYED_ACK);
}

static int note_failure(tcpcb *tp, const tcp_departure &out, int error) REQUIRES(softnet_lock)
{
    // Takes back the step made in take_sequence_numbers(), so that this part of the hole is
    // planned again. For other data snd_nxt stays advanced, and the retransmission timer treats it
    // like a loss on the way.
    if (out.hole)
        out.hole->rxmit = out.hole->rxmit - std::uint32_t(out.length);
    // The acknowledgement did not leave, so its delay starts over.
    if (tp->t_flags & TF_DELAYED_ACK)
        tcp_delay_ack(tp);
    if (error == ENOBUFS || error == ENOMEM)
        return no_memory(tp);
    return error;
}

int tcp_send_segment(tcpcb *tp, const tcp_sending &all, const tcp_departure &out)
{
    inpcb *inp = tp->t_inpcb;
    option_list options;

    // A repeated SYN must have the same number as the first, wherever snd_nxt stands.
    if (out.flags & TH_SYN)
        tp->snd_nxt = tp->iss;
    list_options(tp, out, &options);
    const int headers = int(sizeof(tcp_headers) + options.length());
    mbuf *m = make_packet(tp, out, headers);
    if (!m)
        return no_memory(tp);

    const int window = window_to_tell(tp, all, out.window);
    // Counting and writing the headers compare snd_nxt with snd_max as they were before this
    // segment, so both come before it takes its numbers. The timer comes after, as it looks at
    // what is then outstanding.
    count_departure(tp, out);
    write_headers(tp, out, options.length(), window, m);
    memcpy(m->m_data + sizeof(tcp_headers), options.bytes(), options.length());
    take_sequence_numbers(tp, out);
    arm_a_timer(tp, out);

    // Read now because ip_output() takes the packet over, and it may be gone afterwards.
    const int length = m->m_pkthdr.len;
    const int route_only = inp->inp_socket->so_options & SO_DONTROUTE ? int{IP_ROUTETOIF} : 0;
    const int error = ip_output(m, {.options = inp->inp_ipopts,
                                    .route = &inp->inp_rtcache,
                                    .flags = route_only | (tp->t_mtudisc ? int{IP_MTUDISC} : 0),
                                    .inp = inp});
    if (error)
        return note_failure(tp, out, error);
    note_departure(tp, length, window);
    return 0;
}
