/*
 * Copies a function's whole configuration space into a snapshot and prints it, raw words first and
 * decoded fields after, from the common header through the type's own header and the standard
 * capabilities to the device's own and the extended registers. The decoders work from the
 * snapshot, so the raw and decoded output agree even if the device changes meanwhile. Capabilities
 * are found by walking their lists afresh for each purpose; the tables pci_captab and
 * pci_extcaptab supply names and printers by id.
 */
#include "dev/pci/print/conf_print.h"
#include "dev/pci/capability.h"
#include "dev/pci/devinfo.h"
#include "dev/pci/print/headers.h"
#include "dev/pci/print/printers.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"

using namespace pci_lines;

// Prints the words from start up to, not including, end, in rows that break at multiples of 16. A
// start of 0x44 gives a short first row of three words, 0x44 to 0x4c; an empty range prints
// nothing.
void pci_conf_print_regs(const pci_snapshot *regs, unsigned start, unsigned end)
{
    for (unsigned at = start; at < end; at += 4) {
        if (at == start || at % 16 == 0)
            printf("    0x%02x:", at);
        printf(" 0x%08x", unsigned(regs->at(at)));
        if (at % 16 == 12 || at + 4 >= end)
            printf("\n");
    }
}

// The result holds the pointer and not a copy, so a walk built on it must not outlive the
// snapshot.
static auto reader(const pci_snapshot *regs)
{
    return [regs](int reg) { return regs->at(unsigned(reg)); };
}

/* The lowest two bits of the offsets say nothing. */
static auto standard_capabilities(const pci_snapshot *regs)
{
    const int pointer = pci_capability_pointer(regs->at(PCI_HEADER));
    // A negative pointer must be ruled out before it is used as an offset. Without the status bit
    // the pointer register means nothing, so the walk starts from 0 instead.
    const bool listed = pointer >= 0 && regs->at(PCI_COMMAND) & PCI_STATUS_CAPABILITIES;
    return pci_capability_walk({PCI_STANDARD_LIST.lowest, PCI_STANDARD_LIST.shift, 0xfc},
                               listed ? regs->at(unsigned(pointer)) : 0, reader(regs));
}

// The extended list has a fixed start, with no pointer or status bit to announce it.
// print_snapshot looks at the first word before coming here.
static auto extended_capabilities(const pci_snapshot *regs)
{
    return pci_capability_walk(PCI_EXTENDED_LIST, PCI_EXTENDED, reader(regs));
}

// Gives the first capability with this id in list order. The offset is written only on success, so
// callers may read it only after a true result.
bool pci_conf_find_cap(const pci_snapshot *regs, unsigned id, unsigned *offset)
{
    auto walk = standard_capabilities(regs);
    while (walk.next()) {
        if ((walk.word() & 0xff) == id) {
            *offset = unsigned(walk.offset());
            return true;
        }
    }
    return false;
}

// Command and status share one word, which is handed over alone; hence register 0 in each row, and
// status bits counted from 16. The capability list flag, bit 4 of the status register, is bit 20
// here.
static constexpr pci_line command_and_status[] = {
    value(0, 0, 16, "    Command register: 0x%04x\n"),
    flag(0, 0, "I/O space accesses"),
    flag(0, 1, "Memory space accesses"),
    flag(0, 2, "Bus mastering"),
    flag(0, 3, "Special cycles"),
    flag(0, 4, "MWI transactions"),
    flag(0, 5, "Palette snooping"),
    flag(0, 6, "Parity error checking"),
    flag(0, 7, "Address/data stepping"),
    flag(0, 8, "System error (SERR)"),
    flag(0, 9, "Fast back-to-back transactions"),
    flag(0, 10, "Interrupt disable"),
    value(0, 16, 16, "    Status register: 0x%04x\n"),
    flag(0, 16, "Immediate Readiness"),
    choice(0, 19, "      Interrupt status: %s\n", pci_activity),
    flag(0, 20, "Capability List support"),
    flag(0, 21, "66 MHz capable"),
    flag(0, 22, "User Definable Features (UDF) support"),
    flag(0, 23, "Fast back-to-back capable"),
    flag(0, 24, "Data parity error detected"),
    choice(0, 25, "      DEVSEL timing: %s\n", pci_devsel_timing),
    flag(0, 27, "Slave signaled Target Abort"),
    flag(0, 28, "Master received Target Abort"),
    flag(0, 29, "Master received Master Abort"),
    flag(0, 30, "Asserted System Error (SERR)"),
    flag(0, 31, "Parity error detected"),
};

