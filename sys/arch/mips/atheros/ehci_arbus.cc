/*
 * Attaches the chip's EHCI controller to the USB stack. Attach fills in the softc and maps the
 * registers, then start_controller configures the USB block, checks the first capability word,
 * hooks up the interrupt and runs ehci_init. Two bus tags share one handle: aa_bst reads that
 * first word, and aa_bst_le, kept in sc_iot, serves the other accesses. The USB bus is attached
 * only once all of this has succeeded.
 */
#include "arch/mips/atheros/ehci_arbus.h"
#include "arch/mips/atheros/arbus.h"
#include "arch/mips/atheros/soc.h"
#include "arch/mips/trap/copy.h"
#include "dev/power/pmf.h"
#include "dev/tree/autoconf.h"
#include "dev/usb/ehci/ehci.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "machine/machdep.h"

static constexpr std::uint64_t USB_CONFIG = 0x18030000;
static constexpr std::uint32_t USB_CONFIG_HOST = 0x00020c00;
static constexpr std::uint32_t EHCI_CAPABILITIES = 0x40; /* bytes */

/* Every reset makes it a controller that is neither host nor device. */
static constexpr unsigned EHCI_USBMODE = 0xa8;
// Both the mask and the value of the mode field: having all its bits set, it can simply be ORed
// in.
static constexpr std::uint32_t USBMODE_HOST = 3;

// Given to the EHCI driver as sc_vendor_init, since a reset takes host mode away again. The offset
// counts from the start of the mapping, not from sc_offs.
static void ehci_arbus_init(ehci_softc *sc)
{
    const std::uint32_t mode = bus_space_read_4(sc->sc_iot, sc->sc_ioh, EHCI_USBMODE);
    if ((mode & USBMODE_HOST) != USBMODE_HOST)
        bus_space_write_4(sc->sc_iot, sc->sc_ioh, EHCI_USBMODE, mode | USBMODE_HOST);
}

static int ehci_arbus_match(device *, cfdata *cf, void *aux)
{
    const auto *aa = static_cast<const arbus_attach_args *>(aux);
    if (strcmp(aa->aa_name, cf->cf_name) != 0)
        return 0;
    // badaddr tries a read and reports a bus fault instead of taking it, so a controller that
    // doesn't answer is no match.
    auto *registers = const_cast<std::uint32_t *>(&soc_register(aa->aa_addr));
    return badaddr(registers, sizeof(*registers)) == 0;
}

/* False: the controller is of no use. */
static bool start_controller(ehci_softc *sc, const arbus_attach_args *aa)
{
    soc_register(USB_CONFIG) = USB_CONFIG_HOST;
    delay(1000);

    /* This word alone has the processor's byte order. */
    const std::uint32_t first = bus_space_read_4(aa->aa_bst, sc->sc_ioh, EHCI_CAPLENGTH);
    // The whole word is compared, so a stray bit outside the length byte fails too. Nothing is
    // hooked up yet, and the caller undoes the mapping.
    if (first != EHCI_CAPABILITIES) {
        aprint_error(": error: CAPLENGTH (%#x) != 0x40\n", unsigned(first));
        return false;
    }
    // The operational registers, USBINTR among them, begin this far into the block, so the offset
    // must be known before ehci_write.
    sc->sc_offs = bus_space_read_1(sc->sc_iot, sc->sc_ioh, EHCI_CAPLENGTH);
    aprint_normal("\n");

    // Keeps the controller quiet while its handler is hooked up, for ehci_init has not yet
    // prepared the softc.
    ehci_write(sc, EHCI_USBINTR, 0);
    void *ih = arbus_intr_establish(aa->aa_cirq, aa->aa_mirq, ehci_intr, sc);
    if (!ih)
        panic("%s: couldn't establish interrupt", device_xname(sc->sc_dev));
    sc->sc_ncomp = 0;
    if (int error = ehci_init(sc)) {
        aprint_error("%s: init failed, error=%d\n", device_xname(sc->sc_dev), error);
        // The handler must go before the caller unmaps the registers that it reads.
        arbus_intr_disestablish(ih);
        return false;
    }
    return true;
}

static void ehci_arbus_attach(device *, device *self, void *aux)
{
    auto *sc = static_cast<ehci_softc *>(device_private(self));
    const auto *aa = static_cast<const arbus_attach_args *>(aux);

    sc->sc_dev = self;
    sc->sc_iot = aa->aa_bst_le;
    sc->sc_size = aa->aa_size;
    sc->sc_flags = EHCIF_ETTF;
    sc->sc_bus.ub_dmatag = aa->aa_dmat;
    sc->sc_vendor_init = ehci_arbus_init;
    if (int error = bus_space_map(aa->aa_bst, aa->aa_addr, aa->aa_size, 0, &sc->sc_ioh)) {
        aprint_error(": failed to map registers: %d\n", error);
        return config_attach_failed(self);
    }
    if (!start_controller(sc, aa)) {
        bus_space_unmap(aa->aa_bst, sc->sc_ioh, aa->aa_size);
        return config_attach_failed(self);
    }
    pmf_device_register1(self, ehci_suspend, ehci_resume, ehci_shutdown);
    sc->sc_child = config_found(self, &sc->sc_bus, usbctlprint, nullptr);
}

constinit cfattach ehci_arbus_ca = {
    .ca_name = "ehci_arbus",
    .ca_devsize = sizeof(ehci_softc),
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_match = ehci_arbus_match,
    .ca_attach = ehci_arbus_attach,
    .ca_activate = ehci_activate,
    .ca_childdetached = ehci_childdet,
};
