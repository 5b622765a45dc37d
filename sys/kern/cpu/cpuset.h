/*
 * Sets of CPUs, shared by reference count: a thread's affinity, for instance, with the
 * threads it creates.
 *
 * CPUs are counted before there is an allocator. The first few sets therefore come from a
 * small reserve, and move when kcpuset_sysinit() runs, together with the variables that
 * their creators passed to kcpuset_create().
 *
 * The owner of a set serialises the plain operations. The atomic ones may run together;
 * they are atomic for each CPU, not for the whole set.
 */
#pragma once

#include "kern/base/user_ptr.h"
#include <cstddef>
#include <cstdint>

inline constexpr unsigned KC_CPUS = 32;
inline constexpr unsigned KC_NFIELDS = KC_CPUS / 32;

struct kcpuset {
    std::uint32_t bits[KC_NFIELDS]; /* CPU 0 is the lowest bit */
};

extern "C" {
void kcpuset_sysinit();

void kcpuset_create(kcpuset **, bool zero);
void kcpuset_clone(kcpuset **, const kcpuset *);
void kcpuset_destroy(kcpuset *); /* with those chained behind it */
void kcpuset_use(kcpuset *);

/* The last user frees the set, or leaves it on `list` for a later kcpuset_destroy(). */
void kcpuset_unuse(kcpuset *, kcpuset **list);

/* Lengths in bytes. EINVAL for more than a set has, EFAULT. */
int kcpuset_copyin(user_ptr<const void> user, kcpuset *, std::size_t length);
int kcpuset_copyout(const kcpuset *, user_ptr<void> user, std::size_t length);
void kcpuset_export_u32(const kcpuset *, std::uint32_t *, std::size_t length);

void kcpuset_zero(kcpuset *);
void kcpuset_fill(kcpuset *);
void kcpuset_copy(kcpuset *to, const kcpuset *from);
void kcpuset_set(kcpuset *, unsigned cpu);
void kcpuset_clear(kcpuset *, unsigned cpu);

bool kcpuset_isset(const kcpuset *, unsigned cpu);
bool kcpuset_isotherset(const kcpuset *, unsigned cpu); /* any but this one */
bool kcpuset_iszero(const kcpuset *);
bool kcpuset_match(const kcpuset *, const kcpuset *);
bool kcpuset_intersecting_p(const kcpuset *, const kcpuset *);
unsigned kcpuset_countset(const kcpuset *);

/* One more than the lowest CPU's index; 0: none. */
unsigned kcpuset_ffs(const kcpuset *);
unsigned kcpuset_ffs_intersecting(const kcpuset *, const kcpuset *);

/* Change the first set: add, keep, take away what the second one has. */
void kcpuset_merge(kcpuset *, const kcpuset *);
void kcpuset_intersect(kcpuset *, const kcpuset *);
void kcpuset_remove(kcpuset *, const kcpuset *);

void kcpuset_atomic_set(kcpuset *, unsigned cpu);
void kcpuset_atomic_clear(kcpuset *, unsigned cpu);
void kcpuset_atomicly_merge(kcpuset *, const kcpuset *);
void kcpuset_atomicly_intersect(kcpuset *, const kcpuset *);
void kcpuset_atomicly_remove(kcpuset *, const kcpuset *);
}
