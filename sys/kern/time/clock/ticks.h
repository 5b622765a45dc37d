/* The clock tick as a unit of time: `hz` a second, counted since the clock started. */
#pragma once

#include <cstdint>

struct clockframe;

extern "C" {
extern int hz;
extern int tick;    /* microseconds */
extern int tickadj; /* of these, how much a slow correction of the clock may change one */
extern volatile int hardclock_ticks;
extern int stathz; /* of the statistics clock; 0: it has none of its own */

void initclocks();

/* Called by the machine at every tick, at IPL_SCHED. */
void hardclock(clockframe *);
}

inline unsigned getticks()
{
    return hardclock_ticks;
}

inline int mstohz(int milliseconds)
{
    return int(std::int64_t{milliseconds} * hz / 1000);
}
