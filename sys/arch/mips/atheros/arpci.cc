/*
 * Drives the PCI host bridge of these chips, in its conventional and its Express form, and
 * attaches a PCI bus below it. `arpci_attach` maps the bridge's registers, builds a memory tag
 * whose extent leaves only the PCI window free, and fills a chipset tag with the functions here.
 * The PCI code then makes tags for devices and passes them to the configuration functions, which
 * reach the bridge itself through one set of registers and all other devices through another. Only
 * memory space is offered, and no interrupts.
 */
#include "arch/mips/atheros/arpci.h"
#include "abi/errno.h"
#include "arch/mips/atheros/arbus.h"
#include "arch/mips/bus/memory_space.h"
#include "arch/mips/trap/copy.h"
#include "dev/tree/autoconf.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"
#include <bit>

/* The block's registers. */
enum : bus_size_t {
    // The LOCAL registers reach the bridge's own configuration space, the CYCLE registers that of
    // devices on the bus.
    LOCAL_ADDRESS = 0x00,
    LOCAL_WRITE = 0x04,
    LOCAL_READ = 0x08,
    CYCLE_ADDRESS = 0x0c,
    CYCLE_COMMAND = 0x10,
    CYCLE_WRITE = 0x14,
    CYCLE_READ = 0x18,
};
static constexpr std::uint32_t LOCAL_IS_WRITE = 0x10000;
static constexpr std::uint32_t READ_CYCLE = 0xa, WRITE_CYCLE = 0xb; /* of all four bytes */

/* On the first bus: device 0 without a line, and then one for each. */
static constexpr int LAST_SELECTED = 20;
static constexpr int CONFIGURATION_SIZE = 256;

// The memory and chipset tags lie in here because the child bus gets pointers to them, and both
// point back to this structure.
struct arpci_softc {
    device *sc_dev;
    bus_dma_tag *sc_dmat;
    const bus_space_tag *sc_bst;
    bus_space_handle sc_bsh;
    bus_space_tag sc_memt;
    pci_chipset_tag sc_pc;
    bool sc_express;
    extent *sc_mem_ex; /* which addresses are taken */
};

// A window of 112 MiB. PCI is little-endian and the processor is not, hence `swapped`. The tag's
// cookie has to be the softc, as `extent_of` casts it back.
struct pci_memory {
    static constexpr const char *window_name = "arpci_bus_mem_";
    static constexpr const char *unmap_name = "arpci_bus_mem_unmap";
    static constexpr const char *name = "arpci_bus_mem_";
    static constexpr bool swapped = true;
    static constexpr bus_addr_t start = 0x10000000;
    static constexpr bus_addr_t end = 0x16ffffff;
    static extent *extent_of(void *sc) { return static_cast<arpci_softc *>(sc)->sc_mem_ex; }
};

// Static room for the extent's regions, so that creating it needs no allocation.
alignas(extent_fixed) static std::byte arpci_bus_mem_ex_storage[EXTENT_FIXED_STORAGE_SIZE(8)];

// A tag is the address that goes out in the configuration cycle, without the register. On bus 0,
// devices 1 to 20 get one select bit each: device 1 is 0x1000, device 20 is 0x80000000. Others
// carry numbers and a 1 in bit 0: bus 1, device 2, function 3 gives 0x11301.
pci_tag arpci_make_tag(void *, int bus, int device, int function)
{
    const pci_tag which = pci_tag(function) << 8;
    if (bus != 0 || device > LAST_SELECTED)
        return which | pci_tag(bus) << 16 | pci_tag(device) << 11 | 1;
    return device == 0 ? which : which | pci_tag{1} << (device + 11);
}

// The inverse of `arpci_make_tag`; bit 0 tells the two forms apart. Without it, a tag below 0x800
// has no select bit and is device 0, and 0x1000 >> 11 = 2 has one trailing zero, so device 1. Any
// of the pointers may be null.
void arpci_decompose_tag(void *, pci_tag tag, int *bus, int *device, int *function)
{
    const bool numbered = tag & 1;
    if (bus)
        *bus = numbered ? int(tag >> 16 & 0xff) : 0;
    if (device)
        *device = numbered ? int(tag >> 11 & 31) : tag < 0x800 ? 0 : std::countr_zero(tag >> 11);
    if (function)
        *function = int(tag >> 8 & 7);
}

