/* Endpoint descriptors: opening an endpoint, and letting go of it. */
#include "dev/usb/device/device.h"
#include "dev/usb/hub/root_ports.h"
#include "dev/usb/ohci/ohci.h"
#include "kern/base/printf.h"

/* The controller follows the links all the time: what is linked must lead on already. */
void ohci_add_ed(ohci_soft_ed *sed, ohci_soft_ed *head)
{
    sed->next = head->next;
    sed->ed.ed_nexted = head->ed.ed_nexted;
    head->next = sed;
    head->ed.ed_nexted = sed->physaddr;
}

static void remove_ed(ohci_soft_ed *sed, ohci_soft_ed *head)
{
    ohci_soft_ed *before = head;
    while (before && before->next != sed)
        before = before->next;
    if (!before)
        panic("ohci_rem_ed: ED not found");
    // The removed ED keeps its own links, so a controller that stands on it just now still finds
    // the way back into the list.
    before->next = sed->next;
    before->ed.ed_nexted = sed->ed.ed_nexted;
}

static bool is_suspended(const ohci_softc *sc)
{
    return (ohci_read(sc, OHCI_CONTROL) & OHCI_HCFS_MASK) == OHCI_HCFS_SUSPEND;
}

void ohci_wait_for_frames(ohci_softc *sc)
{
    constexpr int TRIES = 20; /* a bus that wakes takes 0.3 s */
    const std::uint32_t start = ohci_read(sc, OHCI_FM_NUMBER);
    for (int i = 0; i < TRIES; i++) {
        // In these states the frame number may stand still, and waiting on would end in a needless
        // halt.
        if (sc->sc_dying || sc->sc_halted || is_suspended(sc))
            return;
        // The difference in 16 bits survives the wrap: from 0xffff to 1 makes 2. One step might
        // come right after the first look, while two enclose a whole frame.
        if (std::uint16_t(ohci_read(sc, OHCI_FM_NUMBER) - start) >= 2)
            return;
        // The lock is released during the delay, so callers must expect the lists to have changed
        // afterwards.
        usb_delay_ms_locked(&sc->sc_bus, 2, lock_of(sc));
    }
    ohci_halt(sc, "no frames any more");
}

static bool leads_to(const ohci_soft_ed *head, std::uint32_t physaddr)
{
    while (head && head->physaddr != physaddr)
        head = head->next;
    // A register that holds 0 means that the controller is not in the midst of the list.
    return head || physaddr == 0;
}

/*
 * A list that did not get its turn for a while goes on where it stopped. If that was removed, too,
 * it may still lead to this one.
 */
static void wait_until_left(ohci_softc *sc) LETS_GO(usb_lock)
{
    // Waits at least once, which is enough for the interrupt and isochronous EDs, as their lists
    // are walked from the start in each frame. Control and bulk lists carry on over frames, so
    // their current ED must also be one that is still linked.
    do
        ohci_wait_for_frames(sc);
    while (!sc->sc_halted && !sc->sc_dying &&
           (!leads_to(sc->sc_ctrl_head, ohci_read(sc, OHCI_CONTROL_CURRENT_ED)) ||
            !leads_to(sc->sc_bulk_head, ohci_read(sc, OHCI_BULK_CURRENT_ED))));
}

/* The leaves below a node stand beside one another; `slots` of them at its depth. */
static unsigned load_of(const ohci_softc *sc, unsigned node, unsigned slots) REQUIRES(usb_lock)
{
    unsigned load = 0;
    // Node 4 has 8 leaves below it: (4 + 1) * 8 = 40, which modulo 32 gives leaves 8 to 15.
    for (unsigned i = 0; i < slots; i++)
        load += sc->sc_bws[((node + 1) * slots + i) % OHCI_NO_INTRS];
    return load;
}

