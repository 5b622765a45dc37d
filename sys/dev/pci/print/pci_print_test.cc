/*
 * Functions in words, most of them with random registers. Whether the words are right, another
 * program says: see tests/pci_print_test.
 */
#include "dev/pci/pci.h"
#include "dev/pci/print/conf_print.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/pci_function.h"
#include <array>
#include <initializer_list>
#include <span>

enum : unsigned { AGP = 0x02, SATA = 0x12 };
static constexpr unsigned FIRST = 0x48; /* behind the longest header */

// A capability to lay out. `words` counts its 32-bit words, the first one included, so the next
// capability starts 4 * words bytes on.
struct capability {
    unsigned id;
    unsigned words;
};

// 33 words in all, so the chain runs from 0x48 to 0xcc and stays below PCI_EXTENDED. MSI takes six
// words, the room it needs with a 64-bit address and the mask and pending registers.
static constexpr capability express[] = {
    {PCI_CAP_POWER, 2}, {PCI_CAP_MSI, 6}, {PCI_CAP_EXPRESS, 15}, {PCI_CAP_MSIX, 3}, {0x13, 2},
    {PCI_CAP_PCIX, 4},  {0x0a, 1},
};
static constexpr capability extended[] = {
    {0x01, 18}, {0x02, 28}, {0x03, 3}, {0x04, 4},  {0x05, 68}, {0x0d, 10}, {0x0e, 2},  {0x0f, 2},
    {0x10, 16}, {0x12, 12}, {0x13, 4}, {0x15, 13}, {0x16, 12}, {0x17, 3},  {0x18, 2},  {0x19, 36},
    {0x1b, 2},  {0x1d, 16}, {0x1e, 5}, {0x1f, 3},  {0x25, 3},  {0x26, 24}, {0x27, 66},
};
static constexpr capability older[] = {
    {AGP, 3}, {PCI_CAP_HYPERTRANSPORT, 7}, {SATA, 2}, {PCI_CAP_EA, 6}};
// Enhanced allocation takes seven words here against six above: a bridge has a word of bus numbers
// before the entry, which is one word and the four that follow it.
static constexpr capability of_bridge[] = {{PCI_CAP_PCIX, 4}, {0x0d, 2}, {PCI_CAP_EA, 7}};

/*
 * What says how the rest is to be read. `kind` is the type of a port of PCI Express, a command of
 * HyperTransport, or the clock of a PCI-X bus.
 */
static void make_valid(std::uint32_t *words, unsigned id, unsigned header, unsigned kind)
{
    switch (id) {
    case AGP:
        words[0] = (words[0] & 0xff00ffff) | 0x30 << 16;
        break;
    case PCI_CAP_HYPERTRANSPORT:
        words[0] = (words[0] & 0xffff) | kind << 16;
        break;
    case PCI_CAP_PCIX:
        // Bits 22 to 24 are part of the mode in a bridge alone; a device has other fields there.
        // Bit 25 stays random, so both modes can turn up.
        if (header == 1)
            words[0] = (words[0] & 0xfe3fffff) | kind << 22;
        break;
    case PCI_CAP_EXPRESS:
        // Version 2, the port type above it, and bit 24, which says that the port has a slot.
        words[0] = (words[0] & 0xff00ffff) | 1 << 24 | kind << 20 | 2 << 16;
        break;
    case SATA:
        words[1] = (words[1] & ~0xfu) | 6;
        break;
    case PCI_CAP_EA: /* one entry, of full length */
        words[0] = (words[0] & 0xffc0ffff) | 1 << 16;
        // The entry's first word comes after the bus numbers of a bridge, hence 1 + header, which
        // holds for header types 0 and 1.
        words[1 + header] = (words[1 + header] & ~7u) | 4;
        break;
    }
}

