/* The groups' headers: whether their maps can be found, and whether they are true. */
#pragma once

#include <cstdint>
#include <span>

#include "check_files.h"
#include "journal.h"

namespace volume
{

void check_headers(std::span<std::uint8_t> disk, const fs &, fault_list &);
/* An inode in `unnamed` may be in use before it is a file. */
void check_maps(std::span<std::uint8_t> disk, const fs &, const found_files &,
                const unnamed_files &unnamed, fault_list &);

} // namespace volume
