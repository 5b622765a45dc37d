/*
 * Prints PCI Express extended capabilities as text from a snapshot of configuration space. A
 * printer gets the snapshot and the byte offset of its capability, and hands pci_print_lines
 * constant tables whose entries name a register offset from that base and a first bit. Where a
 * count, a type or a single bit decides which registers are present, the printer reads that field
 * itself, then prints further tables or walks the repeated registers. Text comes out in call
 * order, so a label at the end of one table is completed by the next call. Loops that walk
 * registers stop at PCI_SPACE_SIZE.
 */
#include "dev/pci/print/express.h"
#include "dev/pci/print/printers.h"
#include "kern/base/printf.h"
#include "lib/libkern/humanize.h"
#include "lib/libkern/minmax.h"

using namespace pci_lines;

// The separator goes out together with the size, so the same helper serves a labelled single value
// and an item in a list. No newline is printed; the caller ends the line.
static void print_size(const char *separator, std::uint64_t bytes)
{
    char text[9];
    format_bytes(text, sizeof(text), bytes);
    printf("%s%s", separator, text);
}

// The status, mask and severity registers give the same bit to the same error, so one list serves
// all three with only the offset changed. The list has no trailing comma; the table that uses it
// adds one.
#define UNCORRECTABLE(offset)                                                                      \
    flag(offset, 0, "Undefined"), flag(offset, 4, "Data Link Protocol Error"),                     \
        flag(offset, 5, "Surprise Down Error"), flag(offset, 12, "Poisoned TLP Received"),         \
        flag(offset, 13, "Flow Control Protocol Error"), flag(offset, 14, "Completion Timeout"),   \
        flag(offset, 15, "Completer Abort"), flag(offset, 16, "Unexpected Completion"),            \
        flag(offset, 17, "Receiver Overflow"), flag(offset, 18, "Malformed TLP"),                  \
        flag(offset, 19, "ECRC Error"), flag(offset, 20, "Unsupported Request Error"),             \
        flag(offset, 21, "ACS Violation"), flag(offset, 22, "Uncorrectable Internal Error"),       \
        flag(offset, 23, "MC Blocked TLP"), flag(offset, 24, "AtomicOp Egress BLK"),               \
        flag(offset, 25, "TLP Prefix Blocked Error"),                                              \
        flag(offset, 26, "Poisoned TLP Egress Blocked")
// Shared in the same way by the correctable status and mask registers, at offsets 16 and 20.
#define CORRECTABLE(offset)                                                                        \
    flag(offset, 0, "Receiver Error"), flag(offset, 6, "Bad TLP"), flag(offset, 7, "Bad DLLP"),    \
        flag(offset, 8, "REPLAY_NUM Rollover"), flag(offset, 12, "Replay Timer Timeout"),          \
        flag(offset, 13, "Advisory Non-Fatal Error"),                                              \
        flag(offset, 14, "Corrected Internal Error"), flag(offset, 15, "Header Log Overflow")