static int arpci_bus_maxdevs(void *v, int bus)
{
    if (bus != 0)
        return 32;
    // The limit of 22 lets a scan try device 21, which has no select bit; `reachable` answers for
    // it without a cycle.
    return static_cast<const arpci_softc *>(v)->sc_express ? 1 : 22;
}

/* Where nobody can be, no cycle is sent. */
static bool reachable(pci_tag tag, int reg)
{
    if (reg < 0 || reg >= CONFIGURATION_SIZE)
        return false;
    // Bit 0 set and a bus number of 0 together mean a device on the first bus beyond the last
    // select bit. Tags with a select bit pass, as their bit 0 is clear, and so do the numbered
    // ones of other buses.
    if ((tag & 0x00ff0001) != 1)
        return true;
    KASSERT(((tag >> 11) & 31) > 20);
    return false;
}

static bool is_local(std::uint32_t address)
{
    // True only for device 0 of bus 0: the bits left out of the mask are those of function and
    // register. 0x10 is local, while 0x1010, the same register of device 1, is not.
    return (address & 0xfffff801) == 0;
}

static std::uint32_t arpci_conf_read(void *v, pci_tag tag, int reg)
{
    const auto *sc = static_cast<const arpci_softc *>(v);
    // All ones is what PCI software takes for an absent device.
    if (!reachable(tag, reg))
        return 0xffffffff;

    // Rounded down to a whole word, which also keeps the register's low bits from changing bit 0
    // of the tag.
    const std::uint32_t address = tag | (std::uint32_t(reg) & ~3u);
    const bool local = is_local(address);
    std::uint32_t value;
    {
        // Address and data go through separate registers. An interrupt that made its own
        // configuration access in between would replace the address, and the wrong register would
        // be read.
        spl_guard one_cycle(IPL_HIGH);
        if (local) {
            bus_space_write_4(sc->sc_bst, sc->sc_bsh, LOCAL_ADDRESS, address);
        } else {
            bus_space_write_4(sc->sc_bst, sc->sc_bsh, CYCLE_ADDRESS, address);
            bus_space_write_4(sc->sc_bst, sc->sc_bsh, CYCLE_COMMAND, READ_CYCLE);
        }
        // The second argument is the same all-ones word that unreachable tags get.
        value = kfetch_32(sc->sc_bsh + vaddr_t(local ? LOCAL_READ : CYCLE_READ), 0xffffffff);
    }
    // The guard has ended with the block above, so the slow printing is done with interrupts as
    // they were.
    if (local)
        printf("%s: tag %#lx: ", "arpci_conf_read", static_cast<unsigned long>(address));
    else
        printf("%s: AD[0:31] 0x%08lx: ", "arpci_conf_read", static_cast<unsigned long>(address));
    printf("%#x\n", unsigned(value));
    return value;
}

static void arpci_conf_write(void *v, pci_tag tag, int reg, std::uint32_t value)
{
    const auto *sc = static_cast<const arpci_softc *>(v);
    if (!reachable(tag, reg))
        return;

    const std::uint32_t address = tag | (std::uint32_t(reg) & ~3u);
    // Held to the end of the function, so that address, command and value stay together.
    spl_guard one_cycle(IPL_HIGH);
    if (is_local(address)) {
        // The flag is bit 16, which is clear in every local address, so or-ing it in cannot
        // collide.
        bus_space_write_4(sc->sc_bst, sc->sc_bsh, LOCAL_ADDRESS, address | LOCAL_IS_WRITE);
        bus_space_write_4(sc->sc_bst, sc->sc_bsh, LOCAL_WRITE, value);
    } else {
        // The order is address, command, value; a read takes the same first two steps.
        bus_space_write_4(sc->sc_bst, sc->sc_bsh, CYCLE_ADDRESS, address);
        bus_space_write_4(sc->sc_bst, sc->sc_bsh, CYCLE_COMMAND, WRITE_CYCLE);
        bus_space_write_4(sc->sc_bst, sc->sc_bsh, CYCLE_WRITE, value);
    }
}

/* Interrupts of PCI devices lead nowhere: drivers that need one do not attach. */
static int arpci_intr_map(const pci_child_args *, pci_intr_handle *)
{
    return EINVAL;
}

const char *arpci_intr_string(void *, pci_intr_handle, char *buffer, std::size_t size)
{
    snprintf(buffer, size, "fixme!");
    return buffer;
}

static const evcnt *arpci_intr_evcnt(void *, pci_intr_handle)
{
    return nullptr;
}

