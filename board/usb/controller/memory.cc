#include "usb/controller/memory.h"

#include <array>

namespace board
{

/* An empty packet has no buffer, and its descriptor may say anything about where that is. */
void controller_memory::read(std::uint32_t address, std::span<std::uint8_t> to)
{
    if (!to.empty() && !memory_.dma_read(address, to))
        throw controller_memory_error();
}

void controller_memory::write(std::uint32_t address, std::span<const std::uint8_t> from)
{
    if (!from.empty() && !memory_.dma_write(address, from))
        throw controller_memory_error();
}

void controller_memory::load(std::uint32_t address, std::span<std::uint32_t> words)
{
    std::array<std::uint8_t, 64> bytes;
    read(address, std::span(bytes).first(4 * words.size()));
    const std::uint8_t *b = bytes.data();
    for (std::uint32_t &w : words) {
        w = b[0] | b[1] << 8 | b[2] << 16 | std::uint32_t(b[3]) << 24;
        b += 4;
    }
}

void controller_memory::store(std::uint32_t address, std::span<const std::uint32_t> words)
{
    std::array<std::uint8_t, 64> bytes;
    std::uint8_t *b = bytes.data();
    for (std::uint32_t w : words)
        for (unsigned i = 0; i < 4; i++)
            *b++ = w >> 8 * i;
    write(address, std::span(bytes).first(4 * words.size()));
}

} // namespace board
