/* Extended capabilities that are about the link, about power, and about who may ask for what. */
#include "dev/pci/print/express.h"
#include "dev/pci/print/printers.h"
#include "kern/base/printf.h"

using namespace pci_lines;

// Turns extended capabilities from a saved copy of a function's configuration space into indented
// text. A printer gets the snapshot and the offset of its capability, describes the registers in
// constexpr tables of pci_line entries, and passes those to pci_print_lines, where entry offsets
// count from the start of the capability. What a table cannot hold, such as a computed size or a
// per-lane array, is read with regs->at and printed between or after the tables, so the order of
// calls is the order of the output. Array loops also stop at PCI_SPACE_SIZE, and nothing is kept
// between calls.
void pci_conf_print_multicast_cap(const pci_snapshot *regs, unsigned at)
{
    // Ends after the group count because the window size, which belongs next in the output, needs
    // a computed shift and may be left out altogether.
    static constexpr pci_line groups[] = {
        text("\n  Multicast\n"),
        value(4, 0, 16, "    Capability Register: 0x%04x\n"),
        value(4, 0, 6, "      Max Group: %u\n", 1),
    };
    // The 64-bit base address takes two entries: the upper word prints without a newline, then
    // bits 12 to 31 of the lower word follow as five digits and a literal 000. That makes 8 + 5 +
    // 3 = 16 digits and keeps the index position in bits 0 to 5 out of the address. The two
    // entries must stay adjacent and in this order.
    static constexpr pci_line registers[] = {
        flag(4, 15, "ECRC Regeneration Supported"),
        value(4, 16, 16, "    Control Register: 0x%04x\n"),
        value(4, 16, 6, "      Num Group: %u\n", 1),
        flag(4, 31, "Enable"),
        value(8, 0, 32, "    Base Address Register 0: 0x%08x\n"),
        value(12, 0, 32, "    Base Address Register 1: 0x%08x\n"),
        value(8, 0, 6, "      Index Position: %u\n"),
        value(12, 0, 32, "      Base Address: 0x%08x"),
        value(8, 12, 20, "%05x000\n"),
        value(16, 0, 32, "    Receive Register 0: 0x%08x\n"),
        value(20, 0, 32, "    Receive Register 1: 0x%08x\n"),
        value(24, 0, 32, "    Block All Register 0: 0x%08x\n"),
        value(28, 0, 32, "    Block All Register 1: 0x%08x\n"),
        value(32, 0, 32, "    Block Untranslated Register 0: 0x%08x\n"),
        value(36, 0, 32, "    Block Untranslated Register 1: 0x%08x\n"),
        value(40, 0, 32, "    Overlay BAR 0: 0x%08x\n"),
        value(44, 0, 32, "    Overlay BAR 1: 0x%08x\n"),
    };
    // Bits 8 to 13 hold an exponent plus one, with 0 meaning that no size is requested.
    const unsigned window = regs->at(at + 4) >> 8 & 0x3f;
    const std::uint32_t overlay = regs->at(at + 40);

    pci_print_lines(regs, at, groups);
    // Zero has to be skipped, because window - 1 would wrap round to a huge shift count. A field
    // of 21 gives 1 << 20 = 1048576; the largest field, 63, shifts by 62 and still fits a signed
    // 64-bit number.
    if (window)
        printf("      Window Size Requested: %lld\n", 1ll << (window - 1));
    pci_print_lines(regs, at, registers);
    // Size and address share this word: the low six bits are the size, so they are cleared before
    // the BAR is printed below. Sizes 0 to 5 count as off, and 6 is the first that prints as a
    // number.
    if ((overlay & 0x3f) < 6)
        printf("      Overlay Size: off\n");
    else
        printf("      Overlay Size: %d\n", int(overlay & 0x3f));
    printf("      Overlay BAR: 0x%08x%08x\n", unsigned(regs->at(at + 44)),
           unsigned(overlay & ~0x3fu));
}

