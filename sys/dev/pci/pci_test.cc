/*
 * Checks the PCI code against tables of cases, largely without real cards. Where configuration
 * space is needed, a test plugs a function into a pci_test_bus, sets its register values and the
 * bits that take writes, runs the routine and compares the result, the registers and the recorded
 * writes. A fresh bus for each case keeps one from influencing the next. The ROM test reads
 * ordinary memory through a bus space tag, and the last test goes through the device node of the
 * board's own bus.
 */
#include "abi/errno.h"
#include "abi/pciio.h"
#include "abi/stat.h"
#include "arch/mips/atheros/arbus.h"
#include "arch/mips/atheros/arpci.h"
#include "dev/pci/bar.h"
#include "dev/pci/capability.h"
#include "dev/pci/devinfo.h"
#include "dev/pci/power.h"
#include "dev/switch/devsw.h"
#include "dev/tree/device.h"
#include "io/descriptor/open_flags.h"
#include "kern/test/ktest.h"
#include "kern/test/pci_function.h"
#include "lib/libkern/string.h"
#include "machine/curlwp.h"
#include <array>

// An id that the bus code treats like any other, unlike two of those in who_is_found_on_a_bus.
static constexpr std::uint32_t SOMEBODY = 0x00011209;

KTEST(addresses_of_functions)
{
    // On bus 0 a device is selected by one bit: device 5 gives 1 << (11 + 5) = 0x10000, and
    // function 1 adds 0x100. Device 20 takes bit 31, the last, so device 21 goes by number with
    // bit 0 set: 21 << 11 | 1 = 0xa801. Bus 2 gives 2 << 16 | 1. Device 0 has no bit of its own.
    // Each tag must also decompose into what it was made from.
    static constexpr struct {
        int bus, dev, function;
        pci_tag tag;
    } cases[] = {
        {0, 0, 3, 0x300},   {0, 5, 1, 0x10100}, {0, 20, 0, 0x80000000},
        {0, 21, 0, 0xa801}, {2, 0, 0, 0x20001},
    };
    for (const auto &c : cases) {
        int bus, dev, function;
        KCHECK_EQ(arpci_make_tag(nullptr, c.bus, c.dev, c.function), c.tag);
        arpci_decompose_tag(nullptr, c.tag, &bus, &dev, &function);
        KCHECK(bus == c.bus && dev == c.dev && function == c.function);
    }
}

