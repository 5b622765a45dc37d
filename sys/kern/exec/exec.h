/* Running programs. */
#pragma once

#include "abi/types.h"

struct lwp;
struct proc;

/* The arguments of the system call, as user addresses. */
struct sys_execve_args {
    vaddr_t path;
    vaddr_t argp;
    vaddr_t envp;
};

extern "C" {
/* EJUSTRETURN: the thread is set up to start the new program. */
int sys_execve(lwp *, const sys_execve_args *, register_t *);
}

/* The file of its program is a process's for as long as it has a record. */
void text_file_fork(proc *parent, proc *child, int flags);
void text_file_free(proc *);
