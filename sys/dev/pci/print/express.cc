/*
 * Decodes the PCI Express capability of a configuration snapshot for the console. The registers
 * are described by tables of rows, each naming a word offset from the start of the capability, a
 * bit and a text; pci_conf_print_pcie_cap picks the tables that apply to the port type and
 * capability version and prints them in register order. Fields that need more than a number or a
 * name go through small printers, some of them shared with other files, as are the lookups of port
 * type and lane count. The tables are constant and no state is kept.
 */
#include "dev/pci/print/express.h"
#include "dev/pci/print/printers.h"
#include "kern/base/printf.h"

using namespace pci_lines;

// A function without the capability counts as an endpoint, so callers cannot tell the two apart
// from the result.
pci_port pci_snapshot_port(const pci_snapshot *regs)
{
    unsigned express;
    return pci_conf_find_cap(regs, PCI_CAP_EXPRESS, &express) ? pci_port_type(regs->at(express))
                                                              : PCI_PORT_ENDPOINT;
}

// Gives the maximum width from the link capabilities, not the width negotiated. A word ending in
// 0x103 has 0x10 in bits 4 to 9, which is 16 lanes. Without the capability the result is 0, after
// a message, so callers must be ready for no lanes.
unsigned pci_snapshot_lanes(const pci_snapshot *regs)
{
    unsigned express;
    if (pci_conf_find_cap(regs, PCI_CAP_EXPRESS, &express))
        return regs->at(express + 12) >> 4 & 0x3f;
    printf("error: failed to get PCIe capability\n");
    return 0;
}

// Eight names for a three-bit field. The table serves both what an endpoint accepts and what the
// link needs to leave the state, so the two lines can be compared directly.
static constexpr const char *L0s_latency[] = {"Less than 64ns",
                                              "64ns to less than 128ns",
                                              "128ns to less than 256ns",
                                              "256ns to less than 512ns",
                                              "512ns to less than 1us",
                                              "1us to less than 2us",
                                              "2us - 4us",
                                              "More than 4us"};
static constexpr const char *L1_latency[] = {"Less than 1us",         "1us to less than 2us",
                                             "2us to less than 4us",  "4us to less than 8us",
                                             "8us to less than 16us", "16us to less than 32us",
                                             "32us - 64us",           "More than 64us"};
// Read in two ways: bit i of a speed vector stands for entry i, while a speed field holds the
// entry's number plus one. 8.0 is thus bit 2 in a vector but the value 3 in a field. A new speed
// goes at the end, and both printers pick it up from the size.
static constexpr const char *pcie_linkspeeds[] = {"2.5", "5.0", "8.0", "16.0", "32.0"};

// Expects the vector shifted so that bit 0 is 2.5GT/s. 0x27 prints 2.5, 5.0 and 8.0 and then an
// unknown vector (0x20). Each entry brings its own leading space, which is why the headings that
// use this end at the colon; an empty vector prints just the newline.
void pci_print_pcie_linkspeedvector(std::uint32_t vector)
{
    for (unsigned i = 0; i < 16; i++) {
        if (!(vector >> i & 1))
            continue;
        if (i < std::size(pcie_linkspeeds))
            printf(" %sGT/s", pcie_linkspeeds[i]);
        else
            printf(" unknown vector (0x%x)", 1u << i);
    }
    printf("\n");
}

static void print_speed(std::uint32_t speed)
{
    // Zero has to be refused here, since speed - 1 would wrap around and index far outside the
    // table.
    if (speed >= 1 && speed <= std::size(pcie_linkspeeds))
        printf("%sGT/s\n", pcie_linkspeeds[speed - 1]);
    else
        printf("unknown value (%u)\n", unsigned(speed));
}

// A target of 0 is shown as the lowest speed, 2.5GT/s, where print_speed would call it unknown.
// The other speed fields go to print_speed directly.
static void print_target_speed(std::uint32_t speed)
{
    print_speed(speed == 0 ? 1 : speed);
}

