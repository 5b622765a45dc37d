/*
 * Prints the standard capabilities of a PCI function from a snapshot of its configuration space.
 * Most printers hand constant tables to pci_print_lines, which reads each register at `at` plus
 * the line's offset. Where one field decides what another means or whether a register exists, the
 * printer reads the deciding bits first and then picks tables or prints by hand between them. The
 * first word of a capability has its id and next pointer in the low half, so the fields described
 * there start at bit 16 or above. No state is kept; the order of calls is the order of the output.
 */
#include "dev/pci/capability.h"
#include "dev/pci/print/printers.h"
#include "kern/base/printf.h"

using namespace pci_lines;

static bool is_bridge(const pci_snapshot *regs)
{
    return pci_header_type(regs->at(PCI_HEADER)) == 1;
}

void pci_conf_print_pcipm_cap(const pci_snapshot *regs, unsigned at)
{
    // choice() takes the field's width from the number of words, so these eight make a three-bit
    // field, and codes without a meaning need a word too.
    static constexpr const char *versions[] = {"unknown", "1.0",     "1.1",     "1.2",
                                               "unknown", "unknown", "unknown", "unknown"};
    static constexpr const char *currents[] = {"self-powered", "55 mA",  "100 mA", "160 mA",
                                               "220 mA",       "270 mA", "320 mA", "375 mA"};
    static constexpr const char *assertion[] = {"dis", "en"};
    // A register's whole value comes before its fields. The word at 4 holds three registers:
    // control and status in bits 0 to 15, bridge extensions in 16 to 23 and data in 24 to 31. The
    // line for the first shows all 32 bits.
    static constexpr pci_line lines[] = {
        text("\n  PCI Power Management Capabilities Register\n"),
        value(0, 16, 16, "    Capabilities register: 0x%04x\n"),
        choice(0, 16, "      Version: %s\n", versions),
        flag(0, 19, "PME# clock"),
        flag(0, 21, "Device specific initialization"),
        choice(0, 22, "      3.3V auxiliary current: %s\n", currents),
        flag(0, 25, "D1 power management state support"),
        flag(0, 26, "D2 power management state support"),
        flag(0, 27, "PME# support D0"),
        flag(0, 28, "PME# support D1"),
        flag(0, 29, "PME# support D2"),
        flag(0, 30, "PME# support D3 hot"),
        flag(0, 31, "PME# support D3 cold"),
        value(4, 0, 32, "    Control/status register: 0x%08x\n"),
        value(4, 0, 2, "      Power state: D%d\n"),
        flag(4, 2, "PCI Express reserved"),
        flag(4, 3, "No soft reset"),
        choice(4, 8, "      PME# assertion: %sabled\n", assertion),
        value(4, 9, 4, "      Data Select: %d\n"),
        value(4, 13, 2, "      Data Scale: %d\n"),
        flag(4, 15, "PME# status"),
        value(4, 16, 8, "    Bridge Support Extensions register: 0x%02x\n"),
        flag(4, 22, "B2/B3 support"),
        flag(4, 23, "Bus Power/Clock Control Enable"),
        value(4, 24, 8, "    Data register: 0x%02x\n"),
    };
    pci_print_lines(regs, at, lines);
}

// Rates are a set of bits, so several can be written together: 5 gives "x1x4", and 0 leaves the
// rest of the line empty.
static void print_agp_rates(std::uint32_t rates)
{
    printf("%s%s%s\n", rates & 1 ? "x1" : "", rates & 2 ? "x2" : "", rates & 4 ? "x4" : "");
}

static void print_agp3_rates(std::uint32_t rates)
{
    printf("%s%s\n", rates & 1 ? "x4" : "", rates & 2 ? "x8" : "");
}

