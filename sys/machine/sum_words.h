/* The sum of words at aligned addresses, as checksums need it. */
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" std::uint64_t sum_words(const std::uint32_t *, std::size_t count);
