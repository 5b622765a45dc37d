/* Running programs. */
#pragma once

#include "abi/types.h"

struct belonging;
struct lwp;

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

extern const belonging text_file;
