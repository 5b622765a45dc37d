#include "netinet/tcp/ident.h"
#include "abi/errno.h"
#include "io/socket/socket.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "lib/libkern/minmax.h"
#include "netinet/ip/in.h"
#include "netinet/tcp/tcp_var.h"

namespace
{
struct ends {
    sockaddr_in foreign;
    sockaddr_in local;
};
} // namespace

static int check_end(const sockaddr_in &end)
{
    if (end.sin_family != AF_INET)
        return EPROTONOSUPPORT;
    return end.sin_len == sizeof(end) ? 0 : EINVAL;
}

/* The connection stands behind the setting's name, or in a record. */
static int read_ends(const sysctl_request *request, ends *ends)
{
    const int *name = request->name;

    if (request->namelen == 4) {
        *ends = {in_sockaddr({std::uint32_t(name[0])}, std::uint16_t(name[1])),
                 in_sockaddr({std::uint32_t(name[2])}, std::uint16_t(name[3]))};
        return 0;
    }
    if (request->namelen != 0 || !request->newp || request->newlen != sizeof(tcp_ends))
        return EINVAL;
    int error = sysctl_copyin(request->l, request->newp, &ends->foreign, sizeof(ends->foreign));
    if (!error)
        error = sysctl_copyin(request->l, request->newp + offsetof(tcp_ends, te_local),
                              &ends->local, sizeof(ends->local));
    if (!error)
        error = check_end(ends->foreign);
    return error ? error : check_end(ends->local);
}

static inpcb *find_connection(const ends &ends) REQUIRES(softnet_lock)
{
    return inpcb_lookup(&tcbtable, ends.foreign.sin_addr, ends.foreign.sin_port,
                        ends.local.sin_addr, ends.local.sin_port, nullptr);
}

int sysctl_net_inet_tcp_ident(const sysctl_request *request, const sysctlnode *node)
{
    ends ends;
    uid_t uid;

    if (request->namelen == 1 && request->name[0] == CTL_QUERY)
        return sysctl_query(request, node);
    if (int error = read_ends(request, &ends))
        return error;
    {
        const mutex_guard guard(*softnet_lock);
        const inpcb *inp = find_connection(ends);
        if (!inp)
            return ESRCH;
        if (!inp->inp_socket->so_owncred)
            return EPERM;
        uid = kauth_cred_geteuid(inp->inp_socket->so_owncred);
    }
    const std::size_t room = request->oldp ? *request->oldlenp : 0;
    *request->oldlenp = sizeof(uid);
    return room ? sysctl_copyout(request->l, &uid, request->oldp, min(room, sizeof(uid))) : 0;
}

int sysctl_net_inet_tcp_drop(const sysctl_request *request, const sysctlnode *node)
{
    ends ends;

    if (request->namelen == 1 && request->name[0] == CTL_QUERY)
        return sysctl_query(request, node);
    if (request->oldp || *request->oldlenp != 0)
        return EINVAL;
    if (!request->newp)
        return EPERM;
    if (request->newlen < sizeof(tcp_ends))
        return ENOMEM;
    if (int error = read_ends(request, &ends))
        return error;

    const mutex_guard guard(*softnet_lock);
    const inpcb *inp = find_connection(ends);
    tcpcb *tp = inp ? intotcpcb(inp) : nullptr;
    if (!tp)
        return ESRCH;
    if (int error = kauth_authorize_network(kauth_cred_get(), KAUTH_NETWORK_SOCKET,
                                            KAUTH_REQ_NETWORK_SOCKET_DROP, inp->inp_socket, tp))
        return error;
    tcp_drop(tp, ECONNABORTED);
    return 0;
}
