/*
 * Transfers on endpoint descriptors. The TDs of a transfer are allocated when it is created. The
 * place holder that ends the endpoint's queue becomes its first one, and one of its own the new
 * place holder: the controller sees nothing of the transfer until the queue's end is moved.
 */
#include "abi/errno.h"
#include "dev/usb/device/device.h"
#include "dev/usb/ohci/ohci.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/string.h"
#include <span>
#include <utility>

static std::span<ohci_soft_td *> stds_of(ohci_xfer *ox)
{
    return {ox->ox_stds, ox->ox_nstd};
}

/* Descriptors. */

void ohci_device_fini(usbd_xfer *xfer)
{
    auto *ox = static_cast<ohci_xfer *>(xfer);
    ohci_softc *sc = ohci_of(xfer->ux_bus);
    {
        mutex_guard guard(*lock_of(sc));
        for (ohci_soft_td *std : stds_of(ox))
            if (std)
                ohci_free_std(sc, std);
    }
    kmem_free_array(ox->ox_stds, ox->ox_nstd);
}

int ohci_alloc_stds(ohci_xfer *ox, std::size_t count)
{
    ox->ox_nstd = count;
    ox->ox_stds = kmem_zalloc_array<ohci_soft_td *>(count);
    for (ohci_soft_td *&std : stds_of(ox)) {
        std = ohci_alloc_std(ohci_of(ox->ux_bus));
        if (!std) {
            ohci_device_fini(ox);
            return ENOMEM;
        }
    }
    return 0;
}

static int ohci_device_init(usbd_xfer *xfer)
{
    const usb_endpoint_descriptor &ed = *xfer->ux_pipe->up_endpoint->ue_edesc;
    const bool is_control = (ed.bmAttributes & UE_XFERTYPE) == UE_CONTROL;
    const bool may_end_empty = !is_control && !(ed.bEndpointAddress & UE_DIR_IN) &&
                               (xfer->ux_flags & USBD_FORCE_SHORT_XFER);

    return ohci_alloc_stds(static_cast<ohci_xfer *>(xfer),
                           (xfer->ux_bufsize + OHCI_PAGE_SIZE - 1) / OHCI_PAGE_SIZE +
                               may_end_empty + (is_control ? 2 : 0));
}

/* Starting. */

void ohci_link_td(ohci_soft_td *std, ohci_soft_td *next)
{
    std->nexttd = next;
    std->td.td_nexttd = next->physaddr;
}

void ohci_begin(ohci_softc *sc, ohci_xfer *ox, ohci_soft_td *last)
{
    last->td.td_nexttd = ohci_pipe_of(ox)->tail->physaddr;
    last->nexttd = nullptr;
    ox->ox_last = last;
    ox->ox_end = nullptr;
    for (ohci_soft_td *std = ox->ox_stds[0]; std; std = std->nexttd)
        ohci_hash_add_td(sc, std);
    if (ox->ux_length > 0)
        usb_syncmem(&ox->ux_dmabuf, 0, ox->ux_length,
                    usbd_xfer_isread(ox) ? BUS_DMASYNC_PREREAD : BUS_DMASYNC_PREWRITE);
    sc->sc_running.push_back(ox);
    ox->ux_status = USBD_IN_PROGRESS;
}

namespace
{

/* The TDs of a transfer, as they are filled in. */
class td_chain
{
public:
    explicit td_chain(ohci_xfer *ox) : ox_(ox)
    {
        std::swap(ox->ox_stds[0], ohci_pipe_of(ox)->tail);
    }

    ohci_soft_td *add(std::uint32_t flags, const usb_dma *dma, std::size_t offset,
                      std::size_t length);
    void add_data(bool isread, std::uint32_t first_toggle);
    void give(ohci_softc *, std::uint32_t command) REQUIRES(usb_lock);

private:
    void begin_here();

