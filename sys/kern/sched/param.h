/* Scheduling parameters of processes and threads. */
#pragma once

#include "abi/sched.h"
#include "abi/types.h"

extern "C" {
/*
 * Process 0: the caller's. Thread 0: all of the process; policy or priority -1: as it is. EINVAL,
 * ESRCH, EPERM; threads before one that is refused keep what they were given.
 */
int do_sched_setparam(pid_t, lwpid_t, int policy, const sched_param *);
int do_sched_getparam(pid_t, lwpid_t, int *policy, sched_param *); /* either may be null */
}