// Covers the registers up to offset 24, which are printed for any kind of port. The last entry is
// only a heading: the header log itself is dumped raw by pci_conf_print_aer_cap, so nothing may be
// added after it here.
static constexpr pci_line aer[] = {
    text("\n  Advanced Error Reporting Register\n"),
    value(4, 0, 32, "    Uncorrectable Error Status register: 0x%08x\n"),
    UNCORRECTABLE(4),
    value(8, 0, 32, "    Uncorrectable Error Mask register: 0x%08x\n"),
    UNCORRECTABLE(8),
    value(12, 0, 32, "    Uncorrectable Error Severity register: 0x%08x\n"),
    UNCORRECTABLE(12),
    value(16, 0, 32, "    Correctable Error Status register: 0x%08x\n"),
    CORRECTABLE(16),
    value(20, 0, 32, "    Correctable Error Mask register: 0x%08x\n"),
    CORRECTABLE(20),
    value(24, 0, 32, "    Advanced Error Capabilities and Control register: 0x%08x\n"),
    value(24, 0, 5, "      First Error Pointer: 0x%04x\n"),
    flag(24, 5, "ECRC Generation Capable"),
    flag(24, 6, "ECRC Generation Enable"),
    flag(24, 7, "ECRC Check Capable"),
    flag(24, 8, "ECRC Check Enable"),
    flag(24, 9, "Multiple Header Recording Capable"),
    flag(24, 10, "Multiple Header Recording Enable"),
    flag(24, 12, "Completion Timeout Prefix/Header Log Capable"),
    flag(24, 11, "TLP Prefix Log Present"),
    text("    Header Log register:\n"),
};
// Offsets still count from the start of the capability, not from the first root register, so this
// table is printed with the same base as aer.
static constexpr pci_line aer_root[] = {
    value(44, 0, 32, "    Root Error Command register: 0x%08x\n"),
    flag(44, 0, "Correctable Error Reporting Enable"),
    flag(44, 1, "Non-Fatal Error Reporting Enable"),
    flag(44, 2, "Fatal Error Reporting Enable"),
    value(48, 0, 32, "    Root Error Status register: 0x%08x\n"),
    flag(48, 0, "ERR_COR Received"),
    flag(48, 1, "Multiple ERR_COR Received"),
    flag(48, 2, "ERR_FATAL/NONFATAL_ERR Received"),
    flag(48, 3, "Multiple ERR_FATAL/NONFATAL_ERR Received"),
    flag(48, 4, "First Uncorrectable Fatal"),
    flag(48, 5, "Non-Fatal Error Messages Received"),
    flag(48, 6, "Fatal Error Messages Received"),
    value(48, 27, 5, "      Advanced Error Interrupt Message Number: 0x%02x\n"),
    value(52, 0, 32, "    Error Source Identification register: 0x%08x\n"),
    value(52, 0, 16, "      Correctable Source ID: 0x%04x\n"),
    value(52, 16, 16, "      ERR_FATAL/NONFATAL Source ID: 0x%04x\n"),
};
// The four prefix words stay at 56 to 68 even when the root registers before them are not printed.
static constexpr pci_line aer_prefixes[] = {
    value(56, 0, 32, "    TLP Prefix Log register: 0x%08x\n"),
    value(60, 0, 32, "    TLP Prefix Log register: 0x%08x\n"),
    value(64, 0, 32, "    TLP Prefix Log register: 0x%08x\n"),
    value(68, 0, 32, "    TLP Prefix Log register: 0x%08x\n"),
};

// Prints the common registers, then the header log, then the two optional groups, which keeps the
// output in order of offset. Each optional group has its own condition, so either can appear
// without the other.
void pci_conf_print_aer_cap(const pci_snapshot *regs, unsigned at)
{
    const pci_port type = pci_snapshot_port(regs);
    pci_print_lines(regs, at, aer);
    // The header log is the four words from 28 up to, but not including, 44. The end is clamped so
    // that a capability placed near the end of configuration space does not ask for registers
    // beyond it. The braces give both arguments of min the type unsigned.
    pci_conf_print_regs(regs, at + 28, min(at + 44, unsigned{PCI_SPACE_SIZE}));
    // The root error registers are printed only for root ports and event collectors; for other
    // types these offsets are left out rather than shown as if they had a meaning.
    if (type == PCI_PORT_ROOT || type == PCI_PORT_EVENT_COLLECTOR)
        pci_print_lines(regs, at, aer_root);
    // Bit 11 is the one the aer table prints as TLP Prefix Log Present; without it the log words
    // hold nothing to show.
    if (regs->at(at + 24) >> 11 & 1)
        pci_print_lines(regs, at, aer_prefixes);
}