static void *arpci_intr_establish(void *, pci_intr_handle, int, int (*)(void *), void *)
{
    // Consistent with `arpci_intr_map`: no handle is ever given out, so there is nothing to
    // establish.
    return nullptr;
}

static void arpci_intr_disestablish(void *, void *) {}
static void arpci_conf_interrupt(void *, int, int, int, int, int *) {}
static void arpci_attach_hook(void *, device *, device *, const pcibus_args *) {}

// The softc goes in as the cookie of both groups of functions; those for configuration cast it
// back, so it has to outlive the tag.
static constexpr pci_chipset_tag chipset(arpci_softc *sc)
{
    return {
        .pc_conf_v = sc,
        .pc_attach_hook = arpci_attach_hook,
        .pc_bus_maxdevs = arpci_bus_maxdevs,
        .pc_make_tag = arpci_make_tag,
        .pc_decompose_tag = arpci_decompose_tag,
        .pc_conf_read = arpci_conf_read,
        .pc_conf_write = arpci_conf_write,
        .pc_intr_v = sc,
        .pc_intr_map = arpci_intr_map,
        .pc_intr_string = arpci_intr_string,
        .pc_intr_evcnt = arpci_intr_evcnt,
        .pc_intr_establish = arpci_intr_establish,
        .pc_intr_disestablish = arpci_intr_disestablish,
        .pc_conf_interrupt = arpci_conf_interrupt,
    };
}

/* Of all addresses, those in the window can be had. */
static extent *memory_extent()
{
    static constexpr unsigned long all = 0xffffffff;
    extent *ex = extent_create("arpci_bus_mem_bus", 0, all, arpci_bus_mem_ex_storage,
                               sizeof(arpci_bus_mem_ex_storage), EX_NOWAIT);
    // Taking the regions outside the window leaves just the window to allocate from. The first
    // covers 0x10000000 bytes from 0, the second 0xe9000000 bytes from 0x17000000, which ends
    // exactly at 0xffffffff.
    extent_alloc_region(ex, 0, pci_memory::start, EX_NOWAIT);
    extent_alloc_region(ex, pci_memory::end + 1, all - pci_memory::end, EX_NOWAIT);
    return ex;
}

static void arpci_attach(device *, device *self, void *aux)
{
    auto *sc = static_cast<arpci_softc *>(device_private(self));
    const auto *aa = static_cast<const arbus_attach_args *>(aux);

    sc->sc_dev = self;
    sc->sc_dmat = aa->aa_dmat;
    sc->sc_bst = aa->aa_bst;
    // Both attachments share this function, and only the name of the matched driver tells them
    // apart. `arpci_bus_maxdevs` depends on it, so it is set before the bus is scanned.
    sc->sc_express = strcmp(device_cfdata(self)->cf_name, "arpcie") == 0;
    // Nothing else has been set up yet, so a failure here needs no cleaning up.
    if (bus_space_map(aa->aa_bst, aa->aa_addr, aa->aa_size, 0, &sc->sc_bsh) != 0) {
        aprint_error(": failed to map registers\n");
        return config_attach_failed(self);
    }
    aprint_normal(": PCI%s bus\n", sc->sc_express ? "-Express x1" : "");

    sc->sc_memt = memory_space<pci_memory>::tag(sc);
    sc->sc_mem_ex = memory_extent();
    sc->sc_pc = chipset(sc);
    // May lie on the stack, since the tags it points to are in the softc.
    pcibus_args pba = {
        .pba_memt = &sc->sc_memt,
        .pba_dmat = sc->sc_dmat,
        .pba_pc = &sc->sc_pc,
        .pba_flags = PCIBUS_MEM_ENABLED,
    };
    // Devices are scanned and attached within this call, so both tags and the extent have to be
    // complete by now.
    config_found(self, &pba, pcibusprint, nullptr);
}

// The name has to be the one in the platform's device table, because `arbus_match_by_name`
// compares the two.
static constexpr cfattach attachment(const char *name)
{
    return {
        .ca_name = name,
        .ca_devsize = sizeof(arpci_softc),
        .ca_flags = DVF_PRIV_ALLOC,
        .ca_match = arbus_match_by_name,
        .ca_attach = arpci_attach,
    };
}
// The AR7100 table lists "arpci", the AR9344 table "arpcie".
constinit cfattach arpci_ca = attachment("arpci");
constinit cfattach arpcie_ca = attachment("arpcie");
