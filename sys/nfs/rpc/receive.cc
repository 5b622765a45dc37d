/*
 * Receiving messages. On a connection one follows the other, cut into fragments, each behind a word
 * with its length and a bit that marks the last one. Who reads only half a message has lost the
 * place for all, so the connection is given up then.
 */
#include "abi/errno.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/base/printf.h"
#include "lib/libkern/minmax.h"
#include "nfs/rpc/transport.h"
#include "uvm/uio.h"

static constexpr std::uint32_t longest_message = 65940;
static constexpr std::size_t longest_datagram = 1000000;
static constexpr std::size_t longest_record = 100000000;

static void count_timeout()
{
    nfsstats.timeouts++;
}

/*
 * Nothing came for some seconds. EPIPE: the server had enough time, so the connection is dead. On a
 * soft mount the timer gives up the request instead.
 */
static int check_silence(const nfsrpcreq *req)
{
    const nfsmnt *nmp = req->r_nmp;

    if (req->r_state & RQ_ABORTED)
        return req->r_error;
    if (nmp->nm_flag & NFSMNT_SOFTMNT || req->r_resends < nmp->nm_maxtries)
        return 0;
    count_timeout();
    return EPIPE;
}

/* So many bytes of the stream. EPIPE: it ends before that. `*chain` has what came. */
static int receive_bytes(const nfsrpcreq *req, std::uint32_t length, mbuf **chain)
{
    socket *so = req->r_nmp->nm_sock;
    uio left = {.uio_resid = length};
    mbuf **end = chain;

    *chain = nullptr;
    while (left.uio_resid > 0) {
        const std::size_t before = left.uio_resid;
        int flags = MSG_WAITALL;
        const int error = so->so_recvfn(so, {.uio = &left, .packet = end, .flags = &flags});
        while (*end)
            end = &(*end)->m_next;
        if (error && error != EWOULDBLOCK)
            return error;
        if (left.uio_resid < before)
            continue;
        if (int reason = error ? check_silence(req) : EPIPE)
            return reason;
    }
    return 0;
}

/* The same, and a word about it when the rest is missing. */
static int receive_part(const nfsrpcreq *req, std::uint32_t length, mbuf **chain)
{
    const int error = receive_bytes(req, length, chain);

    if (error && *chain && req->r_nmp->nm_complaints.allows())
        log(LOG_INFO, "short receive (%d/%u) from nfs server %s\n", m_length(*chain), length,
            req->r_nmp->from_name());
    return error;
}

static int receive_record_mark(const nfsrpcreq *req, std::uint32_t *mark)
{
    mbuf *chain;
    const int error = receive_part(req, sizeof(*mark), &chain);

    if (!error) {
        be32 word;
        m_copydata(chain, 0, sizeof(word), &word);
        *mark = word;
    }
    /* Without its start, the rest of a mark is of no use. */
    const bool lost = error && chain;
    m_freem(chain);
    return lost ? EPIPE : error;
}

static int receive_from_stream(const nfsrpcreq *req, mbuf **message)
{
    std::uint32_t mark, total = 0;

    *message = nullptr;
    do {
        if (int error = receive_record_mark(req, &mark))
            return *message ? EPIPE : error;
        const std::uint32_t length = mark & ~NFS_LAST_FRAGMENT;
        if (total + length > longest_message) {
            if (req->r_nmp->nm_complaints.allows())
                log(LOG_ERR, "%s (%u) from nfs server %s\n", "impossible packet length", length,
                    req->r_nmp->from_name());
            return EFBIG;
        }
        mbuf *fragment;
        const int error = receive_part(req, length, &fragment);
        *message = m_add(*message, fragment);
        if (error)
            return EPIPE;
        total += max(length, 1u); /* empty ones come to an end as well */
    } while (!(mark & NFS_LAST_FRAGMENT));
    return 0;
}

/* A datagram, or a record of a connection that keeps them apart. */
static int receive_record(const nfsrpcreq *req, std::size_t most, mbuf **message)
{
    socket *so = req->r_nmp->nm_sock;

    for (;;) {
        uio left = {.uio_resid = most};
        mbuf *control;
        int flags = 0;
        const int error = so->so_recvfn(
            so, {.uio = &left, .packet = message, .control = &control, .flags = &flags});
        m_freem(control);
        if (!error && *message) {
            if (so->so_socktype == SOCK_SEQPACKET && !(flags & MSG_EOR) &&
                req->r_nmp->nm_complaints.allows())
                printf("Egad!!\n");
            return 0;
        }
        if (read_unlocked(so->so_state) & SS_NOMORERECV)
            return EPIPE;
        if (int reason = nfs_sigintr(req->r_nmp, req, req->r_caller))
            return reason;
    }
}

static bool is_to_send(const nfsrpcreq *req)
{
    /* What datagrams lose is the timer's business. */
    return req->r_state & RQ_RESEND && req->r_nmp->nm_socktype != SOCK_DGRAM;
}

static int send_again(nfsrpcreq *req)
{
    if (req->r_resends >= req->r_maxtries)
        return EIO;
    nfsstats.retransmissions++;
    {
        mutex_guard guard(nfs_reqq_lock);
        req->r_ticks = 0;
        req->r_state &= ~RQ_TIMED;
    }
    const int error = nfs_send(req, req->r_caller);
    const bool lost = error == EPIPE || error == EWOULDBLOCK || req->r_state & RQ_RESEND;
    if (!lost)
        return error;
    /* A request that was given up is not sent, and would seem lost on each new connection. */
    return req->r_state & RQ_ABORTED ? req->r_error : nfs_reconnect(req);
}

/* Have a connection, and the request on its way. */
static int be_connected(nfsrpcreq *req)
{
    nfsmnt *nmp = req->r_nmp;

    if (nmp->nm_sock && !is_to_send(req))
        return 0;
    int error = nfs_sndlock(nmp, req);
    if (error)
        return error;
    while (!error && (!nmp->nm_sock || is_to_send(req)))
        error = nmp->nm_sock ? send_again(req) : nfs_reconnect(req);
    nfs_sndunlock(nmp);
    return error;
}

static int connect_again(nfsrpcreq *req)
{
    nfsmnt *nmp = req->r_nmp;

    /* If this thread gives up now, others must not go on in the middle of a message. */
    {
        socket_guard guard(nmp->nm_sock);
        soshutdown(nmp->nm_sock, SHUT_RDWR);
    }
    int error = nfs_sndlock(nmp, req);
    if (error)
        return error;
    error = nfs_reconnect(req);
    nfs_sndunlock(nmp);
    return error;
}

static int receive_message(const nfsrpcreq *req, mbuf **message)
{
    switch (req->r_nmp->nm_socktype) {
    case SOCK_STREAM:
        return receive_from_stream(req, message);
    case SOCK_DGRAM:
        return receive_record(req, longest_datagram, message);
    default:
        return receive_record(req, longest_record, message);
    }
}

int nfs_receive(nfsrpcreq *req, mbuf **message)
{
    for (;;) {
        if (int error = be_connected(req))
            return error;
        int error = receive_message(req, message);
        if (!error)
            return 0;
        *message = m_freem(*message);
        /* The request was given up. */
        if (error == EINTR || error == EIO || error == NFSERR_SETTINGS)
            return error;
        if (error != EPIPE && req->r_nmp->nm_complaints.allows())
            log(LOG_INFO, "receive error %d from nfs server %s\n", error, req->r_nmp->from_name());
        error = connect_again(req);
        if (error)
            return error;
    }
}
