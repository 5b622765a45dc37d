/*
 * Block lists: which blocks of a device are free, and runs of free ones to allocate. The
 * owner makes one call at a time.
 *
 * The blocks stand in a tree of nodes with 16 children, whose leaves are bitmaps of 32. A
 * node knows how many free blocks and at most how long a run there is below it, so a search
 * passes by what cannot serve it. A run never crosses the border between two leaves.
 */
#pragma once

#include <cstdint>

struct blist;

inline constexpr std::uint32_t BLIST_NONE = ~std::uint32_t{0};
inline constexpr std::uint32_t BLIST_MAX_ALLOC = 32;

extern "C" {
blist *blist_create(std::uint32_t blocks); /* all allocated at first */
void blist_destroy(blist *);

/* The first block of a run, at most BLIST_MAX_ALLOC long, or BLIST_NONE. */
std::uint32_t blist_alloc(blist *, std::uint32_t count);
void blist_free(blist *, std::uint32_t first, std::uint32_t count);

/* Allocate what is free of a range, and tell how much that was. */
std::uint32_t blist_fill(blist *, std::uint32_t first, std::uint32_t count);

/* With `freenew`, the blocks that are added are free. */
void blist_resize(blist **, std::uint32_t blocks, bool freenew);
}
