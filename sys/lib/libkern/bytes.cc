/*
 * Scans, bit counts and a comparison over raw bytes. The scans return how many bytes are left,
 * counting the one that stopped them, so 0 means that none did.
 */
#include "lib/libkern/bytes.h"
#include <bit>

std::size_t skpc(int byte, std::size_t length, const std::uint8_t *p)
{
    while (length > 0 && *p++ == byte)
        length--;
    return length;
}

std::size_t scanc(unsigned length, const std::uint8_t *p, const std::uint8_t table[256], int mask)
{
    while (length > 0 && (table[*p] & mask) == 0) {
        /* A map of free space is the same for long ways. */
        const std::uint32_t same = *p++ * 0x01010101u;
        length--;
        if (reinterpret_cast<std::uintptr_t>(p) % 4 != 0)
            continue;
        // Four copies of a byte that has just passed need no table lookup. A differing word goes
        // back to the outer loop, byte by byte.
        for (std::uint32_t word; length >= 4; p += 4, length -= 4) {
            __builtin_memcpy(&word, __builtin_assume_aligned(p, 4), 4);
            if (word != same)
                break;
        }
    }
    return length;
}

unsigned popcount32(std::uint32_t value)
{
    return std::popcount(value);
}

unsigned popcount(unsigned value)
{
    return std::popcount(value);
}

unsigned popcountl(unsigned long value)
{
    return std::popcount(value);
}

int consttime_memequal(const void *a, const void *b, std::size_t length)
{
    // Volatile keeps each read, so the loop cannot end early at a difference.
    auto *p = static_cast<const volatile std::uint8_t *>(a);
    auto *q = static_cast<const volatile std::uint8_t *>(b);
    unsigned difference = 0;

    while (length-- > 0)
        difference |= *p++ ^ *q++;
    // Only 0 - 1 wraps and sets the top bit; 1 to 255 give 0.
    return (difference - 1) >> 31;
}
