/*
 * Prints the fixed header at the start of a function's configuration space, in one of three
 * layouts: device, PCI bridge or CardBus bridge. The layouts are reached through pci_headers,
 * whose rows pair a name and a length with a printer. A printer works through pci_line tables and
 * helpers roughly in register order, which is why tables are split where a helper's output
 * belongs. Values come from the snapshot, except that pci_conf_print_bar also asks pci_mapreg_mask
 * for the size of a base address register, using the chipset and tag.
 */
#include "dev/pci/print/headers.h"
#include "dev/pci/bar.h"
#include "kern/base/printf.h"

using namespace pci_lines;

static void print_io_bar(std::uint32_t value, std::uint32_t mask, bool enabled)
{
    // The width is judged from the mask: if none of its upper 16 bits is set, the device decodes
    // 16-bit addresses. It is left out when I/O decoding is off.
    if (enabled)
        printf("%d-bit ", mask & 0xffff0000 ? 32 : 16);
    printf("I/O\n");
    printf("      base: 0x%08x%s\n", unsigned(value & ~3u), enabled ? "" : ", disabled");
    // The two lowest bits are not part of the address. In what remains, the lowest set bit is the
    // size, and bits & -bits isolates it: a mask of 0xffffffe1 becomes 0xffffffe0 and gives 0x20.
    // A mask of 0 gives size 0.
    const std::uint32_t bits = mask & ~3u;
    printf("      size: 0x%08x\n", unsigned(bits & -bits));
}

static void print_memory_bar(std::uint64_t value, std::uint64_t mask, bool enabled)
{
    static constexpr const char *types[] = {"32-bit", "32-bit-1M", "64-bit", "unknown (XXX)"};
    const char *disabled = enabled ? "" : ", disabled";
    // The low four bits hold the type and prefetch flags, so they are cleared from both address
    // and mask. Both are 64 bits wide here, because a region of 4 GB or more has its lowest mask
    // bit in the upper word.
    const unsigned long long base = value & ~std::uint64_t{0xf}, bits = mask & ~std::uint64_t{0xf};

    // Bits 1 and 2 select the type, so the index is 0 to 3 and stays within the array.
    printf("%s %sprefetchable memory\n", types[value >> 1 & 3],
           value & PCI_BAR_PREFETCHABLE ? "" : "non");
    if ((value & PCI_BAR_MEM_TYPE) == PCI_BAR_MEM_64) {
        printf("      base: 0x%016llx%s\n", base, disabled);
        printf("      size: 0x%016llx\n", bits & -bits);
    } else {
        printf("      base: 0x%08x%s\n", unsigned(base), disabled);
        printf("      size: 0x%08x\n", unsigned(bits & -bits));
    }
}

// Prints one base address register and returns the number of bytes it takes up: 8 for a 64-bit
// memory register, which uses the next one as its upper half, and 4 otherwise, even if it is not
// implemented. print_bars depends on this to find the next register.
int pci_conf_print_bar(const pci_chipset_tag *pc, pci_tag tag, const pci_snapshot *regs, int reg,
                       const char *label)
{
    const std::uint32_t value = regs->at(unsigned(reg)), command = regs->at(PCI_COMMAND);
    const bool io = value & PCI_BAR_IO, memory_on = command & PCI_COMMAND_MEM;
    const bool wide = !io && (value & PCI_BAR_MEM_TYPE) == PCI_BAR_MEM_64;

    std::uint64_t mask = 0;
    // The mask is not requested for a register that reads zero or while memory decoding is off. It
    // then stays 0 and the size line, if there is one, shows 0.
    if (value != 0 && memory_on) {
        const std::uint32_t decoding = io ? PCI_COMMAND_IO : PCI_COMMAND_MEM;
        mask = pci_mapreg_mask(pc, tag, reg, decoding);
        // The upper half must be merged before the size is worked out. With a lower mask of
        // 0x0000000c and an upper one of 0xfffffffe, the size is 0x200000000.
        if (wide)
            mask |= std::uint64_t{pci_mapreg_mask(pc, tag, reg + 4, decoding)} << 32;
    }

    printf("    Base address register at 0x%02x", unsigned(reg));
    if (label)
        printf(" (%s)", label);
    printf("\n      ");
    if (value == 0) {
        printf("not implemented\n");
        return 4;
    }
    printf("type: ");
    if (io) {
        print_io_bar(value, std::uint32_t(mask), command & PCI_COMMAND_IO);
        return 4;
    }
    const std::uint32_t upper = wide ? regs->at(unsigned(reg) + 4) : 0;
    print_memory_bar(std::uint64_t{upper} << 32 | value, mask, memory_on);
    return wide ? 8 : 4;
}

