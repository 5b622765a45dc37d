/*
 * Runs the aliased names on one word, where each expected value builds on the step before, then on
 * a pointer.
 */
#include "kern/test/ktest.h"
#include "machine/atomic.h"

KTEST(operations_give_what_they_promise)
{
    volatile std::uint32_t word = 5;

    KCHECK_EQ(atomic_swap_32(&word, 0xf0), 5);
    atomic_or_32(&word, 0x0f);
    KCHECK_EQ(word, 0xff);
    atomic_and_32(&word, 0x3c);
    KCHECK_EQ(word, 0x3c);
    // 0x3c - 0x3d wraps to 0xffffffff, and adding 3 wraps back to 2.
    atomic_add_32(&word, -0x3d);
    KCHECK_EQ(word, 0xffffffff);
    KCHECK_EQ(atomic_add_32_nv(&word, 3), 2);
    KCHECK_EQ(atomic_inc_32_nv(&word), 3);
    atomic_dec_32(&word);
    KCHECK_EQ(atomic_dec_32_nv(&word), 1);
    KCHECK_EQ(atomic_dec_32_nv(&word), 0);
    atomic_inc_32(&word);
    KCHECK_EQ(word, 1);

    int place[4];
    int *pointer = place;
    // The step counts bytes, not elements.
    KCHECK_EQ(atomic_add_ptr_nv(&pointer, 2 * sizeof(int)), place + 2);
    KCHECK_EQ(atomic_swap_ptr(&pointer, place), place + 2);
    KCHECK_EQ(pointer, place);
}
