/*
 * Transfers on queue heads. The descriptors of a transfer are allocated when it is created; each
 * start fills them in and gives the first one to the endpoint's queue head, which rests until
 * then.
 */
#include "abi/errno.h"
#include "dev/usb/device/device.h"
#include "dev/usb/ehci/ehci.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/string.h"
#include <initializer_list>

// The controller both reads a queue head and writes its progress back into it, so the memory is
// synchronised for both directions.
static constexpr int SYNC_BOTH = BUS_DMASYNC_PREWRITE | BUS_DMASYNC_PREREAD;

/* Descriptors. */

static void free_chain(ehci_softc *sc, ehci_xfer *ex)
{
    // Null for a control transfer without data, and after an earlier call has freed the chain.
    if (!ex->ex_sqtds)
        return;
    {
        mutex_guard guard(*lock_of(sc));
        // The array was zeroed when allocated, so after a failure halfway through alloc_chain the
        // entries not reached are null and are passed over.
        for (std::size_t i = 0; i < ex->ex_nsqtd; i++)
            if (ex->ex_sqtds[i])
                ehci_free_sqtd(sc, ex->ex_sqtds[i]);
    }
    kmem_free_array(ex->ex_sqtds, ex->ex_nsqtd);
    // Cleared so that a second call does nothing. When alloc_chain fails for a control transfer,
    // it frees the chain itself and ehci_device_ctrl_fini then comes here again.
    ex->ex_sqtds = nullptr;
}

static int alloc_chain(ehci_softc *sc, ehci_xfer *ex, std::size_t length, bool isread)
{
    const bool may_end_empty = !isread && (ex->ux_flags & USBD_FORCE_SHORT_XFER);
    KASSERT(length != 0 || may_end_empty);

    // One descriptor for each page begun, plus one for a closing empty packet: with pages of 4096
    // bytes, 10000 bytes take 3, or 4 with the empty packet. This is enough for any alignment,
    // because each piece that fill_chain cuts short still holds more than a page.
    ex->ex_nsqtd = (length + EHCI_PAGE_SIZE - 1) / EHCI_PAGE_SIZE + may_end_empty;
    ex->ex_sqtds = kmem_zalloc_array<ehci_soft_qtd *>(ex->ex_nsqtd);
    for (std::size_t i = 0; i < ex->ex_nsqtd; i++) {
        ex->ex_sqtds[i] = ehci_alloc_sqtd(sc);
        if (!ex->ex_sqtds[i]) {
            free_chain(sc, ex);
            return ENOMEM;
        }
        // The way back from a descriptor to the transfer that owns it.
        ex->ex_sqtds[i]->xfer = ex;
    }
    return 0;
}

static int ehci_device_data_init(usbd_xfer *xfer)
{
    auto *ex = static_cast<ehci_xfer *>(xfer);
    const usb_endpoint_descriptor &ed = *xfer->ux_pipe->up_endpoint->ue_edesc;
    const bool interrupt = (ed.bmAttributes & UE_XFERTYPE) == UE_INTERRUPT;
    // An interrupt transfer must have a buffer; a bulk one may go without only if alloc_chain
    // accepts it as a forced empty packet.
    KASSERT(!interrupt || xfer->ux_bufsize != 0);
    ex->ex_type = interrupt ? EX_INTR : EX_BULK;
    return alloc_chain(ehci_of(xfer->ux_bus), ex, xfer->ux_bufsize,
                       ed.bEndpointAddress & UE_DIR_IN);
}

static void ehci_device_data_fini(usbd_xfer *xfer)
{
    // Freeing the chain is enough: ex_first and ex_last of a data transfer point into it and own
    // nothing.
    free_chain(ehci_of(xfer->ux_bus), static_cast<ehci_xfer *>(xfer));
}

static void ehci_device_ctrl_fini(usbd_xfer *xfer)
{
    auto *ex = static_cast<ehci_xfer *>(xfer);
    ehci_softc *sc = ehci_of(xfer->ux_bus);
    // This comes before the guard below because free_chain takes the same lock itself.
    free_chain(sc, ex);
    mutex_guard guard(*lock_of(sc));
    // Either may be null when ehci_device_ctrl_init calls this after a failed allocation.
    for (ehci_soft_qtd *sqtd : {ex->ex_first, ex->ex_last})
        if (sqtd)
            ehci_free_sqtd(sc, sqtd);
}