static void print_bars(const pci_chipset_tag *pc, pci_tag tag, const pci_snapshot *regs, int last)
{
    // The step is what the call returns, so the upper half of a 64-bit register is not printed as
    // a register of its own. The bound is inclusive: last is the offset of the final register at
    // which one may start.
    for (int reg = PCI_BAR; reg <= last;)
        reg += pci_conf_print_bar(pc, tag, regs, reg, nullptr);
}

// The last argument is used as a printf format for the raw register when there is no capability
// list. It must contain exactly one conversion, for an unsigned int.
static void print_capability_pointer(const pci_snapshot *regs, unsigned reg, const char *otherwise)
{
    const unsigned value = regs->at(reg);
    // Command and status share one 32-bit word, so the status bit is tested in the word read at
    // PCI_COMMAND.
    if (regs->at(PCI_COMMAND) & PCI_STATUS_CAPABILITIES)
        printf("    Capability list pointer: 0x%02x\n", value & 0xff);
    else
        printf(otherwise, value);
}

static void print_pin(std::uint32_t pin)
{
    static constexpr const char *names[] = {"(none)", "(pin A)", "(pin B)", "(pin C)", "(pin D)"};
    // The pin is a whole byte but names exist for 0 to 4, so larger values need the bounds test.
    printf("0x%02x %s\n", unsigned(pin), pin < std::size(names) ? names[pin] : "(? ? ?)");
}

// Eight strings for the three bits between the enable flag in bit 0 and the details that start at
// bit 4. The order is the encoding.
static constexpr const char *rom_validation[] = {
    "Validation not supported",
    "Validation in Progress",
    "Validation Pass. Valid contents, trust test was not performed",
    "Validation Pass. Valid and trusted contents",
    "Validation Fail. Invalid contents",
    "Validation Fail. Valid but untrusted contents",
    "Warning Pass. Validation passed with warning. Valid contents, trust test was not performed",
    "Warning Pass. Validation passed with warning. Valid and trusted contents"};

void pci_conf_print_type0(const pci_chipset_tag *pc, pci_tag tag, const pci_snapshot *regs)
{
    // Stops before 0x34, because that register is either a capability pointer or reserved and
    // print_capability_pointer decides which.
    static constexpr pci_line identity_and_rom[] = {
        value(0x28, 0, 32, "    Cardbus CIS Pointer: 0x%08x\n"),
        value(0x2c, 0, 16, "    Subsystem vendor ID: 0x%04x\n"),
        value(0x2c, 16, 16, "    Subsystem ID: 0x%04x\n"),
        value(0x30, 0, 32, "    Expansion ROM Base Address Register: 0x%08x\n"),
        placed(0x30, 11, 21, "      base: 0x%08x\n"),
        flag(0x30, 0, "Expansion ROM Enable"),
        choice(0x30, 1, "      Validation Status: %s\n", rom_validation),
        value(0x30, 4, 4, "      Validation Details: 0x%x\n"),
    };
    static constexpr pci_line rest[] = {
        value(0x38, 0, 32, "    Reserved @ 0x38: 0x%08x\n"),
        value(0x3c, 24, 8, "    Maximum Latency: 0x%02x\n"),
        value(0x3c, 16, 8, "    Minimum Grant: 0x%02x\n"),
        shown(0x3c, 8, 8, "    Interrupt pin: ", print_pin),
        value(0x3c, 0, 8, "    Interrupt line: 0x%02x\n"),
    };
    print_bars(pc, tag, regs, PCI_BAR_LAST);
    pci_print_lines(regs, 0, identity_and_rom);
    print_capability_pointer(regs, PCI_CAPABILITIES, "    Reserved @ 0x34: 0x%08x\n");
    pci_print_lines(regs, 0, rest);
}

// Expects the status already shifted down to bits 0 to 15. Both bridge printers keep it in the
// upper half of a word and shift by 16 before the call.
void pci_conf_print_ssr(std::uint32_t status)
{
    static constexpr pci_line lines[] = {
        value(0, 0, 16, "    Secondary status register: 0x%04x\n"),
        flag(0, 5, "66 MHz capable"),
        flag(0, 6, "User Definable Features (UDF) support"),
        flag(0, 7, "Fast back-to-back capable"),
        flag(0, 8, "Data parity error detected"),
        choice(0, 9, "      DEVSEL timing: %s\n", pci_devsel_timing),
        flag(0, 11, "Signalled target abort"),
        flag(0, 12, "Received target abort"),
        flag(0, 13, "Received master abort"),
        flag(0, 14, "Received system error"),
        flag(0, 15, "Detected parity error"),
    };
    pci_print_fields(status, lines);
}

