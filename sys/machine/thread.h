/*
 * What the scheduler and the process code ask of the machine: threads that stop and go on,
 * soft interrupts, and the flag that brings a thread into the kernel before it goes on in
 * user mode.
 */
#pragma once

#include "kern/base/annotations.h"
#include "machine/md.h"

struct cpu_info;
struct proc;
struct exec_image;
struct lwp;

/* `ci_want_resched`: why the CPU is to switch. */
enum : unsigned {
    RESCHED_REMOTE = 0x1, /* another CPU asks */
    RESCHED_IDLE = 0x2,
    RESCHED_UPREEMPT = 0x4, /* on the way to user mode, or at the next preemption point */
    RESCHED_KPREEMPT = 0x8,
};

/* Where a new thread begins. */
struct lwp_entry {
    void (*function)(void *) = nullptr;
    void *argument = nullptr; /* null: the thread itself */
    void *stack = nullptr;    /* the program's; null: as its creator's */
    std::size_t stack_size = 0;
};

extern "C" {
/*
 * Stop the first thread and go on with the second; returns, in the second, who ran before.
 * Its address space must be active already, or none be needed.
 */
lwp *cpu_switchto(lwp *from, lwp *to, bool returning);

/*
 * Prepare a child that was never switched to: it begins in lwp_startup(), calls the function
 * and goes on in user mode with its parent's registers.
 */
void cpu_lwp_fork(lwp *parent, lwp *child, const lwp_entry &);
void cpu_proc_fork(proc *parent, proc *child);
void md_child_return(lwp *);           /* to user mode, for the first time: its fork() gives 0 */
void cpu_spawn_return(lwp *);          /* the same for one that brought its own program */
void md_call_succeeds(lwp *);          /* its registers are to say already that the call gives 0 */
int cpu_lwp_setprivate(lwp *, void *); /* the program's thread pointer changes. 0 */
/* The registers with which a program starts. And its process's way into system calls. */
void setregs(lwp *, exec_image *, vaddr_t stack);
void syscall_intern(proc *);
void startlwp(void *ucontext); /* a new thread begins with a context, which it frees */

void cpu_lwp_free(lwp *, int process_too);
void cpu_lwp_free2(lwp *);
vaddr_t cpu_lwp_pc(lwp *); /* where it is in user mode */

/* Kernel stacks. Null, and false: the caller provides and frees a mapped one. */
void *cpu_uarea_alloc(bool system);
bool cpu_uarea_free(void *);

/* Soft interrupts: which thread serves a level, and making the level pending. */
void softint_init_md(lwp *, unsigned level, std::uintptr_t *machdep);
void softint_trigger(std::uintptr_t machdep);

/* With preemption off. */
void cpu_need_resched(cpu_info *, lwp *, unsigned flags);
void cpu_signotify(lwp *l) REQUIRES(l);
void cpu_need_proftick(lwp *);

void cpu_idle(); /* returns when something is to run */

/* 0 at first, and 1 when longjmp() comes back here. */
int setjmp(label_t *) __attribute__((returns_twice));
[[noreturn]] void longjmp(label_t *);
}
