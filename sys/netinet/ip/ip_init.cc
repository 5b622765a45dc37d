/* How IP starts, its settings and its counters. */
#include "abi/errno.h"
#include "io/socket/socket.h"
#include "kern/auth/kauth.h"
#include "kern/time/clock/timecounter.h"
#include "net/interface/netstat.h"
#include "net/interface/pfil.h"
#include "net/interface/pktqueue.h"
#include "net/route/route.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/in_proto.h"
#include "netinet/ip/ip_impl.h"
#include "netinet/pcb/portalgo.h"

// Holds IP's tunable values and counters and brings the protocol up. ip_init builds the packet
// queue, the sysctl tree, the filter hook, the per-CPU counters and route caches and the path MTU
// timer queue, which are reached through the globals below. At run time the sysctl handlers here
// check a new value before they store it. Two timer routines serve reassembly: one runs its slow
// timer under softnet_lock, the other drains it when ip_drainstub has left a request in
// ip_drainwanted.
constinit int ipforwarding = 0;
constinit int ipsendredirects = 1;
constinit int ip_defttl = 64;
constinit int ip_forwsrcrt = 0;
constinit int ip_directedbcast = 0;
constinit int ip_allowsrcrt = 0;
constinit int ip_mtudisc = 1;
constinit int ip_mtudisc_timeout = 600;
constinit int ip_checkinterface = 0;
constinit int ip_do_randomid = 1;
constinit int ip_do_loopback_cksum = 0;
constinit int ip_dad_count = 3;

constinit pktqueue *ip_pktq = nullptr;
constinit pfil_head *inet_pfil_hook = nullptr;
constinit percpu *ipstat_percpu = nullptr;
constinit std::array<percpu *, 64> ipforward_rt_percpu = {};
constinit rttimer_queue *ip_mtudisc_timeout_q = nullptr;
constinit volatile bool ip_drainwanted = false;

static constexpr unsigned QUEUE_LENGTH = 256;
static constexpr int RESERVED_LEAST = 600; /* of reserved ports, those that the system may choose */

void ip_statinc(unsigned counter)
{
    KASSERT(counter < IP_NSTATS);
    netstat_add(ipstat_percpu, counter);
}

static int sysctl_ip_stats(const sysctl_request *request, const sysctlnode *node)
{
    return netstat_sysctl(ipstat_percpu, IP_NSTATS, request, node);
}

static int sysctl_ip_mtudisctimeout(const sysctl_request *request, const sysctlnode *node)
{
    int timeout = ip_mtudisc_timeout;
    int error;

    if (!sysctl_new_int(request, node, &timeout, &error))
        return error;
    if (timeout < 0)
        return EINVAL;
    // The guard is declared last and so destroyed first: softnet_lock is released before the
    // destructor of `open` runs. The lock covers both stores, so the setting and the queue's
    // timeout change together.
    const tree_unlocked open;
    const mutex_guard guard(*softnet_lock);
    ip_mtudisc_timeout = timeout;
    rt_timer_queue_change(ip_mtudisc_timeout_q, timeout);
    return 0;
}

static int sysctl_ip_forwsrcrt(const sysctl_request *request, const sysctlnode *node)
{
    int forward = ip_forwsrcrt;
    int error;

    if (!sysctl_new_int(request, node, &forward, &error))
        return error;
    // Only a new value asks for permission; a plain read has returned above.
    error = kauth_authorize_network(kauth_cred_get(), KAUTH_NETWORK_FORWSRCRT);
    if (error == 0)
        ip_forwsrcrt = forward;
    return error;
}

/* A port range stays one, and the reserved one among the reserved ports. */
static int sysctl_ip_ports(const sysctl_request *request, const sysctlnode *node)
{
    // One handler serves four settings and tells them apart by the address of the variable. With
    // IPPORT_RESERVED at 1024, the lowport pair may lie in 600 to 1023 and the anonport pair in
    // 1024 to 65535.
    int *setting = static_cast<int *>(node->sysctl_data.low);
    const bool reserved = setting == &lowportmin || setting == &lowportmax;
    const int least = reserved ? RESERVED_LEAST : IPPORT_RESERVED;
    const int most = reserved ? IPPORT_RESERVED - 1 : 65535;
    int port = *setting;
    int error;

    if (!sysctl_new_int(request, node, &port, &error))
        return error;
    if (port < least || port > most)
        return EINVAL;
    // Equal ends are refused too, so a range keeps at least two ports. Order matters when a range
    // moves: from 2000-3000 to 4000-5000 the upper end must be written first, since a lower end of
    // 4000 would not be below 3000.
    if ((setting == &anonportmin && port >= anonportmax) ||
        (setting == &anonportmax && port <= anonportmin) ||
        (setting == &lowportmin && port >= lowportmax) ||
        (setting == &lowportmax && port <= lowportmin))
        return EINVAL;
    *setting = port;
    return 0;
}

