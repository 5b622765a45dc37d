/* Reports of multicast memberships. */
#include "netinet/address/igmp.h"

#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/alloc/pool.h"
#include "kern/entropy/cprng.h"
#include "kern/sync/percpu.h"
#include "lib/libkern/minmax.h"
#include "net/interface/if.h"
#include "net/interface/netstat.h"
#include "netinet/address/in_impl.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/in.h"
#include "netinet/ip/in_proto.h"
#include "netinet/ip/ip_var.h"
#include "netinet/ip/raw_ip.h"

/* Timers of memberships count fifths of a second, those of routers half seconds. */
static constexpr unsigned most_report_delay = 10 * 5;
// One second in fifths, the longest wait igmp_report_again allows.
static constexpr unsigned soon = 5;
// In half seconds, as igmp_slowtimo counts them: 540 calls, or 270 seconds, without a version 1
// query turn a router back to version 2.
static constexpr int version1_lasts = 270 * 2;

static constinit pool_of<igmp_router> igmp_pool = {};
static constinit list<igmp_router, &igmp_router::rti_link> rti_head GUARDED_BY(in_multilock) = {};
// Set when a timer starts or still has time left, so that igmp_fasttimo can return before it takes
// a lock while nothing counts down.
static constinit bool igmp_timers_are_running = false;
static constinit percpu *igmpstat_percpu = nullptr;

static void igmp_count(igmp_counter counter)
{
    netstat_add(igmpstat_percpu, counter);
}

static int sysctl_net_inet_igmp_stats(const sysctl_request *request, const sysctlnode *node)
{
    return netstat_sysctl(igmpstat_percpu, IGMP_NSTATS, request, node);
}

static constexpr sysctl_item igmp_settings[] = {
    {.number = CTL_CREATE,
     .name = "stats",
     .type = CTLTYPE_STRUCT,
     .size = IGMP_NSTATS * sizeof(std::uint64_t),
     .handler = sysctl_net_inet_igmp_stats},
};

void igmp_init()
{
    in_create_settings(IPPROTO_IGMP, "igmp", igmp_settings);
    pool_init(&igmp_pool, {.name = "igmppl", .ipl = IPL_SOFTNET});
    igmpstat_percpu = percpu_alloc(IGMP_NSTATS * sizeof(std::uint64_t));
}

/* Null: there is no memory. */
static igmp_router *router_on(ifnet *ifp) REQUIRES(in_multilock)
{
    for (igmp_router &router : rti_head) {
        if (router.rti_ifp == ifp)
            return &router;
    }
    // The first use of an interface makes its entry. It starts as version 2, so new reports are
    // sent until a version 1 query is heard.
    igmp_router *router = pool_get(&igmp_pool, PR_NOWAIT);
    if (router) {
        *router = {.rti_ifp = ifp, .rti_version = 2};
        rti_head.push_front(router);
    }
    return router;
}

void igmp_purgeif(ifnet *ifp)
{
    rw_write_guard guard(in_multilock);

    for (igmp_router &router : rti_head) {
        if (router.rti_ifp != ifp)
            continue;
        // Memberships outlive the entry and point to it, so their pointers are cleared before it
        // goes back to the pool.
        in_multi_foreach([&](in_multi &inm) {
            if (inm.inm_router == &router)
                inm.inm_router = nullptr;
        });
        rti_head.remove(&router);
        pool_put(&igmp_pool, &router);
        // router_on looks before it adds, so an interface has one entry at most. Stopping here
        // also keeps the loop from stepping on from an entry that was just given back.
        break;
    }
}

// A membership whose router is null, as after igmp_purgeif, counts as one under version 2, so it
// can still say goodbye.
static bool old_router(const in_multi *inm)
{
    return inm->inm_router && inm->inm_router->rti_version == 1;
}

/* Nobody needs to hear of groups that never leave the link, or the host. */
static bool is_reported(const in_multi *inm)
{
    return !in_local_group(inm->inm_addr) && !(inm->inm_ifp->if_flags & IFF_LOOPBACK);
}

