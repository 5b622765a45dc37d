/* Local sockets as sockets: how they are made, what they tell, and how they end. */
#include "abi/errno.h"
#include "abi/stat.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "io/socket/local/rights.h"
#include "io/socket/local/unpcb.h"
#include "io/socket/sockopt.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/sysctl/sysctl.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/string.h"
#include <utility>

constinit kmutex *uipc_lock = nullptr;
const sockaddr sun_noname = {.sa_len = 2, .sa_family = AF_LOCAL};

static constinit std::uint64_t unp_ino = 1;

static constinit int unpst_sendspace = 8192;
static constinit int unpst_recvspace = 8192;
static constinit int unpdg_sendspace = 8192; /* the largest datagram */
static constinit int unpdg_recvspace = 65536;

/* One that shares another socket's lock is locked already. */
static void set_lock(socket *so, bool connects) ASSERTS_HELD(lock_of(so)) UNCHECKED_LOCKS
{
    if (!so->so_lock) {
        if (!connects)
            mutex_obj_hold(uipc_lock);
        so->so_lock = connects ? mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE) : uipc_lock;
        mutex_enter(so->so_lock);
    }
    KASSERT(solocked(so));
}

static int unp_attach(socket *so, int) REQUIRES(lock_of(so))
{
    KASSERT(so->so_pcb == NULL);
    const bool connects = so->so_proto->pr_flags & PR_NEEDCONN;
    set_lock(so, connects);
    if (int error = soreserve_initial(so, connects ? unpst_sendspace : unpdg_sendspace,
                                      connects ? unpst_recvspace : unpdg_recvspace))
        return error;

    /* Others may be waiting for the lock: all sockets for datagrams share it. */
    auto *unp = kmem_new<unpcb>(KM_NOSLEEP);
    if (!unp)
        return ENOBUFS;
    unp->unp_socket = so;
    if (so->so_socktype == SOCK_STREAM)
        so->so_recvfn = unp_receive;
    nanotime(&unp->unp_ctime);
    so->so_pcb = unp;
    return 0;
}

/*
 * Nobody finds the socket by its name any more, and nobody who has found it before is left with it.
 */
static void unp_detach(socket *so) LETS_GO(lock_of(so))
{
    unpcb *unp = unpcb_of(so);
    so->so_options &= ~SO_ACCEPTCONN;
    unp_unbind(so);
    unp_disconnect1(unp);
    while (unpcb *sender = unp->unp_refs.first()) {
        sender->unp_socket->so_lasterror = ECONNRESET;
        sorwakeup(sender->unp_socket);
        unp_disconnect1(sender);
    }
    soisdisconnected(so);
    so->so_pcb = nullptr;
    unp_free_name(unp->unp_addr);
    if (unp->unp_streamlock)
        mutex_obj_free(unp->unp_streamlock);
    kmem_delete(unp);
}

/* Nobody will accept the connection, and who waits for that has to know. */
static int unp_abort(socket *so) LETS_GO(lock_of(so))
{
    const unpcb *client = unpcb_of(so)->unp_conn;
    if (client && client->unp_socket->so_state & SS_CONNECTING)
        client->unp_socket->so_lasterror = ECONNREFUSED;
    so->so_lasterror = ECONNABORTED;
    unp_detach(so);
    return 0;
}

static int unp_shutdown(socket *so) REQUIRES(lock_of(so))
{
    socantsendmore(so);
    const unpcb *peer = unpcb_of(so)->unp_conn;
    if (peer && so->so_proto->pr_flags & PR_NEEDCONN)
        socantrcvmore(peer->unp_socket);
    return 0;
}

static int unp_stat(socket *so, struct stat *st) REQUIRES(lock_of(so))
{
    unpcb *unp = unpcb_of(so);
    if (!unp)
        return EINVAL;
    if (unp->unp_inum == 0)
        unp->unp_inum = unp_ino++;
    st->st_dev = NODEV;
    st->st_ino = unp->unp_inum;
    st->st_atim = st->st_mtim = st->st_ctim = unp->unp_ctime;
    st->st_uid = so->so_uinfo->ui_uid;
    st->st_gid = so->so_creatorgid;
    st->st_blksize = int(so->so_snd.sb_highwater);
    return 0;
}

void unp_setaddr(const unpcb *unp, sockaddr *to)
{
    const sockaddr *name = unp_name(unp);
    memcpy(to, name, name->sa_len);
}

/* The path may end with the address. */
int sun_print(char *buffer, std::size_t size, const void *address)
{
    auto *sun = static_cast<const sockaddr_un *>(address);
    KASSERT(sun->sun_len >= 2);
    const int room = sun->sun_len - 2;
    return room > 0 ? snprintf(buffer, size, "%.*s", room - 1, sun->sun_path) : 0;
}

static int unp_sockaddr(socket *so, sockaddr *to) REQUIRES(lock_of(so))
{
    unp_setaddr(unpcb_of(so), to);
    return 0;
}