/* Who is served in each phase of a weighted round. Tables are counted in 16 bytes. */
static void print_arbitration(const pci_snapshot *regs, unsigned table, unsigned select,
                              unsigned entry_bits, const char *prefix, const char *what)
{
    // Indexed by the arbitration select field, giving the number of phases in that scheme. Both
    // callers mask the field to three bits, so eight entries cover every index; a scheme with 0
    // phases prints just the heading.
    static constexpr unsigned arb_phases[] = {0, 32, 64, 128, 128, 256, 0, 0};
    printf("%s    %s Arbitration Table:\n", prefix, what);
    for (unsigned i = 0; i < arb_phases[select]; i++) {
        // Entries are packed from the low end of each 32-bit word. With 4-bit entries, phase 9
        // starts at bit 36, which is the word at table + 4, shifted right by 4. Entry sizes are 1,
        // 2, 4 or 8 bits, all divisors of 32, so an entry never crosses into the next word.
        const unsigned bit = i * entry_bits, at = table + bit / 32 * 4;
        // The table offset comes from the device and may point past the end of configuration
        // space, so the address is checked before every read.
        if (at >= PCI_SPACE_SIZE)
            return;
        printf("%s      Phase[%d]: 0x%x\n", prefix, int(i),
               unsigned(regs->at(at) >> bit % 32 & ((1u << entry_bits) - 1)));
    }
}

static constexpr const char *vc_clocks[] = {"100ns", "unknown", "unknown", "unknown"};
// Registers that exist once for the whole port. Control and status share the word at 12, control
// in the lower half and status in the upper.
static constexpr pci_line vc_port[] = {
    text("\n  Virtual Channel Register\n"),
    value(4, 0, 32, "    Port VC Capability register 1: 0x%08x\n"),
    value(4, 0, 3, "      Extended VC Count: %d\n"),
    value(4, 4, 3, "      Low Priority Extended VC Count: %u\n"),
    choice(4, 8, "      Reference Clock: %s\n", vc_clocks),
    shifted(4, 10, 2, "      Port Arbitration Table Entry Size: %dbit\n", 1),
    value(8, 0, 32, "    Port VC Capability register 2: 0x%08x\n"),
    flag(8, 0, "Hardware fixed arbitration scheme"),
    flag(8, 1, "WRR arbitration with 32 phases"),
    flag(8, 2, "WRR arbitration with 64 phases"),
    flag(8, 3, "WRR arbitration with 128 phases"),
    value(8, 24, 8, "      VC Arbitration Table Offset: 0x%x\n"),
    value(12, 0, 16, "    Port VC Control register: 0x%04x\n"),
    value(12, 1, 3, "      VC Arbitration Select: 0x%x\n"),
    value(12, 16, 16, "    Port VC Status register: 0x%04x\n"),
    flag(12, 16, "VC Arbitration Table Status"),
};
// Offsets here count from the start of one 12-byte resource block, not from the capability, so the
// same table is printed once for each channel. The extra spaces in the flag names indent them
// below the port's own flags.
static constexpr pci_line vc_resource[] = {
    value(0, 0, 32, "      VC Resource Capability Register: 0x%08x\n"),
    flag(0, 0, "  Non-configurable Hardware fixed arbitration scheme"),
    flag(0, 1, "  WRR arbitration with 32 phases"),
    flag(0, 2, "  WRR arbitration with 64 phases"),
    flag(0, 3, "  WRR arbitration with 128 phases"),
    flag(0, 4, "  Time-based WRR arbitration with 128 phases"),
    flag(0, 5, "  WRR arbitration with 256 phases"),
    flag(0, 14, "  Advanced Packet Switching"),
    flag(0, 15, "  Reject Snoop Transaction"),
    value(0, 16, 7, "        Maximum Time Slots: %d\n", 1),
    value(0, 24, 8, "        Port Arbitration Table offset: 0x%02x\n"),
    value(4, 0, 32, "      VC Resource Control Register: 0x%08x\n"),
    value(4, 0, 8, "        TC/VC Map: 0x%02x\n"),
    value(4, 17, 3, "        Port Arbitration Select: 0x%x\n"),
    value(4, 24, 3, "        VC ID: %d\n"),
    flag(4, 31, "  VC Enable"),
    value(8, 16, 16, "      VC Resource Status Register: 0x%08x\n"),
    flag(8, 16, "  Port Arbitration Table Status"),
    flag(8, 17, "  VC Negotiation Pending"),
};

