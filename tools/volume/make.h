/* A volume with the contents of a folder. */
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "geometry.h"
#include "tree.h"

namespace volume
{

struct wishes {
    geometry layout;                  /* a size of 0: what the files need, and some more */
    std::uint64_t journal_room = 0;   /* bytes behind the volume, in its partition */
    std::uint64_t swap = 0;           /* bytes of a partition for swapping */
    bool keep_owners = false;         /* else everything is root's */
    std::optional<std::int64_t> time; /* when it was used last; normally now */
    std::vector<device_node> devices;
};

void make_volume(const std::string &folder, const std::string &image_path, wishes);

} // namespace volume
