/* Nice values: 0 to 40 in the kernel, -20 to 20 for programs; the larger, the less CPU time. */
#pragma once

#include "kern/process/proc.h"

struct sys_getpriority_args {
    std::int32_t which;
    std::int32_t who;
};

struct sys_setpriority_args {
    std::int32_t which;
    std::int32_t who;
    std::int32_t prio;
};

extern "C" {
int donice(lwp *, proc *, int n); /* with the process's p_lock held. EPERM, EACCES */

int sys_getpriority(lwp *, const sys_getpriority_args *, register_t *);
int sys_setpriority(lwp *, const sys_setpriority_args *, register_t *);
}
