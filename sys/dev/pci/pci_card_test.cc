/* The board's own card: see `--pci` of the board. */
#include "dev/pci/bar.h"
#include "dev/pci/capability.h"
#include "dev/pci/power.h"
#include "dev/power/pmf.h"
#include "dev/switch/conf.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include <initializer_list>

// The device number is in the upper half and the vendor's in the lower: devices 3 and 4 of vendor
// 0x1209.
static constexpr std::uint32_t CARD = 0x00031209, CARD_WITH_FIXED_WINDOWS = 0x00041209;
// Match functions get no argument of their own, so find leaves the id here for is_wanted.
static constinit std::uint32_t wanted = 0;

static int is_wanted(const pci_child_args *pa)
{
    return pa->pa_id == wanted;
}

static bool find(std::uint32_t id, pci_child_args *pa)
{
    wanted = id;
    return pci_find_device(pa, is_wanted) == 1;
}

// Both cards must look the same to a driver, though one answers by its address registers and the
// other by a list of fixed windows.
KTEST(memory_and_rom_of_cards)
{
    static constexpr bus_size_t SIZE = 1 << 20, PART = 0x1000;
    for (std::uint32_t id : {CARD, CARD_WITH_FIXED_WINDOWS}) {
        pci_child_args pa;
        KREQUIRE(find(id, &pa));
        pci_mapping memory, part, rom;
        KREQUIRE(pci_mapreg_map(&pa, PCI_BAR, PCI_BAR_MEM_64, 0, &memory) == 0);
        KCHECK_EQ(memory.size, SIZE);
        // The last word of the window shows that the mapping reaches its end. The byte at the
        // word's address is the lowest one, 0x44, as the bus is little-endian.
        bus_space_write_4(memory.tag, memory.handle, SIZE - 4, 0x11223344);
        KCHECK_EQ(bus_space_read_1(memory.tag, memory.handle, SIZE - 4), 0x44);
        bus_space_unmap(memory.tag, memory.handle, memory.size);

        pci_submap end = {.reg = PCI_BAR,
                          .type = PCI_BAR_MEM_64,
                          .map_flags = 0,
                          .size = PART,
                          .offset = SIZE - PART};
        KREQUIRE(pci_mapreg_submap(&pa, &end, &part) == 0);
        KCHECK_EQ(part.base, memory.base + SIZE - PART);
        // The part begins at 0xff000, so its offset 0xffc is the word written above through the
        // whole window.
        KCHECK_EQ(bus_space_read_4(part.tag, part.handle, PART - 4), 0x11223344);
        bus_space_unmap(part.tag, part.handle, part.size);
        // One byte further, 0xff001 + 0x1000 passes the end at 0x100000. The call fails before
        // anything is mapped, so there is nothing to unmap.
        end.offset++;
        KCHECK_EQ(pci_mapreg_submap(&pa, &end, &part), 1);

        if (id == CARD) /* nobody has given it an address */
            pci_conf_write(pa.pa_pc, pa.pa_tag, PCI_ROM, 0x11000000);
        KREQUIRE(pci_mapreg_map(&pa, PCI_ROM, PCI_BAR_MEM_32, 0, &rom) == 0);
        pci_rom_image image;
        // The image of type 1 begins 512 bytes into the ROM, so the search has to step over
        // another one first.
        KCHECK_EQ(pci_find_rom(&pa, &rom, 1, &image), 0);
        KCHECK(image.size == 512 && image.handle == rom.handle + 512);
        KCHECK_EQ(pci_find_rom(&pa, &rom, 2, &image), 1);
        bus_space_unmap(rom.tag, rom.handle, rom.size);
    }
}

