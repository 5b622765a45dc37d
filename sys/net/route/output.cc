/*
 * What programs ask for. A request is carried out, and comes back to all routing sockets with what
 * became of it.
 */
#include "abi/errno.h"
#include "abi/if_inarp.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/alloc/kern_malloc.h"
#include "kern/auth/kauth.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "net/ethernet/lltable.h"
#include "net/interface/if.h"
#include "net/route/rtsock_impl.h"
#include "net/route/table.h"
#include "netinet/ip/in.h"

// All that belongs to one request while it is served. The pointers in info lead into addresses, so
// the two must live equally long and the structure must not be copied.
struct route_request {
    const rtsock_layout *layout;
    rt_msghdr rtm; /* in the end, the answer's */
    rt_addrinfo info;
    sockaddr_buffer addresses[RTAX_MAX];
    mbuf *answer; /* null: the request with a new header */
};

/* Find the addresses behind the header. */
static int parse_addresses(const mbuf *m, route_request *request)
{
    int at = request->layout->header, end = m->m_pkthdr.len;
    // The bits of addresses that are announced but not yet found. With destination and netmask, 1
    // | 4 = 5 becomes 4 after the first and 0 after the second.
    int missing = request->rtm.rtm_addrs;

    for (int i = 0; i < RTAX_MAX && at < end; i++) {
        if (!(missing & 1 << i))
            continue;
        std::uint8_t length;
        m_copydata(m, at, 1, &length);
        // The length is the program's word, so it must fit both the buffer and the rest of the
        // message before it is used.
        if (length > sizeof(sockaddr_buffer) || at + length > end)
            return EINVAL;
        m_copydata(m, at, length, &request->addresses[i]);
        request->info.rti_info[i] = &request->addresses[i].sa;
        missing &= ~(1 << i);
        /* A netmask at the end may be as short as it is. */
        at += i == RTAX_NETMASK && at + length == end ? length : int(request->layout->room(length));
    }
    /* These are asked for. */
    if (request->rtm.rtm_type == RTM_GET)
        missing &= ~(RTA_IFP | RTA_IFA);
    // A bit beyond RTAX_MAX is never cleared and so is refused, and so are bytes left over behind
    // the last address.
    return missing || at != end ? EINVAL : 0;
}

/* A link-level address holds all of its parts. */
static bool is_complete(const sockaddr_dl &dl)
{
    int parts = dl.sdl_nlen + dl.sdl_alen + dl.sdl_slen;

    // If sdl_data starts at byte 8, a name of 3 and an address of 6 bytes need a length of at
    // least 17. With no parts at all, a shorter address will do.
    return parts == 0 || int(offsetof(sockaddr_dl, sdl_data)) + parts <= dl.sdl_len;
}

/*
 * All keys of a table have one length: what the program left out are zeroes. A netmask, which has
 * no family of its own, has no more bytes than the destination.
 */
static int check_lengths(sockaddr_buffer *addresses)
{
    for (int i = 0; i < RTAX_MAX; i++) {
        sockaddr &sa = addresses[i].sa;
        bool mask = i == RTAX_NETMASK || i == RTAX_GENMASK;
        // A netmask is judged by the destination's family.
        int family = mask ? addresses[RTAX_DST].sa.sa_family : sa.sa_family;

        if (family == AF_LINK && !mask && !is_complete(addresses[i].dl))
            return EINVAL;
        // Families without a table keep the length they came with.
        if (!rt_gettable(family))
            continue;
        std::uint8_t size = sockaddr_getsize_by_family(family);
        if (sa.sa_len > size)
            return EINVAL;
        // An IPv4 destination sent with 8 bytes becomes one of 16, and the rest are the zeroes of
        // the fresh structure. A netmask keeps its shorter length, as the comment above allows.
        if (!mask)
            sa.sa_len = size;
    }
    return 0;
}