static void igmp_sendpkt(const in_multi *inm, std::uint8_t type) REQUIRES(softnet_lock)
{
    struct message {
        ip_header ip;
        igmp_header igmp;
    };
    mbuf *m = m_gethdr(M_NOSLEEP, MT_HEADER);

    if (!m)
        return;
    // Space is left in front for the link's header, which can then be prepended without another
    // mbuf. Both parts have to fit in the first one.
    KASSERT(max_linkhdr + sizeof(message) <= MHLEN);
    m->m_data += max_linkhdr;
    m->m_len = m->m_pkthdr.len = sizeof(message);

    auto *packet = mtod<message>(m);
    *packet = {};
    packet->ip.ip_len = sizeof(message);
    packet->ip.ip_ttl = 1;
    packet->ip.ip_p = IPPROTO_IGMP;
    packet->ip.ip_dst = inm->inm_addr;
    packet->igmp.igmp_type = type;
    packet->igmp.igmp_group = inm->inm_addr;
    // The sum covers the IGMP part alone and is taken while its own field is still zero, so it has
    // to come after all other fields are filled in.
    packet->igmp.igmp_cksum =
        std::uint16_t(cpu_in_cksum(m, sizeof(igmp_header), sizeof(ip_header), 0));

    // The index picks the membership's interface whatever the routes say. Without loopback, this
    // host does not hear its own report, which report_input would take for that of another member.
    ip_moptions options = {};
    options.imo_ifindex = inm->inm_ifp->if_index;
    options.imo_loop = 0;
    // Whoever gets here holds in_multilock already, and the flag tells ip_output so.
    ip_output(m, {.flags = IP_MCASTLOCKED, .multicast = &options});
    igmp_count(IGMP_STAT_SND_TOTAL);
}

static void send_report(const in_multi *inm) REQUIRES(softnet_lock)
{
    igmp_sendpkt(inm, old_router(inm) ? IGMP_V1_REPORT : IGMP_V2_REPORT);
}

/* Report some time within `limit`, so that not all hosts do at once. */
static void delay_report(in_multi *inm, unsigned limit)
{
    inm->inm_state = IGMP_ST_DELAYING;
    // The result lies between 1 and `limit`: a limit of 50 gives 0.2 to 10 seconds. Zero is left
    // out because it means that no timer runs, and a limit of zero would divide by zero.
    inm->inm_timer = cprng_fast32() % limit + 1;
    igmp_timers_are_running = true;
}

int igmp_joingroup(in_multi *inm)
{
    KASSERT(rw_write_held(&in_multilock));
    // Groups that are not reported stay in this state, with no router and no timer.
    inm->inm_state = IGMP_ST_IDLE;
    if (!is_reported(inm))
        return 0;
    inm->inm_router = router_on(inm->inm_ifp);
    if (!inm->inm_router)
        return ENOMEM;
    // One report goes out at once, and another within ten seconds in case the first was lost.
    send_report(inm);
    delay_report(inm, most_report_delay);
    return 0;
}

void igmp_leavegroup(in_multi *inm)
{
    KASSERT(rw_write_held(&in_multilock));
    // In the other states another host reported last. It is still a member as far as is known, so
    // the routers need not be told that this one goes.
    const bool ours = inm->inm_state == IGMP_ST_DELAYING || inm->inm_state == IGMP_ST_IDLE;

    if (ours && is_reported(inm) && !old_router(inm))
        igmp_sendpkt(inm, IGMP_LEAVE);
}

// Whatever state a membership was in, lazy or asleep included, it is set to report within one
// second, and a longer timer is cut short.
void igmp_report_again(const ifnet *ifp)
{
    rw_write_guard guard(in_multilock);

    in_multi_foreach([=](in_multi &inm) {
        if (inm.inm_ifp == ifp && is_reported(&inm))
            delay_report(&inm, soon);
    });
}

/* A router of version 1 asks for all groups, and waits as long as any host may take. */
static void version1_query(ifnet *ifp)
{
    rw_write_guard guard(in_multilock);
    igmp_router *router = router_on(ifp);

    if (!router)
        return;
    // The entry is shared by the interface's memberships, so this one change turns their next
    // reports into version 1. Each such query starts the age anew.
    router->rti_version = 1;
    router->rti_age = 0;
    in_multi_foreach([=](in_multi &inm) {
        if (inm.inm_ifp != ifp || !is_reported(&inm))
            return;
        inm.inm_router = router;
        // A timer that already runs is left alone, for its report will answer this query, too.
        if (inm.inm_timer == 0)
            delay_report(&inm, most_report_delay);
    });
}

