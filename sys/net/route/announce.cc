/* What the kernel tells of its own accord, once there is a socket that may hear it. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "net/interface/link_address.h"
#include "net/route/rtsock_impl.h"
#include "netinet/icmp/icmp_var.h"

constinit module_hook<int(ifnet *)> rtsock_oifmsg_50_hook = {};
constinit module_hook<int(int, ifaddr *)> rtsock_newaddr_70_hook = {};

template <class Header>
static void announce_to_listeners(const Header &header, const rt_addrinfo &info,
                                  const sockaddr *about)
{
    if (mbuf *m = rt_msg1(routedomain.ri_layout, rt_bytes(header), info))
        route_enqueue(&routedomain, m, about ? about->sa_family : 0);
}

void rt_missmsg(int type, const rt_addrinfo *info, int flags, int error)
{
    if (routedomain.ri_sockets == 0)
        return;
    rt_msghdr rtm = {
        .rtm_type = std::uint8_t(type),
        .rtm_flags = flags | RTF_DONE,
        .rtm_addrs = rt_addrs(*info),
        .rtm_pid = curlwp->l_proc->p_pid,
        .rtm_errno = error,
    };
    announce_to_listeners(rtm, *info, info->rti_info[RTAX_DST]);
}

void rt_newmsg(int type, rtentry *rt)
{
    rt_addrinfo info = {.rti_info = {rt_getkey(rt), rt->rt_gateway, rt_mask(rt)}};

    if (rt->rt_ifp) {
        info.rti_info[RTAX_IFP] = rt->rt_ifp->if_dl->ifa_addr;
        info.rti_info[RTAX_IFA] = rt->rt_ifa->ifa_addr;
    }
    rt_missmsg(type, &info, rt->rt_flags, 0);
}

void rt_newmsg_dynamic(int type, rtentry *rt)
{
    if (icmp_dynamic_rt_msg && rt->rt_gateway->sa_family == AF_INET)
        rt_newmsg(type, rt);
}

void rt_ifmsg(ifnet *ifp)
{
    if (routedomain.ri_sockets != 0) {
        if_msghdr ifm = {
            .ifm_type = RTM_IFINFO,
            .ifm_flags = ifp->if_flags,
            .ifm_index = ifp->if_index,
        };
        if_export_if_data(ifp, &ifm.ifm_data, false);
        announce_to_listeners(ifm, {}, nullptr);
    }
    /* Older programs have sockets of their own. */
    rtsock_oifmsg_50_hook.call(ENOSYS, ifp);
}

static if_announcemsghdr announcement(int type, const ifnet *ifp, int what)
{
    if_announcemsghdr ifan = {
        .ifan_type = std::uint8_t(type),
        .ifan_index = ifp->if_index,
        .ifan_what = std::uint16_t(what),
    };
    strlcpy(ifan.ifan_name, ifp->if_name, sizeof(ifan.ifan_name));
    return ifan;
}

void rt_ifannouncemsg(ifnet *ifp, int what)
{
    if (routedomain.ri_sockets == 0)
        return;
    announce_to_listeners(announcement(RTM_IFANNOUNCE, ifp, what), {}, nullptr);
}

void rt_ieee80211msg(ifnet *ifp, int what, const void *data, std::size_t length)
{
    if (routedomain.ri_sockets == 0)
        return;
    const if_announcemsghdr ifan = announcement(RTM_IEEE80211, ifp, what);
    mbuf *m = rt_msg1(routedomain.ri_layout, rt_bytes(ifan), {});
    if (!m)
        return;
    const std::size_t whole = std::size_t(m->m_pkthdr.len) + length;
    m_copyback(m, m->m_pkthdr.len, int(length), data);
    if (std::size_t(m->m_pkthdr.len) != whole) {
        m_freem(m);
        return;
    }
    mtod<if_announcemsghdr>(m)->ifan_msglen = std::uint16_t(whole);
    route_enqueue(&routedomain, m, 0);
}

