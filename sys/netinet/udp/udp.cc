/* UDP's sockets. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/sockopt.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "net/interface/netstat.h"
#include "netinet/address/in_requests.h"
#include "netinet/address/in_var.h"
#include "netinet/icmp/icmp_var.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/in.h"
#include "netinet/ip/in_proto.h"
#include "netinet/ip/ip_var.h"
#include "netinet/pcb/in_pcb.h"
#include "netinet/pcb/in_pcb_list.h"
#include "netinet/udp/udp_var.h"

// Gives datagram sockets their UDP behaviour: requests come in through `udp_usrreqs`, options
// through `udp_ctloutput()` and news from ICMP through `udp_ctlinput()`, and they work on the pcbs
// in `udbtable`. `udp_init()` has to run first, since it sets up that table and the counters
// behind `udp_statinc()`. A datagram goes from `udp_send()` to `udp_output()`, which takes over
// both data and control message, and on to `ip_output()`. Addresses, ports, ttl and cached route
// are read from the pcb, so a send to a named address connects the pcb for the length of the call.
constinit inpcbtable udbtable = {};
constinit int udp_do_loopback_cksum = 0;

static constinit percpu *udpstat_percpu = nullptr;
static constinit int udpcksum = 1; /* datagrams leave with a checksum */
// Both sizes are read when a socket is attached, so a change by sysctl reaches only sockets made
// later.
static constinit int udp_sendspace = 9216;
static constinit int udp_recvspace = 41600;

static constexpr unsigned UDBHASHSIZE = 128;
static constexpr int HEADERS = sizeof(ip_header) + sizeof(udp_header);

void udp_statinc(unsigned counter)
{
    // The counter is an index into the per-CPU block that `udp_init()` allocates with UDP_NSTATS
    // slots; a larger one would write behind it.
    KASSERT(counter < UDP_NSTATS);
    netstat_add(udpstat_percpu, counter);
}

static int sysctl_udp_stats(const sysctl_request *request, const sysctlnode *node)
{
    return netstat_sysctl(udpstat_percpu, UDP_NSTATS, request, node);
}

// `CTL_CREATE` leaves the choice of a number to sysctl, so programs find "pcblist" by its name;
// the other entries have fixed numbers.
static constexpr sysctl_item udp_settings[] = {
    sysctl_switch(1, "checksum", &udpcksum),
    sysctl_number<0>(2, "sendspace", &udp_sendspace),
    sysctl_number<1>(3, "recvspace", &udp_recvspace),
    sysctl_switch(4, "do_loopback_cksum", &udp_do_loopback_cksum),
    {.number = CTL_CREATE,
     .name = "pcblist",
     .type = CTLTYPE_STRUCT,
     .data = &udbtable,
     .handler = sysctl_inpcblist},
    {.number = 5, .name = "stats", .type = CTLTYPE_STRUCT, .handler = sysctl_udp_stats},
};

void udp_init()
{
    // Other protocols raise this too, so it may only grow: here to at least 20 + 8 = 28 bytes.
    max_protohdr = max(max_protohdr, HEADERS);
    in_create_settings(IPPROTO_UDP, "udp", udp_settings);
    inpcb_init(&udbtable, UDBHASHSIZE, UDBHASHSIZE);
    udpstat_percpu = percpu_alloc(UDP_NSTATS * sizeof(std::uint64_t));
}

static int udp_attach(socket *so, int)
{
    const int error = in_attach(so, &udbtable, udp_sendspace, udp_recvspace);

    // There is a pcb to write to only if attaching succeeded. The ttl is a copy, so a later change
    // of `ip_defttl` does not touch this socket.
    if (!error)
        sotoinpcb(so)->inp_iphdr.ip_ttl = std::uint8_t(ip_defttl);
    return error;
}

static void udp_detach(socket *so) LETS_GO(softnet_lock)
{
    inpcb_destroy(sotoinpcb(so));
}

static int udp_bind(socket *so, const sockaddr *sa, lwp *l) REQUIRES(softnet_lock)
{
    return inpcb_bind(sotoinpcb(so), satocsin(sa), l);
}

// Nothing is sent: the pcb gets a peer, and the socket counts as connected at once. `udp_send()`
// goes by that state.
static int udp_connect(socket *so, const sockaddr *sa, lwp *l) REQUIRES(softnet_lock)
{
    const int error = inpcb_connect(sotoinpcb(so), satocsin(sa), l);

    if (!error)
        soisconnected(so);
    return error;
}

