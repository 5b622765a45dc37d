/* net.local: the local sockets that programs have open, by type. */
#include "abi/errno.h"
#include "abi/pcbinfo.h"
#include "io/descriptor/file_listing.h"
#include "io/socket/domain.h"
#include "io/socket/local/unpcb.h"
#include "kern/auth/kauth.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include <climits>

static void describe_socket(const file_listing &ls, const proc *, unsigned, const fdfile *,
                            const file *fp, void *record)
{
    auto *so = static_cast<socket *>(fp->f_data);
    auto *info = static_cast<pcbinfo *>(record);
    const socket_guard guard(so);
    const unpcb *unp = unpcb_of(so);

    show_address(ls, info->pi_pcb, unp);
    show_address(ls, info->pi_socket, so);
    info->pi_family = AF_LOCAL;
    info->pi_type = so->so_proto->pr_type;
    info->pi_protocol = so->so_proto->pr_protocol;
    info->pi_pflags = unp->unp_flags;
    info->pi_sostate = so->so_state;
    info->pi_rcvq = so->so_rcv.sb_cc;
    info->pi_sndq = so->so_snd.sb_cc;
    unp_setaddr(unp, &info->pi_src);
    if (unp->unp_conn)
        unp_setaddr(unp->unp_conn, &info->pi_dst);
    info->pi_inode = unp->unp_inum;
    show_address(ls, info->pi_vnode, unp->unp_vnode);
    show_address(ls, info->pi_conn, unp->unp_conn);
    show_address(ls, info->pi_refs, unp->unp_refs.first());
    if (unp->unp_conn)
        show_address(ls, info->pi_nextref, unp->unp_nextref.next);
}

static bool is_of_type(const file_listing &ls, const file *fp)
{
    if (fp->f_type != DTYPE_SOCKET)
        return false;
    auto *so = static_cast<socket *>(fp->f_data);
    return so->so_proto->pr_domain == &unixdomain &&
           so->so_proto->pr_type == *static_cast<const int *>(ls.wanted) &&
           kauth_authorize_network(curlwp->l_cred, KAUTH_NETWORK_SOCKET,
                                   KAUTH_REQ_NETWORK_SOCKET_SEE, so) == 0;
}

static int sysctl_unpcblist(const sysctl_request *r, const sysctlnode *node)
{
    if (r->namelen == 1 && r->name[0] == CTL_QUERY)
        return sysctl_query(r, node);
    if (r->namelen != 4 || (r->oldp && r->name[2] != sizeof(pcbinfo)))
        return EINVAL;

    const int type = node->sysctl_parent->sysctl_num;
    const tree_unlocked open;
    file_listing ls = {
        .request = r,
        .describe = describe_socket,
        .wants = is_of_type,
        .wanted = &type,
        .size = sizeof(pcbinfo),
        .element = sizeof(pcbinfo),
        .expose = get_expose_address(curproc()) != 0,
        .once = true,
        .to = r->oldp,
        .room = r->oldp ? *r->oldlenp : 0,
        .count = r->oldp ? r->name[3] : INT_MAX,
    };
    const int error = list_files(ls);
    *r->oldlenp = r->oldp ? ls.needed : ls.needed + 20 * sizeof(pcbinfo);
    return error;
}

void local_create_nodes()
{
    static const struct {
        int type;
        const char *name;
    } types[] = {{SOCK_STREAM, "stream"}, {SOCK_DGRAM, "dgram"}, {SOCK_SEQPACKET, "seqpacket"}};

    sysctl_create_item({CTL_NET, AF_LOCAL}, {.name = "local", .type = CTLTYPE_NODE});
    for (const auto &type : types) {
        sysctl_create_item({CTL_NET, AF_LOCAL, type.type},
                           {.name = type.name, .type = CTLTYPE_NODE});
        sysctl_create_item(
            {CTL_NET, AF_LOCAL, type.type, CTL_CREATE},
            {.name = "pcblist", .type = CTLTYPE_STRUCT, .handler = sysctl_unpcblist});
    }
}
