/*
 * Operations that no interrupt can split. None of them orders other memory accesses; the
 * barriers below do.
 */
#pragma once

#include "machine/interrupts_off.h"
#include <cstddef>
#include <cstdint>

extern "C" {
unsigned atomic_cas_uint(volatile unsigned *, unsigned expected, unsigned wanted);
unsigned long atomic_cas_ulong(volatile unsigned long *, unsigned long expected,
                               unsigned long wanted);
void *atomic_cas_ptr(volatile void *, void *expected, void *wanted);

/* Returns the value before. */
std::uint32_t atomic_swap_32(volatile std::uint32_t *, std::uint32_t);
unsigned atomic_swap_uint(volatile unsigned *, unsigned);
unsigned long atomic_swap_ulong(volatile unsigned long *, unsigned long);
void *atomic_swap_ptr(volatile void *, void *);

void atomic_or_32(volatile std::uint32_t *, std::uint32_t);
void atomic_or_uint(volatile unsigned *, unsigned);
void atomic_or_ulong(volatile unsigned long *, unsigned long);
void atomic_and_32(volatile std::uint32_t *, std::uint32_t);
void atomic_and_uint(volatile unsigned *, unsigned);
void atomic_and_ulong(volatile unsigned long *, unsigned long);

/* The forms in `_nv` return the new value. */
void atomic_add_32(volatile std::uint32_t *, std::int32_t);
void atomic_add_int(volatile unsigned *, int);
void atomic_add_long(volatile unsigned long *, long);
void atomic_add_ptr(volatile void *, std::ptrdiff_t);
std::uint32_t atomic_add_32_nv(volatile std::uint32_t *, std::int32_t);
unsigned atomic_add_int_nv(volatile unsigned *, int);
unsigned long atomic_add_long_nv(volatile unsigned long *, long);
void *atomic_add_ptr_nv(volatile void *, std::ptrdiff_t);

void atomic_inc_32(volatile std::uint32_t *);
void atomic_inc_uint(volatile unsigned *);
void atomic_inc_ulong(volatile unsigned long *);
void atomic_inc_ptr(volatile void *);
std::uint32_t atomic_inc_32_nv(volatile std::uint32_t *);
unsigned atomic_inc_uint_nv(volatile unsigned *);
unsigned long atomic_inc_ulong_nv(volatile unsigned long *);
void *atomic_inc_ptr_nv(volatile void *);

void atomic_dec_32(volatile std::uint32_t *);
void atomic_dec_uint(volatile unsigned *);
void atomic_dec_ulong(volatile unsigned long *);
void atomic_dec_ptr(volatile void *);
std::uint32_t atomic_dec_32_nv(volatile std::uint32_t *);
unsigned atomic_dec_uint_nv(volatile unsigned *);
unsigned long atomic_dec_ulong_nv(volatile unsigned long *);
void *atomic_dec_ptr_nv(volatile void *);
}

/*
 * Changes a word to what a function of a few instructions makes of it, and returns the value
 * before. With one processor, whatever no interrupt splits is atomic, and keeping interrupts out
 * costs a quarter of a loop around compare-and-swap.
 */
template <class Change>
[[gnu::always_inline]] inline unsigned atomic_change(volatile unsigned *word, Change change)
{
    interrupts_off closed;
    const unsigned before = *word;
    *word = change(before);
    return before;
}

inline void membar_sync()
{
    asm volatile("sync" ::: "memory");
}
inline void membar_enter()
{
    membar_sync();
}
inline void membar_exit()
{
    membar_sync();
}
inline void membar_acquire()
{
    membar_sync();
}
inline void membar_release()
{
    membar_sync();
}
inline void membar_producer()
{
    membar_sync();
}
inline void membar_consumer()
{
    membar_sync();
}
