/*
 * Sockets of a family of the tests' own. What one end of a pair sends stands in the other end's
 * buffer at once. There are streams, sequenced packets and listening sockets; urgent bytes are
 * marked in the stream.
 */
#pragma once

#include "abi/errno.h"
#include "abi/socket.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/base/assert.h"
#include <initializer_list>

// Carries data between two sockets with no network below: so_pcb points to the peer, or to the
// socket itself while it has none, and send() appends straight to the peer's receive buffer.
// make_test_socket() registers the domain when it is not yet known, and the requests table then
// leads socket calls here. Requests touch both ends, so a pair has to share one lock, which
// socket_pair arranges by making the second socket with the first as lock_of.
inline constexpr int AF_TEST = 7;

namespace test_protocol
{
// Null once detach() has run, which is why received() tests it.
inline socket *peer_of(socket *so)
{
    return static_cast<socket *>(so->so_pcb);
}

// One direction only; connect2() calls it once for each end.
inline void link(socket *so, socket *peer)
{
    so->so_pcb = peer;
    so->so_snd.sb_peer = &peer->so_rcv;
    soisconnected(so);
}

inline int attach(socket *so, int)
{
    sosetlock(so);
    so->so_pcb = so;
    // Space that is already reserved is kept; otherwise 8192 bytes each way.
    return so->so_snd.sb_highwater ? 0 : soreserve(so, 8192, 8192);
}

inline int disconnect(socket *so)
{
    // Read before the loop overwrites so_pcb. Both ends are cut together, so neither keeps a
    // pointer to the other.
    socket *peer = peer_of(so);

    for (socket *end : {so, peer}) {
        end->so_pcb = end;
        end->so_snd.sb_peer = nullptr;
        soisdisconnected(end);
    }
    return 0;
}

inline void detach(socket *so)
{
    if (peer_of(so) != so)
        disconnect(so);
    so->so_pcb = nullptr;
}

inline int abort(socket *so)
{
    detach(so);
    return 0;
}

inline int connect2(socket *so, socket *other)
{
    link(so, other);
    link(other, so);
    return 0;
}

inline int do_nothing(socket *)
{
    return 0;
}

inline int listen(socket *, lwp *)
{
    return 0;
}

inline int accept(socket *, sockaddr *peer)
{
    *peer = {2, AF_TEST};
    return 0;
}

inline int shutdown(socket *so)
{
    socantsendmore(so);
    // What one end no longer sends, the other can no longer receive.
    socantrcvmore(peer_of(so));
    return 0;
}

inline int received(socket *so, int, lwp *)
{
    // Reading made room in the buffer that the peer sends into, so its writers are woken.
    if (peer_of(so))
        sowwakeup(peer_of(so));
    return 0;
}

inline int send(socket *so, mbuf *m, const sockaddr *, mbuf *control, lwp *)
{
    socket *peer = peer_of(so);

    if (control)
        sbappendcontrol(&peer->so_rcv, m, control);
    else if (so->so_socktype == SOCK_STREAM)
        sbappendstream(&peer->so_rcv, m);
    else
        sbappendrecord(&peer->so_rcv, m);
    sorwakeup(peer);
    return 0;
}

inline int send_urgent(socket *so, mbuf *m, mbuf *control)
{
    socket *peer = peer_of(so);

    // The mark is the last new byte, counted from the start of the buffer: with 10 bytes waiting
    // and 3 new ones it is 12. It has to be computed before send() raises sb_cc.
    peer->so_markdist = peer->so_rcv.sb_cc + m->m_pkthdr.len - 1;
    sohasoutofband(peer);
    return send(so, m, nullptr, control, curlwp);
}

inline constexpr pr_usrreqs requests = {
    .pr_attach = attach,
    .pr_detach = detach,
    .pr_accept = accept,
    .pr_connect2 = connect2,
    .pr_listen = listen,
    .pr_disconnect = disconnect,
    .pr_shutdown = shutdown,
    .pr_abort = abort,
    .pr_rcvd = received,
    .pr_send = send,
    .pr_sendoob = send_urgent,
};

// Declared first because the protocols and the domain point to each other.
extern domain family;

inline constexpr std::uint16_t FLAGS = PR_NEEDCONN | PR_RCVDNOTE | PR_LISTENS | PR_ABORTDISC;
inline constinit protosw protocols[] = {
    {.pr_type = SOCK_STREAM, .pr_domain = &family, .pr_flags = FLAGS, .pr_usrreqs = &requests},
    {.pr_type = SOCK_SEQPACKET,
     .pr_domain = &family,
     .pr_flags = FLAGS | PR_RECORDS,
     .pr_usrreqs = &requests},
};

inline constinit domain family = {
    .dom_family = AF_TEST,
    .dom_name = "test",
    .dom_protosw = protocols,
    .dom_protosw_end = protocols + 2,
};
} // namespace test_protocol

inline socket *make_test_socket(int type, socket *lock_of = nullptr)
{
    socket *so;

    if (!pffinddomain(AF_TEST))
        domain_attach(&test_protocol::family);
    const int error = socreate({.domain = AF_TEST, .type = type, .lock_of = lock_of}, &so);
    KASSERT(error == 0);
    return so;
}

/* Two ends of a connection, closed at the end of the scope. */
class socket_pair
{
public:
    explicit socket_pair(int type) : one(make_test_socket(type)), other(make_test_socket(type, one))
    {
        socket_guard guard(one);
        soconnect2(one, other);
    }
    ~socket_pair()
    {
        soclose(one);
        soclose(other);
    }
    socket_pair(const socket_pair &) = delete;
    socket_pair &operator=(const socket_pair &) = delete;

    // The order matters: `one` has to exist when `other` is made with its lock.
    socket *one;
    socket *other;
};