KTEST(sizes_of_windows)
{
    static constexpr std::uint32_t IO = PCI_BAR_IO, M32 = PCI_BAR_MEM_32, M64 = PCI_BAR_MEM_64;
    static constexpr struct {
        int reg;
        std::uint32_t type;
        // The writable bits decide the size: where 0xfffff000 can be written, all ones read back
        // with bit 12 as the lowest address bit set, so the window has 0x1000 bytes. With no
        // writable address bit in the lower register and all of them in the upper, it has 4 GB.
        std::uint32_t value[2], writable[2]; /* of two registers */
        int result;
        pci_window window;
    } cases[] = {
        {0x10, M32, {0x10000008}, {0xfffff000}, 0, {0x10000000, 0x1000, 4}},
        {0x10, M64, {0x4, 0x12}, {0, 0xffffffff}, 0, {0x1200000000, 0x100000000, 0}},
        {0x10, M64, {0xf000000c, 0x1}, {0xfff00000, 0xffffffff}, 0, {0x1f0000000, 0x100000, 4}},
        {0x10, M32, {0x1000000c, 0x1}, {0xfff00000, 0xffffffff}, 0, {0x10000000, 0x100000, 4}},
        {0x10, M64, {0x10000000}, {0xfff00000}, 1, {}},
        {0x10, M32, {0x10000006}, {0xfff00000}, 1, {}}, /* a reserved type */
        {0x10, M32, {0x1001}, {0xff00}, 1, {}},
        {0x24, M64, {0x10000004}, {0xfff00000}, 1, {}}, /* no room for the upper half */
        {0x14, M32, {}, {}, 1, {}},
        {0x10, IO, {0x1001}, {0xff00}, 0, {0x1000, 0x100, 0}}, /* decodes 16 bits */
        {0x10, IO, {0x10000000}, {0xfff00000}, 1, {}},
        {0x30, M32, {0x10000001}, {0xffff0001}, 0, {0x10000000, 0x10000, 4}},
    };
    for (const auto &c : cases) {
        pci_test_bus bus;
        auto &f = bus.plug(0, 0, SOMEBODY);
        // The command bits must take writes, or the probe could not stop decoding and start it
        // again.
        f.value[1] = f.writable[1] = PCI_COMMAND_IO | PCI_COMMAND_MEM;
        for (int i = 0; i < 2; i++) {
            f.value[c.reg / 4 + i] = c.value[i];
            f.writable[c.reg / 4 + i] = c.writable[i];
        }
        // It starts out as zeros, so the cases that fail, which expect an empty window, also show
        // that nothing was stored.
        pci_window window = {};
        KCHECK_EQ(pci_mapreg_info(&bus.pc, 0, c.reg, c.type, &window), c.result);
        KCHECK_EQ(window.base, c.window.base);
        KCHECK_EQ(window.size, c.window.size);
        KCHECK_EQ(window.map_flags, c.window.map_flags);

        /* Decoding stops first, and in the end everything is as it was. */
        KCHECK(bus.written == 0 || bus.writes[0].reg == PCI_COMMAND);
        KCHECK_EQ(f.value[1], PCI_COMMAND_IO | PCI_COMMAND_MEM);
        KCHECK_EQ(f.value[c.reg / 4], c.value[0]);
        KCHECK_EQ(f.value[c.reg / 4 + 1], c.value[1]);
    }
}

KTEST(fixed_windows)
{
    static constexpr struct {
        // Bits 4 to 7 name the register, 8 to 15 hold the first property and 16 to 23 the second.
        // 0x014200 is thus the unknown 0x42 first and prefetchable memory second, and 0xff0010
        // belongs to register 1 while the test asks for register 0.
        std::uint32_t properties; /* with the place in the list of address registers */
        std::uint32_t type;
        int result, map_flags;
    } cases[] = {
        {0xff0000, PCI_BAR_MEM_32, 0, 0}, {0xff0100, PCI_BAR_MEM_64, 0, 4},
        {0x014200, PCI_BAR_MEM_32, 0, 4}, /* the second choice */
        {0x424200, PCI_BAR_MEM_32, 1, 0}, {0xff0200, PCI_BAR_MEM_32, 1, 0},
        {0xff0200, PCI_BAR_IO, 0, 0},     {0xff0000, PCI_BAR_IO, 1, 0},
        {0x00fe00, PCI_BAR_MEM_32, 1, 0}, /* nothing behind it can be used */
        {0xff0010, PCI_BAR_MEM_32, 1, 0}, /* another register's */
    };
    for (const auto &c : cases) {
        pci_test_bus bus;
        auto &f = bus.plug(0, 0, SOMEBODY);
        f.value[1] = PCI_STATUS_CAPABILITIES;
        f.value[0x34 / 4] = 0x40;
        // The upper half is the number of entries, two here. With a count of 1 the search would
        // stop before the one that matters.
        f.value[0x40 / 4] = 2 << 16 | PCI_CAP_EA;
        // Size 3 and place 2: the next entry follows after 4 * (1 + 3) bytes, at 0x54.
        f.value[0x44 / 4] = 0xff0023; /* an empty place before it */
        // Bit 31 switches the entry on, and size 2 stands for the two words that follow, base and
        // maximum offset.
        f.value[0x54 / 4] = 0x80000002 | c.properties;
        f.value[0x58 / 4] = 0x10000000;
        // The offset of the last word, so the size is 0x0ffc + 4 = 0x1000.
        f.value[0x5c / 4] = 0x0ffc;
        pci_window window = {};
        KCHECK_EQ(pci_mapreg_info(&bus.pc, 0, PCI_BAR, c.type, &window), c.result);
        KCHECK_EQ(window.map_flags, c.map_flags);
        KCHECK_EQ(window.size, c.result ? 0 : 0x1000);
        // The size is read from the list, so unlike an address register nothing has to be written
        // to learn it.
        KCHECK_EQ(bus.written, 0);
    }
}

