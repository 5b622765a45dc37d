/*
 * Read first when the question is which functions give up their caller's lock for a while. Then
 * nothing takes a lock, so what a function has is its caller's, and nobody may give that up.
 * A function that says LETS_GO(lock) has only the `callers(lock)`, which it has to give up.
 */
#pragma once

#define acquire_capability(...)
#define acquire_shared_capability(...)
#define try_acquire_capability(...)
#define try_acquire_shared_capability(...)
#define assert_capability(...)
#define assert_shared_capability(...)
#define guarded_by(...)
#define pt_guarded_by(...)
#define no_thread_safety_analysis
#define requires_shared_capability(...) requires_capability(__VA_ARGS__)
#define release_capability(...)                                                                    \
    __VA_OPT__(locks_excluded(__VA_ARGS__), locks_excluded(callers(__VA_ARGS__)))
#define release_shared_capability(...)  release_capability(__VA_ARGS__)
#define release_generic_capability(...) release_capability(__VA_ARGS__)

#include "kern/base/annotations.h"

struct kmutex &callers(...);

#undef LETS_GO
#define LETS_GO(lock)                                                                              \
    __attribute__((locks_excluded(lock), locks_excluded(callers(lock)),                            \
                   unlock_function(callers(lock))))