    ohci_xfer *ox_;
    std::size_t used_ = 0;
    ohci_soft_td *last_ = nullptr;
};

ohci_soft_td *td_chain::add(std::uint32_t flags, const usb_dma *dma, std::size_t offset,
                            std::size_t length)
{
    KASSERT(used_ < ox_->ox_nstd);
    ohci_soft_td *std = ox_->ox_stds[used_++];
    std->td.td_flags = OHCI_TD_NOT_ACCESSED | flags;
    std->td.td_cbp = length ? std::uint32_t(usb_dmaaddr(dma, offset)) : 0;
    std->td.td_be = length ? std::uint32_t(usb_dmaaddr(dma, offset + length - 1)) : 0;
    std->len = std::uint16_t(length);
    std->xfer = ox_;
    if (last_)
        ohci_link_td(last_, std);
    return last_ = std;
}

/* Pieces of whole packets; a buffer may go on in one other page. */
void td_chain::add_data(bool isread, std::uint32_t toggle)
{
    const unsigned packet = UE_GET_SIZE(ox_->ux_pipe->up_endpoint->ue_edesc->wMaxPacketSize);
    const std::uint32_t flags = OHCI_TD_NOINTR | (isread ? OHCI_TD_IN : OHCI_TD_OUT);
    const std::size_t total = ox_->ux_length;
    for (std::size_t done = 0; done < total;) {
        const std::size_t room =
            2 * OHCI_PAGE_SIZE - usb_dmaaddr(&ox_->ux_dmabuf, done) % OHCI_PAGE_SIZE;
        const std::size_t size = total - done > room ? room - room % packet : total - done;
        add(flags | std::exchange(toggle, 0), &ox_->ux_dmabuf, done, size);
        done += size;
    }
    if (isread && total > 0 && (ox_->ux_flags & USBD_SHORT_OK))
        last_->td.td_flags = last_->td.td_flags | OHCI_TD_ROUNDING;
    if (!isread && (ox_->ux_flags & USBD_FORCE_SHORT_XFER) && total % packet == 0)
        add(flags, nullptr, 0, 0);
}

/*
 * A transfer that the system has panicked in the middle of starting took the queue's first TD with
 * it: the controller still waits for that one.
 */
void td_chain::begin_here()
{
    const ohci_pipe *opipe = ohci_pipe_of(ox_);
    ohci_ed &ed = opipe->sed->ed;
    ed.ed_flags = ed.ed_flags | OHCI_ED_SKIP;
    ed.ed_headp = ox_->ox_stds[0]->physaddr | (ed.ed_headp & OHCI_TOGGLECARRY);
    ed.ed_tailp = opipe->tail->physaddr;
    ed.ed_flags = ed.ed_flags & ~OHCI_ED_SKIP;
}

/* The transfer's last TD tells that all is done; the command, that a list has work again. */
void td_chain::give(ohci_softc *sc, std::uint32_t command)
{
    ohci_pipe *opipe = ohci_pipe_of(ox_);
    last_->td.td_flags = (last_->td.td_flags & ~OHCI_TD_NOINTR) | OHCI_TD_DELAY_1;
    ohci_begin(sc, ox_, last_);
    /* As long as the queue is empty, the controller does not write there. */
    if (std::exchange(opipe->begin_anew, false))
        opipe->sed->ed.ed_headp = opipe->sed->ed.ed_headp & ~OHCI_TOGGLECARRY;
    if (panicstr)
        begin_here();
    opipe->sed->ed.ed_tailp = opipe->tail->physaddr;
    if (command)
        ohci_write(sc, OHCI_COMMAND_STATUS, command);
    usbd_xfer_schedule_timeout(ox_);
}

} // namespace

static usbd_status ohci_device_data_start(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    ohci_softc *sc = ohci_of(xfer->ux_bus);
    KASSERT(ohci_is_locked(sc));
    KASSERT(!(xfer->ux_rqflags & URQ_REQUEST));
    if (sc->sc_dying || sc->sc_halted)
        return USBD_IOERROR;

    td_chain chain(static_cast<ohci_xfer *>(xfer));
    chain.add_data(usbd_xfer_isread(xfer), 0);
    chain.give(sc, ohci_pipe_of(xfer)->head == sc->sc_bulk_head ? OHCI_BLF + 0u : 0u);
    return USBD_IN_PROGRESS;
}

static usbd_status ohci_device_ctrl_start(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    ohci_softc *sc = ohci_of(xfer->ux_bus);
    const usb_dma &reqdma = ohci_pipe_of(xfer)->reqdma;
    KASSERT(ohci_is_locked(sc));
    KASSERT(xfer->ux_rqflags & URQ_REQUEST);
    if (sc->sc_dying || sc->sc_halted)
        return USBD_IOERROR;

    const bool isread = usbd_xfer_isread(xfer);
    memcpy(reqdma.address(), &xfer->ux_request, sizeof(xfer->ux_request));
    td_chain chain(static_cast<ohci_xfer *>(xfer));
    chain.add(OHCI_TD_SETUP | OHCI_TD_TOGGLE_0 | OHCI_TD_NOINTR, &reqdma, 0,
              sizeof(xfer->ux_request));
    if (xfer->ux_length > 0)
        chain.add_data(isread, OHCI_TD_TOGGLE_1);
    chain.add(OHCI_TD_TOGGLE_1 | (isread && xfer->ux_length > 0 ? OHCI_TD_OUT : OHCI_TD_IN),
              nullptr, 0, 0);
    chain.give(sc, OHCI_CLF);
    return USBD_IN_PROGRESS;
}