// Prints the port registers and their arbitration table, then one resource block for each channel,
// each followed by its own port arbitration table if it has one.
void pci_conf_print_vc_cap(const pci_snapshot *regs, unsigned at)
{
    const std::uint32_t port = regs->at(at + 4);
    // The table offset is in units of 16 bytes from the start of the capability: a value of 4
    // means at + 64. The select value is the index into arb_phases.
    const unsigned table = regs->at(at + 8) >> 24, select = regs->at(at + 12) >> 1 & 7;

    pci_print_lines(regs, at, vc_port);
    // A zero offset means there is no table, and following it would decode the capability's own
    // header as phases. A zero select is the fixed scheme, which has no phases; without this test
    // its heading would be printed over an empty list. VC entries are 4 bits wide.
    if (table && select)
        print_arbitration(regs, at + 16 * table, select, 4, "", "VC");
    // The field counts the channels beyond the first, so the loop includes its upper bound: a
    // count of 0 still prints VC 0, and 7 prints eight channels.
    for (unsigned n = 0; n <= (port & 7); n++) {
        // Resource blocks start after the 16 bytes of header and port registers, 12 bytes apart,
        // so VC 2 is at + 40.
        const unsigned resource = at + 16 + 12 * n;
        if (resource >= PCI_SPACE_SIZE)
            return;
        printf("    VC number %d\n", int(n));
        pci_print_lines(regs, resource, vc_resource);
        const unsigned ports = regs->at(resource) >> 24, scheme = regs->at(resource + 4) >> 17 & 7;
        // The entry size is stored as a power of two in bits 10 and 11 of the port capability: 0
        // gives 1 bit, 2 gives 4 bits, 3 gives 8 bits. It belongs to the port, so all channels
        // share it. The table offset again counts from the capability, not from the resource
        // block.
        if (ports && scheme)
            print_arbitration(regs, at + 16 * ports, scheme, 1u << (port >> 10 & 3), "  ", "Port");
    }
}

// The 64-bit number is printed from its most significant byte down, so the upper word at offset 8
// comes before the lower word at 4. The entries together form a single output line, and only the
// last one ends it.
void pci_conf_print_sernum_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line lines[] = {
        text("\n  Device Serial Number Register\n"),
        value(8, 24, 8, "    Serial Number: %02x"),
        value(8, 16, 8, "-%02x"),
        value(8, 8, 8, "-%02x"),
        value(8, 0, 8, "-%02x"),
        value(4, 24, 8, "-%02x"),
        value(4, 16, 8, "-%02x"),
        value(4, 8, 8, "-%02x"),
        value(4, 0, 8, "-%02x\n"),
    };
    pci_print_lines(regs, at, lines);
}

void pci_conf_print_pwrbdgt_cap(const pci_snapshot *regs, unsigned at)
{
    // The type field runs from bit 15 up to the rail field at bit 18, so its three bits need
    // exactly eight names. Values without a meaning keep an "Unknown" entry, since removing one
    // would shift the names after it.
    static constexpr const char *types[] = {"PME Aux",
                                            "Auxilary",
                                            "Idle",
                                            "Sustained",
                                            "Sustained (Emergency Power Reduction)",
                                            "Maximum (Emergency Power Reduction)",
                                            "Unknown",
                                            "Maximum"};
    static constexpr const char *rails[] = {"Power(12V)", "Power(3.3V)", "Power(1.5V or 1.8V)",
                                            "Unknown",    "Unknown",     "Unknown",
                                            "Unknown",    "Thermal"};
    // Base power takes ten bits, the eight of value and two of scale that
    // pci_conf_print_pcie_power expects in one argument. The data register describes one operating
    // condition, the one the data select register picked when the snapshot was taken.
    static constexpr pci_line lines[] = {
        text("\n  Power Budgeting\n"),
        value(4, 0, 32, "    Data Select register: 0x%08x\n"),
        value(8, 0, 32, "    Data register: 0x%08x\n"),
        shown(8, 0, 10, "      Base Power: ", pci_conf_print_pcie_power),
        value(8, 10, 3, "      PM Sub State: 0x%x\n"),
        value(8, 13, 2, "      PM State: D%u\n"),
        choice(8, 15, "      Type: %s\n", types),
        choice(8, 18, "      Power Rail: %s\n", rails),
        value(12, 0, 32, "    Power Budget Capability register: 0x%08x\n"),
        flag(12, 0, "System Allocated"),
    };
    pci_print_lines(regs, at, lines);
}