// Takes a ten-bit field, the value in the low eight bits and a decimal scale in the two above.
// 0x04b is 75W, and 0x1fa, value 250 at scale 1, is 25.0W.
void pci_conf_print_pcie_power(std::uint32_t field)
{
    static constexpr unsigned divisors[] = {1, 10, 100, 1000};
    static constexpr const char *above[] = {"239W < x <= 250W", "250W < x <= 275W",
                                            "275W < x <= 300W"};
    const unsigned value = field & 0xff, scale = field >> 8 & 3;

    // The scale is also the number of decimals, and the remainder is padded to that width: 205 at
    // scale 2 is 2.05W, which would read 2.5W without the padding.
    if (scale != 0)
        printf("%u.%0*uW\n", value / divisors[scale], int(scale), value % divisors[scale]);
    else if (value < 0xf0)
        printf("%uW\n", value);
    else
        printf("%s\n", value - 0xf0 < std::size(above) ? above[value - 0xf0]
                                                       : "reserved for greater than 300W");
}

void pci_print_pcie_preset(std::uint32_t preset)
{
    struct shape {
        const char *preshoot;
        const char *deemphasis;
    };
    // The index is the preset's number, so the order is fixed. Preset 7 prints a preshoot of
    // 3.5+-1dB and a de-emphasis of -6.0+-1.5dB; the last has no fixed de-emphasis, and its null
    // leaves that part out.
    static constexpr shape presets[] = {
        {"0.0", "-6.0+-1.5"},  {"0.0", "-3.5+-1"}, {"0.0", "-4.4+-1.5"}, {"0.0", "-2.5+-1"},
        {"0.0", "0.0"},        {"1.9+-1", "0.0"},  {"2.5+-1", "0.0"},    {"3.5+-1", "-6.0+-1.5"},
        {"3.5+-1", "-3.5+-1"}, {"3.5+-1", "0.0"},  {"0.0", nullptr},
    };
    // A four-bit field can reach 15 while the table ends at 10, so 11 to 15 end here. Returning
    // the call works because this printf gives back nothing.
    if (preset >= std::size(presets))
        return printf("reserved value (0x%x)\n", unsigned(preset));
    printf("Preshoot %sdB", presets[preset].preshoot);
    if (presets[preset].deemphasis)
        printf(", De-emphasis %sdB", presets[preset].deemphasis);
    printf("\n");
}

static void print_timeout(std::uint32_t value)
{
    // The nulls keep each name at the index of its field value. 5 prints 16ms to 55ms, 7 meets a
    // null and 13 lies past the end; the last two are both printed as unknown, with their number.
    static constexpr const char *ranges[] = {
        "50us to 50ms",  nullptr, nullptr, nullptr,          nullptr,      "16ms to 55ms",
        "65ms to 210ms", nullptr, nullptr, "260ms to 900ms", "1s to 3.5s", nullptr};
    if (value < std::size(ranges) && ranges[value])
        printf("%s\n", ranges[value]);
    else
        printf("unknown %u value\n", unsigned(value));
}

static void print_timeout_ranges(std::uint32_t ranges)
{
    if (ranges == 0)
        return printf("not supported\n");
    // Each bit adds a letter, so 0x6 prints BC. No bit set has been dealt with above, as it would
    // leave an empty line.
    for (unsigned i = 0; i < 4; i++)
        if (ranges >> i & 1)
            printf("%c", 'A' + i);
    printf("\n");
}

// All sixteen values of the four-bit type have an entry. The unknown ones keep the later names in
// place, so the event collector stays at 10.
static constexpr const char *port_types[] = {"PCI Express Endpoint device",
                                             "Legacy PCI Express Endpoint device",
                                             "unknown",
                                             "unknown",
                                             "Root Port of PCI Express Root Complex",
                                             "Upstream Port of PCI Express Switch",
                                             "Downstream Port of PCI Express Switch",
                                             "PCI Express to PCI/PCI-X Bridge",
                                             "PCI/PCI-X to PCI Express Bridge",
                                             "Root Complex Integrated Endpoint",
                                             "Root Complex Event Collector",
                                             "unknown",
                                             "unknown",
                                             "unknown",
                                             "unknown",
                                             "unknown"};

