/* The chip's UART: the console, and a serial port on the chip's bus. */
#include "arch/mips/atheros/com_arbus.h"
#include "abi/termios.h"
#include "arch/mips/atheros/arbus.h"
#include "arch/mips/atheros/platform.h"
#include "dev/ic/com.h"
#include "dev/tree/autoconf.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "libprop/prop.h"

static constexpr int com_arbus_baud = 115200;
static constexpr bus_size_t CONSOLE_SIZE = 0x1000;

/* Each register is the last byte of a word. */
static void com_arbus_init_regs(com_regs *regs, const bus_space_tag *tag, bus_space_handle handle,
                                bus_addr_t base, bus_size_t size)
{
    com_init_regs_stride(regs, tag, handle, base, 2);
    // The UART is read a byte at a time. Line status, register 5, is the word at 0x14, so its byte
    // is at 5 * 4 + 3 = 0x17.
    for (bus_size_t &offset : regs->cr_map)
        offset += 3;
    regs->cr_nports = size;
}

// Runs without a device, so the tag comes straight from the bus code and the size is a constant,
// where attach takes both from its arguments. A nonzero result is the error of the mapping or of
// comcnattach1.
int com_arbus_cnattach(std::uint64_t address, std::uint32_t clock)
{
    const bus_space_tag *tag = arbus_get_bus_space_tag();
    bus_space_handle handle;
    com_regs regs;

    if (int error = bus_space_map(tag, address, CONSOLE_SIZE, 0, &handle))
        return error;
    com_arbus_init_regs(&regs, tag, handle, address, CONSOLE_SIZE);
    return comcnattach1(&regs, com_arbus_baud, clock, COM_TYPE_NORMAL, CS8 | CREAD | HUPCL);
}

static int com_arbus_match(device *, cfdata *cf, void *aux)
{
    const auto *aa = static_cast<const arbus_attach_args *>(aux);
    bus_space_handle handle;
    com_regs regs;

    if (strcmp(aa->aa_name, cf->cf_name) != 0)
        return 0;
    // The console's port is in use already, so it matches without being mapped and probed a second
    // time.
    if (com_is_console(aa->aa_bst, aa->aa_addr, nullptr))
        return 1;
    if (bus_space_map(aa->aa_bst, aa->aa_addr, aa->aa_size, 0, &handle) != 0)
        return 0;
    com_arbus_init_regs(&regs, aa->aa_bst, handle, aa->aa_addr, aa->aa_size);
    const bool found = com_probe_subr(&regs);
    // This mapping serves the probe alone; attach makes its own.
    bus_space_unmap(aa->aa_bst, handle, aa->aa_size);
    return found;
}

static void com_arbus_attach(device *, device *self, void *aux)
{
    auto *sc = static_cast<com_softc *>(device_private(self));
    const auto *aa = static_cast<const arbus_attach_args *>(aux);
    bus_space_handle handle;

    sc->sc_dev = self;
    // soc_device_register puts the property there for a com device under arbus. The driver needs
    // the clock to work out the baud rate divisor, so attach gives up without it.
    prop_object *prop = prop_dictionary_get(device_properties(self), "frequency");
    if (!prop) {
        aprint_error(": unable to get frequency property\n");
        return config_attach_failed(self);
    }
    KASSERT(prop_object_type(prop) == PROP_TYPE_NUMBER);
    sc->sc_frequency = std::uint32_t(prop_number_unsigned_value(prop));

    // For the console, com_is_console fills in the handle that is already mapped and the && skips
    // bus_space_map. Other ports are mapped here.
    if (!com_is_console(aa->aa_bst, aa->aa_addr, &handle) &&
        bus_space_map(aa->aa_bst, aa->aa_addr, aa->aa_size, 0, &handle) != 0) {
        aprint_error(": can't map registers\n");
        return config_attach_failed(self);
    }
    com_arbus_init_regs(&sc->sc_regs, aa->aa_bst, handle, aa->aa_addr, aa->aa_size);
    com_attach_subr(sc);
    // The handler gets sc, so it is hooked up after com_attach_subr has set that up. Failure is
    // only reported, and the port stays attached.
    if (!arbus_intr_establish(aa->aa_cirq, aa->aa_mirq, comintr, sc))
        aprint_error_dev(self, "couldn't establish interrupt\n");
}

constinit cfattach com_arbus_ca = {
    .ca_name = "com_arbus",
    .ca_devsize = sizeof(com_softc),
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_match = com_arbus_match,
    .ca_attach = com_arbus_attach,
};
