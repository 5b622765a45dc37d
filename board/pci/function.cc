#include "pci/function.h"

namespace board
{

static constexpr unsigned command_register = 0x04;
static constexpr std::uint32_t decodes_memory = 0x2;
static constexpr std::uint32_t rom_enabled = 0x1;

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
        const bool is_rom = m.address_register == rom_register;
        if (is_rom && (to_write || !(read(rom_register) & rom_enabled)))
            continue;
        const std::uint32_t offset = address - (read(m.address_register) & -m.bytes.size());
        if (offset < m.bytes.size())
            return std::span(m.bytes).subspan(offset, size);
    }
    return {};
}

} // namespace board