static constexpr const char *phantoms[] = {"not available", "MSB", "two MSB", "All three bits"};
static constexpr const char *tag_bits[] = {"5", "8"};
// Offset 0 starts at bit 16 because the low half holds the capability's id and next pointer. The
// device registers are cut into several tables so that rows for certain port types can be printed
// between them without upsetting the register order. Payload sizes are powers of two from 128: a
// field of 2 means 512 bytes.
static constexpr pci_line device_capabilities[] = {
    text("\n  PCI Express Capabilities Register\n"),
    value(0, 16, 16, "    Capability register: 0x%04x\n"),
    value(0, 16, 4, "      Capability version: %u\n"),
    choice(0, 20, "      Device type: %s\n", port_types),
    flag(0, 24, "Slot implemented"),
    value(0, 25, 5, "      Interrupt Message Number: 0x%02x\n"),
    value(4, 0, 32, "    Device Capabilities Register: 0x%08x\n"),
    shifted(4, 0, 3, "      Max Payload Size Supported: %u bytes max\n", 128),
    choice(4, 3, "      Phantom Functions Supported: %s\n", phantoms),
    choice(4, 5, "      Extended Tag Field Supported: %sbit\n", tag_bits),
    choice(4, 6, "      Endpoint L0 Acceptable Latency: %s\n", L0s_latency),
    choice(4, 9, "      Endpoint L1 Acceptable Latency: %s\n", L1_latency),
    flag(4, 12, "Attention Button Present"),
    flag(4, 13, "Attention Indicator Present"),
    flag(4, 14, "Power Indicator Present"),
    flag(4, 15, "Role-Based Error Report"),
};
// Bits 18 to 25 are the value and 26 to 27 the scale, passed on as one field. It stands apart
// because only some port types receive a limit from the other end of the link.
static constexpr pci_line captured_power[] = {
    shown(4, 18, 10, "      Captured Slot Power Limit: ", pci_conf_print_pcie_power),
};
// Starts with bit 28 of the capabilities, the word before, because the captured power limit sits
// below that bit and has to be printed first. A read request field of 5 means 4096 bytes.
static constexpr pci_line device_control[] = {
    flag(4, 28, "Function-Level Reset Capability"),
    value(8, 0, 16, "    Device Control Register: 0x%04x\n"),
    flag(8, 0, "Correctable Error Reporting Enable"),
    flag(8, 1, "Non Fatal Error Reporting Enable"),
    flag(8, 2, "Fatal Error Reporting Enable"),
    flag(8, 3, "Unsupported Request Reporting Enable"),
    flag(8, 4, "Enable Relaxed Ordering"),
    shifted(8, 5, 3, "      Max Payload Size: %d byte\n", 128),
    flag(8, 8, "Extended Tag Field Enable"),
    flag(8, 9, "Phantom Functions Enable"),
    flag(8, 10, "Aux Power PM Enable"),
    flag(8, 11, "Enable No Snoop"),
    shifted(8, 12, 3, "      Max Read Request Size: %d byte\n", 128),
};
// Bit 15 has this meaning only in a bridge from PCI Express to PCI; in an endpoint the same bit
// starts a function-level reset, so the row must not be printed for other types.
static constexpr pci_line bridge_retry[] = {flag(8, 15, "Bridge Config Retry Enable")};
// The status register is the upper half of the word that holds device control, so its bit 0 is bit
// 16 here.
static constexpr pci_line device_status[] = {
    value(8, 16, 16, "    Device Status Register: 0x%04x\n"),
    flag(8, 16, "Correctable Error Detected"),
    flag(8, 17, "Non Fatal Error Detected"),
    flag(8, 18, "Fatal Error Detected"),
    flag(8, 19, "Unsupported Request Detected"),
    flag(8, 20, "Aux Power Detected"),
    flag(8, 21, "Transaction Pending"),
    flag(8, 22, "Emergency Power Reduction Detected"),
};

// Support and control use the same two-bit code, bit 0 for L0s and bit 1 for L1, but need
// different words: a link may support both and have both disabled.
static constexpr const char *aspm_support[] = {"No ASPM support", "L0s supported", "L1 supported",
                                               "L0s and L1 supported"};