KTEST(lists_that_do_not_end)
{
    static constexpr struct {
        // A pointer counts only from 0x40 on and as a multiple of 4: 0x38 and 0x3d lie in the
        // header, and 0x52 is refused, not rounded down to 0x50. With 0x40 as the second pointer
        // the entry leads to itself, and 0 ends the list.
        std::uint8_t first, second; /* where the pointers lead: the second from 0x40 */
        bool found;                 /* what stands at 0x50 */
    } cases[] = {
        {0x40, 0x50, true},  {0x40, 0x40, false}, {0x40, 0, false},
        {0x38, 0x50, false}, {0x40, 0x3d, false}, {0x40, 0x52, false},
    };
    for (const auto &c : cases) {
        pci_test_bus bus;
        auto &f = bus.plug(0, 0, SOMEBODY);
        f.value[1] = PCI_STATUS_CAPABILITIES;
        f.value[0x34 / 4] = c.first;
        f.value[0x40 / 4] = c.second << 8 | PCI_CAP_EXPRESS;
        // This entry points back to 0x40. In the first case the search below for a capability that
        // is not there goes round in a circle and must still end.
        f.value[0x50 / 4] = 0x40 << 8 | PCI_CAP_POWER;
        int at = 0;
        std::uint32_t word = 0;
        KCHECK_EQ(pci_get_capability(&bus.pc, 0, PCI_CAP_POWER, &at, &word), c.found);
        KCHECK_EQ(at, c.found ? 0x50 : 0);
        KCHECK_EQ(word, c.found ? 0x4001 : 0);
        KCHECK(!pci_get_capability(&bus.pc, 0, PCI_CAP_VPD, nullptr, nullptr));

        // An extended header has its id in the low 16 bits, a version above it and the next offset
        // from bit 20 on. The two entries, 1 at 0x100 and 3 at 0x200, point to each other, so
        // looking for 4 must end by itself.
        f.value[0x100 / 4] = 0x200 << 20 | 1 << 16 | 1;
        f.value[0x200 / 4] = 0x100 << 20 | 1 << 16 | 3;
        // The extended list is used only where the Express capability is found. That one stands at
        // 0x40, so a first pointer of 0x38 hides both.
        KCHECK_EQ(pci_get_ext_capability(&bus.pc, 0, 3, &at, nullptr), c.first == 0x40);
        KCHECK(!pci_get_ext_capability(&bus.pc, 0, 4, nullptr, nullptr));
        // Without the status bit the list is not followed, though the pointers are still there.
        f.value[1] = 0;
        KCHECK(!pci_get_capability(&bus.pc, 0, PCI_CAP_EXPRESS, nullptr, nullptr));
    }
}

