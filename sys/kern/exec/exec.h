/* Running programs. */
#pragma once

#include "abi/types.h"
#include "kern/sync/rwlock.h"

struct lwp;

/* The arguments of the system call, as user addresses. */
struct sys_execve_args {
    vaddr_t path;
    vaddr_t argp;
    vaddr_t envp;
};

extern "C" {
/* Read-held by every exec; what must not change under one takes it as a writer. */
extern krwlock exec_lock;

/* EJUSTRETURN: the thread is set up to start the new program. */
int sys_execve(lwp *, const sys_execve_args *, register_t *);
}
