/* ICMP messages that came in. */
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "net/interface/wqinput.h"
#include "netinet/address/in_var.h"
#include "netinet/icmp/icmp_impl.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/in.h"
#include "netinet/ip/in_proto.h"
#include "netinet/ip/raw_ip.h"

// Takes ICMP messages from IP, acts on them and decides who gets the packet next. icmp_input()
// only hands over to the work queue; _icmp_input() then runs with `softnet_lock` held, checks
// length and checksum and lets icmp_process() pick a handler by type. The handler returns an
// outcome, which also tells who owns the mbuf: raw sockets, icmp_reflect(), or nobody because it
// is freed already. Handlers may replace the mbuf, so the packet is reached through the message
// and not through older pointers.
static constinit wqinput *icmp_wqinput = nullptr;

namespace
{
/* A message whose start lies in one piece, up to what it quotes. */
struct message {
    mbuf *m;
    int offset; /* the length of the IP header */
    int length; /* of the message */

    ip_header *ip() const { return mtod<ip_header>(m); }
    icmp_header *icmp() const { return reinterpret_cast<icmp_header *>(m->m_data + offset); }
};

/* What becomes of a message next. */
enum class outcome {
    to_sockets, /* whoever listens may want it */
    answered,   /* it is the answer now, and goes back */
    gone,
};
} // namespace

/* The event that transport protocols know an error as. -1: no such code. */
static int event_of(const icmp_header *icmp)
{
    // Indexed by code, 0 to 15: code 4 gives PRC_MSGSIZE, while 16 is past the end and gives -1.
    static constexpr std::int8_t unreachable[] = {
        PRC_UNREACH_NET,  PRC_UNREACH_HOST,    PRC_UNREACH_PROTOCOL, PRC_UNREACH_PORT,
        PRC_MSGSIZE,      PRC_UNREACH_SRCFAIL, PRC_UNREACH_NET,      PRC_UNREACH_HOST, /* unknown */
        PRC_UNREACH_HOST,                                        /* isolated */
        PRC_UNREACH_NET,  PRC_UNREACH_HOST,                      /* prohibited */
        PRC_UNREACH_NET,  PRC_UNREACH_HOST,                      /* for this type of service */
        PRC_UNREACH_HOST, PRC_UNREACH_HOST,    PRC_UNREACH_HOST, /* refused by a filter */
    };
    const unsigned code = icmp->icmp_code;

    switch (icmp->icmp_type) {
    case ICMP_UNREACH:
        return code < std::size(unreachable) ? unreachable[code] : -1;
    case ICMP_SOURCEQUENCH:
        return code == 0 ? int{PRC_QUENCH} : -1;
    case ICMP_TIMXCEED:
        // Code 1 relies on the event for reassembly being the one right after
        // PRC_TIMXCEED_INTRANS.
        return code <= 1 ? PRC_TIMXCEED_INTRANS + int(code) : -1;
    default:
        return code <= 1 ? int{PRC_HEADERPROB} : -1;
    }
}

static outcome refuse_icmp(icmp_stat reason)
{
    // The mbuf is kept: raw sockets still see what ICMP itself refuses.
    icmp_statinc(reason);
    return outcome::to_sockets;
}

/* Does the message quote a whole IP header and eight bytes behind it? */
static bool quotes_enough(const message &msg)
{
    // The quoted header's length can be read only once the header is known to be there. With a
    // header of 20 bytes the message needs 8 + 20 + 8 = 36, with one of 24 it needs 40.
    if (msg.length < int(ICMP_ADVLENMIN))
        return false;
    const int quoted = int(msg.icmp()->quoted()->header_length());
    return quoted >= int(sizeof(ip_header)) && msg.length >= int(sizeof(icmp_header)) + quoted + 8;
}

static outcome drop_icmp(message *msg, icmp_stat reason)
{
    icmp_statinc(reason);
    m_freem(msg->m);
    return outcome::gone;
}

/* An error about something that was sent from here, or so it says. */
static outcome notify(message *msg)
{
    const int event = event_of(msg->icmp());

    if (event < 0)
        return refuse_icmp(ICMP_STAT_BADCODE);
    if (!quotes_enough(*msg))
        return drop_icmp(msg, ICMP_STAT_BADLEN);
    // Counted from the start of the mbuf, so the outer header is in it: 20 + 8 + 60 + 8 = 96 for a
    // quoted header with all its options. m_pullup() frees the packet when it fails, hence no
    // m_freem() below.
    const int needed =
        msg->offset + int(sizeof(icmp_header)) + int(msg->icmp()->quoted()->header_length()) + 8;
    if (msg->m->m_len < needed && !(msg->m = m_pullup(msg->m, needed)))
        return outcome::gone;

    // Fetched only now, because m_pullup() may have moved the data.
    const ip_header *quoted = msg->icmp()->quoted();
    if (in_multicast(quoted->ip_dst))
        return refuse_icmp(ICMP_STAT_BADCODE);
    const sockaddr_in destination = in_sockaddr(quoted->ip_dst);
    const protosw &protocol = inetsw[ip_protox[quoted->ip_p]];
    if (protocol.pr_ctlinput)
        protocol.pr_ctlinput(event, sintocsa(&destination), const_cast<ip_header *>(quoted));
    return outcome::to_sockets;
}

