/*
 * Link-level sockets, which carry no data: programs use them to look at the link-level addresses
 * that an interface has, to add and delete some, and to choose the one in use.
 */
#include "abi/route.h"
#include "abi/sockio.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/alloc/kern_malloc.h"
#include "kern/sync/pserialize.h"
#include "kern/thread/bound.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "net/interface/link_address.h"
#include "net/route/rtsock.h"

static int link_attach(socket *so, int)
{
    sosetlock(so);
    return 0;
}

static void link_detach(socket *) {}

static int link_send(socket *so, mbuf *m, const sockaddr *, mbuf *control, lwp *)
{
    return pr_sendoob_unsupported(so, m, control);
}

static int link_stat(socket *, struct stat *)
{
    return 0;
}

/* As the interface would have it, with its own name in place of whatever is given. */
static int canonical_address(const ifnet *ifp, const if_prefixaddr_request *request,
                             sockaddr_storage *canonical)
{
    const auto given = reinterpret_cast<const sockaddr_dl *>(&request->iflr_addr);
    const unsigned length = offsetof(sockaddr_dl, sdl_data) + given->sdl_nlen + given->sdl_alen;
    if (given->sdl_family != AF_LINK || given->sdl_alen != ifp->if_addrlen ||
        length > given->sdl_len || length > sizeof(request->iflr_addr))
        return EINVAL;
    if (request->iflr_flags & IFLR_PREFIX && request->iflr_prefixlen != 8u * ifp->if_addrlen)
        return EINVAL;
    return sockaddr_dl_init(reinterpret_cast<sockaddr_dl *>(canonical), sizeof(*canonical),
                            {.index = ifp->if_index,
                             .type = ifp->if_type,
                             .name = ifp->if_name,
                             .name_length = std::uint8_t(strlen(ifp->if_name)),
                             .address = CLLADDR(given),
                             .address_length = given->sdl_alen})
               ? 0
               : EINVAL;
}

/* The address of the interface, or with null its first one of this family. */
static ifaddr *find_address(const ifnet *ifp, const sockaddr *wanted, psref *reference)
{
    const pserialize_read_guard reading;
    for (ifaddr &ifa : ifp->if_addr_pslist) {
        if (wanted ? sockaddr_cmp(ifa.ifa_addr, wanted) != 0 : ifa.ifa_addr->sa_family != AF_LINK)
            continue;
        ifa_acquire(&ifa, reference);
        return &ifa;
    }
    return nullptr;
}

static int get_address(const ifnet *ifp, const sockaddr *wanted, if_prefixaddr_request *request)
{
    psref reference;
    ifaddr *ifa =
        find_address(ifp, request->iflr_flags & IFLR_PREFIX ? wanted : nullptr, &reference);
    if (!ifa)
        return EADDRNOTAVAIL;
    request->iflr_flags = 0;
    if (ifa == ifp->if_dl)
        request->iflr_flags |= IFLR_ACTIVE;
    if (ifa == ifp->if_hwdl)
        request->iflr_flags |= IFLR_FACTORY;
    sockaddr_copy(reinterpret_cast<sockaddr *>(&request->iflr_addr), sizeof(request->iflr_addr),
                  ifa->ifa_addr);
    ifa_release(ifa, &reference);
    return 0;
}

/* EBUSY: the interface or a route uses the address. */
static int delete_address(ifnet *ifp, const sockaddr *wanted) REQUIRES(ifp->if_ioctl_lock)
{
    psref reference;
    ifaddr *ifa = find_address(ifp, wanted, &reference);
    if (!ifa)
        return EADDRNOTAVAIL;
    const bool used = ifa == ifp->if_dl || ifa == ifp->if_hwdl || ifa->ifa_refcnt > 1;
    if (!used) {
        rt_addrmsg(RTM_DELETE, ifa);
        ifaref(ifa);
    }
    ifa_release(ifa, &reference);
    if (used)
        return EBUSY;
    ifa_remove(ifp, ifa);
    ifafree(ifa);
    return 0;
}

