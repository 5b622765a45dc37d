/*
 * Functions whose registers are random, in words. Whether the words are right, another program
 * says: see tests/pci_print_test.
 */
#include "dev/pci/pci.h"
#include "dev/pci/print/conf_print.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/pci_function.h"
#include <array>
#include <initializer_list>

struct capability {
    unsigned id;
    unsigned words;
};

static constexpr capability standard[] = {
    {PCI_CAP_POWER, 2}, {PCI_CAP_MSI, 6}, {PCI_CAP_EXPRESS, 15},
    {PCI_CAP_MSIX, 3},  {0x13, 2},        {PCI_CAP_PCIX, 4},
    {0x08, 3},          {0x12, 2},        {0x02, 3},
    {0x0a, 1},
};
static constexpr capability extended[] = {
    {0x01, 18}, {0x02, 28}, {0x03, 3}, {0x04, 4},  {0x05, 68}, {0x0d, 10}, {0x0e, 2},  {0x0f, 2},
    {0x10, 16}, {0x12, 12}, {0x13, 4}, {0x15, 13}, {0x16, 12}, {0x17, 3},  {0x18, 2},  {0x19, 36},
    {0x1b, 2},  {0x1d, 16}, {0x1e, 5}, {0x1f, 3},  {0x25, 3},  {0x26, 24}, {0x27, 66},
};

static void fill(pci_test_bus::function *f, unsigned port, unsigned after_last = 0)
{
    for (unsigned i = 1; i < std::size(f->value); i++)
        f->value[i] = ktest_random();
    f->value[1] |= PCI_STATUS_CAPABILITIES;
    f->value[3] &= ~0x007f0000u;
    f->value[PCI_CAPABILITIES / 4] = 0x40;

    unsigned at = 0x40;
    for (const capability &c : standard) {
        const unsigned next = &c == std::end(standard) - 1 ? after_last : at + 4 * c.words;
        std::uint32_t &word = f->value[at / 4];
        word = (word & 0xffff0000) | next << 8 | c.id;
        if (c.id == PCI_CAP_EXPRESS)
            word = (word & 0xff00ffff) | 1 << 24 | port << 20 | 2 << 16;
        at = next;
    }
    at = PCI_EXTENDED;
    for (const capability &c : extended) {
        const unsigned next = &c == std::end(extended) - 1 ? 0 : at + 4 * c.words;
        f->value[at / 4] = next << 20 | 1 << 16 | c.id;
        if (c.id == 0x18) /* latencies have no larger scales */
            f->value[at / 4 + 1] &= 0xefffefff;
        at = next;
    }
}

KTEST(registers_in_words)
{
    for (unsigned port : {0, 1, 4, 5, 6, 7, 8, 9, 10}) {
        pci_test_bus bus;
        fill(&bus.plug(0, 0, 0x00011209), port);
        pci_conf_print(&bus.pc, 0, nullptr);
    }
}

/* As the bus prints it, with a list of capabilities that leads back to its start. */
KTEST(a_function_that_is_found)
{
    pci_test_bus bus;
    fill(&bus.plug(0, 0, 0x122e8086), PCI_PORT_ENDPOINT, 0x40);
    pci_child_args pa = {.pa_pc = &bus.pc,
                         .pa_flags = PCIBUS_MEM_ENABLED,
                         .pa_id = 0x122e8086,
                         .pa_class = 0x02800001,
                         .pa_intrswiz = 2,
                         .pa_intrpin = 1};
    pci_config_dump = 1;
    KCHECK_EQ(pciprint(&pa, "pci0"), 1);
    pci_config_dump = 0;
}
