/*
 * The socket of an NFS mount, over which all of its calls go.
 *
 * Two flags in `nm_state` are locks that threads hold while they sleep in the socket: who sends has
 * the send lock; who receives has the receive lock, and then takes the send lock as well to connect
 * again. Only with both, or while nobody calls, may the socket go.
 *
 * `nm_sock` is null while there is no connection. It changes under `nfs_reqq_lock`, so that the
 * retransmit timer may use it, too.
 */
#pragma once

#include "nfs/nfsmount.h"
#include "nfs/rpc/request.h"

/* `nm_inflight` and `nm_window` count datagrams in these. */
inline constexpr int NFS_WINDOW_UNIT = 256;
inline constexpr int NFS_WINDOW_MAX = 32 * NFS_WINDOW_UNIT;

/* Of the word in front of each piece of a message on a stream; the rest is its length. */
inline constexpr std::uint32_t NFS_LAST_FRAGMENT = 0x80000000;

inline constexpr int NFS_MAX_RESENDS = 100; /* where counting ends: a hard mount goes on */

/*
 * Procedures by how long they take, each class with an estimate of its own. 0: nobody can tell, and
 * they get `nm_timeout`.
 */
inline constexpr std::uint8_t nfs_proct[NFS_NPROCS] = {0, 1, 0, 2, 1, 3, 3, 4, 0, 0, 0, 0,
                                                       0, 0, 0, 0, 3, 3, 0, 0, 0, 0, 0};

extern "C" {
/* Runs of the retransmit timer in a second: what `nm_timeout` and its like count. */
int nfs_ticks_a_second();
/* How long to wait for a reply, and how long one took. */
int nfs_timeout_of(const nfsmnt *, nfs_procedure) REQUIRES(nfs_reqq_lock);
void nfs_learn_round_trip(nfsmnt *, nfs_procedure, int ticks) REQUIRES(nfs_reqq_lock);

/* The request and its caller may be null: nothing ends the wait for the server then. */
int nfs_connect(nfsmnt *, nfsrpcreq *, lwp *);
void nfs_disconnect(nfsmnt *);
void nfs_safedisconnect(nfsmnt *); /* at any time: whoever receives next connects again */
int nfs_reconnect(nfsrpcreq *);    /* with both locks */
/* Get back what a connection refers to. While another thread is sending, that takes another try. */
void nfs_abandon_connection(nfsmnt *);

/*
 * A forced unmount begins, or has failed. Calls still go to the server, but from its first silence
 * on they fail, and the threads that wait for it let go of their files.
 */
void nfs_force(nfsmnt *, bool);
bool nfs_is_given_up(const nfsmnt *);

/*
 * Others wait until the mount resumes. If its server is silent for long, calls end with EINTR until
 * then, and what they were to write stays dirty.
 */
void nfs_suspended(nfsmnt *, bool);

/*
 * The server answers, but has not done since then what it is asked for. Where somebody waits for
 * the mount, or wants to get rid of it, that is as good as silence.
 */
void nfs_lose_patience(nfsmnt *, time_t since);

/* Was it made for other settings, which tell how much it may move? Then it is not sent. */
bool nfs_is_outdated(const nfsrpcreq *);
/* What goes over the socket. Null: no memory. `how`: M_MAYSLEEP or M_NOSLEEP. */
mbuf *nfs_copy_request(const nfsrpcreq *, const socket *, int how);

/*
 * Send a copy of the request, with the send lock. What another try may mend is no error, but marks
 * the request RQ_RESEND: EINTR, ERESTART, EWOULDBLOCK, EPIPE, EMSGSIZE are left.
 */
int nfs_send(nfsrpcreq *, lwp *);

/* Has the request been given up, or does a signal end the wait for this mount? EINTR, EIO. */
int nfs_sigintr(const nfsmnt *, const nfsrpcreq *, lwp *);

int nfs_sndlock(nfsmnt *, const nfsrpcreq *);
void nfs_sndunlock(nfsmnt *);
int nfs_rcvlock(nfsmnt *, const nfsrpcreq *); /* EALREADY: the reply has come */
void nfs_rcvunlock(nfsmnt *);

/* One message, for whichever request. The caller has the receive lock and waits for his own. */
int nfs_receive(nfsrpcreq *, mbuf **);

void nfs_timer_init();
void nfs_timer_fini();
void nfs_timer_start();
void nfs_timer(void *);

int nfs_msg(lwp *, const char *server, const char *text);

/* For the debugger: set the switch, and read the last round trips in `nfsrtt`. */
extern int nfsrtton;
void nfs_trace(const nfsrpcreq *) REQUIRES(nfs_reqq_lock);
}
