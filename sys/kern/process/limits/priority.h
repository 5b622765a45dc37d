/* Nice values: 0 to 40 in the kernel, -20 to 20 for programs; the larger, the less CPU time. */
#pragma once

#include "kern/base/annotations.h"

struct lwp;
struct proc;

extern "C" {
int donice(lwp *, proc *p, int n) REQUIRES(p->p_lock); /* EPERM, EACCES */
}
