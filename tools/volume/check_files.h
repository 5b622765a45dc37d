/* The first pass over a volume's inodes: what each is, and which blocks it holds. */
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "faults.h"
#include "ufs/ffs/fs.h"

namespace volume
{

struct found_file {
    std::uint16_t mode = 0; /* 0: the inode is free */
    std::int32_t links = 0;
    std::uint32_t flags = 0;
    std::uint64_t size = 0;
    std::vector<std::int64_t> blocks; /* of a directory, in order; empty if they are damaged */
};

struct found_files {
    std::vector<found_file> by_inode;
    std::vector<std::uint32_t> owners; /* of each fragment: 0 for nobody, or an inode */

    static constexpr std::uint32_t volume_itself = 1;
};

/* The superblock and the headers of the groups have been checked. */
found_files find_files(std::span<std::uint8_t> disk, const fs &, fault_list &);

} // namespace volume