static int address_message(int command)
{
    switch (command) {
    case RTM_ADD:
    case RTM_NEWADDR:
        return RTM_NEWADDR;
    case RTM_DELETE:
    case RTM_DELADDR:
        return RTM_DELADDR;
    case RTM_CHANGE:
    case RTM_CHGADDR:
        return RTM_CHGADDR;
    }
    panic("%s: unknown command %d", "rt_addrmsg0", command);
}

static void announce_address(int type, ifaddr *ifa, const sockaddr *source)
{
    const ifnet *ifp = ifa->ifa_ifp;
    rt_addrinfo info = {};

    KASSERT_TEXT(ifp->if_dl, "ifp->if_dl != NULL");
    rtsock_newaddr_70_hook.call(ENOSYS, type, ifa);
    info.rti_info[RTAX_IFP] = ifp->if_dl->ifa_addr;
    info.rti_info[RTAX_AUTHOR] = source;
    ifa_msghdr ifam = {.ifam_type = std::uint8_t(type), .ifam_pid = curlwp->l_proc->p_pid};
    rt_describe_address(ifa, &ifam, &info);
    announce_to_listeners(ifam, info, ifa->ifa_addr);
}

static void announce_route(int type, const ifaddr *ifa, int error, const rtentry *rt)
{
    rt_addrinfo info = {.rti_info = {rt_getkey(rt), rt->rt_gateway, rt_mask(rt)}};
    rt_msghdr rtm = {
        .rtm_type = std::uint8_t(type),
        .rtm_index = ifa->ifa_ifp->if_index,
        .rtm_flags = rt->rt_flags,
        .rtm_addrs = rt_addrs(info),
        .rtm_pid = curlwp->l_proc->p_pid,
        .rtm_errno = error,
    };
    announce_to_listeners(rtm, info, rt_getkey(rt));
}

static void rt_addrmsg0(int command, ifaddr *ifa, int error, const rtentry *rt,
                        const sockaddr *source)
{
    KASSERT_TEXT(ifa, "ifa != NULL");
    KASSERT_TEXT(ifa->ifa_addr, "ifa->ifa_addr != NULL");
    if (routedomain.ri_sockets == 0)
        return;

    /* Programs never hear of a route through an address that they do not know. */
    if (rt && command == RTM_DELETE)
        announce_route(command, ifa, error, rt);
    announce_address(address_message(command), ifa, source);
    if (rt && command != RTM_DELETE)
        announce_route(command, ifa, error, rt);
}

void rt_addrmsg(int command, ifaddr *ifa)
{
    rt_addrmsg0(command, ifa, 0, nullptr, nullptr);
}

void rt_addrmsg_rt(int command, ifaddr *ifa, int error, const rtentry *rt)
{
    rt_addrmsg0(command, ifa, error, rt, nullptr);
}

void rt_addrmsg_src(int command, ifaddr *ifa, const sockaddr *source)
{
    rt_addrmsg0(command, ifa, 0, nullptr, source);
}

void rt_clonedmsg(int type, const sockaddr *source, const sockaddr *destination,
                  const std::uint8_t *lladdr, const ifnet *ifp)
{
    int flags = type == RTM_MISS ? 0 : RTF_HOST | RTF_CLONED | RTF_LLINFO;
    rt_addrinfo info = {.rti_info = {destination}};
    sockaddr_buffer gateway;

    if (type == RTM_ADD || type == RTM_CHANGE)
        flags |= RTF_UP;
    sockaddr_dl_init(&gateway.dl, sizeof(gateway),
                     {.index = ifp->if_index,
                      .type = ifp->if_type,
                      .address = lladdr,
                      .address_length = ifp->if_addrlen});
    info.rti_info[RTAX_GATEWAY] = &gateway.sa;
    info.rti_info[RTAX_AUTHOR] = source;
    rt_missmsg(type, &info, flags, 0);
}
