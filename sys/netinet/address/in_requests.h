/*
 * What sockets of several Internet protocols answer alike, for their tables of requests. All of it
 * is called with the socket locked.
 */
#pragma once

#include "abi/in.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"

struct inpcb;
struct inpcbtable;

extern "C" {
int in_request_shutdown(socket *) REQUIRES(softnet_lock);
int in_request_ioctl(socket *, unsigned long command, void *data, ifnet *) REQUIRES(softnet_lock);
int in_request_stat(socket *, struct stat *);
int in_request_peeraddr(socket *, sockaddr *) REQUIRES(softnet_lock);
int in_request_sockaddr(socket *, sockaddr *) REQUIRES(softnet_lock);

/* Datagrams know no connections to wait for. */
int in_request_accept(socket *, sockaddr *);
int in_request_abort(socket *);
}

/* The control block of an Internet socket. */
inline inpcb *sotoinpcb(const socket *so) REQUIRES(softnet_lock)
{
    KASSERT(solocked(so));
    return static_cast<inpcb *>(so->so_pcb);
}

/* A new socket of the table, with buffers of these sizes unless it has some. ENOBUFS. */
int in_attach(socket *, inpcbtable *, unsigned long send, unsigned long receive)
    ASSERTS_HELD(softnet_lock);

/* The table's sockets forget the interface, and it loses its addresses. */
int in_purge(inpcbtable *, ifnet *);

/* Hand a datagram to a socket, with what else it wants to know. False: there was no room. */
bool in_append(inpcb *, const sockaddr_in *from, mbuf *, mbuf *control) REQUIRES(softnet_lock);
