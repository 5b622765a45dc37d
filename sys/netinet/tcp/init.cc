/* TCP's start. */
#include "abi/pcbinfo.h"
#include "io/mbuf/mbuf.h"
#include "lib/libkern/minmax.h"
#include "netinet/icmp/icmp_var.h"
#include "netinet/tcp/congestion/congctl.h"
#include "netinet/tcp/sack.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/tcp_impl.h"
#include "netinet/tcp/timer.h"
#include "netinet/tcp/timewait/vtw.h"

static constexpr unsigned tcbhashsize = 128;

constinit inpcbtable tcbtable = {};
constinit std::uint64_t tcp_stats[TCP_NSTATS] = {};

/* For the list of sockets. */
static void describe_connection(const inpcb *inp, pcbinfo *info) REQUIRES(softnet_lock)
{
    if (const tcpcb *tp = intotcpcb(inp)) {
        info->pi_tstate = tp->t_state;
        info->pi_tflags = std::int32_t(tp->t_flags);
    }
}

void tcp_init()
{
    max_protohdr = max(max_protohdr, int(sizeof(tcp_headers)));
    icmp_mtudisc_callback_register(tcp_mtudisc_callback);
    inpcb_init(&tcbtable, tcbhashsize, tcbhashsize);
    tcbtable.inpt_describe = describe_connection;
    tcp_usrreq_init();
    tcp_timer_init();
    syn_cache_init();
    tcp_congctl_init();
    tcpcb_init();
    tcp_reass_init();
    tcp_sack_init();
    vtw_earlyinit();
    tcp_slowtimo_init();
}
