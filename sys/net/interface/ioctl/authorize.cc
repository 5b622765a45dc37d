#include "abi/sockio.h"
#include "kern/auth/kauth.h"
#include "kern/thread/lwp.h"
#include "net/interface/ioctl/request.h"

/* What only those may do who may configure interfaces; protocols ask for their own commands. */
static constexpr unsigned long privileged[] = {
    IFIOC_CLONE_CREATE,
    IFIOC_CLONE_DESTROY,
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
    IFIOC_SETVH,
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

int if_authorize(const if_request &request, ifnet *ifp)
{
    if (!request.l || !is_privileged(request.command))
        return 0;
    return kauth_authorize_network(request.l->l_cred, KAUTH_NETWORK_INTERFACE,
                                   KAUTH_REQ_NETWORK_INTERFACE_PRIV, ifp,
                                   KAUTH_ARG(request.command));
}
