/*
 * Declares timers that are read and polled like files, through a descriptor.
 */
#pragma once

#include "abi/timerfd.h"
#include <time.h>

extern "C" {
int timerfd_create(clockid_t, int flags);
int timerfd_settime(int fd, int flags, const itimerspec *, itimerspec *old);
int timerfd_gettime(int fd, itimerspec *);
}
