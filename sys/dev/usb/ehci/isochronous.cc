/*
 * Isochronous transfers: a packet at each of its moments, and never once more. Their descriptors
 * are allocated when the transfer is created: for fast endpoints one for the packets of each frame,
 * for slow ones one for each packet. They hang on their frames until the transfer has ended.
 */
#include "abi/errno.h"
#include "dev/usb/device/device.h"
#include "dev/usb/ehci/ehci.h"
#include "kern/base/printf.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

// Carries isochronous transfers through the controller's frame list, with no queue head. Opening a
// pipe only checks it and chooses the methods; creating a transfer chains up descriptors with the
// fields that do not change. Each start fills in as many of them as the packets need, links them
// into their frames under usb_lock and puts the transfer on sc_intrhead. Once the last descriptor
// is no longer active, the lengths are read back and the descriptors unlinked, but they stay with
// the transfer for its next start. The range from ex_itdstart to ex_itdend is what filling,
// entering and removing agree on.
static constexpr unsigned MICROFRAMES = 8;
static constexpr unsigned MAX_INTERVAL = 16;
static constexpr unsigned LEAD = 2; /* frames that the controller may have read already */

namespace
{

// For a fast endpoint, interval 1 gives 8 packets, step 1, 1 frame; interval 3 gives 2 packets,
// step 4, 1 frame; interval 5 gives 1 packet, step 8, 2 frames.
struct rhythm {
    unsigned packets; /* of a descriptor */
    unsigned step;    /* microframes from one packet to the next */
    unsigned frames;  /* from one descriptor to the next */
};

} // namespace

static bool is_fast(const ehci_xfer *ex)
{
    // Set by ehci_device_isoc_init, which has to do so before it asks for the rhythm.
    return ex->ex_type == EX_ISOC;
}

static unsigned interval_of(const usbd_xfer *xfer)
{
    return xfer->ux_pipe->up_endpoint->ue_edesc->bInterval;
}

static rhythm rhythm_of(const ehci_xfer *ex)
{
    const unsigned interval = interval_of(ex);
    if (!is_fast(ex))
        return {.packets = 1, .step = MICROFRAMES, .frames = interval};
    // ehci_isoc_open lets only 1 to 16 through, so the shift is 0 to 15. A slow endpoint counts
    // its interval in frames instead and does not get here.
    const unsigned microframes = 1u << (interval - 1);
    return {.packets = max(MICROFRAMES / microframes, 1u),
            .step = min(microframes, MICROFRAMES),
            .frames = max(microframes / MICROFRAMES, 1u)};
}

usbd_status ehci_isoc_open(usbd_pipe *pipe)
{
    const unsigned interval = pipe->up_endpoint->ue_edesc->bInterval;
    // USB has no isochronous endpoints at low speed.
    if (pipe->up_dev->ud_speed == USB_SPEED_LOW)
        return USBD_INVAL;
    if (interval < 1 || interval > MAX_INTERVAL) {
        printf("ehci: opening pipe with invalid bInterval\n");
        return USBD_INVAL;
    }
    // Several transfers of a pipe may be under way at once; enter_frames puts each behind the one
    // before.
    pipe->up_serialise = false;
    pipe->up_methods = &ehci_device_isoc_methods;
    return USBD_NORMAL_COMPLETION;
}

/* Descriptors. */

static void ehci_device_isoc_fini(usbd_xfer *xfer)
{
    auto *ex = static_cast<ehci_xfer *>(xfer);
    ehci_softc *sc = ehci_of(xfer->ux_bus);
    mutex_guard guard(*lock_of(sc));
    // Each descriptor is taken off the chain before it is put back, so this also clears up a chain
    // that was only half built, and leaves it empty.
    while (ehci_soft_itd *sitd = ex->ex_itdstart) {
        ex->ex_itdstart = sitd->xfer_next;
        sc->sc_freeitds.put(sitd);
    }
}

