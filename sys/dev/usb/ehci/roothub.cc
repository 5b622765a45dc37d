/* The root ports of an EHCI controller, as a hub; and devices that a companion has to serve. */
#include "dev/usb/hub/roothub.h"
#include "dev/root/root.h"
#include "dev/usb/ehci/ehci.h"
#include "dev/usb/hub/root_ports.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/time/clock/ticks.h"
#include <initializer_list>
#include <utility>

// Presents the controller's port registers as an ordinary USB hub. ehci_roothub_ctrl takes the
// requests under sc_rhlock and passes them, with the functions in ehci_ports, to the general root
// hub code; ehci_pcd reports ports that show a change. A device that this controller cannot serve
// goes to a companion when its port is reset, and start-up may then be held back for a while,
// until ehci_hand_over_done runs. Resets and resumes sleep, so sc_dying is looked at again after
// the waits of a reset.
static constexpr unsigned USB_PORT_ROOT_RESET_DELAY = 250;
static constexpr unsigned EHCI_PORT_RESET_COMPLETE = 2;
static constexpr int HAND_OVER_SECONDS = 5;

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
static void delay_start_up(ehci_softc *sc) REQUIRES(sc->sc_complock)
{
    const int asks = boothowto & (HOWTO_ASKNAME | HOWTO_SINGLE);
    // Happens once for each controller, as the state goes from CO_EARLY to CO_SCHED to CO_DONE and
    // not back.
    if (!asks || root_is_mounted || sc->sc_comp_state != CO_EARLY)
        return;
    callout_reset(&sc->sc_compcallout, HAND_OVER_SECONDS * hz, ehci_hand_over_done, sc);
    sc->sc_comp_state = CO_SCHED;
    // Holds start-up back until ehci_hand_over_done takes the count down again.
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
    // Wakes ehci_detach, which may be waiting for the state to leave CO_SCHED.
    cv_signal(&sc->sc_compcv);
}

static void give_to_companion(ehci_softc *sc, unsigned port, bool low_speed)
{
    const char *name = device_xname(sc->sc_dev);
    // Also keeps the division below from dividing by zero. With 2 ports to a companion, ports 1
    // and 2 belong to companion 0, ports 3 and 4 to companion 1.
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
    // Done even if no companion was found above; the messages do not stop the hand-over.
    write_port(sc, port, read_port(sc, port) | EHCI_PS_PO);
}

static int reset_port(ehci_softc *sc, unsigned port)
{
    std::uint32_t value = read_port(sc, port);
    // A low-speed device shows itself on the lines before any reset, so the reset is left to the
    // companion. A controller with translators of its own keeps the device.
    if (EHCI_PS_IS_LOWSPEED(value) && sc->sc_ncomp > 0 && !(sc->sc_flags & EHCIF_ETTF)) {
        give_to_companion(sc, port, true);
        return 0;
    }
    // The enable bit has to be written as zero when a reset begins.
    write_port(sc, port, (value & ~EHCI_PS_PE) | EHCI_PS_PR);
    usb_delay_ms(&sc->sc_bus, USB_PORT_ROOT_RESET_DELAY);
    if (sc->sc_dying)
        return ROOTHUB_FAILED;

    value = read_port(sc, port);
    // The reset lasts until it is ended here, unless the controller has ended it by itself.
    if (value & EHCI_PS_PR) {
        write_port(sc, port, value & ~EHCI_PS_PR);
        usb_delay_ms(&sc->sc_bus, EHCI_PORT_RESET_COMPLETE);
        if (sc->sc_dying)
            return ROOTHUB_FAILED;
    }
    value = ehci_read(sc, EHCI_PORTSC(port));
    if (value & EHCI_PS_PR) {
        printf("%s: port reset timeout\n", device_xname(sc->sc_dev));
        return ROOTHUB_FAILED;
    }
    if (!(value & EHCI_PS_PE))
        give_to_companion(sc, port, false); /* too slow for this controller */
    else
        sc->sc_isreset[port] = true;
    return 0;
}

static void resume_port(ehci_softc *sc, unsigned port)
{
    const std::uint32_t value = read_port(sc, port);
    if (!(value & EHCI_PS_SUSP))
        return;
    // Resume is signalled for 20 ms and then ended by hand; the 2 ms after that let the port
    // settle.
    write_port(sc, port, (value & ~EHCI_PS_SUSP) | EHCI_PS_FPR);
    usb_delay_ms(&sc->sc_bus, 20);
    write_port(sc, port, value & ~(EHCI_PS_SUSP | EHCI_PS_FPR));
    usb_delay_ms(&sc->sc_bus, 2);
}

