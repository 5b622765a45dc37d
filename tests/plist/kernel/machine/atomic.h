/* What the tested parts use of atomic operations, for the host. */
#pragma once

#include <cstdint>

inline std::uint32_t atomic_inc_32_nv(volatile std::uint32_t *word)
{
    return __atomic_add_fetch(word, 1, __ATOMIC_RELAXED);
}
inline std::uint32_t atomic_dec_32_nv(volatile std::uint32_t *word)
{
    return __atomic_sub_fetch(word, 1, __ATOMIC_RELAXED);
}
inline unsigned atomic_cas_uint(volatile unsigned *word, unsigned expected, unsigned wanted)
{
    return __sync_val_compare_and_swap(word, expected, wanted);
}
inline void *atomic_cas_ptr(volatile void *pointer, void *expected, void *wanted)
{
    return __sync_val_compare_and_swap(static_cast<void *volatile *>(pointer), expected, wanted);
}
inline void *atomic_swap_ptr(volatile void *pointer, void *wanted)
{
    return __atomic_exchange_n(static_cast<void *volatile *>(pointer), wanted, __ATOMIC_SEQ_CST);
}
inline void membar_sync()
{
    __atomic_thread_fence(__ATOMIC_SEQ_CST);
}
inline void membar_acquire()
{
    __atomic_thread_fence(__ATOMIC_ACQUIRE);
}
inline void membar_release()
{
    __atomic_thread_fence(__ATOMIC_RELEASE);
}
