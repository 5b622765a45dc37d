/*
 * Writes into a block after freeing it and expects a panic that tells the length and who freed it.
 */
#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

KTEST_PANICS(touching_freed_memory_is_reported,
             "panic: store of 50 bytes at 0x8[0-9a-f]* by [^ ]*, freed by [0-9a-z_]+")
{
    auto *block = kmem_alloc_array<char>(100);
    kmem_free_array(block, 100);
    memset(block + 4, 0, 50);
}
