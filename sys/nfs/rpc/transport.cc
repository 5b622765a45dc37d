/* Connecting to a server and sending to it, and the locks of a mount's socket. */
#include "nfs/rpc/transport.h"
#include "abi/errno.h"
#include "abi/in.h"
#include "abi/signal.h"
#include "abi/tcp.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "io/socket/sockopt.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "kern/signal/sigset.h"
#include "kern/signal/syscalls.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"
#include <utility>

/* What a call or a reply takes beside the data that it carries, and the record mark of a stream. */
static constexpr int header_room = 404;
// Every request is kept with these bytes in front. nfs_copy_request() cuts them off for sockets
// that are not streams.
static constexpr int record_mark = 4;

static const sockaddr *server_address(const nfsmnt *nmp)
{
    return mtod<sockaddr>(nmp->nm_srvaddr);
}

static bool has_port_range(const nfsmnt *nmp)
{
    return server_address(nmp)->sa_family == AF_INET;
}

// Runs of the timer in a second: with `hz` at 1000, `nfs_ticks` is 5 and this is 200.
// nfs_timer_init() must have run, or it divides by zero.
int nfs_ticks_a_second()
{
    return hz / nfs_ticks;
}

/* Some servers listen to nobody else. The system may have such a port, whoever the caller is. */
static int take_reserved_port(socket *so)
{
    constexpr int range = IP_PORTRANGE_LOW;
    constexpr sockaddr_in any = {.sin_len = sizeof(any), .sin_family = AF_INET};

    // The range has to be set before the bind, which leaves the port at 0 for the system to choose
    // one from it.
    if (int error = so_setsockopt(&lwp0, so, IPPROTO_IP, IP_PORTRANGE, &range, sizeof(range)))
        return error;
    return sobind(so, reinterpret_cast<const sockaddr *>(&any), &lwp0);
}

static int reach_server(nfsmnt *nmp, const nfsrpcreq *req, socket *so, lwp *l)
{
    socket_guard guard(so);

    // Without a connection nfs_send() names the address with each packet, which a protocol that
    // needs a connection cannot do.
    if (nmp->nm_flag & NFSMNT_NOCONNECT)
        return so->so_proto->pr_flags & PR_NEEDCONN ? ENOTCONN : 0;
    int error = soconnect(so, server_address(nmp), l);
    while (!error && so->so_state & SS_CONNECTING && !so->so_lasterror) {
        // Wakes every two seconds to see whether the mount is forced to go or the caller is
        // interrupted. A connection that is made or refused by then counts first. Without a
        // request nothing else ends the wait.
        sowait(so, false, 2 * hz);
        if (!(so->so_state & SS_CONNECTING) || so->so_lasterror || !req)
            continue;
        error = nmp->nm_state & NMS_FORCEGONE ? EIO : nfs_sigintr(nmp, req, req->r_caller);
    }
    return error ? error : std::exchange(so->so_lasterror, 0);
}