static int ehci_device_ctrl_init(usbd_xfer *xfer)
{
    auto *ex = static_cast<ehci_xfer *>(xfer);
    ehci_softc *sc = ehci_of(xfer->ux_bus);
    ex->ex_type = EX_CTRL;
    // The setup and status descriptors belong to the transfer for its whole life, apart from the
    // chain, which holds the data stage alone.
    ex->ex_first = ehci_alloc_sqtd(sc);
    ex->ex_last = ehci_alloc_sqtd(sc);
    int error = ex->ex_first && ex->ex_last ? 0 : ENOMEM;
    // The direction is known only from the request at each start. Passing false reserves room for
    // the empty packet that a write with USBD_FORCE_SHORT_XFER may need; a read leaves it unused.
    if (!error && xfer->ux_bufsize > 0)
        error = alloc_chain(sc, ex, xfer->ux_bufsize, false);
    if (error)
        ehci_device_ctrl_fini(xfer);
    return error;
}

/* Starting. */

static void fill_qtd(ehci_soft_qtd *sqtd, std::uint32_t status, const usb_dma *dma,
                     std::size_t offset, std::size_t length)
{
    // A filled descriptor stands alone, with both hardware links terminated, until link_qtd joins
    // it to another.
    sqtd->nextqtd = nullptr;
    // The controller counts the bytes in the status word down as it goes, so the original length
    // is kept here for collect_qtds to subtract from.
    sqtd->len = std::uint16_t(length);
    sqtd->qtd.qtd_next = EHCI_LINK_TERMINATE;
    sqtd->qtd.qtd_altnext = EHCI_LINK_TERMINATE;
    sqtd->qtd.qtd_status = status | EHCI_QTD_SET_BYTES(std::uint32_t(length));

    unsigned page = 0;
    // Only the first address may lie inside a page; each later one starts a page. With pages of
    // 4096 bytes, 0x300 bytes at 0x1f00 give 0x1f00 and then, 0x100 bytes on, 0x2000. A length of
    // zero never touches dma, which may then be null.
    for (std::size_t done = 0; done < length; page++) {
        const auto address = std::uint32_t(usb_dmaaddr(dma, offset + done));
        sqtd->qtd.qtd_buffer[page] = address;
        done += EHCI_PAGE_SIZE - address % EHCI_PAGE_SIZE;
    }
    for (; page < EHCI_QTD_NBUFFERS; page++)
        sqtd->qtd.qtd_buffer[page] = 0;
}

static void link_qtd(ehci_soft_qtd *sqtd, ehci_soft_qtd *next, std::uint32_t after_short)
{
    // The software link follows the normal path, as does qtd_next; qtd_altnext is where the
    // controller goes when a packet of this descriptor comes in short.
    sqtd->nextqtd = next;
    sqtd->qtd.qtd_next = next->physaddr;
    sqtd->qtd.qtd_altnext = after_short;
}

/*
 * The data of a transfer, in pieces of whole packets; returns the last one. After a short packet
 * the controller must not go on with the next piece, which would swallow the endpoint's next data.
 */
