/*
 * The joint translation buffer: every entry maps a pair of pages, and a page size of its
 * own.
 */
#pragma once

#include <array>
#include <cstdint>

namespace board
{

struct tlb_entry {
    std::uint32_t hi = 0;
    std::uint32_t lo[2] = {};
    std::uint32_t mask = 0;

    static constexpr std::uint32_t global = 1, valid = 2, dirty = 4, cache_mode = 0x38,
                                   uncached = 0x10;

    std::uint32_t pair_mask() const { return mask | 0x1fff; }
    bool is_global() const { return lo[0] & global; }
    bool matches(std::uint32_t address, std::uint32_t asid) const
    {
        return !((address ^ hi) & ~pair_mask()) && (is_global() || (hi & 0xff) == asid);
    }
};

class tlb
{
public:
    explicit tlb(unsigned entries) : size_(entries) {}

    unsigned size() const { return size_; }
    tlb_entry &operator[](unsigned index) { return entries_[index]; }
    const tlb_entry &operator[](unsigned index) const { return entries_[index]; }

    static constexpr int missing = -1, twice = -2;
    /* Index of the one entry for this address, or `missing`, or `twice`. */
    int find(std::uint32_t address, std::uint32_t asid) const
    {
        int found = missing;
        for (unsigned i = 0; i < size_; i++) {
            if (entries_[i].matches(address, asid))
                found = found == missing ? int(i) : twice;
        }
        return found;
    }

private:
    unsigned size_;
    std::array<tlb_entry, 64> entries_;
};

} // namespace board
