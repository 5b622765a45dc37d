/*
 * Probes memory one byte at a time from a block's start until the checks refuse, and compares the
 * count with the size asked for, for kmem blocks and for pool cache objects.
 */
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/test/address_checks.h"
#include "kern/test/ktest.h"
#include <initializer_list>

/* How many bytes from here on may be touched. */
static unsigned usable(const void *p)
{
    auto *at = static_cast<const char *>(p);
    unsigned count = 0;
    // The cap ends the scan where the memory behind is open as well. It must stay above the
    // largest size tested, 20001, or a block would seem to end too early.
    while (count < 40000 && may_be_touched(at + count, 1))
        count++;
    return count;
}

KTEST(blocks_may_be_touched_to_their_end_until_they_are_freed)
{
    // Sizes on both sides of multiples of 8, such as 7, 8 and 13, show that the end is kept to the
    // byte.
    for (std::size_t size : {1, 7, 8, 13, 56, 57, 1000, 5000, 8185, 20001}) {
        void *block = kmem_alloc(size, KM_SLEEP);
        KCHECK_EQ(usable(block), size);
        // Starts on the last byte and reaches one past it, so a check of the first byte alone
        // would not do.
        KCHECK(!may_be_touched(static_cast<char *>(block) + size - 1, 2));
        kmem_free(block, size);
        // Blocks above 8184 bytes are left out of the check after the free.
        KCHECK(size > 8184 || usable(block) == 0);
    }
}

KTEST(a_negative_length_is_no_range)
{
    char text[64] = {};
    KCHECK(may_be_touched(&text[32], 8));
    // The length wraps to the largest size_t less 7, so start plus length comes out 8 bytes below
    // the start.
    KCHECK(!may_be_touched(&text[32], -std::size_t{8}));
}

static int construct(void *, void *object, unsigned)
{
    *static_cast<int *>(object) = 5;
    return 0;
}

/* The pool's own work on free items is no accident. */
KTEST(cached_objects_are_free)
{
    pool_cache *pc = pool_cache_init(20, {.name = "checked", .ctor = construct});
    void *object = pool_cache_get(pc, PR_WAITOK);
    KCHECK_EQ(usable(object), 20);
    KCHECK_EQ(usable(static_cast<char *>(object) - 8), 0); /* the neighbour that nobody has */
    pool_cache_put(pc, object);
    KCHECK_EQ(usable(object), 0);
    KCHECK_EQ(pool_cache_get(pc, PR_WAITOK), object);
    KCHECK_EQ(usable(object), 20);
    pool_cache_put(pc, object);
    pool_cache_destroy(pc);
    KCHECK(usable(object) > 20); /* the page is the system's again */
}
