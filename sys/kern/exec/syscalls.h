/* The system calls that run programs. */
#pragma once

#include "abi/spawn.h"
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

/* pid, file_actions and attrp may be null: then no process number is copied out, and the child has
   no actions or attributes to apply. */
struct sys_posix_spawn_args {
    user_ptr<pid_t> pid;
    user_ptr<const char> path;
    user_ptr<const posix_spawn_file_actions_t> file_actions;
    user_ptr<const posix_spawnattr_t> attrp;
    user_ptr<const user_ptr<const char>> argv;
    user_ptr<const user_ptr<const char>> envp;
};

extern "C" {
int sys_execve(lwp *, const sys_execve_args *, register_t *);
int sys_fexecve(lwp *, const sys_fexecve_args *, register_t *);
/* A failed spawn still returns 0, with the error in the register. Only ERESTART is returned
   itself, so that the call begins anew. */
int sys_posix_spawn(lwp *, const sys_posix_spawn_args *,
                    register_t *); /* the error is its result */
}
