/*
 * soreceive(): from the socket's buffer to the program.
 *
 * The buffer is in order whenever the socket is unlocked, as the protocol may append to it. What
 * was read of a record is gone from it; the turn to read keeps others away from the rest.
 */
#include "abi/errno.h"
#include "abi/fcntl.h"
#include "abi/socket.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "io/socket/records.h"
#include "io/socket/transfer.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"

namespace
{
struct incoming {
    socket *so;
    const receive_request &request;
    int flags;         /* those of the call, and what it will be told */
    unsigned restarts; /* when the call began */
    bool atomic;
    bool messages; /* control messages came */
    bool begun;    /* something of the record has been read */
    bool ended;    /* nothing of the record is left */
    std::optional<spl_guard> network_waits;
};
} // namespace

static bool never_waits(const incoming &in) REQUIRES(lock_of(in.so))
{
    return in.so->so_state & SS_NONBLOCK || in.flags & (MSG_DONTWAIT | MSG_FDNONBLOCK);
}

static bool has_end(const mbuf *m)
{
    for (; m; m = m->m_next)
        if (m->m_type == MT_OOBDATA || m->m_flags & M_EOR)
            return true;
    return false;
}

/* A writer who shares the lock: until this socket's buffer has more room, nothing more comes. */
static bool has_waiting_writer(const socket *so) REQUIRES(lock_of(so))
{
    const sockbuf *peers = so->so_snd.sb_peer;
    return peers && cv_has_waiters(&peers->sb_so->so_snd.sb_cv);
}

/* Who wants to look at all of it before taking any has to wait for that here. */
static bool is_enough(const incoming &in) REQUIRES(lock_of(in.so))
{
    constexpr int LOOK_AT_ALL = MSG_PEEK | MSG_WAITALL;
    const socket *so = in.so;
    const sockbuf *sb = &so->so_rcv;
    const bool patient =
        (in.flags & LOOK_AT_ALL) == LOOK_AT_ALL && sbfreespace(sb) > 0 && !never_waits(in);

    if (sb->sb_cc >= in.request.uio->uio_resid || (sb->sb_cc >= sb->sb_lowwater && !patient))
        return true;
    return in.atomic || sb->sb_mb->m_nextpkt || so->so_lasterror || so->so_recverror ||
           so->so_state & SS_NOMORERECV || in.flags & MSG_DONTWAIT || has_waiting_writer(so) ||
           has_end(sb->sb_mb);
}

/* Why an empty buffer is not worth waiting for; `*ended` tells that nothing will come. */
static int check_state(const incoming &in, bool *ended) REQUIRES(lock_of(in.so))
{
    socket *so = in.so;

    if (so->so_lasterror)
        return take_error(&so->so_lasterror, in.flags);
    if (so->so_recverror)
        return take_error(&so->so_recverror, in.flags);
    *ended = so->so_state & SS_NOMORERECV;
    if (*ended)
        return 0;
    if (!(so->so_state & (SS_CONNECTED | SS_CONNECTING)) && so->so_proto->pr_flags & PR_NEEDCONN)
        return ENOTCONN;
    *ended = in.request.uio->uio_resid == 0;
    return !*ended && never_waits(in) ? EWOULDBLOCK : 0;
}

/*
 * Have the turn to read, with something to read, unless the buffer is empty because that is all.
 * The turn is given up while the thread sleeps, and when this fails.
 */
static int await_record(incoming &in) LETS_GO(lock_of(in.so))
{
    sockbuf *sb = &in.so->so_rcv;

    for (;;) {
        int error = sblock(sb, in.flags & MSG_DONTWAIT ? M_NOSLEEP : M_MAYSLEEP);
        if (error)
            return error;
        if (sb->sb_mb) {
            if (is_enough(in))
                return 0;
            error = never_waits(in) ? EWOULDBLOCK : 0;
        } else {
            bool ended = false;
            if (sb->sb_cc != 0)
                panic("receive 1");
            error = check_state(in, &ended);
            if (ended)
                return 0;
        }
        sbunlock(sb);
        if (error)
            return error;
        if (has_to_leave(in.so, in.restarts))
            return ERESTART;
        error = sbwait(sb);
        if (error)
            return error;
    }
}

