#include "net/interface/loop.h"
#include "abi/errno.h"
#include "abi/sockio.h"
#include "kern/base/printf.h"
#include "kern/hook/module.h"
#include "kern/time/timer/ratecheck.h"
#include "net/capture/tap.h"
#include "net/interface/if.h"
#include "net/interface/ioctl/clone.h"
#include "net/interface/pktqueue.h"
#include "net/route/route.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/ip_var.h"

constinit ifnet *lo0ifp = nullptr;

inline constexpr std::uint64_t LOMTU = 33160;
inline constexpr std::uint32_t LOMTU_MAX = 65928;

/* What a packet to a route that leads nowhere ends with; 0: it goes, or nobody shall know. */
static int refused(const rtentry *rt)
{
    if (rt->rt_flags & RTF_BLACKHOLE)
        return 0;
    return rt->rt_flags & RTF_HOST ? EHOSTUNREACH : ENETUNREACH;
}

static int receive_own(ifnet *ifp, mbuf *m)
{
    const int length = m->m_pkthdr.len;
    const spl_guard level(IPL_VM);

    KASSERT(ip_pktq != NULL);
    if (!pktq_enqueue(ip_pktq, m, 0)) {
        m_freem(m);
        if_count(ifp, IF_STAT_OERRORS);
        return ENOBUFS;
    }
    if_count(ifp, IF_STAT_IPACKETS, IF_STAT_IBYTES, length);
    return 0;
}

int looutput(ifnet *ifp, mbuf *m, const sockaddr *to, const rtentry *rt)
{
    if (!(m->m_flags & M_PKTHDR))
        panic("looutput: no header mbuf");
    if ((ifp->if_flags & IFF_LOOPBACK) && ifp->if_bpf)
        bpf_ops->bpf_mtap_af(ifp->if_bpf, to->sa_family, m, BPF_D_OUT);
    m->m_pkthdr.rcvif.index = ifp->if_index;

    if (rt && (rt->rt_flags & (RTF_REJECT | RTF_BLACKHOLE))) {
        m_freem(m);
        return refused(rt);
    }
    if_count(ifp, IF_STAT_OPACKETS, IF_STAT_OBYTES, m->m_pkthdr.len);
    m_tag_delete_chain(m);
    if (to->sa_family != AF_INET) {
        static constinit message_limit limit = {};
        if (limit.allows())
            printf("%s: can't handle af%d\n", ifp->if_name, to->sa_family);
        m_freem(m);
        return EAFNOSUPPORT;
    }
    if (const int sums = m->m_pkthdr.csum_flags & in_sums_when_looped())
        in_undefer_cksum(m, 0, sums);
    return receive_own(ifp, m);
}

/* A route that leaves for another interface does not take the large MTU along. */
static void loop_rtrequest(int command, rtentry *rt, const rt_addrinfo *)
{
    if (command != RTM_DELETE)
        rt->rt_rmx.rmx_mtu = lo0ifp->if_mtu;
    else if (rt->rt_rmx.rmx_mtu == lo0ifp->if_mtu)
        rt->rt_rmx.rmx_mtu = 0;
}

static int loioctl(ifnet *ifp, unsigned long command, void *data)
{
    auto ifr = static_cast<const ifreq *>(data);

    switch (command) {
    case IFIOC_INITADDR:
        ifp->if_flags |= IFF_UP;
        if (auto ifa = static_cast<ifaddr *>(data))
            ifa->ifa_rtrequest = loop_rtrequest;
        return 0;
    case IFIOC_ADDMULTI:
    case IFIOC_DELMULTI:
        return ifr && ifr->ifr_addr.sa_family == AF_INET ? 0 : EAFNOSUPPORT;
    case IFIOC_SETMTU: {
        if (std::uint32_t(ifr->ifr_mtu) > LOMTU_MAX)
            return EINVAL;
        int error = ifioctl_common(ifp, command, data);
        return error == ENETRESET ? 0 : error;
    }
    default:
        return ifioctl_common(ifp, command, data);
    }
}

static int loop_clone_create(if_clone *cloner, int unit) HAS_IT_ALONE
{
    ifnet *ifp = if_alloc(IFT_LOOP);

    if_initname(ifp, cloner->ifc_name, unit);
    ifp->if_mtu = LOMTU;
    ifp->if_flags = IFF_LOOPBACK | IFF_MULTICAST;
    ifp->if_dlt = DLT_NULL;
    ifp->if_ops.output = looutput;
    ifp->if_ops.ioctl = loioctl;
    if (unit == 0)
        lo0ifp = ifp;
    if_initialize(ifp);
    ifp->if_link_state = IF_LINK_UP;
    if_alloc_sadl(ifp);
    bpf_attach(ifp, DLT_NULL, sizeof(std::uint32_t));
    ifp->if_flags |= IFF_RUNNING;
    if_register(ifp);
    return 0;
}

static int loop_clone_destroy(ifnet *ifp)
{
    if (ifp == lo0ifp)
        return EPERM;
    ifp->if_flags &= ~IFF_RUNNING;
    bpf_detach(ifp);
    if_detach(ifp);
    if_free(ifp);
    return 0;
}

static constinit if_clone loop_cloner = {
    .ifc_list = {},
    .ifc_name = "lo",
    .ifc_namelen = 2,
    .ifc_create = loop_clone_create,
    .ifc_destroy = loop_clone_destroy,
};

void loopattach(int)
{
    loop_clone_create(&loop_cloner, 0);
}

static int if_loop_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        if (!lo0ifp)
            if_clone_attach(&loop_cloner);
        return 0;
    case MODULE_CMD_FINI:
        return EBUSY;
    default:
        return ENOTTY;
    }
}

constinit const modinfo if_loop_modinfo = {MODULE_VERSION, MODULE_CLASS_DRIVER, if_loop_modcmd,
                                           "if_loop", nullptr};
