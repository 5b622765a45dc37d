/* Kernel threads: threads of process 0 that run a function of the kernel. */
#pragma once

#include "kern/thread/lwp.h"

enum : int {
    KTHREAD_IDLE = 0x1, /* not runnable yet */
    KTHREAD_MPSAFE = 0x2,
    KTHREAD_INTR = 0x4, /* serves soft interrupts */
    KTHREAD_TS = 0x8,   /* shares time like a user thread */
    KTHREAD_MUSTJOIN = 0x10,
};

inline constexpr int PRI_NONE = -1;

extern "C" {
void kthread_sysinit();

/* The name is cut to 15 characters. A CPU binds the thread to it; null: anywhere. */
int kthread_create(int priority, int flags, cpu_info *, void (*)(void *), void *argument, lwp **,
                   const char *name, ...) __attribute__((format(printf, 7, 8)));
[[noreturn]] void kthread_exit(int code);
int kthread_join(lwp *);

/* Between the two, the current kernel thread may use the floating-point unit. They nest. */
unsigned kthread_fpu_enter();
void kthread_fpu_exit(unsigned before);
}
