/*
 * Descriptors that software must leave alone while the controller works with them. The
 * controller compares what it knows with memory whenever it comes by.
 */
#pragma once

#include <cstdint>
#include <span>

namespace board
{

/* How reports speak of a kind of descriptor. */
struct descriptor_kind {
    const char *name;
    std::span<const char *const> words;
    const char *visit; /* the time between two looks at it */
};

/*
 * Ends the run when any of the words, which begin with number `first` of the descriptor,
 * is not what it was: `mistake` tells what software did wrong.
 */
void expect_unchanged(const descriptor_kind &, std::uint32_t address, unsigned first,
                      std::span<const std::uint32_t> before, std::span<const std::uint32_t> now,
                      const char *mistake);

} // namespace board