/* So that short calls go at once, and a peer that vanished is noticed. */
static int set_stream_options(socket *so, lwp *l)
{
    constexpr int on = 1;
    int error = 0;

    if (so->so_proto->pr_flags & PR_NEEDCONN)
        error = so_setsockopt(l, so, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof(on));
    if (!error && so->so_proto->pr_protocol == IPPROTO_TCP)
        error = so_setsockopt(l, so, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    return error;
}

static int set_buffers(const nfsmnt *nmp, socket *so)
{
    socket_guard guard(so);
    const bool stream = so->so_socktype == SOCK_STREAM;
    const int more = header_room + (stream ? record_mark : 0);
    const int received = stream ? nmp->nm_readsize : max(nmp->nm_readsize, nmp->nm_dirsize);
    const int replies = so->so_socktype == SOCK_DGRAM ? 2 : 3;

    /* Whoever receives looks around every few seconds. */
    so->so_rcv.sb_waitticks = 5 * hz;
    so->so_snd.sb_waitticks = nmp->nm_flag & (NFSMNT_SOFTMNT | NFSMNT_INTR) ? 5 * hz : 0;
    so->so_rcv.sb_flags |= SB_UNINTR;
    so->so_snd.sb_flags |= SB_UNINTR;
    // Room for several calls and replies at once. With a write size of 8192 on datagrams, `send`
    // is 3 * (8192 + 404) = 25788; with 32768 on a stream it is 3 * (32768 + 408) = 99528.
    const unsigned long send = 3 * (nmp->nm_writesize + more);
    const unsigned long receive = replies * (received + more);
    return soreserve(so, min(send, sb_max_adj), min(receive, sb_max_adj));
}

static unsigned current_settings(const nfsmnt *nmp)
{
    mutex_guard guard(nfs_reqq_lock);
    return nmp->nm_settings;
}

/*
 * Nothing is known of the way to the server, and nothing is on it: what it was sent before has to
 * go again. EAGAIN: the socket was made for other settings.
 */
static int publish_socket(nfsmnt *nmp, socket *so, unsigned settings)
{
    mutex_guard guard(nfs_reqq_lock);

    // nfs_safedisconnect() raises `nm_settings` under the same lock, so it either comes first and
    // is seen here, or finds the new socket and shuts it.
    if (nmp->nm_settings != settings)
        return EAGAIN;
    for (int i = 0; i < NFS_RTT_CLASSES; i++) {
        // Three seconds, at the 8 times that averages are kept at. With 200 ticks a second this is
        // 4800, from which nfs_timeout_of() gets 600 ticks for classes 1 and 2, and 601 for higher
        // ones.
        nmp->nm_rttavg[i] = 8 * 3 * nfs_ticks_a_second();
        nmp->nm_rttdev[i] = 0;
    }
    nmp->nm_window = NFS_WINDOW_MAX / 2;
    // Goes together with clearing RQ_INFLIGHT in the loop below, under one lock. Otherwise the
    // count would no longer match the requests that are marked as being in it.
    nmp->nm_inflight = 0;
    nmp->nm_backoff = 0;
    nmp->nm_protoflags = so->so_proto->pr_flags;
    nmp->nm_sock = so;
    const bool connected_before = std::exchange(nmp->nm_connected, time_uptime) != 0;

    for (nfsrpcreq &req : nfs_reqq) {
        if (req.r_nmp != nmp)
            continue;
        // Has to look before the flag is cleared: a request that never went out is not being
        // repeated.
        if (req.r_state & RQ_INFLIGHT)
            req.r_state |= RQ_RESENT;
        req.r_state &= ~RQ_INFLIGHT;
        req.r_state |= RQ_RESEND;
        /* A soft mount loses its patience also with a server that takes calls and hangs up. */
        if (!(nmp->nm_flag & NFSMNT_SOFTMNT))
            req.r_resends = 0;
        else if (connected_before)
            req.r_resends++;
        // At -1 the timer sends a datagram at its next run without waiting for a time-out. On a
        // connection the count goes on, from 0 at least, so that silence is still noticed.
        req.r_ticks = so->so_socktype == SOCK_DGRAM ? -1 : max(req.r_ticks, 0);
    }
    return 0;
}

// Makes a socket and hands it to the mount. `req` may be null, and is only asked whether to stop
// waiting. The port is bound before connecting, and publish_socket() comes last because the timer
// may use the socket from then on.
int nfs_connect(nfsmnt *nmp, nfsrpcreq *req, lwp *l)
{
    // Read before the socket is made. If the settings change while it connects, its buffers may
    // have the wrong size, and publish_socket() refuses it.
    const unsigned settings = current_settings(nmp);
    const int type = nmp->nm_socktype;
    socket *so;

    if (type != SOCK_STREAM && type != SOCK_DGRAM && type != SOCK_SEQPACKET)
        return EPROTOTYPE;
    int error = socreate({.domain = server_address(nmp)->sa_family,
                          .type = type,
                          .protocol = nmp->nm_sockproto,
                          .l = l},
                         &so);
    if (error)
        return error;
    if (nmp->nm_flag & NFSMNT_LOWPORT && has_port_range(nmp))
        error = take_reserved_port(so);
    if (!error)
        error = reach_server(nmp, req, so, l);
    if (!error && type == SOCK_STREAM)
        error = set_stream_options(so, l);
    if (!error)
        error = set_buffers(nmp, so);
    if (!error)
        error = publish_socket(nmp, so, settings);
    // publish_socket() fails before it sets `nm_sock`, so nobody else knows this socket yet.
    if (error)
        soclose(so);
    return error;
}

/* Threads that are in the socket find out that the mount goes. */
static void drain_receivers(nfsmnt *nmp)
{
    mutex_guard guard(nmp->nm_lock);

    // A woken thread finds NMS_UNMOUNTING in check_receiver() and signals `nm_discwait`. The
    // broadcasts are repeated in each round because cv_wait() lets go of the lock and others may
    // have gone to sleep meanwhile.
    while (nmp->nm_rcvwaiters > 0) {
        cv_broadcast(&nmp->nm_recvwait);
        cv_broadcast(&nmp->nm_sendwait);
        cv_wait(&nmp->nm_discwait, &nmp->nm_lock);
    }
}

// The caller owns the socket afterwards and has to close it. The timer sends with this lock held,
// so it is not in the middle of using the socket when this returns.
static socket *withdraw_socket(nfsmnt *nmp)
{
    mutex_guard guard(nfs_reqq_lock);
    return std::exchange(nmp->nm_sock, nullptr);
}

void nfs_disconnect(nfsmnt *nmp)
{
    socket *so = withdraw_socket(nmp);

    if (!so)
        return;
    {
        socket_guard guard(so);
        // Ends the sends and receives that are under way. The close comes only after
        // drain_receivers(), since those threads may still be using the socket.
        soshutdown(so, SHUT_RDWR);
    }
    if (nmp->nm_state & NMS_UNMOUNTING)
        drain_receivers(nmp);
    soclose(so);
}

// Leaves the socket with the mount and only shuts both directions, so it does not vanish under a
// thread that uses it. Raising `nm_settings` makes reads, writes and directory calls built before
// outdated, and a connect that is under way fail with EAGAIN.
void nfs_safedisconnect(nfsmnt *nmp)
{
    mutex_guard guard(nfs_reqq_lock);

    nmp->nm_settings++;
    if (socket *so = nmp->nm_sock) {
        socket_guard so_guard(so);
        socantsendmore(so);
        socantrcvmore(so);
    }
}

/* A connection keeps what its peer has not confirmed. That is said again on the next one. */
static void forget_unsent(socket *so) REQUIRES(lock_of(so))
{
    // Lingering for zero seconds makes a close drop the data at once instead of still trying to
    // deliver it.
    so->so_options |= SO_LINGER;
    so->so_lingersec = 0;
}

void nfs_abandon_connection(nfsmnt *nmp)
{
    mutex_guard guard(nfs_reqq_lock);
    socket *so = nmp->nm_sock;

    if (!so || nmp->nm_socktype != SOCK_STREAM)
        return;
    socket_guard so_guard(so);
    forget_unsent(so);
    sodisconnect(so);
    // While a sender has the buffer locked it may be in the middle of adding to it, so the buffer
    // is left alone.
    if (!(so->so_snd.sb_flags & SB_LOCK))
        sbflush(&so->so_snd);
}

// Tries about once a second until it is connected, or until the mount or the caller gives up.
// EAGAIN from publish_socket() just leads to another try, with the new settings.
int nfs_reconnect(nfsrpcreq *req)
{
    nfsmnt *nmp = req->r_nmp;
    const time_t began = time_uptime;

    if (nmp->nm_state & NMS_UNMOUNTING)
        return EIO;
    if (socket *so = withdraw_socket(nmp)) {
        {
            const socket_guard guard(so);
            forget_unsent(so);
        }
        soclose(so);
    }
    /* Some hang up at once, time and again. */
    if (nmp->nm_connected && nmp->nm_connected + 1 >= began)
        kpause("nfscn2", false, hz, nullptr);
    for (;;) {
        if (nmp->nm_state & NMS_FORCEGONE)
            return EIO;
        const int error = nfs_connect(nmp, req, &lwp0);
        if (!error)
            return 0;
        if (int reason = nfs_sigintr(nmp, req, req->r_caller))
            return reason;
        // `nm_timeout` counts runs of the timer: 600 at 200 a second are 3 seconds, and a soft
        // mount fails once more than that has passed.
        if (nmp->nm_flag & NFSMNT_SOFTMNT &&
            time_uptime - began > nmp->nm_timeout / nfs_ticks_a_second())
            return EIO;
        kpause("nfscn2", false, hz, nullptr);
    }
}

void nfs_force(nfsmnt *nmp, bool force)
{
    mutex_guard guard(nmp->nm_lock);

    // Calls get another chance either way. Without force NMS_GIVENUP goes too, or a later force
    // would count as given up at once, before the server had time to answer.
    nmp->nm_state &= ~NMS_PUTOFF;
    if (force)
        nmp->nm_state |= NMS_FORCEGONE;
    else
        nmp->nm_state &= ~(NMS_FORCEGONE | NMS_GIVENUP);
}

void nfs_suspended(nfsmnt *nmp, bool suspended)
{
    mutex_guard guard(nmp->nm_lock);

    // The silence is counted from now. Otherwise a mount that was idle for an hour would have its
    // calls put off at the next run of the timer.
    nmp->nm_heard = time_uptime;
    if (suspended)
        nmp->nm_state |= NMS_SUSPENDED;
    else
        nmp->nm_state &= ~(NMS_SUSPENDED | NMS_PUTOFF);
}

bool nfs_is_given_up(const nfsmnt *nmp)
{
    return (nmp->nm_state & (NMS_FORCEGONE | NMS_GIVENUP)) == (NMS_FORCEGONE | NMS_GIVENUP);
}

static bool is_worth_telling(int error)
{
    return error == EINTR || error == ERESTART || error == EWOULDBLOCK || error == EPIPE ||
           error == EMSGSIZE;
}

static void note_sent(nfsrpcreq *req)
{
    mutex_guard guard(nfs_reqq_lock);

    // The reply may have come before this thread got the lock, and the timer may have counted the
    // request already. Counting it now would raise `nm_inflight` for nothing.
    if (req->r_reply || req->r_state & RQ_INFLIGHT)
        return;
    req->r_state |= RQ_INFLIGHT;
    req->r_nmp->nm_inflight += NFS_WINDOW_UNIT;
}

bool nfs_is_outdated(const nfsrpcreq *req)
{
    switch (req->r_proc) {
    case NFSPROC_READ:
    case NFSPROC_WRITE:
    case NFSPROC_READDIR:
    case NFSPROC_READDIRPLUS:
        return req->r_settings != req->r_nmp->nm_settings;
    default:
        return false;
    }
}

// The original stays whole for later sends, as only the copy loses its mark. Null if there is no
// memory: the timer, which must not sleep, then tries again at a later run.
mbuf *nfs_copy_request(const nfsrpcreq *req, const socket *so, int how)
{
    mbuf *packet = m_copypacket(req->r_request, how);

    if (packet && so->so_socktype != SOCK_STREAM)
        m_adj(packet, record_mark);
    return packet;
}

// Zero does not mean that the request went out: it may have been left with RQ_RESEND, to be sent
// later.
int nfs_send(nfsrpcreq *req, lwp *l)
{
    nfsmnt *nmp = req->r_nmp;
    socket *so = nmp->nm_sock;

    if (req->r_state & RQ_ABORTED)
        return req->r_error;
    if (!so) {
        req->r_state |= RQ_RESEND;
        return 0;
    }
    // Cleared before sending, not after: publish_socket() may set it meanwhile for a new
    // connection, and that must not be lost.
    req->r_state &= ~RQ_RESEND;
    if (nfs_is_outdated(req))
        return NFSERR_SETTINGS;

    // A connected socket takes no address with a packet, any other needs one.
    const bool has_peer =
        nmp->nm_protoflags & PR_NEEDCONN || read_unlocked(so->so_state) & SS_CONNECTED;
    mbuf *packet = nfs_copy_request(req, so, M_MAYSLEEP);
    const int error =
        packet ? so->so_sendfn(so, {.to = has_peer ? nullptr : server_address(nmp),
                                    .packet = packet,
                                    .flags = nmp->nm_socktype == SOCK_SEQPACKET ? MSG_EOR : 0,
                                    .l = l ? l : curlwp})
               : ENOBUFS;
    if (!error) {
        note_sent(req);
        return 0;
    }
    if (error == ENOBUFS && nmp->nm_socktype == SOCK_DGRAM) {
        req->r_state |= RQ_RESEND;
        return 0;
    }
    if (error != EPIPE && nmp->nm_complaints.allows())
        log(LOG_INFO, "nfs send error %d for %s\n", error, nmp->from_name());
    // The send may have slept, and the timer may have aborted the request in that time. Its reason
    // goes before the socket's error.
    if (req->r_state & RQ_ABORTED)
        return req->r_error;
    // What is too large now would be too large again.
    if (error != EMSGSIZE)
        req->r_state |= RQ_RESEND;
    return is_worth_telling(error) ? error : 0;
}

/* By a signal that the thread lets through, or because its process goes. */
static bool is_interrupted(lwp *l)
{
    constexpr int signals[] = {SIGHUP, SIGINT, SIGQUIT, SIGKILL, SIGTERM};
    sigset_t pending;

    if (l->l_flag & (LW_WEXIT | LW_WCORE))
        return true;
    sigpending1(l, &pending);
    sigminusset(&l->l_sigmask, &pending);
    for (int signal : signals)
        if (sigismember(&pending, signal))
            return true;
    return false;
}

// Zero if the wait may go on. An aborted request has its own reason, which comes first. NMS_PUTOFF
// ends waits on all mounts, signals only those on mounts with NFSMNT_INTR and with a thread to
// ask.
int nfs_sigintr(const nfsmnt *nmp, const nfsrpcreq *req, lwp *l)
{
    if (req && req->r_state & RQ_ABORTED)
        return req->r_error;
    if (nmp->nm_state & NMS_PUTOFF)
        return EINTR;
    return nmp->nm_flag & NFSMNT_INTR && l && is_interrupted(l) ? EINTR : 0;
}

namespace
{
/* A thread's wait for one of the locks. */
class lock_wait
{
public:
    explicit lock_wait(nfsmnt *nmp) : nmp_(nmp), interruptible_(nmp->nm_flag & NFSMNT_INTR) {}

    /*
     * Sleep for some time. EIO: a soft mount waits no longer. A signal only ends the sleep: the
     * caller knows which ones matter.
     */
    int sleep(kcondvar *cv) LETS_GO(nmp_->nm_lock)
    {
        const int error = interruptible_ ? cv_timedwait_sig(cv, &nmp_->nm_lock, 2 * hz)
                                         : cv_timedwait(cv, &nmp_->nm_lock, 2 * hz);
        // A signal that the caller does not care about stays pending and would end every further
        // sleep at once, so the loop would spin. From here on only time and wake-ups end them.
        if (error == EINTR || error == ERESTART)
            interruptible_ = false;
        if (nfs_is_given_up(nmp_))
            return EIO;
        // In clock ticks: 4 tries of 600 timer runs, 5 ticks each, are 12000, or 12 seconds with
        // `hz` at 1000. The unsigned difference below stays right when the clock wraps.
        const unsigned limit = nmp_->nm_maxtries * nmp_->nm_timeout * nfs_ticks;
        return nmp_->nm_flag & NFSMNT_SOFTMNT && getticks() - began_ > limit ? EIO : 0;
    }

private:
    nfsmnt *nmp_;
    unsigned began_ = getticks();
    bool interruptible_;
};
} // namespace

int nfs_sndlock(nfsmnt *nmp, const nfsrpcreq *req)
{
    lock_wait wait(nmp);
    mutex_guard guard(nmp->nm_lock);

    while (nmp->nm_state & NMS_SENDLOCK) {
        if (int error = nfs_sigintr(nmp, req, req->r_caller))
            return error;
        if (int error = wait.sleep(&nmp->nm_sendwait))
            return error;
    }
    // The flag is the lock. `nm_lock` only guards it and is free again on return, so the holder
    // may sleep while it sends. Only who got 0 may call nfs_sndunlock().
    nmp->nm_state |= NMS_SENDLOCK;
    return 0;
}

void nfs_sndunlock(nfsmnt *nmp)
{
    mutex_guard guard(nmp->nm_lock);

    if (!(nmp->nm_state & NMS_SENDLOCK))
        panic("nfs sndunlock");
    nmp->nm_state &= ~NMS_SENDLOCK;
    // One is enough, as only one can take the lock. The others look again after two seconds at the
    // latest.
    cv_signal(&nmp->nm_sendwait);
}

/* Why a thread does not need the receive lock, or cannot have it. */
static int check_receiver(nfsmnt *nmp, const nfsrpcreq *req) REQUIRES(nmp->nm_lock)
{
    if (nmp->nm_state & NMS_UNMOUNTING) {
        cv_signal(&nmp->nm_discwait);
        return EIO;
    }
    // EALREADY is no failure: another thread received the reply. That is looked at before signals,
    // so an answered call is not interrupted.
    return req->r_reply ? EALREADY : nfs_sigintr(nmp, req, req->r_caller);
}

int nfs_rcvlock(nfsmnt *nmp, const nfsrpcreq *req)
{
    lock_wait wait(nmp);
    mutex_guard guard(nmp->nm_lock);

    for (;;) {
        // Checked again after each sleep, and before taking the lock, since whoever held it may
        // have brought this request's reply.
        if (int error = check_receiver(nmp, req))
            return error;
        if (!(nmp->nm_state & NMS_RECVLOCK)) {
            nmp->nm_state |= NMS_RECVLOCK;
            return 0;
        }
        if (int error = wait.sleep(&nmp->nm_recvwait))
            return error;
    }
}

void nfs_rcvunlock(nfsmnt *nmp)
{
    mutex_guard guard(nmp->nm_lock);

    if (!(nmp->nm_state & NMS_RECVLOCK))
        panic("nfs rcvunlock");
    nmp->nm_state &= ~NMS_RECVLOCK;
    /* The holder may have received the replies of several. */
    cv_broadcast(&nmp->nm_recvwait);
}

int nfs_msg(lwp *, const char *server, const char *text)
{
    tprintf(nullptr, "nfs server %s: %s\n", server, text);
    return 0;
}
