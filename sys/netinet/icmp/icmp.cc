/* ICMP's settings, counters and start. */
#include "abi/errno.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/timer/ratecheck.h"
#include "net/interface/netstat.h"
#include "netinet/icmp/icmp_impl.h"
#include "netinet/ip/in_proto.h"

// Holds ICMP's settings and counters and the small helpers that its input and error paths share.
// icmp_init() publishes the settings, allocates the counters and then starts the route and input
// parts. Most settings are plain variables, but the redirect lifetime goes through a handler,
// because a timer queue has to follow it. Until icmp_init() has run, icmp_statinc() has no
// counters to add to.
constinit int icmpmaskrepl = 0;
constinit int icmpreturndatabytes = 8;
constinit int icmp_rediraccept = 1;
constinit int icmp_redirtimeout = 600;
constinit int icmpbmcastecho = 0;
constinit bool icmp_dynamic_rt_msg = false;

static constinit int icmperrppslim = 100; /* a second, of each kind; negative: any number */
static constinit percpu *icmpstat_percpu = nullptr;

static constexpr std::array<int, PRC_NCMDS> error_numbers()
{
    // An event that is not listed keeps 0, which is no error.
    std::array<int, PRC_NCMDS> map = {};

    map[PRC_MSGSIZE] = EMSGSIZE;
    map[PRC_HOSTDEAD] = EHOSTDOWN;
    map[PRC_HOSTUNREACH] = EHOSTUNREACH;
    map[PRC_UNREACH_NET] = EHOSTUNREACH;
    map[PRC_UNREACH_HOST] = EHOSTUNREACH;
    map[PRC_UNREACH_PROTOCOL] = ECONNREFUSED;
    map[PRC_UNREACH_PORT] = ECONNREFUSED;
    map[PRC_UNREACH_SRCFAIL] = EHOSTUNREACH;
    map[PRC_HEADERPROB] = ENOPROTOOPT;
    return map;
}
constinit const std::array<int, PRC_NCMDS> inetctlerrmap = error_numbers();

bool in_ctlinput_known(int command, const sockaddr *sa)
{
    // As unsigned, a negative command becomes huge, so one comparison rejects both ends: -1 turns
    // into 4294967295.
    return unsigned(command) < PRC_NCMDS && sa->sa_family == AF_INET &&
           sa->sa_len == sizeof(sockaddr_in);
}

void icmp_statinc(unsigned counter)
{
    KASSERT(counter < ICMP_NSTATS);
    netstat_add(icmpstat_percpu, counter);
}

/* Who does not hear that a datagram is too large sends it for ever: others cannot use this up. */
bool icmp_ratelimit(const icmp_fault &fault)
{
    static constinit timeval icmperrppslim_last[2] = {};
    static constinit int icmperrpps_count[2] = {};
    const bool too_large = fault.type == ICMP_UNREACH && fault.code == ICMP_UNREACH_NEEDFRAG;

    // True means that the error must not be sent. The bool picks the budget: 1 for
    // ICMP_UNREACH_NEEDFRAG, 0 for the rest.
    return !ppsratecheck(&icmperrppslim_last[too_large], &icmperrpps_count[too_large],
                         icmperrppslim);
}

std::uint32_t iptime()
{
    constexpr unsigned day = 24 * 60 * 60;
    timeval now;

    microtime(&now);
    // Milliseconds since midnight UTC, at most 86399999; 01:00:00.25 gives 3600 * 1000 + 250 =
    // 3600250.
    return std::uint32_t(now.tv_sec % day * 1000 + now.tv_usec / 1000);
}

static int sysctl_net_inet_icmp_stats(const sysctl_request *request, const sysctlnode *node)
{
    return netstat_sysctl(icmpstat_percpu, ICMP_NSTATS, request, node);
}

static int sysctl_net_inet_icmp_redirtimeout(const sysctl_request *request, const sysctlnode *node)
{
    int timeout = icmp_redirtimeout;
    int error;

    if (!sysctl_new_int(request, node, &timeout, &error))
        return error;
    if (timeout < 0)
        return EINVAL;
    // The timer queue changes under `softnet_lock`. Guards end in reverse order, so that lock is
    // released before `open` ends.
    const tree_unlocked open;
    const mutex_guard guard(*softnet_lock);
    icmp_set_redirtimeout(timeout);
    return 0;
}

static constexpr sysctl_item icmp_settings[] = {
    sysctl_switch(1, "maskrepl", &icmpmaskrepl),
    sysctl_number<8, 512>(3, "returndatabytes", &icmpreturndatabytes),
    sysctl_number<INT32_MIN>(4, "errppslimit", &icmperrppslim),
    sysctl_switch(5, "rediraccept", &icmp_rediraccept),
    sysctl_setting(6, "redirtimeout", &icmp_redirtimeout, sysctl_net_inet_icmp_redirtimeout),
    {.number = 7, .name = "stats", .type = CTLTYPE_STRUCT, .handler = sysctl_net_inet_icmp_stats},
    sysctl_switch(8, "bmcastecho", &icmpbmcastecho),
    {.number = 9,
     .name = "dynamic_rt_msg",
     .type = CTLTYPE_BOOL,
     .flags = CTLFLAG_READWRITE,
     .data = &icmp_dynamic_rt_msg},
};

void icmp_init()
{
    in_create_settings(IPPROTO_ICMP, "icmp", icmp_settings);
    // Has to come before icmp_input_init(), because input counts the messages that arrive.
    icmpstat_percpu = percpu_alloc(ICMP_NSTATS * sizeof(std::uint64_t));
    icmp_routes_init();
    icmp_input_init();
}