/* What stays the same in every transfer. */
static void describe_endpoint(const ehci_softc *sc, const ehci_xfer *ex, ehci_soft_itd *sitd)
{
    const usb_endpoint_descriptor &ed = *ex->ux_pipe->up_endpoint->ue_edesc;
    const usbd_device *dev = ex->ux_pipe->up_dev;
    const bool in = ed.bEndpointAddress & UE_DIR_IN;
    const std::uint32_t endpoint = (ed.bEndpointAddress & UE_ADDR) << 8 | dev->ud_addr;

    memset(static_cast<void *>(&sitd->itd), 0, sizeof(sitd->itd));
    if (is_fast(ex)) {
        // The low bits of the first three page entries carry the endpoint, the packet size and the
        // number of transactions. fill_itd exchanges only the page above them.
        sitd->itd.itd_bufr[0] = endpoint;
        sitd->itd.itd_bufr[1] = UE_GET_SIZE(ed.wMaxPacketSize) | (in ? EHCI_ITD_IN + 0u : 0u);
        sitd->itd.itd_bufr[2] = UE_GET_TRANS(ed.wMaxPacketSize);
    } else {
        const std::uint32_t translator = ehci_translator_of(sc, dev);
        // ehci_translator_of places the port at bit 23, as a queue head wants it, but here it
        // belongs at bit 24. Port 3 of hub 5 comes as 0x01850000 and is stored as 0x03050000.
        sitd->sitd.sitd_endp = endpoint | (in ? EHCI_SITD_IN + 0u : 0u) |
                               (translator >> 23 & 0x7f) << 24 | (translator & 0x7f0000);
        // A zero would count as a valid link to address 0.
        sitd->sitd.sitd_back = EHCI_LINK_TERMINATE;
    }
}

static int ehci_device_isoc_init(usbd_xfer *xfer)
{
    auto *ex = static_cast<ehci_xfer *>(xfer);
    ehci_softc *sc = ehci_of(xfer->ux_bus);
    // With at least one packet there is at least one descriptor, which the loops that go from
    // ex_itdstart to ex_itdend rely on.
    if (xfer->ux_nframes == 0 || xfer->ux_bufsize == 0)
        return EINVAL;
    ex->ex_type = xfer->ux_pipe->up_dev->ud_speed == USB_SPEED_HIGH ? EX_ISOC : EX_FS_ISOC;

    const unsigned packets = rhythm_of(ex).packets;
    // Rounds up: 10 packets at 8 to a descriptor take two descriptors.
    for (std::uint32_t done = 0; done < xfer->ux_nframes; done += packets) {
        ehci_soft_itd *sitd = sc->sc_freeitds.get(sc->sc_lock, sc->sc_dmatag);
        if (!sitd) {
            ehci_device_isoc_fini(xfer);
            return ENOMEM;
        }
        describe_endpoint(sc, ex, sitd);
        // The chain grows at its front. The order does not matter, as the descriptors are alike
        // until they are filled in.
        sitd->xfer_next = ex->ex_itdstart;
        ex->ex_itdstart = sitd;
    }
    return 0;
}

/* Filling them in. */

namespace
{

/* The packets of a transfer, one after the other. */
struct packet_cursor {
    const ehci_xfer *ex;
    unsigned n;
    // Packets lie in the buffer without gaps, so this is the sum of the lengths before n.
    std::size_t offset; /* in the buffer */

    bool at_end() const { return n == ex->ux_nframes; }
    bool at_last() const { return n + 1 == ex->ux_nframes; }
    std::uint16_t length() const { return ex->ux_frlengths[n]; }
    void advance() { offset += ex->ux_frlengths[n++]; }
    /* 0 if there are only empty packets any more. */
    std::uint32_t address() const
    {
        return offset < ex->ux_length ? std::uint32_t(usb_dmaaddr(&ex->ux_dmabuf, offset)) : 0;
    }
};

} // namespace

static std::uint32_t page_of(std::uint32_t address)
{
    return address & ~(EHCI_PAGE_SIZE - 1);
}

