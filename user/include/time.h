/*
 * Declares clocks, sleeping and per-process timers. A timer is made by timer_create(), which
 * stores its id, and runs only once timer_settime() has armed it.
 */
#pragma once

#include "abi/clock.h"
#include "abi/sigevent.h"
#include "abi/types.h"

#define CLOCK_PROCESS_CPUTIME_ID CLOCK_PROCESS_CPUTIME_BIT

extern "C" {
int clock_gettime(clockid_t, timespec *);
int clock_settime(clockid_t, const timespec *);
int clock_getres(clockid_t, timespec *);
int nanosleep(const timespec *, timespec *rest);

int timer_create(clockid_t, sigevent *, timer_t *);
int timer_delete(timer_t);
int timer_getoverrun(timer_t);
int timer_gettime(timer_t, itimerspec *);
int timer_settime(timer_t, int flags, const itimerspec *, itimerspec *old);
}
