/* The system calls that run programs. */
#pragma once

#include "kern/base/user_ptr.h"

struct lwp;

struct sys_execve_args {
    user_ptr<const char> path;
    user_ptr<const user_ptr<const char>> argp;
    user_ptr<const user_ptr<const char>> envp;
};

struct sys_fexecve_args {
    std::int32_t fd;
    user_ptr<const user_ptr<const char>> argp;
    user_ptr<const user_ptr<const char>> envp;
};

extern "C" {
int sys_execve(lwp *, const sys_execve_args *, register_t *);
int sys_fexecve(lwp *, const sys_fexecve_args *, register_t *);
}
