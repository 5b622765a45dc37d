/* The taps: where interfaces say what their packets look like, and show them. */
#include "abi/errno.h"
#include "io/descriptor/file.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/sched/softint.h"
#include "net/capture/capture.h"

constinit pslist<bpf_if, &bpf_if::bif_iflist_entry> bpf_iflist;
constinit pslist<bpf_desc, &bpf_desc::bd_bpf_dlist_entry> bpf_dlist;
constinit kmutex bpf_mtx = {};
constinit pserialize *bpf_psz = nullptr;
constinit psref_class *bpf_psref_class = nullptr;
constinit percpu *bpf_gstats_percpu = nullptr;
constinit void *bpf_signal_si = nullptr;

static bpf_if *tap_of(bpf_if *const *driverp)
{
    for (bpf_if &bp : bpf_iflist)
        if (bp.bif_driverp == driverp)
            return &bp;
    return nullptr;
}

static bpf_if *first_tap_of(const ifnet *ifp)
{
    for (bpf_if &bp : bpf_iflist)
        if (bp.bif_ifp == ifp)
            return &bp;
    return nullptr;
}

extern "C" {

static void _bpfattach(ifnet *ifp, int dlt, unsigned hdrlen, bpf_if **driverp)
{
    auto *bp = kmem_new<bpf_if>();

    bp->bif_driverp = driverp;
    bp->bif_dlt = dlt;
    bp->bif_hdrlen = hdrlen;
    bp->bif_ifp = ifp;
    psref_target_init(&bp->bif_psref, bpf_psref_class);
    *driverp = nullptr;

    const mutex_guard guard(bpf_mtx);
    bpf_iflist.push_front(bp);
}

static void tell_trackers(bpf_if *bp, int event) REQUIRES(bpf_mtx)
{
    for (bpf_tracker &tracker : bp->bif_trackers)
        tracker.bpf_callback(bp, bp->bif_ifp, bp->bif_dlt, event);
}

void bpf_attachd(bpf_desc *d, bpf_if *bp)
{
    {
        const mutex_guard settings(d->bd_mtx);
        d->bd_bif = bp;
    }
    bp->bif_dlist.push_front(d);
    *bp->bif_driverp = bp;
    tell_trackers(bp, BPF_TRACK_EVENT_ATTACH);
}

void bpf_detachd(bpf_desc *d)
{
    bpf_if *bp = d->bd_bif;

    if (d->bd_promisc) {
        d->bd_promisc = false;
        if (int error = ifpromisc(bp->bif_ifp, 0))
            printf("%s: ifpromisc failed: %d", __func__, error);
    }
    {
        const mutex_guard settings(d->bd_mtx);
        d->bd_bif = nullptr;
    }
    bp->bif_dlist.remove(d);
    if (bp->bif_dlist.empty())
        *bp->bif_driverp = nullptr;
    pserialize_perform(bpf_psz);
    tell_trackers(bp, BPF_TRACK_EVENT_DETACH);
}

static void destroy_tap(bpf_if *bp) REQUIRES(bpf_mtx)
{
    bpf_iflist.remove(bp);
    pserialize_perform(bpf_psz);
    psref_target_destroy(&bp->bif_psref, bpf_psref_class);
    while (bpf_tracker *tracker = bp->bif_trackers.pop_front())
        kmem_delete(tracker);
    if (bp->bif_si) {
        softint_disestablish(bp->bif_si);
        while (mbuf *m = bp->bif_received.pop_front())
            m_freem(m);
    }
    kmem_delete(bp);
}

static bpf_desc *descriptor_on(const ifnet *ifp)
{
    for (bpf_desc &d : bpf_dlist)
        if (d.bd_bif && d.bd_bif->bif_ifp == ifp)
            return &d;
    return nullptr;
}

static void _bpfdetach(ifnet *ifp)
{
    const mutex_guard guard(bpf_mtx);

    while (bpf_desc *d = descriptor_on(ifp))
        bpf_detachd(d);
    while (bpf_if *bp = first_tap_of(ifp))
        destroy_tap(bp);
}

static void _bpf_change_type(ifnet *ifp, int dlt, unsigned hdrlen)
{
    const mutex_guard guard(bpf_mtx);
    bpf_if *bp = tap_of(&ifp->if_bpf);

    if (!bp)
        panic("bpf_change_type");
    bp->bif_dlt = dlt;
    bp->bif_hdrlen = hdrlen;
}

static int _bpf_register_track_event(bpf_if **driverp,
                                     void (*callback)(bpf_if *, ifnet *, int, int))
{
    auto *tracker = kmem_new<bpf_tracker>();
    tracker->bpf_callback = callback;
    {
        const mutex_guard guard(bpf_mtx);
        if (bpf_if *bp = tap_of(driverp)) {
            bp->bif_trackers.push_front(tracker);
            return 0;
        }
    }
    kmem_delete(tracker);
    return ENOENT;
}

static bpf_tracker *take_tracker(bpf_if *const *driverp,
                                 void (*callback)(bpf_if *, ifnet *, int, int))
{
    const mutex_guard guard(bpf_mtx);

    for (bpf_if &bp : bpf_iflist) {
        if (bp.bif_driverp != driverp)
            continue;
        for (bpf_tracker &tracker : bp.bif_trackers)
            if (tracker.bpf_callback == callback) {
                bp.bif_trackers.remove(&tracker);
                return &tracker;
            }
    }
    return nullptr;
}

static int _bpf_deregister_track_event(bpf_if **driverp,
                                       void (*callback)(bpf_if *, ifnet *, int, int))
{
    bpf_tracker *tracker = take_tracker(driverp, callback);

    if (!tracker)
        return ENOENT;
    kmem_delete(tracker);
    return 0;
}

/* A program wrote it, and it is received as well: there it is captured. */
static bool is_written_copy(mbuf *m)
{
    if (!(m->m_flags & M_LINK1) || m->m_pkthdr.rcvif.index != 0)
        return false;
    m->m_flags &= ~M_LINK1;
    return true;
}

static void deliver_chain(bpf_if *bp, const m_hdr *m, unsigned length, unsigned direction)
{
    if (length == 0)
        return;
    if (unsigned(m->m_len) == length)
        bpf_deliver(bp, m->m_data, length, length, direction);
    else
        bpf_deliver(bp, m, length, 0, direction);
}

static void _bpf_mtap(bpf_if *bp, mbuf *m, unsigned direction)
{
    if (!is_written_copy(m))
        deliver_chain(bp, m, m_length(m), direction);
}

static void deliver_behind(bpf_if *bp, void *header, unsigned length, mbuf *m, unsigned direction)
{
    m_hdr first = {};

    first.m_next = m;
    first.m_data = static_cast<char *>(header);
    first.m_len = length;
    first.m_type = MT_DATA;
    deliver_chain(bp, &first, length + m_length(m), direction);
}

static void _bpf_mtap2(bpf_if *bp, void *header, unsigned length, mbuf *m, unsigned direction)
{
    if (!is_written_copy(m))
        deliver_behind(bp, header, length, m, direction);
}

static void _bpf_mtap_af(bpf_if *bp, std::uint32_t family, mbuf *m, unsigned direction)
{
    deliver_behind(bp, &family, sizeof(family), m, direction);
}

static constexpr unsigned SLIP_HDRLEN = 16; /* a direction, and what the line has */

static void slip_header(std::uint8_t (&header)[SLIP_HDRLEN], bool sent, const std::uint8_t *line)
{
    header[0] = sent;
    for (unsigned i = 1; i < SLIP_HDRLEN; i++)
        header[i] = line[i - 1];
}

static void _bpf_mtap_sl_in(bpf_if *bp, std::uint8_t *line, mbuf **m)
{
    std::uint8_t header[SLIP_HDRLEN];

    slip_header(header, false, line);
    _bpf_mtap2(bp, header, SLIP_HDRLEN, *m, BPF_D_IN);
}

static void _bpf_mtap_sl_out(bpf_if *bp, std::uint8_t *line, mbuf *m)
{
    std::uint8_t header[SLIP_HDRLEN];

    slip_header(header, true, line);
    _bpf_mtap2(bp, header, SLIP_HDRLEN, m, BPF_D_OUT);
    m_freem(m);
}

static void bpf_mtap_si(void *argument)
{
    auto bp = static_cast<bpf_if *>(argument);
    auto next = [bp] {
        const spl_guard level(IPL_VM);
        return bp->bif_received.pop_front();
    };

    while (mbuf *m = next()) {
        bpf_ops->bpf_mtap(bp, m, BPF_D_IN);
        m_freem(m);
    }
}

static void _bpf_mtap_softint_init(ifnet *ifp)
{
    const mutex_guard guard(bpf_mtx);
    bpf_if *bp = first_tap_of(ifp);

    if (!bp)
        panic("%s: no bpf_if found for %s", __func__, ifp->if_name);
    bp->bif_received = {};
    bp->bif_si = softint_establish(SOFTINT_NET, bpf_mtap_si, bp);
    if (!bp->bif_si)
        panic("%s: softint_establish() failed", __func__);
}

static void _bpf_mtap_softint(ifnet *ifp, mbuf *m)
{
    bpf_if *bp = ifp->if_bpf;

    KASSERT(cpu_intr_p());
    if (bp->bif_dlist.empty())
        return;
    mbuf *copy = m_dup(m, 0, M_COPYALL, M_NOSLEEP);
    if (!copy)
        return;
    const spl_guard level(IPL_VM);
    bp->bif_received.push_back(copy);
    softint_schedule(bp->bif_si);
}
}

constinit const struct bpf_ops bpf_ops_kernel = {
    .bpf_attach = _bpfattach,
    .bpf_detach = _bpfdetach,
    .bpf_change_type = _bpf_change_type,
    .bpf_mtap = _bpf_mtap,
    .bpf_mtap2 = _bpf_mtap2,
    .bpf_mtap_af = _bpf_mtap_af,
    .bpf_mtap_sl_in = _bpf_mtap_sl_in,
    .bpf_mtap_sl_out = _bpf_mtap_sl_out,
    .bpf_mtap_softint_init = _bpf_mtap_softint_init,
    .bpf_mtap_softint = _bpf_mtap_softint,
    .bpf_register_track_event = _bpf_register_track_event,
    .bpf_deregister_track_event = _bpf_deregister_track_event,
};