// A sleeping membership lets one query pass and answers the next. A running timer is drawn again
// only if it would end too late: with a limit of 10, one at 30 becomes 1 to 10, while one at 7
// stays.
static void asked_for(in_multi *inm, unsigned limit)
{
    if (inm->inm_state == IGMP_ST_SLEEPING)
        inm->inm_state = IGMP_ST_AWAKENING;
    else if (inm->inm_state != IGMP_ST_DELAYING || inm->inm_timer > limit)
        delay_report(inm, limit);
}

// `group` is where the query was sent: to all hosts it asks for each group, and otherwise for the
// group it was sent to.
static void version2_query(ifnet *ifp, in_addr group, unsigned limit)
{
    rw_write_guard guard(in_multilock);

    in_multi_foreach([=](in_multi &inm) {
        if (inm.inm_ifp == ifp && is_reported(&inm) &&
            (group.s_addr == INADDR_ALLHOSTS_GROUP || group == inm.inm_addr))
            asked_for(&inm, limit);
    });
}

/* False: nothing to be taken seriously. */
static bool query_input(ifnet *ifp, const ip_header *ip, const igmp_header *igmp)
{
    igmp_count(IGMP_STAT_RCV_QUERIES);
    if (ifp->if_flags & IFF_LOOPBACK)
        return true;
    // A code of zero marks version 1, whose queries go to all hosts. Later ones may also go to the
    // group they ask about.
    if (igmp->igmp_code == 0 ? ip->ip_dst.s_addr != INADDR_ALLHOSTS_GROUP
                             : !in_multicast(ip->ip_dst)) {
        igmp_count(IGMP_STAT_RCV_BADQUERIES);
        return false;
    }
    // The code counts tenths and the timers fifths, so 100 becomes 50. A code of 1 would become 0,
    // which delay_report cannot take, and is raised to 1.
    if (igmp->igmp_code == 0)
        version1_query(ifp);
    else
        version2_query(ifp, ip->ip_dst, max(igmp->igmp_code / 2u, 1u));
    return true;
}

/* Another host is in a group, so this one can keep quiet about it. */
static void other_reported(in_multi *inm, std::uint8_t type)
{
    // This calls off a report that was due, as count_down passes over a timer of zero.
    inm->inm_timer = 0;
    igmp_count(IGMP_STAT_RCV_OURREPORTS);
    // After a version 2 report the next query is answered as usual. A version 1 report puts the
    // membership to sleep, so that asked_for skips one query, unless its own report was due under
    // an old router.
    if (type == IGMP_V2_REPORT) {
        if (inm->inm_state != IGMP_ST_SLEEPING)
            inm->inm_state = IGMP_ST_LAZY;
    } else if (inm->inm_state == IGMP_ST_DELAYING && old_router(inm)) {
        inm->inm_state = IGMP_ST_LAZY;
    } else {
        inm->inm_state = IGMP_ST_SLEEPING;
    }
}

static bool report_input(ifnet *ifp, ip_header *ip, const igmp_header *igmp)
{
    igmp_count(IGMP_STAT_RCV_REPORTS);
    if (ifp->if_flags & IFF_LOOPBACK)
        return true;
    // A report is sent to the very group it names.
    if (!in_multicast(igmp->igmp_group) || igmp->igmp_group != ip->ip_dst) {
        igmp_count(IGMP_STAT_RCV_BADREPORTS);
        return false;
    }
    /* Routing daemons tell by the source on which network a host without an address is. */
    if (ip->ip_src.s_addr >> 24 == 0) {
        // The address may be read only within this section. It ends before in_multilock is taken,
        // since a thread must not sleep inside it.
        pserialize_read_guard guard;
        if (const in_ifaddr *ia = in_get_ia_from_ifp(ifp))
            ip->ip_src = ia->ia_subnet_net;
    }

    rw_write_guard guard(in_multilock);
    if (in_multi *inm = in_lookup_multi(igmp->igmp_group, ifp))
        other_reported(inm, igmp->igmp_type);
    return true;
}

