/*
 * Sockets: the ends of connections, whatever the protocol.
 *
 * The protocol's operations (`so_proto`) do the work; what is here is common to all of them. A
 * socket's life begins with socreate(), or with sonewconn() when a peer connects to a listening
 * one. It ends when no descriptor refers to it (SS_NOFDREF), its protocol has let it go (`so_pcb`
 * is null) and nobody could accept() it: see sofree().
 *
 * A connection's states: none, SS_CONNECTING, SS_CONNECTED, SS_DISCONNECTING, SS_DISCONNECTED.
 * Protocols tell of each change by soisconnecting() and its like, which wake whoever waits.
 *
 * A listening socket has two queues: of connections in the making, and of those that wait for
 * accept().
 *
 * `so_lock` points to the mutex that guards a socket with both its buffers. Sockets that are used
 * together share one: a listening socket and its queues, a connected local pair, all of most
 * protocols (`softnet_lock`). Who holds the mutex may give the socket another one, therefore
 * solockacquire() looks twice, and so does whoever slept. Each socket has a reference to its mutex.
 */
#pragma once

#include "abi/siginfo.h"
#include "io/socket/sockbuf.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"
#include "machine/curlwp.h"

struct accept_filter_use;
struct kauth_cred;
struct lwp;
struct protosw;
struct uidinfo;
struct uio;

/* `so_state` */
enum : int {
    SS_NOFDREF = 0x1, /* no descriptor refers to it */
    SS_CONNECTED = 0x2,
    SS_CONNECTING = 0x4,
    SS_DISCONNECTING = 0x8,
    SS_NOMORESEND = 0x10,
    SS_NOMORERECV = 0x20,
    SS_ATMARK = 0x40,      /* all was read that came before the urgent byte */
    SS_URGENTPOLL = 0x200, /* urgent data was announced */
    SS_MOREDATA = 0x400,   /* the call that sends has more to send at once */
    SS_DISCONNECTED = 0x800,
    SS_NONBLOCK = 0x2000,
};

/* What to send, and where to. */
struct send_request {
    const sockaddr *to = nullptr;
    ::uio *uio = nullptr;    /* the data, or */
    mbuf *packet = nullptr;  /* a ready packet, which the call consumes also when it fails */
    mbuf *control = nullptr; /* consumed, too */
    int flags = 0;           /* MSG_ ones */
    lwp *l = curlwp;
};

/* Where to put what was received. What is null is not wanted. */
struct receive_request {
    ::uio *uio;               /* room for the data */
    mbuf **address = nullptr; /* of the sender */
    mbuf **packet = nullptr;  /* the data itself; then the uio only tells how much */
    mbuf **control = nullptr;
    int *flags = nullptr; /* MSG_ ones, and out come those of the data */
};

struct socket {
    kmutex *so_lock;
    kcondvar so_cv; /* changes of the connection, and SB_LOCK */
    short so_socktype;
    short so_options GUARDED_BY(lock_of(this)); /* SO_ ones of one bit */
    unsigned short so_lingersec GUARDED_BY(lock_of(this));
    short so_state GUARDED_BY(lock_of(this));
    void *so_pcb GUARDED_BY(lock_of(this)); /* the protocol's */
    const protosw *so_proto;

    /* In a queue of a listening socket. */
    socket *so_head GUARDED_BY(lock_of(this)); /* whose */
    tailq_link<socket> so_qlink GUARDED_BY(lock_of(this));
    using queue = tailq<socket, &socket::so_qlink>;
    queue *so_onq GUARDED_BY(lock_of(this)); /* which */

    /* Of a listening socket. */
    queue so_partialq GUARDED_BY(lock_of(this));
    queue so_completeq GUARDED_BY(lock_of(this));
    short so_partialqlen GUARDED_BY(lock_of(this));
    short so_completeqlen GUARDED_BY(lock_of(this));
    short so_qmax GUARDED_BY(lock_of(this)); /* by listen() */

