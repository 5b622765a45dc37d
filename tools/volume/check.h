/*
 * Looks for what is wrong with a volume: its geometry, maps against inodes, sizes, directories,
 * link counts, counters. The volume may be arbitrary bytes. What its journal has for it is written
 * into these bytes first.
 */
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace volume
{

/* One line for each fault. */
std::vector<std::string> check_volume(std::span<std::uint8_t> disk);

} // namespace volume
