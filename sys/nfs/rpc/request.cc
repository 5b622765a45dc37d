/* nfs_request(): from the arguments of a call to the results in its reply. */
#include "nfs/rpc/request.h"
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/minmax.h"
#include "nfs/node/nfsnode.h"
#include "nfs/rpc/transport.h"
#include "vfs/name/namecache.h"

constinit kmutex nfs_reqq_lock = {};
constinit nfsrpcreq_queue nfs_reqq;

static constexpr int try_later = 10008; /* what the server says while it fetches a tape */

/* The server's numbers for errors are those of the system, as far as both have them. */
static int error_of(std::uint32_t status)
{
    switch (status) {
    case 0:
    case EPERM:
    case ENOENT:
    case EIO:
    case ENXIO:
    case EACCES:
    case EEXIST:
    case EXDEV:
    case ENODEV:
    case ENOTDIR:
    case EISDIR:
    case EFBIG:
    case ENOSPC:
    case EROFS:
    case EMLINK:
    case ETIMEDOUT:
    case ENAMETOOLONG:
    case ENOTEMPTY:
    case EDQUOT:
    case ESTALE:
    case EREMOTE:
    case try_later:
        return int(status);
    case 10004:
        return ENOTSUP;
    case EINVAL:
    case 99:
    case 10001:
    case 10002:
    case 10003:
    case 10005:
    case 10006:
    case 10007:
        return EINVAL;
    default:
        static constinit message_limit limit = {};
        if (limit.allows())
            printf("Invalid rpc error code %d\n", int(status));
        return EINVAL;
    }
}

/*
 * What became of the call: 0, or the server's error with a reply to read on. Where the server did
 * not even try, nothing is left of the reply.
 */
static int read_outcome(nfs_reply *reply)
{
    const rpc_verdict verdict = reply->verdict();
    int error = 0;

    if (verdict.denied)
        error = verdict.status == rpc_mismatch ? EOPNOTSUPP : EACCES;
    else if (verdict.status != 0)
        error = EPROTONOSUPPORT;
    const std::uint32_t status = error ? 0 : reply->word();
    if (reply->error())
        error = reply->error();
    if (!error)
        return error_of(status);
    reply->clear();
    return error;
}

/* The reply tells how fast the server is, and that it can take more. */
static void learn_from_reply(nfsrpcreq *req) REQUIRES(nfs_reqq_lock)
{
    nfsmnt *nmp = req->r_nmp;

    nmp->nm_heard = time_uptime;
    if (nfsrtton)
        nfs_trace(req);
    if (nmp->nm_window <= nmp->nm_inflight) {
        constexpr int step = NFS_WINDOW_UNIT * NFS_WINDOW_UNIT;
        nmp->nm_window += (step + nmp->nm_window / 2) / nmp->nm_window;
        nmp->nm_window = min(nmp->nm_window, NFS_WINDOW_MAX);
    }
    if (req->r_state & RQ_TIMED)
        nfs_learn_round_trip(nmp, req->r_proc, req->r_ticks + 1);
    nmp->nm_backoff = 0;
}

static void land(nfsrpcreq *req) REQUIRES(nfs_reqq_lock)
{
    if (!(req->r_state & RQ_INFLIGHT))
        return;
    req->r_state &= ~RQ_INFLIGHT;
    req->r_nmp->nm_inflight -= NFS_WINDOW_UNIT;
}

/* Give a message to the request that waits for it. */
static void deliver_reply(nfsmnt *nmp, mbuf *message)
{
    be32 header[2]; /* the transaction, and what kind of message this is */

    if (!message || m_length(message) < int(sizeof(header))) {
        m_freem(message);
        return;
    }
    m_copydata(message, 0, sizeof(header), header);
    if (header[1] != rpc_reply) {
        nfsstats.invalid_replies++;
        m_freem(message);
        return;
    }
    mutex_guard guard(nfs_reqq_lock);
    for (nfsrpcreq &req : nfs_reqq) {
        if (req.r_nmp == nmp && req.r_txid == header[0] && !req.r_reply) {
            learn_from_reply(&req);
            land(&req);
            req.r_reply = message;
            return;
        }
    }
    nfsstats.unexpected_replies++;
    m_freem(message);
}

