/* What the core asks of virtual memory for its processes and threads. */
#pragma once

#include "kern/base/vm_param.h"

struct cpu_info;
struct lwp;
struct lwp_entry;
struct proc;
struct vm_amap;
struct vmspace;

extern "C" {
/* Kernel stacks, one page each, for kernel threads. May sleep. */
void *uvm_uarea_system_alloc(cpu_info *);
void uvm_uarea_system_free(void *);

void *uvm_uarea_alloc(); /* for threads that run programs */
void uvm_uarea_free(void *);

void uvm_lwp_fork(lwp *parent, lwp *child, const lwp_entry &);
void uvm_lwp_exit(lwp *); /* gives its stack back */
void *uvm_lwp_getuarea(const lwp *);
void uvm_lwp_setuarea(lwp *, void *);

/* Memory for a child: its parent's, or a copy of it. And none for who exits, but the kernel's. */
void uvm_proc_fork(proc *parent, proc *child, bool share);
void uvm_proc_exit(proc *);
void uvm_init_limits(proc *);

/* Count an address as stack, within the limit. False: it is none. The pages come by fault. */
bool uvm_grow(proc *, vaddr_t);

/*
 * Keep a user's buffer in memory while something is done with its pages. To unlock, name the
 * same range.
 */
int uvm_vslock(vmspace *, void *address, std::size_t length, vm_prot_t access);
/* For who holds a lock, with the current process's buffer: EFAULT unless all of it is there. */
int uvm_vslock_now(void *address, std::size_t length, vm_prot_t access);
void uvm_vsunlock(vmspace *, void *address, std::size_t length);
/* What another thread has locked. */
void uvm_vsunlock_of(const lwp *, vmspace *, void *address, std::size_t length);
/* Whether a device may be writing to pages of the amap, or of a copy of it. */
bool uvm_is_vslocked(const vm_amap *);

/*
 * The pages that the current thread has locked also appear at a free address of the kernel,
 * whatever the program has in their place by now. False: some are no memory, and none appears.
 */
bool uvm_vslock_kenter(vmspace *, void *address, std::size_t length, vaddr_t kernel);

void uvm_uarea_init();
[[noreturn]] void uvm_scheduler(); /* where the thread that ran main() stays */
void uvm_idle();                   /* work for a CPU that has nothing else to do */
}
