/* Numbers in bytes: USB has the lowest byte first, SCSI the highest. */
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace board
{

// An empty span gives 0, and of more than eight bytes only the lowest eight count.
inline std::uint64_t read_little(std::span<const std::uint8_t> from)
{
    std::uint64_t value = 0;
    // The test lowers `i` before the body uses it, so the walk starts at the last byte: 34 12
    // gives 0x12, then 0x1234.
    for (std::size_t i = from.size(); i--;)
        value = value << 8 | from[i];
    return value;
}

inline std::uint64_t read_big(std::span<const std::uint8_t> from)
{
    std::uint64_t value = 0;
    for (std::uint8_t byte : from)
        value = value << 8 | byte;
    return value;
}

inline void append_little(std::vector<std::uint8_t> &to, std::uint64_t value, unsigned size)
{
    for (unsigned i = 0; i < size; i++)
        to.push_back(value >> 8 * i & 0xff);
}

inline void append_big(std::vector<std::uint8_t> &to, std::uint64_t value, unsigned size)
{
    // The shift uses `size` after its decrement: 0x1234 in two bytes shifts by 8, then by 0, and
    // appends 12 34.
    while (size--)
        to.push_back(value >> 8 * size & 0xff);
}

} // namespace board