void pci_conf_print_page_req_cap(const pci_snapshot *regs, unsigned at)
{
    // Control and status are the two halves of the word at offset 4, so status bit n appears here
    // as bit 16 + n: Stopped is status bit 8 and is listed as 24.
    static constexpr pci_line lines[] = {
        text("\n  Page Request\n"),
        value(4, 0, 16, "    Control Register: 0x%04x\n"),
        flag(4, 0, "Enable"),
        flag(4, 1, "Reset"),
        value(4, 16, 16, "    Status Register: 0x%04x\n"),
        flag(4, 16, "Response Failure"),
        flag(4, 17, "Unexpected Page Request Group Index"),
        flag(4, 24, "Stopped"),
        flag(4, 31, "PRG Response PASID Required"),
        value(8, 0, 32, "    Outstanding Page Request Capacity: %u\n"),
        value(12, 0, 32, "    Outstanding Page Request Allocation: %u\n"),
    };
    pci_print_lines(regs, at, lines);
}

void pci_conf_print_dpa_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr const char *units[] = {"1ms", "10ms", "100ms", "reserved"};
    static constexpr const char *scales[] = {"10.0x", "1.0x", "0.1x", "0.01x"};
    static constexpr pci_line lines[] = {
        text("\n  Dynamic Power Allocation\n"),
        value(4, 0, 32, "    Capability register: 0x%08x\n"),
        value(4, 0, 5, "      Substate Max: %u\n"),
        choice(4, 8, "      Transition Latency Unit: %s\n", units),
        choice(4, 12, "      Power Allocation Scale: %s\n", scales),
        value(4, 16, 8, "      Transition Latency Value 0: %u\n"),
        value(4, 24, 8, "      Transition Latency Value 1: %u\n"),
        value(8, 0, 32, "    Latency Indicator register: 0x%08x\n"),
        value(12, 0, 16, "    Status register: 0x%04x\n"),
        value(12, 0, 5, "      Substate Status: 0x%02x\n"),
        flag(12, 8, "Substate Control Enabled"),
        value(12, 16, 16, "    Control register: 0x%04x\n"),
        value(12, 16, 5, "      Substate Control: 0x%02x\n"),
    };
    pci_print_lines(regs, at, lines);
    // The maximum is the highest index and not a count, hence the <=: a field of 3 prints
    // registers 0 to 3. Registers are one byte wide, so i = 5 reads through offset 21 and shifts
    // by 8 to reach byte 1 of the word at offset 20. This relies on at() returning the aligned
    // word around an offset and on the capability starting at a multiple of 4.
    for (unsigned i = 0; i <= (regs->at(at + 4) & 0x1f) && at + 16 + i < PCI_SPACE_SIZE; i++)
        printf("    Substate Power Allocation register %d: 0x%02x\n", int(i),
               unsigned(regs->at(at + 16 + i) >> 8 * (i % 4) & 0xff));
}

