/* How full the kernel's hash tables are, as kern.hashstat reports it: one record a table. */
#pragma once

#include <cstdint>

struct hashstat_record {
    char hash_name[32];
    char hash_desc[32];
    std::uint64_t hash_size;     /* buckets */
    std::uint64_t hash_used;     /* of these, not empty */
    std::uint64_t hash_items;    /* in all */
    std::uint64_t hash_maxchain; /* in the fullest one */
};

static_assert(sizeof(hashstat_record) == 96);
