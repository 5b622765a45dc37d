/*
 * A cache that forgets nothing by itself: the strictest one that hardware could be. Lines
 * are fetched when first used and then keep their own copy of memory, so that a missing
 * write-back or invalidation shows each time instead of once a month.
 */
#pragma once

#include "machine/memory_map.h"

#include <bitset>
#include <cstdint>
#include <vector>

namespace board
{

class line_cache
{
public:
    static constexpr std::uint32_t line = 32;

    line_cache(memory_map &memory, std::uint32_t way_size, std::uint32_t ways)
        : memory_(memory), way_size_(way_size), ways_(ways), copy_(memory.ram_size()),
          pages_(memory.ram_size() / page_size)
    {
    }

    /* The cached bytes at a physical address, up to the end of its line. */
    const std::uint8_t *read(std::uint32_t address);
    std::uint8_t *write(std::uint32_t address);

    /* For a debugger: what is seen at one byte, and changing it, without fetching its line. */
    std::uint8_t peek(std::uint32_t address) const
    {
        return is_present(address) ? copy_[address] : *memory_.ram(address);
    }
    void poke(std::uint32_t address, std::uint8_t value) { copy_[address] = value; }

    std::uint8_t *page_bytes(std::uint32_t address) { return &copy_[address & -page_size]; }
    /* Can the whole page be used without asking for each line? */
    bool holds_page(std::uint32_t address) const { return page(address).present.all(); }
    bool owns_page(std::uint32_t address) const { return page(address).dirty.all(); }

    void write_back(std::uint32_t address);
    void invalidate(std::uint32_t address);
    void clear();

    /* Calls visit(address) for every line that an operation by index reaches. */
    template <typename Visit>
    void each_indexed(std::uint32_t index, Visit visit) const
    {
        const std::uint32_t size = way_size_ * ways_;
        for (std::uint32_t at = index % size / line * line; at < memory_.ram_size(); at += size) {
            if (is_present(at))
                visit(at);
        }
    }

private:
    struct page_state {
        std::bitset<page_size / line> present, dirty;
    };
    bool is_present(std::uint32_t address) const
    {
        return page(address).present[address % page_size / line];
    }
    page_state &page(std::uint32_t address) { return pages_[address / page_size]; }
    const page_state &page(std::uint32_t address) const { return pages_[address / page_size]; }

    memory_map &memory_;
    std::uint32_t way_size_, ways_;
    std::vector<std::uint8_t> copy_;
    std::vector<page_state> pages_;
};

} // namespace board
