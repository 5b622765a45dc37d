/* Segments that came in: whose are they, and what do they deserve? */
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/base/printf.h"
#include "kern/entropy/cprng.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/minmax.h"
#include "netinet/ip/in.h"
#include "netinet/ip/reception.h"
#include "netinet/tcp/input/segment.h"
#include "netinet/tcp/option_list.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/timewait/vtw.h"
#include <utility>

namespace
{
/* So many a second, as a setting says. */
struct rate {
    timeval last;
    int count;

    bool allows(int limit) { return ppsratecheck(&last, &count, limit); }
};
} // namespace

/*
 * Who counts the resets that he gets must not learn whether a segment that he sent in another's
 * name was answered, too: there are up to half as many as the setting allows, and nobody knows how
 * many.
 */
static bool may_reset()
{
    static constinit rate resets = {};
    static constinit int fewer = 0;
    const int limit = tcp_rst_ppslim;
    const bool allowed = resets.allows(limit < 0 ? limit : max(limit - fewer, 0));

    if (resets.count == 1)
        fewer = int(cprng_fast32() % unsigned(max(limit, 0) / 2 + 1));
    return allowed;
}

bool tcp_may_log()
{
    constexpr int most_a_second = 2;
    static constinit rate lines = {};

    return lines.allows(most_a_second);
}

static bool refuse_segment(mbuf *m, tcp_stat reason) REQUIRES(softnet_lock)
{
    tcp_statinc(reason);
    m_freem(m);
    return false;
}

/* Have both headers in one piece. False: the packet is gone. */
static bool read_headers(mbuf *m, int offset, tcp_segment *seg) REQUIRES(softnet_lock)
{
    if (m->m_len < offset + int(sizeof(tcp_header)) &&
        !(m = m_pullup(m, offset + int(sizeof(tcp_header)))))
        return refuse_segment(nullptr, TCP_STAT_TOO_SHORT);
    const int total = mtod<ip_header>(m)->ip_len;
    const auto *th = reinterpret_cast<const tcp_header *>(m->m_data + offset);
    const int headers = offset + int(th->header_length());
    if (headers < offset + int(sizeof(*th)) || headers > total)
        return refuse_segment(m, TCP_STAT_BAD_OFFSET);
    if (m->m_len < headers) {
        if (!(m = m_pullup(m, headers)))
            return refuse_segment(nullptr, TCP_STAT_TOO_SHORT);
        th = reinterpret_cast<const tcp_header *>(m->m_data + offset);
    }

    *seg = {.m = m,
            .ip = mtod<ip_header>(m),
            .th = th,
            .strip = headers,
            .length = total - headers,
            .seq = tcp_seq(th->th_seq),
            .ack = tcp_seq(th->th_ack),
            .urgent = th->th_flags & TH_URG ? int{th->th_urp} : 0,
            .flags = th->th_flags,
            .bare = total == headers && !(th->th_flags & (TH_SYN | TH_FIN))};
    return true;
}

/* Was it meant for this host alone, and is it as it was sent? */
static bool arrived_well(const tcp_segment &seg, int offset) REQUIRES(softnet_lock)
{
    ip_reception reception;

    if (seg.m->m_flags & (M_BCAST | M_MCAST) ||
        !ip_look_at_reception(seg.m, M_CSUM_TCPv4, &reception) || reception.to_many) {
        m_freem(seg.m);
        return false;
    }
    const ip_covered all = {IPPROTO_TCP, offset, seg.ip->ip_len - offset};
    return ip_transport_sum_good(seg.m, reception, all, tcp_do_loopback_cksum) ||
           refuse_segment(seg.m, TCP_STAT_BAD_SUM);
}

static disposition nobody_listens(const tcp_segment &seg) REQUIRES(softnet_lock)
{
    tcp_statinc(TCP_STAT_NO_PORT);
    if (tcp_log_refused && (seg.flags & (TH_SYN | TH_RST | TH_ACK)) == TH_SYN && tcp_may_log())
        log(LOG_INFO, "Connection attempt to TCP %s:%d from %s:%d\n", in_text(seg.ip->ip_dst).text,
            int(seg.th->th_dport), in_text(seg.ip->ip_src).text, int(seg.th->th_sport));
    return RESET_LIMITED;
}

/*
 * Can the sender of a SYN be the other end of a connection? 0.0.0.0 and 255.255.255.255 would be
 * taken for addresses of this host and its network.
 */
