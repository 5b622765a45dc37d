/* Snapshots: files of a volume that show all of it as it was at some time. */
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "faults.h"
#include "ufs/ffs/fs.h"

namespace volume
{

/* A new one in the root directory of a volume that is not mounted. Throws if that cannot be. */
void take_snapshot(std::span<std::uint8_t> disk, const std::string &name);

/* The snapshots that the superblock lists, the oldest first. */
std::vector<std::uint32_t> snapshots_of(const fs &);
/* The volume that the n-th of them shows. Throws if there is none, or the disk is damaged. */
std::vector<std::uint8_t> shown_by(std::span<std::uint8_t> disk, std::size_t n);
/* Each must show a sound volume. The one that has them is. */
void check_snapshots(std::span<std::uint8_t> disk, const fs &, fault_list &);

} // namespace volume
