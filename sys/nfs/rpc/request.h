/*
 * Calls to NFS servers: nfs_request() sends one and waits for the reply.
 *
 * A request is on `nfs_reqq` until its call has ended. Who waits for a reply also reads those of
 * others: one thread at a time has the mount's receive lock, and hands each reply to the request
 * that it belongs to. The retransmit timer goes through the queue, repeats what datagrams may have
 * lost and gives up on behalf of soft mounts.
 */
#pragma once

#include "kern/base/annotations.h"
#include "kern/sync/atomic_flags.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"
#include "nfs/rpc/message.h"

struct lwp;
struct nfsmnt;

/* `r_state` */
enum : unsigned {
    RQ_TIMED = 0x1,    /* tells how fast the server is */
    RQ_INFLIGHT = 0x2, /* counted in `nm_inflight` */
    RQ_ABORTED = 0x4,  /* nobody wants the reply any more */
    RQ_WARNED = 0x8,   /* that the server does not respond */
    RQ_RESEND = 0x10,  /* has to be sent, maybe again */
    RQ_RESENT = 0x20,  /* was sent before the mount connected again */
};

struct nfsrpcreq {
    tailq_link<nfsrpcreq> r_link;
    nfsmnt *r_nmp;
    mbuf *r_request; /* all of it, to send copies of, behind the mark that a stream needs */
    mbuf *r_reply;   /* once it has come */
    std::uint32_t r_txid;
    int r_maxtries;
    int r_resends; /* so far */
    int r_ticks;   /* since it was sent last; -1: it waits for the timer to do that */
    nfs_procedure r_proc;
    lwp *r_caller; /* or null */
    atomic_flags r_state;
    int r_error; /* why it was aborted */
    unsigned r_settings;
};

/*
 * Not an error of the server's: the mount has other settings since the call was made, and may not
 * be able to move so much at once any more. Another call can.
 */
inline constexpr int NFSERR_SETTINGS = 30002;

using nfsrpcreq_queue = tailq<nfsrpcreq, &nfsrpcreq::r_link>;

extern "C" {
extern kmutex nfs_reqq_lock; /* before a mount's `nm_lock`, and before a socket's */
extern nfsrpcreq_queue nfs_reqq GUARDED_BY(nfs_reqq_lock); /* of all mounts, the oldest first */

extern nfs_statistics nfsstats;

/*
 * Call the server and wait, `caller` being the current thread or null. The arguments are used up.
 *
 * The result is the server's error, with a reply to read in version 3 and without one in version 2,
 * or that of the transport, without a reply: EINTR, EIO of a soft mount, EACCES and others where
 * the server refuses to listen. Calls whose size depends on settings may have NFSERR_SETTINGS.
 */
int nfs_request(nfs_call &, kauth_cred *, lwp *caller, nfs_reply *);

void nfs_renewxid(nfsrpcreq *);
}
