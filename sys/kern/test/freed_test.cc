/* Ends in a panic. What it must print stands beside its name in CMake. */
#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

KTEST(touching_freed_memory_is_reported)
{
    auto *block = kmem_alloc_array<char>(100);
    kmem_free_array(block, 100);
    memset(block + 4, 0, 50);
}
