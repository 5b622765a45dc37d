/* The second pass: what names the files have, and whether each is reached as it should be. */
#pragma once

#include <cstdint>
#include <span>

#include "check_files.h"
#include "journal.h"

namespace volume
{

/* The files in `unnamed` may be without a name. */
void check_directories(std::span<std::uint8_t> disk, const fs &, const found_files &,
                       const unnamed_files &unnamed, fault_list &);

} // namespace volume
