/*
 * Memory for code that frees it without knowing the size: a header before the block tells.
 * Blocks of a page or more start on a page.
 */
#pragma once

#include <cstddef>

enum : int {
    MALLOC_NOWAIT = 0x1, /* do not sleep; may give null */
    MALLOC_ZERO = 0x2,
};

extern "C" {
void *kern_malloc(std::size_t size, int flags);
void kern_free(void *);
/* Blocks never shrink. On failure the old block stays as it is. */
void *kern_realloc(void *, std::size_t size, int flags);
}
