/* What the core asks of virtual memory for its processes and threads. */
#pragma once

#include "abi/types.h"

struct cpu_info;
struct lwp;
struct proc;

extern "C" {
/* Kernel stacks, one page each, for kernel threads. May sleep. */
void *uvm_uarea_system_alloc(cpu_info *);
void uvm_uarea_system_free(void *);

void *uvm_uarea_alloc(); /* for threads that run programs */
void uvm_uarea_free(void *);

void uvm_lwp_exit(lwp *); /* gives its stack back */

/* Memory for a child: its parent's, or a copy of it. And none for who exits, but the kernel's. */
void uvm_proc_fork(proc *parent, proc *child, bool share);
void uvm_proc_exit(proc *);
void uvm_init_limits(proc *);

void uvm_idle(); /* work for a CPU that has nothing else to do */
}
