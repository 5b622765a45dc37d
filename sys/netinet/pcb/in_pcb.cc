/* Control blocks: how they begin and end, and how they get their addresses and ports. */
#include "netinet/pcb/in_pcb.h"

#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/alloc/pool.h"
#include "kern/auth/kauth.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/thread/bound.h"
#include "kern/thread/lwp.h"
#include "net/interface/if.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"
#include "netinet/pcb/portalgo.h"

static constinit pool_cache_of<inpcb> *inpcb_cache = nullptr;

void inpcb_init(inpcbtable *table, unsigned bound_hash_size,
                unsigned connected_hash_size) HAS_IT_ALONE
{
    // One cache serves the blocks of all tables; the first table to be set up makes it.
    if (!inpcb_cache)
        inpcb_cache = pool_cache_init<inpcb>(
            {.name = "in4pcbpl", .align = coherency_unit, .ipl = IPL_SOFTNET});
    table->inpt_queue.init();
    // The system's choices go down from these numbers, so both start at the top of their ranges.
    table->inpt_lastport = std::uint16_t(anonportmax);
    table->inpt_lastlow = IPPORT_RESERVED - 1;
    inpcb_hash_init(table, bound_hash_size, connected_hash_size);
}

int inpcb_create(socket *so, inpcbtable *table)
{
    KASSERT(sofamily(so) == AF_INET);
    inpcb *inp = pool_cache_get(inpcb_cache, PR_NOWAIT);

    if (!inp)
        return ENOBUFS;
    *inp = {};
    inp->inp_state = INPCB_ST_ATTACHED;
    inp->inp_algo = PORTALGO_DEFAULT;
    inp->inp_socket = so;
    inp->inp_table = table;
    inp->inp_err_mtu = -1;
    so->so_pcb = inp;
    // At the front, a new block is not met by a walk that is already under way.
    table->inpt_queue.push_front(inp);
    return 0;
}

void inpcb_destroy(inpcb *inp)
{
    socket *so = inp->inp_socket;
    inpcbtable *table = inp->inp_table;

    KASSERT(mutex_owned(softnet_lock));
    so->so_pcb = nullptr;
    inpcb_set_state(inp, INPCB_ST_ATTACHED);
    inpcb_set_port(inp, 0);
    // An inpcb_walk() may hold this block as its next one. It is moved on before the removal,
    // while the block's link still leads to its successor.
    for (inpcb_walker &walker : table->inpt_walkers) {
        if (walker.next == inp)
            walker.next = table->inpt_queue.next(inp);
    }
    table->inpt_queue.remove(inp);
    m_freem(inp->inp_ipopts);
    rtcache_free(&inp->inp_rtcache);
    ip_freemoptions(inp->inp_mopts);

    /* The socket may be gone after this, and with it the name by which its lock was known. */
    sofree(so);
    // sofree() gives up the lock, but an inpcb_walk() whose visitor came here goes on using the
    // table under it.
    mutex_enter(softnet_lock);
    pool_cache_put(inpcb_cache, inp);
}

int inpcb_bindableaddr(const inpcb *inp, const sockaddr_in *sin, kauth_cred *)
{
    if (sin->sin_family != AF_INET)
        return EAFNOSUPPORT;
    if (sin->sin_addr == zeroin_addr || in_multicast(sin->sin_addr))
        return 0;

    pserialize_read_guard guard;
    const in_ifaddr *ia = in_get_ia(sin->sin_addr);
    if (!ia)
        ia = static_cast<in_ifaddr *>(ifa_ifwithaddr(sintocsa(sin)));
    // INP_ANYADDR helps only with an address that the host does not have. One that it has, but
    // that is marked as duplicated, is refused all the same.
    if (!ia)
        return inp->inp_flags & INP_ANYADDR ? 0 : EADDRNOTAVAIL;
    return ia->ia_addrflags & IN_ADDRF_DUPLICATED ? EADDRNOTAVAIL : 0;
}

static int authorize_port(inpcb *inp, bool reserved, sockaddr_in *sin, kauth_cred *cred)
{
    int request = reserved ? KAUTH_REQ_NETWORK_BIND_PRIVPORT : KAUTH_REQ_NETWORK_BIND_PORT;

    return kauth_authorize_network(cred, KAUTH_NETWORK_BIND, request, inp->inp_socket, sin) ? EACCES
                                                                                            : 0;
}

