#include "dev/pci/bar.h"
#include "dev/pci/capability.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "machine/ipl.h"

static constexpr std::uint32_t LOWER_BITS = 0x3, MEM_LOWER_BITS = 0xf;

/* An address register's contents, and the bits of it that can be written. */
struct probed {
    std::uint32_t value;
    std::uint32_t mask;
};

static probed probe_register(const pci_chipset_tag *pc, pci_tag tag, int reg)
{
    const std::uint32_t value = pci_conf_read(pc, tag, reg);
    pci_conf_write(pc, tag, reg, 0xffffffff);
    const std::uint32_t mask = pci_conf_read(pc, tag, reg);
    pci_conf_write(pc, tag, reg, value);
    return {value, mask};
}

/*
 * While a register is probed the function would answer at a wrong address, so it does not decode,
 * and nobody can interrupt who might want it to.
 */
class decoding_off
{
public:
    decoding_off(const pci_chipset_tag *pc, pci_tag tag, std::uint32_t decoding)
        : pc_(pc), tag_(tag), command_(pci_conf_read(pc, tag, PCI_COMMAND))
    {
        pci_conf_write(pc, tag, PCI_COMMAND, command_ & ~decoding);
    }
    ~decoding_off() { pci_conf_write(pc_, tag_, PCI_COMMAND, command_); }
    decoding_off(const decoding_off &) = delete;
    decoding_off &operator=(const decoding_off &) = delete;

private:
    spl_guard high_{IPL_HIGH};
    const pci_chipset_tag *pc_;
    pci_tag tag_;
    std::uint32_t command_;
};

template <class Number>
static constexpr Number lowest_bit(Number x)
{
    return x & -x;
}

std::uint32_t pci_mapreg_type(const pci_chipset_tag *pc, pci_tag tag, int reg)
{
    const std::uint32_t value = pci_conf_read(pc, tag, reg);
    return value & PCI_BAR_IO ? std::uint32_t{PCI_BAR_IO} : value & PCI_BAR_MEM_TYPE;
}

std::uint32_t pci_mapreg_mask(const pci_chipset_tag *pc, pci_tag tag, int reg,
                              std::uint32_t decoding)
{
    decoding_off off(pc, tag, decoding);
    return probe_register(pc, tag, reg).mask;
}

bool pci_mapreg_probe(const pci_chipset_tag *pc, pci_tag tag, int reg, std::uint32_t *type)
{
    const std::uint32_t found = pci_mapreg_type(pc, tag, reg);
    const std::uint32_t decoding = found == PCI_BAR_IO ? PCI_COMMAND_IO : PCI_COMMAND_MEM;
    const bool implemented = pci_mapreg_mask(pc, tag, reg, decoding) != 0;
    if (implemented && type)
        *type = found;
    return implemented;
}

static void check_register(int reg, const char *caller)
{
    if (reg < PCI_BAR || reg % 4 != 0)
        panic("%s: bad request", caller);
}

int pci_io_find(const pci_chipset_tag *pc, pci_tag tag, int reg, pci_window *window)
{
    check_register(reg, "pci_io_find");
    probed bar;
    {
        decoding_off off(pc, tag, PCI_COMMAND_IO);
        bar = probe_register(pc, tag, reg);
    }
    if (!(bar.value & PCI_BAR_IO)) {
        aprint_debug("pci_io_find: expected type i/o, found mem\n");
        return 1;
    }
    const std::uint32_t size = lowest_bit(bar.mask & ~LOWER_BITS);
    if (size == 0) {
        aprint_debug("pci_io_find: void region\n");
        return 1;
    }
    *window = {.base = bar.value & ~LOWER_BITS, .size = size, .map_flags = 0};
    return 0;
}

/* Whether a memory register is what the caller takes it for. */
static bool check_memory_type(std::uint32_t value, std::uint32_t wanted)
{
    if (value & PCI_BAR_IO) {
        printf("pci_mem_find: expected type mem, found i/o\n");
        return false;
    }
    const std::uint32_t found = value & PCI_BAR_MEM_TYPE;
    if (found != (wanted & PCI_BAR_MEM_TYPE) && found != PCI_BAR_MEM_64) {
        printf("pci_mem_find: expected mem type %08x, found %08x\n",
               unsigned(wanted & PCI_BAR_MEM_TYPE), unsigned(found));
        return false;
    }
    return true;
}

int pci_mem_find(const pci_chipset_tag *pc, pci_tag tag, int reg, std::uint32_t type,
                 pci_window *window)
{
    const bool wide = (type & PCI_BAR_MEM_TYPE) == PCI_BAR_MEM_64;
    check_register(reg, "pci_mem_find");
    if (wide && reg == PCI_ROM)
        panic("pci_mem_find: bad 64-bit request");
    if (wide && reg >= PCI_BAR_LAST) {
        printf("pci_mem_find: bad 64-bit request\n");
        return 1;
    }

    probed low, high = {0, 0xffffffff};
    {
        decoding_off off(pc, tag, PCI_COMMAND_MEM);
        low = probe_register(pc, tag, reg);
        if (wide && !(low.mask & 0x80000000))
            high = probe_register(pc, tag, reg + 4);
        else if (wide)
            high.value = pci_conf_read(pc, tag, reg + 4);
    }
    if (reg != PCI_ROM && !check_memory_type(low.value, type))
        return 1;

    const std::uint32_t low_mask = low.mask & ~MEM_LOWER_BITS;
    const bus_size_t size =
        wide ? lowest_bit(bus_size_t{high.mask} << 32 | low_mask) : lowest_bit(low_mask);
    if (size == 0) {
        aprint_debug("pci_mem_find: void region\n");
        return 1;
    }
    if (reg != PCI_ROM && (low.value & PCI_BAR_MEM_TYPE) == PCI_BAR_MEM_TYPE) {
        printf("pci_mem_find: reserved mapping register type\n");
        return 1;
    }
    const bool prefetchable = reg == PCI_ROM || low.value & PCI_BAR_PREFETCHABLE;
    *window = {.base = bus_addr_t{high.value} << 32 | (low.value & ~MEM_LOWER_BITS),
               .size = size,
               .map_flags = prefetchable ? int{BUS_SPACE_MAP_PREFETCHABLE} : 0};
    return 0;
}

int pci_mapreg_info(const pci_chipset_tag *pc, pci_tag tag, int reg, std::uint32_t type,
                    pci_window *window)
{
    int fixed;
    if (pci_get_capability(pc, tag, PCI_CAP_EA, &fixed, nullptr))
        return pci_ea_find(pc, tag, fixed, reg, type, window, nullptr);
    return type & PCI_BAR_IO ? pci_io_find(pc, tag, reg, window)
                             : pci_mem_find(pc, tag, reg, type, window);
}
