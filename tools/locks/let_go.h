/*
 * Read first when the rules about locks are checked, to see who gives up his caller's lock for a
 * while. Whoever requires a lock has `callers(lock)` as well, with which nobody may give it up. If
 * he says LETS_GO(lock), he has `lent(lock)` instead: he has to call somebody who gives it up.
 */
#pragma once

#define EACH(what, first, ...) what(first) __VA_OPT__(, what(__VA_ARGS__))

#define requires_capability(...) requires_capability(__VA_ARGS__, EACH(callers, __VA_ARGS__))
#define release_capability(...)                                                                    \
    release_capability(__VA_ARGS__)                                                                \
        __VA_OPT__(, locks_excluded(EACH(callers, __VA_ARGS__), EACH(lent, __VA_ARGS__)))
#define release_generic_capability(...)                                                            \
    release_generic_capability(__VA_ARGS__)                                                        \
        __VA_OPT__(, locks_excluded(EACH(callers, __VA_ARGS__), EACH(lent, __VA_ARGS__)))

#include "kern/base/annotations.h"

struct kmutex &callers(...);
struct kmutex &lent(...);

#undef LETS_GO
#define LETS_GO(lock)                                                                              \
    __attribute__((exclusive_locks_required(lock), locks_excluded(callers(lock), lent(lock)),      \
                   unlock_function(lent(lock))))
