/*
 * Operations that no interrupt can split. Everything is built on one compare-and-swap.
 * None of them orders other memory accesses; the barriers below do.
 */
#pragma once

#include <cstdint>

extern "C" {
unsigned atomic_cas_uint(volatile unsigned *, unsigned expected, unsigned wanted);
unsigned long atomic_cas_ulong(volatile unsigned long *, unsigned long expected,
                               unsigned long wanted);
void *atomic_cas_ptr(volatile void *, void *expected, void *wanted);

unsigned atomic_swap_uint(volatile unsigned *, unsigned);
void *atomic_swap_ptr(volatile void *, void *);
void atomic_or_uint(volatile unsigned *, unsigned);
void atomic_and_uint(volatile unsigned *, unsigned);
void atomic_add_int(volatile unsigned *, int);
unsigned atomic_add_int_nv(volatile unsigned *, int);
void atomic_inc_uint(volatile unsigned *);
unsigned atomic_inc_uint_nv(volatile unsigned *);
void atomic_dec_uint(volatile unsigned *);
unsigned atomic_dec_uint_nv(volatile unsigned *);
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