void pci_conf_print_agp_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr const char *cycles[] = {
        "4ms",        "16ms",       "64ms",       "256ms",
        "(reserved)", "(reserved)", "(reserved)", "Calibration Cycle Not Needed"};
    // The 1 after a format is added to the field, as the queue depth is stored less one: 31 prints
    // 32.
    static constexpr pci_line status[] = {
        text("\n  AGP Capabilities Register\n"),
        value(0, 20, 4, "    Revision: %d"),
        value(0, 16, 4, ".%d\n"),
        value(4, 0, 32, "    Status register: 0x%04x\n"),
        value(4, 24, 8, "      RQ: %u\n", 1),
        value(4, 13, 3, "      ARQSZ: %u\n"),
        choice(4, 10, "      CAL cycle: %s\n", cycles),
        flag(4, 9, "SBA"),
        flag(4, 6, "htrans#"),
        flag(4, 5, "Over 4G"),
        flag(4, 4, "Fast Write"),
        flag(4, 3, "AGP 3.0 Mode"),
    };
    static constexpr pci_line command[] = {
        value(8, 0, 32, "    Command register: 0x%08x\n"),
        value(8, 24, 8, "      PRQ: %u\n", 1),
        value(8, 13, 3, "      PARQSZ: %u\n"),
        choice(8, 10, "      PCAL cycle: %s\n", cycles),
        flag(8, 9, "SBA"),
        flag(8, 8, "AGP"),
        flag(8, 5, "Over 4G"),
        flag(8, 4, "Fast Write"),
    };
    // Bit 3 of the status register, the 3.0 mode, decides how rates are read in the status and in
    // the command register alike.
    const auto print_rates = regs->at(at + 4) & 8 ? print_agp3_rates : print_agp_rates;

    pci_print_lines(regs, at, status);
    // Rates are printed between the tables rather than by a line in them, because a constexpr
    // table cannot hold a function that is chosen at run time.
    printf("      Data Rate Support: ");
    print_rates(regs->at(at + 4) & 7);
    pci_print_lines(regs, at, command);
    printf("      Data Rate Enable: ");
    print_rates(regs->at(at + 8) & 7);
}

// `field` is a power of two: 3 means 8 vectors. 0 means one vector and is written with the word in
// `no`, without the plural s.
static void print_vectors(const char *name, const char *yes, const char *no, unsigned field)
{
    printf("      Multiple Message %s: %s (%d vector%s)\n", name, field ? yes : no, 1 << field,
           field ? "s" : "");
}

void pci_conf_print_msi_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line head[] = {
        text("\n  PCI Message Signaled Interrupt\n"),
        value(0, 16, 16, "    Message Control register: 0x%04x\n"),
        flag(0, 16, "MSI Enabled"),
    };
    static constexpr pci_line features[] = {
        flag(0, 23, "64 Bit Address Capable"),
        flag(0, 24, "Per-Vector Masking Capable"),
        flag(0, 25, "Extended Message Data Capable"),
        flag(0, 26, "Extended Message Data Enable"),
    };
    static constexpr pci_line address[] = {
        value(4, 0, 32, "    Message Address register: 0x%08x\n"),
    };
    static constexpr pci_line wide_address[] = {
        value(4, 0, 32, "    Message Address (lower) register: 0x%08x\n"),
        value(8, 0, 32, "    Message Address (upper) register: 0x%08x\n"),
    };
    // Offset 0 here is the data register, not the capability: the tables for data and masks are
    // printed from data_at.
    static constexpr pci_line data[] = {value(0, 0, 16, "    Message Data register: 0x%04x\n")};
    static constexpr pci_line long_data[] = {
        value(0, 0, 32, "    Message Data register: 0x%08x\n")};
    static constexpr pci_line masks[] = {
        value(4, 0, 32, "    Vector Mask register: 0x%08x\n"),
        value(8, 0, 32, "    Vector Pending register: 0x%08x\n"),
    };
    const std::uint32_t control = regs->at(at);
    // Bits of the message control register, which is the upper half of the first word, so its bit
    // 7 is bit 23 here. They decide which registers the capability has and where.
    const bool wide = control >> 23 & 1, masking = control >> 24 & 1, extended = control >> 25 & 1;
    // The data register follows the address, which takes one word or two from offset 4 on: 4 + 4 =
    // 8, or 4 + 8 = 12.
    const unsigned data_at = at + (wide ? 12 : 8);

    pci_print_lines(regs, at, head);
    print_vectors("Capable", "yes", "no", control >> 17 & 7);
    print_vectors("Enabled", "on", "off", control >> 20 & 7);
    pci_print_lines(regs, at, features);
    if (wide)
        pci_print_lines(regs, at, wide_address);
    else
        pci_print_lines(regs, at, address);
    pci_print_lines(regs, data_at, extended ? long_data : data);
    // With a 64-bit address the mask stands at 12 + 4 = 16 and the pending bits at 20. Without
    // per-vector masking neither register exists, and the words may belong to something else.
    if (masking)
        pci_print_lines(regs, data_at, masks);
}