static void fill(pci_test_bus::function *f, unsigned header, std::span<const capability> standard,
                 unsigned kind, unsigned after_last = 0)
{
    // Word 0 keeps the id that plug() was given.
    for (unsigned i = 1; i < std::size(f->value); i++)
        f->value[i] = ktest_random();
    f->value[1] |= PCI_STATUS_CAPABILITIES;
    // Bit 23, the mark of a device with several functions, stays random.
    f->value[3] = (f->value[3] & ~0x007f0000u) | header << 16;
    f->value[(header == 2 ? PCI_CARDBUS_CAPABILITIES : PCI_CAPABILITIES) / 4] = FIRST;
    // A random word here would be taken for the header of an extended capability. add_extended has
    // to run after fill, which would overwrite its chain.
    f->value[PCI_EXTENDED / 4] = 0;

    unsigned at = FIRST;
    for (const capability &c : standard) {
        // The last element is told by its address. With `express`, 0x48 links to 0x50, since power
        // management takes two words, and 0x50 to 0x68.
        const unsigned next = &c == &standard.back() ? after_last : at + 4 * c.words;
        std::uint32_t &word = f->value[at / 4];
        word = (word & 0xffff0000) | next << 8 | c.id;
        make_valid(&word, c.id, header, kind);
        at = next;
    }
}

static void add_extended(pci_test_bus::function *f)
{
    unsigned at = PCI_EXTENDED;
    for (const capability &c : extended) {
        const unsigned next = &c == std::end(extended) - 1 ? 0 : at + 4 * c.words;
        // Next pointer, version 1 and id: the first word becomes 0x14810001, as the next
        // capability stands 72 bytes on, at 0x148.
        f->value[at / 4] = next << 20 | 1 << 16 | c.id;
        // Clearing bits 12 and 28 drops the top bit of both three-bit scales and leaves 0 to 3.
        if (c.id == 0x18) /* latencies have no larger scales */
            f->value[at / 4 + 1] &= 0xefffefff;
        at = next;
    }
}

KTEST(ports_of_pci_express)
{
    for (unsigned port : {0, 1, 4, 5, 6, 7, 8, 9, 10}) {
        pci_test_bus bus;
        auto &f = bus.plug(0, 0, 0x00011209);
        fill(&f, 0, express, port);
        add_extended(&f);
        pci_conf_print(&bus.pc, 0, nullptr);
    }
}

KTEST(older_functions)
{
    // The top five bits are the type: 0xa801 >> 11 is 0x15, the MSI mapping, here enabled; 0xa802
    // is the same type with the fixed bit instead.
    for (unsigned hypertransport :
         {0x0000, 0x2000, 0x4000, 0x8000, 0x9000, 0x9800, 0xa000, 0xa801, 0xa802, 0xb800, 0xc000}) {
        pci_test_bus bus;
        fill(&bus.plug(0, 0, 0x00011209), 0, older, hypertransport);
        pci_conf_print(&bus.pc, 0, nullptr);
    }
}

/* With windows of 16 or 32, and of 32 or 64 bits, that are not empty. */
KTEST(bridges)
{
    for (unsigned wide : {0, 1, 0, 1}) {
        pci_test_bus bus;
        auto &f = bus.plug(0, 0, 0x00011209);
        fill(&f, 1, of_bridge, 1 + wide);
        // The limit's top bit is set and the base's cleared, so the base byte is at most 0x70 and
        // the limit byte at least 0x80 before the low nibble, whatever the random bits are. A low
        // nibble of 1 marks a 32-bit window.
        f.value[0x1c / 4] = (f.value[0x1c / 4] & 0xffff7070) | 0x8000 | wide << 8 | wide;
        f.value[0x20 / 4] = (f.value[0x20 / 4] & 0x7ff07ff0) | 0x80000000;
        f.value[0x24 / 4] = (f.value[0x24 / 4] & 0x7ff07ff0) | 0x80000000 | wide << 16 | wide;
        f.value[0x28 / 4] &= 0x7fffffff;
        f.value[0x2c / 4] |= 0x80000000;
        f.value[0x30 / 4] = (f.value[0x30 / 4] & 0xffff7fff) | 0x80000000;
        pci_conf_print(&bus.pc, 0, nullptr);
    }
}

KTEST(bridges_to_cardbus)
{
    static constexpr capability standard[] = {{PCI_CAP_POWER, 2}};
    for (unsigned i = 0; i < 4; i++) {
        pci_test_bus bus;
        auto &f = bus.plug(0, 0, 0x00011209);
        fill(&f, 2, standard, 0);
        for (unsigned at = 0x2c; at <= 0x38; at += 4) /* ports have 16 bits */
            f.value[at / 4] &= 0xfffc;
        pci_conf_print(&bus.pc, 0, nullptr);
    }
}

