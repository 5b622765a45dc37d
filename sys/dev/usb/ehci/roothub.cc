/* The root ports of an EHCI controller, as a hub; and devices that a companion has to serve. */
#include "dev/usb/hub/roothub.h"
#include "dev/root/root.h"
#include "dev/usb/device/device.h"
#include "dev/usb/ehci/ehci.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include <initializer_list>
#include <utility>

static constexpr unsigned USB_PORT_ROOT_RESET_DELAY = 250;
static constexpr unsigned EHCI_PORT_RESET_COMPLETE = 2;
static constexpr int HAND_OVER_SECONDS = 5;
static constexpr int FAILED = -1;

/* Writing a port back must not clear the changes that it shows. */
static std::uint32_t read_port(const ehci_softc *sc, unsigned port)
{
    return ehci_read(sc, EHCI_PORTSC(port)) & ~EHCI_PS_CLEAR;
}

static void write_port(ehci_softc *sc, unsigned port, std::uint32_t value)
{
    ehci_write(sc, EHCI_PORTSC(port), value);
}

/* Start-up is about to ask somebody, who may have the keyboard on that very port. */
static void delay_start_up(ehci_softc *sc)
{
    const int asks = boothowto & (HOWTO_ASKNAME | HOWTO_SINGLE);
    if (!asks || root_is_mounted || sc->sc_comp_state != CO_EARLY)
        return;
    callout_reset(&sc->sc_compcallout, HAND_OVER_SECONDS * hz, ehci_hand_over_done, sc);
    sc->sc_comp_state = CO_SCHED;
    config_pending_incr(sc->sc_dev);
    aprint_normal_dev(sc->sc_dev, "delaying %s by %u seconds due to USB owner change.\n",
                      asks & HOWTO_ASKNAME ? "ask root" : "single user",
                      unsigned{HAND_OVER_SECONDS});
}

void ehci_hand_over_done(void *softc)
{
    auto *sc = static_cast<ehci_softc *>(softc);
    config_pending_decr(sc->sc_dev);
    mutex_guard guard(sc->sc_complock);
    KASSERT(sc->sc_comp_state == CO_SCHED);
    sc->sc_comp_state = CO_DONE;
    cv_signal(&sc->sc_compcv);
}

static void hand_over(ehci_softc *sc, unsigned port, bool low_speed)
{
    const char *name = device_xname(sc->sc_dev);
    if (sc->sc_npcomp == 0) {
        printf("%s: npcomp == 0\n", name);
    } else if (const unsigned companion = (port - 1) / sc->sc_npcomp; companion >= sc->sc_ncomp) {
        printf("%s: strange port\n", name);
    } else {
        mutex_enter(&sc->sc_complock);
        delay_start_up(sc);
        mutex_exit(&sc->sc_complock);
        device *taker = sc->sc_comps[companion];
        printf("%s: handing over %s speed device on port %d to %s\n", name,
               low_speed ? "low" : "full", int(port),
               taker ? device_xname(taker) : "companion controller");
    }
    write_port(sc, port, read_port(sc, port) | EHCI_PS_PO);
}

static int reset_port(ehci_softc *sc, unsigned port)
{
    std::uint32_t value = read_port(sc, port);
    if (EHCI_PS_IS_LOWSPEED(value) && sc->sc_ncomp > 0 && !(sc->sc_flags & EHCIF_ETTF)) {
        hand_over(sc, port, true);
        return 0;
    }
    write_port(sc, port, (value & ~EHCI_PS_PE) | EHCI_PS_PR);
    usb_delay_ms(&sc->sc_bus, USB_PORT_ROOT_RESET_DELAY);
    if (sc->sc_dying)
        return FAILED;

    value = ehci_read(sc, EHCI_PORTSC(port));
    if (value & EHCI_PS_PR) {
        write_port(sc, port, value & ~EHCI_PS_PR);
        usb_delay_ms(&sc->sc_bus, EHCI_PORT_RESET_COMPLETE);
        if (sc->sc_dying)
            return FAILED;
    }
    value = ehci_read(sc, EHCI_PORTSC(port));
    if (value & EHCI_PS_PR) {
        printf("%s: port reset timeout\n", device_xname(sc->sc_dev));
        return FAILED;
    }
    if (!(value & EHCI_PS_PE))
        hand_over(sc, port, false); /* too slow for this controller */
    else
        sc->sc_isreset[port] = true;
    return 0;
}

static void resume_port(ehci_softc *sc, unsigned port)
{
    const std::uint32_t value = read_port(sc, port);
    if (!(value & EHCI_PS_SUSP))
        return;
    write_port(sc, port, (value & ~EHCI_PS_SUSP) | EHCI_PS_FPR);
    usb_delay_ms(&sc->sc_bus, 20);
    write_port(sc, port, value & ~(EHCI_PS_SUSP | EHCI_PS_FPR));
    usb_delay_ms(&sc->sc_bus, 2);
}

