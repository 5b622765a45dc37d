/* Connections, as programs make and end them. */
#include "abi/errno.h"
#include "abi/socket.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/accept_filter.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "io/socket/transfer.h"
#include "kern/auth/cred.h"
#include "kern/signal/in_sleep.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include <utility>

int sobind(socket *so, const sockaddr *address, lwp *l)
{
    socket_guard guard(so);

    if (address->sa_family != sofamily(so))
        return EAFNOSUPPORT;
    return so->so_proto->pr_usrreqs->pr_bind(so, address, l);
}

int solisten(socket *so, int backlog, lwp *l)
{
    socket_guard guard(so);

    if (!(so->so_proto->pr_flags & PR_LISTENS))
        return EOPNOTSUPP;
    if (so->so_state & (SS_CONNECTED | SS_CONNECTING | SS_DISCONNECTING))
        return EINVAL;
    const short options = so->so_options, qmax = so->so_qmax;
    if (so->so_completeq.empty())
        so->so_options |= SO_ACCEPTCONN;
    /* Who is refused by a local server does not try again, and a negative number asks for all. */
    const bool longest = backlog < 0 || sofamily(so) == AF_LOCAL;
    so->so_qmax = longest ? somaxconn : min(backlog, somaxconn);
    const int error = so->so_proto->pr_usrreqs->pr_listen(so, l);
    if (error) {
        so->so_options = options;
        so->so_qmax = qmax;
    }
    return error;
}

int soaccept(socket *so, sockaddr *peer)
{
    KASSERT(solocked(so));
    KASSERT((so->so_state & SS_NOFDREF) != 0);
    so->so_state &= ~SS_NOFDREF;
    if (so->so_state & SS_DISCONNECTED && so->so_proto->pr_flags & PR_ABORTDISC)
        return ECONNABORTED;
    return so->so_proto->pr_usrreqs->pr_accept(so, peer);
}

int soconnect(socket *so, const sockaddr *address, lwp *l)
{
    KASSERT(solocked(so));
    if (so->so_options & SO_ACCEPTCONN)
        return EOPNOTSUPP;
    /* A datagram socket may take another peer, and so may one that is connected halfway. */
    if (so->so_state & (SS_CONNECTED | SS_CONNECTING) &&
        (so->so_proto->pr_flags & PR_NEEDCONN || sodisconnect(so) != 0))
        return EISCONN;
    if (address->sa_family != sofamily(so))
        return EAFNOSUPPORT;
    /* What the last peer of a datagram socket has answered says nothing about the next one. */
    if (!(so->so_proto->pr_flags & PR_NEEDCONN))
        so->so_lasterror = 0;
    return so->so_proto->pr_usrreqs->pr_connect(so, address, l);
}

int soconnect2(socket *so1, socket *so2)
{
    KASSERT(solocked2(so1, so2));
    return so1->so_proto->pr_usrreqs->pr_connect2(so1, so2);
}

int sodisconnect(socket *so)
{
    KASSERT(solocked(so));
    if (!(so->so_state & SS_CONNECTED))
        return ENOTCONN;
    if (so->so_state & SS_DISCONNECTING)
        return EALREADY;
    return so->so_proto->pr_usrreqs->pr_disconnect(so);
}

int soshutdown(socket *so, int how)
{
    const protosw *pr = so->so_proto;

    KASSERT(solocked(so));
    if (how < SHUT_RD || how > SHUT_RDWR)
        return EINVAL;
    if (how != SHUT_WR) {
        sorflush(so);
        /* A peer may be waiting for room. */
        if (pr->pr_flags & PR_RCVDNOTE && so->so_pcb)
            pr->pr_usrreqs->pr_rcvd(so, 0, curlwp);
    }
    return how != SHUT_RD ? pr->pr_usrreqs->pr_shutdown(so) : 0;
}

void sorestart(socket *so)
{
    socket_guard guard(so);

    so->so_restarts++;
    cv_broadcast(&so->so_cv);
    cv_broadcast(&so->so_snd.sb_cv);
    cv_broadcast(&so->so_rcv.sb_cv);
}

/* Let go of what waits for accept(). */
static void abort_queued(socket *so) LETS_GO(lock_of(so))
{
    for (;;) {
        const bool complete = so->so_partialq.empty();
        socket *queued = complete ? so->so_completeq.first() : so->so_partialq.first();
        if (!queued)
            return;
        KASSERT_TEXT(solocked2(so, queued), "solocked2(so, so2)");
        soqremque(queued, complete);
        soabort(queued);
        solockacquire(so);
    }
}

