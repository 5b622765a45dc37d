#pragma once

#include "check.h"
#include <time.h>

/* The board's counter moves with every second instruction. */
inline unsigned instructions()
{
    unsigned count;
    asm volatile("rdhwr %0, $2" : "=r"(count));
    return count * 2;
}

/* Since the system has started, or what another clock shows. */
inline long long nanoseconds(clockid_t clock = CLOCK_MONOTONIC)
{
    timespec now;
    CHECK(clock_gettime(clock, &now) == 0);
    return now.tv_sec * 1000000000ll + now.tv_nsec;
}

inline int milliseconds()
{
    return int(nanoseconds() / 1000000);
}

template <class Deed>
static void measure(const char *what, int rounds, Deed deed)
{
    deed(0); /* what is done only once */
    const unsigned start = instructions();
    for (int i = 1; i <= rounds; i++)
        deed(i);
    print(what, ": ", (instructions() - start) / rounds);
}

/* What the cheapest of several tries took: others may have run meanwhile. */
template <class Deed>
static unsigned least_instructions(Deed deed)
{
    unsigned least = ~0u;
    for (int i = 0; i < 10; i++) {
        const unsigned start = instructions();
        deed();
        const unsigned took = instructions() - start;
        least = took < least ? took : least;
    }
    return least;
}
