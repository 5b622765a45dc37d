/*
 * Long streams are copied once. When the buffer between two processes is full, the writer sleeps
 * with the rest in its own memory, and the reader who has emptied the buffer takes it from there.
 */
#include "io/socket/local/unpcb.h"
#include "lib/libkern/minmax.h"
#include "uvm/map/map.h"
#include "uvm/pager/resident.h"
#include "uvm/uio.h"

/* A call takes so much at most, as it lets nobody else run meanwhile. */
static constexpr std::size_t LONGEST = 65536;

static std::size_t bytes_in_page(const uio *uio)
{
    const iovec *iov = uio->uio_iov;
    return min<std::size_t>(iov->iov_len, PAGE_SIZE - (iov->iov_base.address() & PAGE_MASK));
}

/*
 * Where the kernel sees the next bytes of another process, and how many of them lie together.
 * Null: they are not in memory. Good until the thread sleeps.
 */
static char *find_bytes(const uio *uio, std::size_t *length)
{
    const vaddr_t va = uio->uio_iov->iov_base.address();
    vm_map *map = &uio->uio_vmspace->vm_map_;
    uvm_paddr_t pa;
    /* Page tables know nothing of addresses that no program can have. */
    if (uio->uio_vmspace == &vmspace0 || va >= vm_map_max(map) || !pmap_extract(map->pmap, va, &pa))
        return nullptr;
    *length = bytes_in_page(uio);
    const vm_page *pg = uvm_phys_to_vm_page(pa);
    return pg ? resident_data(pg, va) : nullptr;
}

static void skip_empty_pieces(uio *uio)
{
    while (uio->uio_resid > 0 && uio->uio_iov->iov_len == 0) {
        uio->uio_iov++;
        uio->uio_iovcnt--;
    }
}

/* EFAULT: the reader's memory has to be made writable first. */
static int take_rest(uio *from, uio *to, std::size_t *left)
{
    while (*left > 0) {
        skip_empty_pieces(from);
        skip_empty_pieces(to);
        if (from->uio_resid == 0 || to->uio_resid == 0)
            return 0;
        std::size_t length;
        char *bytes = find_bytes(from, &length);
        if (!bytes)
            return 0;
        length = min(min(length, bytes_in_page(to)), *left);
        if (int error = uiomove_now(bytes, length, to))
            return error;
        uio_advance(from, length);
        *left -= length;
    }
    return 0;
}

/* Where the next bytes go. What is there stays. */
static int touch(const uio *to)
{
    const auto at = to->uio_iov->iov_base.as<unsigned char>();
    unsigned char byte;
    const int error = ufetch_char(at, &byte);
    return error ? error : ustore_char(at, byte);
}

static uio *rest_for(const socket *so) REQUIRES(lock_of(so))
{
    const unpcb *peer = unpcb_of(so)->unp_conn;
    if (!peer || so->so_rcv.sb_cc > 0 || so->so_rcv.sb_flags & SB_LOCK ||
        so->so_state & SS_NOMORERECV)
        return nullptr;
    return peer->unp_socket->so_snd.sb_unsent;
}

/* Whatever happens here, the call has read something already. */
[[gnu::noinline]] static void receive_rest(socket *so, uio *to)
{
    std::size_t left = LONGEST;

    do {
        const socket_guard guard(so);
        uio *rest = rest_for(so);
        if (!rest || take_rest(rest, to, &left) == 0)
            return;
    } while (touch(to) == 0 && to->uio_resid > 0);
}

int unp_receive(socket *so, const receive_request &request)
{
    const int error = soreceive(so, request);
    const bool plain = !request.packet && (!request.flags || *request.flags == 0);

    if (!error && plain && request.uio->uio_resid > 0)
        receive_rest(so, request.uio);
    return error;
}
