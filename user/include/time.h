#pragma once

#include "abi/clock.h"
#include "abi/types.h"

extern "C" {
int clock_gettime(clockid_t, timespec *);
int nanosleep(const timespec *, timespec *rest);
}
