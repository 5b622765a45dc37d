/*
 * Memory for code that frees it without knowing the size: a header before the block tells.
 * Blocks of a page or more start on a page.
 */
#pragma once

#include "kern/alloc/kmem.h"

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

/* A record of zeroes. */
template <class T>
T *kern_new(int flags = 0)
{
    static_assert(alignof(T) <= 8 && std::is_trivially_default_constructible_v<T>);
    return static_cast<T *>(kern_malloc(sizeof(T), flags | MALLOC_ZERO));
}

template <class T>
T *kern_malloc_array(std::size_t count, int flags = 0)
{
    static_assert(alignof(T) <= 8 && std::is_trivially_default_constructible_v<T>);
    return static_cast<T *>(kern_malloc(kmem_array_size<T>(count), flags));
}