static outcome obey_redirect(message *msg) REQUIRES(softnet_lock)
{
    if (msg->icmp()->icmp_code > 3)
        return refuse_icmp(ICMP_STAT_BADCODE);
    // Switched off, redirects do not reach raw sockets either.
    if (!icmp_rediraccept) {
        m_freem(msg->m);
        return outcome::gone;
    }
    if (!quotes_enough(*msg))
        return refuse_icmp(ICMP_STAT_BADLEN);
    // Whatever the code, the route is for the one quoted destination. That address lies in the
    // first 36 bytes, which are in one piece already.
    icmp_redirect(msg->icmp(), msg->ip()->ip_src);
    return outcome::to_sockets;
}

/* Who asks everybody at once could have everybody answer somebody else. */
static bool may_answer(const message &msg)
{
    return icmpbmcastecho || !(msg.m->m_flags & (M_BCAST | M_MCAST));
}

static outcome answer_icmp(message *msg, std::uint8_t type)
{
    msg->icmp()->icmp_type = type;
    return outcome::answered;
}

static outcome tell_time(message *msg)
{
    constexpr int length = sizeof(icmp_header) + 3 * sizeof(be32);

    if (msg->length < length)
        return refuse_icmp(ICMP_STAT_BADLEN);
    if (!may_answer(*msg))
        return refuse_icmp(ICMP_STAT_BMCASTTSTAMP);
    auto *times = reinterpret_cast<be32 *>(msg->icmp() + 1); /* sent, received, answered */
    // The first field stays as the asker sent it; the other two get one reading of the clock.
    times[1] = times[2] = iptime();
    return answer_icmp(msg, ICMP_TSTAMPREPLY);
}

/* The mask of the network that the message came through. */
static outcome tell_mask(message *msg)
{
    ip_header *ip = msg->ip();
    const bool to_all = ip->ip_dst.s_addr == INADDR_BROADCAST || ip->ip_dst == zeroin_addr;
    const sockaddr_in wanted = in_sockaddr(to_all ? ip->ip_src : ip->ip_dst);

    if (!icmpmaskrepl)
        return outcome::to_sockets;
    if (msg->length < int(sizeof(icmp_header) + sizeof(in_addr)))
        return refuse_icmp(ICMP_STAT_BADLEN);

    // `ifp` and `ia` are used without a reference, so the section lasts until the function
    // returns.
    const pserialize_read_guard reading;
    ifnet *ifp = if_byindex(msg->m->m_pkthdr.rcvif.index);
    const auto *ia =
        static_cast<const in_ifaddr *>(ifp ? ifaof_ifpforaddr(sintocsa(&wanted), ifp) : nullptr);
    if (!ia)
        return outcome::to_sockets;
    memcpy(msg->icmp() + 1, &ia->ia_subnet_mask, sizeof(in_addr));
    // An asker without an address is answered at the broadcast address, or at the other end of a
    // point-to-point link.
    if (ip->ip_src == zeroin_addr && ifp->if_flags & (IFF_BROADCAST | IFF_PTP))
        ip->ip_src = ia->ia_dest.sin_addr;
    return answer_icmp(msg, ICMP_MASKREPLY);
}

static outcome icmp_process(message *msg) REQUIRES(softnet_lock)
{
    switch (msg->icmp()->icmp_type) {
    case ICMP_UNREACH:
    case ICMP_SOURCEQUENCH:
    case ICMP_TIMXCEED:
    case ICMP_PARAMPROB:
        return notify(msg);
    case ICMP_REDIRECT:
        return obey_redirect(msg);
    case ICMP_ECHO:
        return may_answer(*msg) ? answer_icmp(msg, ICMP_ECHOREPLY)
                                : refuse_icmp(ICMP_STAT_BMCASTECHO);
    case ICMP_TSTAMP:
        return tell_time(msg);
    case ICMP_MASKREQ:
        return tell_mask(msg);
    default:
        return outcome::to_sockets;
    }
}

static void _icmp_input(mbuf *m, int offset, int protocol) REQUIRES(softnet_lock)
{
    message msg = {m, offset, mtod<ip_header>(m)->ip_len - offset};
    // A message of 64 bytes behind a 20-byte header needs 20 + 36 = 56 bytes in one piece; one of
    // 10 bytes needs 30.
    const int start = offset + min(msg.length, int(ICMP_ADVLENMIN));

    if (msg.length < int(sizeof(icmp_header))) {
        drop_icmp(&msg, ICMP_STAT_TOOSHORT);
        return;
    }
    /* The answer will be written over the question. */
    if ((m->m_len < start || M_DATA_READONLY(m)) && !(msg.m = m_pullup(m, start)))
        return icmp_statinc(ICMP_STAT_TOOSHORT);
    if (cpu_in_cksum(msg.m, msg.length, offset, 0) != 0) {
        drop_icmp(&msg, ICMP_STAT_CHECKSUM);
        return;
    }

    outcome next = outcome::to_sockets;
    // The limit keeps the histogram index in range. Higher types are not counted by type and go
    // straight to raw sockets.
    if (const unsigned type = msg.icmp()->icmp_type; type <= ICMP_MAXTYPE) {
        icmp_statinc(ICMP_STAT_INHIST + type);
        next = icmp_process(&msg);
    }
    if (next == outcome::to_sockets) {
        rip_input(msg.m, offset, protocol);
    } else if (next == outcome::answered) {
        icmp_statinc(ICMP_STAT_REFLECT);
        // The type is the answer's by now: an echo came in as 8 and is counted here as 0.
        icmp_statinc(ICMP_STAT_OUTHIST + msg.icmp()->icmp_type);
        icmp_reflect(msg.m);
    }
}

void icmp_input_init()
{
    icmp_wqinput = wqinput_create("icmp", _icmp_input);
}

void icmp_input(mbuf *m, int offset, int protocol)
{
    wqinput_input(icmp_wqinput, m, offset, protocol);
}