static int unp_peeraddr(socket *so, sockaddr *to) REQUIRES(lock_of(so))
{
    unp_setaddr(unpcb_of(so)->unp_conn, to);
    return 0;
}

/* Options that are yes or no, and the flag of each. */
static int flag_of_option(int name)
{
    switch (name) {
    case LOCAL_OLDCREDS:
        return compat70_ocreds_valid ? UNP_OLDCREDS : 0;
    case LOCAL_WAITACCEPT:
        return UNP_WAITACCEPT;
    case LOCAL_SENDCREDS:
        return UNP_SENDCREDS;
    default:
        return 0;
    }
}

static int set_option(unpcb *unp, const sockopt *option)
{
    const int flag = flag_of_option(option->opt_name);
    int on;
    if (!flag)
        return ENOPROTOOPT;
    if (int error = sockopt_getint(option, &on))
        return error;
    unp->unp_flags = on ? unp->unp_flags | flag : unp->unp_flags & ~flag;
    return 0;
}

static int get_option(const unpcb *unp, sockopt *option)
{
    if (option->opt_name == LOCAL_PEERIDS)
        return unp->unp_flags & UNP_PEERIDS
                   ? sockopt_set(option, &unp->unp_peerids, sizeof(unp->unp_peerids))
                   : EINVAL;
    const int flag = flag_of_option(option->opt_name);
    if (!flag || flag == UNP_WAITACCEPT)
        return ENOPROTOOPT;
    return sockopt_setint(option, (unp->unp_flags & flag) != 0);
}

static int uipc_ctloutput(int operation, socket *so, sockopt *option) REQUIRES(lock_of(so))
{
    KASSERT(solocked(so));
    if (option->opt_level != SOL_LOCAL)
        return ENOPROTOOPT;
    return operation == PRCO_SETOPT ? set_option(unpcb_of(so), option)
                                    : get_option(unpcb_of(so), option);
}

static void uipc_init()
{
    static const struct {
        int protocol;
        sysctl_item setting;
    } spaces[] = {
        {SOCK_STREAM, sysctl_number<0>(CTL_CREATE, "sendspace", &unpst_sendspace)},
        {SOCK_STREAM, sysctl_number<1>(CTL_CREATE, "recvspace", &unpst_recvspace)},
        {SOCK_DGRAM, sysctl_number<0>(CTL_CREATE, "sendspace", &unpdg_sendspace)},
        {SOCK_DGRAM, sysctl_number<1>(CTL_CREATE, "recvspace", &unpdg_recvspace)},
    };
    for (const auto &space : spaces)
        sysctl_create_item({CTL_NET, AF_LOCAL, space.protocol, CTL_CREATE}, space.setting);
    sysctl_create_item(
        {CTL_NET, AF_LOCAL, CTL_CREATE},
        {.name = "inflight", .type = CTLTYPE_INT, .data = const_cast<unsigned *>(&unp_rights)});
    sysctl_create_item({CTL_NET, AF_LOCAL, CTL_CREATE},
                       {.name = "deferred", .type = CTLTYPE_INT, .data = &unp_defer});
    uipc_lock = mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE);
    unp_start_collector();
}

static constinit const pr_usrreqs unp_usrreqs = {
    .pr_attach = unp_attach,
    .pr_detach = unp_detach,
    .pr_accept = unp_accept,
    .pr_connect = unp_connect,
    .pr_connect2 = unp_connect2,
    .pr_bind = unp_bind,
    .pr_listen = unp_listen,
    .pr_disconnect = unp_disconnect,
    .pr_shutdown = unp_shutdown,
    .pr_abort = unp_abort,
    .pr_ioctl = pr_unsupported,
    .pr_stat = unp_stat,
    .pr_peeraddr = unp_peeraddr,
    .pr_sockaddr = unp_sockaddr,
    .pr_rcvd = unp_rcvd,
    .pr_recvoob = pr_unsupported,
    .pr_send = unp_send,
    .pr_sendoob = pr_sendoob_unsupported,
};

static constexpr protosw entry(int type, int flags)
{
    return {.pr_type = type,
            .pr_domain = &unixdomain,
            .pr_flags = std::uint16_t(flags | PR_PASSRIGHTS),
            .pr_ctloutput = uipc_ctloutput,
            .pr_usrreqs = &unp_usrreqs};
}

static constinit const protosw unixsw[] = {
    entry(SOCK_STREAM, PR_NEEDCONN | PR_RCVDNOTE | PR_LISTENS),
    entry(SOCK_DGRAM, PR_RECORDS | PR_WITHADDR),
    entry(SOCK_SEQPACKET, PR_RECORDS | PR_NEEDCONN | PR_RCVDNOTE | PR_LISTENS),
};

constinit domain unixdomain = {
    .dom_family = AF_LOCAL,
    .dom_name = "unix",
    .dom_init = uipc_init,
    .dom_externalize = unp_externalize,
    .dom_dispose = unp_dispose,
    .dom_protosw = std::begin(unixsw),
    .dom_protosw_end = std::end(unixsw),
};
