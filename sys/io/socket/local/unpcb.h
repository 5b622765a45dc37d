/*
 * Local sockets: between processes of one system, with names in its file system.
 *
 * There is no protocol. Whoever sends appends to the peer's receive buffer, and a stream's send
 * buffer counts what waits there as its own, so that the room in it is its reserved size less that.
 *
 * Locks. Datagram sockets, listening ones and those that are being connected share `uipc_lock`. A
 * stream is made with a lock of its own; listening and connecting leave it in `unp_streamlock`,
 * and when the connection is accepted both ends move to the connecting one's. So two sockets that
 * know each other always share their lock. It also guards their unpcb. Path names are looked up
 * and vnodes locked without it; UNP_BUSY keeps others from binding or connecting meanwhile.
 *
 * A vnode's interlock guards its pointer to the socket that is bound to it, and is taken before
 * the socket's lock.
 */
#pragma once

#include "abi/un.h"
#include "io/socket/socket.h"

struct domain;
struct vnode;

/* `unp_flags` */
enum : int {
    UNP_OLDCREDS = 0x1,
    UNP_WAITACCEPT = 0x2,
    UNP_PEERIDS = 0x4,     /* `unp_peerids` is filled in: the peer's, */
    UNP_IDSATLISTEN = 0x8, /* or, by listen(), one's own */
    UNP_BUSY = 0x10,
    UNP_SENDCREDS = 0x20,
};

/* What a local socket has beside what every socket has. */
struct unpcb {
    socket *unp_socket;
    vnode *unp_vnode;       /* with a reference, once it is bound */
    std::uint64_t unp_inum; /* 0: nobody asked yet */
    unpcb *unp_conn;        /* of a stream the other end; of datagrams, where they go by default */
    list_link<unpcb> unp_nextref;
    list<unpcb, &unpcb::unp_nextref> unp_refs; /* datagram sockets that are connected to this one */
    sockaddr *unp_addr;                        /* with a zero behind it; null: no name */
    kmutex *unp_streamlock;
    timespec unp_ctime;
    int unp_flags;
    local_peer unp_peerids;
};

inline unpcb *unpcb_of(const socket *so) REQUIRES(lock_of(so))
{
    return static_cast<unpcb *>(so->so_pcb);
}

extern "C" {
extern domain unixdomain;
extern kmutex *uipc_lock;
extern const sockaddr sun_noname; /* the address of who has none */

int unp_bind(socket *so, const sockaddr *, lwp *) LETS_GO(lock_of(so));
int unp_connect(socket *so, const sockaddr *, lwp *) REQUIRES(lock_of(so));
int unp_connect2(socket *so, socket *) REQUIRES(lock_of(so));
int unp_listen(socket *so, lwp *) REQUIRES(lock_of(so));
int unp_accept(socket *so, sockaddr *peer) REQUIRES(lock_of(so));
int unp_disconnect(socket *so) REQUIRES(lock_of(so));
int unp_send(socket *so, mbuf *, const sockaddr *, mbuf *control, lwp *) LETS_GO(lock_of(so));
int unp_rcvd(socket *so, int flags, lwp *) REQUIRES(lock_of(so));
int unp_receive(socket *, const receive_request &); /* for streams, see direct.cc */

void unp_unbind(socket *so) LETS_GO(lock_of(so));
void unp_disconnect1(unpcb *unp) REQUIRES(lock_of(unp->unp_socket));
void unp_setaddr(const unpcb *, sockaddr *); /* null: nobody's */
void unp_free_name(sockaddr *);
int sun_print(char *buffer, std::size_t size, const void *address);
void local_create_nodes();

/* The module for release 7.0 is there, with its form of credentials. */
extern bool compat70_ocreds_valid;
}

/* The name of a bound socket. */
inline const sockaddr *unp_name(const unpcb *unp)
{
    return unp && unp->unp_addr ? unp->unp_addr : &sun_noname;
}

/*
 * Finds the socket that is bound to a name and keeps it there for a scope. A socket that looks for
 * another one is locked before and after, and in the scope together with that one; it shares
 * `uipc_lock` from then on.
 */
class named_socket
{
public:
    named_socket(socket *, const sockaddr *, lwp *);
    ~named_socket();
    named_socket(const named_socket &) = delete;
    named_socket &operator=(const named_socket &) = delete;

    /* EALREADY, ENOTSOCK, ECONNREFUSED, EPROTOTYPE, and what the search or permissions say. */
    int error() const { return error_; }
    operator socket *() const { return found_; }

private:
    int find(const sockaddr *, lwp *);
    int take() ACQUIRES(lock_of(so_));

    socket *so_;
    vnode *vp_ = nullptr;
    socket *found_ = nullptr;
    int error_;
};
