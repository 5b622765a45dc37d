/*
 * Gives a child of the bus its part in suspend, resume and shutdown through callbacks handed to
 * the power framework. pci_child_register makes one record per child and registers it, each
 * callback gets it back through power_of, and pci_child_deregister frees it. Suspend fills the
 * saved configuration and may lower the power state; resume raises the state again and then writes
 * the saved configuration back.
 */
#include "dev/pci/capability.h"
#include "dev/pci/power.h"
#include "dev/power/pmf.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"

static constexpr unsigned CLASS_DISPLAY = 3;
// Suspend clears these three together, so that a sleeping device neither answers at its windows
// nor starts transfers of its own.
static constexpr std::uint32_t COMMAND_ACTIVE =
    PCI_COMMAND_IO | PCI_COMMAND_MEM | PCI_COMMAND_MASTER;

/* What the bus keeps of a device for as long as that takes part in suspending. */
struct pci_child_power {
    pci_saved_conf saved; /* from the last suspend */
    const pci_chipset_tag *pc;
    pci_tag tag;
    bool has_pm;
    int pm_reg; /* -1 without the capability */
    std::uint32_t pm_cap;
    std::uint32_t dev_class;
    std::uint32_t cmd; /* as the device was found */
};

static pci_child_power *power_of(device *child)
{
    return static_cast<pci_child_power *>(device_pmf_bus_private(child));
}

/* A display goes on showing what the system has to say. */
static bool sleeps(const pci_child_power *power)
{
    // The class is the top byte of the register: 0x03000000 >> 24 is 3, so every subclass of
    // display stays awake.
    return power->has_pm && power->dev_class >> 24 != CLASS_DISPLAY;
}

bool pci_child_suspend(device *child, const pmf_qual *)
{
    pci_child_power *power = power_of(child);
    const pci_chipset_tag *pc = power->pc;

    // The copy is taken before the command bits are cleared, so that the restore on resume
    // switches them on again.
    pci_conf_capture(pc, power->tag, &power->saved);
    if (!sleeps(power))
        return true;
    const std::uint32_t command = pci_conf_read(pc, power->tag, PCI_COMMAND);
    pci_conf_write(pc, power->tag, PCI_COMMAND, command & ~COMMAND_ACTIVE);
    if (pci_set_powerstate_int(pc, power->tag, 3, power->pm_reg, power->pm_cap) == 0)
        return true;
    // The device stayed awake, so it gets back the command bits it had.
    pci_conf_write(pc, power->tag, PCI_COMMAND, command);
    aprint_error_dev(child, "unsupported state, continuing.\n");
    return false;
}

bool pci_child_resume(device *child, const pmf_qual *)
{
    pci_child_power *power = power_of(child);
    if (power->has_pm) {
        // Power comes before the restore: a function that leaves state 3 may lose its
        // configuration, and values written earlier would be lost with it.
        if (pci_set_powerstate_int(power->pc, power->tag, 0, power->pm_reg, power->pm_cap) != 0) {
            aprint_error_dev(child, "unsupported state, continuing.\n");
            return false;
        }
        pci_pme_check_and_clear(child, power->pc, power->tag, power->pm_reg);
    }
    pci_conf_restore(power->pc, power->tag, &power->saved);
    return true;
}

/* Nobody may write to memory any more who did not before the system came up. */
bool pci_child_shutdown(device *child, int)
{
    const pci_child_power *power = power_of(child);
    const std::uint32_t command = pci_conf_read(power->pc, power->tag, PCI_COMMAND);
    // Only the master bit comes from the time of registration. A command of 7 now and 3 then gives
    // 3; the other bits stay as they are now.
    pci_conf_write(power->pc, power->tag, PCI_COMMAND,
                   (command & ~PCI_COMMAND_MASTER) | (power->cmd & PCI_COMMAND_MASTER));
    return true;
}

void pci_child_deregister(device *child)
{
    kmem_delete(power_of(child));
}

bool pci_child_register(device *child)
{
    const auto *sc = static_cast<const pci_bus_softc *>(device_private(device_parent(child)));
    const pci_chipset_tag *pc = sc->sc_bus.pba_pc;
    auto *power = kmem_new<pci_child_power>();

    power->pc = pc;
    // Locator 0 is the device number and locator 1 the function, in the order in which
    // pci_probe_device passes them.
    power->tag =
        pci_make_tag(pc, sc->sc_bus.pba_bus, device_locator(child, 0), device_locator(child, 1));
    power->dev_class = pci_conf_read(pc, power->tag, PCI_CLASS);
    power->cmd = pci_conf_read(pc, power->tag, PCI_COMMAND);
    power->pm_reg = -1;
    power->has_pm =
        pci_get_capability(pc, power->tag, PCI_CAP_POWER, &power->pm_reg, &power->pm_cap);
    if (power->has_pm)
        pci_pme_check_and_clear(child, pc, power->tag, power->pm_reg);
    device_pmf_bus_register(child, power, pci_child_suspend, pci_child_resume, pci_child_shutdown,
                            pci_child_deregister);
    return true;
}
