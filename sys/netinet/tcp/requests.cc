/* What TCP's sockets do for the socket layer. All of it is called with the socket locked. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "netinet/address/in_requests.h"
#include "netinet/ip/in.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/tcp_impl.h"
#include "netinet/tcp/timer.h"
#include "netinet/tcp/timewait/vtw.h"

static constexpr unsigned LINGER = 120; /* seconds, for a new socket that would not linger at all */

// Null when the socket has no control block. The handlers below then answer EINVAL or do nothing.
static tcpcb *connection_of(const socket *so) REQUIRES(softnet_lock)
{
    const inpcb *inp = sotoinpcb(so);
    return inp ? intotcpcb(inp) : nullptr;
}

static int tcp_attach(socket *so, int)
{
    sosetlock(so);
    /* The buffers of a connection are as those of its listening socket. */
    const bool is_new = so->so_rcv.sb_highwater == 0;
    // This hands over the default sizes, so whether the socket was new had to be found out before.
    if (int error = in_attach(so, &tcbtable, unsigned(tcp_sendspace), unsigned(tcp_recvspace)))
        return error;
    inpcb *inp = sotoinpcb(so);
    if (is_new) {
        so->so_snd.sb_flags |= SB_AUTOGROW;
        so->so_rcv.sb_flags |= SB_AUTOGROW;
    }
    if (!tcp_newtcpcb(inp)) {
        /* The caller frees the socket. */
        const auto unused = so->so_state & SS_NOFDREF;
        // inpcb_destroy would free a socket that nobody refers to. The flag is hidden from it, and
        // put back afterwards only if it was set.
        so->so_state &= ~SS_NOFDREF;
        inpcb_destroy(inp);
        so->so_state |= unused;
        return ENOBUFS;
    }
    // A zero would make tcp_disconnect1 drop the connection at once instead of closing it in
    // order.
    if (so->so_options & SO_LINGER && so->so_lingersec == 0)
        so->so_lingersec = LINGER;
    return 0;
}

// Moves the state on as the sending side ends; the FIN itself is left to the caller's tcp_output.
// False means that the connection was closed or handed over to vtw_add: the caller must not touch
// `tp` again.
bool tcp_usrclosed(tcpcb *tp)
{
    switch (tp->t_state) {
    case TCPS_CLOSED:
    case TCPS_LISTEN:
    case TCPS_SYN_SENT:
        tcp_close(tp);
        return false;
    case TCPS_ESTABLISHED:
        tp->t_state = TCPS_FIN_WAIT_1;
        return true;
    case TCPS_CLOSE_WAIT:
        tp->t_state = TCPS_LAST_ACK;
        return true;
    // Our FIN is acknowledged and only the peer's is awaited. The timer ends that wait if the peer
    // never sends one; with a `t_maxidle` of zero there is no such limit.
    case TCPS_FIN_WAIT_2:
        soisdisconnected(tcp_socket(tp));
        if (tp->t_maxidle)
            tcp_timer_arm(tp, TCPT_2MSL, tp->t_maxidle);
        return true;
    case TCPS_TIME_WAIT:
        soisdisconnected(tcp_socket(tp));
        // If vtw_add takes the connection over, the answer is false, as after tcp_close.
        return !(tcp4_vtw_enable & 1 && vtw_add(tp));
    default: /* TCPS_SYN_RECEIVED: once it is a connection. The others have been here before */
        return true;
    }
}

// This relies on the numeric order of the states: between CLOSE_WAIT and TIME_WAIT are those in
// which our side has ended its data but the closing is not complete.
bool tcp_abandoned(const tcpcb *tp)
{
    return tp->t_state > TCPS_CLOSE_WAIT && tp->t_state < TCPS_TIME_WAIT &&
           tcp_socket(tp)->so_state & SS_NOFDREF;
}

/* In good order, unless nobody wants to wait for that. */
static void tcp_disconnect1(tcpcb *tp) LETS_GO(softnet_lock)
{
    socket *so = tcp_socket(tp);

    // There is no established connection to end in order, so no FIN is needed.
    if (tp->t_state < TCPS_ESTABLISHED)
        return tcp_close(tp);
    if (so->so_options & SO_LINGER && so->so_lingersec == 0)
        return tcp_drop(tp, 0);
    soisdisconnecting(so);
    sbflush(&so->so_rcv);
    // After false `tp` is gone, and with it the reason for everything below.
    if (!tcp_usrclosed(tp))
        return;
    tcp_freeq(tp); /* nobody will read it */
    tcp_note_progress(tp);
    tcp_output(tp);
    if (m_have_much() && so_takes_too_much(so))
        tcp_make_room();
}

static int tcp_disconnect(socket *so) LETS_GO(softnet_lock)
{
    tcpcb *tp = connection_of(so);

    if (!tp)
        return EINVAL;
    tcp_disconnect1(tp);
    return 0;
}