static int udp_disconnect(socket *so) LETS_GO(softnet_lock)
{
    so->so_state &= ~SS_CONNECTED;
    // Connecting may have chosen a local address. The pcb goes back to the one it was bound to.
    inpcb_disconnect(sotoinpcb(so), sotoinpcb(so)->inp_bound_to);
    return 0;
}

int udp_output(mbuf *m, inpcb *inp, mbuf *control, lwp *l, bool to_all)
{
    constexpr int there = IP_ROUTETOIFINDEX | IP_ALLOWBROADCAST;
    // Socket options are used below as IP flags without translation, so their bits must agree.
    static_assert(int{SO_DONTROUTE} == IP_ROUTETOIF && int{SO_BROADCAST} == IP_ALLOWBROADCAST);
    int flags = inp->inp_socket->so_options & (SO_DONTROUTE | SO_BROADCAST);
    ip_pktopts opts;
    // May add to `flags`: `IP_ROUTETOIFINDEX` can only come from here, as the line above lets just
    // two other bits through.
    int error = ip_setpktopts(control, &opts, &flags, inp, l->l_cred);

    m_freem(control);
    // Checked before the length goes into 16 bits. 65507 bytes of data make 65535 and pass; 65508
    // are too many.
    if (!error && m->m_pkthdr.len + HEADERS > IP_MAXPACKET)
        error = EMSGSIZE;
    if (error) {
        m_freem(m);
        return error;
    }
    if (!(m = m_add_header(m, HEADERS)))
        return ENOBUFS;

    /* Everybody on the link that the message names, who may not know their own network yet. */
    in_addr to = inp->inp_foreign_addr();
    // The pcb's foreign address need not be the one the sender named, hence `to_all`. Both flags
    // must be set: the message names a link, and the socket may broadcast.
    if (to_all && (flags & there) == there) {
        to = {INADDR_BROADCAST};
        flags &= ~IP_ROUTETOIF;
    }
    auto *ip = mtod<ip_header>(m);
    auto *udp = reinterpret_cast<udp_header *>(ip + 1);
    // The packet length includes both headers by now: 100 bytes of data give 128 for IP and 108
    // for UDP.
    const unsigned length = m->m_pkthdr.len - sizeof(ip_header);
    *ip = {.ip_tos = inp->inp_iphdr.ip_tos,
           .ip_len = std::uint16_t(m->m_pkthdr.len),
           .ip_ttl = inp->inp_iphdr.ip_ttl,
           .ip_p = IPPROTO_UDP,
           .ip_src = opts.ippo_laddr.sin_addr,
           .ip_dst = to};
    *udp = {
        .uh_sport = inp->inp_lport, .uh_dport = inp->inp_fport, .uh_ulen = std::uint16_t(length)};
    // If this is off, `uh_sum` keeps the 0 from the initialiser, which tells the receiver that
    // there is no checksum.
    if (udpcksum) {
        /* Whoever completes the checksum adds the rest. */
        udp->uh_sum = in_cksum_fold(in_pseudo_sum(ip, IPPROTO_UDP, length));
        m->m_pkthdr.csum_flags = M_CSUM_UDPv4;
        // Counted from the start of the UDP header, so 6.
        m->m_pkthdr.csum_data = offsetof(udp_header, uh_sum);
    }
    udp_statinc(UDP_STAT_OPACKETS);
    return ip_output(m, {.options = inp->inp_ipopts,
                         .route = &inp->inp_rtcache,
                         .flags = flags,
                         .multicast = opts.ippo_imo,
                         .inp = inp});
}

static int udp_send(socket *so, mbuf *m, const sockaddr *to, mbuf *control, lwp *l)
    LETS_GO(softnet_lock)
{
    inpcb *inp = sotoinpcb(so);
    const bool connected = so->so_state & SS_CONNECTED;
    // Read before `inpcb_connect()`, which may fill in a local address; the pcb gets this one back
    // at the end.
    const in_addr local = inp->inp_local_addr();
    int error = 0;

    if (to && connected)
        error = EISCONN;
    else if (!to && !connected)
        error = ENOTCONN;
    else if (to) /* for this datagram */
        error = inpcb_connect(inp, satocsin(to), l);
    if (error) {
        // Up to here both chains are still this function's to free. From the call of
        // `udp_output()` on they are not.
        m_freem(m);
        m_freem(control);
        return error;
    }
    error = udp_output(m, inp, control, l, to && satocsin(to)->sin_addr.s_addr == INADDR_BROADCAST);
    // Also after a failed send, or the pcb would keep a peer that the socket's state knows nothing
    // of. `SS_CONNECTED` was never set, so the next datagram may name another address.
    if (to)
        inpcb_disconnect(inp, local);
    return error;
}

