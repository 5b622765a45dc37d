/* Scheduling parameters of processes and threads. */
#pragma once

#include "abi/sched.h"
#include "abi/types.h"

extern "C" {
/* Thread 0: all of the process; policy or priority -1: as it is. EINVAL, ESRCH, EPERM. */
int do_sched_setparam(pid_t, lwpid_t, int policy, const sched_param *);
}
