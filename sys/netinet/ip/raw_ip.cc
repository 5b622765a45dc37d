/*
 * Passes whole IP datagrams between raw sockets and the network. What comes in goes to
 * rip_input(), which walks the table's queue and offers the datagram to each matching socket;
 * errors reach the sockets through rip_ctlinput(). What goes out runs from rip_send() through
 * rip_output(), where INP_HDRINCL decides whether the kernel or the program writes the IP header,
 * to ip_output(). The protocol and addresses in a block's `inp_iphdr` serve both ways: as the
 * filter for input, and as the source of the headers that the kernel writes.
 */
#include "netinet/ip/raw_ip.h"
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/sockopt.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "net/interface/netstat.h"
#include "netinet/address/in_requests.h"
#include "netinet/address/in_var.h"
#include "netinet/icmp/icmp_var.h"
#include "netinet/ip/in.h"
#include "netinet/ip/in_proto.h"
#include "netinet/ip/ip_impl.h"
#include "netinet/pcb/in_pcb.h"
#include "netinet/pcb/in_pcb_list.h"

constinit inpcbtable rawcbtable = {};

static constexpr unsigned long BUFFER_SIZE = 8192; /* for either way */
static constexpr std::uint8_t TTL = 255;

void rip_init()
{
    static constexpr sysctl_item settings[] = {{.number = CTL_CREATE,
                                                .name = "pcblist",
                                                .type = CTLTYPE_STRUCT,
                                                .data = &rawcbtable,
                                                .handler = sysctl_inpcblist}};

    in_create_settings(IPPROTO_RAW, "raw", settings);
    // Input and errors do not look for ports here but walk the queue, so hashes of the smallest
    // size will do.
    inpcb_init(&rawcbtable, 1, 1);
}

static bool matches_socket(const inpcb &inp, const ip_header *ip)
{
    const in_addr local = inp.inp_local_addr();
    const in_addr foreign = inp.inp_foreign_addr();

    return (inp.inp_iphdr.ip_p == 0 || inp.inp_iphdr.ip_p == ip->ip_p) &&
           (local == zeroin_addr || local == ip->ip_dst) &&
           (foreign == zeroin_addr || foreign == ip->ip_src);
}

static void deliver_raw(inpcb *inp, mbuf *m, int header_length) REQUIRES(softnet_lock)
{
    const auto *ip = mtod<ip_header>(m);
    const sockaddr_in from = in_sockaddr(ip->ip_src);
    mbuf *control = ip_savecontrol(inp, ip, m);

    // `ip` points into the header, so the sender and the control data are taken before it is cut
    // off.
    if (inp->inp_flags & INP_NOHEADER)
        m_adj(m, header_length);
    in_append(inp, &from, m, control);
}

/* No socket wants it. If the kernel has no use for the protocol either, tell the sender. */
static void refuse_protocol(mbuf *m, int protocol) REQUIRES(softnet_lock)
{
    if (inetsw[ip_protox[protocol]].pr_input != rip_input) {
        m_freem(m);
        return;
    }
    icmp_error(m, {.type = ICMP_UNREACH, .code = ICMP_UNREACH_PROTOCOL});
    ip_statinc(IP_STAT_NOPROTO);
    // Adding 2^64 - 1 takes one away, as the counter wraps: the datagram does not count as
    // delivered after all.
    netstat_add(ipstat_percpu, IP_STAT_DELIVERED, ~std::uint64_t{0});
}

