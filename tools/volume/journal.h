/* What a journal has for a volume that was not unmounted. */
#pragma once

#include <cstdint>
#include <map>
#include <span>

#include "faults.h"
#include "ufs/ffs/fs.h"

namespace volume
{

/*
 * Files that are in use without a name, with their modes. The kernel removes them when it mounts.
 */
using unnamed_files = std::map<std::uint32_t, std::uint32_t>;

/*
 * Brings the volume up to date, in the disk's bytes, if it has a journal. A `place` on the disk
 * becomes the one in the log from where its contents come, if they do.
 */
unnamed_files replay_journal(std::span<std::uint8_t> disk, const fs &, fault_list &,
                             std::uint64_t *place = nullptr);

} // namespace volume
