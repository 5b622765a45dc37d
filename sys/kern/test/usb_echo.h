/*
 * For tests of isochronous transfers with the board's echo: each packet that an endpoint gets comes
 * back from its twin, in the same order. It has endpoints of several rhythms.
 */
#pragma once

#include "dev/switch/conf.h"
#include "dev/usb/device/attach_args.h"
#include "dev/usb/device/device.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/test/usb_events.h"
#include "lib/libkern/minmax.h"
#include "machine/machdep.h"

namespace
{

constexpr unsigned PAIRS = 3;
constexpr unsigned PACKETS = 24; /* of a transfer */
constexpr unsigned AHEAD = 3;    /* transfers that the controller has */

struct uecho_softc {
    usbd_device *dev;
    usbd_interface *iface;
};

constinit uecho_softc *echo = nullptr; /* while it is plugged in */

int uecho_match(device *, cfdata *, void *aux)
{
    const auto *uiaa = static_cast<const usb_ifattach_args *>(aux);
    return uiaa->uiaa_vendor == 0x1209 && uiaa->uiaa_product == 2 ? 100 : 0;
}

void uecho_attach(device *, device *self, void *aux)
{
    const auto *uiaa = static_cast<const usb_ifattach_args *>(aux);
    auto *sc = static_cast<uecho_softc *>(device_private(self));
    aprint_normal("\n");
    *sc = {.dev = uiaa->uiaa_device, .iface = uiaa->uiaa_iface};
    echo = sc;
}

/* Until nobody has one of its pipes any more. */
int uecho_detach(device *self, int)
{
    auto *sc = static_cast<uecho_softc *>(device_private(self));
    echo = nullptr;
    while (sc->iface->ui_busy > 0)
        kpause("uecho", false, 1, nullptr);
    return 0;
}

constinit cfdriver uecho_cd = {.cd_name = "uecho", .cd_class = DV_DULL};
constinit cfattach uecho_ca = {
    .ca_name = "uecho",
    .ca_devsize = sizeof(uecho_softc),
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_match = uecho_match,
    .ca_attach = uecho_attach,
    .ca_detach = uecho_detach,
};
constexpr int anywhere[] = {-1, -1, -1, -1, -1, -1};
constexpr cfparent at_uhub = {"usbifif", "uhub", DVUNIT_ANY};
constinit cfdriver *const uecho_drivers[] = {&uecho_cd, nullptr};
constinit cfattach *const uecho_attachments[] = {&uecho_ca, nullptr};
constinit const cfattachinit_entry uecho_attachinit[] = {{"uecho", uecho_attachments}, {}};
constinit cfdata uecho_cfdata[] = {{"uecho", "uecho", 0, FSTATE_STAR, anywhere, 0, &at_uhub}, {}};

bool wait_for_echo()
{
    static constinit bool registered = false;
    if (!registered)
        registered = config_init_component(uecho_drivers, uecho_attachinit, uecho_cfdata) == 0;
    for (int tries = 0; tries < 20 && !echo; tries++)
        wait_until([] { return echo != nullptr; });
    return echo != nullptr;
}

/* What is in a packet, and how long it is, follows from its number. */
unsigned length_of(unsigned number, unsigned most)
{
    return (number * 37 + 11) % most + 1;
}
char byte_of(unsigned number, unsigned at)
{
    return char(number * 7 + at);
}

/* One way between the echo and us. */
struct stream {
    struct transfer {
        usbd_xfer *xfer;
        std::uint16_t lengths[PACKETS];
        bool with_controller;
    };

    usbd_pipe *pipe;
    unsigned most; /* bytes of a packet */
    bool in;
    transfer transfers[AHEAD];
    unsigned number; /* of the next packet */
    unsigned end;    /* nothing is sent, or asked for, from this one on */
    unsigned empty;
    unsigned wrong;
    usbd_status status; /* the last one that was not good */

    void open(unsigned endpoint, bool in, unsigned most);
    void close();
    bool start(transfer &);
    void run(unsigned count);
    bool is_idle() const;
    void write(transfer &);
    void read(const transfer &);
};

constinit kmutex order = {}; /* packets are numbered in the order in which they are sent */

void ended(usbd_xfer *xfer, void *argument, usbd_status status)
{
    auto *s = static_cast<stream *>(argument);
    mutex_guard guard(order);
    for (stream::transfer &t : s->transfers) {
        if (t.xfer != xfer)
            continue;
        s->wrong += !t.with_controller;
        t.with_controller = false;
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

void stream::open(unsigned endpoint, bool is_in, unsigned most_wanted)
{
    *this = {};
    in = is_in;
    KCHECK_EQ(usbd_open_pipe(echo->iface, std::uint8_t(endpoint | (in ? UE_DIR_IN + 0 : 0)),
                             USBD_EXCLUSIVE, &pipe),
              USBD_NORMAL_COMPLETION);
    most = min<unsigned>(pipe->up_endpoint->ue_edesc->wMaxPacketSize, most_wanted);
    for (transfer &t : transfers)
        KCHECK_EQ(usbd_create_xfer(pipe, PACKETS * most, 0, PACKETS, &t.xfer), 0);
}

void stream::close()
{
    usbd_abort_pipe(pipe);
    for (transfer &t : transfers)
        usbd_destroy_xfer(t.xfer);
    usbd_close_pipe(pipe);
}

/* Some begin with empty packets, which have no number. */
void stream::write(transfer &t)
{
    char *to = static_cast<char *>(t.xfer->ux_buf);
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
void stream::read(const transfer &t)
{
    const char *from = static_cast<const char *>(t.xfer->ux_buf);
    for (std::uint16_t length : t.lengths) {
        if (length == 0) {
            empty++;
        } else {
            wrong += length != length_of(number, most);
            for (unsigned i = 0; i < length; i++)
                wrong += from[i] != byte_of(number, i);
            number++;
        }
        from += most;
    }
}

bool stream::start(transfer &t)
{
    if (in)
        for (std::uint16_t &length : t.lengths)
            length = std::uint16_t(most);
    else
        write(t);
    t.with_controller = true;
    usbd_setup_isoc_xfer(t.xfer, this, t.lengths, PACKETS, 0, ended);
    const usbd_status error = usbd_transfer(t.xfer);
    if (error != USBD_IN_PROGRESS) {
        t.with_controller = false;
        status = error;
    }
    return error == USBD_IN_PROGRESS;
}

void stream::run(unsigned count)
{
    mutex_guard guard(order);
    end = number + count;
    for (transfer &t : transfers)
        if (number < end)
            start(t);
}

bool stream::is_idle() const
{
    for (const transfer &t : transfers)
        if (t.with_controller)
            return false;
    return true;
}

struct conversation {
    stream out, in;

    /* Long packets keep the processor busy. */
    void open(unsigned endpoint, unsigned most = 40)
    {
        out.open(endpoint, false, most);
        in.open(endpoint, true, most);
    }
    void close()
    {
        in.close();
        out.close();
    }
    void expect_all(unsigned count)
    {
        out.run(count);
        in.run(count);
        for (int tries = 0; tries < 20 && !(out.is_idle() && in.is_idle()); tries++)
            wait_until([=, this] { return out.is_idle() && in.is_idle(); });
        KCHECK_EQ(in.number, out.number);
        KCHECK_EQ(out.status, 0);
        KCHECK_EQ(in.status, 0);
        KCHECK_EQ(out.wrong, 0);
        KCHECK_EQ(in.wrong, 0);
    }
};

constinit conversation talk = {};

} // namespace