static void add_load(ohci_softc *sc, const ohci_pipe *opipe, int change) REQUIRES(usb_lock)
{
    // A change of -1 becomes the largest unsigned value, and adding that wraps to one less. Pipes
    // that did not pass through choose_node() must have nslots 0, so that closing them changes
    // nothing.
    for (unsigned i = 0; i < opipe->nslots; i++)
        sc->sc_bws[((opipe->pos + 1) * opipe->nslots + i) % OHCI_NO_INTRS] += unsigned(change);
}

/* The node with the least to do, of those that are visited often enough. */
static ohci_soft_ed *choose_node(ohci_softc *sc, ohci_pipe *opipe, unsigned interval)
    REQUIRES(usb_lock)
{
    unsigned period = OHCI_NO_INTRS;
    // Finds the largest power of two that is not above the interval, 32 at most. An interval of 10
    // gives period 8, 4 slots and nodes 7 to 14. The interval must not be 0, which ohci_open()
    // sees to.
    while (period > interval)
        period /= 2;
    opipe->nslots = OHCI_NO_INTRS / period;
    opipe->pos = period - 1;
    // Among equal loads the lowest node wins, since only a smaller one replaces it.
    for (unsigned node = period; node < 2 * period - 1; node++)
        if (load_of(sc, node, opipe->nslots) < load_of(sc, opipe->pos, opipe->nslots))
            opipe->pos = node;
    add_load(sc, opipe, 1);
    return sc->sc_eds[opipe->pos];
}

static usbd_status ohci_allocate_first(ohci_softc *sc, ohci_pipe *opipe, bool is_control)
{
    opipe->sed = ohci_alloc_sed(sc);
    // Even an empty queue has one TD, at which its head and tail meet; the first transfer will use
    // it.
    opipe->tail = opipe->sed ? ohci_alloc_std(sc) : nullptr;
    if (opipe->tail &&
        (!is_control || usb_allocmem(sc->sc_bus.ub_dmatag, sizeof(usb_device_request), 0,
                                     USBMALLOC_COHERENT, &opipe->reqdma) == 0))
        return USBD_NORMAL_COMPLETION;
    // Freeing needs the lock, allocating does not. The setup buffer is tried last, so on failure
    // there is never one to give back.
    mutex_guard guard(*lock_of(sc));
    if (opipe->tail)
        ohci_free_std(sc, opipe->tail);
    if (opipe->sed)
        ohci_free_sed(sc, opipe->sed);
    return USBD_NOMEM;
}

