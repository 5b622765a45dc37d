/*
 * A cache that forgets nothing by itself: the strictest one that hardware could be. Lines
 * keep their own copy of memory, so that a missing write-back or invalidation shows each
 * time instead of once a month.
 *
 * Whether a line is there, and whether it was written, matters only where somebody else
 * writes to the same page: a bus master, or the processor past its cache. Such a page is
 * shared, and kept line by line. Every other page is kept whole: it is fetched when first
 * used, and the processor has it to itself without asking for each line. Once such a page
 * becomes shared, its lines are taken for cached unless they were invalidated and hold what
 * memory holds.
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

    /* Instructions are always kept line by line. */
    enum class use { instructions, data };
    line_cache(memory_map &memory, std::uint32_t way_size, std::uint32_t ways, use what)
        : memory_(memory), set_size_(way_size * ways), use_(what), copy_(memory.ram_size()),
          pages_(memory.ram_size() / page_size)
    {
        clear();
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

    bool is_shared(std::uint32_t address) const { return page(address).shared; }
    /* Call before somebody else writes to the page. True: it was the processor's alone. */
    bool share(std::uint32_t address);

    /* Was any of these bytes written here, and memory does not have it yet? */
    bool is_ahead(std::uint32_t address, std::uint32_t size) const;

    void write_back(std::uint32_t address);
    void invalidate(std::uint32_t address);
    void clear();

    /* Calls visit(address) for every line that an operation by index reaches. */
    template <typename Visit>
    void each_indexed(std::uint32_t index, Visit visit) const
    {
        for (std::uint32_t at = index % set_size_ / line * line; at < memory_.ram_size();
             at += set_size_) {
            if (is_present(at))
                visit(at);
        }
    }

private:
    static constexpr std::uint32_t lines = page_size / line;

    /* Of a page that is not shared, all lines are present and dirty, or none. */
    struct page_state {
        std::bitset<lines> present, dirty;
        std::bitset<lines> invalidated; /* since the page was fetched */
        bool shared = false;
    };
    bool is_present(std::uint32_t address) const
    {
        return page(address).present[address % page_size / line];
    }
    page_state &page(std::uint32_t address) { return pages_[address / page_size]; }
    const page_state &page(std::uint32_t address) const { return pages_[address / page_size]; }
    void fetch(std::uint32_t address, std::uint32_t size);

    memory_map &memory_;
    std::uint32_t set_size_;
    use use_;
    zeroed_memory copy_;
    std::vector<page_state> pages_;
};

} // namespace board
