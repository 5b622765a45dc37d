/*
 * Commands to interfaces: who may, which interface, and then the interface's own ioctl. What no
 * interface knows is about addresses, and the socket's protocol answers.
 */
#include "abi/errno.h"
#include "abi/sockio.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/auth/kauth.h"
#include "kern/thread/bound.h"
#include "lib/libkern/string.h"
#include "net/interface/impl.h"
#include "net/interface/ioctl/clone.h"
#include "net/interface/ioctl/old_requests.h"

constinit decltype(uipc_syscalls_40_hook) uipc_syscalls_40_hook = {};
constinit decltype(uipc_syscalls_50_hook) uipc_syscalls_50_hook = {};
constinit decltype(if_cvtcmd_43_hook) if_cvtcmd_43_hook = {};
constinit decltype(if_ifioctl_43_hook) if_ifioctl_43_hook = {};
constinit decltype(ifmedia_80_pre_hook) ifmedia_80_pre_hook = {};
constinit decltype(ifmedia_80_post_hook) ifmedia_80_post_hook = {};

/* What only those may do who may configure interfaces; protocols ask for their own commands. */
static constexpr unsigned long privileged[] = {
    IFIOC_SETFLAGS,
    IFIOC_SETDESCR,
    IFIOC_SETMETRIC,
    IFIOC_ADDMULTI,
    IFIOC_DELMULTI,
    IFIOC_SETMTU,
    IFIOC_SETCAPS,
    IFIOC_ZERODATA,
    IFIOC_SETMEDIA,
    IFIOC_SETADDRPREF,
    IFIOC_ADDLADDR,
    IFIOC_DELLADDR,
    IFIOC_SETETHERCAPS,
    /* Of kinds of interfaces that may come: tunnels, bridges, radios. */
    0x80906949,
    0x8118694a,
    0xc01c69f5,
    0xc09069e6,
    0x801c6988,
    0x801269ee,
    0x801669f0,
    0x801869ea,
    0x801c697b,
    0x803869e8,
    0x801c69f4,
    0x80406946,
};

static bool is_privileged(unsigned long command)
{
    for (unsigned long one : privileged) {
        if (one == command)
            return true;
    }
    return false;
}

/* Without a thread it is the kernel's own request. */
static int authorize(const lwp *l, ifnet *ifp, unsigned long command)
{
    if (!l)
        return 0;
    return kauth_authorize_network(l->l_cred, KAUTH_NETWORK_INTERFACE,
                                   KAUTH_REQ_NETWORK_INTERFACE_PRIV, ifp, KAUTH_ARG(command),
                                   nullptr);
}

static int clone_create(ifreq *request)
{
    int unit;
    mutex_guard guard(if_clone_mtx);
    if_clone *cloner = if_clone_lookup(request->ifr_name, &unit);
    if (!cloner)
        return EINVAL;

    psref reference;
    if (ifnet *ifp = if_get(request->ifr_name, &reference)) {
        if_put(ifp, &reference);
        return EEXIST;
    }
    return cloner->ifc_create(cloner, unit);
}

/* Until the interface is gone or the driver has refused, no ioctl reaches it. */
static int clone_destroy(ifreq *request)
{
    mutex_guard guard(if_clone_mtx);
    if_clone *cloner = if_clone_lookup(request->ifr_name, nullptr);
    if (!cloner)
        return EINVAL;
    if (!cloner->ifc_destroy)
        return EOPNOTSUPP;

    psref reference;
    ifnet *ifp = if_get(request->ifr_name, &reference);
    if (!ifp)
        return ENXIO;
    mutex_enter(ifp->if_ioctl_lock);
    const auto ioctl = ifp->if_ops.ioctl;
    ifp->if_ops.ioctl = if_nullioctl;
    if_put(ifp, &reference);
    mutex_exit(ifp->if_ioctl_lock);

    int error = cloner->ifc_destroy(ifp);
    if (error) {
        mutex_guard configuring(*ifp->if_ioctl_lock);
        ifp->if_ops.ioctl = ioctl;
    }
    return error;
}

