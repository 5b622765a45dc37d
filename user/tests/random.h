/* Random numbers that are the same on every machine. */
#pragma once

/* The state is never 0. */
inline unsigned next_below(unsigned &state, unsigned limit)
{
    state ^= state << 13;
    state ^= state >> 17;
    state ^= state << 5;
    return (state >> 3) % limit;
}
