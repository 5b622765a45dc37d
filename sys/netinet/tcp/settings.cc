/*
 * Holds the variables that steer TCP and shows them to programs as nodes below net.inet.tcp. The
 * variables have their values from the start, and tables of sysctl_item tie them to names and
 * numbers, often with a range. Where a range is not enough, a handler does the reading and
 * writing, as for the choice of congestion control. tcp_usrreq_init() hands the tables over one
 * after another, and their order decides which numbers the nodes marked CTL_CREATE get.
 */
#include "netinet/tcp/settings.h"
#include "io/socket/socket.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/string.h"
#include "netinet/ip/in_proto.h"
#include "netinet/pcb/in_pcb_list.h"
#include "netinet/tcp/congestion/congctl.h"
#include "netinet/tcp/ident.h"
#include "netinet/tcp/tcp_impl.h"
#include "netinet/tcp/timer.h"
#include "netinet/tcp/timewait/vtw.h"

constinit int tcp_do_rfc1323 = 1;
constinit int tcp_do_win_scale = 1;
constinit int tcp_do_timestamps = 1;
constinit int tcp_do_sack = 1;
constinit int tcp_do_ecn = 0;
constinit int tcp_ecn_maxretries = 1;
constinit int tcp_do_rfc1948 = 0;

constinit int tcp_sendspace = 32768;
constinit int tcp_recvspace = 32768;
constinit int tcp_do_autorcvbuf = 1;
constinit int tcp_autorcvbuf_inc = 16384;
constinit int tcp_autorcvbuf_max = 262144;
constinit int tcp_do_autosndbuf = 1;
constinit int tcp_autosndbuf_inc = 8192;
constinit int tcp_autosndbuf_max = 262144;

// Serves as the size assumed of a peer that names none, and as the least that
// tcp_mss_to_advertise() returns. A small MTU does not lower what is advertised: 296 bytes still
// give 536.
constinit int tcp_mssdflt = 536;
constinit int tcp_mss_ifmtu = 1;

// tcp_initial_window() also uses these two counts as an index into a table of 11 entries, so they
// must stay within 0 and 10; the settings below allow 1 to 10. With 4 segments of 1460 bytes it
// returns min(5840, max(2920, 4380)), which is 4380 bytes or three segments.
constinit int tcp_init_win = 4;
constinit int tcp_init_win_local = 4;
constinit int tcp_cwm = 0;
constinit int tcp_cwm_burstsize = 4;
constinit int tcp_do_abc = 1;
constinit int tcp_abc_aggressive = 1;

constinit int tcp_ack_on_push = 0;
constinit int tcp_delack_ticks = 0; /* tcp_timer_init() knows how long a tick is */
// At the two slow ticks a second that slowhz reports, 150 are 75 seconds and 14400 are two hours.
constinit int tcp_keepinit = 150;
constinit int tcp_keepidle = 14400;
constinit int tcp_keepintvl = 150;
constinit int tcp_keepcnt = 8;

constinit int tcp_msl_enable = 1;
constinit int tcp_msl_loop = 2;
constinit int tcp_msl_local = 10;
constinit int tcp_msl_remote = 60;
constinit int tcp_msl_remote_threshold = 6;
constinit int tcp_rttlocal = 0;

constinit int tcp_syn_cache_limit = 10255;
constinit int tcp_syn_bucket_limit = 105;
constinit int tcp_sack_tp_maxholes = 32;
constinit int tcp_sack_globalmaxholes = 1024;

constinit int tcp_rst_ppslim = 100;

constinit int tcp_log_refused = 0;
constinit int tcp_do_loopback_cksum = 0;

/* Nobody looks at these. */
static constinit int tcp_minmss = 216;
static constinit int tcp_msl = 30;

/* A time that a callout can take. */
static int sysctl_tcp_keep(const sysctl_request *request, const sysctlnode *node)
{
    return sysctl_lookup_between(request, node, 1, int(tcp_longest_time()));
}

static int sysctl_tcp_congctl(const sysctl_request *request, const sysctlnode *node)
{
    // A local copy of the name is read and written, so the global one stays as it is until
    // tcp_congctl_select() gets the new name.
    char name[TCPCC_MAXLEN];

    strlcpy(name, tcp_congctl_global_name, sizeof(name));
    const int error = sysctl_lookup_in(request, node, name);
    // Nothing is left to do if the lookup failed, if the caller only reads (newp is null), or if
    // the name is already the chosen one.
    if (error || !request->newp || strcmp(name, tcp_congctl_global_name) == 0)
        return error;
    // The guard holds the lock until the return, and an error from the selection is what the
    // writer gets.
    const mutex_guard guard(*softnet_lock);
    return tcp_congctl_select(nullptr, name);
}

