/*
 * Atomic operations under the names that callers know.
 *
 * Integers, longs and pointers are words of the same size, so one routine serves them all
 * under the name of each.
 */
#include "machine/atomic.h"

unsigned atomic_swap_uint(volatile unsigned *word, unsigned value)
{
    return atomic_change(word, [value](unsigned) { return value; });
}

void atomic_or_uint(volatile unsigned *word, unsigned bits)
{
    atomic_change(word, [bits](unsigned old) { return old | bits; });
}

void atomic_and_uint(volatile unsigned *word, unsigned bits)
{
    atomic_change(word, [bits](unsigned old) { return old & bits; });
}

unsigned atomic_add_int_nv(volatile unsigned *word, int step)
{
    return atomic_change(word, [step](unsigned old) { return old + step; }) + step;
}

unsigned atomic_inc_uint_nv(volatile unsigned *word)
{
    return atomic_add_int_nv(word, 1);
}

unsigned atomic_dec_uint_nv(volatile unsigned *word)
{
    return atomic_add_int_nv(word, -1);
}

/* What compilers call for their built-in atomic operations. */
extern "C" {
unsigned fetch_and_or_4(volatile unsigned *word, unsigned bits)
{
    return atomic_change(word, [bits](unsigned old) { return old | bits; });
}

unsigned fetch_and_and_4(volatile unsigned *word, unsigned bits)
{
    return atomic_change(word, [bits](unsigned old) { return old & bits; });
}

unsigned fetch_and_add_4(volatile unsigned *word, unsigned step)
{
    return atomic_change(word, [step](unsigned old) { return old + step; });
}
}

/* The first name is another one for the second, and the same with an underscore before it. */
#define ALIAS(name, routine)                                                                       \
    asm(".globl " #name "\n\t.set " #name ", " #routine "\n\t"                                     \
        ".globl _" #name "\n\t.set _" #name ", " #routine);

ALIAS(atomic_swap_32, atomic_swap_uint)
ALIAS(atomic_swap_ulong, atomic_swap_uint)
ALIAS(atomic_swap_ptr, atomic_swap_uint)
ALIAS(atomic_or_32, atomic_or_uint)
ALIAS(atomic_or_ulong, atomic_or_uint)
ALIAS(atomic_and_32, atomic_and_uint)
ALIAS(atomic_and_ulong, atomic_and_uint)

/* Callers that do not want the new value ignore it. */
ALIAS(atomic_add_32, atomic_add_int_nv)
ALIAS(atomic_add_int, atomic_add_int_nv)
ALIAS(atomic_add_long, atomic_add_int_nv)
ALIAS(atomic_add_ptr, atomic_add_int_nv)
ALIAS(atomic_add_32_nv, atomic_add_int_nv)
ALIAS(atomic_add_long_nv, atomic_add_int_nv)
ALIAS(atomic_add_ptr_nv, atomic_add_int_nv)

ALIAS(atomic_inc_32, atomic_inc_uint_nv)
ALIAS(atomic_inc_uint, atomic_inc_uint_nv)
ALIAS(atomic_inc_ulong, atomic_inc_uint_nv)
ALIAS(atomic_inc_ptr, atomic_inc_uint_nv)
ALIAS(atomic_inc_32_nv, atomic_inc_uint_nv)
ALIAS(atomic_inc_ulong_nv, atomic_inc_uint_nv)
ALIAS(atomic_inc_ptr_nv, atomic_inc_uint_nv)

ALIAS(atomic_dec_32, atomic_dec_uint_nv)
ALIAS(atomic_dec_uint, atomic_dec_uint_nv)
ALIAS(atomic_dec_ulong, atomic_dec_uint_nv)
ALIAS(atomic_dec_ptr, atomic_dec_uint_nv)
ALIAS(atomic_dec_32_nv, atomic_dec_uint_nv)
ALIAS(atomic_dec_ulong_nv, atomic_dec_uint_nv)
ALIAS(atomic_dec_ptr_nv, atomic_dec_uint_nv)