/* What real functions show; all their other registers are 0. */
struct dumped_word {
    unsigned at;
    std::uint32_t value;
};
// The list goes 0x40, 0x80, 0x98. The last is enhanced allocation with four entries of five words,
// at 0x9c, 0xb0, 0xc4 and 0xd8.
static constexpr dumped_word network_controller[] = {
    {0x00, 0xa01e177d},  {0x04, 0x100006}, {0x08, 0x2000008},   {0x2c, 0xa11e177d},
    {0x34, 0x40},        {0x40, 0x28010},  {0x80, 0x80099811},  {0x84, 0x4},
    {0x88, 0xf0004},     {0x98, 0x40014},  {0x9c, 0x80ff0004},  {0xa0, 0x2},
    {0xa4, 0x3ffffffe},  {0xa8, 0x8430},   {0xb0, 0x80ff0044},  {0xb4, 0x60000002},
    {0xb8, 0xffffe},     {0xbc, 0x8430},   {0xc4, 0x80ff0494},  {0xc8, 0xa0000002},
    {0xcc, 0x1ffffe},    {0xd0, 0x8430},   {0xd8, 0x80ff04d4},  {0xdc, 0xe0000002},
    {0xe0, 0x1ffffe},    {0xe4, 0x8430},   {0x100, 0x1081000e}, {0x108, 0x1801000b},
    {0x10c, 0x40100a0},  {0x11c, 0x8430},  {0x128, 0x60000000}, {0x12c, 0x8430},
    {0x130, 0xa0000000}, {0x134, 0x8430},  {0x140, 0xe0000000}, {0x144, 0x8430},
    {0x180, 0x10010},    {0x184, 0x2},     {0x188, 0x19},       {0x18c, 0x800080},
    {0x190, 0x80},       {0x194, 0x10001}, {0x198, 0xa0340000}, {0x19c, 0x553},
    {0x1a0, 0x100}};
// The list does not ascend: 0xf0, 0xc4, 0x40, 0x54, 0x9c, 0x70.
static constexpr dumped_word host_bridge[] = {
    {0x00, 0x5a131002}, {0x04, 0x20100002}, {0x08, 0x6000002},  {0x0c, 0x800000},
    {0x2c, 0xa71115d9}, {0x34, 0xf0},       {0x40, 0xc0005408}, {0x44, 0xc1},
    {0x4c, 0x52742},    {0x50, 0xa71115d9}, {0x54, 0x90009c08}, {0x58, 0x1008},
    {0x5c, 0x1008},     {0x60, 0x3c},       {0x68, 0x40000000}, {0x6c, 0x78004e63},
    {0x70, 0x40005},    {0x84, 0x3000010},  {0x88, 0x300220},   {0x8c, 0xc0002031},
    {0x90, 0xe0000000}, {0x98, 0xd10},      {0x9c, 0xd03c7008}, {0xa0, 0x66},
    {0xa4, 0x83000000}, {0xac, 0x4179},     {0xc0, 0x80000000}, {0xc4, 0x2804008},
    {0xc8, 0x11110020}, {0xcc, 0xd0},       {0xd0, 0x7ff50e60}, {0xd4, 0x13},
    {0xe0, 0x50000},    {0xe4, 0xffffffff}, {0xf0, 0xa803c408}, {0xf4, 0x808000},
    {0xf8, 0x1},        {0xfc, 0xfec20008}};
static constexpr dumped_word pcix_bridge[] = {
    {0x00, 0x211000}, {0x04, 0x2300157},  {0x08, 0x1000001},  {0x0c, 0x804a20},
    {0x10, 0xfc01},   {0x14, 0xe0004004}, {0x1c, 0xe0000004}, {0x2c, 0x10001000},
    {0x34, 0x40},     {0x3c, 0x12110274}, {0x40, 0x6020001}};

KTEST(real_functions)
{
    for (std::span<const dumped_word> dump : std::initializer_list<std::span<const dumped_word>>{
             network_controller, host_bridge, pcix_bridge}) {
        pci_test_bus bus;
        auto &f = bus.plug(0, 0, 0);
        for (const dumped_word &word : dump)
            f.value[word.at / 4] = word.value;
        pci_conf_print(&bus.pc, 0, nullptr);
    }
}

/* As the bus prints it, with a list of capabilities that leads back to its start. */
KTEST(a_function_that_is_found)
{
    pci_test_bus bus;
    // FIRST as the last pointer closes the ring, so the test ends only if the walk over the list
    // stops by itself.
    fill(&bus.plug(0, 0, 0x122e8086), 0, express, PCI_PORT_ENDPOINT, FIRST);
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