static int clear_port_feature(ehci_softc *sc, unsigned port, unsigned feature)
{
    const std::uint32_t value = read_port(sc, port);
    switch (feature) {
    case UHF_PORT_ENABLE:
        write_port(sc, port, value & ~EHCI_PS_PE);
        return 0;
    case UHF_PORT_SUSPEND:
        resume_port(sc, port);
        return 0;
    case UHF_PORT_POWER:
        if (sc->sc_hasppc)
            write_port(sc, port, value & ~EHCI_PS_PP);
        return 0;
    case UHF_C_PORT_CONNECTION:
        write_port(sc, port, value | EHCI_PS_CSC);
        return 0;
    case UHF_C_PORT_ENABLE:
        write_port(sc, port, value | EHCI_PS_PEC);
        return 0;
    case UHF_C_PORT_OVER_CURRENT:
        write_port(sc, port, value | EHCI_PS_OCC);
        return 0;
    case UHF_C_PORT_RESET:
        sc->sc_isreset[port] = false;
        return 0;
    case UHF_PORT_INDICATOR:
        write_port(sc, port, value & ~EHCI_PS_PIC);
        return 0;
    case UHF_C_PORT_SUSPEND:
    case UHF_PORT_TEST:
        return 0;
    default:
        return FAILED;
    }
}

static int set_port_feature(ehci_softc *sc, unsigned port, unsigned feature)
{
    const std::uint32_t value = read_port(sc, port);
    switch (feature) {
    case UHF_PORT_ENABLE:
        write_port(sc, port, value | EHCI_PS_PE);
        return 0;
    case UHF_PORT_SUSPEND:
        write_port(sc, port, value | EHCI_PS_SUSP);
        return 0;
    case UHF_PORT_RESET:
        return reset_port(sc, port);
    case UHF_PORT_POWER:
        if (sc->sc_hasppc)
            write_port(sc, port, value | EHCI_PS_PP);
        return 0;
    case UHF_PORT_INDICATOR:
        write_port(sc, port, value | EHCI_PS_PIC);
        return 0;
    case UHF_PORT_TEST:
        return 0;
    default:
        return FAILED;
    }
}

/* Which bits of a port's register mean which of a hub's. */
static constexpr std::uint32_t
translate(std::uint32_t value, std::initializer_list<std::pair<std::uint32_t, unsigned>> m)
{
    std::uint32_t result = 0;
    for (const auto &[ours, theirs] : m)
        if (value & ours)
            result |= theirs;
    return result;
}

static int get_port_status(ehci_softc *sc, unsigned port, usb_port_status *result)
{
    const std::uint32_t value = ehci_read(sc, EHCI_PORTSC(port));
    std::uint32_t status =
        sc->sc_flags & EHCIF_ETTF ? (value >> 26 & 3) << 9 : std::uint32_t{UPS_HIGH_SPEED};
    status |= translate(value, {{EHCI_PS_CS, UPS_CURRENT_CONNECT_STATUS},
                                {EHCI_PS_PE, UPS_PORT_ENABLED},
                                {EHCI_PS_SUSP, UPS_SUSPEND},
                                {EHCI_PS_OCA, UPS_OVERCURRENT_INDICATOR},
                                {EHCI_PS_PR, UPS_RESET},
                                {EHCI_PS_PP, UPS_PORT_POWER}});
    if (sc->sc_vendor_port_status)
        status = sc->sc_vendor_port_status(sc, value, status);
    std::uint32_t change = translate(value, {{EHCI_PS_CSC, UPS_C_CONNECT_STATUS},
                                             {EHCI_PS_PEC, UPS_C_PORT_ENABLED},
                                             {EHCI_PS_OCC, UPS_C_OVERCURRENT_INDICATOR}});
    if (sc->sc_isreset[port])
        change |= UPS_C_PORT_RESET;
    result->wPortStatus = std::uint16_t(status);
    result->wPortChange = std::uint16_t(change);
    return sizeof(*result);
}

/* The buffer holds a template, which is only as long as the answer may be. */
static int get_hub_descriptor(const ehci_softc *sc, std::uint8_t *data, int length)
{
    usb_hub_descriptor desc = {};
    memcpy(static_cast<void *>(&desc), data, min<std::size_t>(length, sizeof(desc)));
    desc.bNbrPorts = std::uint8_t(sc->sc_noport);
    desc.wHubCharacteristics =
        std::uint16_t((sc->sc_hasppc ? 0x01 : 0x02) | (sc->sc_hasindicators ? 0x80 : 0));
    desc.bPwrOn2PwrGood = 200;
    desc.bDescLength = std::uint8_t(sc->sc_noport ? 9 + 2 * ((sc->sc_noport - 1) / 8 + 1) : 9);
    length = min(int{desc.bDescLength}, length);
    memcpy(data, &desc, length);
    return length;
}

