/*
 * Counts a group's free space in one walk over its map of free fragments, keeping the current run
 * of fragments and the current run of free blocks. count_free returns the numbers, and count_group
 * stores them in a header whose map offsets must already be set.
 */
#include "counts.h"

#include <algorithm>

namespace volume
{

free_space count_free(const fs &sb, const std::uint8_t *map, std::uint32_t fragments)
{
    std::uint32_t per_block = sb.fs_frag, blocks = fragments / per_block;
    std::uint32_t longest = sb.fs_contigsumsize;
    free_space found;
    found.block_map.resize((blocks + 7) / 8);
    found.block_runs.resize(longest + 1);

    std::uint32_t blocks_in_row = 0;
    auto end_of_blocks = [&] {
        // The last counter also takes longer runs: if the longest is 8, a run of 11 blocks counts
        // there.
        if (blocks_in_row > 0 && longest > 0)
            found.block_runs[std::min(blocks_in_row, longest)]++;
        blocks_in_row = 0;
    };
    for (std::uint32_t start = 0; start < fragments; start += per_block) {
        std::uint32_t in_row = 0;
        auto end_of_run = [&] {
            found.fragments += static_cast<std::int32_t>(in_row);
            if (in_row > 0)
                found.runs[in_row]++;
            in_row = 0;
        };
        for (std::uint32_t i = start; i < std::min(start + per_block, fragments); i++) {
            if (bit(map, i))
                in_row++;
            else
                end_of_run();
        }
        if (in_row == per_block) {
            found.blocks++;
            set_bit(found.block_map.data(), start / per_block, true);
            blocks_in_row++;
        } else {
            // A run of fragments ends at the block's edge, even if the next block begins with free
            // ones.
            end_of_run();
            end_of_blocks();
        }
    }
    end_of_blocks();
    return found;
}

void count_group(const fs &sb, cg *header, std::uint32_t fragments)
{
    free_space found = count_free(sb, cg_blksfree(header), fragments);
    header->cg_cs.cs_nbfree = found.blocks;
    header->cg_cs.cs_nffree = found.fragments;
    std::ranges::copy(found.runs, header->cg_frsum);
    if (sb.fs_contigsumsize <= 0)
        return;
    std::ranges::copy(found.block_runs, cg_clustersum(header));
    std::ranges::copy(found.block_map, cg_clustersfree(header));
}

} // namespace volume
