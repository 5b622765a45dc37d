/*
 * Compares the hash with fixed values at all four offsets from an aligned address.
 */
#include "libc/hash/murmurhash.h"

#include "kern/test/ktest.h"

KTEST(same_hash_at_every_address)
{
    /* Bytes 0, 1, 2, ... with seed 7. */
    constexpr struct {
        // Lengths 1 and 3 use only the tail, 4 only the word loop, and 11 both.
        std::size_t length;
        std::uint32_t hash;
    } cases[] = {
        {0, 0x82bc6669}, {1, 0xdab59de1}, {3, 0xb32fd24c}, {4, 0x494cd245}, {11, 0x9dfd051a},
    };
    alignas(4) std::uint8_t bytes[16];

    for (unsigned offset = 0; offset < 4; offset++) {
        for (unsigned i = 0; i < 12; i++)
            bytes[offset + i] = i;
        for (const auto &c : cases)
            KCHECK_EQ(murmurhash2(bytes + offset, c.length, 7), c.hash);
    }
}
