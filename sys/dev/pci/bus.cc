#include "abi/errno.h"
#include "dev/pci/devinfo.h"
#include "dev/pci/power.h"
#include "dev/pci/print/conf_print.h"
#include "dev/pci/quirks.h"
#include "dev/power/pmf.h"
#include "dev/tree/autoconf.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/hook/module.h"
#include "lib/libkern/snprintb.h"
#include "lib/libkern/string.h"

constinit int pci_config_dump = 0;

int pci_dma64_available(const pci_child_args *)
{
    return 0;
}

static int pcimatch(device *, cfdata *cf, void *aux)
{
    const auto *pba = static_cast<const pcibus_args *>(aux);
    return (cf->cf_loc[0] == -1 || cf->cf_loc[0] == pba->pba_bus) && pba->pba_bus < 256;
}

int pcibusprint(void *aux, const char *parent)
{
    const auto *pba = static_cast<const pcibus_args *>(aux);
    if (parent)
        aprint_normal("pci at %s", parent);
    aprint_normal(" bus %d", pba->pba_bus);
    return UNCONF;
}

static void print_quirks(std::uint32_t id)
{
    const pci_quirkdata *quirk = pci_lookup_quirkdata(pci_vendor(id), pci_product(id));
    char names[64];
    if (!quirk) {
        printf(" no quirks");
        return;
    }
    snprintb(names, sizeof(names), PCI_QUIRK_BITS, std::uint64_t(quirk->flags));
    printf(" quirks %s", names);
}

int pciprint(void *aux, const char *parent)
{
    const auto *pa = static_cast<const pci_child_args *>(aux);
    char devinfo[256];

    pci_devinfo(pa->pa_id, pa->pa_class, true, devinfo, sizeof(devinfo));
    if (parent)
        aprint_normal("%s at %s", devinfo, parent);
    aprint_normal(" dev %d function %d", pa->pa_device, pa->pa_function);
    if (!pci_config_dump)
        return UNCONF;

    printf(": ");
    pci_conf_print(pa->pa_pc, pa->pa_tag, nullptr);
    printf("%s at %s dev %d function %d (", devinfo, parent ? parent : "?", pa->pa_device,
           pa->pa_function);
    printf("intrswiz %#lx, intrpin %#lx", static_cast<unsigned long>(pa->pa_intrswiz),
           static_cast<unsigned long>(pa->pa_intrpin));
    printf(", i/o %s, mem %s,", pa->pa_flags & PCIBUS_IO_ENABLED ? "on" : "off",
           pa->pa_flags & PCIBUS_MEM_ENABLED ? "on" : "off");
    print_quirks(pa->pa_id);
    printf(")");
    return UNCONF;
}

/* False: the bus shows nothing. */
static bool announce_bus(device *self, int flags)
{
    struct feature {
        int flag;
        const char *name;
    };
    static constexpr feature spaces[] = {{PCIBUS_IO_ENABLED, "i/o space"},
                                         {PCIBUS_MEM_ENABLED, "memory space"}};
    static constexpr feature bursts[] = {{PCIBUS_READ_LINE_OK, "rd/line"},
                                         {PCIBUS_READ_MULTIPLE_OK, "rd/mult"},
                                         {PCIBUS_WRITE_INVALIDATE_OK, "wr/inv"}};

    aprint_verbose_dev(self, "%s", "");
    const char *separator = "";
    for (const feature &space : spaces) {
        if (flags & space.flag) {
            aprint_verbose("%s%s", separator, space.name);
            separator = ", ";
        }
    }
    if (!(flags & (PCIBUS_IO_ENABLED | PCIBUS_MEM_ENABLED))) {
        aprint_error_dev(self, "no spaces enabled!\n");
        return false;
    }
    aprint_verbose(" enabled");
    for (const feature &burst : bursts)
        if (flags & burst.flag)
            aprint_verbose("%s%s", ", ", burst.name);
    aprint_verbose("%s\n", flags & PCIBUS_BURSTS_OK ? " ok" : "");
    return true;
}

static int pcirescan(device *self, const char *interface, const int *locators)
{
    KASSERT(interface && strcmp(interface, "pci") == 0);
    KASSERT(locators);
    pci_enumerate_bus(static_cast<pci_bus_softc *>(device_private(self)), locators, nullptr,
                      nullptr);
    return 0;
}

static void pciattach(device *, device *self, void *aux)
{
    static constexpr int anywhere[] = {-1, -1};
    auto *sc = static_cast<pci_bus_softc *>(device_private(self));
    const auto *pba = static_cast<const pcibus_args *>(aux);
    const pci_chipset_tag *pc = pba->pba_pc;

    sc->sc_dev = self;
    sc->sc_bus = *pba;
    pc->pc_attach_hook(pc->pc_conf_v, device_parent(self), self, pba);
    aprint_naive("\n");
    aprint_normal("\n");
    if (announce_bus(self, pba->pba_flags)) {
        sc->sc_maxndevs = pc->pc_bus_maxdevs(pc->pc_conf_v, pba->pba_bus);
        device_pmf_driver_set_child_register(self, pci_child_register);
        pcirescan(self, "pci", anywhere);
    }
    if (!pmf_device_register(self, nullptr, nullptr))
        aprint_error_dev(self, "couldn't establish power handler\n");
}

static int pcidetach(device *self, int flags)
{
    if (int error = config_detach_children(self, flags))
        return error;
    pmf_device_deregister(self);
    return 0;
}

/* The next driver finds the function as this one did. */
static void pcidevdetached(device *self, device *child)
{
    auto *sc = static_cast<pci_bus_softc *>(device_private(self));
    const pci_chipset_tag *pc = sc->sc_bus.pba_pc;
    const int dev = device_locator(child, 0), function = device_locator(child, 1);
    pci_child_slot *c = &sc->sc_children[dev][function];
    KASSERT(c->c_dev == child);

    const pci_tag tag = pci_make_tag(pc, sc->sc_bus.pba_bus, dev, function);
    if (c->c_power_ok)
        pci_set_powerstate(pc, tag, c->c_power_state);
    pci_conf_restore(pc, tag, &c->c_saved_conf);
    c->c_dev = nullptr;
}

constinit cfattach pci_ca = {
    .ca_name = "pci",
    .ca_devsize = sizeof(pci_bus_softc),
    .ca_flags = DVF_PRIV_ALLOC | DVF_DETACH_SHUTDOWN,
    .ca_match = pcimatch,
    .ca_attach = pciattach,
    .ca_detach = pcidetach,
    .ca_rescan = pcirescan,
    .ca_childdetached = pcidevdetached,
};

static int pci_modcmd(modcmd_t command, void *)
{
    return command == MODULE_CMD_INIT || command == MODULE_CMD_FINI ? 0 : ENOTTY;
}

constinit const modinfo pci_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_DRIVER,
    .mi_modcmd = pci_modcmd,
    .mi_name = "pci",
    .mi_required = nullptr,
};