static constexpr const char *aspm_control[] = {"disabled", "L0s Entry Enabled", "L1 Entry Enabled",
                                               "L0s and L1 Entry Enabled"};
static constexpr const char *boundary[] = {"64bytes", "128bytes"};
static constexpr const char *drs_signaling[] = {"not reported", "Interrupt Enabled",
                                                "DRS to FRS Signaling Enabled", "reserved"};
// Rows print in table order, not bit order, which puts the port number before the flags below it.
// Word 12 is what the link can do; word 16 has control in its low half and the present status in
// the high half. A status word of 0x10430000 reads as speed 3, 8.0GT/s, width x4 and slot clock
// configuration set.
static constexpr pci_line link[] = {
    value(12, 0, 32, "    Link Capabilities Register: 0x%08x\n"),
    shown(12, 0, 4, "      Maximum Link Speed: ", print_speed),
    value(12, 4, 6, "      Maximum Link Width: x%u lanes\n"),
    choice(12, 10, "      Active State PM Support: %s\n", aspm_support),
    choice(12, 12, "      L0 Exit Latency: %s\n", L0s_latency),
    choice(12, 15, "      L1 Exit Latency: %s\n", L1_latency),
    value(12, 24, 8, "      Port Number: %u\n"),
    flag(12, 18, "Clock Power Management"),
    flag(12, 19, "Surprise Down Error Report"),
    flag(12, 20, "Data Link Layer Link Active"),
    flag(12, 21, "Link BW Notification Capable"),
    flag(12, 22, "ASPM Optionally Compliance"),
    value(16, 0, 16, "    Link Control Register: 0x%04x\n"),
    choice(16, 0, "      Active State PM Control: %s\n", aspm_control),
    choice(16, 3, "      Read Completion Boundary Control: %s\n", boundary),
    flag(16, 4, "Link Disable"),
    flag(16, 5, "Retrain Link"),
    flag(16, 6, "Common Clock Configuration"),
    flag(16, 7, "Extended Synch"),
    flag(16, 8, "Enable Clock Power Management"),
    flag(16, 9, "Hardware Autonomous Width Disable"),
    flag(16, 10, "Link Bandwidth Management Interrupt Enable"),
    flag(16, 11, "Link Autonomous Bandwidth Interrupt Enable"),
    choice(16, 14, "      DRS Signaling Control: %s\n", drs_signaling),
    value(16, 16, 16, "    Link Status Register: 0x%04x\n"),
    shown(16, 16, 4, "      Negotiated Link Speed: ", print_speed),
    value(16, 20, 6, "      Negotiated Link Width: x%u lanes\n"),
    flag(16, 26, "Training Error"),
    flag(16, 27, "Link Training"),
    flag(16, 28, "Slot Clock Configuration"),
    flag(16, 29, "Data Link Layer Link Active"),
    flag(16, 30, "Link Bandwidth Management Status"),
    flag(16, 31, "Link Autonomous Bandwidth Status"),
};

