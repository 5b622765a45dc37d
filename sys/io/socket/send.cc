/* sosend(): from a program's memory, or as a ready packet, to the protocol. */
#include "abi/errno.h"
#include "abi/socket.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "io/socket/loan.h"
#include "io/socket/transfer.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include <climits>
#include <utility>

namespace
{
struct outgoing {
    socket *so;
    const send_request &request;
    std::size_t resid; /* bytes that have not been handed to the protocol */
    std::size_t clen;  /* bytes of the control messages */
    mbuf *top;         /* the next ones to go */
    mbuf *control;
    unsigned restarts;
    bool atomic; /* all at once, or not at all */
    bool taken;  /* the peer has taken the rest from here */
    std::optional<spl_guard> network_waits;
};
} // namespace

static int check_state(const outgoing &out) REQUIRES(lock_of(out.so))
{
    socket *so = out.so;

    if (so->so_state & SS_NOMORESEND)
        return EPIPE;
    if (so->so_lasterror)
        return take_error(&so->so_lasterror, out.request.flags);
    if (so->so_state & SS_CONNECTED)
        return 0;
    if (so->so_proto->pr_flags & PR_NEEDCONN)
        return out.resid == 0 && out.clen > 0 ? 0 : ENOTCONN;
    return out.request.to ? 0 : EDESTADDRREQ;
}

static long room_for(const outgoing &out) REQUIRES(lock_of(out.so))
{
    const sockbuf *sb = &out.so->so_snd;

    if (out.request.flags & MSG_OOB)
        return sbfreespace(sb) + 1024; /* for urgent data there is some in any case */
    /* Datagrams do not wait in here, but for records that do there may be little room. */
    return out.atomic && (!sb->sb_peer || sbtakes_record(sb, long(out.resid + out.clen)))
               ? sbfreespace(sb)
               : sbroom(sb);
}

static bool fits_into_buffer(const outgoing &out, std::size_t room) REQUIRES(lock_of(out.so))
{
    if (room >= out.resid + out.clen)
        return true;
    return !out.atomic && room >= out.so->so_snd.sb_lowwater && room >= out.clen;
}

/* Meanwhile a peer that shares the socket's lock may take the rest of a stream from the program. */
static int sleep_with_rest(outgoing &out) LETS_GO(lock_of(out.so))
{
    sockbuf *sb = &out.so->so_snd;
    const sockbuf *peers = sb->sb_peer;
    uio *uio = out.request.uio;
    const bool offered =
        !out.atomic && out.clen == 0 && !(out.request.flags & MSG_EOR) && !sb->sb_unsent;

    /* A reader who wants more than there is room for has to be content with what is there. */
    if (peers && peers->sb_cc > 0)
        cv_broadcast(&peers->sb_so->so_rcv.sb_cv);
    if (!offered)
        return sbwait(sb);
    sb->sb_unsent = uio;
    const int error = sbwait(sb);
    sb->sb_unsent = nullptr;
    out.resid = uio->uio_resid;
    out.taken = out.resid == 0;
    return error;
}

/*
 * Have the turn to write, with room for what has to go at once. The turn is given up while the
 * thread sleeps, and when this fails. Who says MSG_DONTWAIT does not wait for the turn, but for
 * room as everybody: only the socket or its descriptor can refuse that.
 */
static int await_room(outgoing &out, std::size_t *room) LETS_GO(lock_of(out.so))
{
    sockbuf *sb = &out.so->so_snd;

    for (;;) {
        int error = sblock(sb, out.request.flags & MSG_DONTWAIT ? M_NOSLEEP : M_MAYSLEEP);
        if (error)
            return error;
        error = check_state(out);
        if (!error && out.clen + (out.atomic ? out.resid : 0) > sb->sb_highwater)
            error = EMSGSIZE;
        *room = room_for(out);
        if (!error && fits_into_buffer(out, *room))
            return 0;
        if (!error && out.atomic && !sbholder(sb)->sb_mb)
            error = ENOBUFS; /* nobody will read anything and make room */
        if (!error && (out.so->so_state & SS_NONBLOCK || out.request.flags & MSG_FDNONBLOCK))
            error = EWOULDBLOCK;
        sbunlock(sb);
        if (error)
            return error;
        if (has_to_leave(out.so, out.restarts))
            return ERESTART;
        error = sleep_with_rest(out);
        if (error || out.taken)
            return error;
    }
}

/* Without the socket's lock, if there is no memory at once. */
static mbuf *get_mbuf(socket *so, bool first) LETS_GO(lock_of(so))
{
    mbuf *m = first ? m_gethdr(M_NOSLEEP, MT_DATA) : m_get(M_NOSLEEP, MT_DATA);

    if (m)
        return m;
    solockrelease(so);
    m = first ? m_gethdr(M_MAYSLEEP, MT_DATA) : m_get(M_MAYSLEEP, MT_DATA);
    solockacquire(so);
    return m;
}

/* So large that parts of it may be wasted, unless packets have much memory already. */
static bool has_large_buffer(const outgoing &out, std::size_t block) REQUIRES(lock_of(out.so))
{
    return out.so->so_snd.sb_highwater >= 4 * block && !m_have_much();
}

/* Behind blocks, what little room is left in a large buffer is not worth a small piece. */
static bool wants_another_piece(const outgoing &out, std::size_t room) REQUIRES(lock_of(out.so))
{
    return out.resid > 0 && room > 0 &&
           (room >= MCLBYTES || out.resid <= room || !has_large_buffer(out, MBLOCKBYTES));
}

