/* Ends in a panic. What it must print stands beside its name in CMake. */
#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

KTEST(touching_freed_memory_is_reported)
{
    auto *block = static_cast<char *>(kmem_alloc(100, KM_SLEEP));
    kmem_free(block, 100);
    memset(block + 4, 0, 50);
}
