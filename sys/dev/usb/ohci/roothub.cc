/* The root ports of an OHCI controller, whose registers are like the status words of a hub. */
#include "dev/usb/hub/root_ports.h"
#include "dev/usb/ohci/ohci.h"
#include "kern/time/clock/ticks.h"

static constexpr unsigned PORT_RESET_DELAY = 250;
static constexpr int RESET_TRIES = 5;

// A port register takes orders: bits written as 0 do nothing, so there is no need to read it first
// and write the rest back.
static void write_port(ohci_softc *sc, unsigned port, std::uint32_t order)
{
    ohci_write(sc, OHCI_RH_PORT_STATUS(port), order);
}

static int clear_port_feature(usbd_bus *bus, unsigned port, unsigned feature)
{
    ohci_softc *sc = ohci_of(bus);
    // The bits mean something else when written than when read: 0x1 disables the port here, but
    // read back it tells that a device is connected.
    switch (feature) {
    case UHF_PORT_ENABLE:
        write_port(sc, port, 0x1);
        return 0;
    case UHF_PORT_SUSPEND:
        write_port(sc, port, 0x8);
        return 0;
    case UHF_PORT_POWER:
        write_port(sc, port, 0x200);
        return 0;
    case UHF_C_PORT_CONNECTION:
    case UHF_C_PORT_ENABLE:
    case UHF_C_PORT_SUSPEND:
    case UHF_C_PORT_OVER_CURRENT:
    case UHF_C_PORT_RESET:
        // The change features are numbered in the order of the change bits, from bit 16 on:
        // UHF_C_PORT_RESET, four after the first, gives 0x100000.
        write_port(sc, port, 0x10000u << (feature - UHF_C_PORT_CONNECTION));
        // With this port's last change gone, the interrupt can come on at once instead of when the
        // callout fires. A change on another port just raises it again.
        if (!(ohci_read(sc, OHCI_RH_PORT_STATUS(port)) & OHCI_PORT_CHANGES))
            ohci_enable_intrs(sc, OHCI_RHSC);
        return 0;
    default:
        return ROOTHUB_FAILED;
    }
}

// Sleeps before each look at the port, so a reset takes at least 250 ms and at most 5 * 250 = 1250
// ms. The controller may go away during a sleep, hence the check before the register is read.
static int reset_port(ohci_softc *sc, unsigned port)
{
    write_port(sc, port, OHCI_PORT_RESET);
    for (int i = 0; i < RESET_TRIES; i++) {
        usb_delay_ms(&sc->sc_bus, PORT_RESET_DELAY);
        if (sc->sc_dying)
            return ROOTHUB_FAILED;
        if (!(ohci_read(sc, OHCI_RH_PORT_STATUS(port)) & OHCI_PORT_RESET))
            break;
    }
    return 0;
}

static int set_port_feature(usbd_bus *bus, unsigned port, unsigned feature)
{
    ohci_softc *sc = ohci_of(bus);
    switch (feature) {
    case UHF_PORT_ENABLE:
        write_port(sc, port, 0x2);
        return 0;
    case UHF_PORT_SUSPEND:
        write_port(sc, port, 0x4);
        return 0;
    case UHF_PORT_RESET:
        return reset_port(sc, port);
    case UHF_PORT_POWER:
        write_port(sc, port, 0x100);
        return 0;
    default:
        return ROOTHUB_FAILED;
    }
}

static usb_port_status get_port_status(usbd_bus *bus, unsigned port)
{
    const std::uint32_t status = ohci_read(ohci_of(bus), OHCI_RH_PORT_STATUS(port));
    // The register has the state in its low half and the changes in its high half, as a hub
    // reports them: 0x00010101 becomes status 0x0101 and change 0x0001.
    return {.wPortStatus = std::uint16_t(status), .wPortChange = std::uint16_t(status >> 16)};
}

static void describe_hub(usbd_bus *bus, usb_hub_descriptor &desc)
{
    const ohci_softc *sc = ohci_of(bus);
    const std::uint32_t a = ohci_read(sc, OHCI_RH_DESCRIPTOR_A);
    std::uint32_t fixed = ohci_read(sc, OHCI_RH_DESCRIPTOR_B);
    // OHCI_NPS is looked at first, as OHCI_PSM has no meaning without power switches. 2 stands for
    // no switching, 1 for a switch per port, 0 for all ports together.
    desc.wHubCharacteristics = a & OHCI_NPS ? 2 : a & OHCI_PSM ? 1 : 0;
    desc.bPwrOn2PwrGood = std::uint8_t(a >> 24);
    for (unsigned port = 0; port < sc->sc_noport; port += 8, fixed >>= 8)
        desc.DeviceRemovable[port / 8] = std::uint8_t(fixed);
}

static constinit const usb_root_ports ohci_ports = {
    .name = "OHCI root hub",
    .clear_feature = clear_port_feature,
    .set_feature = set_port_feature,
    .status = get_port_status,
    .describe = describe_hub,
};

int ohci_roothub_ctrl(usbd_bus *bus, const usb_device_request *request, void *data, int done)
{
    const ohci_softc *sc = ohci_of(bus);
    // A dying controller is refused here, before any of the port functions can touch its
    // registers.
    return sc->sc_dying ? ROOTHUB_FAILED
                        : usb_roothub_request(bus, &ohci_ports, sc->sc_noport, request, data, done);
}

/*
 * For as long as a port has changed, the controller interrupts. It may again when the last change
 * was seen to, and else after a second.
 */
void ohci_rhsc_softint(void *softc)
{
    auto *sc = static_cast<ohci_softc *>(softc);
    mutex_guard guard(*lock_of(sc));
    usb_roothub_changed(&sc->sc_bus, sc->sc_noport, [](usbd_bus *bus, unsigned port) -> bool {
        return ohci_read(ohci_of(bus), OHCI_RH_PORT_STATUS(port)) & OHCI_PORT_CHANGES;
    });
    // Each pass sets the callout anew, so the second counts from the latest one.
    callout_reset(&sc->sc_tmo_rhsc, hz, ohci_rhsc_enable, sc);
}

void ohci_rhsc_enable(void *softc)
{
    ohci_enable_intrs(static_cast<ohci_softc *>(softc), OHCI_RHSC);
}