/* The socket is locked, and the clock's soft interrupt needs its lock: null without memory. */
static ifaddr *new_address(ifnet *ifp, const sockaddr_dl *wanted, psref *reference)
    REQUIRES(ifp->if_ioctl_lock)
{
    sockaddr_dl *address;
    ifaddr *ifa = if_dl_create(ifp, &address, MALLOC_NOWAIT);
    if (!ifa)
        return nullptr;
    ifa_acquire(ifa, reference);
    sockaddr_dl_setaddr(address, wanted->sdl_len, CLLADDR(wanted), wanted->sdl_alen);
    ifa_insert(ifp, ifa);
    rt_addrmsg(RTM_ADD, ifa);
    return ifa;
}

static int add_address(ifnet *ifp, const sockaddr *wanted, bool activate)
    REQUIRES(softnet_lock, ifp->if_ioctl_lock)
{
    const auto sdl = reinterpret_cast<const sockaddr_dl *>(wanted);
    psref reference;
    ifaddr *ifa = find_address(ifp, wanted, &reference);
    if (!ifa)
        ifa = new_address(ifp, sdl, &reference);
    if (!ifa)
        return ENOBUFS;
    int error = 0;
    if (activate && ifa != ifp->if_dl) {
        if_activate_sadl(ifp, ifa, sdl);
        rt_addrmsg(RTM_CHANGE, ifa);
        if (ifp->if_flags & IFF_RUNNING && ifp->if_ops.init)
            error = if_init(ifp);
    }
    ifa_release(ifa, &reference);
    return error;
}

static int link_ioctl(socket *, unsigned long command, void *data, ifnet *ifp)
    REQUIRES(softnet_lock, ifp->if_ioctl_lock)
{
    if (command != IFIOC_GETLADDR && command != IFIOC_ADDLADDR && command != IFIOC_DELLADDR)
        return ENOTTY;
    auto request = static_cast<if_prefixaddr_request *>(data);
    sockaddr_storage canonical;
    const auto wanted = reinterpret_cast<const sockaddr *>(&canonical);
    if (int error = canonical_address(ifp, request, &canonical))
        return error;

    const bound_guard bound;
    switch (command) {
    case IFIOC_GETLADDR:
        return get_address(ifp, wanted, request);
    case IFIOC_DELLADDR:
        return delete_address(ifp, wanted);
    default:
        return add_address(ifp, wanted, request->iflr_flags & IFLR_ACTIVE);
    }
}

static constinit const pr_usrreqs link_usrreqs = {
    .pr_attach = link_attach,
    .pr_detach = link_detach,
    .pr_accept = pr_unsupported,
    .pr_connect = pr_unsupported,
    .pr_connect2 = pr_unsupported,
    .pr_bind = pr_unsupported,
    .pr_listen = pr_unsupported,
    .pr_disconnect = pr_unsupported,
    .pr_shutdown = pr_unsupported,
    .pr_abort = pr_unsupported,
    .pr_ioctl = link_ioctl,
    .pr_stat = link_stat,
    .pr_peeraddr = pr_unsupported,
    .pr_sockaddr = pr_unsupported,
    .pr_rcvd = pr_unsupported,
    .pr_recvoob = pr_unsupported,
    .pr_send = link_send,
    .pr_sendoob = pr_sendoob_unsupported,
    .pr_purgeif = pr_unsupported,
};

static constinit const protosw linksw[] = {{
    .pr_type = SOCK_DGRAM,
    .pr_domain = &linkdomain,
    .pr_flags = PR_RECORDS | PR_WITHADDR | PR_IFPURGE,
    .pr_usrreqs = &link_usrreqs,
}};

constinit domain linkdomain = {
    .dom_family = AF_LINK,
    .dom_name = "link",
    .dom_protosw = linksw,
    .dom_protosw_end = linksw + 1,
    .dom_sockaddr_cmp = sockaddr_dl_cmp,
};