static void print_io_region(const pci_snapshot *regs)
{
    const std::uint32_t io = regs->at(0x1c), upper = regs->at(0x30);
    const bool wide = (io & 0xf) == 1;
    // Bits 4 to 7 of the base byte are address bits 12 to 15. The limit byte is one byte higher,
    // so its bits are already in place, and the low 12 bits are filled with ones to make the limit
    // inclusive. Registers 0x21 and 0x31 give 0x2000 and 0x3fff.
    std::uint32_t base = (io & 0xf0) << 8, limit = (io & 0xf000) | 0xfff;

    printf("    I/O region:\n");
    printf("      base register:  0x%02x\n", unsigned(io & 0xff));
    printf("      limit register: 0x%02x\n", unsigned(io >> 8 & 0xff));
    printf("      32bit I/O: %s\n", wide ? "on" : "off");
    printf("      base upper 16 bits register:  0x%04x\n", unsigned(upper & 0xffff));
    printf("      limit upper 16 bits register: 0x%04x\n", unsigned(upper >> 16));
    // The upper register holds the base's high half in its low 16 bits and the limit's in its high
    // 16. With 0x00010001 the example above becomes 0x12000 to 0x13fff.
    if (wide) {
        base |= upper << 16;
        limit |= upper & 0xffff0000;
    }
    // A base above the limit is how a bridge window is closed, as with base 0xf000 and limit
    // 0x0fff.
    if (base >= limit)
        printf("      range:  not set\n");
    else
        printf(wide ? "      range: 0x%08x-0x%08x\n" : "      range: 0x%04x-0x%04x\n",
               unsigned(base), unsigned(limit));
}

static void print_memory_region(std::uint32_t memory)
{
    // Base is the low half of the word and limit the high half, both in steps of 1 MB. For
    // 0xe0f0e000 the base is 0xe0000000 and the limit 0xe0ffffff, because the low 20 bits are all
    // set.
    const std::uint32_t base = memory << 16 & 0xfff00000, limit = memory | 0xfffff;
    printf("    Memory region:\n");
    printf("      base register:  0x%04x\n", unsigned(memory & 0xffff));
    printf("      limit register: 0x%04x\n", unsigned(memory >> 16));
    if (base < limit)
        printf("      range: 0x%08x-0x%08x\n", unsigned(base), unsigned(limit));
    else
        printf("      range: not set\n");
}

static void print_prefetchable_region(const pci_snapshot *regs)
{
    const std::uint32_t memory = regs->at(0x24), base_upper = regs->at(0x28),
                        limit_upper = regs->at(0x2c);
    const bool joined = memory & 0xf;
    unsigned long long base = memory << 16 & 0xfff00000, limit = memory | 0xfffff;

    printf("    Prefetchable memory region:\n");
    printf("      base register:  0x%04x\n", unsigned(memory & 0xffff));
    printf("      limit register: 0x%04x\n", unsigned(memory >> 16));
    printf("      base upper 32 bits register:  0x%08x\n", unsigned(base_upper));
    printf("      limit upper 32 bits register: 0x%08x\n", unsigned(limit_upper));
    printf("      64bit memory address: %s\n", memory & 1 ? "on" : "off");
    // The upper words must be joined before the comparison. A window from 0x1fff00000 to
    // 0x2000fffff looks closed if the lower words alone are compared.
    if (joined) {
        base |= std::uint64_t{base_upper} << 32;
        limit |= std::uint64_t{limit_upper} << 32;
    }
    if (base >= limit)
        printf("      range: not set\n");
    else if (joined)
        printf("      range: 0x%016llx-0x%016llx\n", base, limit);
    else
        printf("      range: 0x%08x-0x%08x\n", unsigned(base), unsigned(limit));
}

void pci_conf_print_type1(const pci_chipset_tag *pc, pci_tag tag, const pci_snapshot *regs)
{
    static constexpr pci_line buses[] = {
        value(0x18, 0, 8, "    Primary bus number: 0x%02x\n"),
        value(0x18, 8, 8, "    Secondary bus number: 0x%02x\n"),
        value(0x18, 16, 8, "    Subordinate bus number: 0x%02x\n"),
        value(0x18, 24, 8, "    Secondary bus latency timer: 0x%02x\n"),
    };
    static constexpr pci_line rest[] = {
        value(0x38, 0, 32, "    Expansion ROM Base Address: 0x%08x\n"),
        value(0x3c, 0, 8, "    Interrupt line: 0x%02x\n"),
        shown(0x3c, 8, 8, "    Interrupt pin: ", print_pin),
        value(0x3c, 16, 16, "    Bridge control register: 0x%04x\n"),
        flag(0x3c, 16, "Parity error response"),
        flag(0x3c, 17, "Secondary SERR forwarding"),
        flag(0x3c, 18, "ISA enable"),
        flag(0x3c, 19, "VGA enable"),
        flag(0x3c, 20, "VGA 16bit enable"),
        flag(0x3c, 21, "Master abort reporting"),
        flag(0x3c, 22, "Secondary bus reset"),
        flag(0x3c, 23, "Fast back-to-back enable"),
        flag(0x3c, 24, "Primary Discard Timer"),
        flag(0x3c, 25, "Secondary Discard Timer"),
        flag(0x3c, 26, "Discard Timer Status"),
        flag(0x3c, 27, "Discard Timer SERR# Enable"),
    };
    // A bridge has two base address registers, not six, so the last one starts four bytes after
    // the first.
    print_bars(pc, tag, regs, PCI_BAR + 4);
    pci_print_lines(regs, 0, buses);
    // The word at 0x1c is shared: its upper half is the secondary status, its lower half the I/O
    // base and limit that print_io_region reads next.
    pci_conf_print_ssr(regs->at(0x1c) >> 16);
    print_io_region(regs);
    print_memory_region(regs->at(0x20));
    print_prefetchable_region(regs);
    print_capability_pointer(regs, PCI_CAPABILITIES, "    Reserved @ 0x34: 0x%08x\n");
    pci_print_lines(regs, 0, rest);
}

