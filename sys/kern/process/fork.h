/* Creating processes. */
#pragma once

#include "kern/process/proc.h"

extern "C" {
/* The child's first thread runs the function in the kernel and then returns to user mode. */
int fork1(lwp *parent, int flags, int exit_signal, void *stack, std::size_t stack_size,
          void (*)(void *), void *argument, register_t *result);

proc *proc_find_raw(pid_t); /* with proc_lock held */
int chgproccnt(uid_t, int change);
}
