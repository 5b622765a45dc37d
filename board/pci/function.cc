/*
 * Keeps configuration words within their masks, and finds the memory behind a bus address from the
 * registers as they stand at that moment.
 */
#include "pci/function.h"

namespace board
{

static constexpr unsigned command_register = 0x04;
static constexpr std::uint32_t decodes_memory = 0x2;

void pci_function::write(unsigned at, std::uint32_t value)
{
    word &w = words_[at / 4];
    w.value &= ~(value & w.events);
    w.value = (w.value & ~w.writable) | (value & w.writable);
}

void pci_function::reset()
{
    words_ = initial_;
}

std::span<std::uint8_t> pci_function::memory_at(std::uint32_t address, unsigned size, bool to_write)
{
    if (!(read(command_register) & decodes_memory))
        return {};
    for (memory &m : memories_) {
        // A ROM takes no writes, and answers reads only when switched on.
        if (m.switch_bit && (to_write || !(read(m.switch_register) & m.switch_bit)))
            continue;
        // Below the base the difference wraps to a large number, so one comparison checks both
        // ends.
        const std::uint32_t offset = address - (read(m.address_register) & -m.bytes.size());
        if (offset < m.bytes.size())
            return std::span(m.bytes).subspan(offset, size);
    }
    return {};
}

} // namespace board
