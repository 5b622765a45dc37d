/*
 * Answers the socket requests that need nothing particular to one protocol, mostly by passing them
 * to the socket, control block or address code. A socket gets its lock, buffers and control block
 * in in_attach; the requests for its addresses rely on that block and fail with EINVAL without it.
 */
#include "netinet/address/in_requests.h"
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/in.h"
#include "netinet/pcb/in_pcb.h"

int in_request_shutdown(socket *so)
{
    socantsendmore(so);
    return 0;
}

int in_request_ioctl(socket *so, unsigned long command, void *data, ifnet *ifp)
{
    return in_control(so, command, data, ifp);
}

int in_request_stat(socket *, struct stat *)
{
    return 0;
}

int in_request_peeraddr(socket *so, sockaddr *sa)
{
    const inpcb *inp = sotoinpcb(so);

    if (!inp)
        return EINVAL; /* the connection is gone */
    inpcb_fetch_peeraddr(inp, satosin(sa));
    return 0;
}

int in_request_sockaddr(socket *so, sockaddr *sa)
{
    const inpcb *inp = sotoinpcb(so);

    if (!inp)
        return EINVAL; /* the connection is gone */
    inpcb_fetch_sockaddr(inp, satosin(sa));
    return 0;
}

int in_request_accept(socket *, sockaddr *)
{
    panic("accept on a socket for datagrams");
}

int in_request_abort(socket *)
{
    panic("abort of a socket for datagrams");
}

int in_attach(socket *so, inpcbtable *table, unsigned long send, unsigned long receive)
{
    // The lock comes first, as the lines after it work on the locked socket. It stays held on
    // return, even after an error.
    sosetlock(so);
    KASSERT(so->so_pcb == NULL);
    if (int error = soreserve_initial(so, send, receive))
        return error;
    return inpcb_create(so, table);
}

int in_purge(inpcbtable *table, ifnet *ifp)
{
    // Taken here, so the caller must not hold it.
    const mutex_guard guard(*softnet_lock);

    inpcb_purgeif0(table, ifp);
    in_purgeif(ifp);
    inpcb_purgeif(table, ifp);
    return 0;
}

bool in_append(inpcb *inp, const sockaddr_in *from, mbuf *m, mbuf *control)
{
    socket *so = inp->inp_socket;

    if (sbappendaddr(&so->so_rcv, sintocsa(from), m, control)) {
        sorwakeup(so);
        return true;
    }
    // A refused datagram still belongs to this function, so both chains are freed; the caller must
    // not touch them after either result.
    m_freem(m);
    m_freem(control);
    soroverflow(so);
    return false;
}
