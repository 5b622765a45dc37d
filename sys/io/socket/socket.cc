/* Sockets as records: their locks, how they are made, and when they go. */
#include "io/socket/socket.h"
#include "abi/errno.h"
#include "io/socket/domain.h"
#include "io/socket/loan.h"
#include "io/socket/settings.h"
#include "kern/alloc/pool.h"
#include "kern/auth/kauth.h"
#include "kern/process/identity/cred.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include <new>

// Gives sockets their memory, their lock and their protocol, and answers the authorization
// requests about them. soinit() must run first, since it makes the shared mutex and the cache that
// the rest draws on. socreate() asks for permission, looks up the protocol, takes a blank socket
// from soget() and lets the protocol attach to it. A socket starts without a lock: it gets one
// from another socket before attaching, or from sosetlock() during it. Each socket holds a
// reference to its mutex, which soput() gives back.
constinit kmutex *softnet_lock = nullptr;
constinit int somaxconn = 128;
constinit int sooptions = 0;

static constinit pool_cache_of<socket> *socket_cache = nullptr;

/*
 * Raw sockets are for the superuser, but for those of families that carry only messages. This
 * system does not have 31 and 35.
 */
static bool anybody_may_open(int family, int type)
{
    switch (family) {
    case AF_OROUTE:
    case 31:
    case AF_ROUTE:
    case 35:
        return true;
    default:
        return type != SOCK_RAW;
    }
}

// Answers only allow or defer, never deny: a refusal here leaves the decision to the other
// listeners. A raw socket in an ordinary family is deferred, for example, while a stream socket is
// allowed.
static int socket_listener_cb(kauth_cred *cred, std::uint64_t action, void *, void *arg0,
                              void *arg1, void *arg2, void *)
{
    bool allow = false;

    if (action != KAUTH_NETWORK_BIND && action != KAUTH_NETWORK_SOCKET)
        return KAUTH_RESULT_DEFER;
    switch (reinterpret_cast<std::uintptr_t>(arg0)) {
    case KAUTH_REQ_NETWORK_BIND_PORT:
    case KAUTH_REQ_NETWORK_SOCKET_SEE:
        allow = true;
        break;
    case KAUTH_REQ_NETWORK_SOCKET_OPEN:
        allow = anybody_may_open(reinterpret_cast<std::intptr_t>(arg1),
                                 reinterpret_cast<std::intptr_t>(arg2));
        break;
    case KAUTH_REQ_NETWORK_SOCKET_DROP: {
        const auto *so = static_cast<const socket *>(arg1);
        // A socket has no owner's credentials until socreate() has succeeded, hence the null
        // check. A result of 0 from proc_uidmatch() means that the users match.
        allow = so->so_owncred && proc_uidmatch(cred, so->so_owncred) == 0;
        break;
    }
    }
    return allow ? KAUTH_RESULT_ALLOW : KAUTH_RESULT_DEFER;
}

void soinit()
{
    socket_sysctl_setup();
    soloan_init();
    softnet_lock = mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE);
    socket_cache = pool_cache_init<socket>({.name = "socket", .ipl = IPL_SOFTNET});
    if (sb_max_set(sb_max))
        panic("bad initial sb_max value: %lu", sb_max);
    kauth_listen_scope("org.quarix.kauth.network", socket_listener_cb, nullptr);
}

void soinit1()
{
    soloan_start();
}

/* The tool does not know that the last one is the socket's. */
void solockretry(socket *so, kmutex *lock) UNCHECKED_LOCKS
{
    // While neither mutex is held, the socket may be given yet another one. So the pointer is
    // compared again after each mutex_enter(), and the loop ends only with the current lock held.
    while (lock != so->so_lock) {
        mutex_exit(lock);
        lock = so->so_lock;
        mutex_enter(lock);
    }
}

/* Who has set a lock holds it already. */
void sosetlock(socket *so) UNCHECKED_LOCKS
{
    if (!so->so_lock) {
        mutex_obj_hold(softnet_lock);
        so->so_lock = softnet_lock;
        mutex_enter(softnet_lock);
    }
    KASSERT(solocked(so));
}

// After the assignment solockrelease() lets go of the new mutex, no longer the old one. The caller
// has to keep track of which it holds.
void solockreset(socket *so, kmutex *lock)
{
    KASSERT(solocked(so));
    so->so_lock = lock;
    /* Who sleeps with the old lock moves to the new one. */
    cv_broadcast(&so->so_snd.sb_cv);
    cv_broadcast(&so->so_rcv.sb_cv);
    cv_broadcast(&so->so_cv);
}

