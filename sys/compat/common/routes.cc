/*
 * Gives programs built for older releases the routing messages they know. A route domain of its
 * own, AF_OROUTE, carries a layout that converts headers between the old and the current form in
 * both directions, and its dom_init sets up the domain's sockets and sysctl nodes. The functions
 * below it report interfaces and addresses: they build an old record and hand it either to rt_msg1
 * and route_enqueue, for listening sockets, or to rt_msg2, for a list that a walkarg collects.
 */
#include "compat/common/routes.h"
#include "compat/common/records.h"
#include "io/mbuf/mbuf.h"
#include "net/interface/if.h"

static void compat_50_route_init()
{
    rtsock_init(&compat_50_routedomain);
    sysctl_net_route_setup(nullptr, &compat_50_routedomain, "ortable");
}

static constinit const protosw compat_50_route_protosw[] = {{
    .pr_type = SOCK_RAW,
    .pr_domain = &compat_50_routedomain,
    .pr_flags = PR_RECORDS | PR_WITHADDR,
    .pr_ctlinput = raw_ctlinput,
    .pr_ctloutput = route_ctloutput,
    .pr_usrreqs = &route_usrreqs,
}};

// Both converters use the one table old_record<rt_msghdr50>::rules, so a field keeps its place in
// both directions.
static constexpr rtsock_layout layout = {
    .version = RTM_VERSION50,
    .align = 4,
    .header = sizeof(rt_msghdr50),
    .read_header =
        [](rt_msghdr *rtm, const void *from) {
            read_old_record(old_record<rt_msghdr50>::rules, from, rtm);
        },
    .write_header = [](const rt_msghdr *rtm,
                       void *to) { write_old_record(old_record<rt_msghdr50>::rules, rtm, to); },
};

constinit route_info compat_50_routedomain = {
    {
        .dom_family = AF_OROUTE,
        .dom_name = "oroute",
        .dom_init = compat_50_route_init,
        .dom_protosw = compat_50_route_protosw,
        .dom_protosw_end = compat_50_route_protosw + 1,
    },
    layout,
    {.sa_len = 2, .sa_family = AF_OROUTE},
};

static if_msghdr50 describe_interface(ifnet *ifp, const rt_addrinfo &info)
{
    if_data data = {};

    if_export_if_data(ifp, &data, false);
    return {
        .ifm_type = RTM_OIFINFO,
        .ifm_addrs = rt_addrs(info),
        .ifm_flags = std::uint16_t(ifp->if_flags),
        .ifm_index = ifp->if_index,
        .ifm_data = to_old<if_data50>(data),
    };
}

int compat_50_rt_oifmsg(ifnet *ifp)
{
    route_info *info = &compat_50_routedomain;

    // With no old socket open there is nobody to tell, and the interface's data need not be
    // gathered.
    if (info->ri_sockets == 0)
        return 0;
    // If no mbuf comes back, the message is dropped and the caller still gets 0.
    if (mbuf *m = rt_msg1(info->ri_layout, rt_bytes(describe_interface(ifp, {})), {}))
        route_enqueue(info, m, 0);
    return 0;
}

int compat_50_iflist(walkarg *w, ifnet *ifp, const rt_addrinfo &info)
{
    rt_msg2(w, rt_bytes(describe_interface(ifp, info)), info);
    return 0;
}

static ifa_msghdr70 describe_address(int type, const ifaddr *ifa, const rt_addrinfo &info)
{
    return {
        .ifam_type = std::uint8_t(type),
        .ifam_addrs = rt_addrs(info),
        .ifam_flags = int(ifa->ifa_flags),
        .ifam_metric = ifa->ifa_metric,
        .ifam_index = ifa->ifa_ifp->if_index,
    };
}

/* Their programs listen to today's sockets. */
int compat_70_rt_newaddrmsg1(int type, ifaddr *ifa)
{
    // Indexed by type - RTM_NEWADDR, so the order must follow that of the current constants:
    // RTM_NEWADDR gives index 0 and RTM_ONEWADDR. The range check below keeps the index inside the
    // table.
    static constexpr std::uint8_t old_types[] = {RTM_ONEWADDR, RTM_ODELADDR, RTM_OCHGADDR};
    rt_addrinfo info = {};
    ifa_msghdr now = {};

    KASSERT_TEXT(ifa, "ifa != NULL");
    if (type < RTM_NEWADDR || type > RTM_CHGADDR)
        panic("%s: called with wrong command", "compat_70_rt_newaddrmsg1");
    info.rti_info[RTAX_IFP] = ifa->ifa_ifp->if_dl->ifa_addr;
    // Only info is wanted from this call; the current header in now is dropped. It must run before
    // describe_address, which derives ifam_addrs from info.
    rt_describe_address(ifa, &now, &info);
    const ifa_msghdr70 old = describe_address(old_types[type - RTM_NEWADDR], ifa, info);
    if (mbuf *m = rt_msg1(routedomain.ri_layout, rt_bytes(old), info))
        route_enqueue(&routedomain, m, ifa->ifa_addr->sa_family);
    return 0;
}

int compat_70_iflist_addr(walkarg *w, ifaddr *ifa, const rt_addrinfo &info)
{
    const ifa_msghdr70 old = describe_address(RTM_ONEWADDR, ifa, info);

    // Whoever asks through the old domain gets the 5.0 header; other readers get the 7.0 one,
    // which has the same values in another layout.
    if (w->w_info != &compat_50_routedomain) {
        rt_msg2(w, rt_bytes(old), info);
        return 0;
    }
    const ifa_msghdr50 older = {
        .ifam_type = old.ifam_type,
        .ifam_addrs = old.ifam_addrs,
        .ifam_flags = old.ifam_flags,
        .ifam_index = old.ifam_index,
        .ifam_metric = old.ifam_metric,
    };
    rt_msg2(w, rt_bytes(older), info);
    return 0;
}
