/*
 * Declares the wall clock, its gradual adjustment, and the interval timers, which are chosen by
 * the numbers at the end.
 */
#pragma once

#include "abi/types.h"

extern "C" {
int gettimeofday(timeval *, void *zone);
int settimeofday(const timeval *, const void *zone);
int adjtime(const timeval *delta, timeval *old);
int getitimer(int which, itimerval *);
int setitimer(int which, const itimerval *, itimerval *old);
}

enum : int {
    ITIMER_REAL = 0,
    ITIMER_VIRTUAL = 1,
    ITIMER_PROF = 2,
};
