/* The two calls that make another one, whose number is their first argument. */
#pragma once

#include "abi/types.h"

struct lwp;

struct sys_syscall_args {
    std::uint32_t code;
    std::uint32_t args[8];
};

struct sys___syscall_args {
    std::uint64_t code;
    std::uint32_t args[8];
};

extern "C" {
int sys_syscall(lwp *, const sys_syscall_args *, register_t *);
int sys___syscall(lwp *, const sys___syscall_args *, register_t *);
}