KTEST(product_data_of_a_card)
{
    // Tag 0x82, the length 15 with its low byte first, 15 characters and the end tag 0x78: 19
    // bytes, which take five words.
    static constexpr char text[] = "\x82\x0f\0Quarix PCI card\x78";
    pci_child_args pa;
    std::uint32_t words[5];
    KREQUIRE(find(CARD, &pa));
    KREQUIRE(pci_vpd_read(pa.pa_pc, pa.pa_tag, 0, 5, words) == 0);
    // Byte 5, for example, is in bits 8 to 15 of words[1]. The bound leaves out the string's final
    // null.
    for (unsigned i = 0; i < sizeof(text) - 1; i++)
        KCHECK_EQ(words[i / 4] >> 8 * (i % 4) & 0xff, std::uint8_t(text[i]));

    const std::uint32_t changed = 0x12345678;
    KCHECK_EQ(pci_vpd_write(pa.pa_pc, pa.pa_tag, 0x40, 1, &changed), 0);
    // Reading from one word earlier shows that the write did not spill into the word before it.
    KCHECK_EQ(pci_vpd_read(pa.pa_pc, pa.pa_tag, 0x3c, 2, words), 0);
    KCHECK(words[0] == 0 && words[1] == changed);
}

/* A driver that does nothing but to be there. */
static int test_match(device *, cfdata *, void *aux)
{
    return static_cast<const pci_child_args *>(aux)->pa_id == CARD;
}
static void test_attach(device *, device *self, void *)
{
    aprint_normal("\n");
    // With no handlers of the driver's own, sleeping and waking rest on what the bus does.
    pmf_device_register(self, nullptr, nullptr);
}
static int test_detach(device *self, int)
{
    pmf_device_deregister(self);
    return 0;
}

static constinit cfdriver tpci_cd = {.cd_name = "tpci", .cd_class = DV_DULL};
static constinit cfattach tpci_ca = {.ca_name = "tpci",
                                     .ca_devsize = sizeof(int),
                                     .ca_flags = DVF_PRIV_ALLOC,
                                     .ca_match = test_match,
                                     .ca_attach = test_attach,
                                     .ca_detach = test_detach};

KTEST(cards_sleep_and_are_left_as_they_were_found)
{
    static constexpr int anywhere[] = {-1, -1};
    static constexpr cfparent at_pci = {"pci", "pci", DVUNIT_ANY};
    static constinit cfdata data[] = {{"tpci", "tpci", 0, FSTATE_STAR, anywhere, 0, &at_pci}, {}};
    static constexpr cfdriver *drivers[] = {&tpci_cd, nullptr};
    static constexpr cfattach *ways[] = {&tpci_ca, nullptr};
    static constexpr cfattachinit_entry attachments[] = {{"tpci", ways}, {}};
    static constexpr std::uint32_t active = PCI_COMMAND_MEM | PCI_COMMAND_MASTER;

    pci_child_args pa;
    KREQUIRE(find(CARD, &pa));
    const auto command = [&] { return pci_conf_read(pa.pa_pc, pa.pa_tag, PCI_COMMAND) & 7; };
    const std::uint32_t at_first = command();
    KREQUIRE(config_init_component(drivers, attachments, data) == 0);
    device *dev = device_find_by_xname("tpci0");
    KREQUIRE(dev != nullptr);
    // Memory and bus mastering are on before the sleep, so that both the zero during it and the
    // return afterwards can be seen.
    pci_conf_write(pa.pa_pc, pa.pa_tag, PCI_COMMAND, active);

    int state = -1;
    KCHECK(pmf_device_suspend(dev, &PMF_Q_DRVCTL));
    KCHECK(pci_get_powerstate(pa.pa_pc, pa.pa_tag, &state) == 0 && state == 3);
    KCHECK_EQ(command(), 0);
    KCHECK(pmf_device_resume(dev, &PMF_Q_DRVCTL));
    KCHECK(pci_get_powerstate(pa.pa_pc, pa.pa_tag, &state) == 0 && state == 0);
    KCHECK_EQ(command(), active);

    KCHECK_EQ(config_fini_component(drivers, attachments, data), 0);
    // Detaching undoes even what was set while the driver was there: the value read before the
    // attachment comes back.
    KCHECK_EQ(command(), at_first);
    KCHECK_EQ(device_find_by_xname("tpci0"), nullptr);
}
