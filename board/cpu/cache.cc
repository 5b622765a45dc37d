#include "cpu/cache.h"

#include <algorithm>

namespace board
{

/* From the start of the aligned piece around the address. */
void line_cache::fetch(std::uint32_t address, std::uint32_t size)
{
    const std::uint32_t first = address / size * size;
    std::copy_n(memory_.ram(first), size, &copy_[first]);
}

const std::uint8_t *line_cache::read(std::uint32_t address)
{
    page_state &p = page(address);
    const std::uint32_t n = address % page_size / line;
    if (!p.present[n] && p.shared) {
        fetch(address, line);
        p.present[n] = true;
    } else if (!p.present[n]) {
        fetch(address, page_size);
        p.present.set();
        p.dirty.set();
        p.invalidated.reset();
    }
    return &copy_[address];
}

std::uint8_t *line_cache::write(std::uint32_t address)
{
    read(address);
    page(address).dirty[address % page_size / line] = true;
    return &copy_[address];
}

bool line_cache::share(std::uint32_t address)
{
    page_state &p = page(address);
    if (p.shared)
        return false;
    p.shared = true;
    if (p.present.none())
        return false;
    const std::uint32_t first = address & -page_size;
    for (std::uint32_t n = 0; n < lines; n++) {
        const std::uint8_t *cached = &copy_[first + n * line];
        const bool written = !std::equal(cached, cached + line, memory_.ram(first + n * line));
        p.dirty[n] = written;
        p.present[n] = written || !p.invalidated[n];
    }
    return true;
}

bool line_cache::is_ahead(std::uint32_t address, std::uint32_t size) const
{
    for (; size; address++, size--) {
        if (page(address).dirty[address % page_size / line] &&
            copy_[address] != *memory_.ram(address))
            return true;
    }
    return false;
}

void line_cache::write_back(std::uint32_t address)
{
    page_state &p = page(address);
    const std::uint32_t n = address % page_size / line;
    if (!p.dirty[n])
        return;
    const std::uint32_t first = address / line * line;
    std::copy_n(&copy_[first], line, memory_.ram(first));
    p.dirty[n] = !p.shared;
}

void line_cache::invalidate(std::uint32_t address)
{
    page_state &p = page(address);
    const std::uint32_t n = address % page_size / line;
    if (p.shared) {
        p.present[n] = p.dirty[n] = false;
    } else if (p.present[n]) {
        fetch(address, line);
        p.invalidated[n] = true;
    }
}

void line_cache::clear()
{
    page_state empty;
    empty.shared = use_ == use::instructions;
    std::fill(pages_.begin(), pages_.end(), empty);
}

} // namespace board
