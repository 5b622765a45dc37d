/* What the library uses of atomic operations, for the host. */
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
inline void membar_acquire()
{
    __atomic_thread_fence(__ATOMIC_ACQUIRE);
}
inline void membar_release()
{
    __atomic_thread_fence(__ATOMIC_RELEASE);
}