void pci_conf_print_tph_req_cap(const pci_snapshot *regs, unsigned at)
{
    // Must keep matching the position of its string in places, since the location field is decoded
    // twice: by the table for its name and by hand for the table size.
    static constexpr unsigned IN_CAPABILITY = 1;
    static constexpr const char *places[] = {"Not Present",
                                             "in the TPH Requester Capability Structure",
                                             "in the MSI-X Table", "Unknown"};
    static constexpr const char *modes[] = {
        "No ST Mode",       "Interrupt Vector Mode", "Device Specific Mode", "(reserved value)",
        "(reserved value)", "(reserved value)",      "(reserved value)",     "(reserved value)"};
    static constexpr const char *permitted[] = {"Not permitted", "TPH and not Extended TPH",
                                                "(reserved value)", "TPH and Extended TPH"};
    static constexpr pci_line capability[] = {
        text("\n  TPH Requester Extended Capability\n"),
        value(4, 0, 32, "    TPH Requester Capabililty register: 0x%08x\n"),
        flag(4, 0, "No ST Mode Supported"),
        flag(4, 1, "Interrupt Vector Mode Supported"),
        flag(4, 2, "Device Specific Mode Supported"),
        flag(4, 8, "Extend TPH Requester Supported"),
        choice(4, 9, "      ST Table Location: %s\n", places),
    };
    // Kept apart from the capability entries so that the ST table size can be printed with the
    // register it comes from.
    static constexpr pci_line control[] = {
        value(8, 0, 32, "    TPH Requester Control register: 0x%08x\n"),
        choice(8, 0, "      ST Mode Select: %s\n", modes),
        choice(8, 8, "      TPH Requester Enable: %s\n", permitted),
    };
    const std::uint32_t word = regs->at(at + 4);
    // The size field holds the number of entries minus one, so 0 stands for one entry and 0x7ff
    // for 2048. For the other locations size is 0, which drops both the size line and the loop at
    // the end, as there are then no entries to read from offset 12 on.
    const unsigned size = (word >> 9 & 3) == IN_CAPABILITY ? (word >> 16 & 0x7ff) + 1 : 0;

    pci_print_lines(regs, at, capability);
    if (size)
        printf("      ST Table Size: %d\n", int(size));
    pci_print_lines(regs, at, control);
    // Entries are 16 bits wide, two to a word. Entry 3 reads through offset 18, which lies in the
    // word at offset 16, and shifts by 16 to take its upper half.
    for (unsigned i = 0; i < size && at + 12 + 2 * i < PCI_SPACE_SIZE; i++)
        printf("    TPH ST Table Entry (%d): 0x%04x\n", int(i),
               unsigned(regs->at(at + 12 + 2 * i) >> 16 * (i % 2) & 0xffff));
}

/* Ten bits of value, times 32 for each step of the scale above them. */
static void print_nanoseconds(std::uint32_t field)
{
    // Bits 0 to 9 are the value and bits 10 to 12 the scale, worth five bits of shift a step. A
    // field of 0x1003 has value 3 and scale 4, so it prints 3 << 20 = 3145728ns. The cast must
    // come before the shift: scale 7 shifts by 35, which 32 bits cannot hold.
    printf("%lluns\n", static_cast<unsigned long long>(field & 0x3ff) << 5 * (field >> 10 & 7));
}

void pci_conf_print_ltr_cap(const pci_snapshot *regs, unsigned at)
{
    // The raw registers are shown in all 16 bits, but 13 go to print_nanoseconds, which is the ten
    // bits of value and three of scale that it splits.
    static constexpr pci_line lines[] = {
        text("\n  Latency Tolerance Reporting\n"),
        value(4, 0, 16, "    Max Snoop Latency Register: 0x%04x\n"),
        shown(4, 0, 13, "      Max Snoop Latency: ", print_nanoseconds),
        value(4, 16, 16, "    Max No-Snoop Latency Register: 0x%04x\n"),
        shown(4, 16, 13, "      Max No-Snoop Latency: ", print_nanoseconds),
    };
    pci_print_lines(regs, at, lines);
}