static void tcp_detach(socket *so) LETS_GO(softnet_lock)
{
    tcpcb *tp = connection_of(so);

    if (tp && !tp->t_left_on) /* it was not disconnected before */
        tcp_disconnect1(tp);
}

static int tcp_shutdown(socket *so) LETS_GO(softnet_lock)
{
    tcpcb *tp = connection_of(so);

    if (!tp)
        return EINVAL;
    // Without this, a second shutdown in FIN_WAIT_2 would reach soisdisconnected in tcp_usrclosed
    // and end the reading side, too.
    if (so->so_state & SS_NOMORESEND)
        return 0; /* it was said before, and the peer may still have much to say */
    socantsendmore(so);
    // Only a connection that still exists may send its FIN.
    return tcp_usrclosed(tp) ? tcp_output(tp) : 0;
}

static int tcp_abort(socket *so) LETS_GO(softnet_lock)
{
    tcpcb *tp = connection_of(so);

    if (!tp)
        return EINVAL;
    tcp_drop(tp, ECONNABORTED);
    return 0;
}

static int tcp_accept(socket *so, sockaddr *peer) REQUIRES(softnet_lock)
{
    return connection_of(so) ? in_request_peeraddr(so, peer) : EINVAL;
}

static void choose_numbers(tcpcb *tp)
{
    // Time stamps are `tcp_now - ts_timebase`, so a smaller base gives larger stamps. Two
    // connections to the same peer within one tick get base - 1 and base - 2, and the second one's
    // stamps are ahead by one.
    static constinit std::uint32_t connects = 0;
    const inpcb *inp = tp->t_inpcb;

    // The number depends on both addresses and ports, so inpcb_connect must have set them before.
    tp->iss =
        tcp_new_iss(inp->inp_local_addr(), inp->inp_foreign_addr(), inp->inp_lport, inp->inp_fport);
    // With all of these at `iss`, nothing counts as sent or acknowledged yet, and the SYN is the
    // first to go out.
    tp->snd_una = tp->snd_nxt = tp->snd_max = tp->snd_up = tp->iss;
    tp->snd_recover = tp->snd_high = tp->snd_fack = tp->iss;
    /* The peer may remember a connection from this port that has ended within this slow tick. */
    tp->ts_timebase = tcp_timebase(inp->inp_local_addr(), inp->inp_foreign_addr()) - ++connects;
}

static int tcp_connect(socket *so, const sockaddr *to, lwp *l) LETS_GO(softnet_lock)
{
    inpcb *inp = sotoinpcb(so);
    tcpcb *tp = connection_of(so);

    if (!tp)
        return EINVAL;
    if (inp->inp_lport == 0 && !inp->inp_bind_on_send) {
        if (int error = inpcb_bind(inp, nullptr, l))
            return error;
    }
    // Connecting may fill in the local address. The old one is kept for inpcb_disconnect, should
    // the SYN fail to go out.
    const in_addr local = inp->inp_local_addr();
    if (int error = inpcb_connect(inp, satocsin(to), l))
        return error;
    // The template copies addresses and ports, so it can be made only now that they are known.
    tcp_template(tp);
    tp->request_r_scale = tcp_scale_for_buffers();
    soisconnecting(so);
    tcp_statinc(TCP_STAT_OPENED);
    // The state comes before tcp_output, which goes by it to send a SYN.
    tp->t_state = TCPS_SYN_SENT;
    // This limits how long the connection may take to come about.
    tcp_timer_arm(tp, TCPT_KEEP, tp->t_keepinit);
    choose_numbers(tp);
    const int error = tcp_output(tp);
    // The steps above are undone, but the control block stays, closed, so that the same socket can
    // connect again.
    if (error) { /* the program knows, and may try again */
        tcp_canceltimers(tp);
        tp->t_rtt_start = 0;
        tp->t_state = TCPS_CLOSED;
        inpcb_disconnect(inp, local);
    }
    tcp_spare_ports();
    return error;
}

static int tcp_bind(socket *so, const sockaddr *to, lwp *l) REQUIRES(softnet_lock)
{
    return connection_of(so) ? inpcb_bind(sotoinpcb(so), satocsin(to), l) : EINVAL;
}

static int tcp_listen(socket *so, lwp *l) REQUIRES(softnet_lock)
{
    inpcb *inp = sotoinpcb(so);
    tcpcb *tp = connection_of(so);

    if (!tp)
        return EINVAL;
    // Peers need a port to connect to, so a socket that was not bound gets one now.
    if (inp->inp_lport == 0) {
        if (int error = inpcb_choose_port(inp, l))
            return error;
    }
    tp->t_state = TCPS_LISTEN;
    return 0;
}