static constexpr const char *pcix_splits[] = {"1", "2", "3", "4", "8", "12", "16", "32"};

// Finishes the line that the text of the `shown` entry began, then adds lines of its own. Bit 3
// selects mode 2, bit 2 selects ECC in mode 1 and the higher speed in mode 2, and bits 0 and 1 the
// clock: 10 gives PCI-X 266, ECC, 100MHz and 10ns.
static void print_pcix_mode(std::uint32_t mode)
{
    static constexpr const char *frequencies[] = {"N/A", "66MHz", "100MHz", "133MHz"};
    static constexpr const char *periods[] = {"N/A", "15ns", "10ns", "7.5ns"};
    const bool second = mode & 8;

    printf("%s\n", !second     ? "PCI-X Mode 1"
                   : mode < 12 ? "PCI-X 266 (Mode 2)"
                               : "PCI-X 533 (Mode 2)");
    printf("      Error protection: %s\n", second || mode & 4 ? "ECC" : "parity");
    printf("      Max Clock Freq: %s\n", frequencies[mode & 3]);
    printf("      Min Clock Period: %s\n", periods[mode & 3]);
}

// Elements for a table, with no comma at the end, so the table supplies it. A bridge has the same
// four bits twice, in the secondary status at offset 0 and in its own status at 4.
#define PCIX_SHARED_STATUS(offset)                                                                 \
    flag(offset, 16, "64bit device"), flag(offset, 17, "133MHz capable"),                          \
        flag(offset, 18, "Split completion discarded"),                                            \
        flag(offset, 19, "Unexpected split completion")
// Where the function stands on its bus: 0x0311 in the low half is bus 3, device 2, function 1.
#define PCIX_PLACE                                                                                 \
    value(4, 0, 3, "      Function: %d\n"), value(4, 3, 5, "      Device: %d\n"),                  \
        value(4, 8, 8, "      Bus: %d\n")
#define PCIX_SPEEDS(offset) flag(offset, 30, "266MHz capable"), flag(offset, 31, "533MHz capable")

static constexpr pci_line pcix_device[] = {
    text("\n  PCI-X Non-bridge Capabilities Register\n"),
    value(0, 16, 16, "    Command register: 0x%04x\n"),
    flag(0, 16, "Data Parity Error Recovery"),
    flag(0, 17, "Enable Relaxed Ordering"),
    shifted(0, 18, 2, "      Maximum Burst Read Count: %u\n", 512),
    choice(0, 20, "      Maximum Split Transactions: %s\n", pcix_splits),
    value(4, 0, 32, "    Status register: 0x%08x\n"),
    PCIX_PLACE,
    PCIX_SHARED_STATUS(4),
};
static constexpr const char *pcix_complexity[] = {"simple device", "bridge device"};
// Limits are stored as shift counts: 7 in the three bits at 26 prints 1024 << 7 = 131072.
static constexpr pci_line pcix_device_design[] = {
    choice(4, 20, "      Device Complexity: %s\n", pcix_complexity),
    shifted(4, 21, 2, "      Designed max memory read byte count: %d\n", 512),
    choice(4, 23, "      Designed max outstanding split transaction: %s\n", pcix_splits),
    shifted(4, 26, 3, "      MAX cumulative Read Size: %u\n", 1024),
    flag(4, 29, "Received split completion error"),
    PCIX_SPEEDS(4),
};
// The first word's upper half is the secondary bus's status here, where a device has its command
// register, and two words of split transaction control follow the bridge status. In those the low
// half is the capacity and the high half the limit.
static constexpr pci_line pcix_bridge[] = {
    text("\n  PCI-X Bridge Capabilities Register\n"),
    value(0, 16, 16, "    Secondary status register: 0x%04x\n"),
    PCIX_SHARED_STATUS(0),
    flag(0, 20, "Split completion overrun"),
    flag(0, 21, "Split request delayed"),
    shown(0, 22, 4, "      Mode: ", print_pcix_mode),
    value(0, 28, 2, "      Version: 0x%x\n"),
    PCIX_SPEEDS(0),
    value(4, 0, 32, "    Bridge Status register: 0x%08x\n"),
    PCIX_PLACE,
    PCIX_SHARED_STATUS(4),
    PCIX_SPEEDS(4),
    value(8, 0, 32, "    Upstream split transaction control register: 0x%08x\n"),
    value(8, 0, 16, "      Capacity: %d\n"),
    value(8, 16, 16, "      Commitment Limit: %d\n"),
    value(12, 0, 32, "    Downstream split transaction control register: 0x%08x\n"),
    value(12, 0, 16, "      Capacity: %d\n"),
    value(12, 16, 16, "      Commitment Limit: %d\n"),
};

