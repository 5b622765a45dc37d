/* Where everything is on a new volume. */
#pragma once

#include "ufs/ffs/fs.h"

namespace volume
{

struct geometry {
    int version = 2;
    bool attributes = false; /* files can have extended ones; the second version only */
    std::uint32_t block = 8192;
    std::uint32_t fragment = 1024;
    std::uint64_t size = 0;   /* in bytes */
    std::uint32_t inodes = 0; /* at least */
    std::uint32_t groups = 1; /* at least; their headers may not have room for so few */
};

/* Throws std::runtime_error if there is no such volume. */
fs superblock_of(const geometry &);

/* Fragments of a group: the last one may have fewer. */
std::uint32_t fragments_of(const fs &, std::uint32_t group);
/* The part of a group that holds its own records, in fragments from its start. */
struct metadata {
    std::uint32_t begin, end;
};
metadata metadata_of(const fs &, std::uint32_t group);

/* Fragments that are for data, the summary area excepted. */
std::int64_t data_size(const fs &);
std::uint64_t largest_file(const fs &);

/* Where the maps are in a group's header: the same places in all groups. */
struct map_places {
    std::uint32_t inodes_used, fragments_free, cluster_sums, clusters_free, end;
};
map_places places_of_maps(const fs &);

} // namespace volume