// Shared by the attention and the power indicator. Zero is a reserved code and not off, which is
// 3.
static constexpr const char *indicator[] = {"reserved", "on", "blink", "off"};
// The sense is inverted: a set bit turns the slot's power off, so zero must stay "on".
static constexpr const char *slot_power[] = {"on", "off"};
// The power limit uses the same ten-bit coding as the captured limit, but starts at bit 7, and the
// slot number takes all the bits from 19 up. In word 24 the low half enables events and the high
// half reports them, so "Enabled" and "Changed" rows of the same name are different bits.
static constexpr pci_line slot[] = {
    value(20, 0, 32, "    Slot Capability Register: 0x%08x\n"),
    flag(20, 0, "Attention Button Present"),
    flag(20, 1, "Power Controller Present"),
    flag(20, 2, "MRL Sensor Present"),
    flag(20, 3, "Attention Indicator Present"),
    flag(20, 4, "Power Indicator Present"),
    flag(20, 5, "Hot-Plug Surprise"),
    flag(20, 6, "Hot-Plug Capable"),
    shown(20, 7, 10, "      Slot Power Limit Value: ", pci_conf_print_pcie_power),
    flag(20, 17, "Electromechanical Interlock Present"),
    flag(20, 18, "No Command Completed Support"),
    value(20, 19, 13, "      Physical Slot Number: %d\n"),
    value(24, 0, 16, "    Slot Control Register: 0x%04x\n"),
    flag(24, 0, "Attention Button Pressed Enabled"),
    flag(24, 1, "Power Fault Detected Enabled"),
    flag(24, 2, "MRL Sensor Changed Enabled"),
    flag(24, 3, "Presence Detect Changed Enabled"),
    flag(24, 4, "Command Completed Interrupt Enabled"),
    flag(24, 5, "Hot-Plug Interrupt Enabled"),
    choice(24, 6, "      Attention Indicator Control: %s\n", indicator),
    choice(24, 8, "      Power Indicator Control: %s\n", indicator),
    choice(24, 10, "      Power Controller Control: Power %s\n", slot_power),
    flag(24, 11, "Electromechanical Interlock Control"),
    flag(24, 12, "Data Link Layer State Changed Enable"),
    flag(24, 13, "Auto Slot Power Limit Disable"),
    value(24, 16, 16, "    Slot Status Register: 0x%04x\n"),
    flag(24, 16, "Attention Button Pressed"),
    flag(24, 17, "Power Fault Detected"),
    flag(24, 18, "MRL Sensor Changed"),
    flag(24, 19, "Presence Detect Changed"),
    flag(24, 20, "Command Completed"),
    flag(24, 21, "MRL Open"),
    flag(24, 22, "Card Present in slot"),
    flag(24, 23, "Electromechanical Interlock engaged"),
    flag(24, 24, "Data Link Layer State Changed"),
};

// Root control and root capabilities share word 28, control in the low half. The requester ID in
// word 32 packs bus, device and function: 0x0208 is bus 2, device 1, function 0.
static constexpr pci_line root[] = {
    value(28, 0, 16, "    Root Control Register: 0x%04x\n"),
    flag(28, 0, "SERR on Correctable Error Enable"),
    flag(28, 1, "SERR on Non-Fatal Error Enable"),
    flag(28, 2, "SERR on Fatal Error Enable"),
    flag(28, 3, "PME Interrupt Enable"),
    flag(28, 4, "CRS Software Visibility Enable"),
    value(28, 16, 16, "    Root Capability Register: 0x%04x\n"),
    flag(28, 16, "CRS Software Visibility"),
    value(32, 0, 32, "    Root Status Register: 0x%08x\n"),
    value(32, 0, 16, "      PME Requester ID: 0x%04x\n"),
    flag(32, 16, "PME was asserted"),
    flag(32, 17, "another PME is pending"),
};

static constexpr const char *tph_completer[] = {"Not supported", "TPH", "(reserved value)",
                                                "TPH and Extended TPH"};
static constexpr const char *cachelines[] = {"Not supported or not in effect",
                                             "64byte cachelines in effect",
                                             "128byte cachelines in effect", "Reserved"};
static constexpr const char *obff_support[] = {"Not supported", "Message only", "WAKE# only",
                                               "Both"};
// The count wraps in its two bits: 0 stands for four prefixes, while 1 to 3 stand for themselves.
// Sorting this table by number would make each line wrong.
static constexpr const char *prefixes[] = {"4", "1", "2", "3"};
static constexpr const char *power_reduction[] = {"Not supported", "Device Specific mechanism",
                                                  "Form Factor spec or Device Specific mechanism",
                                                  "Reserved"};
static constexpr const char *obff_control[] = {
    "Disabled", "Enabled with Message Signaling Variation A",
    "Enabled with Message Signaling Variation B", "Enabled using WAKE# signaling"};