KTEST(power_states)
{
    static constexpr std::uint32_t D1 = 1 << 25, D2 = 1 << 26;
    static constexpr struct {
        // States 1 and 2 need their capability bit and are entered only from a lower number: 2 to
        // 1 is EINVAL even with D1. Going to 0 or 3 needs no bit, nor does staying in 2, and 4 is
        // no state.
        int from, to;
        std::uint32_t supported;
        int error;
    } cases[] = {
        {0, 1, D1, 0}, {0, 1, D2, EOPNOTSUPP}, {2, 1, D1, EINVAL}, {3, 1, D1, EINVAL},
        {1, 2, D2, 0}, {1, 2, D1, EOPNOTSUPP}, {3, 2, D2, EINVAL}, {0, 3, 0, 0},
        {3, 0, 0, 0},  {2, 2, 0, 0},           {0, 4, D1, EINVAL},
    };
    for (const auto &c : cases) {
        pci_test_bus bus;
        auto &f = bus.plug(0, 0, SOMEBODY);
        int state = -1;
        // There is no capability list yet, so the state cannot be asked for.
        KCHECK_EQ(pci_get_powerstate(&bus.pc, 0, &state), EOPNOTSUPP);
        f.value[1] = PCI_STATUS_CAPABILITIES;
        f.value[0x34 / 4] = 0x40;
        f.value[0x40 / 4] = c.supported | PCI_CAP_POWER;
        f.value[0x44 / 4] = std::uint32_t(c.from);
        // Only the two bits of the state take a write, as 3 is the highest state.
        f.writable[0x44 / 4] = 3;
        KCHECK_EQ(pci_set_powerstate(&bus.pc, 0, c.to), c.error);
        KCHECK_EQ(pci_get_powerstate(&bus.pc, 0, &state), 0);
        // A refused change must leave the function in the state it was in.
        KCHECK_EQ(state, c.error ? c.from : c.to);
    }
}

KTEST(product_data_that_never_comes)
{
    pci_test_bus bus;
    auto &f = bus.plug(0, 0, SOMEBODY);
    std::uint32_t word = 0;
    KCHECK_EQ(pci_vpd_read(&bus.pc, 0, 0, 1, &word), 1);
    f.value[1] = PCI_STATUS_CAPABILITIES;
    f.value[0x34 / 4] = 0x40;
    f.value[0x40 / 4] = PCI_CAP_VPD;
    // Address and completion flag, in the upper half, take writes, but nothing here ever turns the
    // flag over as a real card would. Both reading and writing wait for that change and have to
    // give up with 1.
    f.writable[0x40 / 4] = 0xffff0000;
    KCHECK_EQ(pci_vpd_read(&bus.pc, 0, 0, 1, &word), 1);
    KCHECK_EQ(pci_vpd_write(&bus.pc, 0, 0, 1, &word), 1);
    KCHECK_EQ(pci_vpd_read(&bus.pc, 0, 0x7ffc, 2, &word), 1); /* beyond what can be addressed */
}

/* Messages stay off until their address is right again, and decoding until the windows are. */
KTEST(configuration_comes_back_in_order)
{
    static constexpr std::uint32_t msi = 0x01810005; /* on, 64 bits wide, with a mask */
    pci_test_bus bus;
    auto &f = bus.plug(0, 0, SOMEBODY);
    for (int i = 0x10 / 4; i < 0x54 / 4; i++)
        f.writable[i] = 0xffffffff;
    f.value[1] = PCI_STATUS_CAPABILITIES | PCI_COMMAND_MEM;
    f.writable[1] = PCI_COMMAND_MEM;
    f.value[4] = 0x10000000;
    f.value[0x34 / 4] = 0x40;
    f.writable[0x34 / 4] = 0;
    f.value[0x40 / 4] = msi;
    // Each register holds its own number, 0x44 / 4 = 0x11 and so on, so a value restored to the
    // wrong place would show.
    for (int i = 0x44 / 4; i < 0x54 / 4; i++)
        f.value[i] = std::uint32_t(i);

    pci_saved_conf saved = {};
    pci_conf_capture(&bus.pc, 0, &saved);
    // From here to the restore the function loses its settings, as it may in deep sleep. The
    // message control word at 0x40 stays on.
    f.value[1] &= ~PCI_COMMAND_MEM;
    f.value[4] = 0;
    for (int i = 0x44 / 4; i < 0x54 / 4; i++)
        f.value[i] = 0;
    pci_conf_restore(&bus.pc, 0, &saved);

    // Registers that still hold the saved value, such as 0x14, are not written. The window at 0x10
    // comes before the command word that enables it. Message control is first written with bit 16
    // clear, though its value was not lost, and with the bit set only after the four words behind
    // it are back.
    static constexpr pci_test_bus::write expected[] = {
        {0x10, 0x10000000},
        {0x04, PCI_STATUS_CAPABILITIES | PCI_COMMAND_MEM},
        {0x40, msi & ~(1u << 16)},
        {0x44, 0x11},
        {0x48, 0x12},
        {0x4c, 0x13},
        {0x50, 0x14},
        {0x40, msi},
    };
    // A wrong count ends the test here, before the loop could read past the expected writes.
    KREQUIRE(bus.written == std::size(expected));
    for (unsigned i = 0; i < bus.written; i++) {
        KCHECK_EQ(bus.writes[i].reg, expected[i].reg);
        KCHECK_EQ(bus.writes[i].value, expected[i].value);
    }
}

