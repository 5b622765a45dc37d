/* CARP's settings, counters and start. */
#include "net/carp/carp.h"
#include "kern/print/message.h"
#include "kern/time/timer/ratecheck.h"
#include "net/carp/carp_impl.h"
#include "net/interface/netstat.h"
#include "net/interface/wqinput.h"
#include "netinet/ip/in_proto.h"

constinit int carp_allow = 1;
constinit int carp_preempt = 0;
constinit int carp_logging = 0;
constinit int carp_arpbalance = 0;
constinit int carp_suppress_preempt = 0;

constinit percpu *carpstat_percpu = nullptr;
static constinit wqinput *carp_wqinput = nullptr;

void carp_count(carp_stat counter)
{
    netstat_add(carpstat_percpu, counter);
}

static void log_line(const ifnet *ifp, const char *format, va_list arguments)
{
    char text[120];

    if (!carp_logging)
        return;
    vsnprintf(text, sizeof(text), format, arguments);
    log(LOG_INFO, "%s: %s\n", ifp ? ifp->if_name : "carp", text);
}

void carp_log(const ifnet *ifp, const char *format, ...)
{
    FORWARD(log_line, ifp, format);
}

void carp_log_packet(const ifnet *ifp, const char *format, ...)
{
    static constinit message_limit limit = {};

    if (carp_logging && limit.allows())
        FORWARD(log_line, ifp, format);
}

static int sysctl_net_inet_carp_stats(const sysctl_request *request, const sysctlnode *node)
{
    return netstat_sysctl(carpstat_percpu, CARP_NSTATS, request, node);
}

static constexpr sysctl_item carp_settings[] = {
    sysctl_switch(CTL_CREATE, "preempt", &carp_preempt),
    sysctl_switch(CTL_CREATE, "arpbalance", &carp_arpbalance),
    sysctl_switch(CTL_CREATE, "allow", &carp_allow),
    sysctl_switch(CTL_CREATE, "log", &carp_logging),
    {.number = 5,
     .name = "stats",
     .type = CTLTYPE_STRUCT,
     .size = CARP_NSTATS * sizeof(std::uint64_t),
     .handler = sysctl_net_inet_carp_stats},
};

void carp_init()
{
    in_create_settings(IPPROTO_CARP, "carp", carp_settings);
    carpstat_percpu = percpu_alloc(CARP_NSTATS * sizeof(std::uint64_t));
    carp_wqinput = wqinput_create("carp", carp_process);
}

void carp_proto_input(mbuf *m, int, int)
{
    wqinput_input(carp_wqinput, m, 0, 0);
}
