/*
 * Who called whom, from the stack of a stopped kernel. MIPS code has no frame pointer, so
 * every function's own entry code tells how large its frame is and where it keeps its
 * return address.
 */
#pragma once

#include "machine/image.h"

#include <functional>
#include <optional>

namespace board
{

using word_reader = std::function<std::optional<std::uint32_t>(std::uint32_t address)>;

/* The program counter first, then the address of each call, innermost first. */
std::vector<std::uint32_t> backtrace(const kernel_image &, const word_reader &, std::uint32_t pc,
                                     std::uint32_t sp, std::uint32_t ra);

} // namespace board
