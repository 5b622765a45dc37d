/* Creating processes. */
#pragma once

#include "kern/process/proc.h"

extern "C" {
/* The child's first thread runs the function in the kernel and then returns to user mode. */
int fork1(lwp *parent, int flags, int exit_signal, void *stack, std::size_t stack_size,
          void (*)(void *), void *argument, register_t *result);

/* Processes, and threads beside their first ones, of a user; return the new count. */
int chgproccnt(uid_t, int change);
int chglwpcnt(uid_t, int change);
}