void pci_conf_print_pcix_cap(const pci_snapshot *regs, unsigned at)
{
    // Both layouts have the same capability id, so the header type has to tell them apart.
    if (is_bridge(regs))
        return pci_print_lines(regs, at, pcix_bridge);
    pci_print_lines(regs, at, pcix_device);
    pci_print_lines(regs, at, pcix_device_design);
}

static void print_ht_msi_mapping(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line lines[] = {
        flag(0, 16, "Enable"),
        flag(0, 17, "Fixed"),
        value(4, 0, 32, "    Address Low register: 0x%08x\n"),
        value(8, 0, 32, "    Address high register: 0x%08x\n"),
    };
    pci_print_lines(regs, at, lines);
    // The low register gives bits 20 to 31 of the address; its lower bits are not part of it.
    // 0xfee00000 with a high register of 0 prints 0x00000000fee00000.
    printf("      Address: 0x%016llx\n", join(regs->at(at + 8), regs->at(at + 4) & 0xfff00000));
}

void pci_conf_print_ht_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr unsigned MSI_MAPPING = 0x15;
    // The type is the index, so the empty rows matter: leaving one out would move the names behind
    // it, and 0x15 would no longer be the MSI mapping. 32 rows cover a five-bit type.
    static constexpr pci_capability_row types[32] = {
        /* clang-format off */
        {"Slave or Primary Interface"}, {}, {}, {},
        {"Host or Secondary Interface"}, {}, {}, {},
        {"Switch"}, {}, {}, {}, {}, {}, {}, {},
        {"Interrupt Discovery and Configuration"},
        {"Revision ID"},
        {"UnitID Clumping"},
        {"Extended Configuration Space Access"},
        {"Address Mapping"},
        {"MSI Mapping"},
        {"Direct Route"},
        {"VCSet"},
        {"Retry Mode"},
        {"X86 Encoding"},
        {"Gen3"},
        {"Function-Level Extension"},
        {"Power Management"},
        {"High Node Count"},
        /* clang-format on */
    };
    const std::uint32_t command = regs->at(at);
    const unsigned type = pci_ht_type(command);
    const char *name = types[type].name;

    printf("\n  HyperTransport Capability Register at 0x%02x\n", at);
    printf("    Command register: 0x%04x\n", unsigned(command >> 16));
    printf("      Capability Type: 0x%02x (%s)\n", type, name ? name : "unknown");
    if (type == MSI_MAPPING)
        print_ht_msi_mapping(regs, at);
}

void pci_conf_print_vendspec_cap(const pci_snapshot *regs, unsigned at)
{
    // The length is the one field with a common layout; the bytes after it are the vendor's own.
    static constexpr pci_line lines[] = {
        text("\n  PCI Vendor Specific Capabilities Register\n"),
        value(0, 16, 8, "    Capabilities length: 0x%02x\n"),
    };
    pci_print_lines(regs, at, lines);
}