socket *soget(bool may_sleep)
{
    socket *so = pool_cache_get(socket_cache, may_sleep ? PR_WAITOK : PR_NOWAIT);

    if (!so)
        return nullptr;
    // Clears what an earlier user of this memory left. The null `so_lock` matters most:
    // sosetlock() takes it to mean that no lock was given.
    new (so) socket();
    cv_init(&so->so_cv, "socket");
    for (sockbuf *sb : {&so->so_snd, &so->so_rcv}) {
        cv_init(&sb->sb_cv, "netio");
        selinit(&sb->sb_selrec);
        sb->sb_so = so;
    }
    return so;
}

// Frees neither packets nor the space charged to the user, so sbrelease() has to come before.
// Nobody may still sleep on the socket. One that never got a lock is fine.
void soput(socket *so)
{
    KASSERT(!cv_has_waiters(&so->so_cv));
    KASSERT(!cv_has_waiters(&so->so_rcv.sb_cv));
    KASSERT(!cv_has_waiters(&so->so_snd.sb_cv));
    for (sockbuf *sb : {&so->so_snd, &so->so_rcv}) {
        seldestroy(&sb->sb_selrec);
        cv_destroy(&sb->sb_cv);
    }
    cv_destroy(&so->so_cv);
    if (so->so_lock)
        mutex_obj_free(so->so_lock);
    pool_cache_put(socket_cache, so);
}

int sofamily(const socket *so)
{
    return so->so_proto && so->so_proto->pr_domain ? so->so_proto->pr_domain->dom_family : 0;
}

static int find_protocol(const socket_setup &setup, const protosw **found)
{
    const protosw *pr = setup.protocol ? pffindproto(setup.domain, setup.protocol, setup.type)
                                       : pffindtype(setup.domain, setup.type);

    *found = pr;
    // With nothing found, an unknown domain gives EAFNOSUPPORT. In a known one, a named protocol
    // or a type of 0 gives EPROTONOSUPPORT, and a type alone gives EPROTOTYPE.
    if (!pr) {
        if (!pffinddomain(setup.domain))
            return EAFNOSUPPORT;
        return setup.protocol || !setup.type ? EPROTONOSUPPORT : EPROTOTYPE;
    }
    if (!pr->pr_usrreqs)
        return EPROTONOSUPPORT;
    return pr->pr_type == setup.type ? 0 : EPROTOTYPE;
}

/* What has no lock comes to be locked when its protocol gives it one. */
static void share_lock(socket *so, const socket *other) UNCHECKED_LOCKS
{
    so->so_lock = other->so_lock;
    // This reference is the new socket's own, and soput() drops it.
    mutex_obj_hold(so->so_lock);
    mutex_enter(so->so_lock);
}

/* Its options are set before it is attached: the protocol may look at them. */
static socket *new_socket(const socket_setup &setup, const protosw *pr) HAS_IT_ALONE
{
    socket *so = soget(true);

    so->so_socktype = setup.type;
    so->so_proto = pr;
    so->so_sendfn = sosend;
    so->so_recvfn = soreceive;
    so->so_options = sooptions;
    so->so_uinfo = uid_find(kauth_cred_geteuid(setup.l->l_cred));
    so->so_creatorgid = kauth_cred_getegid(setup.l->l_cred);
    so->so_creatorpid = proc_of(setup.l)->p_pid;
    return so;
}

int socreate(const socket_setup &setup, socket **created)
{
    kauth_cred *cred = setup.l->l_cred;
    const protosw *pr;

    if (int error = kauth_authorize_network(cred, KAUTH_NETWORK_SOCKET,
                                            KAUTH_REQ_NETWORK_SOCKET_OPEN, KAUTH_ARG(setup.domain),
                                            KAUTH_ARG(setup.type), KAUTH_ARG(setup.protocol)))
        return error;
    if (int error = find_protocol(setup, &pr))
        return error;

    socket *so = new_socket(setup, pr);
    // Must precede pr_attach: sosetlock() then finds a lock that is set and held, and leaves it
    // alone.
    if (setup.lock_of)
        share_lock(so, setup.lock_of);

    const int error = pr->pr_usrreqs->pr_attach(so, setup.protocol);
    KASSERT(solocked(so));
    if (error) {
        KASSERT_TEXT(!so->so_pcb, "so->so_pcb == NULL");
        // No descriptor was ever made, and sofree() wants to see that. It also releases the lock,
        // so the socket must not be touched afterwards.
        so->so_state |= SS_NOFDREF;
        sofree(so);
        return error;
    }
    kauth_cred_hold(cred);
    so->so_owncred = cred;
    solockrelease(so);
    *created = so;
    return 0;
}