static usbd_status ohci_device_data_transfer(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    return ohci_device_data_start(xfer->ux_pipe->up_queue.first());
}

static usbd_status ohci_device_ctrl_transfer(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    return ohci_device_ctrl_start(xfer->ux_pipe->up_queue.first());
}

void ohci_device_done(usbd_xfer *xfer)
{
    if (xfer->ux_length > 0)
        usb_syncmem(&xfer->ux_dmabuf, 0, xfer->ux_length,
                    usbd_xfer_isread(xfer) ? BUS_DMASYNC_POSTREAD : BUS_DMASYNC_POSTWRITE);
}

/* Ending. */

static std::uint32_t left_of(const ohci_td &td)
{
    const std::uint32_t from = td.td_cbp, last = td.td_be;
    if (from == 0)
        return 0;
    const bool one_page = from / OHCI_PAGE_SIZE == last / OHCI_PAGE_SIZE;
    return last % OHCI_PAGE_SIZE + 1 - from % OHCI_PAGE_SIZE + (one_page ? 0 : OHCI_PAGE_SIZE);
}

/* An endpoint that halted, or is skipped, has nothing to do any more. Its toggle stays. */
static void ohci_empty_queue(const ohci_pipe *opipe)
{
    ohci_ed &ed = opipe->sed->ed;
    ed.ed_headp = opipe->tail->physaddr | (ed.ed_headp & OHCI_TOGGLECARRY);
}

/* Its TDs are ours again. */
static void ohci_complete(ohci_softc *sc, ohci_xfer *ox, usbd_status status) REQUIRES(usb_lock)
{
    sc->sc_running.remove(ox);
    for (ohci_soft_td *std = ox->ox_stds[0]; std; std = std->nexttd)
        if (std->given)
            ohci_hash_rem_td(sc, std);
    ox->ux_status = status;
    usb_transfer_complete(ox);
}

static bool is_isochronous(const ohci_xfer *ox)
{
    return !ox->ux_pipe->up_serialise;
}

/* What came before the TD with which the controller stopped, and with it. */
static std::uint32_t length_of(const ohci_xfer *ox)
{
    const ohci_soft_td *std = ox->ox_stds[0];
    std::uint32_t length = ox->ux_rqflags & URQ_REQUEST ? 0 : std->len - left_of(std->td);
    while (std != ox->ox_end && (std = std->nexttd))
        length += std->len - left_of(std->td);
    return length;
}

static usbd_status status_of(const ohci_xfer *ox)
{
    if (!ox->ox_end)
        return USBD_IOERROR;
    switch (OHCI_TD_GET_CC(ox->ox_end->td.td_flags)) {
    case OHCI_CC_NO_ERROR:
    case OHCI_CC_DATA_UNDERRUN:
        return USBD_NORMAL_COMPLETION;
    case OHCI_CC_STALL:
        return USBD_STALLED;
    default:
        return USBD_IOERROR;
    }
}

static void ohci_finish(ohci_softc *sc, ohci_xfer *ox) REQUIRES(usb_lock)
{
    if (is_isochronous(ox) && ox->ox_end)
        return ohci_complete(sc, ox, ohci_isoc_collect(ox));
    if (!is_isochronous(ox))
        ox->ux_actlen = length_of(ox);
    ohci_empty_queue(ohci_pipe_of(ox)); /* isochronous ones behind it fail as well */
    ohci_complete(sc, ox, status_of(ox));
}

/* Of an isochronous transfer, the others go on after an error. */
static void ohci_retire_td(ohci_softc *sc, ohci_soft_td *std) REQUIRES(usb_lock)
{
    ohci_hash_rem_td(sc, std);
    ohci_xfer *ox = std->xfer;
    if (!ox)
        ohci_free_std(sc, std);
    else if (std == ox->ox_last ||
             (OHCI_TD_GET_CC(std->td.td_flags) != OHCI_CC_NO_ERROR && !is_isochronous(ox)))
        ox->ox_end = std;
}

