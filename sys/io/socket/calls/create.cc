/* Making sockets, listening, accepting and ending. */
#include "abi/errno.h"
#include "io/socket/calls/calls.h"
#include "io/socket/calls/syscalls.h"
#include "io/socket/domain.h"
#include "io/socket/file.h"
#include "io/socket/transfer.h"
#include "kern/auth/cred.h"
#include "kern/signal/syscalls.h"
#include "machine/copy.h"

int sys___socket30(lwp *, const sys___socket30_args *args, register_t *fd)
{
    int created;

    if (int error = fsocreate(
            {.domain = args->domain, .type = args->type, .protocol = args->protocol}, &created))
        return error;
    *fd = created;
    return 0;
}

static int connect_both(socket *one, socket *other)
{
    socket_guard guard(one);

    if (int error = soconnect2(one, other))
        return error;
    /* Each datagram socket has only one direction. */
    return one->so_socktype == SOCK_DGRAM ? soconnect2(other, one) : 0;
}

int sys_socketpair(lwp *, const sys_socketpair_args *args, register_t *)
{
    unpublished_socket one, other;
    socket_setup setup = {.domain = args->domain, .type = args->type, .protocol = args->protocol};

    if (int error = one.create(setup))
        return error;
    setup.lock_of = one.so;
    if (int error = other.create(setup))
        return error;
    if (int error = connect_both(one.so, other.so))
        return error;
    const int fds[2] = {one.fp.descriptor(), other.fp.descriptor()};
    if (int error = copyout(fds, args->rsv, sizeof(fds)))
        return error;
    other.publish(args->type);
    one.publish(args->type);
    return 0;
}

int sys_listen(lwp *l, const sys_listen_args *args, register_t *)
{
    held_socket so;

    if (int error = so.find(args->s))
        return error;
    return solisten(so.so, args->backlog, l);
}

int sys_shutdown(lwp *, const sys_shutdown_args *args, register_t *)
{
    held_socket so;

    if (int error = so.find(args->s))
        return error;
    std::optional<spl_guard> network_waits;
    socket_guard guard(so.so);
    hold_network_back(so.so, &network_waits);
    return soshutdown(so.so, args->how);
}

/* A signal mask for the time of a call. */
class mask_guard
{
public:
    explicit mask_guard(const sigset_t *mask) : set_(mask)
    {
        if (set_)
            sigsuspendsetup(curlwp, mask);
    }
    ~mask_guard()
    {
        if (set_)
            sigsuspendteardown(curlwp);
    }
    mask_guard(const mask_guard &) = delete;
    mask_guard &operator=(const mask_guard &) = delete;

private:
    bool set_;
};

static int await_connection(socket *so) LETS_GO(lock_of(so))
{
    const unsigned restarts = so->so_restarts;

    if (!(so->so_proto->pr_flags & PR_LISTENS))
        return EOPNOTSUPP;
    if (!(so->so_options & SO_ACCEPTCONN))
        return EINVAL;
    if (so->so_state & SS_NONBLOCK && so->so_completeq.empty())
        return EWOULDBLOCK;
    while (so->so_completeq.empty() && !so->so_lasterror) {
        if (so->so_state & SS_NOMORERECV)
            return ECONNABORTED;
        if (has_to_leave(so, restarts))
            return ERESTART;
        if (int error = sowait(so, true, 0))
            return error;
    }
    return std::exchange(so->so_lasterror, 0);
}

/* The connection that has waited longest; nothing of it is locked afterwards. */
static int take_connection(socket *head, sockaddr *peer, socket **taken) REQUIRES(lock_of(head))
{
    socket *so = head->so_completeq.first();

    knote_post(&head->so_rcv.sb_selrec.sel_klist, NOTE_SUBMIT);
    if (!soqremque(so, 1))
        panic("accept");
    kauth_cred_hold(head->so_owncred);
    so->so_owncred = head->so_owncred;
    *taken = so;
    return soaccept(so, peer);
}

int do_sys_accept(const accept_request &request, sockaddr *peer, register_t *fd)
{
    held_socket listening;
    unpublished_socket accepted;

    if (int error = listening.find(request.fd))
        return error;
    if (int error = accepted.fp.allocate())
        return error;

    {
        mask_guard mask(request.mask);
        socket_guard guard(listening.so);
        if (int error = await_connection(listening.so))
            return error;
        if (int error = take_connection(listening.so, peer, &accepted.so))
            return error;
    }
    *fd = accepted.publish(request.flags, listening.fp->f_flag & ~request.not_inherited);
    return 0;
}

static int accept_and_tell(const accept_request &request, const sys_accept_args &to, register_t *fd)
{
    any_address name;
    register_t created;

    name.address.sa_len = UINT8_MAX;
    if (int error = do_sys_accept(request, &name.address, &created))
        return error;
    if (int error = copyout_sockname_sb(to.name, to.anamelen, MSG_LEN_IN_USER, &name.address)) {
        fd_guard(created).close();
        return error;
    }
    *fd = created;
    return 0;
}

int sys_accept(lwp *, const sys_accept_args *args, register_t *fd)
{
    return accept_and_tell({.fd = args->s}, *args, fd);
}

int sys_paccept(lwp *, const sys_paccept_args *args, register_t *fd)
{
    sigset_t mask;

    if (args->sigmask) {
        if (int error = copyin(args->sigmask, &mask))
            return error;
    }
    return accept_and_tell({.fd = args->s,
                            .mask = args->sigmask ? &mask : nullptr,
                            .flags = args->flags,
                            .not_inherited = FNONBLOCK},
                           {args->s, args->name, args->anamelen}, fd);
}
