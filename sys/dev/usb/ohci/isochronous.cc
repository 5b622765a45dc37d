/*
 * Isochronous transfers: a packet in each frame, and never once more. A TD has the packets of up to
 * eight frames in a row, which begin in two pages; a packet that failed does not stop the queue.
 */
#include "abi/errno.h"
#include "dev/usb/ohci/ohci.h"
#include "kern/base/printf.h"
#include <utility>

static constexpr unsigned LEAD = 5;        /* frames until a new stream begins */
static constexpr unsigned LEAST_LEAD = 2;  /* until one goes on */
static constexpr unsigned FRAMES = 0x8000; /* that are ahead; a number beyond them is in the past */

/* New TDs begin with a page, or behind eight frames. */
static int ohci_device_isoc_init(usbd_xfer *xfer)
{
    if (xfer->ux_nframes == 0 || xfer->ux_bufsize == 0)
        return EINVAL;
    return ohci_alloc_stds(static_cast<ohci_xfer *>(xfer),
                           xfer->ux_bufsize / OHCI_PAGE_SIZE + 1 +
                               (xfer->ux_nframes + OHCI_ITD_NFRAMES - 1) / OHCI_ITD_NFRAMES);
}

namespace
{

struct packet_cursor {
    unsigned n;
    std::size_t offset; /* in the buffer */
};

} // namespace

/* As many packets as go in. */
static void fill_isochronous_td(const ohci_xfer *ox, ohci_soft_td *std, packet_cursor &at)
{
    const std::size_t start = at.offset;
    std::uint32_t first =
        start < ox->ux_length ? std::uint32_t(usb_dmaaddr(&ox->ux_dmabuf, start)) : 0;
    const std::size_t room = 2 * OHCI_PAGE_SIZE - first % OHCI_PAGE_SIZE;
    std::uint16_t places[OHCI_ITD_NFRAMES] = {};
    unsigned count = 0;
    for (; count < OHCI_ITD_NFRAMES && at.n < ox->ux_nframes; count++) {
        const std::size_t place = at.offset - start, length = ox->ux_frlengths[at.n];
        if (place == room || place + length > room)
            break;
        places[count] = std::uint16_t(place);
        at.offset += length;
        at.n++;
    }

    std::uint32_t last = 0;
    if (at.offset > start)
        last = std::uint32_t(usb_dmaaddr(&ox->ux_dmabuf, at.offset - 1));
    else
        first = 1; /* nothing but empty packets: they begin behind the last byte */
    std->td.td_flags = OHCI_TD_NOT_ACCESSED | OHCI_ITD_SET_FC(count) | OHCI_ITD_DELAY_6;
    std->td.td_cbp = first & ~(OHCI_PAGE_SIZE - 1);
    std->td.td_be = last;
    for (unsigned k = 0; k < OHCI_ITD_NFRAMES; k += 2) {
        auto psw = [&](unsigned i) -> std::uint32_t {
            return OHCI_PSW_NOT_ACCESSED | (first % OHCI_PAGE_SIZE + places[i]);
        };
        std->td.td_psw[k / 2] = psw(k) | psw(k + 1) << 16;
    }
    std->len = 0;
    std->xfer = const_cast<ohci_xfer *>(ox);
}

/*
 * Right behind the pipe's last transfer, unless that moment has passed. Nothing may hold this up
 * between its look at the time and the end of the queue.
 */
static void enter_frames(ohci_softc *sc, ohci_xfer *ox)
{
    ohci_pipe *opipe = ohci_pipe_of(ox);
    mutex_spin_guard guard(sc->sc_intr_lock);
    const std::uint32_t now = ohci_read(sc, OHCI_FM_NUMBER);
    const std::uint16_t wait = std::uint16_t(opipe->next_frame - now);
    if (opipe->inuse == 0 || wait < LEAST_LEAD || wait >= FRAMES)
        opipe->next_frame = std::uint16_t(now + LEAD);
    for (ohci_soft_td *std = ox->ox_stds[0]; std; std = std->nexttd) {
        std->td.td_flags = std->td.td_flags | opipe->next_frame;
        opipe->next_frame += OHCI_ITD_GET_FC(std->td.td_flags);
    }
    opipe->inuse += ox->ux_nframes;
    opipe->sed->ed.ed_tailp = opipe->tail->physaddr;
}