/* 0 once the request may be carried out. */
static int check_request(const mbuf *m, route_request *request)
{
    const sockaddr_buffer *addresses = request->addresses;

    // Another version may have another form, so nothing behind the header is looked at before
    // this.
    if (request->rtm.rtm_version != request->layout->version)
        return EPROTONOSUPPORT;
    // Whatever the program wrote here is replaced by the process that is really asking.
    request->rtm.rtm_pid = curlwp->l_proc->p_pid;
    if (int error = parse_addresses(m, request))
        return error;
    if (!request->info.rti_info[RTAX_DST] || addresses[RTAX_DST].sa.sa_family >= AF_MAX ||
        addresses[RTAX_GATEWAY].sa.sa_family >= AF_MAX)
        return EINVAL;
    // From here on a destination with a table has its full length, which the comparison in
    // update_route relies on.
    if (int error = check_lengths(request->addresses))
        return error;
    request->info.rti_flags = request->rtm.rtm_flags;
    return kauth_authorize_network(kauth_cred_get(), KAUTH_NETWORK_ROUTE, 0, &request->rtm) ? EACCES
                                                                                            : 0;
}

/* The answer tells what the route is. */
static int answer_request(route_request *request, const rt_addrinfo &info)
{
    // Builds the answer from info, not from the request. rtm_addrs is overwritten, so callers read
    // from it what was asked for beforehand.
    request->rtm.rtm_flags |= RTF_DONE;
    request->rtm.rtm_errno = 0;
    request->rtm.rtm_addrs = rt_addrs(info);
    request->answer = rt_msg1(*request->layout, request->rtm, info);
    return request->answer ? 0 : ENOBUFS;
}

static int answer_with_route(route_request *request, rtentry *rt)
{
    bool with_interface = request->rtm.rtm_addrs & (RTA_IFP | RTA_IFA);
    rt_addrinfo info;

    rt_describe(rt, with_interface, &request->rtm, &info);
    return answer_request(request, info);
}

/* A neighbour is shown as a route to its link-level address. */
static int answer_with_neighbour(route_request *request, rtentry *rt)
{
    const sockaddr *destination = request->info.rti_info[RTAX_DST];
    bool with_interface = request->rtm.rtm_addrs & (RTA_IFP | RTA_IFA);
    rt_msghdr &rtm = request->rtm;
    sockaddr_buffer gateway;
    rt_addrinfo info;
    int flags;

    // Done first, so that on failure rtm still holds the request that serve_route_message sends
    // back.
    if (int error = lla_rt_lookup(rt->rt_ifp, destination, &gateway, &flags))
        return error;
    // Describes the route that covers the neighbour, and then puts the neighbour's own addresses
    // in place of the route's. A single host has no netmask.
    rt_describe(rt, with_interface, &rtm, &info);
    info.rti_info[RTAX_DST] = destination;
    info.rti_info[RTAX_GATEWAY] = &gateway.sa;
    info.rti_info[RTAX_NETMASK] = nullptr;
    // The flags of the covering route are kept, except that the answer is no longer a connected
    // network but a link-level entry.
    rtm.rtm_flags = (rtm.rtm_flags & ~RTF_CONNECTED) | RTF_LLINFO | flags;
    return answer_request(request, info);
}

static const sockaddr_dl *gateway_link(const route_request *request)
{
    const sockaddr *gateway = request->info.rti_info[RTAX_GATEWAY];

    return gateway && gateway->sa_family == AF_LINK ? &request->addresses[RTAX_GATEWAY].dl
                                                    : nullptr;
}

/* Where a neighbour is to be found: the interface that is named, or the one that leads there. */
static int neighbour_interface(route_request *request, int *index) REQUIRES(softnet_lock)
{
    // sin_other exists only in the IPv4 form, hence the look at the family first. The caller has
    // made sure that the gateway is a link-level address.
    auto *destination = reinterpret_cast<sockaddr_inarp *>(&request->addresses[RTAX_DST]);
    bool proxy = destination->sin_family == AF_INET && destination->sin_other & SIN_PROXY;

    *index = gateway_link(request)->sdl_index;
    // For a proxy entry the named interface is not taken; the route to the destination decides.
    // The same holds when the index is 0.
    if (*index && !proxy)
        return 0;
    rtentry *rt;
    if (int error = rtrequest1(RTM_GET, &request->info, &rt))
        return error;
    *index = rt->rt_ifp->if_index;
    rt_unref(rt);
    return 0;
}