// The field is four bits wide but only three values have names, so the index is checked before the
// lookup.
static void print_element_type(std::uint32_t type)
{
    static constexpr const char *types[] = {"Configuration Space Element",
                                            "System Egress Port or internal sink (memory)",
                                            "Internal Root Complex Link"};
    printf("%s\n", type < std::size(types) ? types[type] : "Unknown");
}

/* The address of a configuration space. `N` is how many bits the bus has, above the device's. */
static void print_link_space(std::uint32_t low, std::uint32_t high)
{
    // N is three bits wide and cannot hold 8, so 0 stands for a full 8-bit bus number. The raw N
    // is printed below, while the decoding uses bus_bits.
    const unsigned n = low & 7, bus_bits = n ? n : 8;
    printf("      Configuration Space Low Register: 0x%08x\n", unsigned(low));
    printf("      Configuration Space High Register: 0x%08x\n", unsigned(high));
    printf("        N: %u\n", n);
    printf("        Func: %u\n", unsigned(low >> 12 & 7));
    printf("        Dev: %u\n", unsigned(low >> 15 & 0x1f));
    // Function, device and bus lie above the 4 KB each function has, at bits 12, 15 and 20. With N
    // = 0, a low word of 0xe0518000 gives function 0, device 3, bus 5 and base 0xe0000000.
    printf("        Bus: %u\n", unsigned(low >> 20 & ((1u << bus_bits) - 1)));
    // Clears everything below the end of the bus number, 28 bits when bus_bits is 8. The mask is
    // built from a 64-bit one so that its complement keeps the upper address word; a 32-bit mask
    // would clear it.
    printf("        Configuration Space Base Address: 0x%016llx\n",
           join(high, low) & ~((1ull << (20 + bus_bits)) - 1));
}

// Prints the element's own description, then its link entries. Bit 1 of an entry decides whether
// its address words are read as a configuration space or as a plain memory address.
void pci_conf_print_rclink_dcl_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line element[] = {
        text("\n  Root Complex Link Declaration\n"),
        value(4, 0, 32, "    Element Self Description Register: 0x%08x\n"),
        shown(4, 0, 4, "      Element Type: ", print_element_type),
        value(4, 8, 8, "      Number of Link Entries: %u\n"),
        value(4, 16, 8, "      Component ID: %u\n"),
        value(4, 24, 8, "      Port Number: %u\n"),
    };
    static constexpr const char *link_types[] = {"Memory-Mapped Space", "Configuration Space"};
    // The link and mapped tables have offsets relative to one link entry, so they are printed with
    // the entry as base.
    static constexpr pci_line link[] = {
        value(0, 0, 32, "      Link Description Register: 0x%08x\n"),
        flag(0, 0, "  Link Valid"),
        choice(0, 1, "        Link Type: %s\n", link_types),
        flag(0, 2, "  Associated RCRB Header"),
        value(0, 16, 8, "        Target Component ID: %u\n"),
        value(0, 24, 8, "        Target Port Number: %u\n"),
    };
    static constexpr pci_line mapped[] = {
        value(8, 0, 32, "      Link Address Low Register: 0x%08x\n"),
        value(12, 0, 32, "      Link Address High Register: 0x%08x\n"),
    };
    const unsigned count = regs->at(at + 4) >> 8 & 0xff;

    pci_print_lines(regs, at, element);
    // Entries are 16 bytes each and the first follows 16 bytes of header, so counting from 1 makes
    // at + 16 * i the address directly. A count of 0 prints none. The count can reach 255, or 4080
    // bytes, hence the check against the end of the space.
    for (unsigned i = 1; i <= count && at + 16 * i < PCI_SPACE_SIZE; i++) {
        const unsigned entry = at + 16 * i;
        printf("    Link Entry %d:\n", int(i));
        pci_print_lines(regs, entry, link);
        if (regs->at(entry) & 2)
            print_link_space(regs->at(entry + 8), regs->at(entry + 12));
        else
            pci_print_lines(regs, entry, mapped);
    }
}