void pci_conf_print_debugport_cap(const pci_snapshot *regs, unsigned at)
{
    // One 16-bit register in two parts: 0x20a0 is offset 0x00a0 in BAR number 1.
    static constexpr pci_line lines[] = {
        text("\n  Debugport Capability Register\n"),
        value(0, 16, 16, "    Debug base Register: 0x%04x\n"),
        value(0, 16, 13, "      port offset: 0x%04x\n"),
        value(0, 29, 3, "      BAR number: %u\n"),
    };
    pci_print_lines(regs, at, lines);
}

void pci_conf_print_subsystem_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line lines[] = {
        text("\n  Subsystem ID Capability Register\n"),
        value(4, 0, 32, "    Subsystem ID: 0x%08x\n"),
    };
    pci_print_lines(regs, at, lines);
}

static void print_guest_size(std::uint32_t code)
{
    if (code == 2)
        printf("48bits\n");
    else
        printf("0x%x(unknown)\n", unsigned(code));
}

static constexpr pci_line secure_features[] = {
    flag(0, 24, "IOTLB support"),
    flag(0, 25, "HyperTransport tunnel translation support"),
    flag(0, 26, "Not present table entries cached"),
    flag(0, 27, "IOMMU Extended Feature Register support"),
    flag(0, 28, "IOMMU Miscellaneous Information Register 1"),
    value(4, 0, 32, "    Base Address Low Register: 0x%08x\n"),
    flag(4, 0, "Enable"),
    value(8, 0, 32, "    Base Address High Register: 0x%08x\n"),
};
static constexpr pci_line secure_ranges[] = {
    value(12, 0, 32, "    IOMMU Range Register: 0x%08x\n"),
    value(12, 0, 5, "      HyperTransport UnitID: 0x%02x\n"),
    flag(12, 7, "Range valid"),
    value(12, 8, 8, "      Device range bus number: 0x%02x\n"),
    value(12, 16, 8, "      First device: 0x%04x\n"),
    value(12, 24, 8, "      Last device: 0x%04x\n"),
    value(16, 0, 32, "    Miscellaneous Information Register 0: 0x%08x\n"),
    value(16, 0, 5, "      MSI Message number: 0x%02x\n"),
    shown(16, 5, 3, "      Guest Virtual Address size: ", print_guest_size),
    value(16, 8, 7, "      Physical Address size: %dbits\n"),
    value(16, 15, 7, "      Virtual Address size: %dbits\n"),
    flag(16, 22, "ATS response address range reserved"),
    value(16, 27, 5, "      Peripheral Page Request MSI Message number: 0x%02x\n"),
};
static constexpr pci_line secure_more[] = {
    value(20, 0, 32, "    Miscellaneous Information Register 1: 0x%08x\n"),
    value(20, 0, 5, "      MSI Message number (GA): 0x%02x\n"),
};

void pci_conf_print_secure_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr unsigned IOMMU = 3;
    const std::uint32_t first = regs->at(at);
    // 0x190b in the upper half gives type 3 and revision 1; its 0x19 sets the flags in bits 24, 27
    // and 28.
    const unsigned type = first >> 16 & 7, revision = first >> 19 & 0x1f;

    printf("\n  Secure Capability Register\n");
    printf("    Capability Register: 0x%04x\n", unsigned(first >> 16));
    printf("      Capability block type: ");
    if (type != IOMMU)
        return printf("0x%x(unknown)\n", type);
    printf("IOMMU\n");
    printf("      Capability revision: 0x%02x %s\n", revision,
           revision == 1 ? "(IOMMU)" : "(unknown)");
    // The tables describe revision 1 of the IOMMU block, so the registers of others are left
    // unread.
    if (revision != 1)
        return;
    pci_print_lines(regs, at, secure_features);
    // Bits 0 to 13 are not part of the address; bit 0 is the enable flag. A low register of
    // 0xfeb80001 contributes 0xfeb80000.
    printf("      Base Address: 0x%016llx\n", join(regs->at(at + 8), regs->at(at + 4) & ~0x3fffu));
    pci_print_lines(regs, at, secure_ranges);
    // Bit 28 says that the second information register, at offset 20, exists; without it the word
    // there need not be the capability's.
    if (first >> 28 & 1)
        pci_print_lines(regs, at, secure_more);
}