static ehci_soft_qtd *fill_chain(ehci_xfer *ex, bool isread, bool toggle, std::uint32_t after_short)
{
    const unsigned packet = UE_GET_SIZE(ex->ux_pipe->up_endpoint->ue_edesc->wMaxPacketSize);
    const std::uint32_t status =
        EHCI_QTD_ACTIVE | EHCI_QTD_CERR_3 | (isread ? EHCI_QTD_PID_IN : EHCI_QTD_PID_OUT);
    std::size_t left = ex->ux_length, offset = 0, used = 0;
    // A write whose length is no multiple of the packet size already ends in a short packet: with
    // packets of 512, 1000 bytes end in one of 488, while 1024 need an empty one after them.
    bool ends_empty = !isread && (ex->ux_flags & USBD_FORCE_SHORT_XFER) && left % packet == 0;
    ehci_soft_qtd *last = nullptr;

    while (left > 0 || ends_empty) {
        KASSERT(used < ex->ex_nsqtd);
        ehci_soft_qtd *sqtd = ex->ex_sqtds[used++];
        std::size_t size = left;
        if (left > 0) {
            // What one descriptor can address from here: all its pages, less the part of the first
            // page that lies before the data.
            const std::size_t room = EHCI_QTD_NBUFFERS * EHCI_PAGE_SIZE -
                                     usb_dmaaddr(&ex->ux_dmabuf, offset) % EHCI_PAGE_SIZE;
            // The cut falls between packets, since a packet split over two descriptors would go
            // out as two. With five pages of 4096, a start 256 bytes into a page and packets of
            // 512, room is 20224 and the piece becomes 19968, or 39 packets.
            if (size > room)
                size = room - room % packet;
        } else {
            ends_empty = false;
        }
        fill_qtd(sqtd, status | (toggle ? EHCI_QTD_TOGGLE + 0u : 0u), &ex->ux_dmabuf, offset, size);
        if (last)
            link_qtd(last, sqtd, after_short);
        last = sqtd;
        // The toggle changes with every packet, so an odd number of them leaves it changed: the 39
        // packets above flip it, 40 would not. An empty packet counts as one, though the division
        // gives zero.
        if (size == 0 || (size + packet - 1) / packet % 2 != 0)
            toggle = !toggle;
        offset += size;
        left -= size;
    }
    return last;
}

/* Halted, the controller leaves the queue head alone until the last word is written. */
static void give_to_queue_head(ehci_soft_qh *sqh, ehci_soft_qtd *first)
{
    ehci_qh &qh = sqh->qh;
    // The toggle and the ping state are the endpoint's and outlast a transfer, so they are saved
    // before the word is overwritten.
    const std::uint32_t status = qh.qh_qtd.qtd_status;
    qh.qh_qtd.qtd_status = EHCI_QTD_HALTED;
    // Descriptors are used again at each start. An old address left here could make toggle_after
    // believe that the controller had already begun the new one.
    qh.qh_curqtd = 0;
    qh.qh_qtd.qtd_next = first->physaddr;
    qh.qh_qtd.qtd_altnext = EHCI_LINK_TERMINATE;
    for (shared_le32 &buffer : qh.qh_qtd.qtd_buffer)
        buffer = 0;
    sqh->sqtd = first;
    // With neither active nor halted set, the controller is free to follow qtd_next. This has to
    // be the last write, after the links and buffers are in place.
    qh.qh_qtd.qtd_status = status & (EHCI_QTD_TOGGLE | EHCI_QTD_PINGSTATE);
    usb_syncmem(&sqh->dma, sqh->offs, sizeof(qh), SYNC_BOTH);
}

static usbd_status start_queued(ehci_softc *sc, ehci_xfer *ex, bool isread) REQUIRES(usb_lock)
{
    // A transfer may start again only after take_ended or ehci_abortx has marked it done; until
    // then the controller may still use its descriptors.
    KASSERT(ex->ex_isdone);
    ex->ex_isdone = false;
    if (ex->ux_length > 0)
        usb_syncmem(&ex->ux_dmabuf, 0, ex->ux_length,
                    isread ? BUS_DMASYNC_PREREAD : BUS_DMASYNC_PREWRITE);
    // From here the controller may run the transfer, so the data has been synchronised before. The
    // caller holds the lock throughout, so ehci_softintr cannot look for the transfer before it is
    // on the list.
    give_to_queue_head(ehci_pipe_of(ex)->sqh, ex->ex_first);
    usbd_xfer_schedule_timeout(ex);
    sc->sc_intrhead.push_back(ex);
    ex->ux_status = USBD_IN_PROGRESS;
    return USBD_IN_PROGRESS;
}

static usbd_status ehci_device_data_start(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    auto *ex = static_cast<ehci_xfer *>(xfer);
    ehci_softc *sc = ehci_of(xfer->ux_bus);
    KASSERT(ehci_is_locked(sc));
    KASSERT(!(xfer->ux_rqflags & URQ_REQUEST));
    KASSERT(xfer->ux_length <= xfer->ux_bufsize);
    if (sc->sc_dying || sc->sc_halted)
        return USBD_IOERROR;

    const bool isread = usbd_xfer_isread(xfer);
    ex->ex_first = ex->ex_sqtds[0];
    // A short packet in any piece but the last sends the controller to sc_rest instead of the next
    // piece. The toggle goes on from where the pipe's previous transfer left it.
    ex->ex_last = fill_chain(ex, isread, ehci_pipe_of(ex)->nexttoggle, sc->sc_rest->physaddr);
    // An interrupt is asked for at the last descriptor alone, as the pieces before it do not
    // complete the transfer.
    ex->ex_last->qtd.qtd_status = ex->ex_last->qtd.qtd_status | EHCI_QTD_IOC;
    return start_queued(sc, ex, isread);
}

