/*
 * Puts rising numbers and expects them back in the same order, with the answers for full and empty
 * worked out from two counters. A second test goes round the longest ring, where the slot index
 * comes closest to the limit of its 16 bits.
 */
#include "lib/container/pcq.h"

#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"

KTEST(keeps_the_order_in_every_capacity)
{
    constexpr unsigned capacities[] = {1, 2, 4, 7, PCQ_MAXLEN};
    for (unsigned capacity : capacities) {
        pcq *q = pcq_create(capacity, KM_SLEEP);
        // Both count from zero, and an item is its count plus 1, so the first pointer is 1 and not
        // null, which pcq_put() asserts against.
        std::uintptr_t put = 0, got = 0;

        /* Often full, often empty, and round several times. */
        for (unsigned step = 0; step < 4000; step++) {
            unsigned burst = ktest_random() % 9;
            bool fill = ktest_random() % 2;
            while (burst-- > 0) {
                if (fill) {
                    bool room = put - got < capacity - 1;
                    KREQUIRE(pcq_put(q, reinterpret_cast<void *>(put + 1)) == room);
                    put += room;
                } else {
                    void *next = put == got ? nullptr : reinterpret_cast<void *>(got + 1);
                    KREQUIRE(pcq_peek(q) == next);
                    KREQUIRE(pcq_get(q) == next);
                    got += next != nullptr;
                }
            }
        }
        while (pcq_get(q))
            got++;
        KCHECK_EQ(got, put);
        pcq_destroy(q);
    }
}

KTEST(wraps_at_the_largest_capacity)
{
    pcq *q = pcq_create(PCQ_MAXLEN, KM_SLEEP);
    for (std::uintptr_t i = 1; i <= PCQ_MAXLEN + 3; i++) {
        KREQUIRE(pcq_put(q, reinterpret_cast<void *>(i)));
        // Two items stay queued while both ends pass from slot 65534 to slot 0.
        if (i > 2)
            KREQUIRE(pcq_get(q) == reinterpret_cast<void *>(i - 2));
    }
    pcq_destroy(q);
}
