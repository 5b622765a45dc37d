/* Queue heads in their schedules: opening an endpoint, and letting go of it. */
#include "dev/usb/device/device.h"
#include "dev/usb/ehci/ehci.h"
#include "dev/usb/hub/root_ports.h"

/* The controller follows the links all the time: what is linked must lead on already. */
void ehci_add_qh(ehci_soft_qh *sqh, ehci_soft_qh *after)
{
    // The software chain and the controller's links change together; ehci_remove_qh searches the
    // one to mend the other.
    sqh->next = after->next;
    sqh->qh.qh_link = after->qh.qh_link;
    usb_syncmem(&sqh->dma, sqh->offs, sizeof(sqh->qh), BUS_DMASYNC_PREWRITE | BUS_DMASYNC_PREREAD);
    after->next = sqh;
    after->qh.qh_link = sqh->physaddr | EHCI_LINK_QH;
    usb_syncmem(&after->dma, after->offs, sizeof(after->qh),
                BUS_DMASYNC_PREWRITE | BUS_DMASYNC_PREREAD);
}

void ehci_remove_qh(ehci_softc *sc, ehci_soft_qh *sqh, ehci_soft_qh *head)
{
    // There are only forward links, so the predecessor has to be searched for from the head.
    ehci_soft_qh *before = head;
    while (before && before->next != sqh)
        before = before->next;
    if (!before)
        panic("ehci_rem_qh: ED not found");
    before->next = sqh->next;
    before->qh.qh_link = sqh->qh.qh_link;
    usb_syncmem(&before->dma, before->offs, sizeof(before->qh),
                BUS_DMASYNC_PREWRITE | BUS_DMASYNC_PREREAD);
    // Returns after waiting for the controller to let go, so that the caller can reuse the queue
    // head. Either wait may give up the lock for a while. The queue head's own link is left alone,
    // for a controller that is still on it.
    if (head == sc->sc_async_head)
        ehci_sync_hc(sc);
    else
        ehci_wait_for_frames(sc);
}

ehci_soft_qh *ehci_head_of(ehci_softc *sc, const ehci_pipe *epipe)
{
    // -1 from ehci_alloc_sqh means the ring. The slot must not change while the queue head is
    // linked, or removal would search the wrong chain.
    const int slot = epipe->sqh->islot;
    return slot < 0 ? sc->sc_async_head : sc->sc_islots[slot];
}

/* Milliseconds between two questions to an interrupt endpoint. */
static unsigned interval_of(const usbd_pipe *pipe)
{
    if (pipe->up_interval != USBD_DEFAULT_INTERVAL)
        return unsigned(pipe->up_interval);
    unsigned interval = pipe->up_endpoint->ue_edesc->bInterval;
    // Slower devices give their interval in milliseconds already.
    if (pipe->up_dev->ud_speed != USB_SPEED_HIGH)
        return interval;
    if (interval == 0)
        interval = 1;
    // Fast devices give an exponent in microframes: 7 means 64 of them, or 8 ms. 1 to 3 come out
    // as 0, which choose_slot treats as 1.
    return interval > 16 ? EHCI_MAX_POLLRATE : (1u << (interval - 1)) / 8;
}

/* A node of the tree that is visited that often, and not always the same one. */
static int choose_slot(ehci_softc *sc, unsigned interval) REQUIRES(usb_lock)
{
    // Rounds down to a power of two, so that the endpoint is asked at least as often as it wants,
    // up to the limit of the tree. The nodes of period p are numbered p - 1 to 2p - 2: interval 10
    // gives period 8, and if the low three bits of sc_rand are 5, the slot is (8 | 5) - 1 = 12.
    unsigned period = EHCI_MAX_POLLRATE;
    while (period > 1 && period > interval)
        period /= 2;
    // An odd step through a list whose size is a power of two reaches each value before one
    // repeats.
    sc->sc_rand = (sc->sc_rand + 191) % sc->sc_flsize;
    return int(period | (sc->sc_rand & (period - 1))) - 1;
}

std::uint32_t ehci_translator_of(const ehci_softc *sc, const usbd_device *dev)
{
    // The high-speed port through which a slower device is reached; its hub does the translating.
    // The result has the layout of qh_endphub.
    const usbd_port *port = dev->ud_myhsport;
    if (!port)
        return 0;
    /* The root ports' own translators answer to address 0. */
    const std::uint8_t address = port->up_parent->ud_addr;
    const bool own = (sc->sc_flags & EHCIF_ETTF) && address == sc->sc_bus.ub_rhaddr;
    return std::uint32_t{port->up_portno} << 23 | (own ? 0u : address + 0u) << 16;
}