void pci_conf_print_msix_cap(const pci_snapshot *regs, unsigned at)
{
    // The table size is stored less one, so 0x7ff prints 2048. An offset shares its word with the
    // BIR and is a multiple of 8, so placed() leaves its bits where they stand: 0x2003 is offset
    // 0x2000 in BIR 3.
    static constexpr pci_line lines[] = {
        text("\n  MSI-X Capability Register\n"),
        value(0, 16, 16, "    Message Control register: 0x%04x\n"),
        value(0, 16, 11, "      Table Size: %d\n", 1),
        flag(0, 30, "Function Mask"),
        flag(0, 31, "MSI-X Enable"),
        value(4, 0, 32, "    Table offset register: 0x%08x\n"),
        placed(4, 3, 29, "      Table offset: 0x%08x\n"),
        value(4, 0, 3, "      BIR: 0x%x\n"),
        value(8, 0, 32, "    Pending bit array register: 0x%08x\n"),
        placed(8, 3, 29, "      Pending bit array offset: 0x%08x\n"),
        value(8, 0, 3, "      BIR: 0x%x\n"),
    };
    pci_print_lines(regs, at, lines);
}

void pci_conf_print_sata_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr unsigned IN_CONFIGURATION = 15;
    static constexpr pci_line lines[] = {
        text("\n  Serial ATA Capability Register\n"),
        value(0, 16, 8, "    Revision register: 0x%04x\n"),
        value(0, 20, 4, "      Revision: %u"),
        value(0, 16, 4, ".%u\n"),
        value(4, 0, 32, "    BAR Register: 0x%08x\n"),
    };
    const std::uint32_t bar = regs->at(at + 4);
    const unsigned location = bar & 0xf;

    pci_print_lines(regs, at, lines);
    if (location == IN_CONFIGURATION)
        return printf("      Register location: in config space\n");
    // Codes count from 4: 6 is BAR 2. The cast to int makes a code below 4 print as a negative
    // number instead of a wrapped one.
    printf("      Register location: BAR %d\n", int(location) - 4);
    // The offset is kept in units of four bytes in bits 4 to 23: 0x106 is BAR 2 at 0x10 * 4 =
    // 0x40.
    printf("      BAR offset: 0x%08x\n", unsigned((bar >> 4 & 0xfffff) * 4));
}

void pci_conf_print_pciaf_cap(const pci_snapshot *regs, unsigned at)
{
    // The two lines on pending transactions differ: bit 24 of the first word says that the
    // function can report them, bit 8 of the second that one is pending now.
    static constexpr pci_line lines[] = {
        text("\n  Advanced Features Capability Register\n"),
        value(0, 24, 8, "    AF Capabilities register: 0x%02x\n"),
        value(0, 16, 8, "    AF Structure Length: 0x%02x\n"),
        flag(0, 24, "Transaction Pending"),
        flag(0, 25, "Function Level Reset"),
        value(4, 0, 8, "    AF Control register: 0x%02x\n"),
        value(4, 8, 8, "    AF Status register: 0x%02x\n"),
        flag(4, 8, "Transaction Pending"),
    };
    pci_print_lines(regs, at, lines);
}

// Indicators 9 to 14 are the BARs of virtual functions, counted from 0 again: 11 is VF BAR 2.
static void print_ea_place(std::uint32_t bei)
{
    if (bei <= 5)
        printf("BAR %u\n", unsigned(bei));
    else if (bei >= 9 && bei <= 14)
        printf("VF BAR %u\n", unsigned(bei - 9));
    else
        printf("%s\n", bei == 6   ? "Behind the function"
                       : bei == 7 ? "Not Indicated"
                       : bei == 8 ? "Expansion ROM"
                                  : "Reserved");
}

