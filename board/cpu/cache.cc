#include "cpu/cache.h"

#include <algorithm>

namespace board
{

const std::uint8_t *line_cache::read(std::uint32_t address)
{
    const std::uint32_t first = address / line * line;
    auto present = page(address).present[address % page_size / line];
    if (!present) {
        std::copy_n(memory_.ram(first), line, &copy_[first]);
        present = true;
    }
    return &copy_[address];
}

std::uint8_t *line_cache::write(std::uint32_t address)
{
    read(address);
    page(address).dirty[address % page_size / line] = true;
    return &copy_[address];
}

void line_cache::write_back(std::uint32_t address)
{
    auto dirty = page(address).dirty[address % page_size / line];
    if (!dirty)
        return;
    const std::uint32_t first = address / line * line;
    std::copy_n(&copy_[first], line, memory_.ram(first));
    dirty = false;
}

void line_cache::invalidate(std::uint32_t address)
{
    page(address).present[address % page_size / line] = false;
    page(address).dirty[address % page_size / line] = false;
}

void line_cache::clear()
{
    std::fill(pages_.begin(), pages_.end(), page_state{});
}

} // namespace board
