/*
 * Finds the functions on a bus and either attaches drivers to them or shows them to a caller's
 * match function. pci_enumerate_bus asks population which device numbers can answer, then calls
 * pci_probe_device for each function that the locators and quirks let through. The probe keeps its
 * results in the bus's slot for that device and function: memory windows, saved configuration,
 * power state and the attached child. pci_find_device runs the same walk over all buses with a
 * match function.
 */
#include "dev/pci/bar.h"
#include "dev/pci/capability.h"
#include "dev/pci/power.h"
#include "dev/pci/quirks.h"
#include "dev/tree/autoconf.h"
#include "dev/tree/handle.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

// PCI_QUIRK_SKIP_FUNC0 shifted left by n leaves out function n, so the second row drops functions
// 1 and 2.
static constexpr pci_quirkdata pci_quirks[] = {
    {0x8086, 0x122e, PCI_QUIRK_MULTIFUNCTION},
    {0x10de, 0x02a5, PCI_QUIRK_SKIP_FUNC0 << 1 | PCI_QUIRK_SKIP_FUNC0 << 2},
    {0x8086, 0x6fa8, PCI_QUIRK_ODD_BARS},
    {0x8086, 0x6f68, PCI_QUIRK_ODD_BARS},
};

const pci_quirkdata *pci_lookup_quirkdata(unsigned vendor, unsigned product)
{
    for (const pci_quirkdata &quirk : pci_quirks)
        if (quirk.vendor == vendor && quirk.product == product)
            return &quirk;
    return nullptr;
}

int default_pci_bus_devorder(const pci_chipset_tag *pc, int bus, std::uint8_t *devices, int count)
{
    // The smaller of the two limits keeps the loop within the caller's array.
    const int n = min(pc->pc_bus_maxdevs(pc->pc_conf_v, bus), count);
    for (int i = 0; i < n; i++)
        devices[i] = std::uint8_t(i);
    return n;
}

/* The private area of a bridge between buses begins with this. */
struct pci_bridge_softc {
    // population reads a bridge's private area through this struct, so these fields must stand
    // first there, in this order and with these types.
    device *sc_dev;
    const pci_chipset_tag *sc_pc;
    pci_tag sc_tag;
};

/* Who may answer on a bus. */
struct bus_population {
    std::uint8_t devices[PCI_DEVICES];
    int count;
    bool all_functions; /* the bridge above tells eight functions of one device apart */
};

static bus_population population(const pci_bus_softc *sc)
{
    static constexpr int DEVICE_CONTROL_2 = 0x28;
    static constexpr std::uint32_t ARI_FORWARDING = 0x20;

    bus_population result = {};
    result.count = default_pci_bus_devorder(sc->sc_bus.pba_pc, sc->sc_bus.pba_bus, result.devices,
                                            PCI_DEVICES);
    device *parent = device_parent(sc->sc_dev);
    // The cast below holds only for a bridge of this driver. Under any other parent every device
    // number is tried.
    if (!device_is_a(parent, "ppb"))
        return result;
    const auto *bridge = static_cast<const pci_bridge_softc *>(device_private(parent));
    int at;
    std::uint32_t express;
    if (!pci_get_capability(bridge->sc_pc, bridge->sc_tag, PCI_CAP_EXPRESS, &at, &express))
        return result;
    // The register lies at a fixed distance from the capability, which may itself stand at
    // different offsets in different bridges.
    result.all_functions =
        pci_conf_read(bridge->sc_pc, bridge->sc_tag, at + DEVICE_CONTROL_2) & ARI_FORWARDING;
    const pci_port type = pci_port_type(express);
    // Only one device can be at the far end of such a port, so the list is cut to its first entry,
    // device 0.
    if (type == PCI_PORT_ROOT || type == PCI_PORT_DOWNSTREAM || type == PCI_PORT_FROM_PCI)
        result.count = 1; /* the other end of the wire */
    return result;
}

// The quirks come before what the hardware says, and the multifunction quirk before the other one.
// Without a quirk, all eight functions are tried if the bridge above forwards them or the header
// has its multifunction bit set.
static int count_functions(int quirks, bool all, std::uint32_t header)
{
    if (quirks & PCI_QUIRK_MULTIFUNCTION)
        return PCI_FUNCTIONS;
    if (quirks & PCI_QUIRK_MONOFUNCTION)
        return 1;
    return all || header & PCI_MULTIFUNCTION ? int{PCI_FUNCTIONS} : 1;
}

static bool wanted(int locator, int number)
{
    return locator == -1 || locator == number;
}

