/* The label in the first sector, which no volume uses itself. */
#pragma once

#include <cstdint>
#include <span>

namespace volume
{

/* Partition a is the volume, from the disk's start, and b behind it is for swapping, if any. */
void write_label(std::span<std::uint8_t> disk, std::uint64_t volume_size);

} // namespace volume
