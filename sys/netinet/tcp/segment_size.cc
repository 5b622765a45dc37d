/* How large segments and windows are, and what a route already knows about that. */
#include "io/socket/socket.h"
#include "net/interface/if.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/ip_var.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/tcp_impl.h"
#include "netinet/tcp/timer.h"

static constexpr int SMALLEST_PEER_MSS = 256;
static constexpr int HEADERS = sizeof(tcp_headers);

/* What so many segments may have at the start of a connection. */
static constexpr std::array<int, 11> tcp_init_win_max = {1460, 1460,  2920,  2920,  4380, 7300,
                                                         8760, 10220, 11680, 13140, 14600};

int tcp_mss_to_advertise(const ifnet *ifp)
{
    int mtu = ifp ? int(min(ifp->if_mtu, std::uint64_t{IP_MAXPACKET})) : 0;

    if (!tcp_mss_ifmtu)
        mtu = max(mtu, min(in_maxmtu, IP_MAXPACKET));
    return max(mtu > HEADERS ? mtu - HEADERS : mtu, tcp_mssdflt);
}

int tcp_initial_window(const tcpcb *tp, int size)
{
    const bool local = in_localaddr(tp->t_inpcb->inp_foreign_addr());
    const int segments = local ? tcp_init_win_local : tcp_init_win;

    return min(segments * size, max(2 * size, tcp_init_win_max[unsigned(segments)]));
}

std::uint8_t tcp_scale_for_buffers()
{
    std::uint8_t shift = 0;

    while (shift < TCP_MAX_WINSHIFT && unsigned(TCP_MAXWIN) << shift < sb_max)
        shift++;
    return shift;
}

/*
 * Whole segments fill a buffer, unless that would be too large. Where they are as large as on the
 * way to oneself, there is room for two on their way and two that are made. A program that wanted a
 * size gets no more than that takes.
 */
static void fit_buffer(tcpcb *tp, sockbuf *sb, unsigned long size, unsigned long segment)
    REQUIRES(softnet_lock)
{
    if (sb->sb_flags & SB_AUTOGROW)
        size = max(size, 4 * segment);
    if (size >= segment)
        sbreserve(sb, min((size + segment - 1) / segment * segment, sb_max_adj), tcp_socket(tp));
}

static rt_metrics metrics_of(tcpcb *tp)
{
    rtentry *rt = inpcb_rtentry(tp->t_inpcb);
    const rt_metrics metrics = rt ? rt->rt_rmx : rt_metrics{};

    inpcb_rtentry_unref(rt, tp->t_inpcb);
    return metrics;
}

void tcp_mss_from_peer(tcpcb *tp, int offer)
{
    sockbuf *sb = &tcp_socket(tp)->so_snd;
    const rt_metrics metrics = metrics_of(tp);
    const unsigned long buffer = metrics.rmx_sendpipe ? metrics.rmx_sendpipe : sb->sb_highwater;

    tp->t_peer_mss = offer ? offer : tcp_mssdflt;
    if (tp->t_wanted_mss)
        tp->t_peer_mss = min(tp->t_peer_mss, tp->t_wanted_mss);
    tp->t_peer_mss = max(tp->t_peer_mss, SMALLEST_PEER_MSS);
    const int mss = tp->t_peer_mss - tcp_optlen(tp) - ip_optlen(tp->t_inpcb);
    fit_buffer(tp, sb, buffer, unsigned(mss));
    tp->t_seg_size = int(min(unsigned(mss), unsigned(sb->sb_highwater)));
    if (metrics.rmx_ssthresh)
        tp->snd_ssthresh = max(2 * tp->t_seg_size,
                               int(min(metrics.rmx_ssthresh, std::uint64_t{TCP_MAXWIN << 14})));
}

void tcp_fit_receive_buffer(tcpcb *tp)
{
    sockbuf *sb = &tcp_socket(tp)->so_rcv;
    const rt_metrics metrics = metrics_of(tp);
    const unsigned long buffer = metrics.rmx_recvpipe ? metrics.rmx_recvpipe : sb->sb_highwater;

    fit_buffer(tp, sb, buffer, unsigned(tp->t_our_mss));
}

void tcp_rmx_rtt(tcpcb *tp)
{
    const rt_metrics metrics = metrics_of(tp);

    if (tp->t_srtt || !metrics.rmx_rtt)
        return;
    if (metrics.rmx_locks & RTV_RTT)
        tp->t_rttmin = clamp(int(metrics.rmx_rtt / 500000), TCPTV_REXMTMIN, TCPTV_REXMTMAX);
    tp->t_srtt = int(metrics.rmx_rtt / (500000 / 32));
    tp->t_rttvar = metrics.rmx_rttvar ? int(metrics.rmx_rttvar / (500000 / 16)) : tp->t_srtt / 2;
    tp->t_rexmt_cur = clamp(((tp->t_srtt >> 2) + tp->t_rttvar) >> 3, tp->t_rttmin, TCPTV_REXMTMAX);
}