static void print_identity(std::uint32_t id)
{
    // One buffer serves both lookups. It has the product's size, so PCI_VENDORSTR_LEN must not be
    // the larger of the two.
    char name[PCI_PRODUCTSTR_LEN];
    if (pci_findvendor(name, PCI_VENDORSTR_LEN, pci_vendor(id)))
        printf("    Vendor Name: %s (0x%04x)\n", name, pci_vendor(id));
    else
        printf("    Vendor ID: 0x%04x\n", pci_vendor(id));
    if (pci_findproduct(name, sizeof(name), pci_vendor(id), pci_product(id)))
        printf("    Device Name: %s (0x%04x)\n", name, pci_product(id));
    else
        printf("    Device ID: 0x%04x\n", pci_product(id));
}

/* Event collectors of PCI Express bear the number that IOMMUs have as well. */
static std::uint32_t class_register(const pci_snapshot *regs)
{
    const std::uint32_t reg = regs->at(PCI_CLASS);
    unsigned express;
    // Only the class and subclass are replaced: 0x08060001 becomes 0x08070001, so the name lookup
    // finds another subclass while interface and revision stay. The raw dump still shows the
    // register as read. The order of the tests matters, as express is set only when the capability
    // was found.
    if (reg >> 16 == 0x0806 && pci_conf_find_cap(regs, PCI_CAP_EXPRESS, &express) &&
        pci_port_type(regs->at(express)) == PCI_PORT_EVENT_COLLECTOR)
        return (reg & 0xffff) | 0x08070000;
    return reg;
}

static void print_class_row(const char *what, const char *number, const pci_class_name *row,
                            unsigned value)
{
    // A missing row and a row with an empty name both fall back to the bare number, where the
    // caller's suffix makes "Class ID" but plain "Interface".
    if (row && row->name[0])
        printf("    %s Name: %s (0x%02x)\n", what, row->name, value);
    else
        printf("    %s%s: 0x%02x\n", what, number, value);
}

static void print_common_header(const pci_snapshot *regs)
{
    const std::uint32_t kind = class_register(regs), header = regs->at(PCI_HEADER);
    const pci_class_rows rows = pci_find_class(kind);
    // The word holds BIST, header type, latency timer and cache line size from the top byte down.
    // Type 0x81 prints as 0x01+multifunction (0x81), and a line size of 0x10, counted in words of
    // four bytes, as 64 bytes.
    const unsigned type = header >> 16 & 0xff, line_size = header & 0xff;

    printf("  Common header:\n");
    pci_conf_print_regs(regs, 0, PCI_BAR);
    printf("\n");
    print_identity(regs->at(PCI_ID));
    pci_print_fields(regs->at(PCI_COMMAND), command_and_status);
    print_class_row("Class", " ID", rows.class_row, kind >> 24);
    print_class_row("Subclass", " ID", rows.subclass, kind >> 16 & 0xff);
    print_class_row("Interface", "", rows.interface, kind >> 8 & 0xff);
    printf("    Revision ID: 0x%02x\n", unsigned(kind & 0xff));
    printf("    BIST: 0x%02x\n", unsigned(header >> 24));
    printf("    Header Type: 0x%02x%s (0x%02x)\n", type & 0x7f, type & 0x80 ? "+multifunction" : "",
           type);
    printf("    Latency Timer: 0x%02x\n", unsigned(header >> 8 & 0xff));
    printf("    Cache Line Size: %ubytes (0x%02x)\n", line_size * 4, line_size);
    printf("\n");
}

/* A list that leads astray shows where. */
template <class Walk>
static void print_broken_end(const Walk &walk)
{
    if (walk.broken())
        printf("    next pointer: 0x%03x (incorrect)\n", walk.next_offset());
}

static void print_standard_capabilities(const pci_snapshot *regs)
{
    // One bit for each id, so pci_captab may have at most 32 entries; ids beyond the table are
    // listed as unknown and leave no bit.
    std::uint32_t seen = 0;
    auto list = standard_capabilities(regs);
    while (list.next()) {
        const unsigned id = list.word() & 0xff;
        printf("  Capability register at 0x%02x\n", unsigned(list.offset()));
        printf("    type: 0x%02x (%s)\n", id,
               id < pci_captab.size() ? pci_captab[id].name : "unknown");
        if (id < pci_captab.size())
            seen |= 1u << id;
    }
    print_broken_end(list);

    // Details come in order of id, not of the list, and for every instance: a list of ids 5, 1, 5
    // prints 1 and then both 5s. A broken list still gets details for the entries reached before
    // the break.
    for (unsigned id = 0; id < pci_captab.size(); id++) {
        if (!(seen >> id & 1) || !pci_captab[id].printer)
            continue;
        auto walk = standard_capabilities(regs);
        while (walk.next())
            if ((walk.word() & 0xff) == id)
                pci_captab[id].printer(regs, unsigned(walk.offset()));
    }
    printf("\n");
}