/* Packets say where they begin in a list of pages. */
static void fill_itd(ehci_itd &itd, packet_cursor &at, unsigned step)
{
    const std::size_t start = at.offset;
    // Taken before the cursor moves on. Places are counted from the start of the first packet's
    // page: if that packet begins 3840 bytes into it and has 1024 bytes, the next is at 4864,
    // which is page 1, offset 768.
    const std::uint32_t in_page = at.address() % EHCI_PAGE_SIZE;
    for (unsigned slot = 0; slot < MICROFRAMES; slot++) {
        // Slots without a packet are written too, so that no state from an earlier start remains
        // for ehci_isoc_has_ended to see.
        std::uint32_t control = 0;
        if (slot % step == 0 && !at.at_end()) {
            const std::uint32_t place = in_page + (at.offset - start);
            control = EHCI_ITD_ACTIVE | EHCI_ITD_SET_LEN(at.length()) |
                      place / EHCI_PAGE_SIZE << 12 | place % EHCI_PAGE_SIZE |
                      (at.at_last() ? EHCI_ITD_IOC + 0u : 0u);
            at.advance();
        }
        itd.itd_ctl[slot] = control;
    }
    std::size_t offset = start;
    for (shared_le32 &bufr : itd.itd_bufr) {
        std::uint32_t page = 0;
        if (offset < at.offset) {
            // Each page is looked up by itself, as its neighbour in the buffer may be elsewhere in
            // memory. The first step goes only to the end of its page, the later ones over whole
            // pages.
            const auto address = std::uint32_t(usb_dmaaddr(&at.ex->ux_dmabuf, offset));
            page = page_of(address);
            offset += EHCI_PAGE_SIZE - address % EHCI_PAGE_SIZE;
        }
        // Keeps the low bits that describe_endpoint stored.
        bufr = page | bufr % EHCI_PAGE_SIZE;
    }
}

/*
 * The translator gets what goes out in as many pieces as it takes, one in each microframe; it is
 * asked for what has come in until the frame is over.
 */
static void fill_sitd(ehci_sitd &sitd, packet_cursor &at)
{
    const unsigned length = at.length();
    const std::uint32_t first = at.address();
    // For reading: ask in microframe 0, fetch the answer in microframes 2 to 7.
    std::uint32_t last = first, schedule = 0xfc01, pieces = 0;
    // An empty packet has no last byte to look up.
    if (length > 0)
        last = std::uint32_t(usb_dmaaddr(&at.ex->ux_dmabuf, at.offset + length - 1));
    if (!usbd_xfer_isread(at.ex)) {
        // If a piece is 188 bytes, 400 bytes make 3 pieces, sent in microframes 0 to 2 with
        // schedule 7. An empty packet still takes one.
        const unsigned count = max((length + EHCI_SITD_PIECE - 1) / EHCI_SITD_PIECE, 1u);
        schedule = (1u << count) - 1;
        pieces = count | (count > 1 ? EHCI_SITD_BEGIN + 0u : 0u);
    }
    sitd.sitd_sched = schedule;
    sitd.sitd_buffer[0] = first;
    // The page of the last byte; if the packet does not cross into another page, both entries name
    // the same one.
    sitd.sitd_buffer[1] = page_of(last) | pieces;
    sitd.sitd_trans =
        EHCI_SITD_SET_LEN(length) | EHCI_SITD_ACTIVE | (at.at_last() ? EHCI_SITD_IOC + 0u : 0u);
    at.advance();
}

static void fill_itds(ehci_xfer *ex)
{
    const unsigned step = rhythm_of(ex).step;
    packet_cursor at = {.ex = ex, .n = 0, .offset = 0};
    ehci_soft_itd *sitd = ex->ex_itdstart;
    for (;; sitd = sitd->xfer_next) {
        // The chain was made for the packet count at creation, so a start may use fewer packets
        // but not need more descriptors.
        KASSERT(sitd);
        if (is_fast(ex))
            fill_itd(sitd->itd, at, step);
        else
            fill_sitd(sitd->sitd, at);
        if (at.at_end())
            break;
    }
    // Descriptors behind this one stay unused and are not linked.
    ex->ex_itdend = sitd;
}