static int sysctl_net_inet_tcp_stats(const sysctl_request *request, const sysctlnode *node)
{
    // There is room for TCP_NSTATS counters of 64 bits, and sizeof(tcp_stats) bytes are copied, so
    // the two sizes must agree.
    auto *copy = kmem_alloc_array<std::uint64_t>(TCP_NSTATS);

    // The lock is held for the memcpy() only. Code that counts under softnet_lock cannot change
    // the numbers halfway, and handing them to the program does not keep that code waiting.
    mutex_enter(softnet_lock);
    memcpy(copy, tcp_stats, sizeof(tcp_stats));
    mutex_exit(softnet_lock);
    const int error = sysctl_lookup_memory(request, node, copy, sizeof(tcp_stats));
    kmem_free_array(copy, TCP_NSTATS);
    return error;
}

/* Bytes, and times, with which no sum overflows. */
static constexpr int MOST_BYTES = 1 << 30;
static constexpr int LONGEST = 1 << 16;

// The first template argument is the least value allowed, the second the greatest: mssdflt takes
// 32 to 32768. The sack entry makes only the node; what is below it comes from sack_settings.
static constexpr sysctl_item first_settings[] = {
    sysctl_number<0>(1, "rfc1323", &tcp_do_rfc1323),
    sysctl_number<0>(2, "sendspace", &tcp_sendspace),
    sysctl_number<1>(3, "recvspace", &tcp_recvspace),
    sysctl_number<32, 32768>(4, "mssdflt", &tcp_mssdflt),
    sysctl_number<0>(CTL_CREATE, "minmss", &tcp_minmss),
    sysctl_number<0>(34, "msl", &tcp_msl),
    sysctl_number<1>(5, "syn_cache_limit", &tcp_syn_cache_limit),
    sysctl_number<1>(6, "syn_bucket_limit", &tcp_syn_bucket_limit),
    sysctl_number<1, 10>(8, "init_win", &tcp_init_win),
    sysctl_switch(9, "mss_ifmtu", &tcp_mss_ifmtu),
    {.number = 10, .name = "sack", .type = CTLTYPE_NODE},
};

// `selected` has no data pointer, because its handler supplies the name itself.
static constexpr sysctl_item congctl_settings[] = {
    {.number = CTL_CREATE,
     .name = "available",
     .type = CTLTYPE_STRING,
     .data = tcp_congctl_avail,
     .size = sizeof(tcp_congctl_avail)},
    {.number = CTL_CREATE,
     .name = "selected",
     .type = CTLTYPE_STRING,
     .flags = CTLFLAG_READWRITE,
     .size = TCPCC_MAXLEN,
     .handler = sysctl_tcp_congctl},
};

// slowhz has no variable behind it: the 2 in the entry is the value. rstppslimit goes down to
// INT32_MIN because a negative limit has a meaning of its own.
static constexpr sysctl_item more_settings[] = {
    sysctl_number<0>(11, "win_scale", &tcp_do_win_scale),
    sysctl_number<0>(12, "timestamps", &tcp_do_timestamps),
    sysctl_switch(14, "cwm", &tcp_cwm),
    sysctl_number<1, 1000>(15, "cwm_burstsize", &tcp_cwm_burstsize),
    sysctl_switch(16, "ack_on_push", &tcp_ack_on_push),
    sysctl_setting(17, "keepidle", &tcp_keepidle, sysctl_tcp_keep),
    sysctl_setting(18, "keepintvl", &tcp_keepintvl, sysctl_tcp_keep),
    sysctl_setting(19, "keepcnt", &tcp_keepcnt, sysctl_tcp_keep),
    {.number = 20, .name = "slowhz", .type = CTLTYPE_INT, .flags = CTLFLAG_IMMEDIATE, .value = 2},
    sysctl_switch(22, "log_refused", &tcp_log_refused),
    sysctl_number<INT32_MIN>(24, "rstppslimit", &tcp_rst_ppslim),
    sysctl_number<0, LONGEST>(25, "delack_ticks", &tcp_delack_ticks),
    sysctl_number<1, 10>(26, "init_win_local", &tcp_init_win_local),
    {.number = 27,
     .name = "ident",
     .type = CTLTYPE_STRUCT,
     .flags = CTLFLAG_READWRITE,
     .handler = sysctl_net_inet_tcp_ident},
    sysctl_switch(29, "do_loopback_cksum", &tcp_do_loopback_cksum),
    {.number = CTL_CREATE,
     .name = "pcblist",
     .type = CTLTYPE_STRUCT,
     .data = &tcbtable,
     .handler = sysctl_inpcblist},
    sysctl_setting(CTL_CREATE, "keepinit", &tcp_keepinit, sysctl_tcp_keep),
    sysctl_switch(CTL_CREATE, "recvbuf_auto", &tcp_do_autorcvbuf),
    sysctl_number<0, MOST_BYTES>(CTL_CREATE, "recvbuf_inc", &tcp_autorcvbuf_inc),
    sysctl_number<0, MOST_BYTES>(CTL_CREATE, "recvbuf_max", &tcp_autorcvbuf_max),
    sysctl_switch(CTL_CREATE, "sendbuf_auto", &tcp_do_autosndbuf),
    sysctl_number<0, MOST_BYTES>(CTL_CREATE, "sendbuf_inc", &tcp_autosndbuf_inc),
    sysctl_number<0, MOST_BYTES>(CTL_CREATE, "sendbuf_max", &tcp_autosndbuf_max),
};

