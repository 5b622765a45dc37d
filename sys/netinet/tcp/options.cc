/* Options of TCP's sockets. */
#include "abi/errno.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "io/socket/sockopt.h"
#include "netinet/address/in_requests.h"
#include "netinet/ip/ip_var.h"
#include "netinet/tcp/tcp_impl.h"
#include "netinet/tcp/timer.h"

/* In microseconds, of which a slow tick has half a million. */
static std::uint32_t microseconds(std::uint64_t ticks, unsigned scale = 1)
{
    // The product is formed in 64 bits before the division, so a scaled value keeps its fraction:
    // 48 with a scale of 32 is one and a half ticks and gives 750000.
    return std::uint32_t(ticks * 500000 / scale);
}

static tcp_info describe_tcpcb(const tcpcb *tp)
{
    // Starts as zeros, so a field that is not filled in below reaches the program as 0.
    tcp_info info = {};

    info.tcpi_state = std::uint8_t(tp->t_state);
    if (tcp_timestamps(tp))
        info.tcpi_options |= TCPI_OPT_TIMESTAMPS;
    if (tp->t_flags & TF_SACK_OFFERED)
        info.tcpi_options |= TCPI_OPT_SACK;
    if (tcp_window_scaling(tp)) {
        info.tcpi_options |= TCPI_OPT_WSCALE;
        // Two shifts share one byte, the sender's in the upper half: 7 for sending and 3 for
        // receiving give 0x73.
        info.tcpi_wscales = std::uint8_t(tp->snd_scale << 4 | tp->rcv_scale);
    }
    if (tp->t_flags & TF_ECN_ENABLED)
        info.tcpi_options |= TCPI_OPT_ECN;

    info.tcpi_rto = microseconds(unsigned(tp->t_rexmt_cur));
    info.tcpi_last_data_recv = microseconds(tcp_now - tp->t_rcvtime);
    // The smoothed time is kept in 1/32 of a tick and its variation in 1/16, hence the two scales.
    info.tcpi_rtt = microseconds(unsigned(tp->t_srtt), 32);
    info.tcpi_rttvar = microseconds(unsigned(tp->t_rttvar), 16);

    info.tcpi_snd_mss = info.tcpi_rcv_mss = unsigned(tp->t_seg_size);
    info.tcpi_snd_ssthresh = unsigned(tp->snd_ssthresh);
    // Both send windows are told in whole segments, rounded down: 4000 bytes with segments of 1460
    // give 2. The receive window below stays in bytes.
    info.tcpi_snd_cwnd = unsigned(tp->snd_cwnd / tp->t_seg_size);
    info.tcpi_snd_wnd = unsigned(tp->snd_wnd / tp->t_seg_size);
    info.tcpi_rcv_space = unsigned(tp->rcv_wnd);
    info.tcpi_snd_nxt = tp->snd_nxt.number;
    info.tcpi_rcv_nxt = tp->rcv_nxt.number;

    info.tcpi_retransmits = std::uint8_t(tp->t_sndrexmitpack);
    info.tcpi_retrans = info.tcpi_snd_rexmitpack = tp->t_sndrexmitpack;
    info.tcpi_rcv_ooopack = tp->t_rcvoopack;
    info.tcpi_snd_zerowin = tp->t_sndzerowin;
    return info;
}

// Reading, setting and inheriting share this one mapping from name to field. Null means that the
// name is no keepalive option, and the callers then go on to the others.
static unsigned tcpcb::*keepalive_value(int name)
{
    switch (name) {
    case TCP_KEEPIDLE:
        return &tcpcb::t_keepidle;
    case TCP_KEEPINTVL:
        return &tcpcb::t_keepintvl;
    case TCP_KEEPCNT:
        return &tcpcb::t_keepcnt;
    case TCP_KEEPINIT:
        return &tcpcb::t_keepinit;
    default:
        return nullptr;
    }
}

