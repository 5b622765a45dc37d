/*
 * Tells the test image which memory may be touched: the compiler has every access of its
 * code checked there (see kern/test/address_checks.cc). In other images nothing remains
 * of these calls.
 *
 * The allocators themselves are compiled without the checks, since they keep records in
 * free memory. Ranges start on 8 bytes.
 */
#pragma once

#include <cstddef>

#ifdef KERNEL_ADDRESS_CHECKS

/* Belongs to an allocator, and nobody has it. Who freed it last stays known. */
void mark_unallocated(const void *, std::size_t);
/* May be touched, up to exactly its size; the rest of what was given may not. */
void mark_allocated(const void *, std::size_t size, std::size_t given);
/* Panics when it is free already. */
void mark_freed(const void *, std::size_t, const void *caller);

#else

inline void mark_unallocated(const void *, std::size_t) {}
inline void mark_allocated(const void *, std::size_t, std::size_t) {}
inline void mark_freed(const void *, std::size_t, const void *) {}

#endif
