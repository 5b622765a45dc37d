/* What sysctl shows of packet capture. */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/cpu/xcall.h"
#include "kern/sync/percpu.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/capture/capture.h"
#include <climits>

static void bpf_stats(void *copy, void *argument, cpu_info *)
{
    auto part = static_cast<const bpf_stat *>(copy);
    auto sum = static_cast<bpf_stat *>(argument);
    const spl_guard level(IPL_VM);

    sum->bs_recv += part->bs_recv;
    sum->bs_drop += part->bs_drop;
    sum->bs_capt += part->bs_capt;
}

static int bpf_sysctl_gstats_handler(const sysctl_request *request, const sysctlnode *node)
{
    bpf_stat sum = {};

    percpu_foreach_xcall(bpf_gstats_percpu, XC_HIGHPRI, bpf_stats, &sum);
    return sysctl_lookup_in(request, node, sum);
}

static bpf_d_ext peer_record(bpf_desc *d)
{
    const mutex_guard guard(d->bd_mtx);
    bpf_d_ext peer = {};

    peer.bde_bufsize = d->bd_bufsize;
    peer.bde_promisc = d->bd_promisc;
    peer.bde_state = d->bd_state;
    peer.bde_immediate = d->bd_immediate;
    peer.bde_hdrcmplt = d->bd_hdrcmplt;
    peer.bde_direction = d->bd_direction;
    peer.bde_pid = d->bd_pid;
    peer.bde_rcount = d->bd_rcount;
    peer.bde_dcount = d->bd_dcount;
    peer.bde_ccount = d->bd_ccount;
    if (d->bd_bif)
        strlcpy(peer.bde_ifname, d->bd_bif->bif_ifp->if_name, sizeof(peer.bde_ifname) - 1);
    peer.bde_locked = d->bd_locked;
    return peer;
}

/* The newest first, which others may have closed before the next one is asked for. */
static bool peer_number(unsigned wanted, bpf_d_ext *peer)
{
    const mutex_guard guard(bpf_mtx);

    for (bpf_desc &d : bpf_dlist)
        if (wanted-- == 0) {
            *peer = peer_record(&d);
            return true;
        }
    return false;
}

static int sysctl_net_bpf_peers(const sysctl_request *request, const sysctlnode *node)
{
    if (request->namelen == 1 && request->name[0] == CTL_QUERY)
        return sysctl_query(request, node);
    if (request->namelen != 2)
        return EINVAL;
    if (int error = kauth_authorize_network(request->l->l_cred, KAUTH_NETWORK_INTERFACE,
                                            KAUTH_REQ_NETWORK_INTERFACE_GETPRIV))
        return error;

    const unsigned size = request->name[0];
    int left = request->name[1];
    if (request->oldp && (size == 0 || size > INT_MAX || left < 0))
        return EINVAL;
    std::size_t room = request->oldp ? *request->oldlenp : 0, needed = 0;
    user_ptr<char> to = request->oldp;
    bpf_d_ext peer;
    for (unsigned i = 0; peer_number(i, &peer); i++) {
        if (room >= size && left > 0 && request->oldp) {
            if (int error = sysctl_copyout(request->l, &peer, to, min(size, sizeof(peer))))
                return error;
            to = to + size;
            room -= size;
        }
        needed += size;
        if (left > 0 && left != INT_MAX)
            left--;
    }
    *request->oldlenp = needed;
    return 0;
}

void sysctl_net_bpf_setup(sysctllog **)
{
    const sysctlnode *bpf = nullptr;

    sysctl_createv(
        {.created = &bpf, .path = {CTL_NET, CTL_CREATE}, .name = "bpf", .type = CTLTYPE_NODE});
    if (!bpf)
        return;
    sysctl_createv({.parent = &bpf,
                    .path = {CTL_CREATE},
                    .name = "maxbufsize",
                    .type = CTLTYPE_INT,
                    .flags = CTLFLAG_READWRITE,
                    .data = &bpf_maxbufsize,
                    .handler = sysctl_in_range<32, 16 << 20>});
    sysctl_createv({.parent = &bpf,
                    .path = {CTL_CREATE},
                    .name = "stats",
                    .type = CTLTYPE_STRUCT,
                    .size = sizeof(bpf_stat),
                    .handler = bpf_sysctl_gstats_handler});
    sysctl_createv({.parent = &bpf,
                    .path = {CTL_CREATE},
                    .name = "peers",
                    .type = CTLTYPE_STRUCT,
                    .handler = sysctl_net_bpf_peers});
}
