/* Nice values: 0 to 40 in the kernel, -20 to 20 for programs; the larger, the less CPU time. */
#pragma once

struct lwp;
struct proc;

extern "C" {
int donice(lwp *, proc *, int n); /* with the process's p_lock held. EPERM, EACCES */
}