/* Is the port somebody else's, who does not share it with other users? */
static bool port_of_other_user(inpcb *inp, const sockaddr_in *sin) REQUIRES(softnet_lock)
{
    const uid_t uid = inp->inp_socket->so_uinfo->ui_uid;
    const bool any = sin->sin_addr == zeroin_addr;
    vestige_rec vestige;

    if (uid == 0 || in_multicast(sin->sin_addr))
        return false;
    inpcb *other = inpcb_lookup_local(inp->inp_table, sin->sin_addr, sin->sin_port, true, &vestige);
    if (other)
        return other->inp_socket->so_uinfo->ui_uid != uid &&
               !(any && other->inp_local_addr() == zeroin_addr &&
                 other->inp_socket->so_options & SO_SHAREPORT);
    return vestige.valid && vestige.uid != uid &&
           !(any && vestige.laddr == zeroin_addr && vestige.reuse_port);
}

/* Which options, on both sides, let two sockets have one port? */
static int sharing_options(int options, in_addr addr)
{
    constexpr int both = SO_REUSEADDR | SO_SHAREPORT;

    // The result is a mask for the other socket's options, of which one is enough; 0 means that
    // none helps. With SO_REUSEADDR alone, a group's address gives both options, an ordinary one
    // gives 0.
    return in_multicast(addr) && options & both ? both : options & SO_SHAREPORT;
}

static bool port_in_use(inpcb *inp, const sockaddr_in *sin) REQUIRES(softnet_lock)
{
    const int options = inp->inp_socket->so_options;
    const int sharing = sharing_options(options, sin->sin_addr);
    const bool wildcard = !(options & (SO_REUSEADDR | SO_SHAREPORT));
    vestige_rec vestige;

    inpcb *other =
        inpcb_lookup_local(inp->inp_table, sin->sin_addr, sin->sin_port, wildcard, &vestige);
    if (other)
        return !(other->inp_socket->so_options & sharing);
    return vestige.valid && !(sharing && vestige.reuse_port);
}

/* The system chooses a port, or puts that off. */
static int bind_ephemeral_port(inpcb *inp, sockaddr_in *sin, kauth_cred *cred)
    REQUIRES(softnet_lock)
{
    const bool reserved = inp->inp_flags & INP_LOWPORTRANGE;
    std::uint16_t port;

    if (int error = authorize_port(inp, reserved, sin, cred))
        return error;
    if (int error = portalgo_randport(&port, inp, cred))
        return error;
    inp->inp_flags |= INP_EPHEMERAL;
    (reserved ? inp->inp_table->inpt_lastlow : inp->inp_table->inpt_lastport) = port;
    inpcb_set_port(inp, port);
    return 0;
}

static int bind_given_port(inpcb *inp, sockaddr_in *sin, kauth_cred *cred) REQUIRES(softnet_lock)
{
    // Ports below 1024 need the privileged request: 80 does, 8080 does not.
    if (int error = authorize_port(inp, sin->sin_port < IPPORT_RESERVED, sin, cred))
        return error;
    if (port_of_other_user(inp, sin) || port_in_use(inp, sin))
        return EADDRINUSE;
    inpcb_set_port(inp, sin->sin_port);
    return 0;
}

// The block must have its address before this is called, as INPCB_ST_BOUND files it by address and
// port.
static int inpcb_bind_port(inpcb *inp, sockaddr_in sin, kauth_cred *cred) REQUIRES(softnet_lock)
{
    int error =
        sin.sin_port == 0 ? bind_ephemeral_port(inp, &sin, cred) : bind_given_port(inp, &sin, cred);

    if (error == 0)
        inpcb_set_state(inp, INPCB_ST_BOUND);
    return error;
}

int inpcb_bind(inpcb *inp, const sockaddr_in *sin, lwp *l)
{
    // A block is bound only once; an address without a port counts, too.
    if (inp->inp_lport != 0 || inp->inp_local_addr() != zeroin_addr)
        return EINVAL;
    if (!sin)
        sin = satocsin(&in_any);
    if (sin->sin_len != sizeof(*sin))
        return EINVAL;
    if (int error = inpcb_bindableaddr(inp, sin, l->l_cred))
        return error;

    // The address goes in first, since the block is filed by it. It is taken back on failure, or
    // the next attempt would end at the first check above.
    inp->inp_local_addr() = sin->sin_addr;
    int error = inpcb_bind_port(inp, *sin, l->l_cred);
    if (error)
        inp->inp_local_addr() = zeroin_addr;
    else
        inp->inp_bound_to = sin->sin_addr;
    return error;
}

int inpcb_choose_port(inpcb *inp, lwp *l)
{
    return inpcb_bind_port(inp, in_sockaddr(inp->inp_local_addr()), l->l_cred);
}