void rip_input(mbuf *m, int header_length, int protocol)
{
    /* The header is about to change, and others may share it. */
    if (M_DATA_READONLY(m) && !(m = m_pullup(m, header_length)))
        return ip_statinc(IP_STAT_TOOSMALL);
    auto *ip = mtod<ip_header>(m);
    inpcb *last = nullptr; /* who gets the datagram itself; the others get copies */

    /* Programs find the length of the data there. */
    ip->ip_len = std::uint16_t(ip->ip_len - header_length);
    for (inpcb &inp : rawcbtable.inpt_queue) {
        if (!matches_socket(inp, ip))
            continue;
        // A match is served only when the next one turns up, so the last needs no copy. With A, B
        // and C matching, A gets a copy when B is found, B when C is, and C the original. If there
        // is no memory for a copy, that socket alone goes without.
        mbuf *copy = last ? m_copypacket(m, M_NOSLEEP) : nullptr;
        if (copy)
            deliver_raw(last, copy, header_length);
        last = &inp;
    }
    if (last)
        return deliver_raw(last, m, header_length);
    // The ICMP error is made from this datagram, so the header gets its old length back first.
    ip->ip_len = std::uint16_t(ip->ip_len + header_length);
    refuse_protocol(m, protocol);
}

// Sets the foreign address and nothing else: no route is looked up and no port chosen. rip_send()
// uses it for a single datagram, too.
static int rip_connect_pcb(inpcb *inp, const sockaddr *sa)
{
    if (ifnet_pslist.empty())
        return EADDRNOTAVAIL;
    if (sa->sa_family != AF_INET)
        return EAFNOSUPPORT;
    if (sa->sa_len != sizeof(sockaddr_in))
        return EINVAL;
    inp->inp_foreign_addr() = satocsin(sa)->sin_addr;
    return 0;
}

/* Give the data a header. Null, with the data freed: there is no memory. */
static mbuf *add_header(mbuf *m, const inpcb *inp, in_addr source)
{
    if (!(m = m_add_header(m, sizeof(ip_header))))
        return nullptr;
    // The packet's length counts the new header by now: 100 bytes of data give an `ip_len` of 120.
    // rip_output() has made sure that it fits into 16 bits.
    auto *ip = mtod<ip_header>(m);
    *ip = {.ip_tos = 0,
           .ip_len = std::uint16_t(m->m_pkthdr.len),
           .ip_ttl = TTL,
           .ip_p = inp->inp_iphdr.ip_p,
           .ip_src = source,
           .ip_dst = inp->inp_foreign_addr()};
    return m;
}

/* The program wrote the header. All that will be read of it is there, and in one piece. */
static int check_header(mbuf **packet)
{
    mbuf *m = *packet;
    const int length = m->m_pkthdr.len;

    if (length < int(sizeof(ip_header)))
        return EINVAL;
    if (M_DATA_READONLY(m) || m->m_len < min(length, int{IP_MAXHEADER})) {
        // m_pullup() may put the header into another mbuf, and frees the chain if it fails.
        // `*packet` takes its result, null included, so that the caller is not left with a stale
        // pointer.
        if (!(m = *packet = m_pullup(m, min(length, int{IP_MAXHEADER}))))
            return ENOMEM;
    }
    const auto *ip = mtod<ip_header>(m);
    const unsigned header_length = ip->header_length();
    if (ip->ip_len != length || header_length < sizeof(ip_header) || int(header_length) > length)
        return EINVAL;
    // What lies between the fixed 20 bytes and the header's end is options: a header length of 24
    // leaves 4 bytes to check.
    const auto *options = reinterpret_cast<const std::uint8_t *>(ip + 1);
    return ip_options_valid(options, header_length - sizeof(ip_header)) ? 0 : EINVAL;
}

static int send_with_header(mbuf *m, ip_sending sending) REQUIRES(softnet_lock)
{
    if (int error = check_header(&m)) {
        m_freem(m);
        return error;
    }
    /* A packet that nobody will cut needs no identification. */
    const auto *ip = mtod<ip_header>(m);
    // An identification that the program wrote is kept, too. A new one is made only for a packet
    // above IP_UNCUT that has 0 there.
    if (ip->ip_id != 0 || ip->ip_len <= IP_UNCUT)
        sending.flags |= IP_NOIPNEWID;
    sending.flags |= IP_RAWOUTPUT;
    // The program's header has its options in it already; the socket's would come on top of them.
    sending.options = nullptr;
    ip_statinc(IP_STAT_RAWOUT);
    return ip_output(m, sending);
}

