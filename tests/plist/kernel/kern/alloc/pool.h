/* What the library uses of pools, for the host. */
#pragma once

#include "machine/ipl.h"
#include <cstddef>

struct pool_allocator {
};

struct pool {
    std::size_t pr_size;
};

struct pool_setup {
    const char *name;
    pool_allocator *allocator;
};

enum : unsigned {
    PR_WAITOK = 0x1,
    PR_ZERO = 0x8000,
};

extern "C" {
extern pool_allocator pool_allocator_nointr;
void pool_init(pool *, std::size_t size, const pool_setup &);
void *pool_get(pool *, unsigned flags);
void pool_put(pool *, void *item);
}
