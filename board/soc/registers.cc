/*
 * Answers bus accesses from a list of words fixed at construction. Reads and writes share one
 * lookup, whose null result becomes the false that refuses the access.
 */
#include "soc/registers.h"

namespace board
{

register_bank::register_bank(std::vector<word_register> layout)
{
    for (const word_register &word : layout)
        cells_.push_back({word, word.initial});
}

register_bank::cell *register_bank::find(std::uint32_t offset, unsigned size)
{
    if (size != 4)
        return nullptr;
    // The first cell wins if an offset is listed twice.
    for (cell &c : cells_) {
        if (c.layout.offset == offset)
            return &c;
    }
    return nullptr;
}

bool register_bank::read(std::uint32_t offset, unsigned size, std::uint32_t &value)
{
    const cell *c = find(offset, size);
    if (c)
        value = c->value;
    return c;
}

bool register_bank::write(std::uint32_t offset, unsigned size, std::uint32_t value)
{
    cell *c = find(offset, size);
    // Read-only bits survive: 0x1234 with writable 0xff00, written with 0xabcdef99, becomes
    // 0xef34.
    if (c)
        c->value = (c->value & ~c->layout.writable) | (value & c->layout.writable);
    return c;
}

void register_bank::reset()
{
    for (cell &c : cells_)
        c.value = c.layout.initial;
}

} // namespace board