static constinit unsigned functions_seen = 0; /* a bit for each of device 1 */
static constinit unsigned pins_seen = 0;

// Declines the functions of device 1 but notes them, and accepts the one on device 2. The walk
// therefore has to pass all of device 1 before it can stop.
static int see(const pci_child_args *pa)
{
    if (pa->pa_device == 1) {
        functions_seen |= 1u << pa->pa_function;
        pins_seen = pa->pa_intrpin;
    }
    return pa->pa_id == 0x12345678;
}

KTEST(who_is_found_on_a_bus)
{
    static constexpr std::uint32_t several = PCI_MULTIFUNCTION;
    // Present and seen have a bit for each function. 0xf7 lacks function 3, and the gap must not
    // stop the walk. Without the multifunction bit only function 0 is visited, so 0xff gives 0x01.
    // For 0x02a510de functions 1 and 2 are left out: 0xff & ~0x06 = 0xf9. A vendor number of 0, as
    // in the last case, means that nobody is there.
    static constexpr struct {
        std::uint32_t id, header;
        unsigned present, seen;
    } cases[] = {
        {SOMEBODY, several, 0xf7, 0xf7},   {SOMEBODY, 0, 0xff, 0x01},
        {0x02a510de, several, 0xff, 0xf9}, /* two that must not be touched */
        {0x122e8086, 0, 0xff, 0xff},       /* one that says it has a single function */
        {SOMEBODY, 0x00030000, 0x01, 0},   /* an unknown header */
        {0x00010000, 0, 0x01, 0},
    };
    device *board_bus = device_find_by_xname("pci0");
    auto *sc = kmem_new<pci_bus_softc>();
    static constexpr int anywhere[] = {-1, -1}, second[] = {1, 2};
    for (const auto &c : cases) {
        pci_test_bus bus;
        for (int i = 0; i < PCI_FUNCTIONS; i++) {
            if (!(c.present >> i & 1))
                continue;
            auto &f = bus.plug(1, i, c.id);
            f.value[3] = c.header;
            // Pin 4. It is rotated by 2, which the bus is told below, and by 1 for device number
            // 1: (4 - 1 + 3) % 4 + 1 = 3, the pin that is checked after the walk.
            f.value[0x3c / 4] = 0x400;
        }
        bus.plug(2, 0, 0x12345678);
        sc->sc_dev = board_bus;
        sc->sc_bus = {.pba_pc = &bus.pc,
                      .pba_flags = PCIBUS_MEM_ENABLED | PCIBUS_READ_LINE_OK,
                      .pba_bridgetag = 1,
                      .pba_intrswiz = 2};
        functions_seen = 0;
        pci_child_args found = {};
        KCHECK_EQ(pci_enumerate_bus(sc, anywhere, see, &found), 1);
        KCHECK_EQ(functions_seen, c.seen);
        KCHECK_EQ(found.pa_id, 0x12345678);
        KCHECK_EQ(found.pa_flags, PCIBUS_MEM_ENABLED); /* it knows no cache lines */
        // pins_seen keeps its value from case to case, so it says something only if device 1 was
        // visited in this one.
        if (c.seen)
            KCHECK_EQ(pins_seen, 3);

        functions_seen = 0;
        // Locators for device 1, function 2: no other function may be shown to the match function.
        // It declines this one, so the answer is 0 and no place for the arguments is needed.
        KCHECK_EQ(pci_enumerate_bus(sc, second, see, nullptr), 0);
        KCHECK_EQ(functions_seen, c.seen & 1 << 2);
    }
    kmem_delete(sc);
}

