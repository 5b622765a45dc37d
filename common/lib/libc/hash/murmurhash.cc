/*
 * Mixes a key into a 32-bit hash, four bytes at a time and then the rest, reading words as
 * little-endian so that the machine's byte order does not matter.
 */
#include "libc/hash/murmurhash.h"

#include "lib/libkern/byteorder.h"

/* Keys in tables are nearly always aligned, and then a word is one load. */
static std::uint32_t load_le32(const std::uint8_t *data, bool aligned)
{
    if (!aligned)
        return *reinterpret_cast<const le32 *>(data);
    return reordered<std::endian::little>(*reinterpret_cast<const std::uint32_t *>(data));
}

std::uint32_t murmurhash2(const void *key, std::size_t length, std::uint32_t seed)
{
    constexpr std::uint32_t m = 0x5bd1e995;
    auto *data = static_cast<const std::uint8_t *>(key);
    bool aligned = reinterpret_cast<std::uintptr_t>(key) % sizeof(std::uint32_t) == 0;
    std::uint32_t hash = seed ^ std::uint32_t(length);

    for (; length >= 4; length -= 4, data += 4) {
        std::uint32_t k = load_le32(data, aligned) * m;
        k ^= k >> 24;
        hash = (hash * m) ^ (k * m);
    }
    // Of a 7-byte key, bytes 4, 5 and 6 are left here and enter at shifts 0, 8 and 16.
    if (length != 0) {
        for (std::size_t i = 0; i < length; i++)
            hash ^= std::uint32_t{data[i]} << 8 * i;
        hash *= m;
    }
    hash ^= hash >> 13;
    hash *= m;
    return hash ^ hash >> 15;
}