/* A stream goes into blocks that it fills, and for a large buffer half full is enough. */
static bool add_block(const outgoing &out, mbuf *m, std::size_t length) REQUIRES(lock_of(out.so))
{
    if (out.atomic || length < MBLOCKBYTES / 2)
        return false;
    if (length >= MLARGEBYTES / 2 && has_large_buffer(out, MLARGEBYTES) && m_extlarge(m))
        return true;
    return (length >= MBLOCKBYTES || has_large_buffer(out, MBLOCKBYTES)) && m_extblock(m);
}

/* Bytes that go into an mbuf, with its data placed so that headers fit in front of them. */
static unsigned choose_place(const outgoing &out, mbuf *m, std::size_t room)
    REQUIRES(lock_of(out.so))
{
    const bool leave_room = out.atomic && m->m_flags & M_PKTHDR;
    const std::size_t wanted = min(out.resid, room);

    if (add_block(out, m, wanted))
        return min<std::size_t>(wanted, M_BUFFER_SIZE(m));
    if (out.resid >= MINCLSIZE && room >= MCLBYTES && m_clget(m, M_NOSLEEP)) {
        if (leave_room)
            m->m_data += max_hdr;
        return min<std::size_t>(MCLBYTES - (leave_room ? max_hdr : 0), out.resid);
    }
    const unsigned capacity = M_BUFFER_SIZE(m);
    const unsigned length = min<std::size_t>(wanted, capacity);
    if (leave_room && length < capacity)
        m_align(m, length);
    return length;
}

static unsigned lend_pages(const outgoing &out, mbuf *m, std::size_t room) LETS_GO(lock_of(out.so))
{
    const auto threshold = std::size_t(sock_loan_thresh);
    uio *uio = out.request.uio;

    if (sock_loan_thresh < 0 || uio->uio_iov->iov_len < threshold || room < threshold)
        return 0;
    solockrelease(out.so);
    const unsigned length = soloan(uio, m, room);
    solockacquire(out.so);
    return length;
}

/* One more piece of what the program sends. */
static int append_piece(outgoing &out, mbuf **end, std::size_t room) LETS_GO(lock_of(out.so))
{
    uio *uio = out.request.uio;
    mbuf *m = get_mbuf(out.so, !out.top);

    if (!m)
        return ENOBUFS;
    *end = m;
    m->m_len = lend_pages(out, m, room);
    if (m->m_len == 0) {
        const unsigned length = choose_place(out, m, room);
        if (int error = uiomove_locked(out.so, m->m_data, length, uio))
            return error;
        m->m_len = length;
    }
    out.resid = uio->uio_resid;
    out.top->m_pkthdr.len += m->m_len;
    return 0;
}

/* As much as there is room for, in one chain. */
static int build_chain(outgoing &out, std::size_t room) LETS_GO(lock_of(out.so))
{
    mbuf **end = &out.top;

    do {
        if (int error = append_piece(out, end, room))
            return error;
        room -= (*end)->m_len;
        end = &(*end)->m_next;
    } while (wants_another_piece(out, room));
    return 0;
}

/* The protocol owns the chains from here on. */
static int hand_over(outgoing &out) REQUIRES(lock_of(out.so))
{
    socket *so = out.so;
    const send_request &request = out.request;
    const pr_usrreqs *usrreqs = so->so_proto->pr_usrreqs;
    const bool dontroute = request.flags & MSG_DONTROUTE && !(so->so_options & SO_DONTROUTE) &&
                           so->so_proto->pr_flags & PR_RECORDS;
    const bool more = out.resid > 0;
    mbuf *top = std::exchange(out.top, nullptr);
    mbuf *control = std::exchange(out.control, nullptr);

    out.clen = 0;
    if (request.flags & MSG_EOR && !more)
        m_last(top)->m_flags |= M_EOR; /* a stream is read up to there */
    if (dontroute)
        so->so_options |= SO_DONTROUTE;
    if (more)
        so->so_state |= SS_MOREDATA;
    hold_network_back(so, &out.network_waits);
    const int error = request.flags & MSG_OOB
                          ? usrreqs->pr_sendoob(so, top, control)
                          : usrreqs->pr_send(so, top, request.to, control, request.l);
    if (dontroute)
        so->so_options &= ~SO_DONTROUTE;
    if (more)
        so->so_state &= ~SS_MOREDATA;
    return error;
}

/* Once there is room: as much as fits. */
static int send_some(outgoing &out, std::size_t room) LETS_GO(lock_of(out.so))
{
    if (out.request.uio) {
        if (int error = build_chain(out, room - out.clen))
            return error;
        /* The socket was not always locked. */
        if (out.so->so_state & SS_NOMORESEND)
            return EPIPE;
    } else {
        out.resid = 0;
    }
    return hand_over(out);
}

int sosend(socket *so, const send_request &request)
{
    mbuf *packet = request.packet;
    outgoing out = {
        .so = so,
        .request = request,
        .resid = request.uio ? request.uio->uio_resid : packet->m_pkthdr.len,
        .clen = std::size_t(request.control ? request.control->m_len : 0),
        .top = packet,
        .control = request.control,
        .atomic = packet || so->so_proto->pr_flags & PR_RECORDS,
    };
    int error = out.resid > INT_MAX ? EINVAL : 0;

    solockacquire(so);
    out.restarts = so->so_restarts;
    request.l->l_ru.ru_msgsnd++;
    while (!error) {
        std::size_t room;
        error = await_room(out, &room);
        if (error || out.taken)
            break;
        const std::size_t left = out.resid;
        error = send_some(out, room);
        if (error && request.uio)
            request.uio->uio_resid = left; /* the caller counts what was sent */
        sbunlock(&so->so_snd);
        if (out.resid == 0)
            break;
    }
    solockrelease(so);
    m_freem(out.top);
    m_freem(out.control);
    if (error != ERESTART)
        curlwp->l_stoppedwait = nullptr;
    return error;
}
