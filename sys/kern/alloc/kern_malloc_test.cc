/*
 * Tests that blocks start zeroed, stay in place when made smaller, keep their bytes when they
 * grow, and that sizes near SIZE_MAX give null.
 */
#include "kern/alloc/kern_malloc.h"
#include "kern/base/vm_param.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

static bool filled(const void *block, int byte, std::size_t size)
{
    for (auto *p = static_cast<const std::uint8_t *>(block); size-- > 0; p++)
        if (*p != byte)
            return false;
    return true;
}

/* Around a page, where the place of the header changes. */
KTEST(blocks_keep_their_contents)
{
    static constexpr std::size_t sizes[] = {1, 100, PAGE_SIZE - 1, PAGE_SIZE, PAGE_SIZE + 1};

    for (std::size_t size : sizes) {
        auto *block = kern_malloc_array<char>(size, MALLOC_ZERO);
        KCHECK(filled(block, 0, size));
        KCHECK(size < PAGE_SIZE || (reinterpret_cast<std::uintptr_t>(block) & PAGE_MASK) == 0);
        memset(block, 0x5a, size);

        // Size 1 asks for 1 byte here and size 100 for 51, never more than the block has, so it
        // must not move.
        KCHECK_EQ(kern_realloc(block, size / 2 + 1, 0), block);
        auto *larger = static_cast<char *>(kern_realloc(block, size + PAGE_SIZE, MALLOC_ZERO));
        KCHECK(filled(larger, 0x5a, size));
        KCHECK(filled(larger + size, 0, PAGE_SIZE));
        KCHECK_EQ(kern_realloc(larger, 0, 0), nullptr);
    }
}

KTEST(impossible_size_gives_null)
{
    // The space for the header overflows the first size; the second comes to exactly SIZE_MAX.
    KCHECK_EQ(kern_malloc(SIZE_MAX, MALLOC_NOWAIT), nullptr);
    KCHECK_EQ(kern_malloc(SIZE_MAX - PAGE_SIZE, MALLOC_NOWAIT), nullptr);
}