// `m` and `control` are used up whatever the outcome, so callers must not free them after an
// error.
int rip_output(mbuf *m, inpcb *inp, mbuf *control, lwp *l)
{
    const int header_length = inp->inp_flags & INP_HDRINCL ? 0 : int(sizeof(ip_header));
    int flags = IP_ALLOWBROADCAST | IP_RETURNMTU | (inp->inp_socket->so_options & SO_DONTROUTE);
    ip_pktopts opts;
    int error = ip_setpktopts(control, &opts, &flags, inp, l->l_cred);

    m_freem(control);
    // The limit of 65535 includes the header: 65520 bytes pass if the program wrote one, but not
    // if 20 more are to come.
    if (!error && m->m_pkthdr.len + header_length > IP_MAXPACKET)
        error = EMSGSIZE;
    if (error) {
        m_freem(m);
        return error;
    }
    const ip_sending sending = {.options = inp->inp_ipopts,
                                .route = &inp->inp_rtcache,
                                .flags = flags,
                                .multicast = opts.ippo_imo,
                                .inp = inp};
    if (inp->inp_flags & INP_HDRINCL)
        return send_with_header(m, sending);
    m = add_header(m, inp, opts.ippo_laddr.sin_addr);
    return m ? ip_output(m, sending) : ENOBUFS;
}

// `excluded` is cleared only when `flag` is set; clearing `flag` later does not bring it back.
static int set_flag(inpcb *inp, const sockopt *option, std::uint32_t flag, std::uint32_t excluded)
{
    int wanted;

    if (int error = sockopt_getint(option, &wanted))
        return error;
    if (wanted)
        inp->inp_flags = (inp->inp_flags | flag) & ~excluded;
    else
        inp->inp_flags &= ~flag;
    return 0;
}

int rip_ctloutput(int operation, socket *so, sockopt *option)
{
    inpcb *inp = sotoinpcb(so);

    if (option->opt_level == SOL_SOCKET && option->opt_name == SO_NOHEADER)
        return set_flag(inp, option, INP_NOHEADER, INP_HDRINCL);
    // Reading gives the flag's bit, 8, and not 1.
    if (option->opt_level == IPPROTO_IP && option->opt_name == IP_HDRINCL)
        return operation == PRCO_SETOPT ? set_flag(inp, option, INP_HDRINCL, 0)
                                        : sockopt_setint(option, int(inp->inp_flags & INP_HDRINCL));
    return ip_ctloutput(operation, so, option);
}

/* Those that the offending datagram could be from have to look for another route. */
static void rip_pcbnotify(in_addr foreign, const ip_header *offending, int error)
    REQUIRES(softnet_lock)
{
    for (inpcb &inp : rawcbtable.inpt_queue) {
        if ((inp.inp_iphdr.ip_p == 0 || inp.inp_iphdr.ip_p == offending->ip_p) &&
            inp.inp_foreign_addr() == foreign && inp.inp_local_addr() == offending->ip_src)
            inpcb_rtchange(&inp, error);
    }
}

void *rip_ctlinput(int command, const sockaddr *sa, void *offending)
{
    if (!in_ctlinput_known(command, sa))
        return nullptr;
    const in_addr foreign = satocsin(sa)->sin_addr;
    const int error = inetctlerrmap[command];

    // Redirects and dead hosts concern all sockets with that foreign address, and so does an error
    // that came without the offending header. With the header, only those are told that could have
    // sent it. Other commands whose error is 0 do nothing.
    if (PRC_IS_REDIRECT(command) || command == PRC_HOSTDEAD || (error && !offending))
        inpcb_notifyall(&rawcbtable, foreign, error, inpcb_rtchange);
    else if (error)
        rip_pcbnotify(foreign, static_cast<const ip_header *>(offending), error);
    return nullptr;
}

