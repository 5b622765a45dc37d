/*
 * Drives a USB echo device and checks the isochronous packets that come back from it.
 * wait_for_echo() registers the driver, whose attach function sets echo; streams can be opened
 * only after that. A conversation joins an outgoing and an incoming stream: run() starts their
 * transfers, and the callback ended() checks each one and starts it again until number reaches
 * end. Lengths and bytes follow from packet numbers alone, so the receiver knows what to expect
 * without a copy of what was sent.
 */
#include "kern/test/usb_echo.h"
#include "dev/switch/conf.h"
#include "dev/usb/device/attach_args.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "lib/libkern/minmax.h"

constinit uecho_softc *echo = nullptr;

static int uecho_match(device *, cfdata *, void *aux)
{
    const auto *uiaa = static_cast<const usb_ifattach_args *>(aux);
    return uiaa->uiaa_vendor == 0x1209 && uiaa->uiaa_product == 2 ? 100 : 0;
}

static void uecho_attach(device *, device *self, void *aux)
{
    const auto *uiaa = static_cast<const usb_ifattach_args *>(aux);
    auto *sc = static_cast<uecho_softc *>(device_private(self));
    aprint_normal("\n");
    *sc = {.dev = uiaa->uiaa_device, .iface = uiaa->uiaa_iface};
    echo = sc;
}

/* Until nobody has one of its pipes any more. */
static int uecho_detach(device *self, int)
{
    auto *sc = static_cast<uecho_softc *>(device_private(self));
    // Cleared before the wait, so that nobody finds the device here while its last pipes are being
    // closed.
    echo = nullptr;
    while (sc->iface->ui_busy > 0)
        kpause("uecho", false, 1, nullptr);
    return 0;
}

static constinit cfdriver uecho_cd = {.cd_name = "uecho", .cd_class = DV_DULL};
static constinit cfattach uecho_ca = {
    .ca_name = "uecho",
    .ca_devsize = sizeof(uecho_softc),
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_match = uecho_match,
    .ca_attach = uecho_attach,
    .ca_detach = uecho_detach,
};
static constexpr int anywhere[] = {-1, -1, -1, -1, -1, -1};
static constexpr cfparent at_uhub = {"usbifif", "uhub", DVUNIT_ANY};
static constinit cfdriver *const uecho_drivers[] = {&uecho_cd, nullptr};
static constinit cfattach *const uecho_attachments[] = {&uecho_ca, nullptr};
static constinit const cfattachinit_entry uecho_attachinit[] = {{"uecho", uecho_attachments}, {}};
static constinit cfdata uecho_cfdata[] = {{"uecho", "uecho", 0, FSTATE_STAR, anywhere, 0, &at_uhub},
                                          {}};

bool wait_for_echo()
{
    // The tables are registered once; after a failure the next call tries again.
    static constinit bool registered = false;
    if (!registered)
        registered = config_init_component(uecho_drivers, uecho_attachinit, uecho_cfdata) == 0;
    for (int tries = 0; tries < 20 && !echo; tries++)
        wait_until([] { return echo != nullptr; });
    return echo != nullptr;
}

/* What is in a packet, and how long it is, follows from its number. */
static unsigned length_of(unsigned number, unsigned most)
{
    // The result is from 1 to most, as 0 is kept for empty packets. With most = 40, packet 0 has
    // 12 bytes and packet 1 has 9.
    return (number * 37 + 11) % most + 1;
}
static char byte_of(unsigned number, unsigned at)
{
    return char(number * 7 + at);
}

static constinit kmutex order = {}; /* packets are numbered in the order in which they are sent */

static void ended(usbd_xfer *xfer, void *argument, usbd_status status)
{
    auto *s = static_cast<echo_stream *>(argument);
    mutex_guard guard(order);
    for (echo_stream::transfer &t : s->transfers) {
        if (t.xfer != xfer)
            continue;
        // A transfer that ends without having been started counts as an error.
        s->wrong += !t.with_controller;
        t.with_controller = false;
        // Incoming packets are asked for at full size, so a short transfer is normal there. After
        // another error this transfer is not started again.
        if (status && !(s->in && status == USBD_SHORT_XFER)) {
            s->status = status;
            return;
        }
        if (s->in)
            s->read(t);
        if (s->number < s->end)
            s->start(t);
    }
}

