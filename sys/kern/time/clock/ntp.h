/*
 * The clock's rate, as a time daemon corrects it.
 *
 * The daemon measures how far the clock is off and tells ntp_adjtime1(). Once a second, the clock
 * asks ntp_update_second() for the next second's correction: a part of that offset, the frequency
 * error that the offsets have shown so far, and a part of what adjtime() asked for.
 *
 * timecounter_lock guards all of it.
 */
#pragma once

#include "abi/types.h"
#include "kern/time/clock/timecounter.h"

struct ntptimeval;
struct timex;

extern "C" {
/* What adjtime() asked for and is still to be done, in microseconds. */
extern std::int64_t time_adjtime GUARDED_BY(timecounter_lock);

void ntp_init();

/*
 * A second begins: set the correction for it, in ns/s * 2^32. For
 * a leap second, change the second too.
 */
void ntp_update_second(std::int64_t *adjustment, time_t *second) REQUIRES(timecounter_lock);

/* Somebody sets the clock: how far it was off, and since when, says nothing any more. */
void ntp_clock_is_set() REQUIRES(timecounter_lock);

void ntp_adjtime1(timex *); /* carries out the modes, and tells how things are then */
void ntp_gettime(ntptimeval *);
int ntp_timestatus(); /* TIME_OK, … */
}