// With a match function, the walk stops at its first nonzero answer and returns that. Without one,
// it attaches what it can and returns 0.
int pci_enumerate_bus(pci_bus_softc *sc, const int *locators, pci_match_t match,
                      pci_child_args *result)
{
    const pci_chipset_tag *pc = sc->sc_bus.pba_pc;
    const bus_population there = population(sc);

    for (int i = 0; i < there.count; i++) {
        const int dev = there.devices[i];
        if (!wanted(locators[0], dev))
            continue;
        const pci_tag first = pci_make_tag(pc, sc->sc_bus.pba_bus, dev, 0);
        const std::uint32_t id = pci_conf_read(pc, first, PCI_ID);
        // Function 0 has to be present in every device, so if it does not answer, the others are
        // not tried.
        if (pci_absent(id))
            continue;
        const std::uint32_t header = pci_conf_read(pc, first, PCI_HEADER);
        if (pci_header_type(header) > 2)
            continue;
        const pci_quirkdata *quirk = pci_lookup_quirkdata(pci_vendor(id), pci_product(id));
        const int quirks = quirk ? quirk->flags : 0;
        const int functions = count_functions(quirks, there.all_functions, header);
        for (int function = 0; function < functions; function++) {
            // The shift binds tighter than the &, so this tests the one skip bit that belongs to
            // this function.
            if (!wanted(locators[1], function) || quirks & PCI_QUIRK_SKIP_FUNC0 << function)
                continue;
            const pci_tag tag = pci_make_tag(pc, sc->sc_bus.pba_bus, dev, function);
            const int answer = pci_probe_device(sc, tag, match, result);
            // When attaching, a nonzero answer only means that a child was found, and the walk
            // must go on to the next function.
            if (match && answer != 0)
                return answer;
        }
    }
    return 0;
}

int pci_find_device(pci_child_args *result, pci_match_t match)
{
    static constexpr int anywhere[] = {-1, -1};
    for (int unit = 0; unit < pci_cd.cd_ndevs; unit++) {
        auto *sc = static_cast<pci_bus_softc *>(device_lookup_private(&pci_cd, unit));
        // Unit numbers may have gaps, for which the lookup gives null.
        if (sc && pci_enumerate_bus(sc, anywhere, match, result) != 0)
            return 1;
    }
    return 0;
}

/*
 * Some display cards show registers in the middle and at the end of their memory, which programs
 * may not map as they map pixels. Answers how many ranges the first window makes.
 */
static int split_display_memory(std::uint32_t id, pci_bar_range *range)
{
    static constexpr int PIXELS = BUS_SPACE_MAP_PREFETCHABLE | BUS_SPACE_MAP_LINEAR;
    static constexpr bus_size_t half = 0x800000, pixels = 0x7ff000;

    // A window of 16 MB becomes two of 8 MB less 4 KB. With a base of 0xe0000000 they are
    // 0xe0000000 to 0xe07fefff and 0xe0800000 to 0xe0ffefff; the last 4 KB of each half are in
    // neither. The base is copied first because range[0] is overwritten.
    if (pci_vendor(id) == 0x1002 && range->size == 2 * half) {
        const bus_addr_t base = range->base;
        range[0] = {base, pixels, PIXELS};
        range[1] = {base + half, pixels, PIXELS};
        return 2;
    }
    if (pci_vendor(id) == 0x126f && pci_product(id) == 0x0501)
        range->map_flags = PIXELS;
    return 1;
}

/* A register that cannot be sized ends the list: nobody knows where the next one begins. */
static void record_windows(const pci_chipset_tag *pc, pci_tag tag, std::uint32_t id,
                           unsigned header_type, pci_bar_range *range)
{
    // Indexed by header type: an ordinary function, a bridge between PCI buses, a CardBus bridge.
    // The caller has to turn away types above 2 first.
    static constexpr int end[] = {PCI_BAR_LAST + 4, PCI_BAR + 8, PCI_BAR + 4};
    std::uint32_t type;
    int width;

    memset(range, 0, sizeof(*range) * PCI_RANGES);
    for (int reg = PCI_BAR; reg < end[header_type]; reg += width) {
        // Set before anything can skip the rest of the body, since the loop steps on by this
        // width. A 64-bit window takes up two registers, and its upper half must not be read as a
        // window of its own.
        width = 4;
        if (!pci_mapreg_probe(pc, tag, reg, &type) || type & PCI_BAR_IO)
            continue;
        if (type == PCI_BAR_MEM_64)
            width = 8;
        pci_window window;
        if (pci_mapreg_info(pc, tag, reg, type, &window) != 0)
            return;
        *range = {window.base, window.size, window.map_flags};
        // Ranges are packed: registers that are skipped leave no gap and a split window takes two
        // entries, so a range's index is not the number of its register.
        range += reg == PCI_BAR ? split_display_memory(id, range) : 1;
    }
}

