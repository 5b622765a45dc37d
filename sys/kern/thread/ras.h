/*
 * Restartable atomic sequences: short pieces of a program's code that no other thread of it
 * gets in between. A thread that was interrupted in one goes on at its start.
 *
 * `p_auxlock` guards a process's list. It is also searched without the lock, with preemption
 * off; so what was taken off the list is freed only after every CPU has passed by.
 */
#pragma once

#include "abi/ras.h"
#include "abi/types.h"

struct proc;

inline constexpr vaddr_t RAS_NOWHERE = ~vaddr_t{0};

extern "C" {
/* Where a thread interrupted at the address has to go on; RAS_NOWHERE: right there. */
vaddr_t ras_lookup(proc *, vaddr_t);

int ras_fork(proc *parent, proc *child);
int ras_purgeall(); /* of the current process */
}
