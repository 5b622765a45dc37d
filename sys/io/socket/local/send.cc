/* Data, credentials and open files go to the other socket's buffer at once. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "io/socket/local/rights.h"
#include "io/socket/local/unpcb.h"
#include "io/socket/old_hooks.h"
#include "kern/auth/cred.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"

constinit bool compat70_ocreds_valid = false;
constinit decltype(uipc_unp_70_hook) uipc_unp_70_hook = {};

/* Who sends, behind the control messages. Without memory for it, they are all. */
static mbuf *add_credentials(lwp *l, mbuf *control)
{
    const kauth_cred *cred = l->l_cred;
    const unsigned groups = kauth_cred_ngroups(cred);
    void *data;
    mbuf *m = sbcreatecontrol1(&data, sizeof(sockcred) + groups * sizeof(gid_t), SCM_CREDS,
                               SOL_SOCKET, M_NOSLEEP);
    if (!m)
        return control;
    auto *sc = static_cast<sockcred *>(data);
    *sc = {.sc_pid = proc_of(l)->p_pid,
           .sc_uid = kauth_cred_getuid(cred),
           .sc_euid = kauth_cred_geteuid(cred),
           .sc_gid = kauth_cred_getgid(cred),
           .sc_egid = kauth_cred_getegid(cred),
           .sc_ngroups = int(groups)};
    for (unsigned i = 0; i < groups; i++)
        sc->sc_groups[i] = kauth_cred_group(cred, i);
    return m_add(control, m);
}

namespace
{

/* A message on its way. Whoever gets it owns the chains. */
struct message {
    mbuf *data;
    mbuf *control;
    lwp *sender;
};

} // namespace

static constexpr int WANTS_SENDER = UNP_SENDCREDS | UNP_OLDCREDS;

/* What the receiver wants to know about the sender. */
static void add_what_is_wanted(const unpcb *receiver, message *message)
{
    if (receiver->unp_flags & UNP_SENDCREDS)
        message->control = add_credentials(message->sender, message->control);
    if (receiver->unp_flags & UNP_OLDCREDS)
        message->control =
            uipc_unp_70_hook.call(message->control, message->sender, message->control);
}

static int deliver_datagram(const socket *so, socket *to, message *message) REQUIRES(lock_of(so))
{
    const unpcb *receiver = unpcb_of(to);
    add_what_is_wanted(receiver, message);
    if (!sbappendaddr(&to->so_rcv, unp_name(unpcb_of(so)), message->data, message->control)) {
        soroverflow(to);
        return ENOBUFS;
    }
    sorwakeup(to);
    return 0;
}

static int send_datagram(socket *so, const sockaddr *name, message *message) REQUIRES(lock_of(so))
{
    const unpcb *peer = unpcb_of(so)->unp_conn;
    if (!name)
        return peer ? deliver_datagram(so, peer->unp_socket, message) : ENOTCONN;
    if (peer)
        return EISCONN;
    const named_socket found(so, name, message->sender);
    return found.error() ? found.error() : deliver_datagram(so, found, message);
}

/* There is room, as the sender has looked for it in the receiver's buffer. */
static int send_to_peer(const socket *so, message *message) REQUIRES(lock_of(so))
{
    unpcb *peer = unpcb_of(so)->unp_conn;
    if (!peer)
        return ENOTCONN;
    socket *to = peer->unp_socket;
    if (to->so_state & SS_NOMORERECV)
        return EPIPE;

    if (peer->unp_flags & WANTS_SENDER) {
        add_what_is_wanted(peer, message);
        peer->unp_flags &= ~WANTS_SENDER; /* once for a connection */
    }
    if (message->control || so->so_proto->pr_flags & PR_RECORDS)
        sbappendwhole(&to->so_rcv, m_add(message->control, message->data));
    else
        sbappend(&to->so_rcv, message->data);
    sorwakeup(to);
    return 0;
}

int unp_send(socket *so, mbuf *data, const sockaddr *name, mbuf *control, lwp *l)
{
    message message = {data, control, l};
    int error = 0;
    if (control) {
        solockrelease(so);
        error = unp_internalize(control);
        solockacquire(so);
    }
    if (error == 0) {
        error = so->so_proto->pr_flags & PR_NEEDCONN ? send_to_peer(so, &message)
                                                     : send_datagram(so, name, &message);
        if (error == 0)
            return 0;
        solockrelease(so); /* whoever lists open files has their locks first */
        unp_dispose(message.control);
        solockacquire(so);
    }
    m_freem(message.control);
    m_freem(message.data);
    return error;
}

/* The receiver has read, so the sender has more room. */
int unp_rcvd(socket *so, int, lwp *)
{
    if (const unpcb *peer = unpcb_of(so)->unp_conn)
        sowwakeup(peer->unp_socket);
    return 0;
}
