/*
 * Attaches the chip's OHCI controller, which is matched by name without touching the hardware.
 * Attach maps the registers, masks the controller's interrupts, runs ohci_init and only then hooks
 * up the handler. An error up to ohci_init leaves the device unattached, but a missing interrupt
 * panics.
 */
#include "arch/mips/atheros/ohci_arbus.h"
#include "arch/mips/atheros/arbus.h"
#include "dev/power/pmf.h"
#include "dev/tree/autoconf.h"
#include "dev/usb/ohci/ohci.h"
#include "kern/base/printf.h"

static void ohci_arbus_attach(device *, device *self, void *aux)
{
    auto *sc = static_cast<ohci_softc *>(device_private(self));
    const auto *aa = static_cast<const arbus_attach_args *>(aux);

    sc->sc_dev = self;
    sc->sc_iot = aa->aa_bst;
    sc->sc_size = aa->aa_size;
    sc->sc_bus.ub_dmatag = aa->aa_dmat;
    if (bus_space_map(aa->aa_bst, aa->aa_addr, aa->aa_size, 0, &sc->sc_ioh) != 0) {
        aprint_error(": unable to map registers\n");
        return config_attach_failed(self);
    }
    aprint_normal("\n");
    // The boot loader may have left interrupts enabled, and no handler is there yet to quiet them.
    ohci_write(sc, OHCI_INTERRUPT_DISABLE, OHCI_ALL_INTRS);
    if (int error = ohci_init(sc)) {
        aprint_error("%s: init failed, error=%d\n", device_xname(self), error);
        bus_space_unmap(aa->aa_bst, sc->sc_ioh, aa->aa_size);
        return config_attach_failed(self);
    }
    // Coming after ohci_init, the handler finds a finished softc, and the error path above has no
    // handler to remove.
    if (!arbus_intr_establish(aa->aa_cirq, aa->aa_mirq, ohci_intr, sc))
        panic("%s: couldn't establish interrupt", device_xname(self));
    pmf_device_register1(self, ohci_suspend, ohci_resume, ohci_shutdown);
    sc->sc_child = config_found(self, &sc->sc_bus, usbctlprint, nullptr);
}

constinit cfattach ohci_arbus_ca = {
    .ca_name = "ohci_arbus",
    .ca_devsize = sizeof(ohci_softc),
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_match = arbus_match_by_name,
    .ca_attach = ohci_arbus_attach,
    .ca_activate = ohci_activate,
    .ca_childdetached = ohci_childdet,
};
