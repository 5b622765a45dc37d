/*
 * The retransmit timer. It runs while there are requests, and notices which of them wait for longer
 * than the server usually takes. Datagrams are sent again then; a connection does that itself, and
 * whoever receives from it learns from `r_resends` that the server is silent.
 */
#include "abi/errno.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/base/evcnt.h"
#include "kern/base/system.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/timer/callout.h"
#include "lib/libkern/minmax.h"
#include "nfs/rpc/transport.h"

static constinit callout nfs_timer_ch = {};
static constinit kmutex nfs_timer_lock = {};

static constinit evcnt nfs_timer_ev = {.ev_group = "nfs", .ev_name = "timer"};
static constinit evcnt nfs_timer_start_ev = {.ev_group = "nfs", .ev_name = "timer start"};
static constinit evcnt nfs_timer_stop_ev = {.ev_group = "nfs", .ev_name = "timer stop"};
static constexpr evcnt *counters[] = {&nfs_timer_ev, &nfs_timer_start_ev, &nfs_timer_stop_ev};

constinit int nfs_ticks = 0;

/* After so many time-outs in a row, the next one takes so many times as long. */
static constexpr int most_timeouts = 8;
static constexpr int nfs_backoff[most_timeouts] = {2, 4, 8, 16, 32, 64, 128, 256};

/* In seconds, while others wait. */
static constexpr time_t longest_silence = 10;

int nfs_timeout_of(const nfsmnt *nmp, nfs_procedure procedure)
{
    const int rtt_class = nfs_proct[procedure];
    int timeout = nmp->nm_timeout;

    /*
     * On a connection nothing gets lost, so a server that is slow for once is no reason to hurry.
     */
    if (nmp->nm_socktype == SOCK_DGRAM && !(nmp->nm_flag & NFSMNT_FIXEDRTO) && rtt_class > 0) {
        const int average = nmp->nm_rttavg[rtt_class - 1];
        const int deviation = nmp->nm_rttdev[rtt_class - 1];
        timeout = rtt_class <= 2 ? ((((average + 3) >> 2) + deviation + 1) >> 1)
                                 : ((average + 7) >> 3) + deviation + 1;
    }
    if (nmp->nm_backoff > 0)
        timeout *= nfs_backoff[nmp->nm_backoff - 1];
    return min(timeout, 60 * nfs_ticks_a_second());
}

void nfs_learn_round_trip(nfsmnt *nmp, nfs_procedure procedure, int ticks)
{
    const int rtt_class = nfs_proct[procedure];
    if (rtt_class == 0)
        return;
    int *average = &nmp->nm_rttavg[rtt_class - 1];
    int *deviation = &nmp->nm_rttdev[rtt_class - 1];
    const int error = ticks - (*average >> 3);

    *average += error;
    *deviation += (error < 0 ? -error : error) - (*deviation >> 2);
}

static void abort_request(nfsrpcreq *req, int error) REQUIRES(nfs_reqq_lock)
{
    req->r_state |= RQ_ABORTED;
    req->r_error = error;
}

/* Nobody answers the last calls of a mount that is to go. Its threads must not wait any longer. */
static void give_up_mount(nfsmnt *nmp) REQUIRES(nfs_reqq_lock)
{
    for (nfsrpcreq &req : nfs_reqq)
        if (req.r_nmp == nmp)
            abort_request(&req, EIO);
    if (socket *so = nmp->nm_sock) {
        socket_guard guard(so);
        socantsendmore(so);
        socantrcvmore(so);
    }
    mutex_guard guard(nmp->nm_lock);
    nmp->nm_state |= NMS_GIVENUP;
    cv_broadcast(&nmp->nm_recvwait);
    cv_broadcast(&nmp->nm_sendwait);
}

/* What was to be written stays dirty, as after a signal. */
static void put_off_calls(nfsmnt *nmp)
{
    mutex_guard guard(nmp->nm_lock);

    nmp->nm_state |= NMS_PUTOFF;
    cv_broadcast(&nmp->nm_recvwait);
    cv_broadcast(&nmp->nm_sendwait);
}

static void count_datagram(nfsrpcreq *req) REQUIRES(nfs_reqq_lock)
{
    nfsmnt *nmp = req->r_nmp;

    req->r_ticks = 0;
    req->r_state &= ~RQ_RESEND;
    if (!(req->r_state & RQ_INFLIGHT)) {
        req->r_state |= RQ_INFLIGHT;
        nmp->nm_inflight += NFS_WINDOW_UNIT;
        return;
    }
    req->r_state &= ~RQ_TIMED;
    req->r_resends = min(req->r_resends + 1, NFS_MAX_RESENDS);
    nmp->nm_window = max(nmp->nm_window / 2, NFS_WINDOW_UNIT);
    nfsstats.retransmissions++;
}

