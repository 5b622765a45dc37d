/* Taps of interfaces that are there before packet capture is, and how they are handed over. */
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "net/capture/capture.h"

struct bpf_pending_attach {
    tailq_link<bpf_pending_attach> pa_link;
    ifnet *pa_ifp;
    int pa_dlt;
    unsigned pa_hdrlen;
    bpf_if **pa_driverp;
};

static constinit kmutex handovermtx = {};
static constinit tailq<bpf_pending_attach, &bpf_pending_attach::pa_link>
    lagdrvs GUARDED_BY(handovermtx);
static constinit kcondvar handovercv = {};
static constinit bool handover GUARDED_BY(handovermtx) = false;

extern "C" {

/* True: the others have been waited for, and the current table is asked. */
static bool handover_awaited() LETS_GO(handovermtx)
{
    if (!handover)
        return false;
    while (handover)
        cv_wait(&handovercv, &handovermtx);
    return true;
}

static void bpf_stub_attach(ifnet *ifp, int dlt, unsigned hdrlen, bpf_if **driverp)
{
    auto *pending = kmem_new<bpf_pending_attach>();
    pending->pa_ifp = ifp;
    pending->pa_dlt = dlt;
    pending->pa_hdrlen = hdrlen;
    pending->pa_driverp = driverp;
    {
        const mutex_guard guard(handovermtx);
        if (!handover_awaited()) {
            *driverp = nullptr;
            lagdrvs.push_back(pending);
            return;
        }
    }
    kmem_delete(pending);
    bpf_ops->bpf_attach(ifp, dlt, hdrlen, driverp);
}

static bpf_pending_attach *take_pending(const ifnet *ifp) REQUIRES(handovermtx)
{
    for (bpf_pending_attach &pending : lagdrvs)
        if (!ifp || pending.pa_ifp == ifp) {
            lagdrvs.remove(&pending);
            return &pending;
        }
    return nullptr;
}

static void bpf_stub_detach(ifnet *ifp)
{
    {
        const mutex_guard guard(handovermtx);
        if (!handover_awaited()) {
            while (bpf_pending_attach *pending = take_pending(ifp))
                kmem_delete(pending);
            return;
        }
    }
    bpf_ops->bpf_detach(ifp);
}

void bpf_ops_handover_enter(const struct bpf_ops *ops)
{
    mutex_enter(&handovermtx);
    handover = true;
    while (bpf_pending_attach *pending = take_pending(nullptr)) {
        mutex_exit(&handovermtx);
        ops->bpf_attach(pending->pa_ifp, pending->pa_dlt, pending->pa_hdrlen, pending->pa_driverp);
        kmem_delete(pending);
        mutex_enter(&handovermtx);
    }
    mutex_exit(&handovermtx);
}

void bpf_ops_handover_exit()
{
    const mutex_guard guard(handovermtx);

    handover = false;
    cv_broadcast(&handovercv);
}

static void warn()
{
    printf("bpf method called without attached bpf_if\n");
}
}

static constinit const struct bpf_ops bpf_ops_stub = {
    .bpf_attach = bpf_stub_attach,
    .bpf_detach = bpf_stub_detach,
    .bpf_change_type = [](ifnet *, int, unsigned) {},
    .bpf_mtap = [](bpf_if *, mbuf *, unsigned) { warn(); },
    .bpf_mtap2 = [](bpf_if *, void *, unsigned, mbuf *, unsigned) { warn(); },
    .bpf_mtap_af = [](bpf_if *, std::uint32_t, mbuf *, unsigned) { warn(); },
    .bpf_mtap_sl_in = [](bpf_if *, std::uint8_t *, mbuf **) { warn(); },
    .bpf_mtap_sl_out = [](bpf_if *, std::uint8_t *, mbuf *) { warn(); },
    .bpf_mtap_softint_init = [](ifnet *) {},
    .bpf_mtap_softint = [](ifnet *, mbuf *) { warn(); },
    .bpf_register_track_event = nullptr,
    .bpf_deregister_track_event = nullptr,
};

constinit const struct bpf_ops *bpf_ops = &bpf_ops_stub;

void bpf_setops()
{
    mutex_init(&handovermtx, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&handovercv, "bpfops");
}
