#pragma once

#include "check.h"

/* The board's counter moves with every second instruction. */
static unsigned instructions()
{
    unsigned count;
    asm volatile("rdhwr %0, $2" : "=r"(count));
    return count * 2;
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