/* Only the first of a kind is printed, and none without a version. */
static void print_extended_details(const pci_snapshot *regs, unsigned id)
{
    // The caller has checked that id lies in the table and has a printer.
    auto walk = extended_capabilities(regs);
    while (walk.next()) {
        if ((walk.word() & 0xffff) != id)
            continue;
        // The return below comes even for version 0, so a later entry with the same id is not
        // tried.
        if (walk.word() >> 16 & 0xf)
            pci_extcaptab[id].printer(regs, unsigned(walk.offset()));
        return;
    }
}

static void print_extended_capabilities(const pci_snapshot *regs)
{
    // Here the table may have up to 64 entries, and the shift below needs a 64-bit one to reach
    // them.
    std::uint64_t seen = 0;
    auto list = extended_capabilities(regs);

    printf("\n");
    while (list.next()) {
        const unsigned id = list.word() & 0xffff;
        const bool known = id < pci_extcaptab.size();
        printf("  Extended Capability Register at 0x%02x\n", unsigned(list.offset()));
        printf("    type: 0x%04x (%s)\n", id, known ? pci_extcaptab[id].name : "unknown");
        printf("    version: %d\n", int(list.word() >> 16 & 0xf));
        if (known)
            seen |= std::uint64_t{1} << id;
    }
    print_broken_end(list);
    // Unlike the standard list, a broken extended list gets no details at all, only the listing
    // above and the raw dump below.
    if (!list.broken())
        for (unsigned id = 0; id < pci_extcaptab.size(); id++)
            if (seen >> id & 1 && pci_extcaptab[id].printer)
                print_extended_details(regs, id);
    printf("\n");
    printf("  Extended Configuration Space:\n");
    pci_conf_print_regs(regs, PCI_EXTENDED, PCI_SPACE_SIZE);
}

static void print_snapshot(const pci_chipset_tag *pc, pci_tag tag, const pci_snapshot *regs,
                           pci_conf_printer printer)
{
    const unsigned type = pci_header_type(regs->at(PCI_HEADER));
    const pci_header_row *header = type < pci_headers.size() ? &pci_headers[type] : nullptr;
    // An unknown type is taken to end at 0x40, the size of the usual header. The same end starts
    // the device-dependent dump, so no word is left out or shown twice between the two.
    const unsigned end = header ? header->end : 0x40;

    printf("PCI configuration registers:\n");
    print_common_header(regs);
    if (header)
        printf("  Type %d (%s) header:\n", int(type), header->name);
    else
        printf("  Type %d header:\n", int(type));
    pci_conf_print_regs(regs, PCI_BAR, end);
    printf("\n");
    if (header)
        header->printer(pc, tag, regs);
    else
        printf("    Don't know how to pretty-print type %d header.\n", int(type));
    printf("\n");
    // The place of the list pointer depends on the header type, so an unknown type gets no
    // capabilities.
    if (header && regs->at(PCI_COMMAND) & PCI_STATUS_CAPABILITIES)
        print_standard_capabilities(regs);

    printf("  Device-dependent header:\n");
    pci_conf_print_regs(regs, end, PCI_EXTENDED);
    printf("\n");
    if (printer)
        printer(pc, tag, regs);
    else
        printf("    Don't know how to pretty-print device-dependent header.\n");

    const std::uint32_t extended = regs->at(PCI_EXTENDED);
    // Zero means an empty extended list, and all ones is what a read gives when nothing answers;
    // neither is a capability header.
    if (extended != 0 && extended != 0xffffffff)
        print_extended_capabilities(regs);
}

void pci_conf_print(const pci_chipset_tag *pc, pci_tag tag, pci_conf_printer printer)
{
    auto *regs = kmem_new<pci_snapshot>();
    for (int reg = 0; reg < PCI_SPACE_SIZE; reg += 4)
        regs->words[reg / 4] = pci_conf_read(pc, tag, reg);
    print_snapshot(pc, tag, regs, printer);
    // The snapshot is gone once the printers return, so none of them may keep the pointer.
    kmem_delete(regs);
}