static int clone_request(unsigned long command, ifreq *request, const lwp *l)
{
    const bound_guard bound;
    psref reference;
    ifnet *ifp = if_get(request->ifr_name, &reference);
    int error = authorize(l, ifp, command);
    if_put(ifp, &reference);
    if (error)
        return error;
    return command == IFIOC_CLONE_CREATE ? clone_create(request) : clone_destroy(request);
}

struct if_request {
    socket *so;
    unsigned long asked; /* as the program gave it */
    unsigned long command;
    void *data;
    lwp *l;
};

static int protocol_request(const if_request &request, ifnet *ifp)
{
    socket *so = request.so;
    if (!so->so_proto)
        return EOPNOTSUPP;
    int error = if_ifioctl_43_hook.call(ENOSYS, so, request.asked, request.command, request.data,
                                        request.l);
    if (error != ENOSYS)
        return error;
    const socket_guard guard(so);
    return so->so_proto->pr_usrreqs->pr_ioctl(so, request.command, request.data, ifp);
}

/* An address may bring its interface up, of which the protocols have to hear. */
static int locked_request(const if_request &request, ifnet *ifp)
{
    mutex_guard guard(*ifp->if_ioctl_lock);
    const bool was_up = ifp->if_flags & IFF_UP;

    int error = if_ioctl(ifp, request.command, request.data);
    if (error == ENOTTY)
        error = protocol_request(request, ifp);
    if (request.command != IFIOC_SETFLAGS && !was_up && (ifp->if_flags & IFF_UP)) {
        const spl_guard level(IPL_SOFTNET);
        if_up_locked(ifp);
    }
    return error;
}

static int interface_request(const if_request &request)
{
    if (!(request.command & IOC_IN) || IOCPARM_LEN(request.command) < IFNAMSIZ)
        return EINVAL;

    const bound_guard bound;
    psref reference;
    ifnet *ifp = if_get(static_cast<const char *>(request.data), &reference);
    if (!ifp)
        return ENXIO;
    int error = is_privileged(request.command) ? authorize(request.l, ifp, request.command) : 0;
    if (error == 0 && request.command == IFIOC_SETDESCR)
        error = if_set_description(ifp, static_cast<const ifreq *>(request.data));
    else if (error == 0 && request.command == IFIOC_GETDESCR)
        error = if_get_description(ifp, static_cast<const ifreq *>(request.data));
    else if (error == 0)
        error = locked_request(request, ifp);
    if_put(ifp, &reference);
    return error;
}

static int current_request(const if_request &request)
{
    switch (request.command) {
    case IFIOC_CLONE_CREATE:
    case IFIOC_CLONE_DESTROY:
        return clone_request(request.command, static_cast<ifreq *>(request.data), request.l);
    case IFIOC_CLONE_LIST:
        return if_clone_list(static_cast<if_cloners_request *>(request.data));
    default:
        return interface_request(request);
    }
}

/* An older ifreq is a shorter one. */
static int with_older_ifreq(if_request request)
{
    void *older = request.data;
    ifreq current = {};
    memcpy(&current, older, OLD_IFREQ_SIZE);
    request.data = &current;
    int error = current_request(request);
    memcpy(older, &current, OLD_IFREQ_SIZE);
    return error;
}

int doifioctl(socket *so, unsigned long command, void *data, lwp *l)
{
    if (command == IFIOC_GETCONF)
        return if_list(static_cast<ifconf *>(data));
    if (command == IFIOC_INITADDR)
        return EPERM; /* the kernel's own */

    int error = uipc_syscalls_40_hook.call(ENOSYS, command, data);
    if (error == ENOSYS)
        error = uipc_syscalls_50_hook.call(ENOSYS, l, command, data);
    if (error != ENOSYS)
        return error;

    if_request request = {so, command, command, data, l};
    if_cvtcmd_43_hook.call(0, &request.command, command);
    if (request.command != command)
        return with_older_ifreq(request);

    bool convert_media = false;
    ifmedia_80_pre_hook.call(0, data, &request.command, &convert_media);
    error = current_request(request);
    if (error == 0 && convert_media)
        error = ifmedia_80_post_hook.call(0, data, request.command);
    return error;
}