/*
 * To 0.0.0.0 means to this host, to 255.255.255.255 to everybody on the network of the socket's own
 * address, or else on the host's first one.
 */
static in_addr destination_of(in_addr addr, in_addr own)
{
    pserialize_read_guard guard;
    in_addr everybody = addr;

    for (const in_ifaddr &ia : in_ifaddrhead) {
        const in_addr here = ia.ia_dest.sin_addr;

        if (addr == zeroin_addr)
            return ia.ia_local.sin_addr;
        if (addr.s_addr != INADDR_BROADCAST)
            break;
        if (!(ia.ifa_ifp->if_flags & IFF_BROADCAST))
            continue;
        if (ia.ia_local.sin_addr == own && here != own)
            return here;
        if (everybody == addr)
            everybody = here;
    }
    return everybody;
}

/* From which of the host's addresses does one send there? */
static int source_for(inpcb *inp, const sockaddr_in *dest, in_addr *source) REQUIRES(softnet_lock)
{
    // A psref belongs to the CPU on which it was taken, so the thread has to stay there until
    // ifa_release().
    bound_guard bound;
    psref ref;
    int error = 0;
    in_ifaddr *ia = in_selectsrc(dest, &inp->inp_rtcache, inp->inp_socket->so_options,
                                 inp->inp_mopts, &error, &ref);

    if (!ia)
        return error ? error : EADDRNOTAVAIL;
    *source = ia->ia_local.sin_addr;
    ifa_release(ia, &ref);
    return 0;
}

int inpcb_connect(inpcb *inp, const sockaddr_in *sin, lwp *l)
{
    vestige_rec vestige;

    if (sin->sin_len != sizeof(*sin))
        return EINVAL;
    if (sin->sin_family != AF_INET)
        return EAFNOSUPPORT;
    if (sin->sin_port == 0 ||
        (in_multicast(sin->sin_addr) && inp->inp_socket->so_socktype == SOCK_STREAM))
        return EADDRNOTAVAIL;

    const in_addr old_source = inp->inp_local_addr();
    const sockaddr_in dest = in_sockaddr(destination_of(sin->sin_addr, old_source), sin->sin_port);
    in_addr source = old_source;
    if (source == zeroin_addr) {
        if (int error = source_for(inp, &dest, &source))
            return error;
    }
    // No two sockets may have the same four numbers, and what is left of an old connection counts,
    // too. The block's own addresses and ports are still as they were, so an error up to here
    // needs no undoing.
    if (inpcb_lookup(inp->inp_table, dest.sin_addr, dest.sin_port, source, inp->inp_lport,
                     &vestige) ||
        vestige.valid)
        return EADDRINUSE;
    if (old_source == zeroin_addr && inp->inp_lport == 0) {
        if (int error = inpcb_bind(inp, nullptr, l))
            return error;
    }

    inp->inp_local_addr() = source;
    inp->inp_foreign_addr() = dest.sin_addr;
    inp->inp_fport = dest.sin_port;
    // The port was put off until both addresses are known. They are therefore set before it is
    // chosen, and taken back if that fails.
    if (inp->inp_bind_on_send) {
        if (int error = inpcb_choose_port(inp, l)) {
            inp->inp_local_addr() = old_source;
            inp->inp_foreign_addr() = zeroin_addr;
            inp->inp_fport = 0;
            return error;
        }
        inp->inp_bind_on_send = false;
    }
    // Until now the block was filed at most by its own address and port. This files it by all four
    // numbers, so it comes after the last change to them.
    inpcb_set_state(inp, INPCB_ST_CONNECTED);
    return 0;
}

void inpcb_disconnect(inpcb *inp, in_addr local)
{
    inp->inp_local_addr() = local;
    inp->inp_foreign_addr() = zeroin_addr;
    inp->inp_fport = 0;
    inpcb_set_state(inp, INPCB_ST_BOUND);
    // Nobody has the socket open any more, so the block goes as well, and callers must not touch
    // it afterwards.
    if (inp->inp_socket->so_state & SS_NOFDREF)
        inpcb_destroy(inp);
}

void inpcb_fetch_sockaddr(const inpcb *inp, sockaddr_in *sin)
{
    *sin = in_sockaddr(inp->inp_local_addr(), inp->inp_lport);
}

void inpcb_fetch_peeraddr(const inpcb *inp, sockaddr_in *sin)
{
    *sin = in_sockaddr(inp->inp_foreign_addr(), inp->inp_fport);
}