/* If it cannot go now, it will at one of the next runs. */
static void send_datagram(nfsrpcreq *req) REQUIRES(nfs_reqq_lock)
{
    nfsmnt *nmp = req->r_nmp;
    socket *so = nmp->nm_sock;

    req->r_ticks = -1;
    if (nfs_is_outdated(req))
        return abort_request(req, NFSERR_SETTINGS);
    if (!so || (!(nmp->nm_flag & NFSMNT_FIXEDRTO) && !(req->r_state & RQ_INFLIGHT) &&
                nmp->nm_inflight >= nmp->nm_window))
        return;

    socket_guard guard(so);
    if (so->so_state & SS_NOMORESEND || sbfreespace(&so->so_snd) < req->r_request->m_pkthdr.len)
        return;
    mbuf *packet = nfs_copy_request(req, so, M_NOSLEEP);
    if (!packet)
        return;
    const sockaddr *to = so->so_state & SS_CONNECTED ? nullptr : mtod<sockaddr>(nmp->nm_srvaddr);
    const int error = so->so_proto->pr_usrreqs->pr_send(so, packet, to, nullptr, &lwp0);
    if (!error)
        count_datagram(req);
    else if (error != EINTR && error != ERESTART && error != EWOULDBLOCK)
        so->so_lasterror = 0;
}

/* The request waits for longer than usual, or could not be sent yet. */
static void retransmit(nfsrpcreq *req) REQUIRES(nfs_reqq_lock)
{
    nfsmnt *nmp = req->r_nmp;

    if (!(req->r_state & RQ_WARNED) && req->r_resends > nmp->nm_deadafter) {
        nfs_msg(req->r_caller, nmp->from_name(), "not responding");
        req->r_state |= RQ_WARNED;
    }
    if (req->r_resends >= req->r_maxtries) {
        nfsstats.timeouts++;
        abort_request(req, EIO);
    } else if (nmp->nm_socktype == SOCK_DGRAM) {
        send_datagram(req);
    } else {
        req->r_resends = min(req->r_resends + 1, NFS_MAX_RESENDS);
    }
}

/* For a suspended mount to resume, or for the system to stop. */
static bool others_wait_for(const nfsmnt *nmp)
{
    return nmp->nm_state & NMS_SUSPENDED || (doing_shutdown && !(nmp->nm_state & NMS_FORCEGONE));
}

void nfs_lose_patience(nfsmnt *nmp, time_t since)
{
    if (time_uptime - since <= longest_silence)
        return;
    mutex_guard guard(nfs_reqq_lock);
    if (nmp->nm_state & NMS_FORCEGONE)
        give_up_mount(nmp);
    else if (others_wait_for(nmp))
        put_off_calls(nmp);
}

static void look_at_request(nfsrpcreq *req) REQUIRES(nfs_reqq_lock)
{
    nfsmnt *nmp = req->r_nmp;

    if (req->r_reply || req->r_state & RQ_ABORTED)
        return;
    if (others_wait_for(nmp) && time_uptime - nmp->nm_heard > longest_silence)
        put_off_calls(nmp);
    if (int error = nfs_sigintr(nmp, nullptr, req->r_caller))
        return abort_request(req, error);
    if (req->r_ticks >= 0) {
        req->r_ticks++;
        if (req->r_ticks > 2 * nfs_ticks_a_second() && nmp->nm_state & NMS_FORCEGONE)
            return give_up_mount(nmp);
        if (req->r_ticks <= nfs_timeout_of(nmp, req->r_proc))
            return;
        nmp->nm_backoff = min(nmp->nm_backoff + 1, most_timeouts);
    }
    retransmit(req);
}

void nfs_timer(void *)
{
    nfs_timer_ev.ev_count++;
    mutex_guard guard(nfs_reqq_lock);

    for (nfsrpcreq &req : nfs_reqq)
        look_at_request(&req);
    if (nfs_reqq.empty())
        nfs_timer_stop_ev.ev_count++;
    else
        callout_schedule(&nfs_timer_ch, nfs_ticks);
}

void nfs_timer_start()
{
    mutex_guard guard(nfs_timer_lock);

    if (callout_pending(&nfs_timer_ch))
        return;
    nfs_timer_start_ev.ev_count++;
    callout_schedule(&nfs_timer_ch, nfs_ticks);
}

void nfs_timer_init()
{
    nfs_ticks = max(1, (hz * 5 + 500) / 1000);
    mutex_init(&nfs_timer_lock, MUTEX_DEFAULT, IPL_NONE);
    callout_init(&nfs_timer_ch, CALLOUT_MPSAFE);
    callout_setfunc(&nfs_timer_ch, nfs_timer, nullptr);
    for (evcnt *counter : counters)
        evcnt_attach_static(counter);
}

void nfs_timer_fini()
{
    callout_halt(&nfs_timer_ch, nullptr);
    callout_destroy(&nfs_timer_ch);
    mutex_destroy(&nfs_timer_lock);
    for (evcnt *counter : counters)
        evcnt_detach(counter);
}
