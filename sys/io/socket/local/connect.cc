/* Local sockets get names, find each other by them, and part again. */
#include "abi/errno.h"
#include "io/socket/domain.h"
#include "io/socket/local/unpcb.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "vfs/name/cwd.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vattr.h"
#include "vfs/vnode/vnode.h"
#include "vfs/vnode/vnode_ops.h"
#include <utility>

/* Of an address that no zero may end. */
static pathbuf *path_of(const sockaddr *address)
{
    char path[UINT8_MAX];
    const std::size_t length = address->sa_len - offsetof(sockaddr_un, sun_path);
    memcpy(path, address->sa_data, length);
    path[length] = '\0';
    return pathbuf_create(path);
}

static sockaddr *copy_name(const sockaddr *name, unsigned flags)
{
    void *copy = kmem_zalloc(name->sa_len + 1, flags);
    return copy ? static_cast<sockaddr *>(memcpy(copy, name, name->sa_len)) : nullptr;
}

void unp_free_name(sockaddr *name)
{
    if (name)
        kmem_free(name, name->sa_len + 1);
}

static local_peer ids_of(const lwp *l)
{
    return {proc_of(l)->p_pid, kauth_cred_geteuid(l->l_cred), kauth_cred_getegid(l->l_cred)};
}

/* The file that stands for a socket, with a reference. */
static int create_node(const sockaddr *name, lwp *l, vnode **made)
{
    const path_guard path(path_of(name));
    if (!path)
        return ENOMEM;
    nameidata nd(CREATE, FOLLOW | LOCKPARENT | TRYEMULROOT, path);
    if (int error = namei(&nd))
        return error;
    if (nd.ni_vp) {
        VOP_ABORTOP(nd.ni_dvp, &nd.ni_cnd);
        nd.ni_dvp == nd.ni_vp ? vrele(nd.ni_dvp) : vput(nd.ni_dvp);
        vrele(nd.ni_vp);
        return EADDRINUSE;
    }
    vattr va;
    vattr_null(&va);
    va.va_type = VSOCK;
    va.va_mode = 0777 & ~proc_of(l)->p_cwdi->cwdi_cmask;
    const int error = VOP_CREATE(nd.ni_dvp, made, &nd.ni_cnd, &va);
    vput(nd.ni_dvp);
    return error;
}

/* The socket is unlocked while names are looked up, and nobody else binds or connects it. */
static void begin_search(socket *so) RELEASES(lock_of(so))
{
    unpcb_of(so)->unp_flags |= UNP_BUSY;
    solockrelease(so);
}
static void end_search(socket *so) ACQUIRES(lock_of(so))
{
    solockacquire(so);
    unpcb_of(so)->unp_flags &= ~UNP_BUSY;
}

int unp_bind(socket *so, const sockaddr *name, lwp *l)
{
    unpcb *unp = unpcb_of(so);
    if (unp->unp_vnode)
        return EINVAL;
    if (unp->unp_flags & UNP_BUSY)
        return EALREADY;

    begin_search(so);
    vnode *vp;
    sockaddr *own_name = nullptr;
    const int error = create_node(name, l, &vp);
    if (error == 0) {
        own_name = copy_name(name, KM_SLEEP);
        mutex_guard guard(*vp->v_interlock);
        vp->v_socket = so;
    }
    end_search(so);
    if (error)
        return error;
    unp->unp_vnode = vp;
    unp_free_name(unp->unp_addr); /* an accepted socket has that of the listening one */
    unp->unp_addr = own_name;
    return 0;
}

void unp_unbind(socket *so)
{
    vnode *vp = std::exchange(unpcb_of(so)->unp_vnode, nullptr);
    if (!vp)
        return;
    solockrelease(so);
    {
        mutex_guard guard(*vp->v_interlock);
        vp->v_socket = nullptr;
    }
    vrele(vp);
    solockacquire(so);
}

/* The socket leaves its own lock for the one that all share who look for each other. */
static void unp_resetlock(socket *so) REQUIRES(lock_of(so)) UNCHECKED_LOCKS
{
    kmutex *own = so->so_lock;
    if (own == uipc_lock)
        return;
    unpcb *unp = unpcb_of(so);
    KASSERT(unp->unp_streamlock == nullptr);
    unp->unp_streamlock = own;
    mutex_obj_hold(uipc_lock);
    mutex_enter(uipc_lock);
    solockreset(so, uipc_lock);
    mutex_exit(own);
}

/*
 * Both leave it again, for the one that `client` had before. That is none if it was accepted itself
 * when its peer had gone already.
 */
static void unp_setpeerlocks(socket *client, socket *server) REQUIRES(lock_of(client))
{
    unpcb *unp = unpcb_of(client);
    KASSERT(solocked2(client, server));
    KASSERT(client->so_head == nullptr && server->so_head == nullptr);
    KASSERT(client->so_lock == uipc_lock && unpcb_of(server)->unp_streamlock == nullptr);

    kmutex *lock = std::exchange(unp->unp_streamlock, nullptr);
    if (!lock)
        return;
    mutex_obj_hold(lock);
    membar_release();
    mutex_enter(lock);
    for (socket *so : {client, server}) {
        solockreset(so, lock);
        mutex_obj_free(uipc_lock);
    }
    mutex_exit(lock);
}

int named_socket::find(const sockaddr *name, lwp *l)
{
    const path_guard path(path_of(name));
    if (!path)
        return ENOMEM;
    nameidata nd(LOOKUP, FOLLOW | LOCKLEAF | LOCKSHARED | TRYEMULROOT, path);
    if (int error = namei(&nd))
        return error;
    vp_ = nd.ni_vp;
    return vp_->v_type == VSOCK ? VOP_ACCESS(vp_, VWRITE, l->l_cred) : ENOTSOCK;
}

