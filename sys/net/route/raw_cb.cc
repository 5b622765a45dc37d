/*
 * Keeps the control blocks of raw sockets in lists and moves messages between these sockets and a
 * protocol. raw_attach links a block that so_pcb already points to, and raw_detach unlinks and
 * frees it. raw_input hands a message to each socket whose block accepts it, while raw_send checks
 * the address and passes the message to the protocol's output function.
 */
#include "net/route/raw_cb.h"
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "lib/libkern/string.h"

int raw_attach(socket *so, int protocol, rawcb_list *blocks)
{
    sosetlock(so);
    auto *rp = static_cast<rawcb *>(so->so_pcb);
    KASSERT_TEXT(rp, "rp != NULL");
    // On failure the block is not in the list yet and still hangs on so_pcb.
    if (int error = soreserve_initial(so, 8192, 16384))
        return error;
    rp->rcb_socket = so;
    rp->rcb_proto.sp_family = std::uint16_t(so->so_proto->pr_domain->dom_family);
    rp->rcb_proto.sp_protocol = std::uint16_t(protocol);
    blocks->push_front(rp);
    KASSERT(solocked(so));
    return 0;
}

void raw_detach(socket *so)
{
    auto *rp = static_cast<rawcb *>(so->so_pcb);

    KASSERT_TEXT(rp, "rp != NULL");
    KASSERT(solocked(so));
    rawcb_list::remove(rp);
    so->so_pcb = nullptr;
    sofree(so); /* gives the lock back, and maybe the socket's memory */
    kmem_free(rp, rp->rcb_size);
    // The caller came with the lock held and gets it back held, but must not touch the socket or
    // the block again.
    mutex_enter(softnet_lock);
}

void raw_disconnect(rawcb *rp)
{
    // Without a descriptor nobody else will detach the socket. The block may be gone afterwards.
    if (rp->rcb_socket->so_state & SS_NOFDREF)
        raw_detach(rp->rcb_socket);
}

static bool same_address(const sockaddr *wanted, const sockaddr *address)
{
    // A block without an address accepts any.
    return !wanted || memcmp(wanted, address, wanted->sa_len) == 0;
}

static void append_message(socket *so, const sockaddr *source, mbuf *m) REQUIRES(softnet_lock)
{
    // The message is used up either way: the buffer takes it, or it is freed below. It is null
    // when the copy failed, which counts as an overflow too.
    if (m && sbappendaddr(&so->so_rcv, source, m, nullptr)) {
        sorwakeup(so);
        return;
    }
    m_freem(m);
    soroverflow(so);
}

void raw_input(mbuf *m, const sockproto *proto, const sockaddr *source, const sockaddr *destination,
               const rawcb_list *blocks)
{
    socket *last = nullptr;

    for (rawcb &rp : *blocks) {
        // Protocol 0 accepts every protocol of the family.
        std::uint16_t protocol = rp.rcb_proto.sp_protocol;
        if (rp.rcb_proto.sp_family != proto->sp_family ||
            (protocol && protocol != proto->sp_protocol) ||
            !same_address(rp.rcb_laddr, destination) || !same_address(rp.rcb_faddr, source) ||
            (rp.rcb_filter && rp.rcb_filter(m, proto, &rp) != 0))
            continue;
        // Each match serves the one before it, so three matches cost two copies. The original
        // stays here until the loop ends, because later filters still read it.
        if (last)
            append_message(last, source, m_copypacket(m, M_NOSLEEP));
        last = rp.rcb_socket;
    }
    /* The last one needs no copy. */
    if (last)
        append_message(last, source, m);
    else
        m_freem(m);
}

static int check_send(const socket *so, const sockaddr *address, const mbuf *control)
    REQUIRES(softnet_lock)
{
    if (control && control->m_len)
        return EINVAL;
    // An address is needed exactly when the socket is not connected.
    if (so->so_state & SS_CONNECTED)
        return address ? EISCONN : 0;
    return address ? 0 : ENOTCONN;
}

int raw_send(socket *so, mbuf *m, const sockaddr *address, mbuf *control, lwp *l,
             int (*output)(mbuf *, socket *))
{
    auto *rp = static_cast<rawcb *>(so->so_pcb);

    KASSERT_TEXT(rp, "rp != NULL");
    int error = check_send(so, address, control);
    // Not needed after the check, and freed whether or not that succeeded.
    m_freem(control);
    if (!error && address)
        error = so->so_proto->pr_usrreqs->pr_connect(so, address, l);
    if (error) {
        m_freem(m);
        return error;
    }
    // From here on the message belongs to the output function, even if it fails.
    error = output(m, so);
    // May free the block, so `rp` is not used after this.
    if (address)
        raw_disconnect(rp);
    return error;
}

// The block must have a local address, and the caller's buffer room for its sa_len bytes.
void raw_setsockaddr(const rawcb *rp, sockaddr *address)
{
    memcpy(address, rp->rcb_laddr, rp->rcb_laddr->sa_len);
}

void raw_setpeeraddr(const rawcb *rp, sockaddr *address)
{
    memcpy(address, rp->rcb_faddr, rp->rcb_faddr->sa_len);
}

void *raw_ctlinput(int, const sockaddr *, void *)
{
    return nullptr;
}