/* The frame list. */

static void insert_itd(ehci_softc *sc, ehci_soft_itd *sitd, unsigned frame, std::uint32_t kind)
    REQUIRES(usb_lock)
{
    const unsigned slot = sitd->slot = frame % sc->sc_flsize;
    sitd->next = sc->sc_softitds[slot];
    // The new descriptor leads on to the old front of the slot before the slot leads to it,
    // because the controller may read the list at any moment. Both chains of the slot keep the
    // same order, which remove_itd needs.
    sitd->link = sc->sc_flist[slot];
    sc->sc_softitds[slot] = sitd;
    sc->sc_flist[slot] = sitd->physaddr | kind;
}

static void remove_itd(ehci_softc *sc, const ehci_soft_itd *sitd) REQUIRES(usb_lock)
{
    // Walks both chains in step, so that link is the word that leads the controller to *at. The
    // descriptor must be in its slot, as the loop has no other end. Its own link stays, so a
    // controller that stands on it still gets further.
    shared_le32 *link = &sc->sc_flist[sitd->slot];
    ehci_soft_itd **at = &sc->sc_softitds[sitd->slot];
    for (; *at != sitd; at = &(*at)->next)
        link = &(*at)->link;
    *link = sitd->link;
    *at = sitd->next;
}

/*
 * Right behind the pipe's last transfer, unless that moment has passed. Nothing may hold this up
 * between its look at the time and the last frame. False: the list is too short.
 */
static bool enter_frames(ehci_softc *sc, ehci_xfer *ex) REQUIRES(usb_lock)
{
    const rhythm rhythm = rhythm_of(ex);
    ehci_pipe *epipe = ehci_pipe_of(ex);
    // In 64 bits, because 65536 packets at interval 16 already overflow 32.
    const std::uint64_t span =
        is_fast(ex) ? (std::uint64_t{ex->ux_nframes} << interval_of(ex)) / MICROFRAMES
                    : std::uint64_t{ex->ux_nframes} * rhythm.frames;

    mutex_spin_guard guard(sc->sc_intr_lock);
    const unsigned soonest = ehci_frames_since(sc, 0) + LEAD;
    // Distances wrap around, so a moment that has passed looks very far ahead. If EHCI_FRAMES is
    // 2048, next_frame 100 with soonest 103 gives 2045, over half, and the transfer begins at 103;
    // next_frame 110 gives a wait of 7. With no transfer under way next_frame is out of date and
    // does not count.
    unsigned wait = (epipe->next_frame - soonest) % EHCI_FRAMES;
    if (epipe->cur_xfers == 0 || wait > EHCI_FRAMES / 2)
        wait = 0;
    // A descriptor further ahead than the list is long would land in a slot that is reached a
    // whole round too early. Checked before anything is linked, so a refusal leaves nothing to
    // undo.
    if (wait + span >= sc->sc_flsize - 4)
        return false;

    unsigned frame = soonest + wait;
    for (ehci_soft_itd *sitd = ex->ex_itdstart;; sitd = sitd->xfer_next) {
        insert_itd(sc, sitd, frame, is_fast(ex) ? 0u : EHCI_LINK_SITD + 0u);
        frame += rhythm.frames;
        if (sitd == ex->ex_itdend)
            break;
    }
    epipe->next_frame = frame;
    epipe->cur_xfers++;
    return true;
}

void ehci_isoc_remove(ehci_softc *sc, ehci_xfer *ex)
{
    const ehci_soft_itd *sitd = ex->ex_itdstart;
    // The last one is removed after the loop, since its xfer_next may lead to unused descriptors.
    // Call this once for each transfer that was entered, or cur_xfers goes wrong.
    for (; sitd != ex->ex_itdend; sitd = sitd->xfer_next)
        remove_itd(sc, sitd);
    remove_itd(sc, sitd);
    ehci_pipe_of(ex)->cur_xfers--;
}