static void print_ea_property(std::uint32_t property)
{
    static constexpr const char *usable[] = {"Memory Space, Non-Prefetchable",
                                             "Memory Space, Prefetchable",
                                             "I/O Space",
                                             "Resorce for VF use, Memory Space, Non-Prefetchable",
                                             "Resorce for VF use, Memory Space, Prefetch",
                                             "Behind the Bridge, Memory Space, Non-Pref",
                                             "Behind the Bridge, Memory Space. Prefetchable",
                                             "Behind Bridge, I/O Space"};
    static constexpr const char *unusable[] = {"Memory Space Unavailable", "IO Space Unavailable",
                                               "Entry Unavailable for use"};
    // Codes from the top of the byte have a table of their own: 0xfe - 0xfd = 1, I/O space
    // unavailable. The index stays below 3 because the field handed in has eight bits.
    printf("%s\n", property < std::size(usable) ? usable[property]
                   : property >= 0xfd           ? unusable[property - 0xfd]
                                                : "Reserved");
}

/* Answers the size of what follows the entry's first word, in words. */
static unsigned print_ea_entry(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line head[] = {
        value(0, 0, 32, "      The first register: 0x%08x\n"),
        value(0, 0, 3, "        Entry size: %u\n"),
        shown(0, 4, 4, "        BAR Equivalent Indicator: ", print_ea_place),
        shown(0, 8, 8, "      Primary Properties: ", print_ea_property),
        shown(0, 16, 8, "      Secondary Properties: ", print_ea_property),
        flag(0, 30, "Writable"),
        flag(0, 31, "Enable for this entry"),
    };
    const unsigned size = regs->at(at) & 7;
    pci_print_lines(regs, at, head);
    // An entry of size 0 is its first word alone; what follows is the next entry, not a base.
    if (size == 0)
        return 0;

    const std::uint32_t base = regs->at(at + 4), last = regs->at(at + 8);
    std::uint32_t base_high = 0, last_high = 0;
    // The high words are optional and come after both low ones, base first; bit 1 of a low word
    // says that it has one. The high offset is therefore at 12 or at 16, as `upper` has moved or
    // not.
    unsigned upper = at + 12;
    printf("      Base Address Register Low: 0x%08x\n", unsigned(base));
    if (base & 2) {
        base_high = regs->at(upper);
        upper += 4;
        printf("      Base Address Register high: 0x%08x\n", unsigned(base_high));
    }
    printf("      Max Offset Register Low: 0x%08x\n", unsigned(last));
    if (last & 2) {
        last_high = regs->at(upper);
        printf("      Max Offset Register high: 0x%08x\n", unsigned(last_high));
    }
    // The two low bits are not address bits: they count as 0 in the base and as 1 in the offset,
    // which names the last byte. Base 0x2 with 0x8430 above and offset 0x3ffffffe with 0 above
    // give 0x0000843000000000-0x000084303fffffff.
    const unsigned long long start = join(base_high, base & ~3u);
    printf("        range: 0x%016llx-0x%016llx\n", start, start + join(last_high, last | 3));
    // The size the entry claims, not the number of words read, so that the caller finds the next
    // entry even if the two differ.
    return size;
}

void pci_conf_print_ea_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line head[] = {
        text("\n  Enhanced Allocation Capability Register\n"),
        value(0, 16, 16, "    EA Num Entries register: 0x%04x\n"),
        value(0, 16, 6, "      EA Num Entries: %u\n"),
    };
    static constexpr pci_line bridge[] = {
        value(4, 0, 32, "    EA Capability Second register: 0x%08x\n"),
        value(4, 0, 8, "      Fixed Secondary Bus Number: %u\n"),
        value(4, 8, 8, "      Fixed Subordinate Bus Number: %u\n"),
    };
    const unsigned count = regs->at(at) >> 16 & 0x3f;
    unsigned entry = at + 4;

    pci_print_lines(regs, at, head);
    if (is_bridge(regs)) {
        pci_print_lines(regs, at, bridge);
        entry += 4;
    }
    // 63 entries of 8 words would go far beyond the standard capabilities, so the walk ends at
    // PCI_EXTENDED whatever the count says.
    for (unsigned i = 0; i < count && entry < PCI_EXTENDED; i++) {
        printf("    Entry %u:\n", i);
        // Size 4 moves on by 4 * (1 + 4) = 20 bytes, the first word included.
        entry += 4 * (1 + print_ea_entry(regs, entry));
    }
}
