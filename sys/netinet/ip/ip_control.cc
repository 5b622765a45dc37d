/* Control messages of IP sockets: what a program learns of a datagram, and what it says of one. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/base/printf.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "net/interface/link_address.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_impl.h"
#include "netinet/pcb/in_pcb.h"

// `tail` leads to the link where the next message will hang. If none can be made, the link stays
// null and `tail` stays put, so the next message takes that place and the chain has no gap.
static void add_control(mbuf ***tail, const void *data, int size, int type)
{
    if ((**tail = sbcreatecontrol(data, size, type, IPPROTO_IP)))
        *tail = &(**tail)->m_next;
}

static void add_interface(mbuf ***tail, const ifnet *ifp)
{
    sockaddr_dl sdl;

    sockaddr_dl_init(&sdl, sizeof(sdl), {.index = ifp->if_index});
    add_control(tail, &sdl, sdl.sdl_len, IP_RECVIF);
}

// `tail` is a copy here, so the caller does not learn where the chain ends afterwards.
// ip_savecontrol() therefore has to call this last.
static void tell_interface(const inpcb *inp, const ip_header *ip, unsigned ifindex, mbuf **tail)
{
    // A psref must be released on the CPU where it was taken. This keeps the thread there until
    // after if_put().
    const bound_guard bound;
    psref ref;
    ifnet *ifp = if_get_byindex(ifindex, &ref);

    // A datagram knows its interface by index, and the interface can be gone by now. No reference
    // was taken then, so none is put back.
    if (!ifp) {
        static constinit message_limit limit = {};
        if (limit.allows())
            printf("%s: missing receive interface\n", "ip_savecontrol");
        return;
    }
    if (inp->inp_flags & INP_RECVPKTINFO) {
        const in_pktinfo info = {.ipi_addr = ip->ip_dst, .ipi_ifindex = ifp->if_index};
        add_control(&tail, &info, sizeof(info), IP_PKTINFO);
    }
    if (inp->inp_flags & INP_RECVIF)
        add_interface(&tail, ifp);
    if_put(ifp, &ref);
}

mbuf *ip_savecontrol(const inpcb *inp, const ip_header *ip, const mbuf *m)
{
    const int options = inp->inp_socket->so_options & (SO_RECVTIME | SO_OLDRECVTIME);
    mbuf *messages = nullptr;
    mbuf **tail = &messages;

    if (!(inp->inp_flags & INP_CONTROLOPTS) && !options)
        return nullptr;
    if (options)
        tail = sbsavetimestamp(options, tail);
    if (inp->inp_flags & INP_RECVDSTADDR)
        add_control(&tail, &ip->ip_dst, sizeof(ip->ip_dst), IP_RECVDSTADDR);
    if (inp->inp_flags & INP_RECVTTL)
        add_control(&tail, &ip->ip_ttl, sizeof(ip->ip_ttl), IP_RECVTTL);
    if (inp->inp_flags & (INP_RECVPKTINFO | INP_RECVIF))
        tell_interface(inp, ip, m->m_pkthdr.rcvif.index, tail);
    return messages;
}

// An unknown interface and one without an IPv4 address give the same error, and `addr` stays as it
// was. The read section keeps interface and address from being freed before the copy is made.
int ip_address_of(unsigned ifindex, in_addr *addr)
{
    const pserialize_read_guard reading;
    const ifnet *ifp = if_byindex(ifindex);
    const in_ifaddr *ia = ifp ? in_get_ia_from_ifp(ifp) : nullptr;

    if (!ia)
        return EADDRNOTAVAIL;
    *addr = ia->ia_local.sin_addr;
    return 0;
}

/* One datagram comes from this address, or leaves through this interface. */
static int ip_pktinfo_prepare(inpcb *inp, const in_pktinfo &info, ip_pktopts *opts, int *flags,
                              kauth_cred *cred)
{
    in_addr &source = opts->ippo_laddr.sin_addr;
    int error = 0;

    // An address that is given goes before the interface's own, and must be one the socket may
    // bind to. An index alone picks the interface's address.
    if (info.ipi_addr != zeroin_addr) {
        source = info.ipi_addr;
        error = inpcb_bindableaddr(inp, &opts->ippo_laddr, cred);
    } else if (info.ipi_ifindex != 0) {
        error = ip_address_of(info.ipi_ifindex, &source);
    }
    if (error || info.ipi_ifindex == 0)
        return error;

    // The interface is set in a copy of the socket's multicast options, or in fresh ones, so the
    // socket's own stay unchanged. The copy lives in `opts`, which must last as long as `ippo_imo`
    // is used.
    ip_moptions &own = opts->ippo_imobuf.emplace(inp->inp_mopts ? *inp->inp_mopts : ip_moptions());
    own.imo_ifindex = info.ipi_ifindex;
    opts->ippo_imo = &own;
    *flags |= IP_ROUTETOIFINDEX;
    return 0;
}

static int obey_control(const cmsghdr *message, inpcb *inp, ip_pktopts *opts, int *flags,
                        kauth_cred *cred)
{
    const void *data = reinterpret_cast<const char *>(message) + CMSG_LEN(0);
    in_pktinfo info = {};

    if (message->cmsg_level != IPPROTO_IP)
        return 0;
    switch (message->cmsg_type) {
    // The index stays 0, so this message picks a source and leaves the route alone.
    case IP_SENDSRCADDR:
        if (message->cmsg_len != CMSG_LEN(sizeof(in_addr)))
            return EINVAL;
        memcpy(&info.ipi_addr, data, sizeof(in_addr));
        break;
    case IP_PKTINFO:
        if (message->cmsg_len != CMSG_LEN(sizeof(in_pktinfo)))
            return EINVAL;
        memcpy(&info, data, sizeof(in_pktinfo));
        break;
    default:
        return ENOPROTOOPT;
    }
    return ip_pktinfo_prepare(inp, info, opts, flags, cred);
}

int ip_setpktopts(const mbuf *control, ip_pktopts *opts, int *flags, inpcb *inp, kauth_cred *cred)
{
    const bool preferred = inp->inp_pref_src != zeroin_addr;

    // What the socket has set goes in first; messages may then replace it.
    opts->ippo_imo = inp->inp_mopts;
    opts->ippo_laddr = in_sockaddr(preferred ? inp->inp_pref_src : inp->inp_local_addr());
    if (!control)
        return 0;
    if (control->m_next)
        return EINVAL;

    const char *at = control->m_data;
    auto left = std::uint32_t(control->m_len);
    while (left > 0) {
        const auto *message = reinterpret_cast<const cmsghdr *>(at);
        // The header is read only if it fits in what is left. A `cmsg_len` below the header's size
        // is refused, since 0 would keep `at` in the same place forever.
        if (left < sizeof(cmsghdr) || message->cmsg_len < sizeof(cmsghdr) ||
            message->cmsg_len > left)
            return EINVAL;
        if (int error = obey_control(message, inp, opts, flags, cred))
            return error;
        // The last message may lack its padding. If alignment makes 24 of a length of 20 and 20
        // bytes are left, the step is 20, and `left` ends at 0 instead of wrapping round.
        const std::uint32_t size = min(CMSG_ALIGN(message->cmsg_len), left);
        at += size;
        left -= size;
    }
    return 0;
}
