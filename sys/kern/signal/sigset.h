/* Sets of signals. */
#pragma once

#include "abi/signal.h"

inline void sigemptyset(sigset_t *set)
{
    *set = {};
}

inline void sigaddset(sigset_t *set, int sig)
{
    set->bits[unsigned(sig - 1) / 32] |= 1u << unsigned(sig - 1) % 32;
}

inline void sigdelset(sigset_t *set, int sig)
{
    set->bits[unsigned(sig - 1) / 32] &= ~(1u << unsigned(sig - 1) % 32);
}

inline bool sigismember(const sigset_t *set, int sig)
{
    return set->bits[unsigned(sig - 1) / 32] >> unsigned(sig - 1) % 32 & 1;
}

/* Add all of a set, take all of it away, or keep only what is in it. Loops would cost double. */
inline void sigplusset(const sigset_t *more, sigset_t *set)
{
#pragma GCC unroll 4
    for (int i = 0; i < 4; i++)
        set->bits[i] |= more->bits[i];
}

inline void sigminusset(const sigset_t *less, sigset_t *set)
{
#pragma GCC unroll 4
    for (int i = 0; i < 4; i++)
        set->bits[i] &= ~less->bits[i];
}

inline void sigandset(const sigset_t *both, sigset_t *set)
{
#pragma GCC unroll 4
    for (int i = 0; i < 4; i++)
        set->bits[i] &= both->bits[i];
}

/* The lowest signal of two words, or 0. There are none in the last two words of a set. */
inline int firstsig(std::uint32_t low, std::uint32_t high)
{
    if (low)
        return __builtin_ctz(low) + 1;
    return high ? __builtin_ctz(high) + 33 : 0;
}

inline int firstsig(const sigset_t *set)
{
    return firstsig(set->bits[0], set->bits[1]);
}

/* The lowest that is in the first set and not in the second. */
inline int firstsig_without(const sigset_t *set, const sigset_t *without)
{
    return firstsig(set->bits[0] & ~without->bits[0], set->bits[1] & ~without->bits[1]);
}