static int clear_port_feature(usbd_bus *bus, unsigned port, unsigned feature)
{
    ehci_softc *sc = ehci_of(bus);
    // Read with the change bits as zeros, so that the cases below clear just the one change they
    // add.
    const std::uint32_t value = read_port(sc, port);
    switch (feature) {
    case UHF_PORT_ENABLE:
        write_port(sc, port, value & ~EHCI_PS_PE);
        return 0;
    case UHF_PORT_SUSPEND:
        resume_port(sc, port);
        return 0;
    case UHF_PORT_POWER:
        // Without port power control there is nothing to switch, and the request still succeeds.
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
    // Accepted without effect, so that the hub code sees no error.
    case UHF_C_PORT_SUSPEND:
    case UHF_PORT_TEST:
        return 0;
    default:
        return ROOTHUB_FAILED;
    }
}

static int set_port_feature(usbd_bus *bus, unsigned port, unsigned feature)
{
    ehci_softc *sc = ehci_of(bus);
    const std::uint32_t value = read_port(sc, port);
    switch (feature) {
    case UHF_PORT_ENABLE:
        write_port(sc, port, value | EHCI_PS_PE);
        return 0;
    case UHF_PORT_SUSPEND:
        write_port(sc, port, value | EHCI_PS_SUSP);
        return 0;
    case UHF_PORT_RESET:
        // The only request here that can fail after it was recognised, and one that sleeps.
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
        return ROOTHUB_FAILED;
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

static usb_port_status get_port_status(usbd_bus *bus, unsigned port)
{
    ehci_softc *sc = ehci_of(bus);
    // Not read_port, because here the change bits are wanted.
    const std::uint32_t value = ehci_read(sc, EHCI_PORTSC(port));
    // With translators of its own the controller gives the speed in bits 26 and 27, which move to
    // bits 9 and 10: a 2 becomes 0x400, high speed. Without them slower devices are handed over,
    // so high speed is what remains.
    std::uint32_t status =
        sc->sc_flags & EHCIF_ETTF ? (value >> 26 & 3) << 9 : std::uint32_t{UPS_HIGH_SPEED};
    status |= translate(value, {{EHCI_PS_CS, UPS_CURRENT_CONNECT_STATUS},
                                {EHCI_PS_PE, UPS_PORT_ENABLED},
                                {EHCI_PS_SUSP, UPS_SUSPEND},
                                {EHCI_PS_OCA, UPS_OVERCURRENT_INDICATOR},
                                {EHCI_PS_PR, UPS_RESET},
                                {EHCI_PS_PP, UPS_PORT_POWER}});
    // The hook sees the raw register and may replace the status, but not the changes.
    if (sc->sc_vendor_port_status)
        status = sc->sc_vendor_port_status(sc, value, status);
    std::uint32_t change = translate(value, {{EHCI_PS_CSC, UPS_C_CONNECT_STATUS},
                                             {EHCI_PS_PEC, UPS_C_PORT_ENABLED},
                                             {EHCI_PS_OCC, UPS_C_OVERCURRENT_INDICATOR}});
    if (sc->sc_isreset[port])
        change |= UPS_C_PORT_RESET;
    return {.wPortStatus = std::uint16_t(status), .wPortChange = std::uint16_t(change)};
}

static void describe_hub(usbd_bus *bus, usb_hub_descriptor &desc)
{
    const ehci_softc *sc = ehci_of(bus);
    // In a hub descriptor 0x01 means that each port's power is switched by itself, 0x02 that there
    // is no switching, and 0x80 that there are indicators.
    desc.wHubCharacteristics =
        std::uint16_t((sc->sc_hasppc ? 0x01 : 0x02) | (sc->sc_hasindicators ? 0x80 : 0));
    // In units of 2 ms, so 400 ms.
    desc.bPwrOn2PwrGood = 200;
}

static constinit const usb_root_ports ehci_ports = {
    .name = "EHCI root hub",
    .clear_feature = clear_port_feature,
    .set_feature = set_port_feature,
    .status = get_port_status,
    .describe = describe_hub,
};

int ehci_roothub_ctrl(usbd_bus *bus, const usb_device_request *request, void *data, int done)
{
    ehci_softc *sc = ehci_of(bus);
    mutex_guard guard(sc->sc_rhlock);
    if (sc->sc_dying)
        return ROOTHUB_FAILED;
    switch (usb_request_code(*request)) {
    case 0x2308: /* its translators, which it does not have */
    case 0x2309:
    case 0x230b:
    case 0xa30a:
        return 0;
    default:
        return usb_roothub_request(bus, &ehci_ports, sc->sc_noport, request, data, done);
    }
}

void ehci_pcd(void *softc)
{
    auto *sc = static_cast<ehci_softc *>(softc);
    mutex_guard guard(*lock_of(sc));
    usb_roothub_changed(&sc->sc_bus, sc->sc_noport, [](usbd_bus *bus, unsigned port) -> bool {
        // Any change bit that has not been cleared yet counts, so a port is reported again until
        // its change is acknowledged.
        return ehci_read(ehci_of(bus), EHCI_PORTSC(port)) & EHCI_PS_CLEAR;
    });
}
