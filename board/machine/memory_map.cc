/*
 * Sends physical accesses to RAM or to the device whose window contains them, and keeps the
 * processor informed about changes in RAM. A DMA write announces its pages to the user, copies the
 * bytes and then reports the decoded lines that were hit through ram_written(). Loading an image
 * takes the same path. Without a user, the memory works the same and nobody is told.
 */
#include "machine/memory_map.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace board
{

memory_map::memory_map(std::uint32_t ram_size)
    : ram_size_(ram_size), ram_(ram_size), code_lines_(ram_size / page_size)
{
}

void memory_map::attach(std::uint32_t base, std::uint32_t size, device &behind)
{
    windows_.push_back({base, size, &behind});
}

void memory_map::reset()
{
    for (const window &w : windows_)
        w.behind->reset();
}

bool memory_map::in_ram(std::uint32_t address, std::size_t size) const
{
    // Written with a subtraction because address + size could overflow.
    return address <= ram_size_ && size <= ram_size_ - address;
}

void memory_map::load(std::uint32_t address, std::span<const std::uint8_t> bytes)
{
    if (!dma_write(address, bytes))
        throw std::out_of_range("the board has not enough memory for this image");
}

const memory_map::window *memory_map::find(std::uint32_t address, unsigned size) const
{
    for (const window &w : windows_) {
        // An address below the base wraps to a large offset and usually fails the first
        // comparison; the second one refuses an access that runs over the window's end.
        if (address - w.base < w.size && address - w.base + size <= w.size)
            return &w;
    }
    return nullptr;
}

bool memory_map::device_read(std::uint32_t address, unsigned size, std::uint32_t &value)
{
    const window *w = find(address, size);
    return w && w->behind->read(address - w->base, size, value);
}

bool memory_map::device_write(std::uint32_t address, unsigned size, std::uint32_t value)
{
    const window *w = find(address, size);
    return w && w->behind->write(address - w->base, size, value);
}

bool memory_map::dma_read(std::uint32_t address, std::span<std::uint8_t> to)
{
    if (!in_ram(address, to.size()))
        return false;
    std::copy_n(ram(address), to.size(), to.data());
    return true;
}

bool memory_map::dma_write(std::uint32_t address, std::span<const std::uint8_t> from)
{
    if (!in_ram(address, from.size()))
        return false;
    const std::uint32_t end = address + from.size();
    // The user hears of each page before its bytes change. A write of 0x20 bytes at 0x1ff0
    // announces the pages 0x1000 and 0x2000.
    for (std::uint32_t page = address & -page_size; user_ && page < end; page += page_size)
        user_->bus_master_writes(page);
    std::copy(from.begin(), from.end(), ram(address));
    ram_written(address, from.size());
    return true;
}

static std::uint64_t line_bit(std::uint32_t address)
{
    return std::uint64_t(1) << (address % page_size / 64);
}

void memory_map::add_code_line(std::uint32_t address)
{
    code_lines_[address / page_size] |= line_bit(address);
}

void memory_map::ram_written(std::uint32_t address, std::uint32_t size)
{
    const std::uint64_t end = std::uint64_t(address) + size;
    while (address < end) {
        const std::uint32_t page = address / page_size * page_size;
        // The last byte written in this page.
        const std::uint32_t last =
            std::min<std::uint64_t>(end, std::uint64_t(page) + page_size) - 1;
        /* Every line from the first to the last one touched. */
        const std::uint64_t touched = ((line_bit(last) << 1) - 1) & ~(line_bit(address) - 1);
        if (user_ && (code_lines_[page / page_size] & touched))
            user_->code_written(page);
        address = last + 1;
    }
}

} // namespace board
