/* Packets that programs send through the capture device, with their link-level header. */
#include "abi/errno.h"
#include "abi/socket.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"
#include "net/capture/capture.h"
#include "net/capture/filter.h"
#include "uvm/uio.h"

namespace
{
/* What packets of a kind of link begin with when they are written. */
struct link_layer {
    std::uint32_t dlt;
    std::uint8_t header;
    std::uint8_t alignment; /* so that what follows stands at a multiple of 4 */
    std::uint8_t family;
};

constexpr link_layer link_layers[] = {
    {.dlt = DLT_NULL, .header = 0, .alignment = 0, .family = AF_UNSPEC},
    {.dlt = DLT_EN10MB, .header = 14, .alignment = 2, .family = AF_UNSPEC},
    {.dlt = 7, .header = 3, .alignment = 5, .family = AF_UNSPEC},
    {.dlt = 8, .header = 0, .alignment = 0, .family = AF_INET},
    {.dlt = 9, .header = 0, .alignment = 0, .family = AF_UNSPEC},
    {.dlt = 10, .header = 16, .alignment = 0, .family = AF_LINK},
    {.dlt = 115, .header = 6, .alignment = 2, .family = AF_UNSPEC},
};

/* The tap that a descriptor is attached to, for as long as a packet is sent through it. */
class held_tap
{
public:
    explicit held_tap(bpf_desc *d)
    {
        const mutex_guard guard(d->bd_mtx);
        tap_ = d->bd_bif;
        if (tap_)
            psref_acquire(&reference_, &tap_->bif_psref, bpf_psref_class);
    }
    ~held_tap()
    {
        if (tap_)
            psref_release(&reference_, &tap_->bif_psref, bpf_psref_class);
    }
    held_tap(const held_tap &) = delete;
    held_tap &operator=(const held_tap &) = delete;

    explicit operator bool() const { return tap_ && !if_is_deactivated(tap_->bif_ifp); }
    const bpf_if *operator->() const { return tap_; }

private:
    const bound_guard bound_;
    psref reference_;
    bpf_if *tap_;
};
} // namespace

static int link_layer_of(const bpf_if *bp, link_layer *link)
{
    for (const link_layer &known : link_layers)
        if (known.dlt == bp->bif_dlt) {
            *link = known;
            if (bp->bif_dlt == DLT_NULL && bp->bif_ifp->if_type == IFT_LOOP)
                link->header = sizeof(std::uint32_t);
            return 0;
        }
    return EIO;
}

static int copy_from_program(mbuf *m, uio *uio)
{
    for (;;) {
        const int piece = min(int(uio->uio_resid), M_TRAILINGSPACE(m));
        m->m_len = piece;
        if (int error = uiomove(m->m_data, piece, uio))
            return error;
        if (uio->uio_resid == 0)
            return 0;
        m->m_next = m_getcl(M_MAYSLEEP, MT_DATA, 0);
        if (!m->m_next)
            return ENOBUFS;
        m = m->m_next;
    }
}

/* All that is written, the link-level header included. */
static int read_packet(uio *uio, unsigned alignment, mbuf **packet)
{
    const int length = uio->uio_resid;
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);

    if (!m)
        return ENOBUFS;
    if (length + int(alignment) > MHLEN && !m_clget(m, M_MAYSLEEP)) {
        m_freem(m);
        return ENOBUFS;
    }
    m->m_data += alignment;
    m->m_pkthdr.len = length;
    if (int error = copy_from_program(m, uio)) {
        m_freem(m);
        return error;
    }
    *packet = m;
    return 0;
}

static bool may_be_written(const bpf_desc *d, const mbuf *m)
{
    const pserialize_read_guard reading;
    const bpf_filter_rec *filter = __atomic_load_n(&d->bd_wfilter, __ATOMIC_RELAXED);
    const std::uint32_t length = m->m_pkthdr.len;

    if (!filter)
        return true;
    return m->m_next ? bpf_filter(filter->bf_insn, static_cast<const m_hdr *>(m), length, 0) != 0
                     : bpf_filter(filter->bf_insn, m->m_data, length, length) != 0;
}

/* Take the header off the packet, and make the address of it that the interface sends to. */
static void take_header(mbuf *m, const link_layer &link, const ifnet *ifp, sockaddr_storage *to)
{
    auto *address = reinterpret_cast<sockaddr *>(to);

    *to = {};
    address->sa_len = sizeof(*to);
    address->sa_family = link.family;
    if (link.header == 0)
        return;
    if (ifp->if_type == IFT_LOOP) {
        std::uint32_t family;
        m_copydata(m, 0, sizeof(family), &family);
        address->sa_family = std::uint8_t(family);
    } else {
        m_copydata(m, 0, link.header, address->sa_data);
    }
    m_adj(m, link.header);
}

static void receive_packet(ifnet *ifp, mbuf *m)
{
    if (ifp->if_percpuq) {
        if_percpuq_enqueue(ifp->if_percpuq, m);
    } else {
        const spl_guard level(IPL_SOFTNET);
        if_input(ifp, m);
    }
}

static int send_packet(const bpf_desc *d, const link_layer &link, ifnet *ifp, mbuf *m)
{
    sockaddr_storage to;
    mbuf *back = nullptr;

    m->m_pkthdr.rcvif.index = 0;
    if (d->bd_feedback && ifp->if_ops.input) { /* what loopback interfaces send comes back anyway */
        if (mbuf *copy = m_dup(m, 0, M_COPYALL, M_NOSLEEP)) {
            back = m; /* which is aligned for those who receive it */
            back->m_pkthdr.rcvif.index = ifp->if_index;
            m = copy;
        }
        m->m_flags |= M_LINK1; /* it is captured as it comes back */
    }
    take_header(m, link, ifp, &to);
    if (d->bd_hdrcmplt && ifp->if_type != IFT_LOOP)
        reinterpret_cast<sockaddr &>(to).sa_family = AF_HDRCMPLT;
    const int error = ifp->if_ops.output(ifp, m, reinterpret_cast<const sockaddr *>(&to), nullptr);
    if (back && error == 0)
        receive_packet(ifp, back);
    else
        m_freem(back);
    return error;
}

/* No longer than the interface can take. */
static int look_at_link(bpf_desc *d, std::size_t length, link_layer *link)
{
    const held_tap tap(d);

    if (!tap)
        return ENXIO;
    if (length == 0)
        return 0;
    if (int error = link_layer_of(tap.operator->(), link))
        return error;
    return length < link->header || length - link->header > tap->bif_ifp->if_mtu ? EMSGSIZE : 0;
}

int bpf_write(file *fp, off_t *, uio *uio, kauth_cred *, int)
{
    bpf_desc *d = bpf_used(fp);
    const std::size_t length = uio->uio_resid;
    link_layer link = {};
    mbuf *m;

    getnanotime(&d->bd_mtime);
    if (int error = look_at_link(d, length, &link))
        return error;
    if (length == 0)
        return 0;
    /* Nothing is held meanwhile: the program's memory may be slow. */
    if (int error = read_packet(uio, link.alignment, &m))
        return error;
    if (!may_be_written(d, m)) {
        m_freem(m);
        return EPERM;
    }

    const held_tap tap(d);
    if (!tap || tap->bif_dlt != link.dlt) {
        m_freem(m);
        return ENXIO;
    }
    ifnet *ifp = tap->bif_ifp;
    if (length - link.header > ifp->if_mtu) {
        m_freem(m);
        return EMSGSIZE;
    }
    return send_packet(d, link, ifp, m);
}
