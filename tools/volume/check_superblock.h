#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "faults.h"
#include "ufs/ffs/fs.h"

namespace volume
{

/* The superblock that describes the volume. Nothing else can be looked at if it has a fault. */
std::optional<fs> find_superblock(std::span<std::uint8_t> disk, fault_list &);

} // namespace volume