static int add_route(route_request *request) REQUIRES(softnet_lock)
{
    const rt_msghdr &rtm = request->rtm;
    const sockaddr_dl *link = gateway_link(request);
    int index;

    if (!request->info.rti_info[RTAX_GATEWAY])
        return EINVAL;
    // A link-level gateway with a name, address or selector describes a neighbour. An empty one is
    // an ordinary route to an interface, and so is one for which no interface is found: both go on
    // below.
    if (link && (link->sdl_nlen || link->sdl_alen || link->sdl_slen) &&
        neighbour_interface(request, &index) == 0)
        return lla_rt_output(RTM_ADD, rtm.rtm_flags, rtm.rtm_rmx.rmx_expire, &request->info, index);

    rtentry *rt;
    if (int error = rtrequest1(RTM_ADD, &request->info, &rt))
        return error;
    // The metrics are set while the reference from the addition is still held.
    rt_setmetrics(&rtm, rt);
    rt_forget_below(rt);
    rt_unref(rt);
    return 0;
}

static int remove_route(route_request *request) REQUIRES(softnet_lock)
{
    rt_msghdr &rtm = request->rtm;

    // Both are needed, a link-level gateway and the flag; otherwise this is a route's deletion.
    // Clearing RTF_UP makes the message that comes back show the entry as gone.
    if (const sockaddr_dl *link = gateway_link(request); link && rtm.rtm_flags & RTF_LLINFO) {
        rtm.rtm_flags &= ~RTF_UP;
        return lla_rt_output(RTM_DELETE, rtm.rtm_flags, 0, &request->info, link->sdl_index);
    }
    rtentry *rt;
    int error = rtrequest1(RTM_DELETE, &request->info, &rt);
    if (error == ESRCH && !request->info.rti_info[RTAX_NETMASK]) {
        /* The host may also have been entered as a network of one. */
        const sockaddr_in mask = in_sockaddr({INADDR_BROADCAST});
        request->info.rti_info[RTAX_NETMASK] = sintocsa(&mask);
        request->info.rti_flags &= ~RTF_HOST;
        error = rtrequest1(RTM_DELETE, &request->info, &rt);
    }
    if (error)
        return error;
    rt_forget_below(rt);
    // The route has left the table but is still held, so it can be described. It is given up with
    // rt_free afterwards, not with rt_unref as a route that stays.
    error = answer_with_route(request, rt);
    rt_free(rt);
    return error;
}

static int get_route(route_request *request, rtentry *rt) REQUIRES(softnet_lock)
{
    int flags = request->rtm.rtm_flags;

    if ((flags & RTF_UP && !(flags & RTF_LLINFO)) ||
        sockaddr_cmp(rt_getkey(rt), request->info.rti_info[RTAX_DST]) == 0)
        return answer_with_route(request, rt);
    return answer_with_neighbour(request, rt);
}

/* The best match is not enough to be changed. */
static int update_route(route_request *request, rtentry *rt) REQUIRES(softnet_lock)
{
    const sockaddr *destination = request->info.rti_info[RTAX_DST];
    const rt_msghdr &rtm = request->rtm;

    // The lookup may have returned a network that merely covers the destination. The whole address
    // must agree, not just lead there.
    if (memcmp(rt_getkey(rt), destination, destination->sa_len) != 0)
        return ESRCH;
    if (rt_mask(rt) && !request->info.rti_info[RTAX_NETMASK])
        return ETOOMANYREFS;
    // RTM_LOCK skips this and changes the locks below only. A failed update leaves the locks as
    // they were.
    if (rtm.rtm_type == RTM_CHANGE) {
        if (int error = rt_update(rt, &request->info, &rtm))
            return error;
    }
    std::uint64_t &locks = rt->rt_rmx.rmx_locks;
    // rtm_inits says which bits are to change. With locks 0110, inits 0011 and new locks 0001,
    // 0100 is kept and 0001 added, which gives 0101.
    locks = (locks & ~std::uint64_t{rtm.rtm_inits}) | (rtm.rtm_rmx.rmx_locks & rtm.rtm_inits);
    return 0;
}