static int rip_attach(socket *so, int protocol)
{
    const int error = in_attach(so, &rawcbtable, BUFFER_SIZE, BUFFER_SIZE);

    if (!error)
        sotoinpcb(so)->inp_iphdr.ip_p = std::uint8_t(protocol);
    return error;
}

static void rip_detach(socket *so) LETS_GO(softnet_lock)
{
    inpcb_destroy(sotoinpcb(so));
}

static int rip_connect(socket *so, const sockaddr *sa, lwp *) REQUIRES(softnet_lock)
{
    const int error = rip_connect_pcb(sotoinpcb(so), sa);

    if (!error)
        soisconnected(so);
    return error;
}

static bool is_own(const sockaddr *sa)
{
    // The guard keeps the address from going away until its flags have been read.
    const pserialize_read_guard reading;
    const auto *ia = static_cast<const in_ifaddr *>(ifa_ifwithaddr(sa));

    return ia && !(ia->ia_addrflags & IN_ADDRF_DETACHED);
}

static int rip_bind(socket *so, const sockaddr *sa, lwp *) REQUIRES(softnet_lock)
{
    inpcb *inp = sotoinpcb(so);

    if (sa->sa_len != sizeof(sockaddr_in))
        return EINVAL;
    if (ifnet_pslist.empty())
        return EADDRNOTAVAIL;
    if (sa->sa_family != AF_INET)
        return EAFNOSUPPORT;
    // Only the address is taken over, so a port in `sa` has no part in the lookup.
    const sockaddr_in sin = in_sockaddr(satocsin(sa)->sin_addr);
    if (sin.sin_addr != zeroin_addr && !(inp->inp_flags & INP_ANYADDR) && !is_own(sintocsa(&sin)))
        return EADDRNOTAVAIL;
    inp->inp_local_addr() = sin.sin_addr;
    return 0;
}

static int rip_disconnect(socket *so) REQUIRES(softnet_lock)
{
    soisdisconnected(so);
    sotoinpcb(so)->inp_foreign_addr() = zeroin_addr;
    return 0;
}

static int rip_send(socket *so, mbuf *m, const sockaddr *to, mbuf *control, lwp *l)
    REQUIRES(softnet_lock)
{
    inpcb *inp = sotoinpcb(so);
    const bool connected = so->so_state & SS_CONNECTED;
    int error = 0;

    if (to && connected)
        error = EISCONN;
    else if (!to && !connected)
        error = ENOTCONN;
    else if (to)
        error = rip_connect_pcb(inp, to);
    if (error) {
        m_freem(m);
        m_freem(control);
        return error;
    }
    error = rip_output(m, inp, control, l);
    // The foreign address was only lent for this datagram. Left in place, it would make
    // matches_socket() turn away what others send to this socket.
    if (to)
        inp->inp_foreign_addr() = zeroin_addr;
    return error;
}

static int rip_purgeif(socket *, ifnet *ifp)
{
    return in_purge(&rawcbtable, ifp);
}

constinit const pr_usrreqs rip_usrreqs = {
    .pr_attach = rip_attach,
    .pr_detach = rip_detach,
    .pr_accept = in_request_accept,
    .pr_connect = rip_connect,
    .pr_connect2 = pr_unsupported,
    .pr_bind = rip_bind,
    .pr_listen = pr_unsupported,
    .pr_disconnect = rip_disconnect,
    .pr_shutdown = in_request_shutdown,
    .pr_abort = in_request_abort,
    .pr_ioctl = in_request_ioctl,
    .pr_stat = in_request_stat,
    .pr_peeraddr = in_request_peeraddr,
    .pr_sockaddr = in_request_sockaddr,
    .pr_rcvd = pr_unsupported,
    .pr_recvoob = pr_unsupported,
    .pr_send = rip_send,
    .pr_sendoob = pr_sendoob_unsupported,
    .pr_purgeif = rip_purgeif,
};
