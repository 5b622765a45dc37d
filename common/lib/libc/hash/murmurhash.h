/* The hash MurmurHash2: fast, good enough for tables, and no protection against anybody. */
#pragma once

#include <cstddef>
#include <cstdint>

/* The same on every machine, and for a key at any address. */
extern "C" std::uint32_t murmurhash2(const void *key, std::size_t length, std::uint32_t seed);
