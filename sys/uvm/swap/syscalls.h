/* The system call that says where memory may be written to. */
#pragma once

#include "kern/base/user_ptr.h"

struct lwp;

struct sys_swapctl_args {
    std::int32_t cmd;
    user_ptr<void> arg;
    std::int32_t misc;
};

extern "C" int sys_swapctl(lwp *, const sys_swapctl_args *, register_t *);
