/* The registered counters and the one in use. */
#pragma once

#include "kern/time/clock/tc.h"

extern timecounter *timecounters GUARDED_BY(timecounter_lock); /* newest first */
extern timecounter *timecounter_used WRITES_GUARDED_BY(timecounter_lock);
extern unsigned timecounter_mods WRITES_GUARDED_BY(timecounter_lock); /* changes of the list */
extern int timestepwarnings; /* log it when the clock is set */

/* Use it from the next tick on. */
void tc_select(timecounter *) REQUIRES(timecounter_lock);
