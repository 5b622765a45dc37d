/* ARP's settings, counters and start. */
#include "net/ethernet/arp.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "net/ethernet/arp_impl.h"
#include "net/ethernet/lltable.h"
#include "net/ethernet/nd.h"
#include "net/interface/netstat.h"
#include "net/interface/pktqueue.h"
#include "netinet/ip/in_proto.h"

static constexpr unsigned queue_length = 50;

constinit pktqueue *arp_pktq = nullptr;
constinit int arp_debug = 0;
constinit int log_movements = 0;
constinit int log_permanent_modify = 1;
constinit int log_wrong_iface = 1;

constinit percpu *arpstat_percpu = nullptr;
static constinit bool arp_drainwanted = false;

void arp_stat_add(unsigned counter, std::uint64_t amount)
{
    KASSERT(counter < ARP_NSTATS);
    netstat_add(arpstat_percpu, counter, amount);
}

static int sysctl_net_inet_arp_stats(const sysctl_request *request, const sysctlnode *node)
{
    return netstat_sysctl(arpstat_percpu, ARP_NSTATS, request, node);
}

static constexpr sysctl_item arp_settings[] = {
    {.number = CTL_CREATE,
     .name = "stats",
     .type = CTLTYPE_STRUCT,
     .handler = sysctl_net_inet_arp_stats},
    sysctl_number<0>(CTL_CREATE, "nd_delay", &arp_nd_domain.nd_delay),
    sysctl_number<0>(CTL_CREATE, "nd_bmaxtries", &arp_nd_domain.nd_mmaxtries),
    sysctl_number<0>(CTL_CREATE, "nd_umaxtries", &arp_nd_domain.nd_umaxtries),
    sysctl_number<0>(CTL_CREATE, "nd_reachable", &arp_reachable),
    sysctl_number<0>(CTL_CREATE, "nd_retrans", &arp_retrans),
    sysctl_number<0>(CTL_CREATE, "nd_nud", &arp_perform_nud),
    sysctl_number<0>(CTL_CREATE, "nd_maxnudhint", &arp_nd_domain.nd_maxnudhint),
    sysctl_number<0>(CTL_CREATE, "maxqueuelen", &arp_nd_domain.nd_maxqueuelen),
    sysctl_switch(CTL_CREATE, "log_movements", &log_movements),
    sysctl_switch(CTL_CREATE, "log_permanent_modify", &log_permanent_modify),
    sysctl_switch(CTL_CREATE, "log_wrong_iface", &log_wrong_iface),
    sysctl_switch(CTL_CREATE, "debug", &arp_debug),
};

static void arp_init()
{
    arp_pktq = pktq_create(queue_length, arpintr, nullptr);
    KASSERT(arp_pktq != NULL);
    in_create_settings(CTL_CREATE, "arp", arp_settings);
    arpstat_percpu = percpu_alloc(ARP_NSTATS * sizeof(std::uint64_t));
    nd_attach_domain(&arp_nd_domain);
    mutex_init(&arp_dad_lock, MUTEX_DEFAULT, IPL_NONE);
}

/* Memory is short, maybe in an interrupt: packets that wait for an answer can go, soon. */
static void arp_drainstub()
{
    arp_drainwanted = true;
}

static void arp_fasttimo()
{
    if (!arp_drainwanted)
        return;
    lltable_drain(AF_INET);
    arp_drainwanted = false;
}

static constinit const protosw arpsw[] = {
    {.pr_domain = &arpdomain,
     .pr_init = arp_init,
     .pr_fasttimo = arp_fasttimo,
     .pr_drain = arp_drainstub},
};

constinit domain arpdomain = {
    .dom_family = AF_ARP,
    .dom_name = "arp",
    .dom_protosw = arpsw,
    .dom_protosw_end = std::end(arpsw),
};
