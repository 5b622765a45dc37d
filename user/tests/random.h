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

/* For programs that need one row of them. */
inline unsigned random_state = 1;

inline unsigned random_below(unsigned limit)
{
    return next_below(random_state, limit);
}