/*
 * Lock both, or at least the one that looks. The vnode's interlock keeps the other socket from
 * going before that.
 */
int named_socket::take()
{
    mutex_guard guard(*vp_->v_interlock);
    solockacquire(so_);
    auto *found = static_cast<socket *>(vp_->v_socket);
    if (!found)
        return ECONNREFUSED;
    if (found->so_socktype != so_->so_socktype)
        return EPROTOTYPE;

    unp_resetlock(so_);
    const bool connects = so_->so_proto->pr_flags & PR_NEEDCONN;
    /* A stream has another lock until it listens. */
    if (found->so_lock != uipc_lock || (connects && !(found->so_options & SO_ACCEPTCONN)))
        return ECONNREFUSED;
    found_ = found;
    return 0;
}

named_socket::named_socket(socket *so, const sockaddr *name, lwp *l) : so_(so)
{
    if (unpcb_of(so)->unp_flags & UNP_BUSY) {
        error_ = EALREADY;
        return;
    }
    begin_search(so);
    error_ = find(name, l);
    if (error_ == 0) {
        error_ = take();
        if (error_ == 0)
            return;
        solockrelease(so);
    }
    if (vp_)
        vput(vp_);
    end_search(so);
}

named_socket::~named_socket()
{
    if (!found_)
        return;
    solockrelease(so_);
    vput(vp_);
    end_search(so_);
}

/* What one end sends waits in the other one. */
static void join_ends(socket *so, socket *peer) REQUIRES(lock_of(so))
{
    unpcb_of(so)->unp_conn = unpcb_of(peer);
    so->so_snd.sb_peer = &peer->so_rcv;
}

/* A listening socket gets an end for the connection, with its own name and wishes. */
static int connect_stream(socket *so, socket *listening, lwp *l) REQUIRES(lock_of(so))
{
    constexpr int inherited = UNP_OLDCREDS | UNP_WAITACCEPT | UNP_SENDCREDS;
    unpcb *unp = unpcb_of(so), *theirs = unpcb_of(listening);
    sockaddr *name = nullptr;
    if (theirs->unp_addr && !(name = copy_name(theirs->unp_addr, KM_NOSLEEP)))
        return ENOBUFS;
    socket *server = sonewconn(listening, false);
    if (!server) {
        unp_free_name(name);
        return ECONNREFUSED;
    }

    unpcb *new_end = unpcb_of(server);
    new_end->unp_addr = name;
    new_end->unp_flags = (theirs->unp_flags & inherited) | UNP_PEERIDS;
    new_end->unp_peerids = ids_of(l);
    if (theirs->unp_flags & UNP_IDSATLISTEN) {
        unp->unp_peerids = theirs->unp_peerids;
        unp->unp_flags |= UNP_PEERIDS;
    }

    join_ends(so, server);
    join_ends(server, so);
    if ((unp->unp_flags | theirs->unp_flags) & UNP_WAITACCEPT)
        soisconnecting(so);
    else
        soisconnected(so);
    soisconnected(server);
    return 0;
}

static void connect_datagram(socket *so, socket *peer) REQUIRES(lock_of(so))
{
    unpcb *unp = unpcb_of(so);
    unp->unp_conn = unpcb_of(peer);
    unp->unp_conn->unp_refs.push_front(unp);
    soisconnected(so);
}

int unp_connect(socket *so, const sockaddr *name, lwp *l)
{
    const named_socket found(so, name, l);
    if (found.error())
        return found.error();
    if (so->so_proto->pr_flags & PR_NEEDCONN)
        return connect_stream(so, found, l);
    connect_datagram(so, found);
    return 0;
}

int unp_connect2(socket *so, socket *peer)
{
    if (so->so_socktype != peer->so_socktype)
        return EPROTOTYPE;
    if (!(so->so_proto->pr_flags & PR_NEEDCONN)) {
        connect_datagram(so, peer);
        return 0;
    }
    join_ends(so, peer);
    join_ends(peer, so);
    soisconnected(so);
    soisconnected(peer);
    return 0;
}

int unp_listen(socket *so, lwp *l)
{
    unpcb *unp = unpcb_of(so);
    if (!unp->unp_vnode)
        return EINVAL;
    if (unp->unp_flags & UNP_BUSY)
        return EALREADY;
    unp_resetlock(so);
    unp->unp_peerids = ids_of(l);
    unp->unp_flags |= UNP_IDSATLISTEN;
    return 0;
}

/* The connection leaves the queue and gets a lock that only its ends share. */
int unp_accept(socket *so, sockaddr *peer)
{
    unpcb *unp = unpcb_of(so);
    if (!unp)
        return EINVAL;
    unp_setaddr(unp->unp_conn, peer);
    if (!unp->unp_conn)
        return 0;
    socket *client = unp->unp_conn->unp_socket;
    if (client->so_state & SS_CONNECTING)
        soisconnected(client);
    unp_setpeerlocks(client, so);
    return 0;
}

void unp_disconnect1(unpcb *unp)
{
    unpcb *peer = std::exchange(unp->unp_conn, nullptr);
    socket *so = unp->unp_socket;
    if (!peer)
        return;
    if (!(so->so_proto->pr_flags & PR_NEEDCONN)) {
        peer->unp_refs.remove(unp);
        so->so_state &= ~SS_CONNECTED;
        return;
    }
    peer->unp_conn = nullptr;
    for (socket *end : {so, peer->unp_socket}) {
        end->so_snd.sb_peer = nullptr;
        soisdisconnected(end);
    }
}

int unp_disconnect(socket *so)
{
    unp_disconnect1(unpcb_of(so));
    return 0;
}
