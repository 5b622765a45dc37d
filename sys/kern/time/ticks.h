/* The clock tick as a unit of time: `hz` a second, counted since the clock started. */
#pragma once

struct clockframe;

extern "C" {
extern int hz;
extern int stathz; /* of the statistics clock; 0: it has none of its own */
unsigned getticks();

/* Called by the machine at every tick, at IPL_SCHED. */
void hardclock(clockframe *);
}