/* Take the first packet buffer of the record out of the socket's. */
static mbuf *take_first(incoming &in) REQUIRES(lock_of(in.so))
{
    sockbuf *sb = &in.so->so_rcv;
    mbuf *m = sb->sb_mb;

    sbuncharge(sb, m);
    in.begun = true;
    in.ended = !m->m_next;
    sb->sb_mb = m->m_next;
    sbsync(sb, m->m_nextpkt);
    m->m_next = nullptr;
    m->m_nextpkt = nullptr;
    return m;
}

static void take_address(incoming &in) REQUIRES(lock_of(in.so))
{
    KASSERT_TEXT(in.so->so_rcv.sb_mb->m_type == MT_SONAME, "m->m_type == MT_SONAME");
    mbuf *m = take_first(in);
    if (in.request.address)
        *in.request.address = m;
    else
        m_free(m);
}

/* Rights become descriptors of the receiver, or are given up, with the socket unlocked. */
static int convert_rights(const incoming &in, mbuf *message) LETS_GO(lock_of(in.so))
{
    const domain *dom = in.so->so_proto->pr_domain;
    int error = 0;

    solockrelease(in.so);
    if (!in.request.control) {
        if (dom->dom_dispose)
            dom->dom_dispose(message);
    } else if (dom->dom_externalize) {
        const int flags = in.flags & MSG_CMSG_CLOEXEC ? O_CLOEXEC : 0;
        error = dom->dom_externalize(message, curlwp, flags);
    }
    solockacquire(in.so);
    return error;
}

static bool has_rights(const mbuf *message)
{
    return mtod<cmsghdr>(message)->cmsg_type == SCM_RIGHTS;
}

static int take_control(incoming &in) LETS_GO(lock_of(in.so))
{
    mbuf **end = in.request.control;
    int error = 0;

    while (!in.ended && in.so->so_rcv.sb_mb->m_type == MT_CONTROL) {
        mbuf *message = take_first(in);
        in.messages = true;
        if (has_rights(message)) {
            if (int failure = convert_rights(in, message))
                error = failure;
        }
        if (end) {
            *end = message;
            end = &message->m_next;
        } else {
            in.flags |= MSG_CTRUNC;
            m_free(message);
        }
    }
    return error;
}

/* Urgent data and other data are not read together, nor what lies behind control messages. */
static bool is_data(const mbuf *m, bool urgent)
{
    if ((m->m_type == MT_OOBDATA) != urgent || m->m_type == MT_CONTROL)
        return false;
    if (m->m_type != MT_DATA && m->m_type != MT_HEADER && m->m_type != MT_OOBDATA)
        panic("%s: m_type=%d", "soreceive", m->m_type);
    return true;
}

/* Reading stops before the urgent byte. */
static unsigned bytes_to_read(const incoming &in, const mbuf *m, unsigned before_mark)
    REQUIRES(lock_of(in.so))
{
    const unsigned length = min<std::size_t>(in.request.uio->uio_resid, m->m_len);
    return in.so->so_markdist ? min(length, before_mark) : length;
}

static bool reaches_mark(socket *so, unsigned length) REQUIRES(lock_of(so))
{
    if (so->so_markdist == 0) {
        so->so_state &= ~SS_URGENTPOLL;
        return false;
    }
    so->so_markdist -= length;
    if (so->so_markdist > 0)
        return false;
    so->so_state |= SS_ATMARK;
    return true;
}

/* The first bytes of the first packet buffer, for who wants packet buffers. */
static mbuf *copy_start(socket *so, unsigned length) LETS_GO(lock_of(so))
{
    mbuf *m = so->so_rcv.sb_mb;
    mbuf *copy = m_copym(m, 0, length, M_NOSLEEP);

    if (!copy) {
        solockrelease(so);
        copy = m_copym(m, 0, length, M_MAYSLEEP);
        solockacquire(so);
    }
    return copy;
}