static int udp_purgeif(socket *, ifnet *ifp)
{
    return in_purge(&udbtable, ifp);
}

constinit const pr_usrreqs udp_usrreqs = {
    .pr_attach = udp_attach,
    .pr_detach = udp_detach,
    .pr_accept = in_request_accept,
    .pr_connect = udp_connect,
    .pr_connect2 = pr_unsupported,
    .pr_bind = udp_bind,
    .pr_listen = pr_unsupported,
    .pr_disconnect = udp_disconnect,
    .pr_shutdown = in_request_shutdown,
    .pr_abort = in_request_abort,
    .pr_ioctl = in_request_ioctl,
    .pr_stat = in_request_stat,
    .pr_peeraddr = in_request_peeraddr,
    .pr_sockaddr = in_request_sockaddr,
    .pr_rcvd = pr_unsupported,
    .pr_recvoob = pr_unsupported,
    .pr_send = udp_send,
    .pr_sendoob = pr_sendoob_unsupported,
    .pr_purgeif = udp_purgeif,
};

int udp_ctloutput(int operation, socket *so, sockopt *option)
{
    if (sofamily(so) != AF_INET)
        return EAFNOSUPPORT;
    // Options of other levels are IP's business, so this test comes before the one that refuses
    // everything but setting.
    if (option->opt_level != IPPROTO_UDP)
        return ip_ctloutput(operation, so, option);
    if (operation != PRCO_SETOPT)
        return EINVAL;
    if (option->opt_name != UDP_ENCAP)
        return ENOPROTOOPT;

    inpcb *inp = sotoinpcb(so);
    int kind;
    // Read before any flag changes: a value that cannot be fetched leaves the pcb as it was.
    if (int error = sockopt_getint(option, &kind))
        return error;
    switch (kind) {
    case 0:
        inp->inp_flags &= ~INP_ENCAP;
        return 0;
    case UDP_ENCAP_ESPINUDP:
        inp->inp_flags |= INP_ENCAP;
        return 0;
    default:
        return EINVAL;
    }
}

/* The next call fails with the error; whoever waits hears of it now. */
static void udp_notify(inpcb *inp, int error) REQUIRES(softnet_lock)
{
    socket *so = inp->inp_socket;

    // Stored before the wakeups, so that a woken reader or writer finds it.
    so->so_lasterror = std::uint16_t(error);
    sorwakeup(so);
    sowwakeup(so);
}

void *udp_ctlinput(int command, const sockaddr *sa, void *offending)
{
    if (!in_ctlinput_known(command, sa))
        return nullptr;
    const in_addr foreign = satocsin(sa)->sin_addr;
    const int error = inetctlerrmap[command];

    if (PRC_IS_REDIRECT(command)) {
        // A redirect is no failure: pcbs with this peer only learn that their route changed, and
        // no program hears of it.
        inpcb_notifyall(&udbtable, foreign, error, inpcb_rtchange);
    } else if (command == PRC_HOSTDEAD || (error && !offending)) {
        // Without the offending header no ports are known, and a dead host concerns them all:
        // every pcb with this peer is told.
        inpcb_notifyall(&udbtable, foreign, error, udp_notify);
    } else if (error) {
        // This is a packet that was sent from here, so its source is the local side. For one from
        // port 5000 to port 53, the pcb with foreign port 53 and local port 5000 is told. The IP
        // header may carry options, so its own length says where UDP begins.
        const auto *ip = static_cast<const ip_header *>(offending);
        const auto *udp = reinterpret_cast<const udp_header *>(reinterpret_cast<const char *>(ip) +
                                                               ip->header_length());
        inpcb_notify(&udbtable, foreign, udp->uh_dport, ip->ip_src, udp->uh_sport, error,
                     udp_notify);
    }
    return nullptr;
}
