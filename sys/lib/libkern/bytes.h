/* Work on bytes and arrays that are not texts. */
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {
/* The bytes left from the first that differs from `byte`, or has a bit of `mask` in the table. */
std::size_t skpc(int byte, std::size_t length, const std::uint8_t *);
std::size_t scanc(unsigned length, const std::uint8_t *, const std::uint8_t table[256], int mask);

unsigned popcount32(std::uint32_t);
unsigned popcount(unsigned);
unsigned popcountl(unsigned long);

/* 1 when equal; takes as long for any contents, so it can compare secrets. */
int consttime_memequal(const void *, const void *, std::size_t length);

/* Sorts in place, upwards, with room for one element in `scratch`. -1 for elements of no size. */
int kheapsort(void *base, std::size_t count, std::size_t size,
              int (*compare)(const void *, const void *), void *scratch);
}