static usbd_status ehci_device_ctrl_start(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    auto *ex = static_cast<ehci_xfer *>(xfer);
    ehci_softc *sc = ehci_of(xfer->ux_bus);
    const usb_dma &reqdma = ehci_pipe_of(ex)->reqdma;
    KASSERT(ehci_is_locked(sc));
    KASSERT(xfer->ux_rqflags & URQ_REQUEST);
    if (sc->sc_dying || sc->sc_halted)
        return USBD_IOERROR;

    const bool isread = usbd_xfer_isread(xfer);
    ehci_soft_qtd *setup = ex->ex_first, *stat = ex->ex_last, *data = nullptr;
    // The controller reads the request from the pipe's DMA memory, not from the transfer.
    memcpy(reqdma.address(), &xfer->ux_request, sizeof(xfer->ux_request));
    fill_qtd(setup, EHCI_QTD_ACTIVE | EHCI_QTD_CERR_3 | EHCI_QTD_PID_SETUP, &reqdma, 0,
             sizeof(xfer->ux_request));
    // The status stage runs against the direction of the data, and is IN when there is none. Its
    // toggle is always 1, whatever the data stage came to.
    fill_qtd(stat,
             EHCI_QTD_ACTIVE | EHCI_QTD_CERR_3 | EHCI_QTD_TOGGLE | EHCI_QTD_IOC |
                 (isread && xfer->ux_length > 0 ? EHCI_QTD_PID_OUT : EHCI_QTD_PID_IN),
             nullptr, 0, 0);
    if (xfer->ux_length > 0) {
        data = ex->ex_sqtds[0];
        // The first data packet has toggle 1, after the setup packet's 0. A short packet in any
        // piece leads to the status stage, which the device still expects.
        link_qtd(fill_chain(ex, isread, true, stat->physaddr), stat, stat->physaddr);
    }
    link_qtd(setup, data ? data : stat, data ? data->physaddr : stat->physaddr);
    return start_queued(sc, ex, isread);
}

static usbd_status ehci_device_data_transfer(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    return ehci_device_data_start(xfer->ux_pipe->up_queue.first());
}

static usbd_status ehci_device_ctrl_transfer(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    return ehci_device_ctrl_start(xfer->ux_pipe->up_queue.first());
}

void ehci_device_done(usbd_xfer *xfer)
{
    // The counterpart of the synchronisation in start_queued, over the same full length even if
    // less was transferred.
    if (xfer->ux_length > 0)
        usb_syncmem(&xfer->ux_dmabuf, 0, xfer->ux_length,
                    usbd_xfer_isread(xfer) ? BUS_DMASYNC_POSTREAD : BUS_DMASYNC_POSTWRITE);
}

/* Ending. */

static bool is_isochronous(const ehci_xfer *ex)
{
    return ex->ex_type == EX_ISOC || ex->ex_type == EX_FS_ISOC;
}

static bool has_ended(const ehci_xfer *ex)
{
    if (is_isochronous(ex))
        return ehci_isoc_has_ended(ex);
    // The usual case, settled without a walk: the last descriptor is retired only once the
    // controller has got through to it.
    if (!(ex->ex_last->qtd.qtd_status & EHCI_QTD_ACTIVE))
        return true;
    // The last one is still active, but the transfer may have stopped earlier. The first
    // descriptor found active means that it is still running; a halted one means that nothing
    // after it will run.
    for (const ehci_soft_qtd *sqtd = ex->ex_first; sqtd != ex->ex_last; sqtd = sqtd->nextqtd) {
        const std::uint32_t status = sqtd->qtd.qtd_status;
        if (status & EHCI_QTD_ACTIVE)
            return false;
        if (status & EHCI_QTD_HALTED)
            return true;
        /* A short packet; after it, a control transfer still has its status stage. */
        if (EHCI_QTD_GET_BYTES(status) != 0 && ex->ex_type != EX_CTRL)
            return true;
    }
    return false;
}