static constexpr sysctl_item ecn_settings[] = {
    sysctl_switch(CTL_CREATE, "enable", &tcp_do_ecn),
    sysctl_number<0, 255>(CTL_CREATE, "maxretries", &tcp_ecn_maxretries),
};

static constexpr sysctl_item sack_settings[] = {
    sysctl_switch(CTL_CREATE, "enable", &tcp_do_sack),
    sysctl_number<0>(CTL_CREATE, "maxholes", &tcp_sack_tp_maxholes),
    sysctl_number<0>(CTL_CREATE, "globalmaxholes", &tcp_sack_globalmaxholes),
    {.number = CTL_CREATE,
     .name = "globalholes",
     .type = CTLTYPE_INT,
     .data = &tcp_sack_globalholes},
};

static constexpr sysctl_item last_settings[] = {
    {.number = 30, .name = "stats", .type = CTLTYPE_STRUCT, .handler = sysctl_net_inet_tcp_stats},
    sysctl_switch(CTL_CREATE, "local_by_rtt", &tcp_rttlocal),
    {.number = 33,
     .name = "drop",
     .type = CTLTYPE_STRUCT,
     .flags = CTLFLAG_READWRITE,
     .handler = sysctl_net_inet_tcp_drop},
    sysctl_switch(CTL_CREATE, "iss_hash", &tcp_do_rfc1948),
};

static constexpr sysctl_item abc_settings[] = {
    sysctl_switch(CTL_CREATE, "enable", &tcp_do_abc),
    sysctl_switch(CTL_CREATE, "aggressive", &tcp_abc_aggressive),
};

// A lifetime may be 0, and at most 65536 slow ticks, a little over nine hours.
static constexpr sysctl_item mslt_settings[] = {
    sysctl_switch(CTL_CREATE, "enable", &tcp_msl_enable),
    sysctl_number<0, LONGEST>(CTL_CREATE, "loopback", &tcp_msl_loop),
    sysctl_number<0, LONGEST>(CTL_CREATE, "local", &tcp_msl_local),
    sysctl_number<0, LONGEST>(CTL_CREATE, "remote", &tcp_msl_remote),
    sysctl_number<0>(CTL_CREATE, "remote_threshold", &tcp_msl_remote_threshold),
};

static constexpr sysctl_item vtw_settings[] = {
    sysctl_switch(CTL_CREATE, "enable", &tcp4_vtw_enable),
    {.number = CTL_CREATE, .name = "entries", .type = CTLTYPE_INT, .data = &tcp_vtw_entries},
};

/* A node below net.inet.tcp, with settings of its own. */
static void create_group(int number, const char *name, std::span<const sysctl_item> settings)
{
    sysctl_create_group({.path = {CTL_NET, AF_INET, IPPROTO_TCP, number}, .name = name}, settings);
}

/* Nodes without a number of their own get one in this order. */
void tcp_usrreq_init()
{
    // The plain settings are in three tables so that groups can come between them. congctl gets
    // its number after minmss of the first table and before pcblist of the second; merging tables
    // or moving a call would renumber nodes.
    in_create_settings(IPPROTO_TCP, "tcp", first_settings);
    create_group(CTL_CREATE, "congctl", congctl_settings);
    in_create_settings(IPPROTO_TCP, "tcp", more_settings);
    create_group(CTL_CREATE, "ecn", ecn_settings);
    // 10 is also the number of the sack entry in first_settings, which has been created by now.
    create_group(10, "sack", sack_settings);
    in_create_settings(IPPROTO_TCP, "tcp", last_settings);
    create_group(CTL_CREATE, "abc", abc_settings);
    create_group(CTL_CREATE, "mslt", mslt_settings);
    create_group(CTL_CREATE, "vtw", vtw_settings);
}