int ehci_roothub_ctrl(usbd_bus *bus, const usb_device_request *request, void *buffer, int done)
{
    ehci_softc *sc = ehci_of(bus);
    auto *data = static_cast<std::uint8_t *>(buffer);
    const unsigned value = request->wValue, port = request->wIndex, length = request->wLength;
    const bool is_port = port >= 1 && port <= sc->sc_noport;

    mutex_guard guard(sc->sc_rhlock);
    if (sc->sc_dying)
        return FAILED;
    switch (usb_request_code(*request)) {
    case 0x8006: /* a descriptor */
        if (length > 0 && value == 0x0302)
            return usb_makestrdesc(data, int(length), "EHCI root hub");
        return done;
    case 0x2001: /* features of the hub, and its translators, which it does not have */
    case 0x2003:
    case 0x2308:
    case 0x2309:
    case 0x230b:
    case 0xa30a:
        return 0;
    case 0x2007:
        return FAILED;
    case 0x2301:
        return is_port ? clear_port_feature(sc, port, value) : FAILED;
    case 0x2303:
        return is_port ? set_port_feature(sc, port, value) : FAILED;
    case 0xa000: /* the hub's status */
        if (length != sizeof(usb_hub_status))
            return FAILED;
        memset(data, 0, length);
        return int(length);
    case 0xa006:
        if (length == 0)
            return 0;
        return value & 0xff ? FAILED : get_hub_descriptor(sc, data, done);
    case 0xa300:
        if (!is_port || length != sizeof(usb_port_status))
            return FAILED;
        return get_port_status(sc, port, reinterpret_cast<usb_port_status *>(data));
    default:
        return done;
    }
}

/* The interrupt pipe: one transfer waits until a port changes. */

void ehci_pcd(void *softc)
{
    auto *sc = static_cast<ehci_softc *>(softc);
    mutex_guard guard(sc->sc_lock);
    usbd_xfer *xfer = sc->sc_intrxfer;
    if (!xfer)
        return;
    KASSERT(xfer->ux_status == USBD_IN_PROGRESS);

    auto *changes = static_cast<std::uint8_t *>(xfer->ux_buf);
    memset(changes, 0, xfer->ux_length);
    const unsigned last = min(sc->sc_noport, 8 * unsigned(xfer->ux_length) - 1);
    for (unsigned port = 1; port <= last; port++)
        if (ehci_read(sc, EHCI_PORTSC(port)) & EHCI_PS_CLEAR)
            changes[port / 8] |= 1 << port % 8;
    xfer->ux_actlen = xfer->ux_length;
    xfer->ux_status = USBD_NORMAL_COMPLETION;
    usb_transfer_complete(xfer);
}

static usbd_status ehci_root_intr_start(usbd_xfer *xfer)
{
    ehci_softc *sc = ehci_of(xfer->ux_bus);
    if (sc->sc_dying)
        return USBD_IOERROR;
    KASSERT_TEXT(sc->sc_intrxfer == nullptr, "sc->sc_intrxfer == NULL");
    sc->sc_intrxfer = xfer;
    xfer->ux_status = USBD_IN_PROGRESS;
    return USBD_IN_PROGRESS;
}

static usbd_status ehci_root_intr_transfer(usbd_xfer *xfer)
{
    return ehci_root_intr_start(xfer->ux_pipe->up_queue.first());
}

static void ehci_root_intr_abort(usbd_xfer *xfer)
{
    [[maybe_unused]] const ehci_softc *sc = ehci_of(xfer->ux_bus);
    if (!sc->sc_intrxfer)
        return;
    KASSERT(sc->sc_intrxfer == xfer);
    KASSERT(xfer->ux_status == USBD_IN_PROGRESS);
    xfer->ux_status = USBD_CANCELLED;
    usb_transfer_complete(xfer);
}

static void ehci_root_intr_done(usbd_xfer *xfer)
{
    ehci_softc *sc = ehci_of(xfer->ux_bus);
    KASSERT(sc->sc_intrxfer == xfer);
    KASSERT(xfer->ux_status != USBD_IN_PROGRESS);
    sc->sc_intrxfer = nullptr;
}

static void ehci_root_intr_close(usbd_pipe *pipe)
{
    [[maybe_unused]] const ehci_softc *sc = ehci_of(pipe->up_dev->ud_bus);
    KASSERT_TEXT(sc->sc_intrxfer == nullptr, "sc->sc_intrxfer == NULL");
}

constinit const usbd_pipe_methods ehci_root_intr_methods = {
    .upm_transfer = ehci_root_intr_transfer,
    .upm_start = ehci_root_intr_start,
    .upm_abort = ehci_root_intr_abort,
    .upm_close = ehci_root_intr_close,
    .upm_cleartoggle = [](usbd_pipe *) {},
    .upm_done = ehci_root_intr_done,
};