static usbd_status status_of(const ehci_softc *sc, const ehci_xfer *ex, std::uint32_t status)
{
    // Only a halted descriptor is a failure; error bits without it belong to tries that were
    // repeated with success.
    if (!(status & EHCI_QTD_HALTED))
        return USBD_NORMAL_COMPLETION;
    std::uint32_t errors = EHCI_QTD_ERRORS;
    if ((ehci_pipe_of(ex)->sqh->qh.qh_endp & EHCI_QH_SPEED) != EHCI_QH_SPEED_HIGH)
        errors |= EHCI_QTD_PINGSTATE; /* of a slow device it says that a split failed */
    status &= errors;
    static constinit message_limit limit = {};
    if (status & EHCI_QTD_MISSEDMICRO && limit.allows())
        printf("%s: missed microframe, TT reset not implemented, hub might be inoperational\n",
               device_xname(sc->sc_dev));
    // Halted without an error bit means that the endpoint answered with a stall; with one, the
    // transfer itself went wrong.
    return status ? USBD_IOERROR : USBD_STALLED;
}

/* What the controller has done, from the descriptors that it has retired. */
static void collect_qtds(ehci_softc *sc, ehci_xfer *ex) REQUIRES(usb_lock)
{
    std::uint32_t last = 0, length = 0;
    for (const ehci_soft_qtd *sqtd = ex->ex_first; sqtd; sqtd = sqtd->nextqtd) {
        const std::uint32_t status = sqtd->qtd.qtd_status;
        if (status & EHCI_QTD_ACTIVE)
            break;
        last = status;
        // The eight bytes of the request are not data. For the rest, a descriptor of 512 bytes
        // with 112 left adds 400.
        if ((status & EHCI_QTD_PID) != EHCI_QTD_PID_SETUP)
            length += sqtd->len - EHCI_QTD_GET_BYTES(status);
        if (status & EHCI_QTD_HALTED)
            break;
    }
    // The retired status word holds the toggle for the packet that comes next, which
    // ehci_device_data_start hands to fill_chain.
    if (ex->ex_type != EX_CTRL)
        ehci_pipe_of(ex)->nexttoggle = last & EHCI_QTD_TOGGLE;
    else if (!(last & EHCI_QTD_HALTED))
        last = ex->ex_last->qtd.qtd_status; /* a short data stage leaves a gap before it */
    ex->ux_actlen = length;
    ex->ux_status = status_of(sc, ex, last);
}

/* After an error of the controller itself, none goes on. */
static ehci_xfer *take_ended(ehci_softc *sc) REQUIRES(usb_lock)
{
    // The order of the conditions matters: usbd_xfer_trycomplete claims the transfer, so it is
    // asked only about one that is to be taken. If it refuses, the transfer stays on the list.
    for (ehci_xfer &ex : sc->sc_intrhead)
        if (const bool ended = has_ended(&ex);
            (ended || sc->sc_halted) && usbd_xfer_trycomplete(&ex)) {
            KASSERT(!ex.ex_isdone);
            ex.ex_isdone = true;
            if (is_isochronous(&ex))
                ehci_isoc_collect(sc, &ex);
            else
                collect_qtds(sc, &ex);
            // Taken only because the controller halted. What arrived stays counted in ux_actlen,
            // but the status that was just collected says nothing of the unfinished rest.
            if (!ended)
                ex.ux_status = USBD_IOERROR;
            // Removing an element inside the loop is possible because the loop is left at once;
            // the next call begins at the head again.
            sc->sc_intrhead.remove(&ex);
            return &ex;
        }
    return nullptr;
}

void ehci_softintr(usbd_bus *bus)
{
    ehci_softc *sc = ehci_of(bus);
    KASSERT(ehci_is_locked(sc));
    /* The list may change in each callback. */
    while (ehci_xfer *ex = take_ended(sc))
        usb_transfer_complete(ex);
    // Where the flag asks for it, the list is looked at again after a second, for as long as a
    // transfer is waiting.
    if ((sc->sc_flags & EHCIF_INTR_RECHECK) && !sc->sc_intrhead.empty())
        callout_schedule(&sc->sc_tmo_intrlist, hz);
}