// Adding and deleting do their own table work. The other requests need a route that exists, and
// its reference is held here while they use it.
static int carry_out_route_request(route_request *request) REQUIRES(softnet_lock)
{
    switch (request->rtm.rtm_type) {
    case RTM_ADD:
        return add_route(request);
    case RTM_DELETE:
        return remove_route(request);
    case RTM_GET:
    case RTM_CHANGE:
    case RTM_LOCK:
        break;
    default:
        return EOPNOTSUPP;
    }
    rtentry *rt;
    if (int error = rtrequest1(RTM_GET, &request->info, &rt))
        return error;
    int error =
        request->rtm.rtm_type == RTM_GET ? get_route(request, rt) : update_route(request, rt);
    rt_unref(rt);
    return error;
}

/* The message becomes the answer; one that makes no sense stays as it is. */
static int serve_route_message(const rtsock_layout &layout, mbuf **message, int *family)
    REQUIRES(softnet_lock)
{
    std::uint8_t header[sizeof(rt_msghdr)];
    mbuf *m = *message;

    // This and the next two early returns leave message and family untouched, so the caller's 0
    // remains as the family.
    if (m->m_pkthdr.len < layout.header)
        return EINVAL;
    m_copydata(m, 0, layout.header, header);
    // answer is tested below without having been set on the way, so the structure has to start out
    // zeroed.
    auto *request = kern_new<route_request>(MALLOC_NOWAIT);
    if (!request)
        return ENOBUFS;
    rt_msghdr &rtm = request->rtm;
    request->layout = &layout;
    layout.read_header(&rtm, header);
    // The length in the header must be that of the whole packet, since parse_addresses goes by the
    // packet's length.
    if (rtm.rtm_msglen != m->m_pkthdr.len) {
        kern_free(request);
        return EINVAL;
    }

    int error = check_request(m, request);
    if (!error)
        error = carry_out_route_request(request);
    *family = request->addresses[RTAX_DST].sa.sa_family;
    // The answer takes the request's place and the request is freed, so the caller owns exactly
    // one message either way.
    if (request->answer) {
        m_freem(m);
        *message = request->answer;
    } else {
        // Without an answer the request goes back with a new header: the error, the process, and
        // RTF_DONE if it worked. The addresses behind it stay as they were sent.
        rtm.rtm_errno = error;
        if (!error)
            rtm.rtm_flags |= RTF_DONE;
        layout.write_header(&rtm, header);
        m_copyback(m, 0, layout.header, header);
    }
    // rt_msg1 has copied the addresses into the answer, so nothing points into the request any
    // more.
    kern_free(request);
    return error;
}

int route_output(mbuf *m, socket *so)
{
    auto *rp = static_cast<routecb *>(static_cast<rawcb *>(so->so_pcb));
    route_info *info = rp->rocb_info;
    bool hears_itself = so->so_options & SO_LOOPBACKCOPY;
    int family = 0;

    // m_pullup frees the message when it fails, so there is nothing left to release here.
    if (!m || (m->m_len < 4 && !(m = m_pullup(m, 4))))
        return ENOBUFS;
    if (!(m->m_flags & M_PKTHDR))
        panic("%s", "route_output");
    int error = serve_route_message(info->ri_layout, &m, &family);
    // No other socket is listening and the sender does not want its own copy, so the message ends
    // here.
    if (!hears_itself && info->ri_sockets <= 1) {
        m_freem(m);
        return error;
    }

    /* A socket of no family gets nothing. */
    const sockproto proto = {std::uint16_t(info->dom_family), std::uint16_t(family)};
    // While raw_input runs, a sender that does not want to hear itself has family 0 and is passed
    // over. The family must be put back right after, or the socket would stay deaf to later
    // messages.
    rp->rcb_proto.sp_family = hears_itself ? proto.sp_family : 0;
    raw_input(m, &proto, &info->ri_addr, &info->ri_addr, &info->ri_rawcb);
    rp->rcb_proto.sp_family = proto.sp_family;
    // The sender learns the result from the call as well, whether or not it gets the message.
    return error;
}
