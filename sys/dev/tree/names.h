/*
 * The names of vendors and products, packed: a pool has every word once, and a table has, for each
 * name, the numbers that it stands for, where its words begin in the pool, and a 0.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

extern "C" {
/*
 * The buffer, of three bytes at least. Null when there is no name: if the table does not have the
 * numbers at all, they are printed there with the format.
 */
const char *dev_findvendor(char *buffer, std::size_t size, std::span<const char> words,
                           std::span<const std::uint32_t> vendors, std::uint32_t vendor,
                           const char *format);
const char *dev_findproduct(char *buffer, std::size_t size, std::span<const char> words,
                            std::span<const std::uint32_t> products, std::uint32_t vendor,
                            std::uint32_t product, const char *format);
}
