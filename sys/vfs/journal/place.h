/* Where a journal's log lies, as the file system remembers it. */
#pragma once

#include "vfs/vnode/vnode.h"
#include <bit>

struct journal_place {
    vnode *devvp;
    daddr_t first; /* in log blocks, as is the length */
    std::size_t count;
    std::size_t block_size;
    daddr_t volume_end; /* in units of 512 bytes: what is logged belongs before it */
};

/* There could be one. The device says whether it is there. */
constexpr bool journal_place_is_sound(const journal_place *place)
{
    return place->first >= 0 && place->block_size >= 512 && place->block_size <= 32768 &&
           std::has_single_bit(place->block_size) && place->count >= 3 &&
           place->count <= 0x7fffffff / place->block_size;
}
