/* What time it is. Uptime never goes back; the time of day is uptime plus an offset. */
#pragma once

#include "abi/types.h"
#include "kern/time/bintime.h"

extern "C" {
extern volatile time_t time_second;

void binuptime(bintime *); /* to the resolution of the counter */

/* As of the last clock tick, and cheaper. */
void getnanouptime(timespec *);
void getnanotime(timespec *);
}
