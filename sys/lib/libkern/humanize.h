/* Sizes as people write them: 128 MB. */
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {
/* With the largest unit that lets the number fit. The text's length, or -1. */
int humanize_number(char *buffer, std::size_t size, std::uint64_t number, const char *suffix,
                    int divisor);
int format_bytes(char *buffer, std::size_t size, std::uint64_t bytes);
}