/* While the thread is in the socket, the mount cannot go. */
static int receive_for(nfsrpcreq *req, mbuf **message)
{
    nfsmnt *nmp = req->r_nmp;
    {
        mutex_guard guard(nmp->nm_lock);
        nmp->nm_rcvwaiters++;
    }
    const int error = nfs_receive(req, message);
    mutex_guard guard(nmp->nm_lock);
    nmp->nm_rcvwaiters--;
    cv_signal(&nmp->nm_discwait);
    return error;
}

/* Until the reply is there, read those of others as well, unless another thread does. */
static int await_reply(nfsrpcreq *req)
{
    nfsmnt *nmp = req->r_nmp;

    while (!req->r_reply) {
        mbuf *message;
        int error = nfs_rcvlock(nmp, req);
        if (error)
            return error == EALREADY ? 0 : error;
        error = receive_for(req, &message);
        if (!error)
            deliver_reply(nmp, message);
        nfs_rcvunlock(nmp);
        if (error)
            return error;
    }
    return 0;
}

static void enqueue_request(nfsrpcreq *req)
{
    const nfsmnt *nmp = req->r_nmp;

    req->r_maxtries = nmp->nm_flag & NFSMNT_SOFTMNT ? nmp->nm_maxtries : NFS_MAX_RESENDS + 1;
    req->r_ticks = 0;
    req->r_resends = 0;
    req->r_reply = nullptr;
    req->r_state &= 0;
    if (nfs_proct[req->r_proc] > 0)
        req->r_state |= RQ_TIMED;
    nfsstats.requests++;
    {
        mutex_guard guard(nfs_reqq_lock);
        if (req->r_nmp->nm_inflight == 0)
            req->r_nmp->nm_heard = time_uptime;
        nfs_reqq.push_back(req);
    }
    nfs_timer_start();
}

static void dequeue_request(nfsrpcreq *req)
{
    mutex_guard guard(nfs_reqq_lock);

    nfs_reqq.remove(req);
    land(req);
}

/* Datagrams wait while many are on the way. The timer sends them. */
static bool leave_to_timer(nfsrpcreq *req)
{
    const nfsmnt *nmp = req->r_nmp;
    mutex_guard guard(nfs_reqq_lock);

    if (nmp->nm_socktype != SOCK_DGRAM || nmp->nm_flag & NFSMNT_FIXEDRTO ||
        nmp->nm_inflight < nmp->nm_window)
        return false;
    req->r_ticks = -1;
    return true;
}

static int send_at_once(nfsrpcreq *req)
{
    nfsmnt *nmp = req->r_nmp;

    if (leave_to_timer(req))
        return 0;
    int error = nfs_sndlock(nmp, req);
    if (error)
        return error;
    error = nfs_send(req, req->r_caller);
    nfs_sndunlock(nmp);
    /* Who waits for the reply sends the request again. */
    return error == EPIPE || error == EWOULDBLOCK ? 0 : error;
}

/* Send the request and have the reply, whatever it says. */
static int exchange_request(nfsrpcreq *req, nfs_reply *reply)
{
    const nfsmnt *nmp = req->r_nmp;

    if (nfs_is_given_up(nmp))
        return EIO;
    nanouptime(&reply->asked);
    enqueue_request(req);
    int error = send_at_once(req);
    if (!error)
        error = await_reply(req);
    dequeue_request(req);
    if (!req->r_reply)
        return error;

    if (req->r_state & RQ_WARNED)
        nfs_msg(req->r_caller, nmp->from_name(), "is alive again");
    reply->begin(req->r_reply);
    reply->repeated =
        req->r_state & RQ_RESENT || (nmp->nm_socktype == SOCK_DGRAM && req->r_resends > 0);
    reply->skip(8); /* by which the request was found */
    return 0;
}

void nfs_renewxid(nfsrpcreq *req)
{
    req->r_txid = nfs_getxid();
    mtod<aligned_be32>(req->r_request)[1] = req->r_txid;
}

static void build_request(nfsrpcreq *req, const nfs_identity &who, mbuf *arguments)
{
    mbuf *m = nfsm_rpchead({who, req->r_nmp->version3(), req->r_proc}, arguments, &req->r_txid);
    const std::uint32_t mark = NFS_LAST_FRAGMENT | std::uint32_t(m->m_pkthdr.len);

    req->r_request = m_add_header(m, sizeof(mark));
    *mtod<aligned_be32>(req->r_request) = mark;
}