// Word 36 tells what the device can do and the low half of word 40 what is switched on. The
// timeout ranges are a mask of four bits, while the timeout value is a code, so they need separate
// printers.
static constexpr pci_line device_2[] = {
    value(36, 0, 32, "    Device Capabilities 2: 0x%08x\n"),
    shown(36, 0, 4, "      Completion Timeout Ranges Supported: ", print_timeout_ranges),
    flag(36, 4, "Completion Timeout Disable Supported"),
    flag(36, 5, "ARI Forwarding Supported"),
    flag(36, 6, "AtomicOp Routing Supported"),
    flag(36, 7, "32bit AtomicOp Completer Supported"),
    flag(36, 8, "64bit AtomicOp Completer Supported"),
    flag(36, 9, "128-bit CAS Completer Supported"),
    flag(36, 10, "No RO-enabled PR-PR passing"),
    flag(36, 11, "LTR Mechanism Supported"),
    choice(36, 12, "      TPH Completer Supported: %s\n", tph_completer),
    choice(36, 14, "      LN System CLS: %s\n", cachelines),
    flag(36, 16, "10-bit Tag Completer Supported"),
    flag(36, 17, "10-bit Tag Requester Supported"),
    choice(36, 18, "      OBFF Supported: %s\n", obff_support),
    flag(36, 20, "Extended Fmt Field Supported"),
    flag(36, 21, "End-End TLP Prefix Supported"),
    choice(36, 22, "      Max End-End TLP Prefixes: %s\n", prefixes),
    choice(36, 24, "      Emergency Power Reduction Supported: %s\n", power_reduction),
    flag(36, 26, "Emergency Power Reduction Initialization Required"),
    flag(36, 31, "FRS Supported"),
    value(40, 0, 16, "    Device Control 2: 0x%04x\n"),
    shown(40, 0, 4, "      Completion Timeout Value: ", print_timeout),
    flag(40, 4, "Completion Timeout Disabled"),
    flag(40, 5, "ARI Forwarding Enabled"),
    flag(40, 6, "AtomicOp Requester Enabled"),
    flag(40, 7, "AtomicOp Egress Blocking"),
    flag(40, 8, "IDO Request Enabled"),
    flag(40, 9, "IDO Completion Enabled"),
    flag(40, 10, "LTR Mechanism Enabled"),
    flag(40, 11, "Emergency Power Reduction Request"),
    flag(40, 12, "10-bit Tag Requester Enabled"),
    choice(40, 13, "      OBFF: %s\n", obff_control),
    flag(40, 15, "End-End TLP Prefix Blocking on"),
};

// Bit 0 of the register is reserved and the speeds start at bit 1, so the field is taken from
// there to suit the vector printer. A register of 0x0e gives the vector 0x7, printed as 2.5GT/s
// 5.0GT/s 8.0GT/s. The two SKP vectors have the same layout at bits 9 and 16.
static constexpr pci_line link_capabilities_2[] = {
    value(44, 0, 32, "    Link Capabilities 2: 0x%08x\n"),
    shown(44, 1, 7, "      Supported Link Speeds Vector:", pci_print_pcie_linkspeedvector),
    flag(44, 8, "Crosslink Supported"),
    shown(44, 9, 7,
          "      Lower SKP OS Generation Supported Speed Vector:", pci_print_pcie_linkspeedvector),
    shown(44, 16, 7,
          "      Lower SKP OS Reception Supported Speed Vector:", pci_print_pcie_linkspeedvector),
    flag(44, 23, "Retimer Presence Detect Supported"),
    flag(44, 31, "DRS Supported"),
};
static constexpr const char *deemphasis[] = {"-6dB", "-3.5dB"};
// Control is the low half of word 48 and status the high half. The target speed is a number and
// not a vector, and the de-emphasis names serve both the selected level and the current one.
static constexpr pci_line link_2[] = {
    value(48, 0, 16, "    Link Control 2: 0x%04x\n"),
    shown(48, 0, 4, "      Target Link Speed: ", print_target_speed),
    flag(48, 4, "Enter Compliance Enabled"),
    flag(48, 5, "HW Autonomous Speed Disabled"),
    choice(48, 6, "      Selectable De-emphasis: %s\n", deemphasis),
    value(48, 7, 3, "      Transmit Margin: %u\n"),
    flag(48, 10, "Enter Modified Compliance"),
    flag(48, 11, "Compliance SOS"),
    shown(48, 12, 4, "      Compliance Preset/De-emphasis: ", pci_print_pcie_preset),
    value(48, 16, 16, "    Link Status 2: 0x%04x\n"),
    choice(48, 16, "      Current De-emphasis Level: %s\n", deemphasis),
    flag(48, 17, "Equalization Complete"),
    flag(48, 18, "Equalization Phase 1 Successful"),
    flag(48, 19, "Equalization Phase 2 Successful"),
    flag(48, 20, "Equalization Phase 3 Successful"),
    flag(48, 21, "Link Equalization Request"),
    flag(48, 22, "Retimer Presence Detected"),
};
// Covers the three bits 28 to 30. The upper four codes mean that the link is up, the lower four
// that it is down; the reserved entries hold their places.
static constexpr const char *presence[] = {"Link Down - Presence Not Determined",
                                           "Link Down - Component Not Present",
                                           "Link Down - Component Present",
                                           "reserved",
                                           "Link Up - Component Present",
                                           "Link Up - Component Present and DRS received",
                                           "reserved",
                                           "reserved"};