void pci_conf_print_rcec_assoc_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line devices[] = {
        text("\n  Root Complex Event Collector Association\n"),
        value(4, 0, 32, "    Association Bitmap for Root Complex Integrated Devices: 0x%08x\n"),
    };
    static constexpr pci_line buses[] = {
        value(8, 0, 32, "    RCEC Associated Bus Numbers register: 0x%08x\n"),
        value(8, 8, 8, "      RCEC Next Bus: %u\n"),
        value(8, 16, 8, "      RCEC Last Bus: %u\n"),
    };
    pci_print_lines(regs, at, devices);
    // Bits 16 to 19 of the capability header are its version. The bus number register came with
    // version 2, so for version 1 the word at offset 8 is not part of this capability.
    if ((regs->at(at) >> 16 & 0xf) >= 2)
        pci_print_lines(regs, at, buses);
}

void pci_conf_print_acs_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line lines[] = {
        text("\n  Access Control Services\n"),
        value(4, 0, 16, "    ACS Capability register: 0x%08x\n"),
        flag(4, 0, "ACS Source Validation"),
        flag(4, 1, "ACS Transaction Blocking"),
        flag(4, 2, "ACS P2P Request Redirect"),
        flag(4, 3, "ACS P2P Completion Redirect"),
        flag(4, 4, "ACS Upstream Forwarding"),
        flag(4, 5, "ACS Egress Control"),
        flag(4, 6, "ACS Direct Translated P2P"),
        value(4, 8, 8, "      Egress Control Vector Size: %u\n"),
        value(4, 16, 16, "    ACS Control register: 0x%08x\n"),
        flag(4, 16, "ACS Source Validation Enable"),
        flag(4, 17, "ACS Transaction Blocking Enable"),
        flag(4, 18, "ACS P2P Request Redirect Enable"),
        flag(4, 19, "ACS P2P Completion Redirect Enable"),
        flag(4, 20, "ACS Upstream Forwarding Enable"),
        flag(4, 21, "ACS Egress Control Enable"),
        flag(4, 22, "ACS Direct Translated P2P Enable"),
    };
    const std::uint32_t capability = regs->at(at + 4);
    // A vector size of 0 means 256 bits, which the eight-bit field cannot express. The table
    // prints the field as it stands, so the output can show size 0 above a full vector.
    const unsigned field = capability >> 8 & 0xff, bits = field ? field : 256;

    pci_print_lines(regs, at, lines);
    // Bit 5 is the egress control capability; the vector is present only with it.
    if (!(capability & 0x20))
        return;
    // Steps through the vector a word at a time; bit / 8 turns the bit number into a byte offset.
    // For 40 bits it prints [31..0] from at + 8 and [39..32] from at + 12, where min keeps the
    // last range from claiming bits up to 63.
    for (unsigned bit = 0; bit < bits && at + 8 + bit / 8 < PCI_SPACE_SIZE; bit += 32)
        printf("    Egress Control Vector [%u..%u]: 0x%08x\n", min(bit + 31, bits - 1), bit,
               unsigned(regs->at(at + 8 + bit / 8)));
}