static usbd_status ehci_device_isoc_transfer(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    auto *ex = static_cast<ehci_xfer *>(xfer);
    ehci_softc *sc = ehci_of(xfer->ux_bus);
    KASSERT(ehci_is_locked(sc));
    KASSERT(ex->ex_isdone);
    if (sc->sc_dying || sc->sc_halted)
        return USBD_IOERROR;
    if (xfer->ux_nframes == 0)
        return USBD_INVAL;

    // Complete before enter_frames, since the controller may take up a descriptor as soon as it is
    // linked.
    fill_itds(ex);
    if (xfer->ux_length > 0)
        usb_syncmem(&xfer->ux_dmabuf, 0, xfer->ux_length,
                    usbd_xfer_isread(xfer) ? BUS_DMASYNC_PREREAD : BUS_DMASYNC_PREWRITE);
    if (!enter_frames(sc, ex)) {
        printf("ehci: isoc descriptor requested that spans the entire frametable, "
               "too many frames\n");
        return USBD_INVAL;
    }
    ex->ex_isdone = false;
    sc->sc_intrhead.push_back(ex);
    xfer->ux_status = USBD_IN_PROGRESS;
    return USBD_IN_PROGRESS;
}

/* Ending. */

bool ehci_isoc_has_ended(const ehci_xfer *ex)
{
    // Frames are worked through in order, so the last descriptor is the last to finish. Its unused
    // slots are zero and do not look active.
    const ehci_soft_itd *last = ex->ex_itdend;
    if (!is_fast(ex))
        return !(last->sitd.sitd_trans & EHCI_SITD_ACTIVE);
    for (const shared_le32 &control : last->itd.itd_ctl)
        if (control & EHCI_ITD_ACTIVE)
            return false;
    return true;
}

/* A packet that failed, or never had its turn, has no length. */
void ehci_isoc_collect(ehci_softc *sc, ehci_xfer *ex)
{
    const unsigned step = rhythm_of(ex).step;
    const ehci_soft_itd *sitd = ex->ex_itdstart;
    // The last descriptor may be only partly used, so the inner loop watches the packet count as
    // well. For slow endpoints the step is 8, which makes one round for each descriptor.
    for (unsigned n = 0; n < ex->ux_nframes; sitd = sitd->xfer_next)
        for (unsigned slot = 0; slot < MICROFRAMES && n < ex->ux_nframes; slot += step) {
            std::uint16_t &length = ex->ux_frlengths[n++];
            if (is_fast(ex)) {
                const std::uint32_t control = sitd->itd.itd_ctl[slot];
                length = control & EHCI_ITD_FAILED ? 0 : EHCI_ITD_GET_LEN(control);
            } else {
                const std::uint32_t state = sitd->sitd.sitd_trans;
                // A slow descriptor tells what is left over: 192 bytes asked for and 20 left make
                // 172.
                length = state & EHCI_SITD_FAILED ? 0 : length - EHCI_SITD_GET_LEN(state);
            }
            ex->ux_actlen += length;
        }
    ehci_isoc_remove(sc, ex);
    // The transfer succeeds as a whole even if packets failed; their zero lengths are the only
    // sign.
    ex->ux_status = USBD_NORMAL_COMPLETION;
}

// Closing has nothing to do, as ehci_isoc_open allocates nothing and links nothing; and
// isochronous packets have no toggle to clear.
constinit const usbd_pipe_methods ehci_device_isoc_methods = {
    .upm_init = ehci_device_isoc_init,
    .upm_fini = ehci_device_isoc_fini,
    .upm_transfer = ehci_device_isoc_transfer,
    .upm_abort = usbd_xfer_abort,
    .upm_close = [](usbd_pipe *) {},
    .upm_cleartoggle = [](usbd_pipe *) {},
    .upm_done = ehci_device_done,
};