static void fill_queue_head(const ehci_softc *sc, const usbd_pipe *pipe, ehci_soft_qh *sqh)
{
    const usbd_device *dev = pipe->up_dev;
    const usb_endpoint_descriptor &ed = *pipe->up_endpoint->ue_edesc;
    const unsigned type = ed.bmAttributes & UE_XFERTYPE;
    const bool fast = dev->ud_speed == USB_SPEED_HIGH;

    // EHCI_QH_DTC takes the toggle from the transfer descriptors, which is why the pipe has to
    // remember nexttoggle.
    std::uint32_t endpoint = dev->ud_addr | (ed.bEndpointAddress & UE_ADDR) << 8 | EHCI_QH_DTC |
                             UE_GET_SIZE(ed.wMaxPacketSize) << 16;
    std::uint32_t hub = EHCI_QH_MULT_1;
    // A start mask other than zero is also what marks a queue head as belonging to the periodic
    // schedule.
    if (type == UE_INTERRUPT)
        hub |= 0x02; /* microframe 1 */
    if (fast) {
        endpoint |= EHCI_QH_SPEED_HIGH | (type == UE_INTERRUPT ? 0 : EHCI_QH_NRL_4 + 0u);
    } else {
        endpoint |= dev->ud_speed == USB_SPEED_LOW ? EHCI_QH_SPEED_LOW : EHCI_QH_SPEED_FULL;
        if (type == UE_CONTROL)
            endpoint |= EHCI_QH_CTL;
        else if (type == UE_INTERRUPT)
            hub |= 0x3800; /* its answer comes in one of the microframes 3 to 5 */
        hub |= ehci_translator_of(sc, dev);
    }

    sqh->qh.qh_endp = endpoint;
    sqh->qh.qh_endphub = hub;
    // No transfer yet: all links end and the status is not active, so the controller passes over
    // it once it is linked.
    sqh->qh.qh_curqtd = EHCI_LINK_TERMINATE;
    sqh->qh.qh_qtd.qtd_next = EHCI_LINK_TERMINATE;
    sqh->qh.qh_qtd.qtd_altnext = EHCI_LINK_TERMINATE;
    sqh->qh.qh_qtd.qtd_status = 0;
}

usbd_status ehci_open(usbd_pipe *pipe)
{
    auto *epipe = static_cast<ehci_pipe *>(pipe);
    const usbd_device *dev = pipe->up_dev;
    ehci_softc *sc = ehci_of(dev->ud_bus);
    const unsigned type = pipe->up_endpoint->ue_edesc->bmAttributes & UE_XFERTYPE;

    if (sc->sc_dying)
        return USBD_IOERROR;
    // Goes on where ehci_device_data_close left the endpoint's toggle.
    epipe->nexttoggle = pipe->up_endpoint->ue_toggle;
    if (dev->ud_addr == sc->sc_bus.ub_rhaddr)
        return usb_roothub_open(pipe);
    KASSERTMSG(dev->ud_speed <= USB_SPEED_HIGH, "speed %d", dev->ud_speed);
    if (type == UE_ISOCHRONOUS)
        return ehci_isoc_open(pipe);

    epipe->sqh = ehci_alloc_sqh(sc);
    if (!epipe->sqh)
        return USBD_NOMEM;
    fill_queue_head(sc, pipe, epipe->sqh);
    // Control pipes keep a buffer of their own for the request, released in
    // ehci_device_ctrl_close.
    if (type == UE_CONTROL && usb_allocmem(sc->sc_dmatag, sizeof(usb_device_request), 0,
                                           USBMALLOC_COHERENT, &epipe->reqdma)) {
        mutex_guard guard(*lock_of(sc));
        ehci_free_sqh(sc, epipe->sqh);
        return USBD_NOMEM;
    }
    pipe->up_methods = type == UE_CONTROL ? &ehci_device_ctrl_methods : &ehci_device_data_methods;

    mutex_guard guard(*lock_of(sc));
    // Before ehci_head_of, which chooses the schedule by the slot.
    if (type == UE_INTERRUPT)
        epipe->sqh->islot = choose_slot(sc, interval_of(pipe));
    ehci_add_qh(epipe->sqh, ehci_head_of(sc, epipe));
    return USBD_NORMAL_COMPLETION;
}

/* Also gives the queue head back. */
static void remove_from_schedule(usbd_pipe *pipe) LETS_GO(usb_lock)
{
    auto *epipe = static_cast<ehci_pipe *>(pipe);
    ehci_softc *sc = ehci_of(pipe->up_dev->ud_bus);
    KASSERT(ehci_is_locked(sc));
    ehci_remove_qh(sc, epipe->sqh, ehci_head_of(sc, epipe));
    ehci_free_sqh(sc, epipe->sqh);
}

void ehci_device_ctrl_close(usbd_pipe *pipe)
{
    // First, because the controller may read the request buffer until the queue head is out of its
    // hands.
    remove_from_schedule(pipe);
    usb_freemem(&static_cast<ehci_pipe *>(pipe)->reqdma);
}

void ehci_device_data_close(usbd_pipe *pipe)
{
    pipe->up_endpoint->ue_toggle = static_cast<ehci_pipe *>(pipe)->nexttoggle;
    remove_from_schedule(pipe);
}

void ehci_device_clear_toggle(usbd_pipe *pipe)
{
    static_cast<ehci_pipe *>(pipe)->nexttoggle = false;
}
