/* The system call for random bytes. */
#pragma once

#include "abi/types.h"
#include "kern/base/user_ptr.h"

struct lwp;

struct sys_getrandom_args {
    user_ptr<void> buffer;
    std::uint32_t length;
    std::uint32_t flags;
};

extern "C" int sys_getrandom(lwp *, const sys_getrandom_args *, register_t *);