    short so_conntimeo;
    unsigned short so_lasterror GUARDED_BY(lock_of(this)); /* the next operation reports it, once */
    unsigned short so_recverror GUARDED_BY(lock_of(this)); /* the next one that receives */
    unsigned short so_abortrefs GUARDED_BY(lock_of(this)); /* soabort() in progress */
    /* Moved on by sorestart(): who slept since before leaves with ERESTART. */
    unsigned so_restarts GUARDED_BY(lock_of(this));
    /* The connect() that waits here, or did so last: another socket at this address has another. */
    unsigned so_connect GUARDED_BY(lock_of(this));
    /* Who gets SIGIO and SIGURG: a process, or the negative of a group. */
    pid_t so_sigowner GUARDED_BY(lock_of(this));
    /* Bytes before the urgent one; 0: there is none. */
    unsigned so_markdist GUARDED_BY(lock_of(this));
    sockbuf so_snd;
    sockbuf so_rcv;

    /* For whoever uses a socket inside the kernel. Flags: M_NOSLEEP or M_MAYSLEEP. */
    void (*so_callback)(socket *, void *argument, int events, int how);
    void *so_callbackarg GUARDED_BY(lock_of(this));
    int (*so_sendfn)(socket *, const send_request &);
    int (*so_recvfn)(socket *, const receive_request &);

    /* Who created it. */
    uidinfo *so_uinfo; /* charged for the buffers */
    gid_t so_creatorgid;
    pid_t so_creatorpid;
    kauth_cred *so_owncred;

    accept_filter_use *so_accf GUARDED_BY(lock_of(this)); /* of a listening socket */
};

extern "C" {
extern int somaxconn; /* the longest queue that listen() gives */
extern int sooptions; /* that new sockets have */
/* Commands for network interfaces, which every socket takes. The interfaces' room sets it. */
extern int (*ifioctl)(socket *, unsigned long command, void *data, lwp *);

void soinit();
void soinit1();

/* The lock is no longer the socket's: hold the one that is. */
void solockretry(socket *so, kmutex *held) RELEASES(held) ACQUIRES(lock_of(so));
/* For pr_attach: have `softnet_lock`, if none was given. */
void sosetlock(socket *so) ASSERTS_HELD(lock_of(so));
/* Give it another lock. The caller counts the references. */
void solockreset(socket *so, kmutex *) REQUIRES(lock_of(so));
}

inline void solockacquire(socket *so) ACQUIRES(lock_of(so)) UNCHECKED_LOCKS
{
    kmutex *lock = so->so_lock;

    mutex_enter(lock);
    if (lock != so->so_lock)
        solockretry(so, lock);
}

inline void solockrelease(socket *so) RELEASES(lock_of(so)) UNCHECKED_LOCKS
{
    mutex_exit(so->so_lock);
}

inline bool solocked(const socket *so) ASSERTS_HELD(lock_of(so))
{
    return mutex_owned(so->so_lock);
}

inline bool solocked2(const socket *so1, const socket *so2) ASSERTS_HELD(lock_of(so1), lock_of(so2))
{
    return so1->so_lock == so2->so_lock && solocked(so1);
}

/* Holds a socket's lock for a scope, whichever lock that is at the end. */
class SCOPED_GUARD socket_guard
{
public:
    explicit socket_guard(socket *so) ACQUIRES(lock_of(so)) : so_(so) { solockacquire(so_); }
    ~socket_guard() RELEASES() { solockrelease(so_); }
    socket_guard(const socket_guard &) = delete;
    socket_guard &operator=(const socket_guard &) = delete;

private:
    socket *so_;
};

/* What kind of socket, and for whom. */
struct socket_setup {
    int domain;
    int type; /* fsocreate() also takes SOCK_CLOEXEC and its like */
    int protocol = 0;
    socket *lock_of = nullptr; /* share this one's lock */
    lwp *l = curlwp;
};

