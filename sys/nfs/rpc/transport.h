/*
 * The socket of an NFS mount, over which all of its calls go.
 *
 * `nm_sock` is null while there is no connection: from an error until a call needs one again. Two
 * flags in `nm_state` are locks that threads hold while they sleep in the socket: who sends on a
 * connection has the send lock, who receives has the receive lock, and takes the send lock to
 * connect again.
 */
#pragma once

#include "kern/base/annotations.h"
#include "nfs/nfsmount.h"

struct mbuf;
struct nfsrpcreq;
struct socket;

extern "C" {
/* Requests may be null: nobody waits then. All sleep. */
int nfs_connect(nfsmnt *, nfsrpcreq *, lwp *);
void nfs_disconnect(nfsmnt *);
void nfs_safedisconnect(nfsmnt *); /* when nobody receives */
int nfs_reconnect(nfsrpcreq *);
/* Consumes the chain. What a later try mends is no error: EINTR, ERESTART, EWOULDBLOCK, EPIPE,
 * EMSGSIZE. */
int nfs_send(nfsmnt *, mbuf *, nfsrpcreq *, lwp *);

/* EINTR: the request was given up, or a signal ends the wait on this mount. */
int nfs_sigintr(const nfsmnt *, const nfsrpcreq *, lwp *);

int nfs_sndlock(nfsmnt *, nfsrpcreq *);
void nfs_sndunlock(nfsmnt *);
int nfs_rcvlock(nfsmnt *, nfsrpcreq *); /* EALREADY: the reply has come */
void nfs_rcvunlock(nfsmnt *);

/* One message. `*address` is its sender's, where the socket has no peer. */
int nfs_receive(nfsrpcreq *, mbuf **address, mbuf **message);

void nfs_timer_init();
void nfs_timer_fini();
void nfs_timer_start();
void nfs_timer(void *);
int nfs_msg(lwp *, const char *server, const char *text);
}
