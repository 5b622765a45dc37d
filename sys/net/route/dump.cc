/*
 * Routes, neighbours, interfaces and addresses, as sysctl lists them.
 *
 * Nobody may sleep while a table is walked. So all messages are put together in the kernel first,
 * after a walk that only counts how much they take. Where files have all memory, as they soon do,
 * the program's own buffer has to be enough.
 */
#include "abi/errno.h"
#include "io/socket/sockbuf.h"
#include "kern/alloc/kmem.h"
#include "kern/process/proc.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "net/ethernet/lltable.h"
#include "net/interface/if.h"
#include "net/route/rtsock_impl.h"
#include "uvm/glue.h"

constinit module_hook<int(walkarg *, ifnet *, const rt_addrinfo &)> rtsock_iflist_50_hook = {};
constinit module_hook<int(walkarg *, ifaddr *, const rt_addrinfo &)> rtsock_iflist_70_hook = {};

static int dump_route(rtentry *rt, void *argument) REQUIRES(softnet_lock)
{
    auto *w = static_cast<walkarg *>(argument);
    rt_msghdr rtm = {.rtm_type = RTM_GET, .rtm_use = std::int32_t(rt->rt_use)};
    rt_addrinfo info;

    if (w->w_op == NET_RT_FLAGS && !(rt->rt_flags & w->w_arg))
        return 0;
    rt_describe(rt, true, &rtm, &info);
    rt_msg2(w, rtm, info);
    return 0;
}

static int dump_routes(walkarg *w, int family)
{
    bool only_neighbours = w->w_op == NET_RT_FLAGS && (w->w_arg == 0 || w->w_arg & RTF_LLINFO);

    if (only_neighbours)
        return family ? lltable_sysctl_dump(family, w) : EINVAL;
    for (int i = 1; i <= AF_MAX; i++) {
        if (family && i != family)
            continue;
        {
            mutex_guard guard(*softnet_lock);
            spl_guard softnet(IPL_SOFTNET);
            rt_walktree(i, dump_route, w);
        }
        if (int error = lltable_sysctl_dump(i, w))
            return error;
    }
    return 0;
}

static int dump_address(walkarg *w, ifaddr *ifa)
{
    ifa_msghdr ifam = {.ifam_type = RTM_NEWADDR};
    rt_addrinfo info = {};

    rt_describe_address(ifa, &ifam, &info);
    if (w->w_op != NET_RT_IFLIST)
        return rtsock_iflist_70_hook.call(EINVAL, w, ifa, info);
    rt_msg2(w, rt_bytes(ifam), info);
    return 0;
}

static int write_interface(walkarg *w, ifnet *ifp, const rt_addrinfo &info)
{
    if (w->w_op == NET_RT_OOIFLIST)
        return rtsock_iflist_50_hook.call(EINVAL, w, ifp, info);
    if (w->w_op == NET_RT_OIFLIST && !rtsock_iflist_70_hook.hooked)
        return EINVAL;
    if_msghdr ifm = {
        .ifm_type = RTM_IFINFO,
        .ifm_addrs = rt_addrs(info),
        .ifm_flags = ifp->if_flags,
        .ifm_index = ifp->if_index,
    };
    if_export_if_data(ifp, &ifm.ifm_data, false);
    rt_msg2(w, rt_bytes(ifm), info);
    return 0;
}

/* Adding up its counters may take a while, in which the interface may get another address. */
static int dump_interface(walkarg *w, ifnet *ifp)
{
    rt_addrinfo info = {};
    psref reference;
    ifaddr *link;
    {
        const pserialize_read_guard reading;
        link = ifp->if_dl;
        if (!link)
            return 0;
        ifa_acquire(link, &reference);
    }
    info.rti_info[RTAX_IFP] = link->ifa_addr;
    int error = write_interface(w, ifp, info);
    ifa_release(link, &reference);
    return error;
}

