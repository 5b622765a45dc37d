/*
 * Runs the stored answers and checks the fill position near the rate's end.
 */
#include "lib/libkern/entpool/entpool.h"

#include "kern/test/ktest.h"

KTEST(known_answers)
{
    KCHECK_EQ(entpool_selftest(), 0);
}

KTEST(the_rate_fills_up)
{
    std::uint8_t bytes[200] = {};
    entpool P = {};
    entpool_enter(&P, bytes, 200); /* with a length of two bytes, one permutation */
    // 202 bytes go in, and 167 of them come before the permutation.
    KCHECK_EQ(P.i, 35);

    P = {};
    KCHECK(entpool_enter_nostir(&P, bytes, 127));
    KCHECK_EQ(P.i, 128);
    P = {};
    KCHECK(!entpool_enter_nostir(&P, bytes, 128));
    KCHECK_EQ(P.i, 128);
}
