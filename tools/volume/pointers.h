/* Where an inode says that its blocks are. */
#pragma once

#include "image.h"
#include "ufs/ffs/fs.h"

namespace volume
{

/*
 * The pointer to one of a file's blocks. `take()` gives an address to an indirect block that is
 * missing; with 0 there is none, nor is the pointer.
 */
template <class Inode, class Take>
auto pointer_to(std::span<std::uint8_t> disk, const fs &sb, Inode &inode, std::int64_t block,
                Take take) -> std::remove_extent_t<decltype(Inode::db)> *
{
    using pointer = std::remove_extent_t<decltype(Inode::db)>;
    if (block < UFS_NDADDR)
        return &inode.db[block];
    block -= UFS_NDADDR;

    std::int64_t covered = sb.fs_nindir;
    int level = 0;
    for (; block >= covered; covered *= sb.fs_nindir, level++)
        block -= covered;
    pointer *at = &inode.ib[level];
    while (covered > 1) {
        if (*at == 0)
            *at = static_cast<decltype(+*at)>(take());
        if (*at == 0)
            return nullptr;
        covered /= sb.fs_nindir;
        at = record_at<pointer>(disk, std::uint64_t(*at) << sb.fs_fshift) + block / covered;
        block %= covered;
    }
    return at;
}

} // namespace volume