void ehci_intrlist_timeout(void *softc)
{
    // The list needs the bus's lock, so the timeout only has ehci_softintr run.
    usb_schedsoftintr(&static_cast<ehci_softc *>(softc)->sc_bus);
}

/* The toggle that the endpoint expects, wherever in the transfer it was stopped. */
static bool toggle_after(const ehci_xfer *ex, const ehci_qh &qh, bool toggle)
{
    // Each retired descriptor leaves the toggle for the next packet. At the first active one, the
    // queue head's copy is newer if the controller has loaded that descriptor; otherwise the
    // toggle carried along still holds. If nothing was begun, that is the pipe's own.
    for (const ehci_soft_qtd *sqtd = ex->ex_first; sqtd; sqtd = sqtd->nextqtd) {
        const std::uint32_t status = sqtd->qtd.qtd_status;
        if (status & EHCI_QTD_ACTIVE) {
            const bool begun = (qh.qh_curqtd & EHCI_LINK_MASK) == sqtd->physaddr;
            return begun ? bool(qh.qh_qtd.qtd_status & EHCI_QTD_TOGGLE) : toggle;
        }
        toggle = status & EHCI_QTD_TOGGLE;
    }
    return toggle;
}

void ehci_abortx(usbd_xfer *xfer)
{
    auto *ex = static_cast<ehci_xfer *>(xfer);
    ehci_softc *sc = ehci_of(xfer->ux_bus);
    ehci_pipe *epipe = ehci_pipe_of(ex);
    KASSERT(ehci_is_locked(sc));

    // Off the list first, so that take_ended cannot find it any more.
    sc->sc_intrhead.remove(ex);
    if (is_isochronous(ex)) {
        ehci_isoc_remove(sc, ex);
        // The controller may still be working on the frames it had fetched before the removal, so
        // the transfer is not done until they have passed.
        ehci_wait_for_frames(sc);
        ex->ex_isdone = true;
        return;
    }
    /*
     * The controller may write the queue head back at any time, over whatever is changed in it,
     * for as long as it is in a schedule.
     */
    ehci_soft_qh *sqh = epipe->sqh, *head = ehci_head_of(sc, epipe);
    ehci_remove_qh(sc, sqh, head);
    // This must be read before the overlay is cleared below. Control transfers keep no toggle,
    // since each one starts again with the setup packet's 0.
    if (ex->ex_type != EX_CTRL)
        epipe->nexttoggle = toggle_after(ex, sqh->qh, epipe->nexttoggle);
    ehci_qtd &overlay = sqh->qh.qh_qtd;
    overlay.qtd_next = EHCI_LINK_TERMINATE;
    overlay.qtd_altnext = EHCI_LINK_TERMINATE;
    // Active and halted go, so nothing of the stopped transfer is resumed once the queue head is
    // back in its schedule. The ping state stays, being the endpoint's.
    overlay.qtd_status = overlay.qtd_status & EHCI_QTD_PINGSTATE;
    ehci_add_qh(sqh, head);
    ex->ex_isdone = true;
}

// Clearing the toggle is empty here because ehci_device_ctrl_start sets the toggle of every stage
// itself.
constinit const usbd_pipe_methods ehci_device_ctrl_methods = {
    .upm_init = ehci_device_ctrl_init,
    .upm_fini = ehci_device_ctrl_fini,
    .upm_transfer = ehci_device_ctrl_transfer,
    .upm_start = ehci_device_ctrl_start,
    .upm_abort = usbd_xfer_abort,
    .upm_close = ehci_device_ctrl_close,
    .upm_cleartoggle = [](usbd_pipe *) {},
    .upm_done = ehci_device_done,
};

/* Bulk and interrupt endpoints differ only in where their queue head stands. */
constinit const usbd_pipe_methods ehci_device_data_methods = {
    .upm_init = ehci_device_data_init,
    .upm_fini = ehci_device_data_fini,
    .upm_transfer = ehci_device_data_transfer,
    .upm_start = ehci_device_data_start,
    .upm_abort = usbd_xfer_abort,
    .upm_close = ehci_device_data_close,
    .upm_cleartoggle = ehci_device_clear_toggle,
    .upm_done = ehci_device_done,
};
