/* Kernel threads: threads of process 0 that run a function of the kernel. */
#pragma once

#include "kern/sched/priorities.h"

enum : int {
    KTHREAD_IDLE = 0x1, /* not runnable yet */
    KTHREAD_MPSAFE = 0x2,
    KTHREAD_INTR = 0x4, /* serves soft interrupts */
    KTHREAD_TS = 0x8,   /* shares time like a user thread */
    KTHREAD_MUSTJOIN = 0x10,
};

inline constexpr int PRI_NONE = -1;

struct cpu_info;
struct lwp;

struct kthread_setup {
    void (*function)(void *);
    void *argument = nullptr; /* null: the thread itself */
    int priority = PRI_NONE;
    int flags = 0;
    cpu_info *cpu = nullptr; /* the thread stays there; null: anywhere */
};

extern "C" {
void kthread_sysinit();

/* The name is cut to 15 characters. `created` may be null, but not with KTHREAD_MUSTJOIN. */
int kthread_create(const kthread_setup &, lwp **created, const char *name, ...)
    __attribute__((format(printf, 3, 4)));
[[noreturn]] void kthread_exit(int code);
/*
 * Returns 0 when the thread has ended. There is one join at a time, and others wait for it. So a
 * thread that is joined must not join others on its way: it would wait for itself.
 */
int kthread_join(lwp *);

/* Between the two, the current kernel thread may use the floating-point unit. They nest. */
unsigned kthread_fpu_enter();
void kthread_fpu_exit(unsigned before);
}
