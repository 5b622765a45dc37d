/* Setting and adjusting the time of day. */
#pragma once

#include "abi/types.h"

struct lwp;
struct proc;

/* The latest second that the clock can be set to. */
inline constexpr time_t LATEST_TIME = time_t{1} << 36;

extern "C" {
/* EINVAL: no such time; EPERM. */
int settime(proc *, const timespec *);
int clock_settime1(proc *, clockid_t, const timespec *, bool check_kauth);

/* The time may be null; `user`: it stands in the program's memory. A time zone is only noted. */
int settimeofday1(const timeval *, bool user, const void *time_zone, lwp *, bool check_kauth);

/* Let the clock run faster or slower until so much is made up; both may be null. */
void adjtime1(const timeval *delta, timeval *old_delta, proc *);

/* Would the clock go back, or so near to its end that it may pass it? */
bool time_wraps(const timespec *wanted, const timespec *delta);
}