void echo_stream::open(unsigned endpoint, bool is_in, unsigned most_wanted)
{
    *this = {};
    in = is_in;
    KCHECK_EQ(usbd_open_pipe(echo->iface, std::uint8_t(endpoint | (in ? UE_DIR_IN + 0 : 0)),
                             USBD_EXCLUSIVE, &pipe),
              USBD_NORMAL_COMPLETION);
    // This is the divisor in length_of(), so both directions need the same value or good packets
    // count as wrong.
    most = min<unsigned>(pipe->up_endpoint->ue_edesc->wMaxPacketSize, most_wanted);
    for (transfer &t : transfers)
        KCHECK_EQ(usbd_create_xfer(pipe, ECHO_PACKETS * most, 0, ECHO_PACKETS, &t.xfer), 0);
}

void echo_stream::close()
{
    // Aborting comes first, so that the controller has given the transfers back when they are
    // destroyed. They belong to the pipe and go before it.
    usbd_abort_pipe(pipe);
    for (transfer &t : transfers)
        usbd_destroy_xfer(t.xfer);
    usbd_close_pipe(pipe);
}

/* Some begin with empty packets, which have no number. */
void echo_stream::write(transfer &t)
{
    char *to = static_cast<char *>(t.xfer->ux_buf);
    // About a third of the transfers can begin with empty packets, at most 11 of the 24, so each
    // transfer has at least 13 numbered ones.
    unsigned empties = ktest_random() % 3 == 0 ? ktest_random() % 12 : 0;
    for (std::uint16_t &length : t.lengths) {
        if (empties > 0) {
            empties--;
            length = 0;
            continue;
        }
        length = std::uint16_t(length_of(number, most));
        for (unsigned i = 0; i < length; i++)
            *to++ = byte_of(number, i);
        number++;
    }
}

/* Packets stand where they would if all were as long as they may be. */
void echo_stream::read(const transfer &t)
{
    const char *from = static_cast<const char *>(t.xfer->ux_buf);
    for (std::uint16_t length : t.lengths) {
        if (length == 0) {
            empty++;
        } else {
            // A lost packet shifts the numbering, so those after it are compared with the wrong
            // numbers and show up too.
            wrong += length != length_of(number, most);
            for (unsigned i = 0; i < length; i++)
                wrong += from[i] != byte_of(number, i);
            number++;
        }
        from += most;
    }
}

// The caller holds `order`, because write() takes the next packet numbers. False when the
// controller did not accept the transfer.
bool echo_stream::start(transfer &t)
{
    if (in)
        for (std::uint16_t &length : t.lengths)
            length = std::uint16_t(most);
    else
        write(t);
    t.with_controller = true;
    usbd_setup_isoc_xfer(t.xfer, this, t.lengths, ECHO_PACKETS, 0, ended);
    const usbd_status error = usbd_transfer(t.xfer);
    if (error != USBD_IN_PROGRESS) {
        t.with_controller = false;
        status = error;
    }
    return error == USBD_IN_PROGRESS;
}

void echo_stream::run(unsigned count)
{
    mutex_guard guard(order);
    // Outgoing transfers are filled whole, so number may pass end: run(10) on a new stream numbers
    // 24 packets if none is empty, and starts only one transfer.
    end = number + count;
    for (transfer &t : transfers)
        if (number < end)
            start(t);
}

bool echo_stream::is_idle() const
{
    for (const transfer &t : transfers)
        if (t.with_controller)
            return false;
    return true;
}

void echo_conversation::open(unsigned endpoint, unsigned most)
{
    out.open(endpoint, false, most);
    in.open(endpoint, true, most);
}

void echo_conversation::close()
{
    in.close();
    out.close();
}

// Both streams must begin at the same number. Incoming transfers do not advance it until they are
// read, so all of them are started at once.
void echo_conversation::expect_all(unsigned count)
{
    out.run(count);
    in.run(count);
    for (int tries = 0; tries < 20 && !(out.is_idle() && in.is_idle()); tries++)
        wait_until([=, this] { return out.is_idle() && in.is_idle(); });
    // Empty packets are not numbered, so only those with contents have to agree.
    KCHECK_EQ(in.number, out.number);
    KCHECK_EQ(out.status, 0);
    KCHECK_EQ(in.status, 0);
    KCHECK_EQ(out.wrong, 0);
    KCHECK_EQ(in.wrong, 0);
}