void pci_conf_print_sec_pcie_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line lines[] = {
        text("\n  Secondary PCI Express Register\n"),
        value(4, 0, 32, "    Link Control 3 register: 0x%08x\n"),
        flag(4, 0, "Perform Equalization"),
        flag(4, 1, "Link Equalization Request Interrupt Enable"),
        shown(4, 9, 7,
              "      Enable Lower SKP OS Generation Vector:", pci_print_pcie_linkspeedvector),
        value(8, 0, 32, "    Lane Error Status register: 0x%08x\n"),
    };
    // These offsets are 0 because pci_print_fields is given a single value and not the snapshot;
    // the bit positions count within one lane's 16-bit control register.
    static constexpr pci_line lane[] = {
        value(0, 0, 4, "      Downstream Port Transmit Preset: 0x%x\n"),
        value(0, 4, 3, "      Downstream Port Receive Hint: 0x%x\n"),
        value(0, 8, 4, "      Upstream Port Transmit Preset: 0x%x\n"),
        value(0, 12, 3, "      Upstream Port Receive Hint: 0x%x\n"),
    };
    pci_print_lines(regs, at, lines);
    const unsigned lanes = pci_snapshot_lanes(regs);
    // The number of lanes comes from elsewhere in the snapshot, so the second condition is needed
    // to keep a capability near the end of the space from being read past it. With no lanes the
    // loop prints nothing.
    for (unsigned i = 0; i < lanes && at + 12 + 2 * i < PCI_SPACE_SIZE; i++) {
        // Masked to 16 bits because the whole register is printed in hex below; an even lane would
        // otherwise bring its neighbour's bits along.
        const unsigned control = regs->at(at + 12 + 2 * i) >> 16 * (i % 2) & 0xffff;
        printf("    Equalization Control Register (Link %d): 0x%04x\n", int(i), control);
        pci_print_fields(control, lane);
    }
}

static void print_largest(std::uint32_t bits)
{
    // Prints the largest number that fits in the given count of bits and not the count itself: 16
    // gives 65535 and 0 gives 0. The count must stay below 32 for the shift to be defined, which
    // the five-bit field passed by pci_conf_print_pasid_cap guarantees.
    printf("%u\n", (1u << bits) - 1);
}

void pci_conf_print_pasid_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line lines[] = {
        text("\n  Process Address Space ID\n"),
        value(4, 0, 16, "    PASID Capability Register: 0x%04x\n"),
        flag(4, 1, "Execute Permission Supported"),
        flag(4, 2, "Privileged Mode Supported"),
        shown(4, 8, 5, "      Max PASID Width: ", print_largest),
        value(4, 16, 16, "    PASID Control Register: 0x%04x\n"),
        flag(4, 16, "PASID Enable"),
        flag(4, 17, "Execute Permission Enable"),
        flag(4, 18, "Privileged Mode Enable"),
    };
    pci_print_lines(regs, at, lines);
}

void pci_conf_print_lnr_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line lines[] = {
        text("\n  LN Requester\n"),
        value(4, 0, 16, "    LNR Capability register: 0x%04x\n"),
        flag(4, 0, "LNR-64 Supported"),
        flag(4, 1, "LNR-128 Supported"),
        shifted(4, 8, 5, "      LNR Registration MAX: %u\n", 1),
        value(4, 16, 16, "    LNR Control register: 0x%04x\n"),
        flag(4, 16, "LNR Enable"),
        flag(4, 17, "LNR CLS"),
        shifted(4, 24, 5, "      LNR Registration Limit: %u\n", 1),
    };
    pci_print_lines(regs, at, lines);
}

// The five RP PIO registers in dpc_root share one bit layout, so it is written once and takes the
// register's offset. This is a macro because it has to expand to nine separate initializers inside
// an array. It ends without a comma, so a use needs one after it.
#define PIO_ERRORS(offset)                                                                         \
    flag(offset, 0, "Cfg Request received UR Completion"),                                         \
        flag(offset, 1, "Cfg Request received CA Completion"),                                     \
        flag(offset, 2, "Cfg Request Completion Timeout"),                                         \
        flag(offset, 8, "I/O Request received UR Completion"),                                     \
        flag(offset, 9, "I/O Request received CA Completion"),                                     \
        flag(offset, 10, "I/O Request Completion Timeout"),                                        \
        flag(offset, 16, "Mem Request received UR Completion"),                                    \
        flag(offset, 17, "Mem Request received CA Completion"),                                    \
        flag(offset, 18, "Mem Request Completion Timeout")

static constexpr const char *dpc_trigger_enable[] = {
    "disabled", "enabled(ERR_FATAL)", "enabled(ERR_NONFATAL or ERR_FATAL)", "(reserverd)"};
