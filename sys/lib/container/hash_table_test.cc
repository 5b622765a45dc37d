/*
 * Checks the arrays from hashinit(): the mask for counts on and beside powers of two, heads that
 * start empty, and the refusal of a size that cannot be had. The second test uses tail queues,
 * whose heads need more than zeroed memory.
 */
#include "lib/container/hash_table.h"

#include "kern/test/ktest.h"
#include "lib/libkern/list.h"

namespace
{
struct entry {
    tailq_link<entry> link;
};
using bucket = tailq<entry, &entry::link>;
} // namespace

KTEST(lengths_are_powers_of_two)
{
    constexpr struct {
        unsigned elements;
        unsigned long mask;
    } cases[] = {{1, 0}, {2, 1}, {3, 3}, {4, 3}, {5, 7}, {1000, 1023}, {1024, 1023}, {1025, 2047}};

    for (const auto &c : cases) {
        unsigned long mask;
        auto **heads = hashinit<void *>(c.elements, HASH_LIST, true, &mask);
        KREQUIRE(heads && mask == c.mask);
        for (unsigned long i = 0; i <= mask; i++)
            KCHECK_EQ(heads[i], nullptr);
        hashdone(heads, HASH_LIST, mask);
    }

    /* More than the address space holds is refused, not cut short. */
    unsigned long mask = 7;
    KCHECK_EQ(hashinit(~0u, HASH_TAILQ, false, &mask), nullptr);
    // The mask is written last, once the table is there, so a refused call leaves the 7.
    KCHECK_EQ(mask, 7);
}

KTEST(queue_heads_are_ready_for_use)
{
    unsigned long mask;
    auto *heads = hashinit<bucket>(8, HASH_TAILQ, true, &mask);
    entry entries[2];
    for (unsigned long i = 0; i <= mask; i++) {
        KCHECK(heads[i].empty());
        heads[i].push_back(&entries[0]); /* panics unless the end is where it should be */
        heads[i].push_back(&entries[1]);
        KCHECK_EQ(heads[i].last(), &entries[1]);
        // The same two entries go into the next bucket, so they must leave this one first.
        heads[i].remove(&entries[0]);
        heads[i].remove(&entries[1]);
    }
    hashdone(heads, HASH_TAILQ, mask);
}
