/* Sets of signals. */
#pragma once

#include "abi/signal.h"

inline void sigemptyset(sigset_t *set)
{
    *set = {};
}

inline void sigaddset(sigset_t *set, int sig)
{
    set->bits[(sig - 1) / 32] |= 1u << (sig - 1) % 32;
}

inline void sigdelset(sigset_t *set, int sig)
{
    set->bits[(sig - 1) / 32] &= ~(1u << (sig - 1) % 32);
}

inline bool sigismember(const sigset_t *set, int sig)
{
    return set->bits[(sig - 1) / 32] >> (sig - 1) % 32 & 1;
}

/* Add all of a set, take all of it away, or keep only what is in it. */
inline void sigplusset(const sigset_t *more, sigset_t *set)
{
    for (int i = 0; i < 4; i++)
        set->bits[i] |= more->bits[i];
}

inline void sigminusset(const sigset_t *less, sigset_t *set)
{
    for (int i = 0; i < 4; i++)
        set->bits[i] &= ~less->bits[i];
}

inline void sigandset(const sigset_t *both, sigset_t *set)
{
    for (int i = 0; i < 4; i++)
        set->bits[i] &= both->bits[i];
}

/* The lowest signal of the set, or 0. There are none in the last two words. */
inline int firstsig(const sigset_t *set)
{
    if (set->bits[0])
        return __builtin_ctz(set->bits[0]) + 1;
    return set->bits[1] ? __builtin_ctz(set->bits[1]) + 33 : 0;
}
