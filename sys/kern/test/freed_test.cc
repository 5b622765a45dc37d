#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

KTEST_PANICS(touching_freed_memory_is_reported,
             "panic: store of 50 bytes at 0x8[0-9a-f]* by [^ ]*, freed by [0-9a-z_]+")
{
    auto *block = static_cast<char *>(kmem_alloc(100, KM_SLEEP));
    kmem_free(block, 100);
    memset(block + 4, 0, 50);
}