static constexpr const char *dpc_completion[] = {"Completer Abort(CA)", "Unsupported Request(UR)"};
// These strings complete a format that already says "Due to", while those in dpc_extension carry
// the words themselves. Changing one of the formats means changing its strings too.
static constexpr const char *dpc_reason[] = {"an unmasked uncorrectable error",
                                             "receiving an ERR_NONFATAL", "receiving an ERR_FATAL",
                                             "DPC Trigger Reason Extension field"};
static constexpr const char *dpc_extension[] = {
    "Due to RP PIO error", "Due to the DPC Software trigger bit", "(reserved)", "(reserved)"};
static constexpr pci_line dpc[] = {
    text("\n  Downstream Port Containment\n"),
    value(4, 0, 16, "    DPC Capability register: 0x%04x\n"),
    value(4, 0, 5, "      DPC Interrupt Message Number: %02x\n"),
    flag(4, 5, "RP Extensions for DPC"),
    flag(4, 6, "Poisoned TLP Egress Blocking Supported"),
    flag(4, 7, "DPC Software Triggering Supported"),
    value(4, 8, 4, "      RP PIO Log Size: %u\n"),
    flag(4, 12, "DL_Active ERR_COR Signaling Supported"),
    value(4, 16, 16, "    DPC Control register: 0x%04x\n"),
    choice(4, 16, "      DPC Trigger Enable: %s\n", dpc_trigger_enable),
    choice(4, 18, "      DPC Completion Control: %s Completion Status\n", dpc_completion),
    flag(4, 19, "DPC Interrupt Enable"),
    flag(4, 20, "DPC ERR_COR Enable"),
    flag(4, 21, "Poisoned TLP Egress Blocking Enable"),
    flag(4, 22, "DPC Software Trigger"),
    flag(4, 23, "DL_Active ERR_COR Enable"),
    value(8, 0, 16, "    DPC Status register: 0x%04x\n"),
    flag(8, 0, "DPC Trigger Status"),
    choice(8, 1, "      DPC Trigger Reason: Due to %s\n", dpc_reason),
    flag(8, 3, "DPC Interrupt Status"),
    flag(8, 4, "DPC RP Busy"),
    choice(8, 5, "      DPC Trigger Reason Extension: %s\n", dpc_extension),
    value(8, 8, 5, "      RP PIO First Error Pointer: 0x%02x\n"),
    value(8, 16, 16, "    DPC Error Source ID register: 0x%04x\n"),
};
// Kept out of the dpc table because these registers are printed just for ports that have the RP
// extensions.
static constexpr pci_line dpc_root[] = {
    value(12, 0, 32, "    RP PIO Status Register: 0x%08x\n"),    PIO_ERRORS(12),
    value(16, 0, 32, "    RP PIO Mask Register: 0x%08x\n"),      PIO_ERRORS(16),
    value(20, 0, 32, "    RP PIO Severity Register: 0x%08x\n"),  PIO_ERRORS(20),
    value(24, 0, 32, "    RP PIO SysError Register: 0x%08x\n"),  PIO_ERRORS(24),
    value(28, 0, 32, "    RP PIO Exception Register: 0x%08x\n"), PIO_ERRORS(28),
};

void pci_conf_print_dpc_cap(const pci_snapshot *regs, unsigned at)
{
    pci_print_lines(regs, at, dpc);
    // 0x20 is bit 5 of the capability register, the one dpc lists as "RP Extensions for DPC". When
    // it is clear, the words from offset 12 on are not decoded, and the log positions are not
    // announced either.
    if (!(regs->at(at + 4) & 0x20))
        return;
    pci_print_lines(regs, at, dpc_root);
    // The logs are not decoded; the lines give their position in configuration space, counted from
    // its start and not from the capability. A capability at 0x150 has them at 0x170, 0x180 and
    // 0x184.
    printf("    RP PIO Header Log Register: start from 0x%03x\n", at + 32);
    printf("    RP PIO ImpSpec Log Register: start from 0x%03x\n", at + 48);
    printf("    RP PIO TLP Prefix Log Register: start from 0x%03x\n", at + 52);
}