static pci_child_args describe_function(const pci_bus_softc *sc, pci_tag tag, int dev, int function)
{
    const pcibus_args &bus = sc->sc_bus;
    const pci_chipset_tag *pc = bus.pba_pc;
    const std::uint32_t interrupt = pci_conf_read(pc, tag, PCI_INTERRUPT);
    const bool behind_bridge = bus.pba_bridgetag != 0;
    pci_child_args pa = {
        .pa_iot = bus.pba_iot,
        .pa_memt = bus.pba_memt,
        .pa_dmat = bus.pba_dmat,
        .pa_dmat64 = bus.pba_dmat64,
        .pa_pc = pc,
        .pa_flags = bus.pba_flags,
        .pa_bus = bus.pba_bus,
        .pa_device = dev,
        .pa_function = function,
        .pa_tag = tag,
        .pa_id = pci_conf_read(pc, tag, PCI_ID),
        .pa_class = pci_conf_read(pc, tag, PCI_CLASS),
        .pa_intrswiz = behind_bridge ? bus.pba_intrswiz + dev : 0,
        .pa_intrtag = behind_bridge ? bus.pba_intrtag : tag,
        .pa_intrpin = 0,
        .pa_intrline = std::uint8_t(interrupt),
        .pa_rawintrpin = std::uint8_t(interrupt >> 8),
    };
    // The low byte is the cache line size. While it is zero, the function does not know how long a
    // line is, and the flag for bursts is taken away.
    if ((pci_conf_read(pc, tag, PCI_HEADER) & 0xff) == 0)
        pa.pa_flags &= ~PCIBUS_BURSTS_OK;
    // Each bridge turns the four pins by the device number. Pins count from 1, hence the - 1 and +
    // 1: pin 1 with a turn of 2 gives 3, and pin 4 with a turn of 1 wraps to 1. Pin 0 means no
    // interrupt and stays 0.
    if (pa.pa_rawintrpin != 0)
        pa.pa_intrpin = std::uint8_t((pa.pa_rawintrpin + pa.pa_intrswiz - 1) % 4 + 1);
    return pa;
}

/* What the platform's description says about a child, if it says anything. */
static devhandle child_handle(device *bus, const pci_chipset_tag *pc, pci_tag tag)
{
    // The answer comes back in the last field, and the struct has no name to share, so its layout
    // must agree with what the receiver of this call expects.
    struct {
        const pci_chipset_tag *pc;
        pci_tag tag;
        devhandle handle;
    } question = {pc, tag, devhandle_invalid()};
    if (device_call_generic(bus, "pci-bus-get-child-devhandle", &question) != 0)
        return devhandle_invalid();
    return question.handle;
}

// Has two uses. With a match function it only describes the function to it and returns its answer,
// even for a device already attached. Without one it attaches a driver and returns 1 if there is a
// child now, else 0.
int pci_probe_device(pci_bus_softc *sc, pci_tag tag, pci_match_t match, pci_child_args *result)
{
    const pci_chipset_tag *pc = sc->sc_bus.pba_pc;
    int dev, function;
    pc->pc_decompose_tag(pc->pc_conf_v, tag, nullptr, &dev, &function);
    pci_child_slot *slot = &sc->sc_children[dev][function];
    if (slot->c_dev && !match)
        return 0;
    const std::uint32_t id = pci_conf_read(pc, tag, PCI_ID);
    if (pci_absent(id))
        return 0;
    const unsigned header_type = pci_header_type(pci_conf_read(pc, tag, PCI_HEADER));
    if (header_type > 2)
        return 0;

    if (!slot->c_dev) /* the windows of a device in use are known, and stay open */
        record_windows(pc, tag, id, header_type, slot->c_ranges);
    pci_child_args pa = describe_function(sc, tag, dev, function);
    if (match) {
        // The description lives on this stack, so a caller who wants to keep it needs the copy in
        // result, which is written only for a nonzero answer.
        const int answer = match(&pa);
        if (answer != 0 && result)
            *result = pa;
        return answer;
    }

    // Configuration and power state are recorded before config_found, because a driver may change
    // both as it attaches.
    pci_conf_capture(pc, tag, &slot->c_saved_conf);
    slot->c_power_ok = pci_get_powerstate(pc, tag, &slot->c_power_state) == 0;
    const int locators[] = {dev, function};
    const cfargs args = {.submatch = config_stdsubmatch,
                         .locators = locators,
                         .handle = child_handle(sc->sc_dev, pc, tag)};
    // A child stored here keeps later walks from attaching the function twice. Null leaves the
    // slot open, and the next walk tries again.
    slot->c_dev = config_found(sc->sc_dev, &pa, pciprint, &args);
    return slot->c_dev != nullptr;
}
