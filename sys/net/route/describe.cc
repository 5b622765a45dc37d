/* Routes and addresses as messages show them, whoever asked. */
#include "net/interface/if.h"
#include "net/route/rtsock_impl.h"
#include "netinet/address/in_var.h"

static void describe_interface(rtentry *rt, rt_msghdr *rtm, rt_addrinfo *info)
{
    const ifnet *ifp = rt->rt_ifp;
    const ifaddr *ifa = rt_get_ifa(rt);

    rtm->rtm_index = ifp->if_index;
    info->rti_info[RTAX_IFP] = ifp->if_dl->ifa_addr;
    if (!ifa)
        return;
    info->rti_info[RTAX_IFA] = ifa->ifa_addr;
    if (ifp->if_flags & IFF_PTP)
        info->rti_info[RTAX_BRD] = ifa->ifa_dstaddr;
}

void rt_describe(rtentry *rt, bool with_interface, rt_msghdr *rtm, rt_addrinfo *info)
{
    std::uint64_t pksent = rtm->rtm_rmx.rmx_pksent;

    *info = {.rti_info = {rt_getkey(rt), rt->rt_gateway, rt_mask(rt)}};
    info->rti_info[RTAX_TAG] = rt_gettag(rt);
    if (with_interface && rt->rt_ifp)
        describe_interface(rt, rtm, info);
    rtm->rtm_flags = rt->rt_flags;
    rtm->rtm_addrs = rt_addrs(*info);
    rtm->rtm_rmx = rt->rt_rmx;
    rtm->rtm_rmx.rmx_expire = rt_expiry_told(rt->rt_rmx.rmx_expire);
    rtm->rtm_rmx.rmx_pksent = pksent;
}

void rt_describe_address(const ifaddr *ifa, ifa_msghdr *ifam, rt_addrinfo *info)
{
    info->rti_info[RTAX_IFA] = ifa->ifa_addr;
    info->rti_info[RTAX_NETMASK] = ifa->ifa_netmask;
    info->rti_info[RTAX_BRD] = ifa->ifa_dstaddr;
    ifam->ifam_index = ifa->ifa_ifp->if_index;
    ifam->ifam_flags = int(ifa->ifa_flags);
    ifam->ifam_addrs = rt_addrs(*info);
    ifam->ifam_metric = ifa->ifa_metric;
    if (ifa->ifa_addr->sa_family == AF_INET)
        ifam->ifam_addrflags = int(static_cast<const in_ifaddr *>(ifa)->ia_addrflags);
}
