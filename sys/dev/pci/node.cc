/*
 * Lets programs work on a PCI bus through a character device whose minor number is the bus's unit.
 * Open, ioctl and mmap each find the bus anew with bus_of, so nothing is kept between them.
 * pciioctl reads and writes configuration registers and names the drivers recorded in sc_children;
 * pcimmap maps bus memory, with the flags of the window that holds the address. pci_devioctl
 * serves a card's own node with register requests for the one tag that its driver passes.
 */
#include "dev/pci/node.h"
#include "abi/errno.h"
#include "abi/pciio.h"
#include "dev/switch/devsw.h"
#include "dev/tree/autoconf.h"
#include "io/descriptor/open_flags.h"
#include "kern/auth/kauth.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"

static pci_bus_softc *bus_of(dev_t dev)
{
    return static_cast<pci_bus_softc *>(device_lookup_private(&pci_cd, int(minor(dev))));
}

static int pciopen(dev_t dev, int, int, lwp *)
{
    return bus_of(dev) ? 0 : ENXIO;
}

static int access_configuration(const pci_bus_softc *sc, pcibus_conf_req *request, bool write)
{
    const pci_chipset_tag *pc = sc->sc_bus.pba_pc;
    // The bus comes from the request, not from the node, so another bus behind the same bridge can
    // be named. Registers are read and written as whole words, hence the multiple of 4.
    if (request->bus > 255 || request->device >= unsigned(sc->sc_maxndevs) ||
        request->function >= PCI_FUNCTIONS || request->reg % 4 != 0)
        return EINVAL;
    const pci_tag tag =
        pci_make_tag(pc, int(request->bus), int(request->device), int(request->function));
    if (write)
        pci_conf_write(pc, tag, int(request->reg), request->value);
    else
        request->value = pci_conf_read(pc, tag, int(request->reg));
    return 0;
}

static int get_driver(const pci_bus_softc *sc, unsigned dev, unsigned function, char (&name)[16])
{
    if (dev >= unsigned(sc->sc_maxndevs) || function >= PCI_FUNCTIONS)
        return EINVAL;
    device *child = sc->sc_children[dev][function].c_dev;
    if (!child)
        return ENXIO;
    // The whole field is cleared so that nothing old stays behind a short name; a long one is cut
    // to 15 characters.
    memset(name, 0, sizeof(name));
    strlcpy(name, device_xname(child), sizeof(name));
    return 0;
}

static int get_driver_on_bus(pcibus_driver_on_bus_req *request)
{
    // Units may have gaps, which are skipped. The bus asked for need not be the one whose node was
    // opened.
    for (int unit = 0; unit < pci_cd.cd_ndevs; unit++) {
        const auto *sc = static_cast<pci_bus_softc *>(device_lookup_private(&pci_cd, unit));
        if (sc && unsigned(sc->sc_bus.pba_bus) == request->bus)
            return get_driver(sc, request->device, request->function, request->name);
    }
    return ENXIO;
}

static int pciioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    const pci_bus_softc *sc = bus_of(dev);
    if (!sc)
        return ENXIO;
    switch (command) {
    case PCIBUS_GET_INFO:
        *static_cast<pcibus_info *>(data) = {unsigned(sc->sc_bus.pba_bus),
                                             unsigned(sc->sc_maxndevs)};
        return 0;
    case PCIBUS_READ_CONF:
        return access_configuration(sc, static_cast<pcibus_conf_req *>(data), false);
    case PCIBUS_WRITE_CONF:
        if (!(flags & FWRITE))
            return EBADF;
        /* It decides where a device's registers are, and whether the device writes to memory. */
        if (int error = kauth_authorize_device_passthru(
                cred_of(l), dev, KAUTH_REQ_DEVICE_RAWIO_PASSTHRU_ALL, nullptr))
            return error;
        return access_configuration(sc, static_cast<pcibus_conf_req *>(data), true);
    case PCIBUS_GET_DRIVER: {
        auto *request = static_cast<pcibus_driver_req *>(data);
        return get_driver(sc, request->device, request->function, request->name);
    }
    case PCIBUS_GET_DRIVER_ON_BUS:
        return get_driver_on_bus(static_cast<pcibus_driver_on_bus_req *>(data));
    default:
        return ENOTTY;
    }
}

/* How the memory at a bus address is mapped: as the window is in which it lies. */
static int map_flags_at(const pci_bus_softc *sc, bus_addr_t address)
{
    int flags = 0;
    for (const auto &functions : sc->sc_children)
        for (const pci_child_slot &slot : functions)
            for (const pci_bar_range &range : slot.c_ranges) {
                // The break leaves only this slot's list: a free slot has no ranges to look at.
                if (!slot.c_dev || range.size == 0)
                    break;
                // Subtracting keeps the test right for a range that ends at the top of the address
                // space, where base + size would wrap to 0.
                if (address >= range.base && address - range.base < range.size)
                    flags = range.map_flags;
            }
    return flags;
}

static std::int64_t pcimmap(dev_t dev, off_t offset, int protection)
{
    const pci_bus_softc *sc = bus_of(dev);
    if (!sc || !sc->sc_bus.pba_memt ||
        kauth_authorize_machdep(cred_of(curlwp), KAUTH_MACHDEP_DEVMEM) != 0)
        return -1;
    const bus_space_tag *memory = sc->sc_bus.pba_memt;
    // The file offset is itself the bus address. Outside the recorded windows map_flags_at gives
    // 0.
    return memory->mmap(memory->bs_cookie, bus_addr_t(offset), 0, protection,
                        map_flags_at(sc, bus_addr_t(offset)));
}

int pci_devioctl(const pci_chipset_tag *pc, pci_tag tag, unsigned long command, void *data,
                 int flags, lwp *)
{
    auto *request = static_cast<pcidev_conf_req *>(data);
    switch (command) {
    case PCIDEV_READ_CONF:
        request->value = pci_conf_read(pc, tag, int(request->reg));
        return 0;
    case PCIDEV_WRITE_CONF:
        if (!(flags & FWRITE))
            return EBADF;
        pci_conf_write(pc, tag, int(request->reg), request->value);
        return 0;
    default:
        return EPASSTHROUGH;
    }
}

// Opening keeps no state, so closing has nothing to undo.
constinit const cdevsw pci_cdevsw = {
    .d_open = pciopen,
    .d_close = null_entry,
    .d_read = no_entry,
    .d_write = no_entry,
    .d_ioctl = pciioctl,
    .d_stop = nostop,
    .d_poll = seltrue,
    .d_mmap = pcimmap,
    .d_kqfilter = seltrue_kqfilter,
    .d_discard = no_entry,
    .d_flag = D_OTHER,
};
