/* Segments that are nothing but a header. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/ip_var.h"
#include "netinet/tcp/option_list.h"
#include "netinet/tcp/tcp_impl.h"

// Leaves `max_linkhdr` bytes free in front, so that the link layer can put its header there
// without another mbuf. A cluster is taken if both do not fit into the mbuf itself. It never
// sleeps, and the caller sets the lengths.
mbuf *tcp_header_mbuf(int length)
{
    mbuf *m = m_gethdr(M_NOSLEEP, MT_DATA);

    if (m && max_linkhdr + length > MHLEN && !m_clget(m, M_NOSLEEP))
        return m_freem(m);
    if (m)
        m->m_data += max_linkhdr;
    return m;
}

// The shift rounds down, so the peer is never promised more than there is: 100001 with a scale of
// 1 is told as 50000. Without a scale it is cut to 65535.
std::uint16_t tcp_window_field(const tcpcb *tp, int window)
{
    return std::uint16_t(min(window >> tp->rcv_scale, TCP_MAXWIN));
}

tcp_headers tcp_headers_between(in_addr from, std::uint16_t sport, in_addr to, std::uint16_t dport)
{
    tcp_headers headers = {};

    headers.ip = {.ip_len = sizeof(headers), .ip_p = IPPROTO_TCP, .ip_src = from, .ip_dst = to};
    headers.th.th_sport = sport;
    headers.th.th_dport = dport;
    headers.th.set_header_length(sizeof(tcp_header));
    // This covers the pseudo header only, for a segment without options or data. tcp_send_bare
    // builds on it.
    headers.th.th_sum = in_cksum_fold(in_pseudo_sum(&headers.ip, IPPROTO_TCP, sizeof(tcp_header)));
    return headers;
}

void tcp_template(tcpcb *tp)
{
    const inpcb *inp = tp->t_inpcb;

    tp->t_template = tcp_headers_between(inp->inp_local_addr(), inp->inp_lport,
                                         inp->inp_foreign_addr(), inp->inp_fport);
}

int tcp_send_bare(tcp_headers headers, const option_list &options, const tcp_answer &answer,
                  const ip_sending &how)
{
    const unsigned length = sizeof(headers) + options.length();
    mbuf *m = tcp_header_mbuf(int(length));

    if (!m)
        return ENOBUFS;
    headers.ip.ip_len = std::uint16_t(length);
    // Zero means that the caller has not chosen one.
    if (headers.ip.ip_ttl == 0)
        headers.ip.ip_ttl = std::uint8_t(ip_defttl);
    headers.th.set_header_length(sizeof(tcp_header) + options.length());
    // The pseudo header contains the TCP length, 20 so far. With 12 bytes of options it has to be
    // 32, and adding the difference to the sum is enough.
    headers.th.th_sum = in_cksum_fold(headers.th.th_sum + options.length());
    headers.th.th_seq = answer.seq.number;
    headers.th.th_ack = answer.ack.number;
    headers.th.th_flags = answer.flags;
    memcpy(m->m_data, &headers, sizeof(headers));
    memcpy(m->m_data + sizeof(headers), options.bytes(), options.length());
    m->m_len = m->m_pkthdr.len = int(length);
    // The sum over the segment itself is still to be made on the way out, and is stored at this
    // offset.
    m->m_pkthdr.csum_flags = M_CSUM_TCPv4;
    m->m_pkthdr.csum_data = offsetof(tcp_header, th_sum);
    return ip_output(m, how);
}

void tcp_respond(mbuf *m, const tcp_answer &answer, const option_list &options)
{
    const auto *ip = mtod<ip_header>(m);
    const auto *th = reinterpret_cast<const tcp_header *>(m->m_data + ip->header_length());
    // Source and destination change places, as this goes back to the sender.
    const tcp_headers headers =
        tcp_headers_between(ip->ip_dst, th->th_dport, ip->ip_src, th->th_sport);

    // The addresses and ports are copied by now; `ip` and `th` point into this mbuf and end with
    // it.
    m_freem(m);
    tcp_send_bare(headers, options, answer, {});
}

/* On a connection's own way. */
static void send_on_way(tcpcb *tp, const tcp_answer &answer) REQUIRES(softnet_lock)
{
    // A copy, so that the template stays as it is for later segments.
    tcp_headers headers = tp->t_template;
    option_list options;

    headers.ip.ip_ttl = tp->t_inpcb->inp_iphdr.ip_ttl;
    headers.ip.ip_tos = tp->t_inpcb->inp_iphdr.ip_tos;
    // A reset goes without a window or a time stamp.
    if (!(answer.flags & TH_RST)) {
        headers.th.th_win = tcp_window_field(tp, tcp_receive_room(tp));
        /* Without a time stamp, the peer need not look at it. */
        if (tcp_timestamps(tp))
            options.add_timestamp(tcp_now - tp->ts_timebase, tp->ts_recent.number);
    }
    tcp_send_bare(
        headers, options, answer,
        {.route = &tp->t_inpcb->inp_rtcache, .flags = tp->t_mtudisc ? int{IP_MTUDISC} : 0});
}

void tcp_probe(tcpcb *tp)
{
    // The number before `snd_una` was acknowledged long ago. A peer that still knows the
    // connection finds it outside its window and has to answer with an acknowledgement.
    send_on_way(tp, {.seq = tp->snd_una - 1u, .ack = tp->rcv_nxt, .flags = TH_ACK});
}

void tcp_send_reset(tcpcb *tp)
{
    send_on_way(tp, {.seq = tp->snd_max, .ack = tp->rcv_nxt, .flags = TH_RST | TH_ACK});
}