/* The message in one piece with a header that may be written to, and sound; or null. */
static mbuf *checked_message(mbuf *m, int header_length)
{
    const int length = mtod<ip_header>(m)->ip_len;
    const int needed = header_length + int(sizeof(igmp_header));

    // With an IP header of 20 bytes, at least 28 are needed. On failure the message is freed here,
    // so igmp_input has nothing left to free.
    if (length < needed) {
        igmp_count(IGMP_STAT_RCV_TOOSHORT);
        return m_freem(m);
    }
    // report_input may overwrite the source address, so data shared with another mbuf has to be
    // copied first.
    if (m->m_len < needed || M_DATA_READONLY(m)) {
        m = m_copyup(m, needed, 0);
        if (!m) {
            igmp_count(IGMP_STAT_RCV_TOOSHORT);
            return nullptr;
        }
    }
    // The sum runs over all that follows the IP header, not just the eight bytes used here. With
    // the sender's checksum included, an intact message gives zero.
    if (cpu_in_cksum(m, length - header_length, header_length, 0) != 0) {
        igmp_count(IGMP_STAT_RCV_BADSUM);
        return m_freem(m);
    }
    return m;
}

/* False: the datagram is of no use to anybody. */
static bool process_message(mbuf *m, int header_length)
{
    auto *ip = mtod<ip_header>(m);
    auto *igmp = reinterpret_cast<const igmp_header *>(m->m_data + header_length);
    bool good = true;
    psref ref;

    // The reference keeps the interface from going away until if_put. Null means that it went
    // after the message had come in.
    ifnet *ifp = if_get_byindex(m->m_pkthdr.rcvif.index, &ref);
    if (!ifp)
        return false;
    // Other types, such as a leave, change nothing here and count as good, so raw sockets still
    // get them.
    if (igmp->igmp_type == IGMP_QUERY)
        good = query_input(ifp, ip, igmp);
    else if (igmp->igmp_type == IGMP_V1_REPORT || igmp->igmp_type == IGMP_V2_REPORT)
        good = report_input(ifp, ip, igmp);
    if_put(ifp, &ref);
    return good;
}

// The mbuf belongs to this function, which hands it to rip_input or sees it freed.
void igmp_input(mbuf *m, int header_length, int protocol)
{
    igmp_count(IGMP_STAT_RCV_TOTAL);
    m = checked_message(m, header_length);
    if (!m)
        return;
    if (process_message(m, header_length))
        rip_input(m, header_length, protocol);
    else
        m_freem(m);
}

static void count_down(in_multi *inm) REQUIRES(softnet_lock)
{
    if (inm->inm_timer == 0)
        return;
    // The flag was cleared before the walk, so each timer with time left has to set it again. A
    // timer of 1 ends in this call and sends the report.
    if (--inm->inm_timer > 0) {
        igmp_timers_are_running = true;
    } else if (inm->inm_state == IGMP_ST_DELAYING) {
        send_report(inm);
        inm->inm_state = IGMP_ST_IDLE;
    }
}

void igmp_fasttimo()
{
    if (!igmp_timers_are_running)
        return;
    // The network's lock comes before in_multilock, the order igmp_input keeps as well.
    mutex_guard network(*softnet_lock);
    rw_write_guard guard(in_multilock);
    // Cleared before the walk and not after it, or the timers that go on would be forgotten.
    igmp_timers_are_running = false;
    in_multi_foreach([](in_multi &inm) {
        KASSERT(mutex_owned(softnet_lock));
        mutex_is_held(*softnet_lock); /* the walk is under it */
        count_down(&inm);
    });
}

void igmp_slowtimo()
{
    rw_write_guard guard(in_multilock);

    for (igmp_router &router : rti_head) {
        // Only version 2 queries may have come since, as those of version 1 reset the age.
        // Memberships see the change through their pointer to the entry.
        if (router.rti_version == 1 && ++router.rti_age >= version1_lasts)
            router.rti_version = 2;
    }
}