void pci_conf_print_type2(const pci_chipset_tag *pc, pci_tag tag, const pci_snapshot *regs)
{
    static constexpr pci_line lines[] = {
        value(0x18, 0, 8, "    PCI bus number: 0x%02x\n"),
        value(0x18, 8, 8, "    CardBus bus number: 0x%02x\n"),
        value(0x18, 16, 8, "    Subordinate bus number: 0x%02x\n"),
        value(0x18, 24, 8, "    CardBus latency timer: 0x%02x\n"),
        text("    CardBus memory region 0:\n"),
        value(0x1c, 0, 32, "      base register:  0x%08x\n"),
        value(0x20, 0, 32, "      limit register: 0x%08x\n"),
        text("    CardBus memory region 1:\n"),
        value(0x24, 0, 32, "      base register:  0x%08x\n"),
        value(0x28, 0, 32, "      limit register: 0x%08x\n"),
        text("    CardBus I/O region 0:\n"),
        value(0x2c, 0, 32, "      base register:  0x%08x\n"),
        value(0x30, 0, 32, "      limit register: 0x%08x\n"),
        text("    CardBus I/O region 1:\n"),
        value(0x34, 0, 32, "      base register:  0x%08x\n"),
        value(0x38, 0, 32, "      limit register: 0x%08x\n"),
        value(0x3c, 0, 8, "    Interrupt line: 0x%02x\n"),
        shown(0x3c, 8, 8, "    Interrupt pin: ", print_pin),
        value(0x3c, 16, 16, "    Bridge control register: 0x%04x\n"),
        flag(0x3c, 16, "Parity error response"),
        flag(0x3c, 17, "SERR# enable"),
        flag(0x3c, 18, "ISA enable"),
        flag(0x3c, 19, "VGA enable"),
        flag(0x3c, 21, "Master abort mode"),
        flag(0x3c, 22, "Secondary (CardBus) bus reset"),
        flag(0x3c, 23, "Functional interrupts routed by ExCA registers"),
        flag(0x3c, 24, "Memory window 0 prefetchable"),
        flag(0x3c, 25, "Memory window 1 prefetchable"),
        flag(0x3c, 26, "Write posting enable"),
        value(0x40, 0, 16, "    Subsystem vendor ID: 0x%04x\n"),
        value(0x40, 16, 16, "    Subsystem ID: 0x%04x\n"),
    };
    pci_conf_print_bar(pc, tag, regs, PCI_BAR, "CardBus socket/ExCA registers");
    // This layout keeps its capability pointer in another register than the other two, again with
    // the secondary status in the upper half of the same word.
    print_capability_pointer(regs, PCI_CARDBUS_CAPABILITIES, "    Reserved @ 0x14: 0x%04x\n");
    pci_conf_print_ssr(regs->at(PCI_CARDBUS_CAPABILITIES) >> 16);
    pci_print_lines(regs, 0, lines);
    // The register at 0x44 lies behind the common 0x40 bytes, which is why this layout has the
    // longer length in headers.
    pci_conf_print_bar(pc, tag, regs, 0x44, "legacy-mode registers");
}

// Rows stand in the order of the header type numbers 0, 1 and 2. The length must cover the last
// register its printer reads.
static constexpr pci_header_row headers[] = {
    {"\"normal\" device", 0x40, pci_conf_print_type0},
    {"PCI-PCI bridge", 0x40, pci_conf_print_type1},
    {"PCI-CardBus bridge", 0x48, pci_conf_print_type2},
};
// The span refers to the static array above, which lives as long as the program. With constinit it
// is set up at compile time, so it can be used before dynamic initialization has run.
constinit const std::span<const pci_header_row> pci_headers = headers;