// Kept out of link_2 because these status bits mean something only where the capabilities announce
// DRS.
static constexpr pci_line link_drs[] = {
    choice(48, 28, "      Downstream Component Presence: %s\n", presence),
    flag(48, 31, "DRS Message Received"),
};

/* Registers of the second generation: those of the link only where there is one. */
static void print_second(const pci_snapshot *regs, unsigned at, bool linked)
{
    // Taken from the snapshot and so harmless to read without a link; it is used only past the
    // check below.
    const std::uint32_t capabilities = regs->at(at + 44);

    pci_print_lines(regs, at, device_2);
    if (!linked)
        return;
    // The mask covers the speed vector, bits 1 to 7. No speed at all marks a register that is not
    // filled in, so its rows are left out, while link control and status 2 are printed all the
    // same.
    if (capabilities & 0xfe)
        pci_print_lines(regs, at, link_capabilities_2);
    pci_print_lines(regs, at, link_2);
    // Bit 31 is the DRS support flag, the last row of link_capabilities_2.
    if (capabilities >> 31)
        pci_print_lines(regs, at, link_drs);
}

// Expects at to be the offset of a PCI Express capability, as the list walk found it; the id is
// not checked again. The calls below follow the register offsets, so a new table belongs where its
// words come.
void pci_conf_print_pcie_cap(const pci_snapshot *regs, unsigned at)
{
    const std::uint32_t first = regs->at(at);
    const pci_port type = pci_port_type(first);
    // Integrated endpoints and event collectors sit inside the root complex and have no link, so
    // the link words say nothing about them.
    const bool linked = type != PCI_PORT_INTEGRATED && type != PCI_PORT_EVENT_COLLECTOR;

    pci_print_lines(regs, at, device_capabilities);
    // These are the types whose express side faces the root, where a slot power limit arrives.
    if (type == PCI_PORT_ENDPOINT || type == PCI_PORT_LEGACY_ENDPOINT ||
        type == PCI_PORT_UPSTREAM || type == PCI_PORT_TO_PCI)
        pci_print_lines(regs, at, captured_power);
    pci_print_lines(regs, at, device_control);
    if (type == PCI_PORT_TO_PCI)
        pci_print_lines(regs, at, bridge_retry);
    pci_print_lines(regs, at, device_status);
    if (linked)
        pci_print_lines(regs, at, link);
    // These are the types whose express side faces away from the root, where a slot can be.
    if (type == PCI_PORT_ROOT || type == PCI_PORT_DOWNSTREAM || type == PCI_PORT_FROM_PCI)
        pci_print_lines(regs, at, slot);
    // An event collector gathers PMEs and errors like a root port, so it has the root registers
    // although it has neither link nor slot.
    if (type == PCI_PORT_ROOT || type == PCI_PORT_EVENT_COLLECTOR)
        pci_print_lines(regs, at, root);
    // A version 1 capability may end before word 36, and what follows could belong to another
    // capability, so the second set must not be read as such there.
    if (pci_express_version(first) >= 2)
        print_second(regs, at, linked);
}
