/* The registered counters and the one in use, under `timecounter_lock`. */
#pragma once

#include "kern/time/clock/tc.h"

extern timecounter *timecounters; /* newest first */
extern timecounter *timecounter_used;
extern unsigned timecounter_mods; /* changes of the list */
extern int timestepwarnings;      /* log it when the clock is set */

/* Use it from the next tick on. */
void tc_select(timecounter *);