/*
 * Until the protocol has sent what is left, or the time for that is over. Signals do not reach a
 * process that ends, so it looks from time to time whether somebody wants it gone.
 */
static int linger_on(socket *so) LETS_GO(lock_of(so))
{
    const unsigned start = getticks();
    const auto longest = unsigned(so->so_lingersec * hz); /* 0: for ever */

    if ((so->so_state & (SS_DISCONNECTING | SS_NONBLOCK)) == (SS_DISCONNECTING | SS_NONBLOCK))
        return 0;
    while (so->so_state & SS_CONNECTED) {
        if (ends_at_once(curproc()))
            return EINTR;
        if (longest && getticks() - start >= longest)
            return EWOULDBLOCK;
        int error = sowait(so, true, hz);
        if (error == ERESTART) { /* the descriptor is closed already */
            solockrelease(so);
            error = stop_here(error);
            solockacquire(so);
        }
        if (error && error != EWOULDBLOCK)
            return error;
    }
    /* What is still there has not arrived, and without a time to linger nobody wanted that. */
    if (so->so_snd.sb_cc == 0 || longest == 0)
        return 0;
    return so->so_lasterror ? so->so_lasterror : ECONNRESET;
}

static int end_connection(socket *so) LETS_GO(lock_of(so))
{
    if (!(so->so_state & SS_CONNECTED))
        return 0;
    if (!(so->so_state & SS_DISCONNECTING)) {
        if (int error = sodisconnect(so))
            return error;
    }
    return so->so_options & SO_LINGER ? linger_on(so) : 0;
}

int soclose(socket *so)
{
    std::optional<spl_guard> network_waits;
    int error = 0;

    solockacquire(so);
    hold_network_back(so, &network_waits);
    if (so->so_options & SO_ACCEPTCONN)
        abort_queued(so);
    if (so->so_pcb) {
        error = end_connection(so);
        if (so->so_pcb)
            so->so_proto->pr_usrreqs->pr_detach(so);
    }
    KASSERT((so->so_state & SS_NOFDREF) == 0);
    if (kauth_cred *cred = std::exchange(so->so_owncred, nullptr))
        kauth_cred_free(cred);
    so->so_state |= SS_NOFDREF;
    sofree(so);
    return error;
}

/*
 * A protocol that aborts may let go of the socket itself: the count keeps its memory until the end.
 */
int soabort(socket *so)
{
    KASSERT(solocked(so));
    KASSERT_TEXT(!so->so_head, "so->so_head == NULL");
    so->so_abortrefs++;
    const int error = so->so_proto->pr_usrreqs->pr_abort(so);
    const unsigned left = --so->so_abortrefs;
    if (error || left == 0)
        sofree(so);
    else
        solockrelease(so);
    return error;
}

void sofree(socket *so)
{
    KASSERT(solocked(so));
    if (so->so_pcb || !(so->so_state & SS_NOFDREF)) {
        solockrelease(so);
        return;
    }
    /* What is complete belongs to accept(), which must not find it gone. */
    if (so->so_head && !soqremque(so, 0)) {
        solockrelease(so);
        return;
    }

    sbrelease(&so->so_snd, so);
    KASSERT(!cv_has_waiters(&so->so_cv));
    KASSERT(!cv_has_waiters(&so->so_rcv.sb_cv));
    KASSERT(!cv_has_waiters(&so->so_snd.sb_cv));
    sorflush(so);
    const unsigned refs = so->so_abortrefs;
    if (so->so_accf)
        accept_filt_clear(so);
    solockrelease(so);
    if (refs == 0)
        soput(so);
}

void sorflush(socket *so)
{
    sockbuf *sb = &so->so_rcv;
    const protosw *pr = so->so_proto;

    KASSERT(solocked(so));
    socantrcvmore(so);
    /* Whoever reads leaves first. */
    sb->sb_flags |= SB_UNINTR;
    sblock(sb, M_MAYSLEEP);
    sbunlock(sb);

    sockbuf old = {};
    old.sb_so = so;
    static_cast<sockbuf_contents &>(old) = std::exchange(static_cast<sockbuf_contents &>(*sb), {});
    if (pr->pr_flags & PR_PASSRIGHTS && pr->pr_domain->dom_dispose) {
        mbuf *unread = old.sb_mb;
        solockrelease(so);
        pr->pr_domain->dom_dispose(unread);
        solockacquire(so);
    }
    sbrelease(&old, so);
}