/* The scale is in the lowest two bits, the value three bits above its start. */
static void print_power_on_time(std::uint32_t field)
{
    // Microseconds for scales 0, 1 and 2. Bit 2 of the field lies between scale and value and is
    // ignored: 0x29 has scale 1 and value 5, so it prints 5 * 10 = 50us.
    static constexpr unsigned scales[] = {2, 10, 100}; /* us */
    // Two bits can also say 3, which has no multiplier. The test keeps that from indexing past the
    // array.
    if ((field & 3) < std::size(scales))
        printf("%dus\n", int((field >> 3) * scales[field & 3]));
    else
        printf("unknown\n");
}

/* Here the scale stands three bits above the value. */
static void print_threshold(std::uint32_t field)
{
    // Moves the scale from bit 13 down to bit 10, where print_nanoseconds looks for it, and drops
    // bits 10 to 12 of the field. For 0x4003 the scale is 2 and the value 3, so 0x803 is passed on
    // and 3 << 10 = 3072ns is printed.
    print_nanoseconds((field & 0x3ff) | field >> 13 << 10);
}

void pci_conf_print_l1pm_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line substates[] = {
        text("\n  L1 PM Substates\n"),
        value(4, 0, 32, "    L1 PM Substates Capability register: 0x%08x\n"),
        flag(4, 0, "PCI-PM L1.2 Supported"),
        flag(4, 1, "PCI-PM L1.1 Supported"),
        flag(4, 2, "ASPM L1.2 Supported"),
        flag(4, 3, "ASPM L1.1 Supported"),
        flag(4, 4, "L1 PM Substates Supported"),
    };
    // Bit 5 has a table of its own because it is shown for some port types and not for others; it
    // sits between two tables to keep the bits of the register in order.
    static constexpr pci_line activation[] = {flag(4, 5, "Link Activation Supported")};
    // Starts with the rest of the capability register, so the raw value printed by substates must
    // come before it. The threshold needs its full 16 bits, since its scale is in the top three.
    static constexpr pci_line lines[] = {
        value(4, 8, 8, "      Port Common Mode Restore Time: %uus\n"),
        shown(4, 16, 8, "      Port T_POWER_ON: ", print_power_on_time),
        value(8, 0, 32, "    L1 PM Substates Control register 1: 0x%08x\n"),
        flag(8, 0, "PCI-PM L1.2 Enable"),
        flag(8, 1, "PCI-PM L1.1 Enable"),
        flag(8, 2, "ASPM L1.2 Enable"),
        flag(8, 3, "ASPM L1.1 Enable"),
        flag(8, 4, "Link Activation Interrupt Enable"),
        flag(8, 5, "Link Activation Control"),
        value(8, 8, 8, "      Common Mode Restore Time: %uus\n"),
        shown(8, 16, 16, "      LTR L1.2 THRESHOLD: ", print_threshold),
        value(12, 0, 32, "    L1 PM Substates Control register 2: 0x%08x\n"),
        shown(12, 0, 8, "      T_POWER_ON: ", print_power_on_time),
    };
    static constexpr pci_line status[] = {
        value(16, 0, 32, "    L1 PM Substates Status register: 0x%08x\n"),
        flag(16, 0, "Link Activation Status"),
    };
    const pci_port type = pci_snapshot_port(regs);

    pci_print_lines(regs, at, substates);
    // The other port types skip this one line and continue with the same registers.
    if (type == PCI_PORT_ROOT || type == PCI_PORT_DOWNSTREAM)
        pci_print_lines(regs, at, activation);
    pci_print_lines(regs, at, lines);
    pci_print_lines(regs, at, status);
}

static void print_clock(std::uint32_t nanoseconds)
{
    // Zero is a code here and not a time, so it must not come out as 0ns.
    if (nanoseconds)
        printf("%uns\n", unsigned(nanoseconds));
    else
        printf("Not implemented\n");
}