void pci_conf_print_ari_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line lines[] = {
        text("\n  Alternative Routing-ID Interpretation Register\n"),
        value(4, 0, 16, "    Capability register: 0x%08x\n"),
        flag(4, 0, "MVFC Function Groups Capability"),
        flag(4, 1, "ACS Function Groups Capability"),
        value(4, 8, 8, "      Next Function Number: %u\n"),
        value(4, 16, 16, "    Control register: 0x%08x\n"),
        flag(4, 16, "MVFC Function Groups Enable"),
        flag(4, 17, "ACS Function Groups Enable"),
        value(4, 20, 3, "      Function Group: %u\n"),
    };
    pci_print_lines(regs, at, lines);
}

// The field has five bits, so a depth of 32 is stored as 0.
static void print_queue_depth(std::uint32_t depth)
{
    printf("%u\n", depth ? unsigned(depth) : 32);
}

void pci_conf_print_ats_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line lines[] = {
        text("\n  Address Translation Services\n"),
        value(4, 0, 16, "    Capability register: 0x%04x\n"),
        shown(4, 0, 5, "      Invalidate Queue Depth: ", print_queue_depth),
        flag(4, 5, "Page Aligned Request"),
        flag(4, 6, "Global Invalidate"),
        flag(4, 7, "Relaxed Ordering"),
        value(4, 16, 16, "    Control register: 0x%04x\n"),
        value(4, 16, 5, "      Smallest Translation Unit: %u\n"),
        flag(4, 31, "Enable"),
    };
    pci_print_lines(regs, at, lines);
}

// Bit i stands for pages of 4096 << i bytes: bit 0 is 4 KB, bit 4 is 64 KB. Bit 31 needs 44 bits,
// so the shift is done in 64. The first separator is the space missing after the label in the
// table; if no bit is set, only the newline is printed.
static void print_page_sizes(std::uint32_t sizes)
{
    const char *separator = " ";
    for (unsigned i = 0; i < 32; i++) {
        if (sizes >> i & 1) {
            print_size(separator, std::uint64_t{4096} << i);
            separator = ", ";
        }
    }
    printf("\n");
}

static void print_page_size(std::uint32_t size)
{
    // The system page size is chosen by a single set bit, and size & -size isolates the lowest
    // one, so if several are set the smallest page is shown. A value of 0x10 gives 4096 * 16, or
    // 64 KB. Zero selects no size and is caught first, as it would otherwise print as 0 bytes.
    if (size == 0)
        printf("unknown");
    else
        print_size("", std::uint64_t{4096} * (size & -size));
    printf("\n");
}

// The three-bit field can hold 6 and 7, but the BARs end at 5. Both formats take the same single
// int.
static void print_migration_bar(std::uint32_t bar)
{
    printf(bar <= 5 ? "BAR%d\n" : "unknown BAR (%d)\n", int(bar));
}