KTEST(functions_in_words)
{
    static constexpr struct {
        // From the top byte down: class, subclass, interface and revision. An interface or
        // revision of 0 is not mentioned, and numbers without a name are printed in hexadecimal.
        std::uint32_t class_register;
        const char *text;
    } cases[] = {
        {0x02800001, "(miscellaneous network, revision 0x01)"},
        {0x0c032000, "(USB serial bus, EHCI)"},
        {0x03000000, "(VGA display)"},
        {0x12345600, "(processing accelerators, subclass 0x34, interface 0x56)"},
        {0x42010000, "(class 0x42, subclass 0x01)"},
    };
    char text[128];
    for (const auto &c : cases) {
        pci_devinfo(0x0033168c, c.class_register, true, text, sizeof(text));
        // The first 25 characters are the same in each case, up to and including the space after
        // the product number.
        KCHECK(strncmp(text, "vendor 168c product 0033 ", 25) == 0);
        KCHECK(strcmp(text + 25, c.text) == 0);
    }
    memset(text, '#', sizeof(text));
    // 20 bytes hold 19 characters and the final null, which cuts the text after the word product.
    // The mark at text[20] shows that nothing was written beyond them.
    pci_devinfo(0x0033168c, 0, true, text, 20);
    KCHECK(strcmp(text, "vendor 168c product") == 0 && text[20] == '#');
}

/* Images of 512 bytes, in the order of the bytes on the card. */
static void write_image(std::uint8_t *image, unsigned code_type, unsigned units, bool last)
{
    // After the signature come vendor 0x1209 and device 0x0001, low bytes first, which is
    // SOMEBODY. The class stays 0, like that in the test's arguments.
    static constexpr std::uint8_t about[] = {'P', 'C', 'I', 'R', 0x09, 0x12, 0x01, 0x00};
    image[0] = 0x55;
    image[1] = 0xaa;
    image[0x18] = 0x1c;
    memcpy(image + 0x1c, about, sizeof(about));
    image[0x1c + 16] = std::uint8_t(units);
    image[0x1c + 20] = std::uint8_t(code_type);
    image[0x1c + 21] = last ? 0x80 : 0;
}