static usbd_status ohci_device_isoc_transfer(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    auto *ox = static_cast<ohci_xfer *>(xfer);
    ohci_softc *sc = ohci_of(xfer->ux_bus);
    KASSERT(ohci_is_locked(sc));
    if (sc->sc_dying || sc->sc_halted)
        return USBD_IOERROR;
    if (xfer->ux_nframes == 0 || ohci_pipe_of(ox)->inuse + xfer->ux_nframes >= FRAMES)
        return USBD_INVAL;

    std::swap(ox->ox_stds[0], ohci_pipe_of(ox)->tail);
    packet_cursor at = {};
    ohci_soft_td *last = nullptr;
    for (std::size_t used = 0; at.n < xfer->ux_nframes; used++) {
        KASSERT(used < ox->ox_nstd);
        ohci_soft_td *std = ox->ox_stds[used];
        fill_isochronous_td(ox, std, at);
        if (last)
            ohci_link_td(last, std);
        last = std;
    }
    last->td.td_flags = last->td.td_flags & ~OHCI_TD_NOINTR;
    ohci_begin(sc, ox, last);
    enter_frames(sc, ox);
    return USBD_IN_PROGRESS;
}

/* A packet that failed, or never had its turn, has no length. */
static void collect_packets(ohci_xfer *ox, const ohci_soft_td *std, unsigned n)
{
    for (unsigned k = 0; k < OHCI_ITD_GET_FC(std->td.td_flags); k++) {
        const std::uint32_t psw = std->td.td_psw[k / 2] >> 16 * (k % 2) & 0xffff;
        const ohci_condition code = OHCI_PSW_GET_CC(psw);
        std::uint16_t &length = ox->ux_frlengths[n + k];
        if (code != OHCI_CC_NO_ERROR && code != OHCI_CC_DATA_UNDERRUN)
            length = 0;
        else if (usbd_xfer_isread(ox))
            length = OHCI_PSW_GET_LEN(psw);
        ox->ux_actlen += length;
    }
}

/* A TD that came too late as a whole makes an error of all. */
usbd_status ohci_isoc_collect(ohci_xfer *ox)
{
    unsigned n = 0;
    for (const ohci_soft_td *std = ox->ox_stds[0]; std; std = std->nexttd) {
        if (OHCI_TD_GET_CC(std->td.td_flags) != OHCI_CC_NO_ERROR)
            return USBD_IOERROR;
        collect_packets(ox, std, n);
        n += OHCI_ITD_GET_FC(std->td.td_flags);
    }
    return USBD_NORMAL_COMPLETION;
}

static void ohci_device_isoc_abort(usbd_xfer *xfer) LETS_GO(usb_lock)
{
    if (xfer->ux_status == USBD_IN_PROGRESS || xfer->ux_status == USBD_NOT_STARTED)
        return usbd_xfer_abort(xfer);
    printf("ohci_device_isoc_abort: early return\n");
}

static void ohci_device_isoc_done(usbd_xfer *xfer)
{
    ohci_pipe_of(xfer)->inuse -= xfer->ux_nframes;
    ohci_device_done(xfer);
}

constinit const usbd_pipe_methods ohci_device_isoc_methods = {
    .upm_init = ohci_device_isoc_init,
    .upm_fini = ohci_device_fini,
    .upm_transfer = ohci_device_isoc_transfer,
    .upm_abort = ohci_device_isoc_abort,
    .upm_close = ohci_close,
    .upm_cleartoggle = [](usbd_pipe *) {},
    .upm_done = ohci_device_isoc_done,
};
