/*
 * A little-endian word of a descriptor that a host controller reads and writes while software
 * does. Every access is one access to memory, and reaches it in the order of the program.
 */
#pragma once

#include "lib/libkern/byteorder.h"

class shared_le32
{
public:
    shared_le32() = default;
    operator std::uint32_t() const { return reordered<std::endian::little>(std::uint32_t(word_)); }
    shared_le32 &operator=(std::uint32_t value)
    {
        word_ = reordered<std::endian::little>(value);
        return *this;
    }
    shared_le32 &operator=(const shared_le32 &other)
    {
        word_ = other.word_;
        return *this;
    }

private:
    volatile std::uint32_t word_;
};
static_assert(sizeof(shared_le32) == 4);