/* The controller returns the last one first. */
static ohci_soft_td *take_done_queue(ohci_softc *sc) REQUIRES(usb_lock)
{
    if (!(ohci_read(sc, OHCI_INTERRUPT_STATUS) & OHCI_WDH))
        return nullptr;
    std::uint32_t address = sc->sc_hcca->hcca_done_head & OHCI_HEADMASK;
    sc->sc_hcca->hcca_done_head = 0;
    ohci_write(sc, OHCI_INTERRUPT_STATUS, OHCI_WDH);
    ohci_enable_intrs(sc, OHCI_WDH);

    ohci_soft_td *first = nullptr;
    while (address) {
        ohci_soft_td *std = ohci_hash_find_td(sc, address);
        if (!std) {
            static constinit message_limit limit = {};
            if (limit.allows())
                printf("%s: WARNING: addr 0x%08x not found\n", device_xname(sc->sc_dev),
                       unsigned(address));
            break;
        }
        std->dnext = first;
        first = std;
        address = std->td.td_nexttd;
    }
    return first;
}

/* After an error of the controller itself, none goes on. */
static ohci_xfer *next_to_end(ohci_softc *sc) REQUIRES(usb_lock)
{
    for (ohci_xfer &ox : sc->sc_running)
        if ((ox.ox_end || sc->sc_halted) && usbd_xfer_trycomplete(&ox))
            return &ox;
    return nullptr;
}

void ohci_softintr(usbd_bus *bus)
{
    ohci_softc *sc = ohci_of(bus);
    KASSERT(ohci_is_locked(sc));
    for (ohci_soft_td *std = take_done_queue(sc), *next; std; std = next) {
        next = std->dnext;
        ohci_retire_td(sc, std);
    }
    while (ohci_xfer *ox = next_to_end(sc))
        ohci_finish(sc, ox);
}

/* Sleeps without the bus's lock until there is memory. */
static ohci_soft_td *wait_for_td(ohci_softc *sc)
{
    const bus_unlocked guard(&sc->sc_bus);
    for (;;) {
        if (ohci_soft_td *std = ohci_alloc_std(sc))
            return std;
        usb_delay_ms(&sc->sc_bus, 1000);
    }
}

/* Only isochronous endpoints have transfers behind the first one. */
static void ohci_skip_transfer(const ohci_softc *sc, ohci_xfer *ox, std::uint32_t head)
{
    if (!is_isochronous(ox) || sc->sc_halted)
        return ohci_empty_queue(ohci_pipe_of(ox));
    for (const ohci_soft_td *std : stds_of(ox))
        if (std->physaddr == head)
            ohci_pipe_of(ox)->sed->ed.ed_headp = ox->ox_last->td.td_nexttd;
}

/*
 * What the controller has done, but not yet returned, it keeps: the transfer gets another TD
 * instead. The rest of the queue is ours while the endpoint is skipped.
 */
void ohci_abortx(usbd_xfer *xfer)
{
    auto *ox = static_cast<ohci_xfer *>(xfer);
    ohci_softc *sc = ohci_of(xfer->ux_bus);
    ohci_ed &ed = ohci_pipe_of(ox)->sed->ed;
    KASSERT(ohci_is_locked(sc));

    sc->sc_running.remove(ox);
    ed.ed_flags = ed.ed_flags | OHCI_ED_SKIP;
    ohci_wait_for_frames(sc);

    const std::uint32_t head = ed.ed_headp & OHCI_HEADMASK;
    ohci_skip_transfer(sc, ox, head);
    ed.ed_flags = ed.ed_flags & ~OHCI_ED_SKIP;

    bool is_done = !sc->sc_halted;
    for (ohci_soft_td *&slot : stds_of(ox)) {
        is_done &= slot->physaddr != head;
        ohci_soft_td *fresh = is_done && slot->given ? wait_for_td(sc) : nullptr;
        if (fresh && slot->given) {
            slot->xfer = nullptr;
            slot = fresh;
        } else if (fresh) {
            ohci_free_std(sc, fresh);
        } else if (slot->given) {
            ohci_hash_rem_td(sc, slot);
        }
    }
}

constinit const usbd_pipe_methods ohci_device_ctrl_methods = {
    .upm_init = ohci_device_init,
    .upm_fini = ohci_device_fini,
    .upm_transfer = ohci_device_ctrl_transfer,
    .upm_start = ohci_device_ctrl_start,
    .upm_abort = usbd_xfer_abort,
    .upm_close = ohci_close,
    .upm_cleartoggle = [](usbd_pipe *) {},
    .upm_done = ohci_device_done,
};

/* Bulk and interrupt endpoints differ only in where their descriptor stands. */
constinit const usbd_pipe_methods ohci_device_data_methods = {
    .upm_init = ohci_device_init,
    .upm_fini = ohci_device_fini,
    .upm_transfer = ohci_device_data_transfer,
    .upm_start = ohci_device_data_start,
    .upm_abort = usbd_xfer_abort,
    .upm_close = ohci_close,
    .upm_cleartoggle = ohci_clear_toggle,
    .upm_done = ohci_device_done,
};