KTEST(images_in_a_rom)
{
    static constexpr unsigned SIZE = 2048;
    static constexpr struct {
        // The image wanted is the second, of type 3. A first one marked as last hides it, and a
        // length of 0 is refused because the search could not move on. Length 4 is 2048 bytes
        // where 1536 are left. Pointer 0x5ec leads to 0x200 + 0x5ec = 0x7ec, from where 22 bytes
        // end at 0x802, two past the end.
        unsigned units[2]; /* lengths of the images */
        unsigned pointer;  /* of the second one */
        bool last_first;
        int result;
    } cases[] = {
        {{1, 1}, 0x1c, false, 0},   {{1, 1}, 0x1c, true, 1},  {{0, 1}, 0x1c, false, 1},
        {{1, 4}, 0x1c, false, 1},   {{1, 0}, 0x1c, false, 1}, {{1, 1}, 0x5ec, false, 1},
        {{1, 1}, 0xfffc, false, 1},
    };
    auto *rom = kmem_alloc_array<std::uint8_t>(SIZE);
    const pci_child_args pa = {.pa_id = SOMEBODY};
    for (const auto &c : cases) {
        memset(rom, 0, SIZE);
        write_image(rom, 0, c.units[0], c.last_first);
        write_image(rom + 512, 3, c.units[1], true);
        // Replaces the pointer that write_image has set; the description itself stays at 0x1c.
        rom[512 + 0x18] = std::uint8_t(c.pointer);
        rom[512 + 0x19] = std::uint8_t(c.pointer >> 8);
        // The handle is an ordinary address, so the bus space reads go to the buffer, in
        // little-endian order.
        const pci_mapping mapping = {
            .tag = &arbus_mbst_le, .handle = vaddr_t(rom), .base = 0, .size = SIZE};
        pci_rom_image image = {};
        KCHECK_EQ(pci_find_rom(&pa, &mapping, 3, &image), c.result);
        // On failure the image must be as empty as it was before the call.
        KCHECK_EQ(image.handle, c.result ? 0 : vaddr_t(rom + 512));
        KCHECK_EQ(image.size, c.result ? 0 : 512);
    }
    kmem_free_array(rom, SIZE);
}

KTEST(requests_of_programs)
{
    const dev_t node = makedev(66, 0);
    static constexpr struct {
        // Bus, device, function, register and value. The first three requests are accepted and
        // read as all ones, since nobody answers there. A register is checked for being a multiple
        // of 4, so 0xfffffffc passes and 2 does not.
        pcibus_conf_req request;
        int error;
    } cases[] = {
        {{0, 0, 0, 0, 0}, 0},        {{255, 0, 7, 0xffc, 0}, 0}, {{0, 0, 0, 0xfffffffc, 0}, 0},
        {{256, 0, 0, 0, 0}, EINVAL}, {{0, 32, 0, 0, 0}, EINVAL}, {{0, 0, 8, 0, 0}, EINVAL},
        {{0, 0, 0, 2, 0}, EINVAL},
    };
    // There is no second bus, so its node cannot be opened.
    KCHECK_EQ(cdev_open(makedev(66, 1), FREAD, S_IFCHR, curlwp), ENXIO);
    KREQUIRE(cdev_open(node, FREAD, S_IFCHR, curlwp) == 0);
    for (const auto &c : cases) {
        pcibus_conf_req request = c.request;
        KCHECK_EQ(cdev_ioctl(node, PCIBUS_READ_CONF, &request, FREAD, curlwp), c.error);
        KCHECK_EQ(request.value, c.error ? 0 : 0xffffffff);
        // A node opened only for reading is refused before the request is looked at, so even the
        // malformed ones give EBADF and not EINVAL.
        KCHECK_EQ(cdev_ioctl(node, PCIBUS_WRITE_CONF, &request, FREAD, curlwp), EBADF);
        KCHECK_EQ(cdev_ioctl(node, PCIBUS_WRITE_CONF, &request, FREAD | FWRITE, curlwp), c.error);
    }
    // Sevens, so that a bus number of 0 can only come from the call.
    pcibus_info info = {7, 7};
    KCHECK_EQ(cdev_ioctl(node, PCIBUS_GET_INFO, &info, FREAD, curlwp), 0);
    // A board with arpcie0 has room for a single device on this bus; otherwise the numbers go from
    // 0 to 21.
    KCHECK(info.bus == 0 && info.maxdevs == (device_find_by_xname("arpcie0") ? 1 : 22));
    pcibus_driver_req driver = {};
    KCHECK_EQ(cdev_ioctl(node, PCIBUS_GET_DRIVER, &driver, FREAD, curlwp), ENXIO);
    // An unknown command is turned down without touching its data, so null will do.
    KCHECK_EQ(cdev_ioctl(node, 0x20005063, nullptr, FREAD, curlwp), ENOTTY);
    KCHECK_EQ(cdev_close(node, FREAD, S_IFCHR, curlwp), 0);
}