static bool can_connect(const tcp_segment &seg)
{
    const in_addr source = seg.ip->ip_src;

    if (source == zeroin_addr || source.s_addr == INADDR_BROADCAST || seg.th->th_sport == 0)
        return false;
    return seg.th->th_sport != seg.th->th_dport || source != seg.ip->ip_dst;
}

/* For a listening socket. `*connected`: it ends a handshake, and this is the new connection. */
static disposition listen(socket *listening, tcp_segment *seg, tcpcb **connected)
    LETS_GO(softnet_lock)
{
    if (seg->is(TH_RST)) {
        syn_cache_reset(seg);
        return DROP;
    }
    if (seg->is(TH_ACK)) {
        socket *so;
        if (seg->is(TH_SYN))
            return DROP;
        switch (syn_cache_get(listening, seg, &so)) {
        case syn_cache_result::consumed:
            return CONSUMED;
        case syn_cache_result::connected:
            *connected = intotcpcb(static_cast<inpcb *>(so->so_pcb));
            return GO_ON;
        default:
            tcp_statinc(TCP_STAT_BAD_SYN);
            return RESET_LIMITED;
        }
    }
    if (!seg->is(TH_SYN))
        return DROP;
    if (!can_connect(*seg)) {
        tcp_statinc(TCP_STAT_BAD_SYN);
        return DROP;
    }
    KASSERT(solocked(listening));
    return listening->so_completeqlen <= listening->so_qmax && syn_cache_add(listening, seg)
               ? CONSUMED
               : DROP;
}

/* `*tp`: the connection, while there is one. */
static disposition deliver_segment(tcp_segment *seg, tcpcb **tp) LETS_GO(softnet_lock)
{
    const ip_header *ip = seg->ip;
    const tcp_header *th = seg->th;
    vestige_rec vestige;

    inpcb *inp =
        inpcb_lookup(&tcbtable, ip->ip_src, th->th_sport, ip->ip_dst, th->th_dport, &vestige);
    if (!inp && vestige.valid)
        return vtw_input(seg, &vestige);
    if (!inp) {
        tcp_statinc(TCP_STAT_NOT_CONNECTED);
        inp = inpcb_lookup_bound(&tcbtable, ip->ip_dst, th->th_dport);
    }
    if (!inp)
        return nobody_listens(*seg);
    if (ip->ip_ttl < inp->inp_min_ttl)
        return DROP;
    *tp = intotcpcb(inp);
    if (!*tp)
        return RESET_LIMITED;
    if ((*tp)->t_state == TCPS_CLOSED)
        return DROP;
    if (inp->inp_socket->so_options & SO_ACCEPTCONN) {
        *tp = nullptr;
        if (disposition d = listen(inp->inp_socket, seg, tp))
            return d;
    }
    seg->window = th->th_win << (seg->is(TH_SYN) ? 0 : (*tp)->snd_scale);
    return tcp_process(tp, seg);
}

/* There is no such connection. */
static void reset(const tcp_segment &seg) REQUIRES(softnet_lock)
{
    const tcp_seq end = seg.end() + std::uint32_t((seg.flags & TH_SYN) != 0);

    if (seg.is(TH_RST))
        m_freem(seg.m);
    else if (seg.is(TH_ACK))
        tcp_respond(seg.m, {.seq = seg.ack, .ack = tcp_seq(0), .flags = TH_RST}, {});
    else
        tcp_respond(seg.m, {.seq = tcp_seq(0), .ack = end, .flags = TH_RST | TH_ACK}, {});
}

static void dispose(const tcp_segment &seg, tcpcb *tp, disposition what) REQUIRES(softnet_lock)
{
    if (what == CONSUMED)
        return;
    if (what == RESET || (what == RESET_LIMITED && may_reset()))
        return reset(seg);
    m_freem(seg.m);
    if ((what == ACKNOWLEDGE && (tp->t_flags & TF_ACK_NOW || tcp_deserves_answer(tp, seg))) ||
        (what == CHALLENGE && std::exchange(tp->t_challenged, tcp_now) != tcp_now)) {
        tp->t_flags |= TF_ACK_NOW;
        tcp_output(tp);
    }
}

void tcp_input(mbuf *m, int offset, int)
{
    tcp_segment seg;
    tcpcb *tp = nullptr;
    disposition what;

    tcp_statinc(TCP_STAT_RECEIVED);
    if (!read_headers(m, offset, &seg) || !arrived_well(seg, offset))
        return;
    tcp_dooptions(&seg);
    do {
        tp = nullptr;
        what = deliver_segment(&seg, &tp);
    } while (what == AGAIN);
    dispose(seg, tp, what);
}
