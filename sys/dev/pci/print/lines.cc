/*
 * Prints registers from tables of pci_line. pci_print_lines fetches a word from the snapshot for
 * each line that lies inside the space, while pci_print_fields applies its lines to one word and
 * ignores their offsets. Both hand the word to print_line, which cuts out the field and lets the
 * shape choose how it is written.
 */
#include "dev/pci/print/lines.h"
#include "kern/base/printf.h"

static void print_line(std::uint32_t word, const pci_line &line)
{
    // Shifting a 32-bit one by 32 is undefined, so the mask of a full-width field is written out.
    const std::uint32_t mask = line.width == 32 ? 0xffffffff : (1u << line.width) - 1;
    const unsigned field = word >> line.low & mask;

    switch (line.shape) {
    case pci_line::TEXT:
        return printf("%s", line.text);
    case pci_line::VALUE:
        return printf(line.text, field + line.base);
    case pci_line::PLACED:
        return printf(line.text, field << line.low);
    case pci_line::SHIFTED:
        return printf(line.text, line.base << field);
    case pci_line::FLAG:
        return printf("      %s: %s\n", line.text, field ? "on" : "off");
    case pci_line::CHOICE:
        return printf(line.text, line.words[field]);
    case pci_line::SHOWN:
        printf("%s", line.text);
        return line.show(field);
    }
}

void pci_print_lines(const pci_snapshot *regs, unsigned at, std::span<const pci_line> lines)
{
    for (const pci_line &line : lines)
        if (at + line.offset < PCI_SPACE_SIZE)
            print_line(regs->at(at + line.offset), line);
}

void pci_print_fields(std::uint32_t value, std::span<const pci_line> lines)
{
    for (const pci_line &line : lines)
        print_line(value, line);
}
