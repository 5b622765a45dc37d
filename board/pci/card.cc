/*
 * Builds the two functions of a card, mostly as tables: define() gives a configuration word its
 * value at reset and the bits that software may set or clear, and add_memory() and add_rom()
 * attach bytes to the words that hold their addresses. The base class does the rest. Only product
 * data has behaviour of its own: a write to its address word starts a clock event, and
 * finish_product_data() then moves one word and turns the flag.
 */
#include "pci/card.h"

#include <algorithm>
#include <string_view>

namespace board
{

static constexpr std::uint32_t vendor = 0x1209;
static constexpr std::uint8_t product_id = 3, fixed_product_id = 4;
static constexpr std::uint32_t several_functions = 0x00800000;
static constexpr std::uint32_t has_capabilities = 0x00100000;
static constexpr std::uint32_t unclassified = 0xff000001; /* revision 1 */

enum : unsigned { /* capabilities of function 0 and where they stand */
                  power = 0x40,
                  interrupts = 0x50, /* MSI */
                  product = 0x80,
                  product_words = 0x84,
                  interrupt_table = 0xa0, /* MSI-X */
};
static constexpr std::uint32_t product_flag = 0x80000000;
static constexpr unsigned product_us = 10;

// The first word of a capability: capability(0x01, 0x50, 0x0603) is 0x06035001. A `next` of 0 ends
// the list.
static constexpr std::uint32_t capability(std::uint8_t id, unsigned next, std::uint32_t upper)
{
    return upper << 16 | next << 8 | id;
}

/* Two images without a program in them: one for a PC, one for everybody. */
static std::vector<std::uint8_t> rom(std::uint8_t product_id)
{
    constexpr std::size_t image_size = 512;
    // The images take the first 1024 of these 65536 bytes. The whole size must be a power of two,
    // since memory_at() makes an address mask of it.
    std::vector<std::uint8_t> bytes(64 << 10, 0xff);
    for (unsigned n = 0; n < 2; n++) {
        // 24 bytes, as their own length field says. Here product_id is the parameter, which hides
        // the constant, so that function 1 shows its own number.
        const std::uint8_t about[] = {'P',
                                      'C',
                                      'I',
                                      'R',
                                      vendor & 0xff,
                                      vendor >> 8,
                                      product_id,
                                      0,
                                      0,
                                      0,
                                      24,
                                      0,
                                      0,
                                      0,
                                      0,
                                      0xff, /* revision; unclassified */
                                      1,
                                      0,
                                      1,
                                      0,
                                      std::uint8_t(n),
                                      std::uint8_t(n ? 0x80 : 0), /* the last one */
                                      0,
                                      0};
        const auto image = bytes.begin() + n * image_size;
        std::fill_n(image, image_size, 0);
        image[0] = 0x55;
        image[1] = 0xaa;
        image[0x18] = 0x1c;
        std::copy(std::begin(about), std::end(about), image + 0x1c);
    }
    return bytes;
}

// Drivers learn a memory's size from the writable bits: all ones written to 0x10 read back as
// 0xfff0000c, whose lowest address bit is 1 MiB. So these masks must agree with the sizes given to
// add_memory() and add_rom().
pci_card_function::pci_card_function(clock &clock, pci_card_faults faults)
    : clock_(clock), faults_(faults), product_data_done_([this] { finish_product_data(); })
{
    define(0x00, {.value = product_id << 16 | vendor});
    define(0x04, {.value = has_capabilities, .writable = 0x407, .events = 0xf9000000});
    define(0x08, {.value = unclassified});
    define(0x0c, {.value = several_functions, .writable = 0xffff});
    /* 1 MiB, prefetchable, anywhere in 64 bits */
    define(0x10, {.value = 0x1010000c, .writable = 0xfff00000});
    define(0x14, {.writable = 0xffffffff});
    /* 256 ports; only 16 bits of their address are looked at */
    define(0x18, {.value = 0x00000001, .writable = 0x0000ff00});
    define(0x1c, {.value = 0x10000000, .writable = 0xfffff000});
    define(0x2c, {.value = 0x0001 << 16 | vendor});
    define(0x30, {.writable = 0xffff0001});
    // The list runs 0x40, 0x50, 0x80, 0xa0, each entry holding the place of the next.
    define(0x34, {.value = power});
    define(0x3c, {.value = 0x0100, .writable = 0xff});
    add_memory(0x10, 1 << 20);
    add_memory(0x1c, 4096);
    add_rom(0x30, rom(product_id), 0x30, 0x1);

    /* All power states; what the function knows survives them. */
    define(power, {.value = capability(0x01, interrupts, 0x0603)});
    define(power + 4, {.value = 0x8, .writable = 0x103, .events = 0x8000});
    /* Eight messages that can be masked one by one, with 64-bit addresses. */
    define(interrupts, {.value = capability(0x05, product, 0x0186), .writable = 0x00710000});
    define(interrupts + 4, {.writable = 0xfffffffc});
    define(interrupts + 8, {.writable = 0xffffffff});
    define(interrupts + 12, {.writable = 0xffff});
    define(interrupts + 16, {.writable = 0xff});
    define(product, {.value = capability(0x03, interrupt_table, 0), .writable = 0xffff0000});
    define(product_words, {.writable = 0xffffffff});
    /* Sixteen messages, their table at the start of the small memory. */
    const unsigned next = faults.looping ? power : faults.misaligned ? 0x3du : 0u;
    // Both faults of the list are made in this last entry: back to 0x40, or on to 0x3d, which is
    // no multiple of 4. The 15 stands for sixteen messages, as the field holds one less.
    define(interrupt_table, {.value = capability(0x11, next, 15), .writable = 0xc0000000});
    // The low three bits name address register 3, which is 0x1c, and the rest is an offset: 0 for
    // the table, 0x800 for the pending bits in the next word.
    define(interrupt_table + 4, {.value = 0x003});
    define(interrupt_table + 8, {.value = 0x803});

    /* A name, and the end tag. */
    constexpr std::string_view text("\x82\x0f\0Quarix PCI card\x78", 19);
    // The text has a zero byte inside, hence its explicit length. Byte i goes to word i / 4,
    // lowest bits first: bytes 4 to 7 make 0x69726175.
    for (std::size_t i = 0; i < text.size(); i++)
        product_data_[i / 4] |= std::uint32_t(std::uint8_t(text[i])) << 8 * (i % 4);
}

/* Product data moves one word at a time, and the flag turns over when it has. */
void pci_card_function::write(unsigned at, std::uint32_t value)
{
    // Stored first, since the event reads its order back from the register. With `silent` no event
    // follows, and the flag stays as software wrote it.
    pci_function::write(at, value);
    if (at == product && !faults_.silent)
        clock_.after(clock_.from_microseconds(product_us), product_data_done_);
}

void pci_card_function::finish_product_data()
{
    const std::uint32_t order = pci_function::read(product);
    // Bits 16 to 30 are a byte address, so a shift by 18 gives the word. The flag lands on bit 13,
    // and the remainder drops it: 0x80400000 becomes 0x2010, and modulo 64 that is word 16.
    std::uint32_t &word = product_data_[(order >> 18) % product_data_.size()];
    // A set flag asks for a write to the card's data, a clear one for a read. The results go back
    // with set() and not write(), so that turning the flag starts no new transfer.
    if (order & product_flag)
        word = pci_function::read(product_words);
    else
        set(product_words, word);
    set(product, order ^ product_flag);
}

void pci_card_function::reset()
{
    // A transfer under way would otherwise turn the flag after the reset. The product data itself
    // is kept.
    clock_.cancel(product_data_done_);
    pci_function::reset();
}

// The allocation entries are each a header, a base and a largest offset. The header's low three
// bits count the words after it, 4 when base and offset have 64 bits and 2 otherwise. The low two
// bits of base and offset are not part of the number, so 0x000ffffe means 1 MiB. Of all these
// words only the ROM's switch can be written.
pci_fixed_function::pci_fixed_function()
{
    constexpr unsigned allocation = 0x40;
    constexpr std::uint32_t enabled = 0x80000000, writable = 0x40000000;

    define(0x00, {.value = fixed_product_id << 16 | vendor});
    define(0x04, {.value = has_capabilities, .writable = 0x407, .events = 0xf9000000});
    define(0x08, {.value = unclassified});
    define(0x0c, {.value = several_functions, .writable = 0xffff});
    define(0x34, {.value = allocation});

    /* In place of the address registers 0 and 2, and of the ROM's, which is off at first. */
    define(allocation, {.value = capability(0x14, 0, 3)});
    define(allocation + 4, {.value = enabled | 0xff0100 | 0 << 4 | 4}); /* prefetchable */
    define(allocation + 8, {.value = 0x12000002});
    define(allocation + 12, {.value = 0x000ffffe});
    define(allocation + 16, {.value = 0});
    define(allocation + 20, {.value = 0});
    define(allocation + 24, {.value = enabled | 0xff0000 | 2 << 4 | 2});
    define(allocation + 28, {.value = 0x12100000});
    define(allocation + 32, {.value = 0x00000ffc});
    define(allocation + 36, {.value = writable | 0xff0000 | 8 << 4 | 2, .writable = enabled});
    define(allocation + 40, {.value = 0x12200000});
    define(allocation + 44, {.value = 0x0000fffc});
    add_memory(allocation + 8, 1 << 20);
    add_memory(allocation + 28, 4096);
    // Unlike in function 0, the switch stands in the entry's header, one word before the address.
    add_rom(allocation + 40, rom(fixed_product_id), allocation + 36, enabled);
}

} // namespace board