void pci_conf_print_sriov_cap(const pci_snapshot *regs, unsigned at)
{
    // Offsets name 32-bit words, so a 16-bit register in the upper half is written as bit 16 of
    // its word: TotalVFs, at byte 14, is value(12, 16, 16). The word at 60 packs two fields, with
    // the BAR number in the low three bits and the offset in the other 29.
    static constexpr pci_line lines[] = {
        text("\n  Single Root IO Virtualization Register\n"),
        value(4, 0, 32, "    Capabilities register: 0x%08x\n"),
        flag(4, 0, "VF Migration Capable"),
        flag(4, 1, "ARI Capable Hierarchy Preserved"),
        value(4, 21, 11, "      VF Migration Interrupt Message Number: 0x%03x\n"),
        value(8, 0, 16, "    Control register: 0x%04x\n"),
        flag(8, 0, "VF Enable"),
        flag(8, 1, "VF Migration Enable"),
        flag(8, 2, "VF Migration Interrupt Enable"),
        flag(8, 3, "VF Memory Space Enable"),
        flag(8, 4, "ARI Capable Hierarchy"),
        value(8, 16, 16, "    Status register: 0x%04x\n"),
        flag(8, 16, "VF Migration Status"),
        value(12, 0, 16, "    InitialVFs register: 0x%04x\n"),
        value(12, 16, 16, "    TotalVFs register: 0x%04x\n"),
        value(16, 0, 16, "    NumVFs register: 0x%04x\n"),
        value(16, 16, 16, "    Function Dependency Link register: 0x%04x\n"),
        value(20, 0, 16, "    First VF Offset register: 0x%04x\n"),
        value(20, 16, 16, "    VF Stride register: 0x%04x\n"),
        value(24, 16, 16, "    Device ID: 0x%04x\n"),
        value(28, 0, 32, "    Supported Page Sizes register: 0x%08x\n"),
        shown(28, 0, 32, "      Supported Page Size:", print_page_sizes),
        value(32, 0, 32, "    System Page Sizes register: 0x%08x\n"),
        shown(32, 0, 32, "      Page Size: ", print_page_size),
        value(36, 0, 32, "    VF BAR0 register: 0x%08x\n"),
        value(40, 0, 32, "    VF BAR1 register: 0x%08x\n"),
        value(44, 0, 32, "    VF BAR2 register: 0x%08x\n"),
        value(48, 0, 32, "    VF BAR3 register: 0x%08x\n"),
        value(52, 0, 32, "    VF BAR4 register: 0x%08x\n"),
        value(56, 0, 32, "    VF BAR5 register: 0x%08x\n"),
        value(60, 0, 32, "    VF Migration State Array Offset register: 0x%08x\n"),
        placed(60, 3, 29, "      VF Migration State Offset: 0x%08x\n"),
        shown(60, 0, 3, "      VF Migration State BIR: ", print_migration_bar),
    };
    pci_print_lines(regs, at, lines);
}

void pci_conf_print_resizbar_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr std::uint64_t MEGABYTE = 1 << 20;
    // Only the first control register is read for the number of BARs, before the loop, so the
    // count does not depend on what later entries hold.
    const unsigned count = regs->at(at + 8) >> 5 & 7;

    printf("\n  Resizable BAR\n");
    printf("    Number of Resizable BARs: ");
    // The three-bit field can say 7, but a function has at most six BARs. The message completes
    // the line begun above, and no entry is decoded from a count known to be wrong.
    if (count > 6)
        return printf("incorrect (%u)\n", count);
    printf("%u\n", count);
    // Each BAR has a capability word and a control word, 8 bytes per pair, the first pair at + 4
    // and + 8. The bound tests the control word, the higher of the two.
    for (unsigned n = 0; n < count && at + 8 + 8 * n < PCI_SPACE_SIZE; n++) {
        const std::uint32_t sizes = regs->at(at + 4 + 8 * n), control = regs->at(at + 8 + 8 * n);
        printf("    Capability register(%u): 0x%08x\n", n, unsigned(sizes));
        // Bits 4 to 23 are the sizes decoded here. With none of them set there is nothing to list,
        // and the control register is left out as well.
        if (!(sizes & 0x00fffff0))
            continue;
        printf("      Acceptable BAR sizes:");
        // Bit 4 is 1 MB and each higher bit doubles it, up to 512 GB at bit 23; MEGABYTE is 64
        // bits wide so that the larger shifts fit.
        for (unsigned i = 4; i <= 23; i++)
            if (sizes >> i & 1)
                print_size(" ", MEGABYTE << (i - 4));
        printf("\n");
        printf("    Control register(%u): 0x%08x\n", n, unsigned(control));
        printf("      BAR Index: %u\n", unsigned(control & 7));
        // The control register stores the exponent itself, not a bit mask and without the offset
        // of 4 used above: 0 is 1 MB and 8 is 256 MB.
        print_size("      BAR Size: ", MEGABYTE << (control >> 8 & 0x1f));
        printf("\n");
    }
}
