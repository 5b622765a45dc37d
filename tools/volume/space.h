/* The space of a new volume, handed out from the start of each group. */
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "ufs/ffs/fs.h"

namespace volume
{

class space
{
public:
    /* Writes the groups' headers into the disk's bytes, with everything free. */
    space(std::span<std::uint8_t> disk, const fs &);

    /* Up to a block, from this group or one of the next. Throws if the volume is full. */
    std::int64_t take(std::uint32_t group, std::uint32_t fragments);
    std::uint32_t take_inode(std::uint32_t group, bool directory);

    /* Writes counters, summary, and the superblock with its copies. */
    void finish(std::int64_t time);

private:
    struct group_state {
        cg *header;
        std::uint32_t next_inode = 0;
        std::uint32_t next_block; /* in fragments; no free block is before it */
        std::array<std::vector<std::uint32_t>, MAXFRAG> rests; /* [k]: ends of blocks */
    };

    void take_fragments(group_state &, std::uint32_t first, std::uint32_t end);
    std::int64_t take_from(std::uint32_t group, std::uint32_t fragments);
    void finish_group(std::uint32_t group, std::int64_t time);

    std::span<std::uint8_t> disk_;
    fs sb_;
    std::vector<group_state> groups_;
};

} // namespace volume