static void print_effective_clock(std::uint32_t nanoseconds)
{
    // Zero has another meaning for the effective granularity than for the local clock. It has to
    // be caught before print_clock, which would call it not implemented.
    if (nanoseconds)
        print_clock(nanoseconds);
    else
        printf("Unknown\n");
}

void pci_conf_print_ptm_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line lines[] = {
        text("\n  Precision Time Measurement\n"),
        value(4, 0, 32, "    PTM Capability register: 0x%08x\n"),
        flag(4, 0, "PTM Requester Capable"),
        flag(4, 1, "PTM Responder Capable"),
        flag(4, 2, "PTM Root Capable"),
        shown(4, 8, 8, "      Local Clock Granularity: ", print_clock),
        value(8, 0, 32, "    PTM Control register: 0x%08x\n"),
        flag(8, 0, "PTM Enable"),
        flag(8, 1, "Root Select"),
        shown(8, 8, 8, "      Effective Granularity: ", print_effective_clock),
    };
    pci_print_lines(regs, at, lines);
}

void pci_conf_print_dlf_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line lines[] = {
        text("\n  Data link Feature Register\n"),
        value(4, 0, 32, "    Capability register: 0x%08x\n"),
        flag(4, 0, "Scaled Flow Control"),
        flag(4, 31, "DLF Exchange enable"),
        value(8, 0, 32, "    Status register: 0x%08x\n"),
        flag(8, 0, "Scaled Flow Control"),
        flag(8, 31, "Remote DLF supported Valid"),
    };
    pci_print_lines(regs, at, lines);
}

void pci_conf_print_pl16g_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line lines[] = {
        text("\n  Physical Layer 16.0 GT/s\n"),
        value(4, 0, 32, "    Capability register: 0x%08x\n"),
        value(8, 0, 32, "    Control register: 0x%08x\n"),
        value(12, 0, 32, "    Status register: 0x%08x\n"),
        flag(12, 0, "Equalization 16.0 GT/s Complete"),
        flag(12, 1, "Equalization 16.0 GT/s Phase 1 Successful"),
        flag(12, 2, "Equalization 16.0 GT/s Phase 2 Successful"),
        flag(12, 3, "Equalization 16.0 GT/s Phase 3 Successful"),
        value(16, 0, 32, "    Local Data Parity Mismatch Status register: 0x%08x\n"),
        value(20, 0, 32, "    First Retimer Data Parity Mismatch Status register: 0x%08x\n"),
        value(24, 0, 32, "    Second Retimer Data Parity Mismatch Status register: 0x%08x\n"),
    };
    // One lane is one byte, with the downstream preset in its low half and the upstream preset in
    // its high half. Offsets are 0 because the byte is passed as a value.
    static constexpr pci_line lane[] = {
        shown(0, 0, 4, "      Downstream Port Transmit Preset: ", pci_print_pcie_preset),
        shown(0, 4, 4, "      Upstream Port Transmit Preset: ", pci_print_pcie_preset),
    };
    pci_print_lines(regs, at, lines);
    const unsigned lanes = pci_snapshot_lanes(regs);
    // The lane bytes begin at offset 32, not straight after the last register in the table above,
    // which is at offset 24.
    for (unsigned i = 0; i < lanes && at + 32 + i < PCI_SPACE_SIZE; i++) {
        printf("    Lane %d:\n", int(i));
        // The shift brings lane i's byte to the bottom; lane 6 reads the word at offset 36 and
        // shifts by 16. Later lanes may remain above it, but the table looks at bits 0 to 7 alone,
        // so no mask is needed.
        pci_print_fields(regs->at(at + 32 + i) >> 8 * (i % 4), lane);
    }
}

