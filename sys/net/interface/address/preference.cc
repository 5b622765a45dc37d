/* Which of an interface's addresses is preferred as a source. */
#include "abi/errno.h"
#include "abi/sockio.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/auth/kauth.h"
#include "kern/sync/pserialize.h"
#include "net/interface/if.h"

static ifaddr *find_same(const ifnet *ifp, const sockaddr *wanted)
{
    sockaddr_storage shown;
    auto sa = reinterpret_cast<sockaddr *>(&shown);

    for (ifaddr &ifa : ifp->if_addr_pslist) {
        if (ifa.ifa_addr->sa_family == wanted->sa_family &&
            sockaddr_cmp(sockaddr_externalize(sa, sizeof(shown), ifa.ifa_addr), wanted) == 0)
            return &ifa;
    }
    return nullptr;
}

static bool is_address(const sockaddr *sa, int family)
{
    const sockaddr *any = sockaddr_any(sa);
    return sa->sa_family == family && any && any->sa_len == sa->sa_len;
}

int ifaddrpref_ioctl(socket *so, unsigned long command, void *data, ifnet *ifp)
{
    if (!data || !ifp)
        panic("invalid argument to %s", __func__);
    if (command == IFIOC_SETADDRPREF) {
        if (kauth_authorize_network(kauth_cred_get(), KAUTH_NETWORK_INTERFACE,
                                    KAUTH_REQ_NETWORK_INTERFACE_PRIV, ifp, KAUTH_ARG(command)))
            return EPERM;
    } else if (command != IFIOC_GETADDRPREF) {
        return EOPNOTSUPP;
    }

    auto request = static_cast<if_preference_request *>(data);
    auto given = reinterpret_cast<sockaddr *>(&request->ifpr_addr);
    if (!is_address(given, sofamily(so)))
        return EINVAL;
    sockaddr_storage wanted;
    auto sa = reinterpret_cast<sockaddr *>(&wanted);
    sockaddr_externalize(sa, sizeof(wanted), given);

    const pserialize_read_guard reading;
    ifaddr *ifa = find_same(ifp, sa);
    if (!ifa)
        return EADDRNOTAVAIL;
    if (command == IFIOC_SETADDRPREF) {
        ifa->ifa_preference = request->ifpr_preference;
    } else {
        sockaddr_externalize(given, sizeof(request->ifpr_addr), ifa->ifa_addr);
        request->ifpr_preference = ifa->ifa_preference;
    }
    return 0;
}