static int get_option(tcpcb *tp, sockopt *option)
{
    if (const auto value = keepalive_value(option->opt_name))
        return sockopt_set(option, &(tp->*value), sizeof(tp->*value));
    switch (option->opt_name) {
    case TCP_NODELAY:
        return sockopt_setint(option, int(tp->t_flags & TF_NODELAY));
    case TCP_MAXSEG:
        return sockopt_setint(option, tp->t_peer_mss);
    case TCP_INFO: {
        const tcp_info info = describe_tcpcb(tp);
        return sockopt_set(option, &info, sizeof(info));
    }
    default:
        return ENOPROTOOPT;
    }
}

/* Timers that run by the old values begin again. */
static void change_keepalive(tcpcb *tp)
{
    // Dividing first keeps the product within tcp_longest_time(). If that were 1000, a count of 8
    // and an interval of 200 would give 8 * 125 = 1000, not 1600. The count is a divisor and must
    // not be 0.
    tp->t_maxidle = tp->t_keepcnt * min(tp->t_keepintvl, tcp_longest_time() / tp->t_keepcnt);
    tcp_timer_disarm(tp, TCPT_KEEP);
    if (tp->t_state == TCPS_SYN_SENT || tp->t_state == TCPS_SYN_RECEIVED)
        tcp_timer_arm(tp, TCPT_KEEP, tp->t_keepinit);
    else if (tp->t_state >= TCPS_ESTABLISHED)
        tcp_timer_arm(tp, TCPT_KEEP, min(tp->t_keepidle, tp->t_keepintvl));
    // This timer is only restarted if it already runs; it is not started here.
    if (tp->t_state == TCPS_FIN_WAIT_2 && tcp_timer_armed(tp, TCPT_2MSL) && tp->t_maxidle)
        tcp_timer_arm(tp, TCPT_2MSL, tp->t_maxidle);
}

void tcp_inherit_keepalive(tcpcb *tp, const tcpcb *listener)
{
    for (const int name : {TCP_KEEPIDLE, TCP_KEEPINTVL, TCP_KEEPCNT, TCP_KEEPINIT}) {
        const auto value = keepalive_value(name);
        // Only what was set on the listener is copied; the rest keeps the values that tp already
        // has. The bit is the one set_option() sets, numbered by the option's name.
        if (listener->t_keep_chosen >> name & 1)
            tp->*value = listener->*value;
    }
    change_keepalive(tp);
}

static int set_option(tcpcb *tp, const sockopt *option)
{
    int value;

    if (const auto value = keepalive_value(option->opt_name)) {
        unsigned time;
        if (int error = sockopt_get(option, &time, sizeof(time)))
            return error;
        // Zero is refused for all four, not least because change_keepalive() divides by the count.
        if (time == 0 || time > tcp_longest_time())
            return EINVAL;
        // Stored before change_keepalive() is called, which reads the new value from tp.
        tp->*value = time;
        tp->t_keep_chosen |= 1u << option->opt_name;
        change_keepalive(tp);
        return 0;
    }
    // The name is checked before the value is read, so an unknown option gives ENOPROTOOPT
    // whatever comes with it.
    if (option->opt_name != TCP_NODELAY && option->opt_name != TCP_MAXSEG)
        return ENOPROTOOPT;
    if (int error = sockopt_getint(option, &value))
        return error;
    if (option->opt_name == TCP_NODELAY) {
        tp->t_flags = value ? tp->t_flags | TF_NODELAY : tp->t_flags & ~TF_NODELAY;
        return 0;
    }
    // The present value is the upper limit, so a program can only lower it: after 1000 has been
    // set, 1200 gives EINVAL. The next tcp_output() that gets as far as begin_sending() works out
    // its segment size from it.
    if (value <= 0 || value > tp->t_peer_mss)
        return EINVAL;
    tp->t_peer_mss = tp->t_wanted_mss = value;
    return 0;
}

int tcp_ctloutput(int operation, socket *so, sockopt *option)
{
    const inpcb *inp = sotoinpcb(so);

    // Comes before the look at the level, so without a connection block options of IP fail here
    // too.
    if (!inp || !intotcpcb(inp))
        return ECONNRESET;
    if (option->opt_level != IPPROTO_TCP)
        return ip_ctloutput(operation, so, option);
    return operation == PRCO_SETOPT ? set_option(intotcpcb(inp), option)
                                    : get_option(intotcpcb(inp), option);
}
