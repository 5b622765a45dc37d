/* What a journal has for a volume that was not unmounted. */
#pragma once

#include <cstdint>
#include <set>
#include <span>

#include "faults.h"
#include "ufs/ffs/fs.h"

namespace volume
{

/*
 * Brings the volume up to date, in the disk's bytes, if it has a journal. Returns the files that
 * are in use without a name, which the kernel removes when it mounts the volume.
 */
std::set<std::uint32_t> replay_journal(std::span<std::uint8_t> disk, const fs &, fault_list &);

} // namespace volume
