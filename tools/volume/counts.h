/* The numbers that a group keeps about its maps. */
#pragma once

#include <array>
#include <vector>

#include "ufs/ffs/fs.h"

namespace volume
{

inline bool bit(const std::uint8_t *map, std::uint32_t number)
{
    return map[number / 8] >> number % 8 & 1;
}
inline void set_bit(std::uint8_t *map, std::uint32_t number, bool value)
{
    std::uint8_t mask = static_cast<std::uint8_t>(1 << number % 8);
    map[number / 8] =
        static_cast<std::uint8_t>(value ? map[number / 8] | mask : map[number / 8] & ~mask);
}

struct free_space {
    std::int32_t blocks = 0;
    std::int32_t fragments = 0;               /* outside of free blocks */
    std::array<std::int32_t, MAXFRAG> runs{}; /* [k]: of k fragments inside blocks */
    std::vector<std::uint8_t> block_map;      /* the free blocks */
    std::vector<std::int32_t> block_runs;     /* [k]: of k free blocks */
};
free_space count_free(const fs &, const std::uint8_t *map, std::uint32_t fragments);
inline void add(csum_total &total, const csum &group)
{
    total.cs_ndir = total.cs_ndir + group.cs_ndir;
    total.cs_nbfree = total.cs_nbfree + group.cs_nbfree;
    total.cs_nifree = total.cs_nifree + group.cs_nifree;
    total.cs_nffree = total.cs_nffree + group.cs_nffree;
}
/* A group's header gets what follows from its map of free fragments. */
void count_group(const fs &, cg *header, std::uint32_t fragments);

} // namespace volume
