/*
 * Moves descriptors and transfer data between a controller and RAM, and throws when an access is
 * refused. Descriptor words pass through `load` and `store` without a look at the cache, while
 * `read` and `write` end the run if the processor's cache is ahead of RAM in the buffer.
 */
#include "usb/controller/memory.h"

#include "machine/kernel_bug.h"

#include <array>

namespace board
{

static constexpr std::uint32_t cache_line = 32;

/* An empty packet has no buffer, and its descriptor may say anything about where that is. */
void controller_memory::read(std::uint32_t address, std::span<std::uint8_t> to)
{
    if (to.empty())
        return;
    if (!memory_.dma_read(address, to))
        throw controller_memory_error();
    if (memory_.cache_is_ahead(address, to.size()))
        kernel_bug("USB: old data would be sent from 0x%08x (%zu bytes): the processor's cache "
                   "was not written back",
                   address, to.size());
}

void controller_memory::write(std::uint32_t address, std::span<const std::uint8_t> from)
{
    if (from.empty())
        return;
    // Whole lines count, because a dirty line written back later would overwrite the new data even
    // if only its neighbours were changed. Ten bytes at 0x1005 are checked from 0x1000 to 0x1020.
    const std::uint32_t first = address & -cache_line;
    const std::uint32_t end = (address + from.size() + cache_line - 1) & -cache_line;
    if (memory_.cache_is_ahead(first, end - first))
        kernel_bug("USB: data arrives at 0x%08x (%zu bytes) under dirty lines of the processor's "
                   "cache, which was neither written back nor invalidated",
                   address, from.size());
    if (!memory_.dma_write(address, from))
        throw controller_memory_error();
}

void controller_memory::load(std::uint32_t address, std::span<std::uint32_t> words)
{
    // Room for 16 words, the most that one call may load.
    std::array<std::uint8_t, 64> bytes;
    if (!memory_.dma_read(address, std::span(bytes).first(4 * words.size())))
        throw controller_memory_error();
    const std::uint8_t *b = bytes.data();
    for (std::uint32_t &w : words) {
        // The top byte is cast first: as a promoted int it could be shifted into the sign bit.
        w = b[0] | b[1] << 8 | b[2] << 16 | std::uint32_t(b[3]) << 24;
        b += 4;
    }
}

const std::uint8_t *controller_memory::view(std::uint32_t address, std::uint32_t size)
{
    if (const std::uint8_t *bytes = memory_.dma_view(address, size))
        return bytes;
    throw controller_memory_error();
}

void controller_memory::store(std::uint32_t address, std::span<const std::uint32_t> words)
{
    // As in `load`, 16 words are the limit.
    std::array<std::uint8_t, 64> bytes;
    std::uint8_t *b = bytes.data();
    for (std::uint32_t w : words)
        for (unsigned i = 0; i < 4; i++)
            *b++ = w >> 8 * i;
    if (!memory_.dma_write(address, std::span(bytes).first(4 * words.size())))
        throw controller_memory_error();
}

} // namespace board