static int pause_for(const nfsrpcreq *req, int seconds, time_t began)
{
    const time_t until = time_uptime + seconds;

    while (time_uptime < until) {
        kpause("nfstrylater", false, hz, nullptr);
        nfs_lose_patience(req->r_nmp, began);
        if (req->r_nmp->nm_state & NMS_FORCEGONE)
            return EIO;
        if (int error = nfs_sigintr(req->r_nmp, nullptr, req->r_caller))
            return error;
    }
    return 0;
}

/* Call with one identity, as often as the server wants to be asked later. */
static int call_as(const nfs_identity &who, nfsrpcreq *req, mbuf *arguments, nfs_reply *reply)
{
    constexpr int longest_pause = 60;
    const time_t began = time_uptime;
    int error;

    build_request(req, who, arguments);
    for (int pause = 1;; pause = min(2 * pause, longest_pause)) {
        error = exchange_request(req, reply);
        if (!error)
            error = read_outcome(reply);
        if (error != try_later)
            break;
        reply->clear();
        error = pause_for(req, pause, began);
        if (error)
            break;
        nfs_renewxid(req);
    }
    m_freem(req->r_request);
    return error;
}

static nfs_identity identity_of(const nfsmnt *nmp, const kauth_cred *cred)
{
    if (cred == NOCRED || cred == FSCRED)
        cred = cred0;
    return {kauth_cred_geteuid(cred), kauth_cred_getegid(cred), cred,
            min(int(kauth_cred_ngroups(cred)), nmp->nm_maxgroups)};
}

/*
 * Data moves when nobody is there whom the server would allow it: a file was opened before its mode
 * changed, or its pages are written much later. Mostly the owner may do that.
 */
static bool may_be_owner(const nfsnode *np, nfs_procedure procedure, const nfs_identity &who)
{
    const bool moves_data =
        procedure == NFSPROC_READ || procedure == NFSPROC_WRITE || procedure == NFSPROC_COMMIT;
    return moves_data && (np->n_vattr->va_uid != who.uid || np->n_vattr->va_gid != who.gid);
}

/* As the caller or as the owner: first what worked last, and if the server refuses, the other. */
static int call_as_either(const nfs_identity &caller, nfsnode *np, nfsrpcreq *req, mbuf *arguments,
                          nfs_reply *reply)
{
    const nfs_identity owner = {np->n_vattr->va_uid, np->n_vattr->va_gid, nullptr, 0};
    const bool as_caller = np->n_flag & NCALLERCRED;
    mbuf *copy = m_copym(arguments, 0, M_COPYALL, M_MAYSLEEP);

    int error = call_as(as_caller ? caller : owner, req, arguments, reply);
    if (error != EACCES || !*reply) {
        m_freem(copy);
        return error;
    }
    reply->clear();
    if (!copy)
        return ENOMEM;
    error = call_as(as_caller ? owner : caller, req, copy, reply);
    if (!error && as_caller)
        np->n_flag &= ~NCALLERCRED;
    else if (!error)
        np->n_flag |= NCALLERCRED;
    return error;
}

int nfs_request(nfs_call &call, kauth_cred *cred, lwp *caller, nfs_reply *reply)
{
    nfsnode *np = call.node();
    vnode *vp = NFSTOV(np);
    nfsmnt *nmp = VFSTONFS(vp->v_mount);
    nfsrpcreq req = {.r_nmp = nmp,
                     .r_proc = call.procedure(),
                     .r_caller = caller,
                     .r_settings = call.settings()};
    const nfs_identity who = identity_of(nmp, cred);

    if (call.error())
        return call.error();
    mbuf *arguments = call.take_arguments();

    const int error = may_be_owner(np, req.r_proc, who)
                          ? call_as_either(who, np, &req, arguments, reply)
                          : call_as(who, &req, arguments, reply);
    if (error == ESTALE && *reply)
        cache_purge1(vp, nullptr, 0, PURGE_PARENTS | PURGE_CHILDREN);
    if (error && !nmp->version3())
        reply->clear();
    return error;
}

static constinit kmutex nfs_mutex = {};
static constinit int nfs_refcount GUARDED_BY(nfs_mutex) = 0;

void nfs_init()
{
    mutex_guard guard(nfs_mutex);

    if (nfs_refcount++ > 0)
        return;
    mutex_init(&nfs_reqq_lock, MUTEX_DEFAULT, IPL_NONE);
    nfs_timer_init();
}

void nfs_fini()
{
    mutex_guard guard(nfs_mutex);

    if (--nfs_refcount > 0)
        return;
    nfs_timer_fini();
    mutex_destroy(&nfs_reqq_lock);
}