/* These bytes were read. A packet buffer of which nothing is left goes to the caller. */
static mbuf *consume_received(incoming &in, unsigned length) REQUIRES(lock_of(in.so))
{
    sockbuf *sb = &in.so->so_rcv;
    mbuf *m = sb->sb_mb;

    /* What arrived meanwhile may stand behind them. */
    if (length == unsigned(m->m_len)) {
        in.flags |= m->m_flags & M_EOR ? MSG_EOR : 0;
        return take_first(in);
    }
    in.begun = true;
    m->m_data += length;
    m->m_len -= length;
    sb->sb_cc -= length;
    return nullptr;
}

static int copy_out(incoming &in, unsigned length) LETS_GO(lock_of(in.so))
{
    if (int error = uiomove_locked(in.so, in.so->so_rcv.sb_mb->m_data, length, in.request.uio))
        return error;
    if (mbuf *read = consume_received(in, length))
        m_free(read);
    return 0;
}

static int hand_out(incoming &in, unsigned length, mbuf ***end) LETS_GO(lock_of(in.so))
{
    mbuf *part = nullptr;

    if (length < unsigned(in.so->so_rcv.sb_mb->m_len)) {
        part = copy_start(in.so, length);
        if (!part)
            return ENOBUFS;
    }
    mbuf *whole = consume_received(in, length);
    mbuf *m = whole ? whole : part;
    /* The header of a packet that became part of a stream. */
    if (!in.atomic && m->m_flags & M_PKTHDR)
        m_remove_pkthdr(m);
    in.request.uio->uio_resid -= length;
    **end = m;
    *end = &m->m_next;
    return 0;
}

static void tell_protocol(incoming &in) REQUIRES(lock_of(in.so))
{
    const protosw *pr = in.so->so_proto;

    if (!(pr->pr_flags & PR_RCVDNOTE) || !in.so->so_pcb)
        return;
    hold_network_back(in.so, &in.network_waits);
    pr->pr_usrreqs->pr_rcvd(in.so, in.flags, curlwp);
}

/* MSG_WAITALL: the buffer is empty and the caller wants more. If none comes, `ended` stays. */
static void await_more(incoming &in) LETS_GO(lock_of(in.so))
{
    const socket *so = in.so;
    sockbuf *sb = &in.so->so_rcv;

    while (!sb->sb_mb) {
        if (so->so_lasterror || so->so_recverror || so->so_state & SS_NOMORERECV || never_waits(in))
            return;
        tell_protocol(in);
        if (has_to_leave(so, in.restarts) || sbwait(sb) != 0)
            return;
        /* Two long calls that wake each other would always be more urgent than all programs. */
        solockrelease(in.so);
        end_part_of_call();
        solockacquire(in.so);
    }
    in.ended = false;
}

static int take_data(incoming &in) LETS_GO(lock_of(in.so))
{
    socket *so = in.so;
    const uio *uio = in.request.uio;
    mbuf **end = in.request.packet;
    const bool urgent = !in.ended && so->so_rcv.sb_mb->m_type == MT_OOBDATA;

    if (urgent)
        in.flags |= MSG_OOB;
    while (!in.ended && uio->uio_resid > 0) {
        const mbuf *m = so->so_rcv.sb_mb;
        if (!is_data(m, urgent))
            break;
        so->so_state &= ~SS_ATMARK;
        const unsigned length = bytes_to_read(in, m, so->so_markdist);
        if (int error = end ? hand_out(in, length, &end) : copy_out(in, length))
            return error;
        /* A message ends with its last packet buffer, whichever bears the mark. */
        if (reaches_mark(so, length) || (in.flags & MSG_EOR && !in.atomic))
            break;
        if (in.ended && uio->uio_resid > 0 && in.flags & MSG_WAITALL && !in.atomic &&
            !so->so_rcv.sb_mb)
            await_more(in);
    }
    return 0;
}

static int take_record(incoming &in) LETS_GO(lock_of(in.so))
{
    sockbuf *sb = &in.so->so_rcv;

    if (in.so->so_proto->pr_flags & PR_WITHADDR)
        take_address(in);
    int error = take_control(in);
    if (!error)
        error = take_data(in);
    if (!in.ended && in.atomic && (!error || in.begun)) {
        in.flags |= MSG_TRUNC;
        sbdroprecord(sb);
    }
    tell_protocol(in);
    return error;
}