extern "C" {
/*
 * For callers without the lock. EAFNOSUPPORT, EPROTONOSUPPORT, EPROTOTYPE, and what the protocol
 * says.
 */
int socreate(const socket_setup &, socket **);
int fsocreate(const socket_setup &, int *fd, socket ** = nullptr); /* with a descriptor */
int sobind(socket *, const sockaddr *, lwp *);
int solisten(socket *, int backlog, lwp *);
int soclose(socket *);
void sorestart(socket *); /* make whoever sleeps in it return */
int sosend(socket *, const send_request &);
int soreceive(socket *, const receive_request &);

/* The rest wants the socket locked. */
int soaccept(socket *so, sockaddr *peer) REQUIRES(lock_of(so));
int soconnect(socket *so, const sockaddr *, lwp *) REQUIRES(lock_of(so));
int soconnect2(socket *so, socket *) REQUIRES(lock_of(so));
int sodisconnect(socket *so) REQUIRES(lock_of(so));
int soshutdown(socket *so, int how) LETS_GO(lock_of(so));
void sorflush(socket *so) LETS_GO(lock_of(so)); /* no more receiving */

/* Sleep until the connection changes, or for some ticks. EWOULDBLOCK, EINTR, ERESTART. */
int sowait(socket *so, bool catch_signals, int ticks) LETS_GO(lock_of(so));

/* Afterwards the socket is gone if nobody needs it. */
int soabort(socket *so) RELEASES(lock_of(so));
void sofree(socket *so) RELEASES(lock_of(so));

/* What protocols tell, with the lock held, and that of the listening socket where there is one. */
void soisconnecting(socket *so) REQUIRES(lock_of(so));
void soisconnected(socket *so) REQUIRES(lock_of(so));
void soisdisconnecting(socket *so) REQUIRES(lock_of(so));
void soisdisconnected(socket *so) REQUIRES(lock_of(so));
void socantsendmore(socket *so) REQUIRES(lock_of(so));
void socantrcvmore(socket *so) REQUIRES(lock_of(so));
void sohasoutofband(socket *so) REQUIRES(lock_of(so));

/*
 * A peer connects to a listening socket: a new one for its queue, which is ready for accept(), or
 * will be by soisconnected(). Null: the queue is full, or memory is short.
 */
socket *sonewconn(socket *listening, bool ready) REQUIRES(lock_of(listening));
bool soqisfull(const socket *listening) REQUIRES(lock_of(listening));
/* 0: the partial queue, 1: the complete one. Removing returns 0 if the socket was not in that. */
void soqinsque(socket *listening, socket *, int queue) REQUIRES(lock_of(listening));
int soqremque(socket *so, int queue) REQUIRES(lock_of(so));

/* Memory alone, for sonewconn() and socreate(). */
socket *soget(bool may_sleep);
void soput(socket *);

int sofamily(const socket *); /* 0: it has no protocol */

/* For the debugger. */
void socket_print(const char *modifiers, void (*print)(const char *, ...));
int sofindproc(socket *, int all, void (*print)(const char *, ...));
}

/* Be the only reader or writer. Unless `how` is M_MAYSLEEP, EWOULDBLOCK when there is another. */
inline int sblock(sockbuf *sb, int how) LETS_GO(lock_of(sb))
{
    if (sb->sb_flags & SB_LOCK)
        return sblock_contended(sb, how);
    sb->sb_flags |= SB_LOCK;
    return 0;
}

inline void sbunlock(sockbuf *sb) REQUIRES(lock_of(sb))
{
    KASSERT((sb->sb_flags & SB_LOCK) != 0);
    sb->sb_flags &= ~SB_LOCK;
    cv_broadcast(&sb->sb_so->so_cv);
}

/* Something arrived, or there is more room. */
inline void sorwakeup(socket *so) REQUIRES(lock_of(so))
{
    if (sbwantsnotify(&so->so_rcv))
        sowakeup(so, &so->so_rcv, POLL_IN);
}

inline void sowwakeup(socket *so) REQUIRES(lock_of(so))
{
    if (sbwantsnotify(&so->so_snd))
        sowakeup(so, &so->so_snd, POLL_OUT);
}