static int dump_interfaces(walkarg *w, int family)
{
    return if_walk([=](ifnet *ifp) {
        if ((w->w_arg && w->w_arg != ifp->if_index) || ifp->if_addr_pslist.empty())
            return 0;
        if (int error = dump_interface(w, ifp))
            return error;
        return if_walk_addresses(ifp, [=](ifaddr *ifa) {
            return family && family != ifa->ifa_addr->sa_family ? 0 : dump_address(w, ifa);
        });
    });
}

static int dump_family(walkarg *w, int family)
{
    w->w_needed = w->w_written = 0;
    switch (w->w_op) {
    case NET_RT_DUMP:
    case NET_RT_FLAGS:
        return dump_routes(w, family);
    case NET_RT_OOIFLIST:
    case NET_RT_OIFLIST:
    case NET_RT_IFLIST:
        return dump_interfaces(w, family);
    }
    return EINVAL;
}

/* With a tenth more, for what may come until the list is really fetched. */
static std::size_t with_slack(std::size_t size)
{
    return size * 11 / 10;
}

static int dump_by_way_of_kernel(const sysctl_request *request, walkarg *w, int family)
{
    const std::size_t room = w->w_room;
    int error = dump_family(w, family);

    if (!error)
        error = sysctl_copyout(request->l, w->w_buffer, request->oldp, w->w_written);
    kmem_free_array(w->w_buffer, room);
    return error;
}

static int dump_to_program(const sysctl_request *request, walkarg *w, int family)
{
    vmspace *vm = curproc()->p_vmspace;
    char *buffer = request->oldp.pointer();
    const std::size_t room = w->w_room;

    if (!request->l)
        return ENOMEM;
    if (int error = uvm_vslock(vm, buffer, room, VM_PROT_WRITE))
        return error;
    w->w_user = request->oldp;
    int error = dump_family(w, family);
    uvm_vsunlock(vm, buffer, room);
    return error;
}

/* Fill the program's buffer with as many messages as fit. */
static int fetch(const sysctl_request *request, walkarg *w, int family)
{
    int error = 0;

    w->w_room = min(*request->oldlenp, with_slack(w->w_needed));
    if (w->w_room) {
        w->w_buffer = kmem_alloc_array<char>(w->w_room, KM_NOSLEEP);
        error = w->w_buffer ? dump_by_way_of_kernel(request, w, family)
                            : dump_to_program(request, w, family);
    }
    if (error)
        return error;
    *request->oldlenp = w->w_written;
    return w->w_written < w->w_needed ? ENOMEM : 0;
}

static int sysctl_rtable(const sysctl_request *request, const sysctlnode *node)
{
    if (request->namelen == 1 && request->name[0] == CTL_QUERY)
        return sysctl_query(request, node);
    if (request->newp)
        return EPERM;
    if (request->namelen != 3)
        return EINVAL;

    int family = request->name[0];
    walkarg w = {
        .w_info = static_cast<route_info *>(pffinddomain(node->sysctl_parent->sysctl_num)),
        .w_op = request->name[1],
        .w_arg = request->name[2],
    };
    const tree_unlocked open;
    int error = dump_family(&w, family);
    if (!error && request->oldp)
        error = fetch(request, &w, family);
    else if (!error)
        *request->oldlenp = with_slack(w.w_needed);
    return error;
}

void sysctl_net_route_setup(sysctllog **log, route_info *info, const char *name)
{
    int family = info->dom_family;

    sysctl_createv({.log = log,
                    .path = {CTL_NET, family},
                    .name = name,
                    .description = "PF_ROUTE information",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT});
    sysctl_createv({.log = log,
                    .path = {CTL_NET, family, 0},
                    .name = "rtable",
                    .description = "Routing table information",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT,
                    .handler = sysctl_rtable});
    sysctl_createv({.log = log,
                    .path = {CTL_NET, family, CTL_CREATE},
                    .name = "stats",
                    .description = "Routing statistics",
                    .type = CTLTYPE_STRUCT,
                    .flags = CTLFLAG_PERMANENT,
                    .data = &rtstat,
                    .size = sizeof(rtstat)});
}
