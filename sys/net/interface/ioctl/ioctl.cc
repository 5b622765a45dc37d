/*
 * Commands to interfaces: who may, which interface, and then the interface's own ioctl. What no
 * interface knows is about addresses, and the socket's protocol answers.
 */
#include "abi/errno.h"
#include "abi/sockio.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "lib/libkern/string.h"
#include "net/interface/impl.h"
#include "net/interface/ioctl/clone.h"
#include "net/interface/ioctl/old_requests.h"
#include "net/interface/ioctl/request.h"

// In the calls below, ENOSYS from the first two hooks and from if_ifioctl_43_hook means that the
// request was not handled and goes on along the usual path.
constinit decltype(uipc_syscalls_40_hook) uipc_syscalls_40_hook = {};
constinit decltype(uipc_syscalls_50_hook) uipc_syscalls_50_hook = {};
constinit decltype(if_cvtcmd_43_hook) if_cvtcmd_43_hook = {};
constinit decltype(if_ifioctl_43_hook) if_ifioctl_43_hook = {};
constinit decltype(ifmedia_80_pre_hook) ifmedia_80_pre_hook = {};
constinit decltype(ifmedia_80_post_hook) ifmedia_80_post_hook = {};

static int clone_create(ifreq *request)
{
    int unit;
    mutex_guard guard(if_clone_mtx);
    // The lookup may release the mutex to load a module, so it comes before the check for an
    // existing interface. From that check to the end of ifc_create() the mutex is held, and two
    // requests for one name cannot both pass.
    if_clone *cloner = if_clone_lookup(request->ifr_name, &unit);
    if (!cloner)
        return EINVAL;

    psref reference;
    if (ifnet *ifp = if_get(request->ifr_name, &reference)) {
        // The reference served just to see that the name is taken.
        if_put(ifp, &reference);
        return EEXIST;
    }
    return cloner->ifc_create(cloner, unit);
}

/* Until the interface is gone or the driver has refused, no ioctl reaches it. */
static int clone_destroy(ifreq *request)
{
    mutex_guard guard(if_clone_mtx);
    // The unit is not needed, but the name must still parse as a kind and a number.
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
    // Swapped under the ioctl lock, so an ioctl that holds the lock finishes with the old
    // function, and the next one finds if_nullioctl.
    ifp->if_ops.ioctl = if_nullioctl;
    // Given back before ifc_destroy(): a driver that waits there for all references to end would
    // wait for this one forever.
    if_put(ifp, &reference);
    mutex_exit(ifp->if_ioctl_lock);

    int error = cloner->ifc_destroy(ifp);
    // A refusal leaves the interface in place, so its own function is put back. After success ifp
    // must not be touched.
    if (error) {
        mutex_guard configuring(*ifp->if_ioctl_lock);
        ifp->if_ops.ioctl = ioctl;
    }
    return error;
}

static int clone_request(const if_request &request)
{
    auto ifr = static_cast<ifreq *>(request.data);
    // A psref has to be released on the CPU where it was taken. The guard lasts to the end of this
    // function and so covers the references in clone_create() and clone_destroy() too.
    const bound_guard bound;
    psref reference;
    ifnet *ifp = if_get(ifr->ifr_name, &reference);
    // For a new name there is no interface yet, and the question is asked with a null ifp.
    int error = if_authorize(request, ifp);
    if_put(ifp, &reference);
    if (error)
        return error;
    return request.command == IFIOC_CLONE_CREATE ? clone_create(ifr) : clone_destroy(ifr);
}

static int protocol_request(const if_request &request, ifnet *ifp)
{
    socket *so = request.so;
    if (!so->so_proto)
        return EOPNOTSUPP;
    // The hook gets the command as the caller sent it and as it was converted, and runs without
    // the socket's lock, which is taken for pr_ioctl() alone.
    int error = if_ifioctl_43_hook.call(ENOSYS, so, request.asked, request.command, request.data,
                                        request.l);
    if (error != ENOSYS)
        return error;
    const socket_guard guard(so);
    return so->so_proto->pr_usrreqs->pr_ioctl(so, request.command, request.data, ifp);
}

/* The protocols hear of an interface that came up once its driver runs, whoever asked for it. */
int if_locked(const if_request &request, ifnet *ifp)
{
    mutex_guard guard(*ifp->if_ioctl_lock);
    // Read before the ioctl, as the driver or the protocol may set IFF_UP during it. The flags
    // decide below, not the result: an interface that came up is announced even if the command
    // failed.
    const bool was_up = ifp->if_flags & IFF_UP;

    int error = if_ioctl(ifp, request.command, request.data);
    if (error == ENOTTY)
        error = protocol_request(request, ifp);
    if (!was_up && (ifp->if_flags & IFF_UP)) {
        const spl_guard level(IPL_SOFTNET);
        if_up_locked(ifp);
    }
    return error;
}

static int current_request(const if_request &request)
{
    // The commands on kinds must not go through with_interface(): an interface to be created does
    // not exist yet, and the list names none.
    switch (request.command) {
    case IFIOC_CLONE_CREATE:
    case IFIOC_CLONE_DESTROY:
        return clone_request(request);
    case IFIOC_CLONE_LIST:
        return if_clone_list(static_cast<if_cloners_request *>(request.data));
    case IFIOC_SETDESCR:
        return if_set_description(request);
    case IFIOC_GETDESCR:
        return if_get_description(request);
    case IFIOC_SETVH:
    case IFIOC_GETVH:
        return if_virtual_host(request);
    default:
        return with_interface(request, [&](ifnet *ifp) { return if_locked(request, ifp); });
    }
}

/* An older ifreq is a shorter one. */
static int with_older_ifreq(if_request request)
{
    void *older = request.data;
    ifreq current = {};
    // No more than OLD_IFREQ_SIZE bytes are read or written back, since the older buffer ends
    // there; the rest of `current` stays zero. The copy back also happens after an error.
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
    // Any other result, 0 included, is a hook's final answer.
    if (error != ENOSYS)
        return error;

    if_request request = {so, command, command, data, l};
    // Rewrites request.command alone; request.asked keeps the command as sent, which
    // protocol_request() passes on.
    if_cvtcmd_43_hook.call(0, &request.command, command);
    if (request.command != command)
        return with_older_ifreq(request);

    int media_room = 0;
    // The hook may replace the command and set media_room. A value other than 0 means that the
    // reply must be converted back, which is done after success alone.
    ifmedia_80_pre_hook.call(0, data, &request.command, &media_room);
    error = current_request(request);
    if (error == 0 && media_room != 0)
        error = ifmedia_80_post_hook.call(0, data, media_room);
    return error;
}
