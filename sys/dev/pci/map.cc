/*
 * Maps the windows of a function and searches a mapped ROM for an image. pci_mapreg_map is
 * pci_mapreg_submap for the whole window: find_window gets address and size from the fixed list or
 * the register, the wanted part is cut out and mapped, and last the command register lets the
 * function answer. pci_find_rom works on a mapping made before and goes from image to image by
 * their lengths, with find_rom_data checking each one before its fields are read. Failures are
 * answered with 1.
 */
#include "dev/pci/bar.h"
#include "dev/pci/capability.h"
#include "kern/base/printf.h"
#include "machine/ipl.h"

constinit bool pci_mapreg_map_enable_decode = true;

static void set_bits(const pci_chipset_tag *pc, pci_tag tag, int reg, std::uint32_t bits)
{
    // Reading and writing back must be one step: an interrupt handler that changed the same
    // register in between would lose its change.
    spl_guard high(IPL_HIGH);
    const std::uint32_t value = pci_conf_read(pc, tag, reg);
    if ((value & bits) != bits)
        pci_conf_write(pc, tag, reg, value | bits);
}

/* The window behind an address register. That of a ROM is switched on as well. */
static int find_window(const pci_child_args *pa, int reg, std::uint32_t type, pci_window *window)
{
    const pci_chipset_tag *pc = pa->pa_pc;
    const pci_tag tag = pa->pa_tag;
    int capability;

    if (pci_get_capability(pc, tag, PCI_CAP_EA, &capability, nullptr)) {
        pci_ea_decoded fixed;
        if (pci_ea_find(pc, tag, capability, reg, type, window, &fixed) != 0)
            return 1;
        // An entry that is on settles the matter. One that is off is switched on for a ROM, by bit
        // 31 of its first word; for another register the search goes on with the register itself.
        if (fixed.enabled)
            return 0;
        if (reg == PCI_ROM) {
            pci_conf_write(pc, tag, fixed.entry_reg, fixed.dw0 | 0x80000000);
            return 0;
        }
    }
    if (type & PCI_BAR_IO)
        return pci_io_find(pc, tag, reg, window);
    if (pci_mem_find(pc, tag, reg, type, window) != 0)
        return 1;
    if (reg == PCI_ROM)
        set_bits(pc, tag, PCI_ROM, PCI_ROM_ENABLE);
    return 0;
}

int pci_mapreg_submap(const pci_child_args *pa, const pci_submap *wanted, pci_mapping *mapping)
{
    const bool io = wanted->type & PCI_BAR_IO;
    if (!(pa->pa_flags & (io ? PCIBUS_IO_ENABLED : PCIBUS_MEM_ENABLED)))
        return 1;
    const bus_space_tag *space = io ? pa->pa_iot : pa->pa_memt;
    pci_window window;
    if (find_window(pa, wanted->reg, wanted->type, &window) != 0)
        return 1;

    const bus_size_t size = wanted->size ? wanted->size : window.size;
    // The offset is checked first so that the subtraction cannot wrap. In a window of 0x100000
    // bytes, offset 0xff000 with size 0x1000 just fits. Size 0 stands for the whole window and so
    // goes only with offset 0.
    if (wanted->offset > window.size || size > window.size - wanted->offset)
        return 1;
    const bus_addr_t base = window.base + wanted->offset;
    bus_space_handle handle;
    if (bus_space_map(space, base, size, wanted->map_flags, &handle) != 0)
        return 1;
    // This comes after the mapping has worked, so that a failure there leaves the command register
    // as it was.
    if (pci_mapreg_map_enable_decode)
        set_bits(pa->pa_pc, pa->pa_tag, PCI_COMMAND, io ? PCI_COMMAND_IO : PCI_COMMAND_MEM);
    *mapping = {.tag = space, .handle = handle, .base = base, .size = size};
    return 0;
}

int pci_mapreg_map(const pci_child_args *pa, int reg, std::uint32_t type, int map_flags,
                   pci_mapping *mapping)
{
    const pci_submap all = {
        .reg = reg, .type = type, .map_flags = map_flags, .size = 0, .offset = 0};
    return pci_mapreg_submap(pa, &all, mapping);
}

static constexpr std::uint32_t ROM_SIGNATURE = 0xaa55, ROM_DATA_SIGNATURE = 0x52494350; /* PCIR */
static constexpr bus_size_t ROM_DATA_POINTER = 0x18, ROM_DATA_SIZE = 22;

/* Where the image's description begins, or 0. */
static bus_size_t find_rom_data(const pci_mapping *rom, bus_size_t image)
{
    if (rom->size - image < ROM_DATA_POINTER + 2 ||
        bus_space_read_2(rom->tag, rom->handle, image) != ROM_SIGNATURE)
        return 0;
    const bus_size_t data =
        image + bus_space_read_2(rom->tag, rom->handle, image + ROM_DATA_POINTER);
    // The signature is read as one 32-bit word, hence the alignment. For an image at 0x200,
    // pointer 0x5ec gives 0x7ec, and 22 bytes from there pass the end of a ROM of 2048 bytes.
    if (data % 4 != 0 || data + ROM_DATA_SIZE > rom->size) {
        printf("pci_find_rom: rom data ptr out of range\n");
        return 0;
    }
    if (bus_space_read_4(rom->tag, rom->handle, data) != ROM_DATA_SIGNATURE) {
        printf("pci_find_rom: bad rom data signature\n");
        return 0;
    }
    return data;
}

int pci_find_rom(const pci_child_args *pa, const pci_mapping *rom, unsigned code_type,
                 pci_rom_image *found)
{
    if (rom->size < 1024)
        return 1;
    for (bus_size_t image = 0; image < rom->size;) {
        const bus_size_t data = find_rom_data(rom, image);
        if (data == 0)
            return 1;
        const auto byte = [&](bus_size_t at) {
            return std::uint32_t{bus_space_read_1(rom->tag, rom->handle, data + at)};
        };
        const std::uint32_t id = bus_space_read_4(rom->tag, rom->handle, data + 4);
        // Class, subclass and interface are put where pa_class has them; the revision in the
        // lowest byte is left out of the comparison.
        const std::uint32_t kind = byte(15) << 24 | byte(14) << 16 | byte(13) << 8;
        const bus_size_t size =
            512 * bus_size_t{bus_space_read_2(rom->tag, rom->handle, data + 16)};
        // Size 0 would keep the loop at the same image for ever.
        if (size == 0 || size > rom->size - image)
            return 1;
        if (id == pa->pa_id && kind == (pa->pa_class & 0xffffff00) && byte(20) == code_type) {
            found->size = size;
            return bus_space_subregion(rom->tag, rom->handle, image, size, &found->handle) != 0;
        }
        if (byte(21) & 0x80) /* the last one */
            return 1;
        image += size;
    }
    return 1;
}