/* Copies of all that is not data. Rights are somebody's only once they have been received. */
static mbuf *peek_head(incoming &in) REQUIRES(lock_of(in.so))
{
    mbuf *m = in.so->so_rcv.sb_mb;
    mbuf **end = in.request.control;

    if (in.so->so_proto->pr_flags & PR_WITHADDR) {
        KASSERT(m->m_type == MT_SONAME);
        if (in.request.address)
            *in.request.address = m_copym(m, 0, m->m_len, M_NOSLEEP);
        m = m->m_next;
    }
    for (; m && m->m_type == MT_CONTROL; m = m->m_next) {
        in.messages = true;
        if (!end)
            continue;
        mbuf *copy = has_rights(m) ? nullptr : m_copym(m, 0, m->m_len, M_NOSLEEP);
        if (copy) {
            *end = copy;
            end = &copy->m_next;
        } else {
            in.flags |= MSG_CTRUNC;
        }
    }
    return m;
}

static int peek_record(incoming &in) LETS_GO(lock_of(in.so))
{
    const socket *so = in.so;
    uio *uio = in.request.uio;
    mbuf *m = peek_head(in);
    const bool urgent = m && m->m_type == MT_OOBDATA;
    unsigned before_mark = so->so_markdist;

    if (urgent)
        in.flags |= MSG_OOB;
    while (m && uio->uio_resid > 0 && is_data(m, urgent)) {
        const unsigned length = bytes_to_read(in, m, before_mark);
        if (int error = uiomove_locked(in.so, m->m_data, length, uio))
            return error;
        before_mark -= length;
        if (length < unsigned(m->m_len) || (so->so_markdist && before_mark == 0))
            break;
        in.flags |= m->m_flags & M_EOR ? MSG_EOR : 0;
        m = m->m_next;
    }
    if (m && in.atomic)
        in.flags |= MSG_TRUNC;
    return 0;
}

/* Urgent data that does not stand among the rest. */
static int receive_urgent(socket *so, const receive_request &request, int flags)
{
    uio *uio = request.uio;
    mbuf *m = m_get(M_MAYSLEEP, MT_DATA);

    if (!m)
        return ENOBUFS;
    solockacquire(so);
    int error = so->so_proto->pr_usrreqs->pr_recvoob(so, m, flags & MSG_PEEK);
    solockrelease(so);
    while (m && !error && uio->uio_resid > 0) {
        error = uiomove(m->m_data, min<std::size_t>(uio->uio_resid, m->m_len), uio);
        m = m_free(m);
    }
    m_freem(m);
    return error;
}

/* A stream had nothing but an empty piece, which is no reason to return. */
static bool got_nothing(const incoming &in, std::size_t wanted) REQUIRES(lock_of(in.so))
{
    return wanted > 0 && in.request.uio->uio_resid == wanted && !in.atomic && !in.messages &&
           !(in.flags & MSG_EOR) && !(in.so->so_state & SS_NOMORERECV);
}

int soreceive(socket *so, const receive_request &request)
{
    incoming in = {
        .so = so,
        .request = request,
        .flags = request.flags ? *request.flags & ~MSG_EOR : 0,
        .atomic = (so->so_proto->pr_flags & PR_RECORDS) != 0,
    };
    const std::size_t wanted = request.uio->uio_resid;
    int error;

    if (request.address)
        *request.address = nullptr;
    if (request.control)
        *request.control = nullptr;
    if (request.packet)
        *request.packet = nullptr;
    if (in.flags & MSG_OOB)
        return receive_urgent(so, request, in.flags);

    solockacquire(so);
    in.restarts = so->so_restarts;
    do {
        error = await_record(in);
        if (error)
            break;
        const bool nothing_more = !so->so_rcv.sb_mb;
        if (!nothing_more) {
            curlwp->l_ru.ru_msgrcv++;
            error = in.flags & MSG_PEEK ? peek_record(in) : take_record(in);
        }
        sbunlock(&so->so_rcv);
        if (nothing_more)
            break;
    } while (!error && got_nothing(in, wanted));
    solockrelease(so);
    if (request.flags)
        *request.flags |= in.flags;
    if (error != ERESTART)
        curlwp->l_stoppedwait = nullptr;
    return error;
}