usbd_status ohci_open(usbd_pipe *pipe)
{
    auto *opipe = static_cast<ohci_pipe *>(pipe);
    const usbd_device *dev = pipe->up_dev;
    const usb_endpoint_descriptor &ed = *pipe->up_endpoint->ue_edesc;
    ohci_softc *sc = ohci_of(dev->ud_bus);
    const unsigned type = ed.bmAttributes & UE_XFERTYPE;
    const unsigned interval = pipe->up_interval == USBD_DEFAULT_INTERVAL
                                  ? ed.bInterval + 0u
                                  : unsigned(pipe->up_interval);

    if (sc->sc_dying)
        return USBD_IOERROR;
    // The root hub is not on the wire, so its endpoints get no ED.
    if (dev->ud_addr == sc->sc_bus.ub_rhaddr)
        return usb_roothub_open(pipe);
    if (type == UE_INTERRUPT && interval == 0) {
        printf("ohci_setintr: 0 interval\n");
        return USBD_INVAL;
    }
    if (usbd_status error = ohci_allocate_first(sc, opipe, type == UE_CONTROL))
        return error;

    ohci_ed &words = opipe->sed->ed;
    // Address 5, endpoint 1, low speed and packets of 8 bytes make 0x82085. No direction is set
    // here, so each TD gives its own; only isochronous EDs state it below.
    words.ed_flags = dev->ud_addr | (ed.bEndpointAddress & UE_ADDR) << 7 |
                     (dev->ud_speed == USB_SPEED_LOW ? OHCI_ED_SPEED_LOW + 0u : 0u) |
                     UE_GET_SIZE(ed.wMaxPacketSize) << 16;
    if (type == UE_ISOCHRONOUS)
        words.ed_flags = words.ed_flags | OHCI_ED_ISOCHRONOUS |
                         (ed.bEndpointAddress & UE_DIR_IN ? OHCI_ED_IN : OHCI_ED_OUT);
    // Head and tail are the same TD, so the queue starts empty. The toggle goes on from what
    // ohci_close() saved.
    words.ed_headp =
        opipe->tail->physaddr | (pipe->up_endpoint->ue_toggle ? OHCI_TOGGLECARRY + 0u : 0u);
    words.ed_tailp = opipe->tail->physaddr;
    pipe->up_methods = type == UE_CONTROL       ? &ohci_device_ctrl_methods
                       : type == UE_ISOCHRONOUS ? &ohci_device_isoc_methods
                                                : &ohci_device_data_methods;
    // Isochronous transfers have to follow one another without a gap, so several may be queued at
    // once.
    pipe->up_serialise = type != UE_ISOCHRONOUS;

    mutex_guard guard(*lock_of(sc));
    opipe->head = type == UE_CONTROL       ? sc->sc_ctrl_head
                  : type == UE_BULK        ? sc->sc_bulk_head
                  : type == UE_ISOCHRONOUS ? sc->sc_isoc_head
                                           : choose_node(sc, opipe, interval);
    // The controller may read the ED from this moment, so all its words are set before. The lock
    // covers the choice of a node as well as the linking.
    ohci_add_ed(opipe->sed, opipe->head);
    return USBD_NORMAL_COMPLETION;
}

static bool is_empty(const ohci_pipe *opipe)
{
    // The low bits of the head are flags, halted and toggle among them, and have to be masked off
    // before comparing addresses.
    return (opipe->sed->ed.ed_headp & OHCI_HEADMASK) == opipe->tail->physaddr;
}

/* With the bus's lock, but not all the time. Only a broken controller leaves something behind. */
void ohci_close(usbd_pipe *pipe)
{
    auto *opipe = static_cast<ohci_pipe *>(pipe);
    ohci_softc *sc = ohci_of(pipe->up_dev->ud_bus);
    ohci_soft_ed *sed = opipe->sed;

    if (!is_empty(opipe))
        printf("ohci_close_pipe: pipe not empty sed=%p hd=%#x tl=%#x pipe=%p, std=%p\n",
               static_cast<void *>(sed), unsigned{sed->ed.ed_headp}, unsigned{sed->ed.ed_tailp},
               static_cast<void *>(pipe),
               static_cast<void *>(ohci_hash_find_td(sc, sed->ed.ed_headp & OHCI_HEADMASK)));
    sed->ed.ed_flags = sed->ed.ed_flags | OHCI_ED_SKIP;
    remove_ed(sed, opipe->head);
    add_load(sc, opipe, -1);
    // The ED and its TD must not be freed until the controller has left them. The lock is not held
    // throughout.
    wait_until_left(sc);
    if (!is_empty(opipe))
        printf("ohci_close_pipe: pipe still not empty\n");

    // Read only now, since the controller may have written the head word until it left. A pending
    // clear counts as toggle 0 for the next opening.
    pipe->up_endpoint->ue_toggle = !opipe->begin_anew && (sed->ed.ed_headp & OHCI_TOGGLECARRY);
    ohci_free_std(sc, opipe->tail);
    ohci_free_sed(sc, sed);
    // Only control pipes have a setup buffer.
    if (opipe->reqdma.udma_block)
        usb_freemem(&opipe->reqdma);
}

void ohci_clear_toggle(usbd_pipe *pipe)
{
    // Only a note is made; the ED's own toggle bit stays as it is.
    static_cast<ohci_pipe *>(pipe)->begin_anew = true;
}