static int tcp_rcvd(socket *so, int, lwp *) REQUIRES(softnet_lock)
{
    tcpcb *tp = connection_of(so);

    // Reading has made room, and tcp_output decides whether the peer should hear of a larger
    // window. Without a connection there is nobody to tell.
    return tp && so->so_state & (SS_CONNECTED | SS_CONNECTING) ? tcp_output(tp) : 0;
}

/* Give back what cannot be sent. */
static int refuse_data(mbuf *m, mbuf *control, int error)
{
    m_freem(m);
    m_freem(control);
    return error;
}

static int tcp_send(socket *so, mbuf *m, const sockaddr *, mbuf *control, lwp *)
    REQUIRES(softnet_lock)
{
    tcpcb *tp = connection_of(so);

    // Control data with content is refused; an empty mbuf is merely freed. Either way both chains
    // are used up here, and the caller must not free them.
    if (!tp || (control && control->m_len))
        return refuse_data(m, control, EINVAL);
    m_freem(control);
    // The length has to be read before sbappendstream takes the chain. The flag holds for this one
    // tcp_output only and is cleared right after it.
    tp->t_large_piece = m->m_pkthdr.len >= TCP_ORDINARY_SEGMENT && !(so->so_state & SS_MOREDATA);
    sbappendstream(&so->so_snd, m);
    const int error = tcp_output(tp);
    tp->t_large_piece = false;
    return error;
}

static int tcp_sendoob(socket *so, mbuf *m, mbuf *control) REQUIRES(softnet_lock)
{
    constexpr unsigned MORE = 1024; /* than other data may have */
    tcpcb *tp = connection_of(so);
    const sockbuf *sb = &so->so_snd;

    if (!tp)
        return refuse_data(m, control, EINVAL);
    if (tp->t_state < TCPS_ESTABLISHED)
        return refuse_data(m, control, ENOTCONN);
    // Urgent data may go beyond the limit for ordinary data: with a high-water mark of 32768 it is
    // refused only when 33792 bytes are waiting.
    if (sb->sb_cc >= sb->sb_highwater + MORE || sb->sb_storage >= sb->sb_storagemax)
        return refuse_data(m, control, ENOBUFS);
    m_freem(control);
    sbappendstream(&so->so_snd, m);
    // The pointer is set after appending, so it stands just behind the new data: with `snd_una` at
    // 1000 and 200 bytes in the buffer it becomes 1200.
    tp->snd_up = tp->snd_una + std::uint32_t(sb->sb_cc);
    // Makes tcp_output send even into a closed window. It must not stay set, or ordinary data
    // would be forced out as well.
    tp->t_force = true;
    const int error = tcp_output(tp);
    tp->t_force = false;
    return error;
}

static int tcp_recvoob(socket *so, mbuf *m, int flags) REQUIRES(softnet_lock)
{
    tcpcb *tp = connection_of(so);

    // No urgent mark, a byte that is delivered among the other data, or one that was read already:
    // there is nothing to get here.
    if (!tp || (so->so_markdist == 0 && !(so->so_state & SS_ATMARK)) ||
        so->so_options & SO_OOBINLINE || tp->t_oob_flags & TCPOOB_READ)
        return EINVAL;
    // The mark is known, but its byte has not arrived yet.
    if (!(tp->t_oob_flags & TCPOOB_HELD))
        return EWOULDBLOCK;
    m->m_len = 1;
    *mtod<std::uint8_t>(m) = tp->t_oob_byte;
    if (!(flags & MSG_PEEK)) {
        // HELD is set and READ is clear after the checks above, so one exclusive or swaps both. A
        // second read then gets EINVAL.
        tp->t_oob_flags ^= TCPOOB_HELD | TCPOOB_READ;
        so->so_state &= ~SS_URGENTPOLL;
    }
    return 0;
}

static int tcp_purgeif(socket *, ifnet *ifp)
{
    return in_purge(&tcbtable, ifp);
}

// The socket layer reaches the static functions above through this table; what does not depend on
// TCP goes straight to the in_request functions.
constinit const pr_usrreqs tcp_usrreqs = {
    .pr_attach = tcp_attach,
    .pr_detach = tcp_detach,
    .pr_accept = tcp_accept,
    .pr_connect = tcp_connect,
    .pr_connect2 = pr_unsupported,
    .pr_bind = tcp_bind,
    .pr_listen = tcp_listen,
    .pr_disconnect = tcp_disconnect,
    .pr_shutdown = tcp_shutdown,
    .pr_abort = tcp_abort,
    .pr_ioctl = in_request_ioctl,
    .pr_stat = in_request_stat,
    .pr_peeraddr = in_request_peeraddr,
    .pr_sockaddr = in_request_sockaddr,
    .pr_rcvd = tcp_rcvd,
    .pr_recvoob = tcp_recvoob,
    .pr_send = tcp_send,
    .pr_sendoob = tcp_sendoob,
    .pr_purgeif = tcp_purgeif,
};