// Names the receiver that a number selects, which depends on the end of the link the port is on:
// number 1 is Rx(A) for a downstream port but reserved for an upstream one. The number must be 0
// to 7, as it indexes the arrays unchecked; print_lane_margining masks it. The strings are static,
// so the caller owns nothing.
static const char *receiver_name(pci_port type, unsigned number)
{
    static constexpr const char *pcie_receive_number_up[] = {"Broadcast (Upstream Port Receiver)",
                                                             "Reserved",
                                                             "Reserved",
                                                             "Reserved",
                                                             "Reserved",
                                                             "Reserved",
                                                             "Rx(F) (Upstream Port Receiver)",
                                                             "Reserved"};
    static constexpr const char *pcie_receive_number_dp[] = {
        "Broadcast (Downstream Port Receiver and all Retimer Pseudo Port Receiver)",
        "Rx(A) (Downstream Port Receiver)",
        "Rx(B) (Retimer X or Z Upstream Pseudo Port Receiver)",
        "Rx(C) (Retimer X or Z Downstream Pseudo Port Receiver)",
        "Rx(D) (Retimer Y Upstream Pseudo Port Receiver)",
        "Rx(E) (Retimer Y Downstream Pseudo Port Receiver)",
        "Reserved",
        "Reserved"};
    switch (type) {
    case PCI_PORT_ENDPOINT:
    case PCI_PORT_LEGACY_ENDPOINT:
    case PCI_PORT_UPSTREAM:
    case PCI_PORT_TO_PCI:
        return pcie_receive_number_up[number];
    case PCI_PORT_ROOT:
    case PCI_PORT_DOWNSTREAM:
        return pcie_receive_number_dp[number];
    // Port types that belong to neither end have no table. The null result must be tested before
    // it is printed.
    default:
        return nullptr;
    }
}

// Serves both the control and the status register of a lane, as the two have the same layout. Just
// the low 16 bits count; for the control call the status is still in the upper half, and nothing
// here reads it.
static void print_lane_margining(pci_port type, std::uint32_t lane)
{
    static constexpr const char *models[] = {"Lane Margining at Receiver", "Reserved Encoding"};
    static constexpr pci_line lines[] = {
        value(0, 3, 3, "      Margin Type: %x\n"),
        choice(0, 6, "      Usage Model: %s\n", models),
        value(0, 8, 8, "      Margin Payload: 0x%02x\n"),
    };
    // Printed by hand and not from the table, because the name depends on the port type as well as
    // on bits 0 to 2.
    printf("      Receive Number: ");
    if (const char *name = receiver_name(type, lane & 7))
        printf("%s\n", name);
    else
        printf("neither upstream nor downstream?(%x)\n", unsigned(lane & 7));
    pci_print_fields(lane, lines);
}

void pci_conf_print_lmr_cap(const pci_snapshot *regs, unsigned at)
{
    static constexpr pci_line lines[] = {
        text("\n  Lane Margining at the Receiver\n"),
        value(4, 0, 16, "    Port Capability register: 0x%04x\n"),
        flag(4, 0, "Margining uses Driver Software"),
        value(4, 16, 16, "    Port Status register: 0x%04x\n"),
        flag(4, 16, "Margining Ready"),
        flag(4, 17, "Margining Software Ready"),
    };
    pci_print_lines(regs, at, lines);
    const unsigned lanes = pci_snapshot_lanes(regs);
    const pci_port type = pci_snapshot_port(regs);
    // A lane takes a full word here, control in the lower half and status in the upper, so offsets
    // advance by 4: lane 2 is at offset 16.
    for (unsigned i = 0; i < lanes && at + 8 + 4 * i < PCI_SPACE_SIZE; i++) {
        const std::uint32_t lane = regs->at(at + 8 + 4 * i);
        printf("    Lane %d control: 0x%04x\n", int(i), unsigned(lane & 0xffff));
        print_lane_margining(type, lane);
        printf("    Lane %d status: 0x%04x\n", int(i), unsigned(lane >> 16));
        print_lane_margining(type, lane >> 16);
    }
}