// The numbers are given by hand, so a new entry must not reuse one, nor 21, which
// create_ip_settings gives to the packet queue's settings.
static constexpr sysctl_item first_settings[] = {
    sysctl_switch(1, "forwarding", &ipforwarding),
    sysctl_switch(2, "redirect", &ipsendredirects),
    sysctl_number<1, 255>(3, "ttl", &ip_defttl),
    sysctl_setting(5, "forwsrcrt", &ip_forwsrcrt, sysctl_ip_forwsrcrt),
    sysctl_switch(6, "directed-broadcast", &ip_directedbcast),
    sysctl_switch(7, "allowsrcrt", &ip_allowsrcrt),
    sysctl_switch(9, "mtudisc", &ip_mtudisc),
    sysctl_setting(10, "anonportmin", &anonportmin, sysctl_ip_ports),
    sysctl_setting(11, "anonportmax", &anonportmax, sysctl_ip_ports),
    sysctl_setting(12, "mtudisctimeout", &ip_mtudisc_timeout, sysctl_ip_mtudisctimeout),
    sysctl_setting(16, "lowportmin", &lowportmin, sysctl_ip_ports),
    sysctl_setting(17, "lowportmax", &lowportmax, sysctl_ip_ports),
    sysctl_switch(20, "checkinterface", &ip_checkinterface),
};

/* Those behind the packet queue's. */
static constexpr sysctl_item more_settings[] = {
    sysctl_switch(22, "random_id", &ip_do_randomid),
    sysctl_switch(23, "do_loopback_cksum", &ip_do_loopback_cksum),
    {.number = 24, .name = "stats", .type = CTLTYPE_STRUCT, .handler = sysctl_ip_stats},
    sysctl_number<INT32_MIN>(25, "dad_count", &ip_dad_count),
};

static constexpr sysctl_item portalgo_settings[] = {
    {.number = CTL_CREATE,
     .name = "available",
     .type = CTLTYPE_STRING,
     .handler = sysctl_portalgo_available},
    {.number = CTL_CREATE,
     .name = "selected",
     .type = CTLTYPE_STRING,
     .flags = CTLFLAG_READWRITE,
     .handler = sysctl_portalgo_selected4},
    {.number = CTL_CREATE,
     .name = "reserve",
     .type = CTLTYPE_STRUCT,
     .flags = CTLFLAG_READWRITE,
     .handler = sysctl_portalgo_reserve4},
};

static void create_ip_settings()
{
    const sysctlnode *ip;

    in_create_settings(IPPROTO_IP, "ip", first_settings);
    // This call fills in `ip`, under which the packet queue's settings and the anonportalgo group
    // are then placed, so it must come before both.
    sysctl_create_group({.created = &ip, .path = {CTL_NET, AF_INET, IPPROTO_IP}, .name = "ip"});
    pktq_sysctl_setup(ip_pktq, nullptr, ip, 21);
    in_create_settings(IPPROTO_IP, "ip", more_settings);
    sysctl_create_group({.parent = &ip, .path = {CTL_CREATE}, .name = "anonportalgo"},
                        portalgo_settings);
}

void ip_init() HAS_IT_ALONE
{
    // The queue must exist before create_ip_settings, which hands ip_pktq on to pktq_sysctl_setup.
    ip_pktq = pktq_create(QUEUE_LENGTH, ipintr, nullptr);
    KASSERT(ip_pktq != NULL);
    in_init();
    create_ip_settings();
    ip_protox_init();
    ip_reass_init();
    // Only the low 16 bits of the uptime are kept: 70000 seconds give 4464.
    ip_id = std::uint16_t(time_uptime);
    inet_pfil_hook = pfil_head_create(PFIL_TYPE_AF, reinterpret_cast<void *>(AF_INET));
    KASSERT(inet_pfil_hook != NULL);
    ipstat_percpu = percpu_alloc(IP_NSTATS * sizeof(std::uint64_t));
    for (percpu *&caches : ipforward_rt_percpu) {
        caches = rtcache_percpu_alloc();
        /* From here on there is memory for the destination, however short it may get. */
        rtcache_setdst(rtcache_percpu_get(caches), &in_any);
    }
    ip_mtudisc_timeout_q = rt_timer_queue_create(ip_mtudisc_timeout);
}

void ip_slowtimo()
{
    const mutex_guard guard(*softnet_lock);
    ip_reass_slowtimo();
}

void ip_fasttimo()
{
    if (ip_drainwanted) {
        // Cleared before the work, so that a request made while the drain runs is kept for the
        // next call instead of being wiped out.
        ip_drainwanted = false;
        ip_reass_drain();
    }
}

// Leaves the drain itself to the next ip_fasttimo; several requests before that make one drain.
void ip_drainstub()
{
    ip_drainwanted = true;
}
